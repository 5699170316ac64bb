// Which addresses and host names denote this machine, and the MAC addresses of its adapters.
#pragma once
#include "wuq_shared/Vector.h"
#include "wuq_shared/osdep/IPAddress.h"

namespace zd::pemso::osdep {

bool IsLocalIPAddress(const IPAddress& address);
bool IsLocalHost(const WideString& host);  // a name or an address, of up to 512 characters

// What the system tells of its network interfaces, one entry for each address and one for each MAC address.
struct InterfaceEntry {
    NarrowString name;
    IPAddress address;  // empty in an entry for a MAC address
    WideString mac;     // "00:1a:2b:3c:4d:5e"
};
using InterfaceLister = bool (*)(Vector<InterfaceEntry>* found);  // false when the system gives no answer
using HostResolver = Vector<IPAddress> (*)(const WideString& name);  // throws NotResolvedException
Vector<IPAddress> ResolveHost(const WideString& name);

// Any thread may ask. Interfaces are listed again only after the cache period, 10 seconds unless the settings file says
// otherwise; interfaces without a MAC address do not count, except for the loopback addresses.
class HostInfo {
public:
    static HostInfo& Get();
    HostInfo(InterfaceLister lister, const char* settingsFile, HostResolver resolver = ResolveHost);
    ~HostInfo();
    HostInfo(const HostInfo&) = delete;
    HostInfo& operator=(const HostInfo&) = delete;

    bool IsLocalAddress(const IPAddress& address);
    // Asks the resolver for names that it does not know. Where that has no answer it is asked again after six cache
    // periods: applications may start before the network does.
    bool IsLocalHostName(const WideString& name);
    Vector<WideString> GetMACAddresses();

private:
    struct State;
    State* m_state;
};

}  // namespace zd::pemso::osdep
