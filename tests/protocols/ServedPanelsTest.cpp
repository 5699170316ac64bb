// A viewer sees the panel of a program that runs here, takes control of it, and operates it.
#include "AppTexts.h"
#include "XServer.h"
#include "actions/PanelClick.h"
#include "data/ChartHistory.h"
#include "data/PanelBytes.h"
#include "graphs/Above.h"
#include "graphs/Graph.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/PropCall.h"
#include "menus/Menus.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panelmenus/MenuDefinitions.h"
#include "panes/Above.h"
#include "panes/PaneHierarchy.h"
#include "protocols/AnyMessages.h"
#include "protocols/PanelCharts.h"
#include "protocols/PropertyNews.h"
#include "protocols/ServedPanels.h"
#include "protocols/ServedVIs.h"
#include "server/Above.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"

namespace {

// Follows one visit from the first image to the release of the VI, with a run in between that the
// viewer starts and stops.
TEST_F(ServedPanelsThreadTest, AViewerTakesControlAndStopsALoop) {
    PanelViewer viewer(PumpFor);
    FPMsgInfo image;
    const uint32_t viKey = Attach(viewer, "loop.vi", &image);
    ASSERT_NE(0u, viKey);
    const auto& sent = image.As<FPSentVI>();
    const auto size = static_cast<size_t>(DSGetHandleSize(sent.image.Get()));
    std::vector<FPBlock> blocks;
    ASSERT_TRUE(FPFindImageBlocks(*sent.image.Get(), size, false, &blocks));
    // Of the seven blocks the first is the file itself. The fourth would hold values that differ
    // from the file, and there are none yet.
    EXPECT_EQ(7u, blocks.size());
    EXPECT_EQ(std::filesystem::file_size(folder / "loop.vi"), blocks[0].size);
    EXPECT_EQ(0u, blocks[3].size) << "all values are those of the file";
    const FPVIImageInfo info = FPVIImageInfo::Read(*sent.image.Get());
    EXPECT_EQ("loop.vi", info.qualifiedName);
    EXPECT_EQ(viKey, info.viKey);
    EXPECT_TRUE(VIHasRemoteClients(vi));
    EXPECT_FALSE(IsControlledElsewhere(vi));

    viewer.Send(kFPClientRunButtonClick, viKey);  // without control
    TakeControl(viewer, viKey);
    // Messages of one line are handled in turn. The answer about control thus shows that the click
    // before it was dealt with, and it has started nothing.
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
    EXPECT_TRUE(IsControlledElsewhere(vi));
    viewer.Send(kFPClientRunButtonClick, viKey);
    EXPECT_EQ(kFPServerDrawSetVIActive, viewer.ReadUntil(kFPServerDrawSetVIActive).opCode);
    // The loop is running by now and sees the number when it next reads its control.
    viewer.Send(kFPClientUserUpdateDCODisplay, viKey, Number(kStop));
    EXPECT_EQ(kFPServerDrawSetVIIdle, viewer.ReadUntil(kFPServerDrawSetVIIdle).opCode);
    const auto display = Next<FPControlDisplay>(viewer, kFPServerScheduleUpdateDCODisplay);
    EXPECT_EQ(1u, display.control);
    // A length of 7 and seven letters, 11 bytes in all. The 11 has to be given, as the literal
    // begins with a zero and would otherwise be taken as empty.
    EXPECT_EQ(std::string("\0\0\0\7stopped", 11), std::string(display.bytes.begin(), display.bytes.end()));

    viewer.Send(kFPClientReleaseServerVIRef, viKey);
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(vi); }));
    EXPECT_FALSE(IsControlledElsewhere(vi));
    // The viewer gave back his own hold on the VI, and the program's reference is untouched by it.
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
}

