#include "tdcore/TDString.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/ClearMemory.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/DefaultMemory.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

constexpr size_t kHeader = sizeof(int32_t);
constexpr uint32_t kMostUncheckedText = 0x200000;  // longer texts must lie in the input before memory is taken

LStrHandle& Value(void* data) {
    return *static_cast<LStrHandle*>(data);
}
LStrHandle Value(const void* data) {
    return *static_cast<const LStrHandle*>(data);
}
UHandle Untyped(LStrHandle text) {
    return reinterpret_cast<UHandle>(text);
}
UHandle* Untyped(LStrHandle* text) {
    return reinterpret_cast<UHandle*>(text);
}

int64_t SizeOf(LStrHandle text) {
    return DSGetHandleSize(Untyped(text));
}

}  // namespace

uint32_t TDStringBaseImp::ComputeHash() const {
    return TDImp::ComputeHash() + static_cast<uint32_t>(m_strlen);
}

MgErr TDStringBaseImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += sizeof m_strlen;
    return TDImp::FlatTDSize(size, writer, index);
}

bool TDStringBaseImp::IsEqual(const TDImp& other) const {
    return this == &other || (TDImp::IsEqual(other) && m_strlen == static_cast<const TDStringBaseImp&>(other).m_strlen);
}

void TDStringBaseImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    static_cast<TDStringBaseImp&>(target).SetStringKind(m_strlen);
}
void TDStringBaseImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    static_cast<TDStringBaseImp&>(target).SetStringKind(m_strlen);
}

MgErr TDStringBaseImp::WriteTDBody(TDDataWriter& writer) const {
    writer.WriteInt32(m_strlen);
    return writer.Status();
}
MgErr TDStringBaseImp::ReadTDBody(TDDataReader& reader) {
    SetStringKind(reader.ReadInt32());
    return reader.Status();
}

uint32_t TDStringBaseImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return layout ? layout->GetPointerSize() : sizeof(LStrHandle);
}
uint32_t TDStringBaseImp::ShapeCode(uint32_t) const {
    return 2;
}

uint32_t TDStringBaseImp::VerifyData(const void* data) const {
    const LStrHandle text = Value(data);
    if (!text || (!DSCheckHandle(Untyped(text)) && SizeOf(text) >= static_cast<int64_t>(kHeader) && (*text)->cnt >= 0 &&
                  SizeOf(text) >= static_cast<int64_t>((*text)->cnt + kHeader)))
        return 0;
    return LogDataProblem(*this, kBadBlock, data);
}

// Bounded and fixed texts have room for their longest value from the start.
MgErr TDStringBaseImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    if (initialised && Value(data)) return kErrNone;
    if (!initialised && clear) Value(data) = nullptr;
    const uint32_t limit = IsVariableLength() ? 0 : LengthLimit();
    if (!initialised && !limit) return kErrNone;
    // The type is damaged: such a value could not be read either.
    if (limit > kMostMemoryForNothing || !DefaultMemory::Take(limit)) return kErrNoMemory;
    const auto text = reinterpret_cast<LStrHandle>(DSNewHClr(limit + kHeader));
    if (!text) return kErrNoMemory;
    (*text)->cnt = IsFixedLength() ? static_cast<int32_t>(limit) : 0;
    Value(data) = text;
    return kErrNone;
}

int64_t TDStringBaseImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const {
    if (!begin || begin >= end || !Value(begin)) return 0;
    LStrHandle& text = Value(begin);
    const int64_t size = SizeOf(text);
    if (dispose) {
        DisposeValueHandle(allocator, Untyped(text));
        text = nullptr;
        return size;
    }
    if (IsFixedLength()) return 0;
    if (!IsVariableLength()) {
        (*text)->cnt = 0;
        return 0;
    }
    if (ResizeValueHandle(allocator, Untyped(text), kHeader)) return 0;
    (*text)->cnt = 0;
    return size - static_cast<int64_t>(kHeader);
}

int64_t TDStringBaseImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const {
    if (!begin || begin >= end || keep || !IsVariableLength() || !Value(begin)) return 0;
    if (SizeOf(Value(begin)) == static_cast<int64_t>(kHeader)) return 0;
    return DeflateData(begin, end, true, allocator);
}

size_t TDStringBaseImp::FlatDataSize(QXDataWriter&, const void* data) const {
    if (!data) return IsFixedLength() ? LengthLimit() + kHeader : kHeader;
    const LStrHandle text = Value(data);
    return kHeader + (text ? (*text)->cnt : 0);
}
bool TDStringBaseImp::IsFixedSize() const {
    return IsFixedLength();
}

