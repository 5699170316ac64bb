// Loads nest: a VI brings those that it uses, and libraries and classes bring theirs. Whoever loads holds a
// RegisterLoadInProgress meanwhile. What needs the whole tree waits for the end of the outermost one, which also says,
// once, what is broken and what did not load. Only the thread that loads uses this.
#pragma once
#include "saveload/LoadInstrumentSource.h"

class LinkObj;

class RegisterLoadInProgress {
public:
    explicit RegisterLoadInProgress(LoadState* load, bool active = true);  // one that is not active does nothing
    ~RegisterLoadInProgress();
    RegisterLoadInProgress(const RegisterLoadInProgress&) = delete;
    RegisterLoadInProgress& operator=(const RegisterLoadInProgress&) = delete;

    void RegisterLoadedVI(VirtualInstrument* vi);
    void RegisterLoadFailure(const LinkIdentity& identity, LoadError error);

private:
    LoadState* const m_load;
    const bool m_isActive;
};

bool IsAnyLoadInProgress();

// Interfaces are loaded at the end, in the order of these calls, once each.
using LoadOfInterface = MgErr (*)(LinkObj& interface, LoadState* load);
void DeferInterfaceLoad(LinkObj& interface, LoadOfInterface load);
void CancelDeferredInterfaceLoad(const LinkObj& interface);  // whoever destroys one calls it
void UnregisterLoadedVI(const VirtualInstrument& vi);        // the same for VIs
