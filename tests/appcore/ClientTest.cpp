/*
 * Brings the engine up and down inside the test's own process, first directly through
 * StartEngineCore and StopEngineCore, then through the clients that hosts take and give back.
 * MGApp is the witness: it gives a pointer while the engine is up and null once it has gone. There
 * is one engine for the whole process, so a test has to end it before the next one starts; those
 * with clients make sure of that with WaitQXShuttingDown. Where a process must exit with the
 * engine still up, a child process does it.
 */
#include "qxrt/Client.h"

#include <algorithm>
#include <thread>

#include "TempFolder.h"
#include "Texts.h"
#include "appcore/EngineCore.h"
#include "context/ContextService.h"
#include "controls/DataClipboard.h"
#include "data/IXMLData.h"
#include "data/XMLDataWriter.h"
#include "editor/RecentFiles.h"
#include "events/EventRecords.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/CPUInformation.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "project/Project.h"
#include "qxrt/Hosts.h"
#include "qxrt/Main.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Time.h"
#include "saveload/SavedVI.h"
#include "server/MethodCalls.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "vi/NewVI.h"

TEST(EngineCoreTest, StartsOnceAndStartsAgainAfterItsEnd) {
    // The second round is the real check: it starts on whatever StopEngineCore left of the first.
    for (int round = 0; round < 2; round++) {
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        // A start while the engine runs is refused with 42 and is not counted, so the single
        // StopEngineCore below still ends it.
        EXPECT_EQ(42, StartEngineCore(0, nullptr, nullptr));
        ASSERT_NE(nullptr, MGApp());
        EXPECT_EQ(0x22308000u, MGGetAppAPIVersion(nullptr));
        EXPECT_EQ(1, MGGetIsRunTime(nullptr));
        EXPECT_LT(GetCurrentProcessorID(0), 65536u);
        EXPECT_EQ("<Not A Path>", PathRef().ToString());
        EXPECT_EQ(FourCC("QXIN"), PathStringTypeFromExtension("any.vi"));
        const ATime128 time{};
        EXPECT_EQ(0, GetXMLDataInterface()->Flatten(LongText().Var(), GetTimestampTDR(), &time, 0));
        {  // What users and programs leave behind goes, too: the next round has other memory.
            // These locals and the hold on the application go at the end of the block, while the
            // engine they belong to is still up.
            QXLocalValue copied(GetStringTDR()), name(GetStringTDR());
            EXPECT_EQ(0, copied.SetString("copied"));
            EXPECT_EQ(0, name.SetString("name"));
            EXPECT_TRUE(CreateClipboardVI());
            QxVariant* value = QxVariant::Create();
            EXPECT_EQ(0, value->SetContents(copied.data, copied.type));
            constexpr uint32_t kSetValue = 2111;
            // The variant is passed by the address of its pointer, and it stays owned here: it is
            // deleted after the call.
            CalledMethod request(kSetValue, {{}, {name.type, name.data}, {GetVariantTDR(), &value}});
            const Held<AppRefCore> application = ApplicationOf(QXContextGetDefault());
            EXPECT_EQ(0, application->AppDoMethod(application->selfRefnum, request));
            delete value;
        }
        StopEngineCore();
        EXPECT_EQ(nullptr, MGApp());
    }
}

