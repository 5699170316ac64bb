/*
 * Shows a scene view in a window of its own, which lives as long as its reference count. The
 * window system calls the static Handle, which finds the object through the window's refCon and
 * passes the event on. Draw events go to the stage, and a mouse press starts a loop that feeds the
 * view until the button is up, tracking is aborted or the view declines. The close box only hides
 * the window. Access to the view's mouse handling is made under ScnLock.
 */
#include "qxscene/SceneWindow.h"

#include <memory>
#include <utility>

#include "QXManager/ImagePort.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelCursors.h"
#include "panel/PanelOpening.h"
#include "qxrt/ImageData.h"
#include "qxscene/SceneStage.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kSceneStyle = kRenderStyle | kDecoratedStyle | kCloseBoxStyle | kResizableStyle | kMinimizableStyle;
// Pins the combined value: a changed style constant stops the build here.
static_assert(kSceneStyle == 0x100003C);

class ScenesWindow final : public SceneWindow {
public:
    ScenesWindow(WindHandle window, std::unique_ptr<SceneStage> stage) : m_window(window), m_stage(std::move(stage)) {}
    ~ScenesWindow() {
        // With refCon at 0, Handle ignores events that hiding and destroying still cause. The
        // stage goes before the window, because its context draws on it.
        WSetRefCon(m_window, 0);
        WHide(m_window);
        m_stage.reset();
        WDestroy(m_window);
    }
    void AddRef() override { m_references++; }
    void Release() override {
        if (!--m_references) delete this;
    }
    SceneView* View() override { return &m_stage->View(); }
    Rect GetContentRect() override {
        Rect r;
        WGetContentRect(m_window, &r);
        return r;
    }
    void SetSize(const Rect& content) override { WSize(m_window, &content, 0, 0); }
    std::string GetTitle() override {
        // A Pascal string: a length byte and up to 255 characters.
        uint8_t title[256] = {};
        WGetTitle(m_window, title);
        return PStrToStdString(title);
    }
    void SetTitle(const std::string& title) override { WSetTitle(m_window, AsPStr(title)); }
    uint32_t GetState() override;
    void SetState(uint32_t state) override;
    bool RedrawsWhileDragged() override { return m_redrawsWhileDragged; }
    void RedrawWhileDragged(bool on) override { m_redrawsWhileDragged = on; }
    void Render() override { m_stage->Render(nullptr); }
    void Invalidate() override {
        const WSetupScope setup(m_window);
        WInvalRect(m_window, nullptr);
    }
    MgErr GetImage(ImageData* image) override;

    static int32_t Handle(WEvent* event, uint64_t refCon, Wind_t*);

private:
    void Handle(const WEvent& event);
    void FollowMouse(const InputEvent& press);
    bool StepMouse(SceneView::Phase phase, uint32_t keys, Point where);
    void UpdateCursor(const InputEvent& at);

    const WindHandle m_window;
    std::unique_ptr<SceneStage> m_stage;
    // Starts with the creator's own reference, which NewSceneWindowRefnum takes over. Release
    // deletes the object at 0.
    int32_t m_references = 1;
    bool m_redrawsWhileDragged = true;
};

// The index is the state that GetState and SetState deal in: 0 normal, 1 minimized, 2 maximized, 3
// hidden. kHidden in Handle relies on this order.
constexpr int32_t kWindowStates[] = {kNormalWindow, kMinimizedWindow, kMaximizedWindow, kHiddenWindow};

uint32_t ScenesWindow::GetState() {
    const int32_t its = WGetWindowState(m_window);
    // The search ends at the last index without comparing it, so a window state that isn't in the
    // table also reads as 3.
    uint32_t state = 0;
    while (state < std::size(kWindowStates) - 1 && kWindowStates[state] != its) state++;
    return state;
}
void ScenesWindow::SetState(uint32_t state) {
    const bool isKnown = state < std::size(kWindowStates);
    if (!isKnown) DbgMsg(kDWarnInternal) << "Bad scene window state";
    // An unknown state falls back to normal, but with false as the last argument: 0 passes
    // kNormalWindow and true, 7 passes kNormalWindow and false.
    const int32_t wanted = isKnown ? kWindowStates[state] : int32_t{kNormalWindow};
    WSetWindowState(m_window, wanted, isKnown && (wanted == kNormalWindow || wanted == kMaximizedWindow));
}

// Another view sees the same, and draws it on an image.
MgErr ScenesWindow::GetImage(ImageData* data) {
    const Rect content = GetContentRect();
    // The content's size, moved to the origin: top 100, left 50, bottom 300, right 350 becomes 0,
    // 0, 200, 300.
    const Rect r = {0, 0, int16_t(RectHeight(&content)), int16_t(RectWidth(&content))};
    const WSetupScope setup(m_window);
    int32_t image = 0;
    if (const MgErr err = ICreatePixmap(m_window, &r, 0, &image, 0)) return err;
    const std::unique_ptr<SceneStage> copy = SceneStage::OffScreen(r.right, r.bottom, &m_stage->View());
    if (copy) {
        // Render draws on the current port, so this one must be in place during the call and gone
        // before the image is converted.
        const ImagePort port(image);
        copy->Render(&r);
    }
    const MgErr err = copy ? IImageToImageData(image, 24, data) : MgErr{kErrNoMemory};
    IRelease(image);
    return err;
}

