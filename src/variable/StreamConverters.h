// How the elements of network streams become bytes and back. The library that carries them knows no types: it asks the
// factory for a converter, and has that fill and read its buffers. The order of the virtual functions is fixed.
//
//     format 1  flex data without a type                            values of any type
//     format 2  big-endian bytes, format 3 bytes as in memory       numbers, Booleans
//               u32 length of all | elements, in the same order     one-dimensional arrays of them
#pragma once
#include "mgcore/MgTypes.h"

class TDImpPtr;

namespace zd::nwstreams {

class ElementBuffer {  // the bytes of one element
public:
    virtual uint32_t GetSize() const = 0;
    virtual MgErr Resize(uint32_t size) = 0;
    virtual uint8_t* GetWritableData() = 0;
    virtual const uint8_t* GetData() const = 0;

protected:
    ~ElementBuffer() = default;
};
class WritingSequence {
public:
    virtual ElementBuffer* Next() = 0;
    virtual void Commit() = 0;  // passes on the buffer that was filled last

protected:
    ~WritingSequence() = default;
};
class ReadingSequence {
public:
    virtual ElementBuffer* Next() = 0;
    virtual void Rewind() = 0;
    virtual uint32_t Count() const = 0;

protected:
    ~ReadingSequence() = default;
};

// Results are error codes; nothing is thrown. An array for several elements has one dimension more than an element.
// Rings hold a whole number of elements; only elements of a fixed size are put into rings.
class IDataConverter {
public:
    virtual MgErr SerializeElement(const void* value, ElementBuffer* buffer) = 0;
    virtual MgErr SerializeElements(uint32_t count, const UHandle* array, WritingSequence* sequence) = 0;
    virtual MgErr SerializeElementsToRing(uint32_t count, const UHandle* array, uint8_t* destination, uint8_t* ring,
                                          uint8_t* ringEnd) = 0;
    virtual MgErr DeserializeElement(const ElementBuffer* buffer, void* value) = 0;
    virtual MgErr DeserializeElements(ReadingSequence* sequence, UHandle* array) = 0;
    virtual MgErr DeserializeElementsFromRing(uint32_t count, const uint8_t* source, const uint8_t* ring,
                                              const uint8_t* ringEnd, UHandle* array) = 0;
    virtual uint32_t getFixedDataSize() const = 0;  // size of every element; 0: sizes differ
    virtual void Release() = 0;

protected:
    virtual ~IDataConverter() = default;
};

// Types are passed as flex data without a value.
class IDataConverterFactory {
public:
    static constexpr uint32_t kFormats = 3;
    virtual MgErr GetSupportedFormats(const void* type, uint32_t typeBytes, uint8_t* formats, uint32_t* count) = 0;
    virtual MgErr CreateConverter(uint8_t format, const void* type, uint32_t typeBytes, IDataConverter** converter) = 0;
    virtual void Release() = 0;

protected:
    virtual ~IDataConverterFactory() = default;
};

}  // namespace zd::nwstreams

namespace zd::variable {

nwstreams::IDataConverterFactory* GetDataConverterFactory();
bool IsRawFormatType(const TDImpPtr& type);

}  // namespace zd::variable
