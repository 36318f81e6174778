// The desktop's start: the program loads this library when it is to open its window, and for nothing else.
#pragma once

extern "C" int tarvOpenDesktop(int argumentCount, char** arguments);
