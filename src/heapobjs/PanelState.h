// Switches that hold for all panels while something is being done: drawn, measured, displayed. Whoever changes one does
// it for a scope:
//
//     PanelStateScope everything(gPanelState.drawEverything, true);
//
// For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct PanelState {
    bool drawEverything;      // hidden parts, too, and whether or not the window is out of date
    bool treatHiddenAsShown;  // what was saved hidden; not what the program hides
    bool displayToGreyed;     // a greyed control gets a new value
    bool displayUnchanged;    // values that are shown already are displayed again
    bool displayHidden;       // controls that don't show have their texts brought up to date
    bool noFocusFrames;
    bool nested;          // a part is at work, which belongs neither to a type definition nor to a waveform
    int32_t imagingMode;  // 0; 1 while a panel is drawn into an image, 2 while it is printed, whether or not it shows

    BasicObject* arrayElement;  // the array whose elements are being drawn
    BasicObject* typeDef;       // whose control is at work; null for none, as the next
    BasicObject* measurementData;

    Rect lastRect;         // of the object that was moved or resized last, before that
    WEvent lastEvent;      // the last of the mouse that wasn't idle at the same point
    ToolRecord tool;       // the event that is being handled
    bool requestHappened;  // since somebody asked
};
extern PanelState gPanelState;

template <class T>
class PanelStateScope {  // what the switch was, it is again at the end
public:
    explicit PanelStateScope(T& place) : m_place(place), m_saved(place) {}
    PanelStateScope(T& place, const T& value) : PanelStateScope(place) { place = value; }
    ~PanelStateScope() { m_place = m_saved; }
    PanelStateScope(const PanelStateScope&) = delete;
    PanelStateScope& operator=(const PanelStateScope&) = delete;

private:
    T& m_place;
    const T m_saved;
};
