// Reads one stream of heap objects, whatever its form: objects ask for their next field and for its value.
//
//     element  = tag, attributes, and one of: value | object | array | reference | nothing
//     object   = attributes (its class and UID), and an element for each field
//     array    = a count, and elements "SL__arrayElement"
//     stream   = one element "SL__rootObject"
//
//     while (!(err = reader.BeginObject(tags, &field, nullptr)) && field->id != kEndTag) {
//         if ((err = reader.ReadInt32(&value))) return reader.SkipObject(*field);
//         if ((err = reader.EndObject(*field))) return err;
//     }
//
// BeginObject answers kSLNotFound for an element that the tags don't have, and has skipped it. Where a result is not
// kSLDone, the output is unchanged. Numbers of tags are of the tables in Tags.h.
#pragma once
#include "QXManager/Rectangles.h"
#include "mgcore/Path.h"
#include "mgcore/Strings.h"
#include "saveload/Tags.h"

class LoadContext;

// The forms of streams, with the type of the resource that holds each.
enum HeapStreamFormat : uint32_t {
    kNoHeapStream = 0,
    kVerboseText = 1,   // 'FPHT'
    kXMLHeap = 2,       // 'FPHX'
    kLegacyBinary = 3,  // 'FPHB'
    kBinary2 = 4,       // 'FPHb'
    kBinary3 = 5,       // 'FPHc'
};
constexpr bool IsTextHeapFormat(uint32_t form) {
    return form == kVerboseText || form == kXMLHeap;
}

// The open elements, the innermost last.
class TagStack {
public:
    static constexpr uint32_t kMaxDepth = 4096;  // panels have some tens of levels
    TagStack() = default;
    ~TagStack();
    TagStack(const TagStack&) = delete;
    TagStack& operator=(const TagStack&) = delete;
    SaveLoadErr Push(const SLTag& tag);  // kSLNoMemory; kSLDamaged when the stack is full
    SaveLoadErr Pop(const SLTag& tag);   // kSLWrongNesting when the last tag is another one, or the stack is empty
    int32_t TopId() const { return m_count ? m_tags[m_count - 1]->id : kEndTag; }
    uint32_t Depth() const { return m_count; }

private:
    const SLTag* m_inPlace[64];
    const SLTag** m_tags = m_inPlace;
    uint32_t m_count = 0, m_capacity = 64;
};

class LoadFormat {
public:
    virtual ~LoadFormat() = default;
    virtual bool IsBinary3() const { return false; }
    virtual bool CoordinatesAreRelative() const { return true; }
    SaveLoadErr GetClassAndUID(const SLTag* classes, const SLTag** heapClass,
                               int32_t* uid);                           // for the object that begins
    virtual SaveLoadErr GetAttributes(const IAttributeList** out) = 0;  // begins an object; valid until the next tag
    virtual SaveLoadErr EndObjectBody() = 0;
    virtual SaveLoadErr ReadReferenceUID(int32_t* uid) = 0;
    virtual SaveLoadErr IsReference(bool* out) = 0;  // false for an object
    SaveLoadErr BeginArray(int32_t* count);          // fewer elements than the count may be there
    virtual SaveLoadErr EndArray() = 0;

    virtual SaveLoadErr ReadBool(bool* out) = 0;
    virtual SaveLoadErr ReadTypeID(int32_t* out) = 0;
    virtual SaveLoadErr ReadPStr(PStr out) = 0;  // 256 bytes; a longer text is cut
    virtual SaveLoadErr ReadInt64(int64_t* out) = 0;
    virtual SaveLoadErr ReadFloat32(float* out) = 0;
    virtual SaveLoadErr ReadFloat64(double* out) = 0;
    virtual SaveLoadErr ReadFloatExt(long double* out) = 0;
    virtual SaveLoadErr ReadColor(uint32_t* out) = 0;
    virtual SaveLoadErr ReadPattern(uint8_t (&out)[8]) = 0;
    virtual SaveLoadErr ReadRect(Rect* out) = 0;
    virtual SaveLoadErr ReadLongRect(Rect32* out) = 0;
    virtual SaveLoadErr ReadPoint(Point* out) = 0;
    virtual SaveLoadErr ReadLongPoint(Point32* out) = 0;
    virtual SaveLoadErr ReadStr31(PStr out) = 0;             // 32 bytes; a longer text is cut
    virtual SaveLoadErr ReadPStrList(CPStrHandle* out) = 0;  // makes a new handle for the caller; null for a null list
    // Changes the handle, which is made or disposed of as needed.
    virtual SaveLoadErr ReadLStr(LStrHandle* text) = 0;
    virtual SaveLoadErr ReadPath(Path* path) = 0;  // changes the path, which is made or disposed of as needed
    virtual SaveLoadErr ReadDataSize(int32_t* size) = 0;
    virtual SaveLoadErr ReadBytes(int32_t count, void* out) = 0;  // count: the answer of ReadDataSize
    SaveLoadErr ReadInt32(int32_t* out);
    SaveLoadErr ReadInt16(int16_t* out);
    SaveLoadErr ReadInt8(int8_t* out);

    // Begins the next element within the open one. Behind the last element it gives the end of the tags, and consumes
    // nothing.
    virtual SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) = 0;
    SaveLoadErr BeginObjectInTable(const SLTag* table, const SLTag** tag);
    virtual SaveLoadErr SkipObject(const SLTag& tag) = 0;  // skips the rest of the element, and its end
    virtual SaveLoadErr EndObject(const SLTag& tag) = 0;

    virtual bool AtEnd() const = 0;
    void ReportError(SaveLoadErr err);  // shows the error to people

protected:
    virtual SaveLoadErr BeginElements(int32_t* count) = 0;
    virtual size_t BytesLeft() const = 0;
    // Size: the bytes of the number that the caller wants.
    virtual SaveLoadErr ReadInteger(int32_t* out, uint32_t size) = 0;
    virtual bool GetPosition(int32_t*, int32_t*) const { return false; }  // the line and column, in a text
    TagStack m_open;

private:
    size_t m_sparse = 0;  // counts elements of arrays with more elements than bytes
};

// The storage of coordinates and UIDs in a stream of the newest form, which depends on the version that saved it.
enum Binary3Flags : uint32_t {
    kRectsHaveSizes = 1,  // rectangles have height and width in place of bottom and right
    kUIDsAside = 2,       // UIDs stand in the side stream
    kUIDsAsDeltas = 4,
    kRectsAside = 8,
    kTypeIDsAsDeltas = 0x10,
    kReferencesCountApart = 0x20,  // UIDs of references are deltas of each other, not of other UIDs
};

// Makes a reader for the caller; the context must outlive it. Null for an unknown form, and for an unreadable stream.
LoadFormat* MakeHeapLoader(uint32_t form, uint32_t binary3Flags, LoadContext& context);
void DisposeHeapLoader(LoadFormat* reader);
SaveLoadErr ReadLStrData(LoadFormat& reader, LStrHandle* text);
