// The functions on variants for external code. Names come in several forms, and the attribute functions differ only in
// the type of the value.
#include <cstring>

#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"

namespace {

// The Name overloads turn every form of name into one std::string and null into an empty one. This
// form ends at the first NUL; the others take a length and can carry NUL bytes.
std::string Name(const char* name) { return name ? name : ""; }
// The first byte holds the length and the text follows without a terminator: the bytes 3, 'a',
// 'b', 'c' give "abc".
std::string Name(ConstPStr name) {
    return name ? std::string(reinterpret_cast<const char*>(name + 1), name[0]) : std::string();
}
std::string Name(IZDStr* name) {
    return name && name->GetData() && name->GetLength() > 0 ? std::string(name->GetData(), name->GetLength())
                                                            : std::string();
}
// The count is signed, so it is tested for being above 0 before it becomes a size; a negative one
// would turn into a huge length.
std::string Name(LStrHandle name) {
    return name && (*name)->cnt > 0 ? std::string(reinterpret_cast<const char*>((*name)->str), (*name)->cnt)
                                    : std::string();
}

// The name is converted inside the lambda, so that an exception from building the string arises
// within TryMgErr and not in the exported function.
template <class N>
MgErr SetAttr(QxVariant** holder, N name, const void* value, const TDImpPtr& type) {
    return TryMgErr([&] { return QxVariant::SetAttributeInHolder(holder, Name(name), value, type); });
}
template <class N>
MgErr GetAttr(QxVariant** holder, N name, void* value, const TDImpPtr& type) {
    if (!holder) return kErrBadArg;
    // Reading can change the holder: null becomes a new empty variant, which stays there even when
    // the attribute is not found.
    if (const MgErr err = QxVariantAllocateIfNeeded(holder)) return err;
    return TryMgErr([&] { return QxVariant::GetAttributeFromHolder(holder, Name(name), value, type); });
}

// Replaces the value but keeps the attributes. The value must point to as many bytes as the type
// occupies.
MgErr SetScalar(QxVariant* variant, const void* value, const TDImpPtr& type) {
    if (!variant || !QxVariant::CheckSane(variant, false)) return kErrBadArg;
    QxVariant::SetOptions options;
    options.keepAttributes = true;
    options.skipCheck = true;
    return variant->SetContents(const_cast<void*>(value), type, options);
}

// Moves the text into the variant, whose old value is released.
MgErr MoveText(QxVariant* variant, LStrHandle text) {
    if (!variant || !QxVariant::CheckSane(variant, false)) return kErrBadArg;
    QxVariant::SetOptions options;
    options.keepAttributes = true;
    options.skipCheck = true;
    options.swap = true;
    const MgErr err = variant->SetContents(&text, GetStringTDR(), options);
    // After the swap, text is the handle that came out of the variant, so this frees the old one
    // and not the new text. After an error nothing is freed, and the caller still owns its handle.
    if (!err) DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return err;
}

MgErr SetOrSwap(QxVariant** holder, void* data, const TDImpPtr* type, bool swap) {
    if (!holder) return kErrBadArg;
    // The type is the one passed in, else the one the variant already has, else void. It is a copy
    // and not a reference, because SetContents replaces the type inside the variant.
    const TDImpPtr wanted = type && *type           ? *type
                            : *holder && (*holder)->Type() ? (*holder)->Type()
                                                           : GetVoidTDR();
    const bool isNew = !*holder;
    if (const MgErr err = QxVariantAllocateIfNeeded(holder)) return err;
    QxVariant::SetOptions options;
    options.swap = swap;
    const MgErr err = (*holder)->SetContents(data, wanted, options);
    // A variant created here that ends up empty, through a void type or a failure, is deleted
    // again and the holder is null as before. One that existed before the call stays, even if it
    // is now empty.
    if (isNew && (*holder)->IsEmpty()) QxVariantSetToEmpty(holder);
    return err;
}

// An array of handles or variants: i32 count, then the elements at the next multiple of 8.
constexpr size_t kElements = 8;
// The pointer leads into the block itself, so fetch it again after anything that may resize the
// array.
template <class T>
T* Elements(UHandle array) {
    return reinterpret_cast<T*>(*array + kElements);
}
int32_t Count(UHandle array) { return array ? *reinterpret_cast<int32_t*>(*array) : 0; }

// Sets the number of elements. New ones are null; surplus ones are released first.
template <class T, class Release>
MgErr ResizeArray(UHandle* array, int32_t count, Release release) {
    // With an equal count the old elements stay in place, and the caller overwrites or reuses
    // them.
    if (Count(*array) == count) return kErrNone;
    // Going from 5 elements to 3 releases index 4, then 3. This has to come before the block
    // shrinks, while the elements can still be reached.
    for (int32_t i = Count(*array) - 1; i >= count; i--) release(Elements<T>(*array)[i]);
    if (!count) return DSDisposeHandleVar(array);
    // Three elements of 8 bytes need 8 + 3 * 8 = 32 bytes. The count is written only after this
    // succeeds, so it never covers elements that the block has no room for.
    if (const MgErr err = DSSetHSzOrNewHClr(array, kElements + sizeof(T) * count)) return err;
    *reinterpret_cast<int32_t*>(**array) = count;
    return kErrNone;
}

}  // namespace

