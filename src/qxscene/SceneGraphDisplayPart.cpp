/*
 * Draws a scene within a control's bounds and lets the mouse turn it. The part starts without a
 * stage: settings loaded from a file wait in saved until the first call that needs the view builds
 * the stage, applies them and frees them. Drawing resolves the reference it is given, makes that
 * node the view's root and renders. Mouse claims a press, then Doit passes the press, the moves
 * and the release on to the view and asks for a redraw. Drawing, image and mouse code may use
 * stage directly only after View() has answered non-null.
 */
#include <algorithm>
#include <memory>

#include "heapobjs/Actions.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/PanelState.h"
#include "mgcore/DebugStream.h"
#include "qxscene/SceneGraph.h"
#include "qxscene/SceneRefs.h"
#include "qxscene/SceneStage.h"
#include "saveload/ObjectLoaders.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<SceneGraphDisplayPart> gClass(352, "SceneDisplayCosm", kCosmeticClass, "COSM");

// LoadObjectData recognises this field by the same text, so the two must change together.
static const SaveField kFields[] = {SavedByClass("sceneView")};
const HeapObjSaveTable& SceneGraphDisplayPart::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Cosmetic::Table());
    return table;
}

// What a file tells of a view.

struct SceneSettings {
    struct Matrix {
        // While this is false, SetMatrix leaves the view's own matrix as it is.
        bool isThere = false;
        float elements[16] = {};
    } first, second;
    // A file gives only the first three, so the fourth stays 1.
    float eyePoint[4] = {0, 0, 0, 1};
    int32_t mouseMode = 0, drawMode = 0;
    float scale = 1;
    float background[4] = {};

    void ApplyTo(SceneView& view) const;
};

static void SetMatrix(SceneView& view, uint32_t property, const SceneSettings::Matrix& saved) {
    const ScnOwned<SceneMatrix> matrix(saved.isThere ? ScnCreateMatrix() : nullptr);
    if (!matrix) return;
    // Elements are saved row by row: element 6 goes to column 2 of row 1.
    for (int32_t i = 0; i < 16; i++) matrix->SetElement(i % 4, i / 4, saved.elements[i]);
    view.SetMatrix(property, *matrix);
}
void SceneSettings::ApplyTo(SceneView& view) const {
    const ScnLock hold;
    // The size is taken from the type of the value, so that type must match the property: 2 bytes
    // for mouseMode after its cast, 4 for scale, 16 for eyePoint.
    const auto set = [&view](uint32_t property, const auto& value) {
        const int32_t status = view.Set(property, &value, sizeof value);
        // A refused setting is only logged; those after it are still tried.
        if (status) DbgMsg(kDWarnInternal) << "A saved 3-D view has a setting that it refuses: " << status;
    };
    SetMatrix(view, SceneView::kSecondMatrix, second);
    SetMatrix(view, SceneView::kFirstMatrix, first);
    set(SceneView::kEyePoint, eyePoint);
    set(SceneView::kMouseMode, uint16_t(mouseMode));
    set(SceneView::kDrawMode, drawMode);
    set(SceneView::kScale, scale);
    set(SceneView::kBackground, background);
}

namespace {

class NumbersLoader final : public ISpecificObjectLoader {
public:
    NumbersLoader(float* to, int32_t count) : ISpecificObjectLoader(nullptr, 0, kItems), m_to(to), m_count(count) {}

private:
    static constexpr SLTag kItems[] = {{0, "x"}, {1, "y"}, {2, "z"}, {3, "w"}, kEndOfTags};
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        // The count cuts the tag list short. With 3, as for eyePoint, w has id 3 and is answered
        // with kSLNotFound; with 4, as for background, it is read too.
        return field.id < m_count ? reader.ReadFloat32(&m_to[field.id]) : kSLNotFound;
    }
    float* const m_to;
    const int32_t m_count;
};

class MatrixLoader final : public IGenericArrayLoader {
public:
    explicit MatrixLoader(SceneSettings::Matrix& to) : m_to(to) {}

private:
    SaveLoadErr SetSize(int32_t count) override {
        // Only a full matrix of 16 elements counts as there; another count fails the load.
        m_to.isThere = count == std::ssize(m_to.elements);
        return m_to.isThere ? kSLDone : kSLWrongContent;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        // Has no range check of its own: it relies on SetSize having refused every count but 16.
        return reader.ReadFloat32(&m_to.elements[index]);
    }
    SceneSettings::Matrix& m_to;
};

