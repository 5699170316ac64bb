/*
 * Draws a picture with lines of text in a window, for the start window and the about box. The
 * constructor of PictureWindow loads the picture and opens the window; if a step fails, the object
 * exists without a window, so callers ask IsOpen. Show stores the lines and draws at once, while
 * Handle redraws them on request and ends the loop in which WaitForUser waits. The start window
 * lives in gStart until CloseStartWindow, the about box only during ShowAboutBox.
 */
#include "editor/StartWindow.h"

#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "context/ContextService.h"
#include "dialogs/ModalLoop.h"
#include "editor/Documents.h"
#include "execsupp/ErrorClusters.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "protocols/TSListener.h"
#include "qxrt/Files.h"
#include "qxrt/Images.h"
#include "qxrt/MemoryManager.h"
#include "windows/Display.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kAboutTexts = 316, kProductTexts = 325, kLaunchTexts = 10003, kOpenTexts = 15001;
enum AboutText : int32_t { kVersion = 1, kAvailable = 2, kUsed = 4 };
constexpr int32_t kName = 8;  // an entry in the launch texts

std::string Filled(int32_t list, int32_t entry, std::initializer_list<std::string_view> values) {
    return FillText(GetAppIndString(list, entry), values);
}

// Places of the lines on the picture.
constexpr Rect kProductPlace = {387, 23, 407, 423}, kStatusPlace = {407, 23, 427, 423},
               kAboutPlace = {216, 526, 236, 748};
struct Line {
    Rect place;
    std::string text;
};

class PictureWindow {
public:
    explicit PictureWindow(uint32_t style) {
        PathRef file;
        if (!IsDisplayNamed() || !WStartUserInterface() || FResDir(&file)) return;
        if (IGetFile(&file.Append("pictures").Append("start.png"), &m_image, 0)) return;
        Rect picture, screen = {};
        IGetRect(m_image, &picture);
        WGetScreenInfo(1, &screen, nullptr);
        // Adding both edges also centers the picture on a screen that doesn't begin at 0: with
        // edges 1920 and 3840 and a width of 800, the offset is 2480, which is 1920 + 560. This
        // counts on a picture rectangle that begins at 0.
        DOffsetRect(&picture, (screen.left + screen.right - RectWidth(&picture)) / 2,
                    (screen.top + screen.bottom - RectHeight(&picture)) / 2);
        const auto handle = [](WEvent* event, uint64_t self, Wind_t*) {
            return reinterpret_cast<PictureWindow*>(self)->Handle(*event);
        };
        m_window = WCreate(style, AsPStr(GetAppIndString(kLaunchTexts, kName)), handle, &picture, 0, 1,
                           reinterpret_cast<uint64_t>(this));
    }
    ~PictureWindow() {
        // The window goes before the image, which Draw needs, and m_window is already null while
        // WDestroy runs.
        if (m_window) WDestroy(std::exchange(m_window, nullptr));
        IRelease(m_image);
    }
    // The window holds the object's address for its events, and a copy would destroy the same
    // window a second time.
    PictureWindow(const PictureWindow&) = delete;
    PictureWindow& operator=(const PictureWindow&) = delete;

