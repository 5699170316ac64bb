/*
 * Implements the ids that hold a kind alone, a session class with an optional tag type, or an
 * element type, and builds them for callers. Saving takes two passes: FlattenReferencedTypes gives
 * the writer the record of the held type, and then FlattenOMId writes the kind, the texts and the
 * index of that record. FlatOMIdSize has to follow the same version rules as FlattenOMId. Setters
 * and readers clear the hash and are meant for private ids; the MakeCanonical functions build such
 * an id and exchange it for the interned one. RegisterBasicOMIdFactories ties kinds to classes and
 * must run before these ids are read.
 */
#include "tdcore/TDOMIdKinds.h"

#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUtility.h"

namespace {

constexpr uint32_t kPadding = 2;  // texts are padded to this multiple

// Whether saved bodies of that version contain a tag type.
bool HasTagField(uint32_t version) {
    // Two ranges have the field: 0x08208004 to 0x08211FFF, and 0x08502032 onward. Version
    // 0x08212000 lies in the gap, so its bodies lack even the u16 that tells whether a tag
    // follows.
    return version > 0x08208003 && !(version > 0x08211FFF && version < 0x08502032);
}
constexpr uint32_t kFirstWithEveryTag = 0x08604014;  // earlier versions keep only user-defined tags

void WriteText(TDDataWriter& writer, const TDOMIdText& text) {
    uint8_t bytes[256];
    // The length byte can count to 255, so a longer text is cut. A null text is written like an
    // empty one, and ReadText turns both into an empty text.
    bytes[0] = static_cast<uint8_t>(strnlen(text.OrEmpty(), 255));
    std::memcpy(bytes + 1, text.OrEmpty(), bytes[0]);
    writer.WritePStr(bytes, kPadding);
}
// The length byte plus the text, rounded up to even: 3 characters give (3 + 2) & ~1 = 4, and 4
// characters give 6. The limit of 255 must stay the same as in WriteText.
size_t TextSize(const TDOMIdText& text) { return (strnlen(text.OrEmpty(), 255) + 2) & ~size_t{1}; }

MgErr ReadText(TDDataReader& reader, TDOMIdText* text) {
    uint8_t bytes[256];
    reader.ReadPStr(bytes, kPadding);
    // After a failed read the old text stays.
    if (const MgErr err = reader.Status()) return err;
    char chars[256];
    // The length is at most 255, so the text and its closing zero fit. Set measures with strlen,
    // so a zero byte inside the saved text ends it early.
    std::memcpy(chars, bytes + 1, bytes[0]);
    chars[bytes[0]] = 0;
    return text->Set(chars);
}

// Writes a u16 that tells whether a type follows, and its index. The writer must have the type's record.
void WriteHeldTD(TDDataWriter& writer, const TDImpPtr& type) {
    writer.WriteUInt16(type ? 1 : 0);
    if (type) TDImp::WriteEltIndex(*type, writer);
}

// Exchanges a private id for the interned one that equals it. A null id, as after a failed
// allocation, passes through.
TDOMIdImpPtr Shared(const TDOMIdImpPtr& id) { return id ? id->MakeCanonical() : id; }

}  // namespace

MgErr TDOMIdText::Set(const char* text) {
    char* copy = nullptr;
    if (text) {
        const size_t size = std::strlen(text) + 1;
        copy = new (std::nothrow) char[size];
        if (copy) std::memcpy(copy, text, size);
    }
    // The old text is deleted only after the copy is made, so the argument may point into the text
    // that this object holds.
    delete[] m_text;
    m_text = copy;
    return text && !copy ? kErrNoMemory : kErrNone;
}

int32_t TDOMIdText::Compare(const TDOMIdText& other) const {
    // Null against "abc" gives -1, and two nulls give 0. Null and an empty text therefore differ
    // here, and so do ids that contain them.
    if (!m_text || !other.m_text) return int32_t{IsSet()} - int32_t{other.IsSet()};
    return std::strcmp(m_text, other.m_text);
}

uint32_t TDTypedOMIdImp::ComputeHash() const { return TDOMIdImp::ComputeHash() + (m_type ? m_type->Hash() : 0); }

bool TDTypedOMIdImp::IsEqual(const TDOMIdImp& other) const {
    if (this == &other) return true;
    // This must come before the cast below, because it checks that the other id has the same
    // class.
    if (!TDOMIdImp::IsEqual(other)) return false;
    return IsSameTD(m_type, static_cast<const TDTypedOMIdImp&>(other).m_type);
}

