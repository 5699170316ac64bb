// Tests whose own thread is that of the main loop let it do what has been posted.
#pragma once
#include "qxrt/Time.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"

struct PostedWork {
    static void Pump() {
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    template <class Condition>
    static bool PumpUntil(Condition condition) {
        for (const uint32_t start = MilliSecs(); !condition();) {
            if (MilliSecs() - start > 20000) return false;
            Pump();
        }
        return true;
    }
};
