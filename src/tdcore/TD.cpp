// The common behaviour of all type descriptors. Kinds override functions where they differ.
#include "tdcore/TDImp.h"

#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDUtility.h"

namespace {

// The size of a scalar value, by the low four bits of its type code.
constexpr uint8_t kScalarSize[16] = {0, 1, 2, 4, 8, 1, 2, 4, 8, 4, 8, 10, 8, 16, 20, 0};

uint32_t MaxAlignment(const ITargetPlatformAlignment* layout) {
    return layout ? layout->GetMaxDataAlignment() : gTDSwitches.defaultMaxAlignment;
}

// With offset 13 and multiple 8, 20 & -8 gives 16; with multiple 10, 22 / 10 * 10 gives 20. The
// multiple must not be 0, and AlignOffset passes only 2 or more.
uint32_t RoundUp(uint32_t offset, uint32_t multiple) {
    const uint32_t up = offset + multiple - 1;
    // The multiple nearly always is a power of two.
    return multiple & (multiple - 1) ? up / multiple * multiple : up & -multiple;
}

}  // namespace

TDImp::TDImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr, uint16_t plainCode)
    : m_name(name), m_typedef(typedefAttr), m_plainCode(plainCode) {}
TDImp::TDImp() = default;
TDImp::TDImp(uint16_t plainCode) : m_plainCode(plainCode) {}
TDImp::~TDImp() = default;

uint32_t TDImp::Hash() const {
    uint32_t hash;
    return IsInterned() && HasValidHash(&hash) ? hash : CacheHash(ComputeHash());
}

// The interned bit is left out, as in IsEqual, so a writable type and its interned twin have the
// same hash. The square of a signed 16-bit code is at most 2 to the 30th, which fits an int32_t.
uint32_t TDImp::ComputeHash() const {
    const int32_t code = static_cast<int16_t>(TypeCode());
    return (m_flags & ~kTDInterned) + (m_name ? m_name->Hash() : 0) + (m_typedef ? m_typedef->Hash() : 0) +
           static_cast<uint32_t>(code * code);
}

// Compares only what all kinds share, so a kind with elements has to add its own test. A name or
// typedef on one side only makes the types unequal.
bool TDImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!MayEqual(other) || TypeCode() != other.TypeCode() || (m_flags ^ other.m_flags) & ~kTDInterned) return false;
    const auto same = [](const auto& a, const auto& b) { return a.IsSame(b) || (a && b && a->IsEqual(*b)); };
    return same(m_name, other.m_name) && same(m_typedef, other.m_typedef);
}

void TDImp::MemberCheckOut(TDImp& target) const {
    target.ClearHash();
    target.m_flags = m_flags & ~kTDInterned;
    target.m_name = CopyNameAttr(m_name);
    target.m_typedef = CopyTypedefAttr(m_typedef);
    // If the source has a name or typedef and the target got none, the copy failed; throwing keeps
    // a type that lost its name from being used.
    if (!m_name != !target.m_name || !m_typedef != !target.m_typedef) AbandonCopy();
}

void TDImp::MemberCheckIn(TDImp& target) const {
    target.ClearHash();
    target.m_flags = m_flags | kTDInterned;
    target.m_name = InternName(m_name);
    target.m_typedef = InternTypedef(m_typedef);
    if (!m_name != !target.m_name || !m_typedef != !target.m_typedef) AbandonCopy();
}

void TDImp::AbandonCopy() {
    throw std::bad_alloc();
}

// The interned bit is kept from m_flags and masked out of the argument, so it can't be changed
// here. The cached hash is dropped because flags, name and typedef all go into it; the next two
// setters follow the same rule.
void TDImp::SetFlags(uint32_t flags) {
    ClearHash();
    m_flags = (m_flags & kTDInterned) | (flags & ~kTDInterned);
}

void TDImp::SetNameAttr(const TDNameImpPtr& name) {
    ClearHash();
    m_name = name;
}

void TDImp::SetTypedefAttr(const TDTypedefImpPtr& typedefAttr) {
    ClearHash();
    m_typedef = typedefAttr;
}

// Answers whether the flag was set before the call. Function types are left alone and answer
// false, even to a query.
bool TDImp::EphemeralizeTD(bool queryOnly) {
    const bool before = m_flags & kTDEphemeral;
    if (TypeCode() == kTCFunction) {
        DbgMsg(kDWarn) << "EphemeralizeTD on functionCode?";
        return false;
    }
    if (!queryOnly) SetFlags(m_flags | kTDEphemeral);
    return before;
}

// Here the query comes before the check for functions, so for them it answers the flag as it is,
// while a change is refused with false.
bool TDImp::UnEphemeralizeTD(bool queryOnly) {
    const bool before = m_flags & kTDEphemeral;
    if (queryOnly) return before;
    if (TypeCode() == kTCFunction) return false;
    SetFlags(m_flags & ~kTDEphemeral);
    return before;
}

size_t TDImp::ResolveEltIndices(TDBodyCursor&) const {
    return 0;
}

