// Cursors and annotations: named points that the user places over the plots of a graph. They are free, or snap to the
// points of plots and follow them. Both have the same records, in two lists of the graph.
//
//     x, y, z            what the scales show there: a value times the scale's multiplier, plus its offset
//     loc32              the same place in pixels
//     txOffsetX, Y       from there to the centre of the name, in values; txOffset32 is that centre in pixels
//
// Whoever changes scales or data has the marks follow: see RefreshMarks. For the UI thread.
#pragma once
#include <vector>

#include "graphs/GraphData.h"
#include "graphs/PlotTypes.h"

class StdGraph;

enum MarkType : int32_t { kCursorMarks = 1, kAnnotationMarks = 2 };
constexpr MarkType kMarkTypes[] = {kCursorMarks, kAnnotationMarks};

GraphList<CursorData> MarksOf(const StdGraph* graph, MarkType type);  // null for none
MgErr ResizeMarks(StdGraph* graph, MarkType type, int32_t count);     // new ones are empty; on a failure as before
void RemoveMark(StdGraph* graph, MarkType type, int32_t index);
bool WatchesPlots(const CursorData& mark);  // a cursor of several plots, which has some
inline bool FollowsData(const CursorData& mark) {
    return mark.flags & CursorData::kSnaps || WatchesPlots(mark);
}
std::vector<int32_t> WatchedPlots(const StdGraph* graph, const CursorData& mark);  // that there are
// kErrBadArg: a number that no plot has; nothing is stored.
MgErr SetWatchedPlots(const StdGraph* graph, CursorData* mark, const int32_t* plots, int32_t count);

// The numbers by which programs know styles, 0 to 8 and 0 to 16. False: it is none.
bool LinesOfStyle(uint32_t style, uint32_t* flags);
uint32_t StyleOfLines(uint32_t flags);
bool GlyphOfPointStyle(uint32_t style, int16_t* glyph);
uint32_t PointStyleOfGlyph(int16_t glyph);

struct MarkScales {
    Scale *x, *y;  // null only when the graph has none
};
MarkScales ScalesOfMark(const StdGraph* graph, const CursorData& mark);
int32_t PlotOrFirstOfBus(const StdGraph* graph, int32_t plot);   // whose scales a plot or bus has; -1: of none
void TakeScalesOfPlot(const StdGraph* graph, CursorData* mark);  // and the plot area
void MatchYScaleToPlotArea(const StdGraph* graph, CursorData* mark);
int32_t PlotAreaOfYScale(const StdGraph* graph, int32_t yScale);
int32_t LabelFontOfCursor(const StdGraph* graph, int32_t cursor);  // -1: of annotations
bool MeasureMarkLabel(const StdGraph* graph, MarkType type,
                      int32_t index);  // whether a name that shows has another size

// Places. Where a scale is missing or a value has none, the mark keeps what it has.
double ShownOnScale(const Scale* scale, double value);
double ValueOnScale(const Scale* scale, double shown);
void UpdateMarkPixels(const StdGraph* graph, CursorData* mark);           // out of its values; the name moves along
void UpdateMarkValues(const StdGraph* graph, CursorData* mark);           // out of its pixels
void ShiftMarkValues(const StdGraph* graph, CursorData* mark, Point by);  // pixels
void UpdateFreeMarkPixels(StdGraph* graph, MarkType type);                // of those that don't follow data
// Of a scale with another offset or multiplier: free marks stay where they are, which it shows as other values.
void FreeMarksFollowUnit(StdGraph* graph, const Scale* scale, double oldOffset, double oldMultiplier);
void SetMarkLabelPoint(const StdGraph* graph, CursorData* mark, Point32 centre);
void OffsetMarkLabel(const StdGraph* graph, CursorData* mark, Point32 by);
void UpdateMarkLabelPoint(const StdGraph* graph, CursorData* mark);                       // out of the stored distance
void KeepNameInPlace(const StdGraph* graph, CursorData* mark, const CursorData& before);  // of marks whose name stays

// Plots under marks; plots may be null.
PointStatus FindNearestPlotPoint(StdGraph* graph, GraphTypeObject* plots, const PixelSearch& search, int32_t* plot,
                                 int32_t* index);
struct MarkValue {
    double x, y, z;
};
// As the scales show it. Not kPointFound or kPointPinned: the value stays.
PointStatus GetPlotPointValue(const StdGraph* graph, GraphTypeObject* plots, int32_t plot, int32_t index,
                              MarkValue* value);
// What a plot has at an x of its scale, as its line goes there. *between: x lies between two points.
PointStatus PlotValueAt(const StdGraph* graph, GraphTypeObject* plots, int32_t plot, double x, double* y,
                        bool* between);
double XOfCursorOnPlot(StdGraph* graph, GraphTypeObject* plots, const CursorData& cursor,
                       int32_t plot);  // or no number

struct MarkPlacement {
    bool snapped = false, changed = false;
};
// Onto the point of its plots that is nearest to the pixel. isTyped: its x or y is what the user wants, as exactly as
// he has typed it; many points may share a pixel.
MarkPlacement PlaceMarkAtPixel(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, Point32 pixel,
                               bool isTyped = false);
void ResnapMarks(StdGraph* graph, GraphTypeObject* plots, MarkType type);  // the data have changed
void MarksFollowPlotScale(StdGraph* graph, int32_t plot);                  // which has another y scale or plot area
void MoveMarkToPlotArea(const StdGraph* graph, CursorData* mark, int32_t plotArea);  // to the same height there
void SetMarkUsesScale(StdGraph* graph, CursorData* mark, int32_t scaleKind, int32_t number);
void SetMarkColor(StdGraph* graph, MarkType type, int32_t index, uint32_t color, bool redraw);

// Before the plots are drawn with other data or scales.
void RefreshMarks(StdGraph* graph, GraphTypeObject* plots);

// Drawing: over the plots, in the current port.
Rect MarkLabelRect(const CursorData& mark);
// Where a setting wants it, marks that the user can't move belong to the picture of the plots, under all others.
enum class MarkPass { All, Fixed, Movable };
bool FixedMarksLieBehind();
void DrawGraphMarks(StdGraph* graph, GraphTypeObject* plots, MarkPass pass = MarkPass::All);
void DrawMarkGlyph(int32_t h, int32_t v, int32_t glyph);  // with the current pen
void DrawMarkSample(const CursorData& mark, const Rect& r);
// Of a mark that is about to change, or has changed: its place is drawn again, as far as the window can be.
class MarkRedraw {
public:
    explicit MarkRedraw(StdGraph* graph) : m_graph(graph) {}
    void Add(const CursorData& mark);
    void Draw();  // what was added, and all marks over it

private:
    StdGraph* const m_graph;
    std::vector<Rect> m_places;
    bool m_isInPicture = false;  // one of them: the plots are drawn again
};
