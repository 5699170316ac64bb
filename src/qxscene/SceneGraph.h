// The 3-D picture: its value is a reference to an object of a scene, which it shows. The user turns and moves what he
// sees with the mouse. Without the library for scenes it is a plain frame; so it is as the type of a reference.
#pragma once
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DDO.h"

class SceneStage;
class SceneView;
struct ImageData;
struct SceneSettings;

// The part in which the scene is drawn. It gets its view when that is first needed.
class SceneGraphDisplayPart final : public Cosmetic {
public:
    static constexpr uint32_t kStaysWhileTurned = 0x4000000;  // of its flags
    SceneStage* stage;                                        // owned; null for none yet, as the next
    SceneSettings* saved;                                     // owned; of the view, until there is one

    SceneView* View();                    // null when there can be none
    void Attach(const uint32_t* refnum);  // shows that object; 0 none, a stale one or null what is there
    bool Render(const uint32_t* refnum);  // false: there is no view
    MgErr GetOwnImage(ImageData* image, bool* hasOne);

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;

private:
    MgErr MakeStage();
    bool FollowsMouse();
};

class SceneGraph final : public DDO {
public:
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    void DropExternalRefs() override;  // the scene, until a value is shown again
    uint32_t Attached() override;

    SceneGraphDisplayPart* Display() const;  // null for none, and as the type of a reference

    // What programs ask, see heapobjs/ObjectProperties.h.
    uint32_t ViewProperty(PropCall& call);
    uint32_t ViewMethod(MethodCall& call);

private:
    MgErr GetImage(MethodCall& call);
};
