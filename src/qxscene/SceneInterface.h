// The objects of 3-D scenes, as the library has them that computes and draws them. Whoever gets one gets a reference,
// also from an operation of another object, which ScnDispose of SceneLibrary.h gives back.
//
// What programs read, write and call has the ids by which they know it; SceneProperties.cpp and SceneMethods.cpp list
// them with their values. Operations that can fail answer a status of the library, see ScnStatusToError.
//
// Programs work on scenes while the UI thread draws them: each call holds the ScnLock.
#pragma once
#include <cstdint>

struct SceneArray {  // an argument of a method
    const void* elements;
    int32_t count;
    uint32_t elementSize;  // 0: the program doesn't say
    bool isGiven;
};

class SceneElement {
public:
    virtual bool IsSame(const SceneElement& other) const = 0;

    virtual void Get(uint32_t property, void* value, uint32_t size) = 0;
    virtual int32_t Set(uint32_t property, const void* value, uint32_t size) = 0;
    // Of texts and arrays; the answer is how many elements there are. Null: only ask that.
    virtual int32_t GetElements(uint32_t property, void* elements) = 0;
    virtual int32_t SetElements(uint32_t property, const void* elements, int32_t count) = 0;
    virtual class SceneMatrix* GetMatrix(uint32_t property) = 0;  // null for none
    virtual void SetMatrix(uint32_t property, SceneMatrix& matrix) = 0;
    // Null stands for an argument that isn't given, and for an answer that nobody wants.
    virtual int32_t Call(uint32_t method, const void* const* arguments, void* const* answers) = 0;

protected:
    ~SceneElement() = default;
};

class SceneMatrix {  // 4 x 4
public:
    virtual float GetElement(int32_t column, int32_t row) const = 0;
    virtual void SetElement(int32_t column, int32_t row, float value) = 0;

protected:
    ~SceneMatrix() = default;
};

class SceneImage {
public:
    virtual uint32_t GetWidth() const = 0;
    virtual uint32_t GetHeight() const = 0;
    virtual uint8_t* GetRow(uint32_t row) = 0;  // 4 bytes a pixel; the lowest row first, as the next
    virtual const uint8_t* GetRGB() = 0;        // 3 bytes a pixel; rows follow each other without a gap

protected:
    ~SceneImage() = default;
};

class SceneTexture : public SceneElement {
public:
    virtual SceneImage* GetImage() = 0;  // null for none
    virtual int32_t SetImage(SceneImage& image) = 0;
};

class SceneDrawable : public SceneElement {
public:
    enum Kind : uint32_t { kMesh, kBox, kCone, kCylinder, kSphere, kHeightField, kText };
    virtual uint32_t GetKind() const = 0;
};
class SceneHeightField : public SceneDrawable {
public:
    virtual int32_t GetRows() const = 0;
    virtual int32_t GetColumns() const = 0;
    virtual int32_t SetSize(int32_t rows, int32_t columns) = 0;
    virtual float GetHeight(int32_t row, int32_t column) const = 0;
    virtual void SetHeight(int32_t row, int32_t column, float height) = 0;
};

class SceneNode : public SceneElement {
public:
    enum Kind : uint32_t { kObject, kLight, kClipPlane };
    virtual uint32_t GetKind() const = 0;
};
class SceneObject : public SceneNode {
public:
    enum ByMethod : uint32_t {       // properties that programs write together, with a method
        kTurnMode = 0x2D8778F0,      // a U32; 0: none of the others counts
        kTurnElements = 0x2D8778F1,  // an array
        kTurnFirst = 0x2D8778F2,     // three SGL each; the second one is for mode 1
        kTurnSecond = 0x2D8778F3,
    };
    virtual SceneDrawable* GetDrawable() = 0;  // null for none, as all that follow
    virtual SceneTexture* GetTexture() = 0;
    virtual SceneNode* GetChild(int32_t index) = 0;
    virtual SceneNode* GetLight(int32_t index) = 0;
    virtual SceneNode* GetClipPlane(int32_t index) = 0;
    virtual SceneNode* FindNode(const char* name, int32_t length) = 0;
    virtual int32_t SetDrawable(SceneDrawable& drawable) = 0;
    virtual int32_t SetTexture(SceneTexture& texture) = 0;
    virtual int32_t AttachObject(SceneNode& object) = 0;
    virtual int32_t AttachLight(SceneNode& light) = 0;
    virtual int32_t AttachClipPlane(SceneNode& plane) = 0;
    virtual int32_t Detach(SceneNode& node) = 0;
    virtual int32_t Update() = 0;
};

// What lies at a point of a view, from the front to the back.
class ScenePick {
public:
    virtual int32_t GetNodeCount() const = 0;
    virtual SceneNode* GetNode(int32_t index) = 0;

protected:
    ~ScenePick() = default;
};
class ScenePickList {
public:
    virtual int32_t GetCount() const = 0;
    virtual ScenePick* GetPick(int32_t index) = 0;  // the list's

protected:
    ~ScenePickList() = default;
};

// Looks at a scene, and draws what it sees with the OpenGL context that is current.
class SceneView : public SceneElement {
public:
    enum Phase : int32_t { kPress, kMove, kRelease, kCancel };  // of the mouse
    enum Setting : uint32_t {    // properties that controls keep, besides those that programs know
        kEyePoint = 0x0C55E8F0,  // four SGL
        kScale = 0x0C55E8F1,     // an SGL
        kFirstMatrix = 0x0C55E801,
        kBackground = 0x0C55E802,  // four SGL
        kMouseMode = 0x0C55E807,   // a U16; 0: the mouse leaves it alone
        kSecondMatrix = 0x0C55E809,
        kDrawMode = 0x0C55E80D,  // a U32
    };

    virtual SceneNode* GetRoot() = 0;
    virtual void SetRoot(SceneNode* node) = 0;  // null for none
    virtual SceneView* Clone(uint32_t width, uint32_t height, bool doubleBuffered) = 0;
    virtual void SetSize(uint32_t width, uint32_t height) = 0;
    virtual void Render() = 0;
    virtual void ReleaseGL() = 0;        // what it has in the current context
    virtual SceneImage* GetImage() = 0;  // that it has drawn itself; null for none
    virtual ScenePickList* Pick(int32_t x, int32_t y) = 0;
    // Keys: 1 and 2, of the mouse's modifiers. False: it doesn't follow the mouse any more.
    virtual bool FollowMouse(Phase phase, uint32_t keys, int32_t x, int32_t y) = 0;
    virtual uint32_t ModeForKeys(uint32_t keys) const = 0;  // see ScnCursorForMode
};
