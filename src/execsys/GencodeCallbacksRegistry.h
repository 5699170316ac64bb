// The modules of routines for compiled code, by their ids. They are entered while the engine starts; after that any
// thread may look routines up.
#pragma once
#include "execsys/CallbackModule.h"
#include "mgcore/MgTypes.h"

// The module stays the caller's, and replaces one with the same id.
MgErr RegisterGencodeCallbacks(gencode::ICallbackModule* module);
// Finds the routine of a reference. 1 for an unknown routine; *out is CallToNonexistentRoutine then.
int32_t ResolveGencodeCallback(const uint32_t* reference, gencode::Routine* out);
