/*
 * Answers questions about classes of referenced objects from a fixed table, whose rows give a
 * name, the type of references and the parent's row. GetObjInfoTableIdx asks the type of each row
 * for its class id and so fills the map from ids to rows, on which names and descent rest. Before
 * that, and after the disposal, no id has a row. Ids and rows are different numbers: a caller with
 * an id must get the row first before it asks for a type or a parent.
 */
#include "typedesc/ObjectClasses.h"

#include <algorithm>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "tdcore/TDQXObjOMId.h"
#include "typedesc/CompatibilityTypes.h"

namespace {

// Parents are given by position: {"PolymorphicVI", 120, 2} descends from row 2, VI. A row inserted
// in the middle would shift these numbers, so new ones belong at the end.
struct PropClassRec {
    const char* name;
    int16_t typeIndex;  // the type of references to it, as a compatibility type
    int16_t parent;     // the row of its parent; -1: none
};
// The order is that of the rows, which others refer to.
// clang-format off
constexpr PropClassRec gQXObjs[] = {
    {"Generic", 33, -1}, {"Application", 34, -1}, {"VI", 35, -1}, {"Project", 37, -1}, {"ProjectItem", 45, -1},
    {"PolymorphicVI", 120, 2}, {"FacadeVI", 95, 2}, {"Library", 46, 4}, {"Variable", 61, -1}, {"TagSet", 58, -1},
    {"MethodVI", 108, 2}, {"XInterfaceLibrary", 141, 7}, {"DIderedaLibrary", 40, 11}, {"QXTarget", 38, -1},
    {"Provider", 59, -1}, {"CopyOperation", 54, -1}, {"TargetItem", 39, 4}, {"ProjectItemType", 57, -1},
    {"CopyItem", 53, -1}, {"CopyConflict", 52, -1}, {"CopyExpert", 86, -1}, {"Scene", 462, -1},
    {"SceneTexture", 447, 21}, {"SceneNode", 460, 21}, {"SceneLight", 453, 23}, {"SceneDrawable", 458, 21},
    {"SceneGeometry", 459, 25}, {"SceneMesh", 455, 26}, {"SceneHeightField", 451, 26}, {"SceneCylinder", 450, 26},
    {"SceneSphere", 454, 26}, {"SceneCone", 449, 26}, {"SceneBox", 448, 26}, {"SceneObject", 445, 23},
    {"SceneClipPlane", 452, 23}, {"SceneWindow", 456, 21}, {"PropertyFolder", 122, 4}, {"XPropertyFolder", 62, 36},
    {"LibraryData", 56, 4}, {"SceneText", 457, 25}, {"SubsystemVI", 144, 2}, {"ProjectFilesViewItem", 390, -1},
    {"QXClassPropDefFolder", 150, 4}, {"GObject", 55, 0}, {"Plot", 73, 0}, {"Cursor", 70, 0}, {"Decoration", 90, 43},
    {"Text", 68, 46}, {"NumericText", 72, 47}, {"Scale", 126, 43}, {"ColorScale", 69, 49}, {"GraphScale", 71, 49},
    {"ColorGraphScale", 76, 49}, {"Control", 51, 43}, {"ColorBox", 83, 53}, {"Boolean", 80, 53}, {"RefNum", 124, 53},
    {"TypedRefNum", 135, 56}, {"QXVariant", 138, 53}, {"Path", 145, 53}, {"ListBox", 105, 53}, {"Table", 134, 53},
    {"Array", 79, 53}, {"Picture", 117, 53}, {"ActiveXContainer", 115, 53}, {"Numeric", 112, 53}, {"Digital", 92, 65},
    {"NamedNumeric", 111, 65}, {"Enum", 94, 67}, {"Ring", 125, 67}, {"ColorRamp", 84, 65},
    {"NumericWithScale", 113, 65}, {"Slide", 128, 71}, {"Knob", 104, 71}, {"GraphChart", 99, 53},
    {"WaveformChart", 139, 74}, {"WaveformGraph", 140, 74}, {"IntensityChart", 102, 74}, {"IntensityGraph", 103, 74},
    {"String", 130, 53}, {"IOName", 100, 53}, {"ComboBox", 85, 79}, {"Cluster", 82, 53}, {"Panel", 48, 43},
    {"MulticolumnListbox", 106, 53}, {"WaveformData", 107, 53}, {"PEMSOTag", 89, 80}, {"DAQChannelName", 88, 80},
    {"VISAResourceName", 137, 80}, {"IVILogicalName", 101, 80}, {"SlideScale", 75, 49}, {"PageSelector", 133, 53},
    {"Page", 116, 0}, {"TabControl", 132, 91}, {"ConnectorPane", 49, 0}, {"PlivexName", 87, 80},
    {"QXObjectRefNum", 114, 56}, {"VIRefNum", 136, 96}, {"AbsTime", 78, 53}, {"DigitalTable", 93, 53},
    {"TreeControl", 60, 53}, {"GenClassTagRef", 98, 80}, {"GenClassRef", 96, 56}, {"SubPanel", 131, 53},
    {"RotaryColorScale", 74, 50}, {"PlugInControl", 119, 53}, {"PlugInDDODummyContainer", 118, 53},
    {"GenClassTagFlatRef", 97, 80}, {"RadioButtonsControl", 123, 82}, {"Pane", 77, 43},
    {"BuildSpecification", 121, 4}, {"Pixmap", 143, 53}, {"XYGraph", 142, 76}, {"Splitter", 129, 43},
    {"QXClassLibrary", 148, 7}, {"DAzavLibrary", 41, 11}, {"Scrollbar", 127, 53}, {"MixedSignalGraph", 110, 74},
    {"SceneGraphDisplay", 461, 53}, {"QarnixClassControl", 81, 53}, {"DigitalGraph", 91, 76},
    {"StatechartLibrary", 146, 7}, {"MixedCheckbox", 109, 53}, {"MultiSegmentPipe", 147, 53}, {"Bus", 28, 0},
    {"StubDDO", 393, 53}, {"DataValRefNum", 151, 57}, {"Set", 436, 53}, {"Map", 437, 53},
};
// clang-format on

// Heap classes in ascending order, and the class id for objects of each.
constexpr struct { int16_t heapClass, classId; } kOfHeapClasses[] = {
    {9, 4},     {10, 5},    {13, 5},    {76, 31},   {77, 6},    {79, 8},    {80, 18},    {81, 27},   {82, 14},
    {83, 30},   {85, 9},    {86, 7},    {87, 34},   {88, 20},   {89, 21},   {91, 11},    {92, 13},   {94, 24},
    {95, 15},   {96, 78},   {97, 6},    {101, 19},  {105, 12},  {127, 56},  {143, 40},   {148, 28},  {149, 5},
    {175, 16},  {181, 29},  {184, 47},  {194, 10},  {195, 55},  {199, 54},  {207, 66},   {223, 60},  {224, 5},
    {225, 13},  {226, 61},  {230, 12},  {231, 65},  {238, 70},  {239, 72},  {241, 132},  {258, 6},   {268, 102},
    {284, 75},  {285, 76},  {297, 90},  {305, 100}, {317, 130}, {332, 123}, {389, 136},  {390, 137},
};

// There are two runs of ids: from 0 for objects on panels and others, and from kFirstDiagramId for those on diagrams.
constexpr int32_t kPanelIds = 140, kFirstDiagramId = 16384, kIds = 310;
// The row for each place that PlaceOf answers. Places that no row claims stay 0, the row of
// Generic; place 0 itself collects the invalid ids.
int16_t gRows[kIds];
// Tells a filled map from a cleared one, whose zeros would otherwise read as Generic.
bool gKnown;

// Puts both runs of ids one behind the other: 139 stays 139, 16384 becomes 140, and 16553 becomes
// 309, the last place. Ids outside of the runs, such as 0, 140 or 16554, get place 0.
int32_t PlaceOf(int32_t classId) {
    const int32_t place = classId < kFirstDiagramId ? classId : classId - kFirstDiagramId + kPanelIds;
    const bool isId = classId >= kFirstDiagramId ? place < kIds : classId > 0 && classId < kPanelIds;
    return isId ? place : 0;
}

}  // namespace

