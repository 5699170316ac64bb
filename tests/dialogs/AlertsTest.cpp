/*
 * Checks alerts and questions from the user's side: keys, clicks and close requests go to the
 * alert's window, and the number that comes back is compared. Asking blocks until there is an
 * answer, so the reaction is handed to Answer before the call that shows the window, and it runs
 * with the window's handle while that call waits. AskUser counts buttons from 1 and gives 0 when
 * the window goes without a choice. Other tests cover alerts on top of alerts, a mouse that a
 * control holds, unattended runs, long messages and the shortening of paths, which needs no
 * window.
 */
#include "dialogs/Alerts.h"

#include <clocale>

#include "DebugCapture.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogService.h"
#include "dialogs/DialogUser.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "panel/VIWindows.h"
#include "panel/WindowPicture.h"
#include "project/ProjectServerSite.h"
#include "protocols/AskedQuestion.h"
#include "windows/TrackingLoop.h"

namespace {

class AlertsThreadTest : public DialogUserTest {
protected:
    // The vertical place is counted up from the bottom edge, so a click meets the row of buttons
    // however tall the message makes the alert. A point has v before h, hence the order in where.
    static void Click(WindHandle window, int32_t h, int32_t fromBottom) {
        Rect r;
        WGetRect(window, &r);
        for (const int32_t what : {weMouseDown, weMouseUp}) {
            WEvent event = {};
            event.what = what;
            event.window = window;
            event.input.where = {int16_t(r.bottom - fromBottom), int16_t(h)};
            WSendEvent(&event);
        }
    }
    static std::string TitleOf(WindHandle window) {
        uint8_t title[256];
        WGetTitle(window, title);
        return PStrToStdString(title);
    }
    // Gives 1 for Cancel, 2 for Run, 3 for Abort and 0 for an alert that was closed. It blocks, so
    // a reaction has to be registered first unless the run is unattended.
    static int32_t Ask(int32_t defaultButton = 1) {
        return AskUser("Stop it?", {"Cancel", "Run", "Abort"}, defaultButton);
    }
};

TEST_F(AlertsThreadTest, TheAnswerIsTheButtonThatTheUserPresses) {
    // The default is button 2 in each case. Tab moves the focus from 2 to 3, where the blank
    // presses it, and Shift and Tab moves it to 1. Return means the default wherever the focus is,
    // so Tab and Return still give 2.
    const struct {
        const char* what;
        std::function<void(WindHandle)> act;
        int32_t answer;
    } kAnswers[] = {
        {"Return", [](WindHandle w) { Press(w, vkReturn); }, 2},
        {"Escape", [](WindHandle w) { Press(w, vkEscape); }, 0},
        {"the close box", [](WindHandle w) { WSendCloseBox(w); }, 0},
        {"Tab and the blank", [](WindHandle w) { SendKey(w, XK_Tab), SendKey(w, XK_space); }, 3},
        {"Tab back", [](WindHandle w) { SendKey(w, XK_Tab, ShiftMask), SendKey(w, XK_space); }, 1},
        {"Tab and Return", [](WindHandle w) { SendKey(w, XK_Tab), SendKey(w, XK_Return); }, 2},
        {"a click", [](WindHandle w) { Click(w, 30, 20); }, 1},
        {"somebody destroys it", [](WindHandle w) { WDestroy(w); }, 0},
    };
    for (const auto& c : kAnswers) {
        WindHandle alert = nullptr;
        // The handle is noted before the action, which may destroy the window, so that it can be
        // checked after Ask has returned.
        Answer([&](WindHandle window) { c.act(alert = window); });
        EXPECT_EQ(c.answer, Ask(2)) << c.what;
        EXPECT_FALSE(WIsWindow(alert)) << c.what;
    }
    Answer([](WindHandle w) {
        EXPECT_EQ(MGApp()->GetAppName(), TitleOf(w)) << "desktops name others as they like";
        Press(w, vkEscape);
    });
    // The reaction above serves this call: Escape counts as false although the last argument is 1.
    // The \2 is the length byte of a Pascal string.
    EXPECT_FALSE(TwoButtonAlert(kMessageIsPStr, "\2No", nullptr, nullptr, 1));
}

// By numbers that mean "OK", "Cancel", "Abort", "Retry", "Ignore", "Yes" and "No".
TEST_F(AlertsThreadTest, ModulesOfProjectsHearOfTheLastButtonWhenTheirQuestionIsClosed) {
    CProjectServerSite* const site = CProjectServerSite::New();
    const auto press = [](uint16_t key) {
        return [key](WindHandle w) {
            EXPECT_EQ("Project", TitleOf(w));
            Press(w, key);
        };
    };
    // first is the answer to Return and last the answer to Escape. Style 3 gives 6 and 2. A style
    // without a Cancel button still reports its last one, so closing style 4 gives 7 and closing
    // style 2 gives 5.
    constexpr struct {
        uint32_t style, first, last;
    } kCases[] = {{0, 1, 1}, {1, 1, 2}, {2, 3, 5}, {3, 6, 2}, {4, 6, 7}, {5, 4, 2}};
    for (const auto& c : kCases) {
        uint32_t answer = 0;
        Answer(press(vkReturn));
        EXPECT_EQ(0, site->ShowMessageBox(L"Save it?", L"Project", c.style, &answer));
        EXPECT_EQ(c.first, answer) << c.style;
        Answer(press(vkEscape));
        EXPECT_EQ(0, site->ShowMessageBox(L"Save it?", L"Project", c.style, &answer));
        EXPECT_EQ(c.last, answer) << c.style;
    }
    site->Release();
}

TEST_F(AlertsThreadTest, AnAlertThatEndsBehindAnotherOneDoesNotStay) {
    // Two calls of Ask are on the stack here. The outer window is destroyed while the inner
    // question waits; the inner one must still return its default, 1, and the outer one 0 once
    // control is back in it.
    Answer([](WindHandle outer) {
        Answer([=](WindHandle inner) {
            WDestroy(outer);
            Press(inner, vkReturn);
        });
        EXPECT_EQ(1, Ask());
    });
    EXPECT_EQ(0, Ask());
}

// Programs go on while the user holds the mouse on a control, and may ask him then.
TEST_F(AlertsThreadTest, TheMouseAnswersAlthoughAControlHadIt) {
    const Rect place = {300, 300, 400, 400};
    const WindHandle panel = WCreateEx(kDecoratedStyle, nullptr, nullptr, &place, 0, 1, 0, 0);
    WindowsFixture::Pump();
    // From here the panel has the mouse, as while a control is held. The alert must take it over
    // to get the click below.
    WStartTracking(panel, false);
    Answer([](WindHandle alert) {
        Rect r;
        WGetRect(alert, &r);
        ::Click(alert, 30, r.bottom - 20);
        WindowsFixture::Pump();
        // A way out if the click got lost: Escape ends the alert with 0, so the test fails on the
        // expected 1 instead of waiting without end.
        Answer([=](WindHandle) {
            if (WIsWindow(alert)) Press(alert, vkEscape);
        });
    });
    EXPECT_EQ(1, Ask(2));
    WindowsFixture::Pump();
    WEvent event;
    // The loop that tracked the control learns of its loss by an event for the panel's window.
    WGetTrackEvent(&event, 0);
    EXPECT_EQ(weAbortTrack, event.what) << "the control has lost it";
    EXPECT_EQ(panel, event.window);
    WEndTrack();
    WDestroy(panel);
}

// A switch that is on as long as it is held would stay on behind the question.
TEST_F(AlertsThreadTest, AProgramsQuestionComesWhenTheControlHasLetGo) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    const Rect place = {300, 300, 400, 400};
    const WindHandle panel = WCreateEx(kDecoratedStyle, nullptr, nullptr, &place, 0, 1, 0, 0);
    WindowsFixture::Pump();
    Program asking({LoadedVI::Run});
    AskedQuestion question("Stop?");
    question.caller = &asking->topQE;
    WStartTracking(panel, false);
    // Posting doesn't show the alert yet, because the panel is still being tracked.
    EXPECT_EQ(1u, ExecPostedProcRecPost(asking.Get(), &question, 2, 0));
    AnswerNext(panel, [](WindHandle alert) { Press(alert, vkReturn); });
    WEvent event;
    WGetTrackEvent(&event, 5000);
    EXPECT_EQ(weAbortTrack, event.what);
    // The abort comes first and the answer later: the question can appear once WEndTrack has been
    // called, so Return hasn't reached it yet.
    EXPECT_FALSE(question.isYes);
    WEndTrack();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return question.isYes; }));
    WDestroy(panel);
    GetDialogService()->Release();
}

