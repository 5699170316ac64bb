// Bytes on their way: buffers that copies share until one of them writes, views of bytes, and what writers write into.
#pragma once
#include <cstring>

#include "wuq_shared/osdep/Synchronization.h"

namespace zd::pemso {

class ConstBuffer {  // borrowed bytes
public:
    ConstBuffer(const void* data, uint32_t size) : m_data(static_cast<const uint8_t*>(data)), m_size(size) {}
    ConstBuffer(const void* begin, const void* end);  // throws OutOfRange unless the size fits 32 bits
    const uint8_t* Data() const { return m_data; }
    uint32_t Size() const { return m_size; }

private:
    const uint8_t* m_data;
    uint32_t m_size;
};

// One buffer is used by one thread at a time; those that share its bytes may be anywhere.
class AutoBuffer {
public:
    explicit AutoBuffer(uint32_t capacity = 0);
    AutoBuffer(const void* bytes, uint32_t count) : m_block(nullptr) { Append(bytes, count); }
    AutoBuffer(const AutoBuffer& other);
    AutoBuffer& operator=(const AutoBuffer& other);
    ~AutoBuffer() { Release(); }

    uint8_t* Data() const { return m_block ? m_block->data : nullptr; }  // to be written only after Grow
    uint32_t Size() const { return m_block ? m_block->size : 0; }
    ConstBuffer AsConstBuffer() const { return ConstBuffer(Data(), Size()); }

    void Clear();               // keeps the capacity, unless it is shared
    void Grow(uint32_t count);  // by bytes that the caller fills
    void Reserve(uint32_t capacity);
    void Append(const void* bytes, uint32_t count) {  // from anywhere but this buffer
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

void ReverseCopy(size_t count, void* destination, const void* source);  // the bytes of one value in the other order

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
