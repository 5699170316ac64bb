/*
 * Answers questions about the type that a variant holds, and stores types in variants. Most
 * questions hand AnswerAbout a test for the kind of type they apply to, a lambda that fills the
 * outputs, and those outputs. Texts leave through SetText and SetTexts, types through PutType and
 * SetTypes, which rely on CreateQxVariantFromTDRNoPH to refuse class types whose class is not
 * loaded. The Clear overloads empty an output according to its kind and accept null. Questions
 * that need the class itself, not just its name, go through FindClass first.
 */
#include <cstring>

#include "ExternalAPI/GVariantTypePriv.h"
#include "UDClass/UDClassMembers.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDStringBaseImp.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUDClassInst.h"
#include "tdutils/TDNumericText.h"
#include "typedesc/TDTable.h"
#include "typedesc/TypeUtilities.h"

namespace {

// True if a class instance in the type has no identity, if its class is not found among the loaded
// ones, or if what is found is itself a placeholder. Find returns an error code, so 0 means found.
// The second callback keeps refnums out of the walk.
bool NeedsPlaceholder(const TDImpPtr& type) {
    constexpr int32_t kFound = 1;
    const auto visit = [](const TDImpPtr& node) {
        if (!node.IsUDClassInst()) return int32_t{0};
        UDClassPtr udClass;
        const TDUDClassInstOMIdRef id(GetOMIdPtr(node));
        return id && !id->Find(IUDClassMgr::kLoaded, &udClass) && !udClass->IsPlaceholder() ? int32_t{0} : kFound;
    };
    return type.Traverse(visit, [](const TDImpPtr& node) { return !node.IsRefnum(); }) == kFound;
}

MgErr SetText(LStrHandle* text, const char* bytes, size_t length) {
    return LStrFromPtr(text, static_cast<int32_t>(length), bytes);
}
// A null text is stored as an empty one, so callers can pass on optional names unchecked.
MgErr SetText(LStrHandle* text, const char* cstr) {
    return SetText(text, cstr ? cstr : "", cstr ? std::strlen(cstr) : 0);
}
// The first byte of such a string is its length and the text follows it: 3, a, b, c stands for
// abc. Null becomes an empty text.
MgErr SetText(LStrHandle* text, ConstPStr pstr) {
    return pstr ? SetText(text, reinterpret_cast<const char*>(pstr + 1), *pstr) : SetText(text, "");
}

// Fills an array with count texts, where name(i) gives the text at index i in a form that a
// SetText overload takes. The array passes through size 0 first, so it grows without elements from
// an earlier answer.
template <class Name>
MgErr SetTexts(LStrArrayHandle* array, uint32_t count, Name name) {
    MgErr err = LStrArraySetSize(array, 0);
    if (!err) err = LStrArraySetSize(array, static_cast<int32_t>(count));
    for (uint32_t i = 0; i < count && !err; i++) err = SetText(&(**array)->elt[i], name(i));
    return err;
}

// Stores one variant per type at the same index. A void type leaves its place empty instead of
// shifting the later ones, because PutType counts it as a success.
MgErr SetTypes(GVariantArray*** array, const std::vector<TDImpPtr>& types) {
    MgErr err = MakeElements(array, types.size());
    for (size_t i = 0; i < types.size() && !err; i++) err = PutType(&(**array)->elt[i], types[i]);
    return err;
}

// The destination is emptied first, so a source without user data leaves an empty variant and no
// error.
MgErr CopyUserData(const QxVariant* source, QxVariant** destination) {
    Clear(destination);
    return source ? QxVariantCopy(source, destination) : MgErr{kErrNone};
}
const QxVariant* UserDataOf(const TDImpPtr& refnum) { return static_cast<const TDRCRefnumImp&>(*refnum).GetUserData(); }

// 0 extended precision, 1 double, 2 single; 3 to 5 signed, 6 to 8 unsigned integers, the widest first; 9 to 11 complex;
// 12 and 13 integers of 64 bits; 14 fixed point.
constexpr uint8_t kRepresentations[] = {0, 5, 4, 3, 12, 8, 7, 6, 13, 2, 1, 0, 11, 10, 9};

}  // namespace