TEST_F(AlertsThreadTest, NobodyIsAskedWhenUnattended) {
    DebugCapture messages;
    gDebugSwitches.unattended = 1;
    // No reaction is registered, as no window may appear. The default comes back as it was given,
    // even 5, which is none of the three buttons.
    EXPECT_EQ(5, Ask(5));
    EXPECT_FALSE(TwoButtonAlert(kMessageIsPStr, "\2Go", nullptr, nullptr, 2));
    EXPECT_TRUE(messages.Has(kDWarn, "gUnattended: (Go): Should not be putting up TwoButtonAlert"));
    messages.Messages().clear();
    ErrDialogStd(0, "nothing");
    EXPECT_TRUE(messages.Messages().empty());
    // Longer than the 255 bytes of a Pascal string, so a message cut on its way to stderr would be
    // noticed.
    const std::string message = std::string(300, 'x') + "/opt/lab/Tools.qxlibp";
    testing::internal::CaptureStderr();
    OneButtonAlertStd(message, "", "");
    EXPECT_EQ(message + "\n", testing::internal::GetCapturedStderr()) << "services have a journal";
    messages.Messages().clear();
    for (int i = 0; i < 2; i++) ErrDialog(7);  // the first one doesn't keep the second one away
    EXPECT_EQ(2, std::count_if(messages.Messages().begin(), messages.Messages().end(),
                               [](const auto& message) { return message.text.starts_with("gUnattended"); }));
    // The switch is global; left on, it would keep the alerts of later tests from appearing.
    gDebugSwitches.unattended = 0;
}

