// A panel of another machine in a window here. Both machines are this one: the program runs in the application's
// context, and its panel shows in that of the connection.
#include "heapobjs/Above.h"
#include "panelmenus/Above.h"
#include "protocols/ViewedPanels.h"

#include <fstream>
#include <thread>

#include "AppTexts.h"
#include "IO/Instruments.h"
#include "IO/TagList.h"
#include "IO/TagRequests.h"
#include "QXManager/PrintSettings.h"
#include "XServer.h"
#include "actions/PanelClick.h"
#include "context/AppState.h"
#include "context/ContextService.h"
#include "context/ExecBehaviors.h"
#include "controls/Boolean.h"
#include "data/PanelBytes.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogService.h"
#include "editor/Above.h"
#include "editor/Quit.h"
#include "events/Above.h"
#include "events/EventRecords.h"
#include "execsupp/TextResults.h"
#include "execsys/LoadingPrograms.h"
#include "graphs/Graph.h"
#include "graphs/GraphClearing.h"
#include "graphs/Scale.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/SuperCluster.h"
#include "heapobjs/TrackedObject.h"
#include "menus/MenuItems.h"
#include "network/SilentNameServer.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "panel/PanelLog.h"
#include "panel/PanelWindow.h"
#include "panel/UpdateQueue.h"
#include "panel/VIDescription.h"
#include "panel/VIWindows.h"
#include "panelmenus/MenuPrimitives.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/RunTimeMenus.h"
#include "panelmenus/WindowMenus.h"
#include "panes/SplitPanel.h"
#include "protocols/AnyMessages.h"
#include "protocols/AskedQuestion.h"
#include "protocols/DynamicPanels.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelClosing.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelNews.h"
#include "protocols/PanelReports.h"
#include "protocols/PanelViewer.h"
#include "protocols/PanelsByName.h"
#include "protocols/PluginPanels.h"
#include "protocols/ServedPanels.h"
#include "protocols/ServedVIs.h"
#include "saveload/SavedVI.h"
#include "server/Above.h"
#include "server/MethodCalls.h"
#include "tdcore/QxVariant.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"
#include "vicontrols/SubPanel.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowManager.h"

namespace {

// Receives the answer to a request for a panel. FPOpenRemotePanel gives 55 while the answer is
// still to come, and Finish brings it later. The result starts at -1, so the tests wait for
// "result >= 0" and then look whether it is 0.
class Requester final : public AsyncRef {
public:
    Requester() : AsyncRef(nullptr) {}
    const char* GetClassName() const override { return "Requester"; }
    void Finish(MgErr err, const std::string&) override { result = err; }
    MgErr result = -1;
};

// Both ends live in one process. A pair of sockets joins a server connection to a client
// connection; "program" is the VI that is served, and "shown" is the copy that the client has
// loaded for it. A test usually calls Show(), which connects the two, gets the panel with control
// and sets shown and own. After that it changes something at one end and waits with PumpFor until
// the other end has it, since the messages between them are handled while the main loop runs.
class ViewedPanelsThreadTest : public LoadingProgramsThreadTest {
protected:
    ViewedPanelsThreadTest() {
        EXPECT_TRUE(StartXServer());
        EXPECT_EQ(0, GetWindowManagerService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        // These settings outlive a test, and WebPagesGetPictures changes them, so each test begins
        // by setting the defaults.
        SetWebServerSettings({});
        // The Held ends with the constructor, but the refnum keeps the VI open. That is what makes
        // the plain pointer "program" valid until the destructor releases the refnum.
        const Held<VIRef> loop = OpenWaiting("loop.vi");
        refnum = loop->refnum;
        program = loop->VI();
    }
    // Takes things down in the reverse order of the constructor: the connection first, then the
    // program's reference, then the services. The main loop turns in between, so that what the
    // closing connection has left in the queue is handled while contexts and windows still exist.
    // PumpFor asks its condition before each turn, so "++turns > 3" holds at the fourth question,
    // after three turns.
    ~ViewedPanelsThreadTest() override {
        if (toViewer >= 0) close(toViewer);
        viewer = Held<FPClientConnection>();
        EXPECT_EQ(0, VIRefRelease(refnum));
        GetFPProtocolService()->Release();
        GetConnectionManagerService()->Release();
        PumpFor([turns = 0]() mutable { return ++turns > 3; });
        GetContextService()->Release();
        GetWindowManagerService()->Release();
    }
    // A VI that runs until its control has the value kStop.
    Held<VIRef> OpenWaiting(const char* name, const SavedMore& more = {}) const {
        // The file has to be saved before it can be opened by its path. Whoever calls this must
        // later give the refnum to VIRefRelease, as dropping the returned Held doesn't close the
        // VI.
        SaveVI<RunsUntilItIsToldToStop>(folder, name, 1, nullptr, 0, true, false, more);
        OpenRequest request;
        request.open = kOpenTrusted;
        EXPECT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / name)), request));
        request.ref->VI()->windowKind = 0xC;
        return request.ref;
    }
    // Turns the main loop until the condition holds, and gives false when that takes more than 20
    // seconds. The condition is asked first, so one that holds already costs no turn. Each turn
    // posts an event that quits the loop; without it RunMainLoop would not come back when nothing
    // else happens. The condition is called once per turn and may have effects: some take an event
    // from a queue, and others count turns to let time pass in which something unwanted could show
    // up.
    template <class Condition>
    static bool PumpFor(Condition condition) {
        for (const uint32_t start = MilliSecs(); !condition();) {
            if (MilliSecs() - start > 20000) return false;
            PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
            RunMainLoop();
        }
        return true;
    }

    template <class Ask>
    void Connect(Ask ask) {  // the panel is asked for as soon as the line stands
        int ends[2];
        // ASSERT leaves just this function and not the test. Callers therefore wrap Connect in
        // ASSERT_NO_FATAL_FAILURE, or they would go on with the viewer of an earlier connection.
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
        if (toViewer >= 0) close(toViewer);
        // A second descriptor for the server's end: what a test writes to it reaches the viewer as
        // if the server had sent it. Being a copy, it stays open when the connection closes its
        // own descriptor, so it is closed here before the next pair is kept, and in the
        // destructor.
        toViewer = dup(ends[0]);
        uint32_t sockets[2] = {};
        for (int i = 0; i < 2; i++) ASSERT_EQ(0, NCAcceptConn(new QXSocket(ends[i]), &sockets[i]));
        const Held<FPServerConnection> server =
            FPServerConnection::Make(GetFPProtocolGlobals(), Peer(), "viewer", sockets[0]);
        server->ReadOn();
        ConnectTo(sockets[1], ask);
    }
    // A pair of sockets has no network address, so both connections are given this one. The tests
    // name the same address and port when they open or close a panel, and that is how their calls
    // come to this connection.
    static NCAddr Peer() {
        NCAddr peer = {};
        peer.ip = INADDR_LOOPBACK;
        peer.port = PanelElsewhere::kUsualPort;
        return peer;
    }
    // The order matters: the client connection is made first, then ask() places its request while
    // there is no socket yet, and Connected() brings the socket last. ServersGetTheirNumbersBack
    // uses this half alone and plays the server itself.
    template <class Ask>
    void ConnectTo(uint32_t server, Ask ask) {
        MgErr err = kErrNone;
        viewer = FPClientConnection::Make(GetFPProtocolGlobals(), Peer(), "server", &err);
        ASSERT_EQ(0, err);
        SendButtonsOfPanels(*viewer);
        ask();
        viewer->Connected(server);
    }
    // Waits twice, because control is granted at the program's end and the viewer learns of it by
    // a message later. In between it takes the one panel that the viewer has and its observer. It
    // fails if there are more, so it belongs directly after a connection was made. Both pointers
    // are plain ones: once the panel has closed they mean nothing until the next Show().
    void FindShown() {
        EXPECT_TRUE(PumpFor([&] { return IsControlledElsewhere(program); }));
        ASSERT_EQ(1u, viewer->shown.size());
        shown = viewer->shown[0]->vi;
        ASSERT_TRUE(shown);
        EXPECT_NE(program, shown);
        own = FindRemoteFPObserver(*shown, *viewer);
        ASSERT_TRUE(own);
        EXPECT_TRUE(PumpFor([&] { return own->HasControl(); }));
    }
    void Show() {  // with control of it
        const auto requester = Held<Requester>::Adopt(new Requester);
        ASSERT_NO_FATAL_FAILURE(Connect([&] {
            const uint16_t port = PanelElsewhere::kUsualPort;
            EXPECT_EQ(55, FPOpenRemotePanel("loop.vi", "127.0.0.1", port, true, requester.get()));
        }));
        ASSERT_TRUE(PumpFor([&] { return requester->result >= 0; }));
        ASSERT_EQ(0, requester->result);
        FindShown();
    }

    // From now on the function is called again and again, with the question or message that the user sees; null: none.
    static void Watch(std::function<void(WindHandle)> call) {
        // The posted event carries no object, so the function is kept in a static. Look posts
        // itself again as long as there is one, and Watch(nullptr) ends that at the next turn. The
        // functions given here mostly refer to variables of the test, so Watch(nullptr) has to
        // come before those go out of scope.
        static std::function<void(WindHandle)> its;
        struct Turn {
            static void Look(uint64_t, uint64_t, uint64_t, uint64_t) {
                WindHandle window = nullptr;
                if (!its) return;
                WGetFrontModal(&window);
                its(window);
                PostUserProcEvent(Look, 0, 0, 0, 0);
            }
        };
        its = std::move(call);
        PostUserProcEvent(Turn::Look, 0, 0, 0, 0);
    }

    StartTypes types;
    uint32_t refnum = 0;
    VirtualInstrument *program = nullptr, *shown = nullptr;
    Held<FPClientConnection> viewer;
    const RemoteFPObserver* own = nullptr;
    int toViewer = -1;  // for what the server itself would not send
};

// Record 0 is the number that ends the program when it is kStop. Record 1, which some tests read
// directly, is the text that the program writes.
int32_t ValueOf(const VirtualInstrument& vi) {
    return vi.FPData().GetDCORecord(0)->operate.GetInt32();
}

// Goes through the whole life of a viewed panel: it shows, is listed among the connections, is
// started with its run button, stopped by a value and closed. Values cross in both directions:
// kStop goes from the viewer's copy to the program, and "stopped" comes back from the program to
// the copy.
TEST_F(ViewedPanelsThreadTest, WhoSeesAPanelHereStopsItsLoopThere) {
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ("qxfpp0.vi", shown->Identity().GetName());
    EXPECT_EQ("loop.vi", NameForUsers(*shown)) << "in messages, and where the mouse is explained";
    EXPECT_TRUE(IsPanelOpen(*shown));
    const OpenTable table;
    const QXLocalValue connections(LazyInitTDRTableEntry(162));
    ASSERT_EQ(0, FPGetConnectionStatus(connections, false));
    ASSERT_EQ(1, connections.ArrayElementCount()) << "programs here see that it shows";
    std::string name;
    EXPECT_EQ(0, connections.Element(0).Element(0).GetString(&name));
    EXPECT_EQ("loop.vi", name);
    EXPECT_EQ(kControls, connections.Element(0).Element(4).GetInt32());
    // The server is made to announce the same panel with the same key once more. The viewer must
    // keep the VI that it has and not load another, hence the comparison with "shown".
    AllFPServerConnections()[0]->PostMessage(kFPDownloadVI, own->viKey, std::make_shared<FPName>("loop.vi"));
    AllFPServerConnections()[0]->Sync();
    EXPECT_EQ(shown, viewer->shown[0]->vi) << "one is enough";
    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() & kVIRuns; }));
    EXPECT_TRUE(PumpFor([&] { return shown->GetExecState() & kVIRuns; })) << "its panel says so";
    // The number travels as four bytes with the highest first, so kStop stands in the last one.
    const uint8_t stop[] = {0, 0, 0, kStop};
    // This is the data space of the viewer's copy. The program has its own, so it can stop only
    // when the value has crossed the line.
    DSHeader* const space = shown->Execution().DataBlock()->Header();
    EXPECT_EQ(0, SetControlFromBytes(space, 0, stop, sizeof stop, kRunningVersion));  // as a user does it
    const auto indicator = [this] {
        std::string text;
        EXPECT_EQ(0, shown->FPData().GetDCORecord(1)->operate.GetString(&text));
        return text;
    };
    EXPECT_TRUE(PumpFor([&] { return indicator() == "stopped"; }));
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));

    // The program's end notices that its viewer has gone, and then the lists of both kinds of
    // connections become empty. The program itself stays open, because the reference from the
    // constructor still holds it.
    viewer->Close();
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program); }));
    EXPECT_TRUE(PumpFor([&] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); }));
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
}

