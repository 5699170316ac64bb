// The fourteen plain number types, and functions that make them.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDNumericImp.h"

#define TD_NUMERIC_KINDS(X)                                                                                    \
    X(Int8, kTCInt8) X(Int16, kTCInt16) X(Int32, kTCInt32) X(Int64, kTCInt64) X(UInt8, kTCUInt8)               \
    X(UInt16, kTCUInt16) X(UInt32, kTCUInt32) X(UInt64, kTCUInt64) X(Float32, kTCFloat32)                      \
    X(Float64, kTCFloat64) X(FloatExt, kTCFloatExt) X(Complex64, kTCComplex64) X(Complex128, kTCComplex128)    \
    X(ComplexExt, kTCComplexExt)

// The plain code of a number, without the addition for items or units. Other codes stay.
constexpr uint16_t PlainNumericCode(uint16_t code) { return code >= 1 && code <= 30 ? code & ~0x10 : code; }

#define TD_NUMERIC_CLASS(name, code)                                                      \
    class TD##name##Imp final : public TDBasicNumericImp {                                \
    public:                                                                               \
        TD##name##Imp() : TDBasicNumericImp(code) {}                                      \
        TDImpPtr MakeNew() const override;                                                \
        void Accept(ITDVisitor& visitor) override;                                        \
        static bool IsKind(const TDImp& td) { return PlainNumericCode(td.TypeCode()) == code; } \
    };
TD_NUMERIC_KINDS(TD_NUMERIC_CLASS)
#undef TD_NUMERIC_CLASS

void RegisterNumericFactories();  // called when the type manager starts

// typeCode: of U8, U16 or U32.
TDImpPtr MakeEnumTD(uint16_t typeCode, const TDEnumImpPtr& items, const char* name = nullptr);
const TDImpPtr& GetEventTypeTDR();      // the enumeration "Event Type"
TDImpPtr GetNumericRepresentationTD();  // the enumeration "Numeric Representation"; interned
int32_t NumericRepresentation(const TDImpPtr& type);  // the type's item in it; -1 for none
void WriteNumericRepresentation(const TDImpPtr& type, const TDImpPtr& outType, void* outData);

// Make a number type with another representation. It has the source's name and type definition, and its items or units
// if possible.
// writable; null for a code that is no number.
TDImpPtr MakeNumericTDWithCode(const TDImpPtr& source, uint16_t typeCode);
TDImpPtr NumericTDWithCode(const TDImpPtr& source, uint16_t typeCode);      // interned
