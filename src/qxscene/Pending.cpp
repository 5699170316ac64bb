// There is no library for 3-D scenes yet: nobody gets an object of one. Whoever binds it removes this file.
#include "qxscene/SceneLibrary.h"

// FindSceneMethod in qxscene/SceneCalls.cpp asks this first. While it is false, the scene methods
// found there answer kErrNoScenes and never get to the functions that make objects.
bool ScnIsAvailable() {
    return false;
}
// Zero is success. Every other status becomes the same error, so that 7 and -1 can't be told apart
// afterwards.
MgErr ScnStatusToError(int32_t status) {
    return status ? MgErr{kErrGeneric} : kErrNone;
}
// Callers must take null for an answer: MakeNode turns it into kErrNoMemory.
SceneNode* ScnCreateNode(SceneNode::Kind) {
    return nullptr;
}
SceneTexture* ScnCreateTexture() {
    return nullptr;
}
SceneDrawable* ScnCreateDrawable(SceneDrawable::Kind) {
    return nullptr;
}
SceneWindow* CreateSceneWindow() {
    return nullptr;
}
void ScnDisposeNode(SceneNode*) {}
void ScnDisposeTexture(SceneTexture*) {}
void ScnDisposeDrawable(SceneDrawable*) {}
// The node isn't written, so a caller has to set it beforehand, as ReadScene does.
MgErr ScnReadSceneFileFromPath(const PathRef&, SceneNode**) {
    return kErrNoScenes;
}
MgErr ScnWriteSceneFileToPath(const PathRef&, SceneNode&) {
    return kErrNoScenes;
}
MgErr ScnNodeProperty(SceneNode&, PropEntry&) {
    return kErrNoScenes;
}
MgErr ScnTextureProperty(SceneTexture&, PropEntry&) {
    return kErrNoScenes;
}
MgErr ScnGeometryProperty(SceneDrawable&, PropEntry&) {
    return kErrNoScenes;
}
MgErr ScnViewProperty(SceneWindow&, PropEntry&) {
    return kErrNoScenes;
}
MgErr ScnObjectMethod(SceneObject&, MethodRequest&) {
    return kErrNoScenes;
}
MgErr ScnTextureMethod(SceneTexture&, MethodRequest&) {
    return kErrNoScenes;
}
MgErr ScnDrawableMethod(SceneDrawable&, MethodRequest&) {
    return kErrNoScenes;
}
MgErr ScnViewMethod(SceneWindow&, MethodRequest&) {
    return kErrNoScenes;
}
SceneNode* ScnObjectFindByName(SceneObject&, const std::string&) {
    return nullptr;
}
