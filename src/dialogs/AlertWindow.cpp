/*
 * Shows a message with a row of buttons in a modal window and runs a nested event loop until the
 * user has answered. Run lays everything out first, since the window is created with its final
 * size, and then waits in the loop. Mouse and keys come in through Handle; they either end in End,
 * which stores the answer and stops the loop, or start the work of otherButton and leave the
 * window open. Buttons are numbered from 1 everywhere but in the vectors, and 0 means no button or
 * a closed alert.
 */
#include "dialogs/AlertWindow.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/SystemLook.h"
#include "QXManager/TextRecord.h"
#include "dialogs/ModalLoop.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/Strings.h"
#include "panel/Above.h"
#include "qxrt/Threads.h"
#include "windows/Above.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kFace = kNoColor + 0x15, kTextColor = kNoColor + 0x19, kGrayText = kNoColor + 0x22,
                   kAlertStyle = kModalStyle | kFrontModalStyle | kDecoratedStyle | kCloseBoxStyle;
// Pixels between two buttons, and between the contents and the edges of the window.
constexpr int32_t kGap = 20, kMargin = 10;

// Takes height and width, not bottom and right. Coordinates are pinned to 16 bits instead of
// wrapping around: left 32000 with width 1000 gives right 32767.
Rect MakeRect(int32_t top, int32_t left, int32_t height, int32_t width) {
    const auto pin = [](int32_t n) { return int16_t(std::clamp(n, INT16_MIN + 0, INT16_MAX + 0)); };
    return {pin(top), pin(left), pin(top + height), pin(left + width)};
}
const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

// Keeps a reference to the caller's AlertWindow, which must outlive it. It can't be copied,
// because the window holds its address.
class Alert {
public:
    explicit Alert(const AlertWindow& alert) : m_alert(alert), m_focus(alert.defaultButton) {}
    // The loop is ended before the window goes, so a weWindDestroy event that arrives now doesn't
    // change the answer. The message is disposed of last, since Draw uses it as long as there is a
    // window.
    ~Alert() {
        m_loop.End();
        if (m_window && WIsWindow(m_window)) WDestroy(m_window);
        if (m_message) TDispose(m_message);
    }
    Alert(const Alert&) = delete;
    Alert& operator=(const Alert&) = delete;
    int32_t Run();

private:
    int32_t MakeButtons();
    void FitMessage(int32_t rowWidth, int32_t bandHeight, const Rect& screen);
    void LayOut();
    void Draw();
    int32_t ButtonAt(Point p) const;
    bool IsGray(int32_t button) const { return button == m_alert.otherButton && !m_alert.otherWork; }
    void Press(int32_t button);
    void Key(const WEvent& event);
    void Scroll(int32_t code);  // as TScroll
    void End(int32_t answer);
    int32_t Handle(WEvent* event);

    const AlertWindow& m_alert;
    WindHandle m_window = nullptr;
    TextRecord* m_message = nullptr;
    std::vector<Rect> m_buttons;
    Rect m_size = {};
    int32_t m_focus, m_pressed = 0;  // numbers of buttons, from 1
    bool m_isOver = false;           // the mouse is still on the pressed button
    ModalLoop m_loop;
    // Stays like this when the loop ends without a call of End.
    int32_t m_answer = kAlertClosed;
};

// Answers the width of the row of buttons.
int32_t Alert::MakeButtons() {
    constexpr int32_t kLeastWidth = 60, kTextMargin = 12, kHeight = 10;
    int32_t width = 0;
    for (const std::string& label : m_alert.buttons) {
        Point text;
        TTextSize(Bytes(label), int32_t(label.size()), gStandardFonts.dialog, &text);
        // Twelve pixels on each side of the label, but at least 60 in all: a label of 30 gives a
        // button of 60, one of 50 gives 74. Only the sizes count here; LayOut sets the places.
        const Rect r = MakeRect(0, 0, text.v + kHeight, std::max(kLeastWidth, text.h + 2 * kTextMargin));
        m_buttons.push_back(r);
        // The gap goes before each button but the first. Two buttons of 60 make a row of 60 + 20 +
        // 60 = 140.
        width += RectWidth(&r) + (width ? kGap : 0);
    }
    // A single button gets a row as wide as two, so that the window doesn't become too narrow: 60
    // counts as 140. LayOut then centers the button in it.
    return m_buttons.size() == 1 ? 2 * width + kGap : width;
}

