// A waveform or other measurement data: a wrapper around the control that shows its fields, to which nearly everything
// goes on.
#pragma once
#include "heapobjs/DDO.h"

class StdMeasureData final : public DDO {
public:
    DDO* Fields() const;  // null in a damaged panel

    BasicObject* Init(Point place, int16_t templateId) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

private:
    bool FieldsFit(const DDO* fields) const;  // a damaged file can have a control of another type there
};
