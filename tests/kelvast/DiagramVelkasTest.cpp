/*
 * Runs reads, writes, opens and closes of data connections as nodes of small programs and checks
 * the results and time-outs they end with. A call may put its node to sleep, and the test thread
 * then runs the loop until the node is done. The tests steer the other side: Behave() sets how the
 * library answers, and Tell() reports a new status for a URL. Where such a report has to meet a
 * sleeping node, WaitUntilItSleeps() must come first.
 */
#include "kelvast/DiagramVelkas.h"

#include <string>

#include "kelvast/VelkasFixture.h"
#include "tdcore/FlexData.h"

namespace {

constexpr uint32_t kReads = 3, kReadsAndWrites = 7;
constexpr char kURL[] = "kvtp://rig/speed";

class DiagramVelkasThreadTest : public VelkasThreadTest {
protected:
    // Reads or writes, and waits for the node's end: its result, and "!" when it has timed out.
    std::string Do(VelkasNode& node, VelkasNode::Call call) {
        node.Start(std::move(call));
        WaitFor(node);
        return std::to_string(node.block.result) + (node.timedOut ? "!" : "");
    }
    static VelkasNode::Call Reading(const LongText& url, int32_t timeoutMs, uint32_t waits) {
        // The node keeps the call until its next start, so &text stays valid while the node
        // sleeps.
        return [text = url.Get(), timeoutMs, waits](KelvastNodeBlock* block) {
            return RTVelkasRefRead(&text, kKelvastURL, timeoutMs, waits, block);
        };
    }
    static VelkasNode::Call Writing(const LongText& url, int32_t timeoutMs) {
        return [text = url.Get(), timeoutMs](KelvastNodeBlock* block) {
            return RTVelkasRefWrite(&text, kKelvastURL, timeoutMs, block);
        };
    }
    std::string Read(VelkasNode& node, const LongText& url, int32_t timeoutMs, uint32_t waits = 0) {
        return Do(node, Reading(url, timeoutMs, waits));
    }
    std::string Write(VelkasNode& node, const LongText& url, int32_t timeoutMs) {
        return Do(node, Writing(url, timeoutMs));
    }
    int32_t Connections() { return Function<decltype(VelkasConnections)>("VelkasConnections")(); }

