// Addresses, the resolver, and which hosts are this machine.
#include "wuq_shared/osdep/HostInfo.h"

#include <netinet/in.h>

#include <cstdio>
#include <string>

#include "TempFolder.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/HostLookup.h"

namespace zd::pemso::osdep {

namespace {

// Gives two hex digits for each byte, four bytes for IPv4 and sixteen for whatever else the family
// is, so an address without a family would print sixteen too.
std::string Hex(const IPAddress& address) {
    std::string text;
    for (int i = 0; i < (address.family == IPAddress::kIPv4 ? 4 : 16); i++) {
        // Two digits and the terminating zero.
        char byte[3];
        std::snprintf(byte, sizeof byte, "%02x", address.bytes[i]);
        text += byte;
    }
    return text;
}

// Shared by the tests, so one that counts sets it to zero first, after it has made its HostInfo.
int gListed;  // calls of the lister below

// Stands in for the system's list of interfaces. An entry has either an IP address or a MAC
// address, and the name ties those of one adapter together. eth0 and eth2 differ only in the case
// of their MAC address, and tun0 has one of zeros.
bool ListFakes(Vector<InterfaceEntry>* found) {
    gListed++;
    found->Append({"eth1", IPAddress("10.0.0.1"), {}});
    found->Append({"eth1", {}, L"02:00:00:00:00:01"});
    found->Append({"eth1", IPAddress("fe80::1%3"), {}});
    found->Append({"eth0", {}, L"02:00:00:00:00:AA"});
    found->Append({"eth2", {}, L"02:00:00:00:00:aa"});
    found->Append({"tun0", IPAddress("10.0.0.2"), {}});
    found->Append({"tun0", {}, L"00:00:00:00:00:00"});
    return true;
}

}  // namespace

// Parse must give the bytes in network order, and the number after % as the scope.
TEST(IPAddressTest, ReadsText) {
    const struct {
        const char *text, *bytes;
        uint32_t scope;
    } cases[] = {
        {"127.0.0.1", "7f000001", 0},
        {"+1.-0.3.255", "010003ff", 0},
        {"::1", "00000000000000000000000000000001", 0},
        {"::", "00000000000000000000000000000000", 0},
        {"1::", "00010000000000000000000000000000", 0},
        {"1:2:3:4:5:6:7:8", "00010002000300040005000600070008", 0},
        {"::ffff:1.2.3.4", "00000000000000000000ffff01020304", 0},
        {"fe80::abCD%2000000", "fe80000000000000000000000000abcd", 2000000},
    };
    for (const auto& c : cases) {
        IPAddress address;
        EXPECT_TRUE(address.Parse(NarrowString(c.text))) << c.text;
        EXPECT_EQ(c.bytes, Hex(address)) << c.text;
        EXPECT_EQ(c.scope, address.scope) << c.text;
    }
    // Among these, seven groups and a dotted part would need 14 + 4 = 18 bytes, and five dotted
    // parts 20, where an address has 16.
    for (const char* bad : {"1.2.3", "1.2.3.256", "1.2.3.4.5", "-1.2.3.4", "1. 2.3.4", "1::2::3", "1:2", "1:2:3",
                            "1:2:3:4:5:6:7:8:9", "1:2:3:4:5:6:7:1.2.3.4", "1.2.3.4:1.2.3.4:1.2.3.4:1.2.3.4::1.2.3.4",
                            "::12345", "::g", "fe80::1%", "fe80::1%x", "abc"}) {
        // Begins with a valid address, so that the check for kNone proves that a failed Parse
        // clears the old value.
        IPAddress address("1.2.3.4");
        EXPECT_FALSE(address.Parse(NarrowString(bad))) << bad;
        EXPECT_EQ(IPAddress::kNone, address.family) << bad;
    }
    // Empty text is no failure: Parse returns true and leaves no address. The constructor has no
    // result to return, so it throws for bad text.
    IPAddress address("1.2.3.4");
    EXPECT_TRUE(address.Parse(L""));
    EXPECT_EQ(IPAddress::kNone, address.family);
    EXPECT_THROW(IPAddress("x"), exception::InvalidArgument);
}

TEST(IPAddressTest, ComesFromSocketAddresses) {
    sockaddr_in6 in6{};
    in6.sin6_family = AF_INET6;
    // With only the last byte set this is ::1, the loopback address.
    in6.sin6_addr.s6_addr[15] = 1;
    in6.sin6_scope_id = 4;
    const auto* address = reinterpret_cast<const sockaddr*>(&in6);
    EXPECT_TRUE(IPAddress(address, sizeof in6).IsLoopback());
    EXPECT_EQ(4u, IPAddress(address, sizeof in6).scope);
    // A sockaddr_in6 has 28 bytes, so 27 is one short and must be refused. The next line does the
    // same for five bytes given as an IPv4 address, which has four.
    EXPECT_THROW(IPAddress(address, 27), exception::InvalidArgument);
    EXPECT_THROW(IPAddress(IPAddress::kIPv4, ConstBuffer("12345", 5u)), exception::InvalidArgument);
}

TEST(IPAddressTest, ComparesAndClassifies) {
    // The family counts before the bytes: no address comes first, then IPv4, then IPv6, even when
    // the IPv4 bytes are larger. The scope takes no part in the comparison.
    EXPECT_LT(IPAddress("255.0.0.0").Compare(IPAddress("::")), 0);
    EXPECT_LT(IPAddress().Compare(IPAddress("0.0.0.0")), 0);
    EXPECT_EQ(0, IPAddress("fe80::1%2000001").Compare(IPAddress("fe80::1%2000002")));
    EXPECT_TRUE(IPAddress("0.0.0.0").IsAny() && IPAddress("::").IsAny());
    EXPECT_FALSE(IPAddress().IsAny() || IPAddress().IsLoopback() || IPAddress("::2").IsLoopback());
}

TEST(HostLookupTest, ResolvesNumbersAndRefusesNonsense) {
    const HostLookup lookup(L"127.0.0.1", HostLookup::kIPv4Only | HostLookup::kCanonicalNames);
    ASSERT_EQ(1u, lookup.GetAddresses().Count());
    EXPECT_TRUE(lookup.GetAddresses()[0].IsLoopback());
    EXPECT_EQ(1u, lookup.GetCanonicalNames().Count());
    // A name that cannot be resolved is reported by an exception, not by an empty list.
    EXPECT_THROW(HostLookup(L"no such host", 0), NotResolvedException);
    EXPECT_FALSE(GetLocalHostName().IsEmpty());
}

TEST(HostInfoTest, KnowsItsAdaptersForTheCachePeriod) {
    const TempFolder folder;
    // The settings file does not exist, so the usual cache period applies. The questions below
    // must then be answered from a single call of the lister.
    HostInfo info(ListFakes, "/no/such/file");
    gListed = 0;
    EXPECT_TRUE(info.IsLocalAddress(IPAddress("10.0.0.1")));
    // The list has fe80::1%3; the address is found without its scope.
    EXPECT_TRUE(info.IsLocalAddress(IPAddress("fe80::1")));
    // Not in the list at all: loopback addresses are local without an adapter.
    EXPECT_TRUE(info.IsLocalAddress(IPAddress("127.0.0.9")));
    EXPECT_FALSE(info.IsLocalAddress(IPAddress("10.0.0.2")));  // no MAC address
    // Four MAC addresses are listed and two remain: the zeros are dropped, and eth2 repeats eth0.
    // The one of eth0 comes first although eth1 was listed before it.
    const Vector<WideString> macs = info.GetMACAddresses();
    ASSERT_EQ(2u, macs.Count());
    EXPECT_STREQ(L"02:00:00:00:00:AA", macs[0].CStr());
    EXPECT_STREQ(L"02:00:00:00:00:01", macs[1].CStr());
    EXPECT_EQ(1, gListed);

    // A period of zero makes it ask again. The check wants more than one call rather than 100,
    // which leaves room for questions that follow each other closely to share an answer.
    HostInfo uncached(ListFakes, folder.Write("a.ini", "[Shared]\nLocalAdapterCacheTimeoutSeconds=0\n").c_str());
    gListed = 0;
    for (int i = 0; i < 100; i++) uncached.GetMACAddresses();
    EXPECT_GT(gListed, 1);
}

TEST(HostInfoTest, KeepsItsAnswersWhenTheSystemGivesNone) {
    // A lister that fails leads to empty answers, not to an exception.
    HostInfo info([](Vector<InterfaceEntry>*) { return false; }, "/no/such/file");
    EXPECT_TRUE(info.GetMACAddresses().IsEmpty());
    EXPECT_FALSE(info.IsLocalAddress(IPAddress("203.0.113.1")));
}

// An application that starts with its machine.
TEST(HostInfoTest, AsksAgainForNamesThatTheResolverDidNotKnow) {
    // Static, so that the lambda can use it without a capture. It is set to zero separately
    // because the test may run more than once in a process.
    static int asked;
    asked = 0;
    const HostResolver comesUp = [](const WideString& name) {
        // Only the first call fails, as the counter is zero just then. Later ones give own.lab the
        // address that ListFakes has for eth1, and other names one that is not in the list.
        if (!asked++) throw NotResolvedException();
        Vector<IPAddress> found;
        found.Append(IPAddress(name == L"own.lab" ? "10.0.0.1" : "203.0.113.1"));
        return found;
    };
    const TempFolder folder;
    HostInfo info(ListFakes, folder.Write("a.ini", "[Shared]\nLocalAdapterCacheTimeoutSeconds=0\n").c_str(), comesUp);
    EXPECT_FALSE(info.IsLocalHostName(L"own.lab"));
    EXPECT_TRUE(info.IsLocalHostName(L"own.lab"));
    // The count is three: the failure, the answer for own.lab, and one for other.lab, whose second
    // question is answered from memory even though the answer is no.
    for (int i = 0; i < 2; i++) EXPECT_FALSE(info.IsLocalHostName(L"other.lab"));
    EXPECT_EQ(3, asked) << "an answer is remembered";

    asked = 0;
    // With the usual period a failure is remembered too, so the second question does not reach the
    // resolver, which would have known the name by then.
    HostInfo usual(ListFakes, "/no/such/file", comesUp);
    for (int i = 0; i < 2; i++) EXPECT_FALSE(usual.IsLocalHostName(L"own.lab"));
    EXPECT_EQ(1, asked) << "not all the time: that may take long";
}

TEST(HostInfoTest, TellsLocalHosts) {
    for (const wchar_t* host : {L"LOCALHOST", L"127.0.0.2", L"::1"}) EXPECT_TRUE(IsLocalHost(host)) << host;
    EXPECT_TRUE(IsLocalHost(GetLocalHostName()));
    // Empty and unknown names are simply not local; the failure of the resolver must not get out
    // as an exception. The same holds for the very long name below.
    for (const wchar_t* host : {L"", L"203.0.113.1", L"no such host"}) EXPECT_FALSE(IsLocalHost(host)) << host;
    EXPECT_FALSE(IsLocalHost(WideString(513, L'a')));
}

}  // namespace zd::pemso::osdep