// Its controls may be others than those whose values he would get.
TEST_F(ServedPanelsThreadTest, NobodyIsSentTheFileThatReplacedThatOfTheVI) {
    // One viewer comes before the file changes and one after it. The VI in memory is the same for
    // both.
    PanelViewer early(PumpFor), late(PumpFor);
    EXPECT_NE(0u, Attach(early));
    uint32_t file = 0;
    UHandle record = nullptr;
    PathRef path = P(folder / "loop.vi");
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    ASSERT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
    (*record)[52]++;  // its signature
    // Marked as changed before the file is closed, so that the new byte is written.
    RChanged(record);
    ASSERT_EQ(0, RCloseFile(file));
    late.Greet();
    late.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
    EXPECT_EQ(1348, late.ReadUntil(kFPDownloadVIFailed).error);
}

TEST_F(ServedPanelsThreadTest, ViewersReachOnlyWhatIsServedToThem) {
    const struct {
        const char *what, *name, *vis;
        bool asksForReference;
        // 1349 stands for a VI that is there but isn't shown to him, 1352 for a name or a
        // reference that leads him to none.
        MgErr answer;
    } cases[] = {
        {"a VI that isn't shown", "loop.vi", "-loop*", false, 1349},
        {"the same by another name", "a/b/loop.vi", "-loop*", false, 1349},
        {"half of such a name", "b/loop.vi", "+loop*", false, 1352},
        {"none", "none.vi", "+none*", false, 1352},
        {"a reference of a program", "loop.vi", "+loop*", true, 1352},
    };
    for (const auto& one : cases) {
        // The second text counts although the first allows everything: "-loop*" takes away what
        // "+*" gave.
        Allow({"+*"}, {"+*", one.vis});
        PanelViewer viewer(PumpFor);
        viewer.Greet();
        // The last case sends the program's own refnum. It is refused although both the name and
        // the list would let him in.
        viewer.Send(kFPClientRequestVI, one.asksForReference ? refnum : 0, std::make_shared<FPName>(one.name));
        const FPMsgInfo answer = viewer.ReadUntil(kFPDownloadVIFailed);
        ASSERT_TRUE(answer.content) << one.what;
        EXPECT_EQ(one.answer, answer.error) << one.what;
        // The refusal repeats the name as he sent it, so that he knows which request it belongs
        // to.
        EXPECT_EQ(one.name, answer.As<FPName>().name);
    }
    Allow({"+*"}, {"+*"});
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    // These would close or run the VI if they came with his viKey. The program's refnum isn't one
    // of his keys, so they have no effect.
    for (const uint32_t opCode : {kFPClientReleaseServerVIRef, kFPClientCloseInstrument, kFPClientRunButtonClick})
        viewer.Send(opCode, refnum);
    viewer.Send(kFPClientDownloadVIAck, refnum, nullptr, 0, 1);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    // This was sent last, so once it is answered the messages before it have been handled, and the
    // two checks below mean something.
    EXPECT_EQ(0u, Answer(viewer)) << "his machine may only look";
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
}

// What he asks for again he has already.
TEST_F(ServedPanelsThreadTest, AViewerWhoAsksForEverGetsOneOfEach) {
    // The second round runs with the flag that gives each viewer a clone, where a repeated request
    // could easily make another one.
    for (const bool isReentrant : {false, true}) {
        if (isReentrant) vi->flags |= viCallsRunInClones;
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = Attach(viewer);
        // All are sent before one answer is read, so that they pile up at the server.
        for (int i = 0; i < 20; i++) viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
        for (int i = 0; i < 20; i++) EXPECT_EQ(viKey, viewer.ReadUntil(kFPDownloadVI).viKey);
        EXPECT_EQ(1u, viewer.connection->NumInstruments()) << isReentrant;
    }
}

