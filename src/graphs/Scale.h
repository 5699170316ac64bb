// The axis of a graph, a slide, a knob or a colour ramp: markers with texts and ticks along a run of pixels or an arc.
// What it shows follows from its map; see graphs/ScaleMap.h. One label and two ticks serve for all markers: a walk
// moves them from one to the next. For the UI thread.
#pragma once
#include <string_view>

#include "graphs/ScaleMap.h"
#include "heapobjs/Part.h"
#include "qxrt/Strings.h"

class Cosmetic;
class DDO;
class Label;

class Scale final : public Grouper {
public:
    enum Flags : uint32_t {
        kCircular = 0x10000,
        kHasMarkers = 0x20000,  // map.markers says where they are
        kColorScale = 0x40000,
        kDiscreteColors = 0x80000,    // the colours between two markers are those of the lower one
        kUsesColorTable = 0x100000,   // its owner's; the markers say nothing
        kHorizontal = 0x200000,       // of a circular one: the ticks point inwards
        kFollowsSize = 0x400000,      // another size, other markers
        kNoArc = 0x800000,
        kEndLabels = 0x1000000,
        kEndTicks = 0x2000000,
        kInnerLabels = 0x4000000,
        kInnerTicks = 0x8000000,
        kMinorTicks = 0x10000000,
        kLooseFit = 0x40000000,  // a range that is found in data is made larger, to whole increments
        kAnyLabels = kEndLabels | kInnerLabels,
        kAnyTicks = kEndTicks | kInnerTicks | kMinorTicks,
    };
    static constexpr int16_t kNoMarker = -1;

    Rect dynBounds;        // what ticks and texts cover
    int16_t typeCode;      // of the values
    int16_t nMajDivs;      // markers with texts or larger ticks
    int16_t activeMarker;  // whose text is being edited
    LStrHandle format;     // of the texts; owned
    int32_t tdOffset;      // only in older files
    ScaleMap map;          // with markers of its own
    double autoscalePadding;

    bool IsCircular() const { return objFlags & kCircular; }
    bool IsHorizontal() const { return !IsCircular() && objFlags & kHorizontal; }
    std::string_view Format() const;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    // Its colour ramp, the boxes at the ramp's ends and their frames have their colours together.
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    void Invalidate(int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // of a marker, by its MarkerIndex
    uint32_t Property(PropCall& call) override;
    int32_t RefClass() const override;
    void DrawOutline(Point, uint32_t) override {}
};

// Markers are numbered: 0 the one at the larger end, 1 the one at the smaller end, and from 2 on those between them.
enum MarkerIndex : int32_t { kUpperMarker = 0, kLowerMarker = 1, kFirstInnerMarker = 2, kNewIncrement = -2 };

struct ScaleMarkerRecord {
    enum Flags : uint16_t { kMinorTick = 0x1, kShowsLabel = 0x2, kShowsTick = 0x4 };
    int32_t index;  // of a minor tick: that of the marker before it
    double value;
    int32_t position;     // the pixel along a straight scale
    double sine, cosine;  // of the angle on a circular one
    uint16_t flags;
    Cosmetic *majorTick, *minorTick;  // they and the label are in their places, unless kOnlyValues; each may be null
    Label* label;
};

enum MarkerWalkOptions : uint32_t {
    kOnlyValues = 0x1,       // without texts, nor the places of parts
    kHidesEditedText = 0x2,  // where the user is editing it
    kWithEndTicks = 0x4,     // these instead of what the scale shows
    kWithInnerTicks = 0x8,
    kWithMinorTicks = 0x10,
};
class MarkerVisitor {
public:
    virtual bool Visit(const ScaleMarkerRecord& marker) = 0;  // false: no more

protected:
    ~MarkerVisitor() = default;
};
// In this order: the larger end, the smaller end, and the others upwards, each followed by its minor ticks.
void ScaleWalkMarkers(Scale* scale, uint32_t options, MarkerVisitor& visitor);
template <class Function>
void ForEachMarker(Scale* scale, uint32_t options, const Function& function) {
    struct Visitor final : MarkerVisitor {
        explicit Visitor(const Function& f) : m_function(f) {}
        bool Visit(const ScaleMarkerRecord& marker) override { return m_function(marker); }
        const Function& m_function;
    } visitor(function);
    ScaleWalkMarkers(scale, options, visitor);
}
// One line across a plot area, with the current pen: for graphs, which walk with kOnlyValues.
void DrawGridLineAtMarker(const Scale* scale, const ScaleMarkerRecord& marker, const Rect& plotArea, const Rect& seen,
                          int32_t offset);

Rect ScaleMarkerBounds(Scale* scale, bool labels, bool ticks);  // what they cover
void ScaleCalcBounds(Scale* scale);                             // after any change of what it shows

struct ScaleHit {
    int32_t partID = 0;  // its label, one of its ticks, or the colours along an arc; 0: none of them
    int32_t marker = Scale::kNoMarker;
};
ScaleHit ScaleHitTest(Scale* scale, Point where);

// How much of it shows, by a number from 1 to 9; 6: it is hidden.
int32_t GetScaleStyle(const Scale* scale);
bool SetScaleStyle(Scale* scale, int32_t style);  // false for another number

// Answers of the next one, beside 0 and kReplyFailed.
constexpr uint32_t kReplyNewIncrement = kReplyResized, kReplyNewRange = kReplyResized | 0x200;
// Sets one of its markers, or has it find a new increment: kNewIncrement. The value is as shown. Then the other markers
// follow. Reply bits: 0 when nothing has changed, or the value can't be.
uint32_t CalcScaleMarkers(Scale* scale, int32_t marker, double value = 0, int32_t* newIndex = nullptr);

enum ScaleRangeOptions : uint32_t {
    kExactRange = 0x1,    // without the scale's loose fit
    kForceMarkers = 0x2,  // new markers also for the range that it has
    kAutoscale = 0x4,     // of a graph, to its data: the graph makes room for it
    kMayHoldRange = 0x8,  // a range that has just grown doesn't shrink yet
};
// An end that is no number stays as it is. *changed: whether the range is another one. *relayout: the graph wants to be
// drawn whole.
MgErr SetScaleRange(Scale* scale, uint32_t options, double lower, double upper, bool* changed = nullptr,
                    bool* relayout = nullptr);
// Outwards to multiples of the increment; true when an end has moved.
bool ScaleSnapRangeToIncrement(double* lower, double* upper, double increment, bool logarithmic, double offset);
// Of a slide or a knob whose markers are the items of a ring: from the first to the last. Reply bits.
uint32_t FitSlideScaleToRingItems(DDO* slide);
// Of the scale of a slide: its ends, and the pixels where they are; any may be null. True when values grow downwards or
// to the left.
bool GetScaleRangeAndDirection(const BasicObject* object, double* minimum, double* maximum, int16_t* pixelStart,
                               int16_t* pixelEnd);
double ScaleStartOffset(const Scale* scale);  // of markers that stand on whole days and hours of local time

// The name of an axis: kTextRingPart.
void AlignScaleNameLabel(Scale* scale);                         // along the scale, as its text is aligned
void PlaceScaleNameLabel(Scale* scale, const Rect& markerRect);  // of a graph: beside the markers
