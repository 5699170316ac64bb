/*
 * Handles types from a platform with automation, whose values can be loaded here but not kept. A
 * variant is a pointer slot that stays null: reading passes over the saved contents, and writing
 * puts out an empty variant in the form the version expects. The base class answers for the two
 * interface types, which have no data, so its data methods warn and mostly report errors. Types
 * are made from a saved kind by the registered factory through MakeExtDataTD.
 */
#include "tdcore/TDExtData.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <vector>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDTypeFactory.h"

namespace {

constexpr uint32_t kFirstWithShortForm = 0x13002167;  // from this version on an empty variant has 4 bytes, before it 16

// FlatDataSize, ReadData and WriteData all take the size from here, so that the announced, the
// read and the written form agree for a version.
size_t EmptyVariantSize(uint32_t version) {
    return VersionShouldMutateToCurrent(version, kFirstWithShortForm) ? 16 : 4;
}

// Passes over the contents of a variant, which were made where there is automation:
//
//     u16  type; with the flag 0x2000 an array of it, with 0x4000 a reference to it, which is saved as what it refers
//     to array: u16 dimensions; for each of them 4 unused bytes and u32 elements; then the elements a text is a u32
//     count of characters of 16 bits, and these; a variant within is one like this
void SkipVariantContents(QXDataReader& reader) {
    constexpr uint16_t kArray = 0x2000, kReference = 0x4000, kEmpty = 0, kText = 8, kVariant = 12;
    constexpr uint8_t kSizes[] = {0, 0, 2, 4, 4, 8, 8, 8, 0, 0, 4, 2, 0, 0, 0, 0, 1, 1, 2, 4, 8, 8};  // indexed by type
    const auto skip = [&reader](uint64_t count, size_t size) {
        // The count is checked against the data before the multiplication, so a huge count can't
        // wrap into a small number of bytes. Sizes of 0 need no reading.
        if (size && reader.CheckCount(count, size)) reader.ReadBytes(nullptr, count * size);
    };
    // A list in place of recursion, so that nested data can't exhaust the stack. For an array of 3
    // variants it goes from {1} to {0, 3}, then down to {0, 0}, and both entries are removed,
    // which ends the loop.
    std::vector<uint64_t> left = {1};  // the number of unread variants, for each open array
    for (bool isFirst = true; !left.empty() && !reader.Status(); isFirst = false) {
        // The value is tested before it is decreased. At 0 the decrement wraps around, which
        // doesn't matter because the entry is removed at once.
        if (!left.back()--) {
            left.pop_back();
            continue;
        }
        const uint16_t word = reader.ReadUInt16(), type = word & uint16_t(~(kArray | kReference));
        // An empty variant that stands alone takes 4 bytes: the 2 just read and 2 more. One inside
        // an array has just the type word, so this applies to the first round alone.
        if (isFirst && word == kEmpty) return skip(1, sizeof(uint16_t));
        uint64_t count = 1;
        if (word & kArray) {
            const uint16_t dimensions = reader.ReadUInt16();
            // An array without dimensions has no elements; otherwise the product starts at 1.
            // Dimensions of 3 and 4 take it to 3 and then 12.
            count = dimensions != 0;
            for (uint16_t i = 0; i < dimensions && reader.CheckCount(count, 1); i++) {
                reader.ReadBytes(nullptr, 4);
                // A product that overflows becomes the largest number, so that a check against the
                // bytes left refuses it, where a wrapped one might pass.
                if (__builtin_mul_overflow(count, uint64_t{reader.ReadUInt32()}, &count)) count = SIZE_MAX;
            }
        }
        if (type == kVariant) {
            // This bounds the depth of arrays within arrays, and so the length of the list.
            if (word & kArray && left.size() >= kMostNestedValues) return reader.SetStatus(kErrBadFlattened);
            // A variant has at least its type word of 2 bytes, which limits how many the rest of
            // the data can hold.
            if (reader.CheckCount(count, sizeof(uint16_t))) left.push_back(count);
        } else if (type == kText) {
            if (!reader.CheckCount(count, sizeof(uint32_t))) return;
            // Texts differ in length, so they are passed one at a time; the check before covers
            // just their 4 byte counts, and skip checks the characters of each.
            for (; count && !reader.Status(); count--) skip(reader.ReadUInt32(), sizeof(uint16_t));
        } else if (type < std::size(kSizes)) {
            skip(count, kSizes[type]);
        }
    }
}

}  // namespace

