/*
 * Implements the types of numbers: how they are laid out, saved, compared and converted, and how
 * their values are read and written. A table indexed by the plain type code supplies the facts
 * about the basic kinds, so most methods are lookups in it. Enumeration items, units and a byte of
 * flags are optional additions, and the type code shows whether items or units are in effect.
 * Types start out writable, are changed through setters that drop the cached hash, and are then
 * made canonical and shared. The functions of TDImpPtr at the end forward to these classes and
 * give neutral answers for other types.
 */
#include "tdcore/TDNumeric.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "FixedPoint/FXP.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/Numerics.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/LoadValue.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

// The order matters: tests such as "<= kUnsigned" mean integer and ">= kReal" mean floating point,
// complex included.
enum Category : uint8_t { kSigned, kUnsigned, kReal, kComplex };

// Indexed by plain type codes.
constexpr struct NumericKind {
    // Null in row 0, which only fills the place of code 0 so that codes can index the table
    // directly.
    const char* dumpName;
    Category category;
    uint8_t size;            // the size in memory
    uint8_t component;       // the size of the real part of a complex number; for others equal to size
    // Signed and unsigned integers of the same width share a rank, by which CmpTD recognizes pairs
    // such as int32 and uInt32.
    uint8_t rank;            // the rank by width within its category
    // Must stay in step with the item order in GetNumericRepresentationTD: int32 has 3, and item 3
    // is "Long".
    int8_t representation;   // the index in the enumeration "Numeric Representation"
    // Not derived from size: an extended number takes 10 bytes in memory but counts as 128 bits
    // here.
    uint16_t bits;
    uint8_t digits;
    // For example, int32 has 0x13E6, with bits 1, 2, 5 to 9 and 12 set. Bit 9 says that single
    // can't hold each int32 exactly; bit 10 is clear because double can.
    uint16_t loses;          // bit n: a conversion to type n can lose range or precision
} kKinds[15] = {
    {nullptr, kSigned, 0, 0, 0, -1, 0, 0, 0},
    {"int8", kSigned, 1, 1, 0, 5, 8, 3, 0x01E0},
    {"int16", kSigned, 2, 2, 1, 4, 16, 5, 0x01E2},
    {"int32", kSigned, 4, 4, 2, 3, 32, 10, 0x13E6},
    {"int64", kSigned, 8, 8, 3, 12, 64, 20, 0x7FEE},
    {"uInt8", kUnsigned, 1, 1, 0, 8, 8, 3, 0x0002},
    {"uInt16", kUnsigned, 2, 2, 1, 7, 16, 5, 0x0026},
    {"uInt32", kUnsigned, 4, 4, 2, 6, 32, 10, 0x126E},
    {"uInt64", kUnsigned, 8, 8, 3, 13, 64, 20, 0x7EFE},
    {"single", kReal, 4, 4, 0, 2, 32, 6, 0x01FE},
    {"double", kReal, 8, 8, 1, 1, 64, 13, 0x13FE},
    {"float extended", kReal, 10, 10, 2, 0, 128, 13, 0x37FE},
    {"complex single", kComplex, 8, 4, 0, 11, 64, 6, 0x0FFE},
    {"complex double", kComplex, 16, 8, 1, 10, 128, 13, 0x1FFE},
    {"complex extended", kComplex, 20, 10, 2, 9, 256, 13, 0x3FFE},
};

constexpr uint32_t kWithoutNumFlags = 0x08604012;  // records of earlier versions have no byte for flags

// Looks at the low byte only. The range spans the plain codes 1 to 14 and the same codes with 0x10
// added, 17 to 30.
bool IsNumericCode(uint16_t code) { return (code & 255) >= 1 && (code & 255) <= 30; }

// Copies instead of casting the pointer: a long double may be wider than the 10 stored bytes and
// may need a stricter alignment than the data has. Starting from 0 gives the remaining bytes a
// defined value.
long double LoadExtended(const void* data) {  // extended numbers have 10 bytes in memory
    long double value = 0;
    std::memcpy(&value, data, 10);
    return value;
}

// Compares instead of subtracting, since a difference of 32-bit or 64-bit values can overflow.
template <class T>
int32_t Order(T a, T b) {
    return a < b ? -1 : int32_t{a > b};
}

// NaN comes after all numbers, and all NaN are equal.
template <class T>
int32_t OrderFloats(T a, T b) {
    // Comes before Order, for which a NaN would look equal to any number because both comparisons
    // are false. If only a is NaN the result is 1 - 0 = 1, if only b is, -1, and if both are, 0.
    if (std::isnan(a) || std::isnan(b)) return int32_t{std::isnan(a)} - int32_t{std::isnan(b)};
    return Order(a, b);
}

// Converts a value of any number type to an unsigned integer.
template <class T>
T ConvertedTo(uint16_t code, const TDImp& type, const void* data) {
    // The code must name the type T, because ConvertNum writes through an untyped pointer:
    // kTCInt64 goes with int64_t, kTCFloat64 with double.
    T value = 0;
    ConvertNum(PlainNumericCode(type.TypeCode()), data, code, &value);
    return value;
}

// The cast isn't checked, so a caller must already know that the type is a basic number; CmpTD,
// for example, tests the type code first.
const TDBasicNumericImp& Basic(const TDImp& type) { return static_cast<const TDBasicNumericImp&>(type); }

// Makes types of one kind while saved types are read. The same object serves the plain code and,
// where registered, the code with 0x10; ReadBody gets the full code and finds out from it which
// attributes follow.
template <class T>
class NumericFactory final : public TDTypeFactory {
public:
    TDImpPtr Create(TDDataReader& reader, uint16_t typeCode, MgErr* error) override {
        T* type = new (std::nothrow) T;
        const TDImpPtr result(type);
        // A null result, not the error, tells of a lack of memory. After a failed read the result
        // is a type that is only partly filled, so the error has to be looked at as well.
        if (type) *error = type->ReadBody(reader, typeCode);
        return result;
    }
    TDImpPtr Prototype(uint16_t typeCode) override {
        // One set of holders exists for each T. Codes with and without 0x10 lead to the same
        // prototype, which has no items or units.
        static StaticTDR holders[15];
        const uint16_t code = PlainNumericCode(typeCode);
        return holders[code].Get([code] { return MakeNumericTD(code).Canonical(); });
    }
};

}  // namespace

