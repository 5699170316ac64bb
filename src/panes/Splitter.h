// The bars between the panes of a split panel. A bar has the two areas that it divides, each a pane or another bar, and
// shares out the room when the panel is resized. See panes/PaneHierarchy.h.
#pragma once
#include "heapobjs/Part.h"

class Splitter final : public Grouper {
public:
    enum Side : int32_t { kTopOrLeft = 0, kBotOrRight = 1 };
    enum SplitterFlags : uint32_t {
        kIsVertical = 0x1,  // its areas lie left and right of it
        kLocked = 0x8,      // the user can't drag the bar
    };
    // Which areas change their size with the whole.
    enum Sizing : uint32_t { kFirstKeepsSize = 0, kSecondKeepsSize = 0x2, kBothScale = 0x4 };
    static constexpr uint32_t kSizingMask = 0x6;

    BasicObject *topOrLeft, *botOrRight;  // the areas; null for none
    uint32_t splitterFlags;
    float ratio;  // the share of the first area

    bool IsVertical() const { return splitterFlags & kIsVertical; }
    BasicObject* Child(Side side) const;  // null for none
    Rect BarRect() const;
    uint32_t LayOut(const Rect& whole, const Rect& bar);

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    void Draw(void* data, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    BasicObject* PaneAtPoint(Point global) override;
    void VisitPanes(PaneHierarchyWalker& walker) override;
    void RedirectToScratch() override;
    void Invalidate(int32_t mode) override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t ReleaseChild(BasicObject* child, uint32_t mode) override;
    uint32_t Adopt(BasicObject* child, int32_t place, int32_t mode, BasicObject** adopted) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;  // the copy has two empty panes

private:
    template <class Function>
    void ForEachChild(const Function& function) const {
        for (const Side side : {kTopOrLeft, kBotOrRight}) {
            if (BasicObject* const child = Child(side)) function(child, side);
        }
    }
    uint32_t MouseOnBar(const ToolRecord& tool, DoitStep at, ActionRecord& record);
    uint32_t DoitItself(uint32_t action, ActionRecord& record);
    uint32_t TraverseContent(ObjTraversal& walk);
};

bool CanMoveSplitter(const Splitter* splitter, int32_t distance);  // to the right or down, as far as the areas allow
uint32_t MoveSplitter(Splitter* splitter, int32_t distance);
uint32_t DragSplitter(Splitter* splitter, const ActionRecord& record);  // the mouse drags the bar (kTrackAction)
uint32_t SetSplitterSizing(Splitter* splitter, uint32_t sizing);
uint32_t SetSplitterLocked(Splitter* splitter, bool locked);
void UpdateSplitterRatio(Splitter* splitter);
int32_t GetSplitterStyle(const Splitter* splitter);  // an index among the looks that the bar brings; -1: it has but one
uint32_t SetSplitterStyle(Splitter* splitter, int32_t style);

// Joins panes into the first one, which keeps its look. All objects stay where they are in the window. kReplyFailed:
// these can't be joined.
uint32_t RemoveSplitter(Splitter* splitter);   // joins everything that the bar divides
uint32_t JoinPanesBeside(Splitter* splitter);  // joins only the panes along the bar
