// The areas of panels in which objects lie: of a panel itself, of each part of a split one, and of a cluster. A pane
// can be scrolled. Its scroll bars lie beside what shows of its objects:
//
//     +---------------------+---+
//     | content             | | |
//     |                     | | |
//     +---------------------+---+
//     | ---                 |   |
//     +---------------------+---+
//
// Panes of panels and the bars between them: panes/PaneHierarchy.h.
#pragma once
#include "heapobjs/Part.h"

// The objects on a pane have coordinates of their own. The pane's parts, as its scroll bars, use those of the owner.
class Pane final : public Grouper {
public:
    enum PaneFlags : uint32_t {
        kDocBoundsAreOld = 0x1,
        kScalesObjects = 0x2,  // all objects scale with the pane
        kVerticalBarWhileEdited = 0x4,
        kHorizontalBarWhileEdited = 0x8,
        kKeepsTop = 0x10,  // when the pane's size changes, its objects keep their distance from this edge
        kKeepsBottom = 0x20,
        kKeepsLeft = 0x40,
        kKeepsRight = 0x80,
        kMarksBeforeDrawing = 0x100,
        kHoldsTransparent = 0x200,
        kHasVerticalBar = 0x400,
        kHasHorizontalBar = 0x800,
        kBarsAreChanging = 0x1000,  // meanwhile objects aren't scaled
        kNoRoomForVerticalBar = 0x2000,
        kNoRoomForHorizontalBar = 0x4000,
        kImageMode = 0x18000,
        kNotScaledWithPanel = 0x20000,
    };
    uint32_t paneFlags;
    Point minPaneSize;     // the least size of the content, at least (1, 1)
    Point origin;          // (0, 0) of the objects, from the content's corner; scrolling down makes it negative
    Rect docBounds;        // all that can be scrolled to; see GetPaneDocBounds
    ObjList* zPlaneList;   // the pane's objects, the frontmost first; null for none
    BasicObject* growObj;  // the object that follows the pane's size; null for none
    int32_t image;
    bool paneScrollOrigin;         // the pane scrolls back to (0, 0) when its VI starts
    mutable int32_t contentIndex;  // where the content part was last time: each question about a point needs it
    uint32_t docStamp;             // gPlacesStamp when docBounds were taken
    Rect docView;                  // the visible area when docBounds were taken

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t UpdateSystemScrollbarSize() override;
    uint32_t SetRunMode(int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    void DrawImage(Point origin) const;  // the pane's image, behind its objects; origin is their (0, 0)
    void GetRect(Rect* out, int32_t selector) override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    void PointToParentCoords(Point* point) override;
    void ParentPointToObjCoords(Point* point) override;
    BasicObject* PaneAtPoint(Point) override { return this; }
    void VisitPanes(PaneHierarchyWalker& walker) override;
    void PaintBackground(const Rect& r, uint32_t color, bool grey) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t InternalPopUp(ActionRecord& record) override;

    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t ReleaseChild(BasicObject* child, uint32_t mode) override;
    uint32_t Adopt(BasicObject* child, int32_t place, int32_t mode, BasicObject** adopted) override;

    BasicObject* ObjectAt(int32_t index) const;  // null for an index where nothing can lie
    Part* Content() const;                       // null without one
    Rect ContentRect() const;                    // where its objects show, in the owner's coordinates
    Part* Bar(bool vertical) const;              // null when the pane has none; the bar may be hidden

private:
    uint32_t TraverseContent(ObjTraversal& walk);
    void LeadToPart(Part* part, DoitStep at, ActionRecord& record);
    uint32_t TrackPart(Part* part, const ToolRecord& tool, DoitStep at, ActionRecord& record);
    uint32_t MouseOnBar(bool vertical, const ToolRecord& tool, DoitStep at, ActionRecord& record);
    uint32_t DoitItself(uint32_t action, ActionRecord& record);
};

// What can be asked of panes, and done to them. Points and rectangles have the coordinates of the pane's objects;
// replies are bits of ObjReply.

Rect GetPaneVisibleRect(const Pane* pane);  // its corner tells how far the pane is scrolled
Rect GetPaneDocBounds(Pane* pane);          // the objects with a margin, and the visible area

void SetPaneOrigin(Pane* pane, Point origin);  // pinned to 30000; the caller has the pane drawn again
enum ScrollMode : uint32_t { kScrollWithin = 0, kScrollAnywhere = 1 };
// Scrolls by so many pixels, as far as there is something to show, or anywhere where panels are edited. It shows at
// once.
void ScrollPane(Pane* pane, int32_t down, int32_t right, ScrollMode mode = kScrollWithin);
void RevealPaneRect(Pane* pane, const Rect& r);  // scrolls until the rectangle is visible

enum PaneScrollbarMode : int32_t { kBarAlways = 0, kBarNever = 1, kBarWhileEdited = 2 };
PaneScrollbarMode GetPaneScrollbarMode(const Pane* pane, bool vertical);
uint32_t SetPaneScrollbarMode(Pane* pane, PaneScrollbarMode mode, bool vertical);
void DrawPaneScrollbar(Pane* pane, bool vertical);
uint32_t TrackPaneScrollbar(Pane* pane, bool vertical, ActionRecord& record);  // the mouse on the bar (kTrackAction)
uint32_t DragPaneContent(Pane* pane, const ActionRecord& record);              // the mouse drags the objects
constexpr int32_t kScrollTool = 10;                 // a value of ToolRecord::kind: the user drags the pane's objects
bool PaneScrolls(const Pane* pane, bool vertical);  // whether the user may scroll now
uint32_t ShowPaneScrollbar(Pane* pane, bool vertical, bool show);
// Shows or hides the bars as a panel needs them that runs, or is edited. The panel's window grows with them, so that
// the content keeps its size.
uint32_t UpdatePaneScrollbars(Pane* pane, bool running);
int32_t PaneBarThickness(const Pane* pane, bool vertical);  // 0 while the bar is hidden

uint32_t GetPaneColor(const Pane* pane);  // kNoColor: the pane is transparent
void SetPaneColor(Pane* pane, uint32_t color);
enum PaneImageMode : int32_t { kImageStretched = 0, kImageCentred = 1, kImageTiled = 2 };
PaneImageMode GetPaneOption(const Pane* pane);
void SetPaneOption(Pane* pane, PaneImageMode mode);
void SetPaneImage(Pane* pane, int32_t image);  // takes over the image; 0: none
