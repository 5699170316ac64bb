// The readers of the five forms of heap streams.
#pragma once
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "mgcore/MemoryManager.h"
#include "saveload/LoadContext.h"
#include "saveload/LoadFormat.h"

// Declares readers that turn heap streams of three binary and two textual forms into the same
// sequence of LoadFormat calls, so the code that loads objects needn't know the form. Each reader
// works on a LoadContext that it only refers to, and which has to outlive it. The binary readers
// keep a current tag with its payload and take values from that payload; the textual ones parse
// values from the context. Tags, attributes and flags of what was read last are kept between
// calls, so the calls have to follow the nesting of the stream.
class BinaryAttributeList final : public IAttributeList {
public:
    SaveLoadErr FindValueTag(int32_t attribute, const SLTag* table, const SLTag** out) const override;
    SaveLoadErr GetInt(int32_t attribute, int32_t* out) const override;
    void Clear() { m_pairs.clear(); }
    SaveLoadErr Add(int32_t attribute, int32_t value);

private:
    // Binary streams give attributes and values as numbers, so nothing has to be parsed when one
    // is looked up.
    struct Pair {
        int32_t attribute, value;
    };
    std::vector<Pair> m_pairs;
};

class TextAttributeList final : public IAttributeList {
public:
    SaveLoadErr FindValueTag(int32_t attribute, const SLTag* table, const SLTag** out) const override;
    SaveLoadErr GetInt(int32_t attribute, int32_t* out) const override;
    void Clear() { m_pairs.clear(); }
    // Relies on Find giving null for an attribute that isn't in the list.
    bool Has(int32_t attribute) const { return Find(attribute); }
    // Reads pairs of name="value" up to one of the two characters, and leaves that character.
    SaveLoadErr Read(LoadContext& in, char stop, char otherStop);

private:
    // Both parts stay text here, and are compared or converted only when someone asks for an
    // attribute by its number.
    struct Pair {
        std::string name, value;
    };
    // The result points into m_pairs, so it is no longer valid once the list is cleared or read
    // anew.
    const Pair* Find(int32_t attribute) const;
    std::vector<Pair> m_pairs;
};

// The common part of the binary forms: a current tag with its payload, and the values in the payload.
class LoadBinaryBase : public LoadFormat {
public:
    explicit LoadBinaryBase(LoadContext& in) : m_in(in) {}
    // Goes through the virtual ReadInteger, so each binary form reads the four bytes in its own
    // way. LoadBinary3 replaces the whole method.
    SaveLoadErr ReadTypeID(int32_t* out) override { return ReadInteger(out, 4); }
    // The limit is the longest text that a length byte can tell, so the buffer needs 256 bytes;
    // ReadStr31 needs only 32.
    SaveLoadErr ReadPStr(PStr out) override { return ReadShortText(out, 255); }
    SaveLoadErr ReadStr31(PStr out) override { return ReadShortText(out, 31); }
    SaveLoadErr ReadFloat32(float* out) override;
    SaveLoadErr ReadFloat64(double* out) override;
    SaveLoadErr ReadFloatExt(long double* out) override;
    SaveLoadErr ReadColor(uint32_t* out) override;
    SaveLoadErr ReadPattern(uint8_t (&out)[8]) override;
    SaveLoadErr ReadRect(Rect* out) override;
    SaveLoadErr ReadLongRect(Rect32* out) override;
    SaveLoadErr ReadPoint(Point* out) override;
    SaveLoadErr ReadLongPoint(Point32* out) override;
    SaveLoadErr ReadPStrList(CPStrHandle* out) override;
    SaveLoadErr ReadLStr(LStrHandle* text) override;
    SaveLoadErr ReadPath(Path* path) override;
    SaveLoadErr ReadDataSize(int32_t* size) override;
    SaveLoadErr ReadBytes(int32_t count, void* out) override;
    // Looks at the main stream alone, so a form with a second stream has to override it.
    bool AtEnd() const override { return m_in.IsAtEnd(); }

protected:
    size_t BytesLeft() const override { return m_in.BytesLeft(); }
    SaveLoadErr ReadShortText(PStr out, uint32_t room);
    template <class T>
    SaveLoadErr ReadNumbers(T* out, uint32_t count);
    void Reset();  // drops the current tag

