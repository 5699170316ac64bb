// The menu in which the user picks colors: kColorMenu, which can hang below other menus. Whoever opens it hears of each
// color that the pointer passes, and at the end of the one that was chosen. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

enum ColorMenuFlags : uint32_t {
    kMenuAtPoint = 0x80,  // else it opens beside it
    kPicksForeground = 0x100,
    kPicksBackground = 0x200,
    kPicksByLetters = 0x400,  // the user says which of the two, or both
    kNoColorHint = 0x800,     // the line that names these letters
    kNoColorSample = 0x1000,
    kNoMoreColors = 0x2000,
    kOnlyOfDepth = 0x4000,  // colors become the nearest ones of the given depth, and none is transparent
    kNotTransparent = 0x8000,
    kPicksBoth = kPicksForeground | kPicksBackground | kPicksByLetters,
    // What the callback hears.
    kColorFinal = 0x10000,     // the last call
    kColorWasShown = 0x20000,  // colors were passed, or chosen in the dialog
    kColorFirst = 0x40000,     // the first call
};
// flags: which of the two colors counts, and the last three bits. The answer to the last call is that of
// ColorMenuFinish.
using ColorMenuCallback = int32_t (*)(uint32_t fore, uint32_t back, uint32_t flags, void* context);

// Before the menu, or one above it, is opened; and afterwards with what was chosen there, of whatever menu.
void ColorMenuSetup(uint32_t fore, uint32_t back, uint32_t flags, ColorMenuCallback callback, void* context,
                    int32_t depth = 0);
int32_t ColorMenuFinish(int32_t menuID, int32_t item);

// For an object, which gets kColorAction for every color. The record has the colors that it has now, flags in
// colors.mask, and in `where` the place in the object's coordinates. All this stays until ColorMenuFinish.
struct ColorPickContext {
    ColorPickContext(ObjectHeap* objectHeap, DoitStep objectPath, ActionRecord& request);
    ~ColorPickContext();
    ColorPickContext(const ColorPickContext&) = delete;
    ColorPickContext& operator=(const ColorPickContext&) = delete;

    ObjectHeap* heap;
    DoitStep path;
    ActionRecord& record;
    HeapWatcher watcher;  // of the object at the path's end
};
void ColorMenuSetupForObject(ColorPickContext* context);
int32_t ColorMenuPopUpForObject(ObjectHeap* heap, DoitStep path, ActionRecord& request, bool* cancelled = nullptr);

void ColorHistoryAdd(uint32_t color);  // one that was chosen elsewhere, among the last ones

// Start and end of the application's menus.
MgErr ColorMenuCreate(int32_t menuID, const uint32_t (&colors)[4], uint32_t flags);
void ColorMenuShutdown();  // keeps the last colors
