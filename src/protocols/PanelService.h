// What all connections between panels and their viewers share. On the UI thread.
#pragma once
#include "server/AccessLists.h"

class IServiceObject;

class ProtocolGlobals {  // there is one for panels, and one for programs that are debugged
public:
    virtual ~ProtocolGlobals() = default;
    virtual MgErr Init();  // reads the settings
    // Looks in so many seconds whose time to control a panel is up.
    virtual void ScheduleControlTimeSweep(uint32_t /*seconds*/) {}

    uint64_t context = 0;         // whose programs are meant; 0: those of the application
    bool isShuttingDown = false;  // ends of connections are no news any more
    uint32_t giveUpSeconds = 60;  // on a peer that doesn't read
    uint32_t mostQueued = 500;    // messages for one viewer
    uint32_t loadInterval = 1;    // seconds
};

class FPProtocolGlobals final : public ProtocolGlobals {
public:
    MgErr Init() override;
    void ScheduleControlTimeSweep(uint32_t seconds) override;

    bool keepsAlive = true;
    uint32_t keepAlivePeriodMs = 20000, keepAliveLimitMs = 120000;
    uint32_t clones = 0;  // that have been made for viewers; the last one's number
};
FPProtocolGlobals& GetFPProtocolGlobals();
IServiceObject* GetFPProtocolService();

bool LogsFPMessages();  // FPProtocol.EnableMessageLog

TCPAccessList PanelTCPAccess();  // which machines may see panels, and which of them take control
VIAccessList PanelVIAccess();    // whose, and for how many seconds another one has control while others wait
