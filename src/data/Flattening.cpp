// Saves values in strings and blocks, and reads them.
#include <algorithm>
#include <cstring>

#include "data/DataManager.h"
#include "data/XMLDataWriter.h"
#include "execsys/DSHeader.h"
#include "mgcore/MemoryManager.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "typedesc/OldTD.h"

namespace {

// kFlagVersion4 is a bit in the flags of UnFlattenFromLStrDSTM. It selects kVersion4 in place of
// the running version.
constexpr uint32_t kVersion4 = 0x04008000, kFlagVersion4 = 1 << 22;
constexpr uint32_t kFirstByteBoolean = 0x04502004;  // before this version arrays had 16 Booleans in a word
constexpr size_t kCountSize = sizeof(int32_t);      // the size of a string's count, and of each array dimension

UHandle* Untyped(LStrHandle* text) {
    return reinterpret_cast<UHandle*>(text);
}

// Measures by means of a writer without a buffer. Write must get the same form, as version and
// byte order belong to the layout that is measured.
size_t SizeOf(const TDImpPtr& type, const void* data, const FlatForm& form) {
    QXDataWriter writer(static_cast<OutputBuf*>(nullptr), form.version, form.order);
    return type.FlatDataSize(writer, data);
}

// An error of WriteData goes before the status of the writer. written is set after a failure, too,
// so callers must look at the result first.
MgErr Write(void* buffer, size_t size, const TDImpPtr& type, const void* data, const FlatForm& form, size_t* written) {
    StaticOutputBuf out(buffer, size);
    QXDataWriter writer(&out, form.version, form.order);
    MgErr err = kErrNone;
    type.WriteData(writer, data, 1, &err);
    *written = out.Count();
    return err ? err : writer.Status();
}

// The size of the counts before the elements of an array or a string. They can be computed from the length of the text.
size_t SizesInFront(const TDImpPtr& type) {
    // A string has 4 bytes in front, an array of two dimensions 8.
    if (type.IsArrayOrSubArray()) return kCountSize * type.NumDims();
    return type.IsStringOrSubString() ? kCountSize : 0;
}

// The number of elements in a text that has no sizes. Elements whose size isn't fixed are a single one.
size_t CountElements(const TDImpPtr& array, size_t length, const FlatForm& form) {
    const TDImpPtr& element = GetEltTDRFromContainer(array);
    // Old Booleans come in words of 2 bytes: 5 bytes hold 2 whole words, so 32 elements. The limit
    // is applied before the multiplication, which keeps the count within an int32_t.
    if (element.IsBoolean() && form.version < kFirstByteBoolean)
        return std::min<size_t>(length / 2, INT32_MAX / 16) * 16;
    const size_t size = length && element->IsFixedSize() ? SizeOf(element, nullptr, form) : 0;
    if (!length) return 0;
    // 10 bytes hold 2 elements of 4 bytes, and the other 2 bytes are left as the rest. A text
    // shorter than one element still asks for 1, not for an empty array.
    return size && size <= length ? length / size : 1;
}

// Reads a value from a copy of the text, with the missing sizes inserted. Answers the position in the original text.
size_t ReadWithoutSizes(const uint8_t* bytes, size_t length, const TDImpPtr& type, void* data, const FlatForm& form,
                        MgErr* err) {
    const size_t front = SizesInFront(type);
    const AutoDSHandle<> whole(DSNewHandle(front + length));
    if (!whole) {
        *err = kErrNoMemory;
        // A position behind the end, as UnflattenDataFromBuffer answers after a failure.
        return length + 1;
    }
    const auto last = static_cast<uint32_t>(type.IsStringOrSubString() ? length : CountElements(type, length, form));
    const uint32_t one = 1;
    // All dimensions but the last become 1. For a two-dimensional array with 10 bytes of 4-byte
    // elements the sizes are 1 and 2. They are written in the byte order of the form, because the
    // reader converts them back.
    for (size_t at = 0; at < front; at += kCountSize)
        form.order->Copy32Out(at + kCountSize < front ? &one : &last, *whole + at);
    if (length) std::memcpy(*whole + front, bytes, length);
    return UnflattenDataFromBuffer(*whole, front + length, type, data, form, err) - front;
}

// True when the string or array that is read uses the handle of the text itself. Then it is read from a copy.
bool IsInText(const TDImpPtr& type, const void* data, LStrHandle text) {
    // Compares the handle stored in the value with that of the text, so an equal text in another
    // handle doesn't count.
    return text && SizesInFront(type) && type.DataSize() == sizeof text && !std::memcmp(data, &text, sizeof text);
}
MgErr CopyText(LStrHandle text, AutoDSHandle<LStrHandle>* copy) {
    return DSCopyHandle(copy->UVar(), reinterpret_cast<UHandle>(text));
}

// A view points into the block of the text and owns nothing, so it is valid only while that block
// stays as it is. A copy gets its own block, unless its handle is the text.
MgErr HandOutRest(LStrHandle text, const uint8_t* bytes, size_t length, const FlatRest& rest) {
    if (rest.view) *rest.view = {length ? bytes : nullptr, static_cast<int32_t>(length), 1};
    if (!rest.copy) return kErrNone;
    if (*rest.copy && *rest.copy == text) {  // the rest replaces the text itself: it is moved before the block shrinks
        if (length) std::memmove((*text)->str, bytes, length);
        (*text)->cnt = static_cast<int32_t>(length);
        return DSSetHandleSize(*Untyped(rest.copy), kCountSize + length);
    }
    if (const MgErr err = DSSetHandleSizeOrNewHandle(Untyped(rest.copy), kCountSize + length)) return err;
    (**rest.copy)->cnt = static_cast<int32_t>(length);
    if (length) std::memcpy((**rest.copy)->str, bytes, length);
    return kErrNone;
}

}  // namespace

