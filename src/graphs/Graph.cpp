/*
 * Carries a graph through loading, copying and disposal, and hands out the values that its legends
 * and value displays show. The object points to two separate records, graphData and intensity,
 * whose layout is described by types in a table, so they are made, copied and freed through these
 * types. Loading passes tag by tag through LoadObjectData and ends in EndLoadData, which adds what
 * the panel lacked. CompleteCopy gives a copied graph records of its own, whereas CopyPrivateData
 * fills the existing records from another graph. DataPtr depends on graphData and answers null for
 * parts while it is missing.
 */
#include "graphs/Graph.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "graphs/ChartHistories.h"
#include "graphs/Charts.h"
#include "graphs/CursorLegend.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphRecords.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphUnits.h"
#include "graphs/PlotAreas.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjTrees.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

static HeapClassRegistration<StdGraph> gClass(kGraphClass, "Graph/Chart", kDDOClass, "DDO ");

// Indexes into the type table. EnsureRecord checks that the size of the type there equals that of
// the struct, so the two must be changed together.
constexpr int32_t kGraphDataType = 452, kIntensityDataType = 471;

// Fields with a member are loaded by the general code. Those marked SavedByClass have none, and
// reach LoadObjectData of this class, which must know what to do with their tags.
static const SaveField kFields[] = {
    Saved<&StdGraph::histTD>("histTD", kSaveTypeID),
    Saved<&StdGraph::histTDOffset>("histTDOffset", kSaveInt32),
    Saved<&StdGraph::pMapOfst>("pMapOfst", kSaveInt32),
    Saved<&StdGraph::legendLbl>("legendLbl", kSaveOwnObject),
    Saved<&StdGraph::activePlot>("activePlot", kSaveInt32),
    Saved<&StdGraph::textDivider>("textDivider", kSaveInt32),
    Saved<&StdGraph::activeXScale>("activeXScale", kSaveInt32),
    Saved<&StdGraph::activeYScale>("activeYScale", kSaveInt32),
    Saved<&StdGraph::graphCursor>("graphCursor", kSaveInt16),
    Saved<&StdGraph::graphType>("graphType", kSaveInt16),
    SavedByClass("autoScaleDelay"),
    Saved<&StdGraph::activeBus>("activeBus", kSaveInt32),
    SavedByClass("GraphMPlot"),
    SavedByClass("GraphActivePlot"),
    SavedByClass("GraphActiveCursor"),
    SavedByClass("GraphFlags"),
    SavedByClass("GraphTreeData"),
    SavedByClass("GraphPlotImages"),
    SavedByClass("GraphActivePort"),
    SavedByClass("GraphCursorButtons"),
    SavedByClass("GraphCursorLegendData"),
    SavedByClass("GraphPlotLegendData"),
    SavedByClass("GraphMinPlotNum"),
    SavedByClass("GraphBusOrg"),
    SavedByClass("GraphScalePalette"),
    SavedByClass("GraphScaleData"),
    SavedByClass("IntensityGraphCT"),
    SavedByClass("IntensityGraphBMP"),
    SavedByClass("IntensityGraphBounds"),
    SavedByClass("GraphMPlot2013"),
    SavedByClass("GraphBusOrg2013"),
    SavedByClass("GraphCursors2014"),
    SavedByClass("GraphAnnotations2014"),
};
// Built at the first call and then shared by all graphs. It is linked to the table of the DDO,
// which describes the inherited fields.
const HeapObjSaveTable& StdGraph::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
// Tells the graph's tags from inherited ones, which can be of the kind kSaveByClass as well.
static bool HasOwnField(int32_t tag) {
    return std::any_of(std::begin(kFields), std::end(kFields), [&](const SaveField& one) { return one.Tag() == tag; });
}
SaveLoadErr StdGraph::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    // Must come first: this tag is in kFields with the same kind as the records, so the next line
    // would pass it to LoadGraphRecords.
    if (tag.id == SaveTag("autoScaleDelay")) return load.reader.ReadFloat32(&autoScaleDelay);
    if (field.kind == kSaveByClass && HasOwnField(tag.id)) return LoadGraphRecords(this, tag.id, load.reader);
    return DDO::LoadObjectData(load, tag, field);
}
// The steps depend on their order. The history and graphData are created if loading brought none,
// so the helpers after them find a record. The cursor legend is rebuilt last, when the base class
// has finished loading.
MgErr StdGraph::EndLoadData(HeapLoad& load) {
    if (IsChart()) objFlags |= kGraphIsChart;
    if (const MgErr err = IsChart() && !ownHistory ? MakeOwnChartRecord(this) : MgErr{kErrNone}) return err;
    if (MgErr err = EnsureGraphData(this)) return err;
    DescribeNewScales(this);
    PinGraphRecords(this);
    if (const MgErr err = DDO::EndLoadData(load)) return err;
    RebuildCursorLegend(this);
    return kErrNone;
}

