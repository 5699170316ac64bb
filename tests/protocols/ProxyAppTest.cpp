// What programs do with applications on other machines. The other one is another context of this process, behind a real
// connection.
#include "protocols/ProxyApp.h"

#include <poll.h>

#include <thread>

#include "Fuzz.h"
#include "archives/OpenArchives.h"
#include "heapobjs/PropCall.h"
#include "mgcore/ResourceManager.h"
#include "network/LocatorForTests.h"
#include "panel/PanelOfVI.h"
#include "protocols/Relay.h"
#include "protocols/TSClient.h"
#include "qxrt/ObjectReferences.h"
#include "saveload/SavedVI.h"
#include "server/MethodCalls.h"
#include "server/ProjectRefs.h"
#include "server/TargetRefs.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"

using namespace std::string_view_literals;

namespace {

class ProxyAppThreadTest : public ServedThreadTest {
protected:
    // The error with which the request ends. failed: gets the number of the property that has it, from 1.
    static MgErr Await(MgErr err, AsyncRef* pending, int32_t* failed = nullptr) {
        if (err != kErrInProgress) return err;
        struct End {
            bool hasCome = false;
            MgErr err = kErrNone;
            int32_t failed = 0;
        } end;
        pending->userData = &end;
        pending->callback = [](AsyncRef* request, void* userData) {
            const auto ended = Held<AsyncRef>::Adopt(request);
            *static_cast<End*>(userData) = {true, request->error, request->errorIndex};
        };
        EXPECT_TRUE(PumpUntil([&] { return end.hasCome; }));
        if (failed) *failed = end.failed;
        return end.err;
    }
    uint32_t Connect(uint16_t port, MgErr expected = kErrNone, const std::string& machine = "127.0.0.1") {
        uint32_t refnum = 0;
        AsyncRef* pending = nullptr;
        const MgErr err = NewAppRefObjByTCP(here, machine, port, 20000, &refnum, &pending);
        EXPECT_EQ(expected, Await(err, pending));
        return refnum;
    }
    uint32_t OpenThere(uint32_t application, const std::string& name, const TDImpPtr& type = {}, MgErr expected = 0) {
        QualifiedName qualified;
        EXPECT_EQ(0, qualified.SetFromString(name));
        AsyncRef* pending = nullptr;
        OpenRequest request;
        request.pending = &pending;
        request.type = type;
        request.open = kOpenDirect;
        request.application = application;
        const MgErr err = ResolveQXAppRef(application)->OpenVIRefByName(qualified, request);
        const uint32_t refnum = request.ref ? request.ref->refnum : 0;
        EXPECT_EQ(expected, Await(err, pending));
        return refnum;
    }
    uint32_t OpenFileThere(uint32_t application, const PathRef& path, MgErr expected) {
        AsyncRef* pending = nullptr;
        OpenRequest request;
        request.pending = &pending;
        request.open = kOpenDirect;
        request.application = application;
        const MgErr err = ResolveQXAppRef(application)->OpenVIRefByPath(AutoPath(path), request);
        const uint32_t refnum = request.ref ? request.ref->refnum : 0;
        EXPECT_EQ(expected, Await(err, pending)) << path.ToString();
        return refnum;
    }
    TestContext here;
};

TEST_F(ProxyAppThreadTest, ProgramsReadAndUseAVIThere) {
    constexpr uint32_t kName = 500, kNotThere = 499, kItsApplication = 623, kItsLibrary = 630;
    CalledVI twice(Twice, *context);
    const uint32_t application = Connect(Port()), again = Connect(Port());
    EXPECT_EQ(1u, CountTSConnections() / 2) << "one with its two ends";
    OpenThere(application, "Missing.vi", {}, 1004);
    const uint32_t vi = OpenThere(application, "Called.vi");
    QXLocalValue name(GetStringTDR());
    PropEntry entries[2];
    entries[0].id = kName;
    entries[0].type = GetStringTDR();
    entries[0].data = name.data;
    entries[1].id = kNotThere;
    entries[1].type = GetStringTDR();
    QXLocalValue other(GetStringTDR());
    entries[1].data = other.data;
    AsyncRef* pending = nullptr;
    VectorRequest request;
    request.entries = entries;
    request.count = 2;
    request.pending = &pending;
    const Held<VIRef> ref = ResolveVIRef(vi);
    EXPECT_EQ("Called.vi@127.0.0.1:" + std::to_string(Port()) + ":53165129", ref->VI()->Identity().GetName());
    const MgErr err = ref->owner->VIAttrVector(*ref, request);
    EXPECT_EQ(1028, Await(err, pending));
    std::string text;
    EXPECT_EQ(0, name.GetString(&text));
    EXPECT_EQ("Called.vi", text);

    const QXLocalValue owner(MakeQXObjRefnumTDWithType(kApplicationRefClass, {}, "").Canonical());
    const QXLocalValue library(MakeQXObjRefnumTDWithType(kLibraryRefClass, {}, "").Canonical());
    entries[0].id = kItsApplication;
    entries[0].type = owner.type;
    entries[0].data = owner.data;
    entries[1].id = kItsLibrary;
    entries[1].type = library.type;
    entries[1].data = library.data;
    const MgErr asked = ref->owner->VIAttrVector(*ref, request);
    EXPECT_EQ(0, Await(asked, pending));
    EXPECT_EQ(0, library.GetInt32()) << "it has none";
    ASSERT_TRUE(ResolveQXAppRef(uint32_t(owner.GetInt32())));
    EXPECT_EQ(0, QXAppRefRelease(uint32_t(owner.GetInt32())));

    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    Pump();
    EXPECT_EQ(2u, CountTSConnections());
    EXPECT_EQ(0, QXAppRefRelease(again));
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); })) << "the last one says goodbye";
    Connect(1, kErrConnectionRefused);
}

