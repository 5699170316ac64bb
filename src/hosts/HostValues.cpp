// The functions for hosts that don't need the application: types, values, refnums of sessions.
#include "hosts/HostValues.h"

#include <cstring>
#include <string>

#include "IO/Visa.h"
#include "data/XMLDataWriter.h"
#include "hosts/HostBridge.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/Sessions.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/OldTDWalker.h"

using enum HostTypeForm;

// Both conditions guard GetEltTDR: a pane that is no function type, or a terminal at or beyond
// NumElts, gives nullptr. Terminals count from 0.
template <HostTypeForm form>
QXHostType HostValues<form>::GetTerminalType(QXHostType pane, uint32_t terminal) {
    const TDImpPtr type = TypeOfHost(form, pane);
    return type.IsFunction() && terminal < type.NumElts() ? TypeForHost(form, GetEltTDR(type, terminal)) : nullptr;
}

// Arrays with one dimension.

namespace {

// Gives an empty pointer for anything but a real array, array interfaces included. The callers
// test for that to reject a wrong type.
TDImpPtr ElementOf(const TDImpPtr& array) {
    return array.IsArray() && !array.IsArrayInterface() ? GetEltTDRFromContainer(array) : TDImpPtr();
}
// The address of the first element, behind the sizes of the dimensions.
uint8_t* FirstElement(const TDImpPtr& array, const TDImpPtr& element, UHandle values) {
    // Each dimension has a 4-byte size in front of the values: 4 bytes for one dimension, 8 for
    // two. AlignOffset moves this on to the element's alignment, so elements aligned to 8 bytes in
    // a one-dimensional array begin at offset 8, not 4. A null or empty handle gives nullptr.
    const uint32_t sizes = array.NumDims() * uint32_t(sizeof(int32_t));
    return values && *values ? reinterpret_cast<uint8_t*>(*values) + element.AlignOffset(sizes) : nullptr;
}

}  // namespace

// Starts from a null handle and lets SetArraySize do the work. If that fails, the handle made so
// far is disposed and nullptr is returned. Otherwise the caller owns the handle.
template <HostTypeForm form>
UHandle HostValues<form>::NewArray(QXHostType array, int32_t count) {
    UHandle values = nullptr;
    if (SetArraySize(array, &values, count)) DSDisposeHandle(std::exchange(values, nullptr));
    return values;
}
template <HostTypeForm form>
MgErr HostValues<form>::SetArraySize(QXHostType array, UHandle* values, int32_t count) {
    const TDImpPtr type = TypeOfHost(form, array), element = ElementOf(type);
    // Element types are found for arrays with more dimensions too, so the number of dimensions
    // needs its own test: below, just one size is set and stored.
    if (!element || type.NumDims() != 1 || !values || count < 0) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        const MgErr err = SetArraySizeFromTDR(element, 1, values, count, true);
        // The array's size field is its first four bytes. It is stored after the resizing, which
        // may move the block, and the handle can still be null here.
        if (!err && *values) std::memcpy(**values, &count, sizeof count);
        return err;
    });
}

