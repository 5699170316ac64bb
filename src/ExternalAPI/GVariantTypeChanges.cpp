// Changed types in variants, and changed values.
#include <chrono>
#include <cstring>
#include <mutex>
#include <random>

#include "ExternalAPI/GVariantTypePriv.h"
#include "data/datatype.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDTag.h"
#include "tdutils/TDNumericText.h"
#include "typedesc/TDTable.h"

namespace {

// Gives the variant a type that lays its value out alike, and keeps the value.
MgErr KeepValue(QxVariant** variant, const TDImpPtr& type) {
    // The layout of the new type decides how large this buffer is. If the variant has a type but
    // no data, the value stays as Allocate leaves it. Otherwise CopyData reads the old bytes as if
    // they were of the new type, which is why both layouts have to agree.
    QXDataPtr value{type};
    MgErr err = value.Allocate();
    if (!err && (*variant)->Data()) err = type.CopyData((*variant)->Data(), value.data);
    QxVariant::SetOptions options;
    // Both options are needed for a change that touches the type alone: what is attached to the
    // variant is to outlive it, and the freshly copied value is to go in by swap.
    options.swap = options.keepAttributes = true;
    if (!err) err = (*variant)->SetContents(value.data, type, options);
    // Released on success and on failure alike; the test covers an Allocate that gave no memory.
    if (value.data) value.Dispose();
    return err;
}

// Folds two cases into one null: no variant pointer at all, and a pointer to an empty variant. A
// data type that the caller leaves out thus reaches the setters as null.
QxVariant* Held(QxVariant** variant) { return variant ? *variant : nullptr; }

// Sets the texts and the data type of a class of sessions.
MgErr SetClass(const TDImpPtr& refnum, const char* payload, const char* value, QxVariant** dataType) {
    if (const MgErr err = static_cast<TDRCRefnumImp&>(*refnum).SetUserData(Held(dataType))) return err;
    // The identity is edited in an ephemeral copy, and the refnum gets that copy only after the
    // texts are in, so a text that fails leaves no half-changed identity on the refnum. A refnum
    // without an identity yields a null copy, which ends in kErrBadArg.
    const TDOMIdImpPtr copy = GetOMIdPtr(refnum) ? GetOMIdPtr(refnum)->MakeEphemeral() : TDOMIdImpPtr();
    const TDOMIdWrite<TDIOBaseOMIdImp> id(copy);
    if (!id) return kErrBadArg;
    MgErr err = id->SetClassName(payload);
    // Only a user-defined identity has room for the second text. For another I/O identity value is
    // ignored and the call still succeeds.
    if (const TDOMIdWrite<TDUserDefinedOMIdImp> userDefined(copy); userDefined && !err)
        err = userDefined->SetTypeName(value);
    return err ? err : SetOMIdOf(refnum, copy);
}

// The limits of fixed-point formats: as wide as there are.
class TDContextDescription final : public IFixedPointLimits {
public:
    // One number is the limit whatever the two arguments of MaxWordLength are. ModifyFixedPoint
    // passes 64, the width of the word in which fixed-point values are copied in and out below.
    explicit TDContextDescription(int32_t value) : m_value(value) {}
    int32_t MaxWordLength(int32_t, int32_t) const override { return m_value; }

private:
    const int32_t m_value;
};

// Shared by the functions that change one property of a fixed-point type: property picks it, and
// valueType tells how the memory behind value is laid out. A null value is refused before Modify
// runs, and whatever error SetFixedPointProperties gives becomes kErrBadArg.
MgErr ModifyFixedPoint(QxVariant** variant, uint32_t property, const TDImpPtr& valueType, void* value) {
    if (!value) return kErrBadArg;
    return Modify(variant, &TDImpPtr::IsFixedPoint, [&](const TDImpPtr& type) {
        const TDContextDescription target(64);
        return SetFixedPointProperties(type, property, false, valueType, value, &target) ? kErrBadArg : kErrNone;
    });
}

// A filter that holds nothing back, for walks that have to reach nested types of whatever kind.
bool AnyKind(const TDImpPtr&) { return true; }

}  // namespace