TD_ACCEPT(TDExtDataImp, ExtData)
TD_ACCEPT(TDOleVariantImp, OleVariant)
TD_ACCEPT(TDIDispatchImp, IDispatch)
TD_ACCEPT(TDIUnknownImp, IUnknown)

// The saved body is only the kind.
MgErr TDExtDataImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 2;
    return TDImp::FlatTDSize(size, writer, index);
}
MgErr TDExtDataImp::WriteTDBody(TDDataWriter& writer) const {
    // The factory reads this number first and picks the class by it, which is why ReadTDBody finds
    // nothing left to read.
    writer.WriteUInt16(ExtDataTypeKind());
    return writer.Status();
}

bool TDExtDataImp::IsEqual(const TDImp& other) const {
    return this == &other ||
           (TDImp::IsEqual(other) && ExtDataTypeKind() == static_cast<const TDExtDataImp&>(other).ExtDataTypeKind());
}

uint32_t TDExtDataImp::DataSize(const ITargetPlatformAlignment*) const {
    DbgMsg(kDWarnInternal) << "Why are we getting the data size on an " << (IsIDispatch() ? "IDispatch" : "IUnknown")
                           << " type descriptor?";
    return 0;
}
MgErr TDExtDataImp::InflateDefData(void*, bool, bool, HandleAllocationInterface*) const {
    DbgMsg(kDWarn) << "IUnknown and IDispatch don't have data to inflate.";
    return kErrBadArg;
}
MgErr TDExtDataImp::CopyData(const void*, void*, uint32_t, uint64_t) const {
    DbgMsg(kDWarn) << "IUnknown and IDsipatch don't have data to copy.";
    return kErrBadArg;
}
MgErr TDExtDataImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void*, void*, uint32_t) const {
    // Two variants need no copying, since both slots are null; the destination isn't touched.
    return IsOleVariant() && destinationType.IsOleVariant() ? kErrNone : kErrNotSupported;
}

size_t TDExtDataImp::ReadData(QXDataReader& reader, void*, size_t, MgErr* status) const {
    DbgMsg(kDWarn) << "Unknown ExtDataTypeKind(" << ExtDataTypeKind() << ") in TDExtDataImp::ReadData";
    // The error is set on the reader itself as well, so that callers who pass no status still find
    // it there.
    reader.SetStatus(kErrPastEnd);
    if (status) *status = kErrPastEnd;
    return 0;
}
size_t TDExtDataImp::WriteData(QXDataWriter& writer, const void*, size_t, MgErr* status) const {
    DbgMsg(kDWarn) << "Unknown ExtDataTypeKind(" << ExtDataTypeKind() << ") in TDExtDataImp::WriteData";
    writer.SetStatus(kErrPastEnd);
    if (status) *status = kErrPastEnd;
    return 0;
}

uint32_t TDExtDataImp::CmpTD(const TDImp& other, uint32_t, uint32_t) const {
    if (!other.IsExtData()) return kTDDifferent;
    DbgMsg(kDWarnInternal) << "Can't compare IUnknown or IDispatch types.";
    return 0;
}
int32_t TDExtDataImp::Compare(const TDImp& other) const {
    // The kinds are widened before the subtraction, so the result can be negative: 1 against 3
    // gives -2. The other type must be ext data, as the cast doesn't check it.
    return int32_t{ExtDataTypeKind()} - int32_t{static_cast<const TDExtDataImp&>(other).ExtDataTypeKind()};
}

TDImpPtr TDOleVariantImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDOleVariantImp);
}
TDImpPtr TDIDispatchImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDIDispatchImp);
}
TDImpPtr TDIUnknownImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDIUnknownImp);
}

