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
    static constexpr uint32_t kMostNested = 256;  // the most elements within elements

    // The data that will be read. kNumbers: the text can't change meanwhile, so it is only copied if it has comments.
    enum Holds { kAnything, kNumbers, kPictures };
    XMLDataReader(const void* text, size_t count, uint32_t version, uint64_t context, Holds what = kAnything);
    XMLDataReader(const XMLDataReader&) = delete;
    XMLDataReader& operator=(const XMLDataReader&) = delete;

    // The order of the virtual functions is fixed.
    virtual MgErr GetError() const { return m_error; }
    virtual uint32_t GetVersion() const { return m_version; }  // the version that saved the data
    virtual uint64_t GetContext() const { return m_context; }  // the application context that types belong to
    // Reads a value, which replaces the old one. Without data it only finds the element, and reads its name. prototype:
    // null, or a value of the same type, whose variants determine the types for those that are read.
    virtual MgErr ReadData(const TDImpPtr& type, void* data, const void* prototype);
    // Finds the elements of a cluster by type and name, since they may have been added, removed or moved after it was
    // saved.
    virtual MgErr ReadClusterByName(const TDImpPtr& type, void* data, const void* prototype);
    virtual ~XMLDataReader();  // reports an error

    void SetError(MgErr err) {  // a later error is ignored
        if (!m_error) m_error = err;
    }
    // For the other parts of a class instance's text.
    // The length of the next element with its content; 0 and an error when there is none.
    uint32_t ElementLength();
    void Skip(uint32_t byteCount);  // moves the cursor forward
    // The length of the text behind the cursor. That before it may have changed by rewriting.
    size_t Left() const { return Text().size() - m_cursor; }
    // Reads an element that contains only text, and removes the blanks around it. "<name/>" has an empty text.
    bool ReadTextElement(std::string_view name, std::string_view* text);

private:
    enum TagKind { kStartTag, kEndTag, kEmptyTag };
    struct Tag {
        std::string_view name;
        TagKind kind;
    };
    class Nesting {  // counts open elements: without a limit, a text could nest them until the stack is full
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

    // Positions in the text. npos: not found.
    static constexpr size_t npos = std::string_view::npos;
    std::string_view Text() const { return m_given.data() ? m_given : m_text; }
    size_t Find(std::string_view what) const { return Text().find(what, m_cursor); }

    bool Fail(MgErr err) {
        SetError(err);
        return false;
    }
    // These answer false after an error.
    bool NextTag(size_t* open, size_t* close, MgErr err);  // finds the next "<" and ">" without moving the cursor
    bool ReadTag(Tag* tag);
    bool PeekTag(std::string_view name, TagKind* kind = nullptr);  // never causes an error
    bool ExpectTag(std::string_view name, TagKind kind);
    bool ExpectEndTag(std::string_view name);
    const XMLElementName* ReadTypeTag();  // null after an error
    bool ReadNameElement(std::string* name = nullptr);
    bool ReadPlainElement(std::string_view name, bool mayBeEmptyTag, std::string_view* content);
    bool ReadVal(std::string_view* content, std::string_view elementName);
    bool ReadCount(std::string_view name, int32_t* count);  // the text must consist of digits
    bool SkipElement(std::string* name = nullptr);
    bool SkipToEnd(std::string_view name);  // skips the rest of the element around the cursor

    // Reads a number quickly if its text looks as the writer makes it, as most do. Otherwise it answers false, and
    // nothing has happened.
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
    // The type of the next element; moves behind it if passOver is true; null after an error.
    TDImpPtr ReadType(bool passOver = true);
    TDImpPtr ReadMemberType();  // the common type of an array's or a set's elements
    TDImpPtr ReadTypeBody(const XMLElementName& element, const std::string& name);
    TDImpPtr ReadClusterType(const std::string& name);

    std::string_view m_given;  // the given text, if it is read in place; otherwise m_text is a copy without comments
    std::string m_text;
    size_t m_cursor = 0;
    MgErr m_error = kErrNone;
    uint32_t m_version;
    uint64_t m_context;
    uint32_t m_nested = 0;
    // The position of the last end tag for each element name, if it has been searched for.
    static constexpr size_t kMostNames = 64;
    size_t m_lastEndTags[kMostNames] = {};
};

// These read the other parts of a class instance. The reader keeps their errors.
uint32_t XMLReadNumLevelsElement(XMLDataReader& reader);
void XMLReadClassElement(XMLDataReader& reader, PStr name);             // longer names are cut to 255 bytes
MgErr XMLReadVersionElement(XMLDataReader& reader, uint16_t parts[4]);  // the major version comes first
inline uint32_t XMLElementTextLength(XMLDataReader& reader) { return reader.ElementLength(); }

// Reads a whole text. After an error the value is its type's default. Without data the text is only checked.
MgErr UnFlattenFromXML(LStrHandle text, const TDImpPtr& type, void* data, const void* prototype, uint64_t context);
// As above, but after an error the value has the data that were read before.
MgErr ReadValueFromXML(LStrHandle text, const TDImpPtr& type, void* data, const void* prototype, uint64_t context);