size_t TDStringBaseImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const auto* values = static_cast<const LStrHandle*>(data);
    size_t written = 0;
    for (size_t i = 0; i < count && !writer.Status(); i++)
        written += writer.WriteLStr(values && values[i] ? *values[i] : nullptr);
    *status = writer.Status();
    return written;
}

// Reads a text of length bytes into a variable. Afterwards the text has room for the type's limit.
static MgErr ReadText(QXDataReader& reader, LStrHandle* text, const TDStringBaseImp& type, uint32_t length) {
    const bool variable = type.IsVariableLength();
    const uint32_t limit = variable ? length : type.LengthLimit();
    if (!*text && !limit) {
        reader.ReadBytes(nullptr, length);
        return reader.Status();
    }
    if (!variable && *text && SizeOf(*text) != static_cast<int64_t>(limit + kHeader))
        DbgMsg(kDWarn) << "fixed/bounded str was preallocated to wrong size?";
    if (const MgErr err = DSSetHandleSizeOrNewHandle(Untyped(text), limit + kHeader))
        return err == kErrNoMemory ? kErrNoMemoryForString : err;
    const uint32_t kept = std::min(length, limit);
    LStr& value = ***text;
    value.cnt = static_cast<int32_t>(type.IsFixedLength() ? limit : kept);
    reader.ReadBytes(value.str, kept);
    ClearMemory(value.str + kept, limit - kept);
    reader.ReadBytes(nullptr, length - kept);
    return reader.Status();
}

size_t TDStringBaseImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    auto* values = static_cast<LStrHandle*>(data);
    const size_t before = reader.BytesLeft();
    for (size_t i = 0; i < count && !reader.Status(); i++) {
        const uint32_t length = reader.ReadUInt32();
        if (reader.Status()) break;
        if (length > INT32_MAX || (length > kMostUncheckedText && length > reader.BytesLeft())) {
            reader.SetStatus(kErrBadFlattened);
        } else if (!values) {
            reader.ReadBytes(nullptr, length);
        } else {
            reader.SetStatus(ReadText(reader, &values[i], *this, length));
        }
    }
    *status = reader.Status();
    return before - std::min(before, reader.BytesLeft());
}

MgErr TDStringBaseImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    if (IsVariableLength()) return CopyLStr(Value(source), &Value(destination));
    if (!Value(destination))
        if (const MgErr err = InflateDefData(destination, false, true, nullptr)) return err;
    return CopyBndFixString(Value(source), &Value(destination), m_strlen);
}

MgErr TDStringBaseImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                           uint32_t) const {
    const uint16_t from = TypeCode(), to = destinationType.TypeCode();
    if (from != to && !(from == kTCString && to == kTCTag) && !(from == kTCTag && to == kTCString)) {
        DbgMsg(kDWarn) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%08x", to)
                       << ", tcSrc=" << DbgFmtNum("0x%08x", from);
        return kErrBadArg;
    }
    return static_cast<const TDStringBaseImp*>(destinationType.Get())
        ->TDStringBaseImp::CopyData(source, destination, 0, 0);
}

MgErr TDStringBaseImp::ResetToDefaultData(void* data) const {
    if (IsVariableLength()) return CopyLStr(nullptr, &Value(data));
    if (!Value(data))
        if (const MgErr err = InflateDefData(data, false, true, nullptr)) return err;
    return CopyBndFixString(nullptr, &Value(data), m_strlen);
}

TD_ACCEPT(TDStringBaseImp, StringBase)

void TDStringBaseImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "strlen = " << m_strlen;
    TDImp::Dump(prefix);
}

int32_t TDStringBaseImp::Compare(const TDImp& other) const {
    const int32_t theirs = static_cast<const TDStringBaseImp&>(other).m_strlen;
    return m_strlen < theirs ? -1 : m_strlen > theirs;
}

void DumpStringKind(const TDStringBaseImp& type, const char* prefix, const char* kind) {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << kind;
    type.TDStringBaseImp::Dump(inner.c_str());
}

// Comparison of length classes.
static uint32_t CompareLengths(const TDStringBaseImp& type, const TDStringBaseImp& other, uint32_t options, bool tell) {
    if (type.StringKind() == other.StringKind()) return 0;
    uint32_t result = tell || !(options & kCmpLengthsMayDiffer) ? uint32_t{kTDLengthsDiffer} : 0;
    if ((options & kCmpTellLosses) && !(options & kCmpLengthsMayDiffer) && type.IsFixedLength() &&
        (!other.IsFixedLength() || type.LengthLimit() < other.LengthLimit()))
        result |= kTDLoses;
    return result;
}

