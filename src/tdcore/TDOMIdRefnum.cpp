/*
 * Gives refnum types whose values are sessions their saved form, comparison and creation. Such a
 * type has an id, a context and user data; once the id has a tag type, the user data belong to
 * that tag type, so reading a type, setting its id and setting its tag all end with the same move.
 * Values are saved as session names or, in older data, as empty 4-byte fields, and the size, read,
 * skip and write paths share the same version tests so that they agree on the layout. Comparing
 * types joins the base class's result, which the CmpOMId overrides serve, with a result for the
 * user data. The functions at the end choose the class to create for a kind and must be registered
 * first.
 */
#include "tdcore/TDOMIdRefnum.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDOMIdKinds.h"

// A saved value of a tag refnum: the name of its session, a long string | a zero byte, for user-defined ones in some
// versions | for classes that flatten their sessions: library, function, u32, the session's data, three of them long
// strings

namespace {

// Distance between values in memory for reading, writing and copying, whatever size DataSize gives
// for another target's layout.
constexpr size_t kValueSize = 8;
constexpr uint32_t kFirstWithIONames = 0x06002000;  // earlier data have 4 bytes for each session
constexpr char kPlivexName[] = "QUARV";

// Both bounds are exclusive: 0x12002220 to 0x12008003 have the byte. Each path that reads, skips,
// writes or measures a value must ask here, or all that follows the name shifts by one byte.
bool HasPadByte(const TDImp& type, uint32_t version) {
    return type.IsUDRefnum() && version > 0x1200221F && version < 0x12008004;
}
// The versions with user data have gaps. For example, 0x08511FFF has them, 0x08512000 to
// 0x08602020 do not, 0x08602021 has them again, and 0x09002000 alone does not. Size, write and
// read of the type record all depend on this one test.
bool HasUserData(uint32_t version) {
    return version > 0x08508002 && version != 0x09002000 && !(version >= 0x08512000 && version <= 0x08602020);
}

// The functions called here take a counted reference, while the methods that call them are const;
// the cast bridges the two.
TDImpPtr RefTo(const TDImp& type) { return TDImpPtr(const_cast<TDImp*>(&type)); }

// The length is checked against the bytes left before skipping, so a damaged length sets the
// reader's status and moves no further.
void SkipLongString(QXDataReader& reader) {
    const uint32_t length = reader.ReadUInt32();
    if (length > reader.BytesLeft()) return reader.SetStatus(kErrBadFlattened);
    reader.ReadBytes(nullptr, length);
}

// Must pass over exactly the fields that ReadValue consumes, in the same order. Errors stay in the
// reader's status, which ReadData tests after each value.
void SkipValue(const TDImp& type, QXDataReader& reader) {
    SkipLongString(reader);
    if (HasPadByte(type, reader.GetVersion())) reader.ReadUInt8();
    if (!type.IsUserDefinedTagFlattenRefnum()) return;
    SkipLongString(reader);
    SkipLongString(reader);
    reader.ReadUInt32();
    SkipLongString(reader);
}

// The name is looked up first, because the session's own data are then unflattened into the value
// which that lookup filled. The reader's status is tested before the lookup, so a name cut short
// is never searched for.
MgErr ReadValue(const TDImp& type, QXDataReader& reader, void* value) {
    static const LStr kNoName{};
    const AutoDSHandle<LStrHandle> name(reader.ReadLStrHandle());
    if (HasPadByte(type, reader.GetVersion())) reader.ReadUInt8();
    if (const MgErr err = reader.Status()) return err;
    const TDImpPtr reference = RefTo(type);
    // A null handle stands for an empty name, so the lookup gets an empty string instead.
    if (const MgErr err = FindTagRefnum(reference, name ? *name : &kNoName, value)) return err;
    return type.IsUserDefinedTagFlattenRefnum() ? GMFlatRefnumDataUnflatten(reference, value, reader) : MgErr{kErrNone};
}

// For classes that flatten their sessions, GMWriteFlatName gets the first chance to write the
// name; if it returns false, the ordinary name is written. Exactly one name must come out, since
// the reader expects one.
void WriteValue(const TDImp& type, QXDataWriter& writer, const void* value) {
    const bool hasSession = type.IsUserDefinedTagFlattenRefnum();
    if (!hasSession || !GMWriteFlatName(value, writer)) WriteRefnumName(type, value, writer);
    if (HasPadByte(type, writer.GetVersion())) writer.WriteUInt8(0);
    if (hasSession) GMFlatRefnumData(RefTo(type), value, writer, true, 0);
}

}  // namespace

