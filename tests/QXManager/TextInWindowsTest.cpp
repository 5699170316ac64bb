/*
 * Tests texts inside real windows: mouse events and keys go through the event queue of the window
 * and come to a handler that passes them on to the text. The fixture owns the window, the text and
 * the handler, and Pump delivers what was sent. Derived fixtures add the services that make the
 * caret blink, or a second X server with deeper pixels, and these must be ready before the window
 * is made. The last tests use the window as a port for scaled fonts and for an animated image.
 */
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "QXManager/Fonts.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "QXManager/TextRecord.h"
#include "TempFolder.h"
#include "mgcore/CommandLine.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThThread.h"
#include "windows/Input.h"
#include "windows/WindowsFixture.h"

namespace {

using namespace std::string_literals;

// A text that has the keyboard, in a window that hands it everything.
struct TextInWindowsTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        m_window = Make('t', kDecoratedStyle, {50, 40, 150, 240});
        const Rect r = {10, 10, 90, 190};
        const char* const text = "one two three";
        m_text = TNew(&r, kWrapWords | kEditable, reinterpret_cast<const uint8_t*>(text), 13,
                      gStandardFonts.application, 0, 0xFFFFFF);
        // The handler draws into the window, so it makes it the current port and puts the former
        // one back before it returns. It refers to this fixture and must be removed before the
        // fixture ends.
        s_onEvent = [this](WEvent* event) {
            WSetupSave save;
            WSetup(m_window, &save);
            const InputEvent& input = event->input;
            if (event->what == weWindDraw) DDrawTextRecPlain(m_text);
            if (event->what == weMouseDown) TClick(m_text, input.where, input.modifiers);
            // Blinks arrive as keys with a code of their own. They are counted here, so that a
            // test can wait for them.
            if (event->what == weKey && input.virtualKey == kCaretBlinkEvent) {
                m_blinks++;
                TCaretBlink(m_text);
            } else if (event->what == weKey) {
                TKey(m_text, input.virtualKey, input.character, input.modifiers, true);
            }
            WRestore(&save);
            return 0;
        };
        Pump();
    }
    void TearDown() override {
        // First of all, so that no event reaches the text while it is being disposed of.
        s_onEvent = nullptr;
        TDeactivate(m_text, false);
        TDispose(m_text);
        WindowsFixture::TearDown();
    }
    // Over the boundary before the letter, or beside it.
    void Mouse(int type, int32_t offset, unsigned long time, int32_t aside = 0) const {
        // x is the place where the text begins, 11, plus the measured width of the letters before
        // the offset. y lies in the first line, so offsets of a later line would give a wrong
        // place.
        Point32 size;
        TMeasureText((*TGetText(m_text))->str, offset, gStandardFonts.application, &size);
        XEvent event = {};
        event.type = type;
        event.xbutton.display = gDisplay;
        event.xbutton.window = WGetXWindow(m_window);
        event.xbutton.x = 11 + size.h + aside;
        event.xbutton.y = 15;
        // Motion events are filled in as button events too, since both have the same layout up to
        // the state. What is the button in one is a hint in the other, and 0 means a normal motion
        // there.
        event.xbutton.button = type == MotionNotify ? 0 : 1;
        // X reports the buttons as they were before the event: none at the press, the first one at
        // a motion or the release.
        event.xbutton.state = type == ButtonPress ? 0 : Button1Mask;
        event.xbutton.time = time;
        XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
    }
    std::string Selected() const {
        int32_t start, end;
        TGetSelection(m_text, &start, &end);
        return std::to_string(start) + "-" + std::to_string(end);
    }

    WindHandle m_window = nullptr;
    TextRecord* m_text = nullptr;
    int m_blinks = 0;
};

TEST_F(TextInWindowsTest, TheMouseSelectsAndKeysReplace) {
    Mouse(ButtonPress, 4, 1000);
    Mouse(MotionNotify, 6, 1010);
    Mouse(MotionNotify, 7, 1020);
    Mouse(ButtonRelease, 7, 1030);
    Pump();
    EXPECT_EQ("4-7", Selected());
    // The selection 4-7 is "two", which the key replaces as a whole.
    WEvent key = {};
    key.what = weKey;
    key.window = m_window;
    key.input.virtualKey = vkAscii;
    key.input.character = 'x';
    WSendEvent(&key);
    EXPECT_EQ("one x three", LStrHandleToStdString(TGetText(m_text)));

    for (const unsigned long time : {5000, 5100}) {
        Mouse(ButtonPress, 8, time);
        Mouse(ButtonRelease, 8, time + 10);
    }
    Pump();
    EXPECT_EQ("6-11", Selected()) << "a double click takes the word";
    // The pointer stands a pixel before the boundary, or far behind the text.
    const struct {
        int32_t offset, aside;
        const char* selected;
    } clicks[] = {{3, -1, "0-3"}, {11, 40, "6-11"}, {4, -1, "4-4"}};
    // The two clicks of a pair are 100 ms apart and count as a double click. The pairs are 5000
    // apart, so that the next one does not go on with the last as a third click.
    unsigned long now = 10000;
    for (const auto& c : clicks) {
        for (const unsigned long time : {now, now + 100}) {
            Mouse(ButtonPress, c.offset, time, c.aside);
            Mouse(ButtonRelease, c.offset, time + 10, c.aside);
        }
        Pump();
        // One pixel before offset 3 is still the last letter of "one". One pixel before offset 4
        // is the blank, where there is no word, and the caret is left at 4.
        EXPECT_EQ(c.selected, Selected()) << c.offset;
        now += 5000;
    }
}