// Breaks long lines, so that the message with the buttons becomes about one and a half times as wide as it is high, and
// never larger than the screen.
void Alert::FitMessage(int32_t rowWidth, int32_t bandHeight, const Rect& screen) {
    constexpr int32_t kMuchWider = 250, kOfScreen = 80;
    // The record starts with one pixel and grows to its text, which gives the size of the message
    // with only its own line breaks.
    const Rect nothing = {0, 0, 1, 1};
    m_message = TNew(&nothing, kFitToText, Bytes(m_alert.message), int32_t(m_alert.message.size()),
                     gStandardFonts.dialog, kTextColor, kFace);
    if (!m_message) return;
    Rect text;
    TGetTextBounds(m_message, nullptr, &text);
    const Rect whole = text;
    TSetFlags(m_message, kWrapWords, false);
    // Sets a new width and measures again, because the height follows from where the lines now
    // break. The captured text always holds the latest bounds.
    const auto wrapTo = [&](int32_t width) {
        text = MakeRect(0, 0, RectHeight(&text), width);
        TSetRect(m_message, &text);
        TGetTextBounds(m_message, nullptr, &text);
    };
    if (RectWidth(&whole) > rowWidth + kMuchWider) {
        // Lines end at words, so the wrapped text covers another area than the one the width was
        // computed from. The second pass starts from the measured area.
        for (int i = 0; i < 2; i++) {
            const int64_t b = 3 * (13 - int64_t{bandHeight}) / 2, area = int64_t{RectWidth(&text)} * RectHeight(&text);
            wrapTo(int32_t(0.5 * std::sqrt(double(b * b + 4 * (3 * area / 2))) - double(b)));
        }
    }
    // Leaves 80 pixels of the screen free, and room for the buttons. A screen 800 high with a band
    // of 60 leaves 660 for the text.
    const int32_t widest = RectWidth(&screen) - kOfScreen, highest = RectHeight(&screen) - kOfScreen - bandHeight;
    if (RectWidth(&text) > widest) wrapTo(widest);
    // Must follow the last wrapping, since a narrower text is higher.
    const bool scrolls = RectHeight(&text) > highest;
    if (scrolls) TSetFlags(m_message, kWrapWords | kVerticalBar, false);
    // The bar's width is added to that of the text. Otherwise the bar would take it from the
    // lines, and they would break anew.
    text = MakeRect(0, 0, std::min(RectHeight(&text), highest) + 2,
                    RectWidth(&text) + 3 + (scrolls ? gScrollBarSizes.h : 0));
    TSetRect(m_message, &text);
}

void Alert::LayOut() {
    constexpr int32_t kBelowButtons = 35, kBelowText = 25;
    Rect screen = {};
    WGetScreenInfo(1, &screen, nullptr);
    // The buttons come first, because their row and height decide how much room FitMessage has.
    const int32_t row = MakeButtons();
    int32_t high = 0;
    for (const Rect& button : m_buttons) high = std::max(high, RectHeight(&button));
    FitMessage(row, high + kBelowButtons, screen);
    Rect text = {};
    // Without memory for the message the rectangle stays empty, and the window shows just its
    // buttons.
    if (m_message) TGetOuterRect(m_message, &text);
    const int32_t width = std::max(row, RectWidth(&text)) + 2 * kMargin;
    if (m_message)
        TOffset(m_message, {int16_t(kMargin - text.top), int16_t((width - RectWidth(&text)) / 2 - text.left)});
    // The narrower of row and text is centered in the window.
    int32_t left = (width - row) / 2;
    if (m_buttons.size() == 1) left += (row - RectWidth(&m_buttons[0])) / 2;
    for (Rect& button : m_buttons) {
        // The text begins at 10, so 25 below its height leaves 15 pixels between text and buttons.
        // The window's height adds 35, which leaves 10 under the highest button.
        button = MakeRect(RectHeight(&text) + kBelowText, left, RectHeight(&button), RectWidth(&button));
        left = button.right + kGap;
    }
    const int32_t height = RectHeight(&text) + high + kBelowButtons;
    m_size = MakeRect(m_alert.v, m_alert.h, height, width);
    Rect its, seen;
    WGetScreenRect({m_size.top, m_size.left}, &its);
    const bool isPlaced = m_alert.h < INT16_MAX - 1 && m_alert.v < INT16_MAX - 1;
    // A place where no part of the window would be on its screen is dropped too, for example one
    // saved with another monitor. The window then goes to the middle, with a third of the free
    // height above it: 300 for 180 on a screen of 1080.
    if (!isPlaced || !DSectRect(&m_size, &its, &seen))
        m_size = MakeRect(screen.top + (RectHeight(&screen) - height) / 3,
                          screen.left + (RectWidth(&screen) - width) / 2, height, width);
}

