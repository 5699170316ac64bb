// What the window of a heap shows around its content, in the window's coordinates:
//
//     +---------------------------+------+
//     | menu bar                  | icon |
//     +---------------------------+      |
//     | toolbar                   |      |
//     +---------------------------+------+
//     | content                          |
//     +----------------------------------+
//
// Panels have their scroll bars in their panes; windows of other heaps have them below the content and on its right.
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

// Where an area is. False, and an empty rectangle: there is none. A panel within another one has none at all.
bool GetMenuBarRect(ObjectHeap* heap, Rect* out);
bool GetStatePanelRect(ObjectHeap* heap, Rect* out, Rect* band = nullptr);  // band: where its buttons lie
bool GetHorizScrollBarRect(ObjectHeap* heap, Rect* out);
bool GetVertScrollBarRect(ObjectHeap* heap, Rect* out);
bool IsFrameAreaHit(const WEvent& event, ObjectHeap* heap);  // a scroll bar, which works while the panel is held
void InvalIconPane(ObjectHeap* heap);
int32_t GetMenuBarHeight();

// Of the content and of what surrounds it. noBars: without the scroll bars, as with panels.
Rect ContentToWindowRect(uint16_t frameFlags, const Rect& content, bool noBars);
Rect WindowToContentRect(uint16_t frameFlags, const Rect& window, bool noBars);
FrameSize WindowToContentSize(uint16_t frameFlags, FrameSize size, bool noBars);

// What follows is drawn in the window that shows the heap, until WRestore. Without such a window it is the current one.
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

// The content of the window is that from now on, and the panel is laid out in it.
void SetHeapPanelBounds(ObjectHeap* heap, const Rect& content);

// While the panes of a panel are laid out, what they do to each other is no change of the user's.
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