// Stores a changed type in its canonical form. err is the outcome of the change so far: if it is
// set, nothing is stored and the variant is emptied, so an error is never accompanied by the old
// type or value. With kSameValue a held value is carried over by KeepValue, otherwise PutType
// stores the type alone. With kSameValue and no error, variant must not be null, since it is
// dereferenced here.
MgErr PutChangedType(QxVariant** variant, const TDImpPtr& type, MgErr err, ValueAfterChange value) {
    const TDImpPtr changed = err ? TDImpPtr() : type.Canonical();
    // A type without a canonical form is a failure too, although no call has reported one.
    if (!err && !changed) err = kErrGeneric;
    if (!err) err = value == kSameValue && *variant ? KeepValue(variant, changed) : PutType(variant, changed);
    if (err) Clear(variant);
    return err;
}

// A null name counts as an empty one. Without typedefInfo the typedef stays as it is. With an
// empty name in it the typedef is removed, and with any other name that text is parsed and becomes
// the new typedef, together with the flags.
MgErr GVariantTDR_ModifyName(QxVariant** variant, const char* name, const GVariantTypedef* typedefInfo) {
    return Modify(variant, &TDImpPtr::operator bool, [&](const TDImpPtr& type) {
        MgErr err = type.SetName(name ? name : "");
        if (err || !typedefInfo) return err;
        const std::string owner = ToString(typedefInfo->name);
        if (owner.empty()) return type.ClearTypedef();
        QualifiedName qualified;
        err = qualified.SetFromString(owner);
        return err ? err : type.SetTypedefAttr(MakeTypedefAttr(qualified, typedefInfo->flags));
    });
}
// The number is reduced to yes or no: a kind of 5 makes the type generic, and
// GVariantTDR_GetGenericity then answers 1, not 5.
MgErr GVariantTDR_ModifyGenericity(QxVariant** variant, uint32_t kind) {
    return Modify(variant, &TDImpPtr::operator bool, [&](const TDImpPtr& type) { return type.SetGeneric(kind != 0); });
}

// ---- numbers

MgErr GVariantTDR_ModifyNumeric(QxVariant** variant, LStrArrayHandle itemNames, GUnitArray** units) {
    // Both lists describe the whole new state, so a missing or empty list removes the units or the
    // item names that the type had. Units come first, and an error there ends the call before the
    // names are touched.
    return Modify(variant, &TDImpPtr::IsNumeric, [&](const TDImpPtr& type) {
        MgErr err = kErrNone;
        if (units && (*units)->cnt > 0) {
            // The units are gathered in an object of their own, and the type gets it only after
            // the last unit was accepted. Each is a code with its exponent, so a squared unit has
            // the exponent 2.
            const TDUnitsImpPtr all(new TDUnitsImp);
            for (int32_t i = 0; i < (*units)->cnt && !err; i++)
                err = all->SetUnit((*units)->elt[i].code, (*units)->elt[i].exponent);
            if (!err) err = type.SetUnits(all);
        } else if (type.HasUnits()) {
            err = type.ClearUnits();
        }
        if (err) return err;
        if (!itemNames || (*itemNames)->cnt <= 0) return type.HasEnum() ? type.ClearEnum() : MgErr{kErrNone};
        // Items are appended in the order of the array, which is the order in which
        // GVariantTDR_GetEnumInfo lists them by index from 0. Here too the type is changed only
        // when the set is complete.
        const TDEnumImpPtr items(new TDEnumImp);
        for (int32_t i = 0; i < (*itemNames)->cnt && !err; i++) {
            const std::string name = ToString((*itemNames)->elt[i]);
            err = items->AppendItem(name.data(), name.size());
        }
        return err ? err : type.SetEnum(items);
    });
}
// The table entry describes the caller's memory and has to be the one that
// GVariantTDR_GetNumericFxpInfo uses for the same property: 187 here and 186 for the range. What
// was read there can then be passed back here.
MgErr GVariantTDR_ModifyNumericFxpBitInfo(QxVariant** variant, void* encoding) {
    return ModifyFixedPoint(variant, kFixedPointEncoding, LazyInitTDRTableEntry(187), encoding);
}
MgErr GVariantTDR_ModifyNumericFxpRangeInfo(QxVariant** variant, void* range) {
    return ModifyFixedPoint(variant, kFixedPointDesiredRange, LazyInitTDRTableEntry(186), range);
}
MgErr GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(QxVariant** variant, void* include) {
    return ModifyFixedPoint(variant, kFixedPointIncludeOverflow, GetBooleanTDR(), include);
}