// Allocates nothing, since null already stands for an empty variant; QxVariantAllocateIfNeeded
// makes the object when one is needed. The old pointer is overwritten without being freed, so the
// holder may be uninitialized but must not own a variant.
MgErr QxVariantCreate(QxVariant** holder) {
    if (!holder) return kErrBadArg;
    *holder = nullptr;
    return kErrNone;
}
MgErr QxVariantAllocateIfNeeded(QxVariant** holder) {
    if (!holder) return kErrBadArg;
    if (!*holder) *holder = QxVariant::Create();
    return *holder ? kErrNone : kErrNoMemory;
}
// Deletes without looking at the reference count, and null is allowed. The caller's pointer is
// left dangling; QxVariantSetToEmpty also clears it.
MgErr QxVariantDestroy(QxVariant* variant) {
    delete variant;
    return kErrNone;
}
MgErr QxVariantSetToEmpty(QxVariant** holder) {
    if (holder) {
        delete *holder;
        *holder = nullptr;
    }
    return kErrNone;
}
int32_t QxVariantIsEmpty(const QxVariant* variant) { return !variant || variant->IsEmpty(); }
// Never answers null: without a type it points to the shared void type. Otherwise the pointer
// leads into the variant and is valid only as long as that lives.
const TDImpPtr* QxVariantGetType(const QxVariant* variant) {
    return variant && variant->Type() ? &variant->Type() : &GetVoidTDR();
}
void* QxVariantGetDataPtr(const QxVariant* variant) { return variant ? variant->Data() : nullptr; }

// The inner variant still belongs to the outer one, so the caller must not delete it. It can be
// null on success, which means an empty inner variant.
MgErr QxVariantGetDataPtrAsQxVariant(const QxVariant* variant, QxVariant** nested) {
    if (!nested) return kErrBadArg;
    *nested = nullptr;
    if (!variant || !QxVariant::CheckSane(variant, false) || !variant->Type().IsVariant() || !variant->Data())
        return kErrBadArg;
    *nested = *static_cast<QxVariant**>(variant->Data());
    return kErrNone;
}

void QxVariantGetCompleteDataSize(const QxVariant* variant, uint64_t* blocks, uint64_t* bytes) {
    // For null, both totals are left untouched, so the caller has to set them beforehand.
    if (variant) variant->GetCompleteDataSize(blocks, bytes);
}
int32_t QxVariantCompare(const QxVariant* a, const QxVariant* b) { return QxVariant::Compare(a, b, false, 0, 1); }
MgErr QxVariantCopy(const QxVariant* source, QxVariant** destination) {
    return QxVariant::CopyInto(source, destination);
}

MgErr QxVariantSetContents(QxVariant** holder, const void* data, const TDImpPtr* type) {
    return SetOrSwap(holder, const_cast<void*>(data), type, false);
}
MgErr QxVariantSwapContents(QxVariant** holder, void* data, const TDImpPtr* type) {
    return SetOrSwap(holder, data, type, true);
}

MgErr QxVariantGetContents(const QxVariant* variant, void* data, const TDImpPtr* type) {
    const TDImpPtr& wanted = type && *type ? *type : *QxVariantGetType(variant);
    // A null variant behaves like a void value: asking for void succeeds, any other type fails.
    const MgErr err = variant ? variant->GetContents(data, wanted) : wanted.IsVoid() ? kErrNone : kErrGeneric;
    // A failed conversion leaves the type's default value in data, not a partial result.
    if (err && data) wanted.ResetToDefaultData(data);
    // An empty variant in the output is reduced to null, the form that the holders use for empty.
    if (data && wanted.IsVariant() && QxVariantIsEmpty(*static_cast<QxVariant**>(data)))
        QxVariantSetToEmpty(static_cast<QxVariant**>(data));
    return err;
}