TEST_F(ViewedPanelsThreadTest, InstrumentsOfThereAreKnownHereWithoutAClick) {
    Show();
    LoadTestLibrary("libvisa.so");
    QxVariant attributes;
    const uint32_t instruments = TagListEntry::kVisaResource;
    EXPECT_EQ(0, attributes.SetAttribute("displayFilter", &instruments, GetUInt32TDR()));
    // The query names the viewer's application context and not the default one. This is what sends
    // the question to the other machine.
    const NameQuery query{viewer->GetAppContext(), "VISA", &attributes};
    const auto hasNames = [&query] {
        AutoLockedTagNames names(FindTagNames(query));
        return !ListNames(*names.Access()).empty();
    };
    // The request returns 0 at once, before there is an answer. The check after it runs without a
    // turn of the main loop in between, so the names can't have come yet, and PumpFor then waits
    // for them.
    EXPECT_EQ(0, RequestTagNames(query, NameProvider::kIfChanged));
    EXPECT_FALSE(hasNames()) << "the other machine is only being asked";
    EXPECT_TRUE(PumpFor(hasNames));
    CleanupTagSupport();
    VisaMgrShutdown();
}

// Whose page belongs to another client of the display.
TEST_F(ViewedPanelsThreadTest, APanelShowsInAPageOfABrowser) {
    Display* const browser = XOpenDisplay(nullptr);
    ASSERT_TRUE(browser);
    const Window page = XCreateSimpleWindow(browser, DefaultRootWindow(browser), 0, 0, 300, 200, 0, 0, 0);
    XSelectInput(browser, page, ExposureMask);
    XMapWindow(browser, page);
    // The display keeps no order between the requests of different clients. XSync makes sure that
    // the window exists before its number is used over the application's own connection.
    XSync(browser, 0);
    // Empties the queue of Expose events for the page and tells whether one of them was sent by a
    // client. XSendEvent sets send_event, while an Expose event that the display makes itself
    // leaves it 0, so ordinary redrawing doesn't count as a message.
    const auto isTold = [&] {  // since it was asked for the last time
        bool is = false;
        XSync(browser, 0);
        for (XEvent event; XCheckTypedWindowEvent(browser, page, Expose, &event);) is |= event.xexpose.send_event != 0;
        return is;
    };
    char server[] = "127.0.0.1";
    BrowserWindow window = {};
    window.window = reinterpret_cast<void*>(page);
    window.width = 300;
    window.height = 200;
    PluginInstance panel = {};
    panel.browserWindow = &window;
    std::strcpy(panel.viName, "loop.vi");
    panel.server = server;
    panel.port = PanelElsewhere::kUsualPort;
    panel.flags = kPluginMakesWindow | kPluginOwnsInstance | kPluginTakesControl;
    // The copy is taken before the first instance is used, so it has the same page and name but no
    // child window and no status of its own yet.
    PluginInstance other = panel;
    ASSERT_NO_FATAL_FAILURE(Connect([&] { EXPECT_EQ(55, FPCreateNewPluginClient(&panel)); }));
    FindShown();
    ASSERT_TRUE(shown);
    EXPECT_TRUE(PumpFor([&] { return panel.isPanelShown; }));
    EXPECT_TRUE(isTold());
    EXPECT_TRUE(FPIsVIInPluginWindow(*shown));
    EXPECT_FALSE(FPIsVIInPluginWindow(*program));
    EXPECT_EQ(panel.childWindow, WGetXWindow(HeapGetWindow(shown->GetFPHeap())));
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    // Asks over the browser's connection, as window numbers hold for the whole display. The panel
    // must be a child of the page and not a window of the desktop.
    ASSERT_TRUE(XQueryTree(browser, panel.childWindow, &root, &parent, &children, &count));
    XFree(children);
    EXPECT_EQ(page, parent);
    FPBrowserPluginDrawForPrinting(&panel);

    // Another page has a panel of its own, until its owner or the server closes that.
    const AppTexts texts;
    other.flags &= ~uint32_t{kPluginTakesControl};
    // The calls for this instance keep an order: 0 once before it is used, 1 after it has been
    // opened or its owner has closed it, and 3 at the very end, after which its error text is
    // null.
    NPThreadFunc(&other, 0);
    // Each call makes a new connection. "viewer" is then the client's end of the newest one, and
    // back() in the list of servers is its other end. The first panel keeps its own, older
    // connection, which is why its VI must differ from the one found here.
    const auto open = [&] {
        ASSERT_NO_FATAL_FAILURE(Connect([&] { EXPECT_EQ(55, FPCreateNewPluginClient(&other)); }));
        NPThreadFunc(&other, 1);
        EXPECT_TRUE(PumpFor([&] { return other.isPanelShown; }));
        EXPECT_NE(shown, viewer->shown[0]->vi);
    };
    open();
    FPCloseClientInstance(&other);
    NPThreadFunc(&other, 1);
    EXPECT_FALSE(other.isPanelShown || other.childWindow);
    EXPECT_TRUE(panel.isPanelShown);
    open();
    // The panel is closed by the server while the line stays up: the status becomes kPluginClosed
    // with error 66. Further down the whole connection closes, which gives error 1 and a text.
    // Closing by the owner, as above, just takes the window away.
    AllFPServerConnections().back()->PostMessage(kFPServerCloseInstrument, viewer->shown[0]->viKey);
    EXPECT_TRUE(PumpFor([&] { return other.status == kPluginClosed; }));
    EXPECT_EQ(66u, other.error) << "the page says so, and no window over it";
    other.error = 0;
    open();
    AllFPServerConnections().back()->Close();
    EXPECT_TRUE(PumpFor([&] { return other.status == kPluginClosed; }));
    EXPECT_EQ(1u, other.error);
    EXPECT_STREQ("server has closed.", other.errorText);
    FPCloseClientInstance(&other);
    NPThreadFunc(&other, 1);
    NPThreadFunc(&other, 3);
    EXPECT_EQ(nullptr, other.errorText);

    // A window that its program has opened goes without a message, too.
    const Held<VIRef> ref = OpenWaiting("dialog.vi");
    VirtualInstrument& dialog = *ref->VI();
    EXPECT_EQ(0, ExecBehaviorOf(dialog).RunVI(dialog, false));
    open();
    // Sent over the newest connection, so the viewer there has two panels: the one of the page at
    // index 0 and the dialog at index 1.
    EXPECT_EQ(0, FPServerSendDynamicVI(*AllFPServerConnections().back(), dialog));
    EXPECT_TRUE(PumpFor([&] { return viewer->shown.size() == 2 && viewer->shown[1]->state == FPClientVIRec::kOpen; }));
    FPCloseClientInstance(&other);
    NPThreadFunc(&other, 1);
    ServePanelsOfPrograms();
    Watch([](WindHandle message) {
        EXPECT_FALSE(message) << "the page says so itself";
        if (message) WSendCloseBox(message);
    });
    viewer->CloseNow(kErrConnectionClosed);
    // The turns are counted only once the list is empty, because && doesn't come to ++turns before
    // that. So more than ten questions pass after the end, in which a late message would be seen
    // by the watching function.
    EXPECT_TRUE(PumpFor([&, turns = 0]() mutable { return viewer->shown.empty() && ++turns > 10; }));
    Watch(nullptr);
    SetFrontPanelExec(nullptr);
    dialog.Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return dialog.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, VIRefRelease(ref->refnum));

    other.viName[0] = 0;
    EXPECT_EQ(1, FPCreateNewPluginClient(&other));
    EXPECT_EQ(1354u, other.error);
    EXPECT_EQ(uint32_t{kPluginClosed}, other.status);
    EXPECT_TRUE(isTold());

    // The display destroys the windows inside a window together with it. The panel's window thus
    // goes without the application having closed it, and this has to end the instance as a normal
    // close, with error 0.
    XDestroyWindow(browser, page);
    XSync(browser, 0);
    EXPECT_TRUE(PumpFor([&] { return panel.status == kPluginClosed; }));
    EXPECT_EQ(0u, panel.error);
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program); }));
    EXPECT_TRUE(PumpFor([&] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); }));

    panel.flags = kPluginOwnsInstance;  // the next one would take the page itself, which has gone before it comes
    panel.status = kPluginLoads;
    ASSERT_NO_FATAL_FAILURE(Connect([&] { EXPECT_EQ(55, FPCreateNewPluginClient(&panel)); }));
    // Both outcomes end the wait. If the panel did show, the next check would fail at once and not
    // after 20 seconds.
    EXPECT_TRUE(PumpFor([&] { return panel.status == kPluginClosed || panel.status == kPluginShows; }));
    EXPECT_EQ(uint32_t{kPluginClosed}, panel.status) << "it must not show on the desktop";
    EXPECT_TRUE(PumpFor([&] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); }));
    XCloseDisplay(browser);
}

// The program there opens a dialog by a reference, and waits for its user, who is here.
TEST_F(ViewedPanelsThreadTest, DialogsOfTheProgramCanBeAnsweredHere) {
    const AppTexts texts;
    ASSERT_NO_FATAL_FAILURE(Show());
    const Held<VIRef> ref = OpenWaiting("dialog.vi");
    // Calls a method of the dialog as the program would: 1080 brings its panel to the viewer and
    // 1061 takes it away again. Naming the program as the caller is what connects the dialog with
    // the viewers of that program's panel.
    const auto call = [&](uint32_t method) {
        CalledMethod opening(method, {{}});
        opening.program = program;
        return ref->owner->VIDoMethod(*ref, opening);
    };
    EXPECT_EQ(0, call(1080));
    EXPECT_TRUE(PumpFor([&] { return viewer->shown.size() == 2 && viewer->shown[1]->vi; }));
    const RemoteFPObserver* const ofDialog = FindRemoteFPObserver(*viewer->shown[1]->vi, *viewer);
    ASSERT_TRUE(ofDialog);
    EXPECT_TRUE(PumpFor([&] { return ofDialog->HasControl(); }));
    EXPECT_EQ("", ofDialog->alert.text) << "it would cover the buttons";
    EXPECT_TRUE(own->HasControl());
    EXPECT_EQ(0, call(1061));
    EXPECT_TRUE(PumpFor([&] { return viewer->shown.size() == 1; }));
    EXPECT_EQ(0, VIRefRelease(ref->refnum));
}