// A null handle and a length of 0 or less both give an empty string. The length comes from the
// count, so zero bytes inside the text are kept.
std::string ToString(LStrHandle text) {
    return text && (*text)->cnt > 0
               ? std::string(reinterpret_cast<char*>((*text)->str), static_cast<size_t>((*text)->cnt))
               : std::string();
}

// Only the length goes to 0. The handle stays with the caller and can be filled again, unlike a
// variant, which is destroyed.
void Clear(LStrHandle* text) {
    if (text && *text) (**text)->cnt = 0;
}
void Clear(LStrArrayHandle* texts) {
    if (texts && *texts) LStrArraySetSize(texts, 0);
}
// The pointer is nulled after the destruction, so a second call does nothing.
void Clear(QxVariant** variant) {
    if (!variant || !*variant) return;
    QxVariantDestroy(*variant);
    *variant = nullptr;
}
void Clear(ATime128* time) {
    if (time) *time = {};
}
void Clear(GVariantTypedef* info) {
    if (!info) return;
    Clear(&info->name);
    info->flags = 0;
}
// Frees what an element of the member list owns. The path is tested because building an element
// can stop at its name, before there is a path.
void ReleaseElement(GVariantMemberVI& element) {
    DSDisposeHandle(reinterpret_cast<UHandle>(element.name));
    if (element.path) FDestroyPath(&element.path);
}

// ---- types in variants

MgErr CreateQxVariantFromTDRNoPH(const TDImpPtr& type, QxVariant** variant) {
    if (!variant) return kErrBadArg;
    // No data goes along with the type. The check for placeholders comes first, so a class that is
    // not loaded is reported before the variant is touched.
    MgErr err = NeedsPlaceholder(type) ? kErrClassNotInMemory : QxVariantSetContents(variant, nullptr, &type);
    if (!err) return kErrNone;
    DbgMsg(kDDump) << "CreateQxVariantFromTDRNoPH (GVariantTypeData) error=" << err
                   << (err == kErrClassNotInMemory ? " (kQXE_UDClassNotInMemory)" : "");
    DbgPrintTDR(type);
    // The setting lifts only the refusal of classes that are not loaded: the type is then stored
    // after all, and this second result is what counts. Other errors are returned as they are.
    if (err == kErrClassNotInMemory && GetSetting("GVariantTDR.AllowVariantsWithPlaceholders"))
        err = QxVariantSetContents(variant, nullptr, &type);
    return err;
}

// A null or void type means that there is nothing to store: the variant is emptied and the call
// succeeds. Other types are stored in canonical form, and a failure empties the variant as well,
// so no old type survives in it.
MgErr PutType(QxVariant** variant, const TDImpPtr& type) {
    const MgErr err = !type || type.IsVoid() ? MgErr{kErrNone} : CreateQxVariantFromTDRNoPH(type.Canonical(), variant);
    if (err || !type || type.IsVoid()) Clear(variant);
    return err;
}

// ---- every type

MgErr GVariantTDR_GetInfo(QxVariant** variant, uint16_t* typeCode, LStrHandle* name, GVariantTypedef* typedefInfo) {
    // The outputs that were given are emptied even if another one is missing.
    if (!variant || !typeCode || !name || !typedefInfo) {
        Clear(typeCode);
        Clear(name);
        Clear(typedefInfo);
        return kErrBadArg;
    }
    const TDImpPtr type = TypeIn(variant);
    const MgErr err = TryMgErr([&] {
        *typeCode = type.TypeCode();
        if (type.HasTypedef()) {
            std::string text;
            if (type.GetTypedef()->Name().ToString(&text)) return MgErr{kErrNoMemory};
            typedefInfo->flags = type.GetTypedef()->TimeStamp();
            if (const MgErr failed = SetText(&typedefInfo->name, text.data(), text.size())) return failed;
        }
        return type.HasName() ? SetText(name, type.GetName()) : MgErr{kErrNone};
    });
    // The steps above may have filled some outputs before a later one failed; emptying them keeps
    // a partial answer from the caller.
    if (err) {
        *typeCode = 0;
        Clear(name);
        Clear(typedefInfo);
    }
    return err;
}