struct CaretBlinkThreadTest : TextInWindowsTest {
    void SetUp() override {
        // The services must run before the text can get a caret, and they are released in reverse
        // order after the text is gone.
        ASSERT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
        ASSERT_EQ(0, GetOccurrenceManagerService()->Acquire());
        TextInWindowsTest::SetUp();
    }
    void TearDown() override {
        TextInWindowsTest::TearDown();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
};

TEST_F(CaretBlinkThreadTest, TheCaretBlinks) {
    Mouse(ButtonPress, 2, 1000);
    Mouse(ButtonRelease, 2, 1010);
    // Two blinks, so the caret must have been started again after the first.
    EXPECT_TRUE(PumpUntil([this] { return m_blinks >= 2; }));
    WSetupSave save;
    WSetup(m_window, &save);
    TDeactivate(m_text, true);
    WRestore(&save);
    const uint32_t shown = PixelAt(m_window, 12, 40);
    EXPECT_EQ(0xFFFFFFu, shown);
}

// The command line may choose another form of pixels than the display's own.
struct ChosenVisualTest : TextInWindowsTest {
    void SetUp() override {
        // Servers with several screens have no such pixels. This one ends with its last client.
        m_server = popen("exec Xvfb -terminate -displayfd 1 -screen 0 320x240x24 -nolisten tcp 2>/dev/null", "r");
        char number[20] = "";
        ASSERT_TRUE(m_server && fgets(number, sizeof number, m_server));
        std::string name = ":" + std::to_string(atoi(number));
        // This connection stays open during the whole test. Without a client the server would end,
        // because of -terminate.
        m_other = XOpenDisplay(name.c_str());
        ASSERT_TRUE(m_other);
        XVisualInfo deep = {};
        ASSERT_TRUE(XMatchVisualInfo(m_other, DefaultScreen(m_other), 32, TrueColor, &deep));
        std::string id = std::to_string(deep.visualid);
        char app[] = "app", display[] = "-display", visual[] = "-visual";
        char* words[] = {app, display, name.data(), visual, id.data(), nullptr};
        // Set before the base opens its display and chooses its visual from these words.
        SetCommandLine(5, words);
        TextInWindowsTest::SetUp();
    }
    void TearDown() override {
        TextInWindowsTest::TearDown();
        ClearCommandLine();
        // The last client must go before pclose, which waits for the server to end.
        XCloseDisplay(m_other);
        pclose(m_server);
    }
    FILE* m_server = nullptr;
    Display* m_other = nullptr;
};
TEST_F(ChosenVisualTest, TextsShow) {
    ASSERT_EQ(32, gVisualFormat.depth);
    int dark = 0;
    // Looks through one row of the first line for dark pixels; more than three mean that letters
    // are there.
    for (int x = 11; x < 60; x++) dark += (PixelAt(m_window, x, 18) & 0xFF) < 0x80;
    EXPECT_LT(3, dark);
}

TEST_F(TextInWindowsTest, ScaledFontsAreTheLargestThatFit) {
    const auto* const text = reinterpret_cast<const uint8_t*>("Some text");
    Point32 natural;
    TMeasureText(text, 9, gStandardFonts.application, &natural);
    const Rect from = {0, 0, 20, 100};
    // The first rectangle keeps the size. The second and the last grow more in height than in
    // width, so the width sets the limit there.
    for (const auto& [height, width] : {std::pair<int16_t, int16_t>{20, 100}, {2000, 100}, {60, 300}, {100, 320}}) {
        const Rect to = {0, 0, height, width};
        const int32_t font = TScaleFont(gStandardFonts.application, &from, &to, text, 9);
        uint8_t name[256];
        int16_t size, weight;
        uint16_t style;
        TGetFontInfo(font, name, &size, &style, &weight);
        Point32 scaled, larger;
        TMeasureText(text, 9, font, &scaled);
        const int32_t next = TNewFont(name, int16_t(size + 1), style, weight);
        TMeasureText(text, 9, next, &larger);
        // The width of the text may grow as much as the rectangle does: with 320 instead of 100 it
        // is 3.2 times the natural one.
        const int32_t widest = natural.h * width / 100;
        EXPECT_LE(scaled.h, widest) << height;
        // Where the width is the limit, the next size must be too wide. For heights up to 60 the
        // height may have stopped the font earlier, so this is not asked.
        EXPECT_TRUE(height <= 60 || larger.h > widest) << height;
        TDisposeFont(next);
        TDisposeFont(font);
    }
}

TEST_F(TextInWindowsTest, AnimationsMayHoldSome) {
    const WSetupScope port(m_window);
    const TempFolder folder;
    // The suffix s keeps the zero bytes in the data; a plain C string would end at the first one.
    const std::string name = folder.Write(
        "image", "GIF89a\x28\0\x14\0\x80\0\0\xFF\0\0\0\0\xFF!\1\xC\0\0\0\0\x28\0\x14\0\xA\x10\0\1\2HH\0;"s);
    Path path = nullptr;
    ASSERT_EQ(kErrNone, FFileSystemCStrToPath(name.c_str(), &path));
    int32_t image;
    ASSERT_EQ(kErrNone, IGetFile(path, &image, 0));
    FDestroyPath(&path);
    const PixelBlock frame = FindImage(image)->animation->CurrentFrame(0);
    int red = 0, blue = 0;
    for (int i = 0; i < 40 * 20; i++) {
        uint32_t pixel;
        std::memcpy(&pixel, frame.pixels + 4 * i, sizeof pixel);
        red += pixel == 0xFFFF0000;
        blue += pixel == 0xFF0000FF;
    }
    // Each of the 800 pixels must have one of the two colours, with full alpha in the top byte.
    EXPECT_EQ(40 * 20, red + blue);
    EXPECT_LT(20, red);
    EXPECT_LT(400, blue);
}

}  // namespace
