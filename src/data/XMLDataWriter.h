// Writes typed values as XML text: XMLDataFormat.h shows the form. The text goes into a handle that grows, into a block
// of fixed size, or nowhere: then it is only counted.
//
//     XMLDataWriter writer(handle);
//     writer.WriteData(type, data, false);
//     if (MgErr err = writer.Error()) ...
//
// The first failure sticks, and nothing is written after it.
#pragma once
#include "data/IXMLData.h"

class IUnknown;
class QxVariant;

class XMLDataWriter {
public:
    // Writes the attributes of variants, and an element of its own for empty variants.
    enum Option : uint32_t { kWithAttributes = 1 };

    XMLDataWriter() = default;             // only counts bytes
    explicit XMLDataWriter(UHandle text);  // borrows the handle; null: only counts bytes
    XMLDataWriter(void* text, uint32_t size);
    XMLDataWriter(const XMLDataWriter&) = delete;
    XMLDataWriter& operator=(const XMLDataWriter&) = delete;

    // The order of the virtual functions is fixed. Null data are written without a value, which tells readers the type.
    // The answers are the lengths of the written text, also after an error unless a comment says otherwise.
    virtual uint32_t WriteI8(const int8_t* data);
    virtual uint32_t WriteU8(const uint8_t* data);
    virtual uint32_t WriteI16(const int16_t* data);
    virtual uint32_t WriteU16(const uint16_t* data);
    virtual uint32_t WriteI32(const int32_t* data);
    virtual uint32_t WriteU32(const uint32_t* data);
    virtual uint32_t WriteI64(const int64_t* data);
    virtual uint32_t WriteU64(const uint64_t* data);
    virtual uint32_t WriteSGL(const void* data);
    virtual uint32_t WriteDBL(const void* data);
    virtual uint32_t WriteEXT(const void* data);
    virtual uint32_t WriteCSG(const void* data);
    virtual uint32_t WriteCDB(const void* data);
    virtual uint32_t WriteCXT(const void* data);
    virtual uint32_t WriteFixedPoint(const TDImpPtr& type, const void* data);  // writes the whole element
    virtual uint32_t WriteBoolean(const uint8_t* data);
    virtual uint32_t WritePath(const void* data);
    virtual uint32_t WriteString(const LStrHandle* data);
    virtual uint32_t WriteRawString(const LStrHandle* data);  // without escapes
    // Writes a complete element, and answers the length of its text. classIds: also writes the ids of object refnums'
    // classes, which readers refuse.
    virtual uint32_t WriteData(const TDImpPtr& type, const void* data, bool classIds);
    virtual uint32_t WriteFormatted(const char* format,
                                    ...);        // writes up to 255 bytes, formatted as by SPrintf
    virtual uint32_t WritePStr(ConstPStr text);  // this and the next one write escapes
    virtual uint32_t WriteCStr(const char* text);
    virtual uint32_t WriteBytes(const void* bytes, uint32_t count);  // 0 after a failure
    virtual uint32_t WriteDimSize(int32_t size);
    virtual uint32_t WriteNumElts(int32_t count);
    virtual uint32_t WriteClassInstance(ConstPStr label, const void* data);
    virtual uint32_t WriteRefnumValue(const TDImpPtr& type, const void* data);
    virtual uint32_t WriteRefnumInfo(const TDImpPtr& type, bool classIds);
    virtual uint32_t WriteEnumU8(const TDImpPtr& type, const uint8_t* data);
    virtual uint32_t WriteEnumU16(const TDImpPtr& type, const uint16_t* data);
    virtual uint32_t WriteEnumU32(const TDImpPtr& type, const uint32_t* data);
    virtual uint32_t WriteEscaped(const void* bytes, int32_t count);
    virtual ~XMLDataWriter();  // reports an error

    void SetOptions(uint32_t options) { m_options = options; }
    uint32_t Options() const { return m_options; }
    MgErr Error() const { return m_error; }
    void SetError(MgErr err) {  // a later error is ignored
        if (!m_error) m_error = err;
    }
    uint32_t Length() const { return m_length; }  // the length of the text until now

protected:
    // A handle for a long string: the text begins behind its count. The room is doubled when it is full.
    struct LongString {
        UHandle handle;
    };
    explicit XMLDataWriter(LongString text);

private:
    friend MgErr FlattenToXML(LStrHandle* text, const TDImpPtr& type, const void* data, uint32_t options,
                              bool classIds);