// A type without a typedef, or whose typedef has no path, is a success that leaves path untouched.
// A null path is replaced by a new empty one before the copy, and from then on it is the caller's.
MgErr GVariantTDR_GetTypedefPath(QxVariant** variant, Path* path) {
    if (!variant || !path) return kErrBadArg;
    const TDImpPtr type = TypeIn(variant);
    const Path source = type.HasTypedef() ? type.GetTypedef()->GetPath() : nullptr;
    if (!source) return kErrNone;
    if (!*path && !(*path = FEmptyPath(nullptr))) return kErrNoMemory;
    return FPathCpy(*path, source);
}

// The outputs are emptied before the check, so they are 0 even when the call is refused. Both
// receive the same yes or no, as the type keeps no finer kind.
MgErr GVariantTDR_GetGenericity(QxVariant** variant, uint32_t* isGeneric, uint32_t* kind) {
    Clear(isGeneric);
    Clear(kind);
    if (!variant || !isGeneric || !kind) return kErrBadArg;
    *isGeneric = *kind = TypeIn(variant).IsGeneric();
    return kErrNone;
}

// A missing variant pointer counts as a type without typedefs.
uint8_t GVariantTDR_ContainsTypeDef(QxVariant** variant) { return variant && TypeIn(variant).ContainsTypedef(); }

// ---- numbers

MgErr GVariantTDR_GetNumericInfo(QxVariant** variant, uint32_t* representation) {
    // Fixed point is tested first because it has no place in the table. For the others the low
    // four bits of the type code are the index: 10 leads to 1, double precision, and 1 leads to 5,
    // the narrowest signed integer.
    return AnswerAbout(variant, &TDImpPtr::IsNumeric, [&](const TDImpPtr& type) {
        *representation = type.IsFixedPoint() ? 14 : kRepresentations[type.TypeCode() & 15];
        return kErrNone;
    }, representation);
}

MgErr GVariantTDR_GetUnitInfo(QxVariant** variant, GUnitArray*** units) {
    return AnswerAbout(variant, &TDImpPtr::IsNumeric, [&](const TDImpPtr& type) {
        if (!type.HasUnits()) return MgErr{kErrNone};
        const TDUnitsImpPtr all = type.GetUnits();
        // The array is sized to the number of units before the loop, which writes without checking
        // the bounds. A type without units has already left with a success.
        if (const MgErr err = MakeElements(units, all->NumUnits())) return err;
        GVariantUnit* unit = (**units)->elt;
        for (const auto& [code, exponent] : all->Units()) *unit++ = {static_cast<int16_t>(code), exponent};
        return MgErr{kErrNone};
    }, units);
}

// A numeric type without item names is a success, not an error. The names are listed by their
// index from 0.
MgErr GVariantTDR_GetEnumInfo(QxVariant** variant, LStrArrayHandle* itemNames) {
    return AnswerAbout(variant, &TDImpPtr::IsNumeric, [&](const TDImpPtr& type) {
        if (!type.HasEnum()) return MgErr{kErrNone};
        const TDEnumImpPtr items = type.GetEnum();
        return SetTexts(itemNames, items->NumItems(), [&](uint32_t i) { return items->ItemName(i); });
    }, itemNames);
}