template <class Record>
static MgErr EnsureRecord(Record** record, int32_t typeIndex) {
    // An existing record is kept, so this can be called at any time.
    if (*record) return kErrNone;
    const TDImpPtr& type = LazyInitTDRTableEntry(typeIndex);
    if (type.DataSize() != sizeof(Record)) return kErrBadArg;
    auto made = reinterpret_cast<Record*>(DSNewPClr(sizeof(Record)));
    if (!made) return kErrNoMemory;
    // Inflating may fail halfway, so the parts made so far are released before the block itself.
    // The caller's pointer is set only after success and never refers to a half-made record.
    if (type.InflateDefData(made, false, true)) {
        type.DeflateDataEx(made, true);
        DSDisposePtr(reinterpret_cast<UPtr>(made));
        return kErrNoMemory;
    }
    *record = made;
    return kErrNone;
}
template <class Record>
static void DisposeRecord(Record** record, int32_t typeIndex) {
    // The pointer is cleared first, which makes a second call harmless. The contents must go
    // before the block, since the record holds handles that would be lost with it.
    if (Record* old = std::exchange(*record, nullptr)) {
        LazyInitTDRTableEntry(typeIndex).DeflateDataEx(old, true);
        DSDisposePtr(reinterpret_cast<UPtr>(old));
    }
}
template <class Record>
static MgErr CopyRecord(Record* source, Record** copy, int32_t typeIndex) {
    *copy = nullptr;
    // The target was set to null before this, because EnsureRecord would take an old pointer for a
    // finished record and the copy would then write into it. A source without a record gives a
    // copy without one.
    if (!source) return kErrNone;
    if (MgErr err = EnsureRecord(copy, typeIndex)) return err;
    return LazyInitTDRTableEntry(typeIndex).CopyData(source, *copy);
}

MgErr EnsureGraphData(StdGraph* graph) {
    return EnsureRecord(&graph->graphData, kGraphDataType);
}
MgErr EnsureIntensityData(StdGraph* graph) {
    return EnsureRecord(&graph->intensity, kIntensityDataType);
}
MgErr StdGraph::Dispose(int32_t mode) {
    ReleaseGraphPixmap(this);
    DisposeChartPicture(this);
    DisposeOwnChartRecord(this);
    DisposeRecord(&graphData, kGraphDataType);
    DisposeRecord(&intensity, kIntensityDataType);
    // The base class comes last, as the calls above still work on this object.
    return DDO::Dispose(mode);
}
MgErr StdGraph::CompleteCopy(BasicObject* source, int32_t mode) {
    const auto from = static_cast<StdGraph*>(source);
    // The copy must not keep the source's image, picture or history, which the source releases
    // itself. A chart gets a new history of its own right after.
    cachedImage = 0;
    picture = nullptr;
    ownHistory = nullptr;
    if (const MgErr err = IsChart() ? MakeOwnChartRecord(this) : MgErr{kErrNone}) return err;
    // Both records are copied even if the first copy fails, and the base class still completes its
    // part. Its error takes precedence, then that of graphData, then that of intensity.
    const MgErr err = CopyRecord(from->graphData, &graphData, kGraphDataType),
                imageErr = CopyRecord(from->intensity, &intensity, kIntensityDataType);
    if (MgErr baseErr = DDO::CompleteCopy(source, mode)) return baseErr;
    return err ? err : imageErr;
}

