// The areas of a window that shows a heap, in the window's coordinates:
//
//     +---------------------------+------+
//     | menu bar                  | icon |
//     +---------------------------+      |
//     | toolbar                   |      |
//     +---------------------------+------+
//     | content                          |
//     +----------------------------------+
//
// The scroll bars of panels are in their panes; windows of other heaps have them below the content and on its right.
// For the UI thread.
#pragma once
#include "heapobjs/Above.h"  // GetIconPaneRect, ContentToWindowSize
#include "undo/Transactions.h"

enum FrameFlags : uint16_t {  // OHExtension::winFlags
    kFrameHorizScrollBar = 0x1,
    kFrameVertScrollBar = 0x2,
    kFrameIconPane = 0x4,
    kFrameStatePanel = 0x8,  // the toolbar
    kFrameMenuBar = 0x10,
};

// These find the place of an area. False, and an empty rectangle: the window doesn't have it. A panel in a subpanel has
// no such areas.
bool GetMenuBarRect(ObjectHeap* heap, Rect* out);
bool GetStatePanelRect(ObjectHeap* heap, Rect* out, Rect* band = nullptr);  // band: the place of the buttons
bool GetHorizScrollBarRect(ObjectHeap* heap, Rect* out);
bool GetVertScrollBarRect(ObjectHeap* heap, Rect* out);
bool IsFrameAreaHit(const WEvent& event, ObjectHeap* heap);  // true for scroll bars: these work on held panels, too
void InvalIconPane(ObjectHeap* heap);
int32_t GetMenuBarHeight();

// Convert between the content's rectangle and that of the window with all areas. noBars: without scroll bars, as for
// panels.
Rect ContentToWindowRect(uint16_t frameFlags, const Rect& content, bool noBars);
Rect WindowToContentRect(uint16_t frameFlags, const Rect& window, bool noBars);
FrameSize WindowToContentSize(uint16_t frameFlags, FrameSize size, bool noBars);

// Directs drawing to the window that shows the heap, until WRestore. A heap without a window is drawn in the current
// one.
void SetupHeapPort(ObjectHeap* heap, WSetupSave* save);
class HeapPortScope {
public:
    explicit HeapPortScope(ObjectHeap* heap) { SetupHeapPort(heap, &m_save); }
    ~HeapPortScope() { WRestore(&m_save); }
    HeapPortScope(const HeapPortScope&) = delete;
    HeapPortScope& operator=(const HeapPortScope&) = delete;

private:
    WSetupSave m_save;
};

// Sets the part of the panel that the window shows, and lays out the panel in it.
void SetHeapPanelBounds(ObjectHeap* heap, const Rect& content);

// Use it while the panes of a panel are laid out: their effects on each other then don't count as changes of the user.
class PaneLayoutGuard {
public:
    explicit PaneLayoutGuard(ObjectHeap* heap);
    ~PaneLayoutGuard();
    PaneLayoutGuard(const PaneLayoutGuard&) = delete;
    PaneLayoutGuard& operator=(const PaneLayoutGuard&) = delete;

private:
    ObjOperationScope m_operation;
    HeapWatcher m_panel;
    bool m_isOutermost;
};
