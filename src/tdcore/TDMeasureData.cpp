/*
 * Implements the types of measurement data: waveforms, time stamps, digital tables and dynamic
 * data. A type pairs a flavor number with an element, a cluster that describes how values lie in
 * memory. Sizes, reading and writing mostly go to the element, while defaults and conversions go
 * to the measurement data manager. Constructors build the element and New() discards a type where
 * that failed. For saved types the factory reads the flavor and makes the type, then ReadTDBody()
 * checks the rest. Data up to kLastBeforeTimestamps use an older cluster with t0 as a double, so
 * several functions choose between two layouts by version.
 */
#include "tdcore/TDMeasureData.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/MDTManager.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDVariant.h"

namespace {

// Inclusive: this version still has t0 as a double, and the next number, 0x07004034, already has
// the current layout.
constexpr uint32_t kLastBeforeTimestamps = 0x07004033;
// In data of this version there is one time stamp, whatever the count. Data of earlier versions contain time stamps
// only if a newer program has asked for that form; then they contain all of them.
constexpr uint32_t kSingleTimestampVersion = 0x07004034;
// Exclusive: a record of exactly this version holds the flavor alone.
constexpr uint32_t kFirstWithoutElement = 0x08006128;    // earlier records contain the element's type
constexpr size_t kTimestampSize = 16;
constexpr char kNoElement[] = "MDT element is missing.";

// The cast is unchecked, so callers must know beforehand that the type is measurement data.
const TDMeasureDataImp& Measure(const TDImp& type) { return static_cast<const TDMeasureDataImp&>(type); }

// Unknown flavors give an empty string rather than null, so the result can be streamed without a
// test.
const char* FlavorName(int16_t flavor) {
    switch (flavor) {
        case kMDTOldFloat64Waveform: return "MDT old double waveform";
        case kMDTInt16Waveform: return "MDT int16 waveform";
        case kMDTFloat64Waveform: return "MDT double waveform";
        case kMDTFloat32Waveform: return "MDT single waveform";
        case kMDTTimestamp: return "MDT timestamp";
        case kMDTDigitalTable: return "MDT digital table";
        case kMDTDigitalWaveform: return "MDT digital waveform";
        case kMDTExpressDynamic: return "MDT Express dynamic";
        case kMDTFloatExtWaveform: return "MDT float extended waveform";
        case kMDTUInt8Waveform: return "MDT uInt8 waveform";
        case kMDTUInt16Waveform: return "MDT uInt16 waveform";
        case kMDTUInt32Waveform: return "MDT uInt32 waveform";
        case kMDTInt8Waveform: return "MDT int8 waveform";
        case kMDTInt32Waveform: return "MDT int32 waveform";
        case kMDTComplex64Waveform: return "MDT complex single waveform";
        case kMDTComplex128Waveform: return "MDT complex double waveform";
        case kMDTComplexExtWaveform: return "MDT complex extended waveform";
        case kMDTInt64Waveform: return "MDT int64 waveform";
        case kMDTUInt64Waveform: return "MDT uInt64 waveform";
        default: return "";
    }
}

// May return null after the message, so callers test the result and report kErrGeneric or pass the
// null on.
IMDTManagerForTDCore* Manager() {
    IMDTManagerForTDCore* manager = GetMDTManager();
    if (!manager) DbgMsg(kDAbort) << "MDTManager not initialized";
    return manager;
}

// Make the clusters that define the layout of values; null when memory runs out.

TDImpPtr Named(const TDImpPtr& type, const char* name) {
    // Renames the object it is given, not a copy. Callers therefore pass a type that was just made
    // or copied, or the name would show up wherever else the type is used.
    return type.SetName(name) ? TDImpPtr() : type;
}
TDImpPtr ErrorCluster() {
    return MakeClusterTD("error") << MakeBooleanTD("status") << MakeNumericTD(kTCInt32, "code")
                                  << MakeStringTD("source");
}
TDImpPtr TwoDoubles() {
    return MakeClusterTD("hi res t0") << MakeNumericTD(kTCFloat64) << MakeNumericTD(kTCFloat64);
}

// The order of fields is relied on by number elsewhere: 0 is t0, 1 is dt, 2 is Y, 3 is the error
// and 4 the attributes. The samples are renamed to "Y" on the way.
TDImpPtr WaveformElement(const TDImpPtr& samples) {
    return MakeClusterTD() << MakeTimestampTDNamed("t0") << MakeNumericTD(kTCFloat64, "dt") << Named(samples, "Y")
                           << ErrorCluster() << MakeVariantTD("attributes");
}
// Here t0 is a double, and the pair of doubles at 4 pushes the attributes to 5. Fields 1 to 3
// match the current layout, which lets the reader of old values treat them alike.
TDImpPtr WaveformElementBeforeTimestamps(const TDImpPtr& samples) {
    return MakeClusterTD() << MakeNumericTD(kTCFloat64, "t0") << MakeNumericTD(kTCFloat64, "dt") << Named(samples, "Y")
                           << ErrorCluster() << TwoDoubles() << MakeVariantTD("attributes");
}
TDImpPtr SamplesOf(uint16_t typeCode) { return MakeArrayTDWithDims(1, MakeNumericTD(typeCode)); }

// Makes a type that is whole, or null: memory may run out after it has been allocated itself.
template <class T, class... Arguments>
TDImpPtr New(Arguments... arguments) {
    // The pointer takes over the object before the test, so one whose constructor could not build
    // its element is released on return.
    T* const made = new (std::nothrow) T(arguments...);
    const TDImpPtr type(made);
    return made && made->EltTD().IsValid() ? type : TDImpPtr();
}

class MeasureDataFactory final : public TDTypeFactory {
public:
    // Reads just the flavor, because the class to create depends on it. The remainder of the body
    // is left to ReadTDBody() of the new object.
    TDImpPtr Create(TDDataReader& reader, uint16_t, MgErr* error) override {
        const int16_t flavor = reader.ReadInt16();
        *error = reader.Status();
        if (*error) return {};
        // 4 lies within the range but has no type, so it is refused by name.
        if (flavor < kMDTOldFloat64Waveform || flavor == 4 || flavor > kMDTUInt64Waveform) {
            DbgMsg(kDWarnInternal) << "ConstructEltTD(): MDT flavor " << static_cast<int32_t>(flavor) << " is invalid.";
            *error = kErrGeneric;
            return {};
        }
        return MakeMeasureDataTD(flavor);
    }
};

// The comparison of two types, one of which is measurement data.

bool IsNumberCode(const TDImp& type) { return type.TypeCode() >= 1 && type.TypeCode() <= 30; }

// True when the pair is decided. reversed: the measurement data are the destination.
bool CompareWithOther(const TDImp& other, const TDMeasureDataImp& measure, uint32_t options, bool reversed,
                      uint32_t* result) {
    const bool tell = options & kCmpTellLosses;
    // Dynamic data hold more than one number or Boolean can take, so storing them there also
    // loses. In the other direction the value is merely converted.
    const uint32_t converts = tell && !reversed ? kTDConverts | kTDLoses : kTDConverts;
    const auto decide = [result](uint32_t value) {
        *result = value;
        return true;
    };
    if (measure.IsExpressDynamic()) {
        // False leaves the result untouched, and the caller has preset it to kTDDifferent or goes
        // on to test other pairs.
        if (options & kCmpOnlyWaveforms) return false;
        // Complex numbers pass only when no option at all is set; real ones pass with
        // kCmpTellLosses too.
        if (IsNumberCode(other) && (!other.IsComplex() || !options)) return decide(converts);
        if (other.IsBoolean()) return decide(converts);
        // An array of double waveforms is what dynamic data contain as their one field, so this
        // pair is rated closer than a conversion, unless the array is a subarray.
        if (other.IsFloat64WaveformArray() && tell)
            return decide(other.IsSubArray() ? kTDConverts : uint32_t{kTDTypedefsDiffer});
        return other.IsFloat64Waveform() && decide(converts);
    }
    if (!measure.IsAnalogWaveform()) return false;
    const TDImpPtr samples = WaveformSampleTD(TDImpPtr(const_cast<TDMeasureDataImp*>(&measure)));
    if (!samples) return decide(kTDDifferent);
    // Two analog waveforms convert whatever their samples are. Of the comparison of the sample
    // types only the loss bit is taken over.
    if (other.IsAnalogWaveform()) {
        const TDImpPtr theirs = WaveformSampleTD(TDImpPtr(const_cast<TDImp*>(&other)));
        return decide(kTDConverts | (tell && theirs ? theirs->CmpTD(*samples, options, 0) & kTDLoses : 0));
    }
    if (options & kCmpOnlyWaveforms) return false;
    if (measure.IsFloat64Waveform() && other.IsExpressDynamic())
        return decide(tell && reversed ? kTDConverts | kTDLoses : kTDConverts);
    // A plain type has no room for t0, dt, error and attributes, so a waveform stored in one loses
    // even if its samples fit exactly.
    const uint32_t loses = tell && !reversed ? uint32_t{kTDLoses} : 0;
    // An array is compared with single samples, provided that it has one dimension. Arrays of
    // measurement data are not taken as samples and fall through.
    if (other.IsArrayBase()) {
        const auto& array = static_cast<const TDArrayBaseImp&>(other);
        if (array.NumDims() == 1 && array.Elt() && !array.Elt().IsMeasureData())
            return decide(samples->CmpTD(*array.Elt(), options, 0) | kTDConverts | loses);
    }
    // With kCmpTellLosses a waveform may still go into a plain type, but a plain type can't become
    // a waveform. With options 0 both directions go on.
    if (options && (!tell || reversed)) return decide(kTDDifferent);
    if (other.IsFixedPoint()) return decide(kTDDifferent);
    return decide(CompareTD(*samples, other, options) | kTDConverts | loses);
}

// The conversions that are needed to store values of y in x.
uint32_t CmpMeasureData(const TDImp& x, const TDImp& y, uint32_t options) {
    // 0 stands for a type outside measurement data, which the tests below use in place of
    // IsMeasureData().
    const int16_t xFlavor = x.IsMeasureData() ? Measure(x).GetFlavor() : int16_t{0};
    const int16_t yFlavor = y.IsMeasureData() ? Measure(y).GetFlavor() : int16_t{0};
    // Values of one flavor share a layout, so no option can make such a pair differ.
    if (yFlavor && xFlavor == yFlavor) return 0;
    // Measurement data are replaced by their elements here, so a waveform can match an ordinary
    // cluster of the same fields.
    if (options & kCmpByStructure) {
        const TDImp* first = xFlavor ? Measure(x).EltTD().Get() : &x;
        const TDImp* second = yFlavor ? Measure(y).EltTD().Get() : &y;
        return first && second ? CompareTD(*second, *first, options) : uint32_t{kTDDifferent};
    }
    const bool tell = options & kCmpTellLosses;
    // Options other than kCmpTellLosses demand that both sides are measurement data; without
    // options a mixed pair may still convert.
    if (options && !tell && !(xFlavor && yFlavor)) return kTDDifferent;
    uint32_t result = kTDDifferent;
    // The values come from y, so when y is something else x must be the measurement data, and the
    // helper is called with reversed set. An undecided pair keeps kTDDifferent.
    if (!yFlavor) {
        if (!xFlavor) DbgMsg(kDWarnInternal) << "At least one of the types must be MeasurementData!";
        if (xFlavor) CompareWithOther(y, Measure(x), options, true, &result);
        return result;
    }
    if (tell && x.IsVariant()) return kTDConverts;
    if (CompareWithOther(x, Measure(y), options, false, &result)) return result;
    // What is left are the two digital flavors. A table fits into a digital waveform as its Y,
    // unless the caller forbids it with kCmpTablesStay.
    if (yFlavor == kMDTDigitalTable && xFlavor == kMDTDigitalWaveform)
        return options & kCmpTablesStay ? uint32_t{kTDDifferent} : kTDConverts;
    // A table can't take the timing and attributes of the waveform, hence the loss.
    if (yFlavor == kMDTDigitalWaveform && xFlavor == kMDTDigitalTable)
        return tell ? kTDConverts | kTDLoses : kTDConverts;
    return kTDDifferent;
}

}  // namespace