// The copy doesn't refer to the program's history of the chart, which belongs to the other panel.
MgErr StdGraph::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // The scratch value holds the copy once there is one, so a graph that is reached twice is
    // copied once. After the call below, the same value leads to the new object.
    if (ObjGetScratch(this)) return kErrNone;
    const MgErr err = DDO::CopyToHeap(to, offset, flags);
    if (auto* const copy = static_cast<StdGraph*>(ObjGetScratch(this))) {
        // Types belong to a heap, so the copy needs the matching one in its new heap. The offsets
        // are reset with it, and the copy has to be drawn completely.
        copy->histTD = TypeInHeap(histTD, heap, to);
        copy->histDSOffset = 0;
        copy->histTDOffset = -1;
        copy->pMapOfst = 0;
        copy->objFlags |= kGraphRedrawAll;
    }
    return err;
}
// Copies plots, cursors, legends, and the history of a chart. Pictures and scales aren't copied.
MgErr StdGraph::CopyPrivateData(DDO* source) {
    constexpr uint32_t kImages = 6, kFirstOfScales = 14;
    if (!source->IsKindOf(kGraphClass)) return kErrNone;
    auto* const from = static_cast<StdGraph*>(source);
    const TDImpPtr& type = LazyInitTDRTableEntry(kGraphDataType);
    // Copies the elements 0 to 13 of the record one at a time, without number 6, the images.
    // Elements from 14 on belong to scales. An error ends the copy and leaves the elements before
    // it already replaced.
    for (uint32_t i = 0; from->graphData && graphData && i < kFirstOfScales; i++) {
        const uint32_t offset = type.EltOffset(i);
        if (i == kImages) continue;
        if (const MgErr err = GetEltTDR(type, i).CopyData(ValueAt(from->graphData, offset), ValueAt(graphData, offset)))
            return err;
    }
    // Intensity data is copied only where both graphs have it; none is created here.
    if (from->intensity && intensity)
        if (const MgErr err = LazyInitTDRTableEntry(kIntensityDataType).CopyData(from->intensity, intensity))
            return err;
    // The lists may have been replaced by the copying, so what depends on them is brought up to
    // date before the history follows.
    PinGraphRecords(this);
    UpdateScaleLayouts(this);
    // The data may have another type than those of the source.
    if (SyncGraphUnitLabels(this) & kReplyFailed) return kErrNoMemory;
    return from->IsChart() && IsChart() ? CopyChartHistory(from, this) : MgErr{kErrNone};
}
uint32_t StdGraph::OffsetBy(Point offset) {
    if (const uint32_t reply = DDO::OffsetBy(offset)) return reply;
    // The cached image was drawn for the old place. The flag must be set before the image is
    // released, since it depends on there being one.
    if (cachedImage) objFlags |= kGraphRedrawAll;
    ReleaseGraphPixmap(this);
    return 0;
}
// The scales of a chart get the background colour of its frame.
uint32_t StdGraph::SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kBackground = 0x200;
    // Only a new background for the frame of a chart is handled here; everything else goes to the
    // base class. The replies of all x scales are combined, so none of their requests is lost.
    if (!IsChart() || partID != kFramePart || !(mask & kBackground))
        return DDO::SetColors(partID, partOrder, fore, back, mask);
    if (objFlags & kGraphStacked) objFlags |= kGraphRedrawAll;
    uint32_t reply = 0;
    for (int32_t i = 0; Scale* const scale = FindScale(this, kXScalePart, i); i++)
        reply |= scale->SetColors(0, 0, fore, back, kBackground);
    return reply;
}
uint32_t StdGraph::MarkForRedraw() {
    objFlags |= kGraphRedrawAll;
    return 0;
}
uint32_t StdGraph::SetIndicator(bool indicator) {
    // A graph can have several value displays, numbered from 0 without gaps; the search ends at
    // the first number that isn't found.
    for (int32_t i = 0; Part* const display = FindPart(this, kValueDisplayPart, i); i++)
        display->SetIndicator(indicator);
    return DDO::SetIndicator(indicator);
}