// Events.

int32_t ScenesWindow::Handle(WEvent* event, uint64_t refCon, Wind_t*) {
    // During WCreateEx there is no object yet, and the destructor sets refCon back to 0.
    if (auto* const window = reinterpret_cast<ScenesWindow*>(refCon)) {
        // Handling an event can lead to a Release; the hold is there so that the object outlasts
        // its own method.
        const SceneWindowHold hold(*window);
        window->Handle(*event);
    }
    return 0;
}
void ScenesWindow::Handle(const WEvent& event) {
    constexpr uint32_t kHidden = 3;
    switch (event.what) {
        case weMouseDown:
            return FollowMouse(event.input);
        case weMouseMove:
        case weMouseIdle:
            return UpdateCursor(event.input);
        case weWindSize: {
            const Rect r = GetContentRect();
            // The stage takes the new size first, so that the redraw asked for next fits it.
            m_stage->Resize(RectWidth(&r), RectHeight(&r));
            return Invalidate();
        }
        case weWindDraw:
            return Render();
        case weCloseBox:
            return SetState(kHidden);
        default:
            return;
    }
}

// Shift gives 1, the menu key 2, both together 3.
uint32_t SceneKeys(uint32_t modifiers) {
    return (modifiers & kShiftModifier ? 1u : 0) + (modifiers & kMenuModifier ? 2u : 0);
}
void ScenesWindow::UpdateCursor(const InputEvent& at) {
    uint16_t mode = 0;
    // Stays -1 when the mouse mode is 0; the keys matter only in another mode.
    int32_t cursor = -1;
    {
        const ScnLock hold;
        SceneView& view = m_stage->View();
        view.Get(SceneView::kMouseMode, &mode, sizeof mode);
        if (mode) cursor = ScnCursorForMode(view.ModeForKeys(SceneKeys(at.modifiers)));
    }
    SetObjCursor(cursor, m_window);
}

bool ScenesWindow::StepMouse(SceneView::Phase phase, uint32_t keys, Point where) {
    // Locked for one step only, so the scene isn't blocked while FollowMouse waits for the next
    // event.
    const ScnLock hold;
    return m_stage->View().FollowMouse(phase, keys, where.h, where.v);
}
void ScenesWindow::FollowMouse(const InputEvent& press) {
    constexpr uint32_t kPauseMs = 50;
    // Taken once at the press: keys pressed or let go during the drag change nothing.
    const uint32_t keys = SceneKeys(press.modifiers);
    // A view that declines the press ends it here, before WStartTrack, so no WEndTrack is due.
    if (!StepMouse(SceneView::kPress, keys, press.where)) return;
    WStartTrack(0);
    for (bool goesOn = true; goesOn;) {
        WEvent event;
        WGetTrackEvent(&event, kPauseMs);
        if (event.what == weAbortTrack) {
            // An aborted drag ends without a release step and without the redraw below.
            StepMouse(SceneView::kCancel, 0, {});
            break;
        }
        if (event.what == weMouseUp || event.what == weMouseMove) {
            const bool isUp = event.what == weMouseUp;
            // The step stands before !isUp on purpose: the other way round, && would skip it on
            // mouse up, and the view would never get its release.
            goesOn = StepMouse(isUp ? SceneView::kRelease : SceneView::kMove, keys, event.input.where) && !isUp;
        }
        if (m_redrawsWhileDragged) Invalidate();
    }
    WEndTrack();
}

}  // namespace

SceneWindow* CreateSceneWindow() {
    constexpr int32_t kTitle = 15002;
    constexpr int16_t kSize = 200;
    uint8_t title[256];
    if (!MGApp() || RGetStrResource(MGApp()->GetAppResFile(), kTitle, title)) return nullptr;
    Rect r = {0, 0, kSize, kSize};
    PinRectToScreen(kSceneStyle, &r);
    const WindHandle window = WCreateEx(kSceneStyle, title, ScenesWindow::Handle, &r, 0, 0, 0, 0);
    if (!window) return nullptr;
    // The context is made on the window, so the window comes first and has to be destroyed by hand
    // if there is no stage. From the constructor on, the object owns both.
    std::unique_ptr<SceneStage> stage = SceneStage::OnWindow(window, kSize, kSize);
    if (!stage) {
        WDestroy(window);
        return nullptr;
    }
    auto* const made = new ScenesWindow(window, std::move(stage));
    // Set last, as events reach the object from here on.
    WSetRefCon(window, reinterpret_cast<uint64_t>(made));
    return made;
}
