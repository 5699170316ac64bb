// Shared by the sources of the functions for types in variants. qxrt/VariantTypes.h says what the functions do.
#pragma once
#include <cstddef>
#include <string>
#include <vector>

#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/VariantTypes.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"

// Puts the default value of the type into a variant; one is made for null. Unless a setting allows placeholders,
// kErrClassNotInMemory for classes that aren't in memory.
MgErr CreateQxVariantFromTDRNoPH(const TDImpPtr& type, QxVariant** variant);
MgErr PutType(QxVariant** variant, const TDImpPtr& type);  // the same; void or a failure empties the variant
inline TDImpPtr TypeIn(QxVariant* const* variant) {        // void for an empty variant
    return variant && *variant && (*variant)->Type() ? (*variant)->Type() : GetVoidTDR();
}
std::string ToString(LStrHandle text);

// These empty the outputs after a failure.
template <class T>
void Clear(T* number) requires std::is_arithmetic_v<T> {
    if (number) *number = 0;
}
void Clear(LStrHandle* text);
void Clear(LStrArrayHandle* texts);
void Clear(QxVariant** variant);
void Clear(ATime128* time);
void Clear(GVariantTypedef* info);

// Frees an array, and what its elements own.
template <class T>
void ReleaseElement(T&) {}
inline void ReleaseElement(QxVariant*& element) { QxVariantDestroy(element); }
inline void ReleaseElement(GVariantIndexList& element) { DSDisposeHandle(element.indices); }
void ReleaseElement(GVariantMemberVI& element);

// Replaces an array by a cleared one of another size.
template <class Array>
MgErr MakeElements(Array*** array, size_t count) {
    using Element = std::remove_reference_t<decltype((**array)->elt[0])>;
    constexpr size_t kHeader = offsetof(Array, elt);
    for (int32_t i = 0; *array && i < (**array)->cnt; i++) ReleaseElement((**array)->elt[i]);
    if (*array) (**array)->cnt = 0;
    if (const MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(array), kHeader + count * sizeof(Element)))
        return err;
    std::memset(**array, 0, kHeader + count * sizeof(Element));
    (**array)->cnt = static_cast<int32_t>(count);
    return kErrNone;
}
template <class Array>
void Clear(Array*** array) requires requires(Array a) { a.cnt; } {
    if (array && *array) MakeElements(array, 0);
}

// Runs work(type) when the variant's type is of the kind. Empties the outputs when anything fails.
template <class Work, class... Outputs>
MgErr AnswerAbout(QxVariant** variant, bool (TDImpPtr::*isKind)() const, Work work, Outputs*... outputs) {
    const bool complete = variant && *variant && (outputs && ...);
    const TDImpPtr type = TypeIn(variant);
    const MgErr err = complete && (type.*isKind)() ? TryMgErr([&] { return MgErr{work(type)}; }) : MgErr{kErrBadArg};
    if (err) (Clear(outputs), ...);
    return err;
}

// Runs change(type) on a writable copy of the variant's type, and gives the variant that type with its default value,
// or with the value that the variant had. change may put another type into its reference.
enum ValueAfterChange { kDefaultValue, kSameValue };
MgErr PutChangedType(QxVariant** variant, const TDImpPtr& type, MgErr err, ValueAfterChange value);
template <class Change>
MgErr Modify(QxVariant** variant, bool (TDImpPtr::*isKind)() const, Change change,
             ValueAfterChange value = kDefaultValue) {
    if (!variant) return kErrBadArg;
    TDImpPtr type = TypeIn(variant).StrippedCopy();
    const MgErr err = !type              ? MgErr{kErrGeneric}
                      : (type.*isKind)() ? TryMgErr([&] { return MgErr{change(type)}; })
                                         : MgErr{kErrBadArg};
    return PutChangedType(variant, type, err, value);
}
