// Classes that have no functions of their own yet: their objects are what their nearest ancestor here is. They are
// loaded with the fields that it knows, and show the parts that they have. Whoever builds a class removes its line.
#include "controls/Numeric.h"
#include "heapobjs/DDO.h"
#include "heapobjs/MultiLabel.h"

static HeapClassRegistration<BasicObject> gBasicObjects[] = {
    {5, "PrVIPartList", -1, "None"},
    {127, "Connector Pane", -1, "GNRC"},
};
static HeapClassRegistration<Cosmetic> gSceneDisplayClass(352, "SceneDisplayCosm", 9, "COSM");
static HeapClassRegistration<MultiLabel> gBigMultiLabelClass(kBigMultiLabelClass, "BigMultiLabel", kMultiLabelClass,
                                                             "COSM");
static HeapClassRegistration<StdNumeric> gNumerics[] = {
    {86, "Color Box", 80, "DDO "},
    {101, "Color Ramp", 80, "DDO "},
};
static HeapClassRegistration<DDO> gDDOs[] = {
    {85, "RefNum", 270, "DDO "},
    {92, "Table", 77, "DDO "},
    {95, "Picture", 77, "DDO "},
    {96, "Pixmap", 77, "DDO "},
    {97, "UserItem", 77, "DDO "},
    {105, "Listbox", 77, "DDO "},
    {171, "OleVariant", 77, "DDO "},
    {175, "ActiveX Container", 77, "DDO "},
    {184, "MeasurementData", 77, "DDO "},
    {194, "QxVariant", 77, "DDO "},
    {207, "SubPanelControl", 77, "DDO "},
    {226, "Digital Table", 233, "DDO "},
    {233, "Base Table Control", 77, "DDO "},
    {234, "Base Listbox Control", 233, "DDO "},
    {238, "Plug-in Control", 77, "DDO "},
    {241, "Stub DDO", 77, "DDO "},
    {258, "DIdereda", 207, "DDO "},
    {268, "Qarnix Object DDO", 270, "DDO "},
    {270, "Base RefNum", 77, "DDO "},
    {297, "Scrollbar", 77, "DDO "},
    {305, "Scene Graph", 77, "DDO "},
    {317, "Multi-Segment Pipe", 77, "DDO "},
    {332, "Ternary", 77, "DDO "},
    {389, "Set", 402, "DDO "},
    {390, "Map", 402, "DDO "},
    {402, "Col", 77, "DDO "},
};
static HeapClassRegistration<Part> gWizardDataClass(166, "WizardData", 201, "COSM");