MgErr QxVariantSetI8(QxVariant* variant, int8_t value) { return SetScalar(variant, &value, GetInt8TDR()); }
MgErr QxVariantSetUI8(QxVariant* variant, uint8_t value) { return SetScalar(variant, &value, GetUInt8TDR()); }
MgErr QxVariantSetI16(QxVariant* variant, int16_t value) { return SetScalar(variant, &value, GetInt16TDR()); }
MgErr QxVariantSetUI16(QxVariant* variant, uint16_t value) { return SetScalar(variant, &value, GetUInt16TDR()); }
MgErr QxVariantSetI32(QxVariant* variant, int32_t value) { return SetScalar(variant, &value, GetInt32TDR()); }
MgErr QxVariantSetUI32(QxVariant* variant, uint32_t value) { return SetScalar(variant, &value, GetUInt32TDR()); }
MgErr QxVariantSetSGL(QxVariant* variant, float value) { return SetScalar(variant, &value, GetFloat32TDR()); }
MgErr QxVariantSetDBL(QxVariant* variant, double value) { return SetScalar(variant, &value, GetFloat64TDR()); }
MgErr QxVariantSetBool(QxVariant* variant, int32_t value) {
    // Stored as one byte that is 0 or 1, so 5 becomes 1.
    const uint8_t byte = value != 0;
    return SetScalar(variant, &byte, GetBooleanTDR());
}
MgErr QxVariantSetRefNum(QxVariant* variant, const TDImpPtr* type, uint32_t refnum) {
    if (!type || !*type) return kErrBadArg;
    // An 8-byte type reads the whole variable, with zeros in the upper half. A 4-byte type reads
    // only the first four bytes, which are the low half on a little-endian machine.
    const uint64_t value = refnum;  // values of some refnum types have 8 bytes
    return SetScalar(variant, &value, *type);
}
// On success the variant owns the handle and the caller must not dispose of it; after an error it
// remains the caller's.
MgErr QxVariantSetLStr(QxVariant* variant, LStrHandle text) { return MoveText(variant, text); }

MgErr QxVariantSetIZDStr(QxVariant* variant, IZDStr* text) {
    if (!text) return kErrBadArg;
    const char* bytes = text->GetData();
    // The text ends at the first NUL within the length: the 5 bytes "ab", NUL, "cd" give 2. As an
    // attribute name, the same string would keep all 5.
    const size_t length = bytes && text->GetLength() > 0 ? strnlen(bytes, text->GetLength()) : 0;
    AutoDSHandle<LStrHandle> copy(reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + length)));
    if (!copy) return kErrNoMemory;
    (*copy)->cnt = static_cast<int32_t>(length);
    if (length) std::memcpy((*copy)->str, bytes, length);
    const MgErr err = MoveText(variant, copy.Get());
    // The variant now owns the handle, so the guard has to let go of it. After an error the guard
    // still holds the copy and frees it.
    if (!err) copy.Release();
    return err;
}

MgErr QxVariantSetVariant(QxVariant** holder, const QxVariant* value) {
    if (!holder || !*holder || !value || !QxVariant::CheckSane(value, false)) return kErrBadArg;
    // Data of the variant type is a pointer to a variant, hence the address of the pointer. The
    // value is copied and stays with the caller. Unlike SetScalar, this does not ask to keep the
    // holder's attributes.
    return (*holder)->SetContents(&value, GetVariantTDR());
}
MgErr QxVariantCreateQxVariantInVariant(QxVariant** holder) {
    if (const MgErr err = QxVariantAllocateIfNeeded(holder)) return err;
    // A local variant is enough, because QxVariantSetVariant stores a copy of it before it is
    // destroyed here.
    QxVariant zero;
    if (const MgErr err = QxVariantSetUI32(&zero, 0)) return err;
    return QxVariantSetVariant(holder, &zero);
}

// The macro parameter value is the type descriptor, while value_ is the argument of the generated
// function. An empty form drops that part of the name, as in QxVariantSetUI32Attr.
#define SET_ATTR(form, nameType, kind, type, value)                                                      \
    MgErr QxVariant##form##Set##kind##Attr(QxVariant** holder, nameType name, type value_) {             \
        return SetAttr(holder, name, &value_, value);                                                    \
    }
#define GET_ATTR(form, nameType, kind, type, value)                                                      \
    MgErr QxVariant##form##Get##kind##Attr(QxVariant** holder, nameType name, type* value_) {            \
        return GetAttr(holder, name, value_, value);                                                     \
    }
#define BOTH_ATTRS(form, nameType, kind, type, value)  \
    SET_ATTR(form, nameType, kind, type, value)        \
    GET_ATTR(form, nameType, kind, type, value)