// Each reference to a reentrant VI has a clone of its own, which goes with the reference.
TEST_F(ViewedPanelsThreadTest, SoCanDialogsThatAreClones) {
    const AppTexts texts;
    ASSERT_NO_FATAL_FAILURE(Show());
    const Held<VIRef> master = OpenWaiting("dialog.vi");
    // The flag is set on the master before the references are made, so that each reference opened
    // for calls gets a clone as its target.
    master->VI()->flags |= viCallsRunInClones;
    // In the first round the reference goes at once, while the viewer may still be loading the
    // dialog. In the second it goes after the dialog has shown and been operated.
    for (const bool isBrief : {true, false}) {
        OpenRequest request;
        request.open = kOpenTrusted | kOpenForCalls;
        ASSERT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / "dialog.vi")), request));
        const VirtualInstrument* const clone = request.ref->TargetVI();
        ASSERT_TRUE(clone->IsClone());
        CalledMethod opening(1080, {{}});
        opening.program = program;
        EXPECT_EQ(0, request.ref->owner->VIDoMethod(*request.ref, opening));
        if (!isBrief) {
            ASSERT_TRUE(PumpFor([&] { return viewer->shown.size() == 2 && viewer->shown[1]->vi; }));
            const VirtualInstrument& dialog = *viewer->shown[1]->vi;
            EXPECT_TRUE(PumpFor([&] { return FindRemoteFPObserver(dialog, *viewer)->HasControl(); }));
            const uint8_t seven[] = {0, 0, 0, 7};
            EXPECT_EQ(0, SetControlFromBytes(dialog.Execution().DataBlock()->Header(), 0, seven, 4, kRunningVersion));
            // The 7 is written into the viewer's copy and must arrive at the clone, while the
            // master still has 0. This shows that the viewed panel belongs to the clone and not to
            // the VI that the file was opened as.
            EXPECT_TRUE(PumpFor([&] { return ValueOf(*clone) == 7; }));
            EXPECT_EQ(0, ValueOf(*master->VI()));
        }
        Watch([](WindHandle message) {
            EXPECT_FALSE(message) << "he expects it";
            if (message) WSendCloseBox(message);
        });
        EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
        // More than 50 questions pass in either round, even if the dialog has gone before, so that
        // a late message would be noticed. One panel must then be left, the program's own.
        EXPECT_TRUE(PumpFor([&, turns = 0]() mutable { return ++turns > 50 && viewer->shown.size() == 1; }));
        Watch(nullptr);
    }
    EXPECT_EQ(0, VIRefRelease(master->refnum));
}

// It closes before the answer whether he may operate it.
TEST_F(ViewedPanelsThreadTest, APanelThatShowsBrieflyLeavesNoMessage) {
    const AppTexts texts;
    ASSERT_NO_FATAL_FAILURE(Show());
    ServePanelsOfPrograms();
    const Held<VIRef> ref = OpenWaiting("wait.vi");
    VirtualInstrument& panel = *ref->VI();
    const Held<FPServerConnection> server = AllFPServerConnections()[0];
    int messages = 0;
    Watch([&messages](WindHandle message) {
        if (!message) return;
        messages++;
        WSendCloseBox(message);
    });
    // In the first round the panel closes before the viewer knows whether he gets control, and
    // nothing may be said. In the second the server's refusal, the pair (0, 0), is posted by hand
    // before the close, and a message has to appear. The count isn't reset, so the second round
    // expects one message in all; isRefused serves as the number 0 or 1.
    for (const bool isRefused : {false, true}) {
        EXPECT_TRUE(ShowDynamicPanelToViewer(panel, true, program));
        if (isRefused) {
            EXPECT_TRUE(PumpFor([&] { return viewer->shown.size() == 2 && viewer->shown[1]->vi; }));
            const uint32_t viKey = viewer->shown[1]->viKey;
            EXPECT_EQ(0, server->PostMessage(kFPServerReplyControllerPriv, viKey, std::make_shared<FPPair>(0, 0)));
        }
        EXPECT_TRUE(ShowDynamicPanelToViewer(panel, false, nullptr));
        EXPECT_TRUE(PumpFor([&] { return viewer->shown.size() == 1; }));
        EXPECT_TRUE(PumpFor([&, turns = 0]() mutable { return messages == isRefused || ++turns > 100; }));
        EXPECT_EQ(isRefused, messages) << "but who only looks is told";
    }
    Watch(nullptr);
    SetFrontPanelExec(nullptr);
    EXPECT_EQ(0, VIRefRelease(ref->refnum));
}

// Nobody waits for the answer any more.
TEST_F(ViewedPanelsThreadTest, AQuestionGoesWithItsPanelItsLineOrControl) {
    const AppTexts texts;
    constexpr uint16_t kPort = PanelElsewhere::kUsualPort;
    const std::function<void()> ways[] = {
        [&] { viewer->CloseNow(kErrConnectionClosed); },
        [] { FPCloseRemotePanel("loop.vi", "127.0.0.1", kPort); },
        [] { VSFPClientControlRightAction("loop.vi", "127.0.0.1", kPort, false); },
        [&] { TogglePanelControl(*program, true); },
    };
    // Four things end the wait for an answer: the line breaks, the panel is closed here, control
    // is given up here, or the program's machine takes it. The first question is sent with key 0
    // and so belongs to the connection; the others carry the key of the panel.
    for (const auto& way : ways) {
        const bool endsLine = &way == ways;
        ASSERT_NO_FATAL_FAILURE(Show());
        bool wasAsked = false;
        const uint32_t start = MilliSecs();
        // Called at each turn with the modal window in front, if there is one. When it first sees
        // the question it carries out the way under test, and once no modal window is left it
        // quits the main loop. After 10 seconds it reports a failure and closes the question,
        // because the RunMainLoop below has no limit of its own and would hold the test forever.
        Watch([&](WindHandle question) {
            const bool isLate = MilliSecs() - start > 10000;
            EXPECT_FALSE(isLate) << (question ? "it is still there" : "it didn't come");
            if (!question && (wasAsked || isLate)) return QuitMainLoop(1);
            if (question && isLate) WSendCloseBox(question);
            if (question && !std::exchange(wasAsked, true)) way();
        });
        auto question = std::make_shared<FPAlert>();
        question->text = "Enough?";
        question->defaultButton = 1;
        AllFPServerConnections()[0]->PostMessage(kFPServerTwoButtonAlert, endsLine ? 0 : own->viKey, question);
        RunMainLoop();
        Watch(nullptr);
        TogglePanelControl(*program, false);
        viewer->Close();
        EXPECT_TRUE(PumpFor([&] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); }));
    }
}

// Who was asked there may have gone home.
TEST_F(ViewedPanelsThreadTest, WhoTakesControlIsAskedInPlaceOfTheUserThere) {
    const AppTexts texts;
    ASSERT_EQ(0, GetDialogService()->Acquire());
    ASSERT_NO_FATAL_FAILURE(Show());
    constexpr uint16_t kPort = PanelElsewhere::kUsualPort;
    const auto ask = [](bool takes) { VSFPClientControlRightAction("loop.vi", "127.0.0.1", kPort, takes); };
    const uint8_t stop[] = {0, 0, 0, kStop};
    DSHeader* const header = program->Execution().DataBlock()->Header();
    // With kStop in its control before the run, the program needs nobody to end its loop. What it
    // still waits for is the answer to the question.
    EXPECT_EQ(0, SetControlFromBytes(header, 0, stop, sizeof stop, kRunningVersion));
    AskedQuestion question("More?");
    // gAsk is global and now holds the address of a local object, so it has to be null again
    // before the test ends.
    gAsk = std::bind_front(&AskedQuestion::Ask, &question);
    ask(false);
    EXPECT_TRUE(PumpFor([&] { return !IsControlledElsewhere(program); }));
    bool wasAsked = false, wasAskedHere = false;
    const uint32_t start = MilliSecs();
    // Works in steps, each done once thanks to std::exchange. The first question appears while the
    // viewer has no control, so he asks for it. As soon as the server counts an open request, the
    // window in front is taken for the question here, and Return answers it. When the program no
    // longer runs, the main loop is quit.
    Watch([&](WindHandle now) {
        if (now && !std::exchange(wasAsked, true)) return ask(true);
        if (now && MilliSecs() - start > 10000) return WSendCloseBox(now);  // nobody asks here
        if (!program->Execution().IsRunning()) return QuitMainLoop(1);
        // std::exchange stands last, so the step is marked as done only when there is a window and
        // the server has an open request. Before that the function just waits for another turn.
        if (!now || !AllFPServerConnections()[0]->requests.Count() || std::exchange(wasAskedHere, true)) return;
        SendKey(now, XK_Return);
    });
    ASSERT_EQ(0, program->Execution().Go());
    RunMainLoop();
    Watch(nullptr);
    EXPECT_TRUE(wasAskedHere);
    EXPECT_TRUE(question.isYes);
    gAsk = nullptr;
    GetDialogService()->Release();
}

// Who sits at the program's machine, and could read why, may have gone home.
TEST_F(ViewedPanelsThreadTest, ARunFromHereEndsAlthoughItsPanelCantBePrinted) {
    const AppTexts texts;
    ASSERT_NO_FATAL_FAILURE(Show());
    DSHeader* const header = program->Execution().DataBlock()->Header();
    header->viOptions[0] = kPrintsAtCompletion;
    // The command "false" does nothing but fail, so printing is sure to end with an error on any
    // such system. The setting is global, and "lpr" is put back at the end.
    const std::string command = "false", usual = "lpr";
    PrintConfig().command.SetValue(&command);
    const uint8_t stop[] = {0, 0, 0, kStop};
    EXPECT_EQ(0, SetControlFromBytes(header, 0, stop, sizeof stop, kRunningVersion));
    bool hasRun = false;
    Watch([&](WindHandle message) {
        EXPECT_FALSE(message);
        if (message) return WSendCloseBox(message);
        // At the first call hasRun is still false, so an idle program doesn't end the loop yet.
        // From the second call on, idle counts as the end of the run.
        if (std::exchange(hasRun, true) && program->GetExecState() == kVIIsIdle) QuitMainLoop(1);
    });
    ASSERT_EQ(0, program->Execution().Go());
    RunMainLoop();
    Watch(nullptr);
    PrintConfig().command.SetValue(&usual);
}

// Sets the end of the viewer's time to 0, which lies in the past, and sweeps at once, so that no
// test has to wait for a real time limit. The viewer's own machine hears of it only when the main
// loop turns again.
void EndTimeOfViewer(VirtualInstrument& program) {
    RemoteFPObserver* const viewer = GetFirstRemoteFPObserver(&program);
    ASSERT_TRUE(viewer);
    viewer->controlEnds = 0;
    FPControlTimeSweep();
}

