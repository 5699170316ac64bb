// What other machines get from the application that is served: from the first byte to the results of its programs.
#include "protocols/TSConnection.h"

#include <random>
#include <thread>

#include "AppTexts.h"
#include "Fuzz.h"
#include "mgcore/Time.h"
#include "protocols/TSClient.h"
#include "server/VIMethods.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "vi/Above.h"

using namespace std::string_view_literals;

namespace {

using TSConnectionThreadTest = ServedThreadTest;

TEST_F(TSConnectionThreadTest, ItGreetsAndAnswersByteByByte) {
    TSClient client(Port(), PumpFor);
    ASSERT_TRUE(client.IsConnected());
    const uint8_t greeting[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 6, 0, 0, 0, 8, 0x22, 0x30, 0x80, 0, 0, 0, 0, 0};
    for (const uint8_t byte : greeting) client.Write(&byte, 1);
    TSReply reply = client.Read();
    ASSERT_TRUE(reply.hasCome);
    EXPECT_EQ(kTSServerSaysHeaveno, reply.header.message);
    EXPECT_EQ(0, reply.header.err);
    EXPECT_EQ(0x22308000u, reply.header.uID);

    const uint8_t pings[] = {0, 0, 0, 0, 0, 0, 0, 32, 0,  0, 0, 1, 0, 0, 0, 0,  //
                             0, 0, 0, 0, 0, 0, 0, 99, 0,  0, 0, 2, 0, 0, 0, 3, 1, 2,
                             3, 0, 0, 0, 0, 0, 0, 0,  10, 0, 0, 0, 3, 0, 0, 0, 0};
    client.Write(pings, sizeof pings);
    EXPECT_EQ(kTSPingReturn, client.Read().header.message);
    for (const uint32_t uID : {2u, 3u}) {  // of no message, and of a server's
        reply = client.Read();
        EXPECT_EQ(kTSUnrecognizedMsgReturn, reply.header.message);
        EXPECT_EQ(1091, reply.header.err);
        EXPECT_EQ(uID, reply.header.uID);
    }
    TSCloseAllServerConns(*context);
    EXPECT_EQ(kTSServerBye, client.Read().header.message);
    EXPECT_FALSE(client.Read().hasCome);
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); }));
}

TEST_F(TSConnectionThreadTest, ItRefusesWhoDoesNotGreetOrMayNotCome) {
    const struct {
        const char* what;
        TSHeader header;
        MgErr answer;  // 0: none
    } cases[] = {
        {"no greeting", {0, kTSPingSend, 0, 0}, 0},
        {"a version of long ago", {0, kTSClientSaysHeaveno, 4, 0}, 1037},
        {"more than a greeting", {0, kTSClientSaysHeaveno, 6, 0x10001}, 0},
        {"more than there is", {0, kTSClientSaysHeaveno, 6, 0xFFFFFFF0}, 0},
    };
    for (const auto& one : cases) {
        TSClient client(Port(), PumpFor);
        uint8_t bytes[TSHeader::kSize];
        one.header.Write(bytes);
        client.Write(bytes, sizeof bytes);
        TSReply reply = client.Read();
        EXPECT_EQ(one.answer != 0, reply.hasCome) << one.what;
        EXPECT_EQ(one.answer ? one.answer : MgErr{kErrConnectionClosed}, reply.header.err) << one.what;
        EXPECT_FALSE(client.Read().hasCome) << one.what;
    }
    Serve({"+*", "-*"});
    TSClient client(Port(), PumpFor);
    EXPECT_FALSE(client.Greet().hasCome);
    std::string text;
    EXPECT_TRUE(GetTCPServerStatus(*context, nullptr));
    EXPECT_EQ(0, TSSetServerStatus(*context, false));
    EXPECT_FALSE(GetTCPServerStatus(*context, &text));
    EXPECT_FALSE(TSClient(Port(), PumpFor).IsConnected());
}

