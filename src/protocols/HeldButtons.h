// Buttons that the user of a served panel holds down at his machine. When he can't release a button any more that goes
// back on release, it is released here. On the UI thread.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class RemoteFPObserver;
class VirtualInstrument;

// Notes that the viewer presses a control of the panel, or releases it (uid 0).
void NotePressOfViewer(RemoteFPObserver& viewer, VirtualInstrument& vi, uint32_t uid);
// Releases what the viewer holds: his connection has gone, or somebody else has control. raisesEvent: false when his
// own event of the release is on its way.
void LetGoForViewer(RemoteFPObserver& viewer, VirtualInstrument& vi, bool raisesEvent = true);

// Finds the element of an array whose button the viewer holds. Nobody tells it, so it is the first one that changes.
// Make this before a control takes the viewer's value.
class HeldElementSearch {
public:
    // Viewer null: the value is nobody's.
    HeldElementSearch(const VirtualInstrument& vi, RemoteFPObserver* viewer, int32_t control);
    void NoteWhatHasChanged();

private:
    const VirtualInstrument& m_vi;
    RemoteFPObserver* const m_viewer;
    BasicObject* m_button = nullptr;  // the held button; null when it isn't in an array of this control
    std::vector<uint8_t> m_before;
};
