#include "execsupp/tlssupp.h"

#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Programs.h"
#include "network/NetFixture.h"
#include "network/TLSFixture.h"

namespace {

// A program that secures its end of a connection.
struct SecuringProgram {
    Program program;
    NetworkNode node = {};
    LongText host{"lab.example"};
    uint32_t connection = 0, configuration = 0;
    MgErr result = kErrInProgress;

    explicit SecuringProgram(RunProc code) : program({code}) { program->infoPtr4 = this; }
    template <bool isServer>
    static int64_t Run(DSHeader*, QE* element, int64_t state) {
        auto& self = **reinterpret_cast<SecuringProgram**>(&element->owner->infoPtr4);
        if (state == 1) {
            element->resumeState = 2;
            self.node.clump = element;
            const MgErr err = isServer ? TLSAcceptCover(self.connection, self.configuration, 20000, nullptr, &self.node)
                                       : TLSStartCover(self.connection, self.configuration, self.host.Var(), 20000, 0,
                                                       nullptr, &self.node);
            if (err == kErrInProgress) return 0;
        }
        self.result = self.node.result;
        gDone++;
        return 0;
    }
};

class TLSNodesThreadTest : public ExecSystemThreadTest {
protected:
    TLSNodesThreadTest() { EXPECT_EQ(0, GetConnectionManagerService()->Acquire()); }
    ~TLSNodesThreadTest() override {
        FinishExec();
        GetConnectionManagerService()->Release();
    }
};

TEST_F(TLSNodesThreadTest, ProgramsWaitForTheHandshake) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    TestIdentity identity;
    uint16_t port = 0;
    uint32_t listener = 0;
    const NCAddr local = At(0);
    ASSERT_EQ(0, NCCreateListener2(&local, &listener, 1, &port));
    SecuringProgram client(SecuringProgram::Run<false>), server(SecuringProgram::Run<true>);
    const NCAddr remote = At(port);
    ASSERT_EQ(0, NCConnectSync(nullptr, &remote, 20000, &client.connection));
    NCAddr peer;
    MgErr err;
    for (int ms = 0; (err = NCWaitOnListen(listener, 0, Ended::Done, 0, &server.connection, &peer)) == kErrNetTimeout &&
                     ms < 20000; ms++)
        ThSleep(1);
    ASSERT_EQ(0, err);
    client.configuration = identity.Configuration(false, true);
    server.configuration = identity.Configuration(true, false);
    EnQRunQ(&client.program->topQE);
    EnQRunQ(&server.program->topQE);
    WaitFor(2);
    EXPECT_EQ(0, client.result);
    EXPECT_EQ(0, server.result);
    for (const uint32_t one : {client.connection, server.connection, listener}) EXPECT_EQ(0, NCClose(one));
}

}  // namespace
