// What programs read of 3-D scenes, and have done with them: what makes or takes references stands here, all else with
// the scenes themselves.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "qxrt/References.h"
#include "qxrt/Windows.h"
#include "qxscene/SceneAppServer.h"
#include "qxscene/SceneRefs.h"
#include "server/AppCalls.h"
#include "server/Application.h"
#include "server/PropertyAccess.h"
#include "wuq_shared/String.h"

namespace {

// For ids that the windows here don't know: the text goes to the debug log, the program gets
// kErrNotSupported.
MgErr Unknown(const char* text) {
    DbgMsg(kDWarnInternal) << text;
    return kErrNotSupported;
}
// The number is given even after an error, so that the program's variable is written in either
// case. The earlier error counts for more than one from giving.
MgErr GiveRefnum(const PropertyAccess& to, MgErr err, uint32_t refnum) {
    const MgErr given = to.Give(refnum);
    return err ? err : given;
}

// What an operation of the library answers.
template <class Work>
auto Ask(const Work& work) {
    // The lock is held until the work has returned its result. Callers make references from that
    // result afterwards, with this hold already gone.
    const ScnLock hold;
    return work();
}

// Objects.

MgErr AccessObject(SceneObject& object, const SceneCall& call) {
    enum : uint32_t { kGeometry = 0x2D877800, kTexture = 0x2D877801, kDrawable = 0x2D87782B };
    const PropertyAccess to{*call.entry};
    const uint32_t id = call.entry->id;
    // The geometry and the texture are references both ways, and writing them is refused below.
    // The drawable is one only when read; writing it goes on to ScnNodeProperty with the other
    // properties.
    const bool isRef = id == kGeometry || id == kTexture || (id == kDrawable && to.IsRead());
    if (!isRef) return ScnNodeProperty(object, *call.entry);
    if (!to.IsRead()) return kErrReadOnly;
    uint32_t refnum = 0;
    if (id == kTexture) {
        const MgErr err = NewSceneTextureRefnum(call.application, Ask([&] { return object.GetTexture(); }), &refnum);
        return GiveRefnum(to, err, refnum);
    }
    SceneDrawable* const drawable = Ask([&] { return object.GetDrawable(); });
    // Text has no geometry to show under this id, though kDrawable does give it. No reference will
    // take over the drawable that was got, so it has to be disposed of here.
    if (id == kGeometry && drawable && drawable->GetKind() == SceneDrawable::kText) {
        ScnDispose(drawable);
        return GiveRefnum(to, kErrNoPart, 0);
    }
    const MgErr err = NewSceneGeometryRefnum(call.application, drawable, &refnum);
    return GiveRefnum(to, err, refnum);
}

// A node that the object has goes to the program.
MgErr GiveNode(const SceneCall& call, SceneNode* node) {
    const MethodParameters given(*call.request);
    // The library found nothing under the index or name that the program gave.
    if (!node) return kErrBadArg;
    uint32_t refnum = 0;
    // The program doesn't want the answer. Without a reference to own the node, it must be
    // disposed of at once.
    if (!given.Has(0)) {
        ScnDispose(node);
        return kErrNone;
    }
    const MgErr err = NewSceneNodeRefnum(call.application, node, &refnum);
    given.Give(0, static_cast<int32_t>(refnum));
    return err;
}

// What the program gives up with its reference, unless the node says that it keeps it.
template <class Element>
MgErr TakeElement(SceneObject& object, const SceneCall& call, Element* (*find)(uint32_t refnum),
                  int32_t (SceneObject::*take)(Element& element), bool alwaysReleases = false) {
    // A bit in the flags of parameter 1, the element's reference. Where it is set, the program's
    // reference outlives the call.
    constexpr uint32_t kKeepsRef = 32;
    const auto refnum = static_cast<uint32_t>(MethodParameters(*call.request).Number(1));
    const Held<ProjRef> ref = ResolveProjRef(refnum);  // its object lives as long as this
    if (!ref) return kErrNoObject;
    // Null also when the reference is valid but names something of the wrong sort, as FindNode
    // decides for nodes.
    Element* const element = find(refnum);
    if (!element) return kErrBadArg;
    const MgErr err = ScnStatusToError(Ask([&] { return (object.*take)(*element); }));
    // This comes after the library has taken the element, and whether or not it succeeded. The
    // reference held above keeps the element alive until the return, even if the program's was the
    // last. With alwaysReleases neither the flag nor the status matters: the reference goes and
    // the answer is kErrNone.
    if (alwaysReleases || !(call.request->parameters[1].flags & kKeepsRef)) ProjRefRelease(refnum);
    return alwaysReleases ? MgErr{kErrNone} : err;
}
// A node of another kind counts as not found, so that a light passed where a clip plane is wanted
// ends in kErrBadArg before the library sees it.
template <SceneNode::Kind kind>
SceneNode* FindNode(uint32_t refnum) {
    SceneNode* const node = GetSceneNodeOfRefnum(refnum);
    return node && node->GetKind() == kind ? node : nullptr;
}
// The index is passed on unchecked. If the library answers null, GiveNode reports kErrBadArg.
MgErr GiveNodeAt(SceneObject& object, const SceneCall& call, SceneNode* (SceneObject::*get)(int32_t index)) {
    const int32_t index = MethodParameters(*call.request).Number(1);
    return GiveNode(call, Ask([&] { return (object.*get)(index); }));
}

// Methods that take or give references, and the update, are handled here, because the tables
// behind ScnObjectMethod get no application to make references in. Ids not listed go there.
MgErr CallObject(SceneObject& object, const SceneCall& call) {
    switch (call.request->id) {
        case 0x2D877400:
            return TakeElement(object, call, FindNode<SceneNode::kObject>, &SceneObject::AttachObject);
        case 0x2D877425:
            return TakeElement(object, call, FindNode<SceneNode::kLight>, &SceneObject::AttachLight);
        case 0x2D877426:
            return TakeElement(object, call, FindNode<SceneNode::kClipPlane>, &SceneObject::AttachClipPlane);
        // Detach takes a node of whatever kind, so one lookup without a check of the kind serves
        // the three ids. The last argument makes the program lose its reference in any case.
        case 0x2D877415:
        case 0x2D87742C:
        case 0x2D87742D:
            return TakeElement(object, call, GetSceneNodeOfRefnum, &SceneObject::Detach, true);
        case 0x2D877422:
        case 0x2D877431:
            return TakeElement(object, call, GetSceneDrawableOfRefnum, &SceneObject::SetDrawable);
        case 0x2D877423:
            return TakeElement(object, call, GetSceneTextureOfRefnum, &SceneObject::SetTexture);
        case 0x2D877421:
            return GiveNodeAt(object, call, &SceneObject::GetChild);
        case 0x2D87742A:
            return GiveNodeAt(object, call, &SceneObject::GetLight);
        case 0x2D87742B:
            return GiveNodeAt(object, call, &SceneObject::GetClipPlane);
        case 0x2D877430:
            return GiveNode(call, ScnObjectFindByName(object, MethodParameters(*call.request).Text(1)));
        case 0x2D877433:
            return ScnStatusToError(Ask([&] { return object.Update(); }));
        default:
            return ScnObjectMethod(object, *call.request);
    }
}

// Windows, whose bounds have the frame around them.

MgErr AccessBounds(SceneWindow& window, const PropertyAccess& at) {
    constexpr int32_t kMostPixels = 30'000;
    constexpr uint32_t kStyle = 0x100003C;
    // Used as the thickness of the frame on each side, not as a place on the screen.
    Rect frame = {};
    WGetShellRect(kStyle, &frame);
    if (at.IsRead()) {
        const Rect r = window.GetContentRect();
        // The order is left, top, right, bottom. With a frame 4 wide at the sides, contents from
        // 100 to 300 are reported as 96 to 304; writing 96 and 304 leads back to 100 and 300.
        return at.Give({r.left - frame.left, r.top - frame.top, r.right + frame.right, r.bottom + frame.bottom});
    }
    // Widened, because the difference of two extreme 32-bit parts would overflow. Empty, reversed
    // or too large bounds are refused before the window is touched.
    const int64_t width = int64_t{at.Part(2)} - at.Part(0), height = int64_t{at.Part(3)} - at.Part(1);
    if (width <= 0 || height <= 0 || width > kMostPixels || height > kMostPixels) return kErrBadArg;
    // The sides of a Rect have 16 bits. A side of 40000 is pinned to 32767, where a bare cast
    // would wrap it to -25536.
    const auto pin = [](int64_t side) { return static_cast<int16_t>(std::clamp<int64_t>(side, INT16_MIN, INT16_MAX)); };
    // A Rect starts with top and left, while the program's parts start with left and top; hence
    // the order 1, 0, 3, 2.
    window.SetSize({pin(int64_t{at.Part(1)} + frame.top), pin(int64_t{at.Part(0)} + frame.left),
                    pin(int64_t{at.Part(3)} - frame.bottom), pin(int64_t{at.Part(2)} - frame.right)});
    return kErrNone;
}

SceneNode* RootOf(SceneWindow& window) {
    return Ask([&] { return window.View()->GetRoot(); });
}
MgErr GiveWindowImage(SceneWindow& window, const MethodRequest& request) {
    const MethodParameters given(request);
    // The program doesn't want the image, so there is nothing to draw and no error.
    if (!given.Has(0)) return kErrNone;
    // The data comes without a type of its own, so the declared type has to be checked before the
    // cast.
    return IsImageDataType(given.Value(0).type) ? window.GetImage(static_cast<ImageData*>(given.Data(0)))
                                                : MgErr{kErrBadArg};
}

MgErr AccessWindow(SceneWindow& window, const SceneCall& call) {
    const PropertyAccess at{*call.entry};
    switch (call.entry->id) {
        case 0xC55E800: {
            // Writing another root goes through the view's table, and the window is then
            // invalidated even if that failed. Reading is done here, since ScnViewProperty has no
            // application in which to make a reference.
            if (!at.IsRead()) {
                const MgErr err = ScnViewProperty(window.View(), *call.entry);
                window.Invalidate();
                return err;
            }
            uint32_t refnum = 0;
            const MgErr err = NewSceneNodeRefnum(call.application, RootOf(window), &refnum);
            return GiveRefnum(at, err, refnum);
        }
        case 0xC55E801:
        case 0xC55E802:
        case 0xC55E807:
        case 0xC55E809:
        case 0xC55E80D:
            return ScnViewProperty(window.View(), *call.entry);
        case 0xC55E80A:
            return AccessBounds(window, at);
        case 0xC55E80B:
            if (at.IsRead()) return at.Give(window.GetTitle());
            window.SetTitle(at.TakeText());
            return kErrNone;
        case 0xC55E80C:
            if (at.IsRead()) return at.Give(window.GetState());
            // Only the low 16 bits of the number reach the window.
            window.SetState(static_cast<uint16_t>(at.TakeNumber()));
            return kErrNone;
        case 0xC55E80E:
            if (at.IsRead()) return at.Give(window.RedrawsWhileDragged());
            window.RedrawWhileDragged(at.TakeBool());
            return kErrNone;
        default:
            return Unknown("oops");
    }
}

}  // namespace