void GetObjInfoTableIdx() {
    DisposeObjInfoTableIdx();
    gKnown = true;
    for (int16_t row = 0; row < static_cast<int16_t>(std::size(gQXObjs)); row++) {
        const TDImpPtr& type = GetCompatibilityTableTDR(static_cast<uint32_t>(gQXObjs[row].typeIndex));
        if (type.IsQXObjRefnum())
            gRows[PlaceOf(type.OMIdKind())] = row;
        else
            DbgMsg(kDWarn) << "GetObjInfoTableIdx : TDR in gNewTDTable referenced from gQXObjs is NULL";
    }
    // This must follow the loop, as a row whose type has an id out of range is written to place 0
    // too.
    gRows[0] = -1;
}

void DisposeObjInfoTableIdx() {
    gKnown = false;
    std::fill(std::begin(gRows), std::end(gRows), int16_t{0});
}

// Works without the map. The gaps, such as 45 and 86, and all ids of diagrams give false.
bool QXObjClassExists(int32_t classId) {
    constexpr struct { int32_t first, last; } kRuns[] = {{1, 44}, {46, 62}, {65, 85}, {87, 106}, {110, 138}};
    return std::any_of(std::begin(kRuns), std::end(kRuns),
                       [classId](const auto& run) { return classId >= run.first && classId <= run.last; });
}
int32_t QXObjClassTableIndex(int32_t classId) {
    return gKnown ? gRows[PlaceOf(classId)] : -1;
}