class SceneGraphLoader final : public ISpecificObjectLoader {
public:
    explicit SceneGraphLoader(SceneSettings& to) : ISpecificObjectLoader(nullptr, 0, kItems), m_to(to) {}

private:
    static constexpr SLTag kItems[] = {{0, "matrix0"},  {1, "matrix1"}, {2, "eyePoint"},   {3, "cameraMode"},
                                       {4, "drawMode"}, {5, "scale"},   {6, "background"}, kEndOfTags};
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        // The cases are the ids in kItems, and the default is id 6, the background. A new tag
        // needs its own case, or it would be read as four floats into the background.
        switch (field.id) {
            case 0:
                return MatrixLoader(m_to.first).Load(reader);
            case 1:
                return MatrixLoader(m_to.second).Load(reader);
            case 2:
                return NumbersLoader(m_to.eyePoint, 3).Load(reader);
            case 3:
                return reader.ReadInt32(&m_to.mouseMode);
            case 4:
                return reader.ReadInt32(&m_to.drawMode);
            case 5:
                return reader.ReadFloat32(&m_to.scale);
            default:
                return NumbersLoader(m_to.background, 4).Load(reader);
        }
    }
    SceneSettings& m_to;
};

}  // namespace

SaveLoadErr SceneGraphDisplayPart::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("sceneView")) return Cosmetic::LoadObjectData(load, tag, field);
    // Loaded into a fresh object first, so a failed load frees that one and leaves the earlier
    // settings in place.
    auto settings = std::make_unique<SceneSettings>();
    if (const SaveLoadErr err = SceneGraphLoader(*settings).Load(load.reader)) return err;
    delete saved;
    saved = settings.release();
    return kSLDone;
}

// The view.

static int32_t Extent(int32_t pixels) {
    // Bounds that are empty or inverted still give a stage of at least one pixel: a width of 0 or
    // -5 becomes 1.
    return std::max(pixels, 1);
}
MgErr SceneGraphDisplayPart::MakeStage() {
    if (!ScnIsAvailable()) return kErrNoScenes;
    stage = SceneStage::OffScreen(Extent(RectWidth(&bounds)), Extent(RectHeight(&bounds))).release();
    if (!stage) return kErrNoMemory;
    // The settings are freed only once a stage has taken them. The error returns above leave them
    // in saved, so a later attempt still finds them.
    if (saved) saved->ApplyTo(stage->View());
    delete saved;
    saved = nullptr;
    return kErrNone;
}
SceneView* SceneGraphDisplayPart::View() {
    // MakeStage answers 0 for success, hence the negation. After a failure stage is still null, so
    // the next call tries again.
    return stage || !MakeStage() ? &stage->View() : nullptr;
}
MgErr SceneGraphDisplayPart::Dispose(int32_t mode) {
    delete stage;
    delete saved;
    stage = nullptr;
    saved = nullptr;
    return Cosmetic::Dispose(mode);
}
MgErr SceneGraphDisplayPart::CompleteCopy(BasicObject* source, int32_t mode) {
    auto* const from = static_cast<SceneGraphDisplayPart*>(source);
    // Cleared before anything can fail: whatever these pointers held, Dispose of a half-made copy
    // must not delete a stage or settings that belong to the source.
    stage = nullptr;
    saved = nullptr;
    const MgErr err = Cosmetic::CompleteCopy(source, mode);
    if (err) return err;
    // A source that was never shown has only settings; the copy gets its own and builds its stage
    // when first needed.
    if (from->saved) saved = new SceneSettings(*from->saved);
    if (!from->stage) return kErrNone;
    SceneView& view = from->stage->View();
    // Comes after the base's copy has succeeded, because the stage is sized from this object's
    // bounds.
    stage = SceneStage::OffScreen(Extent(RectWidth(&bounds)), Extent(RectHeight(&bounds)), &view).release();
    if (!stage) return kErrNoMemory;
    const ScnLock hold;
    uint16_t mouseMode = 0;  // the library's clones leave it out
    view.Get(SceneView::kMouseMode, &mouseMode, sizeof mouseMode);
    stage->View().Set(SceneView::kMouseMode, &mouseMode, sizeof mouseMode);
    return kErrNone;
}
uint32_t SceneGraphDisplayPart::Size(const Rect* r, int32_t changedPart) {
    const Rect old = bounds;
    uint32_t reply = Cosmetic::Size(r, changedPart);
    const int32_t width = Extent(RectWidth(&bounds)), height = Extent(RectHeight(&bounds));
    const bool isNew = RectWidth(&old) != RectWidth(&bounds) || RectHeight(&old) != RectHeight(&bounds);
    // A mere move leaves the stage alone, and without a stage there is nothing to resize, since
    // MakeStage reads the bounds of its own time.
    if (reply & kReplyFailed || !stage || !isNew) return reply;
    if (stage->Resize(width, height)) reply |= kReplyFailed;
    return reply;
}

