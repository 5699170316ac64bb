// A time stamp: its date and time as text, arrows that step the part with the caret, and a button for a calendar.
#pragma once
#include "heapobjs/DDO.h"
#include "qxrt/Time.h"

class StdAbsTime final : public DDO {
public:
    ATime128 absTime_min, absTime_max;  // the control's range
    double absTime_inc;                 // seconds between two steps; 0: any time

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr BeginLoadData(HeapLoad& load) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t PrepareGrow(uint32_t options, GrowRecord& grow) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // Where a change of the value begins: one that was never set shows 0:00, which is another time.
    ATime128 StartOfChange(const ATime128& value) const;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t RangeProperty(uint32_t which, PropCall& call);

private:
    uint32_t Browse();
};
