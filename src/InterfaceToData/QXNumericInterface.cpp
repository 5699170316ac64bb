// Interfaces of numbers: one class for each kind of number.
#include "InterfaceToData/QXDataImpl.h"
#include "qxrt/Errors.h"

namespace {

constexpr InterfaceId kInt8Class = MakeInterfaceId(0x9F85A9A5, 0x7A4E, 0x4B7A, 0xB442144CFC117D80);
constexpr InterfaceId kInt16Class = MakeInterfaceId(0x7244B544, 0x96B4, 0x4C41, 0xB7138C87247393CD);
constexpr InterfaceId kInt32Class = MakeInterfaceId(0xB1D20CFF, 0x40F9, 0x45DD, 0x848094AB76BC8734);
constexpr InterfaceId kInt64Class = MakeInterfaceId(0xD95A0C82, 0xD3C2, 0x47F7, 0xBDC866D6FDDD4460);
constexpr InterfaceId kuInt8Class = MakeInterfaceId(0x66253756, 0x626E, 0x45FB, 0x9866CAFE2660F537);
constexpr InterfaceId kuInt16Class = MakeInterfaceId(0x7154F378, 0x72EB, 0x44F4, 0x95933D250D359EF9);
constexpr InterfaceId kuInt32Class = MakeInterfaceId(0x6AF5F634, 0xFB90, 0x4D0E, 0xA0BCCF731A70859E);
constexpr InterfaceId kuInt64Class = MakeInterfaceId(0x781851B7, 0x2580, 0x4558, 0xBD9780B6DE55F6F1);
constexpr InterfaceId kFloat32Class = MakeInterfaceId(0x64D04D6A, 0x4CCA, 0x45C6, 0xB04DB4927259542C);
constexpr InterfaceId kFloat64Class = MakeInterfaceId(0xA3689718, 0xE1C4, 0x4C77, 0x9D5DFA02CD8BE7B9);
constexpr InterfaceId kFloatExtClass = MakeInterfaceId(0x07B379CB, 0x3679, 0x4E5E, 0xB59B42D1B860AF41);
constexpr InterfaceId kComplex64Class = MakeInterfaceId(0x968ACA8A, 0x8B59, 0x4B31, 0x81206EB643B00B17);
constexpr InterfaceId kComplex128Class = MakeInterfaceId(0x78D3A1C1, 0x43EC, 0x4C8F, 0x9BBB4B8B1BD280AA);
constexpr InterfaceId kComplexExtClass = MakeInterfaceId(0x16DAB752, 0x58F0, 0x4B3E, 0x853CC30FAD3057A5);
constexpr char kNoType[] = "CQXNumeric::CQXNumeric(IQXNumericTypeDescriptor) : NULL typeDesc";

template <class Interface, class E = typename Interface::Element>
class CQXNumeric final : public CQXDataImpl<Interface, IQXNumericTypeDescriptor, E> {
public:
    using CQXNumeric::CQXDataImpl::CQXDataImpl;
    E GetValue() override { return *this->m_data; }
    MgErr SetValue(E value) override {
        *this->m_data = value;
        return kErrNone;
    }
    void* GetInternalDataPtr(bool releaseOwnership) override { return this->DataPtr(releaseOwnership); }
};

template <class Interface>
IQXData* NewNumeric(const QXDataKind& kind, IQXNumericTypeDescriptor* type, void* data, bool makeCopy) {
    using Element = typename Interface::Element;
    auto* place = static_cast<Element*>(data);
    if (!makeCopy) return new (std::nothrow) CQXNumeric<Interface>(kind, type, place);
    return new (std::nothrow) CQXNumeric<Interface>(kind, type, *place, false);
}

// By type code, from 1 on.
const struct {
    QXDataKind kind;
    IQXData* (*make)(const QXDataKind& kind, IQXNumericTypeDescriptor* type, void* data, bool makeCopy);
} kNumbers[] = {
    {{IID_IQXInt8, kInt8Class, kNoType}, NewNumeric<IQXInt8>},
    {{IID_IQXInt16, kInt16Class, kNoType}, NewNumeric<IQXInt16>},
    {{IID_IQXInt32, kInt32Class, kNoType}, NewNumeric<IQXInt32>},
    {{IID_IQXInt64, kInt64Class, kNoType}, NewNumeric<IQXInt64>},
    {{IID_IQXuInt8, kuInt8Class, kNoType}, NewNumeric<IQXuInt8>},
    {{IID_IQXuInt16, kuInt16Class, kNoType}, NewNumeric<IQXuInt16>},
    {{IID_IQXuInt32, kuInt32Class, kNoType}, NewNumeric<IQXuInt32>},
    {{IID_IQXuInt64, kuInt64Class, kNoType}, NewNumeric<IQXuInt64>},
    {{IID_IQXFloat32, kFloat32Class, kNoType}, NewNumeric<IQXFloat32>},
    {{IID_IQXFloat64, kFloat64Class, kNoType}, NewNumeric<IQXFloat64>},
    {{IID_IQXFloatExt, kFloatExtClass, kNoType}, NewNumeric<IQXFloatExt>},
    {{IID_IQXComplex64, kComplex64Class, kNoType}, NewNumeric<IQXComplex64>},
    {{IID_IQXComplex128, kComplex128Class, kNoType}, NewNumeric<IQXComplex128>},
    {{IID_IQXComplexExt, kComplexExtClass, kNoType}, NewNumeric<IQXComplexExt>},
};

}  // namespace

MgErr QXNumericInterfaceFactory(uint16_t typeCode, IQXNumericTypeDescriptor* type, void* data, bool makeCopy,
                                IQXData** out) {
    if (!out || (makeCopy && !data)) return kErrBadArg;
    const bool isEnum = typeCode >= kTCEnumUInt8 && typeCode <= kTCEnumUInt32;
    const uint16_t plain = isEnum ? typeCode - kTCEnumUInt8 + kTCUInt8 : typeCode;
    if (plain < kTCInt8 || plain > kTCComplexExt) {
        DbgMsg(kDWarnInternal) << "QXNumericInterfaceFactory : Unable to Handle Type Code = "
                               << static_cast<int16_t>(typeCode);
        return kErrTypeNotSupported;
    }
    const auto& number = kNumbers[plain - kTCInt8];
    return AnswerNew(number.make(number.kind, type, data, makeCopy), out);
}