// The common part of all flavors.

uint32_t TDMeasureDataImp::ComputeHash() const {
    // The flavor takes part in IsEqual(), so equal types still get equal hashes. The element is
    // left out, which can cost a collision but no wrong match.
    return TDImp::ComputeHash() + static_cast<uint32_t>(int32_t{m_flavor});
}

bool TDMeasureDataImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    // The base comparison has to come first, since Measure() casts without a test.
    if (!TDImp::IsEqual(other) || m_flavor != Measure(other).GetFlavor()) return false;
    const TDImpPtr& theirs = Measure(other).m_elt;
    return m_elt.IsSame(theirs) || !m_elt || (theirs && m_elt->IsEqual(*theirs));
}

void TDMeasureDataImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    if (!m_elt) return;
    // The target gets an element of its own, so that changing the copy does not change this type.
    const TDImpPtr element = m_elt.StrippedCopy();
    if (!element) AbandonCopy();
    static_cast<TDMeasureDataImp&>(target).SetEltTD(element);
}
void TDMeasureDataImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    if (!m_elt) return;
    // The reverse of the check-out: the target is given the canonical element in place of a
    // private one.
    const TDImpPtr element = m_elt.Canonical();
    if (!element) AbandonCopy();
    static_cast<TDMeasureDataImp&>(target).SetEltTD(element);
}

