/*
 * Implements the descriptors of tag types: how they are hashed, compared, copied, saved and read,
 * and the free functions with which other code makes and queries them. Reading takes two steps:
 * the factory reads the length and the tag type, which decides the class to construct, and
 * ReadTDBody fills in the rest. FlatTDSize, WriteTDBody and ReadTDBody depend on the same version
 * limits, so they must change together. ComputeHash, IsEqual and Compare must likewise cover the
 * same fields, because equal descriptors are interned as one.
 */
#include "tdcore/TDTag.h"

#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTypeFactory.h"

// The saved body: i32 length class | u16 tag type | [user data] | for user-defined tags [class name, padded]

namespace {

constexpr uint32_t kFirstWithClassName = 0x08102000;
// User data is saved from 0x08208003 on, except from 0x08212000 up to but not including
// 0x08502031. So 0x08210000 has it, 0x08300000 doesn't, and 0x08502031 has it again.
bool HasUserData(uint32_t version) { return version >= 0x08208003 && !(version >= 0x08212000 && version < 0x08502031); }

// The first byte of the text is its length. Null and empty text both give null, which keeps the
// rule that a class name is null or has text. Null also results when memory runs out.
TDNameImpPtr NameOf(ConstPStr text) {
    return text && text[0] ? TDNameImpPtr(new (std::nothrow) TDNameImp(text + 1, text[0])) : TDNameImpPtr();
}

// Old programs on machines of the other byte order have saved some tag types with swapped bytes.
uint16_t RepairTagType(uint16_t type) {
    // 0x0500 is above 23 and swaps to 5, which is accepted. 0x1900 swaps to 25, still out of
    // range, so it stays as it was read. Zero gets the warning too, but comes back unchanged.
    if (type && type <= kLastTagType) return type;
    DbgMsg(kDWarnInternal) << "invalid tag type:" << type;
    const auto swapped = static_cast<uint16_t>(type << 8 | type >> 8);
    if (!swapped || swapped > kLastTagType) return type;
    DbgMsg(kDPrintf) << "replacing invalid tag type:" << type << " with:" << swapped;
    return swapped;
}

class TDTagFactory final : public TDTypeFactory {
public:
    TDImpPtr Create(TDDataReader& reader, uint16_t, MgErr* error) override {
        const int32_t strlen = reader.ReadInt32();
        const uint16_t stored = reader.ReadUInt16();
        // One check covers both reads, and it comes before the values are used to choose a class.
        if ((*error = reader.Status())) return {};
        const uint16_t type = RepairTagType(stored);
        // The repaired type is tested, so a 5 saved with swapped bytes also gets the class that
        // can hold a name. The name is null until ReadTDBody reads it.
        if (type == kTagUserDefined) return TDImpPtr(new (std::nothrow) TDUserDefinedTagImp(TDNameImpPtr(), strlen));
        return TDImpPtr(new (std::nothrow) TDTagImp(type, strlen));
    }
};

}  // namespace

uint32_t TDTagBaseImp::ComputeHash() const {
    return TDStringBaseImp::ComputeHash() + m_tagType + static_cast<uint32_t>(m_context) + m_userData.Hash();
}

MgErr TDTagBaseImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 2;
    // The size must equal what WriteTDBody writes: two bytes for the tag type, then the user data
    // under the same version test.
    if (HasUserData(writer.GetVersion())) *size += m_userData.FlatSize(writer);
    return TDStringBaseImp::FlatTDSize(size, writer, index);
}

bool TDTagBaseImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    // Comparing IsUserDefinedTag here lets the override in TDUserDefinedTagImp cast the other
    // descriptor once this method has answered true.
    if (!TDStringBaseImp::IsEqual(other) || IsUserDefinedTag() != other.IsUserDefinedTag()) return false;
    const auto& tag = static_cast<const TDTagBaseImp&>(other);
    return m_tagType == tag.m_tagType && m_context == tag.m_context && m_userData.IsEqual(tag.m_userData);
}

// Copies what the string base doesn't know about. The class name isn't among these fields, because
// MakeNew hands it to the new descriptor. Only the user data can fail to copy.
MgErr TDTagBaseImp::CopyFields(TDImp& target) const {
    auto& tag = static_cast<TDTagBaseImp&>(target);
    tag.m_tagType = m_tagType;
    tag.m_context = m_context;
    return tag.m_userData.Set(UserData());
}
void TDTagBaseImp::MemberCheckOut(TDImp& target) const {
    TDStringBaseImp::MemberCheckOut(target);
    // Check-out and check-in return nothing, so a failed copy of the user data is signalled
    // through AbandonCopy.
    if (CopyFields(target)) AbandonCopy();
}
void TDTagBaseImp::MemberCheckIn(TDImp& target) const {
    TDStringBaseImp::MemberCheckIn(target);
    if (CopyFields(target)) AbandonCopy();
}

