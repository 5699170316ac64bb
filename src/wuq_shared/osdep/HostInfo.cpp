#include "wuq_shared/osdep/HostInfo.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/Clock.h"
#include "wuq_shared/osdep/HostLookup.h"
#include "wuq_shared/osdep/IniSettings.h"

namespace zd::pemso::osdep {

namespace {

constexpr wchar_t kNoMAC[] = L"00:00:00:00:00:00";

struct LocalAddress {
    IPAddress address;  // empty when the adapter has no address
    WideString mac;     // kNoMAC when the address belongs to no adapter
};

// The kernel lists an extra entry for each adapter, with its MAC address.
bool ListInterfaces(Vector<InterfaceEntry>* found) {
    ifaddrs* first;
    while (getifaddrs(&first))
        if (errno != EINTR) return false;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> all(first, freeifaddrs);
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (!entry->ifa_name || !entry->ifa_addr) continue;
        const sockaddr* address = entry->ifa_addr;
        if (address->sa_family == AF_INET) {
            found->Append({entry->ifa_name, IPAddress(address, sizeof(sockaddr_in)), {}});
        } else if (address->sa_family == AF_INET6) {
            found->Append({entry->ifa_name, IPAddress(address, sizeof(sockaddr_in6)), {}});
        } else if (address->sa_family == AF_PACKET) {
            const uint8_t* mac = reinterpret_cast<const sockaddr_ll*>(address)->sll_addr;
            char text[18];
            std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", mac[0], mac[1], mac[2], mac[3], mac[4],
                          mac[5]);
            found->Append({entry->ifa_name, {}, WideString(text)});
        }
    }
    return true;
}

constexpr int64_t kTickNs = 100;
constexpr int64_t kTicksPerSecond = 10000000;

}  // namespace

Vector<IPAddress> ResolveHost(const WideString& name) {
    return HostLookup(name, 0).GetAddresses();
}

struct HostInfo::State {
    Mutex mutex;  // guards all members below; isn't held while names are resolved
    InterfaceLister lister;
    HostResolver resolver;
    int64_t cacheTicks;  // ticks of 100 ns
    int64_t lastRefresh = 0;
    bool refreshed = false;
    std::vector<LocalAddress> addresses;
    std::vector<WideString> localNames;
    struct NotLocal {
        WideString name;
        int64_t untilTicks;
    };
    std::deque<NotLocal> notLocalNames;  // the latest 50, oldest first

    bool IsKnownNotLocalLocked(const WideString& name) {
        const int64_t now = GetMonotonicTicks(kTickNs);
        std::erase_if(notLocalNames, [now](const NotLocal& one) { return one.untilTicks <= now; });
        return std::any_of(notLocalNames.begin(), notLocalNames.end(),
                           [&name](const NotLocal& one) { return one.name == name; });
    }
    void AddLocalName(const WideString& name) {
        if (std::find(localNames.begin(), localNames.end(), name) == localNames.end()) localNames.push_back(name);
    }
    void RefreshLocked();
};

HostInfo::HostInfo(InterfaceLister lister, const char* settingsFile, HostResolver resolver) : m_state(new State) {
    m_state->lister = lister;
    m_state->resolver = resolver;
    uint32_t timeoutSeconds = 10;
    IniSettings(settingsFile).GetInt("Shared", "LocalAdapterCacheTimeoutSeconds", &timeoutSeconds);
    m_state->cacheTicks = timeoutSeconds * kTicksPerSecond;

    try {
        const HostLookup own(GetLocalHostName(), HostLookup::kCanonicalNames);
        for (const IPAddress& address : own.GetAddresses())
            if (!address.IsAny() && !address.IsLoopback()) m_state->addresses.push_back({address, kNoMAC});
        for (const WideString& name : own.GetCanonicalNames()) m_state->AddLocalName(name);
    } catch (const NotResolvedException&) {
    }
    m_state->AddLocalName(L"localhost");
    m_state->AddLocalName(GetLocalHostName());
}

