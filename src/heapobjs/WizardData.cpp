// What a wizard wanted to know again of an object that it has made. Programs don't show it.
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Part.h"

namespace {

class WizardData final : public Part {
public:
    int32_t wizID, wizVersion, wizDataID;
    LStrHandle wizDataH;  // owned

    const HeapObjSaveTable& SaveTable() const override;
    BasicObject* Create() override { return this; }
    uint32_t Message(int32_t, ObjMessage&) override { return 0; }
};
HeapClassRegistration<WizardData> gClass(166, "WizardData", kPartClass, "COSM");

const SaveField kFields[] = {
    Saved<&WizardData::wizID>("wizID", kSaveInt32),
    Saved<&WizardData::wizVersion>("wizVersion", kSaveInt32),
    Saved<&WizardData::wizDataID>("wizDataID", kSaveInt32),
    Saved<&WizardData::wizDataH>("wizDataH", kSaveLStr),
};
const HeapObjSaveTable& WizardData::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Part::Table());
    return table;
}

}  // namespace
