// Types of measurement data: waveforms, time stamps, digital and dynamic data. The flavor distinguishes them. A cluster
// type, the element, defines the layout and the saved form of values.
#pragma once
#include "tdcore/TDImpPtr.h"

class IMDTBase;  // the differences between flavors: tdcore/MDTManager.h

// Saved types contain the numbers. Never renumber them.
enum TDMeasureFlavor : int16_t {
    kMDTOldFloat64Waveform = 1,
    kMDTInt16Waveform = 2,
    kMDTFloat64Waveform = 3,
    kMDTFloat32Waveform = 5,
    kMDTTimestamp = 6,
    kMDTDigitalTable = 7,
    kMDTDigitalWaveform = 8,
    kMDTExpressDynamic = 9,
    kMDTFloatExtWaveform = 10,
    kMDTUInt8Waveform = 11,
    kMDTUInt16Waveform = 12,
    kMDTUInt32Waveform = 13,
    kMDTInt8Waveform = 14,
    kMDTInt32Waveform = 15,
    kMDTComplex64Waveform = 16,
    kMDTComplex128Waveform = 17,
    kMDTComplexExtWaveform = 18,
    kMDTInt64Waveform = 19,
    kMDTUInt64Waveform = 20,
};

class TDMeasureDataImp : public TDImp {
public:
    explicit TDMeasureDataImp(int16_t flavor) : m_flavor(flavor) {}
    TDMeasureDataImp(int16_t flavor, const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr)
        : TDImp(name, typedefAttr), m_flavor(flavor) {}

    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCMeasureData; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    bool UnEphemeralizeTD(bool queryOnly) override;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t selector) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool CmpTDOverride(const TDImp& other, uint32_t options, uint32_t* bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsMeasureData() const override { return true; }

    virtual int16_t GetFlavor() const { return m_flavor; }
    virtual TDImpPtr GetYTD() const;  // the type of the samples; null for kinds without samples

    const TDImpPtr& EltTD() const { return m_elt; }
    void SetEltTD(const TDImpPtr& elt) {
        ClearHash();
        m_elt = elt;
    }
    IMDTBase* GetMDTClass() const;  // from the manager
    static bool IsKind(const TDImp& type) { return type.IsMeasureData(); }

protected:
    // Reads data from before time stamps, in which the start of a waveform is a double. Such data can't be written.
    size_t ReadDataForWaveformsBeforeTimestamps(QXDataReader& reader, void* data, size_t count, MgErr* status) const;
    size_t WriteDataForWaveformsBeforeTimestamps(QXDataWriter& writer, const void* data, size_t count,
                                                 MgErr* status) const;
    TDImpPtr YElement() const;  // the element's third field; a writable copy while this type may change

private:
    int16_t m_flavor;
    TDImpPtr m_elt;  // made by the constructor of each kind
};

TDImpPtr MeasureElementTD(const TDImpPtr& type);  // the cluster that defines its layout; null for any other type
