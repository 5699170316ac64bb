// The objects of 3-D scenes, as the library has them that computes and draws them. Whoever gets one gets a reference,
// which the Dispose function of its kind takes back: see SceneLibrary.h. Operations that can fail answer a status of
// the library. For the UI thread.
#pragma once
#include <cstdint>
#include <string>

#include "qxrt/Rectangles.h"

class SceneElement {
public:
    virtual bool IsSame(const SceneElement& other) const = 0;

protected:
    ~SceneElement() = default;
};

class SceneNode : public SceneElement {
public:
    enum Kind : uint32_t { kObject, kLight, kClipPlane };
    virtual uint32_t GetKind() const = 0;
};
class SceneTexture : public SceneElement {};
class SceneDrawable : public SceneElement {
public:
    enum Kind : uint32_t { kMesh, kBox, kCone, kCylinder, kSphere, kHeightField, kText };
    virtual uint32_t GetKind() const = 0;
};

class SceneObject : public SceneNode {
public:
    virtual SceneDrawable* GetDrawable() = 0;  // null for none, as all that follow
    virtual SceneTexture* GetTexture() = 0;
    virtual SceneNode* GetChild(int32_t index) = 0;
    virtual SceneNode* GetLight(int32_t index) = 0;
    virtual SceneNode* GetClipPlane(int32_t index) = 0;
    virtual int32_t SetDrawable(SceneDrawable& drawable) = 0;
    virtual int32_t SetTexture(SceneTexture& texture) = 0;
    virtual int32_t AttachObject(SceneNode& object) = 0;
    virtual int32_t AttachLight(SceneNode& light) = 0;
    virtual int32_t AttachClipPlane(SceneNode& plane) = 0;
    virtual int32_t Detach(SceneNode& node) = 0;
    virtual int32_t Update() = 0;
};

class SceneText : public SceneDrawable {
public:
    virtual std::wstring GetText() = 0;
    virtual int32_t SetText(const std::wstring& text) = 0;
    virtual void GetRecord(uint8_t* bytes) = 0;  // 16, as the next
    virtual int32_t SetRecord(const uint8_t* bytes) = 0;
    virtual uint32_t GetAlignment(uint32_t axis) = 0;  // 0 and 1
    virtual void SetAlignment(uint32_t axis, uint32_t value) = 0;
    virtual bool GetFlag() = 0;
    virtual void SetFlag(bool on) = 0;
    virtual float GetSize() = 0;
    virtual void SetSize(float size) = 0;
    virtual float GetAspect() = 0;
    virtual void SetAspect(float aspect) = 0;
    virtual std::string GetFontFile() = 0;  // empty for none
    virtual int32_t SetFontFile(const char* path) = 0;
    virtual uint32_t GetMode() = 0;
    virtual void SetMode(uint32_t mode) = 0;
};

// A window of its own that shows a scene.
class SceneWindow : public SceneElement {
public:
    virtual void AddRef() = 0;
    virtual void Release() = 0;
    virtual SceneNode* GetRoot() = 0;
    virtual Rect GetContentRect() = 0;
    virtual void SetSize(const Rect& content) = 0;
    virtual std::string GetTitle() = 0;
    virtual void SetTitle(const std::string& title) = 0;
    virtual uint32_t GetState() = 0;
    virtual void SetState(uint32_t state) = 0;
    virtual bool RedrawsWhileDragged() = 0;
    virtual void RedrawWhileDragged(bool on) = 0;
    virtual void Render() = 0;
    virtual void Invalidate() = 0;
};