bool TDMeasureDataImp::UnEphemeralizeTD(bool queryOnly) {
    const bool before = TDImp::UnEphemeralizeTD(queryOnly);
    // A query must not change anything, so the hash is dropped only when the type may really have
    // been altered.
    if (!queryOnly) ClearHash();
    // The element stands before the || so that it is processed even when the base class has
    // already answered true.
    return (m_elt && m_elt->UnEphemeralizeTD(queryOnly)) || before;
}

// Saved body: i16 flavor, and for old versions the index of the element's type.

static TDImpPtr ElementForVersion(const TDMeasureDataImp& type, uint32_t version) {
    // Null means that no element is saved. For a waveform, 0x07004033 gives the old cluster,
    // 0x07004034 the current one and 0x08006128 null. Types without samples have one layout and
    // give their own element up to the limit.
    if (version >= kFirstWithoutElement) return {};
    if (version > kLastBeforeTimestamps || !type.GetYTD()) return type.EltTD();
    // A copy is needed because the samples are renamed while the cluster is built.
    return WaveformElementBeforeTimestamps(type.GetYTD().StrippedCopy());
}

// Must add up to what WriteTDBody() writes: 2 bytes for the flavor and, for old versions, an index
// whose length depends on its value.
MgErr TDMeasureDataImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 2;
    if (const TDImpPtr element = ElementForVersion(*this, writer.GetVersion()))
        *size += VariableSizeFieldSize(writer.IndexOf(*element));
    return TDImp::FlatTDSize(size, writer, index);
}
MgErr TDMeasureDataImp::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    // The element is written ahead of this type's own record, since the body refers to it by
    // index. The index returned here is not needed, as WriteEltIndex() gets the type itself.
    if (const TDImpPtr element = ElementForVersion(*this, writer.GetVersion())) {
        int32_t ignored;
        if (const MgErr err = element.FlattenTD(writer, &ignored)) return err;
    }
    return TDImp::FlattenTD(writer, index);
}
MgErr TDMeasureDataImp::WriteTDBody(TDDataWriter& writer) const {
    // The flavor must stay first, because the factory reads it before there is an object to read
    // the rest.
    writer.WriteInt16(m_flavor);
    if (const TDImpPtr element = ElementForVersion(*this, writer.GetVersion())) WriteEltIndex(*element, writer);
    return writer.Status();
}

