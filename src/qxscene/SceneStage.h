// A view of a 3-D scene with the OpenGL context that it draws on. For the UI thread.
#pragma once
#include <memory>

#include "qxrt/Windows.h"
#include "qxscene/SceneLibrary.h"
#include "windows/GLContexts.h"

struct ImageData;

class SceneStage {
public:
    // Null when there can't be one.
    static std::unique_ptr<SceneStage> OnWindow(WindHandle window, int32_t width, int32_t height);
    // like: what it sees, in another size; null for a new view
    static std::unique_ptr<SceneStage> OffScreen(int32_t width, int32_t height, SceneView* like = nullptr);
    ~SceneStage();
    SceneStage(const SceneStage&) = delete;
    SceneStage& operator=(const SceneStage&) = delete;

    SceneView& View() const { return *m_view; }
    MgErr Resize(int32_t width, int32_t height);
    void Render(const Rect* destination);                // on the current port, or null for the window
    MgErr GetOwnImage(ImageData* record, bool* hasOne);  // that the view has drawn itself

private:
    static std::unique_ptr<SceneStage> Make(std::unique_ptr<GLContext> context, int32_t width, int32_t height,
                                            SceneView* like);
    SceneStage(std::unique_ptr<GLContext> context, ScnOwned<SceneView> view);
    template <class Work>
    void WithContext(const Work& work);
    void ReleaseGL();

    std::unique_ptr<GLContext> m_context;
    ScnOwned<SceneView> m_view;
};
