/*
 * Runs a small program that raises error 7 which nothing in it handles, and checks who is told and
 * how the program goes on. The program's step passes the error to ErrorOutOccurred and either ends
 * at once or waits to be resumed. The counter gDone tells these apart: 10 for going on at once, 1
 * for ending after a wait, 0 for being stopped. Keys posted with a delay play the user, and one
 * test installs a program that takes the dialog's place.
 */
#include <atomic>

#include "DebugCapture.h"
#include "archives/SpecialDirs.h"
#include "context/QXContext.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogUser.h"
#include "editor/InstalledVI.h"
#include "execsupp/Above.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/TextResults.h"
#include "execsupp/qxerrors.h"
#include "execsys/CleanupProcs.h"
#include "linker/LinkIds.h"
#include "linker/VILinkObj.h"
#include "panel/VIWindows.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/TDContainer.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

bool gGoesOnForever;
std::atomic<bool> gWaits;  // for its user

// The first call, with kDiagram, raises the error; a later one means that the program was resumed
// after its wait. While gGoesOnForever is set that later call doesn't end the diagram, so the run
// ends only when it is stopped from outside.
int64_t Fails(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) {
        if (gGoesOnForever) return -state;
        gDone++;
        return kEndOfDiagram;
    }
    // This is set before the error is reported, so that a resume that follows at once doesn't
    // start with kDiagram and raise the error again.
    element->resumeState = kDiagram + 1;
    ErrorCluster error = {};
    EXPECT_EQ(0, SetErrorIOClust(&error, 1, 7, kSourceIsCStr, "Open File", nullptr, 0));
    const int32_t goesOn = ErrorOutOccurred(program, element, &error, 1, 0, 0, 0);
    EXPECT_EQ(0, SetErrorIOClust(&error, 0, 0, 0, nullptr, nullptr, 0));
    if (goesOn) gDone += 10;
    // Set after ErrorOutOccurred has returned, so whoever polls it knows that the wait has been
    // arranged.
    gWaits = !goesOn;
    return goesOn ? kEndOfDiagram : 0;
}

class UnhandledErrorsThreadTest : public DialogUserTest {
protected:
    void SetUp() override {
        // An assertion that fails in the base class returns only from the base's SetUp, so the
        // failure has to be checked for here.
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        ASSERT_EQ(0, InitCleanupProcManager());
        MgErr err = -1;
        context = QXContext::Open(&err, "Unhandled errors");
        ASSERT_EQ(0, err);
        program =
            std::make_unique<LoadedVI>(Fails, std::vector<Terminal>{{GetBooleanTDR(), false}}, std::vector<LoadedVI*>{},
                                       viReportsErrors, "Test.vi", context->GetNumber());
        program->Init();
        MakeFullPanel(program->vi);
        ASSERT_TRUE(OpenFrontPanel(&program->vi, false));
    }
    void TearDown() override {
        // The program was made with the number of this context, so it goes before the context is
        // closed.
        program.reset();
        context->CloseNow();
        DialogUserTest::TearDown();
        DisposeCleanupProcManager();
    }
    // The user presses a key as soon as he is asked.
    static void WhenAsked(uint16_t key) { PostUserProcAfterDelay(20, Look, key); }
    static void Look(uint64_t key, uint64_t, uint64_t, uint64_t) {
        const WindHandle alert = WActiveDocWind(0);
        // As long as there is no active window, or it is one with a heap, such as the program's
        // panel, the question hasn't come yet, and Look posts itself again.
        if (!alert || HeapFromWindow(alert)) return void(PostUserProcAfterDelay(20, Look, key));
        Press(alert, uint16_t(key));
        if (key == vkRight) Press(alert, vkAscii, ' ');  // the other button
    }
    // Returns what this run added to gDone, so the tests needn't care what earlier runs left
    // there.
    int32_t Runs() {
        const int32_t before = gDone;
        EXPECT_EQ(0, program->vi.Execution().Go());
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
        return gDone - before;
    }

    QXContext* context = nullptr;
};

TEST_F(UnhandledErrorsThreadTest, AProgramWaitsUntilItsUserHasBeenTold) {
    DebugCapture messages;
    WhenAsked(vkReturn);
    EXPECT_EQ(1, Runs());
    EXPECT_TRUE(messages.Has(kDWarn, "Error 7 in Test.vi: Open File"));
    context->ReportErrors(false);
    // Either switch is enough to silence the report: the context's here, the program's own flag
    // below. No key is posted for these runs, as no dialog is expected.
    EXPECT_EQ(10, Runs()) << "nobody is told";
    context->ReportErrors(true);
    program->vi.flags &= ~viReportsErrors;
    EXPECT_EQ(10, Runs());
}

