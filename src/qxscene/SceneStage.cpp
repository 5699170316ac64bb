/*
 * Ties a scene view to the OpenGL context it draws on. GL work goes through WithContext, which
 * makes the context current and then holds ScnLock around the work. The context is still current
 * afterwards, so each caller gives it up itself, by ReleaseCurrent or PresentGL.
 */
#include "qxscene/SceneStage.h"

#include <cfenv>
#include <utility>

#include "qxscene/SceneAppServer.h"

std::unique_ptr<SceneStage> SceneStage::Make(std::unique_ptr<GLContext> context, int32_t width, int32_t height,
                                             SceneView* like) {
    if (!context) return nullptr;
    // Asked before the context is moved away; the view is made with the same buffering.
    const bool isDouble = context->IsDoubleBuffered();
    const ScnLock hold;
    ScnOwned<SceneView> view(like ? like->Clone(uint32_t(width), uint32_t(height), isDouble)
                                  : ScnCreateView(uint32_t(width), uint32_t(height), isDouble));
    if (!view) return nullptr;
    return std::unique_ptr<SceneStage>(new SceneStage(std::move(context), std::move(view)));
}
std::unique_ptr<SceneStage> SceneStage::OnWindow(WindHandle window, int32_t width, int32_t height) {
    return Make(NewGLXOnScreenContext(window), width, height, nullptr);
}
std::unique_ptr<SceneStage> SceneStage::OffScreen(int32_t width, int32_t height, SceneView* like) {
    return Make(NewGLXOffScreenContext(width, height), width, height, like);
}
SceneStage::SceneStage(std::unique_ptr<GLContext> context, ScnOwned<SceneView> view)
    : m_context(std::move(context)), m_view(std::move(view)) {}
SceneStage::~SceneStage() {
    // The view's GL objects have to go while their context can still be made current, hence before
    // either member is destroyed.
    ReleaseGL();
    m_view.reset();
}

template <class Work>
void SceneStage::WithContext(const Work& work) {
    m_context->MakeCurrent();
    {
        const ScnLock hold;
        work(*m_view);
    }
    std::fesetenv(FE_DFL_ENV);  // drivers leave their own rounding behind
}
void SceneStage::ReleaseGL() {
    WithContext([](SceneView& view) { view.ReleaseGL(); });
    m_context->ReleaseCurrent();
}

MgErr SceneStage::Resize(int32_t width, int32_t height) {
    ReleaseGL();
    // The view has dropped its GL objects by now. If this fails, it also keeps its old size, since
    // SetSize comes only after success.
    if (const MgErr err = m_context->ResizeGL(width, height)) return err;
    WithContext([=](SceneView& view) { view.SetSize(uint32_t(width), uint32_t(height)); });
    m_context->ReleaseCurrent();
    return kErrNone;
}
void SceneStage::Render(const Rect* destination) {
    WithContext([](SceneView& view) { view.Render(); });
    m_context->PresentGL(destination);  // which releases it
}

MgErr SceneStage::GetOwnImage(ImageData* record, bool* hasOne) {
    ScnOwned<SceneImage> image;
    // Only fetching the image needs the context and the lock; the conversion runs after both are
    // given up. A view without an image leaves null, which sets hasOne to false.
    WithContext([&image](SceneView& view) { image.reset(view.GetImage()); });
    m_context->ReleaseCurrent();
    *hasOne = image != nullptr;
    return ScnImageToImageRecord(image.get(), record);
}