MgErr TDTagBaseImp::WriteTDBody(TDDataWriter& writer) const {
    if (const MgErr err = TDStringBaseImp::WriteTDBody(writer)) return err;
    writer.WriteUInt16(static_cast<uint16_t>(m_tagType));
    return HasUserData(writer.GetVersion()) ? m_userData.Write(writer) : writer.Status();
}

MgErr TDTagBaseImp::ReadTDBody(TDDataReader& reader) {
    ClearHash();
    // The base method isn't called, since the factory has already consumed the length and the tag
    // type. Calling it would take the following bytes for a length.
    if (HasUserData(reader.GetVersion()))
        if (const MgErr err = m_userData.Read(reader)) return err;
    // The context isn't part of the saved body; it comes from the reader. Two equal records read
    // in different contexts therefore give unequal types.
    m_context = reader.GetContext();
    return reader.Status();
}

TD_ACCEPT(TDTagBaseImp, TagBase)
TD_ACCEPT(TDTagImp, Tag)
TD_ACCEPT(TDUserDefinedTagImp, UserDefinedTag)

void TDTagBaseImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = tag base";
    DbgMsg(kDPrintf) << inner.c_str() << "tag type = " << m_tagType;
    m_userData.Dump(inner.c_str());
    DbgMsg(kDPrintf) << inner.c_str() << "context = " << DbgFmtNum("0x%016lx", m_context);
    TDStringBaseImp::Dump(inner.c_str());
}

void TDTagBaseImp::SetContext(uint64_t context) {
    ClearHash();
    m_context = context;
}

void TDTagBaseImp::SetTagType(uint32_t tagType) {
    if (tagType == m_tagType) return;
    // A user-defined tag is an object of another class, with a name field, so changing the number
    // in place would leave the object and its tag type in disagreement. Such a request changes
    // nothing.
    if (tagType == kTagUserDefined || m_tagType == kTagUserDefined) {
        DbgMsg(kDWarnInternal) << "Illegal SetTagType setting!";
        return;
    }
    ClearHash();
    m_tagType = tagType;
}

MgErr TDTagBaseImp::SetUserData(const QxVariant* data) {
    // The hash is cleared before the attempt, so that it can't be stale whatever Set leaves
    // behind.
    ClearHash();
    return m_userData.Set(data);
}

int32_t TDTagBaseImp::Compare(const TDImp& other) const {
    if (const int32_t order = TDStringBaseImp::Compare(other)) return order;
    const auto& tag = static_cast<const TDTagBaseImp&>(other);
    if (m_tagType != tag.m_tagType) return m_tagType < tag.m_tagType ? -1 : 1;
    if (const int32_t order = m_userData.Compare(tag.m_userData)) return order;
    if (m_context != tag.m_context) return m_context < tag.m_context ? -1 : 1;
    // A plain tag sorts before a user-defined one: 0 - 1 gives -1. A result of 0 thus means that
    // both are of the same kind, which the override needs before it casts.
    return int32_t{IsUserDefinedTag()} - int32_t{tag.IsUserDefinedTag()};
}

uint32_t TDTagBaseImp::CompareTagTypes(const TDImp& other, uint32_t options) const {
    uint32_t result = 0;
    if (other.IsTag()) {
        const uint32_t theirs = static_cast<const TDTagBaseImp&>(other).m_tagType;
        // Types 1 and 2 convert into each other: they are the only unequal nonzero pair with the
        // sum 3. The tests for zero exclude 0 and 3, which have the same sum.
        if (m_tagType != theirs) result = m_tagType + theirs == 3 && m_tagType && theirs ? kTDConverts : kTDDifferent;
    } else if (other.IsStringOrSubString()) {
        result = other.IsSubString() ? kTDServes | kTDLengthsDiffer : kTDServes;
    } else {
        // This branch returns at once, because a refnum has no text length and must not reach the
        // cast below.
        if (m_tagType != kTagPlivexTask || !other.IsPlivexRefnum()) return kTDDifferent;
        return options & kCmpTellLosses ? kTDConverts | kTDLoses : kTDConverts;
    }
    // Only tags, strings and substrings get here.
    const auto& text = static_cast<const TDStringBaseImp&>(other);
    // Between fixed lengths the conversion only cuts the text, unless the types don't match at all.
    if (StringKind() != text.StringKind() && IsFixedLength() && text.IsFixedLength()) result &= kTDDifferent;
    return result | CompareTextLengths(*this, text, options);
}