// The factory has read the flavor.
MgErr TDMeasureDataImp::ReadTDBody(TDDataReader& reader) {
    if (reader.GetVersion() < kFirstWithoutElement) {
        // Only layouts that the flavor has had at some time are valid. Values in memory have the current one.
        const TDImpPtr element = reader.ReadEltTD();
        // CmpTD() answers 0 for a match. The record is refused if it fits neither the current
        // layout nor, for types with samples, the older one. The element read is then dropped and
        // m_elt stays as the constructor made it.
        if (!element || (element.CmpTD(m_elt, kCmpIgnoreTypedefs) &&
                         (!GetYTD() ||
                          element.CmpTD(WaveformElementBeforeTimestamps(GetYTD().StrippedCopy()), kCmpIgnoreTypedefs))))
            return kErrGeneric;
    }
    return m_elt ? reader.Status() : MgErr{kErrGeneric};
}

void TDMeasureDataImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << FlavorName(m_flavor);
    TDImp::Dump(inner.c_str());
}
// Both flavors are promoted to int, so the difference can't overflow. The other type must be
// measurement data.
int32_t TDMeasureDataImp::Compare(const TDImp& other) const { return m_flavor - Measure(other).GetFlavor(); }
// This type is the destination here and the other one the source.
uint32_t TDMeasureDataImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return CmpMeasureData(*this, other, options);
}
// The roles are swapped against CmpTD(): this type is the source. The bits are added to those
// already set, and true tells the caller that the pair is decided.
bool TDMeasureDataImp::CmpTDOverride(const TDImp& other, uint32_t options, uint32_t* bits) const {
    *bits |= CmpMeasureData(other, *this, options);
    return true;
}
// Null tells ElementForVersion() and ReadTDBody() that there are no samples and therefore no older
// layout to consider.
TDImpPtr TDMeasureDataImp::GetYTD() const { return {}; }
// Y is field 2 in both waveform layouts.
TDImpPtr TDMeasureDataImp::YElement() const { return IsInterned() ? GetEltTDR(m_elt, 2) : m_elt.GetEltTDW(2); }

