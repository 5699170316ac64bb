// The block in which values get their saved form before they go to a file. One is kept for all writes; a thread that
// finds it in use works with a block of its own.
#pragma once
#include "mgcore/MemoryManager.h"

class WriteBuffer {
public:
    WriteBuffer();
    ~WriteBuffer();
    WriteBuffer(const WriteBuffer&) = delete;
    WriteBuffer& operator=(const WriteBuffer&) = delete;
    uint8_t* Reserve(size_t size);  // null when memory runs out; what it held is lost

private:
    AutoDSHandle<> m_block;
    const bool m_shared;
};
void ReleaseWriteBuffer();  // when the last file is closed
