/*
 * Keeps one object per flavor of measurement data and converts values between flavors, and between
 * dynamic data and plain numbers, Booleans or arrays of signals. InitMDTClasses fills the table
 * that GetMDTClass reads, and a lookup that comes too early fills it on the spot.
 * CopyConvertMeasureData picks the route: a null source resets the destination, old waveforms are
 * copied field by field, dynamic data goes through CopyConvertDynamicData, and the rest is left to
 * the destination's class. The two conversion functions call each other, with a double waveform as
 * the step between dynamic data and other analog waveforms.
 */
#include "data/MeasurementData.h"

#include <cstring>
#include <memory>

#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"
#include "tdcore/Above.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

// One more than the highest flavor, because the table is indexed by flavor directly. Valid flavors
// are 1 to 20, and slot 0 stays empty.
constexpr int32_t kFlavors = 21;
// The conversion functions take a flavor as a positive number and an ordinary type as its negated
// type code, so both fit in one parameter.
constexpr int16_t kBooleanKind = -kTCBoolean, kArrayKind = -kTCArray, kSubArrayKind = -kTCSubArray;

// A null handle counts as empty, like an array whose leading length is zero.
bool IsEmptyArray(UHandle array) { return !array || !*reinterpret_cast<int32_t*>(*array); }

constexpr struct {
    int16_t flavor;
    const char* name;
} kNames[] = {
    {kMDTOldFloat64Waveform, "OldWaveform"},
    {kMDTInt16Waveform, "I16Waveform"},
    {kMDTFloat64Waveform, "DBLWaveform"},
    {kMDTFloat32Waveform, "SGLWaveform"},
    {kMDTTimestamp, "Timestamp"},
    {kMDTDigitalTable, "DigitalData"},
    {kMDTDigitalWaveform, "DigitalWaveform"},
    {kMDTExpressDynamic, "DynamicData"},
    {kMDTFloatExtWaveform, "EXTWaveform"},
    {kMDTUInt8Waveform, "U8Waveform"},
    {kMDTUInt16Waveform, "U16Waveform"},
    {kMDTUInt32Waveform, "U32Waveform"},
    {kMDTInt8Waveform, "I8Waveform"},
    {kMDTInt32Waveform, "I32Waveform"},
    {kMDTComplex64Waveform, "CSGWaveform"},
    {kMDTComplex128Waveform, "CDBWaveform"},
    {kMDTComplexExtWaveform, "CXTWaveform"},
    {kMDTInt64Waveform, "I64Waveform"},
    {kMDTUInt64Waveform, "U64Waveform"},
};

// The behaviour shared by the flavors, driven by the type descriptors that the constructor builds.
// Values are handled in the layout of m_cluster. Descriptor creation can fail, so IsComplete has
// to be asked before the object is used.
class MDTBuiltIn : public IMDTBase {
public:
    MDTBuiltIn(int16_t flavor, const char* name)
        : m_flavor(flavor), m_type(MakeMeasureDataTD(flavor).Canonical()), m_cluster(MeasureElementTD(m_type)),
          m_array(MakeArrayTD(1, m_type)), m_name(name) {}
    bool IsComplete() const { return m_type && m_cluster && m_array; }

