/*
 * Shows a Boolean as one byte, either in place at the caller's address or as a copy inside the
 * object. The factory picks the form, and the getter and setter work alike on both through m_data.
 */
#include "InterfaceToData/QXDataImpl.h"

namespace {

const QXDataKind kBoolean{IID_IQXBoolean, IID_IQXBoolean,
                          "CQXBoolean::CQXBoolean(IQXBooleanTypeDescriptor) : NULL typeDesc"};

class CQXBoolean final : public CQXDataImpl<IQXBoolean, IQXBooleanTypeDescriptor, uint8_t> {
public:
    CQXBoolean(IQXBooleanTypeDescriptor* type, uint8_t* data) : CQXDataImpl(kBoolean, type, data) {}
    CQXBoolean(IQXBooleanTypeDescriptor* type, uint8_t value) : CQXDataImpl(kBoolean, type, value, false) {}
    uint8_t GetValue() override { return *m_data; }
    // Stores the byte without reducing it to 0 or 1, so 2 reads back as 2.
    MgErr SetValue(int32_t value) override {
        *m_data = static_cast<uint8_t>(value);
        return kErrNone;
    }
    void* GetInternalDataPtr(bool releaseOwnership) override { return DataPtr(releaseOwnership); }
};

}  // namespace

MgErr QXBooleanInterfaceFactory(IQXBooleanTypeDescriptor* type, void* data, bool makeCopy, IQXData** out) {
    if (!out || (makeCopy && !data)) return kErrBadArg;
    auto* place = static_cast<uint8_t*>(data);
    if (!makeCopy) return AnswerNew<IQXData>(new (std::nothrow) CQXBoolean(type, place), out);
    // Passing the byte instead of its address selects the value form.
    return AnswerNew<IQXData>(new (std::nothrow) CQXBoolean(type, *place), out);
}