TEST_F(UnhandledErrorsThreadTest, TheUserMayStopTheProgram) {
    DebugCapture messages;
    // Makes the result 0 meaningful: had the other button not stopped the program, it would not
    // become idle.
    gGoesOnForever = true;
    TestSetInsert(program->vi, TestSetChange::kMembership);
    WhenAsked(vkRight);
    EXPECT_EQ(0, Runs());
    gGoesOnForever = false;
}

TEST_F(UnhandledErrorsThreadTest, DriversTellWhatTheirCodesMean) {
    ASSERT_EQ(0, GetQXErrorsService()->Acquire());
    // The escape \xB ends at the N, which is no hex digit. A text that began with a digit or a
    // letter from A to F would be drawn into the escape.
    constexpr char kTexts[] = "\0\0\0\1\0\0\x13\x89\0\0\0\xBNo current.";
    // The closing zero byte of the literal isn't part of the data, hence the 1 taken off.
    const AutoDSHandle<> texts(DSNewHandle(sizeof kTexts - 1));
    memcpy(*texts.Get(), kTexts, sizeof kTexts - 1);
    ASSERT_EQ(0, ImportErrorTexts(texts.Get()));
    DebugCapture messages;
    gDebugSwitches.unattended = 1;
    ShowAutomaticErrorReport({nullptr, 5001, "Start Motor", "Test.vi"});
    // The switch is global, so it is put back before the assertions, which may leave the test
    // early.
    gDebugSwitches.unattended = 0;
    ASSERT_FALSE(DebugCapture::Messages().empty());
    EXPECT_NE(std::string::npos, DebugCapture::Messages().back().text.find("\nNo current.\n"));
    GetQXErrorsService()->Release();
}

int32_t gToldCode;
// Its parameters are numbered in the order of the terminals given to InstalledVI below. Setting
// the third one asks for the failing program to be stopped.
int64_t TellsAndStops(DSHeader* program, QE*, int64_t) {
    gToldCode = Param<ErrorCluster>(program, 0).code;
    EXPECT_EQ("Open File", TextOf(Param<ErrorCluster>(program, 0).source));
    EXPECT_EQ(3, Param<int32_t>(program, 1));
    Param<uint8_t>(program, 2) = 1;
    return kEndOfDiagram;
}
TEST_F(UnhandledErrorsThreadTest, TheInstallationMayHaveAProgramThatTells) {
    const TDImpPtr cluster = (MakeClusterTD() << GetBooleanTDR() << GetInt32TDR() << GetStringTDR()).Canonical();
    PathRef path;
    ASSERT_EQ(0, FGetSpecialDir(kSpecialDirVILib, &path));
    // The program is found by this place and name alone; nothing else in the test connects it with
    // the error.
    path.Append("Utility").Append("error.vpk").Append("General Error Handler CORE.vi");
    const InstalledVI teller(TellsAndStops,
                             {{Named(cluster, "error in (no error)"), false},
                              {Named(GetInt32TDR(), "type of dialog (OK msg:1)"), false},
                              {Named(GetBooleanTDR(), "stop event propagated"), true}},
                             path, context->GetNumber());
    TestSetInsert(program->vi, TestSetChange::kMembership);
    DebugCapture messages;
    gGoesOnForever = true;
    EXPECT_EQ(0, Runs());
    gGoesOnForever = false;
    EXPECT_EQ(7, gToldCode);
}

TEST_F(UnhandledErrorsThreadTest, AnAbortEndsTheWait) {
    DebugCapture messages;
    constexpr uint32_t kMostMs = 60000;
    gWaits = false;
    ASSERT_EQ(0, program->vi.Execution().Go());
    // Sleeps without pumping events, so the question doesn't come up before the abort. The
    // unsigned difference stays right when the millisecond counter wraps.
    for (const uint32_t start = MilliSecs(); !gWaits && MilliSecs() - start < kMostMs;) ThSleep(1);
    EXPECT_EQ(0, program->vi.Execution().Abort());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }, kMostMs));
    // The message would have been logged had the user been told, so this shows that the abort came
    // first.
    EXPECT_FALSE(messages.Has(kDWarn, "Error 7 in Test.vi: Open File"));
}

}  // namespace