// This line defines QxVariantCStrSetBoolAttr and QxVariantCStrGetBoolAttr, with the value as one
// byte.
BOTH_ATTRS(CStr, const char*, Bool, uint8_t, GetBooleanTDR())
BOTH_ATTRS(CStr, const char*, String, LStrHandle, GetStringTDR())
BOTH_ATTRS(CStr, const char*, Double, double, GetFloat64TDR())
BOTH_ATTRS(CStr, const char*, UI32, uint32_t, GetUInt32TDR())
BOTH_ATTRS(CStr, const char*, I32, int32_t, GetInt32TDR())
BOTH_ATTRS(CStr, const char*, UI16, uint16_t, GetUInt16TDR())
BOTH_ATTRS(CStr, const char*, I16, int16_t, GetInt16TDR())
BOTH_ATTRS(CStr, const char*, UI8, uint8_t, GetUInt8TDR())
BOTH_ATTRS(CStr, const char*, I8, int8_t, GetInt8TDR())
BOTH_ATTRS(PStr, ConstPStr, String, LStrHandle, GetStringTDR())
BOTH_ATTRS(PStr, ConstPStr, UI32, uint32_t, GetUInt32TDR())
SET_ATTR(PStr, ConstPStr, QxVariant, const QxVariant*, GetVariantTDR())
SET_ATTR(, IZDStr*, UI32, uint32_t, GetUInt32TDR())
SET_ATTR(, IZDStr*, DBL, double, GetFloat64TDR())

MgErr QxVariantPStrGetQxVariantAttr(QxVariant** holder, ConstPStr name, QxVariant** value) {
    // Unlike GetAttr, this creates no variant for a null one but reports an error.
    if (!holder || !*holder || !value) return kErrBadArg;
    return TryMgErr([&] { return (*holder)->GetAttribute(Name(name), value, GetVariantTDR()); });
}

// Either array may be left out by passing null. Existing arrays are resized and their elements
// reused, so they must be valid or null on entry. After an error in the loop, earlier entries are
// already new and later ones are still old or null.
MgErr QxVariantGetAllAttributes(const QxVariant* variant, UHandle* names, UHandle* values) {
    const auto freeName = [](LStrHandle& name) { DSDisposeHandleVar(reinterpret_cast<UHandle*>(&name)); };
    const auto freeValue = [](QxVariant*& value) { QxVariantSetToEmpty(&value); };
    const int32_t count = variant ? static_cast<int32_t>(variant->GetAttributeCount()) : 0;
    if (names)
        if (const MgErr err = ResizeArray<LStrHandle>(names, count, freeName)) return err;
    if (values)
        if (const MgErr err = ResizeArray<QxVariant*>(values, count, freeValue)) return err;
    int32_t i = 0;
    // A null variant also has the count 0, so this return keeps the loop from dereferencing it.
    if (!count) return kErrNone;
    // The map is ordered by name, and both arrays use the same index, so names[i] belongs to
    // values[i].
    for (const auto& [name, value] : variant->GetAttributes()) {
        if (names) {
            // The element is a handle that may be null or hold an old name. It is resized to 4
            // bytes for the count plus the text, so "abc" takes 7, without a terminator.
            auto* text = &Elements<LStrHandle>(*names)[i];
            if (const MgErr err =
                    DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), sizeof(int32_t) + name.size()))
                return err;
            (**text)->cnt = static_cast<int32_t>(name.size());
            std::memcpy((**text)->str, name.data(), name.size());
        }
        if (values)
            if (const MgErr err = QxVariantCopy(value, &Elements<QxVariant*>(*values)[i])) return err;
        i++;
    }
    return kErrNone;
}

MgErr QxVariantAttributeDestroy(QxVariant** holder, LStrHandle name, uint8_t* found) {
    if (found) *found = 0;
    if (!holder || !*holder) return kErrNoAttribute;
    const MgErr err = TryMgErr([&] {
        const std::string text = Name(name);
        // An empty name deletes all attributes, which is possible because no attribute has an
        // empty name.
        if (!text.empty()) return (*holder)->DeleteAttribute(text);
        (*holder)->ClearAttributes();
        return MgErr{kErrNone};
    });
    // If neither a value nor attributes remain, the variant is deleted and the holder becomes
    // null, so pointers to it are invalid after the call.
    if ((*holder)->IsEmpty()) QxVariantSetToEmpty(holder);
    // Clearing with an empty name also answers 1, even if there were no attributes.
    if (found) *found = !err;
    return err;
}