MgErr CallScene(SceneNode& node, const SceneCall& call) {
    // The kind decides whether the cast is valid. Lights and clip planes share the properties of
    // nodes, but have no methods and get kErrNotSupported.
    auto* const object = node.GetKind() == SceneNode::kObject ? static_cast<SceneObject*>(&node) : nullptr;
    if (call.entry) return object ? AccessObject(*object, call) : ScnNodeProperty(node, *call.entry);
    return object ? CallObject(*object, call) : MgErr{kErrNotSupported};
}
MgErr CallScene(SceneTexture& texture, const SceneCall& call) {
    // A call has either an entry, for a property, or a request, for a method. The entry is tested
    // first; without one the request must be there.
    return call.entry ? ScnTextureProperty(texture, *call.entry) : ScnTextureMethod(texture, *call.request);
}
MgErr CallScene(SceneDrawable& drawable, const SceneCall& call) {
    if (!call.entry) return ScnDrawableMethod(drawable, *call.request);
    return ScnDrawableProperty(drawable, *call.entry);
}
MgErr CallScene(SceneWindow& window, const SceneCall& call) {
    constexpr uint32_t kFirst = 0xC55E400, kGetImage = 0xC55E404, kRender = 0xC55E406, kLast = 0xC55E408;
    // Made before the window is used, and kept until the property or method is done.
    const SceneWindowHold hold(window);
    if (call.entry) return AccessWindow(window, call);
    const uint32_t id = call.request->id;
    // Both ends of the range belong to it. Of the ids within, the image and the rendering need the
    // window itself; the others need only its view.
    if (id < kFirst || id > kLast) return Unknown("Ooops");
    if (id == kGetImage) return GiveWindowImage(window, *call.request);
    if (id != kRender) return ScnViewMethod(window.View(), call.application, *call.request);
    window.Render();
    return kErrNone;
}

