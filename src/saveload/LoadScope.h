// Loads nest: a VI brings its callees, and libraries and classes bring theirs. Code that loads something holds a
// RegisterLoadInProgress meanwhile. Steps that need the whole tree wait for the end of the outermost load, which also
// reports once which items are broken and which did not load. For the thread that loads.
#pragma once
#include "saveload/LoadInstrumentSource.h"

class LinkObj;

class RegisterLoadInProgress {
public:
    explicit RegisterLoadInProgress(LoadState* load, bool active = true);  // does nothing unless active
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

// Loads an interface at the end of the outermost load, in the order of these calls, once each.
using LoadOfInterface = MgErr (*)(LinkObj& interface, LoadState* load);
void DeferInterfaceLoad(LinkObj& interface, LoadOfInterface load);
void CancelDeferredInterfaceLoad(const LinkObj& interface);  // call it before the interface is destroyed
void UnregisterLoadedVI(const VirtualInstrument& vi);        // call it before the VI is destroyed
