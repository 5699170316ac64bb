// Stores old type records in type strings and streams. A type string has: i32 number of following 16-bit words | the
// record in standard order, with the bytes of each word swapped | zeros
#include <cstring>
#include <new>
#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDKinds.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/OldTD.h"
#include "typedesc/OldTDWalker.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Swapping byte pairs is its own inverse, so reading and writing type strings share it. It makes
// 16-bit fields native, but a 32-bit field keeps its high word first: standard bytes 00 01 00 02
// become 01 00 02 00.
void SwapWords(Bytes& record) {
    for (size_t i = 0; i + 1 < record.size(); i += 2) std::swap(record[i], record[i + 1]);
}

// Finds the words behind the count. The handle must be large enough for them.
MgErr WordsOf(UHandle handle, const uint8_t** words, size_t* size) {
    const int64_t whole = DSGetHandleSize(handle);
    int32_t count = 0;
    if (whole >= int64_t{sizeof count}) std::memcpy(&count, *handle, sizeof count);
    // A handle too short for the count leaves it at 0 and fails here, as do negative counts. Two
    // words are the least a record has: its size and its type word. The doubling is done in 64
    // bits so that a huge count cannot wrap. A count of 6 needs at least 16 bytes.
    if (count < 2 || 2 * int64_t{count} > whole - int64_t{sizeof count}) return kErrBadFlattened;
    *words = *handle + sizeof count;
    *size = 2 * static_cast<size_t>(count);
    return kErrNone;
}

// Needs two readable bytes at words, which WordsOf ensures. The record is copied because it is
// converted in place, and the bytes in the handle must stay as they are.
MgErr TypeFromWords(const uint8_t* words, size_t size, uint32_t version, uint64_t context, TDImpPtr* type) {
    const size_t used = OldTDWord(words);
    if (used > size) return kErrBadFlattened;
    // Bytes after the record may only be zeros: with a record size of 12 in 16 counted bytes,
    // bytes 12 to 15 are checked.
    for (size_t i = used; i < size; i++)
        if (words[i]) return kErrBadFlattened;
    Bytes record(words, words + used);
    SwapWords(record);
    if (const MgErr err = StandardizeOldTD(record.data(), kOldTDToNative, version, record.size())) return err;
    *type = ConvertOldTDToTDR(record.data(), context, version, record.size());
    return *type ? kErrNone : kErrBadFlattened;
}

// The record is finished before the handle is resized, so an error in building it leaves the
// caller's handle as it was.
MgErr TypeToHandle(const TDImpPtr& type, uint32_t version, uint32_t options, UHandle* handle) {
    Bytes record;
    if (const MgErr err = WriteOldTDRecord(type, version, options | kOldTDNoViews, &record)) return err;
    if (const MgErr err = StandardizeOldTD(record.data(), kOldTDToStandard, version, record.size())) return err;
    SwapWords(record);
    // The count leaves itself out: a 12-byte record gives a count of 6 in a handle of 16 bytes.
    const auto count = static_cast<int32_t>(record.size() / 2);
    if (const MgErr err = DSSetHandleSizeOrNewHandle(handle, sizeof count + record.size())) return err;
    std::memcpy(**handle, &count, sizeof count);
    std::memcpy(**handle + sizeof count, record.data(), record.size());
    return kErrNone;
}

// The form of a type string. It is recognised by the length classes of its texts, and by its Booleans.
enum Form { kUnknown, kForm4, kForm7, kNeither, kInvalid };

Form ClassifyText(const uint8_t* words, uint16_t size) {
    const size_t body = words[2] == kTCTag ? 6 : 4;  // the size of the body in form 7
    // Without a name the size alone decides: 4 is a bare header and means form 4, while 8 for a
    // string or 10 for a tag means form 7.
    if (!(OldTDWord(words + 2) & kOldTDNamed)) return size == 4 ? kForm4 : size == 4 + body ? kForm7 : kInvalid;
    // A named record of form 7 needs at least 6 + body bytes, so a shorter one is form 4. This
    // also keeps words[5 + body] inside the record.
    if (size <= 5 + body) return kForm4;
    // The swap moves a length byte from offset 4 to index 5. Index 4 is accepted as well.
    const bool old = size == 4 + PaddedTextSize(words[4]) || size == 4 + PaddedTextSize(words[5]);
    const bool newer = size == 4 + body + PaddedTextSize(words[5 + body]);
    // A 12-byte string record with words[9] equal to 3 fits form 7, since 4 + 4 + 4 is 12. If its
    // bytes 4 or 5 fit form 4 too, the record is refused instead of guessed at.
    return old && newer ? kInvalid : old ? kForm4 : newer ? kForm7 : kNeither;
}

