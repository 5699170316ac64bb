// Connections between panels and those who see them on other machines, from the first byte to the last.
#include "protocols/PanelConnection.h"

#include "IO/Instruments.h"
#include "IO/TagTransfer.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelReports.h"
#include "protocols/PanelViewer.h"
#include "typedesc/Table.h"

namespace {

// Checks the server's side of a connection with a viewer that speaks the protocol byte by byte. A
// viewer greets first and reads the answer, which has number 0; later messages are numbered from 1
// and wait in a queue until acknowledgements let them go. The tests cover refusals, malformed
// messages, this flow control, changes to what waits, and signs of life. Some of them change the
// process-wide FPProtocolGlobals and must put the values back for those that follow.
class PanelConnectionThreadTest : public PanelsThreadTest {
protected:
    // Each message carries its index, so after a greeting the first batch has values one below the
    // message numbers. Every call must give 0, even when the queue is full.
    static void Post(const PanelViewer& viewer, uint32_t count) {
        for (uint32_t i = 0; i < count; i++)
            EXPECT_EQ(0, viewer.connection->PostMessage(kFPServerSetControlTime, 0, std::make_shared<FPNumber>(i)));
    }
};

TEST_F(PanelConnectionThreadTest, ItGreetsWhoMayComeAndSpeaksItsLanguage) {
    // Each refusal has its own error, and the other conditions hold in its row, so that only one
    // reason applies. In the last row the entry that refuses everybody outweighs the one that
    // admits everybody.
    const struct {
        const char* what;
        uint32_t protocol, version;
        std::vector<std::string> access;
        MgErr answer;
    } cases[] = {
        {"a viewer", 20, kRunningVersion, {"+127.0.0.1"}, 0},
        {"one of long ago", 19, kRunningVersion, {"+*"}, 1344},
        {"one of another version", 20, 0x21008000, {"+*"}, 1345},
        {"one who may not", 20, kRunningVersion, {"+*", "-*"}, 1341},
    };
    for (const auto& one : cases) {
        Allow(one.access);
        PanelViewer viewer(PumpFor);
        viewer.Greet(one.protocol, one.version);
        // A refused viewer gets the ordinary answer too, with the error in it, so he can learn why
        // before the connection ends.
        const FPMsgInfo answer = viewer.Read();
        EXPECT_EQ(kFPServerSaysHello, answer.opCode) << one.what;
        EXPECT_EQ(one.answer, answer.error) << one.what;
        EXPECT_EQ(0u, answer.number);
        EXPECT_EQ("ada", viewer.connection->user);
        if (one.answer) {
            // Read gives kFPOpCodes, which is no message, when the connection has ended.
            EXPECT_EQ(kFPOpCodes, viewer.Read().opCode) << one.what;
        }
        EXPECT_EQ(!one.answer, viewer.connection->IsGreeted());
    }
}

TEST_F(PanelConnectionThreadTest, WhatHasNoPlaceThereEndsIt) {
    // Makes a header whose size field, bytes 48 to 51 with the highest first, may promise more
    // than is sent. 0x10001 becomes 0, 1, 0, 1.
    const auto header = [](uint32_t opCode, uint32_t size) {
        FPMsgInfo message;
        message.opCode = opCode;
        FPBytes bytes;
        FPAppendMessage(message, 1, false, &bytes);
        for (int i = 0; i < 4; i++) bytes[48 + size_t(i)] = uint8_t(size >> (24 - 8 * i));
        return bytes;
    };
    // The two huge sizes must be refused from the header alone, since none of the promised bytes
    // follow. In the last case the size is right, 2 bytes, but the text inside claims 200
    // characters and has one.
    const struct {
        const char* what;
        bool greets;
        FPBytes bytes;
    } cases[] = {
        {"no greeting", false, header(kFPClientRequestVI, 0)},
        {"a greeting without end", false, header(kFPClientSaysHello, 0x10001)},
        {"more than there is", true, header(kFPClientRequestVI, 0x80000000)},
        {"what only debuggers say", true, header(kFPClientSetVIState, 0)},
        {"a VI with code", true, header(kFPDownloadVI, 0)},
        {"a text beyond the end", true,
         [&] {
             FPBytes bytes = header(kFPClientRequestVI, 2);
             bytes.insert(bytes.end(), {200, 'a'});
             return bytes;
         }()},
    };
    for (const auto& one : cases) {
        PanelViewer viewer(PumpFor);
        // Without the greeting these would be refused for its lack, and not for what is wrong with
        // them.
        if (one.greets) {
            viewer.Greet();
            EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
        }
        viewer.SendBytes(one.bytes);
        EXPECT_EQ(kFPOpCodes, viewer.Read().opCode) << one.what;
        EXPECT_TRUE(PumpUntil([&] { return viewer.IsClosed(); })) << one.what;
    }
}

TEST_F(PanelConnectionThreadTest, NobodyIsOverrun) {
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    // Up to 11 messages go out beyond the last acknowledged number, at first 0. So 1 to 11 are
    // sent and 40 - 11 = 29 wait. Acknowledging 5 moves the limit to 16, which lets five more go
    // and leaves 24.
    Post(viewer, 40);
    for (uint32_t number = 1; number <= 11; number++) EXPECT_EQ(number, viewer.Read().number);
    EXPECT_EQ(29u, viewer.connection->CountMessages()) << "wait for an acknowledgement";
    viewer.Send(kFPReceivedMsgSeqNoAck, 0, nullptr, 5);
    for (uint32_t number = 12; number <= 16; number++) {
        const FPMsgInfo message = viewer.Read();
        EXPECT_EQ(number, message.number);
        EXPECT_EQ(number - 1, message.As<FPNumber>().value);
    }
    EXPECT_EQ(24u, viewer.connection->CountMessages());

    // Each fifth of the viewer's own is acknowledged, past those that wait.
    for (int i = 0; i < 4; i++) viewer.Send(kFPClientSaysIAmHere);
    const FPMsgInfo acknowledgement = viewer.Read();
    EXPECT_EQ(kFPReceivedMsgSeqNoAck, acknowledgement.opCode);
    EXPECT_EQ(5u, acknowledgement.requestNumber);
    // Closing doesn't drop what waits: the goodbye becomes the 25th message in the queue, and the
    // connection ends only after it has been sent.
    viewer.connection->Close();
    EXPECT_EQ(25u, viewer.connection->CountMessages()) << "the goodbye waits behind them";
    viewer.Send(kFPReceivedMsgSeqNoAck, 0, nullptr, 16);
    EXPECT_EQ(kFPServerBye, viewer.ReadUntil(kFPServerBye).opCode);
    EXPECT_EQ(kFPOpCodes, viewer.Read().opCode);
}

TEST_F(PanelConnectionThreadTest, AcknowledgementsMayOvertakeEachOther) {
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(0u, viewer.Read().number);
    Post(viewer, 10);
    // The late 5 must not take back what 10 has allowed. The limit stays at 10 + 11 = 21; with 5
    // it would fall to 16.
    for (const uint32_t seen : {10u, 5u}) viewer.Send(kFPReceivedMsgSeqNoAck, 0, nullptr, seen);
    // The answer to this is message 11. When it arrives, both acknowledgements before it have been
    // handled.
    viewer.Send(kFPSync);
    for (uint32_t number = 1; number <= 11; number++) EXPECT_EQ(number, viewer.Read().number);
    // These get the numbers 12 to 31. Those up to 21 go out, and 10 wait.
    Post(viewer, 20);
    for (uint32_t number = 12; number <= 21; number++) EXPECT_EQ(number, viewer.Read().number);
    EXPECT_EQ(10u, viewer.connection->CountMessages());
}

TEST_F(PanelConnectionThreadTest, WhatHasChangedMeanwhileIsSaidAsItIs) {
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    // The viewer has no VI with key 777. Posting succeeds all the same, and what goes out is a
    // failure with the name, so that he doesn't wait in vain.
    EXPECT_EQ(0, viewer.connection->PostMessage(kFPDownloadVI, 777, std::make_shared<FPName>("gone.vi")));
    const FPMsgInfo answer = viewer.Read();
    ASSERT_EQ(kFPDownloadVIFailed, answer.opCode) << "he waits for it";
    EXPECT_EQ("gone.vi", answer.As<FPName>().name);
    EXPECT_EQ(1348, answer.error);

    Post(viewer, 20);  // from here on messages wait
    const auto chart = std::make_shared<FPChart>();
    chart->control = 3;
    // Posts an update of control 3 and returns the length of the queue. An update for the same
    // control that still waits covers the new one, so a second call adds nothing.
    const auto show = [&viewer] {
        FPMsgInfo update;
        update.opCode = kFPServerScheduleUpdateDCODisplay;
        update.viKey = 777;
        update.control = 3;
        EXPECT_EQ(0, viewer.connection->PostMessage(std::move(update)));
        return viewer.connection->CountMessages();
    };
    const uint32_t before = show();
    EXPECT_EQ(before, show());
    // The waiting update is removed and the clearing is added, so the count stays the same. An
    // update after it must be queued anew, as it may not be merged with one from before the
    // clearing.
    EXPECT_EQ(0, viewer.connection->PostMessage(kFPOpClearChartHistory, 777, chart));
    EXPECT_EQ(before, viewer.connection->CountMessages()) << "points from before it is cleared";
    EXPECT_EQ(before + 1, show()) << "points from after that";
}

TEST_F(PanelConnectionThreadTest, NamesOfInstrumentsGoToEachViewer) {
    // Asks for the names and tells whether the fourth byte of the answer is set. Each viewer gets
    // them at his first request and not at his second, so what he has been sent must be remembered
    // per connection and forgotten with it.
    const auto ask = [](PanelViewer& viewer) {
        const std::string filter = WriteTagListFilter({kTagOldDAQ});
        auto data = std::make_shared<FPData>();
        data->bytes.assign(filter.begin(), filter.end());
        viewer.Send(kFPClientUpdateRemoteTagList, 0, data);
        const FPMsgInfo answer = viewer.ReadUntil(kFPServerUpdateRemoteTagListAck);
        return answer.content && answer.As<FPData>().bytes.at(3);
    };
    for (int i = 0; i < 2; i++) {  // the second one may get the number of the first
        PanelViewer viewer(PumpFor);
        viewer.Greet();
        EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
        EXPECT_TRUE(ask(viewer)) << i;
        EXPECT_FALSE(ask(viewer)) << "he has them";
    }
}

TEST_F(PanelConnectionThreadTest, NobodyHereWaitsWhileAViewerGetsTheInstruments) {
    LoadTestLibrary("libvisa.so");
    // RTLD_NOLOAD gives the library that is loaded already, so the switch found here is the one
    // that the search reads.
    auto* const searchHangs =
        static_cast<bool*>(dlsym(dlopen("libvisa.so", RTLD_NOW | RTLD_NOLOAD), "visaSearchHangs"));
    // Set before the request, or the search could be over before anybody looks. It is atomic
    // because another thread reads it.
    __atomic_store_n(searchHangs, true, __ATOMIC_RELAXED);
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    const std::string filter = WriteTagListFilter({kTagVISA});
    auto data = std::make_shared<FPData>();
    data->bytes.assign(filter.begin(), filter.end());
    viewer.Send(kFPClientUpdateRemoteTagList, 0, data);
    const auto isSearching = [] {
        const TagListLock hold;
        const TagList* const list = FindOrMakeTagList({kTagVISA}, "localhost", false);
        return list && list->news;
    };
    // This thread gets on while the search hangs; if it did the search itself, it would never
    // reach the line that lets it go on.
    EXPECT_TRUE(PumpUntil(isSearching));
    __atomic_store_n(searchHangs, false, __ATOMIC_RELAXED);
    const FPMsgInfo answer = viewer.ReadUntil(kFPServerUpdateRemoteTagListAck);
    ASSERT_TRUE(answer.content);
    const FPBytes& names = answer.As<FPData>().bytes;
    EXPECT_NE(std::string::npos, std::string(names.begin(), names.end()).find("GPIB0::7::INSTR"));
    CleanupTagSupport();
    VisaMgrShutdown();
}

TEST_F(PanelConnectionThreadTest, AViewerThatReadsNothingCostsLittle) {
    FPProtocolGlobals& globals = GetFPProtocolGlobals();
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    Post(viewer, 2000);
    // The viewer acknowledges nothing, so without a limit nearly all 2000 would wait.
    EXPECT_LE(viewer.connection->CountMessages(), globals.mostQueued + 1);
    // With no patience left, the next messages that meet the full queue make the connection close.
    globals.giveUpSeconds = 0;
    // It posts one message a turn to meet the limit again, and none once the connection is
    // closing, as Post expects success.
    EXPECT_TRUE(PumpUntil([&] {
        Post(viewer, viewer.IsClosed() || viewer.connection->GetState() == Connection::kClosing ? 0 : 1);
        return viewer.IsClosed();
    }));

    // What a target runs would end with its host.
    PanelViewer host(PumpFor);
    // For a host nothing may be dropped: at least 2000 - 20 = 1980 messages still wait, and the
    // connection stays open although giveUpSeconds is still 0.
    host.connection->isOfHost = true;
    host.Greet();
    EXPECT_EQ(kFPServerSaysHello, host.Read().opCode);
    Post(host, 2000);
    EXPECT_LE(2000u - 20, host.connection->CountMessages());
    EXPECT_NE(Connection::kClosing, host.connection->GetState());
    EXPECT_FALSE(host.IsClosed());
    globals.giveUpSeconds = 60;
}

TEST_F(PanelConnectionThreadTest, ProgramsLearnWhoSeesTheirPanels) {
    const OpenTable types;
    CalledVI shown(Twice, *context, {}, "Pump.vi");
    const uint32_t refnum = Open(shown, 0);
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    // The VI is entered by hand, as if the viewer had asked for it. The record, the observer and
    // the message below must use the same refnum to count as one VI.
    viewer.connection->servedVIs.push_back(
        std::make_shared<FPServerVIRecord>(FPServerVIRecord{refnum, 0, 0, 0, "Pump.vi", {}}));
    ASSERT_EQ(0, AddRemoteFPObserver(*shown.vi.GetMasterVI(), *viewer.connection, refnum, refnum));
    EXPECT_EQ(0, viewer.connection->PostMessage(kFPServerDrawSetVIActive, refnum));
    EXPECT_EQ(kFPServerDrawSetVIActive, viewer.Read().opCode);

    const auto text = [](const QXDataPtr& value) {
        std::string its;
        EXPECT_EQ(0, value.GetString(&its));
        return its;
    };
    const QXLocalValue status(LazyInitTDRTableEntry(162));
    ASSERT_EQ(0, FPGetConnectionStatus(status, true));
    ASSERT_EQ(1, status.ArrayElementCount());
    const QXDataPtr client = status.Element(0);
    EXPECT_EQ("Pump.vi", text(client.Element(0)));
    EXPECT_EQ("viewer", text(client.Element(1)));
    EXPECT_EQ("ada", text(client.Element(2)));
    EXPECT_EQ(4711, client.Element(3).GetInt32());
    EXPECT_EQ(kViews, client.Element(4).GetInt32());
    EXPECT_EQ(0, FPGetConnectionStatus(status, false));
    EXPECT_EQ(0, status.ArrayElementCount());

    const QXLocalValue load(LazyInitTDRTableEntry(161));
    ASSERT_EQ(0, FPGetNetLoadData(load, 0, true));
    ASSERT_EQ(2, load.ArrayElementCount()) << "the connection itself, and the VI";
    // Digs out the number of bytes sent. A message without content is a header of 52 bytes, and
    // each element counts only its own: the greeting's answer belongs to the connection, the other
    // message to the VI.
    const auto sent = [&load](int32_t element) {
        return load.Element(element).Element(3).Element(2).Element(0).GetInt32();
    };
    EXPECT_EQ(52, sent(0)) << "the answer to the greeting";
    EXPECT_EQ("Pump.vi", text(load.Element(1).Element(0)));
    EXPECT_EQ(52, sent(1));
}

TEST_F(PanelConnectionThreadTest, ItAsksWhetherAnybodyIsThere) {
    FPProtocolGlobals& globals = GetFPProtocolGlobals();
    // Questions come quickly, but the limit is long, so the connection can't be given up before
    // the test wants it.
    globals.keepAlivePeriodMs = 50;
    globals.keepAliveLimitMs = 20000;
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    EXPECT_EQ(kFPServerSaysAreYouThere, viewer.Read().opCode);
    const Held<FPServerConnection> server = AllFPServerConnections()[0];
    const uint32_t before = server->lastReceiveMs;
    viewer.Send(kFPClientSaysIAmHere);
    EXPECT_TRUE(PumpUntil([&] { return server->lastReceiveMs != before; }));
    globals.keepAliveLimitMs = 1000;
    // Nothing is pumped here, so the silence of 1200 ms exceeds the limit of 1000. It must not
    // count against the viewer. The five questions that follow take about 250 ms, well within the
    // limit.
    ThSleep(1200);  // the process is stopped, or its display hangs
    for (int i = 0; i < 5; i++)
        EXPECT_EQ(kFPServerSaysAreYouThere, viewer.Read().opCode) << "it was the one that didn't listen";
    // Now this side listens and the viewer really is silent, so the goodbye must come after some
    // more questions.
    globals.keepAliveLimitMs = 150;
    FPMsgInfo last;
    do last = viewer.Read();
    while (last.opCode == kFPServerSaysAreYouThere);
    EXPECT_EQ(kFPServerBye, last.opCode);
    EXPECT_TRUE(PumpUntil([&] { return viewer.IsClosed(); }));
    globals.keepAlivePeriodMs = 20000;
    globals.keepAliveLimitMs = 120000;
}

TEST_F(PanelConnectionThreadTest, WhoTakesLongForAMessageIsAlive) {
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    EXPECT_EQ(kFPServerSaysHello, viewer.Read().opCode);
    const Held<FPServerConnection> server = AllFPServerConnections()[0];
    FPMsgInfo message;
    message.opCode = kFPClientRequestVI;
    FPBytes piece;
    FPAppendMessage(message, 1, false, &piece);
    // This is the lowest byte of the size, so the header promises 100 bytes. Two pieces of 10
    // follow, and the message is never complete.
    piece[51] = 100;  // bytes that are to follow
    for (int i = 0; i < 3; i++) {
        // The 0 is a mark: any later value shows that a mere piece of a message has counted as a
        // sign of life.
        server->lastReceiveMs = 0;
        viewer.SendBytes(piece);
        EXPECT_TRUE(PumpUntil([&] { return server->lastReceiveMs != 0; })) << i;
        piece.assign(10, 'a');
    }
}

}  // namespace
