// Functions for external code on values whose type is an old record.
#include <algorithm>
#include <new>

#include "data/ArrayRoutines.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/TypeRecords.h"
#include "tdcore/QXData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "typedesc/OldTD.h"
#include "typedesc/OldTDWalker.h"

namespace {

// No limit is passed on, so td must point to a whole record. TypeIn is for records in a handle,
// where the number of bytes left is known.
TDImpPtr TypeOf(const void* td) {
    return ConvertOldTDToTDR(td, 0, kRunningVersion);
}

TDImpPtr TypeIn(UHandle handle, int32_t offset) {
    const int64_t size = handle ? static_cast<int64_t>(DSGetHandleSize(handle)) : 0;
    // A null handle counts as size 0, so every offset into it gives a null type. In a handle of 20
    // bytes, offset 12 leaves 8 for the record.
    if (offset < 0 || offset >= size) return {};
    return ConvertOldTDToTDR(*handle + offset, 0, kRunningVersion, static_cast<size_t>(size - offset));
}

int32_t Compare(const TDImpPtr& a, const TDImpPtr& b) {
    // CmpTD is called only if both types exist; a null type against a real one is kTDDifferent.
    return a.IsSame(b) ? 0 : a && b ? static_cast<int32_t>(a.CmpTD(b)) : int32_t{kTDDifferent};
}

// The type of a record, without type definitions and clusters of one element around it.
TDImpPtr InnerTypeOf(const void* td) {
    const auto* record = static_cast<const uint8_t*>(td);
    // The walk must accept the record before the loop reads its fields, since the caller gives no
    // length.
    if (!record || !OldTDWalker(kRunningVersion).Walk(record, record + kLargestOldTD)) return {};
    for (;; record += 6) {
        record = SkipTypedefPrefix(record);
        // The count of elements is at byte 4 and the first element at byte 6, so the loop's step
        // of 6 leads from a cluster into its only element.
        if (record[2] != kTCCluster || OldTDWord(record + 4) != 1) return TypeOf(record);
    }
}

// DeflateData passes true for dispose, the functions for sub data pass false; otherwise they share
// this path.
int32_t Deflate(const TDImpPtr& type, void* value, void* end, bool dispose) {
    return static_cast<int32_t>(type.DeflateData(value, end, dispose));
}

}  // namespace