// The VI goes between the image and its acknowledgement. The viewer already has a panel by then,
// so he has to be told to close it under the key that he knows.
TEST_F(ServedPanelsThreadTest, APanelWhoseVIGoesWhileItIsOnItsWayClosesAgain) {
    const uint32_t sheet = Open("sheet.vi");
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("sheet.vi"));
    const uint32_t viKey = viewer.ReadUntil(kFPDownloadVI).viKey;
    EXPECT_TRUE(DisposeInstrument(*ResolveVIRef(sheet)->VI()));
    viewer.Send(kFPClientDownloadVIAck, viKey);
    EXPECT_EQ(viKey, viewer.ReadUntil(kFPServerCloseInstrument).viKey);
    VIRefRelease(sheet);
}

TEST_F(ServedPanelsThreadTest, AViewerWhoHasGoneKeepsNothingFromOthers) {
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada);
    Attach(bob);
    bob.connection->CloseNow(kErrConnectionClosed);  // and has not been forgotten yet
    // A length of 4 and four letters. The array has a ninth byte, the zero at the end of the
    // literal, so the 8 is given as a number.
    uint8_t text[] = "\0\0\0\4news";
    EXPECT_EQ(0, SetControlFromBytes(vi->Execution().DataBlock()->Header(), 1, text, 8, kRunningVersion));
    const FPMsgInfo news = ada.ReadUntil(kFPServerScheduleUpdateDCODisplay);
    // Bob's dead connection is still among the viewers of this VI, and the news has to get past it
    // to Ada.
    EXPECT_EQ(adas, news.viKey);
}

TEST_F(ServedPanelsThreadTest, EachViewerOfAReentrantVIHasHisOwn) {
    // Set before anyone attaches, as it decides whether a viewer gets the VI itself or a clone.
    vi->flags |= viCallsRunInClones;
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    // The keys lead to two clones, both with vi as their master.
    VirtualInstrument* const clones[] = {ResolveVIRef(adas)->VI(), ResolveVIRef(bobs)->VI()};
    ASSERT_NE(clones[0], clones[1]);
    EXPECT_EQ(vi, clones[0]->GetMasterVI());
    EXPECT_TRUE(VIHasRemoteClients(vi));
    ada.Send(kFPClientRequestControllerPriv, adas);
    bob.Send(kFPClientRequestControllerPriv, bobs);
    // Both get control at once, as each of them asks for a clone of his own.
    EXPECT_EQ(2u, Answer(ada));
    EXPECT_EQ(2u, Answer(bob));
    ada.Send(kFPClientRunButtonClick, adas);
    bob.Send(kFPClientRunButtonClick, bobs);
    EXPECT_TRUE(PumpFor([&] { return clones[0]->Execution().IsRunning() && clones[1]->Execution().IsRunning(); }));
    // Ends Ada's loop and leaves Bob's running, so their values are separate, too.
    ada.Send(kFPClientUserUpdateDCODisplay, adas, Number(kStop));
    EXPECT_TRUE(PumpFor([&] { return !clones[0]->Execution().IsRunning(); }));
    EXPECT_TRUE(clones[1]->Execution().IsRunning());
    bob.HangUp();  // nobody can end what he has begun
    // Bob's clone is stopped and disposed of when his line ends. Ada's has finished its run but
    // stays, as she is still there.
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(clones[1]); }));
    EXPECT_TRUE(IsValidVI(clones[0]));
}

TEST_F(ServedPanelsThreadTest, AViewerKeepsHisCloneWhenItsVIIsClosedHere) {
    const uint32_t sheet = Open("sheet.vi");
    VirtualInstrument* const master = ResolveVIRef(sheet)->VI();
    master->flags |= viCallsRunInClones;
    PanelViewer ada(PumpFor);
    const VirtualInstrument* const clone = ResolveVIRef(Attach(ada, "sheet.vi"))->VI();
    ASSERT_EQ(master, clone->GetMasterVI());
    EXPECT_EQ(0, VIRefRelease(sheet));
    // There is no event to wait for, as nothing is meant to happen. A few turns give a wrong
    // disposal the time to show itself.
    for (int32_t i = 0; i < 5; i++) Pump();
    EXPECT_TRUE(IsValidVI(clone)) << "it hasn't run yet, and has what she typed";
    ada.HangUp();
    // The clone kept its master alive, and with Ada both of them go.
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(master); })) << "nobody needs it any more";
}

