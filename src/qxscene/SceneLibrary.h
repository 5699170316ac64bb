// The way to the library for 3-D scenes, and what its objects answer to programs beyond what references to them know.
#pragma once
#include "qxrt/MgTypes.h"
#include "qxscene/SceneInterface.h"

class PathRef;
struct MethodRequest;
struct PropEntry;

constexpr MgErr kErrNoScenes = 1481;  // the library is not installed

bool ScnIsAvailable();
MgErr ScnStatusToError(int32_t status);

// Null when it fails.
SceneNode* ScnCreateNode(SceneNode::Kind kind);
SceneTexture* ScnCreateTexture();
SceneDrawable* ScnCreateDrawable(SceneDrawable::Kind kind);
SceneWindow* CreateSceneWindow();
void ScnDisposeNode(SceneNode* node);
void ScnDisposeTexture(SceneTexture* texture);
void ScnDisposeDrawable(SceneDrawable* drawable);
MgErr ScnReadSceneFileFromPath(const PathRef& path, SceneNode** out);
MgErr ScnWriteSceneFileToPath(const PathRef& path, SceneNode& node);

MgErr ScnNodeProperty(SceneNode& node, PropEntry& entry);
MgErr ScnTextureProperty(SceneTexture& texture, PropEntry& entry);
MgErr ScnGeometryProperty(SceneDrawable& geometry, PropEntry& entry);
MgErr ScnViewProperty(SceneWindow& window, PropEntry& entry);
MgErr ScnObjectMethod(SceneObject& object, MethodRequest& request);
MgErr ScnTextureMethod(SceneTexture& texture, MethodRequest& request);
MgErr ScnDrawableMethod(SceneDrawable& drawable, MethodRequest& request);
MgErr ScnViewMethod(SceneWindow& window, MethodRequest& request);
SceneNode* ScnObjectFindByName(SceneObject& object, const std::string& name);
