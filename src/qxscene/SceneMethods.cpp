/*
 * Carries out the methods of scene objects, textures, drawables and views with the parameters a
 * program passes. Most are rows of one table that tells how each parameter is converted; Call
 * reads a row, converts and checks the arguments, calls the library under ScnLock and then writes
 * the answers to the program's data. The turn mode, the font and picking need more than a row can
 * say and have functions of their own. The entry points at the end choose between these by the
 * method's id and the kind of object.
 */
#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

#include "QXManager/Fonts.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Numerics.h"
#include "qxscene/SceneAppServer.h"
#include "qxscene/SceneRefs.h"
#include "qxscene/SceneValues.h"
#include "server/MethodParameters.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"

namespace {

// What a method takes and gives: pairs of a parameter's number and of what it is. Parameter 0 is the answer.
//
//     f  SGL    i  I32    h  U16    u  U32: numbers, converted
//     b  flag; false when it is left out
//     p  two numbers of 32 bits    v  three SGL    r  a record of at most 64 bytes
//     a  array of one dimension, as a SceneArray
//     o  reference to an object of a scene, which the library gets
//
// A capital may be left out.
enum Rules : uint8_t {
    // Without it the library's status is dropped and the method succeeds once its parameters have
    // been accepted.
    kGivesStatus = 1,
    kNeedsAnswer = 2,  // nothing happens when nobody wants what it gives
    kNeedsFirst = 4,   // nor without the first argument,
    kNeedsAny = 8,     // or without any
};
struct Method {
    uint32_t id;
    // The order of the pairs is the order in which the library gets them, and the digit is the
    // program's parameter. "2i1h" passes parameter 2 as an I32 first, then parameter 1 as a U16.
    const char *arguments, *answers;
    uint8_t rules;
};

constexpr uint32_t kObjectMethods = 0x2D877400, kTextureMethods = 0x022C3400, kMeshMethods = 0x62A42C00,
                   kViewMethods = 0x0C55E400, kDisplayMethods = 0x50F27000;
constexpr uint32_t kPickPoint = kDisplayMethods + 0x08;  // only of controls

// Found by id, so the order of the rows is free. A row may have at most kMostParameters pairs in
// each string; the longest here, "1U2A3A4U5A6U7A8A", has just these eight.
constexpr Method kMethods[] = {
    {kObjectMethods + 0x09, "", "0i", 0},
    {kObjectMethods + 0x16, "1v2f", "", 0},
    {kObjectMethods + 0x17, "1v", "", 0},
    {kObjectMethods + 0x18, "1v", "", 0},
    {kObjectMethods + 0x19, "1v2f", "", 0},
    {kObjectMethods + 0x1A, "1r", "", 0},
    {kObjectMethods + 0x1B, "1r", "", 0},
    {kObjectMethods + 0x1C, "", "", 0},
    {kObjectMethods + 0x1D, "1i", "0u", kNeedsAnswer},
    {kObjectMethods + 0x1E, "2i1h", "", kGivesStatus},
    {kObjectMethods + 0x1F, "1i", "0u", kNeedsAnswer},
    {kObjectMethods + 0x20, "2i1h", "", kGivesStatus},
    {kObjectMethods + 0x24, "", "", 0},
    {kObjectMethods + 0x27, "1R2R", "", kNeedsAny},
    {kObjectMethods + 0x28, "", "0v", 0},
    {kObjectMethods + 0x29, "", "0v", 0},
    {kObjectMethods + 0x2E, "", "0i", 0},
    {kObjectMethods + 0x2F, "", "0i", 0},
    {kObjectMethods + 0x34, "1b", "2v3f4f5f", 0},
    {kObjectMethods + 0x35, "1b", "2v3f", 0},

    {kTextureMethods, "1f", "", 0},
    {kTextureMethods + 0x01, "1p", "", 0},
    {kTextureMethods + 0x02, "1p", "", 0},
    {kTextureMethods + 0x06, "", "", 0},
    {kTextureMethods + 0x07, "1f", "", 0},
    {kTextureMethods + 0x08, "1p", "", 0},
    {kTextureMethods + 0x09, "1p", "", 0},
    {kTextureMethods + 0x0A, "1R2R", "", kNeedsFirst},
    {kTextureMethods + 0x0B, "", "1p", kNeedsAnswer},
    {kTextureMethods + 0x0C, "", "1p", kNeedsAnswer},

    {kMeshMethods, "1U2A3A4U5A6U7A8A", "", kGivesStatus},
    {kMeshMethods + 0x01, "1o2b3b4b5b", "", kGivesStatus},
    {kMeshMethods + 0x02, "1A", "", kGivesStatus},

    {kViewMethods, "1v2v3v", "", kGivesStatus},
    {kViewMethods + 0x01, "1f2f3f4f5f6f", "", 0},
    {kViewMethods + 0x02, "1f2f3f4f5f6f", "", 0},
    {kViewMethods + 0x03, "1f2f3f4f", "", 0},
    {kViewMethods + 0x07, "", "", 0},
    {kViewMethods + 0x08, "1p", "2r3r", kNeedsAnswer},
    {kPickPoint, "1p", "0v2b", kNeedsAnswer},
};
const Method* FindMethod(uint32_t firstId, uint32_t id) {
    constexpr uint32_t kIdsOfClass = 0x100;
    const auto* const found = std::ranges::find(kMethods, id, &Method::id);
    // The row must also belong to the caller's class, or a texture's id could reach an object. The
    // subtraction is unsigned: an id below firstId wraps to a huge number and is refused by the
    // same comparison.
    return found == std::end(kMethods) || id - firstId >= kIdsOfClass ? nullptr : found;
}

// Size of the arrays in Call, which are filled pair by pair without a further check.
constexpr int32_t kMostParameters = 8;
constexpr uint32_t kLargestRecord = 64, kVectorSize = 12, kPairSize = 8;
constexpr uint32_t RecordSize(char what) {
    return what == 'p' ? kPairSize : kVectorSize;
}

// Answers 0 for what isn't a number, which callers use as the test.
int32_t NumberCode(char what) {
    switch (what) {
        case 'f':
            return kNumSingle;
        case 'i':
            return kNumI32;
        case 'h':
            return kNumU16;
        case 'u':
            return kNumU32;
        default:
            return 0;
    }
}

// One converted argument. data may point into this very object, at value or array, so it must stay
// where it is from Take until the library has returned. ref is kept for the same time.
struct Argument {
    const void* data = nullptr;  // what the library gets
    alignas(16) uint8_t value[kLargestRecord] = {};
    SceneArray array = {};
    Held<ProjRef> ref;

