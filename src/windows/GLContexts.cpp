/*
 * Draws with OpenGL through GLX, on a window or into a pixmap of the X server. The library is
 * loaded at run time, and GLXInitSupport chooses the visual and colormap for windows; both
 * functions that make contexts call it first, because all later code uses gGL without a test. A
 * caller makes a context current, draws, and calls PresentGL, which swaps or flushes a window, or
 * copies the pixmap to the current port. PresentGL also releases the context, so each frame begins
 * with MakeCurrent. Destroy the contexts while the display is still open, since their destructors
 * send requests to it.
 */
#include "windows/GLContexts.h"

#include <GL/glx.h>  // first, since it needs macros that windows/X11.h removes
#include <dlfcn.h>
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>
#include <utility>

#include "QXManager/Pixels.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Images.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

// A name added here becomes both a field of GLLibrary and a lookup in LoadGL. OpenGL then counts
// as missing where the library lacks that function.
#define GL_FUNCTIONS(F)                                                                                   \
    F(glXQueryExtension)                                                                                  \
    F(glXQueryVersion)                                                                                    \
    F(glXChooseVisual)                                                                                    \
    F(glXCreateContext)                                                                                   \
    F(glXDestroyContext) F(glXMakeCurrent) F(glXSwapBuffers) F(glXCreateGLXPixmap) F(glXDestroyGLXPixmap) \
        F(glGetError) F(glFlush) F(glFinish)
// decltype takes the type of each pointer from the GLX headers without making the program link
// with libGL.
struct GLLibrary {
#define F(name) decltype(&::name) name;
    GL_FUNCTIONS(F)
#undef F
};
const GLLibrary* gGL;  // loaded when it is first needed

struct Support {
    // Tells a failed check from one not yet made, as both leave visual null.
    bool isChecked = false;
    XVisualInfo* visual = nullptr;  // the visual for windows
    Colormap colormap = 0;
    bool isDoubleBuffered = true;
};
Support gSupport;

// Sets gGL only when every function was found, so a non-null gGL means that each pointer can be
// called. The library stays open because gGL points into it.
bool LoadGL() {
    static GLLibrary functions;
    if (gGL) return true;
    void* const library = dlopen("libGL.so.1", RTLD_NOW);
    if (!library) return false;
    bool complete = true;
#define F(name) complete &= (functions.name = reinterpret_cast<decltype(&::name)>(dlsym(library, #name))) != nullptr;
    GL_FUNCTIONS(F)
#undef F
    if (complete) gGL = &functions;
    return complete;
}

// Switches off accelerated drivers where they would load a second version of a library that is in use.
void AvoidBrokenDrivers() {
    struct stat status;
    // The second call overwrites status, so the test for a regular file concerns libLLVMCodeGen.so
    // alone.
    if (stat("/usr/lib/dri/swrast_dri.so", &status) || stat("/usr/lib/libLLVMCodeGen.so", &status) ||
        !S_ISREG(status.st_mode))
        return;
    fputs(
        "Qarnix: disabling accelerated system GL drivers due to incompatible linkage.\n"
        "Set LIBGL_DRIVERS_PATH manually to override.\n",
        stderr);
    // The final 0 keeps a path that the user has set. This must happen before OpenGL looks for its
    // drivers, which is why CheckSupport calls it before LoadGL.
    setenv("LIBGL_DRIVERS_PATH", "/nonexistent", 0);
}

XVisualInfo* ChooseVisual(bool isDouble) {
    // The list ends at its first 0. Without double buffering, the 0 in place of GLX_DOUBLEBUFFER
    // ends it early, and GLX then considers only single-buffered visuals. The caller frees the
    // result with XFree.
    int attributes[] = {GLX_RGBA, GLX_RED_SIZE,
                        1,        GLX_BLUE_SIZE,
                        1,        GLX_GREEN_SIZE,
                        1,        GLX_DEPTH_SIZE,
                        1,        isDouble ? GLX_DOUBLEBUFFER : 0,
                        0};
    return gGL->glXChooseVisual(gDisplay, DefaultScreen(gDisplay), attributes);
}