// Uses the same fields as IsEqual, so equal types have equal hashes. Only the low 32 bits of the
// context count: contexts 5 and 0x100000005 add the same amount, and IsEqual tells them apart.
uint32_t TDRCRefnumImp::ComputeHash() const {
    return TDRefnumImp::ComputeHash() + static_cast<uint32_t>(m_context) + m_userData.Hash();
}

// Makes the same version test as WriteTDBody; otherwise the announced size and the written record
// would differ.
MgErr TDRCRefnumImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    if (HasUserData(writer.GetVersion())) *size += m_userData.FlatSize(writer);
    return TDRefnumImp::FlatTDSize(size, writer, index);
}

// The cast needs the base comparison to have refused types of another kind, so that test must stay
// before it.
bool TDRCRefnumImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDRefnumImp::IsEqual(other)) return false;
    const auto& refnum = static_cast<const TDRCRefnumImp&>(other);
    return m_context == refnum.m_context && m_userData.IsEqual(refnum.m_userData);
}

// User data are copied only while no tag type holds them. If both exist, the copy's user data stay
// as they were and the result is still kErrNone, so the callers keep the copy.
MgErr TDRCRefnumImp::CopyFields(TDRCRefnumImp& copy) const {
    copy.m_context = m_context;
    if (!m_userData || !TagTDOf(OMId())) return copy.m_userData.Set(m_userData.Get());
    DbgMsg(kDWarnInternal) << "Should not have user data if we have a tag td";
    return kErrNone;
}

// There is no status to return, so a failure to copy the user data is passed on by AbandonCopy.
void TDRCRefnumImp::MemberCheckOut(TDImp& target) const {
    TDRefnumImp::MemberCheckOut(target);
    if (CopyFields(static_cast<TDRCRefnumImp&>(target))) AbandonCopy();
}

void TDRCRefnumImp::MemberCheckIn(TDImp& target) const {
    TDRefnumImp::MemberCheckIn(target);
    if (!CopyFields(static_cast<TDRCRefnumImp&>(target))) return;
    DbgMsg(kDWarn) << "TDRCRefnumImp::MemberCheckIn Error";
    AbandonCopy();
}

MgErr TDRCRefnumImp::WriteTDBody(TDDataWriter& writer) const {
    if (const MgErr err = TDRefnumImp::WriteTDBody(writer)) return err;
    return HasUserData(writer.GetVersion()) ? m_userData.Write(writer) : MgErr{kErrNone};
}

// The base part comes first because it brings the id, which the final move needs to find a tag
// type. The context is taken from the reader, not from the record. An error returns before the
// context is set.
MgErr TDRCRefnumImp::ReadTDBody(TDDataReader& reader) {
    if (const MgErr err = TDRefnumImp::ReadTDBody(reader)) return err;
    if (HasUserData(reader.GetVersion()))
        if (const MgErr err = m_userData.Read(reader)) return err;
    m_context = reader.GetContext();
    MoveUserDataToTag();
    return kErrNone;
}

uint32_t TDRCRefnumImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return layout ? layout->GetPointerSize() : kValueSize;
}
uint32_t TDRCRefnumImp::ShapeCode(uint32_t selector) const { return IsTagRefnum() && !selector ? 2 : 0; }

// User-defined tag refnums save names in every version, other tag refnums from 0x06002000 on, and
// refnums without a tag never do. Without names, a value takes 4 bytes and its session is lost.
bool TDRCRefnumImp::SavesNames(uint32_t version) const {
    return IsTagRefnum() && (IsUDRefnum() || version >= kFirstWithIONames);
}

// Null data count as an empty name with no session part. For example, a name of 5 bytes in a
// version with the extra byte gives 4 + 5 + 1 = 10.
size_t TDRCRefnumImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    if (!SavesNames(writer.GetVersion())) return 4;
    const size_t size = 4 + (data ? RefnumNameLength(*this, data) : 0);
    const size_t pad = HasPadByte(*this, writer.GetVersion());
    if (!data || !IsUserDefinedTagFlattenRefnum()) return size + pad;
    const int32_t session = GMFlatRefnumData(RefTo(*this), data, writer, false, size);
    // A negative result is raised to 0 before the conversion, which would otherwise turn it into a
    // huge size.
    return size + pad + static_cast<size_t>(std::max(session, 0));
}