    bool _Reserve(uint32_t count);
    template <size_t size>
    void Put(const char (&text)[size]) {
        Put(text, size - 1);
    }
    void Put(const char* text, uint32_t count);
    void Open(const char* tag, ConstPStr label);  // "<tag>\n<Name>label</Name>\n"
    void Close(const char* tag);
    void OpenLine(const char* tag, const char* text);  // "<tag>text</tag>\n"
    template <class T>
    uint32_t WriteInteger(const T* data);
    uint32_t WriteReal(const void* data, uint16_t typeCode);
    uint32_t WriteComplex(const void* data, uint16_t typeCode);
    template <class T>
    uint32_t WriteEnum(const TDImpPtr& type, const T* data);
    void WriteBody(const TDImpPtr& type, uint16_t code, const void* data, bool classIds);
    void _WriteArray(const TDImpPtr& type, const UHandle* data, bool classIds);
    void _WriteArrayInterface(const TDImpPtr& type, IUnknown* array, bool classIds);
    void WriteCluster(const TDImpPtr& type, const void* data, bool classIds);
    void WriteVariant(const QxVariant* const* data, bool classIds);
    MgErr _WriteAttributes(const QxVariant* variant, bool classIds);
    void WriteMeasureData(const TDImpPtr& type, const void* data, bool classIds);
    void WriteClass(const TDImpPtr& type);
    void WriteSet(const TDImpPtr& type, const void* data, bool classIds);
    void WriteMap(const TDImpPtr& type, const void* data, bool classIds);

    uint32_t m_options = 0;
    MgErr m_error = kErrNone;
    uint32_t m_length = 0;
    uint32_t m_capacity = 0;
    uint8_t* m_text = nullptr;
    UHandle m_handle = nullptr;
    uint32_t m_offset = 0;  // where the text begins in the handle
};

// Writes a value as text, into a long string that gets exactly the size of the text. text null: only finds out whether
// the value can be written. After an error the string is unchanged.
MgErr FlattenToXML(LStrHandle* text, const TDImpPtr& type, const void* data, uint32_t options, bool classIds);
inline MgErr WriteDataAsXMLString(LStrHandle* text, const TDImpPtr& type, const void* data) {
    return FlattenToXML(text, type, data, 0, false);
}
MgErr FlatXMLSize(const TDImpPtr& type, const void* data, uint32_t* size, uint32_t options, bool classIds);

// Write parts of elements for other components. writer null: they only count. The answers are lengths.
uint32_t XMLWriteOrCountText(XMLDataWriter* writer, const char* text);  // without escapes
uint32_t XMLWriteOrCountPStr(XMLDataWriter* writer, ConstPStr text);    // with escapes
uint32_t XMLWriteOrCountLStr(XMLDataWriter* writer, const LStrHandle* text);
uint32_t XMLWriteOrCountU32(XMLDataWriter* writer, uint32_t value);
uint32_t XMLWriteOrCountU16(XMLDataWriter* writer, uint16_t value);
uint32_t XMLWriteOrCountI16(XMLDataWriter* writer, int16_t value);
uint32_t XMLWriteOrCountData(XMLDataWriter* writer, const TDImpPtr& type, const void* data, uint32_t options);
// Writes the whole element.
uint32_t XMLWriteOrCountFixedPoint(XMLDataWriter* writer, const TDImpPtr& type, const void* data);
uint32_t XMLWriteOrCountRefnumValue(XMLDataWriter* writer, const TDImpPtr& type, const void* data);
uint32_t XMLWriteOrCountRefnumInfo(XMLDataWriter* writer, const TDImpPtr& type, bool classIds);
uint32_t XMLEscapedLength(const void* bytes, int32_t count);

class XMLDataInterface final : public IXMLData {
public:
    MgErr Flatten(LStrHandle* text, const TDImpPtr& type, const void* data, uint32_t options) override {
        return FlattenToXML(text, type, data, options, false);
    }
};
XMLDataInterface* GetXMLDataInterface();
