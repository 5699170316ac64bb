// What tests see and change of the Python library that takes the place of the real one. Its functions: "echo" gives
// back its first parameter, "count" their number, "describe" a text about all that it got, "wait" answers when a test
// lets it, "huge" gives more numbers than there is memory for, and any other fails with status 9.
#pragma once
#include "qxrt/MgTypes.h"

extern "C" {
int32_t PythonOpenSessions();
int32_t PythonLiveObjects();
const char* PythonLog();  // how sessions were opened, and the types of values; since the last call
void PythonFailNext(int32_t status);
int32_t PythonWaiting();  // calls of "wait"
void PythonGoOn();
}

// Texts to UTF-8 and back, as a call with an array of them does it; for benchmarks.
extern "C" void PythonTextsThereAndBack(struct PythonSerializer* serializer, LStrHandle* texts, uint32_t count);