TEST_F(ServedPanelsThreadTest, ViewersChangeWhatUsersMayChange) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    BasicObject* const control = HeapUIDToObj(vi->GetFPHeap(), kNumber);
    // Sends the value and then a kFPSync. Its answer comes after the value was taken or refused,
    // so the number returned is final.
    const auto write = [&](int32_t value) {
        viewer.Send(kFPClientUserUpdateDCODisplay, viKey, Number(value));
        viewer.Send(kFPSync);
        EXPECT_EQ(kFPSyncAck, viewer.ReadUntil(kFPSyncAck).opCode);
        return *static_cast<const int32_t*>(vi->FPData().GetDCORecord(0)->operate.data);
    };
    EXPECT_EQ(5, write(5));
    control->objFlags |= kObjIndicator;
    // As an indicator it refuses the 6 and keeps the 5. Once the flag is cleared it takes a value
    // again, so the flag alone made the difference.
    EXPECT_EQ(5, write(6));
    control->objFlags &= ~uint32_t{kObjIndicator};
    EXPECT_EQ(7, write(7));
}

// The panel here stands for that of the viewer, too.
TEST_F(ServedPanelsThreadTest, WhatAProgramChangesShowsElsewhere) {
    constexpr uint32_t kVisible = 0x6332000, kKeyFocus = 0x6332002;
    OpenTable table;
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    BasicObject* const control = HeapUIDToObj(vi->GetFPHeap(), kNumber);
    uint32_t controlRef = 0;
    ASSERT_EQ(0, GetObjRefnum(control, 0, -1, 0, nullptr, &controlRef));
    // Sets a property with flags 0 and reads it with kRead. The entry points at the parameter, so
    // what is read comes back as the result.
    const auto ask = [&](uint32_t flags, uint8_t value, uint32_t property) {
        PropEntry entry;
        entry.id = property;
        entry.flags = flags;
        entry.type = GetBooleanTDR();
        entry.data = &value;
        VectorRequest request;
        request.options = kLocalRequest;
        request.entries = &entry;
        request.count = 1;
        const Held<QXObjRef> ref = ResolveQXObjRef(controlRef);
        EXPECT_EQ(0, ref->owner->ObjAttrVector(*ref, request));
        return value;
    };
    // All of this happens before anyone looks on. Of the two values of kVisible the later one, 0,
    // is what a viewer has to find.
    ask(0, 1, kVisible);
    ask(0, 0, kVisible);
    ask(0, 1, kKeyFocus);
    PanelViewer viewer(PumpFor);
    viewer.Greet();
    viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
    viewer.Send(kFPClientDownloadVIAck, viewer.ReadUntil(kFPDownloadVI).viKey);
    const auto before = Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall);  // from before he came
    viewer.ReadUntil(kFPServerScheduleUpdateDCODisplay);
    const auto focus = Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall);
    // These four bytes are kKeyFocus, 0x06332002. It is looked for behind the value because it has
    // to arrive after it.
    EXPECT_NE(std::string::npos, std::string(focus.call.begin(), focus.call.end()).find("\6\x33\x20\2"))
        << "what he types replaces the value";
    ask(0, 1, kVisible);
    const auto told = Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall);
    EXPECT_EQ(0, RunPropertyCall(*vi, before));
    // Each read starts with the opposite of what is expected, so a property that isn't filled in
    // fails the test.
    EXPECT_EQ(0, ask(PropEntry::kRead, 1, kVisible));
    EXPECT_EQ(0, RunPropertyCall(*vi, told));
    EXPECT_EQ(1, ask(PropEntry::kRead, 0, kVisible));
    // Pictures, tables and graphs are exported into files, digital tables and arrays to the clipboard, too; tags are
    // saved; and nobody knows the last one.
    for (const uint32_t method : {0x6339400u, 0x6337C03u, 0x6342800u, 0x7494BC01u, 0x7494BC02u, 0x7494BC03u, 0x6338800u,
                                  0x6331C05u, 0x6327407u, 0x7FFFFFF0u}) {
        FPPropertyCall call = told;
        // Eight bytes: the method's number with the highest byte first, then four zeros. 0x6339400
        // gives 6, 0x33, 0x94, 0. The first byte isn't zero, and this tells a method from a
        // property.
        call.call.assign(8, 0);
        for (int i = 0; i < 4; i++) call.call[size_t(i)] = uint8_t(method >> (24 - 8 * i));
        EXPECT_EQ(kErrForbidden, RunPropertyCall(*vi, call)) << method;
    }

    // A cell of a table is part of its value, and only a header is told as what it is.
    int32_t row = 0, column = 0;
    PropEntry place[3] = {};
    place[1].type = place[2].type = GetInt32TDR();
    place[1].flags = place[2].flags = 0;
    // The entries point at the two variables, so the second call sees the new row and column
    // without being set up again.
    place[1].data = &row;
    place[2].data = &column;
    MethodRequest setCell;
    setCell.id = 0x6337C00;
    setCell.parameters = place;
    setCell.count = 3;
    const Held<QXObjRef> ref = ResolveQXObjRef(controlRef);
    // Cell 0, 0 belongs to the value and isn't told as a method. If it were, the loop below would
    // find it first, without the column that it looks for.
    TellViewersOfMethod(*ref, setCell);
    row = -1;
    // Four different bytes, which can be found in the message. Row -1 makes it the header.
    column = 0x01020304;
    TellViewersOfMethod(*ref, setCell);
    FPPropertyCall header;
    // Skips the properties that were told before. An empty call ends the loop as well, so it stops
    // when nothing more comes.
    do header = Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall);
    while (!header.call.empty() && !header.call[0]);  // a property
    const std::string bytes(header.call.begin(), header.call.end());
    EXPECT_NE(bytes.npos, bytes.find("\1\2\3\4")) << "the column of the header";
    ReleaseServerRef(controlRef);
}

