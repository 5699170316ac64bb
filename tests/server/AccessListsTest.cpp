#include "server/AccessLists.h"

#include <unistd.h>

#include <mutex>
#include <thread>

#include "FuzzTexts.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "network/NetFixture.h"
#include "network/SilentNameServer.h"
#include "qxrt/Time.h"

namespace {

TEST(AccessListsTest, EntriesAreWhatTheyLookLike) {
    constexpr uint32_t kAllows = kAccessAllows, kControls = kAccessAllows | kAccessControls;
    const struct {
        const char* text;
        uint32_t kindFlags, address, mask;
    } machines[] = {
        {"+*", TCPAccessEntry::kAnyHost | kAllows, 0, 0},
        {"-*", TCPAccessEntry::kAnyHost, 0, 0},
        {"c+192.168.1.7", TCPAccessEntry::kAddress | kControls, 0xC0A80107, 0xFFFFFFFF},
        {"+10.1.*", TCPAccessEntry::kAddressPattern | kAllows, 0x0A010000, 0xFFFF0000},
        {"-*.Lab-1.example", TCPAccessEntry::kDomain, 0, 0},
        {"+host-1", TCPAccessEntry::kHostName | kAllows, 0, 0},
        {"+10.1.2", TCPAccessEntry::kInvalid, 0, 0},
        {"+10.1.*.3", TCPAccessEntry::kInvalid, 0, 0},
        {"+1.2.3.4.5", TCPAccessEntry::kInvalid, 0, 0},
        {"+1.2.3.4.*", TCPAccessEntry::kInvalid, 0, 0},
        {"+1.2.3.256", TCPAccessEntry::kInvalid, 0, 0},
        {"+*.", TCPAccessEntry::kInvalid, 0, 0},
        {"+a..b", TCPAccessEntry::kInvalid, 0, 0},
        {"+", TCPAccessEntry::kInvalid, 0, 0},
        {"c-host", TCPAccessEntry::kInvalid, 0, 0},
        {"", TCPAccessEntry::kInvalid, 0, 0},
    };
    for (const auto& one : machines) {
        const TCPAccessEntry entry = ParseTCPAccessEntry(one.text);
        EXPECT_EQ(one.kindFlags, entry.kindFlags) << one.text;
        if ((one.kindFlags & kAccessKind) == TCPAccessEntry::kInvalid) continue;
        EXPECT_EQ(one.address, entry.address) << one.text;
        EXPECT_EQ(one.mask, entry.mask) << one.text;
    }
    const struct {
        const char* text;
        uint32_t kindFlags;
        int32_t number;
    } vis[] = {
        {"5+Main.vi", VIAccessEntry::kName | kAllows, 5},
        {"+lib/Main.vi", VIAccessEntry::kPath | kAllows, 60},
        {"-*", VIAccessEntry::kAnyVI, 60},
        {"99999999999+Main.vi", VIAccessEntry::kInvalid, 60},
        {"+a|b", VIAccessEntry::kInvalid, 60},
        {"+", VIAccessEntry::kInvalid, 60},
    };
    for (const auto& one : vis) {
        const VIAccessEntry entry = ParseVIAccessEntry(one.text, 60);
        EXPECT_EQ(one.kindFlags, entry.kindFlags) << one.text;
        EXPECT_EQ(one.number, entry.number) << one.text;
    }
}

// Somebody who waits to be let in.
class Client {
public:
    Client(const TCPAccessList& list, uint32_t address, bool strict = false) {
        const auto done = [](bool allowed, uint64_t refcon) {
            auto& its = *reinterpret_cast<Client*>(refcon);
            its.m_allowed = allowed;
            const NCEvt event = {0, 0, its.m_ended.Refcon(), 0, 0, nullptr, 0, {}};
            Ended::Done(&event, 0);
        };
        CheckTCPAccess(list, address, strict, done, reinterpret_cast<uint64_t>(this));
    }
    bool IsLetIn() {
        m_ended.Wait();
        return m_allowed;
    }

private:
    bool m_allowed = false;
    Ended m_ended;
};

using AccessListsThreadTest = NetThreadTest;

TEST_F(AccessListsThreadTest, TheLastEntryThatAppliesDecides) {
    uint32_t own = 0;
    ASSERT_EQ(0, NCStrToIPs(nullptr, &own));
    const std::string ownText = std::to_string(own >> 24) + "." + std::to_string(own >> 16 & 0xFF) + "." +
                                std::to_string(own >> 8 & 0xFF) + "." + std::to_string(own & 0xFF);
    char name[256] = "";
    ASSERT_EQ(0, gethostname(name, sizeof name - 1));
    EXPECT_TRUE(TCPAccessLookup(BuildTCPAccessList({std::string("+") + name}), own, true)) << "its name means them all";
    const struct {
        std::vector<std::string> list;
        uint32_t address;
        bool strict, allowed;
    } cases[] = {
        {{}, kLoopback, false, false},
        {{"+*", "-*"}, kLoopback, false, false},
        {{"-*", "+*"}, kLoopback, false, true},
        {{"+*", "-10.0.0.*"}, 0x0A000005, false, false},
        {{"+*", "-10.0.0.*"}, 0x0A000105, false, true},
        {{"+*", "nonsense"}, 0x0A000105, false, true},
        {{"+*", "nonsense"}, 0x0A000105, true, false},
        {{"-*", "+localhost"}, kLoopback, true, true},
        {{"-*", "+localhost"}, 0x0A000105, true, false},
        {{"+*", "-*.example"}, kLoopback, false, true},
        {{"+127.0.0.1"}, own, true, true},
        {{"+" + ownText}, kLoopback, true, true},
    };
    for (const auto& one : cases) {
        const TCPAccessList list = BuildTCPAccessList(one.list);
        const std::string text = one.list.empty() ? "" : one.list.back();
        EXPECT_EQ(one.allowed, TCPAccessAllowed(list, one.address, one.strict)) << text;
        EXPECT_EQ(one.allowed, Client(list, one.address, one.strict).IsLetIn()) << text;
    }
    EXPECT_FALSE(TCPAccessAllowed(nullptr, kLoopback, false));

    const VIAccessList vis = BuildVIAccessList({"+*", "-Secret*", "7+/data/**"});
    EXPECT_FALSE(VIAccessAllowed(vis, "Tools.qxlib:Secret.vi", nullptr));
    EXPECT_FALSE(VIAccessAllowed(BuildVIAccessList({"+Secret.vi"}), "Tools.qxlib:Secret.vi", nullptr));
    const AutoPath data(PathRef("/data/a/Secret.vi", PathRefFormatUnix()));
    EXPECT_TRUE(VIAccessAllowed(vis, "Main.vi", nullptr));
    EXPECT_FALSE(VIAccessAllowed(vis, "Secret.vi", nullptr));
    EXPECT_TRUE(VIAccessAllowed(vis, "Secret.vi", data));
    EXPECT_EQ(7, VIAccessNumber(vis, "Secret.vi", data));
    EXPECT_FALSE(VIAccessAllowed(BuildVIAccessList({"+*", "|"}), "Main.vi", nullptr));
}

TEST_F(AccessListsThreadTest, AMachineWhoseNameTakesLongKeepsNobodyElseOut) {
    constexpr uint32_t kStranger = 0x0A000105, kOther = 0x0A000106;
    static std::mutex nameServer;
    std::unique_lock silence(nameServer);
    const auto ask = [](void*) { const std::lock_guard answer(nameServer); };
    for (const uint32_t address : {kStranger, kLoopback})
        for (int i = 0; i < 8; i++) EXPECT_TRUE(NCLookUpLater(ask, nullptr, address));
    const TCPAccessList list = BuildTCPAccessList({"+*", "-localhost"});
    Client ninth(list, kStranger);
    while (NCLookUpLater(ask, nullptr, kStranger)) continue;
    for (int i = 0; i < 12; i++) EXPECT_TRUE(NCLookUpForProgram(ask, nullptr)) << "programs here ask for many machines";
    EXPECT_FALSE(Client(list, kStranger).IsLetIn()) << "too many wait";
    EXPECT_TRUE(Client(list, kOther).IsLetIn());
    EXPECT_TRUE(Client(BuildTCPAccessList({"+" + NCOwnName()}), kLoopback).IsLetIn()) << "this machine knows its name";
    silence.unlock();
    EXPECT_TRUE(ninth.IsLetIn()) << "it has waited for its turn";
}

TEST(AccessListsTest, AnEntryThatNamesNoMachineIsTold) {
    testing::internal::CaptureStderr();
    BuildTCPAccessList({"+*", "+192.168.1.0/24", "-lab7"});
    EXPECT_EQ("An access list in the settings has \"+192.168.1.0/24\", which names no machine.\n",
              testing::internal::GetCapturedStderr());
}

TEST_F(AccessListsThreadTest, WhoMayComeWaitsBrieflyForHisOwnName) {
    int server = -1;
    const TempFolder folder;
    std::thread other([&] {  // in a network of its own
        server = BeSilentNameServer(folder, "timeout:15 attempts:1");
        if (server < 0) return;
        struct Peer {
            std::string name;
            Ended ended;
        } peer;
        const auto hasName = [](bool, ConstPStr name, uint64_t refcon) {
            auto& its = *reinterpret_cast<Peer*>(refcon);
            if (name) its.name = PStrToStdString(name);
            const NCEvt event = {0, 0, its.ended.Refcon(), 0, 0, nullptr, 0, {}};
            Ended::Done(&event, 0);
        };
        const uint32_t start = MilliSecs();
        CheckTCPPeer(BuildTCPAccessList({"+*"}), 0x0A000105, false, hasName, reinterpret_cast<uint64_t>(&peer));
        peer.ended.Wait();
        EXPECT_GT(10000u, MilliSecs() - start);
        EXPECT_EQ("10.0.1.5", peer.name);
        close(server);
    });
    other.join();
    if (server < 0) GTEST_SKIP() << "only root can have one";
}

// As providers and DHCP servers name them.
TEST_F(AccessListsThreadTest, NamesOfMachinesMayBeginWithDigits) {
    int server = -1;
    const TempFolder folder;
    folder.Write("hosts", "10.0.0.5 10-0-0-5.lab.example\n10.0.0.7 7up.other.example\n10.0.0.9 0xa000009\n");
    std::thread other([&] {
        server = BeSilentNameServer(folder, "timeout:1 attempts:1");
        if (server < 0) return;
        ASSERT_EQ(0, mount((folder / "hosts").c_str(), "/etc/hosts", "", MS_BIND, ""));
        constexpr uint32_t kInLab = 0x0A000005, kElsewhere = 0x0A000007, kNumbered = 0x0A000009;
        const TCPAccessList lab = BuildTCPAccessList({"+*.lab.example"});
        const TCPAccessList others = BuildTCPAccessList({"+*", "-*.lab.example"});
        for (const bool strict : {false, true}) {
            EXPECT_TRUE(TCPAccessAllowed(lab, kInLab, strict));
            EXPECT_FALSE(TCPAccessAllowed(others, kInLab, strict));
            EXPECT_FALSE(TCPAccessAllowed(lab, kElsewhere, strict));
            EXPECT_TRUE(TCPAccessAllowed(others, kElsewhere, strict));
        }
        EXPECT_FALSE(TCPAccessAllowed(others, kNumbered, true)) << "a number is no name";
        close(server);
    });
    other.join();
    if (server < 0) GTEST_SKIP() << "only root can have a network of its own";
}

TEST(AccessListsTest, FuzzedEntriesAllowNothingUnknown) {
    constexpr std::string_view kPieces[] = {"+", "-",     "c+", "*",  "**", "10", ".",           "256",  "1", "lab",
                                            "/", "/data", "?",  "60", ":",  " ",  "99999999999", "x.vi", "\\"};
    Fuzz(4000, [&](FuzzRandom& random) {
        std::vector<std::string> texts;
        for (uint32_t left = random() % 4; left; left--) texts.push_back(AnyText(kPieces, 8, random));
        const VIAccessList list = BuildVIAccessList(texts, 5);
        const AutoPath path(PathRef("/data/x.vi", PathRefFormatUnix()));
        const VIAccessEntry* const entry = VIAccessLookup(list, "x.vi", path);
        EXPECT_TRUE(!VIAccessAllowed(list, "x.vi", path) || (entry && entry->kindFlags & kAccessAllows));
        for (const std::string& text : texts) {
            const TCPAccessEntry one = ParseTCPAccessEntry(text);
            EXPECT_TRUE(text.starts_with('+') || text.starts_with("c+") || !(one.kindFlags & kAccessAllows)) << text;
        }
    });
}

}  // namespace
