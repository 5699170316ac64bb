// Classes that have no functions of their own yet: their objects are what their nearest ancestor here is. They are
// loaded with the fields that it knows, and show the parts that they have. Whoever builds a class removes its line.
#include "heapobjs/DDO.h"
#include "heapobjs/MultiLabel.h"

static HeapClassRegistration<BasicObject> gBasicObjects[] = {
    {5, "PrVIPartList", -1, "None"},
};
static HeapClassRegistration<MultiLabel> gBigMultiLabelClass(kBigMultiLabelClass, "BigMultiLabel", kMultiLabelClass,
                                                             "COSM");
static HeapClassRegistration<DDO> gDDOs[] = {
    {233, "Base Table Control", 77, "DDO "},
    {234, "Base Listbox Control", 233, "DDO "},
    {238, "Plug-in Control", 77, "DDO "},
};
