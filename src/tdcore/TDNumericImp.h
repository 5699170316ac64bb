// Number types. The plain ones derive from TDBasicNumericImp, fixed-point ones from TDNumericImp directly.
#pragma once
#include "tdcore/TDImpPtr.h"

class IFixedPointLimits;  // declared in TDFixedPoint.h
class FXP;  // a fixed-point number of up to 64 bits with its own sizes: FixedPoint/FXP.h

class TDNumericImp : public TDImp {
public:
    using TDImp::TDImp;
    bool IsFixedSize() const override { return true; }
    void Accept(ITDVisitor& visitor) override;
    bool IsCoercibleTo(const TDImp& other) const override;
    bool IsNumeric() const override { return true; }

    // Operations of number types, in addition to those of all types. Their order is fixed. Each kind defines those
    // without a body.
    virtual bool SupportsUnits() const;
    virtual MgErr SetUnits(const TDUnitsImpPtr& units);
    virtual TDUnitsImpPtr GetUnits() const;
    virtual MgErr ClearUnits();
    virtual bool IsReal() const = 0;  // true for floating-point numbers that aren't complex
    virtual bool IsSigned() const;
    virtual uint32_t NumBits() const = 0;
    virtual int32_t IntegerWordLength() const;
    virtual uint32_t ComponentBits() const;  // for complex numbers, that of the real part
    virtual double MinAsDouble() const = 0;
    virtual double MaxAsDouble() const = 0;
    virtual FXP RangeMin() const = 0;
    virtual FXP RangeMax() const = 0;
    virtual FXP RangeDelta() const = 0;  // the step between two values
    virtual int32_t LsbExponent() const = 0;
    virtual int32_t MsbExponent() const = 0;
    virtual void SetZero(void* data) const = 0;
    // mask 1: name, items and units; 2: type definition. True when anything was copied.
    virtual bool CopyAttributesFrom(const TDImpPtr& source, uint32_t mask);
    // For fixed-point types: takes the smallest format for this value.
    virtual bool AdaptToValue(const IFixedPointLimits* limits, const TDImpPtr& sourceType, const void* data);
    // False: the conversion isn't handled, and the caller asks the other type.
    virtual bool ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination,
                           uint32_t options) const;
    virtual bool ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination, uint32_t options) const;
    virtual int32_t CompareValues(const void* a, const void* b) const = 0;
    virtual int32_t DecimalExponent(const void* data) const = 0;
    virtual uint32_t SignificantDigits() const = 0;

    static bool IsKind(const TDImp& type) { return type.IsNumeric(); }
};

// Integers, floating-point and complex numbers. U8, U16 and U32 may be enumerations; all types but integers may have
// units. The type code tells it.
class TDBasicNumericImp : public TDNumericImp {
public:
    explicit TDBasicNumericImp(uint16_t code);  // the plain type code, 1 to 14
    ~TDBasicNumericImp() override;

    uint16_t TypeCode() const override;
    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    bool HasEnum() const override { return static_cast<bool>(m_enum); }
    bool HasUnits() const override { return static_cast<bool>(m_units); }
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsBasicNumeric() const override { return true; }
    bool IsInteger() const override;
    bool IsFloatingPoint() const override;
    bool IsComplex() const override;

    bool SupportsUnits() const override { return true; }
    bool IsReal() const override;
    bool IsSigned() const override;
    uint32_t NumBits() const override;
    uint32_t ComponentBits() const override;
    double MinAsDouble() const override;
    double MaxAsDouble() const override;
    FXP RangeMin() const override;
    FXP RangeMax() const override;
    FXP RangeDelta() const override;
    int32_t LsbExponent() const override { return 0; }
    int32_t MsbExponent() const override;
    void SetZero(void* data) const override;
    int32_t CompareValues(const void* a, const void* b) const override;
    int32_t DecimalExponent(const void* data) const override;
    uint32_t SignificantDigits() const override;
    MgErr SetUnits(const TDUnitsImpPtr& units) override;
    TDUnitsImpPtr GetUnits() const override;
    MgErr ClearUnits() override;
    bool CopyAttributesFrom(const TDImpPtr& source, uint32_t mask) override;
    bool ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination,
                   uint32_t options) const override;
    bool ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination,
                     uint32_t options) const override;
    virtual void CopyValue(const void* source, void* destination) const;
    virtual bool GetNumFlag() const;  // only for I64 and U64
    virtual void SetNumFlag();
    virtual void ClearNumFlag();

    const TDEnumImpPtr& EnumAttr() const { return m_enum; }
    const TDUnitsImpPtr& UnitsAttr() const { return m_units; }
    void SetEnumAttr(const TDEnumImpPtr& enumAttr);
    MgErr ReadBody(TDDataReader& reader, uint16_t typeCode);  // the code tells which attributes follow
    static bool IsKind(const TDImp& type) { return type.IsBasicNumeric(); }

private:
    bool MayHaveEnum() const;  // whether records of the type have room for items
    bool MayHaveUnits() const;
    uint32_t ComponentSize() const;  // the size in saved data; in memory extended numbers differ

    uint8_t m_numFlags = 0;  // belongs to the type
    TDEnumImpPtr m_enum;
    TDUnitsImpPtr m_units;
};