// Null has two causes, a missing manager or a flavor that the manager does not know.
IMDTBase* TDMeasureDataImp::GetMDTClass() const {
    IMDTManagerForTDCore* manager = Manager();
    return manager ? manager->GetMDTClass(m_flavor) : nullptr;
}

// The element defines the layout of values.

uint32_t TDMeasureDataImp::DataSize(const ITargetPlatformAlignment* layout) const { return m_elt.DataSize(layout); }
uint32_t TDMeasureDataImp::Alignment(const ITargetPlatformAlignment* layout) const {
    return m_elt ? m_elt->Alignment(layout) : 0;
}

MgErr TDMeasureDataImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    // Clearing has to precede the defaults, which it would wipe out. Initialised values are
    // spared, since they may hold handles that would be lost.
    if (!initialised && clear) std::memset(data, 0, DataSize(nullptr));
    IMDTBase* flavor = GetMDTClass();
    return flavor ? flavor->InflateDefData(data, initialised) : MgErr{kErrGeneric};
}
int64_t TDMeasureDataImp::DeflateData(void* begin, void* end, bool dispose,
                                      HandleAllocationInterface* allocator) const {
    if (m_elt) return m_elt->DeflateData(begin, end, dispose, allocator);
    DbgMsg(kDWarn) << kNoElement;
    return 0;
}
// 0 for time stamps, whose element is just four integers, and 1 for every other flavor, with or
// without an element.
uint32_t TDMeasureDataImp::ShapeCode(uint32_t) const {
    if (!m_elt) DbgMsg(kDWarn) << kNoElement;
    return m_flavor != kMDTTimestamp;
}
int64_t TDMeasureDataImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const {
    // At most one value is shrunk: an end further on is pulled back to begin plus the size of the
    // element.
    if (m_elt)
        return m_elt->ShrinkData(begin, std::min<void*>(end, static_cast<uint8_t*>(begin) + m_elt.DataSize()), keep,
                                 allocator);
    DbgMsg(kDWarn) << kNoElement;
    return 0;
}
size_t TDMeasureDataImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    return m_elt.FlatDataSize(writer, data);
}
bool TDMeasureDataImp::IsFixedSize() const { return m_elt.IsFixedSize(); }
MgErr TDMeasureDataImp::ResetToDefaultData(void* data) const {
    // The element resets all fields, dt included, so the interval has to be written afterwards.
    // Field 1 is dt in both layouts.
    const MgErr err = m_elt.ResetToDefaultData(data);
    const double interval = 1;  // the default of new waveforms, since programs divide by it
    if (!err && IsAnalogWaveform())
        std::memcpy(static_cast<uint8_t*>(data) + m_elt.EltOffset(1), &interval, sizeof interval);
    return err;
}
size_t TDMeasureDataImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    return m_elt.ReadData(reader, data, count, status);
}
size_t TDMeasureDataImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    return m_elt.WriteData(writer, data, count, status);
}

// Naming the same flavor twice turns the manager's conversion into a plain copy.
MgErr TDMeasureDataImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    IMDTManagerForTDCore* manager = Manager();
    return manager ? manager->CopyConvertMeasureData(source, destination, m_flavor, m_flavor, 0) : MgErr{kErrGeneric};
}

MgErr TDMeasureDataImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                            uint32_t options) const {
    IMDTManagerForTDCore* manager = Manager();
    if (!manager) return kErrGeneric;
    if (destinationType.IsMeasureData())
        return manager->CopyConvertMeasureData(source, destination, m_flavor, MeasureDataKind(destinationType),
                                               options);
    // Dynamic data are an array of signals, which may be converted one by one.
    if (IsExpressDynamic() && destinationType.IsArrayBase())
        return GetEltTDR(m_elt, 0).CopyDataConvert(destinationType, source, destination, options);
    // Type codes are passed as negative numbers to keep them apart from flavors. Widening to
    // int32_t before the minus makes code 10 come out as -10.
    const auto otherKind = static_cast<int16_t>(-int32_t{destinationType.TypeCode()});
    if (IsExpressDynamic() && destinationType.HasEnum()) {  // which limits the number to its items
        double number = 0;
        const MgErr err = manager->CopyConvertDynamicData(source, &number, m_flavor, -kTCFloat64, options);
        return err ? err : GetFloat64TDR().CopyDataConvert(destinationType, &number, destination, options);
    }
    if (IsExpressDynamic()) return manager->CopyConvertDynamicData(source, destination, m_flavor, otherKind, options);
    // Dynamic data are finished at this point. Time stamps, tables and digital waveforms convert
    // to nothing but measurement data.
    if (!IsAnalogWaveform()) return kErrBadArg;

    // A number gets the last sample, other types get all samples.
    const TDImpPtr& samples = GetEltTDR(m_elt, 2);
    // This is the address of the handle of Y inside the source value. It is copied out with memcpy
    // because it need not be aligned.
    const auto* value = static_cast<const uint8_t*>(source) + m_elt.EltOffset(2);
    UHandle array;
    std::memcpy(&array, value, sizeof array);
    // The array begins with its int32_t count, and a null handle counts as empty.
    const int32_t count = array ? *reinterpret_cast<int32_t*>(*array) : 0;
    const bool number = IsNumberCode(*destinationType);
    // A null handle gives any destination its default. An array that exists but is empty does so
    // only for numbers, since other types can take over the emptiness themselves.
    if (!array || (number && count < 1)) return destinationType.ResetToDefaultData(destination);
    if (!number) return samples.CopyDataConvert(destinationType, value, destination, options);
    const TDImpPtr& sample = GetEltTDRFromContainer(samples);
    // With 5 samples of 8 bytes the last one starts at 4 * 8 = 32. The count is at least 1 here,
    // so the subtraction can't go below 0.
    return sample.CopyDataConvert(destinationType, ArrayElts(samples, array) + size_t(count - 1) * sample.DataSize(),
                                  destination, options);
}