TEST_F(ProxyAppThreadTest, ProgramsOpenFilesThere) {
    struct Services {
        Services() {
            EXPECT_EQ(0, GetResourceManagerService()->Acquire());
            EXPECT_EQ(0, GetArchiveService()->Acquire());
            EXPECT_EQ(0, NewTypeManager());
        }
        ~Services() {
            DisposeTypeManager();
            GetArchiveService()->Release();
            GetResourceManagerService()->Release();
        }
    } const services;
    const OpenTable table;
    ASSERT_EQ(0, table.Error());
    GetObjInfoTableIdx();
    const TempFolder folder;
    SaveVI<LoadedVI::Run>(folder, "Gr\303\266\303\237e.vi", 1, nullptr, 0, true);
    const uint32_t application = Connect(Port());
    OpenFileThere(application, P(folder / "none.vi"), 7);
    const uint32_t refnum = OpenFileThere(application, P(folder / "Gr\303\266\303\237e.vi"), 0);
    const Held<VIRef> vi = ResolveVIRef(refnum);
    ASSERT_TRUE(vi);
    const auto ask = [&](uint32_t property, const QXDataPtr& value) {
        PropEntry entry;
        entry.id = property;
        entry.flags = PropEntry::kRead;
        entry.type = value.type;
        entry.data = value.data;
        AsyncRef* pending = nullptr;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        request.pending = &pending;
        const MgErr err = vi->owner->VIAttrVector(*vi, request);
        return Await(err, pending);
    };
    constexpr uint32_t kPath = 501;
    QXLocalValue path(GetPathTDR());
    EXPECT_EQ(0, ask(kPath, path));
    EXPECT_EQ(P(folder / "Gr\303\266\303\237e.vi").ToString(), PathRef(*static_cast<Path*>(path.data)).ToString());
    for (const int32_t classId : {2, 1}) {  // it is a VI, and no application
        AsyncRef* pending = nullptr;
        CastRequest cast;
        cast.pending = &pending;
        cast.target = MakeQXObjRefnumTDWithType(classId, {}, "").Canonical();
        cast.input = MakeQXObjRefnumTDWithType(2, {}, "").Canonical();
        const MgErr err = vi->owner->VIRefTypeCast(*vi, cast);
        EXPECT_EQ(classId == 2 ? 0 : 1057, Await(err, pending));
    }
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); }));
    CleanUpTestSet(*context);
}

// Neither end can write them at once.
TEST_F(ProxyAppThreadTest, LargeValuesGoThereAndBack) {
    constexpr uint32_t kSetValue = 1051, kGetValue = 1052;
    const TDImpPtr type = GetStringTDR().StrippedCopy();
    ASSERT_EQ(0, type.SetName("text"));
    CalledVI keeper(Twice, *context, {}, "Keeper.vi", {{type.Canonical(), false}});
    ASSERT_EQ(0, MakeEmptyPanel(keeper.vi, 0));
    const uint32_t application = Connect(Port());
    const Held<VIRef> vi = ResolveVIRef(OpenThere(application, "Keeper.vi"));
    ASSERT_TRUE(vi);
    std::string much(10 << 20, '\0');
    for (size_t i = 0; i < much.size(); i++) much[i] = static_cast<char>(i * 7 >> 3);
    QXLocalValue name(GetStringTDR()), text(GetStringTDR());
    name.SetString("text");
    text.SetString(much);
    QxVariant *value = QxVariant::Create(), *answer = nullptr;
    ASSERT_EQ(0, value->SetContents(text.data, GetStringTDR()));
    AsyncRef* pending = nullptr;
    const auto call = [&](CalledMethod method) {
        method.pending = &pending;
        const MgErr err = vi->owner->VIDoMethod(*vi, method);
        return Await(err, pending);
    };
    EXPECT_EQ(0, call({kSetValue, {{}, {name.type, name.data}, {GetVariantTDR(), &value}}}));
    EXPECT_EQ(0, call({kGetValue, {{GetVariantTDR(), &answer}, {name.type, name.data}}}));
    text.SetString("");
    ASSERT_TRUE(answer && !answer->GetContents(text.data, GetStringTDR()));
    std::string back;
    text.GetString(&back);
    EXPECT_TRUE(back == much);
    delete value;
    delete answer;
    EXPECT_EQ(0, VIRefRelease(vi->refnum));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(keeper.vi); }));
}

TEST_F(ProxyAppThreadTest, AServiceNameStandsForAPort) {
    const auto connect = [&](const std::string& service) {
        uint32_t refnum = 0;
        AsyncRef* pending = nullptr;
        const MgErr err = NewAppRefObjByTCP(here, "127.0.0.1", 70000, 20000, &refnum, &pending, service);
        return std::pair(Await(err, pending), refnum);
    };
    const std::string answer = "HTTP/1.0 200 OK\r\n\r\nPort=" + std::to_string(Port()) + "\r\n";
    LocatorForTests locator({answer, "HTTP/1.0 404 Not found\r\n\r\nno"});
    const auto [err, application] = connect("Lab/Server");
    EXPECT_EQ(0, err);
    EXPECT_EQ((std::vector<std::string>{"GET Lab%2fServer?"}), locator.Requests());
    const auto [same, again] = connect("Lab/Server");
    EXPECT_EQ(0, same) << "by the same connection";
    CalledVI twice(Twice, *context);
    EXPECT_EQ(0, VIRefRelease(OpenThere(application, "Called.vi")));
    EXPECT_EQ(1510, connect("Other").first);
    EXPECT_EQ(1, connect("").first) << "no port has that number";
    for (const uint32_t one : {application, again}) EXPECT_EQ(0, QXAppRefRelease(one));
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); }));
}

