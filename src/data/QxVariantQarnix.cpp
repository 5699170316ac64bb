// Converts between variants and the values in data spaces.
#include <cstring>
#include <string>
#include <vector>

#include "context/Above.h"
#include "data/Above.h"
#include "data/DataManager.h"
#include "execsys/DSHeader.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"
#include "typedesc/OldTD.h"

namespace {

// Without a type map the value is itself a variant, and the index is ignored.
const TDImpPtr& TypeOrVariant(const DSTM* types, uint32_t index) {
    return types ? DSTMGetTD(*types, index)->type : GetVariantTDR();
}
// Lets the methods of a variant be called for a null pointer too. All callers share the one empty
// variant, so it is handed out as const.
const QxVariant& OrEmpty(const QxVariant* variant) {
    static const QxVariant empty;
    return variant ? *variant : empty;
}
// A null handle and a count of 0 or less both give an empty text. The bytes are copied by their
// count, so a zero byte inside a name is kept.
std::string Text(LStrHandle text) {
    return text && (*text)->cnt > 0 ? std::string(reinterpret_cast<const char*>((*text)->str), (*text)->cnt)
                                    : std::string();
}

// Reads the type from a type string that wasn't made for handles. Its record is in the order of saved data.
MgErr ReadTypeString(UHandle typeString, TDImpPtr* type) {
    // The record lies behind the first four bytes of the handle. A null handle counts as size 0.
    const int64_t size = typeString ? DSGetHandleSize(typeString) - 4 : 0;
    *type = GetVoidTDR();
    // No record, or a zero in front of it, means void and is no error. The size must be tested
    // first, because the four bytes may only be read when they exist.
    if (size <= 0 || !*reinterpret_cast<const int32_t*>(*typeString)) return kErrNone;
    // The conversions work on a copy, so the caller's handle keeps its bytes. The vector can
    // throw, which is why the caller runs this within TryMgErr.
    std::vector<uint8_t> record(*typeString + 4, *typeString + 4 + size);
    // The record must be in native order before ConvertOldTDToTDR reads it.
    if (const MgErr err = StandardizeOldTD(record.data(), kOldTDToNative, kOldTD7, record.size())) return err;
    *type = ConvertOldTDToTDR(record.data(), 0, kOldTD7, record.size());
    return *type ? kErrNone : kErrBadFlattened;
}

// Unflattens into a temporary value and touches the holder only when all data have been read. With
// a null holder the data are still read, so the caller learns whether they fit the type.
MgErr ReadFlatValue(LStrHandle data, const TDImpPtr& type, uint64_t context, QxVariant** holder) {
    MgErr err;
    QXLocalValue value(type, &err);
    FlatForm form;
    form.context = context;
    if (!err) err = UnflattenFromLStrHandleTD(data, type, value.data, form);
    if (err || !holder) return err;
    return QxVariantSwapContents(holder, value.data, &type);
}

}  // namespace

MgErr ConvertGDataToQxVariantExec(const void* data, const DSTM* types, uint32_t index, QxVariant** holder) {
    return QxVariantSetContents(holder, data, &TypeOrVariant(types, index));
}
MgErr SwapGDataWithQxVariant(void* data, const DSTM* types, uint32_t index, QxVariant** holder) {
    return QxVariantSwapContents(holder, data, &TypeOrVariant(types, index));
}
MgErr ConvertQxVariantToGDataExec(const QxVariant* variant, void* data, const DSTM* types, uint32_t index) {
    return QxVariantGetContents(variant, data, &TypeOrVariant(types, index));
}
// Reads a null variant like an empty one. After an error the data are reset to the default of the
// type, so a value that was converted only in part doesn't remain.
MgErr SwapQxVariantWithGData(const QxVariant* variant, void* data, const DSTM* types, uint32_t index) {
    const TDImpPtr& type = TypeOrVariant(types, index);
    const MgErr err = OrEmpty(variant).GetContents(data, type, false, true);
    if (err && data) type.ResetToDefaultData(data);
    return err;
}

// Gives a pointer to the variant's own data when these can be read as the wanted type, otherwise
// fills copy from fallback and points there. A mismatch is no error: the result only tells whether
// the fallback could be copied. A pointer into the variant holds only as long as the variant keeps
// its data.
MgErr GetVariantPtrIfValid(const QxVariant* variant, const void** data, const void* fallback, void* copy,
                           const DSTM* types, uint32_t index) {
    const TDImpPtr& type = TypeOrVariant(types, index);
    // A difference in typedefs alone is masked out, any other one rules the direct pointer out.
    // The layout must match as well, since the caller reads the bytes without conversion.
    if (variant && variant->Data() && !(variant->Type().CmpTD(type) & ~kTDTypedefsDiffer) &&
        HasSameLayout(variant->Type(), type)) {
        *data = variant->Data();
        return kErrNone;
    }
    *data = copy;
    return type.CopyData(fallback, copy);
}

// Attributes of variants.