TEST_F(ServedPanelsThreadTest, ViewersAreSentAllOfAChartThatBeginsAnew) {
    PanelViewer viewer(PumpFor), other(PumpFor);
    FPServerVIRecord* const record = FPFindServerVIRecord(*viewer.connection, Attach(viewer));
    // The record of a viewer notes for each control how many points he has been shown. The test
    // sets the counts itself and looks at which of them go back to 0.
    std::vector<uint32_t>* shown[] = {&record->shownPoints[1],
                                      &FPFindServerVIRecord(*other.connection, Attach(other))->shownPoints[1]};
    for (auto* const points : shown) *points = {7, 8};
    ChartHistoryRing ring = {};
    // Starts plot 1 of control 1 anew, so of 7 and 8 only the second count is cleared, for both
    // viewers.
    chart::ResetChartHistory(&ring, {vi, nullptr, vi->Execution().DataBlock()->Header(), 1, 1});
    // The counts are looked at after a turn of the main loop, so that queued work is done.
    Pump();
    for (const auto* const points : shown) EXPECT_EQ((std::vector<uint32_t>{7, 0}), *points);

    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    auto* const chart = AddControl<StdGraph>(panel, kGraphClass, GetFloat64TDR(), {0, 0, 50, 50});
    chart->graphType = kStripChart;
    int32_t control = -1;
    uint32_t place;
    // The chart was added just now, so its number among the controls has to be asked for before
    // its counts can be found.
    ASSERT_TRUE(FPGetChartOfDDO(chart, &control, &place));
    std::vector<uint32_t>& points = record->shownPoints[control];
    points = {7};
    SendWholeHistory(chart);  // the panel has found new values that replace all others
    EXPECT_EQ(std::vector<uint32_t>{0}, points);
}