MgErr TDOleVariantImp::InflateDefData(void* data, bool initialised, bool, HandleAllocationInterface*) const {
    // An initialised slot is left alone; a fresh one may hold garbage and has to become null.
    if (!initialised) *static_cast<void**>(data) = nullptr;
    return kErrNone;
}

size_t TDOleVariantImp::FlatDataSize(QXDataWriter& writer, const void*) const {
    return EmptyVariantSize(writer.GetVersion());
}

size_t TDOleVariantImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    constexpr size_t kLongForm = 16;  // an address, which has no meaning any more
    const size_t before = reader.BytesLeft(), size = EmptyVariantSize(reader.GetVersion());
    for (size_t i = 0; i < count && !reader.Status(); i++) {
        // The long form has a fixed size. The short form may hold a real value of any length, so
        // its contents must be walked to find where the next variant begins.
        size == kLongForm ? reader.ReadBytes(nullptr, size) : SkipVariantContents(reader);
        // Without a destination the data is just passed over. After an error the slot in progress
        // is still set to null, but later ones are not touched.
        if (data) static_cast<void**>(data)[i] = nullptr;
    }
    if (status) *status = reader.Status();
    // The minimum keeps the unsigned difference from wrapping, should the reader report more bytes
    // left than before.
    return before - std::min(before, reader.BytesLeft());
}

size_t TDOleVariantImp::WriteData(QXDataWriter& writer, const void*, size_t count, MgErr* status) const {
    const size_t start = writer.BytesWritten(), size = EmptyVariantSize(writer.GetVersion());
    static constexpr uint8_t kEmpty[16] = {};
    // The buffer has the size of the long form, and the short one uses its first 4 bytes. These
    // zeros are what SkipVariantContents takes for an empty variant.
    for (size_t i = 0; i < count && !writer.Status(); i++) writer.WriteBytes(kEmpty, size);
    if (status) *status = writer.Status();
    return writer.BytesWritten() - start;
}

bool TDOleVariantImp::CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void*, void*, uint32_t,
                                                   MgErr* result) const {
    *result = sourceType.IsOleVariant() ? kErrNone : kErrNotSupported;
    // The answer is true for every source, also when the conversion is refused; whether it worked
    // is told by the result alone.
    return true;
}

uint32_t TDOleVariantImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (other.IsOleVariant()) return 0;
    // Another type is different unless the caller asks about losses; then the comparison reports a
    // conversion.
    return options & kCmpTellLosses ? kTDConverts : kTDDifferent;
}

TDImpPtr MakeExtDataTD(uint16_t kind) {
    if (kind == TDExtDataImp::kOleVariant) return TDImpPtr(new (std::nothrow) TDOleVariantImp);
    if (kind == TDExtDataImp::kIDispatch) return TDImpPtr(new (std::nothrow) TDIDispatchImp);
    if (kind == TDExtDataImp::kIUnknown) return TDImpPtr(new (std::nothrow) TDIUnknownImp);
    return {};
}
uint16_t ExtDataTypeKind(const TDImpPtr& type) {
    return type.IsExtData() ? uint16_t{static_cast<const TDExtDataImp&>(*type).ExtDataTypeKind()} : uint16_t{0};
}

void RegisterExtDataFactory() {
    class Factory final : public TDTypeFactory {
        TDImpPtr Create(TDDataReader& reader, uint16_t, MgErr* error) override {
            const uint16_t kind = reader.ReadUInt16();
            // The kind is used only if it could be read. Otherwise the reader's own error is
            // returned, without the warning about an invalid kind.
            if ((*error = reader.Status())) return {};
            const TDImpPtr type = MakeExtDataTD(kind);
            if (type) return type;
            DbgMsg(kDWarnInternal) << "ConstructEltTD(): ExtData type kind " << kind << " is invalid.";
            *error = kErrGeneric;
            return {};
        }
    };
    static Factory factory;
    RegisterTypeFactory(kTCExtData, &factory);
}
