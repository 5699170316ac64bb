// Clusters of buttons of which one is pressed. The value is the number of that one; what a button reads as its own is
// made of it.
#pragma once
#include "heapobjs/Cluster.h"

class RadioCluster final : public StdCluster {
public:
    static constexpr uint32_t kMayHaveNone = 0x4000000;  // pressed: value 0 says so, and the first button is 1
    int32_t tdOffset, dsOffset;                          // only in older files

    const HeapObjSaveTable& SaveTable() const override;
    void* DataPtr(BasicObject* button, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Invalidate(int32_t mode) override;

    void RaiseButtonChanges(int32_t before, int32_t now);  // their places; others than those of buttons are none

protected:
    uint32_t ShowElement(DDO* button, int32_t index, const void* old, const void* value, int32_t form) override;
    uint32_t MoveFocusOn(uint32_t reply, ActionRecord& record) override;

private:
    int32_t PressedIndex(const void* value) const;  // -1 for none
    DDO* ButtonOn(DoitStep at) const;               // to which the path leads; null for none
    uint32_t TakePress(DDO* button, bool isPressed);
    uint32_t OfferFocusToPressed(ActionRecord& record);
    uint32_t PressNext(bool isForward, ActionRecord& record);
};