TEST_F(ServedPanelsThreadTest, TheScrollBarBeginsBehindTheTextAboutViewers) {
    const AppTexts texts;
    ASSERT_TRUE(StartXServer());
    ShutDownQXMenuMgr();  // other tests have menus without texts
    ASSERT_TRUE(OpenFrontPanel(vi, true));
    Pane* const pane = GetBottomLeftPane(vi->GetFPHeap());
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // A bar at the bottom of the pane, 16 high and 300 wide, which the text about viewers has to
    // share.
    Rect place = pane->bounds;
    place.top = int16_t(place.bottom - 16);
    place.right = int16_t(place.left + 300);
    AddPart<Cosmetic>(pane, kCosmeticClass, kHorizontalBarPart, place);
    // Without a viewer there is no text, and the bar has all the room.
    EXPECT_EQ(0, WidthOfPanelStatus(pane));
    {
        PanelViewer viewer(PumpFor);
        Attach(viewer);
        const int32_t width = WidthOfPanelStatus(pane);
        // The exact width depends on the text, so only a range is checked: wide enough to read and
        // well within the 300 of the bar.
        EXPECT_GT(width, 20);
        EXPECT_LT(width, 200);

        // Static, as the functions below are passed as plain pointers and can't capture a
        // variable.
        static bool isOpen;  // a click on the text opens a menu, which Escape closes
        isOpen = false;
        const auto close = [](uint64_t to, uint64_t, uint64_t, uint64_t) {
            isOpen = IsMenuTracked();
            SendKey(reinterpret_cast<WindHandle>(to), XK_Escape);
        };
        // Queued before the click, as the menu is tracked from within the click. The last function
        // holds the event back until a menu is open, and then Escape lets the click return.
        PostUserProcEvent(close, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
        Point origin;
        WGetOrigin(window, &origin);
        // Taking off the origin turns the pane's coordinates into those of the window. The click
        // lands 5 to the right of the bar's left edge and in the middle of its height.
        Click(window, place.left - origin.h + 5, place.top - origin.v + 8);
        EXPECT_TRUE(PumpFor([] { return isOpen; }));
    }
    // The viewer left at the end of the block, and the text goes once the server has noticed.
    EXPECT_TRUE(PumpFor([&] { return !WidthOfPanelStatus(pane); }));
    ShutDownQXMenuMgr();
}

TEST_F(ServedPanelsThreadTest, FuzzedViewersDoNoHarm) {
    OpenTable table;
    // Each of the 60 rounds has a new viewer, who attaches and takes control in the proper way, so
    // that his messages get past the first checks.
    Fuzz(60, [&](FuzzRandom& random) {
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = Attach(viewer);
        ASSERT_NE(0u, viKey);
        TakeControl(viewer, viKey);
        FPBytes bytes;
        for (int i = 0; i < 40; i++) {
            FPMsgInfo message;
            message.opCode = random() % kFPOpCodes;
            // A farewell or a second greeting could end the visit early, and the messages behind
            // it would test nothing.
            if (message.opCode == kFPClientBye || message.opCode == kFPClientSaysHello) continue;
            // Seven of eight messages carry his real key and so reach the VI. The others carry 0,
            // 1 or 2.
            message.viKey = random() % 8 ? viKey : random() % 3;
            AppendAnyMessage(message, uint32_t(i) + 3, random, &bytes);
        }
        // The whole batch goes out in one piece, and the server has to find the borders between
        // messages.
        viewer.SendBytes(bytes);
        for (int i = 0; i < 20; i++) Pump();
        EXPECT_TRUE(PumpFor([&] {  // what a viewer has started may begin late
            const bool isIdle = vi->GetExecState() == kVIIsIdle;
            // Aborted anew in each turn of PumpFor, as one message may start a run after an
            // earlier one was ended. The round is over when the VI is found idle.
            if (!isIdle) vi->Execution().Abort();
            return isIdle;
        }));
    });
}

}  // namespace