// On both machines programs may have a say in who operates the panel.
TEST_F(ViewedPanelsThreadTest, ProgramsTakeAndReleaseControl) {
    const AppTexts texts;
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ("", own->alert.text) << "it would cover the panel";
    constexpr uint16_t kPort = PanelElsewhere::kUsualPort;
    // Control is known at two places, at the program and in the viewer's observer, and a message
    // lies between them. Waiting for both to agree keeps the next step from starting with news
    // still on its way.
    const auto hasControl = [&](bool has) {
        return PumpFor([&] { return IsControlledElsewhere(program) == has && own->HasControl() == has; });
    };
    const auto ask = [](bool takes) { return VSFPClientControlRightAction("loop.vi", "127.0.0.1", kPort, takes); };
    EXPECT_EQ(kErrBadArg, VSFPClientControlRightAction("other.vi", "127.0.0.1", kPort, true));
    for (const bool takes : {false, true}) {
        EXPECT_EQ(0, ask(takes));
        EXPECT_TRUE(hasControl(takes)) << takes;
        const std::vector<ViewerInfo> viewers = ListPanelViewers(*program);
        ASSERT_EQ(1u, viewers.size());
        EXPECT_EQ(takes, viewers[0].hasControl);
        EXPECT_EQ("viewer", viewers[0].address);
    }
    EXPECT_EQ(0, ask(false));
    EXPECT_TRUE(hasControl(false));
    EXPECT_FALSE(own->alert.isShown) << "now he wants to look at the panel";
    EXPECT_EQ(0, ask(true));
    EXPECT_EQ(0, ask(false));  // before the answer comes
    // The grant for the first request may arrive after control has been given back. For up to 100
    // turns the test looks for such a late grant, and in the end both ends must agree that the
    // viewer has none.
    EXPECT_TRUE(PumpFor([&, turns = 0]() mutable { return own->HasControl() || ++turns > 100; }));
    EXPECT_TRUE(hasControl(false));
    // While somebody at the program's machine holds control, a request is kept and not refused:
    // the state becomes kWaits. When he lets go of it, control passes on without a new request.
    TogglePanelControl(*program, true);
    EXPECT_TRUE(hasControl(false));
    EXPECT_EQ(0, ask(true));
    EXPECT_TRUE(PumpFor([&] { return own->GetState() == kWaits; }));
    TogglePanelControl(*program, false);
    EXPECT_TRUE(hasControl(true));
    EXPECT_EQ("You have control of this panel.", own->alert.text) << "he has waited, and may look elsewhere";
    // The server has taken control away, but the viewer still believes that he has it. His release
    // and his new request cross with that news. After a hundred turns the last wish counts, so he
    // must have control.
    EndTimeOfViewer(*program);
    EXPECT_EQ(0, ask(false));  // he doesn't know it yet
    EXPECT_EQ(0, ask(true));
    PumpFor([turns = 0]() mutable { return ++turns > 100; });
    EXPECT_TRUE(hasControl(true));
    // A viewer is found by his name or address together with his port. The wrong port gives
    // kErrBadArg and disconnects nobody.
    EXPECT_EQ(kErrBadArg, DisconnectPanelViewer(*program, "127.0.0.1", kPort + 1));
    EXPECT_EQ(0, DisconnectPanelViewer(*program, "viewer", kPort));
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program) && viewer->shown.empty(); }));
}

// Object 11 is the number on the panel. The viewer's panel is loaded from the program's, so the
// same number finds the control at either end; the part returned is the label with its digits.
Label* NumberOf(const VirtualInstrument& vi) {
    constexpr uint32_t kNumber = 11;
    auto* const control = static_cast<Grouper*>(HeapUIDToObj(vi.GetFPHeap(), kNumber));
    return static_cast<Label*>(FindPart(control, kNumberTextPart));
}
// Selects the whole text first, so that the digit replaces the "0" and isn't put beside it. The
// new text is then still being edited: HasNewText says so, and the tests depend on the value not
// having been taken over yet.
void Type(const VirtualInstrument& vi, char digit) {
    SelectTextRange(NumberOf(vi), 0, INT_MAX);
    WEvent key = {};
    key.what = weKey;
    key.input.virtualKey = vkAscii;
    key.input.character = static_cast<uint32_t>(digit);
    HandlePanelKey(key, vi.GetFPHeap());
    EXPECT_TRUE(HasNewText(vi.GetFPHeap()));
}

// Who doesn't see that it is on would switch it off. His panel's VI leaves memory all the same.
TEST_F(ViewedPanelsThreadTest, ThePanelOfAContinuousRunSaysSoAndCanBeClosed) {
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ(0, ExecBehaviorOf(*shown).RunVIContinuously(*shown));
    // The program must run, and the viewer's copy must know that the run is a continuous one. Only
    // with both can the close below show that the viewer's end treats such a run properly.
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() & kVIRuns && shown->Execution().GetFreeRun(); }));
    constexpr int32_t kClosePanel = 1042;
    gDebugSwitches.unattended = 1;  // he has control, and would be asked
    EXPECT_TRUE(RemoteItemChosen(shown->GetFPHeap(), kClosePanel));
    // The copy may have left memory by now, so its pointer goes to IsValidVI and isn't used
    // otherwise.
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(shown) && !VIHasRemoteClients(program); }));
    gDebugSwitches.unattended = 0;
    // The run goes on when its viewer has left. It needs the Abort() below, as the destructor
    // doesn't stop the program.
    EXPECT_TRUE(program->Execution().GetFreeRun());
    EXPECT_EQ(0, program->Execution().Abort());
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));
}

// A page in a browser may go while he types.
TEST_F(ViewedPanelsThreadTest, WhatTheUserHasTypedCountsWhenHisPanelIsClosed) {
    Show();
    ASSERT_TRUE(own);
    // When the panel closes, the 7 is only in the text and not yet the value. The close has to
    // take it over and send it before the two ends part; otherwise the program would keep its 0.
    Type(*shown, '7');
    EXPECT_EQ(0, FPCloseRemotePanel("loop.vi", "127.0.0.1", PanelElsewhere::kUsualPort));
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program); }));
    EXPECT_EQ(7, ValueOf(*program));
}

// Nobody sees the program any more. Its viewers refer to it until they have been told.
TEST_F(ViewedPanelsThreadTest, APanelThatClosesForItsViewersEndsItsProgram) {
    Show();
    Held<VIRef> ref = OpenWaiting("pump.vi");
    VirtualInstrument* const pump = ref->VI();
    const auto requester = Held<Requester>::Adopt(new Requester);
    EXPECT_EQ(55, FPOpenRemotePanel("pump.vi", "127.0.0.1", PanelElsewhere::kUsualPort, false, requester.get()));
    ASSERT_TRUE(PumpFor([&] { return requester->result == 0 && VIHasRemoteClients(pump); }));
    ASSERT_TRUE(OpenFrontPanel(pump, true));
    EXPECT_EQ(0, ExecBehaviorOf(*pump).RunVI(*pump, false));
    ASSERT_TRUE(pump->Execution().IsRunning());
    // The exchange empties ref and gives the refnum from the old value, so afterwards neither a
    // Held of this test nor the refnum keeps the VI. What still holds it are its run, its window
    // and its viewer, and the next two calls take away the viewer and the window.
    EXPECT_EQ(0, VIRefRelease(std::exchange(ref, {})->refnum));
    EXPECT_EQ(0, FPCloseRemoteInstrumentsOfVI(*pump));
    ClosePanelFromCloseBox(pump->GetFPHeap(), false);
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(pump); }));
}

// What he was typing is gone, for him and for the program.
TEST_F(ViewedPanelsThreadTest, WhoLosesControlSeesTheTrueValue) {
    Show();
    ASSERT_TRUE(own);
    // Three things must hold together: no control has the keyboard, the text reads "0" again, and
    // the value is 0. The text alone could look right while somebody was still typing in it.
    const auto showsTruth = [&](const VirtualInstrument& vi) {
        return !FocusOf(vi.GetFPHeap()) && StrOf(NumberOf(vi)->GetText()) == "0" && !ValueOf(vi);
    };
    Type(*shown, '7');
    TogglePanelControl(*program, true);
    // He has let go of a slide before he hears of it.
    const uint8_t late[] = {0, 0, 0, 9};
    // Control has been taken at the program, but the viewer hasn't heard of it, so the 9 still
    // gets into his copy. It must not reach the program, and the copy has to return to 0 without a
    // further step by the user.
    EXPECT_EQ(0, SetControlFromBytes(shown->Execution().DataBlock()->Header(), 0, late, sizeof late, kRunningVersion));
    EXPECT_EQ(9, ValueOf(*shown));
    EXPECT_TRUE(PumpFor([&] { return !own->HasControl() && showsTruth(*shown); }));
    EXPECT_EQ(0, ValueOf(*program));

    TogglePanelControl(*program, false);
    // The same in the other direction: a 3 is being typed at the program when the viewer gets
    // control, and it must be dropped there.
    Type(*program, '3');  // the user there
    EXPECT_EQ(0, VSFPClientControlRightAction("loop.vi", "127.0.0.1", PanelElsewhere::kUsualPort, true));
    EXPECT_TRUE(PumpFor([&] { return own->HasControl(); }));
    EXPECT_TRUE(showsTruth(*program));
}

// What he chose there would still count.
TEST_F(ViewedPanelsThreadTest, AMenuClosesWhenSomebodyElseGetsControl) {
    Show();
    ASSERT_TRUE(own);
    // Taking control and letting go of it leaves nobody with it, neither the viewer nor the
    // program's machine. The request made while the menu is open can therefore succeed.
    TogglePanelControl(*program, true);
    TogglePanelControl(*program, false);
    const AppTexts texts;
    ASSERT_TRUE(OpenFrontPanel(program, true));
    const uint32_t start = MilliSecs();
    bool hasAsked = false;
    // Goes on being called while the menu is open, since its posted events are handled there, too.
    // It makes the viewer ask for control once, which should close the menu. If the menu is still
    // open after 10 seconds, it reports that and closes it, so that the test can end.
    Watch([&](WindHandle) {
        if (!IsMenuTracked()) return;
        if (!std::exchange(hasAsked, true))
            VSFPClientControlRightAction("loop.vi", "127.0.0.1", PanelElsewhere::kUsualPort, true);
        if (MilliSecs() - start < 10000) return;
        ADD_FAILURE() << "it is still open";
        StopMenuTracking();
    });
    Type(*program, '3');
    // Posted as an event, because PanelWindowProc returns only when the menu has closed.
    // QuitMainLoop after it then ends the RunMainLoop below. It captures nothing and gets the
    // panel as a number, since that is what a posted event can carry.
    const auto click = [](uint64_t panel, uint64_t, uint64_t, uint64_t) {
        WEvent event = {};
        event.what = wePopupClick;
        event.window = HeapGetWindow(reinterpret_cast<ObjectHeap*>(panel));
        event.input.where = {12, 12};
        PanelWindowProc(&event, panel, nullptr);
        QuitMainLoop(1);
    };
    PostUserProcEvent(click, reinterpret_cast<uint64_t>(program->GetFPHeap()), 0, 0, 0);
    RunMainLoop();
    Watch(nullptr);
    EXPECT_TRUE(hasAsked);
    EXPECT_FALSE(FocusOf(program->GetFPHeap())) << "nor does he go on typing";
}

TEST_F(ViewedPanelsThreadTest, WhoOnlyWatchesAPanelCanScrollIt) {
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ(0, VSFPClientControlRightAction("loop.vi", "127.0.0.1", PanelElsewhere::kUsualPort, false));
    ObjectHeap* const heap = shown->GetFPHeap();
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(heap)->root);
    const Pane* const pane = Furnish(panel->GetPane());
    // A button far down, at 900, makes the contents of the panel longer, so that there is
    // something to scroll to.
    AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {900, 10, 920, 50});
    WEvent wheel = {};
    wheel.window = HeapGetWindow(heap);
    wheel.input.wheelDelta = -1;
    const int32_t before = pane->origin.v;
    const Point number = {12, 12}, beside = {5, 5};
    // The first place lies on the number: the wheel must neither change its value nor scroll, and
    // the second can be seen at the start of the next round, where the origin is compared again.
    // The second place lies beside it, and there the panel scrolls, which makes the origin
    // smaller.
    for (const Point where : {number, beside}) {
        EXPECT_EQ(before, pane->origin.v);
        wheel.input.where = where;
        for (const int32_t what : {weMouseMove, weMouseWheel, weMouseMove, weMouseWheel}) {
            wheel.what = what;
            PanelWindowProc(&wheel, reinterpret_cast<uint64_t>(heap), nullptr);
        }
        EXPECT_EQ(0, ValueOf(*shown));
    }
    EXPECT_GT(before, pane->origin.v);
}