bool CheckSupport() {
    AvoidBrokenDrivers();
    // LoadGL must come first, since gGL is null until it succeeds.
    if (!LoadGL() || !gGL->glXQueryExtension(gDisplay, nullptr, nullptr)) {
        DbgMsg(kDPrintf) << "glx extension not found";
        return false;
    }
    int major = 0, minor = 0;
    gGL->glXQueryVersion(gDisplay, &major, &minor);
    DbgMsg(kDPrintf) << "glXSupported, GLVersion major: " << major << " minor: " << minor;
    gSupport.isDoubleBuffered = true;
    gSupport.visual = ChooseVisual(true);
    // Falls back to a single buffer; PresentGL then flushes instead of swapping.
    if (!gSupport.visual) {
        gSupport.isDoubleBuffered = false;
        gSupport.visual = ChooseVisual(false);
    }
    if (!gSupport.visual) {
        DbgMsg(kDPrintf) << "Couldn't choose a visual";
        return false;
    }
    // A window whose visual differs from its parent's needs a colormap made for that visual, or
    // the server refuses to create it.
    gSupport.colormap =
        XCreateColormap(gDisplay, RootWindow(gDisplay, gSupport.visual->screen), gSupport.visual->visual, AllocNone);
    return true;
}

bool MakeCurrentOn(GLXDrawable drawable, GLXContext context) {
    if (gGL->glXMakeCurrent(gDisplay, drawable, context)) return true;
    DbgMsg(kDPrintf) << "Couldn't make current error ==" << gGL->glGetError();
    return false;
}

// Catches errors of the X server, which OpenGL functions don't return.
class XErrorTrap {
public:
    XErrorTrap() {
        // Waits until earlier requests are done, so that their errors still reach the previous
        // handler and aren't counted here.
        XSync(gDisplay, 0);
        gFailed = false;
        m_before = XSetErrorHandler([](Display*, XErrorEvent*) {
            gFailed = true;
            return 0;
        });
    }
    ~XErrorTrap() { XSetErrorHandler(m_before); }
    XErrorTrap(const XErrorTrap&) = delete;
    XErrorTrap& operator=(const XErrorTrap&) = delete;
    static bool HasFailed() {
        // Errors arrive later than the requests that cause them, so the flag means something only
        // after this wait. Ask before the trap ends, or a late error goes to the previous handler.
        XSync(gDisplay, 0);
        return gFailed;
    }

private:
    // Static because Xlib passes no pointer of the caller to the handler. All traps share it and
    // each new one clears it, so they must not be nested.
    static inline bool gFailed;
    XErrorHandler m_before;
};

class CGLXOnScreenGLContext final : public GLContext {
public:
    CGLXOnScreenGLContext(GLXContext context, WindHandle window) : m_context(context), m_window(window) {}
    ~CGLXOnScreenGLContext() override {
        // GLX puts off destroying a context for as long as it is current.
        GLXReleaseCurrent();
        gGL->glXDestroyContext(gDisplay, m_context);
    }
    void MakeCurrent() override {
        // Looked up at each call, because the window may be gone by now; 0 then stands for no
        // window.
        const unsigned long window = WIsWindow(m_window) ? WGetXWindow(m_window) : 0;
        if (!window || !MakeCurrentOn(window, m_context)) DbgMsg(kDWarnInternal) << "Couldn't make current";
    }
    void ReleaseCurrent() override { GLXReleaseCurrent(); }
    MgErr ResizeGL(int32_t, int32_t) override { return kErrNone; }
    void PresentGL(const Rect*) override {
        const unsigned long window = WIsWindow(m_window) ? WGetXWindow(m_window) : 0;
        if (gSupport.isDoubleBuffered && window)
            gGL->glXSwapBuffers(gDisplay, window);
        else
            gGL->glFlush();
        ReleaseCurrent();
    }
    bool IsDoubleBuffered() override { return gSupport.isDoubleBuffered; }

private:
    GLXContext m_context;
    WindHandle m_window;  // borrowed; the window may be destroyed first
};