// Tells whether the other type can take over the values of this one without loss, judged by range
// and step for types that aren't floating point and by width for the rest. int8 fits int16, but
// not uInt16, because -128 lies below 0.
bool TDNumericImp::IsCoercibleTo(const TDImp& other) const {
    if (!other.IsNumeric()) return false;
    const auto& theirs = static_cast<const TDNumericImp&>(other);
    if (!IsComplex() && !theirs.IsComplex()) {
        // The step of this type must be at least as coarse as the other's, or values would fall
        // between the other's steps.
        if (!IsFloatingPoint() && !theirs.IsFloatingPoint())
            return RangeMin().Compare(theirs.RangeMin()) >= 0 && RangeMax().Compare(theirs.RangeMax()) <= 0 &&
                   RangeDelta().Compare(theirs.RangeDelta()) >= 0;
        // A mix of integer and floating point is refused whatever the widths, even int8 to double.
        if (IsFloatingPoint() != theirs.IsFloatingPoint()) return false;
    }
    return IsComplex() == theirs.IsComplex() && NumBits() <= theirs.NumBits();
}

TD_ACCEPT(TDNumericImp, Numeric)
TD_ACCEPT(TDBasicNumericImp, BasicNumeric)

bool TDNumericImp::SupportsUnits() const { return false; }
// Nothing is stored, yet the result is kErrNone; SupportsUnits is the way to learn whether units
// are kept.
MgErr TDNumericImp::SetUnits(const TDUnitsImpPtr&) {
    DbgMsg(kDWarnInternal) << "Units not supported";
    return kErrNone;
}
TDUnitsImpPtr TDNumericImp::GetUnits() const { return {}; }
MgErr TDNumericImp::ClearUnits() { return kErrNone; }
bool TDNumericImp::IsSigned() const { return true; }
int32_t TDNumericImp::IntegerWordLength() const { return IsInteger() ? static_cast<int32_t>(NumBits()) : 0; }
uint32_t TDNumericImp::ComponentBits() const { return NumBits(); }

// Bit 1 of the mask selects the name and flag 3, bit 2 the typedef. An attribute that the source
// lacks leaves the one here unchanged. The result tells whether either bit was asked for, not
// whether anything was copied.
bool TDNumericImp::CopyAttributesFrom(const TDImpPtr& source, uint32_t mask) {
    if (!source.IsNumeric()) return false;
    if (mask & 1) {
        if (source.HasName()) SetNameAttr(source.WritableName());
        if (source.GetFlag3()) SetFlags(Flags() | kTDFlag3);
    }
    if ((mask & 2) && source.HasTypedef()) SetTypedefAttr(source.GetTypedef());
    return mask & 3;
}

// Defaults for kinds without these abilities. A false from ConvertTo matters: callers then try
// ConvertFrom on the other type.
bool TDNumericImp::AdaptToValue(const IFixedPointLimits*, const TDImpPtr&, const void*) { return false; }
bool TDNumericImp::ConvertTo(const void*, const TDImpPtr&, void*, uint32_t) const { return false; }
bool TDNumericImp::ConvertFrom(const TDImpPtr&, const void*, void*, uint32_t) const { return false; }

TDBasicNumericImp::TDBasicNumericImp(uint16_t code) : TDNumericImp(code) { NoteSize(kKinds[code].size); }
TDBasicNumericImp::~TDBasicNumericImp() = default;

// Depends on the codes of uInt8, uInt16 and uInt32 being consecutive. No kind may have both items
// and units, which lets the single bit 0x10 stand for either.
bool TDBasicNumericImp::MayHaveEnum() const { return PlainCode() >= kTCUInt8 && PlainCode() <= kTCUInt32; }
bool TDBasicNumericImp::MayHaveUnits() const { return kKinds[PlainCode()].category >= kReal; }

// The bit 0x10 appears only if the attribute exists and suits the kind: uInt16, code 6, becomes
// 0x16 once it has items. Items set on a double are kept but don't show in the code or in the
// saved body.
uint16_t TDBasicNumericImp::TypeCode() const {
    return (m_enum && MayHaveEnum()) || (m_units && MayHaveUnits()) ? PlainCode() | 0x10 : PlainCode();
}

// Covers the same additions that IsEqual compares. A method that changes one of them must call
// ClearHash, or the type would be looked up under a stale hash.
uint32_t TDBasicNumericImp::ComputeHash() const {
    return TDImp::ComputeHash() + (m_enum ? m_enum->Hash() : 0) + (m_units ? m_units->Hash() : 0) + m_numFlags;
}

bool TDBasicNumericImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDImp::IsEqual(other)) return false;
    const TDBasicNumericImp& theirs = Basic(other);
    // The first test settles identical references without following them; contents are compared
    // only if both exist.
    const auto same = [](const auto& a, const auto& b) { return a.IsSame(b) || (a && b && a->IsEqual(*b)); };
    return same(m_enum, theirs.m_enum) && same(m_units, theirs.m_units) && m_numFlags == theirs.m_numFlags;
}

// Fills a writable copy. Items and units are copied too, so that changing them in the copy doesn't
// alter the type it came from.
void TDBasicNumericImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    auto& copy = static_cast<TDBasicNumericImp&>(target);
    copy.m_enum = CopyEnumAttr(m_enum);
    copy.m_units = CopyUnitsAttr(m_units);
    copy.m_numFlags = m_numFlags;
    // An attribute that is here but not in the copy means that copying it failed. The copy is
    // given up, since it would otherwise pass for a plain number.
    if ((m_enum && !copy.m_enum) || (m_units && !copy.m_units)) AbandonCopy();
}