// Who refuses a client may say why.
TEST_F(ProxyAppThreadTest, ProgramsHearWhyTheyAreRefused) {
    uint32_t refnum = 0;
    AsyncRef* pending = nullptr;
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const uint16_t port = PumpedSocket::Listen(listener);
    const MgErr err = NewAppRefObjByTCP(here, "127.0.0.1", port, 20000, &refnum, &pending);
    Pump();
    PumpedSocket server(accept(listener, nullptr, nullptr), PumpFor);
    constexpr std::string_view kRefusal = "\0\0\x05\x63\0\0\0\x0A\0\0\0\0\0\0\0\x0A\0\0\0\x06No key"sv;
    server.Write(reinterpret_cast<const uint8_t*>(kRefusal.data()), kRefusal.size());
    const Held<AsyncRef> request(pending);
    EXPECT_EQ(1379, Await(err, pending));
    EXPECT_EQ("No key", request->errorText);
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); }));
    server.Close();
    close(listener);
}

// Something listens there, and at some time says no more.
TEST_F(ProxyAppThreadTest, WhoIsSilentIsNotWaitedForForEver) {
    constexpr uint32_t kCheck = 2039, kSetCheck = 2040;
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const uint16_t port = PumpedSocket::Listen(listener);
    uint32_t refnum = 0;
    AsyncRef* pending = nullptr;
    MgErr err = NewAppRefObjByTCP(here, "127.0.0.1", port, 200, &refnum, &pending);
    EXPECT_EQ(kErrNetTimeout, Await(err, pending));
    close(accept(listener, nullptr, nullptr));

    err = NewAppRefObjByTCP(here, "127.0.0.1", port, 20000, &refnum, &pending);
    Pump();
    const int client = accept(listener, nullptr, nullptr);
    PumpedSocket server(client, PumpFor);
    uint8_t header[TSHeader::kSize];
    ASSERT_TRUE(server.Read(header, sizeof header));
    TSHeader{0, kTSServerSaysHeaveno, kTSOwnVersion, 0}.Write(header);
    server.Write(header, sizeof header);
    ASSERT_EQ(0, Await(err, pending));
    const Held<AppRefCore> application = ResolveQXAppRef(refnum);
    int32_t checkMs = 250, answerMs = 250, before[2] = {};
    CalledMethod set(kSetCheck, {{},
                                 {GetInt32TDR(), &checkMs},
                                 {GetInt32TDR(), &before[0]},
                                 {GetInt32TDR(), &answerMs},
                                 {GetInt32TDR(), &before[1]}});
    EXPECT_EQ(0, application->AppDoMethod(refnum, set));
    EXPECT_EQ(60000, before[1]);
    QXLocalValue name(GetStringTDR());
    PropEntry entry;
    entry.type = name.type;
    entry.data = name.data;
    VectorRequest request;
    request.entries = &entry;
    request.count = 1;
    request.pending = &pending;

    // One whose long answer comes slowly isn't silent.
    err = application->AppAttrVector(refnum, request);
    uint8_t greeted[8];
    ASSERT_TRUE(server.Read(greeted, sizeof greeted) && server.Read(header, sizeof header));
    ASSERT_EQ(kTSAppAttrVectorSend, TSHeader::Read(header).message);
    TCPServerPacket answer(kTSAppAttrVectorReturn, TSHeader::Read(header).uID, kTSOwnVersion);
    for (const uint32_t word : {1, 0, 0, 1, 0, 0, 0}) answer.PutLong(word);
    const AutoDSHandle<> bytes = answer.ReleasePacket();
    std::thread slow([&] {
        for (int64_t i = 0; i < DSGetHandleSize(bytes.Get()) && send(client, *bytes + i, 1, MSG_NOSIGNAL) == 1; i++)
            poll(nullptr, 0, 25);
    });
    EXPECT_EQ(0, Await(err, pending));
    slow.join();

    // That somebody asks something isn't a sign of life.
    checkMs = 60000;
    answerMs = 10;
    EXPECT_EQ(0, application->AppDoMethod(refnum, set));
    poll(nullptr, 0, 20);
    err = application->AppAttrVector(refnum, request);
    AsyncRef* checked = nullptr;
    CalledMethod check(kCheck, {});
    check.pending = &checked;
    const MgErr asked = application->AppDoMethod(refnum, check);
    EXPECT_EQ(1130, Await(asked, checked));

    // The machine may be back, perhaps with another address: the next program tries it anew.
    uint32_t another = 0;
    AsyncRef* connecting = nullptr;
    const MgErr opened = NewAppRefObjByTCP(here, "127.0.0.1", port, 20000, &another, &connecting);
    Pump();
    PumpedSocket restarted(accept(listener, nullptr, nullptr), PumpFor);
    ASSERT_TRUE(restarted.Read(header, sizeof header));
    TSHeader{0, kTSServerSaysHeaveno, kTSOwnVersion, 0}.Write(header);
    restarted.Write(header, sizeof header);
    EXPECT_EQ(0, Await(opened, connecting));
    EXPECT_NE(application.get(), ResolveQXAppRef(another).get());
    EXPECT_EQ(0, QXAppRefRelease(another));

    checkMs = answerMs = 50;
    EXPECT_EQ(0, application->AppDoMethod(refnum, set));
    EXPECT_EQ(1130, Await(err, pending));
    EXPECT_EQ(1130, application->AppAttrVector(refnum, request));

    // What it opens too late is closed there.
    constexpr uint32_t kLate = 77;
    TCPServerPacket lateAnswer(kTSGetVIRefReturn, 4711, kTSOwnVersion);
    lateAnswer.PutLong(kLate);
    const AutoDSHandle<> late = lateAnswer.ReleasePacket();
    server.Write(*late, static_cast<size_t>(DSGetHandleSize(late.Get())));
    uint8_t closing[TSHeader::kSize];
    TSHeader{0, kTSReleaseRef, kLate, 0}.Write(closing);
    for (std::string came; !came.ends_with(std::string(closing, std::end(closing)));) {
        ASSERT_TRUE(server.Read(header, 1));
        came += char(*header);
    }
    EXPECT_EQ(0, QXAppRefRelease(refnum));
    server.Close();
    close(listener);
}