// The pixmap and the context for drawing without a window.
struct OffScreen {
    GLXContext context = nullptr;
    GLXPixmap pixmap = 0;
    int32_t image = 0;
    int32_t width = 0, height = 0;

    OffScreen() = default;
    OffScreen(OffScreen&& other) noexcept { Swap(other); }
    // The old resources move into the other object and are freed by its destructor. ResizeGL
    // relies on this to dispose of the previous context and pixmap.
    OffScreen& operator=(OffScreen&& other) noexcept {
        Swap(other);
        return *this;
    }
    // Frees in the reverse order of Make: the GLX pixmap is built on the pixmap of the image, so
    // it goes first. It also cleans up after a Make that stopped halfway.
    ~OffScreen() {
        if (context) {
            GLXReleaseCurrent();
            gGL->glXDestroyContext(gDisplay, context);
        }
        if (pixmap) gGL->glXDestroyGLXPixmap(gDisplay, pixmap);
        if (image) IRelease(image);
    }
    void Swap(OffScreen& other) noexcept {
        std::swap(context, other.context);
        std::swap(pixmap, other.pixmap);
        std::swap(image, other.image);
        std::swap(width, other.width);
        std::swap(height, other.height);
    }

    MgErr Make(XVisualInfo* visual, int32_t newWidth, int32_t newHeight, GLXContext shared) {
        // The limit is 32767, because the sides of a Rect are stored in 16 bits.
        if (newWidth < 1 || newHeight < 1 || newWidth > INT16_MAX || newHeight > INT16_MAX) return kErrBadArg;
        // Tries a direct context first, then one that goes through the X server. Each attempt has
        // its own trap, so an error of the first doesn't count against the second.
        for (const int isDirect : {1, 0}) {
            const XErrorTrap trap;
            context = gGL->glXCreateContext(gDisplay, visual, shared, isDirect);
            if (context && !XErrorTrap::HasFailed()) break;
            context = nullptr;
        }
        if (!context) {
            DbgMsg(kDPrintf) << "CGLXOffScreenGLContext: Couldn't create GLX context";
            return kErrGeneric;
        }
        width = newWidth;
        height = newHeight;
        // The order is top, left, bottom, right: 640 by 480 gives {0, 0, 480, 640}.
        const Rect bounds = {0, 0, int16_t(height), int16_t(width)};
        // The depth has to be that of the visual, or no GLX pixmap can be made from the image.
        if (MgErr err = ICreatePixmap(nullptr, &bounds, visual->depth, &image, 0)) return err;
        int32_t depth;
        const XErrorTrap trap;
        pixmap = gGL->glXCreateGLXPixmap(gDisplay, visual, PixmapHostPixmap(image, &depth));
        if (pixmap && !XErrorTrap::HasFailed()) return kErrNone;
        // Keeps the destructor from destroying a pixmap that the server never made.
        pixmap = 0;
        DbgMsg(kDWarnInternal) << "Couldn't create glx pixmap";
        return kErrGeneric;
    }
};

