// Describes the stored records: a record is an object whose fields have numbers and names, and a list is an array of
// them. The fields stand in the order in which they lie in memory; their sizes come from their types.
#include "graphs/GraphRecords.h"

#include <algorithm>
#include <vector>

#include "graphs/Graph.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleMap.h"
#include "heapobjs/PartIds.h"
#include "heapobjs/SaveTags.h"
#include "mgcore/DebugStream.h"
#include "saveload/ObjectLoaders.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

namespace {

// Chooses both the reader call in LoadValue and the C++ type expected at the destination, so a
// wrong form writes the wrong number of bytes.
enum class Form { Bool, Int8, Int16, Int32, Float64, Color, Text, Rectangle, PointOf16, PointOf32, Record, List };
struct RecordType;
struct Field {
    SLTag tag;
    Form form;
    const RecordType* record = nullptr;  // what a Record or List consists of; a List without it has numbers
};
// The loader base takes plain arrays closed by kEndOfTags, so the tags are gathered from the
// fields once, when the description is built. Loaders point into these arrays; they must not
// change afterwards.
struct RecordType {
    SLTag classes[2];
    std::vector<Field> fields;
    std::vector<SLTag> tags;

    // The alias is an extra tag without a field of its own; RecordLoader stores its item in the
    // last field. An alias without a name, as by default, is left out.
    RecordType(int32_t classId, const char* name, std::initializer_list<Field> all, const SLTag& alias = kEndOfTags)
        : classes{{classId, name}, kEndOfTags}, fields(all) {
        for (const Field& field : fields) tags.push_back(field.tag);
        if (alias.name) tags.push_back(alias);
        tags.push_back(kEndOfTags);
    }
};

// Declared ahead because records and lists nest: LoadValue creates a loader, and the loader calls
// LoadValue for what it contains.
SaveLoadErr LoadValue(LoadFormat& reader, const Field& field, const TDImpPtr& type, void* to);

// Stores the items of one record at a place in memory. The description names the fields, while the
// data type supplies their types and offsets, so the two must list the same fields in the same
// order.
struct RecordLoader final : ISpecificObjectLoader {
    RecordLoader(const RecordType& ofType, const TDImpPtr& dataType, uint8_t* place)
        : ISpecificObjectLoader(ofType.classes, ofType.classes[0].id, ofType.tags.data()),
          record(ofType),
          type(dataType),
          to(place) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& tag) override {
        const auto same = [&](const Field& field) { return field.tag.id == tag.id; };
        auto found = std::find_if(record.fields.begin(), record.fields.end(), same);
        // The description needs at least one field for this step back. For a bus record, tag -6
        // matches nothing and so lands on pData.
        if (found == record.fields.end()) --found;  // another name for the last field
        // The position in the list counts here, not the tag's id: in a cursor record, loc32 has id
        // 23 but position 11, and the type and offset of element 11 are used.
        const auto index = uint32_t(found - record.fields.begin());
        return LoadValue(reader, *found, GetEltTDR(type, index), to + type.EltOffset(index));
    }
    const RecordType& record;
    const TDImpPtr& type;
    uint8_t* const to;
};

// Fills an array behind a handle. The field is copied, while the element type is a reference into
// the list's type, which must outlive the load.
struct ListLoader final : IGenericArrayLoader {
    ListLoader(const Field& ofField, const TDImpPtr& listType, UHandle* place)
        : field(ofField), element(GetEltTDRFromContainer(listType)), to(place) {}
    SaveLoadErr SetSize(int32_t count) override {
        // Emptying the array first keeps old elements from being carried over into the new list. A
        // nonzero result of either call counts as lack of memory.
        return SetArraySize(element, to, 0) || SetArraySize(element, to, count) ? kSLNoMemory : kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        const uint32_t size = element.DataSize();
        // The elements follow the 32-bit count, after padding up to their alignment. With 24-byte
        // elements aligned to 8 they begin at byte 8, so element 2 lies at 8 + 48 = 56. SetSize
        // must have made room for the index before this runs.
        uint8_t* const place =
            reinterpret_cast<uint8_t*>(**to) + element.AlignOffset(sizeof(int32_t)) + size_t(index) * size;
        return LoadValue(reader, field, element, place);
    }
    const Field field;
    const TDImpPtr& element;
    UHandle* const to;
};

