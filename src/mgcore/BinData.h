// Typed reads and writes over a buffer and a byte order, with one sticky error: once it is set, reads give zero or
// empty and writes do nothing, so that one check of Status() at the end is enough.
//
//     MemInputBuf buffer(bytes, size);
//     BinDataReader in(&buffer, GetSwappingEndianizer());
//     const int32_t count = in.ReadInt32();
//     if (MgErr err = in.Status()) return err;
//
// Neither class owns its buffer. The order of the virtual functions and of the fields is fixed; derived classes add
// theirs behind them.
#pragma once
#include <cstring>
#include <iosfwd>  // for std::string; whoever reads or writes one includes <string>

#include "mgcore/DataBuffers.h"
#include "mgcore/Endianizer.h"
#include "mgcore/Path.h"

class BinDataReader {
public:
    BinDataReader(InputBuf* in, const Endianizer* order) : m_order(order), m_swaps(order->IsSwapping()), m_in(in) {}
    BinDataReader(const BinDataReader&) = delete;
    BinDataReader& operator=(const BinDataReader&) = delete;

    virtual void Align(uint32_t multiple);  // skips up to a position that is a multiple
    virtual InputBuf* GetInputBuf() const { return m_in; }
    virtual MgErr Status();  // the first error of the reader, or else of its buffer
    virtual uint8_t ReadUInt8() { return Read<uint8_t>(); }
    virtual int8_t ReadInt8() { return Read<int8_t>(); }
    virtual int16_t ReadInt16() { return Read<int16_t>(); }
    virtual uint16_t ReadUInt16() { return Read<uint16_t>(); }
    virtual int32_t ReadInt32() { return Read<int32_t>(); }
    virtual uint32_t ReadUInt32() { return Read<uint32_t>(); }
    virtual int64_t ReadInt64() { return Read<int64_t>(); }
    virtual uint64_t ReadUInt64() { return Read<uint64_t>(); }
    virtual uint32_t ReadFourCC();  // compares with FourCC("abcd") in every byte order
    virtual float ReadFloat32() { return __builtin_bit_cast(float, Read<uint32_t>()); }
    virtual double ReadFloat64() { return __builtin_bit_cast(double, Read<uint64_t>()); }
    virtual long double ReadFloatExt();
    virtual uint8_t ReadBool() { return Read<uint8_t>(); }  // the byte as stored
    virtual void ReadPath(Path* path);                      // makes a new Path when *path is null
    // Length byte, text, and padding up to a multiple of the alignment. The buffer has room for 256 bytes.
    virtual void ReadPStr(PStr text, uint32_t alignment);
    virtual void ReadPStrString(std::string& text, uint32_t alignment);
    // A signed 32-bit count and the text. When fewer bytes follow than a count up to 2 MB says, the rest of the text is
    // zeros and the status tells it; a larger count is refused before memory is taken.
    virtual void ReadLStrString(std::string& text);
    virtual LStrHandle ReadLStrHandle();                      // owned by the caller; null for the empty text
    virtual void ReadBytes(void* destination, size_t count);  // a null destination skips them
    // Consumes the bytes, and answers them. They are valid until the next read; null on an error.
    virtual const uint8_t* GetBytes(size_t count) { return Take(count); }
    virtual ~BinDataReader();

    // Reads an integer as ReadInt32 and its like do, but without a virtual call: faster for many in a row.
    template <class T>
    T Read() {
        const uint8_t* bytes = Take(sizeof(T));
        if (!bytes) return 0;
        T value;
        std::memcpy(&value, bytes, sizeof value);
        return m_swaps ? ReverseBytes(value) : value;
    }
    void SetStatus(MgErr error) {  // the first error wins
        if (!m_error) m_error = error;
    }
    const Endianizer* GetEndianizer() const { return m_order; }

private:
    const uint8_t* Take(size_t count) {
        if (m_error) return nullptr;
        const uint8_t* bytes = m_in->TakeFast(count);
        return bytes ? bytes : m_in->GetBytes(count, &m_error);
    }
    int32_t ReadLStrCount();

protected:
    const Endianizer* m_order;
    MgErr m_error = kErrNone;
    const bool m_swaps;  // the byte order of m_order
    InputBuf* m_in;
};