uint32_t TDImp::VerifyData(const void*) const {
    return 0;
}
uint32_t TDImp::Alignment(const ITargetPlatformAlignment* layout) const {
    return DataSize(layout);
}

// The smaller of the type's own alignment and the maximum counts: from offset 5, an alignment of 4
// leads to 8, and so does one of 16 with a maximum of 8. A maximum below 2 packs values without
// gaps.
uint32_t TDImp::AlignOffset(uint32_t offset, const ITargetPlatformAlignment* layout) const {
    const uint32_t most = MaxAlignment(layout);
    if (most < 2) return offset;
    const uint32_t own = Alignment(layout);
    if (own > most) return RoundUp(offset, most);
    return own < 2 ? offset : RoundUp(offset, own);
}

bool TDImp::IsValid() const {
    return true;
}

MgErr TDImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    if (!initialised && clear) std::memset(data, 0, DataSize(nullptr));
    return kErrNone;
}

int64_t TDImp::DeflateData(void*, void*, bool, HandleAllocationInterface*) const {
    return 0;
}
uint32_t TDImp::ShapeCode(uint32_t) const {
    return 0;
}
int64_t TDImp::ShrinkData(void*, void*, bool, HandleAllocationInterface*) const {
    return 0;
}
size_t TDImp::FlatDataSize(QXDataWriter&, const void*) const {
    return DataSize(nullptr);
}
bool TDImp::IsFixedSize() const {
    return false;
}

size_t TDImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    // A refused count becomes 0 bytes before the product is formed. The answer is the number of
    // bytes asked for, so only *status tells whether they arrived.
    const size_t size = DataSize(nullptr), bytes = reader.CheckCount(count, size) ? count * size : 0;
    reader.ReadBytes(data, bytes);
    *status = reader.Status();
    return bytes;
}

size_t TDImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    size_t written = 0;
    if (data) {
        written = writer.WriteBytes(data, DataSize(nullptr) * count);
    } else {
        static constexpr uint8_t kZeros[64] = {};
        // Null data stand for zeros, written in pieces of up to 64 bytes: 150 bytes go as 64, 64
        // and 22. A failed writer ends the loop.
        for (size_t left = DataSize(nullptr) * count; left && !writer.Status();) {
            const size_t step = left < sizeof kZeros ? left : sizeof kZeros;
            written += writer.WriteBytes(kZeros, step);
            left -= step;
        }
    }
    *status = writer.Status();
    return written;
}

MgErr TDImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    const uint16_t code = TypeCode();
    if (code < 1 || code > 30) {
        DbgMsg(kDWarn) << "CopyData bad type=" << DbgFmtNum("0x%08x", code);
        return kErrBadArg;
    }
    // The low four bits choose the size, so codes 3 and 19 both copy 4 bytes. With memmove the two
    // places may overlap.
    std::memmove(destination, source, kScalarSize[code & 15]);
    return kErrNone;
}

bool TDImp::CopyDataConvertAsDestination(const TDImpPtr&, const void*, void*, uint32_t, MgErr*) const {
    return false;
}
MgErr TDImp::CopyDataConvertCore(const TDImpPtr&, const void*, void*, uint32_t) const {
    return kErrNone;
}

MgErr TDImp::ResetToDefaultData(void* data) const {
    std::memset(data, 0, DataSize(nullptr));
    return kErrNone;
}

uint32_t TDImp::RefineCmpResult(uint32_t result, const void*, const TDImpPtr&, TDImpPtr*) const {
    return result;
}
bool TDImp::ConvertBooleanKind(TDImpPtr*, bool) {
    return false;
}

TD_ACCEPT(TDImp, TD)

void TDImp::Dump(const char* prefix) const {
    if (m_name) m_name->Dump(prefix);
    if (m_typedef) m_typedef->Dump(prefix);
    DbgMsg(kDPrintf) << prefix << "attributes = " << static_cast<int32_t>(m_flags);
}

uint32_t TDImp::CmpTD(const TDImp& other, uint32_t, uint32_t) const {
    return TypeCode() == other.TypeCode() ? 0 : uint32_t{kTDDifferent};
}
bool TDImp::CmpTDOverride(const TDImp&, uint32_t, uint32_t*) const {
    return false;
}
int32_t TDImp::Compare(const TDImp&) const {
    return 0;
}
bool TDImp::IsCoercibleTo(const TDImp& other) const {
    return TypeCode() == other.TypeCode();
}

bool TDImp::VisitSelf(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement,
                      int32_t* result) {
    // 0 leads on to the elements, unless there is a replacement or descend refuses; -1 leaves them
    // out but counts as 0 for the caller; other answers are passed on in result.
    const int32_t answer = visit(*this, argument, replacement);
    *result = answer == -1 ? 0 : answer;
    return answer == 0 && !*replacement && descend(*this, argument);
}

int32_t TDImp::VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement) {
    int32_t result;
    VisitSelf(visit, argument, descend, replacement, &result);
    return result;
}

