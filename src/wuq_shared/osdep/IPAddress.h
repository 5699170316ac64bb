// Addresses of IPv4 and IPv6, as text and in the form of the system's socket functions.
#pragma once
#include "wuq_shared/Buffer.h"
#include "wuq_shared/String.h"

struct sockaddr;

namespace zd::pemso::osdep {

struct IPAddress {
    enum Family : uint8_t { kNone = 0, kIPv4 = 1, kIPv6 = 2 };

    IPAddress() = default;  // the empty address
    // These three throw InvalidArgument when the argument is no address.
    IPAddress(Family addressFamily, ConstBuffer address);
    IPAddress(const sockaddr* address, uint32_t length);
    explicit IPAddress(const NarrowString& text);

    // Reads an address. Malformed text gives false and the empty address; empty text gives true and the empty address.
    // An IPv6 scope follows "%", as a number or as the name of an interface.
    bool Parse(const NarrowString& text);
    bool Parse(const WideString& text) { return Parse(NarrowString(text)); }
    void Clear() { *this = IPAddress(); }

    bool IsAny() const;
    bool IsLoopback() const;
    int32_t Compare(const IPAddress& other) const;  // compares families, then bytes; ignores the scope

    uint8_t bytes[16] = {};  // in network order; IPv4 uses the first four
    uint32_t scope = 0;      // number of the interface; 0 for none
    Family family = kNone;
};

}  // namespace zd::pemso::osdep
