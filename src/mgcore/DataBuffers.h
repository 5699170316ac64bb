// Sources and destinations of raw bytes for binary readers and writers. Each keeps its first error; after that nothing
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

    // GetBytes without a virtual call, for bytes that are in memory. Null: call GetBytes.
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
    // Unread bytes in memory. Classes that leave these null are asked through GetBytes every time.
    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
};

class OutputBuf {
public:
    OutputBuf() = default;
    OutputBuf(const OutputBuf&) = delete;
    OutputBuf& operator=(const OutputBuf&) = delete;
    virtual ~OutputBuf() = default;

    // Reserves room for the next count bytes, which the caller fills before the next call. Null for 0 bytes, on an
    // error, and from a buffer that only counts. *error receives the buffer's error.
    virtual uint8_t* Reserve(size_t count, MgErr* error) = 0;
    virtual uint64_t Count() const = 0;  // bytes reserved
    virtual bool IsPreflight() const { return false; }

    // Reserve without a virtual call, if there is room in memory. Null: call Reserve.
    uint8_t* ReserveFast(size_t count) {
        if (count > static_cast<size_t>(m_end - m_next)) return nullptr;
        uint8_t* bytes = m_next;
        m_next += count;
        return bytes;
    }

protected:
    // Free room in memory. Classes that leave these null are asked through Reserve every time.
    uint8_t* m_next = nullptr;
    uint8_t* m_end = nullptr;
};

// The common part of the two memory inputs.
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

// Reads a caller's block, which must outlive the buffer.
class MemInputBuf final : public BlockInputBuf {
public:
    MemInputBuf(const void* data, size_t size);
    ~MemInputBuf() override;
};

// Reads the bytes of a long string, which it takes out of the caller's variable.
class LStrInputBuf final : public BlockInputBuf {
public:
    explicit LStrInputBuf(LStrHandle* text);
    ~LStrInputBuf() override;
    LStrHandle ReleaseHandle();  // gives the string back to the caller, and ends the reading with error kErrBadArg

private:
    LStrHandle m_handle;
};

// Stores nothing: for a first pass that only finds the size of the output.
class PreflightOutputBuf final : public OutputBuf {
public:
    uint8_t* Reserve(size_t count, MgErr* error) override;
    uint64_t Count() const override { return m_count; }
    bool IsPreflight() const override { return true; }

private:
    uint64_t m_count = 0;
};

// Writes into a caller's block, which must outlive the buffer.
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

// The common part of the two growing outputs: a handle with the written bytes behind a header.
class GrowingOutputBuf : public OutputBuf {
public:
    ~GrowingOutputBuf() override;
    uint8_t* Reserve(size_t count, MgErr* error) final;
    uint64_t Count() const final { return static_cast<uint64_t>(m_next - m_start); }

protected:
    GrowingOutputBuf(size_t headerSize, size_t mostBytes) : m_headerSize(headerSize), m_mostBytes(mostBytes) {}
    void SetHandle(UHandle handle, size_t capacity);  // null: memory has run out
    void Fail(MgErr error);
    UHandle TrimHandle();  // cuts the handle to the written bytes; it stays the buffer's; null on an error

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
    // The handle, cut to the written bytes; null after an error. With detach it belongs to the caller.
    UHandle ReleaseHandle(bool detach);
};

class LStrOutputBuf final : public GrowingOutputBuf {
public:
    explicit LStrOutputBuf(size_t capacity) : LStrOutputBuf(nullptr, capacity) {}
    // Takes the handle over, and overwrites its contents. Capacity 0: the size of the handle, or 4096 for a new one.
    LStrOutputBuf(LStrHandle handle, size_t capacity);
    ~LStrOutputBuf() override;
    LStrHandle ReleaseHandle(bool detach);  // as HandleOutputBuf
};

// Reports the error with which a buffer, reader or writer ends. Does nothing without an error.
void ReportStreamEnd(const char* className, MgErr error);
