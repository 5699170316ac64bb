// An observer is somebody who sees the front panel of a VI: the panel's own window, or a viewer on another machine. For
// a viewer both machines have an object, and a connection between them.
//
//     question                   where the program runs                   where a viewer sees it (ShowsAnother)
//     who sees the panel?        ObserversOf: viewers, the own window     ObserversOf: the viewer here comes first
//     who are the viewers?       ViewersOf, CountViewers                  FindViewerHere
//     are there any?             HasViewers                               false
//     ... or of its clones?      VIHasRemoteClients                       true
//     who has control?           FindController                           only known of the viewer here
//     which viewer has it?       GetFirstRemoteFPObserver                 null
//     has the user here?         !IsControlledElsewhere                   the same, or VIHasRemoteFPObserver
//     who gets its dialogs?      FindRemoteObserverOfCallers              null
//
// One observer has control, the right to operate the panel. The own panel has it as long as no viewer does:
//
//     viewer      kViews ── asks ──► kWaits ── its turn ──► kControls ── gives up, or its time is up ──► kViews
//     own panel   kYields ── a viewer asks ──► kViews ── no viewer wants control any more ──► kYields
//                 kControls: the own panel keeps the right, and viewers wait
//
// An observer is borrowed until its connection has closed or its VI has gone. For the UI thread. Lower folders use
// vi/Above.h instead.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "QXManager/Rectangles.h"
#include "events/ProgramEvents.h"
#include "protocols/NetLoad.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"

class FPConnection;
struct FPEvent;

enum ControlState : uint32_t { kViews = 0, kWaits = 1, kControls = 2, kYields = 4 };
constexpr bool HasControl(ControlState state) {
    return state >= kControls;
}
constexpr uint32_t kNoControlLimit = 0xFFFFFFFF;

uint32_t MonotonicSeconds();

struct PanelAlert {  // a text over the middle of the panel
    std::string text;
    bool isShown = false, isWrapped = false;
    Rect place = {};
};

class FPObserver {
public:
    virtual ~FPObserver() = default;
    virtual bool IsActive() const { return false; }  // true for viewers, who always have a connection
    virtual bool IsOwnPanel() const { return false; }
    virtual FPConnection* GetConnection() const { return nullptr; }
    virtual void SetState(ControlState state);

    ControlState GetState() const { return m_state; }
    bool HasControl() const { return ::HasControl(m_state); }
    const uint32_t since;                    // MonotonicSeconds()
    uint32_t stateTime;                      // MonotonicSeconds() of the last change
    uint32_t controlEnds = kNoControlLimit;  // on the same clock; when the viewer has to give up control
    PanelAlert alert;

protected:
    FPObserver();
    FPObserver(const FPObserver&) = delete;
    FPObserver& operator=(const FPObserver&) = delete;

private:
    ControlState m_state = kViews;
};

class LocalFPObserver final : public FPObserver {
public:
    bool IsOwnPanel() const override { return true; }
    void SetKeepControl(bool keep) { SetState(keep ? kControls : kYields); }
    // The number of the clone, when this VI is one that was made for viewers; otherwise 0.
    uint32_t cloneForViewers = 0;
    std::unique_ptr<VIHold> master;  // such a clone keeps its master in memory
};

class RemoteFPObserver final : public FPObserver {
public:
    RemoteFPObserver(FPConnection& its, uint32_t itsRef, uint32_t itsKey)
        : connection(its), viRef(itsRef), viKey(itsKey) {}
    bool IsActive() const override { return true; }
    FPConnection* GetConnection() const override { return &connection; }
    void SetState(ControlState state) override;  // also sets the state for the VIs in its subpanels

    FPConnection& connection;
    const uint32_t viRef;  // the reference on this machine
    const uint32_t viKey;  // the number by which both machines know the VI
    bool isInSubPanel = false;
    VirtualInstrument* subPanelOwner = nullptr;   // the VI whose subpanel shows this one; null when that isn't known
    std::vector<VirtualInstrument*> subPanelVIs;  // the VIs that the viewer sees in subpanels of this one
    bool hasGivenUp = false;  // the viewer wants control no more; answers to former requests are void
    NetLoad load;

    // Only where the program runs.
    std::vector<EventRegistration> toldEvents;  // the wanted events that the viewer has been told of
    struct {
        uint32_t uid = 0;      // the button that the viewer holds down, until it is back; 0: none that goes back
        uint8_t before = 0;    // the button's value before
        int32_t element = -1;  // for a button in an array, the first element that changed
    } held;
    std::shared_ptr<const FPEvent> mouseDown;  // the last that programs heard of, until they hear "Mouse Up"
    bool isLocked = false;                     // the panel there, until programs have handled what the viewer has done
};

using FPObservers = std::vector<std::unique_ptr<FPObserver>>;  // the newest observer first
const FPObservers& ObserversOf(const VirtualInstrument& vi);

// ownerRef: the VI whose subpanel shows this one; 0 for none. kErrNoMemory without memory.
MgErr AddRemoteFPObserver(VirtualInstrument& vi, FPConnection& connection, uint32_t viRef, uint32_t viKey,
                          uint32_t ownerRef = 0);
void RemoveObserver(VirtualInstrument& vi, const FPObserver* observer);
void RemoveObservers(VirtualInstrument& vi);  // all observers, and what others know of the VI
// Null when the connection doesn't view the VI.
RemoteFPObserver* FindRemoteFPObserver(const VirtualInstrument& vi, const FPConnection& connection);
RemoteFPObserver* FindViewerHere(const VirtualInstrument& vi);  // null: the program runs here
LocalFPObserver* FindOwnObserver(const VirtualInstrument& vi);
LocalFPObserver* EnsureOwnObserver(VirtualInstrument& vi);  // null for kinds of VIs without a panel to operate

FPObserver* FindController(const VirtualInstrument& vi);  // null: nobody has control
// The viewer that has control, or null.
RemoteFPObserver* GetFirstRemoteFPObserver(const VirtualInstrument* vi, FPConnection** connection = nullptr);
RemoteFPObserver* FindNextWaitingViewer(const VirtualInstrument& vi);  // the viewer who has waited longest
constexpr int32_t kMostCallers = 10000;                                // a limit, since callers may form a circle
VirtualInstrument* CallerOf(const VirtualInstrument& vi);              // null for none
// Finds who gets the VI's dialogs: the viewer who controls it, or else the first of its callers that has such a viewer.
RemoteFPObserver* FindRemoteObserverOfCallers(VirtualInstrument& vi, VirtualInstrument** viewed);

uint32_t CountViewers(const VirtualInstrument& vi);
bool ShowsAnother(const VirtualInstrument& vi);  // true when the VI here only shows or debugs one that runs elsewhere
bool HasViewers(const VirtualInstrument* vi);    // also false for null

struct VIRemoteStatus {
    bool isServed = false, isRemote = false, isDebugged = false;
    explicit operator bool() const { return isServed || isRemote || isDebugged; }
};
VIRemoteStatus GetVIRemoteStatus(const VirtualInstrument& vi);
