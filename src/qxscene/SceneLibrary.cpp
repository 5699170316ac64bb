/*
 * Opens a shared library when it is first needed, looks up its functions by name and puts a locked
 * wrapper around each that the rest of the engine uses. One macro list yields both the table of
 * pointers and the code that fills it. The wrappers go through CallOr or DisposeBy, which take
 * gMutex, bind the table if need be and then call the function or fall back when it is absent.
 * ScnIsAvailable also sets the plug-in directory and remembers its answer; ScnShutdown unloads the
 * library and clears everything, so a later call starts afresh.
 */
#include "qxscene/SceneLibrary.h"

#include <iterator>
#include <mutex>
#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Errors.h"
#include "qxrt/ExternalCode.h"
#include "qxrt/Files.h"

namespace {

constexpr char kLibraryName[] = "libQXSceneGraph.so";

// What the library has. Those that make something answer null when they can't.
#define SCENE_FUNCTIONS(F)                                      \
    F(CreateSceneView, SceneView*, uint32_t, uint32_t, uint8_t) \
    F(DisposeSceneView, void, SceneView*)                       \
    F(ReadSceneFile, int32_t, const char*, SceneNode**)         \
    F(WriteSceneFile, int32_t, SceneNode*, const char*)         \
    F(QXSceneGraphGetVersion, int32_t)                          \
    F(CreateSceneBox, SceneDrawable*)                           \
    F(CreateSceneClipPlane, SceneNode*)                         \
    F(CreateSceneCone, SceneDrawable*)                          \
    F(CreateSceneCylinder, SceneDrawable*)                      \
    F(CreateSceneHeightField, SceneDrawable*)                   \
    F(CreateSceneSphere, SceneDrawable*)                        \
    F(CreateSceneMesh, SceneDrawable*)                          \
    F(CreateSceneLight, SceneNode*)                             \
    F(CreateSceneObject, SceneNode*)                            \
    F(CreateSceneText, SceneDrawable*)                          \
    F(DisposeSceneDrawable, void, SceneDrawable*)               \
    F(SetSceneGraphPluginDirectory, void, const char*)          \
    F(DisposeSceneImage, void, SceneImage*)                     \
    F(CreateSceneImage, SceneImage*, uint32_t, uint32_t)        \
    F(CreateSceneMatrix, SceneMatrix*)                          \
    F(DisposeSceneMatrix, void, SceneMatrix*)                   \
    F(DisposeSceneNode, void, SceneNode*)                       \
    F(DisposePickResultList, void, ScenePickList*)              \
    F(CreateSceneTexture, SceneTexture*)                        \
    F(DisposeSceneTexture, void, SceneTexture*)

// Recursive, because ScnIsAvailable holds it while SetPluginDirectory takes it again, and because
// ScnOwned objects are disposed of by callers that already have a ScnLock.
std::recursive_mutex gMutex;  // guards the library and all that stands here

struct Library {
    ExtLib_t* handle = nullptr;  // null: it isn't loaded
    // Set once the symbols have been looked up, even if some weren't found.
    bool isBound = false;
    bool isChecked = false, isAvailable = false;
// A row becomes a pointer of the same name, such as SceneDrawable* (*CreateSceneBox)(), null until
// BindLocked finds the symbol.
#define F(name, result, ...) result (*name)(__VA_ARGS__) = nullptr;
    SCENE_FUNCTIONS(F)
#undef F
} gLibrary;

// The caller has gMutex. A failed load leaves the handle null, so the next call tries again.
bool LoadLocked() {
    if (!gLibrary.handle && LoadExternalLib(kLibraryName, &gLibrary.handle, nullptr)) gLibrary.handle = nullptr;
    return gLibrary.handle;
}
// A symbol that isn't found leaves its pointer null, which CallOr and DisposeBy test before they
// call.
template <class Function>
void Resolve(const char* name, Function* function) {
    ExtProc found = nullptr;
    if (LoadExternalFunc(name, gLibrary.handle, &found) || !found)
        DbgMsg(kDWarn) << "Can not load symbol " << name;
    else
        *function = reinterpret_cast<Function>(found);
}
void BindLocked() {
    if (!LoadLocked()) {
        DbgMsg(kDWarn) << "Can not load library " << kLibraryName;
        return;
    }
    // The flag is set before the search, so a library that lacks some symbols is searched, and
    // complained of, just once until ScnShutdown resets it.
    if (std::exchange(gLibrary.isBound, true)) return;
#define F(name, result, ...) Resolve(#name, &gLibrary.name);
    SCENE_FUNCTIONS(F)
#undef F
}

// What a function of the library answers, or the other value when it lacks that function.
template <class Result, class... Parameters, class... Arguments>
Result CallOr(Result missing, Result (*Library::*function)(Parameters...), Arguments... arguments) {
    // Held during the call itself and not only for the lookup; otherwise ScnShutdown in another
    // thread could unload the code while it runs.
    const std::lock_guard hold(gMutex);
    BindLocked();
    // The parameter names a member of the table, not the function, so the pointer is read only
    // now, after BindLocked may have filled it.
    return gLibrary.*function ? (gLibrary.*function)(arguments...) : missing;
}
template <class Object>
void DisposeBy(void (*Library::*function)(Object*), Object* object) {
    // Comes first, so that disposing of null neither waits for the lock nor loads the library.
    if (!object) return;
    const std::lock_guard hold(gMutex);
    BindLocked();
    if (gLibrary.*function) (gLibrary.*function)(object);
}
template <class Object>
Object* Make(Object* (*Library::*function)()) {
    return CallOr<Object*>(nullptr, function);
}

// It looks for its parts beside the engine's own files.
bool SetPluginDirectory() {
    const AutoPath folder{PathRef(PathRef::kAbsolute)};
    if (!folder || FResDir(folder)) return false;
    const std::string text = PathRef(folder).ToString(PathRefFormatUnix());
    const std::lock_guard hold(gMutex);
    BindLocked();
    // A library without this function still counts as available; only a failure to find the folder
    // makes the answer false.
    if (gLibrary.SetSceneGraphPluginDirectory) gLibrary.SetSceneGraphPluginDirectory(text.c_str());
    return true;
}

// Passed through ScnStatusToError like a status from the library: entry 11 of its table is error
// 53.
constexpr int32_t kStatusNotSupported = 11;

}  // namespace