    int16_t GetFlavor() const override { return m_flavor; }
    MgErr InflateDefData(void* data, bool initialised) override {
        return m_cluster.InflateDefData(data, initialised, true);
    }
    // Builds a default value in a scratch buffer and compares it with the data. InflateDefData is
    // virtual, so a subclass's own defaults, such as an interval of 1, take part in the
    // comparison. The scratch value is deflated afterwards, since the vector frees just its bytes
    // and not the handles inside them.
    bool IsDefaultData(const void* data) override {
        std::vector<uint8_t> value(m_cluster.DataSize());
        InflateDefData(value.data(), false);
        const bool same = !CompareDataTDR(m_cluster, value.data(), data, 0, 0);
        m_cluster.DeflateDataEx(value.data(), true);
        return same;
    }
    const TDImpPtr& GetArrayTDR() const override { return m_array; }
    const TDImpPtr& GetTDR() const override { return m_type; }
    uint32_t DataShape(uint32_t) override { return m_flavor != kMDTTimestamp; }
    TDImpPtr GetElementTDR() const override { return {}; }
    // With equal flavors both sides have the same layout, so the source's type can copy without
    // conversion and the flags play no part.
    MgErr CopyConvert(const IMDTBase& sourceClass, const void* source, void* destination, uint32_t flags) override {
        if (!source || !destination) return kErrBadArg;
        const TDImpPtr& from = sourceClass.GetClusterTDR();
        if (sourceClass.GetFlavor() == m_flavor) return from.CopyData(source, destination);
        // Trades bit 0 for bit 1 and keeps the others: flags of 5 become 6.
        if (flags & 1) flags = (flags & ~1u) | 2;
        return from.CopyDataConvert(m_cluster, source, destination, flags);
    }
    const char* GetName() const override { return m_name; }
    const TDImpPtr& GetClusterTDR() const override { return m_cluster; }

private:
    const int16_t m_flavor;
    // The order of declaration matters: members are initialised in that order, and both m_cluster
    // and m_array are built from m_type.
    const TDImpPtr m_type, m_cluster, m_array;
    const char* const m_name;
};

// Analog waveforms differ from the common behaviour in their default interval, which is 1 and not
// 0, and in having an element type for their samples.
class MDTAnalogWaveform final : public MDTBuiltIn {
public:
    using MDTBuiltIn::MDTBuiltIn;
    MgErr InflateDefData(void* data, bool initialised) override {
        const MgErr err = MDTBuiltIn::InflateDefData(data, initialised);
        const double interval = 1;
        // The interval is the second field. It is left alone when the caller says that the data is
        // already initialised.
        if (!err && !initialised)
            std::memcpy(static_cast<uint8_t*>(data) + GetClusterTDR().EltOffset(1), &interval, sizeof interval);
        return err;
    }
    bool IsDefaultData(const void* data) override {
        // The old layout starts with a double and not with an ATime128, so WaveformRec can't be
        // laid over it and the general comparison has to do.
        if (GetFlavor() == kMDTOldFloat64Waveform) return MDTBuiltIn::IsDefaultData(data);
        const auto& w = *static_cast<const WaveformRec*>(data);
        // Checks the fields in place and so needs no scratch value. A null handle and an empty
        // array or string are treated alike. An otherwise empty waveform with an interval of 0.5
        // is not in its default state.
        return !w.t0.seconds && !w.t0.fraction && w.dt == 1 && IsEmptyArray(w.y) && !w.status && !w.code &&
               (!w.source || !(*w.source)->cnt) && QxVariantIsEmpty(w.attributes);
    }
    TDImpPtr GetElementTDR() const override { return GetEltTDR(GetClusterTDR(), 2); }
};

