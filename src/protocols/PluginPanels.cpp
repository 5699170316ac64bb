#include "protocols/PluginPanels.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>

#include "execsys/UIThreadCall.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "network/connect.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "protocols/PanelsByName.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "windows/Windows.h"

PluginInstance* FPNewPluginInstance(const std::string& viName, const std::string& server, uint32_t port,
                                    bool takesControl) {
    auto* const made = new (std::nothrow) PluginInstance{};
    if (!made) return nullptr;
    viName.copy(made->viName, sizeof made->viName - 1);
    made->server = strdup(server.c_str());
    made->port = port;
    made->flags = takesControl ? uint32_t{kPluginTakesControl} : 0;
    if (made->server) return made;
    delete made;
    return nullptr;
}
void FPDisposePluginInstance(PluginInstance* instance) {
    if (!instance || instance->flags & kPluginOwnsInstance) return;
    if (instance->localPath) FDisposePath(instance->localPath);
    std::free(instance->server);
    delete instance;
}

// What the owner of an instance sees.

static unsigned long WindowOf(const PluginInstance& instance) {  // the browser's window; 0 for none
    return instance.browserWindow ? reinterpret_cast<unsigned long>(instance.browserWindow->window) : 0;
}
// Sets a word that the owner reads. The instance isn't used after that, since the owner may free it once it tells that
// the panel is closed.
static void TellOwner(const PluginInstance& instance, uint32_t* word, uint32_t value) {
    const unsigned long window = instance.flags & kPluginOwnsInstance ? WindowOf(instance) : 0;
    const BrowserWindow room = window ? *instance.browserWindow : BrowserWindow{};
    __atomic_store_n(word, value, __ATOMIC_RELEASE);
    if (window) WTellToRedraw(window, room.width, room.height);
}
void FPSetPluginStatus(PluginInstance& instance, uint32_t status) {
    TellOwner(instance, &instance.status, status);
}
void FPSetPluginError(PluginInstance& instance, MgErr error, const std::string& text) {
    if (!text.empty()) std::free(std::exchange(instance.errorText, strdup(text.c_str())));
    TellOwner(instance, &instance.error, static_cast<uint32_t>(error));
}
void FPSetPluginProgress(PluginInstance& instance, uint32_t done, uint32_t total) {
    instance.progress = total ? 100.0f * static_cast<float>(done) / static_cast<float>(total) : 0;
    instance.total = total;
    FPSetPluginStatus(instance, kPluginLoads);
}

// The window in the browser.

static auto& gShown = *new std::map<VirtualInstrument*, PluginInstance*, std::less<>>;

MgErr ShowInPluginWindow(PluginInstance& instance, VirtualInstrument& vi) {
    PanelOpenOptions options;
    options.hostWords[0] = WindowOf(instance);
    if (options.hostWords[0] && instance.flags & (kPluginMakesWindow | kPluginRunsHere)) {
        const BrowserWindow& room = *instance.browserWindow;
        instance.childWindow = WCreateChildWindow(options.hostWords[0], room.width, room.height);
        options.hostWords[0] = instance.childWindow;
        if (!instance.childWindow) return kErrVINotLoaded;
    }
    if (!OpenFrontPanel(&vi, options)) return kErrVINotLoaded;
    if (instance.flags & kPluginOwnsInstance) gShown[&vi] = &instance;
    instance.isPanelShown = 1;
    instance.progress = 100;
    FPSetPluginStatus(instance, kPluginShows);
    return kErrNone;
}
static void LeaveWindow(PluginInstance& instance) {
    if (instance.childWindow) WDestroyChildWindow(std::exchange(instance.childWindow, 0ul));
    WUnsetParentWindowForDialogs(WindowOf(instance));
    instance.isPanelShown = 0;
    FPSetPluginStatus(instance, kPluginClosed);
}
void EndPluginPanel(PluginInstance& instance, MgErr why) {
    FPSetPluginError(instance, why);
    LeaveWindow(instance);
}
void ForgetPluginPanel(const VirtualInstrument& vi) {
    const auto found = gShown.find(&vi);
    if (found == gShown.end()) return;
    PluginInstance& instance = *found->second;
    gShown.erase(found);
    LeaveWindow(instance);
}
bool FPIsVIInPluginWindow(const VirtualInstrument& vi) {
    return gShown.contains(&vi);
}
void FPBrowserPluginDrawForPrinting(PluginInstance* instance) {
    CallOnUIThread([instance]() -> MgErr {
        for (const auto& [vi, its] : gShown) {
            const WindHandle window =
                its == instance && vi->GetFPHeap() ? HeapGetWindow(HeapGetTop(vi->GetFPHeap())) : nullptr;
            if (!window) continue;
            WInvalRect(window, nullptr);
            WUpdate(window);
        }
        return kErrNone;
    });
}