TEST_F(ViewedPanelsThreadTest, ProgramsHearOfTheMouseFromWhoeverHasControl) {
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() & kVIRuns; }));
    constexpr uint32_t kNumber = 11;
    EventStructure events(program->Execution().DataBlock()->Header(), {{8, 0, kMouseWheelEvent, kOfVI, 0},
                                                                       {9, 0, kMouseMoveEvent, kOfVI, 0},
                                                                       {10, 0, kMouseEnterEvent, kOfControl, kNumber}});
    ASSERT_TRUE(OpenFrontPanel(program, true));
    for (const bool hasControl : {false, true}) {  // who sits there
        TogglePanelControl(*program, hasControl);
        // Sends an event to the program's window as if from whoever sits there, and returns the
        // cases of the event structure that it caused. TakeAndFinish gives them one after the
        // other, and a negative number when there is none left.
        const auto heard = [&](int32_t what, Point where) {
            WEvent event = {};
            event.what = what;
            event.window = HeapGetWindow(program->GetFPHeap());
            event.input.where = where;
            event.input.wheelDelta = -1;
            PanelWindowProc(&event, reinterpret_cast<uint64_t>(program->GetFPHeap()), nullptr);
            std::vector<int32_t> cases;
            for (int32_t one; (one = events.TakeAndFinish()) >= 0;) cases.push_back(one);
            return cases;
        };
        const Point number = {12, 12}, beside = {5, 5};
        // Without control there the list is empty, because the viewer operates the panel. With
        // control the wheel gives case 8, and a move onto the number gives two: 9 for the move on
        // the panel and 10 for entering the control.
        EXPECT_EQ(hasControl ? std::vector<int32_t>({8}) : std::vector<int32_t>(), heard(weMouseWheel, beside));
        EXPECT_EQ(hasControl ? std::vector<int32_t>({9, 10}) : std::vector<int32_t>(), heard(weMouseMove, number));
    }
    program->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return !(program->GetExecState() & kVIRuns); }));
}

// Else a machine that moves while the mouse is down might go on: control can end while one of a click's messages waits.
TEST_F(ViewedPanelsThreadTest, ReleasesDoNotWaitForASlowLine) {
    Show();
    ASSERT_TRUE(own);
    const auto post = [this](uint32_t type) {
        const auto event = std::make_shared<FPEvent>();
        event->event = type;
        EXPECT_EQ(0, viewer->PostMessage(kFPClientEventOccur, own->viKey, event));
        return viewer->CountMessages();
    };
    // The main loop doesn't turn between these calls, so no acknowledgement can be handled. Still,
    // none of the twenty releases is left in the queue, while a single move after them is.
    for (int i = 0; i < 20; i++) EXPECT_EQ(0u, post(kMouseUpEvent)) << i;
    EXPECT_EQ(1u, post(kMouseMoveEvent)) << "waits for an acknowledgement";
}

// He doesn't know yet that the program has disabled the control.
TEST_F(ViewedPanelsThreadTest, WhatTheProgramRefusesDoesNotStayOnThePanel) {
    constexpr uint32_t kNumber = 11;
    Show();
    ASSERT_TRUE(own);
    // Only the program's control is disabled. The main loop doesn't turn before the next step, so
    // the viewer's copy still takes the 7; the program refuses it, and the 0 that comes back
    // replaces it.
    HeapUIDToObj(program->GetFPHeap(), kNumber)->objFlags |= kObjDisabled;
    const uint8_t seven[] = {0, 0, 0, 7};
    EXPECT_EQ(0, SetControlFromBytes(shown->Execution().DataBlock()->Header(), 0, seven, 4, kRunningVersion));
    EXPECT_EQ(7, ValueOf(*shown));
    EXPECT_TRUE(PumpFor([&] { return ValueOf(*shown) == 0; }));
    EXPECT_EQ(0, ValueOf(*program));
}

// It was on its way when he changed the control, and his own value is the last that the program gets.
TEST_F(ViewedPanelsThreadTest, AnOlderValueOfTheProgramDoesNotReplaceTheUsers) {
    Show();
    ASSERT_TRUE(own);
    const auto set = [](const VirtualInstrument& vi, uint8_t value) {
        const uint8_t bytes[] = {0, 0, 0, value};
        EXPECT_EQ(0, SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, bytes, 4, kRunningVersion));
    };
    // Both ends write before any message is handled: the viewer 7 and the program 5. The 7 reaches
    // the program after its own 5 and stays there. The 5 reaches the viewer after he has chosen 7,
    // and must be ignored as older. Otherwise the two ends would go on with different values.
    for (const uint8_t chosen : {7, 8}) {
        set(*shown, chosen);
        set(*program, 5);
        EXPECT_TRUE(PumpFor([&] { return ValueOf(*program) == chosen; }));
        // After this a 5 that was on its way has had the chance to arrive, so that the next check
        // means something.
        EXPECT_EQ(0, viewer->Sync());
        EXPECT_EQ(chosen, ValueOf(*shown));
    }
    set(*program, 6);  // what the program writes afterwards counts
    EXPECT_TRUE(PumpFor([&] { return ValueOf(*shown) == 6; }));
}

// The program gets the defaults, too, and all who see it.
TEST_F(ViewedPanelsThreadTest, ThePanelsValuesAreResetThere) {
    constexpr uint32_t kResetValues = 743;
    Show();
    ASSERT_TRUE(own);
    QXLocalValue text(GetStringTDR());
    EXPECT_EQ(0, text.SetString("result"));
    DSHeader* const space = program->Execution().DataBlock()->Header();
    EXPECT_EQ(0, WriteDCOTransferData(space, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    const auto result = [](const VirtualInstrument& vi) {
        std::string its;
        EXPECT_EQ(0, vi.FPData().GetDCORecord(1)->operate.GetString(&its));
        return its;
    };
    EXPECT_TRUE(PumpFor([&] { return result(*shown) == "result"; }));
    // At this moment the 7 is just typed text, and the reset must remove it as well.
    Type(*shown, '7');
    WEvent chosen = {};
    chosen.what = weMenuSelect;
    MenuEventOf(chosen).command = kResetValues;
    EXPECT_EQ(1, HandleMenuSelection(chosen, shown->GetFPHeap()));
    // The command is chosen on the viewer's panel, but the values are looked at on both. The
    // program has to get its defaults, 0 and an empty text, and the copy has to follow.
    for (const VirtualInstrument* const one : {program, shown})
        EXPECT_TRUE(PumpFor([&] { return !ValueOf(*one) && result(*one).empty(); })) << ValueOf(*one) << result(*one);
}

// All windows would wait, too.
TEST_F(ViewedPanelsThreadTest, WhoClosesAPanelWaitsBrieflyForTheNameOfItsServer) {
    int server = -1;
    std::thread other([&] {  // in a network of its own
        server = BeSilentNameServer(folder, "timeout:5 attempts:1");
        if (server < 0) return;
        EXPECT_EQ(56, FPCloseRemotePanel("loop.vi", "instrument.example", 80));
        close(server);
    });
    // After the join "server" can be read without a lock. It is negative when the silent name
    // server could not be set up, and then nothing was tested.
    other.join();
    if (server < 0) GTEST_SKIP() << "only root can have one";
}

TEST_F(ViewedPanelsThreadTest, PanelsThatNobodyWaitsForAreNotKeptThere) {
    Show();
    ASSERT_TRUE(own);
    const Held<VIRef> ref = OpenWaiting("second.vi");
    const auto requester = Held<Requester>::Adopt(new Requester);
    const uint16_t port = PanelElsewhere::kUsualPort;
    EXPECT_EQ(55, FPOpenRemotePanel("second.vi", "127.0.0.1", port, false, requester.get()));
    // The panel is given up before the main loop has turned, so it can't have arrived yet. The
    // requester gets 66 during this call; nothing is waited for.
    EXPECT_EQ(0, FPCloseRemotePanel("second.vi", "127.0.0.1", port));
    EXPECT_EQ(66, requester->result);
    const Held<FPServerConnection> server = AllFPServerConnections()[0];
    // Messages have to go back and forth: the viewer's withdrawal to the server, the server's part
    // back, and what the viewer says to that. Afterwards the server has just the first panel on
    // its list.
    EXPECT_EQ(0, viewer->Sync());
    EXPECT_EQ(0, server->Sync());
    EXPECT_EQ(0, viewer->Sync());
    EXPECT_EQ(1u, server->servedVIs.size());
    EXPECT_EQ(shown, viewer->shown[0]->vi) << "the other one stays";

    // A name with a path of a project leads to the same VI, so the request succeeds without a
    // second copy. The requester still holds 66 from before, so waiting for 0 can't be satisfied
    // by the old answer.
    EXPECT_EQ(55, FPOpenRemotePanel("Project/Target/loop.vi", "127.0.0.1", port, false, requester.get()));
    EXPECT_TRUE(PumpFor([&] { return requester->result == 0; }));
    EXPECT_EQ(1u, viewer->shown.size()) << "that is the same one";
    EXPECT_EQ(0, VIRefRelease(ref->refnum));
}

TEST_F(ViewedPanelsThreadTest, PanelsWhoseValuesAreLoggedShowToo) {
    Show();
    PathRef log(PathRef::kRelative);
    log.Append("runs.log");
    // The first call has no buffer and gives the size, and the second one fills the text of that
    // size.
    std::string flat(size_t(FFlattenPath(&log, nullptr)), '\0');
    FFlattenPath(&log, reinterpret_cast<uint8_t*>(flat.data()));
    const Held<VIRef> ref = OpenWaiting("pump.vi", {.blocks = {{FourCC("DLLP"), flat}}});
    const auto requester = Held<Requester>::Adopt(new Requester);
    EXPECT_EQ(55, FPOpenRemotePanel("pump.vi", "127.0.0.1", PanelElsewhere::kUsualPort, false, requester.get()));
    EXPECT_TRUE(PumpFor([&] { return requester->result >= 0; }));
    ASSERT_EQ(0, requester->result);
    VirtualInstrument* const pump = viewer->shown.back()->vi;
    // The copy is marked as logging at its completion. The check must accept it nevertheless,
    // because the log belongs to the program's machine.
    pump->SetInstrState(pump->GetInstrState() | viLogsAtCompletion);
    EXPECT_EQ(0, CheckHierarchyLogPaths(*pump, false)) << "who starts it here needs no log";
    EXPECT_EQ(0, VIRefRelease(ref->refnum));
}

TEST_F(ViewedPanelsThreadTest, SubPanelsOfRunningProgramsShowThem) {
    const std::unique_ptr<VirtualInstrument> around(CreateVI(kStandardVI, {}, nullptr));
    SetPurgeability(*around, false);  // this test has it
    const Rect place = {10, 10, 90, 160};
    auto* const subPanel = AddToPane<StdSubPanel>(MakeFullPanel(*around)->GetPane(), kSubPanelClass, place);
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, place);
    ASSERT_TRUE(OpenFrontPanel(around.get(), true));

    QXLocalValue name(GetStringTDR()), server(GetStringTDR());
    EXPECT_EQ(0, name.SetString("loop.vi"));
    EXPECT_EQ(0, server.SetString("127.0.0.1"));
    int32_t port = PanelElsewhere::kUsualPort;
    PropEntry parameters[4];
    const QXDataPtr values[] = {name, {GetInt32TDR(), &port}, server};
    // The name, the port and the server go into entries 1 to 3. Entry 0 stays empty but is
    // counted, hence the count of 4.
    for (int i = 0; i < 3; i++) parameters[i + 1].type = values[i].type, parameters[i + 1].data = values[i].data;
    AsyncRef* pending = nullptr;
    // Can be called repeatedly with the same arguments. It gives 1319 while the VI around is idle,
    // 55 with the request in "pending" when the panel is still to come, and 0 when the panel is
    // there already.
    const auto insert = [&] {
        MethodRequest request;
        request.parameters = parameters;
        request.count = 4;
        request.pending = &pending;
        MethodCall call;
        call.request = &request;
        subPanel->InsertFromElsewhereMethod(call);
        return call.error;
    };
    EXPECT_EQ(1319, insert()) << "its program is idle";
    around->SetExecState(kVIRuns);
    ASSERT_NO_FATAL_FAILURE(Connect([&] { EXPECT_EQ(55, insert()); }));
    ASSERT_TRUE(pending);
    const auto request = Held<AsyncRef>::Adopt(pending);
    MgErr result = -1;
    request->userData = &result;
    // Copies the error of the ended request to "result", whose address is in userData. It starts
    // at -1, so 0 or more means that the callback has run. The variable has to live as long as the
    // request can end.
    request->callback = [](AsyncRef* ended, void* answer) { *static_cast<MgErr*>(answer) = ended->error; };
    ASSERT_TRUE(PumpFor([&] { return result >= 0; }));
    ASSERT_EQ(0, result);
    ASSERT_NO_FATAL_FAILURE(FindShown());
    EXPECT_EQ(shown, SubPanelGetVI(subPanel));
    // The panel has no window of its own here: both heaps give the window of the VI around it.
    EXPECT_EQ(HeapGetWindow(around->GetFPHeap()), HeapGetWindow(shown->GetFPHeap()));
    EXPECT_EQ(0, insert()) << "it is there already";

    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return shown->GetExecState() & kVIRuns; }));
    // When the VI around becomes idle, its subpanel is emptied, and the program loses its viewer
    // but runs on. For the second half the state is set to kVIRuns again, as insert() would
    // otherwise give 1319.
    around->Execution().SetVIIdle();
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program); })) << "it went with the program around it";
    EXPECT_TRUE(program->GetExecState() & kVIRuns) << "and goes on there";
    program->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(nullptr, SubPanelGetVI(subPanel));
    EXPECT_TRUE(viewer->shown.empty());

    viewer->Close();
    const auto isClosed = [] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); };
    EXPECT_TRUE(PumpFor(isClosed));
    around->SetExecState(kVIRuns);
    ASSERT_NO_FATAL_FAILURE(Connect([&] { EXPECT_EQ(55, insert()); }));
    const auto again = Held<AsyncRef>::Adopt(pending);
    EXPECT_TRUE(PumpFor([&] { return SubPanelGetVI(subPanel) != nullptr; }));
    viewer->Close();
    EXPECT_TRUE(PumpFor([&] { return !SubPanelGetVI(subPanel); })) << "and with the line";
    EXPECT_TRUE(PumpFor(isClosed));
}