// Digital waveforms, whose samples are a digital table.
class MDTDigital final : public MDTBuiltIn {
public:
    using MDTBuiltIn::MDTBuiltIn;
    TDImpPtr GetElementTDR() const override {
        return GetFlavor() == kMDTDigitalWaveform ? GetEltTDR(GetClusterTDR(), 2) : TDImpPtr();
    }
    // Handles a table going into a waveform and a waveform going into a table. Other pairs,
    // including two equal flavors, go to the base class. When a table is put into a waveform only
    // the samples change, and the destination keeps its start time, interval and other fields.
    MgErr CopyConvert(const IMDTBase& sourceClass, const void* source, void* destination, uint32_t flags) override {
        if (!source || !destination) return kErrBadArg;
        const bool fromWaveform = sourceClass.GetFlavor() == kMDTDigitalWaveform,
                   fromTable = sourceClass.GetFlavor() == kMDTDigitalTable,
                   toWaveform = GetFlavor() == kMDTDigitalWaveform;
        if (toWaveform ? !fromTable : !fromWaveform)
            return MDTBuiltIn::CopyConvert(sourceClass, source, destination, flags);
        const TDImpPtr& table = MeasureElementTDOfTable();
        // Whichever side is the waveform has its pointer moved to the table inside it, the third
        // field. After that both pointers refer to plain tables and one copy serves both
        // directions.
        if (fromWaveform) source = static_cast<const uint8_t*>(source) + sourceClass.GetClusterTDR().EltOffset(2);
        if (toWaveform) destination = static_cast<uint8_t*>(destination) + GetClusterTDR().EltOffset(2);
        return table.CopyData(source, destination);
    }

private:
    // The reference leads into an object owned by gMDTClasses, so it must not be kept beyond
    // UninitMDTClasses.
    static const TDImpPtr& MeasureElementTDOfTable() { return GetMDTClass(kMDTDigitalTable)->GetClusterTDR(); }
};

// Owns the class objects. Pointers from GetMDTClass are borrowed from here and dangle once
// UninitMDTClasses has run.
std::unique_ptr<MDTBuiltIn> gMDTClasses[kFlavors];
bool gInited;

// Dynamic data is laid out as an array of double waveforms, so this type serves for both.
const TDImpPtr& SignalsTDR() { return GetMDTClass(kMDTFloat64Waveform)->GetArrayTDR(); }
bool IsWaveformWithTime(int16_t flavor) { return IsAnalogWaveformFlavor(flavor) || flavor == kMDTDigitalWaveform; }

// Converts a waveform from the old layout to the present one, or back. The fifth field of the old layout is lost.
MgErr CopyOldWaveform(const void* source, void* destination, const TDImpPtr& from, const TDImpPtr& to, bool fromOld) {
    const auto* read = static_cast<const uint8_t*>(source);
    auto* write = static_cast<uint8_t*>(destination);
    // The start time is converted by hand because its representation differs: a double in the old
    // layout, an ATime128 in the present one.
    if (fromOld) {
        double start;
        std::memcpy(&start, read, sizeof start);
        ATime128 time;
        Fixed128FromDouble(&time, start);
        std::memcpy(write, &time, sizeof time);
    } else {
        ATime128 time;
        std::memcpy(&time, read, sizeof time);
        const auto start = static_cast<double>(Fixed128ToExtended(time));
        std::memcpy(write, &start, sizeof start);
    }
    // Pairs of field indexes, source first. From the old layout field 5 goes to field 4. In the
    // other direction field 4 goes to field 5, and field 4 of the destination isn't written.
    const struct {
        uint32_t source, destination;
    } fields[] = {{1, 1}, {2, 2}, {3, 3}, {fromOld ? 5u : 4u, fromOld ? 4u : 5u}};
    for (const auto& field : fields) {
        // Each field is converted by its own type, which lets the samples change their number type
        // on the way.
        const MgErr err = GetEltTDR(from, field.source)
                              .CopyDataConvert(GetEltTDR(to, field.destination), read + from.EltOffset(field.source),
                                               write + to.EltOffset(field.destination));
        // Fields before the failing one, and the start time, have already been written by then.
        if (err) return err;
    }
    return kErrNone;
}

// Gives the first signal and their count, which is 0 for a null handle. The pointer leads into the
// handle's block, so it has to be fetched again after a resize.
WaveformRec* Signals(const void* dynamic, int32_t* count) {
    const UHandle array = *static_cast<const UHandle*>(dynamic);
    *count = array ? *reinterpret_cast<int32_t*>(*array) : 0;
    return reinterpret_cast<WaveformRec*>(ArrayElts(SignalsTDR(), array));
}

