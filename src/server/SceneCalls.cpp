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
#include "qxscene/SceneLibrary.h"
#include "server/AppCalls.h"
#include "server/Application.h"
#include "server/PropertyAccess.h"
#include "server/SceneRefs.h"
#include "wuq_shared/zd/pemso/String.h"

namespace {

constexpr MgErr kErrReadOnly = 1029, kErrIsText = 1054, kErrBadSize = 1077;

// Logs the text and answers kErrNotSupported, so that an id that no case knows ends the call with
// an error and leaves a trace.
MgErr Unknown(const char* text) {
    DbgMsg(kDWarnInternal) << text;
    return kErrNotSupported;
}
// The refnum is written even when making it failed, so the program's value is overwritten in
// either case, with 0 when no reference was made. The first error wins: that of Give shows only
// when err is zero.
MgErr GiveRefnum(const PropertyAccess& to, MgErr err, uint32_t refnum) {
    const MgErr given = to.Give(refnum);
    return err ? err : given;
}

// Objects.

MgErr AccessObject(SceneObject& object, const SceneCall& call) {
    enum : uint32_t { kGeometry = 0x2D877800, kTexture = 0x2D877801, kDrawable = 0x2D87782B };
    const PropertyAccess to{*call.entry};
    const uint32_t id = call.entry->id;
    // Writing kDrawable is left to ScnNodeProperty with the ordinary properties, while kGeometry
    // and kTexture count as references in both directions and are refused below when written.
    const bool isRef = id == kGeometry || id == kTexture || (id == kDrawable && to.IsRead());
    if (!isRef) return ScnNodeProperty(object, *call.entry);
    if (!to.IsRead()) return kErrReadOnly;
    uint32_t refnum = 0;
    if (id == kTexture) {
        const MgErr err = NewSceneTextureRefnum(call.application, object.GetTexture(), &refnum);
        return GiveRefnum(to, err, refnum);
    }
    SceneDrawable* const drawable = object.GetDrawable();
    // kGeometry and kDrawable both read the same drawable, but only kGeometry refuses a text. No
    // refnum takes over the drawable on this way out, so it is disposed of here, and the program
    // gets 0 with kErrIsText.
    if (id == kGeometry && drawable && drawable->GetKind() == SceneDrawable::kText) {
        ScnDisposeDrawable(drawable);
        return GiveRefnum(to, kErrIsText, 0);
    }
    const MgErr err = NewSceneGeometryRefnum(call.application, drawable, &refnum);
    return GiveRefnum(to, err, refnum);
}

// A node that the object has goes to the program.
MgErr GiveNode(const SceneCall& call, SceneNode* node) {
    // Parameter 0 receives the refnum. A null node, such as for an index or name that finds
    // nothing, is kErrBadArg even when the program doesn't want the result.
    const MethodParameters given(*call.request);
    if (!node) return kErrBadArg;
    uint32_t refnum = 0;
    // Without a receiver no refnum would ever hold the node, so it is given back at once and the
    // call still succeeds.
    if (!given.Has(0)) {
        ScnDisposeNode(node);
        return kErrNone;
    }
    const MgErr err = NewSceneNodeRefnum(call.application, node, &refnum);
    given.Give(0, static_cast<int32_t>(refnum));
    return err;
}

// What the program gives up with its reference, unless the node says that it keeps it.
template <class Element, class Take>
MgErr TakeElement(const SceneCall& call, Element* (*find)(uint32_t refnum), bool alwaysReleases, const Take& take) {
    // This bit in the flags of parameter 1 says that the program goes on using its refnum after
    // the call.
    constexpr uint32_t kKeepsRef = 32;
    const MethodParameters given(*call.request);
    const auto refnum = static_cast<uint32_t>(given.Number(1));
    // This test comes first to tell two errors apart: a refnum that leads to nothing is
    // kErrNoObjRef, and a live one whose element is of the wrong sort is kErrBadArg. Neither error
    // releases the refnum.
    if (!ResolveProjRef(refnum)) return kErrNoObjRef;
    Element* const element = find(refnum);
    if (!element) return kErrBadArg;
    const MgErr err = ScnStatusToError(take(*element));
    // The refnum is released only after take has used the element, as it may be what keeps the
    // element alive. It goes even when take failed, unless kKeepsRef is set. With alwaysReleases,
    // the flag isn't looked at and the status of take doesn't reach the program: the answer is
    // kErrNone.
    if (alwaysReleases || !(call.request->parameters[1].flags & kKeepsRef)) ProjRefRelease(refnum);
    return alwaysReleases ? MgErr{kErrNone} : err;
}
// Answers null both for a refnum without a node and for a node of another kind; TakeElement turns
// either into kErrBadArg.
SceneNode* FindNodeOfKind(uint32_t refnum, SceneNode::Kind kind) {
    SceneNode* const node = GetSceneNodeOfRefnum(refnum);
    return node && node->GetKind() == kind ? node : nullptr;
}

MgErr CallObject(SceneObject& object, const SceneCall& call) {
    const MethodParameters given(*call.request);
    // TakeElement wants a plain function pointer, which can't carry a kind along. So there is one
    // function without captures for each kind, and the kind is the index into the table: its rows
    // must stay in the order of the enumerators' values, and a new kind needs a row before it is
    // asked for here.
    const auto nodeOf = [](SceneNode::Kind kind) {
        constexpr SceneNode* (*kFind[])(uint32_t refnum) = {
            [](uint32_t refnum) { return FindNodeOfKind(refnum, SceneNode::kObject); },
            [](uint32_t refnum) { return FindNodeOfKind(refnum, SceneNode::kLight); },
            [](uint32_t refnum) { return FindNodeOfKind(refnum, SceneNode::kClipPlane); }};
        return kFind[kind];
    };
    switch (call.request->id) {
        case 0x2D877400:
            return TakeElement(call, nodeOf(SceneNode::kObject), false,
                               [&](SceneNode& child) { return object.AttachObject(child); });
        case 0x2D877425:
            return TakeElement(call, nodeOf(SceneNode::kLight), false,
                               [&](SceneNode& light) { return object.AttachLight(light); });
        case 0x2D877426:
            return TakeElement(call, nodeOf(SceneNode::kClipPlane), false,
                               [&](SceneNode& plane) { return object.AttachClipPlane(plane); });
        // All three ids share one way, because Detach takes a node of whatever kind. Hence the
        // finder that doesn't check the kind, and the refnum that is released in any case.
        case 0x2D877415:
        case 0x2D87742C:
        case 0x2D87742D:
            return TakeElement(call, GetSceneNodeOfRefnum, true, [&](SceneNode& node) { return object.Detach(node); });
        case 0x2D877422:
        case 0x2D877431:
            return TakeElement(call, GetSceneDrawableOfRefnum, false,
                               [&](SceneDrawable& drawable) { return object.SetDrawable(drawable); });
        case 0x2D877423:
            return TakeElement(call, GetSceneTextureOfRefnum, false,
                               [&](SceneTexture& texture) { return object.SetTexture(texture); });
        // In the three getters by index and the one by name, parameter 1 is the key and parameter
        // 0 receives the node.
        case 0x2D877421:
            return GiveNode(call, object.GetChild(given.Number(1)));
        case 0x2D87742A:
            return GiveNode(call, object.GetLight(given.Number(1)));
        case 0x2D87742B:
            return GiveNode(call, object.GetClipPlane(given.Number(1)));
        case 0x2D877430:
            return GiveNode(call, ScnObjectFindByName(object, given.Text(1)));
        case 0x2D877433:
            return ScnStatusToError(object.Update());
        default:
            return ScnObjectMethod(object, *call.request);
    }
}

// Texts.

float TakeFloat(const PropertyAccess& from) {
    return from.Value(GetFloat32TDR()).GetFloat32();
}
// The value is written only where the program's type is numeric; otherwise its data stays as it
// was and the answer is kErrBadArg.
MgErr GiveFloat(const PropertyAccess& to, float value) {
    QXDataPtr out = to.Value(GetFloat32TDR());
    if (!out.type.IsNumeric()) return kErrBadArg;
    out.SetFloat32(value);
    return kErrNone;
}
// The result is a copy made with the explicit length, since the converted text lives only until
// this function returns.
std::string Utf8Of(const std::wstring& text) {
    const zd::pemso::Utf8String utf8{zd::pemso::WideString(text.c_str())};
    return {utf8.CStr(), utf8.Length()};
}

MgErr ReadText(SceneText& text, const PropertyAccess& to) {
    switch (to.entry.id) {
        case 0xC07000:
            return to.Give(Utf8Of(text.GetText()));
        case 0xC07001: {
            constexpr size_t kSize = 16;
            // The record is copied as raw bytes, so a known type must be exactly 16 bytes long; a
            // shorter one would be written past its end.
            if (to.entry.type && to.entry.type.DataSize() != kSize) return kErrBadArg;
            text.GetRecord(static_cast<uint8_t*>(to.entry.data));
            return kErrNone;
        }
        // The pair holds axis 0 first, then axis 1. The ids for single axes run the other way:
        // 0xC07009 is axis 1 and 0xC0700A is axis 0. WriteText keeps the same order.
        case 0xC07003:
            return to.Give({static_cast<int32_t>(text.GetAlignment(0)), static_cast<int32_t>(text.GetAlignment(1))});
        case 0xC07009:
            return to.Give(text.GetAlignment(1));
        case 0xC0700A:
            return to.Give(text.GetAlignment(0));
        case 0xC07005:
            return to.Give(text.GetFlag());
        case 0xC07006:
            return GiveFloat(to, text.GetSize());
        case 0xC07007:
            return GiveFloat(to, text.GetAspect());
        case 0xC07008: {
            // A text without a font file reads as an empty path, which WriteText turns back into
            // no file.
            const std::string file = text.GetFontFile();
            return to.GivePath(AutoPath(file.empty() ? PathRef() : PathRef(file, PathRefFormatUnix())));
        }
        case 0xC0700B:
            return to.Give(text.GetMode());
        default:
            return Unknown("bad property");
    }
}
MgErr WriteText(SceneText& text, const PropertyAccess& from) {
    // Reads the value only when a case calls it, because other cases expect text, a path or a pair
    // in the same entry.
    const auto number = [&from] { return static_cast<uint32_t>(from.TakeNumber()); };
    switch (from.entry.id) {
        case 0xC07000:
            return ScnStatusToError(text.SetText(zd::pemso::Utf8String(from.TakeText().c_str()).ToWide().CStr()));
        case 0xC07001:
            if (from.entry.type && from.entry.type.DataSize() != 16) return kErrBadArg;
            return ScnStatusToError(text.SetRecord(static_cast<const uint8_t*>(from.entry.data)));
        case 0xC07003:
            for (const int32_t axis : {0, 1}) text.SetAlignment(uint32_t(axis), static_cast<uint32_t>(from.Part(axis)));
            return kErrNone;
        case 0xC07009:
            text.SetAlignment(1, number());
            return kErrNone;
        case 0xC0700A:
            text.SetAlignment(0, number());
            return kErrNone;
        case 0xC07005:
            text.SetFlag(from.TakeBool());
            return kErrNone;
        case 0xC07006:
            // The negated comparison also refuses NaN, which `<= 0` would let through: 0, -1 and
            // NaN all answer kErrBadSize and leave the size unchanged.
            if (!(TakeFloat(from) > 0)) return kErrBadSize;
            text.SetSize(TakeFloat(from));
            return kErrNone;
        case 0xC07007:
            text.SetAspect(TakeFloat(from));
            return kErrNone;
        case 0xC07008: {
            if (!from.HasPath()) return kErrBadArg;
            const Path path = *static_cast<const Path*>(from.entry.data);
            // A null path and one of depth 0 both become the empty string, and that goes to
            // SetFontFile as null rather than as a file with an empty name.
            const std::string file = path && PathRef(path).Depth() ? PathRef(path).ToString(PathRefFormatUnix()) : "";
            return ScnStatusToError(text.SetFontFile(file.empty() ? nullptr : file.c_str()));
        }
        case 0xC0700B:
            text.SetMode(number());
            return kErrNone;
        default:
            return Unknown("bad property");
    }
}

// Windows, whose bounds have the frame around them.

struct WindowHold {
    // Keeps a reference for as long as the scope lasts. Copying is forbidden, since a copy would
    // release a second time without having added a reference.
    explicit WindowHold(SceneWindow& its) : window(its) { window.AddRef(); }
    ~WindowHold() { window.Release(); }
    WindowHold(const WindowHold&) = delete;
    WindowHold& operator=(const WindowHold&) = delete;
    SceneWindow& window;
};

// Programs see left, top, right, bottom of the window with its frame, while the window itself
// works with its content. Reading moves each side outwards and writing moves it back: with 8 as
// the frame's left, content that begins at 100 reads as 92, and writing 92 gives 100 again.
MgErr AccessBounds(SceneWindow& window, const PropertyAccess& at) {
    constexpr int32_t kMostPixels = 30'000;
    constexpr uint32_t kStyle = 0x100003C;
    Rect frame = {};
    WGetShellRect(kStyle, &frame);
    if (at.IsRead()) {
        const Rect r = window.GetContentRect();
        return at.Give({r.left - frame.left, r.top - frame.top, r.right + frame.right, r.bottom + frame.bottom});
    }
    // The differences are taken in 64 bits, since right and left at opposite ends of int32_t would
    // overflow 32 bits. Empty or reversed bounds and those above 30000 pixels are refused before
    // the window changes; the limit applies to the size with the frame.
    const int64_t width = int64_t{at.Part(2)} - at.Part(0), height = int64_t{at.Part(3)} - at.Part(1);
    if (width <= 0 || height <= 0 || width > kMostPixels || height > kMostPixels) return kErrBadArg;
    // Sides are clamped to 16 bits instead of being cut off, so 40000 becomes 32767 and not
    // -25536.
    const auto pin = [](int64_t side) { return static_cast<int16_t>(std::clamp<int64_t>(side, INT16_MIN, INT16_MAX)); };
    // The order changes here: parts come as left, top, right, bottom, but the rectangle is filled
    // as top, left, bottom, right.
    window.SetSize({pin(int64_t{at.Part(1)} + frame.top), pin(int64_t{at.Part(0)} + frame.left),
                    pin(int64_t{at.Part(3)} - frame.bottom), pin(int64_t{at.Part(2)} - frame.right)});
    return kErrNone;
}

MgErr AccessWindow(SceneWindow& window, const SceneCall& call) {
    const PropertyAccess at{*call.entry};
    switch (call.entry->id) {
        case 0xC55E800: {
            if (!at.IsRead()) {
                const MgErr err = ScnViewProperty(window, *call.entry);
                // Another root means another picture, so the window is marked for drawing. This
                // happens whether or not the property was accepted.
                window.Invalidate();
                return err;
            }
            uint32_t refnum = 0;
            const MgErr err = NewSceneNodeRefnum(call.application, window.GetRoot(), &refnum);
            return GiveRefnum(at, err, refnum);
        }
        case 0xC55E801:
        case 0xC55E802:
        case 0xC55E807:
        case 0xC55E809:
        case 0xC55E80D:
            return ScnViewProperty(window, *call.entry);
        case 0xC55E80A:
            return AccessBounds(window, at);
        case 0xC55E80B:
            if (at.IsRead()) return at.Give(window.GetTitle());
            window.SetTitle(at.TakeText());
            return kErrNone;
        case 0xC55E80C:
            if (at.IsRead()) return at.Give(window.GetState());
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

// As in the other entry points here, a call with an entry reads or writes a property, and one
// without it runs the method in request. Only nodes of kind kObject have methods; lights and clip
// planes answer kErrNotSupported, and their properties go straight to ScnNodeProperty.
MgErr CallSceneNode(SceneNode& node, const SceneCall& call) {
    auto* const object = node.GetKind() == SceneNode::kObject ? static_cast<SceneObject*>(&node) : nullptr;
    if (call.entry) return object ? AccessObject(*object, call) : ScnNodeProperty(node, *call.entry);
    return object ? CallObject(*object, call) : MgErr{kErrNotSupported};
}
MgErr CallSceneTexture(SceneTexture& texture, const SceneCall& call) {
    return call.entry ? ScnTextureProperty(texture, *call.entry) : ScnTextureMethod(texture, *call.request);
}
MgErr CallSceneDrawable(SceneDrawable& drawable, const SceneCall& call) {
    if (!call.entry) return ScnDrawableMethod(drawable, *call.request);
    // The kind must be tested before the casts below: only a drawable of kind kText is a
    // SceneText.
    if (drawable.GetKind() != SceneDrawable::kText) return ScnGeometryProperty(drawable, *call.entry);
    const PropertyAccess at{*call.entry};
    return at.IsRead() ? ReadText(static_cast<SceneText&>(drawable), at)
                       : WriteText(static_cast<SceneText&>(drawable), at);
}
MgErr CallSceneWindow(SceneWindow& window, const SceneCall& call) {
    constexpr uint32_t kFirst = 0xC55E400, kRender = 0xC55E406, kLast = 0xC55E408;
    // The hold lasts until the function returns, so that the window outlives the call even if its
    // other references are released meanwhile.
    const WindowHold hold(window);
    if (call.entry) return AccessWindow(window, call);
    const uint32_t id = call.request->id;
    // The ids form one range, from 0xC55E400 to 0xC55E408. kRender is handled here, and the others
    // go on to ScnViewMethod.
    if (id < kFirst || id > kLast) return Unknown("Ooops");
    if (id != kRender) return ScnViewMethod(window, *call.request);
    window.Render();
    return kErrNone;
}

// Methods of the application.

namespace {

// Writes the refnum into parameter 0 even with an error, so that the program finds 0 there when no
// reference was made.
MgErr Answer(const AppCall& call, MgErr err, uint32_t refnum) {
    call.given.Give(0, static_cast<int32_t>(refnum));
    return err;
}
// The kind is a template argument because a row of kMethods holds just a function that takes the
// call; each kind thus gets a function of its own.
template <uint32_t kind>
MgErr MakeNode(const AppCall& call) {
    SceneNode* const node = ScnCreateNode(SceneNode::Kind{kind});
    uint32_t refnum = 0;
    return node ? Answer(call, NewSceneNodeRefnum(call.application, node, &refnum), refnum) : MgErr{kErrNoMemory};
}
template <uint32_t kind>
MgErr MakeDrawable(const AppCall& call) {
    SceneDrawable* const drawable = ScnCreateDrawable(SceneDrawable::Kind{kind});
    uint32_t refnum = 0;
    return drawable ? Answer(call, NewSceneGeometryRefnum(call.application, drawable, &refnum), refnum)
                    : MgErr{kErrNoMemory};
}
MgErr MakeTexture(const AppCall& call) {
    SceneTexture* const texture = ScnCreateTexture();
    uint32_t refnum = 0;
    return texture ? Answer(call, NewSceneTextureRefnum(call.application, texture, &refnum), refnum)
                   : MgErr{kErrNoMemory};
}
MgErr MakeWindow(const AppCall& call) {
    SceneWindow* const window = CreateSceneWindow();
    uint32_t refnum = 0;
    return window ? Answer(call, NewSceneWindowRefnum(call.application, window, &refnum), refnum) : MgErr{kErrBadArg};
}
MgErr ReadScene(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    // Checked before the file is read: without a receiver for the refnum, the node that was read
    // would have no owner.
    if (!call.given.Has(0) || !path) return kErrBadArg;
    SceneNode* node = nullptr;
    uint32_t refnum = 0;
    const MgErr err = ScnReadSceneFileFromPath(PathRef(path), &node);
    return err ? err : Answer(call, NewSceneNodeRefnum(call.application, node, &refnum), refnum);
}
// Parameter 1 is the node and 2 the path; if either is missing, nothing is written and the answer
// is kErrBadArg.
MgErr WriteScene(const AppCall& call) {
    SceneNode* const node = GetSceneNodeOfRefnum(static_cast<uint32_t>(call.given.Number(1)));
    const Path path = call.given.GetPath(2);
    return node && path ? ScnWriteSceneFileToPath(PathRef(path), *node) : MgErr{kErrBadArg};
}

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

// Null means that the id isn't a method of scenes. When the id is known but the scene library
// isn't available, the caller gets a function that only answers kErrNoScenes, so the program
// learns the real reason and no scene code runs.
AppMethod FindSceneMethod(uint32_t id) {
    const auto* const found = std::ranges::find(kMethods, id, [](const auto& row) { return row.id; });
    if (found == std::end(kMethods)) return nullptr;
    return ScnIsAvailable() ? found->run : [](const AppCall&) { return MgErr{kErrNoScenes}; };
}
