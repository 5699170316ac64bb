/*
 * Checks how contexts are opened on this and on other machines, and how their names, settings and
 * symbols depend on where they live. The fixture brings up the main loop, puts the settings and
 * then acquires the context service, whose main context several tests compare against; release
 * runs in the opposite order. Openers report through a MgErr that starts at -1, so a zero must
 * have been written by the call. Later checks mostly go by the context's number, which can be
 * looked up again after the object has gone.
 */
#include "context/CompNode.h"

#include <gtest/gtest.h>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "context/BoundFile.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "context/ExecBehaviors.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

class CompNodeTest : public ConfigTest {
protected:
    CompNodeTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        Put("[testRT]\nserver.tcp.enabled=True\nserver.vi.access=\"+*:-secret.vi\"\n"
            "defPrecision=\"x\"\n");
        EXPECT_EQ(0, GetContextService()->Acquire());
    }
    ~CompNodeTest() override {
        GetContextService()->Release();
        GetMainLoopService()->Release();
    }
    // Of a machine that nobody reaches.
    QXContext* OpenProxy(MgErr* err, uint32_t kind, const std::string& address, uint32_t flags = 0) {
        ContextRequest request;
        request.flags = flags;
        return OpenPxQXContextObj(err, system, "Box", kind, {address, nullptr, {}}, request);
    }
    // A member initializer runs before the constructor's body, so this system is made before
    // either service is acquired and let go after both are released.
    const QXSystem::Ptr system = QXSystem::GetOrCreateSystem("Lab", false);
};

TEST_F(CompNodeTest, ContextsOfOtherMachinesCanBeMadeAndAsked) {
    const DebugCapture messages;
    MgErr err = -1;
    QXContext* const context = OpenProxy(&err, kMakeRealTime, "box.invalid:1234");
    ASSERT_EQ(0, err);
    EXPECT_EQ("box.invalid:1234", context->GetName());
    const uint64_t number = context->GetNumber();
    EXPECT_EQ(1234u, context->Parts().binding->GetPort());
    EXPECT_TRUE(FindTargetOf(number)->IsRealTime());
    EXPECT_EQ("PharLap", FindTargetOf(number)->GetPlatform().osName);
    EXPECT_EQ(0, context->SetName("Oven"));
    EXPECT_EQ("Oven", FindTargetOf(number)->GetDescription(number));
    EXPECT_EQ("box.invalid:1234", FindTargetOf(number)->GetDescription(0));
    std::string value;
    EXPECT_EQ(0, QXContextGetSymbolValue(number, "TARGET_BITNESS", &value));
    EXPECT_EQ("32", value);
    EXPECT_EQ(0, QXContextGetSymbolValue(GetMainContext()->GetNumber(), "TARGET_BITNESS", &value));
    EXPECT_EQ("64", value);
    EXPECT_EQ(54, FindTargetOf(number)->GoOnline(number, true));
    EXPECT_EQ(0, UpdateRTPxContextURL(number, "box.invalid"));
    // The new address names no port, so 3079 is used and the earlier 1234 does not linger.
    EXPECT_EQ(3079u, context->Parts().binding->GetPort());
    // In this state the address is fixed: a new URL gets 1428, and going online now gets 55 where
    // it got 54 before.
    context->Parts().binding->SetState(kCntxtHostSide);
    EXPECT_EQ(1428, UpdateRTPxContextURL(number, "other"));
    EXPECT_EQ(55, FindTargetOf(number)->GoOnline(number, true));

    EXPECT_EQ(nullptr, OpenProxy(&err, 3, "pda"));
    EXPECT_EQ(53, err);
    EXPECT_EQ(nullptr, OpenProxy(&err, kMakeRemotePanels, ""));
    EXPECT_EQ(1, err);
    // Dropping the reference does not remove the context at once. A turn of the main loop does,
    // and its machine then leaves the system too.
    context->ReleaseRef();
    WMainLoop(false);
    EXPECT_TRUE(system->GetCompNodes().empty());
}

// Watches its own installation and removal. Ownership passes to SetTargetExecBehavior, so the
// count of ends lives in the test and is reached by pointer; a member could not be read after the
// object is destroyed.
struct SlowMachine final : VirtualTargetExecBehavior {
    SlowMachine(const VirtualInstrument& itsVI, bool itIsReplaced, int* itsEnds)
        : vi(itsVI), isReplaced(itIsReplaced), ends(itsEnds) {}
    MgErr Init(QXContext* owner, uint32_t) override {
        EXPECT_EQ(this, &ExecBehaviorOf(vi)) << "programs would run on this machine";
        // The nested call retires this object while its own Init is still running, and its result
        // becomes the result of Init.
        return isReplaced ? SetTargetExecBehavior(*owner, std::make_unique<VirtualTargetExecBehavior>())
                          : MgErr{kErrNone};
    }
    MgErr Uninit() override { return ++*ends, kErrNone; }
    const VirtualInstrument& vi;
    const bool isReplaced;
    int* const ends;
};
TEST_F(CompNodeTest, NothingRunsHereWhileAMachineIsAwaited) {
    const TestContext context;
    VirtualInstrument& vi = *NewTestVI("a.vi", context);
    ASSERT_EQ(0, TestSetInsert(vi));
    int ends = 0;
    EXPECT_EQ(0, SetTargetExecBehavior(*context.operator->(), std::make_unique<SlowMachine>(vi, false, &ends)));
    EXPECT_EQ(0, ends);
    EXPECT_EQ(43, SetTargetExecBehavior(*context.operator->(), std::make_unique<SlowMachine>(vi, true, &ends)));
    // One end comes from the first machine making way for the second, the other from the second
    // being replaced during its own Init. That replacement is also why the outer call reports 43.
    EXPECT_LE(2, ends);
    EXPECT_FALSE(ExecBehaviorOf(vi).CanExecute());
}

