#include "wuq_shared/Buffer.h"

#include <algorithm>

#include "wuq_shared/Allocation.h"
#include "wuq_shared/SafeInteger.h"

namespace zd::pemso {

ConstBuffer::ConstBuffer(const void* begin, const void* end)
    : ConstBuffer(begin, NumericCast<uint32_t>(static_cast<const char*>(end) - static_cast<const char*>(begin))) {}

AutoBuffer::AutoBuffer(uint32_t capacity) : m_block(nullptr) {
    Reserve(capacity);
}

AutoBuffer::AutoBuffer(const AutoBuffer& other) : m_block(other.m_block) {
    if (m_block) AtomicIncrement32(m_block->references);
}

AutoBuffer& AutoBuffer::operator=(const AutoBuffer& other) {
    AutoBuffer copy(other);
    std::swap(m_block, copy.m_block);
    return *this;
}

void AutoBuffer::Release() {
    if (!m_block || AtomicDecrement32(m_block->references)) return;
    ZDFree(m_block->data);
    delete m_block;
}

void AutoBuffer::MakeWritable() {
    if (!m_block) {
        m_block = new Block;
    } else if (m_block->references.Get() > 1) {
        AutoBuffer own(m_block->capacity);
        own.Append(m_block->data, m_block->size);
        std::swap(m_block, own.m_block);
    }
}

void AutoBuffer::Reserve(uint32_t capacity) {
    MakeWritable();
    capacity = std::max(capacity, m_block->size);
    if (capacity == m_block->capacity) return;
    m_block->data = static_cast<uint8_t*>(ZDRealloc(m_block->data, capacity));
    m_block->capacity = capacity;
}

void AutoBuffer::MakeRoom(uint32_t count) {
    if (!count) return;
    MakeWritable();
    const uint32_t needed = (SafeInteger<uint32_t>(m_block->size) + count).Value();
    if (needed <= m_block->capacity) return;
    uint32_t capacity;
    if (__builtin_add_overflow(needed, std::max(needed / 10, 128u), &capacity)) capacity = needed;
    Reserve(capacity);
}

void AutoBuffer::Grow(uint32_t count) {
    MakeWritable();
    const uint32_t size = (SafeInteger<uint32_t>(m_block->size) + count).Value();
    if (size > m_block->capacity) Reserve(size);
    m_block->size = size;
}

void AutoBuffer::Clear() {
    if (!Size()) return;
    if (m_block->references.Get() > 1) {
        Release();
        m_block = nullptr;
    } else {
        m_block->size = 0;
    }
}

void ReverseCopy(size_t count, void* destination, const void* source) {
    const auto* from = static_cast<const uint8_t*>(source);
    std::reverse_copy(from, from + count, static_cast<uint8_t*>(destination));
}

}  // namespace zd::pemso