// ---- containers

MgErr GVariantTDR_ModifyArray(QxVariant** variant, QxVariant** element, GInt32Array** dimSizes) {
    // The element type is required and may not itself be an array; more depth is expressed by more
    // dimensions. Without dimSizes the dimensions stay as they are, but a list that is given needs
    // at least one entry.
    return Modify(variant, &TDImpPtr::IsArray, [&](const TDImpPtr& type) {
        const TDImpPtr item = TypeIn(element);
        if (!element || item.IsArray()) return MgErr{kErrBadArg};
        MgErr err = type.SetEltTD(item);
        if (err || !dimSizes) return err;
        const int32_t count = (*dimSizes)->cnt;
        if (count < 1) return MgErr{kErrBadArg};
        // The number of dimensions comes before the sizes, because each size is stored at an index
        // below that number. The list 2, 3 gives two dimensions: index 0 with size 2 and index 1
        // with size 3.
        err = type.SetNumDims(static_cast<uint32_t>(count));
        for (int32_t i = 0; i < count && !err; i++)
            err = type.SetDimSize(static_cast<uint32_t>(i), (*dimSizes)->elt[i]);
        return err;
    });
}
MgErr GVariantTDR_ModifyColumnVector(QxVariant** variant, int32_t isColumnVector) {
    // The lambda takes the type by a reference that it may assign to, because an array with other
    // than one dimension is replaced by the void type. That is no error: PutType answers a void
    // type with an emptied variant.
    return Modify(variant, &TDImpPtr::IsArray, [&](TDImpPtr& type) {
        if (type.NumDims() == 1) type.SetColumnVector(isColumnVector != 0);
        else type = GetVoidTDR();
        return kErrNone;
    });
}
// Rebuilds the list of elements from nothing, in the order of the array. A null array leaves a
// cluster without elements, and the first type that is refused ends the loop with its error.
MgErr GVariantTDR_ModifyCluster(QxVariant** variant, GVariantArray** elements) {
    return Modify(variant, &TDImpPtr::IsCluster, [&](const TDImpPtr& type) {
        MgErr err = type.ClearEltTDs();
        for (int32_t i = 0; elements && i < (*elements)->cnt && !err; i++)
            err = type.AppendEltTD(TypeIn(&(*elements)->elt[i]));
        return err;
    });
}
MgErr GVariantTDR_ModifySetCollection(QxVariant** variant, QxVariant** element) {
    return Modify(variant, &TDImpPtr::IsSetCollection,
                  [&](const TDImpPtr& type) { return element ? type.SetEltTD(TypeIn(element)) : MgErr{kErrBadArg}; });
}
// Both variants are checked before the key is set, so a missing value does not leave a map with
// only its key changed.
MgErr GVariantTDR_ModifyMapCollection(QxVariant** variant, QxVariant** key, QxVariant** value) {
    return Modify(variant, &TDImpPtr::IsMapCollection, [&](const TDImpPtr& type) {
        if (!key || !value) return MgErr{kErrBadArg};
        const MgErr err = SetMapKeyTD(type, TypeIn(key));
        return err ? err : SetMapValueTD(type, TypeIn(value));
    });
}

// ---- other kinds

MgErr GVariantTDR_ModifyString(QxVariant**, uint32_t) { return kErrTypeNotSupported; }
MgErr GVariantTDR_ModifyTag(QxVariant**, uint16_t) { return kErrTypeNotSupported; }