size_t TDMeasureDataImp::ReadDataForWaveformsBeforeTimestamps(QXDataReader& reader, void* data, size_t count,
                                                              MgErr* status) const {
    // Newer data already have the layout of memory. An earlier error takes this path too and is
    // left to the element.
    if (reader.GetVersion() > kLastBeforeTimestamps || *status) return m_elt.ReadData(reader, data, count, status);
    if (!data) {  // skipped values have the old layout, too
        const TDImpPtr skipped = WaveformElementBeforeTimestamps(GetYTD().StrippedCopy());
        return skipped.ReadData(reader, nullptr, count, status);
    }
    const size_t before = reader.BytesLeft();
    // Only fields 0, 4 and 5 are read with this type, and they do not depend on the samples. That
    // is why the old double waveform serves all analog flavors; Y itself is read through m_elt.
    const TDImpPtr old =
        IsAnalogWaveform() ? GetOldFloat64WaveformTDR() : New<TDDigitalWaveformImp>(true);
    if (!old) {
        reader.SetStatus(kErrNoMemory);
        *status = reader.Status();
        return 0;
    }
    const TDImpPtr& stored = Measure(*old).EltTD();
    auto* value = static_cast<uint8_t*>(data);
    for (size_t i = 0; i < count && !*status; i++, value += DataSize(nullptr)) {
        // The stored double can't be read straight into the value, where t0 is a 128-bit time, so
        // it is converted here and stored if the read succeeded.
        double start = 0;
        GetEltTDR(stored, 0).ReadData(reader, &start, 1, status);
        ATime128 time;
        Fixed128FromDouble(&time, start);
        if (!*status) std::memcpy(value + m_elt.EltOffset(0), &time, sizeof time);
        // dt, Y and error have the same numbers in both layouts. The offsets come from m_elt
        // because the sizes in front of them differ.
        for (uint32_t field = 1; field <= 3; field++)
            GetEltTDR(m_elt, field).ReadData(reader, value + m_elt.EltOffset(field), 1, status);
        // The pair of doubles has no counterpart in memory. It is read without a destination so
        // that the reader stands at the attributes, which move from 5 to 4.
        GetEltTDR(stored, 4).ReadData(reader, nullptr, 1, status);
        GetEltTDR(stored, 5).ReadData(reader, value + m_elt.EltOffset(4), 1, status);
    }
    // The result is the bytes consumed: 100 left before and 60 after give 40. The min() keeps the
    // unsigned difference from wrapping round.
    return before - std::min(before, reader.BytesLeft());
}

size_t TDMeasureDataImp::WriteDataForWaveformsBeforeTimestamps(QXDataWriter& writer, const void* data, size_t count,
                                                               MgErr* status) const {
    if (writer.GetVersion() > kLastBeforeTimestamps || !data) return m_elt.WriteData(writer, data, count, status);
    DbgMsg(kDWarnInternal) << "TDMeasureDataImp::WriteDataForWaveformsBeforeTimestamps unimplemented";
    *status = kErrBadFlattened;
    return 0;
}

// The kinds.

TD_ACCEPT(TDMeasureDataImp, MeasureData)
TD_ACCEPT(TDAnalogWaveformImp, AnalogWaveform)

