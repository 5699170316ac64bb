// OpenGL for 3-D scenes: on a window, or on an image that is drawn like any other. For the UI thread. Without it,
// scenes are drawn in software.
#pragma once
#include <memory>

#include "qxrt/Windows.h"

MgErr GLXInitSupport();    // 53: there is none
void GLXReleaseSupport();  // before the display is closed
void GLXReleaseCurrent();

class GLContext {
public:
    virtual ~GLContext() = default;
    virtual void MakeCurrent() = 0;
    virtual void ReleaseCurrent() = 0;
    virtual MgErr ResizeGL(int32_t width, int32_t height) = 0;  // 42: it keeps its size
    virtual void PresentGL(const Rect* destination) = 0;        // of an image: where, on the current port
    virtual bool IsDoubleBuffered() = 0;
};
std::unique_ptr<GLContext> NewGLXOnScreenContext(WindHandle window);  // null: there can't be one
std::unique_ptr<GLContext> NewGLXOffScreenContext(int32_t width, int32_t height);

struct GLWindowFormat {  // what a window needs to be drawn on so
    void* visual = nullptr;
    int32_t depth = 0;
    unsigned long colormap = 0;
};
bool GetGLWindowFormat(GLWindowFormat* format);