MgErr FlattenToLStrHandle(LStrHandle* text, const TDImpPtr& type, const void* data, const FlatForm& form,
                          uint32_t dropped) {
    if (!text) return kErrNone;
    // Resizing the text would destroy the value before it is written. The copy has another handle,
    // so the second call doesn't come here again.
    if (IsInText(type, data, *text)) {
        AutoDSHandle<LStrHandle> value;
        const MgErr err = CopyText(*text, &value);
        return err ? err : FlattenToLStrHandle(text, type, value.Var(), form, dropped);
    }
    const OneSaving saving;
    const size_t size = SizeOf(type, data, form);
    // The count of a string is an int32_t.
    if (size > INT32_MAX) return kErrTextTooLong;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(Untyped(text), kCountSize + size)) return err;
    size_t written;
    const MgErr err = Write((**text)->str, size, type, data, form, &written);
    // After a failure the text becomes empty and doesn't keep a part of the value.
    if (err) written = 0;
    // Cuts the sizes off the front: the string "abc" is written as 7 bytes, and with 4 dropped the
    // last 3 move to the start. The minimum prevents a wrap below 0 when nothing was written.
    const size_t kept = written - std::min<size_t>(written, dropped);
    std::memmove((**text)->str, (**text)->str + written - kept, kept);
    (**text)->cnt = static_cast<int32_t>(kept);
    if (kept < size) DSSetHandleSize(*Untyped(text), kCountSize + kept);
    return err;
}

// Answers null on failure. A handle that was passed in is reused and remains the caller's even
// then, though its size and contents may have changed; only a handle made here is disposed of.
UHandle FlattenToNewHandle(UHandle handle, const TDImpPtr& type, const void* data, const FlatForm& form) {
    const OneSaving saving;
    const size_t size = SizeOf(type, data, form);
    UHandle result = handle;
    if (DSSetHSzOrNewHClr(&result, size)) return nullptr;
    size_t written;
    if (!Write(*result, size, type, data, form, &written)) return result;
    if (!handle) DSDisposeHandle(result);
    return nullptr;
}

// Answers the position behind the last byte, where a next value can follow, or null on failure.
// err may be null.
uint8_t* FlattenDataToBuffer(void* buffer, size_t size, const TDImpPtr& type, const void* data, const FlatForm& form,
                             MgErr* err) {
    size_t written;
    const MgErr result = Write(buffer, size, type, data, form, &written);
    if (err) *err = result;
    return result ? nullptr : static_cast<uint8_t*>(buffer) + written;
}

