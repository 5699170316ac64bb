/*
 * Runs programs out of a library file through the client calls that a host process makes, and
 * checks the results, the error codes and the engine's life around them. The fixture saves
 * programs into a temporary folder, packs them into one file and stops the engine, so that the
 * first client of a test starts it again. A call needs a record: the reservation fills it, the
 * host reaches the parameters through it, and the release makes it void. A client is initialized
 * first, then waits or reserves, and gives itself up last, and the engine goes with the last
 * client. The programs report through the counter gRuns, which the host threads share.
 */
#include "qxrt/BuiltLibraries.h"

#include <atomic>
#include <thread>

#include "BIMG/SavedImage.h"
#include "InUTF8.h"
#include "UDClass/ClassCookies.h"
#include "UDClass/SavedClasses.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "appcore/Main.h"
#include "archives/ArchiveEditing.h"
#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/StringUtils.h"
#include "qxrt/ErrorClusters.h"
#include "qxrt/Hosts.h"
#include "qxrt/Main.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"

namespace {

// Atomic since programs add to it on several host threads at once while the test thread polls it.
// SetUp puts it back to 0 after the saving is done.
std::atomic<int32_t> gRuns;

// States other than kDiagram go on to LoadedVI::Run, and the diagram ends in its first turn, so
// that one call of the program adds exactly one.
int64_t CountsItsRuns(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gRuns++;
    return kEndOfDiagram;
}

// Reads parameter 0 and writes parameter 1, so add.vi must be saved with its input terminal first
// and its output second. A host that puts 41 into the first finds 42 in the second.
int64_t AddsOne(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    Param<int32_t>(program, 1) = Param<int32_t>(program, 0) + 1;
    return kEndOfDiagram;
}

// A library, as far as its file matters: programs, and the mark at its end.
class LibraryClientThreadTest : public testing::Test {
protected:
    // Saving needs an engine that runs, and the tests need one that doesn't, because InitQXClient
    // is to start it. So the engine lives just for the length of this method.
    void SetUp() override {
        EXPECT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        SavedMore more;
        more.runsWhereCalled = true;
        SaveVI<CountsItsRuns>(folder, "a.vi", 1, nullptr, 0, true, false, more);
        // Saved without the settings in more, so runsWhereCalled isn't set for it. It is the
        // program that runs on the UI thread, in contrast to a.vi.
        SaveVI<CountsItsRuns>(folder, "ui.vi", 1, nullptr, 0, true);
        // The same settings serve again, so add.vi keeps runsWhereCalled from a.vi. The flag of a
        // terminal tells whether it is an output; their order is that of the parameters which
        // AddsOne reads.
        more.terminals = {{GetInt32TDR(), false}, {GetInt32TDR(), true}};
        more.isReentrant = true;  // as the programs of most libraries
        SaveVI<AddsOne>(folder, "add.vi", 1, nullptr, 0, true, false, more);
        Build(library, {"a.vi", "ui.vi", "add.vi"});
        StopEngineCore();
        gRuns = 0;
    }
    // The archive is addressed as a folder: a.vi goes to my.soft.so/a.vi, and the file comes into
    // being with its first entry. The mark has to be appended after the last entry, as it stands
    // at the end of the file.
    void Build(const std::string& file, std::initializer_list<const char*> names) {
        for (const char* const name : names) {
            PathRef inside = P(file + "/" + name), vi = P(folder / name);
            EXPECT_EQ(0, SaveFileIntoArchive(&inside, &vi, 0, nullptr));
        }
        // The length is given because the literal contains zero bytes, at the first of which it
        // would end as a C string: 4 letters and three groups of 4 bytes make 16.
        std::ofstream(file, std::ios::app | std::ios::binary).write("APPB\0\0\0\4\0\0\0\1\0\0\0\0", 16);
    }
    TempFolder folder;
    // Must stay below folder, since members are initialized in the order of their declaration and
    // the path is made from the folder.
    const std::string library = folder / "my.soft.so";
};

// Eight threads share one client but hold a record of their own for the time of a call. After that
// the test goes through the rules for records that are out of range, released or outdated.
TEST_F(LibraryClientThreadTest, HostsCallItsProgramsFromManyThreads) {
    constexpr int kThreads = 8, kCalls = 50;
    // The names of the programs come first and the path of the library last, and the count of 2
    // includes both. The place of a name is the index which the calls take, so 0 is a.vi and there
    // is no program 1.
    const char* const strings[] = {"a.vi", library.c_str()};
    QXLibraryArguments arguments = {2, strings, 0};
    QXClientRef client = nullptr;
    // The settings lie beside the library in a file with its name, of which just the last
    // extension is replaced: my.soft.so leads to my.soft.conf, and the section is my.soft too. The
    // port that is read back below proves that they were found.
    folder.Write("my.soft.conf", "[my.soft]\nserver.tcp.port=4711\n");
    ASSERT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
    char text[100];
    ASSERT_EQ(0, WaitQXDLLReady(client, text, sizeof text)) << text;
    EXPECT_EQ(4711, GetContextConfig(QXContext::FindByName(library)->GetNumber())->tcpPort);
    std::vector<std::thread> hosts;
    for (int i = 0; i < kThreads; i++)
        hosts.emplace_back([=] {
            for (int k = 0; k < kCalls; k++) {
                QXCallRecord record;
                // An ASSERT leaves just the lambda, so a failed reservation ends this thread's
                // loop and the others go on.
                ASSERT_EQ(0, ReserveEPDS(0, client, &record));
                *static_cast<int32_t*>(record.parameters[0].value) = k;
                EXPECT_EQ(0, CallVIFromDll(0, client, &record));
                EXPECT_EQ(0, ReleaseEPDS(0, client, &record));
            }
        });
    for (std::thread& host : hosts) host.join();
    // 8 threads with 50 calls make 400. A call that was lost or ran twice would change the sum.
    EXPECT_EQ(kThreads * kCalls, gRuns);
    QXCallRecord record;
    // One program is named, so index 1 is outside the range. The record of the refused reservation
    // is no good for index 0 either.
    EXPECT_EQ(1018, ReserveEPDS(1, client, &record));
    EXPECT_EQ(1018, CallVIFromDll(0, client, &record)) << "it has no program";

    QXCallRecord old, mine, other;
    ASSERT_EQ(0, ReserveEPDS(0, client, &old));
    // The index must be the one that the record was reserved with. The refusal leaves the
    // reservation as it was, so the release with index 0 still succeeds.
    EXPECT_EQ(1018, ReleaseEPDS(1, client, &old));
    EXPECT_EQ(0, ReleaseEPDS(0, client, &old));
    ASSERT_EQ(0, ReserveEPDS(0, client, &mine));
    // A released caller is handed out again, so the outdated record and the new one point to the
    // same parameters. They are still told apart below: the address alone doesn't make a record
    // valid.
    EXPECT_EQ(old.parameters, mine.parameters) << "the caller is the same";
    EXPECT_EQ(1018, ReleaseEPDS(0, client, &old)) << "somebody else has it now";
    EXPECT_EQ(1018, CallVIFromDll(0, client, &old));
    EXPECT_EQ(1018, CopyDefForQXDLL(&old, 0));
    // While mine is held, a second reservation has to get other parameters, or two hosts would
    // write over each other's values.
    ASSERT_EQ(0, ReserveEPDS(0, client, &other));
    EXPECT_NE(mine.parameters, other.parameters);
    EXPECT_EQ(0, ReleaseEPDS(0, client, &other));
    EXPECT_EQ(0, ReleaseEPDS(0, client, &mine));
    EXPECT_EQ(0, UninitQXClient(client));
    // The client value is refused after its end, and the engine has already ended when
    // UninitQXClient comes back, as the next line checks.
    EXPECT_EQ(1018, ReserveEPDS(0, client, &record));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

TEST_F(LibraryClientThreadTest, ValuesBeginWithThoseOfTheControls) {
    // A host may name the library relative to the current directory; here it also has no wait
    // before the first reservation.
    const std::string fromHere = std::filesystem::relative(library);
    const char* const strings[] = {"add.vi", fromHere.c_str()};
    QXLibraryArguments arguments = {2, strings, 0};
    QXClientRef client = nullptr;
    ASSERT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
    QXCallRecord record;
    ASSERT_EQ(0, ReserveEPDS(0, client, &record));
    // The references point into the reserved parameters. They hold until the release, so values
    // can be read straight after the call.
    int32_t& number = *static_cast<int32_t*>(record.parameters[0].value);
    int32_t& result = *static_cast<int32_t*>(record.parameters[1].value);
    number = result = 7;  // of an earlier call
    // Resets one terminal at a time. Without it the 7 of the earlier use would still be there, as
    // a reservation may hand out a caller that has been used.
    for (const int32_t terminal : {0, 1}) EXPECT_EQ(0, CopyDefForQXDLL(&record, terminal));
    EXPECT_EQ(0, number);
    EXPECT_EQ(0, result);
    number = 41;
    EXPECT_EQ(0, CallVIFromDll(0, client, &record));
    EXPECT_EQ(42, result);
    EXPECT_EQ(0, ReleaseEPDS(0, client, &record));
    EXPECT_EQ(0, UninitQXClient(client));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

// A program ends the engine; its hosts learn of it, and may start it again while they hold what they had. One of the
// programs that they call runs on the thread that ends it.
TEST_F(LibraryClientThreadTest, TheEngineEndsWhileHostsCall) {
    const char* const strings[] = {"a.vi", "ui.vi", library.c_str()};
    QXLibraryArguments arguments = {3, strings, 0};
    QXClientRef client = nullptr, next = nullptr;
    ASSERT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
    ASSERT_EQ(0, WaitQXDLLReady(client, nullptr, 0));
    std::vector<std::thread> hosts;
    for (uint32_t i = 0; i < 4; i++)
        hosts.emplace_back([=] {
            // Hosts 0 and 2 call a.vi, hosts 1 and 3 call ui.vi. A loop ends just when a
            // reservation is refused, so a handle that stayed good after the engine's end would
            // keep the thread going for ever.
            QXCallRecord record;
            MgErr err = 0;
            while (!(err = ReserveEPDS(i % 2, client, &record))) {
                err = CallVIFromDll(i % 2, client, &record);
                // The end may come between the reservation and the call or in the middle of the
                // call, so both error codes are as good as success here. The result of the release
                // isn't looked at, since the record may be void by then.
                EXPECT_TRUE(!err || err == 1018 || err == 1039) << err;
                ReleaseEPDS(i % 2, client, &record);
            }
            EXPECT_EQ(1018, err);
        });
    while (gRuns < 100) std::this_thread::yield();
    WQuit();
    // Starts the next engine while host threads may still be inside calls of the old one. Their
    // client must not become valid again through it, or the joins below would not come back.
    ASSERT_EQ(0, InitQXClient(&next, kLibraryClient, &arguments));
    for (std::thread& host : hosts) host.join();
    // The old client is told that its engine has gone, but it still has to be given up, and that
    // succeeds.
    EXPECT_EQ(1018, WaitQXDLLReady(client, nullptr, 0));
    EXPECT_EQ(0, UninitQXClient(client));
    EXPECT_EQ(0, WaitQXDLLReady(next, nullptr, 0)) << "the other one's end is not this one's";
    QXCallRecord record;
    ASSERT_EQ(0, ReserveEPDS(0, next, &record));
    EXPECT_EQ(0, CallVIFromDll(0, next, &record));
    EXPECT_EQ(0, ReleaseEPDS(0, next, &record));
    EXPECT_EQ(0, UninitQXClient(next));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

TEST_F(LibraryClientThreadTest, AnApplicationOfItsOwnMayUseOne) {
    ASSERT_TRUE(StartXServer());
    // The engine belongs to QXRTMain on the test's thread. The host waits for the state kRuns, so
    // that its client joins that engine and doesn't start one.
    std::thread host([this] {
        while (GetEngineState() != EngineState::kRuns) std::this_thread::yield();
        const char* const strings[] = {"a.vi", library.c_str()};
        QXLibraryArguments arguments = {2, strings, 0};
        QXClientRef client = nullptr;
        EXPECT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
        EXPECT_EQ(0, WaitQXDLLReady(client, nullptr, 0)) << "it waits until the programs are loaded";
        QXCallRecord record;
        EXPECT_EQ(0, ReserveEPDS(0, client, &record));
        EXPECT_EQ(0, CallVIFromDll(0, client, &record));
        EXPECT_EQ(0, ReleaseEPDS(0, client, &record));
        EXPECT_EQ(0, UninitQXClient(client));
        // The end of the client leaves the application's engine alone, so the host has to end it,
        // or QXRTMain would not return.
        WQuit();
    });
    std::string words[] = {"/opt/lab/bench", folder / "ui.vi"};
    // The array ends with a null pointer as that of main does, and the count of 2 leaves it out.
    char* pointers[] = {words[0].data(), words[1].data(), nullptr};
    EXPECT_EQ(0, QXRTMain(pointers[0], 2, pointers));
    host.join();
    // The one run is the host's call of a.vi. ui.vi is opened as a document but isn't set to run
    // when opened.
    EXPECT_EQ(1, gRuns);
}

TEST_F(LibraryClientThreadTest, ItsFirstCallMayComeWhileTheUIThreadHandlesAnEvent) {
    QXClientRef host = nullptr;
    // This client keeps an engine running, without which there would be no UI thread to call. It
    // also outlives the inner client, whose end therefore isn't the engine's end.
    ASSERT_EQ(0, InitQXClient(&host, kGenericClient, nullptr));
    // The whole life of the second client passes inside one call on the UI thread. Loading must
    // get along without another turn of that thread, since it is busy until this function returns.
    EXPECT_EQ(0, CallOnUIThread([this]() -> MgErr {
                  const char* const strings[] = {"a.vi", library.c_str()};
                  QXLibraryArguments arguments = {2, strings, 0};
                  QXClientRef client = nullptr;
                  QXCallRecord record;
                  EXPECT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
                  EXPECT_EQ(0, WaitQXDLLReady(client, nullptr, 0));
                  EXPECT_EQ(0, ReserveEPDS(0, client, &record));
                  EXPECT_EQ(0, CallVIFromDll(0, client, &record));
                  EXPECT_EQ(0, ReleaseEPDS(0, client, &record));
                  return UninitQXClient(client);
              }));
    EXPECT_EQ(1, gRuns);
    EXPECT_EQ(0, UninitQXClient(host));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

TEST_F(LibraryClientThreadTest, ItsProgramsMayLieInAnImage) {
    const std::string other = folder / "other.so";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        // The inner block lets the image go while the engine is still there.
        SavedImage image;
        image.Save<CountsItsRuns>("b.vi", 1, nullptr, true);
        WriteProgramFile(other, image.Bytes());
    }
    StopEngineCore();
    const char* const strings[] = {"b.vi", other.c_str()};
    QXLibraryArguments arguments = {2, strings, 0};
    QXClientRef client = nullptr;
    ASSERT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
    char text[100];
    ASSERT_EQ(0, WaitQXDLLReady(client, text, sizeof text)) << text;
    QXCallRecord record;
    ASSERT_EQ(0, ReserveEPDS(0, client, &record));
    EXPECT_EQ(0, CallVIFromDll(0, client, &record));
    EXPECT_EQ(0, ReleaseEPDS(0, client, &record));
    EXPECT_EQ(1, gRuns);
    EXPECT_EQ(0, UninitQXClient(client));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

// An error of the lookup is turned into the text "none", so that callers can compare names without
// a check of their own.
std::string ClassOfValue(UDClassInst* const* value) {
    AutoDSHandle<LStrHandle> name;
    return QXClassNameFromInstance(value, name.Var()) ? "none" : LStrHandleToStdString(name.Get());
}

// Values of classes lie in a jar and are named by cookies. The test follows one value of the class
// Pump through lookup, another context, copying, handing over and release, first in the jar of the
// assemblies and then in that of a plain client.
TEST_F(LibraryClientThreadTest, AssembliesHoldValuesOfClassesByCookies) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    // Pump has one 64-bit number as its private data, through which copies and defaults can be
    // told apart. Valve is there to be the wrong class later.
    SaveClass(folder, "Pump", {.data = (MakeClusterTD() << GetInt64TDR()).Canonical()});
    SaveClass(folder, "Valve", {});
    StopEngineCore();
    const char* const strings[] = {"a.vi", library.c_str()};
    QXLibraryArguments arguments = {2, strings, 0};
    QXClientRef client = nullptr, second = nullptr;
    uint64_t context = 0, other = 0;
    MagicCookieJar jar = nullptr, shared = nullptr;
    ASSERT_EQ(0, InitQXClient(&client, kAssemblyClient, &arguments));
    // Two clients of the same library get contexts of their own but share one jar, so a cookie
    // made for one can be looked up for the other.
    ASSERT_EQ(0, InitQXClient(&second, kAssemblyClient, &arguments));
    ASSERT_EQ(0, GetClientQXContext(client, &context));
    ASSERT_EQ(0, GetClientQXContext(second, &other));
    ASSERT_NE(context, other);
    ASSERT_EQ(0, GetClientCookieJar(client, &jar));
    ASSERT_EQ(0, GetClientCookieJar(second, &shared));
    EXPECT_EQ(jar, shared);
    EXPECT_EQ(42, GetClientCookieJar(client, nullptr));

    const std::string file = folder / "Pump.qxclass";
    MagicCookie pump = 0;
    // The failures come before the success, so that pump is filled by a call that is known to have
    // worked. They are a null path, an unknown context, a file that isn't there, a file that is no
    // class, and the other client's context as third argument.
    EXPECT_EQ(42, AddQXClassInstanceByPathstr(context, nullptr, 0, jar, &pump, nullptr));
    EXPECT_EQ(42, AddQXClassInstanceByPathstr(99999, file.c_str(), 0, jar, &pump, nullptr));
    EXPECT_EQ(7, AddQXClassInstanceByPathstr(context, (folder / "None.qxclass").c_str(), 0, jar, &pump, nullptr));
    EXPECT_EQ(1035, AddQXClassInstanceByPathstr(context, (folder / "add.vi").c_str(), 0, jar, &pump, nullptr));
    EXPECT_EQ(1486, AddQXClassInstanceByPath(context, AutoPath(P(file)), other, jar, &pump, nullptr));
    ASSERT_EQ(0, AddQXClassInstanceByPathstr(context, file.c_str(), 0, jar, &pump, nullptr));

    // The value itself is there for who has the cookie, also in another application.
    MagicCookie cookie = pump;
    UDClassInst **value = nullptr, **elsewhere = nullptr;
    ASSERT_EQ(0, GetQXClassInstanceRefByCookie(context, jar, &cookie, &value, 0));
    EXPECT_EQ(0u, cookie);
    EXPECT_EQ("Pump.qxclass", ClassOfValue(value));
    // A new value may still share the data of its class's default. It is separated before the 7 is
    // written, and the default of 0 that is found further down depends on it.
    ASSERT_EQ(0, UDClassInstSeparateFromDefaultDefault(value));
    *reinterpret_cast<int64_t*>((*value)->data) = 7;
    cookie = pump;
    // With 0 as last argument a value of the other context is refused. With 1 the value is brought
    // over: it has a new cookie and the other context's class, and its data is still 7.
    EXPECT_EQ(1486, GetQXClassInstanceRefByCookie(other, jar, &cookie, &elsewhere, 0));
    ASSERT_EQ(0, GetQXClassInstanceRefByCookie(other, jar, &cookie, &elsewhere, 1));
    EXPECT_NE(pump, cookie);
    EXPECT_NE((*value)->udClass, (*elsewhere)->udClass);
    EXPECT_EQ(7, *reinterpret_cast<int64_t*>((*elsewhere)->data));
    EXPECT_EQ(0, ReleaseQXClassCookie(cookie, jar, 0, 0));
    // A cookie is good for one release; the second one reports 1 and does no harm.
    EXPECT_EQ(1, ReleaseQXClassCookie(cookie, jar, 0, 0));

    // A host's own value is copied, or goes into the jar.
    UDClassInst* own = nullptr;
    ASSERT_EQ(0, UDClassInstCopy(value, &own));
    // Without take the jar gets a copy and own keeps its pointer. With take the very pointer goes
    // into the jar, and own is left with a new value that has the default data.
    for (const bool take : {false, true}) {
        UDClassInst* const before = own;
        ASSERT_EQ(0, AddQXClassInstanceByValue(&own, context, jar, take, &cookie));
        EXPECT_EQ(take, own != before);
        ASSERT_EQ(0, GetQXClassInstanceRefByCookie(context, jar, &cookie, &elsewhere, 0));
        EXPECT_EQ(take, *elsewhere == before);
        EXPECT_EQ(7, *reinterpret_cast<int64_t*>((*elsewhere)->data));
    }
    EXPECT_EQ(0, *reinterpret_cast<int64_t*>(own->data)) << "the default of its class";

    // Hosts without programs of their own have another jar.
    const QXHostFunctions& host = *GetCInterfaceFunctionTable();
    QXClientRef plain = nullptr;
    ASSERT_EQ(0, InitQXClient(&plain, kGenericClient, nullptr));
    ASSERT_EQ(0, GetClientCookieJar(plain, &shared));
    EXPECT_NE(jar, shared);
    // Holds the address of own and not its value, so the same array serves again after own has
    // been filled anew.
    UDClassInst** const values[] = {&own};
    const TDImpPtr type = own->udClass->InstanceTD();
    const QXHostType its = host.NewTypeHandle(&type);
    EXPECT_EQ(0, host.CheckClassInstance(&own, its));
    EXPECT_EQ(0, host.HoldClassInstances(values, 1, 1, nullptr));
    // HoldClassInstances has put the cookie into the place of the pointer. It is read as a number,
    // and own is cleared, so that nobody takes the cookie for an address.
    cookie = static_cast<MagicCookie>(reinterpret_cast<uintptr_t>(std::exchange(own, nullptr)));
    // The first round leaves the value in the jar, the second removes it. Both set the cookie they
    // are given to 0, which is why each round has its own copy.
    for (const bool take : {false, true}) {
        MagicCookie held = cookie;
        EXPECT_EQ(0, TakeInstanceFromSafeJar(&held, take, &own));
        EXPECT_EQ(0u, held);
        EXPECT_EQ("Pump.qxclass", ClassOfValue(&own));
        EXPECT_EQ(!take, MCIsACookie(shared, cookie));
    }
    EXPECT_EQ(1, TakeInstanceFromSafeJar(&cookie, true, &own)) << "it has gone";
    // With an array for the cookies the call fills that as well as the place of the pointer, and
    // both must agree.
    EXPECT_EQ(0, host.HoldClassInstances(values, 1, 1, &cookie));
    EXPECT_EQ(cookie, reinterpret_cast<uintptr_t>(std::exchange(own, nullptr)));
    MagicCookie valve = 0, copy = cookie;
    EXPECT_EQ(0, GetQXClassInstanceRefByCookie(context, shared, &copy, &elsewhere, 0));
    EXPECT_EQ("Pump.qxclass", ClassOfValue(elsewhere));
    ASSERT_EQ(0, AddQXClassInstanceByPathstr(context, (folder / "Valve.qxclass").c_str(), 0, shared, &valve, nullptr));
    copy = valve;
    ASSERT_EQ(0, GetQXClassInstanceRefByCookie(context, shared, &copy, &elsewhere, 0));
    // A Valve isn't of the type that was made from Pump. The check reports 1448 and also clears
    // the instance, so a host can't go on with it.
    EXPECT_EQ(1448, host.CheckClassInstance(elsewhere, its));
    EXPECT_FALSE(*elsewhere);
    // The list is a 32-bit count and then the cookies: three words of 4 bytes make the 12.
    // Releasing the instances leaves the list itself to the caller.
    const UHandle list = DSNewHClr(12);
    const uint32_t cookies[] = {2, cookie, valve};
    std::memcpy(*list, cookies, sizeof cookies);
    EXPECT_EQ(0, host.ReleaseClassInstances(reinterpret_cast<CountedCookieHandle>(list)));
    EXPECT_EQ(1, host.ReleaseClassInstances(reinterpret_cast<CountedCookieHandle>(list))) << "they have gone";
    DSDisposeHandle(list);

    EXPECT_EQ(0, UninitQXClient(client));
    EXPECT_TRUE(MCIsACookie(jar, pump)) << "the other assembly has the jar still";
    EXPECT_EQ(0, UninitQXClient(second));
    EXPECT_EQ(1, ReleaseQXClassCookie(pump, jar, 0, 0)) << "as finalizers do, which come late";
    EXPECT_EQ(0, UninitQXClient(plain));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

// Four libraries fail to load, each in its own way, and the host is told by a code and a text
// which file or program is to blame.
TEST_F(LibraryClientThreadTest, TellsWhatIsMissing) {
    const std::string plain = folder / "plain.so", lacking = folder / "lacking.so", image = folder / "image.so";
    folder.Write("plain.so", "no library");
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<CountsItsRuns>(folder, "Meter Read.vi", 1, nullptr, 0, true);
    // Read.vi calls Meter Read.vi, but just the caller is packed, and the callee is deleted
    // further down. Otherwise it could still be found in the folder.
    SaveVI<CountsItsRuns>(folder, "Read.vi", 1, "Meter Read.vi", 0, true);
    Build(lacking, {"Read.vi"});
    {
        SavedImage its;
        its.SaveWith("tank.vi", [&] {
            const auto haveVariable = [](SavedLinks& links) { links.AddBasic("VIVl", "Level", 0); };
            SaveVI<CountsItsRuns>(its.Folder(), "tank.vi", 1, nullptr, 0, true, false,
                                  {.links = 1, .addLinks = haveVariable});
        });
        WriteProgramFile(image, its.Bytes());
    }
    StopEngineCore();
    std::filesystem::remove(folder / "Meter Read.vi");
    const char* const missing[] = {"none.vi", library.c_str()};
    const char* const bad[] = {"a.vi", plain.c_str()};
    const char* const lacks[] = {"Read.vi", lacking.c_str()};
    const char* const refused[] = {"tank.vi", image.c_str()};
    const struct {
        const char* const* strings;
        MgErr err;
        std::string text;
    } kCases[] = {{missing, 7, "none.vi"},
                  {bad, 101, plain},
                  {lacks, 1003, "Read.vi\n" + lacking + "/Meter Read.vi"},
                  {refused, 53,
                   "tank.vi could not be loaded.\n"
                   "It has nodes of shared variables or references to script files, which cannot run here."}};
    for (const auto& c : kCases) {
        const QXLibraryArguments arguments = {2, c.strings, 0};
        QXClientRef client = nullptr;
        ASSERT_EQ(0, InitQXClient(&client, kLibraryClient, const_cast<QXLibraryArguments*>(&arguments)));
        // The buffer starts with a letter, so a call that left it untouched would be noticed.
        char text[300] = "x";
        EXPECT_EQ(c.err, WaitQXDLLReady(client, text, sizeof text));
        EXPECT_EQ(c.text, text);
        // A buffer of one byte has room for the final zero and nothing else. The code is the same
        // when it is asked for again.
        EXPECT_EQ(c.err, WaitQXDLLReady(client, text, 1));
        EXPECT_STREQ("", text);
        EXPECT_EQ(0, UninitQXClientNoDelay(client));
        EXPECT_TRUE(WaitQXShuttingDown(0));
    }
}

// Some languages refuse others.
using LibraryTextsThreadTest = InUTF8<LibraryClientThreadTest>;
TEST_F(LibraryTextsThreadTest, LongTextsEndWithAWholeLetter) {
    // The letter takes 3 bytes in UTF-8, so two need 6 and a final zero. A buffer of 6 holds five
    // bytes of text, and the cut goes back to the end of the first letter.
    constexpr int32_t kRoomForFive = 6;
    const std::string letters = "\u20AC\u20AC", rest(4094, 'x');
    char text[5000];
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        const TDImpPtr type = (MakeClusterTD() << GetBooleanTDR() << GetInt32TDR() << GetStringTDR()).Canonical();
        QXLocalValue error(type);
        EXPECT_EQ(0, error.Element(2).SetString(letters));
        QXSetLastErrorMsg(&type, error.data);
        QXGetLastErrorMsg(text, kRoomForFive);
        EXPECT_STREQ("\u20AC", text);
        // 4094 single bytes and two letters make 4100. The buffer of 5000 would hold them, so the
        // shorter limit is that of the kept message, and the letter which crosses it is dropped as
        // a whole.
        EXPECT_EQ(0, error.Element(2).SetString(rest + letters));
        QXSetLastErrorMsg(&type, error.data);
        QXGetLastErrorMsg(text, sizeof text);
        EXPECT_EQ(rest, text);
        QXClearLastErrorMsg();
    }
    StopEngineCore();

    const char* const strings[] = {letters.c_str(), library.c_str()};
    QXLibraryArguments arguments = {2, strings, 0};
    QXClientRef client = nullptr;
    ASSERT_EQ(0, InitQXClient(&client, kLibraryClient, &arguments));
    EXPECT_EQ(7, WaitQXDLLReady(client, text, kRoomForFive));
    EXPECT_STREQ("\u20AC", text);
    EXPECT_EQ(0, UninitQXClient(client));
    EXPECT_TRUE(WaitQXShuttingDown(0));
}

// Functions with arrays among their parameters make them by their types.
TEST_F(LibraryClientThreadTest, ArraysAreMadeByTheirTypes) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        const TDImpPtr strings = MakeArrayTD(1, GetStringTDR()).Canonical(), matrix = MakeArrayTD(2, GetFloat64TDR());
        const TDImpPtr cluster = (MakeClusterTD() << GetInt32TDR() << strings).Canonical();
        const TDImpPtr clusters = MakeArrayTD(1, cluster).Canonical(), waveform = MakeFloat64WaveformTD();
        UHandle array = nullptr;
        EXPECT_EQ(0, ResizeArrayFromTDR(&array, 2, 6, &matrix));
        // Two dimensions take 2 times 4 bytes and six doubles take 48, which makes 56.
        EXPECT_EQ(8 + 6 * 8, DSGetHandleSize(array));
        EXPECT_EQ(0, DSDisposeHandle(std::exchange(array, nullptr)));
        EXPECT_EQ(1, ResizeArrayFromTDR(&array, 1, 6, &cluster));

        // A path to an array inside a type, one index per level: 0 enters the element of the outer
        // array, then 1 picks the second field of its cluster. The depths in the cases tell how
        // many of the indices count.
        constexpr uint32_t kSecondOfAny[] = {0, 1}, kSamples[] = {2}, kNumber[] = {0}, kNone[] = {2};
        const struct {
            const TDImpPtr& type;
            const uint32_t* elements;
            int32_t depth;
            MgErr err;
            int64_t size;
        } kCases[] = {{clusters, kSecondOfAny, 2, 0, 8 + 3 * 8},
                      {waveform, kSamples, 1, 0, 8 + 3 * 8},
                      {cluster, kNumber, 1, 1, 0},
                      {cluster, kNone, 1, 42, 0},
                      {matrix, kSecondOfAny, 2, 42, 0},
                      {cluster, nullptr, 0, 0, 0}};
        // The cases end with an array of strings, the samples of a waveform, a field that is no
        // array, a field that isn't there, fields asked of plain numbers, and no path at all,
        // which succeeds without making anything. Three elements of 8 bytes start at byte 8, hence
        // 32 bytes.
        for (const auto& c : kCases) {
            EXPECT_EQ(c.err, ResizeArrayHandleInContainer(&c.type, c.elements, c.depth, 3, &array, 1)) << &c - kCases;
            EXPECT_EQ(c.size, array ? DSGetHandleSize(array) : 0) << &c - kCases;
            if (array) DSDisposeHandle(std::exchange(array, nullptr));
        }

        PersistTDData persist(0x22308000);
        AutoDSHandle<> flat;
        ASSERT_EQ(0, FlattenOneType(persist, strings, flat.Var()));
        // The flattened type follows four bytes with the same value that persist was made with.
        // Their length is given because the last of them is zero.
        std::string text("\x22\x30\x80\0", 4);
        text.append(reinterpret_cast<const char*>(*flat.Get()), size_t(DSGetHandleSize(flat.Get())));
        ASSERT_EQ(0, DLLResizeArray(&array, 1, 2, text.data(), int32_t(text.size())));
        // The host fills the array as a library's caller would: the count stands in the first 4
        // bytes, and the elements start at byte 8, where their alignment puts them.
        const int32_t count = 2;
        memcpy(*array, &count, sizeof count);
        const LStrHandle word = LStrHandle(DSNewHClr(8));
        memcpy(*array + 8, &word, sizeof word);
        EXPECT_EQ(0, DLLDeflateArray(&array, text.data(), int32_t(text.size()))) << "with its elements";
    }
    StopEngineCore();
}

}  // namespace