MgErr GVariantTDR_ModifyUserDefinedTag(QxVariant** variant, const char* className, QxVariant** dataType) {
    return Modify(variant, &TDImpPtr::IsUserDefinedTag, [&](const TDImpPtr& type) {
        const MgErr err = SetTagClassNameC(type, className);
        return err ? err : SetTagUserData(type, Held(dataType));
    });
}

// Puts a new refnum type in place of the old type, of which nothing is carried over. Only the
// container kinds and some object classes use contained, and classId matters for object refnums
// alone.
MgErr GVariantTDR_ModifyRefnum(QxVariant** variant, uint32_t kind, uint32_t classId, QxVariant** contained) {
    return Modify(variant, &TDImpPtr::operator bool, [&](TDImpPtr& type) {
        const TDImpPtr inside = TypeIn(contained);
        switch (kind) {
            case kRefnumDataLog: case kRefnumNotifier: case kRefnumQueue: case kRefnumUserEvent: case kRefnumDataValue:
                type = MakeContainerRefnumTDW(static_cast<uint16_t>(kind), inside);
                break;
            case kRefnumOccurrence:
            case kRefnumTCPNetConn:
            case kRefnumMenu:
            case kRefnumKelvast:
            case kRefnumUDPNetConn:
            case kRefnumIrdaNetConn:
            case 22:
            case kRefnumEventReg:
            case kRefnumDotNet:
            case kRefnumCallback:
            case kRefnumBlueTooth:
            case kRefnumUserDefined:
            case kRefnumUserDefinedTag:
                type = NewRefnumTDOfKind(static_cast<uint16_t>(kind));
                break;
            case kRefnumQXObj: {
                // A plain refnum of the class is made first, because only the refnum can tell
                // whether its class takes a type. If QXObjRefnumQuery3 holds, the type must be a
                // function; otherwise QXObjRefnumQuery5 decides. Where no type is taken, or the
                // given one is void, the plain refnum stays and the type is dropped without an
                // error.
                type = MakeQXObjRefnumTDW(static_cast<uint16_t>(classId));
                const bool takesType = type.QXObjRefnumQuery3() ? inside.IsFunction() : type.QXObjRefnumQuery5();
                if (takesType && !inside.IsVoid())
                    type = MakeQXObjRefnumTDWithType(static_cast<uint16_t>(classId), inside, nullptr);
                break;
            }
            default: return kErrBadArg;
        }
        // The makers above report failure by a null type, which becomes an error here.
        return type ? kErrNone : kErrBadArg;
    });
}
MgErr GVariantTDR_ModifyRefnumContainedType(QxVariant** variant, QxVariant** contained) {
    return Modify(variant, &TDImpPtr::IsContainerRefnum, [&](const TDImpPtr& type) {
        const TDImpPtr inside = TypeIn(contained);
        // The rule for object refnums is the one in GVariantTDR_ModifyRefnum, but here a type that
        // does not fit is an error instead of being dropped. Containers of another kind take any
        // type.
        const bool fits =
            !type.IsQXObjRefnum() || (type.QXObjRefnumQuery3() ? inside.IsFunction() : type.QXObjRefnumQuery5());
        return contained && fits ? SetRefnumEltTD(type, inside) : MgErr{kErrBadArg};
    });
}
// The texts and the data type describe the refnum, not the layout of its value, so kSameValue lets
// the variant keep the value it holds.
MgErr GVariantTDR_ModifyUserDefinedTagRefnum(QxVariant** variant, const char* payload, const char* value,
                                             QxVariant** dataType) {
    return Modify(
        variant, &TDImpPtr::IsUDTagRefnum,
        [&](const TDImpPtr& type) { return SetClass(type, payload, value, dataType); }, kSameValue);
}
MgErr GVariantTDR_ModifyUserDefinedRefnum(QxVariant** variant, const char* payload, const char* value,
                                          QxVariant** dataType) {
    return Modify(
        variant, &TDImpPtr::IsRCRefnum, [&](const TDImpPtr& type) { return SetClass(type, payload, value, dataType); },
        kSameValue);
}

