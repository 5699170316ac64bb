// The type of variants. A value is a pointer to a variant, or null for an empty one. The type only contains the context
// in which types inside the variant are resolved.
#include "tdcore/TDVariant.h"

#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

constexpr uint32_t kFirstWithContents = 0x06002055;  // earlier data have 16 zero bytes for a variant
constexpr size_t kOldSize = 16;

// Data of this type point to the place that holds the variant pointer, not to the variant itself.
QxVariant*& Slot(void* data) { return *static_cast<QxVariant**>(data); }
QxVariant* Slot(const void* data) { return *static_cast<QxVariant* const*>(data); }

}  // namespace

// Only the lower half of the context enters the hash; IsEqual compares all 64 bits.
uint32_t TDQXVariantImp::ComputeHash() const { return TDImp::ComputeHash() + static_cast<uint32_t>(m_context); }
bool TDQXVariantImp::IsEqual(const TDImp& other) const {
    return this == &other || (TDImp::IsEqual(other) && m_context == other.GetContext());
}
TDImpPtr TDQXVariantImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDQXVariantImp); }
void TDQXVariantImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    target.SetContext(m_context);
}
void TDQXVariantImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    target.SetContext(m_context);
}
// Takes nothing from the data: the context is a property of the reader, and types inside the
// variant are resolved there.
MgErr TDQXVariantImp::ReadTDBody(TDDataReader& reader) {
    SetContext(reader.GetContext());
    return kErrNone;
}

uint32_t TDQXVariantImp::VerifyData(const void* data) const {
    if (data && Slot(data)) Slot(data)->VerifyData();
    return 0;
}
uint32_t TDQXVariantImp::DataSize(const ITargetPlatformAlignment* layout) const {
    // With a layout, the answer is the pointer size of the target platform, which may differ from
    // that of this process.
    return layout ? layout->GetPointerSize() : sizeof(QxVariant*);
}

// An initialised slot that already has a variant is kept. Otherwise a variant is created, and
// clear first sets a slot with undefined contents to null.
MgErr TDQXVariantImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    if (!initialised && clear) Slot(data) = nullptr;
    return initialised && Slot(data) ? MgErr{kErrNone} : QxVariantCreate(&Slot(data));
}

// Answers the number of bytes released. Unless the value is disposed of, what the slot still
// occupies after being emptied is subtracted: 100 bytes released with 24 remaining give 76.
int64_t TDQXVariantImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface*) const {
    if (!begin || begin >= end || !Slot(begin)) return 0;
    const int64_t released = Slot(begin)->ReleaseContents();
    QxVariantSetToEmpty(&Slot(begin));
    return dispose ? released : released - QxVariantFootprintSize(Slot(begin));
}

// Must not be 0: the comparison code takes 0 as leave to compare the bytes of a value, which here
// would compare pointers instead of contents.
uint32_t TDQXVariantImp::ShapeCode(uint32_t) const { return 1; }

int64_t TDQXVariantImp::ShrinkData(void* begin, void*, bool keep, HandleAllocationInterface*) const {
    if (keep || !begin || !Slot(begin)) return 0;
    // Measured first, because emptying the variant releases what is to be counted.
    const int64_t before = QxVariantFootprintSize(Slot(begin));
    QxVariantSetToEmpty(&Slot(begin));
    return before;
}

// Has to agree with WriteData for the same version. The old form has a fixed size, whatever the
// value is.
size_t TDQXVariantImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    if (writer.GetVersion() < kFirstWithContents) return kOldSize;
    return data ? QxVariantFlattenedSizeInWriter(Slot(data), writer) : 8;
}

// Reads 16 bytes. They are zeros for an empty variant; others belong to objects of another platform.
static MgErr ReadOldVariant(QXDataReader& reader) {
    uint64_t contents[2] = {};
    reader.ReadBytes(contents, sizeof contents);
    if (const MgErr err = reader.Status()) return err;
    return contents[0] | contents[1] ? kErrNotSupported : kErrNone;
}

// Without data the values are still read, so that the reader moves past them, but nothing is
// stored. The status must be 0 on entry, or the loop does not start; it ends at the first error.
size_t TDQXVariantImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    auto* slots = static_cast<QxVariant**>(data);
    const size_t before = reader.BytesLeft();
    const bool old = reader.GetVersion() < kFirstWithContents;
    for (size_t i = 0; i < count && !*status; i++) {
        if (!old) {
            *status = QxVariantReadFlattened(reader, slots ? &slots[i] : nullptr);
        } else {
            *status = ReadOldVariant(reader);
            if (slots && !*status) QxVariantSetToEmpty(&slots[i]);
        }
        if (!*status) *status = reader.Status();
    }
    // The minimum keeps the unsigned difference from wrapping if the reader reports more bytes
    // left than before.
    return before - std::min(before, reader.BytesLeft());
}

