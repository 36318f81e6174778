// The desktop's own commands. The program loads this library when one of them is called, and for nothing
// else.
#pragma once

// Answers the exit status.
extern "C" int tarvDesktopCommand(int argumentCount, char** arguments);