// Builds a function type from scratch; the old type only has to exist. entries and terminals
// describe the same terminals and need equal lengths, where a null list counts as length 0.
// paneVariant runs from 0 to 7, and time is required even if flag11 does not mark it as present.
MgErr GVariantTDR_ModifyVI(QxVariant** variant, uint16_t pattern, uint16_t paneVariant, const ATime128* time,
                           GUInt32Array** entries, GVariantArray** terminals, uint8_t flag8, uint8_t flag9,
                           uint8_t flag10, uint8_t flag11) {
    if (!Held(variant)) return kErrBadArg;
    return Modify(variant, &TDImpPtr::operator bool, [&](TDImpPtr& type) {
        const int32_t count = entries ? (*entries)->cnt : 0;
        if (!time || paneVariant > 7 || count != (terminals ? (*terminals)->cnt : 0)) return MgErr{kErrBadArg};
        // The setters below write into the type, so the empty function has to replace the old type
        // before they run.
        if (!(type = MakeEmptyFunctionTD())) return MgErr{kErrNoMemory};
        SetFunctionPaneInfo(type, PaneCode::Make(static_cast<int16_t>(pattern), static_cast<int8_t>(paneVariant)));
        SetFunctionFlags(
            type, static_cast<uint16_t>((flag8 ? kFunctionFlagBit8 : 0) | (flag9 ? kFunctionFlagBit9 : 0) |
                                        (flag10 ? kFunctionFlagBit10 : 0) | (flag11 ? kFunctionHasTimestamp : 0)));
        // The fraction counts in units of 2 to the power of -64, so multiplying by 1000 and
        // dropping 64 bits gives whole milliseconds, rounded down: 2 to the power of 63 is half a
        // second and gives 500. The product needs more than 64 bits, hence the wider type.
        const auto milliseconds = static_cast<uint32_t>(static_cast<unsigned __int128>(time->fraction) * 1000 >> 64);
        SetFunctionTimestamp(type, static_cast<uint32_t>(time->seconds), milliseconds);
        MgErr err = kErrNone;
        // Each entry is appended together with its terminal, so both lists keep the same index for
        // the same terminal.
        for (int32_t i = 0; i < count && !err; i++) {
            err = AppendFunctionPtabEntry(type, (*entries)->elt[i]);
            if (!err) err = type.AppendEltTD(TypeIn(&(*terminals)->elt[i]));
        }
        return err;
    });
}

// ---- whole trees

MgErr GVariantTDR_DisconnectFromTypeDef(QxVariant** variant) {
    // An empty variant has no type to disconnect, so it succeeds untouched; only a missing pointer
    // is an error.
    if (!variant) return kErrBadArg;
    if (!*variant) return kErrNone;
    return Modify(variant, &TDImpPtr::operator bool, [](const TDImpPtr& type) {
        DisconnectFromTypeDefs(type, false, false);
        return kErrNone;
    }, kSameValue);
}
// A nonzero onlyItsOwn clears just the outermost name. Otherwise the walk clears the names of the
// nested types as well.
MgErr GVariantTDR_ScrubTypeNames(QxVariant** variant, int32_t onlyItsOwn) {
    return Modify(variant, &TDImpPtr::operator bool, [&](TDImpPtr& type) {
        if (onlyItsOwn) return type.ClearName();
        type.TraverseW([](TDImpPtr& node, bool*) { return int32_t{node.ClearName()}; }, AnyKind);
        return MgErr{kErrNone};
    });
}

// ---- values