    LoadContext& m_in;
    // Starts as the end tag, so no element seems to be open before the first tag is read.
    int32_t m_tagId = kEndTag;
    BinaryAttributeList m_attributes;
    // Borrowed bytes: the reader has no destructor that would free them. They are described by
    // m_size, and both change together with the current tag.
    const uint8_t* m_payload = nullptr;
    uint32_t m_size = 0;
};

bool ReadVarCount(LoadContext& in, uint32_t* out);  // false at the end of the stream
bool ReadVarInt8(LoadContext& in, int32_t* out);

// Also the base of LoadBinary3, which keeps the handling of tags and elements and changes only how
// some values are coded.
class LoadBinary2 : public LoadBinaryBase {
public:
    using LoadBinaryBase::LoadBinaryBase;
    SaveLoadErr GetAttributes(const IAttributeList** out) override;
    SaveLoadErr EndObjectBody() override;
    SaveLoadErr ReadReferenceUID(int32_t* uid) override;
    SaveLoadErr IsReference(bool* out) override;
    SaveLoadErr BeginElements(int32_t* count) override;
    // Arrays end just like the bodies of objects in this form; LoadBinary needs a method of its
    // own for them.
    SaveLoadErr EndArray() override { return EndObjectBody(); }
    SaveLoadErr ReadBool(bool* out) override;
    SaveLoadErr ReadInt64(int64_t* out) override;
    SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) override;
    SaveLoadErr SkipObject(const SLTag& tag) override;
    SaveLoadErr EndObject(const SLTag& tag) override;

protected:
    SaveLoadErr ReadInteger(int32_t* out, uint32_t size) override;
    // The hook for LoadBinary3. ReadTag is private and not virtual, so a derived form can change
    // the coding of attributes but not the layout of tags.
    virtual SaveLoadErr ReadAttribute(int32_t* attribute, int32_t* value);

    enum Kind : uint8_t { kOpens = 0, kComplete = 1, kCloses = 2 };  // the value 3 is invalid
    uint8_t m_kind = kOpens;

private:
    SaveLoadErr ReadTag();
    SaveLoadErr SkipTag(uint32_t depth);  // skips the element of the current tag
    // Works together with SkipTag, as a skipped element can hold further elements; both take the
    // depth of the nesting.
    SaveLoadErr SkipChildren(int32_t id, uint32_t depth);
    uint8_t m_sizeCode = 0;
};

class LoadBinary3 final : public LoadBinary2 {
public:
    // A constructor can't return an error, so callers learn from HasSideStream whether a needed
    // side stream was missing.
    LoadBinary3(LoadContext& in, uint32_t flags);
    bool HasSideStream() const { return m_sideStreamFound; }  // true also when the flags need no side stream
    bool IsBinary3() const override { return true; }
    SaveLoadErr ReadTypeID(int32_t* out) override;
    SaveLoadErr ReadRect(Rect* out) override;
    // Data left over in either stream means that the heap hasn't been read to its end.
    bool AtEnd() const override { return m_in.IsAtEnd() && m_side.IsAtEnd(); }

protected:
    SaveLoadErr ReadAttribute(int32_t* attribute, int32_t* value) override;

private:
    // These values are indexes into m_previous, whose size has to grow with a new one.
    enum Counter { kUIDs, kTypeIDs, kReferences };
    // Each counter has its own previous value, so reading a type ID doesn't disturb the row of
    // UIDs or references. The deltas have to be decoded in the order of the stream, each exactly
    // once.
    int32_t Decode(Counter counter, int32_t delta);

    const uint32_t m_flags;
    // Starts as an empty stream, which is what remains when the flags ask for none.
    LoadContext m_side{nullptr, 0};
    // True from the start, so that only a side stream that is needed and missing makes it false.
    bool m_sideStreamFound = true;
    // Unsigned, so that sums with the deltas of a damaged stream wrap around, where signed ones
    // would be undefined. All counters start at 0.
    uint32_t m_previous[3] = {};
};

// The older binary form.
class LoadBinary final : public LoadBinaryBase {
public:
    using LoadBinaryBase::LoadBinaryBase;
    SaveLoadErr GetAttributes(const IAttributeList** out) override;
    SaveLoadErr EndObjectBody() override;
    SaveLoadErr ReadReferenceUID(int32_t* uid) override;
    SaveLoadErr IsReference(bool* out) override;
    SaveLoadErr BeginElements(int32_t* count) override;
    SaveLoadErr EndArray() override;
    SaveLoadErr ReadBool(bool* out) override;
    // Takes one 64-bit number as it stands, while LoadBinary2 has a method of its own for these.
    SaveLoadErr ReadInt64(int64_t* out) override { return ReadNumbers(out, 1); }
    SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) override;
    SaveLoadErr SkipObject(const SLTag& tag) override;
    SaveLoadErr EndObject(const SLTag& tag) override;