    MgErr Take(const PropEntry* entry, char what, bool isOptional);

private:
    MgErr TakeArray(const PropEntry& entry);
    MgErr TakeObject(const PropEntry& entry);
};

// An array without a type is taken as an I32 count directly followed by the elements, and
// elementSize 0 tells that their size isn't known. With a type, place and stride come from the
// type.
MgErr Argument::TakeArray(const PropEntry& entry) {
    const TDImpPtr& type = entry.type;
    if (type && (!type.IsArray() || type.IsSubArray() || type.NumDims() != 1)) return kErrBadArg;
    const QXArrayDataPtr elements = type ? QXDataPtr{type, entry.data}.ArrayElementPtr() : QXArrayDataPtr();
    const UHandle handle = *static_cast<const UHandle*>(entry.data);
    // Set before the handle is tested: a null handle is an array that was given but is empty,
    // unlike one that was left out.
    array.isGiven = true;
    if (!handle) return kErrNone;
    std::memcpy(&array.count, *handle, sizeof array.count);
    array.elements = type ? elements.data : *handle + sizeof array.count;
    array.elementSize = type ? uint32_t(elements.stride) : 0;
    // Elements must have a fixed size, since the library gets only a pointer, a count and a
    // stride.
    return elements.type && !elements.type.IsFixedSize() ? MgErr{kErrBadArg} : kErrNone;
}
// A refnum that leads to no object gives kErrNoObject; one that leads to something other than a
// scene's element gives kErrBadArg.
MgErr Argument::TakeObject(const PropEntry& entry) {
    if (!HasSceneRecord(entry, sizeof(uint32_t))) return kErrBadArg;
    uint32_t refnum;
    std::memcpy(&refnum, entry.data, sizeof refnum);
    ref = ResolveProjRef(refnum);
    if (!ref) return kErrNoObject;
    data = GetSceneElementOf(*ref);
    return data ? kErrNone : MgErr{kErrBadArg};
}
MgErr Argument::Take(const PropEntry* entry, char what, bool isOptional) {
    const bool isGiven = entry && entry->data;
    // Flags and arrays come before the test for omission, because they have a value even when left
    // out: 0 for a flag, and for an array a SceneArray whose isGiven is false. Their data is thus
    // not null.
    if (what == 'b') {
        if (isGiven && entry->type && !entry->type.IsBoolean()) return kErrBadArg;
        value[0] = isGiven && *static_cast<const uint8_t*>(entry->data);
        data = value;
        return kErrNone;
    }
    if (what == 'a') {
        data = &array;
        return isGiven ? TakeArray(*entry) : kErrNone;
    }
    if (!isGiven) return isOptional ? kErrNone : MgErr{kErrBadArg};
    if (what == 'o') return TakeObject(*entry);
    if (const int32_t code = NumberCode(what)) {
        data = value;
        return TakeSceneNumber({entry->type, entry->data}, code, value) ? kErrNone : MgErr{kErrBadArg};
    }
    // Points, vectors and records without a type are passed where they lie in the program's data,
    // with no copy.
    data = entry->data;
    if (what != 'r') return HasSceneRecord(*entry, RecordSize(what)) ? kErrNone : MgErr{kErrBadArg};
    if (!entry->type) return kErrNone;
    const uint32_t size = entry->type.DataSize();  // the library finds zeros behind a short one
    // Tested before the copy, as value has 64 bytes. A record of 12 bytes is followed there by 52
    // zeros.
    if (size > sizeof value || !entry->type.IsFixedSize()) return kErrBadArg;
    std::memcpy(value, entry->data, size);
    data = value;
    return kErrNone;
}

// The library writes to value and not to the program's data, which Give changes only after the
// call. What the library leaves alone arrives as zero.
struct Answer {
    char what = 0;
    const PropEntry* entry = nullptr;  // null: nobody wants it
    alignas(16) uint8_t value[kLargestRecord] = {};

