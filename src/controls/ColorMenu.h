// The menu in which the user picks colors: kColorMenu, which can hang below other menus. Whoever opens it hears of each
// color that the pointer passes, and at the end of the one that was chosen. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

enum ColorMenuFlags : uint32_t {
    kMenuAtPoint = 0x80,  // the menu's corner is the point; else it opens above or below
    kPicksForeground = 0x100,
    kPicksBackground = 0x200,
    kPicksByLetters = 0x400,  // by typing a letter, the user picks one of the two or both
    kNoColorHint = 0x800,     // hides the line that names these letters
    kNoColorSample = 0x1000,
    kNoMoreColors = 0x2000,
    kOnlyOfDepth = 0x4000,  // colors become the nearest ones of the given depth, and none is transparent
    kNotTransparent = 0x8000,
    kPicksBoth = kPicksForeground | kPicksBackground | kPicksByLetters,
    // Flags that only the callback gets.
    kColorFinal = 0x10000,     // the last call
    kColorWasShown = 0x20000,  // colors were passed, or chosen in the dialog
    kColorFirst = 0x40000,     // the first call
};
// flags tell which of the two colors counts, and have the last three bits above. What the callback answers to its last
// call is the answer of ColorMenuFinish.
using ColorMenuCallback = int32_t (*)(uint32_t fore, uint32_t back, uint32_t flags, void* context);

// Call ColorMenuSetup before this menu, or one above it, opens, and ColorMenuFinish when it has closed, with what was
// chosen in whatever menu.
void ColorMenuSetup(uint32_t fore, uint32_t back, uint32_t flags, ColorMenuCallback callback, void* context,
                    int32_t depth = 0);
int32_t ColorMenuFinish(int32_t menuID, int32_t item);

// Picks colors for an object, which gets kColorAction for each. The record holds the object's present colors, flags in
// colors.mask, and in `where` the place in the object's coordinates. All this must stay until ColorMenuFinish.
struct ColorPickContext {
    ColorPickContext(ObjectHeap* objectHeap, DoitStep objectPath, ActionRecord& request);
    ~ColorPickContext();
    ColorPickContext(const ColorPickContext&) = delete;
    ColorPickContext& operator=(const ColorPickContext&) = delete;

    ObjectHeap* heap;
    DoitStep path;
    ActionRecord& record;
    HeapWatcher watcher;  // watches the object at the path's end
};
void ColorMenuSetupForObject(ColorPickContext* context);
int32_t ColorMenuPopUpForObject(ObjectHeap* heap, DoitStep path, ActionRecord& request, bool* cancelled = nullptr);

void ColorHistoryAdd(uint32_t color);  // adds a color that was chosen elsewhere to the last ones

// Called when the application creates its menus, and when it ends.
MgErr ColorMenuCreate(int32_t menuID, const uint32_t (&colors)[4], uint32_t flags);
void ColorMenuShutdown();  // saves the last colors