uint32_t TDTagBaseImp::CompareUserData(const TDImp& other, uint32_t options, uint32_t result) const {
    constexpr uint32_t kOtherwiseDifferent = kTDUnconvertible | kTDLengthsDiffer | 0x4 | kTDServes;
    if (!other.IsTag()) return result;
    const auto& tag = static_cast<const TDTagBaseImp&>(other);
    // Unless names are compared, a result that already has one of these bits is final, and the
    // comparison function isn't called.
    if (!(options & kCmpNames) && (result & kOtherwiseDifferent)) return result;
    if (m_userData.IsEqual(tag.m_userData)) return result;
    // When names are compared, unequal user data means a conversion, without asking the comparison
    // function.
    if (options & kCmpNames) return result | kTDConverts;
    uint32_t status = 0;
    const TDImpPtr reference(const_cast<TDTagBaseImp*>(this));
    // A nonzero return value overrides whatever the function put into status.
    if (TDCallTagBaseComparisonFunc(reference, UserData(), tag.UserData(), m_context, tag.m_context, &status))
        status = kTDConverts;
    return result | status;
}

uint32_t TDTagBaseImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return CompareUserData(other, options, CompareTagTypes(other, options));
}

TDImpPtr TDTagImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDTagImp); }

TDUserDefinedTagImp::TDUserDefinedTagImp(const TDNameImpPtr& className, int32_t strlen)
    : TDTagBaseImp(kTagUserDefined, strlen), m_className(className) {}
TDUserDefinedTagImp::~TDUserDefinedTagImp() = default;
TDImpPtr TDUserDefinedTagImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDUserDefinedTagImp(m_className)); }

uint32_t TDUserDefinedTagImp::ComputeHash() const {
    return TDTagBaseImp::ComputeHash() + (m_className ? m_className->Hash() : 1);
}

MgErr TDUserDefinedTagImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    // Counts the length byte and the text, rounded up to an even size to match the padding in
    // WriteTDBody. Three characters take (3 + 2) & ~1 = 4 bytes, four take 6, and a missing name
    // takes 2.
    if (writer.GetVersion() >= kFirstWithClassName) *size += ((m_className ? m_className->Text()[0] : 0) + 2) & ~1;
    return TDTagBaseImp::FlatTDSize(size, writer, index);
}

bool TDUserDefinedTagImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDTagBaseImp::IsEqual(other)) return false;
    const TDNameImpPtr& theirs = static_cast<const TDUserDefinedTagImp&>(other).m_className;
    // The texts are compared only when both names exist and aren't the same object.
    return m_className.IsSame(theirs) || (m_className && theirs && m_className->IsEqual(*theirs));
}

MgErr TDUserDefinedTagImp::WriteTDBody(TDDataWriter& writer) const {
    if (const MgErr err = TDTagBaseImp::WriteTDBody(writer)) return err;
    static constexpr uint8_t kNone[1] = {0};
    // A missing name is saved as an empty string, so that the reader finds a length byte in every
    // record of these versions.
    if (writer.GetVersion() >= kFirstWithClassName) writer.WritePStr(m_className ? ClassName() : kNone, 2);
    return writer.Status();
}

MgErr TDUserDefinedTagImp::ReadTDBody(TDDataReader& reader) {
    if (const MgErr err = TDTagBaseImp::ReadTDBody(reader)) return err;
    // Older records end here, and the name stays as it was, which is null for a descriptor from
    // the factory.
    if (reader.GetVersion() < kFirstWithClassName) return kErrNone;
    // Room for the length byte and the longest text, 255 characters.
    uint8_t name[256];
    reader.ReadPStr(name, 2);
    if (const MgErr err = reader.Status()) return err;
    m_className = NameOf(name);
    return kErrNone;
}

void TDUserDefinedTagImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "\ttag user defined class name = '" << DbgFmtPStr(ClassName()) << "'";
    TDTagBaseImp::Dump(prefix);
}