// Returns the bytes consumed, also after an error. With null data the values are skipped but still
// checked.
size_t TDRCRefnumImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const size_t before = reader.BytesLeft();
    auto* values = static_cast<uint8_t*>(data);
    if (!SavesNames(reader.GetVersion())) {
        // Dividing avoids an overflow in count * 4. With 10 bytes left, 10 / 4 = 2, so a count of
        // 3 fails and nothing is consumed.
        if (count > before / 4)
            reader.SetStatus(kErrPastEnd);
        else
            reader.ReadBytes(nullptr, count * 4);
        // Old data have no names to look up, so the values become zero, even when the data were
        // too short.
        if (values) std::memset(values, 0, count * kValueSize);
        *status = reader.Status();
        return before - std::min(before, reader.BytesLeft());
    }
    *status = reader.Status();
    // Stops at the first error; the values after it are left untouched.
    for (size_t i = 0; i < count && !*status; i++) {
        if (values)
            *status = ReadValue(*this, reader, values + i * kValueSize);
        else
            SkipValue(*this, reader);
        // An error from ReadValue itself is kept; the reader's status only fills in when there is
        // none. For skipped values it is the only source of errors.
        if (!*status) *status = reader.Status();
    }
    return before - std::min(before, reader.BytesLeft());
}

// Null data write count empty values, so the reader still finds the number it expects. The loop
// ends once the writer has failed, and the result counts what was written until then.
size_t TDRCRefnumImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    // As wide as a value, because WriteValue gets its address in place of a real one.
    static constexpr uint64_t kNothing = 0;
    const size_t start = writer.BytesWritten();
    const bool names = SavesNames(writer.GetVersion());
    for (size_t i = 0; i < count && !writer.Status(); i++) {
        if (names)
            WriteValue(*this, writer,
                       data ? static_cast<const uint8_t*>(data) + i * kValueSize : static_cast<const void*>(&kNothing));
        else
            writer.WriteUInt32(0);
    }
    *status = writer.Status();
    return writer.BytesWritten() - start;
}

// Copies the pointer or cookie only, so both places then refer to the same session. The two may
// overlap.
MgErr TDRCRefnumImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    std::memmove(destination, source, kValueSize);
    return kErrNone;
}

TD_ACCEPT(TDRCRefnumImp, RCRefnum)
TD_ACCEPT(TDIORefnumImp, IORefnum)
TD_ACCEPT(TDUDRefnumImp, UDRefnum)
TD_ACCEPT(TDTevrinRefnumImp, TevrinRefnum)
TD_ACCEPT(TDVisaRefnumImp, VisaRefnum)
TD_ACCEPT(TDIVIRefnumImp, IVIRefnum)
TD_ACCEPT(TDUserDefinedRefnumImp, UserDefinedRefnum)
TD_ACCEPT(TDUserDefinedTagRefnumImp, UserDefinedTagRefnum)
TD_ACCEPT(TDUserDefinedTagFlattenRefnumImp, UserDefinedTagFlattenRefnum)
TD_ACCEPT(TDPlivexRefnumImp, PlivexRefnum)
TD_ACCEPT(TDCallbackRefnumImp, CallbackRefnum)
TD_ACCEPT(TDEventRegRefnumImp, EventRegRefnum)
TD_ACCEPT(TDAutoRefnumImp, AutoRefnum)

void TDRCRefnumImp::DumpFields(const char* prefix) const {
    m_userData.Dump(prefix);
    DbgMsg(kDPrintf) << prefix << "context = " << DbgFmtNum("0x%016lx", m_context);
    TDRefnumImp::DumpFields(prefix);
}

// Orders by the base fields, then user data, then context. The kind is tested before the cast.
// Contexts 3 and 7 give -1, 7 and 3 give 1.
int32_t TDRCRefnumImp::Compare(const TDImp& other) const {
    if (const int32_t order = TDRefnumImp::Compare(other)) return order;
    if (!other.IsRCRefnum()) return 1;
    const auto& refnum = static_cast<const TDRCRefnumImp&>(other);
    if (const int32_t order = m_userData.Compare(refnum.m_userData)) return order;
    return m_context < refnum.m_context ? -1 : m_context > refnum.m_context;
}

void TDRCRefnumImp::SetContext(uint64_t context) {
    TDRefnumImp::SetContext(context);
    m_context = context;
}

// User data.

MgErr TDRCRefnumImp::SetOMId(const TDOMIdImpPtr& id) {
    if (const MgErr err = TDRefnumImp::SetOMId(id)) return err;
    MoveUserDataToTag();
    return kErrNone;
}

