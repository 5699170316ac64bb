// Switches for all panels while something is drawn, measured or displayed. They are set for a scope:
//
//     PanelStateScope everything(gPanelState.drawEverything, true);
//
// For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct PanelState {
    bool drawEverything;      // draws hidden parts, too, and areas that are up to date
    bool treatHiddenAsShown;  // shows objects that were saved as hidden, but not those that the program hides
    bool displayToGreyed;     // a greyed control is getting a new value
    bool displayUnchanged;    // displays values again that are shown already
    bool displayHidden;       // also updates the texts of hidden controls
    bool noFocusFrames;
    bool drawWhole;       // also draws what lies outside of the area to be drawn, for the texts that the objects get
    bool nested;          // the current object is a part that belongs neither to a type definition nor to a waveform
    int32_t imagingMode;  // 1 while a panel is drawn into an image, 2 while it is printed, visible or not; else 0

    BasicObject* arrayElement;  // the array whose elements are being drawn
    BasicObject* typeDef;       // the type definition whose control is being handled, or null; also the next
    BasicObject* measurementData;

    Rect lastRect;         // the previous bounds of the object that was moved or resized last
    WEvent lastEvent;      // the last event of the mouse, except idle ones at the same point
    ToolRecord tool;       // the event that is being handled
    bool requestHappened;  // a request was handled since this was cleared
};
extern PanelState gPanelState;

template <class T>
class PanelStateScope {  // sets a switch, and restores it at the end of the scope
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