MgErr GVariantTDR_GetNumericFxpInfo(QxVariant** variant, void* encoding, void* range, uint8_t* includeOverflowStatus) {
    // These two are checked here because they are not among the outputs handed to AnswerAbout
    // below.
    if (!encoding || !range) return kErrBadArg;
    return AnswerAbout(variant, &TDImpPtr::IsNumeric, [&](const TDImpPtr& type) {
        TDGetProperties(type, kFixedPointEncoding, LazyInitTDRTableEntry(187), encoding);
        TDGetProperties(type, kFixedPointDesiredRange, LazyInitTDRTableEntry(186), range);
        *includeOverflowStatus = 0;
        // Other numeric types are accepted too and keep the 0 set above, since they have no
        // overflow status.
        if (type.IsFixedPoint())
            TDGetProperties(type, kFixedPointIncludeOverflow, GetBooleanTDR(), includeOverflowStatus);
        return kErrNone;
    }, includeOverflowStatus);
}

// ---- containers

MgErr GVariantTDR_GetArrayInfo(QxVariant** variant, QxVariant** element, GInt32Array*** dimSizes) {
    // There is one size per dimension, in order, so the length of the list is the number of
    // dimensions. GVariantTDR_ModifyArray takes a list of the same form.
    return AnswerAbout(variant, &TDImpPtr::IsArray, [&](const TDImpPtr& type) {
        MgErr err = MakeElements(dimSizes, type.NumDims());
        for (uint32_t i = 0; i < type.NumDims() && !err; i++) (**dimSizes)->elt[i] = type.DimSize(i);
        return err ? err : PutType(element, GetEltTDRFromContainer(type));
    }, element, dimSizes);
}
// An array with more than one dimension is answered with 0, not with an error.
MgErr GVariantTDR_GetColumnVectorInfo(QxVariant** variant, uint8_t* isColumnVector) {
    return AnswerAbout(variant, &TDImpPtr::IsArray, [&](const TDImpPtr& type) {
        *isColumnVector = type.NumDims() == 1 && type.IsColumnVector();
        return kErrNone;
    }, isColumnVector);
}
MgErr GVariantTDR_GetClusterInfo(QxVariant** variant, GVariantArray*** elements) {
    return AnswerAbout(variant, &TDImpPtr::IsCluster, [&](const TDImpPtr& type) {
        return SetTypes(elements, static_cast<const TDClusterImp&>(*type).Elts());
    }, elements);
}
MgErr GVariantTDR_GetSetCollectionInfo(QxVariant** variant, QxVariant** element) {
    return AnswerAbout(variant, &TDImpPtr::IsSetCollection,
                       [&](const TDImpPtr& type) { return PutType(element, GetEltTDRFromContainer(type)); }, element);
}
// A map keeps its key type at index 0 and its value type at index 1.
MgErr GVariantTDR_GetMapCollectionInfo(QxVariant** variant, QxVariant** key, QxVariant** value) {
    return AnswerAbout(variant, &TDImpPtr::IsMapCollection, [&](const TDImpPtr& type) {
        const MgErr err = PutType(key, GetEltTDR(type, 0));
        return err ? err : PutType(value, GetEltTDR(type, 1));
    }, key, value);
}

// ---- other kinds

MgErr GVariantTDR_GetStringInfo(QxVariant** variant, uint32_t* size) {
    // size receives the kind of the string type, not a length.
    return AnswerAbout(variant, &TDImpPtr::IsString, [&](const TDImpPtr& type) {
        *size = static_cast<uint32_t>(static_cast<const TDStringBaseImp&>(*type).StringKind());
        return kErrNone;
    }, size);
}
MgErr GVariantTDR_GetTagInfo(QxVariant** variant, uint16_t* kind) {
    return AnswerAbout(variant, &TDImpPtr::IsTag, [&](const TDImpPtr& type) {
        *kind = static_cast<uint16_t>(TagType(type));
        return kErrNone;
    }, kind);
}
MgErr GVariantTDR_GetUserDefinedTagInfo(QxVariant** variant, LStrHandle* className, QxVariant** dataType) {
    return AnswerAbout(variant, &TDImpPtr::IsUserDefinedTag, [&](const TDImpPtr& type) {
        const ConstPStr name = TagClassName(type);
        // A tag without a class name, or with one of length 0, is refused before any output is
        // written.
        if (!name || !*name) return MgErr{kErrBadArg};
        const MgErr err = SetText(className, name);
        return err ? err : CopyUserData(TagUserData(type), dataType);
    }, className, dataType);
}
MgErr GVariantTDR_GetMDTInfo(QxVariant** variant, uint16_t* kind, QxVariant** cluster) {
    return AnswerAbout(variant, &TDImpPtr::IsMeasureData, [&](const TDImpPtr& type) {
        *kind = static_cast<uint16_t>(MeasureDataKind(type));
        return PutType(cluster, MeasureElementTD(type));
    }, kind, cluster);
}
MgErr GVariantTDR_GetPolyVIInfo(QxVariant** variant, uint32_t* value) {
    return AnswerAbout(variant, &TDImpPtr::IsPolyVI, [&](const TDImpPtr& type) {
        *value = PolyVITimeStamp(type);
        return kErrNone;
    }, value);
}