// Reads one value of any form to the given place, which must have the layout of type. Errors of
// the reader are passed up unchanged, so a failure deep in a nested list ends the whole load.
SaveLoadErr LoadValue(LoadFormat& reader, const Field& field, const TDImpPtr& type, void* to) {
    switch (field.form) {
        case Form::Bool: {
            // Read into a local first, since the record keeps a byte and not a bool. On an error
            // the old byte stays.
            bool on = false;
            const SaveLoadErr err = reader.ReadBool(&on);
            if (!err) *static_cast<uint8_t*>(to) = on;
            return err;
        }
        case Form::Int8:
            return reader.ReadInt8(static_cast<int8_t*>(to));
        case Form::Int16:
            return reader.ReadInt16(static_cast<int16_t*>(to));
        case Form::Int32:
            return reader.ReadInt32(static_cast<int32_t*>(to));
        case Form::Float64:
            return reader.ReadFloat64(static_cast<double*>(to));
        case Form::Color:
            return reader.ReadColor(static_cast<uint32_t*>(to));
        case Form::Text:
            return reader.ReadLStr(static_cast<LStrHandle*>(to));
        case Form::Rectangle:
            return reader.ReadRect(static_cast<Rect*>(to));
        case Form::PointOf16:
            return reader.ReadPoint(static_cast<Point*>(to));
        case Form::PointOf32:
            return reader.ReadLongPoint(static_cast<Point32*>(to));
        case Form::Record:
            // A nested record lies inside the outer one, not behind a handle, so its loader gets
            // the place itself.
            return RecordLoader(*field.record, type, static_cast<uint8_t*>(to)).Load(reader);
        case Form::List: {
            // A field can describe lists of records or of 32-bit numbers. Lists of texts or
            // colours can't be expressed this way, so LoadGraphRecords builds a ListLoader for
            // them directly.
            const Field element = {{}, field.record ? Form::Record : Form::Int32, field.record};
            return ListLoader(element, type, static_cast<UHandle*>(to)).Load(reader);
        }
    }
    return kSLWrongContent;
}