protected:
    SaveLoadErr ReadInteger(int32_t* out, uint32_t size) override;

private:
    SaveLoadErr ReadTag();
    SaveLoadErr ReadMarker();  // reads the tag behind the element's own, unless that is current already
    SaveLoadErr ReadMarkerNumber(int32_t id, int32_t* out);
    SaveLoadErr ParseAttributes();
    SaveLoadErr SkipTag(uint32_t depth);  // skips the element of the current tag
    SaveLoadErr SkipChildren(uint32_t depth);
    // Objects and arrays both have such a tag behind the element's own; it tells which of the two
    // follows.
    bool IsMarker() const { return m_tagId == kObjectTag || m_tagId == kArrayTag; }
    void Consume();
    // Tells that the current tag is already the marker. Without it, a second call of ReadMarker
    // would read on into the next tag.
    bool m_markerRead = false;
};

// The common part of the two forms of text.
class LoadTextBase : public LoadFormat {
public:
    explicit LoadTextBase(LoadContext& in) : m_in(in) {}
    SaveLoadErr ReadTypeID(int32_t* out) override;
    SaveLoadErr ReadInt64(int64_t* out) override;
    SaveLoadErr ReadFloat64(double* out) override;
    SaveLoadErr ReadFloatExt(long double* out) override;
    SaveLoadErr ReadPattern(uint8_t (&out)[8]) override;
    SaveLoadErr ReadRect(Rect* out) override;
    SaveLoadErr ReadLongRect(Rect32* out) override;
    SaveLoadErr ReadPoint(Point* out) override;
    SaveLoadErr ReadLongPoint(Point32* out) override;
    bool AtEnd() const override;

protected:
    size_t BytesLeft() const override { return m_in.BytesLeft(); }
    SaveLoadErr ReadInteger(int32_t* out, uint32_t size) override;
    // Only the textual forms override this, since lines and columns mean nothing in binary data.
    bool GetPosition(int32_t* line, int32_t* column) const override;
    SaveLoadErr ReadFloatBytes(uint8_t* out, size_t size);
    SaveLoadErr ReadCoordinates(const char* before, int32_t* out, uint32_t count);
    // Tells a stream that was cut off from one with wrong characters. It judges by the present
    // position, so it has to be called before anything more is read.
    SaveLoadErr Unexpected() const { return m_in.IsAtEnd() ? kSLPastEnd : kSLUnexpected; }
    // Does nothing by default; LoadXML2 uses it to forget the tag that it has read ahead.
    virtual void BeginValue() {}  // called before each value is read
    // The error for a wrong rectangle, point or colour.
    virtual SaveLoadErr BadValue() const { return kSLWrongContent; }

    LoadContext& m_in;
};

class LoadVerboseTT final : public LoadTextBase {
public:
    using LoadTextBase::LoadTextBase;
    SaveLoadErr GetAttributes(const IAttributeList** out) override;
    SaveLoadErr EndObjectBody() override;
    SaveLoadErr ReadReferenceUID(int32_t* uid) override;
    SaveLoadErr IsReference(bool* out) override;
    SaveLoadErr BeginElements(int32_t* count) override;
    SaveLoadErr EndArray() override;
    SaveLoadErr ReadBool(bool* out) override;
    SaveLoadErr ReadPStr(PStr out) override;
    SaveLoadErr ReadFloat32(float* out) override;
    SaveLoadErr ReadColor(uint32_t* out) override;
    SaveLoadErr ReadStr31(PStr out) override;
    SaveLoadErr ReadPStrList(CPStrHandle* out) override;
    SaveLoadErr ReadLStr(LStrHandle* text) override;
    SaveLoadErr ReadPath(Path* path) override;
    SaveLoadErr ReadDataSize(int32_t* size) override;
    SaveLoadErr ReadBytes(int32_t count, void* out) override;
    SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) override;
    SaveLoadErr SkipObject(const SLTag& tag) override;
    SaveLoadErr EndObject(const SLTag& tag) override;

