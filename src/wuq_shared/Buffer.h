// Bytes that are passed on: buffers that copies share until one of them writes, views of bytes, and targets for
// writers.
#pragma once
#include <cstring>

#include "wuq_shared/osdep/Synchronization.h"

namespace zd::pemso {

class ConstBuffer {  // bytes that belong to somebody else
public:
    ConstBuffer(const void* data, uint32_t size) : m_data(static_cast<const uint8_t*>(data)), m_size(size) {}
    ConstBuffer(const void* begin, const void* end);  // throws OutOfRange unless the size fits 32 bits
    const uint8_t* Data() const { return m_data; }
    uint32_t Size() const { return m_size; }

private:
    const uint8_t* m_data;
    uint32_t m_size;
};

// A buffer is used by one thread at a time. Buffers that share its bytes may be used by other threads.
class AutoBuffer {
public:
    explicit AutoBuffer(uint32_t capacity = 0);
    AutoBuffer(const void* bytes, uint32_t count) : m_block(nullptr) { Append(bytes, count); }
    AutoBuffer(const AutoBuffer& other);
    AutoBuffer& operator=(const AutoBuffer& other);
    ~AutoBuffer() { Release(); }

    uint8_t* Data() const { return m_block ? m_block->data : nullptr; }  // write there only after Grow
    uint32_t Size() const { return m_block ? m_block->size : 0; }
    ConstBuffer AsConstBuffer() const { return ConstBuffer(Data(), Size()); }

    void Clear();               // keeps the capacity, unless it is shared
    void Grow(uint32_t count);  // makes room for bytes that the caller fills in
    void Reserve(uint32_t capacity);
    void Append(const void* bytes, uint32_t count) {  // the bytes must not lie in this buffer
        if (!m_block || m_block->references.Get() != 1 || count > m_block->capacity - m_block->size) MakeRoom(count);
        if (!count) return;
        std::memcpy(m_block->data + m_block->size, bytes, count);
        m_block->size += count;
    }

private:
    struct Block {
        osdep::AtomicCounter references{1};
        uint8_t* data = nullptr;
        uint32_t capacity = 0;
        uint32_t size = 0;
    };
    void Release();
    void MakeRoom(uint32_t count);
    void MakeWritable();

    Block* m_block;
};

// Copies the bytes of one value in the reverse order.
void ReverseCopy(size_t count, void* destination, const void* source);

class IOutputBuffer {
public:
    virtual void Write(ConstBuffer bytes) = 0;
    virtual ~IOutputBuffer() = default;
};

class MemBufferOutputBuffer final : public IOutputBuffer {
public:
    explicit MemBufferOutputBuffer(uint32_t capacity) : m_buffer(capacity) {}
    void Write(ConstBuffer bytes) override { m_buffer.Append(bytes.Data(), bytes.Size()); }
    const AutoBuffer& GetBuffer() const { return m_buffer; }

private:
    AutoBuffer m_buffer;
};

}  // namespace zd::pemso
