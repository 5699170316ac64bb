/*
 * Runs the nodes that open, cast and close references inside a real program and checks their error
 * codes, results and messages. A test fills in a node structure and hands it to Run, which posts
 * it, lets the program run and collects the error. The refnums one node yields are the input of
 * the next, so the order of the runs matters: a closed refnum is expected to fail afterwards. One
 * test plays the other machine itself, on a thread with a local socket.
 */
#include "qxrt/ReferenceNodes.h"

#include <thread>

#include "archives/OpenArchives.h"
#include "data/Arrays.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "network/connect.h"
#include "protocols/PumpedSocket.h"
#include "protocols/TSMessages.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/References.h"
#include "saveload/SavedVI.h"
#include "server/NodePrograms.h"
#include "server/References.h"

namespace {

constexpr int32_t kApplication = 1, kVI = 2, kControl = 6, kBoolean = 8, kNumeric = 17;

// The program's own diagram ends at once, so the posted node is the only work under test. Other
// states go to the ordinary LoadedVI::Run.
int64_t Ends(DSHeader* program, QE* element, int64_t state) {
    return state != kDiagram ? LoadedVI::Run(program, element, state) : int64_t{kEndOfDiagram};
}

// Nodes that open, cast and close references.
class RefNodesThreadTest : public NodeProgramTest {
protected:
    // A fatal failure in the base SetUp returns from that function only. The wrapper stops here
    // too, before services are acquired on a half-built fixture.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(NodeProgramTest::SetUp());
        ASSERT_EQ(0, GetResourceManagerService()->Acquire());
        ASSERT_EQ(0, GetArchiveService()->Acquire());
    }
    // Undoes SetUp backwards: references are cleaned up and messages pumped while both services
    // are still held, and the base goes last.
    void TearDown() override {
        CleanUpTestSet(*context);
        WindowsFixture::Pump();
        GetArchiveService()->Release();
        GetResourceManagerService()->Release();
        NodeProgramTest::TearDown();
    }
    // Answers the error; its text is in m_text.
    template <class Node>
    MgErr Run(Node& node, int32_t procedure) {
        // The node stays the caller's and must outlive EndNode, since its address is posted. The
        // text is copied before its handle is disposed, so m_text remains readable, but only until
        // the next Run, including the one inside Close.
        SetNode(&node.call.posted, procedure);
        RunProgram();
        EndNode();
        m_text = LStrHandleToStdString(node.call.text);
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(&node.call.text));
        return node.call.code;
    }
    MgErr Close(int32_t classId, uint32_t refnum) {
        CloseNode node = {};
        node.classId = classId;
        node.refnum = refnum;
        return Run(node, kCloseNodeProc);
    }
    // Nodes name a class by its index in a type list, so a node using this index must have types
    // pointing to m_types.
    uint32_t Class(int32_t classId) { return AddType(m_types, QXObjClassType(QXObjClassTableIndex(classId))); }
    DSTM m_types;
    std::string m_text;
};

TEST_F(RefNodesThreadTest, VIsAreOpenedByPathAndByName) {
    const TempFolder folder;
    SaveVI<Ends>(folder, "a.vi", 1, nullptr, 0, true);
    const AutoPath path(P(folder / "a.vi")), missing(P(folder / "none.vi"));
    OpenVINode node = {};
    node.kind = kVIByPath;
    // No application reference has been opened yet; this value is accepted in place of one.
    node.application = UINT32_MAX;
    node.types = &m_types;
    node.typeIndex = Class(kVI);
    node.vi = missing.Get();
    EXPECT_EQ(7, Run(node, kOpenVINodeProc));
    EXPECT_EQ(0u, node.refnum);
    EXPECT_NE(std::string::npos, m_text.find("none.vi")) << m_text;
    node.vi = path.Get();
    EXPECT_EQ(0, Run(node, kOpenVINodeProc)) << m_text;
    // Kept aside because the next run writes its own result into node.refnum.
    const uint32_t byPath = node.refnum;
    EXPECT_NE(0u, byPath);

    const LongText name("a.vi"), other("b.vi");
    node.kind = kVIByName;
    node.vi = name.Get();
    EXPECT_EQ(0, Run(node, kOpenVINodeProc)) << m_text;
    // The two opens may give different refnums, so they are compared by the VI they stand for.
    // Closing the second must leave byPath valid, as it is compared again below.
    EXPECT_TRUE(CompareVIRefs(byPath, node.refnum));
    EXPECT_EQ(0, Close(kVI, node.refnum));
    node.vi = other.Get();
    // A name finds a.vi, which byPath holds open, but not b.vi, which nothing has opened.
    EXPECT_EQ(1004, Run(node, kOpenVINodeProc));
    EXPECT_NE(std::string::npos, m_text.find("b.vi")) << m_text;

    // By way of the application's reference as well.
    OpenApplicationNode application = {};
    EXPECT_EQ(0, Run(application, kOpenApplicationNodeProc));
    node.vi = name.Get();
    node.application = application.refnum;
    EXPECT_EQ(0, Run(node, kOpenVINodeProc)) << m_text;
    EXPECT_TRUE(CompareVIRefs(byPath, node.refnum));
    // One close node takes both refnums as an array of two. Closing byPath again then gives 1026.
    PlainArray<uint32_t> both({2}, {byPath, node.refnum});
    CloseNode close = {};
    close.classId = kVI;
    close.isArray = 1;
    close.refnums = *both.Var();
    EXPECT_EQ(0, Run(close, kCloseNodeProc));
    EXPECT_FALSE(ResolveVIRef(byPath));
    EXPECT_EQ(1026, Close(kVI, byPath));
    EXPECT_EQ(0, Close(kApplication, application.refnum));
    // The node still carries the closed application refnum, so the error is 1025 and not the 1004
    // of an unknown name.
    EXPECT_EQ(1025, Run(node, kOpenVINodeProc));
}