    uint32_t Size() const { return what == 'r' && entry->type ? entry->type.DataSize() : RecordSize(what); }
    // Asked before the library is called, so that a method with an unsuitable answer has no
    // effect. entry must not be null.
    bool Fits() const {
        const TDImpPtr& type = entry->type;
        if (!type) return true;
        if (NumberCode(what)) return type.IsNumeric();
        // Points and vectors must match their size exactly; a record may have the size of the
        // program's type, up to 64 bytes.
        return what == 'b' ? type.IsBoolean() : Size() <= sizeof value && HasSceneRecord(*entry, Size());
    }
    void Give() const {
        if (const int32_t code = NumberCode(what))
            GiveSceneNumber({entry->type, entry->data}, code, value);
        else if (what == 'b')
            *static_cast<uint8_t*>(entry->data) = value[0] != 0;
        else
            std::memcpy(entry->data, value, Size());
    }
};

// Null both for a number beyond those passed and for a parameter without data, so callers treat
// the two alike as left out.
const PropEntry* ParameterOf(const MethodRequest& request, char number) {
    const int32_t index = number - '0';
    return index < request.count && request.parameters[index].data ? &request.parameters[index] : nullptr;
}

MgErr Call(SceneElement& element, const Method& method, const MethodRequest& request) {
    Argument arguments[kMostParameters];
    Answer answers[kMostParameters];
    const void* given[kMostParameters] = {};
    void* wanted[kMostParameters] = {};
    bool isAnyGiven = false, isAnyWanted = false;
    int32_t count = 0;
    for (const char* at = method.arguments; *at; at += 2, count++) {
        constexpr char kToSmall = 'a' - 'A';
        // Capitals stand before the small letters in ASCII: 'U' is 85, below 'a' at 97, and adding
        // 32 makes it 'u', the letter that Take knows.
        const bool isOptional = at[1] < 'a';
        Argument& one = arguments[count];
        const PropEntry* const entry = ParameterOf(request, at[0]);
        if (const MgErr err = one.Take(entry, isOptional ? char(at[1] + kToSmall) : at[1], isOptional)) return err;
        given[count] = one.data;
        isAnyGiven |= entry != nullptr;
    }
    count = 0;
    for (const char* at = method.answers; *at; at += 2, count++) {
        Answer& one = answers[count];
        one.what = at[1];
        one.entry = ParameterOf(request, at[0]);
        if (one.entry && !one.Fits()) return kErrBadArg;
        wanted[count] = one.entry ? one.value : nullptr;
        isAnyWanted |= one.entry != nullptr;
    }
    // Comes after the conversions, so a wrong argument is an error even where nothing would be
    // done. Otherwise the method ends in success without a call.
    if ((method.rules & kNeedsFirst && !given[0]) || (method.rules & kNeedsAny && !isAnyGiven) ||
        (method.rules & kNeedsAnswer && !isAnyWanted))
        return kErrNone;
    int32_t status;
    {
        // The lock covers just the library's call; answers are converted and written after it is
        // released.
        const ScnLock hold;
        status = element.Call(method.id, given, wanted);
    }
    // Goes over all eight; those that the row doesn't use have a null entry. Answers are given
    // whatever the status was.
    for (const Answer& one : answers)
        if (one.entry) one.Give();
    return method.rules & kGivesStatus ? ScnStatusToError(status) : kErrNone;
}

MgErr Unknown(const char* complaint, MgErr err = kErrNotSupported) {
    if (complaint) DbgMsg(kDWarnInternal) << complaint;
    return err;
}

// A mode, and what the object turns by in it. All is checked before anything is written.
MgErr SetTurnMode(SceneObject& object, const MethodRequest& request) {
    Argument mode, elements, directions[2];
    // Parameter 1 is the mode, 2 the elements, 3 and 4 the directions.
    const PropEntry* const given = ParameterOf(request, '2');
    MgErr err = mode.Take(ParameterOf(request, '1'), 'u', true);
    if (err) return err;
    // Kept until the end, so that the mode read here is still the object's when the elements and
    // directions are set.
    const ScnLock hold;
    uint32_t wanted = 0;
    if (mode.data)
        std::memcpy(&wanted, mode.value, sizeof wanted);
    else
        object.Get(SceneObject::kTurnMode, &wanted, sizeof wanted);
    const auto setMode = [&] {
        return mode.data ? ScnStatusToError(object.Set(SceneObject::kTurnMode, &wanted, sizeof wanted)) : kErrNone;
    };
    // Mode 0 needs neither elements nor directions, so these aren't even checked.
    if (!wanted) return setMode();

    if ((err = elements.Take(given, 'a', true))) return err;
    if (given) {
        if (elements.array.count <= 0) return kErrNoSceneElements;
        // Only asks whether there is a drawable; what GetDrawable returned is disposed of at once.
        if (!ScnOwned<SceneDrawable>(object.GetDrawable())) return kErrNoDrawable;
        // Size 0 comes from an array without a type and is let through.
        if (elements.array.elementSize && elements.array.elementSize != kVectorSize) return kErrBadArg;
    }
    // Mode 1 takes two directions, parameters 3 and 4; any other takes parameter 3 alone.
    const int32_t counting = wanted == 1 ? 2 : 1;
    for (int32_t i = 0; i < counting; i++) {
        if ((err = directions[i].Take(ParameterOf(request, char('3' + i)), 'v', true))) return err;
        // A direction that was left out counts as (1, 0, 0) here, which passes the test for zero,
        // and isn't set below.
        float parts[3] = {1};
        if (directions[i].data) std::memcpy(parts, directions[i].data, sizeof parts);
        if (parts[0] == 0 && parts[1] == 0 && parts[2] == 0) return kErrNoDirection;
    }
    if ((err = setMode())) return err;
    if (given) object.SetElements(SceneObject::kTurnElements, elements.array.elements, elements.array.count);
    for (int32_t i = 0; i < counting && !err; i++)
        if (directions[i].data)
            err = ScnStatusToError(object.Set(SceneObject::kTurnFirst + uint32_t(i), directions[i].data, kVectorSize));
    return err;
}

// By the name that a standard font has for programs, or by a family's.
MgErr SetFont(SceneDrawable& text, const MethodRequest& request) {
    const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
    std::string name = MethodParameters(request).Text(1);
    // An empty name means entry 0, the application font. A name that is no standard font's, or
    // whose font is -1, goes to the library unchanged.
    const int32_t which = name.empty() ? 0 : TDiagramFontNumber(AsPStr(name));
    if (which >= 0 && standard[which] != -1) {
        // A Pascal string: one byte for the length and up to 255 characters.
        uint8_t family[256];
        GetRealName(standard[which], family);
        name = PStrToStdString(family);
    }
    const ScnLock hold;
    return ScnStatusToError(text.SetElements(request.id, name.data(), int32_t(name.size())));
}

// What lies under a point: for each thing that was hit the nodes that lead to it.

using PickedNodes = std::vector<std::vector<ScnOwned<SceneNode>>>;

// Gathers everything in C++ memory under the lock. The vectors may throw, so Pick calls this
// inside TryMgErr; nodes already gathered are then disposed of by their owners.
MgErr PickNodes(SceneView& view, const int32_t* point, PickedNodes* picked) {
    const ScnLock hold;
    const ScnOwned<ScenePickList> list(view.Pick(point[0], point[1]));
    if (!list) return kErrNoMemory;
    for (int32_t i = 0; i < list->GetCount(); i++) {
        ScenePick* const pick = list->GetPick(i);
        if (!pick) return kErrNoMemory;
        auto& nodes = picked->emplace_back();
        for (int32_t j = 0; j < pick->GetNodeCount(); j++) {
            // Owned from the moment it is got, so that a return halfway loses none.
            nodes.emplace_back(pick->GetNode(j));
            if (!nodes.back()) return kErrNoMemory;
        }
    }
    return kErrNone;
}
MgErr GiveNodes(AppRefCore& application, PickedNodes& picked, QXDataPtr outer) {
    MgErr err = outer.SetArraySize(int32_t(picked.size()));
    for (size_t i = 0; i < picked.size() && !err; i++) {
        // An element of the outer array may be a cluster around the inner one, however deeply
        // nested; the first element is followed until something else appears.
        QXDataPtr inner = outer.Element(int32_t(i));
        while (inner.type.IsCluster()) inner = inner.Element(0);
        if (!inner.type.IsArray()) return kErrBadArg;
        err = inner.SetArraySize(int32_t(picked[i].size()));
        for (size_t j = 0; j < picked[i].size() && !err; j++) {
            uint32_t refnum = 0;
            // release gives the node away: from here on picked no longer disposes of it.
            err = NewSceneNodeRefnum(application, picked[i][j].release(), &refnum);
            inner.Element(int32_t(j)).SetInt32(int32_t(refnum));
        }
    }
    return err;
}
MgErr Pick(SceneView& view, AppRefCore& application, const MethodRequest& request) {
    const PropEntry *const answer = ParameterOf(request, '0'), *const point = ParameterOf(request, '1');
    if (!answer) return kErrNone;
    if (!point || !HasSceneRecord(*point, kPairSize) || !answer->type.IsArray()) return kErrBadArg;
    PickedNodes picked;
    MgErr err = kErrNone;
    const MgErr thrown = TryMgErr([&] { err = PickNodes(view, static_cast<const int32_t*>(point->data), &picked); });
    if (thrown || err) return thrown ? thrown : err;
    QXDataPtr out{answer->type, answer->data};
    // The old contents go before the new are made, and again after a failure, so the program isn't
    // left with half an answer.
    out.Deflate();
    err = GiveNodes(application, picked, out);
    if (err) out.Deflate();
    return err;
}

}  // namespace