void SceneGraphDisplayPart::Attach(const uint32_t* refnum) {
    SceneView* const view = refnum ? View() : nullptr;
    if (!view) return;
    // Stays held until after SetRoot, so the reference isn't let go while its node is being handed
    // over.
    const Held<ProjRef> ref = ResolveProjRef(*refnum);
    SceneNode* const node = ref ? GetSceneNodeOfRefnum(*refnum) : nullptr;
    // A reference that isn't 0 but yields no node keeps the present root. With 0 the code goes on
    // and SetRoot(nullptr) clears the picture.
    if (*refnum && !node) return;
    const ScnLock hold;
    view->SetRoot(node);
}
bool SceneGraphDisplayPart::Render(const uint32_t* refnum) {
    // Must come before Attach, which returns silently without a view, whereas the rendering below
    // needs a stage.
    if (!View()) return false;
    Attach(refnum);
    stage->Render(&bounds);
    return true;
}
MgErr SceneGraphDisplayPart::GetOwnImage(ImageData* image, bool* hasOne) {
    *hasOne = false;
    // Asking for the image can itself create the stage, even if nothing has been drawn yet.
    return View() ? stage->GetOwnImage(image, hasOne) : MgErr{kErrNoScenes};
}
void SceneGraphDisplayPart::Draw(void* data, int32_t mode) {
    if (IsHidden() && !gPanelState.drawEverything) return;
    if (!Render(static_cast<const uint32_t*>(data))) Cosmetic::Draw(data, mode);
}

// The mouse turns and moves what is seen, in one of several modes.

static uint32_t SceneKeys(uint32_t modifiers) {
    // The bits add up: Shift alone gives 1, the menu key 2, both 3.
    return (modifiers & kShiftModifier ? 1u : 0) + (modifiers & kMenuModifier ? 2u : 0);
}
bool SceneGraphDisplayPart::FollowsMouse() {
    uint16_t mode = 0;
    SceneView* const view = View();
    const ScnLock hold;
    if (view) view->Get(SceneView::kMouseMode, &mode, sizeof mode);
    return mode != 0;
}
uint32_t SceneGraphDisplayPart::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = Cosmetic::Mouse(tool, at, record);
    // The base decides first whether the part is hit at all; its answer stands for 0 and for tools
    // of other kinds.
    if (!action || (tool.kind != kPressTool && tool.kind != kOtherTool)) return action;
    const bool follows = FollowsMouse();
    InitDoitRec(at, this, FourCC("COSM"), kObjectItself, 0);
    if (tool.kind == kPressTool) {
        record.track = {heap, this, tool.where, 0};
        // Without a mouse mode the press isn't tracked, so Doit gets no kTrackAction from it.
        return follows ? kTrackAction : kSwallowedAction;
    }
    if (!follows) return action;
    const ScnLock hold;
    // stage can't be null here: FollowsMouse answers true only if View() gave a view. The
    // modifiers count, so the cursor shows the mode that a press with these keys would start.
    record.cursor = ScnCursorForMode(stage->View().ModeForKeys(SceneKeys(tool.modifiers)));
    return kIdleAction;
}
uint32_t SceneGraphDisplayPart::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (action != kTrackAction) return Cosmetic::Doit(at, action, record);
    SceneView* const view = View();
    if (!view) return 0;
    const uint32_t keys = SceneKeys(record.event.input.modifiers);
    // The view counts from the upper left corner of the part: with bounds.left at 100, a mouse at
    // 130 gives x = 30.
    const int32_t x = record.where.h - bounds.left, y = record.where.v - bounds.top;
    bool goesOn = true;
    {
        const ScnLock hold;
        switch (record.event.what) {
            case weMouseDown:
                goesOn = view->FollowMouse(SceneView::kPress, keys, x, y);
                break;
            case weMouseMove:
                goesOn = view->FollowMouse(SceneView::kMove, keys, x, y);
                break;
            case weMouseUp:
                goesOn = view->FollowMouse(SceneView::kRelease, keys, x, y);
                break;
            case weAbortTrack:
                // An aborted track ends whatever the view would answer, so its result isn't used.
                view->FollowMouse(SceneView::kCancel, 0, 0, 0);
                goesOn = false;
                break;
            default:
                // Other events neither reach the view nor cause a redraw; the track just goes on.
                return kReplyTrackOn;
        }
    }
    const uint32_t reply = goesOn ? uint32_t{kReplyTrackOn} : 0;
    // With this flag the part isn't redrawn on account of the mouse, though the view has already
    // followed it.
    if (objFlags & kStaysWhileTurned) return reply;
    oUpdate(this, 0);
    return reply | kReplyRedrawn;
}