// The counterpart of MemberCheckOut: fills the copy that will be shared, with interned items and
// units in place of private ones.
void TDBasicNumericImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    auto& copy = static_cast<TDBasicNumericImp&>(target);
    copy.m_enum = InternEnum(m_enum);
    copy.m_units = InternUnits(m_units);
    copy.m_numFlags = m_numFlags;
    if ((m_enum && !copy.m_enum) || (m_units && !copy.m_units)) AbandonCopy();
}

// Saved body: [items of an enumeration] | [units] | u8 flags, since kWithoutNumFlags. The type code tells which parts
// exist.

MgErr TDBasicNumericImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    // The conditions here must match those in WriteTDBody exactly, or the announced size would
    // differ from the bytes written.
    if (m_enum && MayHaveEnum()) m_enum->FlatAttrSize(size, writer.GetVersion());
    if (m_units && MayHaveUnits()) m_units->FlatAttrSize(size, writer.GetVersion());
    if (!VersionShouldMutateToCurrent(writer.GetVersion(), kWithoutNumFlags)) *size += 1;
    return TDImp::FlatTDSize(size, writer, index);
}

MgErr TDBasicNumericImp::WriteTDBody(TDDataWriter& writer) const {
    MgErr err = kErrNone;
    if (m_enum && MayHaveEnum()) err = m_enum->WriteAttr(writer);
    // Skipped after an error, although no kind writes both parts. The flags below are written even
    // then, and the first error is still returned.
    if (m_units && MayHaveUnits() && !err) err = m_units->WriteAttr(writer);
    if (!VersionShouldMutateToCurrent(writer.GetVersion(), kWithoutNumFlags)) writer.WriteUInt8(m_numFlags);
    return err;
}

// Fills a new type from a saved record. The saved code, not the present state, decides whether
// items or units follow, and the order of the parts is that of WriteTDBody.
MgErr TDBasicNumericImp::ReadBody(TDDataReader& reader, uint16_t typeCode) {
    ClearHash();
    if ((typeCode & 0x10) && MayHaveEnum()) {
        m_enum.Assign(new (std::nothrow) TDEnumImp);
        // Returns before the flags are read, because after a failed attribute the reader no longer
        // stands at a known place.
        if (const MgErr err = m_enum ? m_enum->ReadAttr(reader) : MgErr{kErrNoMemory}) return err;
    }
    if ((typeCode & 0x10) && MayHaveUnits()) {
        m_units.Assign(new (std::nothrow) TDUnitsImp);
        if (const MgErr err = m_units ? m_units->ReadAttr(reader) : MgErr{kErrNoMemory}) return err;
    }
    // For a record without the byte, the flags keep the value they had.
    if (!VersionShouldMutateToCurrent(reader.GetVersion(), kWithoutNumFlags)) m_numFlags = reader.ReadUInt8();
    return reader.Status();
}

// With a layout, the platform's figure for the code serves as the size; without one, the size in
// this process does.
uint32_t TDBasicNumericImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return layout ? layout->GetNumericAlignment(PlainCode()) : kKinds[PlainCode()].size;
}

uint32_t TDBasicNumericImp::Alignment(const ITargetPlatformAlignment* layout) const {
    // Complex numbers align like their parts. Their codes lie three above the matching real ones:
    // complex double, 13, leads to double, 10.
    const uint16_t component = kKinds[PlainCode()].category == kComplex ? PlainCode() - 3 : PlainCode();
    const uint32_t size = layout ? layout->GetNumericAlignment(component) : kKinds[component].size;
    // Keeps the lowest set bit, which is the largest power of two that divides the size: 8 stays
    // 8, and 10 gives 2. A size of 0 gives 1, so that no caller divides by zero.
    return size ? size & -size : 1;
}

uint32_t TDBasicNumericImp::ComponentSize() const { return kKinds[PlainCode()].component; }

// Extended numbers may have another width when saved than their 10 bytes in memory, so the byte
// order object is asked. A complex double gives 2 * 8 = 16.
size_t TDBasicNumericImp::FlatDataSize(QXDataWriter& writer, const void*) const {
    const size_t components = kKinds[PlainCode()].category == kComplex ? 2 : 1;
    return components * (ComponentSize() == 10 ? writer.GetEndianizer()->ExtendedSize() : ComponentSize());
}

// Reads count values, or skips them if data is null, and returns the number of saved bytes
// consumed, 0 on failure. The caller's memory must hold count values even if the read fails,
// because it is then cleared.
size_t TDBasicNumericImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const Endianizer* order = reader.GetEndianizer();
    // The parts of a complex number are handled as separate values, since byte order applies to
    // each part and not to the pair.
    const size_t components = kKinds[PlainCode()].category == kComplex ? 2 * count : count, width = ComponentSize();
    const size_t stored = width == 10 ? order->ExtendedSize() : width;
    const uint8_t* bytes = nullptr;
    // The count is checked against the reader before any bytes are requested. A count of 0 also
    // ends up here as false and leads to a result of 0.
    const bool fits = reader.CheckCount(components, stored) && count;
    if (fits && data) bytes = reader.GetBytes(components * stored);
    // Many values can be skipped without taking memory.
    if (fits && !data) reader.ReadBytes(nullptr, components * stored);
    *status = reader.Status();
    if (!data) return fits && !*status ? components * stored : 0;
    // Clears the values so that the caller doesn't go on with uninitialized memory; the status
    // carries the error.
    if (!bytes) {
        std::memset(data, 0, components * width);
        return 0;
    }
    // Extended numbers go one at a time because source and destination advance by different
    // widths, stored and 10 bytes. The other kinds have the same width on both sides and are
    // copied as one run.
    if (width == 10)
        for (size_t i = 0; i < components; i++)
            order->ExtendedIn(bytes + i * stored, static_cast<uint8_t*>(data) + i * 10);
    else
        order->CopyRun(bytes, data, components, width);
    if (m_enum && MayHaveEnum()) {
        // Saved values beyond the items become the last one: with 5 items, last is 4 and a stored
        // 9 turns into 4. The max keeps an empty list from wrapping around below 0, so its values
        // become 0.
        const uint32_t last = std::max(m_enum->NumItems(), 1u) - 1;
        const auto limit = [count, last](auto* values) {
            for (size_t i = 0; i < count; i++)
                if (values[i] > last) values[i] = static_cast<std::remove_reference_t<decltype(*values)>>(last);
        };
        // The width alone picks the integer type, since only the unsigned kinds of 1, 2 and 4
        // bytes have items.
        if (width == 1) limit(static_cast<uint8_t*>(data));
        if (width == 2) limit(static_cast<uint16_t*>(data));
        if (width == 4) limit(static_cast<uint32_t*>(data));
    }
    return components * stored;
}