uint32_t TDTypedOMIdImp::InvalidateHash(bool deep) {
    return m_type && m_type->UnEphemeralizeTD(deep || m_type->IsInterned());
}
bool TDTypedOMIdImp::IsValid() const { return m_type.IsValid(); }
int32_t TDTypedOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    // The cast relies on the caller: CompareOMIdOrder calls CompareOrder only after it has found
    // both classes equal.
    return m_type.Compare(static_cast<const TDTypedOMIdImp&>(other).m_type);
}

int32_t TDTypedOMIdImp::ForEachHeldType(TDVisitProc visit, void* argument, TDDescendProc descend) {
    if (!m_type) return 0;
    const TDImpPtr type = m_type;  // a copy, since the visitor may change this id
    TDImpPtr other;
    const int32_t result = type->VisitElts(visit, argument, descend, &other);
    // A replacement type goes only into a private id. An interned id keeps its type, because its
    // hash and its place in the dictionary depend on it.
    if (other && !IsCanonical()) SetHeldTD(other);
    // A result of -1 is turned into 0, the same answer as for an id without a type. Other results
    // reach the caller unchanged.
    return result == -1 ? 0 : result;
}

MgErr TDTypedOMIdImp::SetHeldTD(const TDImpPtr& type) {
    ClearHash();
    // Null doesn't remove the type; ClearHeldTD does that. After either error the id still has its
    // earlier type.
    if (!type) return kErrBadArg;
    const TDImpPtr kept = ShareOrCopyTD(type);
    if (!kept) return kErrNoMemory;
    m_type = kept;
    return kErrNone;
}

MgErr TDTypedOMIdImp::FlattenHeldTD(TDDataWriter& writer) const {
    int32_t index;
    // The index is dropped here, since WriteHeldTD has it written later as part of the body.
    return m_type ? m_type.FlattenTD(writer, &index) : MgErr{kErrNone};
}

TDOMIdImpPtr TDTypedOMIdImp::WithHeldTD(TDTypedOMIdImp* copy, bool canonical) const {
    // The pointer takes the new id at once, so the id is freed if copying its type fails below.
    const TDOMIdImpPtr id(copy);
    if (!copy || !m_type) return id;
    copy->m_type = canonical ? m_type.Canonical() : m_type.StrippedCopy();
    return copy->m_type ? id : TDOMIdImpPtr();
}

TD_ACCEPT_ID(TDBasicOMIdImp, BasicOMId)
TD_ACCEPT_ID(TDIOBaseOMIdImp, IOBaseOMId)
TD_ACCEPT_ID(TDIOOMIdImp, IOOMId)
TD_ACCEPT_ID(TDUserDefinedOMIdImp, UserDefinedOMId)
TD_ACCEPT_ID(TDContainerOMIdBaseImp, ContainerOMIdBase)
TD_ACCEPT_ID(TDContainerOMIdImp, ContainerOMId)

TDOMIdImpPtr TDBasicOMIdImp::Copy(bool) const { return TDOMIdImpPtr(new (std::nothrow) TDBasicOMIdImp(Kind())); }

uint32_t TDIOBaseOMIdImp::ComputeHash() const { return TDTypedOMIdImp::ComputeHash() + CStrHash(ClassName()); }

MgErr TDIOBaseOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlatOMIdSize(size, writer)) return err;
    *size += TextSize(m_className);
    // These bytes are the u16 flag, which is present even when the tag itself is left out. A class
    // name of 3 characters without a tag gives 2 + 4 + 2 = 8 bytes.
    if (HasTagField(writer.GetVersion())) *size += 2;
    return WritesTag(writer) ? SizeHeldTD(GetTagTD(), writer, size) : MgErr{kErrNone};
}

bool TDIOBaseOMIdImp::IsEqual(const TDOMIdImp& other) const {
    return this == &other || (TDTypedOMIdImp::IsEqual(other) &&
                              !m_className.Compare(static_cast<const TDIOBaseOMIdImp&>(other).m_className));
}

int32_t TDIOBaseOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    // Names are compared by their bytes, as in IsEqual. "Abc" and "abc" thus make two interned
    // ids, although SameClassName takes them for one class.
    if (const int32_t order = m_className.Compare(static_cast<const TDIOBaseOMIdImp&>(other).m_className)) return order;
    return TDTypedOMIdImp::CompareOrder(other);
}