// Answers the number of bytes that were read, or size + 1 on failure. The value is released then,
// as it may be read in part; EmptyUnreadData can make it a default again.
size_t UnflattenDataFromBuffer(const void* bytes, size_t size, const TDImpPtr& type, void* data, const FlatForm& form,
                               MgErr* err) {
    MemInputBuf in(bytes, size);
    const uint32_t flags = form.takesAnyClass ? 0 : QXDataReader::kUnflattenFromString;
    QXDataReader reader(&in, form.version, form.context, form.order, flags);
    *err = kErrNone;
    type.ReadData(reader, data, 1, err);
    if (!*err) *err = reader.Status();
    if (!*err) return in.Position();
    // A text that ends too early is reported as damaged data.
    if (*err == kErrPastEnd) *err = kErrBadFlattened;
    type.DeflateDataEx(data, true);
    return size + 1;
}

// Some failures come before any reading, such as no memory for a copy of the text. The old value
// is still there then, so it is released before the default is set.
void EmptyUnreadData(const TDImpPtr& type, void* data) {
    type.DeflateDataEx(data, true);
    type.InflateDefData(data, false, false);
}

MgErr UnflattenFromLStrHandleTD(LStrHandle text, const TDImpPtr& type, void* data, const FlatForm& form, bool sizes,
                                const FlatRest& rest) {
    // With a view no copy is made: the view would point into the copy, which is released on
    // return.
    if (!rest.view && IsInText(type, data, text)) {
        AutoDSHandle<LStrHandle> source;
        const MgErr err = CopyText(text, &source);
        return err ? err : UnflattenFromLStrHandleTD(source.Get(), type, data, form, sizes, rest);
    }
    const uint8_t* bytes = text ? (*text)->str : nullptr;
    const size_t length = text && (*text)->cnt > 0 ? (*text)->cnt : 0;
    MgErr err;
    const size_t end = sizes || !SizesInFront(type) ? UnflattenDataFromBuffer(bytes, length, type, data, form, &err)
                                                    : ReadWithoutSizes(bytes, length, type, data, form, &err);
    if (!err) return HandOutRest(text, bytes + end, length - end, rest);
    // After a failure no old rest remains: the view becomes empty, and the handle for the copy is
    // disposed of.
    HandOutRest(nullptr, nullptr, 0, {rest.view, nullptr});
    if (rest.copy) DSDisposeHandleVar(Untyped(rest.copy));
    return err;
}

MgErr FlattenInLStrDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data, uint32_t version,
                        int32_t disconnectTypedefs, UHandle* typeString, int32_t sizes, uint16_t byteOrder) {
    const TDImpPtr& type = DSTMGetTD(*types, index)->type;
    // A type that can't be written doesn't stop the flattening. Its error is answered only if the
    // data itself caused none.
    const MgErr typeError =
        typeString && TDRToOldTDHandle(type, typeString, disconnectTypedefs) ? kErrUnwritableType : MgErr{kErrNone};
    // Without sizes the counts are still written at first, and FlattenToLStrHandle then removes
    // them from the front.
    const uint32_t dropped = sizes ? 0 : static_cast<uint32_t>(SizesInFront(type));
    const MgErr err = FlattenToLStrHandle(text, type, data, {version, EndianizerForByteOrder(byteOrder)}, dropped);
    return err ? err : typeError;
}

MgErr UnFlattenFromLStrDSTM(LStrHandle text, const DSTM* types, uint32_t index, void* data, uint32_t flags,
                            const void* dataSpace, int32_t sizes, uint16_t byteOrder, void* rest, int32_t restIsView) {
    const FlatForm form = {flags & kFlagVersion4 ? kVersion4 : kRunningVersion, EndianizerForByteOrder(byteOrder),
                           DataSpaceContext(dataSpace)};
    FlatRest handedOut;
    if (restIsView)
        handedOut.view = static_cast<SubStringRec*>(rest);
    else
        handedOut.copy = static_cast<LStrHandle*>(rest);
    const TDImpPtr& type = DSTMGetTD(*types, index)->type;
    const MgErr err = UnflattenFromLStrHandleTD(text, type, data, form, sizes, handedOut);
    // The caller's value must stay usable after an error, so it gets its type's default.
    if (err) EmptyUnreadData(type, data);
    return err;
}

MgErr FlattenQXXMLDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data) {
    return FlattenQXXMLOptDSTM(text, types, index, data, 0);
}
MgErr FlattenQXXMLOptDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data, uint32_t options) {
    return GetXMLDataInterface()->Flatten(text, DSTMGetTD(*types, index)->type, data, options);
}
