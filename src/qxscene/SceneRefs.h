// References to the objects of 3-D scenes; see ProjectRefs.h for what all of them have in common. Each owns one
// reference of its object: the functions that make them take it over, also when they fail. Null gives 0.
#pragma once
#include "qxscene/SceneInterface.h"
#include "qxscene/SceneWindow.h"
#include "server/ProjectRefs.h"
#include "typedesc/ObjectClasses.h"

bool IsSceneRefClass(int32_t classId);

// kErrUnknownSceneObject: of a kind that programs don't know.
MgErr NewSceneNodeRefnum(AppRefCore& application, SceneNode* node, uint32_t* refnum);
MgErr NewSceneGeometryRefnum(AppRefCore& application, SceneDrawable* drawable, uint32_t* refnum);
MgErr NewSceneTextureRefnum(AppRefCore& application, SceneTexture* texture, uint32_t* refnum);
MgErr NewSceneWindowRefnum(AppRefCore& application, SceneWindow* window, uint32_t* refnum);

// What each kind answers: SceneCalls.cpp.
struct SceneCall {
    AppRefCore& application;
    PropEntry* entry;        // of a property
    MethodRequest* request;  // of a method
};
MgErr CallScene(SceneNode& node, const SceneCall& call);
MgErr CallScene(SceneTexture& texture, const SceneCall& call);
MgErr CallScene(SceneDrawable& drawable, const SceneCall& call);
MgErr CallScene(SceneWindow& window, const SceneCall& call);
// Null for what is no such reference, or has none any more. They stay the reference's, which the caller holds.
SceneElement* GetSceneElementOf(const ProjRef& ref);  // of any of them but a window
SceneNode* GetSceneNodeOfRefnum(uint32_t refnum);
SceneTexture* GetSceneTextureOfRefnum(uint32_t refnum);
SceneDrawable* GetSceneDrawableOfRefnum(uint32_t refnum);