namespace {

// Finds the named element of a cluster and its offset; with a type, only an element that takes values of that type.
// Null when there is none.
TDImpPtr FindElement(TDImpPtr cluster, LStrArrayHandle names, const TDImpPtr& type, uint32_t* offset) {
    const int32_t count = names ? (*names)->cnt : 0;
    *offset = 0;
    // Each name leads one cluster deeper, and the offsets add up: if the first name finds a
    // cluster at offset 8 and the second an element at offset 4 inside it, the result is 12. The
    // offset means something only when an element is returned.
    for (int32_t level = 0; level < count; level++) {
        const std::string name = ToString((*names)->elt[level]);
        const bool isLast = level == count - 1;
        TDImpPtr found;
        for (uint32_t i = 0; i < cluster.NumElts() && !found; i++) {
            const TDImpPtr& element = GetEltTDR(cluster, i);
            std::string label;
            element.CopyName(&label);
            // An empty name matches nothing, not even an element without a label. On the way down,
            // an element with the right label that is no cluster is passed over, so a later
            // cluster of the same name can still be found.
            if (name.empty() || label != name || (!isLast && !element.IsCluster())) continue;
            // Types that differ only in their typedefs are accepted, provided the layouts agree,
            // because the caller copies the value straight to the offset.
            if (isLast && type && (element.CmpTD(type) & ~kTDTypedefsDiffer || !HasSameLayout(element, type))) continue;
            found = element;
            *offset += cluster.EltOffset(i);
        }
        if (!found || isLast) return found;
        cluster = found;
    }
    return {};
}

// The generator is created by the first call and shared by later ones. Both its creation and each
// draw happen under the lock, since drawing changes its state.
uint64_t RandomNumber() {
    static std::mutex mutex;  // guards the generator
    const std::lock_guard lock(mutex);
    static std::minstd_rand generator([] {
        const auto seconds =
            std::chrono::duration_cast<std::chrono::seconds>(std::chrono::system_clock::now().time_since_epoch())
                .count();
        // 2147483647 is the modulus of minstd_rand. The remainder can be 0, a state that a
        // multiplicative generator cannot leave, so 1 takes its place.
        const auto seed = static_cast<uint32_t>(seconds % 2147483647);
        return seed ? seed : 1u;
    }());
    static std::uniform_int_distribution<uint64_t> distribution(0, UINT64_MAX - 1);
    return distribution(generator);
}

// The value of a variant as a number of a fixed-point type, or the fallback for one outside of its range.
uint64_t BoundOf(QxVariant** variant, const TDImpPtr& type, const FXP& fallback) {
    // Gives the bits that the type would store for a number. With 8 bits, 4 of them for the
    // integer part, the step is 1/16, so 1.5 becomes 24.
    const auto word = [&](const FXP& number) {
        return number
            .Convert(static_cast<int32_t>(type.NumBits()), type.IntegerWordLength(), type.IsSigned(), kSaturate,
                     QuantizationMode::RoundHalfEven)
            .Bits();
    };
    const QxVariant* const held = Held(variant);
    // Without a real number to go by, the bound is the fallback, so callers may leave out least or
    // most.
    if (!held || !held->Data() || !held->Type().IsNumeric() || held->Type().IsComplex()) return word(fallback);
    FXP number;
    if (held->Type().IsFixedPoint()) {
        uint64_t bits;
        std::memcpy(&bits, held->Data(), sizeof bits);
        number = static_cast<const TDFixedPointImp&>(*held->Type()).ValueOf(bits);
    } else {
        double real;
        ConvertNumericByTDR(held->Type(), held->Data(), GetFloat64TDR(), &real);
        number = FXP::FromDouble(real);
    }
    // The ends of the range belong to it; only a number beyond them gives way to the fallback.
    return word(number.Compare(type.RangeMin()) < 0 || number.Compare(type.RangeMax()) > 0 ? fallback : number);
}

// Goes down through clusters and one-dimensional arrays and overwrites each number or boolean in
// place. least and most are handed down unchanged and matter only for fixed-point numbers. A type
// it cannot fill ends the walk with kErrBadArg, with the elements before it already changed.
MgErr FillRandomly(const TDImpPtr& type, void* data, QxVariant** least, QxVariant** most) {
    auto* const bytes = static_cast<uint8_t*>(data);
    if (type.IsCluster()) {
        MgErr err = kErrNone;
        for (uint32_t i = 0; i < type.NumElts() && !err; i++)
            err = FillRandomly(GetEltTDR(type, i), bytes + type.EltOffset(i), least, most);
        return err;
    }
    if (type.IsArray() && type.NumDims() == 1) {
        // A one-dimensional array starts with its count, and a null handle stands for no elements.
        // The length is kept; only the elements are filled.
        const UHandle array = *static_cast<UHandle*>(data);
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        const int32_t count = array ? *reinterpret_cast<int32_t*>(*array) : 0;
        MgErr err = kErrNone;
        for (int32_t i = 0; i < count && !err; i++)
            err = FillRandomly(element, ArrayElts(type, array) + size_t{element.DataSize()} * static_cast<size_t>(i),
                               least, most);
        return err;
    }
    if (type.IsBoolean()) {
        *bytes = RandomNumber() & 1;
        return kErrNone;
    }
    if (!type.IsNumeric() || type.IsComplex()) return kErrBadArg;
    uint64_t number = RandomNumber();
    if (type.IsFixedPoint()) {
        const uint64_t first = BoundOf(least, type, type.RangeMin()), last = BoundOf(most, type, type.RangeMax());
        // The bounds are raw words, so their order has to be judged with the sign of the type: for
        // a signed type, all bits set is -1 and lies below 0.
        const bool crossed = type.IsSigned() ? static_cast<int64_t>(last) < static_cast<int64_t>(first) : last < first;
        // Bounds 10 and 14 leave a remainder of 0 to 3 and so a result of 10 to 13. Equal or
        // crossed bounds give first, which also avoids a division by 0. For signed types the
        // unsigned sum wraps around to the right word.
        number = first + (last == first || crossed ? 0 : number % (last - first));
        std::memcpy(data, &number, sizeof number);
        return kErrNone;
    }
    // Keeps the number among the items: with 3 items it is 0, 1 or 2.
    if (type.HasEnum() && type.GetEnum()->NumItems()) number %= type.GetEnum()->NumItems();
    ConvertNumericByTDR(GetUInt64TDR(), &number, type, data);
    return kErrNone;
}

}  // namespace

