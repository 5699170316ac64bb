// The kinds of measurement data: waveforms of each number type, time stamps, digital data, dynamic data.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDMeasureDataImp.h"

// X(number type, flavor)
#define TD_WAVEFORM_KINDS(X)                                                                                          \
    X(Int8, kMDTInt8Waveform) X(Int16, kMDTInt16Waveform) X(Int32, kMDTInt32Waveform) X(Int64, kMDTInt64Waveform)      \
    X(UInt8, kMDTUInt8Waveform) X(UInt16, kMDTUInt16Waveform) X(UInt32, kMDTUInt32Waveform)                            \
    X(UInt64, kMDTUInt64Waveform) X(Float32, kMDTFloat32Waveform) X(FloatExt, kMDTFloatExtWaveform)                    \
    X(Complex64, kMDTComplex64Waveform) X(Complex128, kMDTComplex128Waveform) X(ComplexExt, kMDTComplexExtWaveform)

// Base of the analog kinds. The inherited constructor takes the flavor, so a kind differs from its
// siblings by that number, its element cluster and its predicate. Reading and writing go through
// the helpers that know the layout from before time stamps, so a kind needs its own ReadData only
// if its layout is special.
class TDAnalogWaveformImp : public TDMeasureDataImp {
public:
    using TDMeasureDataImp::TDMeasureDataImp;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override {
        return ReadDataForWaveformsBeforeTimestamps(reader, data, count, status);
    }
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override {
        return WriteDataForWaveformsBeforeTimestamps(writer, data, count, status);
    }
    void Accept(ITDVisitor& visitor) override;
    bool IsWaveform() const override { return true; }
    bool IsAnalogWaveform() const override { return true; }
    // The sample type isn't stored separately: it comes from the element's third field, so
    // replacing the element also changes this answer.
    TDImpPtr GetYTD() const override { return YElement(); }
    static bool IsKind(const TDImp& type) { return type.IsAnalogWaveform(); }
};

// Declares a final class, its predicate and its maker for one row of the list: X(Int16,
// kMDTInt16Waveform) gives TDInt16WaveformImp, IsInt16Waveform and MakeInt16WaveformTD. Because
// the predicate is marked override, a new row compiles only if a base class declares a virtual
// function of that name. The flavor isn't used in this expansion.
#define TD_WAVEFORM_CLASS(name, flavor)                                                            \
    class TD##name##WaveformImp final : public TDAnalogWaveformImp {                               \
    public:                                                                                        \
        TD##name##WaveformImp();                                                                   \
        TDImpPtr MakeNew() const override;                                                         \
        void Accept(ITDVisitor& visitor) override;                                                 \
        bool Is##name##Waveform() const override { return true; }                                  \
        static bool IsKind(const TDImp& type) { return type.Is##name##Waveform(); }                \
    };                                                                                             \
    TDImpPtr Make##name##WaveformTD(); /* interned */
// Float64 is missing from the list because its class is the base of the old layout's class, and
// the generated classes are final.
TD_WAVEFORM_KINDS(TD_WAVEFORM_CLASS)
#undef TD_WAVEFORM_CLASS

class TDFloat64WaveformImp : public TDAnalogWaveformImp {
public:
    TDFloat64WaveformImp();
    TDImpPtr MakeNew() const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsFloat64Waveform() const override { return true; }
    // Also true for the old layout, whose class inherits IsFloat64Waveform. Code that must tell
    // the two apart asks IsOldFloat64Waveform or compares flavors, 1 for the old and 3 for the
    // current one.
    static bool IsKind(const TDImp& type) { return type.IsFloat64Waveform(); }

protected:
    // Lets the derived class pass its own flavor. The flavor is private in the base and has no
    // setter, so it must be right at construction.
    explicit TDFloat64WaveformImp(int16_t flavor) : TDAnalogWaveformImp(flavor) {}
};
TDImpPtr MakeFloat64WaveformTD();

// Waveforms of doubles with the layout from before time stamps.
class TDOldFloat64WaveformImp final : public TDFloat64WaveformImp {
public:
    TDOldFloat64WaveformImp();
    TDImpPtr MakeNew() const override;
    // Only reading differs for the old layout; WriteData is still the one of TDAnalogWaveformImp.
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsOldFloat64Waveform() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsOldFloat64Waveform(); }
};
TDImpPtr MakeOldFloat64WaveformTD();
const TDImpPtr& GetOldFloat64WaveformTDR();

class TDTimestampImp final : public TDMeasureDataImp {
public:
    TDTimestampImp();
    TDImpPtr MakeNew() const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    // Touches neither the range nor the allocator and reports 0, whatever the dispose flag says.
    int64_t DeflateData(void*, void*, bool, HandleAllocationInterface*) const override { return 0; }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsTimestamp() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsTimestamp(); }
};
TDImpPtr MakeTimestampTD();  // interned
TDImpPtr MakeTimestampTDNamed(const char* name);  // writable
// For a caller that goes on to change the type, since the interned one is shared.
inline TDImpPtr NewTimestampTD() { return MakeTimestampTDNamed(nullptr); }

class TDDigitalTableImp final : public TDMeasureDataImp {
public:
    TDDigitalTableImp();
    TDImpPtr MakeNew() const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsDigitalTable() const override { return true; }
    // A digital table counts as a waveform but not as an analog one, and it doesn't override
    // GetYTD, so IsWaveform alone doesn't promise a sample type.
    bool IsWaveform() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsDigitalTable(); }
};
TDImpPtr MakeDigitalTableTD();

class TDDigitalWaveformImp final : public TDMeasureDataImp {
public:
    explicit TDDigitalWaveformImp(bool beforeTimestamps = false);
    TDImpPtr MakeNew() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override {
        return ReadDataForWaveformsBeforeTimestamps(reader, data, count, status);
    }
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override {
        return WriteDataForWaveformsBeforeTimestamps(writer, data, count, status);
    }
    void Accept(ITDVisitor& visitor) override;
    bool IsDigitalWaveform() const override { return true; }
    bool IsWaveform() const override { return true; }
    TDImpPtr GetYTD() const override { return YElement(); }
    static bool IsKind(const TDImp& type) { return type.IsDigitalWaveform(); }
};
TDImpPtr MakeDigitalWaveformTD();

class TDExpressDynamicImp final : public TDMeasureDataImp {
public:
    TDExpressDynamicImp();
    TDImpPtr MakeNew() const override;
    // This type is the destination here and the other type comes in as the source, the reverse of
    // CopyDataConvertCore. The error goes out through result, apart from the returned bool.
    bool CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                      uint32_t options, MgErr* result) const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsExpressDynamic() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsExpressDynamic(); }
};
TDImpPtr MakeExpressDynamicTD();

void RegisterMeasureDataFactory();  // called when the type manager starts
TDImpPtr MakeMeasureDataTD(int16_t flavor);     // writable; null for an unknown flavor
// 0 is free to mean "no measurement data" because the flavors start at 1.
int16_t MeasureDataKind(const TDImpPtr& type);  // the flavor; 0 for any other type
TDImpPtr WaveformSampleTD(const TDImpPtr& waveform);  // the number type of an analog waveform; null for any other type
