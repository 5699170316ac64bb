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

GraphList<CursorData> MarksOf(const StdGraph* graph, MarkType type);  // null when the graph has none
// New marks are empty; after a failure the list is unchanged.
MgErr ResizeMarks(StdGraph* graph, MarkType type, int32_t count);
void RemoveMark(StdGraph* graph, MarkType type, int32_t index);
bool WatchesPlots(const CursorData& mark);  // true for a cursor of several plots that has any
inline bool FollowsData(const CursorData& mark) {
    return mark.flags & CursorData::kSnaps || WatchesPlots(mark);
}
std::vector<int32_t> WatchedPlots(const StdGraph* graph, const CursorData& mark);  // leaves out plots that don't exist
// kErrBadArg when one of the numbers belongs to no plot. Then nothing is stored.
MgErr SetWatchedPlots(const StdGraph* graph, CursorData* mark, const int32_t* plots, int32_t count);

// Converts the numbers by which programs know styles, 0 to 8 for lines and 0 to 16 for points. False: unknown.
bool LinesOfStyle(uint32_t style, uint32_t* flags);
uint32_t StyleOfLines(uint32_t flags);
bool GlyphOfPointStyle(uint32_t style, int16_t* glyph);
uint32_t PointStyleOfGlyph(int16_t glyph);

struct MarkScales {
    Scale *x, *y;  // null only when the graph has no such scale
};
MarkScales ScalesOfMark(const StdGraph* graph, const CursorData& mark);
// The plot whose scales a plot or bus has; -1: there is none.
int32_t PlotOrFirstOfBus(const StdGraph* graph, int32_t plot);
void TakeScalesOfPlot(const StdGraph* graph, CursorData* mark);  // also takes the plot's plot area
void MatchYScaleToPlotArea(const StdGraph* graph, CursorData* mark);
int32_t PlotAreaOfYScale(const StdGraph* graph, int32_t yScale);
int32_t LabelFontOfCursor(const StdGraph* graph, int32_t cursor);  // cursor -1: the font of annotations
bool MeasureMarkLabel(const StdGraph* graph, MarkType type,
                      int32_t index);  // true when a visible name has another size now

// Places of marks. When a scale is missing, or can't show a value, the mark keeps its old place.
double ShownOnScale(const Scale* scale, double value);
double ValueOnScale(const Scale* scale, double shown);
void UpdateMarkPixels(const StdGraph* graph, CursorData* mark);           // from its values; the name moves along
void UpdateMarkValues(const StdGraph* graph, CursorData* mark);           // from its pixels
void ShiftMarkValues(const StdGraph* graph, CursorData* mark, Point by);  // by: pixels
void UpdateFreeMarkPixels(StdGraph* graph, MarkType type);                // for marks that don't follow data
// Call it when a scale has another offset or multiplier. Free marks stay in place, and get the values that the scale
// shows there now.
void FreeMarksFollowUnit(StdGraph* graph, const Scale* scale, double oldOffset, double oldMultiplier);
void SetMarkLabelPoint(const StdGraph* graph, CursorData* mark, Point32 centre);
void OffsetMarkLabel(const StdGraph* graph, CursorData* mark, Point32 by);
// Places the name by its stored distance from the point.
void UpdateMarkLabelPoint(const StdGraph* graph, CursorData* mark);
// Does this only if the flag kNameStays is set.
void KeepNameInPlace(const StdGraph* graph, CursorData* mark, const CursorData& before);

// The plots under marks. plots may be null.
void SearchByValues(const StdGraph* graph, const CursorData& mark, PixelSearch* search);
PointStatus FindNearestPlotPoint(StdGraph* graph, GraphTypeObject* plots, const PixelSearch& search, int32_t* plot,
                                 int32_t* index);
struct MarkValue {
    double x, y, z;
};
// Gives a value as the scales show it. Unless the answer is kPointFound or kPointPinned, *value doesn't change.
PointStatus GetPlotPointValue(const StdGraph* graph, GraphTypeObject* plots, int32_t plot, int32_t index,
                              MarkValue* value);
// Finds the y of a plot's line at an x of its scale. *between: x lies between two points.
PointStatus PlotValueAt(const StdGraph* graph, GraphTypeObject* plots, int32_t plot, double x, double* y,
                        bool* between);
double XOfCursorOnPlot(StdGraph* graph, GraphTypeObject* plots, const CursorData& cursor,
                       int32_t plot);  // NaN when there is none

struct MarkPlacement {
    bool snapped = false, changed = false;
};
// Moves a mark to the nearest point of its plots. That at its values is found even among many that share the pixel.
MarkPlacement PlaceMarkAtPixel(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, Point32 pixel);
MarkPlacement PlaceMarkAtValues(StdGraph* graph, GraphTypeObject* plots, CursorData* mark);
void ResnapMarks(StdGraph* graph, GraphTypeObject* plots, MarkType type);  // call it when the data have changed
// Call it when the plot has another y scale or plot area.
void MarksFollowPlotScale(StdGraph* graph, int32_t plot);
// Keeps its height within the plot area.
void MoveMarkToPlotArea(const StdGraph* graph, CursorData* mark, int32_t plotArea);
void SetMarkUsesScale(StdGraph* graph, CursorData* mark, int32_t scaleKind, int32_t number);
void SetMarkColor(StdGraph* graph, MarkType type, int32_t index, uint32_t color, bool redraw);

// Brings all marks up to date. Call it before plots are drawn with other data or scales.
void RefreshMarks(StdGraph* graph, GraphTypeObject* plots);

// Drawing marks over the plots, in the current port.
Rect MarkLabelRect(const CursorData& mark);
// A setting has marks that the user can't move drawn together with the plots, under all other marks.
enum class MarkPass { All, Fixed, Movable };
bool FixedMarksLieBehind();
void DrawGraphMarks(StdGraph* graph, GraphTypeObject* plots, MarkPass pass = MarkPass::All);
void DrawMarkGlyph(int32_t h, int32_t v, int32_t glyph);  // uses the current pen
void DrawMarkSample(const CursorData& mark, const Rect& r);
// Redraws the places of marks that change. Add each mark before and after its change.
class MarkRedraw {
public:
    explicit MarkRedraw(StdGraph* graph) : m_graph(graph) {}
    void Add(const CursorData& mark);
    void Draw();  // draws the added places, with all marks over them

private:
    StdGraph* const m_graph;
    std::vector<Rect> m_places;
    bool m_isInPicture = false;  // a changed mark is part of the plots' picture, so that the plots are drawn again
};