// Opening and closing.

namespace {

class PluginRequest final : public AsyncRef {  // is told when the panel can't be opened
public:
    explicit PluginRequest(PluginInstance& instance) : AsyncRef(nullptr), m_instance(instance) {}
    const char* GetClassName() const override { return "PluginRequest"; }
    void Finish(MgErr err, const std::string&) override {
        if (err) EndPluginPanel(m_instance, err);
    }

private:
    PluginInstance& m_instance;
};

MgErr ToldFor(MgErr err) {
    switch (err) {
        case kErrBadAddress:
            return kErrNoPanelServer;
        case kErrConnectionClosed:
            return kErrPanelServerClosed;
        default:
            return err < 1000 ? kErrNoConnection : err;
    }
}
MgErr OpenRemotePanelOf(PluginInstance& instance) {
    const auto request = Held<PluginRequest>::Adopt(new PluginRequest(instance));
    const std::string server = instance.server ? instance.server : "";
    const std::string viName(instance.viName, strnlen(instance.viName, sizeof instance.viName));
    const MgErr err = FPOpenRemotePanel(viName, server, static_cast<uint16_t>(instance.port),
                                        instance.flags & kPluginTakesControl, request.get(), nullptr, &instance);
    if (!err || err == kErrInProgress) return err;
    EndPluginPanel(instance, viName.empty() && !server.empty() ? kErrNoVINamed : ToldFor(err));
    return err;
}

}  // namespace

static std::map<PluginInstance*, bool> gOpening;  // true: the panel is to close again as soon as opening has ended

MgErr FPCreateNewPluginClient(PluginInstance* instance) {
    if (!instance) return kErrBadArg;
    DbgMsg(kDPrintf) << "NPP: FPCreateNewPluginClient " << DbgFmtPtr(instance) << " begin";
    const bool isOwned = instance->flags & kPluginOwnsInstance, runsHere = instance->flags & kPluginRunsHere;
    const ThEvent event = isOwned ? instance->event : nullptr;
    WStartUserInterface();
    if (const unsigned long window = WindowOf(*instance)) WSetParentWindowForDialogs(window);
    gOpening[instance] = false;
    const MgErr err = runsHere ? FPRunVILocally(*instance) : OpenRemotePanelOf(*instance);
    const bool isGivenUp = gOpening.extract(instance).mapped();
    if (runsHere && !isOwned) FPDisposePluginInstance(instance);
    if (isGivenUp)
        FPCloseClientInstance(instance);
    else if (event)
        ThEventSignal(event);
    DbgMsg(kDPrintf) << "NPP: FPCreateNewPluginClient " << DbgFmtPtr(instance) << " end";
    return err;
}

void FPCloseClientInstance(PluginInstance* instance) {
    if (!instance || !(instance->flags & kPluginOwnsInstance)) return;
    // FPCreateNewPluginClient still uses the instance, and asks the user.
    if (const auto opening = gOpening.find(instance); opening != gOpening.end()) {
        opening->second = true;
        return;
    }
    const ThEvent event = instance->event;
    const auto shown = std::ranges::find_if(gShown, [instance](const auto& one) { return one.second == instance; });
    VirtualInstrument* const vi = shown == gShown.end() ? nullptr : shown->first;
    if (vi) gShown.erase(shown);
    if (instance->flags & kPluginRunsHere) {
        const bool isRunning = vi && vi->Execution().IsRunning();
        if (isRunning) AbortAndCloseVI(*vi);
        if (vi) CloseOpenPanel(*vi, !isRunning);
    } else {
        ClosePanelElsewhere(*instance);
    }
    std::free(std::exchange(instance->errorText, nullptr));
    LeaveWindow(*instance);
    if (event) ThEventSignal(event);
}