TEST_F(TSConnectionThreadTest, APortThatIsInUseIsTold) {
    const AppTexts texts;
    NCAddr local;
    uint32_t other = 0;
    uint16_t port = 0;
    NCMakeAnyAddr(&local, 0);
    ASSERT_EQ(0, NCCreateListener2(&local, &other, 1, &port));
    ContextConfig config = *GetContextConfig(*context);
    config.tcpPort = port;
    SetContextConfig(*context, config);
    EXPECT_EQ(0, TSSetServerStatus(*context, false));
    EXPECT_EQ(kErrAddressInUse, TSSetServerStatus(*context, true));
    std::string text;
    EXPECT_FALSE(GetTCPServerStatus(*context, &text));
    EXPECT_EQ("Not listening, because of error 60", text);
    NCClose(other);
    EXPECT_EQ(0, TSSetServerStatus(*context, true));
    EXPECT_TRUE(TSClient(port, PumpFor).IsConnected());
}

TEST_F(TSConnectionThreadTest, ItCanBeReachedAgainWhileAnOldConnectionIsEnding) {
    TSClient client(Port(), PumpFor);
    ASSERT_TRUE(client.Greet().hasCome);
    ContextConfig config = *GetContextConfig(*context);
    config.tcpPort = Port();
    SetContextConfig(*context, config);
    EXPECT_EQ(0, TSSetServerStatus(*context, false));
    EXPECT_TRUE(PumpUntil([] { return !CountTSConnections(); }));
    EXPECT_EQ(0, TSSetServerStatus(*context, true));
    EXPECT_TRUE(TSClient(Port(), PumpFor).Greet().hasCome);
}

// Programs.

TCPServerPacket& PutParameter(TCPServerPacket& to, const TDImpPtr& type, const void* data) {  // null: it is read
    to.PutLong(data ? 0 : 1);
    const size_t at = to.BeginCounted();
    to.PutTypeDescriptor(type);
    if (data) to.PutData(type, data);
    to.Align();
    to.EndCounted(at);
    return to;
}

class ServedVIThreadTest : public ServedThreadTest {
protected:
    uint32_t OpenRef(TSClient& client, const std::string& name, const TDImpPtr& type = {}, MgErr expected = kErrNone) {
        TCPServerPacket open(kTSGetVIRefSend, 100, kTSOwnVersion);
        open.PutLong(0);
        open.PutLong(0);
        open.PutLong(0);
        open.PutStdString(name);
        open.Align();
        if (type)
            open.PutTypeDescriptor(type);
        else
            open.PutLong(0);
        open.PutLong(0);
        const TSReply reply = client.Ask(open);
        EXPECT_EQ(kTSGetVIRefReturn, reply.header.message);
        EXPECT_EQ(expected, reply.header.err) << reply.Reader().ReadStdString();
        return reply.header.err ? 0 : reply.Reader().ReadLong();
    }
    static void BeginMethod(TCPServerPacket& packet, uint32_t refnum, uint32_t method, uint32_t count) {
        for (const uint32_t word : {refnum, 2u, method, count}) packet.PutLong(word);
    }
};

TEST_F(ServedVIThreadTest, AClientSetsAControlRunsTheVIAndReadsItsIndicator) {
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    TSClient client(Port(), PumpFor);
    ASSERT_TRUE(client.Greet().hasCome);
    OpenRef(client, "Missing.vi", {}, 1004);
    const uint32_t refnum = OpenRef(client, "Twice.vi");

    QxVariant* value = QxVariant::Create();
    const int32_t number = 21;
    EXPECT_EQ(0, value->SetContents(&number, GetInt32TDR()));
    QXLocalValue name(GetStringTDR());
    EXPECT_EQ(0, name.SetString("number"));
    TCPServerPacket set(kTSVIDoMethodSend, 1, kTSOwnVersion);
    BeginMethod(set, refnum, 1051, 3);
    set.PutLong(1);
    set.PutLong(0);
    PutParameter(PutParameter(set, GetStringTDR(), name.data), GetVariantTDR(), &value);
    EXPECT_EQ(0, client.Ask(set).header.err);

    TCPServerPacket run(kTSVIDoMethodSend, 2, kTSOwnVersion);
    BeginMethod(run, refnum, 1003, 1);
    run.PutLong(1);
    run.PutLong(0);
    TSReply reply = client.Ask(run);
    EXPECT_EQ(kTSVIDoMethodReturn, reply.header.message);
    EXPECT_EQ(0, reply.header.err) << reply.Reader().ReadStdString();
    EXPECT_EQ(1, gDone);

    EXPECT_EQ(0, name.SetString("result"));
    TCPServerPacket get(kTSVIDoMethodSend, 3, kTSOwnVersion);
    BeginMethod(get, refnum, 1052, 2);
    PutParameter(PutParameter(get, GetVariantTDR(), nullptr), GetStringTDR(), name.data);
    reply = client.Ask(get);
    ASSERT_EQ(0, reply.header.err);
    TCPPacketInflateHelper body = reply.Reader(*context);
    EXPECT_EQ(2u, body.ReadLong());
    EXPECT_EQ(1u, body.ReadLong());
    TCPPacketInflateHelper answer = body.ReadPart(body.ReadLong());
    const TDImpPtr type = answer.ReadTypeDescriptor();
    QxVariant* result = nullptr;
    answer.UnFlattenData(type, &result);
    int32_t shown = -1;
    EXPECT_TRUE(result && !result->GetContents(&shown, GetInt32TDR()));
    EXPECT_EQ(42, shown);
    delete result;
    delete value;
}

