// What programs read and write of the objects of 3-D scenes, and have done with them. The functions that stand in
// qxscene/SceneCalls.cpp make references of objects, and take them; all else is here, and goes by tables.
#pragma once
#include "heapobjs/PropCall.h"
#include "qxscene/SceneLibrary.h"
#include "server/References.h"

MgErr ScnNodeProperty(SceneNode& node, PropEntry& entry);
MgErr ScnTextureProperty(SceneTexture& texture, PropEntry& entry);
MgErr ScnDrawableProperty(SceneDrawable& drawable, PropEntry& entry);
MgErr ScnObjectMethod(SceneObject& object, const MethodRequest& request);
MgErr ScnTextureMethod(SceneTexture& texture, const MethodRequest& request);
MgErr ScnDrawableMethod(SceneDrawable& drawable, const MethodRequest& request);
SceneNode* ScnObjectFindByName(SceneObject& object, const std::string& name);

// Of a window with a scene, and of a control that shows one: each has ids of its own. The view may be null.
MgErr ScnViewProperty(SceneView* view, PropEntry& entry);
MgErr ScnViewMethod(SceneView* view, AppRefCore& application, const MethodRequest& request);

// A view's picture becomes an image of 24 bits a pixel.
struct ImageData;
MgErr ScnImageToImageRecord(SceneImage* image, ImageData* record);