// The value of the legend tree beside a plot area: text i + 1 for plot area i. Null when there is no such plot area.
static void* TreeLegendData(StdGraph* graph, int32_t plotArea) {
    constexpr uint32_t kTreeElement = 5;
    const int32_t areas = GetPlotAreaBounds(graph);
    if (plotArea < 0 || plotArea >= areas) return nullptr;
    GraphList<LStrHandle>& texts = graph->graphData->tree;
    // The list needs one text more than there are plot areas: 3 areas need 4 texts, and area 0
    // uses text 1. A list that is too short for this area is emptied first and then made anew, so
    // its old texts are lost. The caller must have checked graphData.
    if (ItemCount(texts) <= plotArea + 1) {
        const TDImpPtr& text = GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), kTreeElement));
        auto* const handle = reinterpret_cast<UHandle*>(&texts);
        if (SetArraySize(text, handle, 0) || SetArraySize(text, handle, areas + 1)) return nullptr;
    }
    return ItemAt(texts, plotArea + 1);
}
// The values of the graph's legends are lists in its own data. A legend in a damaged panel may have a value of another
// type.
void* StdGraph::DataPtr(BasicObject* object, int32_t mode) {
    // Null asks for the value of the graph itself, which its owner holds.
    if (!object) return owner ? owner->DataPtr(this, mode) : nullptr;
    if (!graphData || !object->IsKindOf(kPartClass)) return nullptr;
    const auto* const part = static_cast<const Part*>(object);
    // Answers a pointer into graphData, so the legend works directly on the graph's list. The
    // layouts are compared first, because a legend of another type would misread the memory there.
    const auto listFor = [&](uint32_t element) -> void* {
        const TDImpPtr& type = LazyInitTDRTableEntry(kGraphDataType);
        if (!HasSameLayout(ObjGetTDR(part), GetEltTDR(type, element))) return nullptr;
        return reinterpret_cast<uint8_t*>(graphData) + type.EltOffset(element);
    };
    switch (part->partID) {
        case kValueDisplayPart: {
            // One buffer serves all graphs. Its contents last only until the next call for a value
            // display, so callers have to use them at once.
            alignas(16) static uint8_t number[32];
            const QXDataPtr value = LastValueOfPlot(this, part->partOrder);
            const TDImpPtr type = ObjGetTDR(part);
            // With a value, the display must have the same layout. Without one, a display that is
            // just being shown gets zeros from the buffer below, and any other request gets null.
            if (value.data ? !HasSameLayout(type, value.type) : mode != kDataShown) return nullptr;
            if (value.data && !(objFlags & kObjIndicator)) return value.data;  // the user types there
            // A type larger than 32 bytes wouldn't fit into the buffer. The clearing before the
            // copy also supplies the zero for a plot without a value.
            if (type.DataSize() > sizeof number) return nullptr;
            std::memset(number, 0, sizeof number);
            if (value.data) std::memcpy(number, value.data, type.DataSize());  // its history may go at any time
            return number;
        }
        case kScaleLegendPart:
            return listFor(14);
        case kPlotLegendPart:
            return listFor(11);
        case kCursorButtonsPart:
            return listFor(9);
        case kCursorLegendPart:
            return listFor(10);
        case kTreeLegendPart:
            // The list holds texts, so a legend with a value of any other type gets none.
            return ObjGetTDR(part).TypeCode() == kTCString ? TreeLegendData(this, part->partOrder) : nullptr;
        default:
            return nullptr;
    }
}
