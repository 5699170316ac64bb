// Who sees the front panel of a VI: its own window, and viewers on other machines, each through its connection. One of
// them has the right to operate it. The panel here has it as long as no viewer does:
//
//     viewer      kViews ── asks ──► kWaits ── its turn ──► kControls ── gives up, or its time is up ──► kViews
//     own panel   kYields ── a viewer asks ──► kViews ── no viewer wants it any more ──► kYields
//                 kControls: it keeps the right, and viewers wait
//
// An observer is borrowed until its connection has closed or its VI has gone. For the UI thread. Who lies below this
// folder asks by vi/Above.h.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "QXManager/Rectangles.h"
#include "events/ProgramEvents.h"
#include "protocols/NetLoad.h"
#include "vi/VI.h"

class FPConnection;

enum ControlState : uint32_t { kViews = 0, kWaits = 1, kControls = 2, kYields = 4 };
constexpr bool HasControl(ControlState state) {
    return state >= kControls;
}
constexpr uint32_t kNoControlLimit = 0xFFFFFFFF;

uint32_t MonotonicSeconds();

struct PanelAlert {  // lies over the middle of the panel
    std::string text;
    bool isShown = false, isWrapped = false;
    Rect place = {};
};

class FPObserver {
public:
    virtual ~FPObserver() = default;
    virtual bool IsActive() const { return false; }  // a viewer
    virtual bool IsOwnPanel() const { return false; }
    virtual FPConnection* GetConnection() const { return nullptr; }
    virtual void SetState(ControlState state);

    ControlState GetState() const { return m_state; }
    bool HasControl() const { return ::HasControl(m_state); }
    const uint32_t since;                    // MonotonicSeconds()
    uint32_t stateTime;                      // MonotonicSeconds() of the last change
    uint32_t controlEnds = kNoControlLimit;  // on the same clock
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
    uint32_t cloneForViewers = 0;  // the number of the clone that was made for them; 0 for others
};

class RemoteFPObserver final : public FPObserver {
public:
    RemoteFPObserver(FPConnection& its, uint32_t itsRef, uint32_t itsKey)
        : connection(its), viRef(itsRef), viKey(itsKey) {}
    bool IsActive() const override { return true; }
    FPConnection* GetConnection() const override { return &connection; }
    void SetState(ControlState state) override;  // also of the VIs in its subpanels

    FPConnection& connection;
    const uint32_t viRef;  // here
    const uint32_t viKey;  // by which the two sides know the VI
    bool isInSubPanel = false;
    VirtualInstrument* subPanelOwner = nullptr;   // whose subpanel shows the VI; null when that isn't known
    std::vector<VirtualInstrument*> subPanelVIs;  // that the viewer sees in subpanels of this VI
    std::vector<EventRegistration> toldEvents;    // that programs want to hear of
    struct {
        uint32_t uid = 0;      // of the button that he holds, if it goes back when it is let go; 0: none
        uint8_t before = 0;    // its value then
        int32_t element = -1;  // in an array the one that changed first
    } held;
    NetLoad load;
};

using FPObservers = std::vector<std::unique_ptr<FPObserver>>;  // the newest first
const FPObservers& ObserversOf(const VirtualInstrument& vi);

// ownerRef: of the VI whose subpanel shows this one; 0 for none. 2 without memory.
MgErr AddRemoteFPObserver(VirtualInstrument& vi, FPConnection& connection, uint32_t viRef, uint32_t viKey,
                          uint32_t ownerRef = 0);
void RemoveObserver(VirtualInstrument& vi, const FPObserver* observer);
void RemoveObservers(VirtualInstrument& vi);  // all, and what others know of the VI
RemoteFPObserver* FindRemoteFPObserver(const VirtualInstrument& vi, const FPConnection& connection);  // or null
LocalFPObserver* FindOwnObserver(const VirtualInstrument& vi);
LocalFPObserver* EnsureOwnObserver(VirtualInstrument& vi);  // null for a kind without a panel to be operated

FPObserver* FindController(const VirtualInstrument& vi);  // null: nobody has it
// The viewer that has control, or null.
RemoteFPObserver* GetFirstRemoteFPObserver(const VirtualInstrument* vi, FPConnection** connection = nullptr);
RemoteFPObserver* FindNextWaitingViewer(const VirtualInstrument& vi);  // who has waited longest
// The viewer who controls the VI, or the first of its callers that has one: who gets its dialogs.
RemoteFPObserver* FindRemoteObserverOfCallers(VirtualInstrument& vi, VirtualInstrument** viewed);

uint32_t CountViewers(const VirtualInstrument& vi);
bool ShowsAnother(const VirtualInstrument& vi);  // its observers don't view what runs here
bool HasActiveObserver(const VirtualInstrument* vi);

struct VIRemoteStatus {
    bool isServed = false, isRemote = false, isDebugged = false;
    explicit operator bool() const { return isServed || isRemote || isDebugged; }
};
VIRemoteStatus GetVIRemoteStatus(const VirtualInstrument& vi);
