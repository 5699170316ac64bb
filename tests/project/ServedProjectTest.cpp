// Projects as other machines read them, from an engine that has everything.
#include "TempFolder.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "context/ContextService.h"
#include "project/Project.h"
#include "protocols/TSClient.h"
#include "server/SerialRequests.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/ObjectClasses.h"

namespace {

// Turns the main loop until the condition holds. The condition is checked before each turn, so one
// that already holds returns without running the loop. The time is looked at only between turns:
// after more than 20000 ms the answer is false, but a handler that blocks isn't interrupted.
bool PumpFor(const std::function<bool()>& condition) {
    for (const uint32_t start = MilliSecs(); !condition();) {
        if (MilliSecs() - start > 20000) return false;
        // This event is queued before the loop is entered, so each turn has something that ends
        // it. Without it RunMainLoop might not come back to check the condition or the time.
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    return true;
}

class ServedProjectThreadTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        context = QXContextGetDefault();
        // The settings are changed in a copy and given back whole, before the server is switched
        // on below. The client asks GetListenerPort for the port later, so no fixed number is
        // needed.
        ContextConfig config = *GetContextConfig(context);
        config.tcpPort = 0;
        config.tcpAccess = {"+*"};
        SetContextConfig(context, std::move(config));
        ASSERT_EQ(0, TSSetServerStatus(context, true));
        ASSERT_TRUE(PumpFor(TakesTSClients));  // from the first turn of the main loop on
    }
    void TearDown() override { StopEngineCore(); }
    uint64_t context = 0;
};

// One property that is read: the type, and where the value comes from.
TCPPacketInflateHelper ReadOne(TSReply& reply) {
    TCPPacketInflateHelper body = reply.Reader();
    for (int i = 0; i < 5; i++) body.ReadLong();  // count, error index, error, flags, property
    // The inner ReadLong runs first and takes the sixth long as the length of the part. Callers
    // must read the type descriptor from that part before the value, since they lie in that order.
    return body.ReadPart(body.ReadLong());
}

TEST_F(ServedProjectThreadTest, ItemsAreReadByReferencesOfTheClient) {
    constexpr uint32_t kAllProjects = 105, kProjectName = 0x27109401;
    const TempFolder folder;
    folder.Write("Lab.qxproj",
                 "<?xml version='1.0' encoding='UTF-8'?>\n<Project Type=\"Project\" "
                 "QXVersion=\"22308000\"><Item Name=\"My Computer\" Type=\"My Computer\"/></Project>");
    MgErr err = kErrNone;
    CProject* const project =
        CProject::LoadProjectFromPath(PathRef(folder / "Lab.qxproj", PathRefFormatUnix()), 1, &err);
    ASSERT_TRUE(project);
    {
        // This block ends the client before the project is let go at the end of the test.
        TSClient client(GetListenerPort(context), PumpFor);
        ASSERT_EQ(0, client.Greet().header.err);
        TCPServerPacket list(kTSAppAttrVectorSend, 1, kTSOwnVersion);
        for (const uint32_t word : {0u, 1u, 1u, kAllProjects}) list.PutLong(word);
        size_t at = list.BeginCounted();
        const TDImpPtr refnums = MakeArrayTD(1, MakeQXObjRefnumTDW(kProjectRefClass).Canonical());
        list.PutTypeDescriptor(refnums);
        list.EndCounted(at);
        list.PutLong(0);
        TSReply reply = client.Ask(list);
        ASSERT_EQ(0, reply.header.err) << reply.Reader().ReadStdString();
        TCPPacketInflateHelper part = ReadOne(reply);
        const TDImpPtr type = part.ReadTypeDescriptor();
        QXLocalValue all(type);
        part.UnFlattenData(type, all.data);
        ASSERT_EQ(1, all.ArrayElementCount());
        const auto refnum = static_cast<uint32_t>(all.Element(0).GetInt32());

        // Only writes the request. The answer is read apart from it, so that a test can look at
        // the engine while the request still waits.
        const auto askName = [&](uint32_t its, uint32_t classId = kProjectRefClass) {
            TCPServerPacket read(kTSProjAttrVectorSend, 2, kTSOwnVersion);
            for (const uint32_t word : {its, classId, 1u, 1u, kProjectName}) read.PutLong(word);
            at = read.BeginCounted();
            read.PutTypeDescriptor(GetStringTDR());
            read.EndCounted(at);
            read.PutLong(0);
            client.Write(read);
        };
        const auto expectName = [&] {
            reply = client.Read();
            ASSERT_EQ(0, reply.header.err) << reply.Reader().ReadStdString();
            TCPPacketInflateHelper answer = ReadOne(reply);
            QXLocalValue name(GetStringTDR());
            // The type is already known, but it has to be read to get to the value behind it.
            answer.ReadTypeDescriptor();
            answer.UnFlattenData(GetStringTDR(), name.data);
            std::string text;
            EXPECT_EQ(0, name.GetString(&text));
            EXPECT_EQ("Lab.qxproj", text);
        };
        askName(refnum);
        expectName();
        askName(refnum + 1);
        EXPECT_EQ(1055, client.Read().header.err) << "nobody has given it that one";
        askName(refnum, kStatechartRefClass);
        reply = client.Read();
        // Here the error is in the body, in the first three longs, which ReadOne skips. For the
        // unknown refnum above it was in the header.
        TCPPacketInflateHelper refusal = reply.Reader();
        for (const uint32_t word : {1u, 1u, uint32_t{kErrNotServed}})  // one property, the first one, failed
            EXPECT_EQ(word, refusal.ReadLong()) << "the class counts that the client knows";

        MethodRequest opens;  // which nobody disturbs
        // While this callback has its turn, the client's request arrives and is counted as
        // waiting, but isn't answered. The answer is therefore read after RunInTurn has returned;
        // reading it inside would wait for a turn that can't come yet.
        EXPECT_EQ(0, RunInTurn(*ApplicationOf(context), true, opens, [&](MethodRequest&) {
                      askName(refnum);
                      EXPECT_TRUE(PumpFor([] { return CountWaitingRequests() == 1; }));
                      return MgErr{kErrNone};
                  }));
        expectName();
    }
    project->StartNormalLifetimeManagement();
}

}  // namespace