TEST_F(CompNodeTest, AMachineMayTakeItsContextWithIt) {
    struct Leaving final : VirtualTargetExecBehavior {
        explicit Leaving(uint64_t its) : context(its) {}
        // Closes the context in the middle of the replacement below, so the outer call finds no
        // context to finish with and gives 1424. The destructor of TestContext then looks up the
        // number in vain and does nothing.
        MgErr Uninit() override { return QXContext::Find(context)->CloseNow(), kErrNone; }
        const uint64_t context;
    };
    const TestContext context;
    EXPECT_EQ(0, SetTargetExecBehavior(*context.operator->(), std::make_unique<Leaving>(context)));
    EXPECT_EQ(1424, SetTargetExecBehavior(*context.operator->(), std::make_unique<VirtualTargetExecBehavior>()));
}

TEST_F(CompNodeTest, NamesAreUniqueOnAMachine) {
    const CompNode::Ptr node = OpenLocalHostObj();
    ContextRequest request;
    request.name = "Work";
    request.flags = kPrivateContext;
    MgErr err = -1;
    QXContext* const context = node->OpenQXContextObj(&err, request);
    ASSERT_TRUE(context);
    // An equal request hands back the open context instead of a second one. With mustBeNew the
    // same request fails with 5, and with other flags under the same name it fails with 1427.
    EXPECT_EQ(context, node->OpenQXContextObj(&err, request));
    request.mustBeNew = true;
    EXPECT_EQ(nullptr, node->OpenQXContextObj(&err, request));
    EXPECT_EQ(5, err);
    request.mustBeNew = false;
    request.flags = 0;
    EXPECT_EQ(nullptr, node->OpenQXContextObj(&err, request));
    EXPECT_EQ(1427, err);
    QXContext* const elsewhere = OpenProxy(&err, kMakeRealTime, "box");
    ASSERT_EQ(0, err);
    EXPECT_EQ(0, elsewhere->SetName("Work"));
    EXPECT_EQ(1, context->SetName(GetMainContext()->GetName()));
    EXPECT_EQ(1, context->SetName(""));
}

TEST_F(CompNodeTest, SystemsAreNotBelowThemselves) {
    const QXSystem::Ptr below = QXSystem::GetOrCreateSystem("Below", false);
    EXPECT_EQ(1, system->AddSubSystem(*system));
    EXPECT_EQ(0, system->AddSubSystem(*below));
    // Below already hangs under Lab, so adding Lab to it would close a ring. Adding a system to
    // itself is the shortest such ring.
    EXPECT_EQ(1, below->AddSubSystem(*system));
    EXPECT_EQ(below.get(), system->FindSubSystem("Below"));
    system->RemoveSubSystem(*below);
    EXPECT_EQ(nullptr, system->FindSubSystem("Below"));
    EXPECT_EQ(system, QXSystem::GetOrCreateSystem("Lab", true));
    EXPECT_EQ(nullptr, QXSystem::FindSystemByName(""));
}

