// Classes that have no functions of their own yet: their objects are what their nearest ancestor here is. They are
// loaded with the fields that it knows, and show the parts that they have. Whoever builds a class removes its line.
#include "heapobjs/DDO.h"
#include "heapobjs/MultiLabel.h"

static HeapClassRegistration<BasicObject> gBasicObjects[] = {
    {5, "PrVIPartList", -1, "None"},
    {127, "Connector Pane", -1, "GNRC"},
    {132, "EditSelRec", -1, "BKUP"},
    {133, "Backup Heap Extension", -1, "BKUP"},
    {134, "Transaction Table", -1, "BKUP"},
    {135, "TextSelRec", -1, "BKUP"},
    {136, "Object Info Table", -1, "BKUP"},
    {137, "Recipe Backup", -1, "BKUP"},
    {138, "Recipe", -1, "BKUP"},
    {139, "Data Backup", -1, "BKUP"},
    {177, "SubVIFromSel Backup", -1, "BKUP"},
    {178, "SelList Backup", -1, "BKUP"},
    {247, "SubVIFromCodeGen Backup", -1, "BKUP"},
};
static HeapClassRegistration<Cosmetic> gSceneDisplayClass(352, "SceneDisplayCosm", 9, "COSM");
static HeapClassRegistration<MultiLabel> gBigMultiLabelClass(kBigMultiLabelClass, "BigMultiLabel", kMultiLabelClass,
                                                             "COSM");
static HeapClassRegistration<DDO> gDDOs[] = {
    {92, "Table", 77, "DDO "},
    {97, "UserItem", 77, "DDO "},
    {105, "Listbox", 77, "DDO "},
    {171, "OleVariant", 77, "DDO "},
    {175, "ActiveX Container", 77, "DDO "},
    {226, "Digital Table", 233, "DDO "},
    {233, "Base Table Control", 77, "DDO "},
    {234, "Base Listbox Control", 233, "DDO "},
    {238, "Plug-in Control", 77, "DDO "},
    {241, "Stub DDO", 77, "DDO "},
    {258, "DIdereda", 207, "DDO "},
    {305, "Scene Graph", 77, "DDO "},
};
static HeapClassRegistration<Part> gParts[] = {
    {242, "GraphSplitBar", 201, "GNRC"},
};