// Like the other descriptions below, it is built on the first call and kept from then on, so
// fields and loaders can hold pointers to it. The vertical coordinate comes first, as in memory.
const RecordType& PointRecord() {
    static const RecordType type(917, "MappedPoint", {{{0, "y"}, Form::Int32}, {{1, "x"}, Form::Int32}});
    return type;
}
const RecordType& PlotRecord() {
    // Even the field named unused must stay: types and offsets go by position, so without it the
    // five fields after it would each be read into the place of the one before.
    static const RecordType type(918, "PlotData",
                                 {{{0, "color"}, Form::Color},
                                  {{1, "flags"}, Form::Int8},
                                  {{2, "interp"}, Form::Int8},
                                  {{3, "lineStyle"}, Form::Int16},
                                  {{4, "pointStyle"}, Form::Int16},
                                  {{5, "fillStyle"}, Form::Int16},
                                  {{6, "width"}, Form::Int16},
                                  {{7, "plotFlags"}, Form::Int16},
                                  {{8, "plotName"}, Form::Text},
                                  {{9, "cnt"}, Form::Int32},
                                  {{10, "mapped"}, Form::List, &PointRecord()},
                                  {{11, "pointColor"}, Form::Color},
                                  {{12, "fillColor"}, Form::Color},
                                  {{13, "xScale"}, Form::Int16},
                                  {{14, "yScale"}, Form::Int16},
                                  {{15, "mBits"}, Form::Int32},
                                  {{16, "gtoIndex"}, Form::Int32},
                                  {{17, "unused"}, Form::Int16},
                                  {{18, "fxpWordLength"}, Form::Int32},
                                  {{19, "fxpIntegerLength"}, Form::Int32},
                                  {{20, "fxpIsSigned"}, Form::Bool},
                                  {{21, "fxpFracDigits"}, Form::Int32},
                                  {{22, "fxpStyle"}, Form::Int32}});
    return type;
}
// Describes cursors and annotations alike. The ids 23 and 24 stand out of order because loc32 and
// txOffset32 lie at positions 11 and 15; moving them to the end would shift the fields between.
// The list watchPlots has no record, so it is read as 32-bit numbers.
const RecordType& CursorRecord() {
    static const RecordType type(919, "CursorData",
                                 {{{0, "flags"}, Form::Int32},       {{1, "plot"}, Form::Int32},
                                  {{2, "glyph"}, Form::Int16},       {{3, "lineStyle"}, Form::Int8},
                                  {{4, "lineWidth"}, Form::Int8},    {{5, "color"}, Form::Color},
                                  {{6, "name"}, Form::Text},         {{7, "x"}, Form::Float64},
                                  {{8, "y"}, Form::Float64},         {{9, "z"}, Form::Float64},
                                  {{10, "index"}, Form::Int32},      {{23, "loc32"}, Form::PointOf32},
                                  {{12, "font"}, Form::Int32},       {{13, "mode"}, Form::Int32},
                                  {{14, "txSize"}, Form::PointOf16}, {{24, "txOffset32"}, Form::PointOf32},
                                  {{16, "active"}, Form::Bool},      {{17, "port"}, Form::Int32},
                                  {{18, "xScale"}, Form::Int16},     {{19, "yScale"}, Form::Int16},
                                  {{20, "watchPlots"}, Form::List},  {{21, "txOffsetX"}, Form::Float64},
                                  {{22, "txOffsetY"}, Form::Float64}});
    return type;
}
// The pictures are read as strings of bytes behind handles, so no field for their size is needed.
const RecordType& ImagesRecord() {
    static const RecordType type(
        920, "PlotImages",
        {{{0, "plotPicBg"}, Form::Text}, {{1, "plotPicMg"}, Form::Text}, {{2, "plotPicFg"}, Form::Text}});
    return type;
}
const RecordType& ButtonsRecord() {
    static const RecordType type(
        921, "CursorButtonsRec",
        {{{0, "left"}, Form::Bool}, {{1, "right"}, Form::Bool}, {{2, "up"}, Form::Bool}, {{3, "down"}, Form::Bool}});
    return type;
}
const RecordType& PlotLegendRecord() {
    static const RecordType type(922, "PlotLegendData",
                                 {{{0, "name"}, Form::Text}, {{1, "menu"}, Form::Bool}, {{2, "visBool"}, Form::Bool}});
    return type;
}
// Here arrayHandle holds plot numbers, which PinGraphRecords checks against the list of plots. The
// plot record of the bus is embedded and must stay the last field, since the alias is stored
// there.
const RecordType& DigitalBusRecord() {
    static const RecordType type(
        923, "DigitlaBusOrgClust",
        {{{0, "arrayHandle"}, Form::List}, {{1, "isBus"}, Form::Bool}, {{2, "pData"}, Form::Record, &PlotRecord()}},
        {-6, "corrupt pData"});
    return type;
}
const RecordType& ScaleLegendRecord() {
    static const RecordType type(924, "ScaleLegendData",
                                 {{{0, "name"}, Form::Text},
                                  {{1, "autoScaleLock"}, Form::Bool},
                                  {{2, "autoScale"}, Form::Bool},
                                  {{3, "formatButton"}, Form::Bool}});
    return type;
}
const RecordType& ScaleRecord() {
    static const RecordType type(925, "ScaleData",
                                 {{{0, "partID"}, Form::Int16},
                                  {{1, "partOrder"}, Form::Int16},
                                  {{2, "flags"}, Form::Int32},
                                  {{3, "gridMaxColor"}, Form::Color},
                                  {{4, "gridMinColor"}, Form::Color},
                                  {{5, "gridMaxLineStyle"}, Form::Int16},
                                  {{6, "gridMinLineStyle"}, Form::Int16},
                                  {{7, "scaleRect"}, Form::Rectangle},
                                  {{8, "port"}, Form::Int16},
                                  {{9, "scaleFlavor"}, Form::Int16}});
    return type;
}