void Alert::Draw() {
    Rect all;
    WGetRect(m_window, &all);
    const WSetupScope setup(m_window);
    DSelectNormPen(kFace, 0xFFFFFF);
    DPaintRect(&all);
    // Equal heights mean that nothing was added around the window, such as a title bar.
    if (Rect framed; WGetFrameRect(m_window, &framed) && RectHeight(&framed) == RectHeight(&all)) {
        DSelectNormPen(kTextColor, 0);  // without a window manager there is no other frame
        DFrameRect(&all);
    }
    if (m_message) DDrawTextRecPlain(m_message);
    for (int32_t i = 1; i <= int32_t(m_buttons.size()); i++) {
        const Rect& button = m_buttons[size_t(i - 1)];
        const std::string& label = m_alert.buttons[size_t(i - 1)];
        // A pressed button comes up again while the mouse is off it, to show that letting go there
        // does nothing.
        const bool isDown = i == m_pressed && m_isOver;
        Rect r = button;
        // The default button has its frame outside, the focus is drawn inside, so one button can
        // show both.
        if (i == m_alert.defaultButton) {
            DInsetRect(&r, -1, -1);
            DSelectNormPen(kTextColor, 0);
            DFrameRect(&r);
        }
        SysDrawPushButton(&button, isDown ? kSysOn : kSysOff);
        r = button;
        if (isDown) DOffsetRect(&r, 1, 1);
        DDrawTextInRect(&r, kAlignCenter | kCenterVertically, Bytes(label), int32_t(label.size()),
                        gStandardFonts.dialog, uint64_t{kNoColor} << 32 | (IsGray(i) ? kGrayText : kTextColor));
        if (i == m_focus) SysDrawFocusFrame(kFocusInside, &button);
    }
}

// Gray buttons count as no button, so the mouse can neither press nor focus them.
int32_t Alert::ButtonAt(Point p) const {
    for (size_t i = 0; i < m_buttons.size(); i++)
        if (DPtInRect(PackPoint(p), &m_buttons[i]) && !IsGray(int32_t(i + 1))) return int32_t(i + 1);
    return 0;
}

void Alert::End(int32_t answer) {
    m_answer = answer;
    m_loop.End();
}
// The other button never ends the alert. When it is gray, a key that reaches it does nothing.
void Alert::Press(int32_t button) {
    if (button == m_alert.otherButton) {
        if (m_alert.otherWork) m_alert.otherWork();
    } else {
        End(button);
    }
}