// Begins a walk over the values. On success, *array is replaced by the element's type, and
// *elementSize is the step that GetNextArrayElement needs. If the type is no array, both stay as
// they were.
template <>
void* HostValues<kRecord>::GetFirstArrayElement(QXHostType* array, UHandle values, int32_t* elementSize) {
    const TDImpPtr type = array ? TypeOfHost(kRecord, *array) : TDImpPtr();
    const TDImpPtr element = ElementOf(type);
    if (!element) {
        DbgMsg(kDWarnInternal) << "QXArrayFirstEltFn: the type is no array";
        return nullptr;
    }
    *array = TypeForHost(kRecord, element);
    if (elementSize) *elementSize = int32_t(element.DataSize());
    return FirstElement(type, element, values);
}
// Only adds the step. It doesn't know the array's size, so the caller has to count the elements.
template <>
void* HostValues<kRecord>::GetNextArrayElement(void* element, int32_t elementSize) {
    return element ? static_cast<uint8_t*>(element) + elementSize : nullptr;
}
// In an old type record, the records of a cluster's elements follow each other.
template <>
QXHostType HostValues<kRecord>::GetFirstClusterType(QXHostType cluster) {
    // The first word of a record is its length in bytes, which gives List the end of the cluster's
    // record. The conditions depend on this order: List runs only for a cluster, and body.elts is
    // read only after List has succeeded.
    const auto* const record = cluster ? SkipTypedefPrefix(static_cast<const uint8_t*>(cluster)) : nullptr;
    OldTDWalker::Body body;
    const bool isCluster = record && TypeOfHost(kRecord, record).IsCluster() &&
                           OldTDWalker(kHostRecordVersion).List(record, record + OldTDWord(record), &body) &&
                           !body.elts.empty();
    if (!isCluster) DbgMsg(kDWarnInternal) << "This type cannot masquerade as a cluster.";
    return isCluster ? body.elts.front() : nullptr;
}
// Moves *element to the next record and returns the offset of that element's value. If an element
// of 1 byte at offset 0 is followed by one aligned to 8 bytes, end is 1 and the result is 8. The
// function can't tell where the cluster ends: the caller must count, and must not call it for the
// last element.
template <>
uint32_t HostValues<kRecord>::GetNextClusterType(QXHostType* element, uint32_t offset) {
    if (!element || !*element) return 0;
    const auto* const record = static_cast<const uint8_t*>(*element);
    // The size has to be taken before *element moves on, since it is that of the current element.
    const uint32_t end = offset + TypeOfHost(kRecord, record).DataSize();
    *element = record + OldTDWord(record);
    return TypeOfHost(kRecord, *element).AlignOffset(end);
}

// Functions that the present table has replaced.
#define REPLACED(name, other)                               \
    DbgMsg(kDWarnInternal) << "Should not be calling " name \
                              " from new version of C Interface function table. Call " other " instead."
// These four specializations only log the message and return nullptr or 0; the arguments stay
// unchanged. They must stand before the explicit instantiation at the end, which then leaves these
// members out.
template <>
void* HostValues<kHandle>::GetFirstArrayElement(QXHostType*, UHandle, int32_t*) {
    REPLACED("QXArrayFirstEltFn", "QXArrayGetNthEltFn");
    return nullptr;
}
template <>
void* HostValues<kHandle>::GetNextArrayElement(void*, int32_t) {
    REPLACED("QXArrayNextEltFn", "QXArrayGetNthEltFn");
    return nullptr;
}
template <>
QXHostType HostValues<kHandle>::GetFirstClusterType(QXHostType) {
    REPLACED("GetClustFirstEltTDPFn", "QXClustGetNthEltFn");
    return nullptr;
}
template <>
uint32_t HostValues<kHandle>::GetNextClusterType(QXHostType*, uint32_t) {
    REPLACED("ClustNextEltFn", "QXClustGetNthEltFn");
    return 0;
}

// The index counts from 0 and isn't compared with the array's size, which is up to the caller.
// *element is set even when the handle is empty and the result is nullptr.
void* GetHostArrayElement(QXHostType array, UHandle values, int32_t index, QXHostType* element) {
    const TDImpPtr type = TypeOfHost(kHandle, array), its = ElementOf(type);
    if (!its || !element || index < 0) return nullptr;
    uint8_t* const first = FirstElement(type, its, values);
    *element = its.Get();
    // The index is widened first: element 300,000,000 of 16 bytes each lies 4,800,000,000 bytes
    // on, which 32 bits can't hold.
    return first ? first + size_t(index) * its.DataSize() : nullptr;
}
// Unlike for arrays, the type itself knows the number of elements, so an index out of range gives
// nullptr here, and *element stays unchanged.
void* GetHostClusterElement(QXHostType cluster, void* value, int32_t index, QXHostType* element) {
    const TDImpPtr type = TypeOfHost(kHandle, cluster);
    if (!type.IsCluster() || !value || !element || index < 0 || uint32_t(index) >= type.NumElts()) return nullptr;
    *element = GetEltTDR(type, uint32_t(index)).Get();
    return static_cast<uint8_t*>(value) + type.EltOffset(uint32_t(index));
}