HostInfo::~HostInfo() {
    delete m_state;
}

HostInfo& HostInfo::Get() {
    static HostInfo& info = *new HostInfo(ListInterfaces, "/etc/zuldix/trevano.ini");  // is never destroyed
    return info;
}

// Lists the addresses again when the cache period is over. Keeps the old lists when the system gives no answer.
void HostInfo::State::RefreshLocked() {
    const int64_t now = GetMonotonicTicks(kTickNs);
    if (refreshed && now - lastRefresh <= cacheTicks) return;
    Vector<InterfaceEntry> entries;
    if (!lister(&entries)) return;

    struct Adapter {
        WideString mac = kNoMAC;
        std::vector<IPAddress> addresses;
    };
    std::map<NarrowString, Adapter> adapters;
    for (const InterfaceEntry& entry : entries) {
        Adapter& adapter = adapters[entry.name];
        if (entry.address.family)
            adapter.addresses.push_back(entry.address);
        else
            adapter.mac = entry.mac;
    }
    addresses.clear();
    for (auto& [name, adapter] : adapters) {
        if (adapter.mac == kNoMAC) continue;
        if (adapter.addresses.empty()) adapter.addresses.emplace_back();
        for (const IPAddress& address : adapter.addresses) addresses.push_back({address, adapter.mac});
    }
    addresses.push_back({IPAddress("127.0.0.1"), kNoMAC});
    addresses.push_back({IPAddress("::1"), kNoMAC});
    lastRefresh = now;
    refreshed = true;
}

bool HostInfo::IsLocalAddress(const IPAddress& address) {
    if (address.IsLoopback() || !address.family) return address.IsLoopback();
    const MutexScope scope(m_state->mutex);
    m_state->RefreshLocked();
    return std::any_of(m_state->addresses.begin(), m_state->addresses.end(),
                       [&](const LocalAddress& local) { return !local.address.Compare(address); });
}

bool HostInfo::IsLocalHostName(const WideString& name) {
    constexpr size_t kNotLocalNames = 50;
    {
        const MutexScope scope(m_state->mutex);
        const auto& known = m_state->localNames;
        if (std::find(known.begin(), known.end(), name) != known.end()) return true;
        if (m_state->IsKnownNotLocalLocked(name)) return false;
    }
    bool local = false;
    int64_t untilTicks = INT64_MAX;
    try {
        for (const IPAddress& address : m_state->resolver(name)) local = local || IsLocalAddress(address);
    } catch (const NotResolvedException&) {
        untilTicks = GetMonotonicTicks(kTickNs) + 6 * m_state->cacheTicks;
    }
    const MutexScope scope(m_state->mutex);
    if (local) {
        m_state->AddLocalName(name);
    } else {
        if (m_state->notLocalNames.size() == kNotLocalNames) m_state->notLocalNames.pop_front();
        m_state->notLocalNames.push_back({name, untilTicks});
    }
    return local;
}

Vector<WideString> HostInfo::GetMACAddresses() {
    const MutexScope scope(m_state->mutex);
    m_state->RefreshLocked();
    Vector<WideString> macs;
    for (const LocalAddress& local : m_state->addresses)
        if (!(local.mac == kNoMAC) && std::find(macs.begin(), macs.end(), local.mac) == macs.end())
            macs.Append(local.mac);
    return macs;
}

bool IsLocalIPAddress(const IPAddress& address) {
    return address.family && (address.IsLoopback() || HostInfo::Get().IsLocalAddress(address));
}

bool IsLocalHost(const WideString& host) {
    constexpr uint32_t kLongestHost = 512;
    if (host.IsEmpty() || host.Length() > kLongestHost) return false;
    if (host == L"localhost") return true;
    IPAddress address;
    return address.Parse(host) ? IsLocalIPAddress(address) : HostInfo::Get().IsLocalHostName(host);
}

}  // namespace zd::pemso::osdep