// A program that waits for the end of the application, to save its data.
static int64_t SavesItsData(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    static uint32_t news;
    if (!news) {
        if (AllocEventQueue(0, &news)) exit(100);
        const EventRegistration ofEnd{news, InterfaceEvent(EventSource{}, kAppInstanceCloseEvent), true};
        if (ChangeEventRegistrations({&ofEnd, 1})) exit(100);
        fputs("Waits. ", stderr);
    }
    // Without an event it asks to be run again by returning the negative state. When the element
    // is told to stop, it ends without "Saved.", which the test would notice.
    if (!FindEventQueue(news)->Look(true).data) return element->rAction ? kEndOfDiagram : -kDiagram;
    fputs("Saved.", stderr);
    // The event is marked as done only after the data is out, not when it is first seen.
    FindEventQueue(news)->Done();
    return kEndOfDiagram;
}
// Runs in the child process. The exit codes tell where it failed: 100 in the program's
// registration, 101 at the first start, 102 with the client or the VI, 103 when giving the client
// back.
[[noreturn]] static void UseAndLeave(bool releases) {
    const TempFolder folder;
    if (StartEngineCore(0, nullptr, nullptr)) exit(101);
    // Saving a VI needs a running engine, but the client below shall start its own, so this one
    // ends first.
    SaveVI<SavesItsData>(folder, "saves.vi", 1, nullptr, 0, true);
    StopEngineCore();
    const QXHostFunctions& qx = *GetCInterfaceFunctionTable();
    QXClientRef client = nullptr;
    uint32_t vi = 0;
    // With 0 the call that runs the VI returns while the program is still waiting; otherwise the
    // steps below would not be reached.
    uint8_t waits = 0;
    void* run[] = {nullptr, &waits};
    if (qx.InitQXClient(&client, kGenericClient, nullptr) ||
        qx.OpenVIRef(0, (folder / "saves.vi").c_str(), 0, 0, &vi, nullptr, nullptr, nullptr) ||
        qx.InvokeVIMethod(vi, kQXRunVI, 2, run, nullptr))
        exit(102);
    // Leaving before the program has registered would end the engine with nobody to tell, so this
    // asks on the UI thread until it has.
    const auto isRegistered = [] { return IsEventRegistered(EventSource{}, kAppInstanceCloseEvent) ? 1 : 0; };
    while (!CallOnUIThread(isRegistered)) ThSleep(1);
    // Either the host gives its client back and the end is complete at once, or it exits with the
    // client still in hand.
    if (releases) exit(UninitQXClient(client) || !WaitQXShuttingDown(0) ? 103 : 0);
    exit(0);
}
TEST(ClientTest, ProgramsSaveTheirDataBeforeTheEngineEndsWithItsHost) {
    // This style runs the test's program anew for the child, instead of only forking a process
    // that may already have threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const bool releases : {true, false})
        EXPECT_EXIT(UseAndLeave(releases), testing::ExitedWithCode(0), "Waits. Saved.") << releases;
}

// The next host may have other settings, and no program is left that wants to be told of the end.
TEST(ClientTest, TheNextStartKnowsNothingOfTheLast) {
    const TempFolder folder;
    // Neither file has been written before, and their names differ, so a path in the second
    // round's list could only come from memory that outlived the first engine.
    for (const char* const settings : {"first.conf", "second.conf"}) {
        ASSERT_EQ(0, StartEngineCore(0, nullptr, (folder / settings).c_str()));
        RecentFileList& recent = GetRecentFiles(kRecentFiles);
        EXPECT_TRUE(recent.Paths().empty());
        recent.Add(PathRef(folder / "a.vi", PathRefFormatUnix()));
        EXPECT_EQ(kErrGeneric, InstallQuitNotification(1, 0, nullptr)) << "nobody has installed it";
        // It is left installed on purpose: the refusal above holds in the second round only if the
        // stop has forgotten it.
        EXPECT_EQ(0, InstallQuitNotification(1, 1, nullptr));
        StopEngineCore();
    }
}

TEST(ClientThreadTest, TheLastClientEndsTheEngine) {
    QXClientRef first = nullptr;
    QXClientRef second = nullptr;
    ASSERT_EQ(0, InitQXClient(&first, kGenericClient, nullptr));
    ASSERT_EQ(0, InitQXClient(&second, kGenericClient | kCreateDefaultProjectWhichLoadsProviders, nullptr));
    EXPECT_EQ(0, UninitQXClient(first));
    // The second client still counts, so the engine outlives the first.
    EXPECT_NE(nullptr, MGApp());
    EXPECT_EQ(0, UninitQXClientNoDelay(second));
    EXPECT_TRUE(WaitQXShuttingDown(0));
    EXPECT_EQ(nullptr, MGApp());
    // A reference whose client has gone is still recognized as such: waiting for it gives 1018,
    // and giving it back again does no harm.
    EXPECT_EQ(1018, WaitQXClientReady(second));
    EXPECT_EQ(0, UninitQXClient(second)) << "once more";

    // Kind 0 is accepted only because no client is asked for; with a place for one it is refused
    // with 2, as a test below shows.
    ASSERT_EQ(0, InitQXClient(nullptr, 0, nullptr)) << "without a client the engine just starts";
    EXPECT_NE(nullptr, MGApp());
    EXPECT_EQ(0, UninitQXClient(nullptr));
    EXPECT_TRUE(WaitQXShuttingDown(0));
    EXPECT_EQ(nullptr, MGApp());
}

