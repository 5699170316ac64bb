/*
 * Checks the places where the application asks programs of the installation or shows windows of
 * its own: quitting, configuring a method, aborting a program that is slow to end, and the start
 * window. Programs are put into memory with InstalledVI under the path and context in which they
 * are looked for, and their code answers from global variables that the tests set. What has to
 * happen while a dialog is open is posted as an event or given to Answer beforehand, because the
 * call that opens the dialog returns only when it has closed.
 */
#include "editor/PlugIns.h"

#include "AppTexts.h"
#include "TempFolder.h"
#include "context/AppState.h"
#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "dialogs/DialogUser.h"
#include "editor/InstalledVI.h"
#include "editor/Quit.h"
#include "editor/StartWindow.h"
#include "execsys/CleanupProcs.h"
#include "heapobjs/Above.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Files.h"
#include "qxrt/Main.h"
#include "server/CalledVIs.h"
#include "server/MethodCalls.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/TDArray.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"
#include "undo/Transactions.h"

namespace {

int32_t gAnswer;
// Parameter 0 is the only terminal of the program, its output.
int64_t Answers(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 0) = gAnswer;
    return kEndOfDiagram;
}

// While it asks, somebody wants to end the application once more.
bool gWantsTwice, gWantedTwice;
int64_t AsksForLong(DSHeader* program, QE* element, int64_t state) {
    const auto quit = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        QuitApplication(false, false);
        gWantedTwice = true;
    };
    if (!gWantsTwice) return Answers(program, element, state);
    // Only the first state posts the event. The program then comes back in the next state until
    // the event has been handled, so the second wish to quit arrives while the first is still
    // being asked about.
    if (state == kDiagram) PostUserProcEvent(quit, 0, 0, 0, 0);
    return gWantedTwice ? Answers(program, element, state) : -(kDiagram + 1);
}

struct PlugInsThreadTest : DialogUserTest {
    const AppTexts texts;
    // The loop ends when the application does, or when it has had the time.
    static bool Quits() {
        const auto giveUp = [](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(77); };
        const auto quit = [](uint64_t, uint64_t, uint64_t, uint64_t) { QuitApplication(false, false); };
        PostUserProcEvent(quit, 0, 0, 0, 0);
        PostUserProcAfterDelay(300, giveUp, 0);
        return RunMainLoop() != 77;
    }
};

TEST_F(PlugInsThreadTest, ProgramsOfTheUserTakeNoCommandsPlace) {
    const TempFolder folder;
    std::filesystem::create_directory(folder.Path() / "user.lib");  // where calls look for VIs
    folder.Write("user.lib/Quit.vi", "his own");
    // The application's path is moved to the folder, so that its user.lib is the one beside the
    // application.
    MGSetAppPath((folder / "application").c_str());
    int32_t result = 1;
    EXPECT_EQ(kErrNotFound, RunPlugIn(PlugIn::kQuit, &result));
    MGSetAppPath(nullptr);
}

TEST_F(PlugInsThreadTest, TheInstallationMayKeepTheApplication) {
    ASSERT_EQ(0, InitCleanupProcManager());
    MgErr err = -1;
    QXContext* const context = QXContext::Open(&err, "ZD.QX.PlugIN");
    ASSERT_EQ(0, err);
    int32_t result = 1;
    EXPECT_EQ(7, RunPlugIn(PlugIn::kQuit, &result)) << "there is none";
    {
        PathRef path;
        ASSERT_EQ(0, FResDir(&path));
        const InstalledVI program(AsksForLong, {{Named(GetInt32TDR(), "result"), true}},
                                  path.Append("plugins").Append("Quit.vi"), context->GetNumber());
        // 5 only shows that the answer comes through unchanged. After that 0 keeps the application
        // and 1 lets it end.
        gAnswer = 5;
        EXPECT_EQ(0, RunPlugIn(PlugIn::kQuit, &result));
        EXPECT_EQ(5, result);
        gAnswer = 0;
        EXPECT_FALSE(Quits());
        gWantsTwice = true;
        // The second wish neither ends the application nor gets around the answer 0.
        EXPECT_FALSE(Quits());
        EXPECT_TRUE(gWantedTwice);
        gWantsTwice = false;
        gAnswer = 1;
        EXPECT_TRUE(Quits());
    }
    // The last round really began to quit, and this state would otherwise last into later tests.
    SetAppQuitState(0);
    context->CloseNow();
    DisposeCleanupProcManager();
}