#define TD_MEASURE_KIND(name)                                   \
    TDImpPtr TD##name##Imp::MakeNew() const { return New<TD##name##Imp>(); } \
    TD_ACCEPT(TD##name##Imp, name)                              \
    TDImpPtr Make##name##TD() { return New<TD##name##Imp>().Canonical(); }
#define TD_WAVEFORM_KIND(name, flavor)                                                                          \
    TD##name##WaveformImp::TD##name##WaveformImp() : TDAnalogWaveformImp(flavor) {                              \
        SetEltTD(WaveformElement(SamplesOf(kTC##name)));                                                        \
    }                                                                                                           \
    TD_MEASURE_KIND(name##Waveform)
TD_WAVEFORM_KINDS(TD_WAVEFORM_KIND)
#undef TD_WAVEFORM_KIND
TD_MEASURE_KIND(Float64Waveform)
TD_MEASURE_KIND(OldFloat64Waveform)
TD_MEASURE_KIND(Timestamp)
TD_MEASURE_KIND(DigitalTable)
TD_MEASURE_KIND(DigitalWaveform)
TD_MEASURE_KIND(ExpressDynamic)
#undef TD_MEASURE_KIND

TDFloat64WaveformImp::TDFloat64WaveformImp() : TDAnalogWaveformImp(kMDTFloat64Waveform) {
    SetEltTD(WaveformElement(SamplesOf(kTCFloat64)));
}

TDOldFloat64WaveformImp::TDOldFloat64WaveformImp() : TDFloat64WaveformImp(kMDTOldFloat64Waveform) {
    // For this flavor the older cluster is also the layout in memory, with t0 as a double and the
    // attributes in field 5.
    SetEltTD(WaveformElementBeforeTimestamps(SamplesOf(kTCFloat64)));
}
size_t TDOldFloat64WaveformImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    return EltTD().ReadData(reader, data, count, status);  // the element has the old layout
}
// The type is made on first use and kept in a static holder, so the reference stays valid. It may
// be null, which the reader of old waveforms tests.
const TDImpPtr& GetOldFloat64WaveformTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeOldFloat64WaveformTD(); });
}

TDTimestampImp::TDTimestampImp() : TDMeasureDataImp(kMDTTimestamp) {
    // Four times 4 bytes make up the 16 of kTimestampSize, which ReadData() and WriteData() use as
    // the distance between values.
    SetEltTD(MakeClusterTD() << MakeNumericTD(kTCInt32) << MakeNumericTD(kTCInt32) << MakeNumericTD(kTCInt32)
                             << MakeNumericTD(kTCInt32));
}
// Four int32_t alone would ask for less, so the alignment is taken from the 64-bit integer.
uint32_t TDTimestampImp::Alignment(const ITargetPlatformAlignment* layout) const {
    return GetInt64TDR()->Alignment(layout);
}

// A time stamp is one number of 128 bits.
size_t TDTimestampImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    if (*status) return 0;
    const bool single = reader.GetVersion() == kSingleTimestampVersion;
    // In the single version 16 bytes are consumed whatever the count. With a count of 3 the first
    // value is filled and the other two become zero; with a count of 0 the bytes are just passed
    // over.
    const size_t stored = single ? 1 : count;
    const uint8_t* bytes = nullptr;
    // The size is checked before any bytes are requested. With nothing stored, bytes stays null,
    // but then count is 0 as well and the copy is skipped.
    if (reader.CheckCount(stored, kTimestampSize) && stored) bytes = reader.GetBytes(stored * kTimestampSize);
    *status = reader.Status();
    if (*status) return 0;
    if (data && count) {
        const size_t kept = std::min(stored, count);
        // The bytes are converted in units of 16, as a swap within smaller units would mix up the
        // number.
        reader.GetEndianizer()->CopyRun(bytes, data, kept, kTimestampSize);
        std::memset(static_cast<uint8_t*>(data) + kept * kTimestampSize, 0, (count - kept) * kTimestampSize);
    }
    return stored * kTimestampSize;
}
size_t TDTimestampImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const size_t start = writer.BytesWritten();
    const auto* value = static_cast<const uint8_t*>(data);
    for (size_t i = 0; i < count && !writer.Status(); i++) {
        // The zeros are what is written when there are no data, so the output has its full length
        // either way.
        uint8_t bytes[kTimestampSize] = {};
        if (value) writer.GetEndianizer()->Copy128Out(value + i * kTimestampSize, bytes);
        writer.WriteBytes(bytes, sizeof bytes);
    }
    *status = writer.Status();
    return writer.BytesWritten() - start;
}
// The result is a new object, not the canonical one, so it can be renamed. A null or empty name
// leaves it unnamed.
TDImpPtr MakeTimestampTDNamed(const char* name) {
    const TDImpPtr type = New<TDTimestampImp>();
    return name && *name ? Named(type, name) : type;
}
const TDImpPtr& GetTimestampTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeTimestampTD(); });
}

