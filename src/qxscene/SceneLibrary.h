// The way to the library for 3-D scenes, which need not be installed: then ScnIsAvailable answers false, whatever makes
// an object null, and operations 1481. Nothing else draws scenes.
#pragma once
#include <memory>

#include "qxrt/MgTypes.h"
#include "qxscene/SceneInterface.h"

class IServiceObject;
class PathRef;

bool ScnIsAvailable();  // the first answer holds until ScnShutdown
MgErr ScnStatusToError(int32_t status);
int32_t ScnCursorForMode(uint32_t mode);  // of panel/PanelCursors.h; -1 for none
void ScnShutdown();                       // when nobody has an object of it any more
IServiceObject* GetSceneService();        // does that when the engine ends

// Held for each call into the library, also of its objects' operations. It may be taken again by who has it. No other
// lock is taken, and nobody outside called, meanwhile.
class ScnLock {
public:
    ScnLock();
    ~ScnLock();
    ScnLock(const ScnLock&) = delete;
    ScnLock& operator=(const ScnLock&) = delete;
};

// These take the lock themselves. Null when something cannot be made.
SceneView* ScnCreateView(uint32_t width, uint32_t height, bool doubleBuffered);
SceneNode* ScnCreateNode(SceneNode::Kind kind);
SceneDrawable* ScnCreateDrawable(SceneDrawable::Kind kind);
SceneTexture* ScnCreateTexture();
SceneImage* ScnCreateImage(uint32_t width, uint32_t height);
SceneMatrix* ScnCreateMatrix();
void ScnDispose(SceneView* view);  // null does nothing, here and below
void ScnDispose(SceneNode* node);
void ScnDispose(SceneDrawable* drawable);
void ScnDispose(SceneTexture* texture);
void ScnDispose(SceneImage* image);
void ScnDispose(SceneMatrix* matrix);
void ScnDispose(ScenePickList* list);
MgErr ScnReadSceneFileFromPath(const PathRef& path, SceneNode** out);
MgErr ScnWriteSceneFileToPath(const PathRef& path, SceneNode& node);

struct ScnDisposer {
    template <class T>
    void operator()(T* object) const {
        ScnDispose(object);
    }
};
template <class T>
using ScnOwned = std::unique_ptr<T, ScnDisposer>;

// kErrNotFourByFour for an array that isn't 4 x 4; qxscene/SceneArrays.h has the other direction.
MgErr ScnMatrixFromArray(UHandle array, ScnOwned<SceneMatrix>* matrix);
