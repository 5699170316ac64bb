// The routine modules by their ids. They are entered while the engine starts; after that any thread may resolve.
#pragma once
#include "execsys/CallbackModule.h"
#include "mgcore/MgTypes.h"

MgErr RegisterGencodeCallbacks(gencode::ICallbackModule* module);  // borrowed; takes the place of one with its id
// 0, or 1 when there is no such routine; *out is CallToNonexistentRoutine then.
int32_t ResolveGencodeCallback(const uint32_t* reference, gencode::Routine* out);
