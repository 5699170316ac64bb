// Tells which addresses and host names belong to this machine, and the MAC addresses of its adapters.
#pragma once
#include "wuq_shared/Vector.h"
#include "wuq_shared/osdep/IPAddress.h"

namespace zd::pemso::osdep {

bool IsLocalIPAddress(const IPAddress& address);
bool IsLocalHost(const WideString& host);  // host: a name or an address, up to 512 characters

// An entry in the system's list of network interfaces. Each address and each MAC address has an entry of its own.
struct InterfaceEntry {
    NarrowString name;
    IPAddress address;  // empty in an entry for a MAC address
    WideString mac;     // "00:1a:2b:3c:4d:5e"
};
using InterfaceLister = bool (*)(Vector<InterfaceEntry>* found);  // false when the system gives no answer
using HostResolver = Vector<IPAddress> (*)(const WideString& name);  // throws NotResolvedException
Vector<IPAddress> ResolveHost(const WideString& name);

// Any thread may use it. Interfaces are listed again after the cache period: 10 seconds, unless the settings file says
// otherwise. Interfaces without a MAC address don't count, except for the loopback addresses.
class HostInfo {
public:
    static HostInfo& Get();
    HostInfo(InterfaceLister lister, const char* settingsFile, HostResolver resolver = ResolveHost);
    ~HostInfo();
    HostInfo(const HostInfo&) = delete;
    HostInfo& operator=(const HostInfo&) = delete;

    bool IsLocalAddress(const IPAddress& address);
    // Asks the resolver about unknown names. A name without an answer is asked for again after six cache periods, as
    // applications may start before the network does.
    bool IsLocalHostName(const WideString& name);
    Vector<WideString> GetMACAddresses();

private:
    struct State;
    State* m_state;
};

}  // namespace zd::pemso::osdep