// Its client would give up otherwise.
TEST_F(ServedVIThreadTest, PingsAreAnsweredWhileRequestsTakeLong) {
    bool isBusy = false;
    const auto pump = [&](const std::function<bool()>& condition) {
        if (!isBusy) return PumpFor(condition);
        for (const int64_t endMs = MonotonicMs() + 5000; MonotonicMs() < endMs; std::this_thread::yield())
            if (condition()) return true;
        return false;
    };
    TSClient client(Port(), pump);
    ASSERT_TRUE(client.Greet().hasCome);
    isBusy = true;  // the UI thread
    const auto ask = [&](uint32_t uID) {
        TCPServerPacket open(kTSGetVIRefSend, uID, kTSOwnVersion);
        for (int i = 0; i < 3; i++) open.PutLong(0);
        open.PutStdString("Missing.vi");
        open.Align();
        open.PutLong(0);
        open.PutLong(0);
        client.Write(open);
    };
    const Held<Connection> connection = Connection::All().at(0);
    const auto isHeard = [&] {
        TCPServerPacket ping(kTSPingSend, 7, kTSOwnVersion);
        return client.Ask(ping).header.uID == 7 &&
               pump([&] { return connection->GetState() == Connection::kIsReading; });
    };
    for (const uint32_t uID : {1u, 2u, 3u}) ask(uID);
    EXPECT_TRUE(isHeard());
    isBusy = false;
    for (const uint32_t uID : {1u, 2u, 3u}) EXPECT_EQ(uID, client.Read().header.uID);

    isBusy = true;
    constexpr uint32_t kLarge = 257, kSize = 0x10000;  // one is being served, and 16 MB wait
    std::vector<uint8_t> large(kSize);
    for (uint32_t uID = 1; uID <= kLarge; uID++) {
        TSHeader{kErrNone, kTSGetVIRefSend, uID, kSize - TSHeader::kSize}.Write(large.data());
        client.Write(large.data(), large.size());
        ASSERT_TRUE(isHeard()) << uID;
    }
    ask(kLarge + 1);
    EXPECT_TRUE(pump([&] { return connection->GetState() == Connection::kIdle; })) << "a flood isn't read any more";
    isBusy = false;
    for (uint32_t uID = 1; uID <= kLarge + 1; uID++) ASSERT_EQ(uID, client.Read().header.uID);
    EXPECT_TRUE(isHeard());
}