// text is emptied on success too; there is no answer to put into it.
MgErr GVariantTDR_GetRefnumInfo(QxVariant** variant, uint16_t* kind, uint32_t* classId, QxVariant** contained,
                                LStrHandle* text) {
    return AnswerAbout(variant, &TDImpPtr::IsRefnum, [&](const TDImpPtr& type) {
        *kind = RefnumKindOf(type);
        *classId = type.OMIdKind();
        Clear(text);
        TDImpPtr inside = RefnumEltTD(type);
        // For these three object classes the contained type is fixed by the class, so it replaces
        // whatever the refnum itself reports.
        if (*kind == kRefnumQXObj && *classId == 11) inside = GetPathTDR();
        if (*kind == kRefnumQXObj && *classId == 27) inside = GetStringTDR();
        if (*kind == kRefnumQXObj && *classId == 10) inside = GetVariantTDR();
        return PutType(contained, inside);
    }, kind, classId, contained, text);
}
// payload receives the class name of the identity and value its type name, the same pairing that
// SetClass uses for writing.
MgErr GVariantTDR_GetUserDefinedTagRefnumInfo(QxVariant** variant, LStrHandle* payload, LStrHandle* value,
                                              QxVariant** dataType) {
    return AnswerAbout(variant, &TDImpPtr::IsUDTagRefnum, [&](const TDImpPtr& type) {
        const TDOMIdRead<TDUserDefinedOMIdImp> id(GetOMIdPtr(type));
        if (!id) return MgErr{kErrBadArg};
        MgErr err = SetText(payload, id->ClassName());
        if (!err) err = SetText(value, id->TypeName());
        return err ? err : CopyUserData(UserDataOf(type), dataType);
    }, payload, value, dataType);
}
MgErr GVariantTDR_GetUserDefinedRefnumInfo(QxVariant** variant, LStrHandle* payload, LStrHandle* className,
                                           QxVariant** dataType) {
    return AnswerAbout(variant, &TDImpPtr::IsRCRefnum, [&](const TDImpPtr& type) {
        const TDOMIdRead<TDIOBaseOMIdImp> id(GetOMIdPtr(type));
        const TDOMIdRead<TDUserDefinedOMIdImp> userDefined(id);
        const uint16_t kind = RefnumKindOf(type);
        // A user-defined identity brings its own type name. Three other kinds have a fixed one,
        // and the rest end with a null name.
        const char* const name = userDefined               ? userDefined->TypeName()
                                 : kind == kRefnumTevrin ? "TEVRIN"
                                 : kind == kRefnumVisa   ? "VISA"
                                 : kind == kRefnumIVI    ? "IVI"
                                                         : nullptr;
        // A null name is an error only for identities that are not user-defined; a user-defined
        // one without a type name yields an empty text.
        if (!id || (!name && !userDefined)) return MgErr{kErrBadArg};
        MgErr err = SetText(className, name);
        if (!err) err = SetText(payload, id->ClassName());
        return err ? err : CopyUserData(UserDataOf(type), dataType);
    }, payload, className, dataType);
}

