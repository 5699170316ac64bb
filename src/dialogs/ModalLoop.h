// As long as it runs, the user can only answer whoever began it; other events are handled, and programs go on. They
// nest. For the UI thread.
#pragma once
#include "actions/Tracking.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"

class ModalLoop {
public:
    void Run() {                 // or until the application ends
        EndTrackingIn(nullptr);  // what the user holds goes back now, not once he has answered
        const TrackingPause pause;
        RunLoopUntil(m_hasEnded);
    }
    void End() { m_hasEnded = true; }  // also when another one runs within it, which goes on
    bool HasEnded() const { return m_hasEnded; }

private:
    bool m_hasEnded = false;
};