TEST_F(AlertsThreadTest, LongMessagesAreBrokenAndNeverLargerThanTheScreen) {
    Rect screen, r;
    WGetScreenRect({10, 10}, &screen);
    // 1100 characters fit without scrolling, 220000 don't. Both must stay within the screen.
    for (const size_t words : {size_t{100}, size_t{20000}}) {
        std::string text;
        for (size_t i = 0; i < words; i++) text += "laboratory ";
        bool scrolls = false;
        Answer([&](WindHandle w) {
            WGetContentRect(w, &r);
            // A click in the scroll bar must change the picture of the long text, and Page Up must
            // bring back the very same picture. Without a scroll bar nothing changes, which is
            // accepted for 100 words.
            const std::vector<uint32_t> before = PictureOf(w);
            const int32_t h = RectWidth(&r) - 18, v = RectHeight(&r) - 90;  // in the scroll bar, if there is one
            for (const int type : {ButtonPress, ButtonRelease}) SendButton(w, type, h, v);
            scrolls = PictureOf(w) != before;
            EXPECT_EQ(0u, PixelsLeftBehind(w)) << "the lines from before have gone";
            Press(w, vkPageUp);
            EXPECT_TRUE(PictureOf(w) == before);
            Press(w, vkReturn);
        });
        OneButtonAlertStd(text, {}, {});
        EXPECT_LE(r.right - r.left, screen.right - screen.left);
        EXPECT_LE(r.bottom - r.top, screen.bottom - screen.top);
        EXPECT_GE(r.top, screen.top);
        EXPECT_GT(r.bottom - r.top, 100);
        EXPECT_TRUE(scrolls || words == 100) << "the rest of the text can be read, too";
    }
}

TEST(AlertPathsTest, PathsAreShortenedToFit) {
    // most counts the bytes after the length byte. 11 is just enough for three dots and the 8
    // bytes of first.vi. With 8 there is no room for both, so the name is cut and the dots follow
    // it; 2 leaves nothing but dots.
    const PathRef path("/home/somebody/measurements/2024/first.vi", PathRefFormatUnix());
    const struct {
        int32_t most;
        const char* text;
    } kCases[] = {
        {100, "/home/somebody/measurements/2024/first.vi"}, {0, ""}, {2, ".."}, {8, "first..."}, {11, "...first.vi"}};
    for (const auto& c : kCases) {
        uint8_t text[256];
        EXPECT_EQ(0, ShortenPathForDisplay(path, c.most, text));
        EXPECT_EQ(c.text, std::string(reinterpret_cast<char*>(text + 1), text[0])) << c.most;
    }
    uint8_t text[256];
    EXPECT_EQ(0, ShortenPathForDisplay(path, 30, text));
    // The whole path has 41 bytes, so the 30 can be used up to the last one.
    EXPECT_EQ(30, text[0]);
    EXPECT_TRUE(std::string(reinterpret_cast<char*>(text + 1), text[0]).ends_with("/2024/first.vi"));

    // Copied, because the string that setlocale returns may be overwritten by the next call.
    const std::string before = std::setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(std::setlocale(LC_CTYPE, "C.UTF-8"));
    const PathRef wide("/測定/測定/測定.vi", PathRefFormatUnix());
    // Each of these characters takes 3 bytes in UTF-8 and must not be split. So up to 2 bytes of
    // the room may stay unused, but not 3.
    for (int32_t most = 4; most < 23; most++) {
        EXPECT_EQ(0, ShortenPathForDisplay(wide, most, text));
        EXPECT_TRUE(IsValidUTF8(std::string(reinterpret_cast<char*>(text + 1), text[0]))) << most;
        EXPECT_LE(text[0], most);
        EXPECT_GT(text[0] + 3, most);
    }
    std::setlocale(LC_CTYPE, before.c_str());
}

}  // namespace