// Compares two classes given by name alone, through temporary identities made with the same refnum
// kind. The outputs are optional. If an identity cannot be allocated, the answers are 0 and the
// call still returns kErrNone.
MgErr GVariantTDR_GetUserDefinedClassRelationship(const char* payloadA, const char* classA, const char* payloadB,
                                                  const char* classB, int32_t* isSame, int32_t* aIsAncestor,
                                                  int32_t* bIsAncestor) {
    const TDOMIdImpPtr a(new (std::nothrow) TDUserDefinedOMIdImp(kRefnumUserDefinedTag, classA, payloadA));
    const TDOMIdImpPtr b(new (std::nothrow) TDUserDefinedOMIdImp(kRefnumUserDefinedTag, classB, payloadB));
    if (isSame) *isSame = a && b && a->IsEqual(*b);
    // The order of the arguments carries the meaning: a is the ancestor if a refnum of b can serve
    // where one of a is wanted. The line for b swaps them.
    if (aIsAncestor) *aIsAncestor = a && b && RefnumServesAs(b, a);
    if (bIsAncestor) *bIsAncestor = a && b && RefnumServesAs(a, b);
    return kErrNone;
}

MgErr GVariantTDR_GetVIInfo(QxVariant** variant, uint16_t* pattern, uint16_t* paneVariant, ATime128* time,
                            GUInt32Array*** entries, GVariantArray*** terminals, uint8_t* flag8, uint8_t* flag9,
                            uint8_t* flag10, uint8_t* flag11, GIndexListArray*** followers) {
    return AnswerAbout(variant, &TDImpPtr::IsFunction, [&](const TDImpPtr& type) {
        const PaneCode pane = FunctionPaneInfo(type);
        *pattern = static_cast<uint16_t>(pane.PatternNumber());
        *paneVariant = static_cast<uint16_t>(pane.Modifier());
        uint32_t seconds, milliseconds;
        FunctionTimestamp(type, &seconds, &milliseconds);
        // The type keeps whole seconds and milliseconds apart. Only the fraction passes through a
        // double, 250 ms as 0.25, and the seconds are added as an integer.
        Fixed128FromDouble(time, milliseconds / 1000.0);
        time->seconds += seconds;
        const uint16_t flags = FunctionFlags(type);
        *flag8 = (flags & kFunctionFlagBit8) != 0;
        *flag9 = (flags & kFunctionFlagBit9) != 0;
        *flag10 = (flags & kFunctionFlagBit10) != 0;
        *flag11 = (flags & kFunctionHasTimestamp) != 0;
        const uint32_t count = FunctionPtabCount(type);
        // entries and followers both get count elements, so the same index stands for the same
        // terminal in each. The array has to exist before FunctionPtabEntries writes count values
        // straight into it.
        MgErr err = MakeElements(entries, count);
        if (!err) FunctionPtabEntries(type, (**entries)->elt, count);
        if (!err) err = SetTypes(terminals, static_cast<const TDFunctionImp&>(*type).Elts());
        if (!err) err = MakeElements(followers, count);
        for (uint32_t i = 0; i < count && !err; i++) {
            const uint16_t *first, *last;
            FunctionThrallList(type, i, &first, &last);
            // An entry without followers gets no list of its own.
            if (first == last) continue;
            const auto length = static_cast<int32_t>(last - first);
            UHandle& list = (**followers)->elt[i].indices;
            // A list is a 32-bit count followed by that many 16-bit numbers, so three followers
            // take 4 + 6 = 10 bytes.
            if (!(list = DSNewHandle(sizeof length + 2 * static_cast<size_t>(length)))) return MgErr{kErrNoMemory};
            std::memcpy(*list, &length, sizeof length);
            std::memcpy(*list + sizeof length, first, 2 * static_cast<size_t>(length));
        }
        return err;
    }, pattern, paneVariant, time, entries, terminals, flag8, flag9, flag10, flag11, followers);
}

// ---- classes