// Gives dynamic data a single signal in its default state, and removes all others.
MgErr MakeOneSignal(void* dynamic, WaveformRec** signal) {
    auto* array = static_cast<UHandle*>(dynamic);
    // Going through size zero drops the first signal too. Resizing straight to 1 would leave its
    // samples and attributes in place.
    if (const MgErr err = SetArraySizeFromTDPtr(SignalsTDR(), array, 0)) return err;
    if (const MgErr err = SetArraySizeFromTDPtr(SignalsTDR(), array, 1)) return err;
    *reinterpret_cast<int32_t*>(**array) = 1;
    // Looked up after the resizing, which may have moved the block.
    int32_t count;
    *signal = Signals(dynamic, &count);
    return kErrNone;
}

// Reads the first signal only. Samples of 1.0 and 2.5 give 2.5, while no signals or no samples
// give 0.
double LastSample(const void* dynamic) {
    int32_t count;
    const WaveformRec* signals = Signals(dynamic, &count);
    if (count < 1 || IsEmptyArray(signals->y)) return 0;
    const int32_t samples = *reinterpret_cast<int32_t*>(*signals->y);
    return reinterpret_cast<const double*>(ArrayElts(GetFloat64ArrayTDR(), signals->y))[samples - 1];
}

// Takes a positive type code, already negated back by the caller. The value passes through a
// double and becomes the one sample of a single signal, stamped with the current time because a
// scalar has none of its own.
MgErr ScalarToDynamic(const void* source, uint16_t code, void* destination) {
    double value = 0;
    if (code == kTCBoolean)
        value = *static_cast<const uint8_t*>(source) != 0;
    else if (code >= 1 && code <= 30)
        ConvertNum(code, source, kTCFloat64, &value);
    else
        return kErrBadArg;
    WaveformRec* signal;
    // The destination is first touched here, so an unsupported code leaves it as it was.
    if (const MgErr err = MakeOneSignal(destination, &signal)) return err;
    GetCurrentATime128(&signal->t0);
    signal->dt = 1;
    if (const MgErr err = SetArraySize(GetFloat64TDR(), &signal->y, 1)) return err;
    *reinterpret_cast<double*>(ArrayElts(GetFloat64ArrayTDR(), signal->y)) = value;
    return kErrNone;
}

// Lets tdcore reach the functions of this module through an interface. The leading :: is
// essential, as without it each method would call itself.
class MDTManagerForTDCore final : public IMDTManagerForTDCore {
public:
    IMDTBase* GetMDTClass(int16_t flavor) override { return ::GetMDTClass(flavor); }
    MgErr CopyConvertMeasureData(const void* source, void* destination, int16_t sourceKind, int16_t destinationKind,
                                 uint32_t flags) override {
        return ::CopyConvertMeasureData(source, destination, sourceKind, destinationKind, flags);
    }
    MgErr CopyConvertDynamicData(const void* source, void* destination, int16_t sourceKind, int16_t destinationKind,
                                 uint32_t flags) override {
        return ::CopyConvertDynamicData(source, destination, sourceKind, destinationKind, flags);
    }
};

}  // namespace

MgErr InitMDTClasses() {
    // Set before the loop, so that a lookup made while the classes are being built doesn't start a
    // second initialisation.
    gInited = true;
    for (const auto& row : kNames) {
        MDTBuiltIn* made;
        if (IsAnalogWaveformFlavor(row.flavor))
            made = new (std::nothrow) MDTAnalogWaveform(row.flavor, row.name);
        else if (row.flavor == kMDTDigitalTable || row.flavor == kMDTDigitalWaveform)
            made = new (std::nothrow) MDTDigital(row.flavor, row.name);
        else
            made = new (std::nothrow) MDTBuiltIn(row.flavor, row.name);
        // Stored before it is checked, so the clean-up below also frees an incomplete object. A
        // repeated call replaces the former objects.
        gMDTClasses[row.flavor].reset(made);
        if (made && made->IsComplete()) continue;
        // This also clears gInited, so the next GetMDTClass tries again from the beginning.
        UninitMDTClasses();
        return kErrNoMemory;
    }
    return kErrNone;
}