// Searches nested records for a part whose layout tells the forms apart. kUnknown means that none
// was found, and the caller then chooses the version.
Form ClassifyOldTDForm(const uint8_t* words, size_t available, uint32_t depth = 0) {
    const size_t size = available < 4 ? 0 : OldTDWord(words);
    if (size < 4 || size > available || depth == kMostNestedOldTDs) return kInvalid;
    const size_t count = size < 6 ? 0 : OldTDWord(words + 4);
    const auto element = [&](size_t at) {
        return at < size ? ClassifyOldTDForm(words + at, size - at, depth + 1) : kInvalid;
    };
    switch (words[2]) {
        case kTCBooleanU16: return kForm4;
        case kTCBoolean:
        case kTCSet:
        case kTCMap:
        case kTCTypedefPrefix: return kForm7;
        case kTCString:
        case kTCPath:
        case kTCPict:
        case kTCTag: return ClassifyText(words, static_cast<uint16_t>(size));
        // Each dimension takes 4 bytes after the count, so with 2 dimensions the element starts at
        // 14.
        case kTCArray: return element(6 + 4 * count);
        case kTCTypeBlock:
        case kTCVoidBlock: return element(4);
        case kTCRefnum:
            // For a refnum the word at offset 4 is its kind, not a count.
            if (count == 1) return element(6);
            return count == 7 || count == 8 || count == 9 || count == 13 || count == 15 || count == 24 ? kForm7
                                                                                                       : kUnknown;
        case kTCCluster:
        case 0x52:
        case kTCFunction: {
            Form last = kUnknown;
            bool neither = false;
            // A function has one more word and then one word per element before the elements: with
            // 3 of them, the first starts at 14.
            size_t at = words[2] == kTCFunction ? 8 + 2 * count : 6;
            // The step reads the size of an element that has just passed the checks, so it is at
            // least 4 and ends within the record.
            for (size_t i = 0; i < count; i++, at += OldTDWord(words + at)) {
                last = element(at);
                // The first element with a clear form settles it, and the later ones are not
                // looked at.
                if (last == kForm4 || last == kForm7 || last == kInvalid) return last;
                neither |= last == kNeither;
            }
            return neither ? kNeither : last;
        }
        default: return kUnknown;
    }
}

// Converts a saved value to another version.
MgErr ConvertFlat(const TDImpPtr& type, LStrHandle input, uint32_t from, uint32_t to, LStrHandle* output) {
    const size_t room = type.DataSize();
    // The extra byte keeps the request above zero for a type without data.
    AutoDSPtr<uint8_t> value(DSNewPClr(room + 1));
    if (!value.Get()) return kErrNoMemory;
    // The default value is what gets written when there is no input.
    MgErr err = type.InflateDefData(value.Get(), false, true);
    if (!err && input) {
        MemInputBuf in((*input)->str, static_cast<size_t>((*input)->cnt));
        QXDataReader reader(&in, from, 0, GetSwappingEndianizer());
        type.ReadData(reader, value.Get(), 1, &err);
        if (err) err = kErrBadArg;
    }
    if (!err) {
        LStrOutputBuf out(64);
        QXDataWriter writer(&out, to, GetSwappingEndianizer());
        type.WriteData(writer, value.Get(), 1, &err);
        const LStrHandle flat = err ? nullptr : out.ReleaseHandle(true);
        if (!err && !flat) err = kErrNoMemory;
        if (!err) {
            // The old output is disposed of only once its replacement exists, so a failure leaves
            // it in place.
            DSDisposeHandleVar(reinterpret_cast<UHandle*>(output));
            *output = flat;
        }
    }
    // Reached after failures too, so that what the value holds is given up before its block goes.
    type.DeflateDataEx(value.Get(), true);
    return err;
}

}  // namespace