void Alert::Scroll(int32_t code) {
    const WSetupScope setup(m_window);
    if (m_message) TScroll(m_message, code);
}
void Alert::Key(const WEvent& event) {
    const int32_t count = int32_t(m_buttons.size());
    // Goes around at both ends: from button 1 of 3, a step of -1 gives (1 - 1 - 1 + 3) % 3 + 1 =
    // 3. At most one button is gray, so with two or more buttons the loop finds another.
    const auto move = [&](int32_t by) {
        if (!count) return;
        do m_focus = (m_focus - 1 + by + count) % count + 1;
        while (IsGray(m_focus));
        WInvalRect(m_window, nullptr);
    };
    // Return takes the default button wherever the focus is; Enter and the space bar take the one
    // with the focus.
    switch (event.input.virtualKey) {
        case vkReturn:
            return Press(m_alert.defaultButton);
        case vkEnter:
            return Press(m_focus);
        case vkEscape:
            return End(kAlertClosed);
        case vkRight:
        case vkDown:
            return move(1);
        case vkLeft:
        case vkUp:
            return move(-1);
        case vkPageUp:
            return Scroll(6);
        case vkPageDown:
            return Scroll(7);
        case vkAscii:
            if (event.input.character == '\t') return move(event.input.modifiers & kShiftModifier ? -1 : 1);
            if (event.input.character == ' ') Press(m_focus);
            return;
        default:
            return;
    }
}

int32_t Alert::Handle(WEvent* event) {
    switch (event->what) {
        case weWindDraw:
            Draw();
            break;
        case weCloseBox:
            End(kAlertClosed);
            break;
        case weWindDestroy:  // others may destroy it when the engine ends
            // Cleared so that the destructor doesn't destroy the window again. If a button has
            // already ended the loop, its answer stays.
            m_window = nullptr;
            if (!m_loop.HasEnded()) End(kAlertClosed);
            break;
        case weKey:
            Key(*event);
            break;
        case weMouseWheel:
            if (!event->input.wheelAxis) Scroll(event->input.wheelDelta > 0 ? 2 : 3);
            break;
        case weMouseDown:
            // A press on the scroll bar belongs to the text, and mustn't change the pressed button
            // or the focus.
            if (m_message && TFindPart(m_message, event->input.where) == kInVerticalBar) {
                const WSetupScope setup(m_window);
                TPress(m_message, event->input.where, event->input.modifiers);
                break;
            }
            m_pressed = ButtonAt(event->input.where);
            m_isOver = m_pressed;
            if (m_pressed) m_focus = m_pressed;
            WInvalRect(m_window, nullptr);
            break;
        case weMouseMove:
            // Acts only when the mouse crosses the button's edge, which saves redrawing at each
            // move.
            if (m_pressed && m_isOver != (ButtonAt(event->input.where) == m_pressed)) {
                m_isOver = !m_isOver;
                WInvalRect(m_window, nullptr);
            }
            break;
        case weMouseUp: {
            // Cleared before Press, since otherWork may run there while the alert stays open. The
            // press counts only when the mouse is let go over the same button.
            const int32_t pressed = std::exchange(m_pressed, 0);
            if (!pressed) break;
            WInvalRect(m_window, nullptr);
            if (ButtonAt(event->input.where) == pressed) Press(pressed);
            break;
        }
        default:
            return 0;
    }
    return 1;
}

int32_t Alert::Run() {
    // The order matters: the user interface is started only on a suitable thread, and not while
    // the engine quits.
    if (!(IsUIThreadContext() || ThIsStartUpThread()) || IsQuitRequested() || !WStartUserInterface())
        return kAlertNotShown;
    LayOut();
    uint8_t title[256];  // a window without a title gets one from some desktops
    CToPStr(m_alert.title.empty() && MGApp() ? MGApp()->GetAppName() : m_alert.title.c_str(), title);
    // The handler captures nothing, so it can be a plain function; the Alert travels as the
    // window's number.
    const auto handle = [](WEvent* event, uint64_t alert, Wind_t*) {
        return reinterpret_cast<Alert*>(alert)->Handle(event);
    };
    m_window = WCreate(kAlertStyle, title, handle, &m_size, 0, 1, reinterpret_cast<uint64_t>(this));
    if (!m_window) return kAlertNotShown;
    // Set before the loop, so that others can close the alert while Run still waits.
    if (m_alert.shown) *m_alert.shown = m_window;
    PlaceHelpWindowForDialog(m_window);
    m_loop.Run();
    return m_answer;
}

}  // namespace

// The temporary lives until the answer has been returned, then its destructor removes the window.
int32_t ShowAlertWindow(const AlertWindow& alert) {
    return Alert(alert).Run();
}