// Every write returns the bytes that the value takes in the output, also when the buffer only counts; 0 on an error.
class BinDataWriter {
public:
    BinDataWriter(OutputBuf* out, const Endianizer* order) : m_order(order), m_swaps(order->IsSwapping()), m_out(out) {}
    BinDataWriter(const BinDataWriter&) = delete;
    BinDataWriter& operator=(const BinDataWriter&) = delete;

    virtual MgErr Status();  // the first error of the writer, or else of its buffer
    virtual OutputBuf* GetOutputBuf() const { return m_out; }
    virtual OutputBuf* SetOutputBuf(OutputBuf* out);  // returns the previous one
    virtual size_t Align(uint32_t multiple);          // writes zeros up to a count that is a multiple
    virtual size_t WriteUInt8(uint8_t value) { return Write(value); }
    virtual size_t WriteInt8(int8_t value) { return Write(value); }
    virtual size_t WriteInt16(int16_t value) { return Write(value); }
    virtual size_t WriteUInt16(uint16_t value) { return Write(value); }
    virtual size_t WriteInt32(int32_t value) { return Write(value); }
    virtual size_t WriteUInt32(uint32_t value) { return Write(value); }
    virtual size_t WriteInt64(int64_t value) { return Write(value); }
    virtual size_t WriteUInt64(uint64_t value) { return Write(value); }
    virtual size_t WriteFourCC(uint32_t code) { return WriteBytes(&code, sizeof code); }
    virtual size_t WriteFloat32(float value) { return Write(__builtin_bit_cast(uint32_t, value)); }
    virtual size_t WriteFloat64(double value) { return Write(__builtin_bit_cast(uint64_t, value)); }
    virtual size_t WriteFloatExt(long double value);
    virtual size_t WriteBool(uint8_t value) { return Write(value); }  // the byte as it is
    virtual size_t WritePath(Path path);
    // Length byte, text, and zeros up to a multiple of the alignment. Null writes nothing.
    virtual size_t WritePStr(ConstPStr text, uint32_t alignment);
    virtual size_t WritePStrString(const std::string& text, uint32_t alignment);  // the first 255 bytes
    virtual size_t WriteLStrString(const std::string& text);
    virtual size_t WriteLStr(const LStr* text);  // null is the empty text
    virtual size_t WriteBytes(const void* source, size_t count);
    virtual ~BinDataWriter();

    // Writes an integer as WriteInt32 and its like do, but without a virtual call: faster for many in a row.
    template <class T>
    size_t Write(T value) {
        if (m_swaps) value = ReverseBytes(value);
        if (uint8_t* bytes = Reserve(sizeof value)) {
            std::memcpy(bytes, &value, sizeof value);
            return sizeof value;
        }
        return m_error ? 0 : sizeof value;
    }
    void SetStatus(MgErr error) {  // the first error wins
        if (!m_error) m_error = error;
    }
    const Endianizer* GetEndianizer() const { return m_order; }

private:
    uint8_t* Reserve(size_t count) {
        if (m_error) return nullptr;
        uint8_t* bytes = m_out ? m_out->ReserveFast(count) : nullptr;
        return bytes ? bytes : ReserveSlow(count);
    }
    uint8_t* ReserveSlow(size_t count);
    size_t WriteShortText(const void* text, size_t length, uint32_t alignment);
    size_t WriteLongText(const void* text, int64_t length);

protected:
    const Endianizer* m_order;
    MgErr m_error = kErrNone;
    const bool m_swaps;  // the byte order of m_order
    OutputBuf* m_out;
};