// Methods of the application.

namespace {

// The last step of the methods that make something: the new reference becomes the answer in
// parameter 0. It is given after an error too, starting from 0, so that the program doesn't read
// an old number.
template <class Element>
MgErr Answer(const AppCall& call, MgErr (*makeRefnum)(AppRefCore&, Element*, uint32_t*), Element* element) {
    uint32_t refnum = 0;
    const MgErr err = makeRefnum(call.application, element, &refnum);
    call.given.Give(0, static_cast<int32_t>(refnum));
    return err;
}
// The kind is a template argument, so that each instance is a plain function of the call alone and
// fits into a row of the table below.
template <uint32_t kind>
MgErr MakeNode(const AppCall& call) {
    SceneNode* const node = ScnCreateNode(SceneNode::Kind{kind});
    return node ? Answer(call, NewSceneNodeRefnum, node) : MgErr{kErrNoMemory};
}
template <uint32_t kind>
MgErr MakeDrawable(const AppCall& call) {
    SceneDrawable* const drawable = ScnCreateDrawable(SceneDrawable::Kind{kind});
    return drawable ? Answer(call, NewSceneGeometryRefnum, drawable) : MgErr{kErrNoMemory};
}
MgErr MakeTexture(const AppCall& call) {
    SceneTexture* const texture = ScnCreateTexture();
    return texture ? Answer(call, NewSceneTextureRefnum, texture) : MgErr{kErrNoMemory};
}
MgErr MakeWindow(const AppCall& call) {
    SceneWindow* const window = CreateSceneWindow();
    return window ? Answer(call, NewSceneWindowRefnum, window) : MgErr{kErrBadArg};
}
MgErr ReadScene(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    // Checked before reading: with no place for the reference, nobody could own the scene that was
    // read.
    if (!call.given.Has(0) || !path) return kErrBadArg;
    // Stays null if the reading fails; then the error is returned and no reference is made.
    SceneNode* node = nullptr;
    const MgErr err = ScnReadSceneFileFromPath(PathRef(path), &node);
    return err ? err : Answer(call, NewSceneNodeRefnum, node);
}
MgErr WriteScene(const AppCall& call) {
    const auto refnum = static_cast<uint32_t>(call.given.Number(1));
    // Held until the file is written, so that the node can't go away meanwhile. A reference that
    // can't be resolved gives no node, and so kErrBadArg.
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    SceneNode* const node = ref ? GetSceneNodeOfRefnum(refnum) : nullptr;
    const Path path = call.given.GetPath(2);
    return node && path ? ScnWriteSceneFileToPath(PathRef(path), *node) : MgErr{kErrBadArg};
}

// Searched from the top by id, so the order of the rows is free, but of two rows with the same id
// only the first would be found.
constexpr struct {
    uint32_t id;
    AppMethod run;
} kMethods[] = {
    {2163, MakeNode<SceneNode::kObject>},
    {2164, MakeTexture},
    {2167, MakeDrawable<SceneDrawable::kBox>},
    {2168, MakeDrawable<SceneDrawable::kCone>},
    {2169, MakeDrawable<SceneDrawable::kCylinder>},
    {2170, MakeDrawable<SceneDrawable::kHeightField>},
    {2171, MakeDrawable<SceneDrawable::kSphere>},
    {2172, MakeDrawable<SceneDrawable::kMesh>},
    {2174, MakeNode<SceneNode::kClipPlane>},
    {2175, MakeWindow},
    {2176, WriteScene},
    {2177, ReadScene},
    {2185, MakeNode<SceneNode::kLight>},
    {2304, MakeDrawable<SceneDrawable::kText>},
};

}  // namespace

// Null means that the id is no scene method at all. A known id without a library still gets a
// function, one that answers kErrNoScenes, so that the program learns what is missing.
AppMethod FindSceneMethod(uint32_t id) {
    const auto* const found = std::ranges::find(kMethods, id, [](const auto& row) { return row.id; });
    if (found == std::end(kMethods)) return nullptr;
    return ScnIsAvailable() ? found->run : [](const AppCall&) { return MgErr{kErrNoScenes}; };
}
