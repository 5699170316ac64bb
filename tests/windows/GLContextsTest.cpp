/*
 * Paints GL contexts red and reads single pixels back through X to see where the colour has
 * arrived. The on-screen context presents to its own window, the off-screen one into a rectangle
 * of the window that is set up for drawing. A context has to be made current before Paint, which
 * draws in the current one.
 */
#include "windows/GLContexts.h"

#include <GL/gl.h>
#include <dlfcn.h>

#include "QXManager/Pixels.h"
#include "windows/WindowsFixture.h"

namespace {

class GLContextsTest : public WindowsFixture {
protected:
    // Red, in the context that is current.
    static void Paint() {
        void* const library = dlopen("libGL.so.1", RTLD_NOW);
        const auto clearColor = reinterpret_cast<decltype(&glClearColor)>(dlsym(library, "glClearColor"));
        const auto clear = reinterpret_cast<decltype(&glClear)>(dlsym(library, "glClear"));
        clearColor(1, 0, 0, 1);
        clear(GL_COLOR_BUFFER_BIT);
    }
    static uint32_t PixelOf(unsigned long drawable, int x, int y) {
        XImage* const image = XGetImage(gDisplay, drawable, x, y, 1, 1, AllPlanes, ZPixmap);
        // The top byte is dropped, since it holds no colour in a 24-bit pixel.
        const auto pixel = uint32_t(XGetPixel(image, 0, 0)) & 0xFFFFFF;
        XDestroyImage(image);
        return pixel;
    }
};

TEST_F(GLContextsTest, ScenesAreDrawnOnWindowsAndImages) {
    ASSERT_TRUE(WStartUserInterface());
    if (GLXInitSupport()) GTEST_SKIP() << "this X server has no OpenGL";
    const WindHandle window = Make('a', kDecoratedStyle | kRenderStyle);
    ASSERT_TRUE(window && WGetXWindow(window));
    Pump();
    auto onWindow = NewGLXOnScreenContext(window);
    ASSERT_TRUE(onWindow);
    onWindow->MakeCurrent();
    Paint();
    onWindow->PresentGL(nullptr);
    EXPECT_TRUE(PumpUntil([&] { return PixelOf(WGetXWindow(window), 10, 10) == 0xFF0000; }));

    EXPECT_FALSE(NewGLXOffScreenContext(0, 10));
    const auto context = NewGLXOffScreenContext(20, 10);
    ASSERT_TRUE(context);
    EXPECT_EQ(0, context->ResizeGL(20, 10));
    EXPECT_EQ(0, context->ResizeGL(30, 20));
    // A size without area is refused with 42, as creation is refused above.
    EXPECT_EQ(42, context->ResizeGL(0, 20));
    context->MakeCurrent();
    Paint();
    const WindHandle plain = Make('b', kDecoratedStyle);
    Pump();
    // Top, left, bottom, right: 20 high and 30 wide, as the context is by now, so (5, 5) lies
    // inside and (40, 30) outside.
    const Rect place = {0, 0, 20, 30};
    {
        const WSetupScope setup(plain);
        context->PresentGL(&place);
    }
    XSync(gDisplay, 0);
    EXPECT_EQ(0xFF0000u, PixelOf(WGetXWindow(plain), 5, 5));
    EXPECT_NE(0xFF0000u, PixelOf(WGetXWindow(plain), 40, 30));
    WDestroy(window);  // before its context
    Pump();
    onWindow->MakeCurrent();
    onWindow->PresentGL(nullptr);
}

}  // namespace
