/*
 * Holds what the readers of all stream forms share, and picks the reader for a form. The readers
 * supply the raw steps, such as reading an integer or beginning elements; the code here adds
 * limits, narrower integers and the lookup of an object's class on top of them. Counts and depths
 * that come from the stream are bounded, so that damaged data ends in an error code. A result can
 * also be shown to people, with its position where the reader knows one.
 */
#include "saveload/LoadFormat.h"

#include <cstring>
#include <new>

#include "QXManager/Alert.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "saveload/HeapReadersPriv.h"

TagStack::~TagStack() {
    if (m_tags != m_inPlace) delete[] m_tags;
}

SaveLoadErr TagStack::Push(const SLTag& tag) {
    if (m_count >= kMaxDepth) return kSLDamaged;
    // The capacity doubles from 64 and reaches 4096, which is kMaxDepth, so the check above also
    // bounds the allocation. When memory runs out, the old array stays in use. The stack keeps
    // pointers, so a tag must outlive its time as an open element.
    if (m_count == m_capacity) {
        const SLTag** more = new (std::nothrow) const SLTag*[m_capacity * 2];
        if (!more) return kSLNoMemory;
        std::memcpy(more, m_tags, m_count * sizeof *m_tags);
        if (m_tags != m_inPlace) delete[] m_tags;
        m_tags = more;
        m_capacity *= 2;
    }
    m_tags[m_count++] = &tag;
    return kSLDone;
}

// The tag is gone from the stack even when it turns out to be another one.
SaveLoadErr TagStack::Pop(const SLTag& tag) {
    return m_count && m_tags[--m_count]->id == tag.id ? kSLDone : kSLWrongNesting;
}

SaveLoadErr LoadFormat::GetClassAndUID(const SLTag* classes, const SLTag** heapClass, int32_t* uid) {
    const IAttributeList* attributes;
    if (SaveLoadErr err = GetAttributes(&attributes)) return err;
    if (SaveLoadErr err = attributes->FindValueTag(kClassAttribute, classes, heapClass)) return err;
    // An object without a UID is no error here, and callers that don't want the UID pass null.
    if (uid) attributes->GetInt(kUIDAttribute, uid);
    return kSLDone;
}

SaveLoadErr LoadFormat::BeginArray(int32_t* count) {
    int32_t elements;
    if (SaveLoadErr err = BeginElements(&elements)) return err;
    // Arrays may leave elements out, but only so many.
    constexpr size_t kMostSparse = 65536, kMostSparseInAll = 64 * kMostSparse;
    if (elements < 0) return kSLWrongContent;
    // With 100 bytes left, a count of 100 passes freely, but 101 is added to m_sparse. That sum is
    // kept for the whole stream, so many small arrays can't get past the limit of 4194304
    // together.
    if (size_t(elements) > BytesLeft()) {
        m_sparse += size_t(elements);
        if (size_t(elements) > kMostSparse || m_sparse > kMostSparseInAll) return kSLWrongContent;
    }
    *count = elements;
    return kSLDone;
}

SaveLoadErr LoadFormat::ReadInt32(int32_t* out) {
    return ReadInteger(out, 4);
}
SaveLoadErr LoadFormat::ReadInt16(int16_t* out) {
    // The local value keeps the caller's output unchanged when reading fails.
    int32_t value;
    if (SaveLoadErr err = ReadInteger(&value, 2)) return err;
    *out = int16_t(value);
    return kSLDone;
}
SaveLoadErr LoadFormat::ReadInt8(int8_t* out) {
    int32_t value;
    if (SaveLoadErr err = ReadInteger(&value, 1)) return err;
    *out = int8_t(value);
    return kSLDone;
}

SaveLoadErr LoadFormat::BeginObjectInTable(const SLTag* table, const SLTag** tag) {
    return BeginObject(SLTagList(table), tag, nullptr);
}

// Groups of the application's texts: the names of the results, and messages for them.
constexpr int32_t kResultNames = 14553, kMessages = 14554;
constexpr int32_t kCouldNotRead = 2, kAtLineAndColumn = 4;

void LoadFormat::ReportError(SaveLoadErr err) {
    uint8_t name[256] = {}, format[256], text[256];
    const uint32_t file = MGApp() ? MGApp()->GetAppResFile() : 0;
    if (MgErr failed = file ? RGetIndString(file, format, kMessages, kCouldNotRead) : kErrNotFound) {
        DbgMsg(kDWarn) << "Could not put up LoadFormat error dialog.  MGErr: " << failed
                       << ".  SaveLoadErr: " << uint32_t(err);
        return;
    }
    // Result n has its name at index n + 1; without one, the message appears with an empty name.
    if (RGetIndString(file, name, kResultNames, int32_t(err) + 1)) name[0] = 0;
    PPrintfp(text, format, name);
    int32_t line, column;
    uint8_t where[256];
    if (GetPosition(&line, &column) && !RGetIndString(file, format, kMessages, kAtLineAndColumn)) {
        PPrintfp(where, format, line, column);
        PStrCat(text, where);
    }
    DbgMsg(kDPrintf) << DbgFmtPStr(text);
    WAlert(text, 53);
}

SaveLoadErr ReadLStrData(LoadFormat& reader, LStrHandle* text) {
    int32_t size;
    if (SaveLoadErr err = reader.ReadDataSize(&size)) return err;
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), size_t(size) + 4)) return kSLNoMemory;
    (**text)->cnt = size;
    return reader.ReadBytes(size, (**text)->str);
}

LoadFormat* MakeHeapLoader(uint32_t form, uint32_t binary3Flags, LoadContext& context) {
    try {
        switch (form) {
            case kVerboseText:
                return new LoadVerboseTT(context);
            case kXMLHeap:
                return new LoadXML2(context);
            case kLegacyBinary:
                return new LoadBinary(context);
            case kBinary2:
                return new LoadBinary2(context);
            case kBinary3: {
                LoadBinary3* reader = new LoadBinary3(context, binary3Flags);
                // A reader without its side stream is given up at once, and the caller gets null
                // as for an unknown form.
                if (reader->HasSideStream()) return reader;
                delete reader;
                return nullptr;
            }
            default:
                return nullptr;
        }
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
void DisposeHeapLoader(LoadFormat* reader) {
    delete reader;
}
