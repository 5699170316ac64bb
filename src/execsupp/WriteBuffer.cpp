/*
 * Lends one global block to the first buffer that claims the flag; others allocate their own. The
 * destructor returns the block, which Reserve may have replaced, before it clears the flag, so
 * that the next owner sees the new handle.
 */
#include "execsupp/WriteBuffer.h"

#include <atomic>

namespace {
std::atomic<bool> gInUse;  // guards the block
UHandle gBlock;
}  // namespace

WriteBuffer::WriteBuffer() : m_shared(!gInUse.exchange(true, std::memory_order_acquire)) {
    if (m_shared) m_block.Reset(gBlock);
}

WriteBuffer::~WriteBuffer() {
    if (!m_shared) return;
    gBlock = m_block.Release();
    gInUse.store(false, std::memory_order_release);
}

uint8_t* WriteBuffer::Reserve(size_t size) {
    if (m_block && static_cast<size_t>(DSGetHandleSize(m_block.Get())) >= size) return *m_block;
    // Freed first, so that the old and the new block don't take up memory together.
    m_block.Reset();
    m_block.Reset(DSNewHandle(size));
    return m_block ? *m_block : nullptr;
}

void ReleaseWriteBuffer() {
    if (gInUse.exchange(true, std::memory_order_acquire)) return;
    DSDisposeHandleVar(&gBlock);
    gInUse.store(false, std::memory_order_release);
}