int32_t QXObjClassCount() {
    return static_cast<int32_t>(std::size(gQXObjs));
}
// Row 0 is the answer both for Generic and for ids without a row, so the id decides whether the
// name is given.
const char* QXObjClassName(int32_t classId) {
    const int32_t row = QXObjClassTableIndex(classId);
    return row > 0 || (!row && classId == kGenericRefClass) ? gQXObjs[row].name : nullptr;
}
// The row isn't checked. A caller must sort out the -1 of QXObjClassTableIndex before.
const TDImpPtr& QXObjClassType(int32_t row) {
    return GetCompatibilityTableTDR(static_cast<uint32_t>(gQXObjs[row].typeIndex));
}
int32_t QXObjClassParent(int32_t row) {
    return gQXObjs[row].parent;
}

// Climbs from row to row until it meets the ancestor or runs out of parents. From row 5,
// PolymorphicVI, it reaches row 2, VI, and answers true; when asked for row 0, it goes on to -1
// and answers false.
bool QXObjClassIsA(int32_t classId, int32_t ancestorId) {
    // Equal ids match even while the map is empty.
    if (classId == ancestorId) return true;
    const int32_t ancestor = QXObjClassTableIndex(ancestorId);
    if (ancestor < 0) return false;
    int32_t row = QXObjClassTableIndex(classId);
    while (row >= 0 && row != ancestor) row = gQXObjs[row].parent;
    return row >= 0;
}

// The name must be checked as well, because an id without a row of its own has the row of Generic
// and would pass as its descendant.
bool QXObjClassIsHeapObject(int32_t classId) {
    return QXObjClassExists(classId) && QXObjClassName(classId) && QXObjClassIsA(classId, kGenericRefClass);
}

// The binary search needs the heap classes in ascending order. For 76 it answers 31; for 78 it
// stops at the entry of 79, which isn't equal, and answers 0.
int32_t QXObjClassOfHeapClass(int32_t heapClass) {
    const auto* const found = std::lower_bound(std::begin(kOfHeapClasses), std::end(kOfHeapClasses), heapClass,
                                               [](const auto& row, int32_t id) { return row.heapClass < id; });
    return found != std::end(kOfHeapClasses) && found->heapClass == heapClass ? found->classId : 0;
}

// A listed class takes its descendants with it: the parent of XInterfaceLibrary is Library, so
// neither has data. While the map is empty, only the listed ids themselves are found.
bool QXObjClassHasData(int32_t classId) {
    constexpr int16_t kWithout[] = {1,   80,  81,  82,  84,  85,  93,  94,  95,  96,  97,  98, 99,
                                    104, 105, 106, 110, 111, 112, 113, 114, 115, 116, 117, 118};
    return std::none_of(std::begin(kWithout), std::end(kWithout),
                        [classId](int32_t without) { return QXObjClassIsA(classId, without); });
}