// Writes count values and returns their saved size, or 0 after an error. Null data stands for
// zeros.
size_t TDBasicNumericImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const Endianizer* order = writer.GetEndianizer();
    const size_t components = kKinds[PlainCode()].category == kComplex ? 2 * count : count, width = ComponentSize();
    const size_t stored = width == 10 ? order->ExtendedSize() : width;
    MgErr err = writer.Status();
    OutputBuf* out = writer.GetOutputBuf();
    // An earlier error keeps anything from being reserved. Without an output buffer there is no
    // room either, but that isn't an error.
    uint8_t* room = err || !out ? nullptr : out->Reserve(components * stored, &err);
    writer.SetStatus(err);
    *status = writer.Status();
    if (*status) return 0;
    // Nothing to write to, so the call only reports how many bytes the values would take.
    if (!room) return components * stored;
    if (!data)
        std::memset(room, 0, components * stored);
    else if (width == 10)
        for (size_t i = 0; i < components; i++)
            order->ExtendedOut(static_cast<const uint8_t*>(data) + i * 10, room + i * stored);
    else
        order->CopyRun(data, room, components, width);
    return components * stored;
}

// Converts a value in one of three ways. A destination without items gets a copy or a numeric
// conversion; one with a different list of items gets the item of the same name; any other
// enumeration gets the number, limited to its items.
MgErr TDBasicNumericImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                             uint32_t options) const {
    if (!destinationType.IsNumeric()) {
        DbgMsg(kDWarn) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%08x", destinationType.TypeCode()) << ", tcSrc="
                       << DbgFmtNum("0x%08x", TypeCode());
        return kErrBadArg;
    }
    const uint16_t code = destinationType.TypeCode();
    if (code < kTCEnumUInt8 || code > kTCEnumUInt32) {
        // Equal codes need no conversion. Otherwise this type tries first and the destination
        // second, so a pair works if either side knows the other.
        if (code == TypeCode())
            CopyValue(source, destination);
        else if (!ConvertTo(source, destinationType, destination, options))
            destinationType.ConvertFrom(TDImpPtr(const_cast<TDBasicNumericImp*>(this)), source, destination, options);
        return kErrNone;
    }

    // A basic number reports an enumeration code only while it has items, so the reference can be
    // followed here without a test.
    const TDEnumImp& items = *Basic(*destinationType).m_enum;
    const uint16_t plain = PlainNumericCode(code);
    if (m_enum && MayHaveEnum() && items.ItemsDiffer(m_enum.Get())) {
        // For another list of items, the value is converted by its name.
        uint32_t value = ConvertedTo<uint32_t>(kTCUInt32, *this, source);
        const uint32_t mine = m_enum->NumItems();
        constexpr uint32_t kOldEvents = 22;  // old lists of event types had 12 to 22 items
        // A number outside the source's own list has no name to look up and becomes 0.
        if (value >= mine) {
            value = 0;
        } else if (mine >= 12 && mine <= kOldEvents && value <= kOldEvents &&
                   !destinationType.CmpTD(GetEventTypeTDR(), kCmpTypedefDone)) {
            // Old event lists are translated by a table of positions instead of by name, and only
            // if the destination is the current event type.
            value = EventTypeItem(value);
        } else {
            // From Red, Green, Blue to Blue, Red, the value 2 becomes 0, because Blue comes first
            // there. Green isn't found and stays 1, as that number still exists in the
            // destination; a number beyond the destination's list becomes 0.
            const int32_t found = items.IndexOf(m_enum->ItemName(value));
            if (found >= 0)
                value = static_cast<uint32_t>(found);
            else if (value >= items.NumItems())
                value = 0;
        }
        ConvertNum(kTCUInt32, &value, plain, destination);
        return kErrNone;
    }
    // Numbers beyond the items become the last item.
    const uint64_t number =
        IsSigned() ? static_cast<uint64_t>(std::max<int64_t>(ConvertedTo<int64_t>(kTCInt64, *this, source), 0))
                   : ConvertedTo<uint64_t>(kTCUInt64, *this, source);
    // Negative numbers have been raised to 0 above; cast directly, they would turn into huge
    // numbers and pick the last item. With 4 items, -2 gives 0 and 9 gives 3. An empty list gives
    // 0.
    const uint32_t count = items.NumItems();
    const auto value = static_cast<uint16_t>(std::min<uint64_t>(number, count ? count - 1 : 0));
    ConvertNum(kTCUInt16, &value, plain, destination);
    return kErrNone;
}

void TDBasicNumericImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << kKinds[PlainCode()].dumpName;
    TDImp::Dump(inner.c_str());
    if (m_enum) m_enum->Dump(inner.c_str());
    if (m_units) m_units->Dump(inner.c_str());
    DbgMsg(kDPrintf) << " numFlags= " << DbgFmtNum("0x%02x", m_numFlags);
}