void UninitMDTClasses() {
    if (!gInited) DbgMsg(kDPrintf) << "gMDTClasses is already destructed or not inited";
    for (auto& flavor : gMDTClasses) flavor.reset();
    gInited = false;
}

// Refuses 0, 21 and the negative kinds. The result is also null if the late initialisation below
// fails, so callers have to check it even for a valid flavor.
IMDTBase* GetMDTClass(int16_t flavor) {
    if (flavor < 1 || flavor >= kFlavors) {
        DbgMsg(kDWarn) << "Bad flavor " << static_cast<int32_t>(flavor);
        return nullptr;
    }
    if (!gInited) {
        DbgMsg(kDWarn) << "Need to call InitMDTClasses first";
        InitMDTClasses();
    }
    return gMDTClasses[flavor].get();
}

// Null before initialisation and after UninitMDTClasses. The manager holds no state and lives
// until the program ends.
IMDTManagerForTDCore* GetMDTManager() {
    static MDTManagerForTDCore manager;
    return gInited ? &manager : nullptr;
}

// The order of the tests matters. The dynamic destination is tested before the lookups, because
// its source may be a negative kind for which GetMDTClass has no object.
MgErr CopyConvertMeasureData(const void* source, void* destination, int16_t sourceFlavor, int16_t destinationFlavor,
                             uint32_t flags) {
    // This only logs. With a source given, a negative kind gets further only if the destination is
    // dynamic data; otherwise it ends in kErrBadArg below.
    if (sourceFlavor < 0 || destinationFlavor < 0) DbgMsg(kDWarnInternal) << "Outdated CopyConvertMeasureData call";
    if (!source) {
        IMDTBase* to = destinationFlavor > 0 ? GetMDTClass(destinationFlavor) : nullptr;
        if (!to) {
            DbgMsg(kDWarnInternal) << "Not a flavor in CopyConvertMeasureData call without pSrc";
            return kErrBadArg;
        }
        // The destination must hold a valid value, since what it owns is released here. Inflating
        // without this step would overwrite its handles and leak them.
        to->GetTDR().DeflateDataEx(destination, true);
        return to->InflateDefData(destination, false);
    }
    if (destinationFlavor == kMDTExpressDynamic && sourceFlavor != kMDTExpressDynamic)
        return CopyConvertDynamicData(source, destination, sourceFlavor, destinationFlavor, flags);
    IMDTBase* from = sourceFlavor > 0 ? GetMDTClass(sourceFlavor) : nullptr;
    IMDTBase* to = destinationFlavor > 0 ? GetMDTClass(destinationFlavor) : nullptr;
    if (!from || !to) {
        DbgMsg(kDWarnInternal) << "Not a flavor in CopyConvertMeasureData call";
        return kErrBadArg;
    }
    const bool fromOld = sourceFlavor == kMDTOldFloat64Waveform, toOld = destinationFlavor == kMDTOldFloat64Waveform;
    // Applies when exactly one side has the old layout. Two old waveforms are a plain copy and are
    // left to CopyConvert.
    if (fromOld != toOld && IsWaveformWithTime(sourceFlavor) && IsWaveformWithTime(destinationFlavor))
        return destination ? CopyOldWaveform(source, destination, from->GetClusterTDR(), to->GetClusterTDR(), fromOld)
                           : MgErr{kErrBadArg};
    if (sourceFlavor == kMDTExpressDynamic && destinationFlavor != kMDTExpressDynamic)
        return CopyConvertDynamicData(source, destination, sourceFlavor, destinationFlavor, flags);
    return to->CopyConvert(*from, source, destination, flags);
}