// The modules that serve projects come with the default project.
TEST(ClientThreadTest, HostsAndSettingsLoadWhatServesProjects) {
    const TempFolder folder;
    // The setting wins over the option in both directions: True loads without the option, and
    // False prevents it in spite of the option.
    const struct {
        const char* setting;
        uint32_t options;
        bool loads;
    } cases[] = {{"", 0, false},
                 {"", kCreateDefaultProjectWhichLoadsProviders, true},
                 {"loadProvidersInRunTimeEngine=True\n", 0, true},
                 {"loadProvidersInRunTimeEngine=False\n", kCreateDefaultProjectWhichLoadsProviders, false}};
    for (const auto& c : cases) {
        folder.Write("my.conf", std::string("[QXRT]\n") + c.setting);
        QXClientRef client = nullptr;
        ASSERT_EQ(0, InitQXClient2(&client, kGenericClient | c.options, nullptr, (folder / "my.conf").c_str()));
        // The project is looked for only after the client is ready.
        EXPECT_EQ(0, WaitQXClientReady(client));
        const MgErr found = CallOnUIThread([] {
            const CProject* const its = CProject::GetProjectForContext(*GetMainContext());
            EXPECT_EQ(its != nullptr, std::ranges::any_of(CProject::All(), &CProject::IsDefaultProject));
            return its && its->IsDefaultProject() ? 0 : int32_t{kErrNotFound};
        });
        EXPECT_EQ(c.loads ? 0 : int32_t{kErrNotFound}, found) << c.setting << c.options;
        EXPECT_EQ(0, UninitQXClientNoDelay(client));
        EXPECT_TRUE(WaitQXShuttingDown(0));
    }
}

TEST(ClientThreadTest, RefusesWhatItDoesNotKnowAndLeavesNothingRunning) {
    // The kinds 0 and 6 give 2; a known kind with an option bit that it does not take gives 1.
    const struct {
        uint32_t kindAndOptions;
        MgErr expected;
    } cases[] = {
        {0, 2},
        {6, 2},
        {kLibraryClient | 0x01000000, 1},
        {kGenericClient | 0x02000000, 1},
    };
    for (const auto& c : cases) {
        QXClientRef client = nullptr;
        EXPECT_EQ(c.expected, InitQXClient(&client, c.kindAndOptions, nullptr)) << c.kindAndOptions;
        EXPECT_EQ(nullptr, client);
        EXPECT_TRUE(WaitQXShuttingDown(0));
    }
}

TEST(ClientThreadTest, StartsAfterAStartThatFailed) {
    QXClientRef client = nullptr;
    EXPECT_EQ(1, InitQXClient2(&client, kGenericClient, nullptr, ""));  // no path of a settings file
    ASSERT_EQ(0, InitQXClient(&client, kGenericClient, nullptr));
    EXPECT_EQ(0, UninitQXClient(client));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

TEST(ClientThreadTest, AClientThatComesInTimeKeepsTheEngine) {
    QXClientRef client = nullptr;
    ASSERT_EQ(0, InitQXClient(&client, kGenericClient, nullptr));
    // This handle shows that the engine was kept and not started anew: its memory would have gone
    // with the old one.
    UHandle const memory = DSNewHClr(100);
    for (int i = 0; i < 20; i++) {
        // For a moment there is no client at all; UninitQXClient, unlike the variant without
        // delay, leaves the next one time to come.
        const QXClientRef last = client;
        ASSERT_EQ(0, UninitQXClient(last));
        ASSERT_EQ(0, InitQXClient(&client, kGenericClient, nullptr));
        if (!i) {
            EXPECT_EQ(100, DSGetHandleSize(memory));
        }
    }
    std::vector<std::thread> hosts;
    for (int i = 0; i < 8; i++)
        hosts.emplace_back([] {
            // Turns 0, 2 and 4 leave without delay, 1 and 3 with it, so the eight threads meet
            // both kinds of end.
            for (int k = 0; k < 5; k++) {
                QXClientRef own = nullptr;
                EXPECT_EQ(0, InitQXClient(&own, kGenericClient, nullptr));
                EXPECT_EQ(0, WaitQXClientReady(own));
                EXPECT_EQ(0, k % 2 ? UninitQXClient(own) : UninitQXClientNoDelay(own));
            }
        });
    // The main client goes while the threads are still busy, so the engine may end and start again
    // among them.
    EXPECT_EQ(0, UninitQXClientNoDelay(client));
    for (std::thread& host : hosts) host.join();
    EXPECT_TRUE(WaitQXShuttingDown(0));
}