TEST_F(ProxyAppThreadTest, ServersMayNumberEachKindOfReferencesByItself) {
    constexpr int32_t kApplication = 1, kControl = 6;
    constexpr uint32_t kThere = 77;
    const uint32_t refnum = Connect(Port());
    auto& application = static_cast<ProxyApp&>(*ResolveQXAppRef(refnum));
    const TDImpPtr types[] = {MakeQXObjRefnumTDWithType(kApplication, {}, "").Canonical(),
                              MakeQXObjRefnumTDWithType(kControl, {}, "").Canonical()};
    const uint32_t here[] = {application.HereOf(kThere, types[0]), application.HereOf(kThere, types[1])};
    EXPECT_NE(here[0], here[1]);
    for (int32_t i = 0; i < 2; i++) {
        EXPECT_EQ(here[i], application.HereOf(kThere, types[i]));
        EXPECT_EQ(kThere, application.ThereOf(here[i]));
    }
    EXPECT_EQ(0, QXAppRefRelease(refnum));
}

// By the class that the program has cast its reference to, the server finds the property.
TEST_F(ProxyAppThreadTest, ServersHearTheClassThatTheProgramKnows) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    uint32_t refnum = 0;
    AsyncRef* pending = nullptr;
    const MgErr opened = NewAppRefObjByTCP(here, "127.0.0.1", PumpedSocket::Listen(listener), 20000, &refnum, &pending);
    Pump();
    PumpedSocket server(accept(listener, nullptr, nullptr), PumpFor);
    uint8_t greeting[TSHeader::kSize + 8], header[TSHeader::kSize], addressee[8];
    ASSERT_TRUE(server.Read(greeting, sizeof greeting));
    TSHeader{0, kTSServerSaysHeaveno, kTSOwnVersion, 0}.Write(header);
    server.Write(header, sizeof header);
    ASSERT_EQ(0, Await(opened, pending));

    constexpr uint32_t kThere = 77;
    auto& application = static_cast<ProxyApp&>(*ResolveQXAppRef(refnum));
    const TDImpPtr type = MakeQXObjRefnumTDWithType(kControlRefClass, {}, "").Canonical();
    const Held<QXObjRef> control = ResolveQXObjRef(application.HereOf(kThere, type));
    PropEntry entry;
    VectorRequest request;
    request.entries = &entry;
    request.count = 1;
    request.pending = &pending;
    for (const int32_t known : {int32_t{kNumericRefClass}, 0}) {
        request.classId = known;
        const MgErr asked = control->owner->ObjAttrVector(*control, request);
        ASSERT_TRUE(server.Read(header, sizeof header) && server.Read(addressee, sizeof addressee));
        TCPPacketInflateHelper body(addressee, sizeof addressee, kTSOwnVersion, 0);
        EXPECT_EQ(kThere, body.ReadLong());
        EXPECT_EQ(uint32_t(known ? known : kControlRefClass), body.ReadLong());
        std::vector<uint8_t> rest(TSHeader::Read(header).size - sizeof addressee);
        ASSERT_TRUE(server.Read(rest.data(), rest.size()));
        TSHeader{1, kTSObjAttrVectorReturn, TSHeader::Read(header).uID, 0}.Write(header);
        server.Write(header, sizeof header);
        EXPECT_EQ(1, Await(asked, pending));
    }
    EXPECT_EQ(0, QXAppRefRelease(refnum));
    server.Close();
    close(listener);
}

// One connection leads to all contexts of the engine there.
TEST_F(ProxyAppThreadTest, ProgramsOpenVIsInAnotherApplicationThere) {
    constexpr uint32_t kAll = 104;
    const TestContext other;
    CalledVI elsewhere(Twice, other, {}, "Elsewhere.vi");
    const uint32_t application = Connect(Port());
    OpenThere(application, "Elsewhere.vi", {}, 1004);
    const TDImpPtr ofApplications = MakeQXObjRefnumTDWithType(1, {}, "").Canonical();
    QXLocalValue all(MakeArrayTD(1, ofApplications).Canonical());
    PropEntry entry;
    entry.id = kAll;
    entry.flags = PropEntry::kRead;
    entry.type = all.type;
    entry.data = all.data;
    AsyncRef* pending = nullptr;
    VectorRequest request;
    request.entries = &entry;
    request.count = 1;
    request.pending = &pending;
    const MgErr err = ResolveQXAppRef(application)->AppAttrVector(application, request);
    ASSERT_EQ(0, Await(err, pending));
    const std::vector<QXContext*>& contexts = QXContext::All();
    ASSERT_EQ(int64_t(contexts.size()), all.ArrayElementCount());
    for (size_t i = 0; i < contexts.size(); i++) {
        const auto its = static_cast<uint32_t>(all.Element(int32_t(i)).GetInt32());
        const bool isIt = contexts[i]->GetNumber() == other;
        const uint32_t vi = OpenThere(its, "Elsewhere.vi", {}, isIt ? 0 : 1004);
        EXPECT_EQ(isIt ? 0 : 1026, VIRefRelease(vi));
        EXPECT_EQ(0, QXAppRefRelease(its));
    }
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(elsewhere.vi); }));
}