// The size, the record and the body all depend on this answer. If one of them decided differently,
// the body could refer to a record that the writer doesn't have. For versions before
// kFirstWithEveryTag, both the id and its tag must be user-defined.
bool TDIOBaseOMIdImp::WritesTag(TDDataWriter& writer) const {
    const uint32_t version = writer.GetVersion();
    if (!GetTagTD() || !HasTagField(version)) return false;
    return !VersionShouldMutateToCurrent(version, kFirstWithEveryTag) ||
           (IsUserDefinedOMId() && GetTagTD().IsUserDefinedTag());
}

MgErr TDIOBaseOMIdImp::FlattenReferencedTypes(TDDataWriter& writer) const {
    return WritesTag(writer) ? FlattenHeldTD(writer) : MgErr{kErrNone};
}

MgErr TDIOBaseOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlattenOMId(writer)) return err;
    WriteText(writer, m_className);
    // A tag that this version can't keep becomes a zero flag. Without the flag, a reader would
    // take the next bytes of the body for it.
    if (HasTagField(writer.GetVersion())) WriteHeldTD(writer, WritesTag(writer) ? GetTagTD() : TDImpPtr());
    return writer.Status();
}

MgErr TDIOBaseOMIdImp::UnflattenOMId(TDDataReader& reader) {
    ClearHash();
    // Cleared first, because a body without a tag returns early and must not leave an earlier tag
    // in the id.
    ClearHeldTD();
    if (const MgErr err = ReadText(reader, &m_className)) return err;
    if (!HasTagField(reader.GetVersion()) || !reader.ReadUInt16()) return reader.Status();
    const TDImpPtr tag = reader.ReadEltTD();
    return tag ? SetTagTD(tag) : MgErr{kErrGeneric};
}

void TDIOBaseOMIdImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "class name = '" << ClassName() << "'";
    DbgMsg(kDPrintf) << prefix << "\t}";
    DbgMsg(kDPrintf) << prefix << "tagTD = {";
    DumpHeldTD(GetTagTD(), prefix);
    DbgMsg(kDPrintf) << prefix << "}\t}";
}

MgErr TDIOBaseOMIdImp::SetClassName(const char* name) {
    ClearHash();
    return m_className.Set(name);
}

const QxVariant* TDIOBaseOMIdImp::GetTagTDUserData() const { return TagUserData(GetTagTD()); }

MgErr TDIOBaseOMIdImp::SetTagTDUserData(const QxVariant* data) {
    if (!GetTagTD().IsTag()) {
        DbgMsg(kDWarnInternal) << "Setting TagTD UserData when there is no TagTD!";
        return kErrBadArg;
    }
    const TDImpPtr tag = GetTagTD().StrippedCopy();  // a copy, since the type may be shared
    if (!tag) return kErrNoMemory;
    if (const MgErr err = SetTagUserData(tag, data)) return err;
    // The tag is replaced only now that the copy has its data, so a failure on the way leaves the
    // id with its old tag.
    return SetTagTD(tag);
}

bool TDIOBaseOMIdImp::SameClassName(const TDIOBaseOMIdImp& other) const {
    return !StrCaseCmp(m_className.OrEmpty(), other.m_className.OrEmpty());
}

uint32_t TDIOBaseOMIdImp::CompareTags(const TDIOBaseOMIdImp& other) const {
    const TDImpPtr &mine = GetTagTD(), &theirs = other.GetTagTD();
    if (mine && theirs) return mine.CmpTD(theirs, kCmpTypedefAloneIsFine);
    // At least one tag is missing here. A lone user-defined tag makes the ids different, while
    // another lone tag counts as a match, and so do two missing tags.
    return mine.IsUserDefinedTag() || theirs.IsUserDefinedTag() ? uint32_t{kTDDifferent} : 0;
}

TDOMIdImpPtr TDIOOMIdImp::Copy(bool canonical) const {
    return WithHeldTD(new (std::nothrow) TDIOOMIdImp(Kind(), ClassName()), canonical);
}

// Bits of the mode for comparing sessions.
constexpr uint32_t kModeTags = 1, kModeParents = 2, kModeNamesOnly = 4, kModeNoTypes = 16;
static bool IgnoresTags(uint32_t mode) {
    // Mode 4 ignores tags, but mode 5 compares them, because kModeTags overrides kModeNamesOnly.
    // kModeNoTypes is stronger than both, so mode 21 ignores them again.
    return (mode & kModeNoTypes) || (mode & (kModeTags | kModeNamesOnly)) == kModeNamesOnly;
}

