#include "server/AppServices.h"

#include <atomic>
#include <cstring>
#include <map>
#include <string>

#include "events/Above.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/OHExtension.h"
#include "menus/Menus.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "panel/Above.h"
#include "panelmenus/AppMenus.h"
#include "qxrt/Strings.h"
#include "server/References.h"
#include "vi/VI.h"
#include "windows/AssimilatedWindows.h"
#include "windows/Windows.h"
#include "wuq_shared/IUnknown.h"

namespace {

constexpr InterfaceId kAppServicesId = MakeInterfaceId(0x448DD89E, 0xF930, 0x4561, 0xA96A1223B835283E);
constexpr auto kNoInterface = static_cast<int32_t>(0x80004002), kFailed = static_cast<int32_t>(0x80004005);

class QXAppServices final : public I_QXAppServices {
public:
    explicit QXAppServices(IAssimilatedWindowProvider* provider) : m_provider(provider) { provider->AddRef(); }

    int32_t QueryInterface(const void* id, void** out) override {
        const bool isOwn = id && !std::memcmp(id, &kAppServicesId, sizeof kAppServicesId);
        if (isOwn) AddRef();
        *out = isOwn ? static_cast<I_QXAppServices*>(this) : nullptr;
        return isOwn ? 0 : kNoInterface;
    }
    uint32_t AddRef() override { return ++m_count; }
    uint32_t Release() override {
        const uint32_t left = --m_count;
        if (!left) delete this;
        return left;
    }
    int32_t Initialize(uint64_t argument) override {
        const int32_t result = Ask([&](auto& provider) { return provider.Initialize(argument); });
        if (result) DbgMsg(kDWarnInternal) << "Failed to initialize Assimilated Window Provider.";
        return result;
    }
    int32_t Uninitialize(uint64_t argument) override {
        return Ask([&](auto& provider) {
            const int32_t result = provider.Uninitialize(argument);
            End();
            return result;
        });
    }
    int32_t AttachWindow(uint64_t word1, uint64_t word2, unsigned long* window) override {
        return Ask([&](auto& provider) {
            const int32_t result = CreateAssimilatedWindow(&provider, word1, word2, window);
            if (!m_provider) RemoveAssimilatedWindows(&provider);  // the provider has ended meanwhile
            return result;
        });
    }
    int32_t DetachWindow(unsigned long window) override {
        return Ask([&](auto& provider) { return DestroyAssimilatedWindow(&provider, window); });
    }
    int32_t RemoveMenuItems(int32_t count, const int32_t* items) override {
        return Ask([&](auto&) {
            BaseMenu** const menus = MenuMgrGetMenuList();
            for (int32_t menu = 0; menu < MenuMgrCountMenus(); menu++)
                for (int32_t i = 0; menus[menu] && i < count; i++)
                    if (const int32_t at = MenuFindItem(menus[menu], uint64_t(items[i])))
                        MenuDeleteItem(menus[menu], at);
            return 0;
        });
    }

    // The provider; null when it has ended. It may end in each call that it gets.
    Held<IAssimilatedWindowProvider> Provider() const {
        return Held<IAssimilatedWindowProvider>(gHostHasEnded ? nullptr : m_provider);
    }
    void End() {
        IAssimilatedWindowProvider* const provider = std::exchange(m_provider, nullptr);
        if (!provider) return;
        RemoveAssimilatedWindows(provider);
        if (!gHostHasEnded) provider->Release();
    }

private:
    ~QXAppServices() {
        if (m_provider) DbgMsg(kDWarnInternal) << "Failed to properly uninitialize I_QXAppServices!";
    }
    // Calls the provider on the UI thread. Answers a result like an HRESULT.
    template <class Request>
    int32_t Ask(const Request& request) {
        int32_t result = kFailed;
        const Held<QXAppServices> held(this);  // the request may release it
        CallOnUIThread([&]() -> MgErr {
            if (const Held<IAssimilatedWindowProvider> provider = Provider()) result = request(*provider);
            return kErrNone;
        });
        return result;
    }
    IAssimilatedWindowProvider* m_provider;  // counted; changes on the UI thread only
    std::atomic<uint32_t> m_count{1};
};

std::map<uint64_t, Held<QXAppServices>>& Services() {  // the services by context; for the UI thread
    static auto& services = *new std::map<uint64_t, Held<QXAppServices>>;
    return services;
}
Held<IAssimilatedWindowProvider> ProviderFor(const VirtualInstrument* vi) {
    const auto found = vi ? Services().find(ContextOfVI(vi)) : Services().end();
    return found == Services().end() ? Held<IAssimilatedWindowProvider>() : found->second->Provider();
}

// The facts about a VI for a provider.
struct HostedVI {
    explicit HostedVI(const VirtualInstrument& vi) {
        const Path its = vi.Identity().GetPath();
        hasPath = FIsAbsPath(its);
        if (hasPath) path = PathRef(its).ToString(PathRefFormatUnix());
        CToPStr(GetVIDisplayName(&vi).c_str(), name);
        const Held<VIRef> own = ResolveVIRef(RefOfPanelObject(const_cast<VirtualInstrument*>(&vi), 0));
        number = own ? own->refnum : 0;
    }
    const char* PathText() const { return hasPath ? path.c_str() : nullptr; }
    uint32_t number;
    bool hasPath;
    std::string path;
    uint8_t name[256];
};

}  // namespace

HostedWindow AttachPanelToHost(const ObjectHeap* panel, unsigned long xWindow, uint64_t word) {
    const VirtualInstrument* const vi = HeapGetVI(panel);
    const Held<IAssimilatedWindowProvider> provider = ProviderFor(vi);
    if (!provider) return {xWindow};
    const HostedVI its(*vi);
    uint64_t reserved = 0;
    if (!xWindow && provider->AttachWindowQuery(1, word, its.number, its.PathText(), its.name, &xWindow, &reserved))
        return {};
    if (!xWindow) return {};
    const uint32_t flags = provider->WindowFlagsQuery(xWindow, its.number, its.PathText(), its.name, its.number);
    return {xWindow, (flags & 1) != 0, (flags & 2) != 0};
}
void TellHostOfWindow(const ObjectHeap* panel, HostedState state) {
    if (Services().empty()) return;
    const VirtualInstrument* const vi = HeapGetVI(panel);
    const Held<IAssimilatedWindowProvider> provider = ProviderFor(vi);
    if (!provider) return;
    const HostedVI its(*vi);
    provider->WindowStateNotice(its.number, its.PathText(), its.name, uint32_t(state));
}
void ForgetAppServices(uint64_t context) {
    const auto found = Services().find(context);
    if (found == Services().end()) return;
    const Held<QXAppServices> gone = found->second;
    Services().erase(found);
    gone->End();
}

MgErr QXGetAppServices(uint32_t application, IAssimilatedWindowProvider* provider, I_QXAppServices** services) {
    if (!provider || !services) return kErrBadArg;
    *services = nullptr;
    const Held<AppRefCore> its = ResolveQXAppRef(application ? application : UINT32_MAX);
    if (!its) return kErrNoAppRef;
    return CallOnUIThread([&]() -> MgErr {
        ForgetAppServices(its->context);
        auto made = Held<QXAppServices>::Adopt(new QXAppServices(provider));
        made->AddRef();  // for the caller
        *services = made.get();
        Services()[its->context] = std::move(made);
        return kErrNone;
    });
}