// Does nothing without local data or a tag type. If the tag type already has user data, those win
// and the local ones are dropped with a warning. If there is no id to write to, or setting fails,
// the local data stay, so nothing is lost.
void TDRCRefnumImp::MoveUserDataToTag() {
    if (!m_userData || !TagTDOf(OMId())) return;
    auto* id = static_cast<TDIOBaseOMIdImp*>(PrivateOMId());
    if (!id) return;
    if (id->GetTagTDUserData())
        DbgMsg(kDWarn) << "User Data on OMId's TagTD will supercede Refnum's local User Data!";
    else if (id->SetTagTDUserData(m_userData.Get()))
        return;
    m_userData.Clear();
}

// Null does not prove that there are no data: a tag type that is not interned yet also gives null,
// with a warning.
const QxVariant* TDRCRefnumImp::GetUserData() const {
    const TDImpPtr& tag = TagTDOf(OMId());
    if (!tag) return m_userData.Get();
    if (tag->IsInterned()) return static_cast<const TDIOBaseOMIdImp&>(*OMId()).GetTagTDUserData();
    DbgMsg(kDWarn) << "TDRCRefnumImp::GetUserData called with writable TD";
    return nullptr;
}

// The hash covers the user data, so it is cleared before they change. With a tag type the data go
// to the id and m_userData stays untouched.
MgErr TDRCRefnumImp::SetUserData(const QxVariant* data) {
    ClearHash();
    if (!TagTDOf(OMId())) return m_userData.Set(data);
    auto* id = static_cast<TDIOBaseOMIdImp*>(PrivateOMId());
    return id ? id->SetTagTDUserData(data) : MgErr{kErrNoMemory};
}

// Fails with kErrGeneric unless this is a tag refnum whose id can hold a tag type. User data set
// earlier on the refnum then move into the new tag.
MgErr TDRCRefnumImp::SetTagTD(const TDImpPtr& tag) {
    ClearHash();
    TDOMIdImp* id = IsTagRefnum() ? PrivateOMId() : nullptr;
    if (!id || !TDIOBaseOMIdImp::IsKind(*id)) return kErrGeneric;
    if (const MgErr err = static_cast<TDIOBaseOMIdImp*>(id)->SetTagTD(tag)) return err;
    MoveUserDataToTag();
    return kErrNone;
}

// Comparison.

bool TDRCRefnumImp::HasSameUserData(const TDRCRefnumImp& other) const {
    // Looks only at data held by the refnums themselves. Types whose data have moved to their tags
    // have none here and count as the same.
    const QxVariant *mine = m_userData.Get(), *theirs = other.m_userData.Get();
    if (!mine && !theirs) return true;
    return !QxVariantCompare(theirs, mine) &&
           !QxVariantGetType(theirs)->CmpTD(*QxVariantGetType(mine), kCmpNames | kCmpTypedefAloneIsFine);
}

// Strict means that names count and typedefs are not ignored: any difference then gives
// kTDConverts, whatever the earlier result. Otherwise the comparison function of the class
// decides, and its failure counts as different.
uint32_t TDRCRefnumImp::CompareUserData(const TDRCRefnumImp& other, uint32_t options, uint32_t result) const {
    // When not strict, a result with any of these bits makes the user data irrelevant. 0x40 is in
    // the mask, but 0x10 is not, so a result of 0x10 still has its user data compared.
    constexpr uint32_t kOtherwiseDifferent = 0x7FCE;
    const bool strict = (options & (kCmpIgnoreTypedefs | kCmpNames)) == kCmpNames;
    if (!strict && (result & kOtherwiseDifferent)) return 0;
    if (HasSameUserData(other)) return 0;
    if (strict) return kTDConverts;
    uint32_t status = 0;
    if (TDCallRCRefnumComparisonFunc(OMId(), m_userData.Get(), other.m_userData.Get(), m_context, other.m_context,
                                     &status))
        status = kTDDifferent;
    return (options & kCmpIgnoreTypedefs) && other.IsFPGAInterfaceDynamicRefnum() ? status & ~2u : status;
}

// The results are joined by OR, so user data can add differences but never remove one.
uint32_t TDRCRefnumImp::CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const {
    const uint32_t result = TDRefnumImp::CmpTD(other, options, bits);
    if (!other.IsRCRefnum()) return result;
    return result | CompareUserData(static_cast<const TDRCRefnumImp&>(other), options, result);
}