// Loads a two-dimensional array of bytes: two 32-bit sizes, then the pixels in one run.
struct BitmapLoader final : IGenericMultiDimArrayLoader {
    explicit BitmapLoader(UHandle* place) : to(place) {}
    SaveLoadErr AllocateArray(int32_t dimensions, const int32_t* sizes, int32_t elements) override {
        constexpr int32_t kBitmapType = 1;
        // Any other number of dimensions would not fit the two sizes that are copied below.
        if (dimensions != 2) return kSLWrongContent;
        const TDImpPtr& pixel = GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(471), kBitmapType));
        if (SetArraySizeFromTDR(pixel, 2, to, elements, true)) return kSLNoMemory;
        // The handle may still be null after a successful call; there is then no place for the
        // sizes.
        if (*to) std::copy_n(sizes, 2, reinterpret_cast<int32_t*>(**to));
        return kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        // The index runs through both dimensions. The pixels start after the 8 bytes of sizes, so
        // in a 3 by 4 bitmap element 5 is at byte 13. The index must be below the number of
        // elements allocated.
        return reader.ReadInt8(reinterpret_cast<int8_t*>(**to) + 2 * sizeof(int32_t) + index);
    }
    UHandle* const to;
};

}  // namespace

// Reads the one item that belongs to the tag, into graphData or the intensity data, creating them
// when needed. The values are stored as read; PinGraphRecords is what brings indexes and counts
// into range.
SaveLoadErr LoadGraphRecords(StdGraph* graph, int32_t tag, LoadFormat& reader) {
    if (EnsureGraphData(graph)) return kSLNoMemory;
    const TDImpPtr& type = LazyInitTDRTableEntry(452);
    // Element numbers count the fields of graphData as its data type lists them; one number gives
    // both the type and the offset. The numbers in the cases below must therefore change together
    // with that type.
    const auto load = [&](uint32_t element, const Field& field) {
        return LoadValue(reader, field, GetEltTDR(type, element),
                         reinterpret_cast<uint8_t*>(graph->graphData) + type.EltOffset(element));
    };
    const auto listOf = [&](uint32_t element, const RecordType& record) {
        return load(element, {{}, Form::List, &record});
    };
    // Goes around LoadValue, which would take a list without a record for a list of numbers.
    const auto texts = [&](uint32_t element) {
        auto* const place = reinterpret_cast<uint8_t*>(graph->graphData) + type.EltOffset(element);
        return ListLoader({{}, Form::Text}, GetEltTDR(type, element), reinterpret_cast<UHandle*>(place)).Load(reader);
    };
    const Field number = {{}, Form::Int32};
    switch (tag) {
        // Both tags lead to the same description. Fields are found by tag, so an item may bring
        // them in any order.
        case SaveTag("GraphMPlot"):
        case SaveTag("GraphMPlot2013"):
            return listOf(0, PlotRecord());
        case SaveTag("GraphActivePlot"):
            return load(1, number);
        case SaveTag("GraphActiveCursor"):
            return load(2, number);
        case SaveTag("GraphCursors2014"):
            return listOf(3, CursorRecord());
        case SaveTag("GraphFlags"):
            return load(4, number);
        case SaveTag("GraphTreeData"):
            return texts(5);
        case SaveTag("GraphPlotImages"):
            return listOf(6, ImagesRecord());
        case SaveTag("GraphAnnotations2014"):
            return listOf(7, CursorRecord());
        case SaveTag("GraphActivePort"):
            return load(8, number);
        case SaveTag("GraphCursorButtons"):
            return load(9, {{}, Form::Record, &ButtonsRecord()});
        case SaveTag("GraphCursorLegendData"):
            return texts(10);
        case SaveTag("GraphPlotLegendData"):
            return listOf(11, PlotLegendRecord());
        case SaveTag("GraphMinPlotNum"):
            return load(12, number);
        case SaveTag("GraphBusOrg"):
        case SaveTag("GraphBusOrg2013"):
            return listOf(13, DigitalBusRecord());
        case SaveTag("GraphScalePalette"):
            return listOf(14, ScaleLegendRecord());
        case SaveTag("GraphScaleData"):
            return listOf(15, ScaleRecord());
        default:
            break;
    }
    // The tags left over belong to intensity graphs. Their data is created no sooner than here, so
    // that loading the records above doesn't create it.
    if (EnsureIntensityData(graph)) return kSLNoMemory;
    const TDImpPtr& image = LazyInitTDRTableEntry(471);
    if (tag == SaveTag("IntensityGraphCT"))
        return ListLoader({{}, Form::Color}, GetEltTDR(image, 0), reinterpret_cast<UHandle*>(&graph->intensity->colors))
            .Load(reader);
    if (tag == SaveTag("IntensityGraphBMP")) return BitmapLoader(&graph->intensity->bitmap).Load(reader);
    if (tag == SaveTag("IntensityGraphBounds")) return reader.ReadRect(&graph->intensity->bounds);
    return kSLWrongContent;
}

