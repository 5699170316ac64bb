// Calls of functions in external libraries by running programs. The compiler makes a thunk for each node, which takes
// the parameters out of the data space; these routines do what is needed before and after it.
#pragma once
#include <string>

#include "execsys/DSHeader.h"
#include "extcode/ExternalCode.h"
#include "extcode/LibraryExceptions.h"

class DSTM;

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
    kExtWiden = 4,    // the elements become 64-bit ones again after the call
    kExtSigned = 8,
};

// Routines that compiled code calls.
using ExtThunk = MgErr (*)(void* dataSpace, int32_t hooks, int32_t catchMode, void* sameDataSpace,
                           int32_t elementOffset, uint64_t extra);
MgErr ExtFuncWrapper(ExtThunk thunk, int32_t hooks, int32_t catchMode, uint8_t* dataSpace, int32_t elementOffset,
                     uint64_t extra);
using ExtCallback = MgErr (*)(void** instanceData);
MgErr ExtFuncCBWrapper(ExtCallback callback, int32_t hooks, void** instanceData);
// Makes the buffer large enough for least elements, and for those of the source. Offsets tell where the elements begin.
MgErr ExtFuncParamSizeWrapper(UHandle source, UHandle* destination, int32_t least, int32_t sourceOffset,
                              int32_t destinationOffset, int32_t elementSize, int32_t kind, int32_t flags);
MgErr ExtFuncParamCheckGuardWrapper(UHandle buffer, int32_t, int32_t offset, int32_t elementSize);
// Does the same for arrays of any number of dimensions, without more room than they need. The buffer may be the source.
MgErr ExtFuncParamSrcGuardWrapper(UHandle source, UHandle* destination, int32_t dimensions, int32_t sourceOffset,
                                  int32_t destinationOffset, int32_t elementSize, int32_t kind, int32_t flags);
MgErr ExtFuncParamSrcCheckGuardWrapper(UHandle buffer, int32_t dimensions, int32_t offset, int32_t elementSize,
                                       int32_t kind);
// Narrows or widens elements in a buffer that has room for the wide ones.
int32_t ExtFuncResizeElementsInPlace(void* elements, int32_t count, int32_t flags);
// These report what a library has damaged. Types are given by their indices in the program's map.
void ExtFuncDWarnOnCorruption(MgErr err, Path library, const DSTM* types, uint32_t connector);
void ExtFuncWarnTerminalCorruption(const void* data, const DSTM* types, uint32_t connector, uint32_t terminal,
                                   Path library);

// Loads the library that a program names while it runs, and finds the functions of the node there; an empty path only
// unloads the library. node: the offset of the ExtFuncNode.
MgErr ExtFuncDynLibWrapper(Path library, DSHeader* program, int32_t node);
// Asks the library once whether it can be used; state: the offset of the node's ExtFuncState.
MgErr ExtFuncCheckQXLibStatus(DSHeader* program, int32_t state);
