// A loop for dialogs that the user has to answer before he can do anything else. Other events are handled meanwhile,
// and programs go on. Loops can be nested. For the UI thread.
#pragma once
#include "actions/Tracking.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"

class ModalLoop {
public:
    void Run() {                 // until End, or until the application ends
        EndTrackingIn(nullptr);  // releases now what the user holds
        const TrackingPause pause;
        RunLoopUntil(m_hasEnded);
    }
    void End() { m_hasEnded = true; }  // an inner loop still goes on until its own end
    bool HasEnded() const { return m_hasEnded; }

private:
    bool m_hasEnded = false;
};