// Brings loaded numbers into the range that other code may index with. The limits come from the
// graph's parts and from the lists themselves, so both must be in place before the call.
void PinGraphRecords(StdGraph* graph) {
    GraphPrivateData* const data = graph->graphData;
    if (!data) return;
    // An index out of range becomes 0, not the nearest valid one: 7 in a list of 3 gives 0. For an
    // empty list the result is 0 too, so a pinned index doesn't prove that there is an element.
    // The pointer type is left open because some fields have 16 bits and others 32.
    const auto pin = [](auto* index, int32_t count) {
        if (*index < 0 || *index >= count) *index = 0;
    };
    int32_t xScales = 0, yScales = 0, areas = 0;
    // Counts go by the highest order and not by the number of parts: x scales with orders 0 and 2
    // give 3, so index 1 passes although no part has it. A negative order adds nothing.
    graph->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass)) return;
        const auto* const part = static_cast<const Part*>(object);
        const int32_t upTo = std::max(part->partOrder + 1, 0);
        if (part->partID == kXScalePart) xScales = std::max(xScales, upTo);
        if (part->partID == kYScalePart) yScales = std::max(yScales, upTo);
        if (part->partID == kContentPart) areas = std::max(areas, upTo);
    });
    const int32_t plots = ItemCount(data->plots);
    // Shared by the plots in the list and the plot records embedded in buses.
    const auto pinPlot = [&](PlotData& plot) {
        pin(&plot.xScale, xScales);
        pin(&plot.yScale, yScales);
        // The value -1 is kept as the lowest allowed; no upper limit is set here.
        plot.gtoIndex = std::max(plot.gtoIndex, -1);
        // The count may not exceed the mapped points that exist: a count of 100 with 40 points
        // becomes 40, and with none it becomes 0.
        plot.cnt = std::clamp(plot.cnt, 0, ItemCount(plot.mapped));
        plot.width = std::clamp<int16_t>(plot.width, 0, 5);
    };
    for (int32_t i = 0; i < plots; i++) pinPlot((*data->plots)->items[i]);
    for (int32_t i = 0; i < ItemCount(data->buses); i++) {
        BusRecord& bus = (*data->buses)->items[i];
        pinPlot(bus.pData);
        // The plots of a bus are numbers into the list of plots, so they are held to its length.
        for (int32_t k = 0; k < ItemCount(bus.plotIndexes); k++) pin(&(*bus.plotIndexes)->items[k], plots);
    }
    // The port is the number of a plot area.
    for (int32_t i = 0; i < ItemCount(data->scales); i++) pin(&(*data->scales)->items[i].port, areas);
    for (const GraphList<CursorData> marks : {data->cursors, data->annotations}) {
        for (int32_t i = 0; i < ItemCount(marks); i++) {
            CursorData& mark = (*marks)->items[i];
            pin(&mark.xScale, xScales);
            pin(&mark.yScale, yScales);
            pin(&mark.port, areas);
            // Pixel places are clamped to the nearer limit, not reset to 0 like indexes, so a mark
            // far outside stays on its side.
            for (int32_t* const pixel : {&mark.loc32.v, &mark.loc32.h, &mark.txOffset32.v, &mark.txOffset32.h})
                *pixel = std::clamp(*pixel, -kPixelLimit, gapMarker);
        }
    }
    // The active plot is kept twice, in graphData and in the graph itself; both copies are pinned,
    // this one here and the other below.
    pin(&data->activePlot, plots);
    pin(&data->activeCursor, ItemCount(data->cursors));
    pin(&data->activePort, areas);
    constexpr int32_t kMostPlots = 1 << 16;  // a limit on plots, since each one has a record
    // Between 0 and 65536, so a negative or huge stored number can't ask for that many records.
    data->minPlots = std::clamp(data->minPlots, 0, kMostPlots);
    pin(&graph->activePlot, plots);
    pin(&graph->activeXScale, xScales);
    pin(&graph->activeYScale, yScales);
    // Limited by the number of bus records; BusRefProperty later looks the active bus up through
    // NthBusRecord.
    pin(&graph->activeBus, ItemCount(data->buses));
}
