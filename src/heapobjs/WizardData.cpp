/*
 * Registers the class for loading and saving, and lists its four saved fields in a table built at
 * the first call and chained to Part's, so that Part's fields are saved too.
 */
#include "heapobjs/WizardData.h"

#include "heapobjs/HeapObjSaveTable.h"

static HeapClassRegistration<WizardData> gClass(kWizardDataClass, "WizardData", kPartClass, "COSM");

static const SaveField kFields[] = {
    Saved<&WizardData::wizID>("wizID", kSaveInt32),
    Saved<&WizardData::wizVersion>("wizVersion", kSaveInt32),
    Saved<&WizardData::wizDataID>("wizDataID", kSaveInt32),
    Saved<&WizardData::wizDataH>("wizDataH", kSaveLStr),
};
const HeapObjSaveTable& WizardData::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Part::Table());
    return table;
}