TEST_F(ViewedPanelsThreadTest, WhatSubPanelsThereShowIsHereToo) {
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return shown->GetExecState() & kVIRuns; }));
    const Rect place = {10, 10, 90, 160};
    StdSubPanel* subPanels[2];
    // The copy was loaded before there was a subpanel, so one is added by hand at both ends, at
    // index 0 for the program and at index 1 for the viewer. Their uids must be equal, since that
    // is how an object at one end is matched with its counterpart at the other.
    for (VirtualInstrument* const vi : {program, shown}) {  // as if they had been saved with one
        auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
        auto* const made = AddToPane<StdSubPanel>(panel->GetPane(), kSubPanelClass, place);
        AddPart<Cosmetic>(made, kCosmeticClass, kContentPart, place);
        subPanels[vi == shown] = made;
    }
    ASSERT_EQ(subPanels[0]->uid, subPanels[1]->uid);
    const Held<VIRef> ref = OpenWaiting("inner.vi");
    VirtualInstrument* const inner = ref->VI();
    // Inserted only at the program; the viewer's subpanel gets its VI through the message that
    // follows.
    ASSERT_EQ(0, subPanels[0]->Insert(*inner));
    EXPECT_EQ(0, FPServerSendSubPanelVIs(*AllFPServerConnections()[0], *program));
    EXPECT_TRUE(PumpFor([&] { return SubPanelGetVI(subPanels[1]) != nullptr; }));
    VirtualInstrument* const there = SubPanelGetVI(subPanels[1]);
    ASSERT_TRUE(there);
    EXPECT_TRUE(PumpFor([&] { return IsControlledElsewhere(inner); })) << "who operates the one operates the other";
    const uint8_t number[] = {0, 0, 0, 7};
    DSHeader* const space = there->Execution().DataBlock()->Header();
    EXPECT_EQ(0, SetControlFromBytes(space, 0, number, sizeof number, kRunningVersion));
    EXPECT_TRUE(PumpFor([&] { return inner->FPData().GetDCORecord(0)->operate.GetInt32() == 7; }));

    // Emptying the subpanel here ends the viewing of the inner panel, and that one alone: the
    // panel around it is still on the viewer's list, and the program's subpanel keeps its VI until
    // it is removed there.
    subPanels[1]->Remove();
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(inner); }));
    EXPECT_EQ(1u, viewer->shown.size());
    subPanels[0]->Remove();
    program->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, VIRefRelease(ref->refnum));
}

TEST_F(ViewedPanelsThreadTest, WebPagesGetPictures) {
    // They are static because SnapshotAcquire takes addresses, and the lambda uses them without
    // capturing anything.
    static constexpr uint32_t kPNG = 1, kJPEG = 2, kWhole = 1, kNoDepth = 12, kTooGood = 1000;
    const auto get = [](const char* name, const uint32_t& format, const uint32_t* depth = nullptr) {
        return SnapshotAcquire(name, &format, depth, &kTooGood, nullptr, &kWhole, 0);
    };
    const auto bytes = [](void* snapshot) {
        const void* data = nullptr;
        const uint32_t size = SnapshotGetData(snapshot, &data);
        return std::string(static_cast<const char*>(data), size);
    };
    void* const first = get("loop.vi", kPNG);
    ASSERT_TRUE(first);
    EXPECT_EQ(
        "\x89"
        "PNG",
        bytes(first).substr(0, 4));
    std::atomic<void*> others[4] = {};
    std::vector<std::thread> askers;  // the UI thread makes them while it works
    for (std::atomic<void*>& one : others) askers.emplace_back([&] { one = get("loop.vi", kJPEG); });
    // The pictures are made by the main thread, so it has to turn its loop while the four threads
    // wait. Joining them first would never end, as each would wait for a thread that waits for it.
    EXPECT_TRUE(PumpFor([&] {
        return std::all_of(std::begin(others), std::end(others),
                           [](const std::atomic<void*>& one) { return one.load() != nullptr; });
    }));
    for (std::thread& one : askers) one.join();
    for (void* const one : others) EXPECT_EQ(others[0].load(), one);
    EXPECT_EQ("\xFF\xD8", bytes(others[0]).substr(0, 2));
    // Asking again for the same format gives the same snapshot, as it did for the four threads.
    // Each successful call still needs a SnapshotRelease of its own, which is why "first" and
    // "again" are both released at the end.
    void* const again = get("loop.vi", kPNG);
    EXPECT_EQ(first, again);
    for (const uint32_t depth : {16u, 32u}) {
        void* const deep = get("loop.vi", kPNG, &depth);
        EXPECT_EQ(bytes(first), bytes(deep)) << "as with 24";
        SnapshotRelease(deep);
    }

    WebServerSettings settings;
    // The first entry lets everything be seen and the second takes this VI away again. Its picture
    // exists already, yet it must not be given out, and a path in front of the name doesn't help.
    settings.viTexts = {"+*", "-" + (folder / "loop.vi")};
    SetWebServerSettings(settings);
    EXPECT_EQ(nullptr, get("loop.vi", kPNG)) << "nobody may see it any more";
    EXPECT_EQ(nullptr, get("a/b/loop.vi", kPNG));
    settings.viTexts = {"+*"};
    // With a limit of -1 even a new picture is too old, so the last call has to make another.
    // "first" has not been released by then, so the new one can't have the same address by chance.
    settings.snapshotTimeoutMs = -1;
    SetWebServerSettings(settings);
    EXPECT_EQ(nullptr, get("other.vi", kPNG));
    EXPECT_EQ(nullptr, get(std::string(256, 'x').c_str(), kPNG));
    EXPECT_EQ(nullptr, get("loop.vi", kPNG, &kNoDepth));
    void* const fresh = get("loop.vi", kPNG);
    EXPECT_NE(first, fresh) << "that one is too old";
    for (void* const one : others) SnapshotRelease(one);
    SnapshotRelease(again);
    SnapshotRelease(first);
    SnapshotRelease(fresh);
}

