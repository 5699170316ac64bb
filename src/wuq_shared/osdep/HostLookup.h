// Finds names and addresses of hosts by the system's resolver.
#pragma once
#include "wuq_shared/Vector.h"
#include "wuq_shared/osdep/IPAddress.h"

struct addrinfo;

namespace zd::pemso::osdep {

class HostLookup {
public:
    enum Flags : uint32_t { kIPv4Only = 2, kCanonicalNames = 4 };

    HostLookup(const WideString& host, uint32_t flags);  // throws NotResolvedException
    ~HostLookup();
    HostLookup(const HostLookup&) = delete;
    HostLookup& operator=(const HostLookup&) = delete;

    Vector<IPAddress> GetAddresses() const;        // in the order of the resolver
    Vector<WideString> GetCanonicalNames() const;  // the first name may be empty

private:
    addrinfo* m_results;
};

bool GetHostName(NarrowString* name);
WideString GetLocalHostName();  // "localhost" when the system doesn't know the name

}  // namespace zd::pemso::osdep