TEST_F(ServedVIThreadTest, ItsReferencesAreTheOnlyOnesAndGoWithTheClient) {
    CalledVI program(Twice, *context, {}, "Twice.vi", Named());
    CalledVI secret(Twice, *context, {}, "Secret.vi", Named());
    const uint32_t own = Open(program, 0);
    ContextConfig config = *GetContextConfig(0);
    config.viAccess = {"+*", "-Secret*", "-/etc/**"};
    Serve({"+*"}, config);
    auto client = std::make_unique<TSClient>(Port(), PumpFor);
    ASSERT_TRUE(client->Greet().hasCome);
    OpenRef(*client, "Secret.vi", {}, 1032);
    // For the file system these are names of forbidden files, too; without the list the answers would be 7 and 1059.
    const std::pair<const char*, std::string_view> kOdd[] = {{"/nowhere", "Secret.vi"sv},
                                                             {"/nowhere", "folder/../Secret.vi"sv},
                                                             {"/nowhere", "Secret.vi\0x"sv},
                                                             {"/proc/self/root/etc", "passwd"sv}};
    for (const auto& [folder, odd] : kOdd) {
        PathRef path(folder, PathRefFormatUnix());
        EXPECT_EQ(0, path.AppendName(odd));
        TCPServerPacket open(kTSGetVIRefSend, 100, kTSOwnVersion);
        open.PutLong(0);
        open.PutLong(0);
        open.PutPath(AutoPath(path));
        open.Align();
        open.PutLong(0);
        EXPECT_EQ(1032, client->Ask(open).header.err) << odd;
    }
    const uint32_t its = OpenRef(*client, "Twice.vi");
    const auto nameOf = [&](uint32_t refnum) {
        constexpr uint32_t kName = 500;
        TCPServerPacket read(kTSVIAttrVectorSend, 1, kTSOwnVersion);
        for (const uint32_t word : {refnum, 2u, 1u, 1u, kName}) read.PutLong(word);
        const size_t at = read.BeginCounted();
        read.PutTypeDescriptor(GetStringTDR());
        read.EndCounted(at);
        read.PutLong(0);
        return client->Ask(read).header.err;
    };
    EXPECT_EQ(0, nameOf(its));
    EXPECT_EQ(1026, nameOf(own)) << "a program here has it";
    TCPServerPacket release(kTSReleaseRef, own, kTSOwnVersion);
    client->Write(release);
    EXPECT_EQ(0, nameOf(its));
    EXPECT_TRUE(ResolveVIRef(own)->IsOpen());
    client.reset();
    EXPECT_TRUE(PumpUntil([&] { return !ResolveVIRef(its); }));
    EXPECT_EQ(0, VIRefRelease(own));
}

// Calls by reference.

std::atomic<bool> gMayEnd{false};
int64_t WaitsAndDoubles(DSHeader* program, QE* element, int64_t state) {
    if (!gMayEnd && !element->rAction) return state;
    return Twice(program, element, state);
}

TEST_F(ServedVIThreadTest, AClientCallsAVIWithItsOwnValues) {
    CalledVI twice(WaitsAndDoubles, *context, {}, "Twice.vi", Named());
    TSClient client(Port(), PumpFor);
    ASSERT_TRUE(client.Greet().hasCome);
    const uint32_t refnum = OpenRef(client, "Twice.vi", twice.vi.Settings().conPaneType);
    const auto call = [&](uint32_t uID, const TDImpPtr& type, const void* value) {
        TCPServerPacket packet(kTSCallSend, uID, kTSOwnVersion);
        packet.PutLong(refnum);
        const size_t at = packet.BeginCounted();
        packet.PutTypeDescriptor(type);
        packet.PutData(type, value);
        packet.Align();
        packet.EndCounted(at);
        packet.PutLong(1);
        client.Write(packet);
    };
    const int32_t number = 21;
    const double real = 2;
    gMayEnd = true;
    call(1, GetFloat64TDR(), &real);
    EXPECT_EQ(42, client.Read().header.err) << "another type";
    for (uint32_t uID = 2; uID < 50; uID++) {
        call(uID, GetInt32TDR(), &number);
        const TSReply reply = client.Read();
        ASSERT_EQ(kTSCallReturn, reply.header.message);
        ASSERT_EQ(0, reply.header.err) << uID;
        TCPPacketInflateHelper body = reply.Reader();
        EXPECT_EQ(0u, body.ReadLong());
        TCPPacketInflateHelper result = body.ReadPart(body.ReadLong());
        int32_t doubled = 0;
        result.UnFlattenData(result.ReadTypeDescriptor(), &doubled);
        EXPECT_EQ(42, doubled);
    }
    ContextConfig config = *GetContextConfig(*context);
    config.viCallsEnabled = false;
    SetContextConfig(*context, config);
    call(50, GetInt32TDR(), &number);
    EXPECT_EQ(1032, client.Read().header.err) << "calls are forbidden from now on";
}