namespace {

// Whether the result is known without comparing the ids.
bool IsSettled(const TDRefnumImp& a, const TDRefnumImp& b, uint32_t options, uint32_t* result) {
    *result = a.OMId() && b.OMId() ? 0 : uint32_t{kTDDifferent};
    // A missing id on either side gives kTDDifferent, even if both are missing or kCmpSkipIds is
    // set.
    return *result || a.OMId().IsSame(b.OMId()) || (options & kCmpSkipIds);
}

// Parents and noTypes are masks, and one matching option is enough. For a TDIORefnumImp,
// kCmpTellLosses alone gives mode 3, and kCmpOfValues with it gives 19. kCmpIgnoreTypedefs also
// clears bit 2 of the result.
uint32_t CompareFlexible(const TDRefnumImp& a, const TDRefnumImp& b, uint32_t options, uint32_t parents,
                         uint32_t noTypes) {
    const uint32_t mode = 1 | (options & parents ? 2 : 0) | (options & noTypes ? 16 : 0);
    const uint32_t result = CompareOMIds(a.OMId(), b.OMId(), mode);
    return options & kCmpIgnoreTypedefs ? result & ~2u : result;
}

}  // namespace

uint32_t TDIORefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    uint32_t result;
    if (IsSettled(*this, other, options, &result)) return result;
    return CompareFlexible(*this, other, options, kCmpTellLosses | kCmpIgnoreTypedefs, kCmpOfValues);
}

// The parent may be on either side. If one is found, 0x40 is exchanged for 0x10 and the other bits
// stay: 0x41 becomes 0x11.
uint32_t TDIVIRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    const uint32_t result = TDIORefnumImp::CmpOMId(other, options);
    if (!(result & 0x40) || !other.IsIVIRefnum()) return result;
    const bool compatible = HasFlaggedParent(OMId(), other.OMId()) || HasFlaggedParent(other.OMId(), OMId());
    return compatible ? (result & ~0x40u) | 0x10 : result;
}

uint32_t TDUDRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    uint32_t result;
    if (IsSettled(*this, other, options, &result)) return result;
    // Without kCmpUserRefnums, both bits of 0x41 must be set; 0x40 alone falls through to the
    // flexible comparison.
    if ((options & kCmpUserRefnums) || (options & 0x41) == 0x41)
        return CompareOMIds(OMId(), other.OMId(), 5) & (options & kCmpIgnoreTypedefs ? ~2u : ~0u);
    return CompareFlexible(*this, other, options, kCmpTellLosses | kCmpAncestorsServe | kCmpIgnoreTypedefs,
                           kCmpOfValues | kCmpIgnoreHeldTypes);
}

uint32_t CmpClassOMId(const TDRefnumImp& refnum, const TDRefnumImp& other, uint32_t options) {
    uint32_t result;
    if (IsSettled(refnum, other, options, &result)) return result;
    return CompareFlexible(refnum, other, options, kCmpTellLosses | kCmpIgnoreTypedefs, 0);
}
uint32_t TDCallbackRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    return CmpClassOMId(*this, other, options);
}
// Unlike the flexible comparison, this returns the result of the ids unchanged, even with
// kCmpIgnoreTypedefs.
uint32_t TDEventRegRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    uint32_t result;
    if (IsSettled(*this, other, options, &result)) return result;
    return CompareOMIds(OMId(), other.OMId(), options & kCmpNamesBelow ? 8 : 0);
}
uint32_t TDAutoRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    uint32_t result;
    return IsSettled(*this, other, options, &result) ? result : CompareOMIds(OMId(), other.OMId(), 0);
}

// The kinds.

uint32_t TDUDRefnumImp::DataSize(const ITargetPlatformAlignment* layout) const {
    // A cookie keeps its 8 bytes on every target; with a layout of 4-byte pointers, other values
    // take 4.
    return UDRefnumDataIsCookie() ? kValueSize : TDRCRefnumImp::DataSize(layout);
}

// False means that the source type is not handled, and leaves the result unset. True means only
// that the conversion was tried: its error is in the result.
bool TDUserDefinedRefnumImp::CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source,
                                                          void* destination, uint32_t, MgErr* result) const {
    const uint16_t code = sourceType.TypeCode();
    if (code != kTCInt64 && code != kTCUInt64 && code != kTCPtr) return false;
    uint64_t session;
    std::memcpy(&session, source, sizeof session);
    *result = PutSessionIntoRefnum(RefTo(*this), session, destination);
    return true;
}

bool TDUserDefinedRefnumImp::IsFPGAInterfaceDynamicRefnum() const {
    const char* name = OMIdTypeName(OMId());
    return name && !std::strcmp(name, "FPGA Interface Dynamic");
}

