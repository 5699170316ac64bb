// Compressed blocks: the size of what is inside (32 bits, big-endian), then a zlib stream. Strings of them stand in the
// public header.
//
// Results: 0; 1 for missing arguments; 2 when memory runs out; 74 for damaged data. Outputs are null after a failure.
#pragma once
#include "qxrt/Compression.h"

class OutputBuf;

// A new handle of exactly the size that the block says. Without the check less than that is taken, with zeros behind
// it.
MgErr ZUncompressDataToHandle(UHandle block, UHandle* out, bool checkSize);
inline MgErr ZUncompressHandle(UHandle block, UHandle* out) {
    return ZUncompressDataToHandle(block, out, true);
}
// Into a new block of memory, which free() releases. 74 also when it is larger than whoever asks can use.
MgErr ZUncompressData(const void* block, size_t size, uint8_t** out, uint32_t* outSize, uint32_t most = UINT32_MAX);
MgErr ZDecompressToOutputBuf(UHandle block, OutputBuf& out);  // 1 also for a block that holds nothing

int32_t GetZCompressLevel();  // the setting "ZCompressLevel", 0 to 9; 6 unless set