class CGLXOffScreenGLContext final : public GLContext {
public:
    // Takes over the visual, which the destructor frees. It is kept because ResizeGL and TurnOver
    // need it again.
    CGLXOffScreenGLContext(XVisualInfo* visual, OffScreen&& first) : m_visual(visual), m_now(std::move(first)) {}
    ~CGLXOffScreenGLContext() override { XFree(m_visual); }
    void MakeCurrent() override { MakeCurrentOn(m_now.pixmap, m_now.context); }
    void ReleaseCurrent() override { GLXReleaseCurrent(); }
    MgErr ResizeGL(int32_t width, int32_t height) override {
        ReleaseCurrent();
        if (width == m_now.width && height == m_now.height) return kErrNone;
        // Builds the replacement completely before giving up the old one, so after a failure the
        // context still works at its old size. Passing the old context to Make lets the new one
        // share its display lists. The caller must make the context current again in any case.
        OffScreen next;
        if (next.Make(m_visual, width, height, m_now.context)) return kErrGeneric;
        m_now = std::move(next);
        return kErrNone;
    }
    void PresentGL(const Rect* destination) override {
        // The X server copies the pixmap next, so OpenGL must have finished drawing into it. This
        // needs the context, hence the release comes after it.
        gGL->glFinish();
        ReleaseCurrent();
        const Rect whole = {0, 0, int16_t(m_now.height), int16_t(m_now.width)};
        int32_t turned = 0;
        if (GetSetting("Invert3DPictImage")) TurnOver(whole, &turned);
        // White is in the upper 32 bits and black, 0, in the lower ones.
        constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
        IDraw(turned ? turned : m_now.image, &whole, destination ? destination : &whole, kBlackOnWhite, kBlackOnWhite);
        if (turned) IRelease(turned);
    }
    bool IsDoubleBuffered() override { return false; }

private:
    void TurnOver(const Rect& whole, int32_t* copy) const {  // copies the rows from the last to the first
        if (ICreatePixmap(nullptr, &whole, m_visual->depth, copy, 0)) return;
        int32_t depth;
        const Pixmap source = PixmapHostPixmap(m_now.image, &depth), destination = PixmapHostPixmap(*copy, &depth);
        const GC gc = XCreateGC(gDisplay, destination, 0, nullptr);
        // Copies one row at a time. With a height of 3, rows 0, 1 and 2 go to 2, 1 and 0.
        for (int row = 0; row < m_now.height; row++)
            XCopyArea(gDisplay, source, destination, gc, 0, row, unsigned(m_now.width), 1, 0, m_now.height - 1 - row);
        XFreeGC(gDisplay, gc);
    }

    XVisualInfo* m_visual;
    OffScreen m_now;
};

}  // namespace

MgErr GLXInitSupport() {
    // Returns before isChecked is set, so the check is still made once a display has been opened.
    if (!gDisplay) return kErrNotSupported;
    if (!gSupport.isChecked && !CheckSupport()) DbgMsg(kDPrintf) << "Failed to init GLX";
    // Also set after a failure, so that a missing OpenGL isn't searched for at every call.
    gSupport.isChecked = true;
    return gSupport.visual && gSupport.colormap ? kErrNone : kErrNotSupported;
}
void GLXReleaseSupport() {
    if (gSupport.visual) XFree(gSupport.visual);
    if (gSupport.colormap) XFreeColormap(gDisplay, gSupport.colormap);
    // Clears isChecked too, so the next use chooses a visual again. The loaded library is kept.
    gSupport = {};
}
void GLXReleaseCurrent() {
    if (gGL && gDisplay) gGL->glXMakeCurrent(gDisplay, 0, nullptr);
}
// A window must be created with this format for its context to work, since NewGLXOnScreenContext
// uses the same visual.
bool GetGLWindowFormat(GLWindowFormat* format) {
    if (GLXInitSupport()) return false;
    *format = {gSupport.visual->visual, gSupport.visual->depth, gSupport.colormap};
    return true;
}

std::unique_ptr<GLContext> NewGLXOnScreenContext(WindHandle window) {
    if (GLXInitSupport()) return nullptr;
    if (const GLXContext context = gGL->glXCreateContext(gDisplay, gSupport.visual, nullptr, 1))
        return std::make_unique<CGLXOnScreenGLContext>(context, window);
    DbgMsg(kDWarnInternal) << "Couldn't make gl context";
    return nullptr;
}
std::unique_ptr<GLContext> NewGLXOffScreenContext(int32_t width, int32_t height) {
    if (GLXInitSupport()) return nullptr;
    // Uses a visual of its own rather than the shared one for windows. A single buffer is
    // preferred, as an image is never swapped.
    XVisualInfo* visual = ChooseVisual(false);
    if (!visual) visual = ChooseVisual(true);
    if (!visual) {
        DbgMsg(kDWarnInternal) << "Couldn't create visual";
        return nullptr;
    }
    OffScreen first;
    // Zero means success, and the new object then owns both the visual and the pixmap. Otherwise
    // the visual is freed here and the destructor of first frees the rest.
    if (!first.Make(visual, width, height, nullptr))
        return std::make_unique<CGLXOffScreenGLContext>(visual, std::move(first));
    XFree(visual);
    return nullptr;
}