uint32_t TDIOOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    const auto& session = static_cast<const TDIOOMIdImp&>(other);
    if (!SameClassName(session)) return kTDValueDecides;
    return IgnoresTags(mode) ? 0 : CompareTags(session);
}

TDOMIdImpPtr TDUserDefinedOMIdImp::Copy(bool canonical) const {
    return WithHeldTD(new (std::nothrow) TDUserDefinedOMIdImp(Kind(), TypeName(), ClassName()), canonical);
}

uint32_t TDUserDefinedOMIdImp::ComputeHash() const { return TDIOBaseOMIdImp::ComputeHash() + CStrHash(TypeName()); }

MgErr TDUserDefinedOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    const MgErr err = TDIOBaseOMIdImp::FlatOMIdSize(size, writer);
    *size += TextSize(m_typeName);
    return err;
}

bool TDUserDefinedOMIdImp::IsEqual(const TDOMIdImp& other) const {
    return this == &other || (TDIOBaseOMIdImp::IsEqual(other) &&
                              !m_typeName.Compare(static_cast<const TDUserDefinedOMIdImp&>(other).m_typeName));
}

int32_t TDUserDefinedOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    if (const int32_t order = TDIOBaseOMIdImp::CompareOrder(other)) return order;
    return m_typeName.Compare(static_cast<const TDUserDefinedOMIdImp&>(other).m_typeName);
}

MgErr TDUserDefinedOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDIOBaseOMIdImp::FlattenOMId(writer)) return err;
    WriteText(writer, m_typeName);
    return writer.Status();
}

MgErr TDUserDefinedOMIdImp::UnflattenOMId(TDDataReader& reader) {
    // The base part goes first, since the type name stands behind the optional tag.
    if (const MgErr err = TDIOBaseOMIdImp::UnflattenOMId(reader)) return err;
    return ReadText(reader, &m_typeName);
}

void TDUserDefinedOMIdImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "type name = '" << TypeName() << "'";
    TDIOBaseOMIdImp::Dump(prefix);
}

MgErr TDUserDefinedOMIdImp::SetTypeName(const char* name) {
    ClearHash();
    return m_typeName.Set(name);
}

// Compares two classes with different names by their relation in the object manager.
uint32_t TDUserDefinedOMIdImp::CompareClasses(const TDUserDefinedOMIdImp& other, uint32_t mode, uint32_t state) const {
    constexpr uint32_t kRelatedMatch = 1, kAncestorsMatch = 3;
    // In names-only mode OMIdCmp doesn't look up the state and passes 0, so different names are
    // left to the value.
    if ((mode & kModeNamesOnly) || (state != kRelatedMatch && state != kAncestorsMatch)) return kTDValueDecides;
    const TDOMIdImpPtr mine(const_cast<TDUserDefinedOMIdImp*>(this)), theirs(const_cast<TDUserDefinedOMIdImp*>(&other));
    // OMIdCmp calls this only when both names are set, so neither pointer is null. They may still
    // be empty, which gives no class to look up.
    if (!*ClassName() || !*other.ClassName()) return kTDValueDecides;
    const bool serves = RefnumServesAs(mine, theirs);
    if (!serves && !RefnumServesAs(theirs, mine)) return kTDValueDecides;
    // From here on at least one class serves as the other. kRelatedMatch accepts either direction.
    // kAncestorsMatch needs kModeParents and this id serving as the other: mode 2 then gives
    // kTDConverts, but kTDValueDecides if only the other id serves as this one.
    if (state == kRelatedMatch) return 0;
    return (mode & kModeParents) && serves ? kTDConverts : kTDValueDecides;
}

uint32_t TDUserDefinedOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    if (this == &other) return 0;
    const auto& theirs = static_cast<const TDUserDefinedOMIdImp&>(other);
    if (StrCaseCmp(m_typeName.OrEmpty(), theirs.m_typeName.OrEmpty())) return 256;
    uint32_t state = 0;
    if (!(mode & kModeNamesOnly)) {
        state = RefnumInheritance(TDOMIdImpPtr(const_cast<TDUserDefinedOMIdImp*>(this)));
        // With state 0, equal type names are enough, and neither class names nor tags are looked
        // at.
        if (!state) return 0;
    }
    // A missing class name on either side matches any name, so the relation is examined only for
    // two set names that differ.
    const bool differ = HasClassName() && theirs.HasClassName() && !SameClassName(theirs);
    const uint32_t result = differ ? CompareClasses(theirs, mode, state) : 0;
    if (IgnoresTags(mode)) return result;
    // For this type name an unconvertible class result is final. For others, the tag checks below
    // can still replace it.
    if ((result & kTDUnconvertible) && !StrCaseCmp(m_typeName.OrEmpty(), "Variable")) return result;
    if (!GetTagTD() && !theirs.GetTagTD()) return result;
    // Stricter than CompareTags, which lets some lone tags match: here one missing tag is a
    // mismatch whatever the other tag is.
    if (!GetTagTD() || !theirs.GetTagTD()) return 256;
    const uint32_t tags = CompareTags(theirs);
    // A nonzero tag result takes precedence over the result for the classes.
    return tags ? tags : result;
}

MgErr TDContainerOMIdBaseImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlatOMIdSize(size, writer)) return err;
    *size += 2;
    return GetElementTD() ? SizeHeldTD(GetElementTD(), writer, size) : MgErr{kErrNone};
}

MgErr TDContainerOMIdBaseImp::FlattenReferencedTypes(TDDataWriter& writer) const { return FlattenHeldTD(writer); }

MgErr TDContainerOMIdBaseImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlattenOMId(writer)) return err;
    // The index is found only if FlattenReferencedTypes has already given the element's record to
    // this writer.
    WriteHeldTD(writer, GetElementTD());
    return writer.Status();
}

MgErr TDContainerOMIdBaseImp::UnflattenOMId(TDDataReader& reader) {
    ClearHash();
    ClearHeldTD();
    // A zero flag means that there is no element type. The reader's status tells the caller
    // whether the read itself failed.
    if (!reader.ReadUInt16()) return reader.Status();
    const TDImpPtr element = reader.ReadEltTD();
    return element ? SetElementTD(element) : MgErr{kErrGeneric};
}

void TDContainerOMIdBaseImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "element = {";
    DumpHeldTD(GetElementTD(), prefix);
    DbgMsg(kDPrintf) << prefix << "\t}";
}

TDOMIdImpPtr TDContainerOMIdImp::Copy(bool canonical) const {
    return WithHeldTD(new (std::nothrow) TDContainerOMIdImp(Kind()), canonical);
}

uint32_t TDContainerOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t) const {
    const TDImpPtr &mine = GetElementTD(), &theirs = static_cast<const TDContainerOMIdImp&>(other).GetElementTD();
    // A missing element type leaves the decision to the value, even when both ids lack one.
    return mine && theirs ? mine.CmpTD(theirs, kCmpTypedefAloneIsFine) : uint32_t{kTDValueDecides};
}

bool PeekOMIdNames(TDDataReader& reader, uint8_t className[256], uint8_t typeName[256]) {
    // Each text takes at most 256 bytes with its length byte. The other 6 are for the u16 flag and
    // up to 4 bytes of type index.
    constexpr size_t kMost = 2 * 256 + 6;
    MgErr err = kErrNone;
    size_t size = 0;
    const uint8_t* bytes = reader.GetInputBuf()->GetBytes(kMost, &err, &size, true);
    if (!bytes || err) return false;
    // Near the end of the input there may be fewer than kMost bytes, so the second reader is
    // limited to those obtained. A record that is cut short sets its status, and the answer is
    // false with the names possibly incomplete.
    MemInputBuf buffer(bytes, size);
    QXDataReader ahead(&buffer, reader.GetVersion(), 0, reader.GetEndianizer());
    ahead.ReadPStr(className, kPadding);
    // The index is stepped over and not resolved to a type, since only the names are wanted.
    if (HasTagField(reader.GetVersion()) && ahead.ReadUInt16()) ahead.ReadVariableSizeField();
    ahead.ReadPStr(typeName, kPadding);
    return !ahead.Status();
}