SceneNode* ScnObjectFindByName(SceneObject& object, const std::string& name) {
    const ScnLock hold;
    return object.FindNode(name.data(), int32_t(name.size()));
}
MgErr ScnObjectMethod(SceneObject& object, const MethodRequest& request) {
    constexpr uint32_t kTurn = kObjectMethods + 0x32, kReset = kObjectMethods + 0x1C, kResetAll = kObjectMethods + 0x24;
    if (request.id == kTurn) return SetTurnMode(object, request);
    const Method* const method = FindMethod(kObjectMethods, request.id);
    if (!method) return Unknown("Ooops", kErrBadArg);
    const MgErr err = Call(object, *method, request);
    // kResetAll is two calls to the library: its own, then that of kReset for the same object.
    return err || request.id != kResetAll ? err : Call(object, *FindMethod(kObjectMethods, kReset), request);
}
MgErr ScnTextureMethod(SceneTexture& texture, const MethodRequest& request) {
    const Method* const method = FindMethod(kTextureMethods, request.id);
    return method ? Call(texture, *method, request) : Unknown("Ooops");
}
MgErr ScnDrawableMethod(SceneDrawable& drawable, const MethodRequest& request) {
    constexpr uint32_t kSetFont = 0x00C06C00;
    const uint32_t kind = drawable.GetKind();
    // Texts know only the font, meshes only their rows of the table. Other kinds have no methods
    // and are refused without a message.
    if (kind == SceneDrawable::kText)
        return request.id == kSetFont ? SetFont(drawable, request) : Unknown("Bad method");
    const Method* const method = kind == SceneDrawable::kMesh ? FindMethod(kMeshMethods, request.id) : nullptr;
    return method ? Call(drawable, *method, request) : Unknown(nullptr);
}