private:
    SaveLoadErr ReadText(std::string* out);
    // For elements whose content isn't wanted: the position has to end up where the element
    // closes, or the next tag would be misread.
    SaveLoadErr SkipToClose();
    bool ReadNull(SaveLoadErr* err);
    TextAttributeList m_attributes;
};

// Remembers the last tag until it is consumed, so a method can look at a tag and leave it to the
// next one.
class LoadXML2 : public LoadTextBase {
public:
    using LoadTextBase::LoadTextBase;
    SaveLoadErr GetAttributes(const IAttributeList** out) override;
    // Nothing is read here or in EndArray: the closing tag is left to EndObject.
    SaveLoadErr EndObjectBody() override { return kSLDone; }
    SaveLoadErr ReadReferenceUID(int32_t* uid) override;
    SaveLoadErr IsReference(bool* out) override;
    SaveLoadErr BeginElements(int32_t* count) override;
    SaveLoadErr EndArray() override { return kSLDone; }
    SaveLoadErr ReadBool(bool* out) override;
    // Calls the ReadShortText of this class, with the same limits as in the binary forms.
    SaveLoadErr ReadPStr(PStr out) override { return ReadShortText(out, 255); }
    SaveLoadErr ReadFloat32(float* out) override;
    SaveLoadErr ReadColor(uint32_t* out) override;
    SaveLoadErr ReadStr31(PStr out) override { return ReadShortText(out, 31); }
    SaveLoadErr ReadPStrList(CPStrHandle* out) override;
    SaveLoadErr ReadLStr(LStrHandle* text) override;
    SaveLoadErr ReadPath(Path* path) override;
    // The size is known only when the whole text has been read, so the text is kept in m_text for
    // the read that follows.
    SaveLoadErr ReadDataSize(int32_t* size) override;
    SaveLoadErr ReadBytes(int32_t count, void* out) override;
    SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) override;
    SaveLoadErr SkipObject(const SLTag& tag) override;
    SaveLoadErr EndObject(const SLTag& tag) override;

protected:
    // A value moves the position past the remembered tag, so the next look at a tag has to read a
    // new one.
    void BeginValue() override { m_tagRead = false; }
    // The same wrong rectangle thus gives kSLPastEnd in this form and kSLWrongContent in
    // LoadVerboseTT.
    SaveLoadErr BadValue() const override { return kSLPastEnd; }

private:
    SaveLoadErr ReadTag();
    SaveLoadErr ReadQuoted(std::string* out);
    SaveLoadErr ReadShortText(PStr out, uint32_t room);
    SaveLoadErr SkipText();
    SaveLoadErr SkipToEndTag(const std::string& name, uint32_t depth);

    // The tag that was read last, until it is consumed.
    bool m_tagRead = false, m_closes = false, m_isEmpty = false;
    // Holds 255 characters and the final zero; longer names don't fit.
    char m_name[256] = {};
    TextAttributeList m_attributes;
    std::string m_text;  // the text whose size ReadDataSize has told
};

// Reads the texts of a list. They are gathered first, since inserting into a list walks through all of it.
template <class Read>
SaveLoadErr ReadShortTexts(int32_t count, CPStrHandle* out, Read read) try {
    // Leaves room for the count in front of the texts; it is filled in at the end.
    std::string all(sizeof(int32_t), '\0');
    // A count of 0 or less reads nothing and gives a list that has only its count, 0.
    for (int32_t i = 0; i < count; i++) {
        // Room for the length byte and the longest text, 255 characters.
        uint8_t item[256];
        if (const SaveLoadErr err = read(item)) return err;
        // Adds the length byte and the characters without padding. The texts "abc" and "x" take 4
        // and 2 bytes, so the list has 10 bytes with its count.
        all.append(reinterpret_cast<const char*>(item), item[0] + 1u);
    }
    // Made only after the last text was read, so no error on the way can leave a handle behind.
    // *out is set only on success.
    const UHandle list = DSNewHandle(all.size());
    if (!list) return kSLNoMemory;
    std::memcpy(*list, all.data(), all.size());
    *out = reinterpret_cast<CPStrHandle>(list);
    (**out)->cnt = count > 0 ? count : 0;
    return kSLDone;
} catch (const std::bad_alloc&) {
    // Growing the string can throw, but callers of the readers expect an error code.
    return kSLNoMemory;
}