ScnLock::ScnLock() {
    gMutex.lock();
}
ScnLock::~ScnLock() {
    gMutex.unlock();
}

bool ScnIsAvailable() {
    const ScnLock hold;
    // isChecked is set before the attempt, so a failure is remembered as well. The directory is
    // set only when the library has been loaded.
    if (!std::exchange(gLibrary.isChecked, true)) gLibrary.isAvailable = LoadLocked() && SetPluginDirectory();
    return gLibrary.isAvailable;
}
void ScnShutdown() {
    const ScnLock hold;
    if (gLibrary.handle) UnloadExternalLib(gLibrary.handle);
    // Forgets the function pointers too, which would otherwise lead into unloaded code, and both
    // flags, so that the next use loads and binds again.
    gLibrary = {};
}

MgErr ScnStatusToError(int32_t status) {
    // The position is the status: 0 gives 0, 5 gives 1474, 30 gives 1088. With 31 entries, -1 and
    // 31 both become kErrGeneric. An entry put in the middle would shift all that follow.
    constexpr MgErr kErrors[] = {0,    1460, 1467, 1463, 1088, 1474, 2,    1457, 1456, 1472, 1471,
                                 53,   1476, 1464, 1461, 1465, 1466, 1495, 1477, 1496, 6,    6,
                                 1482, 1473, 1521, 1539, 1540, 1541, 1542, 1543, 1088};
    return status >= 0 && status < int32_t(std::size(kErrors)) ? kErrors[status] : MgErr{kErrGeneric};
}
int32_t ScnCursorForMode(uint32_t mode) {
    constexpr int32_t kCursors[] = {-1, 64, 51, 78};  // turns it, moves it, zooms
    return mode < std::size(kCursors) ? kCursors[mode] : -1;
}

// Objects.