// Values of any type.

template <HostTypeForm form>
void* HostValues<form>::NewData(QXHostType type, uint32_t* size) {
    const TDImpPtr its = TypeOfHost(form, type);
    // Set first, so that a rejected type leaves a size of 0.
    if (size) *size = 0;
    // In the handle form, only clusters are accepted; the record form takes any type.
    if (!its || (form == kHandle && !its.IsCluster())) return nullptr;
    // The size is stored before the memory is requested. So a size other than 0 doesn't prove
    // success: the returned pointer must be tested.
    if (size) *size = its.DataSize();
    return DSNewPClr(its.DataSize());
}
template <HostTypeForm form>
MgErr HostValues<form>::DeflateData(QXHostType type, void* data) {
    // What DeflateDataEx does isn't reported back: kErrNone only means that there were a type and
    // data.
    const TDImpPtr its = TypeOfHost(form, type);
    if (!its || !data) return kErrBadArg;
    its.DeflateDataEx(data, true);
    return kErrNone;
}
MgErr CopyHostData(QXHostType type, const void* from, void* to) {
    const TDImpPtr its = TypeOfHost(kHandle, type);
    return its && from && to ? TryMgErr([&] { return its.CopyData(from, to); }) : MgErr{kErrBadArg};
}

// Type codes below the table's length are looked up, kTCBoolean is handled apart, and whatever
// else comes gets kOther. The numbers are what hosts receive, so neither their values nor their
// order in the table may change.
uint32_t GetHostNumberCode(QXHostType type) {
    static constexpr uint8_t kCodes[] = {15, 0, 2, 4, 6, 1, 3, 5, 7, 10, 9, 8, 11, 12, 13};
    constexpr uint32_t kBoolean = 14, kOther = 15;
    const uint16_t code = TypeOfHost(kHandle, type).TypeCode();
    return code < std::size(kCodes) ? kCodes[code] : code == kTCBoolean ? kBoolean : kOther;
}
// Measure data that is no waveform gives nullptr, just as other types do.
QXHostType GetHostWaveformType(QXHostType type) {
    const TDRead<TDMeasureDataImp> waveform(TypeOfHost(kHandle, type));
    return waveform && waveform.IsWaveform() ? TypeForHost(kHandle, waveform->GetYTD()) : nullptr;
}
int32_t IsHostTypeValid(QXHostType type) {
    return TypeOfHost(kHandle, type).IsValid();
}

// Limits an enumeration to its last item. reset: sets it to the first one.
MgErr CoerceHostEnum(QXHostType type, void* value, int32_t reset) {
    const TDImpPtr its = TypeOfHost(kHandle, type);
    if (!value || !its.IsNumeric()) return kErrBadArg;
    const uint16_t code = its.TypeCode();
    // Plain numbers have no items to keep to, so they count as a success and stay unchanged. An
    // enumeration without items is an error, as there is no last item to fall back to.
    if (code < kTCEnumUInt8 || code > kTCEnumUInt32) return kErrNone;
    const TDEnumImpPtr items = its.GetEnum();
    const uint32_t count = items ? items->NumItems() : 0;
    if (!count) return kErrGeneric;
    QXDataPtr data{its, value};
    // The comparison is unsigned, so that values which read as negative are limited, too. With 3
    // items, 7 becomes 2, and so does -1, which counts as 4294967295.
    if (reset)
        data.SetInt32(0);
    else if (uint32_t(data.GetInt32()) >= count)
        data.SetInt32(int32_t(count - 1));
    return kErrNone;
}

MgErr HostVariantToXML(QxVariant** variant, LStrHandle* text) {
    if (!variant || !text) return kErrBadArg;
    if (const MgErr err = QxVariantAllocateIfNeeded(variant)) return err;
    // A variant may have no type. Without data, it is then written with the void type; data
    // without a usable type can't be flattened and is an error.
    const TDImpPtr& type = *QxVariantGetType(*variant);
    const void* const data = QxVariantGetDataPtr(*variant);
    if (data && (!type || type.IsVoid())) return kErrBadArg;
    *text = nullptr;  // the old text isn't reused
    return TryMgErr([&] { return FlattenToXML(text, type ? type : GetVoidTDR(), data, 0, false); });
}