TEST_F(CompNodeTest, ServersHaveTheSettingsOfTheirContext) {
    const uint64_t main = GetMainContext()->GetNumber();
    // The configuration is an unchanging snapshot. SetServiceName puts a new one in its place, so
    // a fresh lookup says "Bench" while this pointer keeps the old name.
    const std::shared_ptr<const ContextConfig> config = GetContextConfig(main);
    EXPECT_TRUE(config->tcpEnabled);
    EXPECT_EQ(3363, config->tcpPort);
    EXPECT_EQ((std::vector<std::string>{"+*", "-secret.vi"}), config->viAccess);
    EXPECT_FALSE(config->debugServerEnabled);
    EXPECT_EQ("Main Application Instance/VI Server", config->GetServiceName());
    EXPECT_EQ(0, SetServiceName(main, "Bench"));
    EXPECT_EQ("Bench", GetContextConfig(main)->GetServiceName());
    EXPECT_EQ("Main Application Instance/VI Server", config->GetServiceName());
    EXPECT_FALSE(GetContextConfig(GetWellKnownContext(kDialogContext)->GetNumber())->tcpEnabled);
    EXPECT_FALSE(GetContextConfig(0)->tcpEnabled);
    EXPECT_EQ(1, GetDefPrecision());

    folder.Write("own.conf",
                 "[testRT]\nurl=\"Own\"\nserver.tcp.enabled=True\nserver.tcp.port=4000\nserver.tcp.access=\"\"\n"
                 "server.vi.access=\"+*:\"\n");
    const PathRef file(folder / "own.conf", PathRefFormatUnix());
    MgErr err = -1;
    const QXContext* const own = OpenAppInstanceFromConfig(&err, GetMainContext(), "", file, 0);
    ASSERT_EQ(0, err);
    EXPECT_EQ("Own", own->GetName());
    EXPECT_TRUE(own->IsPrivate());
    EXPECT_EQ(4000, GetContextConfig(own->GetNumber())->tcpPort);
    EXPECT_TRUE(GetContextConfig(own->GetNumber())->tcpAccess.empty());
    EXPECT_EQ((std::vector<std::string>{"+*", ""}), GetContextConfig(own->GetNumber())->viAccess) << "nobody gets a VI";
    // The file's url names the context "Own", and that one is still open, so opening from the same
    // file again is refused because the name is taken.
    EXPECT_EQ(nullptr, OpenAppInstanceFromConfig(&err, GetMainContext(), "", file, 0));
    EXPECT_EQ(1426, err);
}

TEST_F(CompNodeTest, APortThatIsNoneIsTold) {
    for (const std::string port : {"abc", "70000"}) {
        // The port's text also serves as the url, so the two rounds open contexts of different
        // names; a repeated name would fail with 1426. "abc" is no number and 70000 exceeds 65535,
        // and both leave the default port in use.
        folder.Write("own.conf", "[testRT]\nurl=\"" + port + "\"\nserver.tcp.port=" + port + "\n");
        MgErr err = -1;
        testing::internal::CaptureStderr();
        OpenAppInstanceFromConfig(&err, GetMainContext(), "", PathRef(folder / "own.conf", PathRefFormatUnix()), 0);
        EXPECT_EQ("server.tcp.port in the settings is no port: 3363 takes its place.\n",
                  testing::internal::GetCapturedStderr());
        EXPECT_EQ(0, err);
    }
}

TEST_F(CompNodeTest, SymbolsOfTheSettingsCannotBreakEachOther) {
    const SettingsPtr settings = HoldSettings(&Config());
    // Semicolons part the entries and a comma parts name from value, with blanks trimmed. " A , 1
    // " gives A the value 1, the later "A,3" is ignored because the first entry wins, and the
    // final semicolon adds no name.
    const std::string list = " A , 1 ;B,2;A,3;", key = GetConfigTokenName(kConditionalSymbolsSetting);
    ASSERT_EQ(0, settings->Write(FourCC("NStr"), key, &list, true));
    DefaultIppSymbolPrvdr provider(settings);
    std::vector<std::string> names;
    const uint64_t main = GetMainContext()->GetNumber();
    EXPECT_EQ(0, provider.GetSymbolNames(main, &names));
    EXPECT_EQ((std::vector<std::string>{"TARGET_TYPE", "TARGET_BITNESS", "RUN_TIME_ENGINE", "A", "B"}), names);
    std::string value;
    EXPECT_EQ(0, provider.GetSymbolValue(main, "A", &value));
    EXPECT_EQ("1", value);
    EXPECT_EQ(0, provider.SetSymbolValue("B", "7"));
    // Written into the list, this value would end B's entry at the semicolon and define C as well,
    // so it is refused and B stays 7.
    EXPECT_EQ(1, provider.SetSymbolValue("B", "7;C,1"));
    EXPECT_EQ(0, provider.GetSymbolValue(main, "B", &value));
    EXPECT_EQ("7", value);
    EXPECT_EQ(1424, provider.GetSymbolValue(1, "TARGET_BITNESS", &value));
}

TEST(BindingsTest, AddressesNameHostAndPort) {
    // The last colon counts, so "a:b:22" splits into "a:b" and 22. If what surrounds it does not
    // make a host and a port, the whole text stays the host and the port is 3079, as with ":80",
    // "box:5" and "box:70000".
    const struct {
        const char *text, *host;
        uint16_t port;
    } cases[] = {{"box:1234", "box", 1234}, {"box : 80", "box", 80},         {"box", "box", 3079},
                 {":80", ":80", 3079},      {"box:5", "box:5", 3079},        {"", "", 3079},
                 {"a:b:22", "a:b", 22},     {"box:70000", "box:70000", 3079}};
    for (const auto& c : cases) {
        const HostAndPort found = ParseHostAndPort(c.text);
        EXPECT_EQ(c.host, found.host) << c.text;
        EXPECT_EQ(c.port, found.port) << c.text;
    }
}

}  // namespace