// Compares this type, as the one that receives values, with the other as their source. The result
// collects bits for the differences, and 0 means that they match.
uint32_t TDBasicNumericImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    const uint16_t code = TypeCode(), theirCode = other.TypeCode();
    if (!IsNumericCode(theirCode)) {
        if ((options & kCmpAsSaved) && (code == kTCUInt32 || code == kTCUInt64) && theirCode == kTCRefnum) return 0;
        // Other number classes know more about themselves than this one does, so the comparison is
        // handed over with the sides exchanged.
        return other.IsNumeric() ? CompareTD(other, *this, options) : uint32_t{kTDDifferent};
    }
    const TDBasicNumericImp& theirs = Basic(other);
    uint32_t result = 0;

    const bool units = m_units && MayHaveUnits(), theirUnits = theirs.m_units && theirs.MayHaveUnits();
    // A polymorphic unit on this side fits whatever units the other side has, so units aren't
    // compared at all.
    if (!(units && (options & kCmpPolymorphicUnitsMatch) && m_units->HasPolymorphicUnit())) {
        if (units && theirUnits) {
            // With units on one side only, the difference counts if that side really lists some
            // and the comparison isn't just about values.
            if (!m_units->IsEqual(*theirs.m_units)) result = kTDUnitsDiffer;
        } else if ((units && m_units->NumUnits()) || (theirUnits && theirs.m_units->NumUnits())) {
            if (!(options & kCmpOfValues)) result = kTDUnitsDiffer;
        }
    }

    const bool isEnum = m_enum && MayHaveEnum(), theirsIsEnum = theirs.m_enum && theirs.MayHaveEnum();
    if (isEnum && theirsIsEnum) {
        // The lists agree but may differ in length. If the source has more items, 5 against 3 for
        // example, its last ones have no place here, which counts as a loss.
        const uint32_t mine = m_enum->NumItems(), count = theirs.m_enum->NumItems();
        if (m_enum->ItemsDiffer(theirs.m_enum.Get()))
            result |= kTDItemsDiffer;
        else if (mine != count)
            result |= kTDConverts | ((options & kCmpTellLosses) && mine < count ? uint32_t{kTDLoses} : 0);
    } else if (isEnum) {
        // A plain number can lie beyond the items of this type, so converting it may lose its
        // value.
        result |= kTDConverts | (options & kCmpTellLosses ? uint32_t{kTDLoses} : 0);
    } else if (theirsIsEnum && !(options & (kCmpAsSaved | kCmpNarrowerIsFine))) {
        result |= kTDConverts;
    }

    // Catches differences in width or in the flag; differences between kinds of equal width, such
    // as uInt32 and single, are left to the steps below.
    if (kKinds[PlainCode()].size != kKinds[theirs.PlainCode()].size || GetNumFlag() != theirs.GetNumFlag())
        result |= kTDConverts;
    if (PlainCode() == theirs.PlainCode()) return result;
    const bool integers = kKinds[PlainCode()].category <= kUnsigned && kKinds[theirs.PlainCode()].category <= kUnsigned;
    // int32 against uInt32 have equal rank and get the milder bit; int32 against int16 or single
    // counts as a conversion.
    result |= integers && kKinds[PlainCode()].rank == kKinds[theirs.PlainCode()].rank ? kTDTypedefsDiffer : kTDConverts;
    // The row is the source's and the bit is this type's. For int16 receiving int32, bit 2 of
    // 0x13E6 is set and a loss is reported; the other way round, bit 3 of 0x01E2 is clear.
    if ((options & kCmpTellLosses) && kKinds[theirs.PlainCode()].loses >> PlainCode() & 1) result |= kTDLoses;
    return result;
}

// Orders two basic numbers by their items and units alone; the other type is cast without a test.
// Presence is compared first, so the contents are compared only if both types have them, and a
// type with items sorts after one without.
int32_t TDBasicNumericImp::Compare(const TDImp& other) const {
    const TDBasicNumericImp& theirs = Basic(other);
    if (HasEnum() != theirs.HasEnum()) return HasEnum() ? 1 : -1;
    if (m_enum)
        if (const int32_t order = m_enum->OrderEnums(*theirs.m_enum)) return order;
    if (HasUnits() != theirs.HasUnits()) return HasUnits() ? 1 : -1;
    return m_units ? m_units->OrderUnits(*theirs.m_units) : 0;
}

bool TDBasicNumericImp::IsInteger() const { return kKinds[PlainCode()].category <= kUnsigned; }
bool TDBasicNumericImp::IsFloatingPoint() const { return kKinds[PlainCode()].category >= kReal; }
bool TDBasicNumericImp::IsComplex() const { return kKinds[PlainCode()].category == kComplex; }
bool TDBasicNumericImp::IsReal() const { return kKinds[PlainCode()].category == kReal; }
bool TDBasicNumericImp::IsSigned() const { return kKinds[PlainCode()].category != kUnsigned; }

// Accepts units on any kind, but TypeCode and the saved form take notice only if MayHaveUnits
// agrees.
MgErr TDBasicNumericImp::SetUnits(const TDUnitsImpPtr& units) {
    ClearHash();
    m_units = units;
    return kErrNone;
}
TDUnitsImpPtr TDBasicNumericImp::GetUnits() const { return m_units; }
MgErr TDBasicNumericImp::ClearUnits() { return SetUnits(TDUnitsImpPtr()); }

void TDBasicNumericImp::SetEnumAttr(const TDEnumImpPtr& enumAttr) {
    ClearHash();
    m_enum = enumAttr;
}

uint32_t TDBasicNumericImp::NumBits() const { return kKinds[PlainCode()].bits; }
uint32_t TDBasicNumericImp::ComponentBits() const { return IsComplex() ? NumBits() / 2 : NumBits(); }
int32_t TDBasicNumericImp::MsbExponent() const { return IsInteger() ? static_cast<int32_t>(NumBits()) - 1 : 0; }

