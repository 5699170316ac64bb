// Fixed-point numbers: a format (signedness, word length, integer word length), a range within it, and perhaps a status
// byte that tells whether a value has overflowed. A value is a 64-bit word, sign-extended when signed, with the status
// byte behind it.
#pragma once
#include "FixedPoint/FXP.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDNumericImp.h"

class IFixedPointLimits {  // the limits of a target platform
public:
    virtual int32_t MaxWordLength(int32_t wordLength, int32_t integerWordLength) const = 0;

protected:
    ~IFixedPointLimits() = default;
};

class TDFixedPointImp : public TDNumericImp {
public:
    static constexpr int32_t kMinIntegerWordLength = -2048, kMaxIntegerWordLength = 2047;
    // Special arguments for SetEncoding.
    static constexpr int32_t kDeriveWordLength = 0xFFFF, kDeriveIntegerWordLength = -32768;
    enum Flags : uint16_t {
        // The saved form of the range: 0 for words of the format, 1 for numbers of their own.
        kBodyVersionMask = 0x000F,
        kRangeMask = 0x0030,        // 0: as doubles, 0x10: as fixed-point numbers
        kSigned = 0x0040,
        kContainerMask = 0x0700,    // 0x300: the value has 64 bits
        kIncludeOverflow = 0x0800,
        kNewFlags = 0x0311,
    };

    TDFixedPointImp();  // has the application's default format
    TDFixedPointImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr);

    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCFixedPoint; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment*) const override { return 8; }
    bool IsValid() const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsFixedPoint() const override { return true; }
    bool IsInteger() const override { return m_integerWordLength >= m_wordLength; }
    static bool IsKind(const TDImp& type) { return type.IsFixedPoint(); }

    bool IsReal() const override { return m_integerWordLength < m_wordLength; }
    bool IsSigned() const override { return m_flags & kSigned; }
    uint32_t NumBits() const override { return m_wordLength; }
    int32_t IntegerWordLength() const override { return m_integerWordLength; }
    double MinAsDouble() const override { return m_min.ToDouble(); }
    double MaxAsDouble() const override { return m_max.ToDouble(); }
    FXP RangeMin() const override { return m_min; }
    FXP RangeMax() const override { return m_max; }
    FXP RangeDelta() const override { return m_delta; }
    int32_t LsbExponent() const override { return m_integerWordLength - m_wordLength; }
    int32_t MsbExponent() const override { return m_integerWordLength - 1; }
    void SetZero(void* data) const override;
    bool CopyAttributesFrom(const TDImpPtr& source, uint32_t mask) override;
    bool AdaptToValue(const IFixedPointLimits* limits, const TDImpPtr& sourceType, const void* data) override;
    bool ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination,
                   uint32_t options) const override;
    bool ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination,
                     uint32_t options) const override;
    int32_t CompareValues(const void* a, const void* b) const override;
    int32_t DecimalExponent(const void* data) const override;
    uint32_t SignificantDigits() const override;
    virtual bool SetFromValue(const IFixedPointLimits* limits, const FXP& value);

    uint16_t EncodingFlags() const { return m_flags; }
    void SetEncodingFlags(uint16_t flags);
    bool IncludesOverflow() const { return m_flags & kIncludeOverflow; }
    // Sets a format, and makes the range as large as possible.
    void SetEncoding(bool isSigned, int32_t wordLength, int32_t integerWordLength, int32_t fractionLength = 0);
    void SetRange(int32_t wordLength, int32_t integerWordLength, const FXP& minimum, const FXP& maximum,
                  const FXP& delta);
    // Chooses the format for a range at a resolution. False for a resolution of 0 or below.
    enum FitOptions : uint32_t { kQuiet = 1, kRefineDelta = 2, kRoundOutward = 4 };
    bool FitRange(FXP minimum, FXP maximum, FXP delta, const IFixedPointLimits* limits, uint32_t options);
    bool HasFullRange() const;
    FXP EncodingMin() const { return ValueOf(0).MinOfFormat(); }
    FXP EncodingMax() const { return ValueOf(0).MaxOfFormat(); }
    FXP EncodingDelta() const { return ValueOf(0).DeltaOfFormat(); }
    FXP ValueOf(uint64_t word) const;  // zero for an impossible format
    uint64_t Coerce(uint64_t word) const;  // limits a stored word to the range

protected:
    bool HasUsableFormat() const;

private:
    void CopyFormat(TDFixedPointImp& target) const;
    void RangeChanged();
    bool Store(const FXP& value, bool overflowed, uint32_t options, void* destination) const;

    uint16_t m_flags = kNewFlags;
    uint16_t m_wordLength = 1;
    int32_t m_integerWordLength = 0;
    FXP m_min, m_max, m_delta;
    uint64_t m_lowest = 0, m_highest = 0;  // the ends of the range as words of the format
    double m_scale = 0;                    // a double times this factor is its word; 0 when that is not exact
};

// Two fixed-point numbers of the same format, the real part first.
class TDComplexFixedPointImp final : public TDFixedPointImp {
public:
    using TDFixedPointImp::TDFixedPointImp;
    uint16_t TypeCode() const override { return kTCComplexFixedPoint; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment*) const override { return 16; }
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsComplex() const override { return true; }
    void SetZero(void* data) const override;
    bool ConvertTo(const void*, const TDImpPtr&, void*, uint32_t) const override { return false; }
    bool ConvertFrom(const TDImpPtr&, const void*, void*, uint32_t) const override { return false; }
    int32_t CompareValues(const void* a, const void* b) const override;

private:
    uint32_t ImaginaryOffset(const ITargetPlatformAlignment* layout) const;
};

using TDWFixedPoint = TDWrite<TDFixedPointImp>;
using TDRFixedPoint = TDRead<TDFixedPointImp>;

void RegisterFixedPointFactories();  // called when the type manager starts
void SetFixedPointDefaults(int32_t wordLength, int32_t integerWordLength, bool isSigned);  // called at start-up
TDWFixedPoint MakeFixedPointTD(const char* name = nullptr);  // writable, in the default format

// The overflow status of a value. For types without a status it is 0, and can't be set.
bool GetFixedPointOverflow(const TDImpPtr& type, const void* value);
void SetFixedPointOverflow(const TDImpPtr& type, void* value, bool on);
bool ToggleFixedPointOverflow(const TDImpPtr& type, void* value);  // answers the new status

// Limits lengths to those that fixed-point numbers and the target allow. True when anything has changed.
bool ValidateFixedPointLengths(const IFixedPointLimits* limits, uint16_t* wordLength, int16_t* integerWordLength);
bool ValidateAndTightenLengths(const IFixedPointLimits* limits, bool isSigned, uint16_t* wordLength,
                               int16_t* integerWordLength, FXP* rangeMin, FXP* rangeMax, FXP* delta);