// What clients of three ages send and get, from the first byte on. "*" stands for the four bytes of the reference.
TEST_F(ServedVIThreadTest, ClientsOfOldVersionsCallAVIInTheirOwnForm) {
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    const struct {
        const char *what, *greeting, *open, *call, *result;
    } cases[] = {
        {"this version: a reference to VIs with such a connector pane",  //
         "00000000 00000000 00000006 00000008 22308000 00000000",
         "00000000 00000003 00000007 00000053 00000000 00000000 00000000 00000008 54776963652E7669"
         "00000033 00000003 0005 0003 00 0018 00F0 0002 0000 0000 0000 FFFF 00000000 00000100 0000"
         "000E 0070 0008 0001 0001 0002 0000 0001 0002 00000000",
         "00000000 00000004 00000008 00000022 * 00000016 0000000D 00000001 0005 0003 00 0001 0000 00000015 00 00000001",
         "00000000 0000000E 00000008 00000026 00000000 0000001E 00000015 00000001 000D 4003 00 06726573756C7400"
         "0001 0000 0000002A 00"},
        {"8.0: shorter records of types",  //
         "00000000 00000000 00000007 00000000",
         "00000000 00000003 00000007 0000003C 00000000 00000000 00000008 54776963652E7669"
         "00000020 00000002 0004 0003 0014 00F0 0002 0000 0000 0000 FFFF 0000 0100 0000 0001 0001 00000000",
         "00000000 00000004 00000008 00000020 * 00000014 0000000C 00000001 0004 0003 0001 0000 00000015 00000001",
         "00000000 0000000E 00000008 00000024 00000000 0000001C 00000014 00000001 000C 4003 06726573756C7400"
         "0001 0000 0000002A"},
        {"6.0: types that hold each other, and a short name",  //
         "00000000 00000000 00000006 00000000",
         "00000000 00000003 00000007 0000002A 00000000 00000000 08 54776963652E7669 00"
         "0014 00F0 0002 FFFF 0000 0100 0004 0003 0004 0003 00000000",
         "00000000 00000004 00000008 00000014 * 00000008 0004 0003 00000015 00000001",
         "00000000 0000000E 00000008 00000018 00000000 00000010 000C 4003 06726573756C7400 0000002A"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        TSClient client(Port(), PumpFor);
        uint32_t refnum = 0;
        const auto ask = [&](std::string_view text) {
            std::string bytes;
            for (size_t at = 0; at < text.size(); at++) {
                if (text[at] == ' ') continue;
                if (text[at] == '*')
                    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(refnum >> shift);
                else
                    bytes += static_cast<char>(std::stoi(std::string(text.substr(at++, 2)), nullptr, 16));
            }
            client.Write(bytes.data(), bytes.size());
            return client.Read();
        };
        EXPECT_EQ(0, ask(one.greeting).header.err);
        TSReply reply = ask(one.open);
        ASSERT_EQ(0, reply.header.err);
        ASSERT_EQ(8u, reply.body.size());
        refnum = reply.Reader().ReadLong();
        reply = ask(one.call);
        std::string got;
        char digits[9];
        for (const uint32_t word : {static_cast<uint32_t>(reply.header.err),
                                    static_cast<uint32_t>(reply.header.message), reply.header.uID, reply.header.size}) {
            snprintf(digits, sizeof digits, "%08X", word);
            got += digits;
        }
        for (const uint8_t byte : reply.body) {
            snprintf(digits, sizeof digits, "%02X", byte);
            got += digits;
        }
        std::string wanted = one.result;
        std::erase(wanted, ' ');
        EXPECT_EQ(wanted, got);
    }
}

// Anybody can send anything once he has greeted.
TEST_F(ServedVIThreadTest, FuzzedRequestsDoNoHarm) {
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    gMayEnd = true;
    const TDImpPtr types[] = {GetInt32TDR(),   GetStringTDR(), GetVariantTDR(),
                              GetBooleanTDR(), GetPathTDR(),   MakeArrayTD(1, GetStringTDR())};
    const auto putRequest = [&](TCPServerPacket& to, uint32_t refnum, FuzzRandom& random) {
        const uint32_t count = random() % 3 + 1;
        const bool isMethod = to.Message() == kTSVIDoMethodSend || to.Message() == kTSAppDoMethodSend;
        const uint32_t first = to.Message() == kTSVIDoMethodSend     ? 1000
                               : to.Message() == kTSAppDoMethodSend  ? 2005
                               : to.Message() == kTSVIAttrVectorSend ? 500
                                                                     : 0;
        to.PutLong(first >= 2005 || !first ? 0 : refnum);
        if (first && first < 2005) to.PutLong(2);
        if (isMethod) to.PutLong(first + random() % 204);
        to.PutLong(count);
        for (uint32_t i = 0; i < count; i++) {
            const bool reads = random() % 2;
            to.PutLong(reads);
            if (!isMethod) to.PutLong(first + random() % 285);
            const size_t at = to.BeginCounted();
            QXLocalValue value(types[random() % std::size(types)]);
            to.PutTypeDescriptor(value.type);
            if (!reads) to.PutData(value.type, value.data);
            to.EndCounted(at);
        }
        if (!isMethod) to.PutLong(0x1000);
    };
    constexpr uint32_t kMessages[] = {kTSVIDoMethodSend,  kTSVIAttrVectorSend, kTSAppAttrVectorSend,
                                      kTSAppDoMethodSend, kTSCallSend,         kTSGetVIRefSend,
                                      kTSGetObjRefSend,   kTSVITypeCastObjSend};
    Fuzz(80, [&](FuzzRandom& random) {
        TSClient client(Port(), PumpFor);
        ASSERT_TRUE(client.Greet().hasCome);
        const uint32_t refnum = OpenRef(client, "Twice.vi", twice.vi.Settings().conPaneType);
        for (uint32_t left = random() % 20 + 1; left; left--) {
            TCPServerPacket packet(kMessages[random() % std::size(kMessages)], 1, kTSOwnVersion);
            putRequest(packet, refnum, random);
            const AutoDSHandle<> bytes = packet.ReleasePacket();
            std::string body(*bytes, *bytes + DSGetHandleSize(bytes.Get()));
            const std::string header = body.substr(0, TSHeader::kSize);
            if (random() % 2) body = header + Damaged(body.substr(TSHeader::kSize), random);
            client.Write(body.data(), body.size());
            if (!client.Read().hasCome) break;
        }
    });
}

// Several at once, on one VI: they don't read what they are answered, use the references of others, and are gone in the
// middle of whatever they have begun.
class RushingClient {
public:
    RushingClient(uint16_t port, uint32_t seed, const TDImpPtr& pane, std::atomic<uint32_t>* othersRef)
        : m_port(port), m_random(seed), m_pane(pane), m_othersRef(*othersRef) {}
    void Run() {
        for (int32_t i = 0; i < 20; i++) {
            m_socket = PumpedSocket::ConnectTo(m_port);
            if (m_socket < 0) continue;
            const timeval patience = {20, 0};
            setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
            if (Open()) Rush();
            const linger reset = {1, 0};
            if (m_random() % 2) setsockopt(m_socket, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
            close(m_socket);
        }
    }
    int32_t opened = 0;

private:
    static std::string BytesOf(TCPServerPacket& packet) {
        const AutoDSHandle<> bytes = packet.ReleasePacket();
        return {*bytes, *bytes + DSGetHandleSize(bytes.Get())};
    }
    bool Ask(TCPServerPacket& packet, std::string* body) {
        const std::string bytes = BytesOf(packet);
        uint8_t header[TSHeader::kSize];
        if (send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) < 0) return false;
        if (recv(m_socket, header, sizeof header, MSG_WAITALL) != sizeof header) return false;
        const TSHeader its = TSHeader::Read(header);
        body->resize(its.size);
        return (!its.size || recv(m_socket, body->data(), its.size, MSG_WAITALL) == its.size) && !its.err;
    }
    bool Open() {
        std::string body;
        TCPServerPacket greeting(kTSClientSaysHeaveno, 6, kTSOwnVersion), open(kTSGetVIRefSend, 1, kTSOwnVersion);
        greeting.PutLong(kTSOwnVersion);
        greeting.PutStdString({});
        for (int32_t i = 0; i < 3; i++) open.PutLong(0);
        open.PutStdString("Twice.vi");
        open.Align();
        open.PutTypeDescriptor(m_pane);
        open.PutLong(0);
        if (!Ask(greeting, &body) || !Ask(open, &body) || body.size() < 4) return false;
        m_refnum = GetSwappingEndianizer()->Get32(reinterpret_cast<const uint8_t*>(body.data()));
        opened++;
        return true;
    }
    void Rush() {
        const uint32_t others = m_othersRef.exchange(m_refnum);
        std::string all;
        for (uint32_t i = m_random() % 30, uID = 2; i; i--, uID++) {
            const uint32_t refnum = m_random() % 8 ? m_refnum : others;
            constexpr uint32_t kMessages[] = {kTSCallSend,       kTSCallSend,      kTSVIAttrVectorSend,
                                              kTSVIDoMethodSend, kTSResetDownSend, kTSReleaseRef};
            const uint32_t message = kMessages[m_random() % (i > 3 ? 5 : 6)];
            const bool isOfRef = message == kTSResetDownSend || message == kTSReleaseRef;
            TCPServerPacket packet(message, isOfRef ? refnum : uID, kTSOwnVersion);
            if (message == kTSCallSend) {
                const int32_t number = 21;
                packet.PutLong(refnum);
                const size_t at = packet.BeginCounted();
                packet.PutTypeDescriptor(GetInt32TDR());
                packet.PutData(GetInt32TDR(), &number);
                packet.EndCounted(at);
                packet.PutLong(1);
            } else if (message == kTSVIAttrVectorSend) {
                for (const uint32_t word : {refnum, 2u, 1u, 1u, 500u}) packet.PutLong(word);
                const size_t at = packet.BeginCounted();
                packet.PutTypeDescriptor(GetStringTDR());
                packet.EndCounted(at);
                packet.PutLong(0);
            } else if (message == kTSVIDoMethodSend) {
                for (const uint32_t word : {refnum, 2u, 1003u, 1u, 1u, 0u}) packet.PutLong(word);
            }
            all += BytesOf(packet);
        }
        if (m_random() % 2) all.resize(all.size() - std::min<size_t>(all.size(), m_random() % 40));
        if (send(m_socket, all.data(), all.size(), MSG_NOSIGNAL) < 0) return;
        char answers[100];
        if (m_random() % 2) recv(m_socket, answers, sizeof answers, MSG_DONTWAIT);
        if (m_random() % 2) usleep(m_random() % 3000);
    }

    const uint16_t m_port;
    std::mt19937 m_random;
    const TDImpPtr m_pane;
    std::atomic<uint32_t>& m_othersRef;
    int m_socket = -1;
    uint32_t m_refnum = 0;
};
TEST_F(ServedVIThreadTest, ClientsThatRushAndVanishLeaveNothing) {
    CalledVI twice(WaitsAndDoubles, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    SetDebugOutputProc([](const char*, int32_t, int32_t, uint32_t, const char*, void*) {});
    std::atomic<uint32_t> othersRef{0};
    std::atomic<int32_t> running{0}, opened{0};
    std::vector<std::thread> threads;
    for (uint32_t seed = 1; seed <= 6; seed++) {
        running++;
        threads.emplace_back([&, seed] {
            RushingClient client(Port(), seed, twice.vi.Settings().conPaneType, &othersRef);
            client.Run();
            opened += client.opened;
            running--;
        });
    }
    int32_t turn = 0;
    const auto haveGone = [&] {
        gMayEnd = turn++ % 8 < 4;  // some calls are under way when their clients go
        return !running && !CountTSConnections();
    };
    while (!PumpFor(haveGone) && running) ADD_FAILURE() << "a client has waited for too long";
    for (std::thread& one : threads) one.join();
    EXPECT_LT(50, opened);
    gMayEnd = true;
    EXPECT_TRUE(PumpFor([&] { return twice.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_FALSE(ResolveVIRef(othersRef));
    {
        TSClient client(Port(), PumpFor);
        ASSERT_EQ(0, client.Greet().header.err);
        EXPECT_NE(0u, OpenRef(client, "Twice.vi", twice.vi.Settings().conPaneType));
    }
    SetDebugOutputProc(nullptr);
}

}  // namespace