// It says good-bye as soon as it is asked for one.
TEST_F(RefNodesThreadTest, WhoLosesTheOtherMachineHearsWhichVIItWasAbout) {
    ASSERT_EQ(0, GetConnectionManagerService()->Acquire());
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    // Listening starts before the thread does, so the port is known and a connection can wait in
    // the queue until accept is reached.
    const uint16_t port = PumpedSocket::Listen(listener);
    std::thread machine([listener] {
        const int client = accept(listener, nullptr, nullptr);
        uint8_t header[TSHeader::kSize], greeting[256];
        recv(client, header, sizeof header, MSG_WAITALL);
        // The header tells how long the greeting is; the read is capped at the buffer's 256 bytes.
        recv(client, greeting, std::min<size_t>(TSHeader::Read(header).size, sizeof greeting), MSG_WAITALL);
        TSHeader{0, kTSServerSaysHeaveno, kTSOwnVersion, 0}.Write(header);
        send(client, header, sizeof header, MSG_NOSIGNAL);
        // Waits for the next header, or the end of the connection, before closing, so the good-bye
        // is not cut short by the close.
        recv(client, header, sizeof header, MSG_WAITALL);
        close(client);
    });
    const LongText there("127.0.0.1"), name("b.vi");
    OpenApplicationNode application = {};
    application.machine = there.Get();
    application.port = port;
    application.timeoutMs = 20000;
    EXPECT_EQ(0, Run(application, kOpenApplicationNodeProc)) << m_text;
    OpenVINode node = {};
    node.kind = kVIByName;
    node.vi = name.Get();
    node.application = application.refnum;
    // Opening the application still succeeded; the loss shows up here. Only failure is required,
    // not a certain code, but the text must name the VI.
    EXPECT_NE(0, Run(node, kOpenVINodeProc));
    EXPECT_EQ(0u, node.refnum);
    EXPECT_NE(std::string::npos, m_text.find("b.vi")) << m_text;
    // Joined before the listener is closed, as the thread uses that descriptor.
    machine.join();
    Close(kApplication, application.refnum);
    close(listener);
    GetConnectionManagerService()->Release();
}

TEST_F(RefNodesThreadTest, ControlsAreOpenedCastAndClosed) {
    uint32_t vi = 0;
    ASSERT_EQ(0, QXObjGetThisVIRef(&program->vi, &vi));
    OpenObjectNode open = {};
    open.kind = kObjectByOrder;
    open.vi = vi;
    open.types = &m_types;
    open.typeIndex = Class(kControl);
    open.order = 1;
    ASSERT_EQ(0, Run(open, kOpenObjectNodeProc)) << m_text;
    ASSERT_TRUE(ResolveQXObjRef(open.refnum));

    CastNode cast = {};
    cast.types = &m_types;
    cast.sourceIndex = open.typeIndex;
    cast.targetIndex = Class(kNumeric);
    cast.refnum = open.refnum;
    // The control is a Boolean, so the cast to numeric fails and yields 0. The source refnum
    // survives, which the next cast relies on.
    EXPECT_EQ(1057, Run(cast, kCastNodeProc));
    EXPECT_EQ(0u, cast.result);
    cast.targetIndex = Class(kBoolean);
    EXPECT_EQ(0, Run(cast, kCastNodeProc)) << m_text;
    // A cast hands back the same refnum, not a second reference. Closing the result therefore
    // closes the opened one, and casting it again gives 1055.
    EXPECT_EQ(open.refnum, cast.result);
    EXPECT_EQ(0, Close(kBoolean, cast.result));
    EXPECT_FALSE(ResolveQXObjRef(open.refnum));
    EXPECT_EQ(1055, Run(cast, kCastNodeProc));
}

}  // namespace