MgErr OldTDHandleToTDR(UHandle handle, TDImpPtr* type, uint64_t context) {
    if (!handle || !type) return kErrBadArg;
    // Later failures return with *type empty, while a null argument returns before this and leaves
    // it alone.
    type->Release();
    const uint8_t* words;
    size_t size;
    if (const MgErr err = WordsOf(handle, &words, &size)) return err;
    try {
        if (const MgErr err = TypeFromWords(words, size, kOldTD7, context, type)) return err;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    UDClassPtr found;
    const TDUDClassInstOMIdRef instance(GetOMIdPtr(*type));
    // A class instance is handed out only if its class is found among the loaded ones. Other types
    // pass without this test.
    if (!instance || !instance->Find(IUDClassMgr::kLoaded, &found)) return kErrNone;
    type->Release();
    return kErrNotInstantiable;
}

MgErr TDRToOldTDHandle(const TDImpPtr& type, UHandle* handle, bool disconnectTypedefs) {
    if (!handle) return kErrBadArg;
    if (type) return TypeToHandle(type, kOldTD7, disconnectTypedefs ? uint32_t{kOldTDNoTypedefs} : 0, handle);
    // A null type becomes a bare count of 0. ConvertOldFlatData takes such a handle as having no
    // type, while OldTDHandleToTDR rejects it.
    if (const MgErr err = DSSetHandleSizeOrNewHandle(handle, sizeof(int32_t))) return err;
    std::memset(**handle, 0, sizeof(int32_t));
    return kErrNone;
}

MgErr ConvertOldFlatData(UHandle typeString, UHandle* newType, LStrHandle input, LStrHandle* output, bool to4) {
    const bool hasInput = input && (*input)->cnt > 0;
    const uint8_t* words = nullptr;
    size_t size = 0;
    if (typeString && DSGetHandleSize(typeString) > int64_t{sizeof(int32_t)})
        if (const MgErr err = WordsOf(typeString, &words, &size)) return err;
    // Data cannot be converted without its type. With no input there is nothing to do, and both
    // results stay as they were.
    if (!words) return output && hasInput ? kErrBadArg : kErrNone;
    const uint32_t from = to4 ? kRunningVersion : kOldTD4, to = to4 ? kOldTD4 : kRunningVersion;
    const Form form = ClassifyOldTDForm(words, size);
    if (form == kInvalid) return kErrBadArg;
    TDImpPtr type;
    try {
        // The form found decides only how the type record is read. The data is still read as
        // version from, which also serves for the type when the form is unclear.
        const uint32_t version = form == kForm4 ? kOldTD4 : form == kForm7 ? kOldTD7 : from;
        if (const MgErr err = TypeFromWords(words, size, version, 0, &type)) return err;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    if (output)
        if (const MgErr err = ConvertFlat(type, hasInput ? input : nullptr, from, to, output)) return err;
    // The words are no longer needed here, so *newType may be the same handle as typeString. If
    // this step fails, *output has already been replaced.
    return newType ? TypeToHandle(type, to4 ? kOldTD4 : kOldTD7, to4 ? uint32_t{kOldTDForData} : 0, newType)
                   : MgErr{kErrNone};
}

// Old records in streams are in standard order.

TDImpPtr ReadOldTD(QXDataReader& reader) {
    const uint16_t size = reader.ReadUInt16();
    // The size includes its own two bytes, which have been read, so only size - 2 more must be
    // left.
    if (!reader.Status() && (size < 4 || size - size_t{2} > reader.BytesLeft())) reader.SetStatus(kErrPastEnd);
    if (reader.Status()) return {};
    if (!reader.GetEndianizer()->IsSwapping()) {
        DbgMsg(kDWarn) << "we can only load TDs from standard form";
        reader.SetStatus(kErrNotSupported);
        return {};
    }
    try {
        Bytes record(size);
        // The size word was consumed above, so it is put back high byte first: a size of 0x0104
        // gives 01 04.
        record[0] = static_cast<uint8_t>(size >> 8);
        record[1] = static_cast<uint8_t>(size);
        reader.ReadBytes(record.data() + 2, size - 2);
        if (reader.Status()) return {};
        const uint32_t version = reader.GetVersion();
        TDImpPtr type;
        if (!StandardizeOldTD(record.data(), kOldTDToNative, version, size))
            type = ConvertOldTDToTDR(record.data(), reader.GetContext(), version, size);
        if (!type) reader.SetStatus(kErrBadFlattened);  // without the type the end of its value is unknown
        return type;
    } catch (const std::bad_alloc&) {
        reader.SetStatus(kErrNoMemory);
        return {};
    }
}

size_t WriteOldTD(QXDataWriter& writer, const TDImpPtr& type) {
    if (writer.Status()) return 0;
    Bytes record;
    MgErr err = WriteOldTDRecord(type ? type : GetVoidTDR(), writer.GetVersion(), kOldTDForData, &record);
    // The callback gets one call for each fixed-point node that the traversal visits.
    if (IPersistTDCallback* const callback = writer.GetTypeMap()->Callback())
        type.Traverse(
            [&](const TDImpPtr& node) {
                if (node.TypeCode() == kTCFixedPoint) callback->TypeConverted(1);
                return 0;
            },
            [](const TDImpPtr&) { return true; });
    if (!err) err = StandardizeOldTD(record.data(), kOldTDToStandard, writer.GetVersion(), record.size());
    if (err) {
        writer.SetStatus(err);
        return 0;
    }
    return writer.WriteBytes(record.data(), record.size());
}

// Installed when the library is loaded, since streams may be used before any service runs.
[[maybe_unused]] static const bool gInstalled = [] {
    // The constant exists only for the side effect of its initializer, which registers both
    // functions.
    SetOldTDReadCallback(ReadOldTD);
    SetOldTDWriteCallback(WriteOldTD);
    return true;
}();
