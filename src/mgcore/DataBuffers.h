// Sources and sinks of raw bytes for binary readers and writers. Each holds its first error: once it is set, nothing
// more is read or written. A buffer belongs to one thread at a time.
#pragma once
#include "mgcore/MgTypes.h"

// The order of the virtual functions is fixed, in both base classes.
class InputBuf {
public:
    InputBuf() = default;
    InputBuf(const InputBuf&) = delete;
    InputBuf& operator=(const InputBuf&) = delete;

    // The next count bytes, valid until the next call; null for 0 bytes and on an error. *error receives the buffer's
    // error. With got, fewer bytes at the end of the data are no error, and *got says how many there are. Peeking does
    // not consume them.
    virtual const uint8_t* GetBytes(size_t count, MgErr* error, size_t* got = nullptr, bool peek = false) = 0;
    virtual uint64_t Position() const = 0;  // bytes consumed
    virtual uint64_t Size() const = 0;      // all bytes; 0 once an error is set
    virtual ~InputBuf() = default;

    // GetBytes without a virtual call, for bytes that are at hand; null means: ask GetBytes.
    const uint8_t* TakeFast(size_t count) {
        if (count > static_cast<size_t>(m_end - m_next)) return nullptr;
        const uint8_t* bytes = m_next;
        m_next += count;
        return bytes;
    }
    uint64_t BytesLeft() const {
        const uint64_t size = Size(), position = Position();
        return size > position ? size - position : 0;
    }

protected:
    // Unread bytes that lie in memory. A class that leaves them null is asked through GetBytes every time.
    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
};

class OutputBuf {
public:
    OutputBuf() = default;
    OutputBuf(const OutputBuf&) = delete;
    OutputBuf& operator=(const OutputBuf&) = delete;
    virtual ~OutputBuf() = default;

    // Room for the next count bytes, to be filled before the next call; null for 0 bytes, on an error, and from a
    // buffer that only counts. *error receives the buffer's error.
    virtual uint8_t* Reserve(size_t count, MgErr* error) = 0;
    virtual uint64_t Count() const = 0;  // bytes reserved
    virtual bool IsPreflight() const { return false; }

    // Reserve without a virtual call, where there is room at hand; null means: ask Reserve.
    uint8_t* ReserveFast(size_t count) {
        if (count > static_cast<size_t>(m_end - m_next)) return nullptr;
        uint8_t* bytes = m_next;
        m_next += count;
        return bytes;
    }

protected:
    // Free room in memory. A class that leaves it null is asked through Reserve every time.
    uint8_t* m_next = nullptr;
    uint8_t* m_end = nullptr;
};

// What the two memory inputs share.
class BlockInputBuf : public InputBuf {
public:
    const uint8_t* GetBytes(size_t count, MgErr* error, size_t* got = nullptr, bool peek = false) final;
    uint64_t Position() const final { return static_cast<uint64_t>(m_next - m_start); }
    uint64_t Size() const final { return m_error ? 0 : static_cast<uint64_t>(m_end - m_start); }

protected:
    void SetData(const uint8_t* data, size_t size);
    void Fail(MgErr error);

    MgErr m_error = kErrNone;
    const uint8_t* m_start = nullptr;
};

// Over a caller's block, which must outlive it.
class MemInputBuf final : public BlockInputBuf {
public:
    MemInputBuf(const void* data, size_t size);
    ~MemInputBuf() override;
};

// Over the bytes of a long string, which it takes out of the caller's variable.
class LStrInputBuf final : public BlockInputBuf {
public:
    explicit LStrInputBuf(LStrHandle* text);
    ~LStrInputBuf() override;
    LStrHandle ReleaseHandle();  // back to the caller; ends the reading with error 1

private:
    LStrHandle m_handle;
};

// Stores nothing: a first pass that finds the size of the output.
class PreflightOutputBuf final : public OutputBuf {
public:
    uint8_t* Reserve(size_t count, MgErr* error) override;
    uint64_t Count() const override { return m_count; }
    bool IsPreflight() const override { return true; }

private:
    uint64_t m_count = 0;
};

// Into a caller's block, which must outlive it.
class StaticOutputBuf final : public OutputBuf {
public:
    StaticOutputBuf(void* buffer, size_t size);
    ~StaticOutputBuf() override;
    uint8_t* Reserve(size_t count, MgErr* error) override;
    uint64_t Count() const override { return static_cast<uint64_t>(m_next - m_start); }

private:
    MgErr m_error = kErrNone;
    uint8_t* m_start;
};

// What the two growing outputs share: a handle with the bytes written behind a header.
class GrowingOutputBuf : public OutputBuf {
public:
    ~GrowingOutputBuf() override;
    uint8_t* Reserve(size_t count, MgErr* error) final;
    uint64_t Count() const final { return static_cast<uint64_t>(m_next - m_start); }

protected:
    GrowingOutputBuf(size_t headerSize, size_t mostBytes) : m_headerSize(headerSize), m_mostBytes(mostBytes) {}
    void SetHandle(UHandle handle, size_t capacity);  // null: memory ran out
    void Fail(MgErr error);
    UHandle TrimHandle();  // borrowed, cut to the bytes written; null on an error

    MgErr m_error = kErrNone;
    UHandle m_handle = nullptr;

private:
    const size_t m_headerSize;
    const size_t m_mostBytes;
    uint8_t* m_start = nullptr;
};

class HandleOutputBuf final : public GrowingOutputBuf {
public:
    explicit HandleOutputBuf(size_t capacity);
    ~HandleOutputBuf() override;
    // The handle, cut to the bytes written; null when an error is set. Detached it belongs to the caller.
    UHandle ReleaseHandle(bool detach);
};

class LStrOutputBuf final : public GrowingOutputBuf {
public:
    explicit LStrOutputBuf(size_t capacity) : LStrOutputBuf(nullptr, capacity) {}
    // Takes the handle and writes over what it holds. Capacity 0: as large as it is, or 4096 for a new one.
    LStrOutputBuf(LStrHandle handle, size_t capacity);
    ~LStrOutputBuf() override;
    LStrHandle ReleaseHandle(bool detach);  // as HandleOutputBuf
};

// The message with which a buffer, reader or writer ends after an error; nothing without one.
void ReportStreamEnd(const char* className, MgErr error);