// Unlike in CopyConvertMeasureData, a null source is an error here. The array kinds are tested
// first, since they are negative too and would otherwise be taken for scalars further down.
MgErr CopyConvertDynamicData(const void* source, void* destination, int16_t sourceFlavor, int16_t destinationFlavor,
                             uint32_t flags) {
    if (!source || !destination) return kErrBadArg;
    // An array of signals has the same layout as dynamic data.
    if (sourceFlavor == kArrayKind || destinationFlavor == kArrayKind)
        return SignalsTDR().CopyData(source, destination);
    // A sub-array is described by a type of its own, so it is converted into an ordinary array and
    // not just copied.
    if (sourceFlavor == kSubArrayKind)
        return MakeSubArrayTD(1, GetMDTClass(kMDTFloat64Waveform)->GetTDR())
            .CopyDataConvert(SignalsTDR(), source, destination, flags);

    // Dynamic data becomes a scalar through its last sample. For a Boolean 0.5 gives true, and
    // 0.49 or -3 gives false.
    if (sourceFlavor == kMDTExpressDynamic && destinationFlavor < 0) {
        const double value = LastSample(source);
        if (destinationFlavor == kBooleanKind)
            *static_cast<uint8_t*>(destination) = value >= 0.5;
        else if (destinationFlavor >= -30)
            ConvertNum(kTCFloat64, &value, static_cast<uint16_t>(-destinationFlavor), destination);
        else
            return kErrBadArg;
        return kErrNone;
    }
    // The destination's former signals are replaced by one default double waveform, which the
    // conversion then fills. The call can't come back here, as its destination is no longer
    // dynamic data.
    if (destinationFlavor == kMDTExpressDynamic && IsAnalogWaveformFlavor(sourceFlavor)) {
        WaveformRec* signal;
        if (const MgErr err = MakeOneSignal(destination, &signal)) return err;
        return CopyConvertMeasureData(source, signal, sourceFlavor, kMDTFloat64Waveform, 0);
    }
    if (sourceFlavor == kMDTExpressDynamic && IsAnalogWaveformFlavor(destinationFlavor)) {
        int32_t count;
        const WaveformRec* signals = Signals(source, &count);
        // Only the first signal is converted. Without signals the null source makes
        // CopyConvertMeasureData put the destination into its default state.
        return CopyConvertMeasureData(count > 0 ? signals : nullptr, destination, kMDTFloat64Waveform,
                                      destinationFlavor, 0);
    }
    if (sourceFlavor == kMDTTimestamp && destinationFlavor < 0 && destinationFlavor >= -30) {
        ATime128 time;
        std::memcpy(&time, source, sizeof time);
        // A long double can hold more of the fraction than a double on platforms where it is
        // wider.
        const long double seconds = Fixed128ToExtended(time);
        ConvertNum(kTCFloatExt, &seconds, static_cast<uint16_t>(-destinationFlavor), destination);
        return kErrNone;
    }
    // This direction goes through a double, which limits the resolution: near 3.8e9 seconds,
    // neighbouring doubles are about half a microsecond apart.
    if (destinationFlavor == kMDTTimestamp && sourceFlavor < 0 && sourceFlavor >= -30) {
        double seconds;
        ConvertNum(static_cast<uint16_t>(-sourceFlavor), source, kTCFloat64, &seconds);
        ATime128 time;
        Fixed128FromDouble(&time, seconds);
        std::memcpy(destination, &time, sizeof time);
        return kErrNone;
    }
    if (destinationFlavor == kMDTExpressDynamic && sourceFlavor < 0)
        return ScalarToDynamic(source, static_cast<uint16_t>(-sourceFlavor), destination);
    // Pairs without a rule end here, for example a timestamp to dynamic data.
    DbgMsg(kDWarnInternal) << "CopyConvertDynamicData: " << static_cast<int32_t>(sourceFlavor) << " to "
                           << static_cast<int32_t>(destinationFlavor);
    return kErrBadArg;
}