// Those of controls have other ids than those of windows.
static uint32_t ViewMethodId(uint32_t id) {
    constexpr uint8_t kNone = 0xFF;
    // The index is the control's number and the value the view's: 0x50F27005 becomes 0x0C55E401.
    // An id with no counterpart stays as it is, as does a window's, whose difference is outside
    // the table.
    constexpr uint8_t kOfControl[] = {0x00, kNone, 0x02, 0x03, kNone, 0x01, 0x05, kNone, kNone, 0x07, 0x08};
    const uint32_t index = id - kDisplayMethods;
    return index < std::size(kOfControl) && kOfControl[index] != kNone ? kViewMethods + kOfControl[index] : id;
}
MgErr ScnViewMethod(SceneView* view, AppRefCore& application, const MethodRequest& request) {
    constexpr uint32_t kPick = kViewMethods + 0x05;
    // Asked before the view is looked at, so that without the library the error is kErrNoScenes
    // and not kErrNoPart.
    if (!ScnIsAvailable()) return kErrNoScenes;
    if (!view) return kErrNoPart;
    const uint32_t id = ViewMethodId(request.id);
    if (id == kPick) return Pick(*view, application, request);
    // kPickPoint keeps its control's id, so FindMethod needs the other class for it.
    const Method* const method = id == kPickPoint ? FindMethod(kDisplayMethods, id) : FindMethod(kViewMethods, id);
    if (!method) return kErrNotSupported;
    if (id == kPickPoint && !ParameterOf(request, '0')) {  // it isn't asked, and nothing is there
        MethodParameters(request).Give(2, false);
        return kErrNone;
    }
    // Call passes the id from the row, so the library gets the translated one though request still
    // has the control's.
    return Call(*view, *method, request);
}