// The least int16 is -2^15 = -32768. Floating-point kinds, complex ones included, count as
// unlimited and give infinity.
double TDBasicNumericImp::MinAsDouble() const {
    if (!IsInteger()) return -std::numeric_limits<double>::infinity();
    return IsSigned() ? -std::ldexp(1.0, static_cast<int>(NumBits()) - 1) : 0;
}
double TDBasicNumericImp::MaxAsDouble() const {
    if (!IsInteger()) return std::numeric_limits<double>::infinity();
    const double beyond = std::ldexp(1.0, static_cast<int>(NumBits()) - (IsSigned() ? 1 : 0));
    // A double can't hold 2^63 - 1 or 2^64 - 1, so for 64 bits the result is the power itself, one
    // more than the greatest value. uInt8 gives 256 - 1 = 255.
    return NumBits() == 64 ? beyond : beyond - 1;
}

// Unlike MinAsDouble and MaxAsDouble, the fixed-point limits are exact for 64-bit integers too.
// The word length and the integer length are equal, which leaves no bits for a fraction.
FXP TDBasicNumericImp::RangeMin() const {
    if (!IsInteger()) return FXP::FromDouble(MinAsDouble());
    const int32_t bits = static_cast<int32_t>(NumBits());
    return IsSigned() ? FXP(0, bits, bits, true).MinOfFormat() : FXP::Zero();
}
FXP TDBasicNumericImp::RangeMax() const {
    if (!IsInteger()) return FXP::FromDouble(MaxAsDouble());
    const int32_t bits = static_cast<int32_t>(NumBits());
    return FXP(0, bits, bits, IsSigned()).MaxOfFormat();
}
// Integers lie 1 apart; 0 says that floating-point numbers have no fixed step.
FXP TDBasicNumericImp::RangeDelta() const { return IsInteger() ? FXP::One() : FXP::Zero(); }

void TDBasicNumericImp::SetZero(void* data) const { std::memset(data, 0, kKinds[PlainCode()].size); }

// Only the sign of the result has a meaning, not its size. The 8-bit and 16-bit kinds may subtract
// because the operands are widened to int first: -128 - 127 = -255 doesn't overflow.
int32_t TDBasicNumericImp::CompareValues(const void* a, const void* b) const {
    switch (PlainCode()) {
        case kTCInt8: return Load<int8_t>(a) - Load<int8_t>(b);
        case kTCInt16: return Load<int16_t>(a) - Load<int16_t>(b);
        case kTCInt32: return Order(Load<int32_t>(a), Load<int32_t>(b));
        case kTCInt64: return Order(Load<int64_t>(a), Load<int64_t>(b));
        case kTCUInt8: return Load<uint8_t>(a) - Load<uint8_t>(b);
        case kTCUInt16: return Load<uint16_t>(a) - Load<uint16_t>(b);
        case kTCUInt32: return Order(Load<uint32_t>(a), Load<uint32_t>(b));
        case kTCUInt64: return Order(Load<uint64_t>(a), Load<uint64_t>(b));
        case kTCFloat32: return OrderFloats(Load<float>(a), Load<float>(b));
        case kTCFloat64: return OrderFloats(Load<double>(a), Load<double>(b));
        case kTCFloatExt: return OrderFloats(LoadExtended(a), LoadExtended(b));
        // Works on bytes, so 0.0 and -0.0 count as different inside complex numbers.
        default: return std::memcmp(a, b, kKinds[PlainCode()].size);  // any fixed order will do for complex numbers
    }
}

// Gives the power of ten of the leading digit: 1234 gives 3, and 0.05 gives -2, as floor rounds
// -1.3 down.
int32_t TDBasicNumericImp::DecimalExponent(const void* data) const {
    if (!data) return 0;
    const double value = ConvertedTo<double>(kTCFloat64, *this, data);
    // Infinity and NaN have no exponent, so a fixed number stands in for it. Zero is sorted out on
    // the next line because its logarithm is infinite.
    if (!std::isfinite(value)) return PlainCode() == kTCFloatExt ? 7 : 3;
    return value == 0 ? 0 : static_cast<int32_t>(std::floor(std::log10(std::fabs(value))));
}

uint32_t TDBasicNumericImp::SignificantDigits() const {
    if (IsInteger() && NumBits() == 64) DbgMsg(kDWarn) << "Not yet supported";
    return kKinds[PlainCode()].digits;
}

// Bit 1 of the mask covers items and units in addition to the name. The base method is called
// first in the result, so that it runs even if items or units were already copied.
bool TDBasicNumericImp::CopyAttributesFrom(const TDImpPtr& source, uint32_t mask) {
    const bool basic = source.IsBasicNumeric() && (mask & 1);
    if (basic) {
        if (source.HasEnum()) SetEnumAttr(source.GetEnum());
        if (source.HasUnits()) SetUnits(source.GetUnits());
    }
    return TDNumericImp::CopyAttributesFrom(source, mask) || basic;
}

// A destination that isn't a basic number has the code 0; nothing is written then, and false lets
// the caller try the other side.
bool TDBasicNumericImp::ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination,
                                  uint32_t) const {
    const uint16_t code = destinationType.BasicNumericCode();
    if (code) ConvertNum(PlainCode(), source, code, destination);
    return code != 0;
}
bool TDBasicNumericImp::ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination, uint32_t) const {
    const uint16_t code = sourceType.BasicNumericCode();
    if (code) ConvertNum(code, source, PlainCode(), destination);
    return code != 0;
}
void TDBasicNumericImp::CopyValue(const void* source, void* destination) const {
    // Source and destination may overlap or be the same place, which memcpy wouldn't allow.
    std::memmove(destination, source, kKinds[PlainCode()].size);
}

// Bit 0 has a meaning for 64-bit integers only. For other kinds the getter says false and the
// setters leave the byte alone, while its remaining bits are kept and saved as they are.
bool TDBasicNumericImp::GetNumFlag() const {
    return (PlainCode() == kTCInt64 || PlainCode() == kTCUInt64) && (m_numFlags & 1);
}
void TDBasicNumericImp::SetNumFlag() {
    ClearHash();
    if (PlainCode() == kTCInt64 || PlainCode() == kTCUInt64) m_numFlags |= 1;
}
void TDBasicNumericImp::ClearNumFlag() {
    ClearHash();
    if (PlainCode() == kTCInt64 || PlainCode() == kTCUInt64) m_numFlags &= ~1;
}