// Programs hear of what their user does here, may refuse it, and change his panel.
TEST_F(ViewedPanelsThreadTest, ProgramsThereKnowTheirUserHere) {
    constexpr uint32_t kNumber = 11, kVisible = 0x6332000;
    OpenTable table;
    Show();
    ASSERT_TRUE(own);
    BasicObject* const control = HeapUIDToObj(shown->GetFPHeap(), kNumber);
    ASSERT_TRUE(control);
    EventStructure events(program->Execution().DataBlock()->Header(),
                          {{6, kLocksPanel, kValueChangeEvent, kOfControl, kNumber},
                           {7, kLocksPanel, kMouseDownQuestion, kOfControl, kNumber}});
    // The events are registered at the program, but the source is the viewer's panel. The wait
    // below ends when the registration has crossed the line; before that the viewer would raise
    // nothing for the program.
    const EventSource source{shown->GetFPHeap(), kNumber, kOfControl};
    EXPECT_TRUE(PumpFor([&] { return IsEventRegistered(source, kMouseDownQuestion); }));
    int32_t taken = -1;
    const auto take = [&] { return (taken = events.Take()) >= 0; };

    const uint8_t value[] = {0, 0, 0, 5};
    EXPECT_EQ(0, SetControlFromBytes(shown->Execution().DataBlock()->Header(), 0, value, 4, kRunningVersion));
    const int32_t before = 0, now = 5;
    EXPECT_TRUE(RaiseEvent<ValueChangedD>(source, kValueChangeEvent, &before, &now, GetInt32TDR()));
    ASSERT_TRUE(PumpFor(take));
    EXPECT_EQ(6, taken);
    EXPECT_EQ(5, *static_cast<const int32_t*>(events.Event<ValueChangedD>().newValue));
    EXPECT_TRUE(IsPanelLocked(shown->GetFPHeap()));
    events.Done();
    // The second event is raised directly after the first was finished, while the news of that is
    // still on its way. When it arrives, it must unlock the panel for the first event only, so the
    // panel stays locked until the second is done.
    EXPECT_TRUE(RaiseEvent<ValueChangedD>(source, kValueChangeEvent, &before, &now, GetInt32TDR()));
    ASSERT_TRUE(PumpFor(take));
    EXPECT_EQ(0, own->connection.Sync());
    EXPECT_TRUE(IsPanelLocked(shown->GetFPHeap())) << "he was unlocked for the first event only";
    events.Done();
    const auto isFree = [&] { return !IsPanelLocked(shown->GetFPHeap()); };
    EXPECT_TRUE(PumpFor(isFree));

    // Adds the vertical position to a counter when the click is carried out, so the sum tells both
    // how often and where: 0 means not at all, 3 the original place, 30 the place that the program
    // has written, and 60 two clicks.
    struct Click final : HeldWindowEvent {
        Click(const WEvent& click, ObjectHeap* panel, int* itsCount) : HeldWindowEvent(panel, click), count(itsCount) {}
        void CarryOut(EventD& answer) override { *count += static_cast<MouseEventD&>(answer).where.v; }
        int* const count;
    };
    int count = 0;
    WEvent click = {};
    click.what = wePostFilterMouseDown;
    click.window = HeapGetWindow(shown->GetFPHeap());
    click.input.where = {-1, -1};
    const auto hold = [&] { return std::make_unique<Click>(click, shown->GetFPHeap(), &count); };
    SetEventQueueFilter([](const WEvent&, uint32_t mask) { return mask & 0x8000 && WIsTracking(); });
    // The count stays 0 in both rounds, for different reasons. The first click is discarded by the
    // program. The second is allowed, but a button is being held when the answer comes, and the
    // filter keeps the click back. Once the filter is gone, it is carried out.
    for (const bool discards : {true, false}) {
        EXPECT_TRUE(RaiseQuestion<MouseEventD>(source, kMouseDownQuestion, hold, Point{3, 4}, 1u, 0u));
        ASSERT_TRUE(PumpFor(take));
        EXPECT_EQ(7, taken);
        EXPECT_TRUE(IsPanelLocked(shown->GetFPHeap())) << "what he does now must come after the click";
        events.Event<MouseEventD>().where.v = 30;
        WStartTracking(click.window, false);  // he holds a button meanwhile
        events.Done(discards);
        EXPECT_TRUE(PumpFor(isFree));
        EXPECT_EQ(0, own->connection.Sync());
        EXPECT_EQ(0, count);
        WEndTrack();
    }
    SetEventQueueFilter(nullptr);
    EXPECT_TRUE(PumpFor([&] { return count != 0; }));
    EXPECT_EQ(30, count) << "as the program has changed it";

    uint32_t controlRef = 0;
    ASSERT_EQ(0, GetObjRefnum(HeapUIDToObj(program->GetFPHeap(), kNumber), 0, -1, 0, nullptr, &controlRef));
    uint8_t isVisible = 0;
    PropEntry entry;
    entry.id = kVisible;
    entry.flags = 0;
    entry.type = GetBooleanTDR();
    entry.data = &isVisible;
    VectorRequest request;
    request.options = kLocalRequest;
    request.entries = &entry;
    request.count = 1;
    const Held<QXObjRef> ref = ResolveQXObjRef(controlRef);
    // The property is set at the program through a reference to its own control, as a diagram
    // there would do it. The check looks at the viewer's control with the same uid.
    EXPECT_EQ(0, ref->owner->ObjAttrVector(*ref, request));
    EXPECT_TRUE(PumpFor([&] { return control->IsHidden(); }));
    ReleaseServerRef(controlRef);

    EXPECT_TRUE(RaiseQuestion<MouseEventD>(source, kMouseDownQuestion, hold, Point{3, 4}, 1u, 0u));
    // The question raised above is never taken here, so the panel is still locked. Giving up
    // control has to unlock it within this call, which is why the next check doesn't wait with
    // PumpFor.
    FPClientReleasePanelControl(*FindRemoteFPObserver(*shown, *viewer), *shown);
    EXPECT_TRUE(isFree()) << "the program may never answer who has no control any more";
    EXPECT_FALSE(IsEventRegistered(source, kMouseDownQuestion)) << "nor is it asked any more";
}

TEST_F(ViewedPanelsThreadTest, WhoHasGivenUpControlCanCloseThePanelAtOnce) {
    const OpenTable table;
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return shown->GetExecState() & kVIRuns; }));
    const EventStructure events(program->Execution().DataBlock()->Header(), {{6, 0, kPanelCloseQuestion, kOfVI, 0}});
    const EventSource panel{shown->GetFPHeap(), 0, kOfVI};
    // Once the question is registered, a click in the close box would first be put to the program.
    // This test never takes an event, so if the question were still asked after control was given
    // up, the panel would stay open.
    EXPECT_TRUE(PumpFor([&] { return IsEventRegistered(panel, kPanelCloseQuestion); }));
    FPClientReleasePanelControl(*FindViewerHere(*shown), *shown);
    PostEventToQueue({weCloseBox, 0, HeapGetWindow(shown->GetFPHeap()), 0, 0, {}}, false);
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(shown); })) << "its program can't answer any more";
    program->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));
}

// Each machine has references of its own to the controls of a panel.
TEST_F(ViewedPanelsThreadTest, ProgramsThereSeeWhichControlHasTheKeysHere) {
    constexpr uint32_t kNumber = 11, kText = 21;
    const OpenTable table;
    Show();
    ASSERT_TRUE(own);
    EventStructure events(program->Execution().DataBlock()->Header(),
                          {{6, 0, kKeyDownQuestion, kOfVI, 0}, {7, 0, kUserShortcutMenuSelectionEvent, kOfVI, 0}});
    const EventSource panel{shown->GetFPHeap(), 0, kOfVI};
    EXPECT_TRUE(PumpFor([&] { return IsEventRegistered(panel, kUserShortcutMenuSelectionEvent); }));
    int32_t taken = -1;
    const auto take = [&] { return (taken = events.Take()) >= 0; };

    // Stores the focus that comes back with the program's answer, which is already a reference of
    // the viewer's machine.
    struct Key final : FilterEventData {
        explicit Key(uint32_t* itsFocus) : focus(itsFocus) {}
        void CarryOut(EventD& answer) override { *focus = static_cast<KeyEventD&>(answer).focus; }
        uint32_t* const focus;
    };
    const auto refOf = [](VirtualInstrument* vi, uint32_t uid) { return uid ? RefOfPanelObject(vi, uid) : 0; };
    // For {11, 21} the viewer sends his reference to object 11, and the program finds its own
    // reference to 11 in the event. It writes its own reference to 21, and the viewer gets back
    // his to 21. 0 means that no control has the keys and passes through unchanged.
    const struct {
        uint32_t before, after;  // the program gives the key to another control
    } cases[] = {{kNumber, kNumber}, {kNumber, kText}, {kNumber, 0}, {0, kText}, {0, 0}};
    for (const auto& [before, after] : cases) {
        // 1 marks that no answer has come yet. 0 can't do that, as it is one of the expected
        // answers.
        uint32_t focus = 1;
        EXPECT_TRUE(RaiseQuestion<KeyDownD>(
            panel, kKeyDownQuestion, [&] { return std::make_unique<Key>(&focus); }, InputEvent{},
            refOf(shown, before)));
        ASSERT_TRUE(PumpFor(take));
        ASSERT_EQ(6, taken);
        EXPECT_EQ(refOf(program, before), events.Event<KeyDownD>().focus);
        events.Event<KeyDownD>().focus = refOf(program, after);
        events.Done();
        EXPECT_TRUE(PumpFor([&] { return focus != 1; }));
        EXPECT_EQ(refOf(shown, after), focus) << before << " to " << after;
    }

    EXPECT_TRUE(RaiseEvent<PopUpSelectedD>(panel, kUserShortcutMenuSelectionEvent, 0u, EventText("a", 1),
                                           EventText("a", 1), Point{3, 4}, refOf(shown, kNumber)));
    ASSERT_TRUE(PumpFor(take));
    EXPECT_EQ(refOf(program, kNumber), events.Event<PopUpSelectedD>().object) << "whose menu it was";
    events.Done();
}

TEST_F(ViewedPanelsThreadTest, ChartsAreClearedOnBothPanels) {
    Show();
    ASSERT_TRUE(own);
    const OpenTable table;
    StdGraph* charts[2];
    Scale* scales[2];
    // Index 0 is the viewer's chart and index 1 the program's. Both panels get the same objects in
    // the same order, as they would if they came from one saved file.
    for (int32_t i = 0; i < 2; i++) {
        ObjectHeap* const heap = (i ? program : shown)->GetFPHeap();
        auto* const panel = static_cast<SuperCluster*>(HeapExtension(heap)->root);
        charts[i] = AddControl<StdGraph>(panel, kGraphClass, GetFloat64TDR(), {10, 10, 90, 190});
        charts[i]->graphType = kStripChart;
        ASSERT_EQ(0, EnsureGraphData(charts[i]));
        scales[i] = AddPart<Scale>(charts[i], kScaleClass, kXScalePart, {70, 10, 90, 190});
    }
    // Clears first the viewer's chart and then the program's, and expects the effect at both ends.
    // The maximum of 140 falls to 100 when a chart is cleared. The scales are set again in each
    // round, so the second can't pass on what the first has left.
    for (StdGraph* const chart : charts) {  // by a user here, and by the program there
        for (Scale* const scale : scales) {
            scale->map.minimum = 40;
            scale->map.maximum = 140;
        }
        EXPECT_EQ(0, ClearChart(chart));
        EXPECT_TRUE(PumpFor([&] { return scales[0]->map.maximum == 100 && scales[1]->map.maximum == 100; }));
    }
}

TEST_F(ViewedPanelsThreadTest, AButtonHeldHereIsHeldThere) {
    Show();
    ASSERT_TRUE(own);
    StdBool* buttons[2];
    for (int32_t i = 0; i < 2; i++) {
        auto* const panel = static_cast<SuperCluster*>(HeapExtension((i ? program : shown)->GetFPHeap())->root);
        buttons[i] = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {10, 10, 30, 50});
    }
    // The button held at one end is found at the other by its uid, so the two must have got the
    // same one.
    ASSERT_EQ(buttons[0]->uid, buttons[1]->uid);
    for (const bool isDown : {true, false}) {
        SetTrackedObj(isDown ? buttons[0] : nullptr);
        EXPECT_TRUE(PumpFor([&] { return IsBoolTracked(buttons[1]) == isDown; })) << isDown;
    }
}