// Without memory the reference is null, so callers must expect a null id.
static TDOMIdImpPtr NewSessionOMId(uint16_t kind, const char* className) {
    return TDOMIdImpPtr(new (std::nothrow) TDIOOMIdImp(kind, className));
}
TDOMIdImpPtr TDTevrinRefnumImp::DefaultOMId() { return NewSessionOMId(kKind, "TEVRIN"); }
TDOMIdImpPtr TDVisaRefnumImp::DefaultOMId() { return NewSessionOMId(kKind, "Instr"); }
TDOMIdImpPtr TDCallbackRefnumImp::DefaultOMId() { return NewSessionOMId(kKind, "Event Callback"); }
TDOMIdImpPtr TDUserDefinedRefnumImp::DefaultOMId() { return MakeEphemeralUserDefinedOMId(kKind, "", "Generic Thing"); }
TDOMIdImpPtr TDUserDefinedTagRefnumImp::DefaultOMId() {
    return MakeEphemeralUserDefinedOMId(kKind, "", "Generic Tag Thing");
}
TDOMIdImpPtr TDUserDefinedTagFlattenRefnumImp::DefaultOMId() {
    return MakeEphemeralUserDefinedOMId(kKind, "", "Generic Tag Thing");
}
TDOMIdImpPtr TDPlivexRefnumImp::DefaultOMId() { return MakeEphemeralUserDefinedOMId(kKind, kPlivexName, "Task"); }

namespace {

bool IsPlivexName(const char* name) { return name && !std::strcmp(name, kPlivexName); }

// Plivex refnums share the kind of the general tag refnums, so the kind alone cannot choose the
// class; either of the id's two names can. For the general class, a null id is replaced by the
// default one.
class UserDefinedTagFactory final : public TDRefnumFactory {
public:
    TDImpPtr NewTD(const TDOMIdImpPtr& id, uint64_t) override {
        if (IsPlivexName(OMIdTypeName(id)) || IsPlivexName(IOClassName(id)))
            return TDImpPtr(new (std::nothrow) TDPlivexRefnumImp(id));
        return TDImpPtr(new (std::nothrow)
                            TDUserDefinedTagRefnumImp(id ? id : TDUserDefinedTagRefnumImp::DefaultOMId()));
    }
};

}  // namespace

// Chooses the class before the body is read, since an object cannot change its class later. If the
// names cannot be peeked, the general tag refnum is made.
TDImpPtr NewUserDefinedTagRefnum(TDDataReader& reader) {
    uint8_t className[256], typeName[256];
    // A Pascal string: the first byte is the length, 5, as in the two buffers, which have room for
    // 255 characters after it.
    static constexpr uint8_t kPlivex[] = "\5QUARV";
    if (PeekOMIdNames(reader, className, typeName) && (!PStrCmp(className, kPlivex) || !PStrCmp(typeName, kPlivex)))
        return TDImpPtr(new (std::nothrow) TDPlivexRefnumImp(TDPlivexRefnumImp::DefaultOMId()));
    return TDImpPtr(new (std::nothrow) TDUserDefinedTagRefnumImp(TDUserDefinedTagRefnumImp::DefaultOMId()));
}

void RegisterOMIdRefnumFactories() {
    RegisterRefnumKind<TDTevrinRefnumImp>();
    RegisterRefnumKind<TDVisaRefnumImp>();
    RegisterRefnumKind<TDIVIRefnumImp>();
    RegisterRefnumKind<TDUserDefinedRefnumImp>();
    RegisterRefnumKind<TDUserDefinedTagFlattenRefnumImp>();
    RegisterRefnumKind<TDCallbackRefnumImp>();
    RegisterRefnumKind<TDEventRegRefnumImp>();
    RegisterRefnumKind<TDAutoRefnumImp>();
    // Static because its address is registered and must stay valid after this function returns.
    static UserDefinedTagFactory userDefinedTags;
    RegisterRefnumFactory(kRefnumUserDefinedTag, &userDefinedTags);
}

bool IsStaticAutoRefnum(const TDImpPtr& type) {
    return type.IsAutoRefnum() && TDAutoOMIdImpPtr(GetOMIdPtr(type)).IsStatic();
}
// Other refnums get the shared null reference, so both cases can return by reference.
const TDImpPtr& GetRefnumDataTD(const TDImpPtr& type) {
    return type.IsTagRefnum() ? TagTDOf(GetOMIdPtr(type)) : GetNullTDR();
}