SceneView* ScnCreateView(uint32_t width, uint32_t height, bool doubleBuffered) {
    return CallOr<SceneView*>(nullptr, &Library::CreateSceneView, width, height, uint8_t{doubleBuffered});
}
SceneNode* ScnCreateNode(SceneNode::Kind kind) {
    // Indexed by kind without a check, so kind must be 0 to 2. The order is that of kOwn in
    // ScnNodeProperty.
    constexpr SceneNode* (*Library::*kMakers[])() = {&Library::CreateSceneObject, &Library::CreateSceneLight,
                                                     &Library::CreateSceneClipPlane};
    return Make(kMakers[kind]);
}
SceneDrawable* ScnCreateDrawable(SceneDrawable::Kind kind) {
    // Meshes come first and texts last, in the order that kOwn in ScnDrawableProperty also
    // follows; kind must be 0 to 6.
    constexpr SceneDrawable* (*Library::*kMakers[])() = {&Library::CreateSceneMesh,   &Library::CreateSceneBox,
                                                         &Library::CreateSceneCone,   &Library::CreateSceneCylinder,
                                                         &Library::CreateSceneSphere, &Library::CreateSceneHeightField,
                                                         &Library::CreateSceneText};
    return Make(kMakers[kind]);
}
SceneTexture* ScnCreateTexture() {
    return Make(&Library::CreateSceneTexture);
}
SceneImage* ScnCreateImage(uint32_t width, uint32_t height) {
    return CallOr<SceneImage*>(nullptr, &Library::CreateSceneImage, width, height);
}
SceneMatrix* ScnCreateMatrix() {
    return Make(&Library::CreateSceneMatrix);
}
void ScnDispose(SceneView* view) {
    DisposeBy(&Library::DisposeSceneView, view);
}
void ScnDispose(SceneNode* node) {
    DisposeBy(&Library::DisposeSceneNode, node);
}
void ScnDispose(SceneDrawable* drawable) {
    DisposeBy(&Library::DisposeSceneDrawable, drawable);
}
void ScnDispose(SceneTexture* texture) {
    DisposeBy(&Library::DisposeSceneTexture, texture);
}
void ScnDispose(SceneImage* image) {
    DisposeBy(&Library::DisposeSceneImage, image);
}
void ScnDispose(SceneMatrix* matrix) {
    DisposeBy(&Library::DisposeSceneMatrix, matrix);
}
void ScnDispose(ScenePickList* list) {
    DisposeBy(&Library::DisposePickResultList, list);
}

// Files.

MgErr ScnReadSceneFileFromPath(const PathRef& path, SceneNode** out) {
    *out = nullptr;
    // *out is already null here, so a refused path leaves the caller no stale node.
    if (!path.IsAPath()) return kErrBadArg;
    const std::string file = path.ToString(PathRefFormatUnix());
    return ScnStatusToError(CallOr<int32_t>(kStatusNotSupported, &Library::ReadSceneFile, file.c_str(), out));
}
MgErr ScnWriteSceneFileToPath(const PathRef& path, SceneNode& node) {
    if (!path.IsAPath()) return kErrBadArg;
    const std::string file = path.ToString(PathRefFormatUnix());
    return ScnStatusToError(CallOr<int32_t>(kStatusNotSupported, &Library::WriteSceneFile, &node, file.c_str()));
}

MgErr ScnMatrixFromArray(UHandle array, ScnOwned<SceneMatrix>* matrix) {
    constexpr int32_t kSize = 4;
    const auto* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
    // Emptied before the checks, so that after an error the caller doesn't go on with an earlier
    // matrix.
    matrix->reset();
    if (!sizes || sizes[0] != kSize || sizes[1] != kSize) return kErrNotFourByFour;
    matrix->reset(ScnCreateMatrix());
    if (!*matrix) return kErrNoMemory;
    // Two I32 sizes stand before the elements, which therefore begin 8 bytes into the array.
    const auto* const elements = reinterpret_cast<const float*>(sizes + 2);
    const ScnLock hold;
    // The array goes row by row, but SetElement takes the column first: r = 1, c = 2 reads
    // elements[6] and sets (2, 1).
    for (int32_t r = 0; r < kSize; r++)
        for (int32_t c = 0; c < kSize; c++) (*matrix)->SetElement(c, r, elements[r * kSize + c]);
    return kErrNone;
}

namespace {
// Ties the unloading to the end of the engine. Initialize has nothing to do because the first call
// loads the library.
class Scene_Service final : public RefcountedServiceObject_T<Scene_Service> {
    const char* GetName() const override { return "Scenes"; }
    MgErr Initialize() override { return kErrNone; }
    MgErr Uninitialize() override {
        ScnShutdown();
        return kErrNone;
    }
};
}  // namespace
IServiceObject* GetSceneService() {
    return Scene_Service::Instance();
}
