// A host has a window for a panel.
#include "server/AppServices.h"

#include <functional>

#include "Texts.h"
#include "context/Contexts.h"
#include "execsys/EContext.h"
#include "heapobjs/OHExtension.h"
#include "panel/PanelOfVI.h"
#include "panel/PanelOpening.h"
#include "panel/WindowAreas.h"
#include "qxrt/HostWindows.h"
#include "server/References.h"
#include "windows/Windows.h"
#include "windows/WindowsFixture.h"
#include "wuq_shared/IUnknown.h"

namespace {

// Plays the host's part of the interface: it makes plain X windows, offers the one in offered when
// asked, and writes down what it is told, so that a test can compare the record afterwards.
class Host final : public IAssimilatedWindowProvider {
public:
    int32_t QueryInterface(const void*, void**) override { return -1; }
    // The count starts at 0 and Release deletes nothing, since the test keeps its host on the
    // stack. A count of 0 at the end therefore shows that the services have let go of it.
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    int32_t Initialize(uint64_t argument) override { return int32_t(argument); }
    int32_t Uninitialize(uint64_t) override { return 0; }
    int32_t CreateNativeWindow(_XDisplay* display, uint64_t width, uint64_t height, unsigned long* window) override {
        *window =
            XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, unsigned(width), unsigned(height), 0, 0, 0);
        return 0;
    }
    int32_t DestroyNativeWindow(_XDisplay* display, unsigned long window) override {
        return XDestroyWindow(display, window), 0;
    }
    int32_t DetachNativeWindow(_XDisplay*, unsigned long window) override { return detached = window, 0; }
    int32_t Reserved(uint64_t) override { return 0; }
    int32_t AttachWindowQuery(int32_t, uint64_t word, uint32_t, const char*, ConstPStr, unsigned long* window,
                              uint64_t*) override {
        // Runs before anything is answered, so that a test can end the services in the middle of
        // this call.
        if (onQuery) onQuery();
        *window = offered;
        // A match gives 0, which is success. With wantedWord 1, the word 1 gives 0 and the word 0
        // gives 1.
        return word != wantedWord;
    }
    uint32_t WindowFlagsQuery(uint64_t window, uint32_t, const char*, ConstPStr, uint32_t) override {
        EXPECT_NE(0u, references) << "it may have gone";
        EXPECT_EQ(offered, window);
        return hides;
    }
    void WindowStateNotice(uint32_t, const char*, ConstPStr name, uint32_t state) override {
        notices += StrOf(name) + std::to_string(state);
    }
    std::function<void()> onQuery;
    uint32_t references = 0, hides = 0;
    uint64_t wantedWord = 0;
    unsigned long offered = 0, detached = 0;
    std::string notices;
};

struct AppServicesThreadTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());
    }
    // Programs don't run here, but the host is to find this thread to be that of the user interface.
    template <class Request>
    static int32_t Ask(const Request& request) {
        // The context lives in this call's frame, so it is taken from the thread again before
        // returning; otherwise the thread would keep a pointer to something that is gone.
        EContext thread;
        SetCurrentEContext(&thread);
        const int32_t result = request();
        SetCurrentEContext(nullptr);
        return result;
    }
};

TEST_F(AppServicesThreadTest, APanelOpensInAWindowOfItsHost) {
    const TestContext context;
    const uint32_t application = QXContextGetThisAppRefnum(context);
    Host host;
    I_QXAppServices* services = nullptr;
    EXPECT_EQ(1, QXGetAppServices(application, nullptr, &services));
    ASSERT_EQ(0, Ask([&] { return QXGetAppServices(application, &host, &services); }));
    // Starts as a pointer that isn't null, so that the check below proves that a refused query
    // clears it.
    void* other = &host;
    EXPECT_EQ(int32_t(0x80004002), services->QueryInterface(&kIUnknownId, &other));
    EXPECT_EQ(nullptr, other);
    EXPECT_EQ(0, Ask([&] { return services->Initialize(0); }));
    // The new window's number goes into host.offered, which is also what the host answers to later
    // queries.
    ASSERT_EQ(0, Ask([&] { return services->AttachWindow(300, 200, &host.offered); }));

    VirtualInstrument* const vi = NewTestVI("Hosted.vi", context);
    LoadPanelOf(*vi, 0);
    PanelOpenOptions options;
    // The first word names an X window directly. The second opening below leaves it 0 and gives a
    // word for AttachWindowQuery instead.
    options.hostWords[0] = host.offered;
    vi->windowFlags = kFrameMenuBar | kFrameStatePanel;
    vi->windowKind = kModalStyle | kDecoratedStyle;
    // Makes WindowFlagsQuery answer 1, which takes kFrameMenuBar out of the two frame flags set
    // above and leaves kFrameStatePanel.
    host.hides = 1;
    XMapWindow(gDisplay, host.offered);
    ASSERT_TRUE(OpenFrontPanel(vi, options));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    EXPECT_EQ(host.offered, WGetXWindow(window));
    EXPECT_TRUE(WIsAssimilated(window));
    EXPECT_EQ(kFrameStatePanel, HeapExtension(vi->GetFPHeap())->winFlags) << "the host has a menu bar of its own";
    Pump();
    EXPECT_EQ("Hosted.vi1", host.notices) << "it is shown";
    // Resized through X itself, so the new width of 200 can reach the window's record just by way
    // of the events that Pump handles.
    XResizeWindow(gDisplay, host.offered, 200, 100);
    Pump();
    EXPECT_TRUE(WIsVisible(window));
    Rect place;
    WGetContentRect(window, &place);
    EXPECT_EQ(200, place.right - place.left) << "it hears what happens to it";
    const WindHandle beside = Make('a', kDecoratedStyle);
    Pump();
    EXPECT_TRUE(WIsActive(beside)) << "a dialog in the host's window doesn't hold up the others";
    WDestroy(beside);
    ClosePanel(vi->GetFPHeap());
    Pump();
    EXPECT_EQ(host.offered, host.detached);
    EXPECT_NE(std::string::npos, host.notices.find("Hosted.vi4")) << host.notices;

    // Ending the services gives up the host while the caller still holds its own reference to
    // them; that one goes with Release afterwards.
    EXPECT_EQ(0, Ask([&] { return services->Uninitialize(0); }));
    EXPECT_EQ(int32_t(0x80004005), Ask([&] { return services->DetachWindow(host.offered); })) << "it has ended";
    EXPECT_EQ(0u, host.references);
    services->Release();

    // It may end while it is asked.
    ASSERT_EQ(0, Ask([&] { return QXGetAppServices(application, &host, &services); }));
    // WindowFlagsQuery expects a count above 0, so the host has to stay held until the opening is
    // through with it, even though the services end here. The opening still succeeds, and then the
    // count is 0.
    host.onQuery = [&] { EXPECT_EQ(0, Ask([&] { return services->Uninitialize(0); })); };
    options.hostWords[0] = 0;
    options.hostWords[1] = host.wantedWord = 1;
    EXPECT_TRUE(OpenFrontPanel(vi, options));
    EXPECT_EQ(0u, host.references);
    ClosePanel(vi->GetFPHeap());
    Pump();
    services->Release();
    DisposeInstrument(*vi);
}

}  // namespace