TDDigitalTableImp::TDDigitalTableImp() : TDMeasureDataImp(kMDTDigitalTable) {
    SetEltTD(MakeClusterTD() << MakeArrayTDWithDims(1, MakeNumericTD(kTCUInt32), "transitions")
                             << MakeArrayTDWithDims(2, MakeNumericTD(kTCUInt8), "data"));
}
TDDigitalWaveformImp::TDDigitalWaveformImp(bool beforeTimestamps) : TDMeasureDataImp(kMDTDigitalWaveform) {
    // The table takes the place of the sample array. It must be a new one, because it is renamed
    // to "Y" in the cluster.
    const TDImpPtr table = New<TDDigitalTableImp>();
    SetEltTD(beforeTimestamps ? WaveformElementBeforeTimestamps(table) : WaveformElement(table));
}

TDExpressDynamicImp::TDExpressDynamicImp() : TDMeasureDataImp(kMDTExpressDynamic) {
    // The array of double waveforms is the one field, which the conversions address as field 0.
    SetEltTD(MakeClusterTD() << MakeArrayTDWithDims(1, New<TDFloat64WaveformImp>()));
}
bool TDExpressDynamicImp::CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source,
                                                       void* destination, uint32_t options, MgErr* result) const {
    // The array matches field 0, so it is converted directly into it, without the manager.
    if (sourceType.IsFloat64WaveformArray()) {
        *result = sourceType.CopyDataConvert(GetEltTDR(EltTD(), 0), source, destination, options);
        return true;
    }
    // False means that the source is not handled here, and *result stays unset. True covers
    // failures as well, which are found in *result.
    if (!sourceType.IsBoolean() && (!IsNumberCode(*sourceType) || sourceType.IsComplex())) return false;
    IMDTManagerForTDCore* manager = Manager();
    const auto kind = static_cast<int16_t>(-int32_t{sourceType.TypeCode()});
    *result = manager ? manager->CopyConvertDynamicData(source, destination, kind, kMDTExpressDynamic, options)
                      : MgErr{kErrGeneric};
    return true;
}

void RegisterMeasureDataFactory() {
    // Static, because the registry is given a pointer that has to outlast this call.
    static MeasureDataFactory factory;
    RegisterTypeFactory(kTCMeasureData, &factory);
}

// Gives a new object on each call, unlike the Make...TD() functions, which return the canonical
// type. Null means an unknown flavor or no memory.
TDImpPtr MakeMeasureDataTD(int16_t flavor) {
    switch (flavor) {
// Adds one case for each waveform in the list. The two double waveforms have constructors of their
// own and are named separately below.
#define TD_WAVEFORM_NEW(name, code) \
    case code: return New<TD##name##WaveformImp>();
        TD_WAVEFORM_KINDS(TD_WAVEFORM_NEW)
#undef TD_WAVEFORM_NEW
        case kMDTOldFloat64Waveform: return New<TDOldFloat64WaveformImp>();
        case kMDTFloat64Waveform: return New<TDFloat64WaveformImp>();
        case kMDTTimestamp: return New<TDTimestampImp>();
        case kMDTDigitalTable: return New<TDDigitalTableImp>();
        case kMDTDigitalWaveform: return New<TDDigitalWaveformImp>();
        case kMDTExpressDynamic: return New<TDExpressDynamicImp>();
        default: return {};
    }
}

// 0 matches no flavor and so marks types outside measurement data.
int16_t MeasureDataKind(const TDImpPtr& type) { return type.IsMeasureData() ? Measure(*type).GetFlavor() : int16_t{0}; }
TDImpPtr MeasureElementTD(const TDImpPtr& type) { return type.IsMeasureData() ? Measure(*type).EltTD() : TDImpPtr(); }

TDImpPtr WaveformSampleTD(const TDImpPtr& waveform) {
    if (!waveform.IsAnalogWaveform()) return {};
    // This is the array Y, and the type of one sample is the element within it.
    const TDImpPtr samples = Measure(*waveform).GetYTD();
    // Interned and other types are accessed differently, by the same rule as in YElement().
    return waveform->IsInterned() ? GetEltTDRFromContainer(samples) : samples.GetEltTDW();
}