TEST_F(ProxyAppThreadTest, ProgramsReadAndWriteAControlThere) {
    constexpr uint32_t kValue = 0x6332012, kLabel = 0x6332005, kOwner = 0x6327801, kOwningVI = 0x6327802;
    constexpr int32_t kGenericClassId = 3, kControlClassId = 6, kBooleanClassId = 8;
    const OpenTable table;
    ASSERT_EQ(0, table.Error());
    GetObjInfoTableIdx();
    struct Types {
        Types() { EXPECT_EQ(0, NewTypeManager()); }
        ~Types() { DisposeTypeManager(); }
    } const types;
    CalledVI twice(Twice, *context);
    SetPanelTypes(twice.vi, {GetInt32TDR(), GetInt32TDR()});
    ASSERT_EQ(0, twice.vi.FPData().Init(twice.vi));
    LoadPanelOf(twice.vi, 1);
    const uint32_t application = Connect(Port());
    const Held<VIRef> vi = ResolveVIRef(OpenThere(application, "Called.vi"));
    AsyncRef* pending = nullptr;
    const auto find = [&](int32_t classId, MgErr expected) {
        FindObjRequest request;
        request.kind = FindObjRequest::kByOrder;
        request.vi = vi.get();
        request.type = QXObjClassType(QXObjClassTableIndex(classId));
        request.pending = &pending;
        const MgErr err = vi->owner->GetObjRef(request);
        EXPECT_EQ(expected, Await(err, pending));
        return ResolveQXObjRef(request.refnum);
    };
    find(kBooleanClassId, 1057);
    const Held<QXObjRef> control = find(kControlClassId, 0);
    ASSERT_TRUE(control);
    const auto ask = [&](uint32_t id, uint32_t flags, QXDataPtr value) {
        PropEntry entry;
        entry.id = id;
        entry.flags = flags;
        entry.type = value.type;
        entry.data = value.data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        request.pending = &pending;
        const MgErr err = control->owner->ObjAttrVector(*control, request);
        return Await(err, pending);
    };
    QXLocalValue number(GetInt32TDR()), other(GetInt32TDR()), text(GetStringTDR());
    number.SetInt32(42);
    EXPECT_EQ(0, ask(kValue, 0, number));
    number.SetInt32(0);
    EXPECT_EQ(0, ask(kValue, PropEntry::kRead, number));
    EXPECT_EQ(42, number.GetInt32());
    number.SetInt32(0);
    PropEntry both[2];
    both[0].id = kValue;
    both[1].id = 0x6332FFF;  // there is none
    for (PropEntry& entry : both) {
        entry.flags = PropEntry::kRead;
        entry.type = number.type;
        entry.data = &entry == both ? number.data : other.data;
    }
    VectorRequest vector;
    vector.entries = both;
    vector.count = 2;
    vector.pending = &pending;
    const MgErr answered = control->owner->ObjAttrVector(*control, vector);
    int32_t failed = 0;
    EXPECT_NE(0, Await(answered, pending, &failed));
    EXPECT_EQ(2, failed);
    EXPECT_EQ(42, number.GetInt32()) << "the one before is there";
    EXPECT_NE(0, ask(kLabel, PropEntry::kRead, text)) << "a reference is no text";

    for (const auto& [classId, expected] : {std::pair{kControlClassId, 0}, {kBooleanClassId, 1057}}) {
        CastRequest cast;
        cast.pending = &pending;
        cast.target = MakeQXObjRefnumTDWithType(classId, {}, "").Canonical();
        cast.input = MakeQXObjRefnumTDWithType(kGenericClassId, {}, "").Canonical();
        const MgErr err = control->owner->ObjRefTypeCast(*control, cast);
        EXPECT_EQ(expected, Await(err, pending));
    }
    constexpr uint32_t kSetByIds = 0x6327407, kVisible = 0x6332000;
    QXLocalArray ids(kTCUInt32);
    ASSERT_EQ(0, ids.SetArraySize(1));
    ids.Element(0).SetInt32(kVisible);
    QxVariant* off = QxVariant::Create();
    uint8_t isVisible = 0;
    ASSERT_EQ(0, off->SetContents(&isVisible, GetBooleanTDR()));
    CalledMethod hide(kSetByIds, {{}, {ids.type, ids.data}, {GetVariantTDR(), &off}});
    hide.pending = &pending;
    const MgErr hidden = control->owner->ObjDoMethod(*control, hide);
    EXPECT_EQ(0, Await(hidden, pending));
    delete off;
    isVisible = 1;
    EXPECT_EQ(0, ask(kVisible, PropEntry::kRead, {GetBooleanTDR(), &isVisible}));
    EXPECT_EQ(0, isVisible);

    constexpr uint32_t kReinitialize = 0x6331C00;
    const Held<QXObjRef> general = find(kGenericClassId, 0);
    CalledMethod ofItsClass(kReinitialize, {{}});
    ofItsClass.pending = &pending;
    const MgErr reinitialized = general->owner->ObjDoMethod(*general, ofItsClass);
    EXPECT_EQ(0, Await(reinitialized, pending));
    EXPECT_EQ(0, QXObjRefRelease(general->refnum));

    constexpr uint32_t kOfLibrary = 0x80000000;
    CalledMethod own(kOfLibrary, {{}, {number.type, number.data}});
    own.pending = &pending;
    const MgErr called = control->owner->ObjDoMethod(*control, own);
    EXPECT_NE(1036, Await(called, pending)) << "the control is asked, and not its class";

    // Two programs get the same references, and close them.
    const auto get = [&](uint32_t id, int32_t classId) {
        QXLocalValue ref(MakeQXObjRefnumTDWithType(classId, {}, "").Canonical());
        EXPECT_EQ(0, ask(id, PropEntry::kRead, ref));
        return static_cast<uint32_t>(ref.GetInt32());
    };
    const uint32_t owner = get(kOwner, kGenericClassId), sameOwner = get(kOwner, kGenericClassId);
    ASSERT_NE(0u, owner);
    EXPECT_EQ(0, QXObjRefRelease(owner));
    const Held<QXObjRef> stillThere = ResolveQXObjRef(sameOwner);
    ASSERT_TRUE(stillThere);
    const uint32_t itsVI = get(kOwningVI, 2), itsVIAgain = get(kOwningVI, 2);
    EXPECT_EQ(0, VIRefRelease(itsVI));
    const Held<VIRef> again = ResolveVIRef(itsVIAgain);
    ASSERT_TRUE(again);
    PropEntry name;
    name.id = 500;
    name.flags = PropEntry::kRead;
    name.type = text.type;
    name.data = text.data;
    VectorRequest ofVI;
    ofVI.entries = &name;
    ofVI.count = 1;
    ofVI.pending = &pending;
    const MgErr asked = again->owner->VIAttrVector(*again, ofVI);
    EXPECT_EQ(0, Await(asked, pending));
    EXPECT_EQ(0, VIRefRelease(itsVIAgain));
    EXPECT_EQ(0, QXObjRefRelease(control->refnum));
    EXPECT_EQ(0, VIRefRelease(vi->refnum));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
    EXPECT_TRUE(PumpUntil([&] { return !ResolveQXObjRef(owner); })) << "they go with the connection";
}