bool gIsCancelled;
// The parameters are numbered in the order of the terminals given to InstalledVI: 1 is the
// reference to the method and 2 the answer. The pair is written even when the user cancels, so the
// caller has to take it back.
int64_t PairsTerminals(DSHeader* program, QE*, int64_t) {
    const Held<VIRef> method = ResolveVIRef(Param<uint32_t>(program, 1));
    EXPECT_TRUE(method && method->VI()->IsMethodVI());
    if (method) static_cast<MethodVI&>(*method->VI()).signature->pairs = {{0, 1}};
    Param<uint8_t>(program, 2) = gIsCancelled;
    return kEndOfDiagram;
}
TEST_F(PlugInsThreadTest, TheUserSaysWhichTerminalsOfAMethodBelongTogether) {
    ASSERT_EQ(0, InitCleanupProcManager());
    const OpenTable table;
    GetObjInfoTableIdx();
    MgErr err = -1;
    QXContext* const ofEditor = QXContext::Open(&err, "ZD.QX.Editor");
    ASSERT_EQ(0, err);
    {
        const TestContext context;
        constexpr int32_t kMethodClass = 87;
        PathRef path;
        ASSERT_EQ(0, FResDir(&path));
        path.Append("plugins").Append("xinterface").Append("methedit.vpk").Append("Call Configure Method Dialog.vi");
        const InstalledVI dialog(PairsTerminals,
                                 {{Named(MakeArrayTD(1, GetStringTDR()).Canonical(), "Skip Params"), false},
                                  {Named(QXObjClassType(QXObjClassTableIndex(kMethodClass)), "MethVI Refnum"), false},
                                  {Named(GetBooleanTDR(), "Canceled"), true}},
                                 path, ofEditor->GetNumber());
        auto* const vi = new MethodVI(LinkId("Method.vi", context, nullptr));
        CalledVI method(Answers, context, {}, "Method.vi", NumberInAndOut(), vi);
        MakeFullPanel(method.vi);
        vi->signature = std::make_unique<MethodSignature>();
        uint32_t refnum = 0;
        ASSERT_EQ(0, GetRefOfVI(vi, nullptr, &refnum));
        const Held<VIRef> ref = ResolveVIRef(refnum);
        // Cancelling comes first, while there are no pairs yet. The second round leaves the pair
        // {0, 1} in place for the undo below.
        for (const bool isCancelled : {true, false}) {
            gIsCancelled = isCancelled;
            CalledMethod configure(0x69A73C00, {});
            EXPECT_EQ(0, ref->owner->VIDoMethod(*ref, configure));
            EXPECT_EQ(isCancelled, vi->signature->pairs.empty());
        }
        // One step back is enough to remove what the dialog changed.
        EXPECT_EQ(0, UndoRedo(vi, kUndo));
        EXPECT_TRUE(vi->signature->pairs.empty());
    }
    ofEditor->CloseNow();
    DisposeObjInfoTableIdx();
    DisposeCleanupProcManager();
}

std::atomic<bool> gHasBegun, gMayEnd;
// It blocks its thread until gMayEnd changes and never looks whether it has been aborted.
int64_t DoesNotHear(DSHeader*, QE*, int64_t) {  // as in a library
    gHasBegun = true;
    gMayEnd.wait(false);
    return kEndOfDiagram;
}
TEST_F(PlugInsThreadTest, TheUserHearsOfAProgramThatEndsLate) {
    program = std::make_unique<LoadedVI>(DoesNotHear);
    program->Init();
    // Both are cleared before the start, because the program sets the first one as soon as it
    // runs.
    gHasBegun = gMayEnd = false;
    ASSERT_EQ(0, program->vi.Execution().Go());
    // Without this wait the abort could come before the program is inside its code, and nothing
    // would be late.
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return gHasBegun.load(); }));
    std::string title;
    constexpr int32_t kManyLooks = 100000000;  // it takes a second
    AnswerNext(
        nullptr,
        [&](WindHandle dialog) {
            uint8_t text[256];
            WGetTitle(dialog, text);
            title = PStrToStdString(text);
            // The value has to change before the call that wakes the program, or it would find
            // false again and go on waiting.
            gMayEnd = true;
            gMayEnd.notify_all();
        },
        kManyLooks);
    // It returns after the program has ended, which can only happen through the answer given to
    // the dialog.
    EXPECT_EQ(0, ExecBehaviorOf(program->vi).AbortVI(program->vi, true));
    EXPECT_EQ("Aborting", title);
    EXPECT_FALSE(program->vi.Execution().IsRunning());
    EXPECT_FALSE(WActiveDocWind(0));
}

struct StartWindowThreadTest : DialogUserTest {
    void SetUp() override {
        DialogUserTest::SetUp();
        // Taken from the place of the test's own binary, so it doesn't depend on the current
        // directory.
        MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/qxrt").c_str());
    }
    void TearDown() override {
        MGSetAppPath(nullptr);
        DialogUserTest::TearDown();
    }
    const AppTexts texts;
};
TEST_F(StartWindowThreadTest, ThePictureShowsWhileTheApplicationStartsAndWhenTheUserAsksAboutIt) {
    ShowStartWindow();
    const WindHandle start = WActiveDocWind(0);
    ASSERT_TRUE(start);
    Rect place;
    WGetContentRect(start, &place);
    EXPECT_EQ(770, RectWidth(&place));
    // Both calls are made while the window is open, and closing it afterwards must leave no window
    // behind.
    UpdateLaunchMessage(1);
    ShowLaunchDocument("Pump.vi");
    CloseStartWindow();
    EXPECT_FALSE(WActiveDocWind(0));

    int32_t asked = 0;
    Answer([&](WindHandle about) {
        // Asked from inside its own dialog, it must not open a second one; the same window stays
        // in front, and the handler has run just once at the end.
        ShowAboutBox();  // which is there already
        EXPECT_EQ(about, WActiveDocWind(0));
        asked++;
        Press(about, vkEscape);
    });
    ShowAboutBox();
    EXPECT_EQ(1, asked);
}

}  // namespace