    const LongText url{kURL};
    int32_t in = 0, out = 0;
    VelkasNode reader{types, int32_t(number), &in, kReads}, writer{types, int32_t(number), &out, kReadsAndWrites};
};

TEST_F(DiagramVelkasThreadTest, AProgramWaitsForWhatAnotherSends) {
    EXPECT_EQ("0!", Read(reader, url, 500));  // connected: it hears of each value once
    reader.Start(Reading(url, -1, 1));
    // The reader is started, without a time limit, before each value is sent. It is started again
    // at the end of each round, so the write of 8 after the loop ends its last read.
    for (out = 5; out < 8; out++) {
        EXPECT_EQ("0", Write(writer, url, 5000));
        WaitFor(reader);
        EXPECT_EQ(out, in);
        EXPECT_EQ(0, reader.block.result);
        EXPECT_EQ(0, reader.timedOut);
        reader.Start(Reading(url, -1, 1));
    }
    EXPECT_EQ(2, Connections()) << "each node keeps its own";
    EXPECT_EQ("0", Write(writer, url, 5000));
    WaitFor(reader);
    // With waits at 0 the node takes the value that is there; with 1 only a new one counts.
    EXPECT_EQ("0", Read(reader, url, 0)) << "the last value stays";
    EXPECT_EQ("0!", Read(reader, url, 0, 1)) << "but isn't new";
    EXPECT_EQ(8, in);
}

TEST_F(DiagramVelkasThreadTest, TimesRunOut) {
    EXPECT_EQ("0!", Read(reader, url, 500));  // in which it connects as well
    EXPECT_EQ("0!", Read(reader, url, 0, 1));
    Behave().connects = false;
    // The first URL has its connection already, so another one is needed to show 56, the result
    // when the time runs out before there is a connection.
    const LongText other("kvtp://rig/other");
    EXPECT_EQ("56!", Read(reader, other, 20));
    EXPECT_EQ("56!", Write(writer, other, 20));
}

TEST_F(DiagramVelkasThreadTest, WritesGoStepByStep) {
    EXPECT_EQ("0", Write(writer, url, 5000));
    Behave().acknowledges = false;
    EXPECT_EQ("1183", Write(writer, url, 5000));
    EXPECT_EQ("0", Write(writer, url, 0)) << "nobody waits for the receiver";
    Behave().writeResult = MakeKelvastHResult(1101);
    EXPECT_EQ("1101", Write(writer, url, 5000));
}

TEST_F(DiagramVelkasThreadTest, FailuresReachTheNextNode) {
    EXPECT_EQ("0", Write(writer, url, 5000));
    Tell(kURL, kKelvastFailed, MakeKelvastHResult(1139));
    // No node was waiting, so the failure is kept for the next one, which reports it once; the
    // write after it succeeds.
    EXPECT_EQ("1139", Write(writer, url, 5000));
    EXPECT_EQ("0", Write(writer, url, 5000)) << "it is connected again";
    reader.Start(Reading(url, -1, 1));
    WaitFor(reader);  // the value that is there
    reader.Start(Reading(url, -1, 1));
    // Else the failure could arrive before the node waits and take the other path, that of a
    // failure kept for the next node.
    reader.WaitUntilItSleeps();
    Tell(kURL, kKelvastFailed);
    WaitFor(reader);
    EXPECT_EQ(66, reader.block.result) << "an error without a code";
    EXPECT_EQ(1, reader.timedOut);
    Behave().connectResult = MakeKelvastHResult(1139);
    const LongText other("kvtp://rig/other");
    EXPECT_EQ("1139", Read(reader, other, 5000)) << "it doesn't wait for a connection that was refused";
}

TEST_F(DiagramVelkasThreadTest, AnotherMachineMayComeLater) {
    Behave().connectResult = MakeKelvastHResult(1139);
    EXPECT_EQ("1139", Write(writer, url, 5000));
    // With a time of 0 the refusal isn't reported, though connectResult still refuses.
    EXPECT_EQ("0!", Read(writer, url, 0)) << "a loop that never waits goes on";
    Behave().connectResult = 0;
    EXPECT_EQ("0", Write(writer, url, 5000));
    // Unlike kKelvastFailed above, this status leaves no error for the next write.
    Tell(kURL, kKelvastNotConnected, MakeKelvastHResult(1139));
    EXPECT_EQ("0", Write(writer, url, 5000)) << "libraries have two ways to tell of a failure";
}

TEST_F(DiagramVelkasThreadTest, WhatCameBeforeAFailureIsRead) {
    // Room for 5, 6 and 7; with the usual single packet only 7 would be left.
    const LongText buffered(std::string(kURL) + "?maxpackets=3");
    EXPECT_EQ("0!", Read(reader, buffered, 500));
    for (out = 5; out < 8; out++) EXPECT_EQ("0", Write(writer, url, 5000));
    Tell(kURL, kKelvastFailed, MakeKelvastHResult(1139));
    // The failure is told first and costs no value: the reads after it still give 5, 6 and 7.
    EXPECT_EQ("1139", Read(reader, buffered, 5000));
    for (const int32_t expected : {5, 6, 7, 7}) {  // the last one comes again with a new connection
        EXPECT_EQ("0", Read(reader, buffered, 5000, 1));
        EXPECT_EQ(expected, in);
    }
}

TEST_F(DiagramVelkasThreadTest, NoValueIsMadeUpWhileAConnectionIsLost) {
    out = 5;
    EXPECT_EQ("0!", Read(reader, url, 500));
    EXPECT_EQ("0", Write(writer, url, 5000));
    EXPECT_EQ("0", Read(reader, url, 5000));
    EXPECT_EQ(5, in);
    reader.Start(Reading(url, 1000, 1));
    reader.WaitUntilItSleeps();
    // The node has had 5 already. Losing the connection must not hand it 5 again as if it were
    // new, so it ends with 56.
    Tell(kURL, kKelvastReconnecting);
    WaitFor(reader);
    EXPECT_EQ(56, reader.block.result);
    EXPECT_EQ("0!", Read(reader, url, 0));
}

TEST_F(DiagramVelkasThreadTest, AnAbortOrTheEndWakesWhoSleeps) {
    EXPECT_EQ("0!", Read(reader, url, 500));  // in which it connects as well
    // 41 comes from aborting the program, 1 from closing the connection under the sleeping node.
    // The time of -1 means that no time-out can wake it instead.
    for (const MgErr expected : {41, 1}) {
        reader.Start(Reading(url, -1, 1));
        reader.WaitUntilItSleeps();
        if (expected == 41)
            CallClumpCleanupProcs(reader.Program());
        else
            DiagramVelkas::CloseRefnum(reader.block.refnum);
        WaitFor(reader);
        EXPECT_EQ(expected, reader.block.result);
    }
}

TEST_F(DiagramVelkasThreadTest, WhoHasGoneHearsNothing) {
    struct Listener final : KelvastBaseClass {};
    for (int32_t i = 0; i < 200; i++) {
        // One Release has to bring the count to 0 right after Connect, so a connection under way
        // holds no reference to its listener. Many rounds let the release fall at different
        // moments of connecting.
        auto* const listener = new Listener;
        std::string where = kURL;
        CZDLBlobNoDispose text(where.data(), int32_t(where.size()));
        EXPECT_EQ(0, listener->Connect(&text, kReads));
        EXPECT_EQ(0u, listener->Release());  // while it connects
    }
}

TEST_F(DiagramVelkasThreadTest, AnOpenConnectionHasARefnum) {
    uint32_t refnum = 0;
    const auto open = [&](uint32_t mode) {
        // mode and text are copied, since the returned call runs after open has returned; refnum
        // is shared with the calls below.
        return [&, mode, text = url.Get()](KelvastNodeBlock* block) {
            return RTVelkasRefOpen(&refnum, &text, kKelvastURL, mode, 5000, block);
        };
    };
    const auto write = [&](KelvastNodeBlock* block) { return RTVelkasRefWrite(&refnum, kKelvastRefnum, 5000, block); };
    const auto read = [&](KelvastNodeBlock* block) { return RTVelkasRefRead(&refnum, kKelvastRefnum, 0, 0, block); };
    const auto close = [&](KelvastNodeBlock* block) { return RTVelkasRefClose(refnum, 5000, block); };
    EXPECT_EQ("0", Do(writer, open(kKelvastRead)));
    // Open for reading only: a write gives 1114, while a read finds no value but no error either.
    // Once closed, the refnum gives 1.
    EXPECT_EQ("1114", Do(writer, write));
    EXPECT_EQ("0!", Do(writer, read));
    EXPECT_EQ("0", Do(writer, close));
    EXPECT_EQ("1", Do(writer, read));
    EXPECT_EQ(0, Connections());
    EXPECT_EQ("0", Do(writer, open(kKelvastWrite)));
    EXPECT_EQ("0", Do(writer, write));
    EXPECT_EQ("1115", Do(writer, read));

    const int32_t packets = 5, none = 0;
    int32_t found = 0;
    double used = 0;
    KelvastStatusRecord status;
    LongText text;
    EXPECT_EQ(0, KelvastSetProperty(refnum, kKelvastMaxPackets, &packets));
    // The library packs its limits into one number, bytes in the upper 32 bits and packets in the
    // lower.
    EXPECT_EQ(int64_t{kKelvastUsualBytes} << 32 | 5, Function<decltype(VelkasLimits)>("VelkasLimits")());
    EXPECT_EQ(1, KelvastSetProperty(refnum, kKelvastMaxPackets, &none));
    EXPECT_EQ(0, KelvastGetProperty(refnum, kKelvastMaxPackets, &found));
    EXPECT_EQ(5, found);
    EXPECT_EQ(0, KelvastGetProperty(refnum, kKelvastPacketsInUse, &used));
    EXPECT_EQ(0.2, used);
    EXPECT_EQ(0, KelvastGetProperty(refnum, kKelvastStatus, &status));
    EXPECT_EQ(2u, status.status);
    EXPECT_EQ(0, KelvastGetProperty(refnum, kKelvastURLText, text.Var()));
    EXPECT_EQ(kURL, text.Str());
}

TEST_F(DiagramVelkasThreadTest, VariablesWithoutAPathKeepTheirNames) {
    std::string urls;
    Do(reader, [&](KelvastNodeBlock*) {
        urls = URLOfVariable("temp") + ' ' + URLOfVariable("a..b");
        return MgErr{kErrNone};
    });
    // A name with a path gets it behind vbx:, with this machine as the host; a..b, which has none,
    // follows vbx: as it is.
    EXPECT_EQ(R"(vbx:\\localhost\Qarnix\temp vbx:a..b)", urls);
}

// Values of several threads at once, while connections come and go.
TEST_F(DiagramVelkasThreadTest, ManyNodesAtOnce) {
    std::vector<std::unique_ptr<VelkasNode>> nodes;
    std::vector<std::unique_ptr<LongText>> urls;
    static int32_t value = 1;
    for (int32_t i = 0; i < 12; i++) {
        // Nodes 0, 3, 6 and 9 read and have no place for the value; the other eight write. So
        // nothing changes the value that they share while several threads read it.
        nodes.push_back(
            std::make_unique<VelkasNode>(types, int32_t(number), i % 3 ? &value : nullptr, kReadsAndWrites));
        urls.push_back(std::make_unique<LongText>("kvtp://rig/" + std::to_string(i % 2)));
    }
    for (int32_t round = 0; round < 10; round++) {
        for (size_t i = 0; i < nodes.size(); i++)
            nodes[i]->Start(i % 3 ? Writing(*urls[i], 2000) : Reading(*urls[i], 5, round % 2));
        for (const auto& node : nodes) WaitFor(*node);
        // After rounds 2, 5 and 8 the connections are closed, so the next round has to connect
        // anew. The nodes are done by then.
        if (round % 3 == 2)
            for (const auto& node : nodes) DiagramVelkas::CloseRefnum(node->block.refnum);
    }
}

TEST_F(DiagramVelkasThreadTest, ThereIsOneTransport) {
    void* const library = dlopen((BuiltFolder() + "../tests/libtolvane.so").c_str(), RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    const auto state = reinterpret_cast<int64_t (*)()>(dlsym(library, "TrevanoState"));
    const int64_t before = state() & 0xFFFF0000;  // how often it was started
    InitTrevano();
    void* const session = GetTrevanoSession();
    EXPECT_TRUE(session);
    EXPECT_EQ(session, GetTrevanoSession());
    // However often the session is asked for, there is one start more, 0x10000, and bit 32 is set
    // until UninitTrevano.
    EXPECT_EQ((int64_t{1} << 32) + before + 0x10000 + 3, state());
    UninitTrevano();
    EXPECT_EQ(before + 0x10000 + 2, state());
    EXPECT_FALSE(GetTrevanoSession());
    dlclose(library);
}

TEST(KelvastErrorTest, ErrorsOfTheEngineGoThroughTheLibrary) {
    EXPECT_EQ(0, MakeKelvastHResult(0));
    // The lower half, 0x4692, is 18066, that is 18000 + 66.
    EXPECT_EQ(static_cast<HResult>(0x800A4692), MakeKelvastHResult(66));
    for (const MgErr err : {1, 66, 1143, 1999}) EXPECT_EQ(err, KelvastHResultToMgErr(MakeKelvastHResult(err)));
    EXPECT_EQ(2, KelvastHResultToMgErr(kHResultNoMemory));
    // The top bit of 5 is clear, which marks success in an HRESULT.
    EXPECT_EQ(0, KelvastHResultToMgErr(5));
}

}  // namespace
