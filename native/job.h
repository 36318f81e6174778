// The keeper: a small process that ends everything this one started when this one ends, however it ends.
#pragma once

namespace tarv::native {

// The first thing in main. A process that was started as a keeper does its work here and never returns.
// Children of a program that doesn't call this have no keeper.
void answerAsKeeper(int argumentCount, char** arguments);

// Starts the keeper if there is none yet; best before the first child, which could otherwise be missed.
void startKeeper();
void keepChild(int pid);
// The child has ended and was waited for. What it left running is kept until it ends too.
void releaseChild(int pid);

}  // namespace tarv::native
