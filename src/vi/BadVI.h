// Tells whether a VI is broken: then neither the VI nor those that call it can run.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

enum BadReasons : int32_t { kAnyBadReason = 0, kOwnBadReasons = 2 };  // the latter: without errors of VIs that it uses
bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons);

// Tells what is wrong with the library that a VI belongs to: the VI can't run without it, nor when the library doesn't
// list it. kErrIO: there is no such library; kErrNotFound: it doesn't list the VI; kErrOtherMember: another class does.
// Other errors: the VI isn't what the library needs.
MgErr FindLibraryError(const VirtualInstrument& vi);
// Updates viBadVILibrary of a VI, which is also set when the VI uses private members of a library.
void SetOrClearBadVILibrary(VirtualInstrument& vi);