extern "C" {

int32_t DataSize(const void* td) {
    return static_cast<int32_t>(TypeOf(td).DataSize());
}
int32_t AlignDatum(const void* td, int32_t offset) {
    return static_cast<int32_t>(TypeOf(td).AlignOffset(static_cast<uint32_t>(offset)));
}

MgErr CopyData(const void* td, const void* source, void* destination) {
    return source && destination ? TypeOf(td).CopyData(source, destination) : MgErr{kErrBadArg};
}
MgErr CopyDataI16Ptr(const void* td, const void* source, void* destination) {
    return CopyData(td, source, destination);
}
MgErr ResetToDefaultData(const void* td, void* value) {
    return value ? TypeOf(td).ResetToDefaultData(value) : MgErr{kErrBadArg};
}

int32_t DeflateData(const void* td, void* value, void* end) {
    return Deflate(TypeOf(td), value, end, true);
}
int32_t DeflateSubData(const void* td, void* value, void* end) {
    return Deflate(TypeOf(td), value, end, false);
}
int32_t DeflateSubData_Old(UHandle tdHandle, int32_t offset, void* value, void* end) {
    return Deflate(TypeIn(tdHandle, offset), value, end, false);
}

int32_t FlatSize(const void* td, const void* value) {
    return static_cast<int32_t>(FlatDataSizeFor(TypeOf(td), value, GetRunningVersion()));
}
void* FlattenData(void* buffer, const void* td, const void* value) {
    const TDImpPtr type = TypeOf(td);
    // The size is worked out from the value, as in FlatSize, and not given by the caller. The
    // buffer must have room for at least that many bytes.
    const size_t size = FlatDataSizeFor(type, value, GetRunningVersion());
    StaticOutputBuf out(buffer, size);
    QXDataWriter writer(&out, GetRunningVersion(), GetSwappingEndianizer());
    return static_cast<uint8_t*>(buffer) + writer.WriteData(type, value, 1);
}

int32_t CompareTD(const void* td1, const void* td2) {
    return Compare(TypeOf(td1), TypeOf(td2));
}
int32_t CompareTDForCopy(const void* td1, const void* td2) {
    // Both sides are unwrapped, so a number within a type definition or a cluster of one is
    // compared as the bare number.
    return Compare(InnerTypeOf(td1), InnerTypeOf(td2));
}

MgErr SetArraySize(UHandle tdHandle, int32_t offset, int32_t nDims, UHandle* array, int32_t count) {
    return SetArraySizeFromTDR(TypeIn(tdHandle, offset), nDims, array, count, false);
}
MgErr SetArraySzAndInflateNewElt(UHandle tdHandle, int32_t offset, int32_t nDims, UHandle* array, int32_t count) {
    return SetArraySzAndInflateNewEltTD(TypeIn(tdHandle, offset), nDims, array, count);
}
MgErr VectorResize(const void* td, UHandle* array, UHandle like) {
    return SetArraySizeLike(TypeOf(td), array, like);
}

MgErr CINSetArraySize(UHandle data, const void* td, int32_t element, int32_t count) {
    const TDImpPtr type = TypeOf(td);
    // A type that isn't a cluster counts as having no elements, so the check below refuses each
    // index.
    const int64_t elements = type.IsCluster() ? type.NumElts() : 0;
    if (element < 0 || element >= elements) {
        DbgMsg(kDWarnInternal) << "CINSetArraySize: elmtNum " << element << " out of range 0 <= elmtNum < " << elements;
        return kErrBadArg;
    }
    // data is passed by value, so a handle made here in place of null couldn't reach the caller.
    if (!data || count < 0) return kErrBadArg;
    const TDImpPtr& held = GetEltTDR(type, static_cast<uint32_t>(element));
    if (held.IsArrayBase())
        return SetArraySizeFromTDR(GetEltTDRFromContainer(held), ArrayNumDims(held), &data, count, true);
    // The length takes 4 bytes in front of the characters: a count of 10 makes a handle of 14
    // bytes.
    if (held.IsStringBase() && !held.IsPath())  // paths aren't handles
        return DSSetHandleSize(data, static_cast<size_t>(count) + sizeof(int32_t));
    DbgMsg(kDWarnInternal) << "CINSetArraySize: non-array detected, type=" << DbgFmtNum("0x%04x", held.TypeCode());
    return kErrBadArg;
}

const void* NthTDPtr(const void* td, int32_t n) {
    if (!td) return nullptr;
    const auto* outer = static_cast<const uint8_t*>(td);
    if (!OldTDWalker(kRunningVersion).Walk(outer, outer + kLargestOldTD)) return nullptr;
    const uint8_t* record = SkipTypedefPrefix(outer);
    const uint8_t code = record[2];
    if (code != kTCCluster && code != 0x52 && code != kTCRepeatedBlock && code != kTCFunction) {
        DbgMsg(kDWarn) << "bad type code";
        return nullptr;
    }
    // A repeated block has a single element type, so its count isn't read from the record.
    const int32_t count = code == kTCRepeatedBlock ? 1 : OldTDWord(record + 4);
    if (n < 0 || n > count) {
        DbgMsg(kDWarn) << "index out of range";
        return nullptr;
    }
    // A function has 2 more bytes per element ahead of the first one: with 3 elements they begin
    // at byte 8 + 2 * 3 = 14.
    const uint8_t* element = record + (code == kTCFunction ? 8 + 2 * count : 6);
    // Each element begins with its own size in bytes, which leads to the next one. With sizes of 4
    // and 6, n = 2 moves on by 10.
    for (; n; n--) element += OldTDWord(element);
    return element;
}
}