TEST_F(ProxyAppThreadTest, ParametersOfLibrariesAreReadAsTheyAreWritten) {
    for (const uint32_t version : {kTSOwnVersion, kTSWithClasses})
        for (const uint32_t message : {kTSObjDoMethodSend, kTSObjDoMethodSendForPlugInObject,
                                       kTSObjDoExternalMethodSend, kTSObjAttrVectorSendForPlugInObject}) {
            const bool isMethod = message != kTSObjAttrVectorSendForPlugInObject;
            int32_t values[] = {4, 5};
            PropEntry entries[2];
            for (int i = 0; i < 2; i++) {
                entries[i].flags = 0;
                entries[i].type = GetInt32TDR();
                entries[i].data = &values[i];
            }
            TCPServerPacket packet(message, 0, version);
            PutParamVector(packet, isMethod, entries, 2);
            const AutoDSHandle<> bytes = packet.ReleasePacket();
            ASSERT_TRUE(bytes);
            TCPPacketInflateHelper body(reinterpret_cast<const uint8_t*>(*bytes) + TSHeader::kSize,
                                        size_t(DSGetHandleSize(bytes.Get())) - TSHeader::kSize, version, *context);
            ParamVector read(isMethod);
            ASSERT_EQ(0, read.Inflate(body, message, {})) << message;
            ASSERT_EQ(2u, read.Entries().size());
            EXPECT_EQ(5, *static_cast<const int32_t*>(read.Entries()[1].data)) << message;
        }
}

TEST_F(ProxyAppThreadTest, FuzzedAnswersDoNoHarm) {
    CalledVI twice(Twice, *context);
    const TDImpPtr pane = twice.vi.Settings().conPaneType;
    int32_t answered = 0;
    Fuzz(8, [&](FuzzRandom& random) {
        const Relay relay(Port(), [whole = random() % 8, damage = FuzzRandom(random())](size_t, auto* bytes) mutable {
            if (whole && whole--) return false;
            *bytes = Damaged(*bytes, damage);
            return true;
        });
        uint32_t refnum = 0;
        AsyncRef* pending = nullptr;
        const MgErr err = NewAppRefObjByTCP(here, "127.0.0.1", relay.port, 5000, &refnum, &pending);
        if (Await(err, pending)) return;
        const Held<AppRefCore> application = ResolveQXAppRef(refnum);
        for (int32_t i = 0; i < 6; i++) {
            OpenRequest open;
            open.pending = &pending;
            open.type = random() % 2 ? pane : TDImpPtr();
            QualifiedName name;
            EXPECT_EQ(0, name.SetFromString("Called.vi"));
            const MgErr opened = application->OpenVIRefByName(name, open);
            const Held<VIRef> vi = open.ref;
            if (Await(opened, pending) || !vi) break;
            QXLocalValue text(GetStringTDR());
            PropEntry entry;
            entry.id = 500;
            entry.flags = PropEntry::kRead;
            entry.type = GetStringTDR();
            entry.data = text.data;
            VectorRequest request;
            request.entries = &entry;
            request.count = 1;
            request.pending = &pending;
            const MgErr asked = vi->owner->VIAttrVector(*vi, request);
            answered += !Await(asked, pending);
            VIRefRelease(vi->refnum);
        }
        QXAppRefRelease(refnum);
    });
    EXPECT_GT(answered, 0);
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi) && !CountTSConnections(); }));
}

// A program here that calls one there.

std::atomic<bool> gMayEnd{false}, gIsInside{false};
int64_t WaitsAndDoubles(DSHeader* program, QE* element, int64_t state) {
    gIsInside = true;
    if (!gMayEnd && !element->rAction) return state;
    return Twice(program, element, state);
}
std::atomic<int32_t> gResult{0};
int64_t CallsThere(DSHeader* program, QE* element, int64_t state) {
    if (state == kDiagram) {
        Wire<int32_t>(program, 0, 0) = 21;
        return Call(program, element, 0, kDiagram + 1);
    }
    gResult = Wire<int32_t>(program, 0, 1);
    gDone++;
    return kEndOfDiagram;
}