// Follows the names to an element and puts its type and value into value. No type is passed to
// FindElement, so the element may be of whatever type. If it is not found, value is emptied.
// offset is read only with an element, because only then has FindElement set it.
MgErr GVariantTDR_GetClusterElementValue(QxVariant** cluster, QxVariant** value, LStrArrayHandle names) {
    if (!value) return kErrBadArg;
    uint32_t offset;
    const TDImpPtr element =
        Held(cluster) && (*cluster)->Data() ? FindElement(TypeIn(cluster), names, {}, &offset) : TDImpPtr();
    if (element) return QxVariantSetContents(value, static_cast<uint8_t*>((*cluster)->Data()) + offset, &element);
    Clear(value);
    return kErrBadArg;
}
// Writes into the data that the cluster variant already holds. The element must match the type of
// value, as FindElement checks, so the rest of the cluster is unaffected.
MgErr GVariantTDR_SetClusterElementValue(QxVariant** cluster, QxVariant** value, LStrArrayHandle names) {
    if (!Held(cluster) || !(*cluster)->Data() || !Held(value) || !(*value)->Data()) return kErrBadArg;
    uint32_t offset;
    const TDImpPtr element = FindElement(TypeIn(cluster), names, TypeIn(value), &offset);
    return element ? element.CopyData((*value)->Data(), static_cast<uint8_t*>((*cluster)->Data()) + offset)
                   : MgErr{kErrBadArg};
}

// The numbers go into a copy of the value, which is swapped in only when complete, so a type that
// can be filled only in part leaves the variant as it was. The copy also supplies the array
// lengths that FillRandomly keeps.
MgErr GVariantTDR_GetRandomNumberForType(QxVariant** variant, QxVariant** least, QxVariant** most) {
    if (!Held(variant) || !(*variant)->Data()) return kErrBadArg;
    return TryMgErr([&] {
        const TDImpPtr type = TypeIn(variant);
        QXDataPtr value{type};
        MgErr err = value.Allocate();
        if (!err) err = type.CopyData((*variant)->Data(), value.data);
        if (!err) err = FillRandomly(type, value.data, least, most);
        if (!err) err = QxVariantSwapContents(variant, value.data, &type);
        if (value.data) value.Dispose();
        return err;
    });
}