uint32_t TDUserDefinedTagImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    uint32_t result = CompareTagTypes(other, options);
    // The names go into the result before the user data is compared, because CompareUserData looks
    // at the result so far to decide whether to go on.
    if (other.IsUserDefinedTag() && CompareNames(static_cast<const TDUserDefinedTagImp&>(other)))
        result |= kTDDifferent;
    return CompareUserData(other, options, result);
}

int32_t TDUserDefinedTagImp::Compare(const TDImp& other) const {
    const int32_t order = TDTagBaseImp::Compare(other);
    // Order 0 from the base proves that the other descriptor is user-defined too, so the cast is
    // valid.
    return order ? order : CompareNames(static_cast<const TDUserDefinedTagImp&>(other));
}

int32_t TDUserDefinedTagImp::CompareNames(const TDUserDefinedTagImp& other) const {
    // A missing name sorts before a present one (0 - 1 = -1), and two missing names are equal.
    if (!m_className || !other.m_className) return int32_t{!!m_className} - int32_t{!!other.m_className};
    return m_className->OrderNames(*other.m_className);
}

ConstPStr TDUserDefinedTagImp::ClassName() const { return m_className ? m_className->Text() : nullptr; }
void TDUserDefinedTagImp::SetClassName(const TDNameImpPtr& className) {
    ClearHash();
    m_className = className;
}

void RegisterTagFactory() {
    // Static, because the registry keeps just the pointer.
    static TDTagFactory tags;
    RegisterTypeFactory(kTCTag, &tags);
}

const TDImpPtr& GetTagTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeTagTDWithName(0, nullptr); });
}
TDImpPtr MakeTagTDWithName(uint32_t tagType, const char* name) {
    const TDImpPtr type(new (std::nothrow) TDTagImp(tagType));
    // The name must be set before Canonical, since an interned descriptor is shared and may not
    // change afterwards.
    if (type && name && *name) type.SetName(name);
    return type.Canonical();
}
TDImpPtr NewUserDefinedTagTD(ConstPStr className) {
    return TDImpPtr(new (std::nothrow) TDUserDefinedTagImp(NameOf(className)));
}
TDImpPtr MakeUserDefinedTagTD(ConstPStr className) { return NewUserDefinedTagTD(className).Canonical(); }

uint32_t TagType(const TDImpPtr& type) {
    const TDRTagBase tag(type);
    return tag ? tag->TagType() : 0;
}
void SetTagType(const TDImpPtr& type, uint32_t tagType) {
    if (const TDWrite<TDTagBaseImp> tag(type); tag) tag->SetTagType(tagType);
}
const QxVariant* TagUserData(const TDImpPtr& type) {
    const TDRTagBase tag(type);
    return tag ? tag->UserData() : nullptr;
}
MgErr SetTagUserData(const TDImpPtr& type, const QxVariant* data) {
    const TDWrite<TDTagBaseImp> tag(type);
    return tag ? tag->SetUserData(data) : MgErr{kErrBadArg};
}
ConstPStr TagClassName(const TDImpPtr& type) {
    const TDRead<TDUserDefinedTagImp> tag(type);
    return tag ? tag->ClassName() : nullptr;
}
bool HasTagClassName(const TDImpPtr& type) { return TagClassName(type) != nullptr; }
MgErr SetTagClassName(const TDImpPtr& type, ConstPStr name) {
    const TDWrite<TDUserDefinedTagImp> tag(type);
    if (!tag) return kErrBadArg;
    tag->SetClassName(NameOf(name));
    // SetClassName can't report a failure. If text was given but the tag has no name now, the
    // allocation in NameOf failed.
    return name && name[0] && !tag->ClassName() ? kErrNoMemory : kErrNone;
}
MgErr SetTagClassNameC(const TDImpPtr& type, const char* name) {
    uint8_t text[256] = {0};
    // The length byte holds at most 255, so a name of 300 characters is cut to its first 255. A
    // null name leaves the length 0, which removes the class name.
    if (name) text[0] = static_cast<uint8_t>(strnlen(name, 255));
    if (name) std::memcpy(text + 1, name, text[0]);
    return SetTagClassName(type, text);
}

bool TryGetContext(const TDImpPtr& type, uint64_t* context) {
    // Works for any type, not just tags. A null type counts as context 0, and *context stays
    // untouched when the answer is false.
    const uint64_t value = type ? type->GetContext() : 0;
    if (!value || value == UINT64_MAX) return false;
    *context = value;
    return true;
}