    bool IsOpen() const { return m_window; }
    void Show(std::vector<Line> lines) {  // draws at once, as nobody may handle the window's events for a while
        m_lines = std::move(lines);
        if (!m_window) return;
        WInvalRect(m_window, nullptr);
        WUpdate(m_window);
    }
    void WaitForUser() { m_loop.Run(); }

private:
    int32_t Handle(const WEvent& event) {
        switch (event.what) {
            case weWindDraw:
                Draw();
                return 1;
            case weWindDestroy:  // other code may close the window when the engine ends
                // Null, so that neither Show nor the destructor uses the window again.
                m_window = nullptr;
                m_loop.End();
                return 1;
            case weCloseBox:
            case weMouseUp:
                m_loop.End();
                return 1;
            case weKey:
                // Other keys are taken too, but don't close the picture.
                if (event.input.virtualKey == vkEscape || event.input.virtualKey == vkReturn) m_loop.End();
                return 1;
            default:
                return 0;
        }
    }
    void Draw() const {
        constexpr uint64_t kPlain = uint64_t{0xFFFFFF} << 32;
        Rect picture;
        IGetRect(m_image, &picture);
        const WSetupScope setup(m_window);
        // The picture goes first and covers the text of the last drawing; otherwise a new message
        // would be written over the old one.
        IDraw(m_image, nullptr, &picture, kPlain, kPlain);
        const auto draw = [](const Rect& place, const std::string& text) {
            constexpr uint64_t kWhiteText = uint64_t{kNoColor} << 32 | 0xFFFFFF;
            DDrawTextInRect(&place, kCenterVertically, reinterpret_cast<const uint8_t*>(text.data()),
                            int32_t(text.size()), gStandardFonts.application, kWhiteText);
        };
        draw(kProductPlace, GetAppIndString(kProductTexts, 1));
        for (const Line& line : m_lines) draw(line.place, line.text);
        DFlush();
    }

    int32_t m_image = 0;
    WindHandle m_window = nullptr;
    std::vector<Line> m_lines;
    ModalLoop m_loop;
};
PictureWindow* gStart;
bool gIsAboutShown;

}  // namespace

void ShowStartWindow() {
    if (gStart) return;
    gStart = new PictureWindow(0);
    // Without a window the object goes at once, and the launch messages, finding gStart null, do
    // nothing.
    if (!gStart->IsOpen()) return CloseStartWindow();
    WorkWhileWaiting(20);  // gives the desktop time to show the window
}
void CloseStartWindow() {
    delete std::exchange(gStart, nullptr);
}
void UpdateLaunchMessage(int32_t number) {
    if (!gStart) return;
    // Gives 64 where pointers have 8 bytes.
    const std::string bits = std::to_string(8 * sizeof(void*));
    gStart->Show({{kStatusPlace, Filled(kLaunchTexts, number,
                                        {GetAppIndString(kLaunchTexts, kName), bits, MGApp()->GetVersionString()})}});
}
void ShowLaunchDocument(const std::string& name) {
    if (gStart) gStart->Show({{kStatusPlace, Filled(kOpenTexts, 1, {name})}});
}

void ShowAboutBox() {
    if (OpenOwnAboutVI()) return;
    // Events are handled while the box waits for the user, so a second request can come in the
    // meantime.
    if (gIsAboutShown) return WBeep();
    PictureWindow about(kModalStyle | kFrontModalStyle | kDecoratedStyle | kCloseBoxStyle);
    if (!about.IsOpen()) return;
    // Set after the check, as a box that couldn't open must not block later requests.
    gIsAboutShown = true;
    MemStatsRecord memory = {};
    DSMemStats(&memory);
    std::string server;
    GetTCPServerStatus(QXContextGetDefault(), &server);
    std::vector<std::string> texts = {Filled(kAboutTexts, kUsed, {std::to_string(memory.totAllocSize / 1024)})};
    if (memory.totFreeSize)
        texts.push_back(Filled(kAboutTexts, kAvailable, {std::to_string(memory.totFreeSize / 1024)}));
    texts.push_back(std::move(server));
    std::vector<Line> lines = {
        {kStatusPlace,
         Filled(kAboutTexts, kVersion, {GetAppIndString(kLaunchTexts, kName), MGApp()->GetVersionString()})}};
    // Each line is placed one height, 20, below the last: 216 to 236, 236 to 256, 256 to 276. If
    // no free memory is reported there are two lines, and the server's status moves up.
    Rect place = kAboutPlace;
    for (std::string& text : texts) {
        lines.push_back({place, std::move(text)});
        DOffsetRect(&place, 0, RectHeight(&place));
    }
    about.Show(std::move(lines));
    about.WaitForUser();
    gIsAboutShown = false;
}
