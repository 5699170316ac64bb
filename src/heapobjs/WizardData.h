// What a wizard wanted to know again of a control that it has made.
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
