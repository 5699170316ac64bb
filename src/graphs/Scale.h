// The axis of a graph, a slide, a knob or a colour ramp: markers with texts and ticks along a straight line or an arc.
// All of them follow from the scale's map: see graphs/ScaleMap.h. One label and two ticks serve all markers: a walk
// moves them from marker to marker. For the UI thread.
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
        kHasMarkers = 0x20000,  // the markers are those in map.markers
        kColorScale = 0x40000,
        kDiscreteColors = 0x80000,   // between two markers the colour doesn't change: it is the lower marker's
        kUsesColorTable = 0x100000,  // the owner has a table of colours, and the markers' colours aren't used
        kHorizontal = 0x200000,      // for a circular scale: the ticks point inwards
        kFollowsSize = 0x400000,     // another size gives it other markers
        kNoArc = 0x800000,
        kEndLabels = 0x1000000,
        kEndTicks = 0x2000000,
        kInnerLabels = 0x4000000,
        kInnerTicks = 0x8000000,
        kMinorTicks = 0x10000000,
        kLooseFit = 0x40000000,  // a range from the data is enlarged to whole increments
        kAnyLabels = kEndLabels | kInnerLabels,
        kAnyTicks = kEndTicks | kInnerTicks | kMinorTicks,
    };
    static constexpr int16_t kNoMarker = -1;

    Rect dynBounds;        // the rectangle around ticks and texts
    int16_t typeCode;      // the type code of the values
    int16_t nMajDivs;      // the number of markers with texts or larger ticks
    int16_t activeMarker;  // the marker whose text is being edited
    LStrHandle format;     // the format of the texts; owned
    int32_t tdOffset;      // used only by older files
    ScaleMap map;          // its list of markers is owned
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
    // The colour ramp, the boxes at its ends and their frames always get the same colours.
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    void Invalidate(int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // locates a marker, by its MarkerIndex
    uint32_t Property(PropCall& call) override;
    int32_t RefClass() const override;
    void DrawOutline(Point, uint32_t) override {}
};

// The numbers of markers: 0 is the marker at the larger end, 1 that at the smaller end, and from 2 on those between.
enum MarkerIndex : int32_t { kUpperMarker = 0, kLowerMarker = 1, kFirstInnerMarker = 2, kNewIncrement = -2 };

struct ScaleMarkerRecord {
    enum Flags : uint16_t { kMinorTick = 0x1, kShowsLabel = 0x2, kShowsTick = 0x4 };
    int32_t index;  // a minor tick has the index of the marker before it
    double value;
    int32_t position;     // the pixel along a straight scale
    double sine, cosine;  // of the marker's angle on a circular scale
    uint16_t flags;
    Cosmetic *majorTick, *minorTick;  // these parts are moved to the marker, unless kOnlyValues; each may be null
    Label* label;
};

enum MarkerWalkOptions : uint32_t {
    kOnlyValues = 0x1,       // neither makes texts nor moves parts
    kHidesEditedText = 0x2,  // leaves out the text that the user is editing
    kWithEndTicks = 0x4,     // visits these ticks in place of the visible ones
    kWithInnerTicks = 0x8,
    kWithMinorTicks = 0x10,
};
class MarkerVisitor {
public:
    virtual bool Visit(const ScaleMarkerRecord& marker) = 0;  // false ends the walk

protected:
    ~MarkerVisitor() = default;
};
// Visits the larger end, the smaller end, and then the others upwards, each followed by its minor ticks.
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
// Draws a grid line across a plot area, with the current pen. Graphs call it in a walk with kOnlyValues.
void DrawGridLineAtMarker(const Scale* scale, const ScaleMarkerRecord& marker, const Rect& plotArea, const Rect& seen,
                          int32_t offset);

Rect ScaleMarkerBounds(Scale* scale, bool labels, bool ticks);  // the rectangle around these parts of the markers
void ScaleCalcBounds(Scale* scale);                             // call it after any change of the visible parts

struct ScaleHit {
    int32_t partID = 0;  // the scale's label, a tick, or the colours along an arc; 0: none of these
    int32_t marker = Scale::kNoMarker;
};
ScaleHit ScaleHitTest(Scale* scale, Point where);

// The visible parts of a scale, as a number from 1 to 9. 6: it is hidden.
int32_t GetScaleStyle(const Scale* scale);
bool SetScaleStyle(Scale* scale, int32_t style);  // false for an unknown number

// Answers of CalcScaleMarkers, besides 0 and kReplyFailed.
constexpr uint32_t kReplyNewIncrement = kReplyResized, kReplyNewRange = kReplyResized | 0x200;
// Sets a marker to a value, as the user sees it, or finds a new increment (kNewIncrement). Then the other markers are
// updated. Answers reply bits: 0 when nothing has changed, or the value is impossible.
uint32_t CalcScaleMarkers(Scale* scale, int32_t marker, double value = 0, int32_t* newIndex = nullptr);

enum ScaleRangeOptions : uint32_t {
    kExactRange = 0x1,    // ignores the scale's loose fit
    kForceMarkers = 0x2,  // updates the markers even if the range is the same
    kAutoscale = 0x4,     // a graph fits it to the data, and makes room for it
    kMayHoldRange = 0x8,  // a range that has just grown doesn't shrink yet
};
// An end that is NaN stays as it is. *changed: the range has changed. *relayout: the whole graph must be drawn.
MgErr SetScaleRange(Scale* scale, uint32_t options, double lower, double upper, bool* changed = nullptr,
                    bool* relayout = nullptr);
// Moves both ends outwards to multiples of the increment, counted from the offset. True when an end has moved.
bool ScaleSnapRangeToIncrement(double* lower, double* upper, double increment, bool logarithmic, double offset);
// For a slide or a knob whose markers are the items of a ring: the range becomes that from the first to the last item.
// Answers reply bits.
uint32_t FitSlideScaleToRingItems(DDO* slide);
// Gives the ends of a slide's scale, and their pixels; each pointer may be null. True when values grow downwards or to
// the left.
bool GetScaleRangeAndDirection(const BasicObject* object, double* minimum, double* maximum, int16_t* pixelStart,
                               int16_t* pixelEnd);
// From where the markers of a range count: a marker of local time, otherwise 0.
double ScaleStartOffset(const Scale* scale, double lower, double upper);

// The label with the name of an axis: kTextRingPart.
void AlignScaleNameLabel(Scale* scale);                          // moves it along the scale, as its text is aligned
void PlaceScaleNameLabel(Scale* scale, const Rect& markerRect);  // moves a graph's label beside the markers
