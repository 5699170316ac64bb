// The panes of panels. A panel has one, or several with splitter bars between them:
//
//     +------+--------+        bar 1, upright
//     |      |   B    |        +- A             top or left
//     |  A   +--------+        +- bar 2, level  bottom or right
//     |      |   C    |           +- B
//     +------+--------+           +- C
//
// For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/BasicObject.h"

class Pane;
class Splitter;

bool IsPane(const BasicObject* object);
bool IsPanelPane(const BasicObject* object);            // of a panel's own panes, not one in a cluster
Pane* FindOwningPane(BasicObject* object);              // or itself; null for none
Pane* FindOutermostPane(BasicObject* object);           // of those within the same heap
Pane* GetHeapRootPane(const ObjectHeap* heap);          // null when the panel is split
BasicObject* GetPaneHierarchy(const ObjectHeap* heap);  // the panel's pane, or its outermost bar; null for none

// Goes through the tree: what lies at the top or on the left first. A walker has what it looks for, and what it has
// found, in fields of its own. Whoever leaves a child out replaces the function that visits it.
class PaneHierarchyWalker {
public:
    virtual void BeginSplitter(Splitter&) {}
    virtual void BetweenChildren(Splitter&) {}
    virtual void EndSplitter(Splitter&) {}
    virtual void VisitBotOrRight(Splitter& splitter);
    virtual void VisitTopOrLeft(Splitter& splitter);
    virtual void BeginPane(Pane&) {}
    virtual void VisitPane(Pane&) {}
    virtual void EndPane(Pane&) {}

    void Walk(const ObjectHeap* heap);  // all of a panel; nothing without panes

protected:
    ~PaneHierarchyWalker() = default;
};

// Null when the panel has none.
Pane* GetTopLeftPane(const ObjectHeap* heap);
Pane* GetBottomRightPane(const ObjectHeap* heap);
Pane* GetBottomLeftPane(const ObjectHeap* heap);
Pane* GetBiggestPane(const ObjectHeap* heap);  // by its content; of equal ones the first

struct PaneHWGetTopLeftPane final : PaneHierarchyWalker {
    void VisitBotOrRight(Splitter&) override {}
    void VisitPane(Pane& pane) override { found = &pane; }
    Pane* found = nullptr;
};
struct PaneHWGetBottomRightPane final : PaneHierarchyWalker {
    void VisitTopOrLeft(Splitter&) override {}
    void VisitPane(Pane& pane) override { found = &pane; }
    Pane* found = nullptr;
};
struct PaneHWGetBottomLeftPane final : PaneHierarchyWalker {
    void VisitTopOrLeft(Splitter& splitter) override;
    void VisitBotOrRight(Splitter& splitter) override;
    void VisitPane(Pane& pane) override { found = &pane; }
    Pane* found = nullptr;
};
struct PaneHWGetBiggestPane final : PaneHierarchyWalker {
    void VisitPane(Pane& pane) override;
    Pane* found = nullptr;
    int32_t area = 0;
};
struct PaneHWGetAllPanes final : PaneHierarchyWalker {
    void VisitPane(Pane& pane) override { found.push_back(&pane); }
    std::vector<Pane*> found;
};
struct PaneHWGetAllSplitters final : PaneHierarchyWalker {  // each before those within it
    void BeginSplitter(Splitter& splitter) override { found.push_back(&splitter); }
    std::vector<Splitter*> found;
};
struct PaneHWColorAllPanes final : PaneHierarchyWalker {
    explicit PaneHWColorAllPanes(uint32_t newColor) : color(newColor) {}
    void VisitPane(Pane& pane) override;
    const uint32_t color;
};
struct PaneHWInvalAllDocBounds final : PaneHierarchyWalker {
    void VisitPane(Pane& pane) override;
};
