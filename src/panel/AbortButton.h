// The abort button of the toolbar. While a step of a host runs, it has the picture and the tip that the host has
// installed: "oskvaneassets/oskvane.ini" in the resource folder names them. For the UI thread.
#pragma once
#include <string>

#include "qxrt/Rectangles.h"

class VirtualInstrument;
struct DSHeader;

// Marks a call as a step of a host while it runs. For any thread.
class HostStep {
public:
    explicit HostStep(const DSHeader* caller);  // null: the call is no step
    ~HostStep();
    HostStep(const HostStep&) = delete;
    HostStep& operator=(const HostStep&) = delete;

private:
    const DSHeader* const m_caller;
};

bool RunsForHostStep(const VirtualInstrument& vi);  // the VI itself, or a caller of it
int32_t AlternateResetImage(const VirtualInstrument& vi);   // the button's picture; 0: the usual one
std::string GetRunStateTitle(const VirtualInstrument& vi);  // the tip while the VI runs: which VI will be aborted
