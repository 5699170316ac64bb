// Calls of functions in external libraries by running programs. The compiler makes a thunk for each node, which takes
// the parameters out of the data space; this is what lies around it.
#pragma once
#include <string>

#include "execsys/DSHeader.h"
#include "extcode/ExternalCode.h"

class TDImpPtr;

constexpr MgErr kErrExternalException = 1097, kErrGuardDamaged = 1516;

// Kinds of parameters, as type codes.
enum ExtParamKind : int32_t {
    kExtInt = 4,
    kExtUInt = 8,
    kExtCStr = 52,
    kExtPStr = 53,
    kExtArray = 64,
    kExtFlatArray = 65,
    kExtArrayPtr = 131
};
enum ExtParamFlags : int32_t {
    kExtGuard = 1,    // bytes behind the buffer that nobody may change
    kExtCompact = 2,  // 64-bit elements become 32-bit ones for the call
    kExtWiden = 4,    // and back
    kExtSigned = 8,
};

// The routines of compiled code.
using ExtThunk = MgErr (*)(void* dataSpace, int32_t hooks, int32_t catchMode, void* sameDataSpace,
                           int32_t elementOffset, uint64_t extra);
MgErr ExtFuncWrapper(ExtThunk thunk, int32_t hooks, int32_t catchMode, uint8_t* dataSpace, int32_t elementOffset,
                     uint64_t extra);
using ExtCallback = MgErr (*)(void** instanceData);
MgErr ExtFuncCBWrapper(ExtCallback callback, int32_t hooks, void** instanceData);
// A buffer with room for at least so many elements, and what the source has. Offsets are those of the elements.
MgErr ExtFuncParamSizeWrapper(UHandle source, UHandle* destination, int32_t least, int32_t sourceOffset,
                              int32_t destinationOffset, int32_t elementSize, int32_t kind, int32_t flags);
MgErr ExtFuncParamCheckGuardWrapper(UHandle buffer, int32_t, int32_t offset, int32_t elementSize);
