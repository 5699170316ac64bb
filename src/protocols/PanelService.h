// The settings and counters that all connections between panels and viewers share. On the UI thread.
#pragma once
#include "server/AccessLists.h"

class IServiceObject;

class ProtocolGlobals {  // there is one for panels, and one for programs that are debugged
public:
    virtual ~ProtocolGlobals() = default;
    virtual MgErr Init();  // reads the settings
    // Takes control from viewers whose time is up, in so many seconds.
    virtual void ScheduleControlTimeSweep(uint32_t /*seconds*/) {}

    uint64_t context = 0;         // the context whose programs are served; 0: that of the application
    bool isShuttingDown = false;  // connections that end aren't reported any more
    uint32_t giveUpSeconds = 60;  // how long a peer may fail to read before it is given up
    uint32_t mostQueued = 500;    // the number of messages that may wait for one viewer
    uint32_t loadInterval = 1;    // the seconds that each reported figure of traffic covers
};

class FPProtocolGlobals final : public ProtocolGlobals {
public:
    MgErr Init() override;
    void ScheduleControlTimeSweep(uint32_t seconds) override;

    bool keepsAlive = true;
    uint32_t keepAlivePeriodMs = 20000, keepAliveLimitMs = 120000;
    uint32_t clones = 0;  // how many clones have been made for viewers; the last one has this number
};
FPProtocolGlobals& GetFPProtocolGlobals();
IServiceObject* GetFPProtocolService();

bool LogsFPMessages();  // the setting FPProtocol.EnableMessageLog

TCPAccessList PanelTCPAccess();  // tells which machines may view panels, and which of them may control them
// Tells whose panels may be viewed, and for how many seconds a viewer keeps control while others wait.
VIAccessList PanelVIAccess();
