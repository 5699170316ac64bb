// OpenGL for 3-D scenes: for drawing on a window, or on an image. For the UI thread. Without OpenGL, scenes are drawn
// in software.
#pragma once
#include <memory>

#include "qxrt/Windows.h"

MgErr GLXInitSupport();    // kErrNotSupported: there is no OpenGL
void GLXReleaseSupport();  // call it before the display is closed
void GLXReleaseCurrent();

class GLContext {
public:
    virtual ~GLContext() = default;
    virtual void MakeCurrent() = 0;
    virtual void ReleaseCurrent() = 0;
    virtual MgErr ResizeGL(int32_t width, int32_t height) = 0;  // kErrGeneric: the size can't be changed
    virtual void PresentGL(const Rect* destination) = 0;        // for images: draws the image on the current port
    virtual bool IsDoubleBuffered() = 0;
};
// Makes a context for a window; null when the window can't be drawn on with OpenGL.
std::unique_ptr<GLContext> NewGLXOnScreenContext(WindHandle window);
std::unique_ptr<GLContext> NewGLXOffScreenContext(int32_t width, int32_t height);

struct GLWindowFormat {  // the properties that a window needs for OpenGL
    void* visual = nullptr;
    int32_t depth = 0;
    unsigned long colormap = 0;
};
bool GetGLWindowFormat(GLWindowFormat* format);