uint32_t CompareTextLengths(const TDStringBaseImp& type, const TDStringBaseImp& other, uint32_t options) {
    return CompareLengths(type, other, options, true);
}

uint32_t CompareTextTypes(const TDStringBaseImp& type, const TDImp& other, uint32_t options) {
    if (type.TypeCode() != other.TypeCode()) return kTDDifferent;
    return CompareTextLengths(type, static_cast<const TDStringBaseImp&>(other), options);
}

uint32_t CompareStringTypes(const TDStringBaseImp& type, const TDImp& other, uint32_t options) {
    uint32_t result;
    if (other.IsStringOrSubString()) {
        result =
            type.TypeCode() == other.TypeCode() || (options & kCmpLengthsMayDiffer) ? 0 : uint32_t{kTDLengthsDiffer};
    } else if (other.TypeCode() == kTCTag) {
        result = type.IsSubString() ? kTDServes | kTDLengthsDiffer : kTDServes;
    } else if (other.IsTagRefnum()) {
        return options & kCmpTellLosses ? kTDConverts | kTDLoses : kTDConverts;
    } else {
        return (options & kCmpAsSaved) && (other.IsNotifierRefnum() || other.IsQueueRefnum()) ? 0
                                                                                              : uint32_t{kTDDifferent};
    }
    const auto& theirs = static_cast<const TDStringBaseImp&>(other);
    if (type.StringKind() == theirs.StringKind()) return result;
    const bool bothFixed = type.IsFixedLength() && theirs.IsFixedLength();
    return (bothFixed ? kTDLengthsDiffer : result) | CompareLengths(type, theirs, options, bothFixed);
}

TDImpPtr TDStringImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDStringImp);
}
TD_ACCEPT(TDStringImp, String)
void TDStringImp::Dump(const char* prefix) const {
    DumpStringKind(*this, prefix, "string");
}
uint32_t TDStringImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return CompareStringTypes(*this, other, options);
}

MgErr TDStringImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                       uint32_t options) const {
    const LStrHandle text = Value(source);
    if (destinationType.IsSubString()) {
        // A view never goes beyond the source's bytes, whatever length its type has.
        const auto& type = static_cast<const TDStringBaseImp&>(*destinationType);
        const int32_t count = text ? (*text)->cnt : 0;
        const int32_t length =
            type.IsVariableLength() ? count : std::min(count, static_cast<int32_t>(type.LengthLimit()));
        *static_cast<SubStringRec*>(destination) = {text ? (*text)->str : nullptr, length, 1};
        return kErrNone;
    }
    if (destinationType.IsRCRefnum()) {  // the text names the object; other refnums have no room for a name
        static const LStr kNoName{};
        return FindTagRefnum(destinationType, text ? *text : &kNoName, destination);
    }
    return TDStringBaseImp::CopyDataConvertCore(destinationType, source, destination, options);
}

TDImpPtr TDPictImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDPictImp);
}
TD_ACCEPT(TDPictImp, Pict)
void TDPictImp::Dump(const char* prefix) const {
    DumpStringKind(*this, prefix, "picture");
}
uint32_t TDPictImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return CompareTextTypes(*this, other, options);
}

template <class T>
static TDImpPtr MakeText(const char* name, int32_t strlen) {
    const TDImpPtr type(new (std::nothrow) T(strlen));
    if (type && name && *name) type.SetName(name);
    return type;
}
TDImpPtr MakeStringTD(const char* name, int32_t strlen) {
    return MakeText<TDStringImp>(name, strlen);
}
TDImpPtr MakePictTD(const char* name, int32_t strlen) {
    return MakeText<TDPictImp>(name, strlen);
}

const TDImpPtr& GetStringTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeStringTD().Canonical(); });
}
const TDImpPtr& GetPictTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakePictTD().Canonical(); });
}

int32_t StringKind(const TDImpPtr& type) {
    return type.IsStringBase() ? static_cast<const TDStringBaseImp*>(type.Get())->StringKind() : 0;
}
void SetStringKind(const TDImpPtr& type, int32_t strlen) {
    if (type.IsStringBase() && !type.IsInterned()) static_cast<TDStringBaseImp*>(type.Get())->SetStringKind(strlen);
}

void RegisterStringFactories() {
    static TDSimpleFactory<TDStringImp> strings(GetStringTDR);
    static TDSimpleFactory<TDPictImp> pictures(GetPictTDR);
    RegisterTypeFactory(kTCString, &strings);
    RegisterTypeFactory(kTCPict, &pictures);
}