TEST_F(ProxyAppThreadTest, ProgramsCallAVIThereUntilItsMachineIsLost) {
    CalledVI twice(WaitsAndDoubles, *context);
    LoadedVI caller(CallsThere, {}, {nullptr}, {}, "Caller.vi", here);
    caller.Init();
    const uint32_t application = Connect(Port());
    const TDImpPtr type = MakeQXObjRefnumTDWithType(2, twice.vi.Settings().conPaneType, "").Canonical();
    const uint32_t vi = OpenThere(application, "Called.vi", type);
    const auto call = [&] {
        DataSpace* target = nullptr;
        EXPECT_EQ(0, VIRefPrepNativeCall(vi, &target));
        SubVICallsOf(caller.Get()).first[0].dataSpace = target;
        EXPECT_EQ(0, caller.vi.Execution().Go());
    };
    gMayEnd = true;
    for (int32_t i = 1; i <= 20; i++) {
        gResult = 0;
        call();
        ASSERT_TRUE(PumpUntil([&] { return gDone == 2 * i && caller.vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(42, gResult);
        EXPECT_EQ(0, VIRefFinishNativeCall(vi));
    }
    gMayEnd = gIsInside = false;
    const int32_t before = gDone;
    call();
    ASSERT_TRUE(PumpUntil([] { return gIsInside.load(); }));
    for (const Held<Connection>& one : Connection::All()) one->Close(kErrConnectionClosed);
    ASSERT_TRUE(PumpUntil([&] { return gDone == before + 1 && caller.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, gResult) << "not that of the call before";
    EXPECT_EQ(kErrConnectionClosed, VIRefFinishNativeCall(vi));
    gMayEnd = true;
    ASSERT_TRUE(PumpUntil([&] { return gDone == before + 2; }));
    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
}

TEST_F(ProxyAppThreadTest, AVIThereRunsOnWhenNobodyIsToWaitForIt) {
    constexpr uint32_t kRun = 1003;
    CalledVI twice(WaitsAndDoubles, *context);
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    gMayEnd = gIsInside = false;
    const uint32_t application = Connect(Port()), vi = OpenThere(application, "Called.vi");
    uint8_t no = 0, closes = 1;
    CalledMethod run(kRun, {{}, {GetBooleanTDR(), &no}, {GetBooleanTDR(), &closes}});
    AsyncRef* pending = nullptr;
    run.pending = &pending;
    const Held<VIRef> ref = ResolveVIRef(vi);
    const MgErr err = ref->owner->VIDoMethod(*ref, run);
    ASSERT_EQ(0, Await(err, pending));
    ASSERT_TRUE(PumpUntil([] { return gIsInside.load(); }));

    SetPurgeability(twice.vi, true);
    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); }));
    Pump();
    EXPECT_TRUE(twice.vi.GetExecState() & kVIRuns);
    SetPurgeability(twice.vi, false);
    gMayEnd = true;
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
}

TEST_F(ProxyAppThreadTest, WhoWaitsForAVIThereHearsThatItsConnectionWasClosed) {
    constexpr uint32_t kRun = 1003;
    CalledVI twice(WaitsAndDoubles, *context);
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    gMayEnd = gIsInside = false;
    const uint32_t application = Connect(Port()), vi = OpenThere(application, "Called.vi");
    CalledMethod run(kRun, {{}});
    AsyncRef* pending = nullptr;
    run.pending = &pending;
    const Held<VIRef> ref = ResolveVIRef(vi);
    const MgErr err = ref->owner->VIDoMethod(*ref, run);
    ASSERT_TRUE(PumpUntil([] { return gIsInside.load(); }));
    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_EQ(kErrConnectionClosed, Await(err, pending));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
}

// What has been aborted here still ends there, while the next call waits.
TEST_F(ProxyAppThreadTest, AVIThereIsCalledAgainRightAfterAnAbort) {
    CalledVI twice(WaitsAndDoubles, *context);
    LoadedVI caller(CallsThere, {}, {nullptr}, {}, "Caller.vi", here);
    caller.Init();
    const uint32_t application = Connect(Port());
    const TDImpPtr type = MakeQXObjRefnumTDWithType(2, twice.vi.Settings().conPaneType, "").Canonical();
    const uint32_t vi = OpenThere(application, "Called.vi", type);
    for (int32_t i = 0; i < 40; i++) {
        const bool isAborted = i % 2 == 0;
        gMayEnd = !isAborted;
        gIsInside = false;
        gResult = 0;
        DataSpace* target = nullptr;
        ASSERT_EQ(0, VIRefPrepNativeCall(vi, &target));
        SubVICallsOf(caller.Get()).first[0].dataSpace = target;
        EXPECT_EQ(0, caller.vi.Execution().Go());
        ASSERT_TRUE(PumpUntil([] { return gIsInside.load(); })) << i;
        if (isAborted) caller.vi.Execution().Abort();
        ASSERT_TRUE(PumpUntil([&] { return caller.vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(isAborted ? 1039 : 0, VIRefFinishNativeCall(vi)) << i;
        EXPECT_TRUE(isAborted || gResult == 42) << i;
    }
    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
}

// References travel as the other machine knows them; what it doesn't know stays here.
int64_t TellsWhetherItIsIt(DSHeader* program, QE*, int64_t) {
    const Held<VIRef> ref = ResolveVIRef(Param<uint32_t>(program, 0));
    Param<int32_t>(program, 1) = ref && ref->VI() == program->vi ? 42 : 0;
    gDone++;
    return kEndOfDiagram;
}
std::atomic<uint32_t> gGiven{0};
int64_t GivesAReference(DSHeader* program, QE* element, int64_t state) {
    if (state == kDiagram) {
        Wire<uint32_t>(program, 0, 0) = gGiven;
        Wire<int32_t>(program, 0, 1) = 0;
        return Call(program, element, 0, kDiagram + 1);
    }
    gResult = Wire<int32_t>(program, 0, 1);
    return kEndOfDiagram;
}
TEST_F(ProxyAppThreadTest, CallsTakeReferencesThere) {
    const TDImpPtr ofVIs = MakeQXObjRefnumTDWithType(2, {}, "").Canonical();
    CalledVI tells(TellsWhetherItIsIt, *context, {}, "Tells.vi", {{ofVIs, false}, {GetInt32TDR(), true}});
    CalledVI other(Twice, here, {}, "Other.vi");
    LoadedVI caller(GivesAReference, {}, {nullptr}, {}, "Caller.vi", here);
    caller.Init();
    const uint32_t application = Connect(Port());
    const TDImpPtr type = MakeQXObjRefnumTDWithType(2, tells.vi.Settings().conPaneType, "").Canonical();
    const uint32_t vi = OpenThere(application, "Tells.vi", type);
    OpenRequest request;
    EXPECT_EQ(0, ApplicationOf(here)->OpenVIRefByName(other.vi.Identity().GetQualifiedName(), request));
    for (const uint32_t given : {vi, request.ref->refnum}) {
        const bool isKnown = given == vi;
        gGiven = given;
        gResult = -1;
        DataSpace* target = nullptr;
        ASSERT_EQ(0, VIRefPrepNativeCall(vi, &target));
        SubVICallsOf(caller.Get()).first[0].dataSpace = target;
        EXPECT_EQ(0, caller.vi.Execution().Go());
        ASSERT_TRUE(PumpUntil([&] { return gResult != -1 && caller.vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(isKnown ? 42 : 0, gResult);
        EXPECT_EQ(isKnown ? 0 : 1055, VIRefFinishNativeCall(vi));
    }
    EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(tells.vi); }));
}

int64_t GivesItself(DSHeader* program, QE*, int64_t) {
    EXPECT_EQ(0, QXObjGetThisVIRef(program->vi, &Param<uint32_t>(program, 1)));
    return kEndOfDiagram;
}
int64_t TakesAReference(DSHeader* program, QE* element, int64_t state) {
    if (state == kDiagram) return Call(program, element, 0, kDiagram + 1);
    gGiven = Wire<uint32_t>(program, 0, 1);
    return kEndOfDiagram;
}
TEST_F(ProxyAppThreadTest, CallsBringReferencesFromThere) {
    const TDImpPtr ofVIs = MakeQXObjRefnumTDWithType(2, {}, "").Canonical();
    CalledVI gives(GivesItself, *context, {}, "Gives.vi", {{GetInt32TDR(), false}, {ofVIs, true}});
    LoadedVI caller(TakesAReference, {}, {nullptr}, {}, "Caller.vi", here);
    caller.Init();
    const uint32_t application = Connect(Port());
    const TDImpPtr type = MakeQXObjRefnumTDWithType(2, gives.vi.Settings().conPaneType, "").Canonical();
    const uint32_t vi = OpenThere(application, "Gives.vi", type);
    DataSpace* target = nullptr;
    ASSERT_EQ(0, VIRefPrepNativeCall(vi, &target));
    SubVICallsOf(caller.Get()).first[0].dataSpace = target;
    gGiven = 0;
    EXPECT_EQ(0, caller.vi.Execution().Go());
    ASSERT_TRUE(PumpUntil([&] { return caller.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, VIRefFinishNativeCall(vi));
    const Held<VIRef> given = ResolveVIRef(gGiven);
    ASSERT_TRUE(given);
    EXPECT_FALSE(given->owner->IsLocal());
    EXPECT_EQ(0, VIRefRelease(gGiven));
    EXPECT_EQ(0, VIRefRelease(vi));
    EXPECT_EQ(0, QXAppRefRelease(application));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(gives.vi); }));
}

// Projects and machines there: they are asked there, and the server says whether it has given them to this client.
TEST_F(ProxyAppThreadTest, ProjectsAndMachinesAreAskedThere) {
    constexpr int32_t kProjectClass = 73;
    const uint32_t refnum = Connect(Port());
    const Held<AppRefCore> application = ResolveQXAppRef(refnum);
    auto& its = const_cast<ProxyApp&>(static_cast<const ProxyApp&>(*application));
    AsyncRef* pending = nullptr;
    VectorRequest properties;
    properties.pending = &pending;
    QXLocalValue text(GetStringTDR());
    PropEntry entry;
    entry.flags = PropEntry::kRead;
    entry.type = text.type;
    entry.data = text.data;
    properties.entries = &entry;
    properties.count = 1;
    const uint32_t project = its.HereOf(77, MakeQXObjRefnumTDWithType(kProjectClass, {}, "").Canonical());
    EXPECT_EQ(project, its.HereOf(77, MakeQXObjRefnumTDWithType(kProjectClass, {}, "").Canonical()));
    ASSERT_TRUE(ResolveProjRef(project));
    const MgErr asked = its.ProjAttrVector(project, properties);
    EXPECT_EQ(1055, Await(asked, pending));
    EXPECT_EQ(0, ProjRefRelease(project));
    EXPECT_FALSE(ResolveProjRef(project));

    const uint32_t machine = its.HereOf(78, MakeQXObjRefnumTDWithType(kMachineRefClass, {}, "").Canonical());
    ASSERT_TRUE(ResolveTargetRef(machine));
    MethodRequest method;
    method.pending = &pending;
    method.id = 0x5D37BC00;
    method.parameters = &entry;
    method.count = 1;
    const MgErr called = its.TargetDoMethod(machine, method);
    EXPECT_EQ(1055, Await(called, pending));
    EXPECT_EQ(0, CloseTargetRef(machine));
    EXPECT_EQ(0, QXAppRefRelease(refnum));
}

}  // namespace