MgErr QxVariantSetAttribute(QxVariant** holder, LStrHandle name, const void* value, const DSTM* types, uint32_t index,
                            uint8_t* replaced) {
    return TryMgErr([&] {
        bool known = false;
        const MgErr err =
            QxVariant::SetAttributeInHolder(holder, Text(name), value, TypeOrVariant(types, index), &known);
        // Written after an error too; known starts as false, so the caller doesn't see an old
        // value.
        if (replaced) *replaced = known;
        return err;
    });
}
MgErr QxVariantGetAttribute(const QxVariant* variant, LStrHandle name, void* value, const DSTM* types, uint32_t index,
                            uint8_t* found) {
    return TryMgErr([&] {
        const MgErr err = OrEmpty(variant).GetAttribute(Text(name), value, TypeOrVariant(types, index));
        // Any error clears this, not just a missing attribute. Only the returned code tells the
        // reasons apart.
        if (found) *found = !err;
        return err;
    });
}
// The pointer leads to the value inside the variant, not to a copy. It is null after an error, but
// also without one when the attribute exists and has no value.
MgErr GetQxVariantAttributePtr(const QxVariant* variant, LStrHandle name, void** data) {
    if (!data) return kErrBadArg;
    *data = nullptr;
    return TryMgErr([&] {
        const QxVariant::Attributes& attributes = OrEmpty(variant).GetAttributes();
        const auto found = attributes.find(Text(name));
        if (found == attributes.end()) return MgErr{kErrNoAttribute};
        *data = found->second ? found->second->Data() : nullptr;
        return MgErr{kErrNone};
    });
}

// The type is that of the control behind the reference, so data must point to a value of just that
// type. A control without a type is reported as a bad argument.
MgErr SetEventNodeVariantData(uint32_t control, const void* data, QxVariant** holder) {
    if (!control) return kErrBadArg;
    TDImpPtr type;
    if (const MgErr err = TypeOfControlRef(control, &type)) return err;
    return type ? QxVariantSetContents(holder, data, &type) : MgErr{kErrBadArg};
}

// Saving and reading variants.

MgErr TypeStringToQxVariant(UHandle typeString, QxVariant** holder) {
    return TryMgErr([&] {
        TDImpPtr type;
        const MgErr err = ReadTypeString(typeString, &type);
        return err ? err : QxVariantSetContents(holder, nullptr, &type);
    });
}

// The holder never keeps its old contents: it gets the new value, or becomes empty after an error
// or for a void type. For void the flat data aren't looked at.
MgErr ConvertFlatGDataToQxVariant(LStrHandle data, UHandle typeString, QxVariant** holder, const void* dataSpace) {
    const uint64_t context = DataSpaceContext(dataSpace);
    TDImpPtr type;
    MgErr err = OldTDHandleToTDR(typeString, &type, context);
    if (!err && !type.IsVoid()) err = ReadFlatValue(data, type, context, holder);
    if ((err || type.IsVoid()) && holder && *holder) QxVariantSetToEmpty(holder);
    return err;
}
// The data are written before the type string. When the latter fails, *data has already been
// handed to FlattenToLStrHandle, so callers must not take it for unchanged. The type string is
// optional.
MgErr ConvertQxVariantToFlatGData(const QxVariant* variant, LStrHandle* data, UHandle* typeString) {
    const TDImpPtr& type = *QxVariantGetType(variant);
    if (const MgErr err = FlattenToLStrHandle(data, type, QxVariantGetDataPtr(variant))) return err;
    return typeString ? TDRToOldTDHandle(type, typeString, true) : MgErr{kErrNone};
}

// The caller's text is replaced only when the new one is complete; until then each error leaves it
// as it was.
MgErr QxVariantFlattenExp(const QxVariant* variant, LStrHandle* text, uint32_t version) {
    if (!text) return kErrBadArg;
    LStrOutputBuf out(0);
    QXDataWriter writer(&out, version, GetSwappingEndianizer());
    QxVariantFlattenInternal(variant, writer);
    // The status is asked once, after all writing, and before the buffer gives up its handle.
    if (const MgErr err = writer.Status()) return err;
    const LStrHandle flat = out.ReleaseHandle(true);
    if (!flat) return kErrNoMemory;
    DSDisposeHandle(reinterpret_cast<UHandle>(*text));
    *text = flat;
    return kErrNone;
}
MgErr QxVariantUnFlattenExp(QxVariant** holder, const void* bytes, int32_t length, uint32_t version,
                            uint32_t applicationRef) {
    const uint64_t context = applicationRef ? ContextOfAppRefnum(applicationRef) : 0;
    // Reference 0 means no application and gives context 0. Any other reference must lead to a
    // context.
    if (applicationRef && !context) return kErrNoAppRef;
    if (!holder || length < 0) return kErrBadArg;
    MemInputBuf in(bytes, length);
    QXDataReader reader(&in, version, context, GetSwappingEndianizer(), QXDataReader::kUnflattenFromString);
    const MgErr err = QxVariantReadFlattened(reader, holder);
    // Bytes that end too early are reported as malformed data; other errors pass unchanged.
    return err == kErrPastEnd ? MgErr{kErrBadFlattened} : err;
}
