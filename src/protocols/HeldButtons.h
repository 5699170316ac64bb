// Buttons that the user of a served panel holds down, at his machine. One that goes back when it is let go does so
// here, too, when he can't let it go any more. On the UI thread.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class RemoteFPObserver;
class VirtualInstrument;

// The viewer presses a control of the panel, or lets it go: 0.
void NotePressOfViewer(RemoteFPObserver& viewer, VirtualInstrument& vi, uint32_t uid);
// His connection has gone, or somebody else has control: what he holds goes back.
void LetGoForViewer(RemoteFPObserver& viewer, VirtualInstrument& vi);

// Of a button in an array nobody says which element he holds: it is the first that changes. Made before a control takes
// the viewer's value.
class HeldElementSearch {
public:
    HeldElementSearch(const VirtualInstrument& vi, RemoteFPObserver* viewer, int32_t control);  // null: nobody's value
    void NoteWhatHasChanged();

private:
    RemoteFPObserver* const m_viewer;
    BasicObject* m_button = nullptr;  // null when he holds none in an array of this control
    std::vector<uint8_t> m_before;
};