TEST_F(ViewedPanelsThreadTest, MenusChangeAndAreChosenFromHere) {
    OpenTable table;
    InitRunTimeMenus();
    Show();
    ASSERT_TRUE(own);
    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() & kVIRuns; }));
    EventStructure events(program->Execution().DataBlock()->Header(), {{8, 0, kUserMenuSelectionEvent, kOfVI, 0}});
    // Changes the program's menu and passes the same change on to its viewers; neither call alone
    // would do both. It takes its own copy of the change, so "insertion" can be used again later.
    const auto change = [this](MenuChange what, const std::string& items) {
        what.items = items;
        ApplyMenuChange(*program, what);
        TellViewersOfMenu(*program, what);
    };
    // Looks in the viewer's menu and gives the item's position, or 0 when the tag isn't there. If
    // no submenu was found as the owner, the bar is put in. As that happens only when the owner is
    // null, callers reset "menu" before they search again.
    const auto find = [this](const char* tag, BaseMenu** owner) {
        uint8_t text[256];
        CToPStr(tag, text);
        BaseMenu* const bar = GetVIRunTimeMenu(shown);
        const int32_t position = bar ? MenuFindItemByTag(bar, text, true, owner) : 0;
        if (!*owner) *owner = bar;
        return position;
    };
    BaseMenu* menu = nullptr;
    MenuChange insertion{MenuChange::kInsertion, kAfterMenuTag};
    insertion.count = 2;
    // After two zero bytes come two items, each with its text and its tag, and a length before
    // each: "More" with m and "Less" with l. That makes 2 + 5 + 2 + 5 + 2 = 16 bytes. The size
    // must be given, because the string would otherwise end at the first zero.
    change(insertion, std::string("\0\0\4More\1m\4Less\1l", 16));
    EXPECT_TRUE(PumpFor([&] { return menu = nullptr, find("l", &menu) != 0; }));
    EXPECT_TRUE(HandleRunTimeMenuSelection(shown, menu, find("l", &menu), false));
    int32_t taken = -1;
    EXPECT_TRUE(PumpFor([&] { return (taken = events.Take()) >= 0; }));
    ASSERT_EQ(8, taken);
    EXPECT_EQ("l", TextOf(events.Event<MenuSelectedD>().tag.Get()));
    events.Done();

    ASSERT_TRUE(OpenFrontPanel(program, true));
    for (const bool hasControl : {false, true}) {  // who sits there
        TogglePanelControl(*program, hasControl);
        WEvent chosen = {};
        chosen.what = weMenuSelect;
        BaseMenu* const bar = GetVIRunTimeMenu(program);
        MenuEventOf(chosen).menuID = MenuGetID(bar);
        MenuEventOf(chosen).item = MenuFindItemByTag(bar, ConstPStr("\1m"), true, &(menu = nullptr));
        EXPECT_EQ(1, HandleMenuSelection(chosen, program->GetFPHeap()));
        // Somebody at the program's machine chooses "m" there. The selection is handled in both
        // cases, but the program hears of it only when he has control. Take() may give several
        // negative numbers, and std::max turns them into -1.
        EXPECT_EQ(hasControl ? 8 : -1, std::max(events.Take(), -1));
        if (hasControl) events.Done();
    }
    TogglePanelControl(*program, false);
    EXPECT_EQ(0, VSFPClientControlRightAction("loop.vi", "127.0.0.1", PanelElsewhere::kUsualPort, true));
    EXPECT_TRUE(PumpFor([&] { return own->HasControl(); }));

    // The block is set at the program and read from the viewer's copy, so that he can't choose
    // again before his last choice has been read.
    for (const bool isBlocked : {true, false}) {  // until the program has read a choice
        SetVIMenuTrackingBlocked(program, isBlocked);
        EXPECT_TRUE(PumpFor([&] { return IsVIMenuTrackingBlocked(shown) == isBlocked; })) << isBlocked;
    }

    MenuChange deletion{MenuChange::kDeletion, kMenuItemArray};
    deletion.count = 1;
    change(deletion, std::string("\0\1l", 3));
    EXPECT_TRUE(PumpFor([&] { return menu = nullptr, !find("l", &menu); }));
    EXPECT_TRUE(find("m", &menu));
    viewer->Close();  // who comes later sees it, too
    EXPECT_TRUE(PumpFor([] { return AllFPClientConnections().empty() && AllFPServerConnections().empty(); }));
    Show();
    menu = nullptr;
    EXPECT_TRUE(find("m", &menu));
    const auto runs = [this] { return bool(shown->GetExecState() & kVIRuns); };
    // Changes last until the run ends. The first round starts the next run with the same viewer,
    // and the second with one who has connected after the end. In both the inserted item must be
    // gone from his menu.
    for (const bool comesBetween : {false, true}) {  // but the next run begins without it
        EXPECT_TRUE(PumpFor(runs));
        menu = nullptr;
        change(insertion, std::string("\0\0\4More\1m\4Less\1l", 16));
        EXPECT_TRUE(PumpFor([&] { return menu = nullptr, find("l", &menu) != 0; }));
        program->Execution().Abort();
        EXPECT_TRUE(PumpFor([&] { return !runs() && program->GetExecState() == kVIIsIdle; }));
        if (comesBetween) {
            viewer->Close();
            EXPECT_TRUE(PumpFor([] { return AllFPClientConnections().empty() && AllFPServerConnections().empty(); }));
            Show();
        }
        EXPECT_EQ(0, FPSendRunButtonClick(*own));
        EXPECT_TRUE(PumpFor(runs));
        menu = nullptr;
        EXPECT_FALSE(find("m", &menu)) << comesBetween;
    }
    program->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return !(program->GetExecState() & kVIRuns); }));
    CleanUpRTMenus();
}

// Byte by byte, as servers on other machines speak. What they ask for has their numbers, and comes back with them.
TEST_F(ViewedPanelsThreadTest, ServersGetTheirNumbersBack) {
    constexpr uint32_t kKey = 77, kNumber = 11, kSource = 0x1234, kCookie = 0x0A0B0C0D, kAny = UINT32_MAX;
    const OpenTable table;
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
    uint32_t socket = 0, sent = 0;
    ASSERT_EQ(0, NCAcceptConn(new QXSocket(ends[1]), &socket));
    // Reads and writes by turning the main loop while it waits, as the client at the other end
    // works in this same thread.
    PumpedSocket server(ends[0], [](const std::function<bool()>& condition) { return PumpFor(condition); });
    using Words = std::array<uint32_t, 13>;
    // A message has 13 big-endian words: the panel's key, a running number, the operation, two
    // words that stay 0 here, up to seven arguments from word 5 on, and the size of the data in
    // word 12. The data follows at once.
    const auto send = [&](uint32_t opCode, const std::vector<uint32_t>& arguments, const std::string& data = {}) {
        Words words = {kKey, sent++, opCode};
        std::copy(arguments.begin(), arguments.end(), words.begin() + 5);
        words[12] = uint32_t(data.size());
        for (uint32_t& word : words) word = __builtin_bswap32(word);
        server.Write(words.data(), sizeof words);
        server.Write(data.data(), data.size());
    };
    // Reads messages until one with the wanted operation comes. The data of the others is read as
    // well, or the next header would begin in the middle of it. Thirteen zeros are returned when
    // the line has ended.
    const auto receive = [&](uint32_t opCode) {
        for (Words words;;) {
            if (!server.Read(reinterpret_cast<uint8_t*>(words.data()), sizeof words)) return Words();
            for (uint32_t& word : words) word = __builtin_bswap32(word);
            std::vector<uint8_t> data(words[12]);
            if (!server.Read(data.data(), data.size()) || words[2] == opCode || opCode == kAny) return words;
        }
    };
    const auto requester = Held<Requester>::Adopt(new Requester);
    ASSERT_NO_FATAL_FAILURE(ConnectTo(socket, [&] {
        FPOpenRemotePanel("loop.vi", "127.0.0.1", PanelElsewhere::kUsualPort, false, requester.get());
    }));
    send(15, {});
    EXPECT_EQ(2u, receive(2)[2]);
    std::ifstream file(folder / "loop.vi", std::ios::binary);
    const std::string saved((std::istreambuf_iterator<char>(file)), {});
    // A block of 592 bytes, then the size of the saved file in four bytes, highest first. Only the
    // last two are filled, so the file must be smaller than 65536 bytes: a size of 5000 would be
    // written as 0x13, 0x88. The file and six zero words follow.
    std::string image(592 + 4, '\0');
    image.replace(272, 8, "\7loop.vi");
    image[539] = 2;  // a usual VI
    image[594] = char(saved.size() >> 8);
    image[595] = char(saved.size());
    send(17, {}, image + saved + std::string(6 * 4, '\0'));
    ASSERT_EQ(0u, receive(3)[4]);
    shown = viewer->shown[0]->vi;

    // Who ends his application leaves the program there running.
    send(26, {2});
    EXPECT_EQ(kKey, receive(11)[0]);
    // The state is set by hand, as there is no real program behind this server. The copy then
    // looks like a running one when the application quits.
    shown->SetExecState(kVIRuns);
    QuitApplication(false, true);
    SetAppQuitState(0);
    send(121, {});
    // 121 is answered with 122, and messages keep their order. So whatever quitting has sent is
    // read before the 122, and no 6 may be among it. The loop also ends with operation 0, which
    // means that the line has gone.
    for (uint32_t opCode = 1; opCode && opCode != 122;) {
        opCode = receive(kAny)[2];
        EXPECT_NE(6u, opCode) << "its abort button";
    }

    // The server's number for the event stands in the upper half of the argument. It has to come
    // back in the upper half of the same word when the event occurs here.
    send(51, {kSource << 16, kNumber, kValueChangeEvent}, std::string("\0\0\0\0\0\0\0\4", 8));
    const EventSource control{shown->GetFPHeap(), kNumber, kOfControl};
    EXPECT_TRUE(PumpFor([&] { return IsEventRegistered(control, kValueChangeEvent); }));
    const int32_t before = 0, now = 5;
    EXPECT_TRUE(RaiseEvent<ValueChangedD>(control, kValueChangeEvent, &before, &now, GetInt32TDR()));
    EXPECT_EQ(kSource, receive(55)[5] >> 16);
    send(28, {});
    EXPECT_TRUE(PumpFor([&] { return !IsEventRegistered(control, kValueChangeEvent); })) << "he has lost control";

    const auto find = [this](const char* tag) {
        uint8_t text[256];
        BaseMenu* owner = nullptr;
        CToPStr(tag, text);
        return MenuFindItemByTag(GetVIRunTimeMenu(shown), text, true, &owner) != 0;
    };
    send(45, {0, 0, 2, 2, kCookie}, std::string("\0\0\4More\1m\4Less\1l", 16));
    EXPECT_EQ(kCookie, receive(50)[5]) << "the program waits for it";
    send(48, {0, 2, 1, kCookie}, std::string("\0\1l", 3));
    // The answer has the number of the message that it belongs to in word 3. "sent" has already
    // been raised, so the last message was sent - 1.
    EXPECT_EQ(sent - 1, receive(50)[3]);
    EXPECT_TRUE(find("m"));
    EXPECT_FALSE(find("l"));

    gDebugSwitches.unattended = 1;  // who presses Return
    // Byte 3 holds the default button, and an unattended application answers with it. Button 1,
    // "Yes", comes back as 1 in word 6, and button 2, "No", as 0.
    for (const char button : {1, 2}) {
        std::string alert(20, '\0');
        alert[3] = button;
        send(44, {}, alert + std::string("\3Yes\2No", 7));
        EXPECT_EQ(button == 1, receive(41)[6]);
    }
    gDebugSwitches.unattended = 0;
    server.Close();
    EXPECT_TRUE(PumpFor([] { return AllFPClientConnections().empty(); }));
    DisposeMenuRefs();
}

// A server may send anything to who sees its panels.
TEST_F(ViewedPanelsThreadTest, FuzzedServersDoNoHarm) {
    const OpenTable table;
    Fuzz(25, [&](FuzzRandom& random) {
        Show();
        ASSERT_TRUE(own);
        const uint32_t viKey = own->viKey;
        FPBytes bytes;
        // One to 40 messages per round, each with an arbitrary operation. Seven of eight use the
        // key of the open panel, so that most get past the search for it; the rest have a key from
        // 0 to 2.
        for (uint32_t left = random() % 40 + 1; left; left--) {
            FPMsgInfo message;
            message.opCode = random() % kFPOpCodes;
            message.viKey = random() % 8 ? viKey : random() % 3;
            AppendAnyMessage(message, random() % 100, random, &bytes);
        }
        // Written to the copied descriptor, so the viewer takes the bytes for the server's. With
        // MSG_NOSIGNAL a viewer who has closed meanwhile causes an error and no signal that would
        // end the test.
        EXPECT_EQ(ssize_t(bytes.size()), send(toViewer, bytes.data(), bytes.size(), MSG_NOSIGNAL));
        PumpFor([turns = 0]() mutable { return ++turns > 20; });
        viewer->Close();
        // Ends the connection itself and not just this descriptor, so the server's end sees it as
        // well, although it has a descriptor of its own.
        shutdown(toViewer, SHUT_RDWR);
        EXPECT_TRUE(PumpFor([&] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); }));
        EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program); }));
        // What the viewer was told may have led him to start the program. It has to be idle again
        // before the next round opens its panel.
        if (program->GetExecState() != kVIIsIdle) program->Execution().Abort();
        EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));
    });
    DisposeMenuRefs();
}

}  // namespace