// Stops at the first error and answers the bytes written until then, so values before the failing
// one are already in the output. Null data are written as empty variants.
size_t TDQXVariantImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const auto* slots = static_cast<QxVariant* const*>(data);
    const size_t start = writer.BytesWritten();
    const bool old = writer.GetVersion() < kFirstWithContents;
    for (size_t i = 0; i < count && !writer.Status(); i++) {
        const QxVariant* const value = slots ? slots[i] : nullptr;
        if (old && value && !value->IsEmpty()) {  // the value would be lost
            *status = kErrBadFlattened;
            return writer.BytesWritten() - start;
        }
        if (!old) QxVariantFlattenInternal(value, writer);
        // Four words of 4 bytes make up the 16 zero bytes of the old form. For newer versions the
        // loop does not run.
        for (size_t word = 0; old && word < kOldSize; word += 4) writer.WriteInt32(0);
    }
    *status = writer.Status();
    return writer.BytesWritten() - start;
}

MgErr TDQXVariantImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    // The options only apply together with a context; with context 0 they are replaced by 0.
    return QxVariant::CopyInto(Slot(source), &Slot(destination), context, context ? options : 0);
}

bool TDQXVariantImp::CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                                  uint32_t options, MgErr* result) const {
    // False leaves the copy to the caller's other means. A variant as source needs no wrapping,
    // while a value of another type is stored in the destination together with its type.
    if (sourceType.IsVariant()) return false;
    *result = QxVariant::SetTypedValueInHolder(source, sourceType, &Slot(destination), options, m_context);
    return true;
}

MgErr TDQXVariantImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                          uint32_t options) const {
    // Between variants the context of the destination type counts. For another destination type
    // the contained value is fetched as that type.
    if (destinationType.IsVariant()) return CopyData(source, destination, options, destinationType->GetContext());
    return QxVariant::GetTypedValue(Slot(source), destination, destinationType, options);
}

MgErr TDQXVariantImp::ResetToDefaultData(void* data) const { return QxVariantSetToEmpty(&Slot(data)); }
TD_ACCEPT(TDQXVariantImp, QXVariant)

void TDQXVariantImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = QX variant";
    DbgMsg(kDPrintf) << inner.c_str() << "\tcontext = " << DbgFmtNum("0x%016lx", m_context);
    TDImp::Dump(inner.c_str());
}

// Two variant types match even if their contexts differ. Another type counts as convertible only
// if the caller asks about losses.
uint32_t TDQXVariantImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (other.IsVariant()) return 0;
    return options & kCmpTellLosses ? kTDConverts : kTDDifferent;
}

// A variant accepts values of any type: so it may decide a comparison before the first type does.
bool TDQXVariantImp::CmpTDOverride(const TDImp& other, uint32_t options, uint32_t* bits) const {
    // False means that no decision was made and bits is unchanged. This comparison decides only if
    // values are concerned or the global switch is on.
    if (!(options & kCmpOfValues) && !gTDSwitches.variantCompareEnabled) return false;
    // Bits are added to those already set. Unlike CmpTD, this also reports a loss, since here the
    // variant type decides for the other one.
    if (!other.IsVariant()) *bits |= options & kCmpTellLosses ? kTDConverts | kTDLoses : kTDDifferent;
    return true;
}

int32_t TDQXVariantImp::Compare(const TDImp& other) const {
    const uint64_t theirs = other.GetContext();
    // Compares instead of subtracting, because the difference of two 64-bit contexts need not fit
    // the 32-bit result.
    return m_context < theirs ? -1 : m_context > theirs;
}
void TDQXVariantImp::SetContext(uint64_t context) {
    // The hash includes the context, so a stored hash would be out of date.
    ClearHash();
    m_context = context;
}

// Answers a null pointer if memory runs out. A null or empty name leaves the type unnamed.
TDImpPtr MakeVariantTD(const char* name, uint64_t context) {
    const TDImpPtr type(new (std::nothrow) TDQXVariantImp(context));
    if (type && name && *name) type.SetName(name);
    return type;
}
const TDImpPtr& GetVariantTDR() {
    // A single holder for the whole process, so callers may keep the reference.
    static StaticTDR holder;
    return holder.Get([] { return MakeVariantTD().Canonical(); });
}
void RegisterVariantFactory() {
    // Static because the registry is given its address, which must stay valid after this function
    // returns.
    static TDSimpleFactory<TDQXVariantImp> variants(GetVariantTDR);
    RegisterTypeFactory(kTCVariant, &variants);
}
