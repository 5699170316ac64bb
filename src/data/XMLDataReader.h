// Reads typed values from XML text. XMLDataFormat.h shows the form. The type of the value decides what is read: the
// text must fit it. Only a variant takes its type from the text.
//
// The reader searches its way through the text and builds no tree. Comments may stand anywhere. The first failure
// sticks, and nothing is read after it.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/Errors.h"
#include "tdcore/TDImpPtr.h"

class IUnknown;
class QxVariant;
struct XMLElementName;

class XMLDataReader {
public:
    static constexpr uint32_t kMostNested = 256;  // elements in elements

    // What is read. Only numbers: nothing changes the text; then it is read where it lies, unless it has comments.
    enum Holds { kAnything, kNumbers, kPictures };
    XMLDataReader(const void* text, size_t count, uint32_t version, uint64_t context, Holds what = kAnything);
    XMLDataReader(const XMLDataReader&) = delete;
    XMLDataReader& operator=(const XMLDataReader&) = delete;

    // The order of the virtual functions is fixed.
    virtual MgErr GetError() const { return m_error; }
    virtual uint32_t GetVersion() const { return m_version; }   // of the data
    virtual uint64_t GetContext() const { return m_context; }   // the application context that types belong to
    // Replaces the value. Without data it reads no more than where the element begins and its name. The prototype,
    // which may be null, is a value of the same type: variants get the types that its variants have.
    virtual MgErr ReadData(const TDImpPtr& type, void* data, const void* prototype);
    // A cluster whose elements may have come, gone and moved since it was saved: they are found by type and name.
    virtual MgErr ReadClusterByName(const TDImpPtr& type, void* data, const void* prototype);
    virtual ~XMLDataReader();  // reports a failure

    void SetError(MgErr err) {  // the first one stays
        if (!m_error) m_error = err;
    }
    // For what else stands in the text of a class instance.
    uint32_t ElementLength();       // of the next element, all inside included; 0 and an error when there is none
    void Skip(uint32_t byteCount);  // moves on
    // Behind the cursor. What lies before it may have been rewritten to other lengths.
    size_t Left() const { return Text().size() - m_cursor; }
    // The text of an element that holds nothing else, without blanks around it; "<name/>" is an empty one.
    bool ReadTextElement(std::string_view name, std::string_view* text);

private:
    enum TagKind { kStartTag, kEndTag, kEmptyTag };
    struct Tag {
        std::string_view name;
        TagKind kind;
    };
    class Nesting {  // counts the elements that are open: text could nest them until the stack is full
    public:
        explicit Nesting(XMLDataReader& reader) : m_reader(reader) {
            if (++reader.m_nested > kMostNested) reader.SetError(kErrXMLWrongElement);
        }
        ~Nesting() { m_reader.m_nested--; }
        Nesting(const Nesting&) = delete;
        Nesting& operator=(const Nesting&) = delete;

    private:
        XMLDataReader& m_reader;
    };

    // Positions in the text; npos when there is none.
    static constexpr size_t npos = std::string_view::npos;
    std::string_view Text() const { return m_given.data() ? m_given : m_text; }
    size_t Find(std::string_view what) const { return Text().find(what, m_cursor); }

    bool Fail(MgErr err) {
        SetError(err);
        return false;
    }
    // Each answers false when the reader has failed.
    bool NextTag(size_t* open, size_t* close, MgErr err);  // "<" and ">"; the cursor stays
    bool ReadTag(Tag* tag);
    bool PeekTag(std::string_view name, TagKind* kind = nullptr);  // never fails
    bool ExpectTag(std::string_view name, TagKind kind);
    bool ExpectEndTag(std::string_view name);
    const XMLElementName* ReadTypeTag();  // null when it fails
    bool ReadNameElement(std::string* name = nullptr);
    bool ReadPlainElement(std::string_view name, bool mayBeEmptyTag, std::string_view* content);
    bool ReadVal(std::string_view* content, std::string_view elementName);
    bool ReadCount(std::string_view name, int32_t* count);  // of digits alone
    bool SkipElement(std::string* name = nullptr);
    bool SkipToEnd(std::string_view name);  // of the element that the cursor stands in

    // Most text is numbers as the writer writes them. True when one has been read; else nothing has happened.
    bool ReadPlainNumber(uint16_t code, void* data);
    bool OpenVariantWrappers(uint32_t* count, bool* isEmpty);
    void ReadBody(const TDImpPtr& type, uint16_t code, const XMLElementName& element, void* data,
                  const void* prototype);
    void ReadText(const TDImpPtr& type, std::string_view element, void* data);
    void ReadPath(void* data);
    void ReadEnum(const TDImpPtr& type, std::string_view element, void* data);
    void ReadArray(const TDImpPtr& type, UHandle* array, const void* prototype);
    void ReadArrayInterface(const TDImpPtr& type, IUnknown* array, const void* prototype);
    void ReadCluster(const TDImpPtr& type, void* data, const void* prototype);
    void ReadSet(const TDImpPtr& type, void* data);
    void ReadMap(const TDImpPtr& type, void* data);
    void ReadMeasureData(const TDImpPtr& type, std::string_view element, void* data, const void* prototype);
    bool RewriteOldWaveform();
    void ReadRefnum(const TDImpPtr& type, void* data);
    void ReadFixedPoint(const TDImpPtr& type, void* data);
    bool ReadFixedPointFormat(uint32_t* wordLength, int16_t* integerLength, bool* isSigned);

    void ReadVariant(QxVariant** variant, const QxVariant* prototype, const XMLElementName& element, size_t start);
    void ReadContents(QxVariant& variant, const QxVariant* prototype);
    void ReadAttributes(QxVariant& variant, const QxVariant* prototype);
    TDImpPtr ReadType(bool passOver = true);  // of the next element, behind which the cursor goes; null when it fails
    TDImpPtr ReadMemberType();                // what all elements of an array or a set have
    TDImpPtr ReadTypeBody(const XMLElementName& element, const std::string& name);
    TDImpPtr ReadClusterType(const std::string& name);

    std::string_view m_given;  // when it is read where it lies; else a copy without comments
    std::string m_text;
    size_t m_cursor = 0;
    MgErr m_error = kErrNone;
    uint32_t m_version;
    uint64_t m_context;
    uint32_t m_nested = 0;
    // Where the last end tag of each element name stands, as far as it has been looked for.
    static constexpr size_t kMostNames = 64;
    size_t m_lastEndTags[kMostNames] = {};
};

// What else a class instance consists of. Failures are the reader's.
uint32_t XMLReadNumLevelsElement(XMLDataReader& reader);
void XMLReadClassElement(XMLDataReader& reader, PStr name);  // cut to 255 bytes
MgErr XMLReadVersionElement(XMLDataReader& reader, uint16_t parts[4]);  // major first
inline uint32_t XMLElementTextLength(XMLDataReader& reader) { return reader.ElementLength(); }

// A whole text. After a failure the value is the type's default. Without data the text is only checked.
MgErr UnFlattenFromXML(LStrHandle text, const TDImpPtr& type, void* data, const void* prototype, uint64_t context);
// After a failure the value is what has been read; it can be released.
MgErr ReadValueFromXML(LStrHandle text, const TDImpPtr& type, void* data, const void* prototype, uint64_t context);