uint64_t TDImp::GetContext() const {
    return 0;
}
void TDImp::SetContext(uint64_t) {
    ClearHash();
}
void TDImp::SetGeneric(bool on) {
    SetFlags(on ? m_flags | kTDGeneric : m_flags & ~kTDGeneric);
}
bool TDImp::HasContext() const {
    return false;
}

// Answers a set of difference bits, 0 if the types match under the options. When type definitions
// have to be judged, the function calls itself once more with kCmpTypedefDone to compare the
// contents; that option keeps it from doing so again.
uint32_t CompareTD(const TDImp& a, const TDImp& b, uint32_t options) {
    uint32_t bits = 0;
    bool aTypedef = static_cast<bool>(a.TypedefAttr()), bTypedef = static_cast<bool>(b.TypedefAttr());
    bool aName = static_cast<bool>(a.NameAttr()), bName = static_cast<bool>(b.NameAttr());
    // Within a type definition, the label belongs to the definition and doesn't count.
    if ((options & kCmpTypedefDone) && !(options & kCmpIgnoreTypedefs)) {
        if (aTypedef) aName = false;
        if (bTypedef) bName = false;
    }
    if (options & kCmpIgnoreTypedefs) aTypedef = bTypedef = false;

    if ((options & kCmpNames) && (aName != bName || (aName && a.NameAttr()->CompareNames(*b.NameAttr()))))
        bits |= kTDNamesDiffer;
    // Comes after the check of the labels, so a pass without kCmpNames doesn't count those of this
    // level, but CmpTD gets the option for what lies below.
    if (options & kCmpNamesBelow) options |= kCmpNames;

    if (options & kCmpTypedefDone) {
        // Taken off again because CmpTD gets these options, and the type definitions of elements
        // still have to be compared.
        options &= ~kCmpTypedefDone;
    } else if ((options & kCmpTypedefAloneIsFine) && !(options & kCmpTypedefIsDifferent)) {
        // A type definition on one side only is no difference here; the contents decide.
        if (aTypedef != bTypedef) return bits | CompareTD(a, b, options | kCmpTypedefDone);
    } else if (aTypedef || bTypedef) {
        const uint32_t difference = options & kCmpTypedefIsDifferent ? uint32_t{kTDDifferent}
                                    : options & kCmpTypedefIs0x20    ? 0x20
                                                                     : uint32_t{kTDTypedefsDiffer};
        if (aTypedef != bTypedef || a.TypedefAttr()->CompareTypedefs(*b.TypedefAttr(), options)) bits |= difference;
        return bits | CompareTD(a, b, options | kCmpTypedefDone);
    }

    // The kind of b may settle the result alone; then the flags and CmpTD are skipped.
    if (b.CmpTDOverride(a, options, &bits)) return bits;
    if (options & kCmpFlags) {
        // Being interned doesn't count, nor does kTDEphemeral here when both types have
        // kTDBooleanFlag. A label on one side only does count, even without kCmpNames.
        uint32_t ignored = kTDInterned;
        if (a.Flags() & b.Flags() & kTDBooleanFlag) ignored |= kTDEphemeral;
        if ((a.Flags() ^ b.Flags()) & ~ignored || a.TypeCode() != b.TypeCode() || aName != bName) bits |= kTDDifferent;
    }
    if ((options & kCmpGeneric) && (a.Flags() ^ b.Flags()) & kTDGeneric) bits |= kTDDifferent;
    if ((options & kCmpEphemeral) && (a.Flags() ^ b.Flags()) & kTDEphemeral) bits |= kTDDifferent;
    return bits | a.CmpTD(b, options, bits);
}

// Whether the order of types depends on their names and those of their elements.
static thread_local bool t_namesCount = true;

// Orders by type code, label, type definition and then the kind's own rule; a type without a label
// or definition comes before one that has it. Codes are signed, so 0x8001 counts as -32767 and
// comes before 1.
int32_t CompareTDOrder(const TDImp& a, const TDImp& b) {
    if (&a == &b) return 0;
    if (const int32_t order = static_cast<int16_t>(a.TypeCode()) - static_cast<int16_t>(b.TypeCode())) return order;
    if (t_namesCount) {
        if (!a.NameAttr() != !b.NameAttr()) return a.NameAttr() ? 1 : -1;
        if (a.NameAttr())
            if (const int32_t order = a.NameAttr()->OrderNames(*b.NameAttr())) return order;
    }
    if (!a.TypedefAttr() != !b.TypedefAttr()) return a.TypedefAttr() ? 1 : -1;
    if (a.TypedefAttr())
        if (const int32_t order = a.TypedefAttr()->OrderTypedefs(*b.TypedefAttr())) return order;
    return a.Compare(b);
}

// The first pass ignores labels, those of elements included, since CompareTDOrder reads the flag
// whenever it is called on this thread. Labels decide only between types that are otherwise the
// same.
int32_t CompareTDOrderNamesLast(const TDImp& a, const TDImp& b) {
    t_namesCount = false;
    const int32_t order = CompareTDOrder(a, b);
    t_namesCount = true;
    return order ? order : CompareTDOrder(a, b);
}
