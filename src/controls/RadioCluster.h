// Clusters of buttons of which one is pressed. The value is the number of that button; what each button reads as its
// own value follows from it.
#pragma once
#include "heapobjs/Cluster.h"

class RadioCluster final : public StdCluster {
public:
    // The user can release all: the value is 0 then, and 1 for the first button.
    static constexpr uint32_t kMayHaveNone = 0x4000000;
    int32_t tdOffset, dsOffset;  // only in older files

    const HeapObjSaveTable& SaveTable() const override;
    void* DataPtr(BasicObject* button, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Invalidate(int32_t mode) override;

    void RaiseButtonChanges(int32_t before, int32_t now);  // places in the cluster; -1: none

protected:
    uint32_t ShowElement(DDO* button, int32_t index, const void* old, const void* value, int32_t form) override;
    uint32_t MoveFocusOn(uint32_t reply, ActionRecord& record) override;

private:
    int32_t PressedIndex(const void* value) const;  // -1 when none is pressed
    DDO* ButtonOn(DoitStep at) const;               // the button on the path; null: none
    uint32_t TakePress(DDO* button, bool isPressed);
    bool LeadsToButton(const ActionRecord& record) const;
    uint32_t OfferFocusToPressed(ActionRecord& record);
    uint32_t PressNext(bool isForward, ActionRecord& record);
};