// Refnums of sessions: of instruments, of drivers, and of kinds that libraries define.

template <HostTypeForm form>
MgErr HostValues<form>::GetRefnumOfName(LStrHandle name, QXHostType type, RefObject** refnum) {
    const TDImpPtr its = TypeOfHost(form, type);
    return its ? VNameToRefObj(name, its, refnum) : MgErr{kErrBadArg};
}
template <HostTypeForm form>
MgErr HostValues<form>::GetRefnumOfSession(uint64_t session, QXHostType type, RefObject** refnum) {
    const TDImpPtr its = TypeOfHost(form, type);
    return its ? SesnToCookieTD(session, its, refnum) : MgErr{kErrBadArg};
}
// The refnum is passed by address and is read only after the test of the pointer.
template <HostTypeForm form>
MgErr HostValues<form>::GetSessionOfRefnum(RefObject* const* refnum, uint64_t* session, QXHostType type) {
    const TDImpPtr its = TypeOfHost(form, type);
    return refnum && its ? CookieToSesnByTD(*refnum, session, its) : MgErr{kErrBadArg};
}
template <HostTypeForm form>
MgErr HostValues<form>::GetSessionKind(QXHostType type, uint32_t* kind) {
    constexpr uint32_t kOther = 1, kIVI = 3, kVISA = 4, kOfLibrary = 5;
    const TDImpPtr its = TypeOfHost(form, type);
    if (!its || !kind) return kErrBadArg;
    *kind = its.IsVisaRefnum() ? kVISA : its.IsIVIRefnum() ? kIVI : its.IsUDRefnum() ? kOfLibrary : kOther;
    return kErrNone;
}
// Each output may be null and is then skipped. They are filled in the order of the parameters, and
// the first error ends the work, so earlier outputs may be set although an error is returned.
MgErr GetHostRefnumInfo(RefObject* const* refnum, QXHostType type, LStrHandle* className, LStrHandle* kind,
                        LStrHandle* name, int32_t nameLength, uint64_t* session) {
    const TDImpPtr its = TypeOfHost(kHandle, type);
    if (!refnum || !its.IsRefnum()) return kErrBadArg;
    {
        // The hold lasts only for this block: it serves to reject a refnum that can't be held.
        const RefObjHold hold(*refnum);
        if (!hold) return kErrBadArg;
    }
    const auto give = [](const char* text, LStrHandle* out) {
        return out ? StdStringToLStrHandleSafe(text ? text : "", out) : MgErr{kErrNone};
    };
    const TDOMIdImpPtr& id = GetOMIdPtr(its);
    MgErr err = give(IOClassName(id), className);
    if (!err) err = give(OMIdTypeName(id), kind);
    // The length becomes unsigned, so -1 turns into UINT32_MAX, the length that TSCookieToName
    // passes.
    if (!err && name) err = CopyRsrcObjNameToStr(refnum, name, uint32_t(nameLength));
    return err || !session ? err : CookieToSesnByTD(*refnum, session, its);
}

// The member templates are defined in this file, so other files can link only to the forms
// instantiated here.
template struct HostValues<kHandle>;
template struct HostValues<kRecord>;

MgErr TSCookieToName(RefObject* refnum, LStrHandle* name) {
    return refnum && name ? CopyRsrcObjNameToStr(&refnum, name, UINT32_MAX) : MgErr{kErrBadArg};
}
// This and the two functions below read the type in the record form; a type in the handle form
// must not be passed to them.
MgErr TSNameToCookie(LStrHandle name, QXHostType type, RefObject** refnum) {
    return HostValues<kRecord>::GetRefnumOfName(name, type, refnum);
}
MgErr TSSesnToCookie(uint64_t session, QXHostType type, RefObject** refnum) {
    return HostValues<kRecord>::GetRefnumOfSession(session, type, refnum);
}
MgErr TSCookieToSesn(RefObject* const* refnum, uint64_t* session, QXHostType type) {
    return HostValues<kRecord>::GetSessionOfRefnum(refnum, session, type);
}
