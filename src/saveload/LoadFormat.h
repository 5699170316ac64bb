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

// Also the codes of the forms that stand for them in memory; the type of the resource that has such a stream.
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
    static constexpr uint32_t kMaxDepth = 4096;  // a panel nests some tens
    TagStack() = default;
    ~TagStack();
    TagStack(const TagStack&) = delete;
    TagStack& operator=(const TagStack&) = delete;
    SaveLoadErr Push(const SLTag& tag);  // kSLNoMemory, kSLDamaged when they are too many
    SaveLoadErr Pop(const SLTag& tag);   // kSLWrongNesting when another one comes off or there is none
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
                               int32_t* uid);                           // of the object that begins
    virtual SaveLoadErr GetAttributes(const IAttributeList** out) = 0;  // begins an object; valid until the next tag
    virtual SaveLoadErr EndObjectBody() = 0;
    virtual SaveLoadErr ReadReferenceUID(int32_t* uid) = 0;
    virtual SaveLoadErr IsReference(bool* out) = 0;  // or else an object
    SaveLoadErr BeginArray(int32_t* count);          // some elements may not be there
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
    virtual SaveLoadErr ReadPStrList(CPStrHandle* out) = 0;  // a new handle, the caller's; null for a null list
    virtual SaveLoadErr ReadLStr(LStrHandle* text) = 0;      // into the handle, which is made or disposed of as needed
    virtual SaveLoadErr ReadPath(Path* path) = 0;            // the same for a path
    virtual SaveLoadErr ReadDataSize(int32_t* size) = 0;
    virtual SaveLoadErr ReadBytes(int32_t count, void* out) = 0;  // as many as ReadDataSize said
    SaveLoadErr ReadInt32(int32_t* out);
    SaveLoadErr ReadInt16(int16_t* out);
    SaveLoadErr ReadInt8(int8_t* out);

    // The next element within the one that is open. At their end: the end of the tags, and nothing is consumed.
    virtual SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) = 0;
    SaveLoadErr BeginObjectInTable(const SLTag* table, const SLTag** tag);
    virtual SaveLoadErr SkipObject(const SLTag& tag) = 0;  // what is left of the element, and its end
    virtual SaveLoadErr EndObject(const SLTag& tag) = 0;

    virtual bool AtEnd() const = 0;
    void ReportError(SaveLoadErr err);  // to the user

protected:
    virtual SaveLoadErr BeginElements(int32_t* count) = 0;
    virtual size_t BytesLeft() const = 0;
    virtual SaveLoadErr ReadInteger(int32_t* out, uint32_t size) = 0;     // for one of so many bytes
    virtual bool GetPosition(int32_t*, int32_t*) const { return false; }  // line and column, of a text
    TagStack m_open;

private:
    size_t m_sparse = 0;  // elements of arrays that have more of them than there are bytes
};

// Of the coordinates and UIDs in a stream of the newest form. By the version of the program that saved it.
enum Binary3Flags : uint32_t {
    kRectsHaveSizes = 1,  // height and width in place of bottom and right
    kUIDsAside = 2,       // in the side stream
    kUIDsAsDeltas = 4,
    kRectsAside = 8,
    kTypeIDsAsDeltas = 0x10,
    kReferencesCountApart = 0x20,  // their UIDs are deltas of each other
};

// The caller owns it; the context must outlive it. Null for an unknown form, and when the stream cannot be read.
LoadFormat* MakeHeapLoader(uint32_t form, uint32_t binary3Flags, LoadContext& context);
void DisposeHeapLoader(LoadFormat* reader);
SaveLoadErr ReadLStrData(LoadFormat& reader, LStrHandle* text);