namespace {

// Static objects, so they meet the demand of RegisterOMIdFactory that a factory live as long as
// the process.
TDOMIdFactoryOf<TDBasicOMIdImp> gBasic;
TDOMIdFactoryOf<TDIOOMIdImp> gSessions;
TDOMIdFactoryOf<TDUserDefinedOMIdImp> gUserDefined;
TDOMIdFactoryOf<TDContainerOMIdImp> gContainers;

// Both registration and IsOf read this table, so a kind changes its class in one place. Kinds
// without a row, such as kRefnumDotNet, get no factory from it.
constexpr struct {
    TDRefnumKind kind;
    TDOMIdFactory* factory;
} kKinds[] = {
    {kRefnumDataLog, &gContainers},
    {kRefnumNotifier, &gContainers},
    {kRefnumQueue, &gContainers},
    {kRefnumFIFO, &gContainers},
    {kRefnumDataValue, &gContainers},
    {kRefnumUserEvent, &gContainers},
    {kRefnumTevrin, &gSessions},
    {kRefnumVisa, &gSessions},
    {kRefnumCallback, &gSessions},
    {kRefnumUserDefined, &gUserDefined},
    {kRefnumUserDefinedTag, &gUserDefined},
    {kRefnumUserDefinedTagFlatten, &gUserDefined},
    {kRefnumGeneric, &gBasic},
    {kRefnumByteStream, &gBasic},
    {kRefnumKVRFFile, &gBasic},
    {kRefnumDevice, &gBasic},
    {kRefnumOccurrence, &gBasic},
    {kRefnumTCPNetConn, &gBasic},
    {kRefnumMenu, &gBasic},
    {kRefnumKelvast, &gBasic},
    {kRefnumUDPNetConn, &gBasic},
    {kRefnumIrdaNetConn, &gBasic},
    {kRefnumBlueTooth, &gBasic},
    {kRefnumPythonSession, &gBasic},
    {kRefnumTLSNetworkConfig, &gBasic},
    {kRefnumMATLABSession, &gBasic},
    {kRefnumPythonObject, &gBasic},
};

bool IsOf(uint16_t kind, const TDOMIdFactory& factory) {
    for (const auto& row : kKinds)
        if (row.kind == kind) return row.factory == &factory;
    return false;
}

}  // namespace

void RegisterBasicOMIdFactories() {
    for (const auto& row : kKinds) RegisterOMIdFactory(static_cast<int16_t>(row.kind), row.factory);
}

TDOMIdImpPtr MakeCanonicalBasicOMId(uint16_t kind) {
    // A kind from another row group, such as kRefnumVisa, gives null and not a basic id.
    return IsOf(kind, gBasic) ? Shared(gBasic.NewOMId(kind, 0)) : TDOMIdImpPtr();
}
TDOMIdImpPtr MakeCanonicalContainerOMId(uint16_t kind, const TDImpPtr& element) {
    // kRefnumFIFO is refused although its factory is gContainers. NewOMIdOfKind and
    // ConstructEltOMId can still make such ids.
    if (!IsOf(kind, gContainers) || kind == kRefnumFIFO) return {};
    // The temporary id shares the element as given. If no equal id is interned yet, Copy(true)
    // gives the new one a canonical element type.
    return Shared(TDOMIdImpPtr(new (std::nothrow) TDContainerOMIdImp(kind, element)));
}
TDOMIdImpPtr MakeCanonicalIOOMId(uint16_t kind, const char* className) {
    return Shared(TDOMIdImpPtr(new (std::nothrow) TDIOOMIdImp(kind, className)));
}
TDOMIdImpPtr MakeEphemeralUserDefinedOMId(uint16_t kind, const char* typeName, const char* className) {
    return TDOMIdImpPtr(new (std::nothrow) TDUserDefinedOMIdImp(kind, typeName, className));
}
TDOMIdImpPtr TDSetOMIdFromKind(uint16_t kind, const char* typeName, const char* className) {
    return Shared(MakeEphemeralUserDefinedOMId(kind, typeName, className));
}

const char* IOClassName(const TDOMIdImpPtr& id) {
    // The test is IsIOBaseOMId, so user-defined ids answer too. Null can also mean a session
    // without a class name. The text belongs to the id, and is gone once the id dies or its name
    // is set again.
    const TDOMIdRead<TDIOBaseOMIdImp> session(id);
    return session ? session->ClassName() : nullptr;
}
const char* OMIdTypeName(const TDOMIdImpPtr& id) {
    const TDOMIdRead<TDUserDefinedOMIdImp> userDefined(id);
    return userDefined ? userDefined->TypeName() : nullptr;
}
const TDImpPtr& TagTDOf(const TDOMIdImpPtr& id) {
    const TDOMIdRead<TDIOBaseOMIdImp> session(id);
    // The reference points into the id, so it must not outlive it.
    return session ? session->GetTagTD() : GetNullTDR();
}
const TDImpPtr& ElementTDOf(const TDOMIdImpPtr& id) {
    const TDOMIdRead<TDContainerOMIdBaseImp> container(id);
    return container ? container->GetElementTD() : GetNullTDR();
}
