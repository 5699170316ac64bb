// Compressed blocks: the size of what is inside (32 bits, big-endian), then a zlib stream. Strings of them stand in the
// public header.
//
// Results: 0; 1 for missing arguments; 2 when memory runs out; 74 for damaged data. Outputs are null after a failure.
#pragma once
#include "qxrt/Compression.h"

class OutputBuf;

// Makes a handle of exactly the size that the block tells. Without checkSize fewer data are accepted, and followed by
// zeros.
MgErr ZUncompressDataToHandle(UHandle block, UHandle* out, bool checkSize);
inline MgErr ZUncompressHandle(UHandle block, UHandle* out) {
    return ZUncompressDataToHandle(block, out, true);
}
// Makes a new block of memory, which free() releases. kErrPastEnd also when it would have more than most bytes.
MgErr ZUncompressData(const void* block, size_t size, uint8_t** out, uint32_t* outSize, uint32_t most = UINT32_MAX);
MgErr ZDecompressToOutputBuf(UHandle block, OutputBuf& out);  // kErrBadArg also for an empty block

int32_t GetZCompressLevel();  // the setting "ZCompressLevel", 0 to 9; 6 unless set
