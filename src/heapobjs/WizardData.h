// The settings with which a wizard has made a control, for editing it again.
#pragma once
#include "heapobjs/Part.h"

constexpr int32_t kWizardDataClass = 166;

class WizardData final : public Part {
public:
    int32_t wizID, wizVersion, wizDataID;
    LStrHandle wizDataH;  // owned

    const HeapObjSaveTable& SaveTable() const override;
    BasicObject* Create() override { return this; }
    uint32_t Message(int32_t, ObjMessage&) override { return 0; }
};