// The kinds.

#define TD_NUMERIC_CLASS(name, code)                                                              \
    TDImpPtr TD##name##Imp::MakeNew() const { return TDImpPtr(new (std::nothrow) TD##name##Imp); } \
    TD_ACCEPT(TD##name##Imp, name)                                                                \
    const TDImpPtr& Get##name##TDR() {                                                            \
        static StaticTDR holder;                                                                  \
        return holder.Get([] { return MakeNumericTD(code).Canonical(); });                        \
    }
// Defines the small methods of each listed kind and its shared type. The shared type is made on
// the first call and interned, so it must not be changed; MakeNew gives a fresh one.
TD_NUMERIC_KINDS(TD_NUMERIC_CLASS)
#undef TD_NUMERIC_CLASS

void RegisterNumericFactories() {
// The factories are static because the registry receives their addresses and uses them after this
// function has returned. The second registration, with 0x10, is for the kinds that can have items
// or units, so signed integers and uInt64 are left out.
#define TD_NUMERIC_FACTORY(name, code)                                    \
    static NumericFactory<TD##name##Imp> factory##name;                   \
    RegisterTypeFactory(code, &factory##name);                            \
    if (code >= kTCUInt8 && code != kTCUInt64) RegisterTypeFactory(code | 0x10, &factory##name);
    TD_NUMERIC_KINDS(TD_NUMERIC_FACTORY)
#undef TD_NUMERIC_FACTORY
}

// Returns a new writable type, or null if memory runs out or the code isn't a plain one. Callers
// that may hold a code with 0x10 strip it first. An empty name counts as no name.
TDImpPtr MakeNumericTD(uint16_t typeCode, const char* name) {
    TDImpPtr type;
    switch (typeCode) {
#define TD_NUMERIC_NEW(kind, code) \
    case code: type.Assign(new (std::nothrow) TD##kind##Imp); break;
        TD_NUMERIC_KINDS(TD_NUMERIC_NEW)
#undef TD_NUMERIC_NEW
    }
    if (type && name && *name) type.SetName(name);
    return type;
}

// Takes a plain or an enumeration code. The bit 0x10 is removed here and comes back through
// TypeCode once the items are set.
TDImpPtr MakeEnumTD(uint16_t typeCode, const TDEnumImpPtr& items, const char* name) {
    const TDImpPtr type = MakeNumericTD(PlainNumericCode(typeCode), name);
    if (type) type.SetEnum(items);
    return type;
}

const TDImpPtr& GetEventTypeTDR() {
    // The position is the value of an event, "Null" being 0 and "Timeout" 1, so an item inserted
    // in the middle would shift the numbers of those after it.
    static constexpr const char* kEvents[] = {
        "Null", "Timeout", "App Instance Close", "App Instance Close?", "Cell Edit", "Cell Edit?", "Cursor Grab",
        "Cursor Grab?", "Cursor Move", "Cursor Release", "Data Change", "Direction Change", "Display State Change",
        "Drag Ended", "Drag Enter", "Drag Leave", "Drag Over", "Drag Source Update", "Drag Starting", "Drag Starting?",
        "Drop", "Exec State Change", "Key Down", "Key Down?", "Key Repeat", "Key Repeat?", "Key Up",
        "Listbox Double Click", "Menu Activation?", "Menu Selection (App)", "Menu Selection? (App)",
        "Menu Selection (User)", "Mouse Down", "Mouse Down?", "Mouse Enter", "Mouse Leave", "Mouse Move", "Mouse Up",
        "ZD Security User Change (App)", "Pane Size", "Panel Close", "Panel Close?", "Panel Resize",
        "Plot Attribute Change", "Scale Range Change", "Shortcut Menu Activation?", "Shortcut Menu Selection (App)",
        "Shortcut Menu Selection? (App)", "Shortcut Menu Selection (User)", "Tree Double Click", "Tree Drag",
        "Tree Drag?", "Tree Drop", "Tree Drop?", "Tree Item Close", "Tree Item Close?", "Tree Item Open",
        "Tree Item Open?", "Value Change",
    };
    static StaticTDR holder;
    return holder.Get([] {
        TDWEnum items{TDEnumImpPtr(new TDEnumImp)};
        for (const char* event : kEvents) items << event;
        return MakeEnumTD(kTCUInt32, items.Get(), "Event Type").Canonical();
    });
}

// The item positions are the numbers that the table and NumericRepresentation use, the last one,
// 14, being fixed point.
TDImpPtr GetNumericRepresentationTD() {
    TDWEnum items{TDEnumImpPtr(new TDEnumImp)};
    for (const char* item : {"Extended Precision", "Double Precision", "Single Precision", "Long", "Word", "Byte",
                             "Unsigned Long", "Unsigned Word", "Unsigned Byte", "Complex Extended", "Complex Double",
                             "Complex Single", "Quad", "Unsigned Quad", "Fixed-Point"})
        items << item;
    return MakeEnumTD(kTCUInt32, items.Get(), "Numeric Representation").Canonical();
}

// An enumeration answers with its integer kind, so one based on uInt16 gives 7. Types without a
// representation give -1.
int32_t NumericRepresentation(const TDImpPtr& type) {
    if (type.TypeCode() == kTCFixedPoint) return 14;
    return type.IsBasicNumeric() ? kKinds[PlainNumericCode(type.TypeCode())].representation : -1;
}

// The number starts as an int32 and is converted, so the output may be any number type that either
// side can convert to. If the type is null or a warning is issued, the output stays untouched.
void WriteNumericRepresentation(const TDImpPtr& type, const TDImpPtr& outType, void* outData) {
    if (!type) return;
    const int32_t representation = NumericRepresentation(type);
    if (!outType.IsNumeric())
        DbgMsg(kDWarn) << "Output of numeric representation must be a numeric";
    else if (representation < 0)
        DbgMsg(kDWarn) << "Invalid numeric representation";
    else
        GetInt32TDR().ConvertTo(&representation, outType, outData) ||
            outType.ConvertFrom(GetInt32TDR(), &representation, outData);
}

// Makes a writable type of another kind with the name and typedef of the source. Items and units
// move along only if the new code has a place for them: kTCEnumUInt16 keeps the items of an
// enumeration, plain uInt16 drops them.
TDImpPtr MakeNumericTDWithCode(const TDImpPtr& source, uint16_t typeCode) {
    const TDImpPtr type = MakeNumericTD(PlainNumericCode(typeCode));
    if (!type) return {};
    type.SetNameAttr(source.WritableName());
    type.SetTypedefAttr(source.GetTypedef());
    if (typeCode >= kTCEnumUInt8 && typeCode <= kTCEnumUInt32 && source.HasEnum()) type.SetEnum(source.GetEnum());
    if (typeCode >= kTCUnitFloat32 && typeCode <= kTCUnitComplexExt && source.HasUnits())
        type.SetUnits(source.GetUnits());
    return type;
}

TDImpPtr NumericTDWithCode(const TDImpPtr& source, uint16_t typeCode) {
    return IsNumericCode(typeCode) ? MakeNumericTDWithCode(source, typeCode).Canonical() : TDImpPtr();
}

// Functions on references to numbers.

namespace {
const TDNumericImp* Number(const TDImpPtr& type) {
    return type.IsNumeric() ? static_cast<const TDNumericImp*>(type.Get()) : nullptr;
}
// Refuses interned types, because a change would reach whoever shares them and would no longer fit
// the hash they are stored under.
TDBasicNumericImp* WritableBasic(const TDImpPtr& type) {
    return type.IsBasicNumeric() && !type.IsInterned() ? static_cast<TDBasicNumericImp*>(type.Get()) : nullptr;
}
}  // namespace

// Forwards a question to the number type, or gives the neutral answer if the reference isn't to a
// number, so callers needn't test first.
#define TD_ASK(result, name, otherwise)                         \
    result TDImpPtr::name() const {                             \
        const TDNumericImp* number = Number(*this);             \
        return number ? number->name() : otherwise;             \
    }
TD_ASK(bool, IsReal, false)
TD_ASK(bool, IsSigned, false)
TD_ASK(uint32_t, NumBits, 0)
TD_ASK(int32_t, IntegerWordLength, 0)
TD_ASK(FXP, RangeMin, FXP())
TD_ASK(FXP, RangeMax, FXP())
TD_ASK(FXP, RangeDelta, FXP())
TD_ASK(int32_t, LsbExponent, 0)
TD_ASK(int32_t, MsbExponent, 0)
TD_ASK(uint32_t, SignificantDigits, 0)
#undef TD_ASK

void TDImpPtr::GetRange(double* least, double* most) const {
    const TDNumericImp* number = Number(*this);
    *least = number ? number->MinAsDouble() : 0;
    *most = number ? number->MaxAsDouble() : 0;
}
void TDImpPtr::SetZero(void* data) const {
    if (const TDNumericImp* number = Number(*this)) number->SetZero(data);
}
bool TDImpPtr::ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination,
                         uint32_t options) const {
    const TDNumericImp* number = Number(*this);
    return number && destinationType && number->ConvertTo(source, destinationType, destination, options);
}
// The roles are turned round compared with ConvertTo: this type is the destination here.
bool TDImpPtr::ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination, uint32_t options) const {
    const TDNumericImp* number = Number(*this);
    return number && sourceType && number->ConvertFrom(sourceType, source, destination, options);
}
int32_t TDImpPtr::CompareValues(const void* a, const void* b) const {
    const TDNumericImp* number = Number(*this);
    return number ? number->CompareValues(a, b) : 0;
}
int32_t TDImpPtr::DecimalExponent(const void* data) const {
    const TDNumericImp* number = Number(*this);
    return number ? number->DecimalExponent(data) : 0;
}

TDUnitsImpPtr TDImpPtr::GetUnits() const {
    const TDNumericImp* number = Number(*this);
    const TDUnitsImpPtr units = number ? number->GetUnits() : TDUnitsImpPtr();
    // Without units the caller gets a new empty object, so it can use the result without testing
    // for null. Changing that object doesn't change the type; HasUnits tells whether there are
    // real ones.
    return units ? units : TDUnitsImpPtr(new TDUnitsImp);
}
// Fails for interned types as well as for types that aren't numbers. The type has to be given its
// units before it is made canonical.
MgErr TDImpPtr::SetUnits(const TDUnitsImpPtr& units) const {
    return Number(*this) && !m_object->IsInterned() ? static_cast<TDNumericImp*>(m_object)->SetUnits(units)
                                                    : MgErr{kErrGeneric};
}
MgErr TDImpPtr::ClearUnits() const { return SetUnits(TDUnitsImpPtr()); }

// As with GetUnits, a type without items yields a new empty list that isn't connected to it.
TDEnumImpPtr TDImpPtr::GetEnum() const {
    const TDEnumImpPtr items = IsBasicNumeric() ? Basic(*m_object).EnumAttr() : TDEnumImpPtr();
    return items ? items : TDEnumImpPtr(new TDEnumImp);
}
TDEnumImpPtr TDImpPtr::GetCanonicalEnum() const { return InternEnum(GetEnum()); }
MgErr TDImpPtr::SetEnum(const TDEnumImpPtr& enumAttr) const {
    TDBasicNumericImp* number = WritableBasic(*this);
    if (!number) return kErrGeneric;
    number->SetEnumAttr(enumAttr);
    return kErrNone;
}
// Without items, TypeCode falls back to the plain code, from 0x16 to 6 for example.
MgErr TDImpPtr::ClearEnum() const { return SetEnum(TDEnumImpPtr()); }