static MgErr FindClass(const TDImpPtr& type, UDClassPtr* udClass) {
    // Looks only among the loaded classes and loads nothing. A missing identity and a failed
    // search both give kErrClassNotInMemory.
    const TDUDClassInstOMIdRef id(GetOMIdPtr(type));
    return id && !id->Find(IUDClassMgr::kLoaded, udClass) ? MgErr{kErrNone} : kErrClassNotInMemory;
}

// Works from the names in the type's identity and does not ask for the class, so it does not
// depend on the class being loaded. className gets the last part of the qualified name, and
// qualifiedName gets the parts in order.
MgErr GVariantTDR_GetQXClassInfo(QxVariant** variant, LStrHandle* className, LStrArrayHandle* qualifiedName) {
    const MgErr err = AnswerAbout(variant, &TDImpPtr::IsUDClassInst, [&](const TDImpPtr& type) {
        const QualifiedName& name = GetTDQualifiedName(GetOMIdPtr(type));
        const MgErr failed = SetText(className, name.Last().data(), name.Last().size());
        return failed ? failed : SetTexts(qualifiedName, static_cast<uint32_t>(name.Size()), [&](uint32_t i) {
            return name[static_cast<int32_t>(i)].c_str();
        });
    }, className, qualifiedName);
    // After a failure the handle for the class name is disposed of as a whole, not just emptied.
    // The pointer is tested because a missing className can itself be the reason for the error.
    if (err && className) DSDisposeHandleVar(reinterpret_cast<UHandle*>(className));
    return err;
}
MgErr GVariantTDR_GetQXClassDefaultPaletteInfo(QxVariant**, void*) { return kErrNotSupported; }

MgErr GVariantTDR_GetQXClassParentInterfacesInfo(QxVariant** variant, GVariantArray*** interfaces) {
    // An array that already has elements is refused before AnswerAbout is given it, so its
    // contents stay as they are.
    if (interfaces && *interfaces && (**interfaces)->cnt) return kErrBadArg;
    return AnswerAbout(variant, &TDImpPtr::IsUDClassInst, [&](const TDImpPtr& type) {
        UDClassPtr udClass;
        std::vector<TDImpPtr> types;
        MgErr err = FindClass(type, &udClass);
        if (!err) err = UDClassParentInterfaces(*udClass, &types);
        return err ? err : SetTypes(interfaces, types);
    }, interfaces);
}

MgErr GVariantTDR_GetQXClassParentAndMemberVIInfo(QxVariant** variant, QxVariant** parent, GMemberVIArray*** members) {
    return AnswerAbout(variant, &TDImpPtr::IsUDClassInst, [&](const TDImpPtr& type) {
        UDClassPtr udClass;
        TDImpPtr parentType;
        std::vector<UDClassMemberVI> all;
        MgErr err = FindClass(type, &udClass);
        // The parent and the members are collected in local variables first, so an error while
        // reading the class comes before the outputs are filled.
        if (!err) err = UDClassParentAndMembers(*udClass, &parentType, &all);
        if (!err) err = PutType(parent, parentType);
        if (!err) err = MakeElements(members, all.size());
        for (size_t i = 0; i < all.size() && !err; i++) {
            // Turns the scope of a member into the numbers used outside: 0, 1, 2, 3 become 1, 3,
            // 2, 4, and a scope beyond the table becomes 0.
            constexpr uint32_t kAccess[] = {1, 3, 2, 4};
            GVariantMemberVI& member = (**members)->elt[i];
            member.access = all[i].scope < 4 ? kAccess[all[i].scope] : 0;
            member.isDynamic = all[i].isDynamic;
            err = SetText(&member.name, all[i].name.data(), all[i].name.size());
            // Each member gets a path of its own that at first names no file; it stays that way if
            // the class knows no path for the member, so after a success the path is not null.
            if (!err && !(member.path = FNotAPath(nullptr))) err = kErrNoMemory;
            if (!err && all[i].path) err = FPathCpy(member.path, all[i].path);
        }
        return err;
    }, parent, members);
}
