// The two tables of functions through which hosts use the engine. Their types have different forms, and the old table
// has fewer functions.
#include "qxrt/Hosts.h"

#include <atomic>
#include <cstddef>
#include <cstring>

#include "UDClass/ClassCookies.h"
#include "context/ContextService.h"
#include "execsys/Clumps.h"
#include "execsys/EContext.h"
#include "heapobjs/ObjectProperties.h"
#include "hosts/Above.h"
#include "hosts/HostBridge.h"
#include "hosts/HostRequests.h"
#include "hosts/HostVIs.h"
#include "hosts/HostValues.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ForkedChild.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/UncancelledScope.h"
#include "protocols/ProxyApp.h"
#include "qxrt/Archives.h"
#include "qxrt/ClassInstances.h"
#include "qxrt/ErrorTexts.h"
#include "qxrt/ImageFiles.h"
#include "qxrt/Numerics.h"
#include "qxrt/Occurrences.h"
#include "qxrt/References.h"
#include "server/RequestTypes.h"

constexpr size_t OffsetOfEntry(size_t number) {
    return 8 + 8 * number;
}
static_assert(offsetof(QXHostFunctions, ConvertNum) == OffsetOfEntry(49) &&
              offsetof(QXHostFunctions, GetSessionKind) == OffsetOfEntry(58) &&
              offsetof(QXHostFunctions, CloseProject) == OffsetOfEntry(83) &&
              offsetof(QXHostFunctions, CoerceEnumValue) == OffsetOfEntry(107) &&
              offsetof(QXHostFunctions, GetRefnumInfo) == OffsetOfEntry(125) &&
              sizeof(QXHostFunctions) == OffsetOfEntry(126));

namespace {

MgErr NotSupported() {
    return kErrNotSupported;
}
MgErr NotAvailable() {
    return kErrNotServed;
}

// Opening applications and VIs.

MgErr OpenAppRef(const char* machine, uint32_t port, uint32_t timeoutMs, uint32_t* application, char* errorText) {
    if (!application) return AnswerHost(kErrBadArg, {}, errorText);
    *application = UINT32_MAX;
    if (!machine) return kErrNone;
    std::string text;
    const MgErr err = CallServer(false, &text, [&](HostAnswer& answer) {
        const QXContext* const context = GetMainContext();
        return NewAppRefObjByTCP(context ? context->GetNumber() : 0, machine, port, static_cast<int32_t>(timeoutMs),
                                 application, &answer.pending);
    });
    if (err) *application = 0;
    return AnswerHost(err, text, errorText);
}
MgErr CloseAppRef(uint32_t* application) {
    if (!application || !*application) return kErrBadArg;
    const uint32_t refnum = std::exchange(*application, 0u);
    return CallServer(false, nullptr, [&](HostAnswer&) { return QXAppRefRelease(refnum); });
}

constexpr uint32_t kInOtherLoops = 0x10000;
enum class Opens { kUsually, kAsBefore, kByPath, kByName };
template <HostTypeForm form, Opens how>
MgErr OpenVIRef(uint32_t application, const char* text, uint32_t, uint32_t options, uint32_t* vi,
                QXHostParameter** values, QXHostType* pane, char* errorText) {
    constexpr uint32_t kShowsDialogs = 0x10, kNoProgress = 0x20;
    if (how == Opens::kAsBefore && !(options & kShowsDialogs)) options |= kNoProgress;
    if (how == Opens::kAsBefore || how == Opens::kUsually) options |= kInOtherLoops;
    return OpenHostVI({form, application, text, how == Opens::kByName, options, values, pane}, vi, errorText);
}
template <HostTypeForm form>
MgErr ReserveVI(uint32_t vi, QXHostParameter** values, QXHostType* pane, char* errorText) {
    return ReserveHostVI(vi, {form, 0, nullptr, false, 0, values, pane}, errorText);
}
MgErr CallVI(uint32_t vi, uint32_t options, QXHostContext* thread, char* errorText) {
    return CallHostVI(vi, options, thread, errorText);
}
// Without an execution system of its own, a call runs on the calling thread. Only calls for the user interface run on
// another thread.
MgErr CallVIOnSystem(uint32_t vi, uint32_t options, int32_t execSystem, char* errorText) {
    constexpr int32_t kUserInterface = 0, kMostSystems = 5;
    if (execSystem < -1 || execSystem > kMostSystems) return AnswerHost(kErrNoExecSystem, {}, errorText);
    if (execSystem != kUserInterface) return CallHostVI(vi, options, HostContextOfThread(), errorText);
    return CallServer(false, nullptr, [&](HostAnswer&) { return CallHostVI(vi, options, nullptr, errorText); });
}

// Threads.

void ReleaseThread() {
    *HostContextOfThread() = {-1, 0, 0};
}
MgErr SetThreadPriority(QXHostContext* thread, int32_t priority) {
    constexpr int32_t kHighest = 4;
    if (!thread || priority < 0 || priority > kHighest) return kErrBadArg;
    thread->priority = priority;
    return kErrNone;
}
MgErr GetThreadIds(QXHostContext* thread, UHandle* ids) {
    if (!thread || !ids) return kErrBadArg;
    struct {
        int64_t count;
        uint64_t thread, id;
    } const its{1, thread->thread, thread->id};
    if (DSSetHandleSizeOrNewHandle(ids, sizeof its)) return kErrNoMemory;
    std::memcpy(**ids, &its, sizeof its);
    return kErrNone;
}

// Properties and methods.

template <HostTypeForm form, HostClass of>
QXHostType PropertyType(uint32_t property) {
    return TypeForHost(form, QXObjClassPropertyTD(of, property));
}
template <HostTypeForm form, HostClass of>
QXHostType MethodType(uint32_t method, uint32_t parameter) {
    return TypeForHost(form, QXObjClassMethodParamTD(of, method, parameter));
}
template <HostClass of>
MgErr GetProperty(uint32_t ref, uint32_t property, void* value, char* errorText) {
    return AccessHostProperty(of, ref, property, value, true, errorText);
}
template <HostClass of>
MgErr SetProperty(uint32_t ref, uint32_t property, const void* value, char* errorText) {
    return AccessHostProperty(of, ref, property, const_cast<void*>(value), false, errorText);
}
template <HostClass of>
MgErr InvokeMethod(uint32_t ref, uint32_t method, uint32_t count, void* const* values, char* errorText) {
    return InvokeHostMethod(of, ref, method, count, values, errorText);
}

MgErr CloseProject(uint32_t* project, uint32_t* itsApplication) {
    if (!project || !*project) return kErrBadArg;
    const uint32_t refnum = std::exchange(*project, 0u);
    const uint32_t application = itsApplication ? std::exchange(*itsApplication, 0u) : 0;
    return CallServer(false, nullptr, [&](HostAnswer&) -> MgErr {
        const Held<AppRefCore> own = ResolveQXAppRef(UINT32_MAX);
        const MgErr err = own ? own->ReleaseProjRef(refnum, false) : MgErr{kErrNoAppRef};
        const MgErr second = application ? QXAppRefRelease(application) : MgErr{kErrNone};
        return err ? err : second;
    });
}
MgErr CloseProjectItem(uint32_t* item) {
    return CloseProject(item, nullptr);
}
MgErr OpenProject(uint32_t application, const char* path, uint32_t* project, uint32_t* itsApplication,
                  char* errorText) {
    constexpr uint32_t kOpenProject = 2067, kApplicationOfProject = 655397901;
    if (!project || !path) return AnswerHost(kErrBadArg, {}, errorText);
    *project = 0;
    AutoPath file;
    MgErr err = FFileSystemCStrToPath(path, file.Var());
    if (err) return AnswerHost(err, {}, errorText);
    void* const values[] = {project, file.Var()};
    err = InvokeHostMethod(kHostApp, application, kOpenProject, 2, values, errorText);
    if (err || !itsApplication) return err;
    *itsApplication = 0;
    err = AccessHostProperty(kHostProject, *project, kApplicationOfProject, itsApplication, true, errorText);
    if (err) CloseProject(project, itsApplication);
    return err;
}

// Smaller functions.

void GetErrorText(MgErr error, char* text) {
    if (text) *text = 0;
    AnswerHost(error, {}, text);
}
MgErr IsInArchive(Path archive, ConstPStr name, uint32_t* type) {
    return CallServer(false, nullptr, [&](HostAnswer&) { return FileInArchive(archive, name, type); });
}
MgErr IsInContainer(Path path, uint32_t* type, uint32_t flags) {
    return CallServer(false, nullptr, [&](HostAnswer&) { return FileInContainer(path, type, flags); });
}
// Libraries have no named items in this engine.
MgErr FindNamedItem(uint32_t application, const char* name, void** item) {
    if (!name || !item || !ApplicationForHost(application)) return kErrBadArg;
    *item = nullptr;
    return kErrNotSupported;
}
MgErr CheckHostClassInstance(UDClassInst** value, QXHostType type) {
    return CheckInstanceClass(value, TypeOfHost(HostTypeForm::kHandle, type));
}
MgErr DisposeData(void* data) {
    return DSDisposePtr(static_cast<UPtr>(data));
}
MgErr FireOccurrence(const MagicCookie* occurrence) {
    return occurrence ? Occur(*occurrence) : MgErr{kErrBadArg};
}
std::atomic<bool> gIsInHostsFunction;
MgErr CallInUIThread(uint64_t word1, void (*function)(uint64_t, uint64_t, uint64_t, uint64_t), uint64_t word2,
                     uint64_t word3, uint64_t word4) {
    if (!function) return kErrBadArg;
    return CallServer(false, nullptr, [&, caller = pthread_self()](HostAnswer&) -> MgErr {
        if (IsLeftBehind(caller)) return kErrGeneric;
        const bool isWithin = gIsInHostsFunction.exchange(true);
        function(word1, word2, word3, word4);
        gIsInHostsFunction = isWithin;  // skipped if the thread was ended in the function
        return kErrNone;
    });
}

// The data in a handle: a count, followed by this many elements. See ImageData.h.
template <class T>
const T* Counted(UHandle handle, int32_t* count) {
    *count = 0;
    const int64_t room = handle && *handle ? DSGetHandleSize(handle) - int64_t{sizeof *count} : -1;
    if (room < 0) return nullptr;
    std::memcpy(count, *handle, sizeof *count);
    if (*count < 0 || *count > room / int64_t{sizeof(T)}) *count = 0;
    return reinterpret_cast<const T*>(*handle + sizeof *count);
}
MgErr PrintImageToFile(const char* path, const ImageData* image) {
    if (!path || !image) return kErrBadArg;
    if (image->depth != 1 && image->depth != 4 && image->depth != 8 && image->depth != 24) {
        DbgMsg(kDPrintf) << "unsupported image depth " << image->depth;
        return kErrBadArg;
    }
    const int32_t width = image->right - image->left, height = image->bottom - image->top;
    int32_t bytes, colors;
    const auto* const pixels = Counted<uint8_t>(image->image, &bytes);
    const auto* const palette = Counted<uint32_t>(image->colors, &colors);
    const int64_t row = (int64_t(width) * image->depth + 15) / 16 * 2;
    const int64_t needed = (image->depth == 24 ? int64_t(width) * 3 : row) * height;
    if (width <= 0 || height <= 0 || needed > bytes) return kErrBadArg;
    AutoPath file;
    if (const MgErr err = FFileSystemCStrToPath(path, file.Var())) return err;
    return QXImageDataToPNG(file, -1, uint32_t(width), uint32_t(height), int16_t(image->depth), pixels, palette,
                            uint32_t(colors));
}

uint32_t* SetWord(uint32_t word) {
    static uint32_t its;
    its = word;
    return &its;
}

QXHostType GetTypeHandle(const TDImpPtr* type) {
    return type ? TypeForHost(HostTypeForm::kHandle, *type) : nullptr;
}
QXHostType MakeTypeHandle(const TDImpPtr* type) {
    return type ? NewTypeHandle(*type) : nullptr;
}

// Hosts in C have no exceptions. So functions answer 2 when there is no memory.
template <class Argument>
void TellForkedChild(Argument) {}
void TellForkedChild(char* errorText) {
    if (errorText) std::strcpy(errorText, "A process that was forked while the engine ran can't use it.");
}
template <auto function, class Type = decltype(function)>
struct Guarded;
template <auto function, class... Args>
struct Guarded<function, MgErr (*)(Args...)> {
    static MgErr Call(Args... args) {
        if (gIsForkedChild) {  // checked first, since other threads may have held locks at the fork
            (TellForkedChild(args), ...);
            return kErrNotSupported;
        }
        const UncancelledScope uncancelled;
        return TryMgErr([&] { return function(args...); });
    }
};
template <auto function>
constexpr auto Safe = Guarded<function>::Call;

template <HostTypeForm form>
QXHostFunctions MakeTable() {
    constexpr bool isOld = form == HostTypeForm::kRecord;
    using Values = HostValues<form>;
    QXHostFunctions t = {};
    t.version = isOld ? 17 : 49;
    t.InitQXClient = InitQXClient;
    t.UninitQXClient = UninitQXClient;
    t.WaitQXClientReady = WaitQXClientReady;
    t.OpenAppRef = Safe<OpenAppRef>;
    t.OpenVIRef = Safe<OpenVIRef<form, isOld ? Opens::kAsBefore : Opens::kUsually>>;
    t.PrepareParameters = Safe<PrepareHostParameters>;
    t.ReserveVI = Safe<ReserveVI<form>>;
    t.UnreserveVI = Safe<UnreserveHostVI>;
    t.CallVI = Safe<CallVI>;
    t.CloseAppRef = Safe<CloseAppRef>;
    t.CloseVIRef = Safe<CloseHostVI>;
    t.GetThread = HostContextOfThread;
    t.ReleaseThread = ReleaseThread;
    t.GetAppPropertyType = PropertyType<form, kHostApp>;
    t.GetVIPropertyType = PropertyType<form, kHostVI>;
    t.GetAppMethodType = MethodType<form, kHostApp>;
    t.GetVIMethodType = MethodType<form, kHostVI>;
    t.GetAppProperty = Safe<GetProperty<kHostApp>>;
    t.GetVIProperty = Safe<GetProperty<kHostVI>>;
    t.SetAppProperty = Safe<SetProperty<kHostApp>>;
    t.SetVIProperty = Safe<SetProperty<kHostVI>>;
    t.InvokeAppMethod = Safe<InvokeMethod<kHostApp>>;
    t.InvokeVIMethod = Safe<InvokeMethod<kHostVI>>;
    t.GetTerminalType = Values::GetTerminalType;
    t.CreateQXClassInstance = CreateQXClassInstance;
    t.NewArray = Values::NewArray;
    t.SetArraySize = Values::SetArraySize;
    t.GetFirstArrayElement = Values::GetFirstArrayElement;
    t.GetNextArrayElement = Values::GetNextArrayElement;
    t.NewData = Values::NewData;
    t.DisposeData = DisposeData;
    t.GetFirstClusterType = Values::GetFirstClusterType;
    t.GetNextClusterType = Values::GetNextClusterType;
    t.LStrFromPtr = LStrFromPtr;
    t.FTextToPath = FTextToPath;
    t.FSetPathType = FSetPathType;
    t.FPathToDSString = FPathToDSString;
    t.FIsAPath = FIsAPath;
    t.GetErrorText = GetErrorText;
    t.FileInArchive = Safe<IsInArchive>;
    t.DSNewHClr = DSNewHClr;
    t.DSSetHandleSizeOrNewHandle = DSSetHandleSizeOrNewHandle;
    t.DSDisposeHandle = DSDisposeHandle;
    t.FDestroyPath = FDestroyPath;
    t.MoveBlock = MoveBlock;
    t.DeflateData = Values::DeflateData;
    for (auto& one : t.Unsupported46) one = NotSupported;
    t.ConvertNum = ConvertNum;
    for (auto& one : t.Unsupported50) one = NotSupported;
    t.GetNameOfRefnum = Safe<TSCookieToName>;
    t.GetRefnumOfName = Safe<Values::GetRefnumOfName>;
    t.GetRefnumOfSession = Safe<Values::GetRefnumOfSession>;
    t.GetSessionOfRefnum = Safe<Values::GetSessionOfRefnum>;
    t.GetSessionKind = Values::GetSessionKind;
    return t;
}

QXHostFunctions MakePresentTable() {
    constexpr HostTypeForm form = HostTypeForm::kHandle;
    QXHostFunctions t = MakeTable<form>();
    t.FindNamedItem = Safe<FindNamedItem>;
    t.GetArrayElement = GetHostArrayElement;
    t.GetClusterElement = GetHostClusterElement;
    t.GetNumberCode = GetHostNumberCode;
    t.OpenVIRefByName = Safe<OpenVIRef<form, Opens::kByName>>;
    t.OpenVIRefByPath = Safe<OpenVIRef<form, Opens::kByPath>>;
    t.CopyData = Safe<CopyHostData>;
    t.Unsupported66 = t.Unsupported101 = NotSupported;
    t.GGetOneErrorCode = GGetOneErrorCode;
    t.FireOccurrence = FireOccurrence;
    t.PrintImageToFile = Safe<PrintImageToFile>;
    t.VariantToXML = Safe<HostVariantToXML>;
    t.CallInUIThread = Safe<CallInUIThread>;
    t.GetTypeHandle = GetTypeHandle;
    t.NewTypeHandle = MakeTypeHandle;
    t.DisposeTypeHandle = ReleaseTypeHandle;
    t.SetThreadPriority = SetThreadPriority;
    t.FFileSystemCStrToPath = FFileSystemCStrToPath;
    t.FileInContainer = Safe<IsInContainer>;
    t.GetProjectPropertyType = PropertyType<form, kHostProject>;
    t.GetItemPropertyType = PropertyType<form, kHostItem>;
    t.GetProjectMethodType = MethodType<form, kHostProject>;
    t.GetItemMethodType = MethodType<form, kHostItem>;
    t.OpenProject = Safe<OpenProject>;
    t.CloseProject = Safe<CloseProject>;
    t.InvokeProjectMethod = Safe<InvokeMethod<kHostProject>>;
    t.GetProjectProperty = Safe<GetProperty<kHostProject>>;
    t.SetProjectProperty = Safe<SetProperty<kHostProject>>;
    t.CloseProjectItem = Safe<CloseProjectItem>;
    t.InvokeItemMethod = Safe<InvokeMethod<kHostItem>>;
    t.GetItemProperty = Safe<GetProperty<kHostItem>>;
    t.SetItemProperty = Safe<SetProperty<kHostItem>>;
    t.GetWaveformDataType = GetHostWaveformType;
    t.IsTypeValid = IsHostTypeValid;
    t.RegisterHook = Safe<RegisterGoHook>;
    t.UnregisterHook = Safe<UnregisterGoHook>;
    t.GetLibraryPropertyType = PropertyType<form, kHostLibrary>;
    t.GetLibraryMethodType = MethodType<form, kHostLibrary>;
    t.InvokeLibraryMethod = Safe<InvokeMethod<kHostLibrary>>;
    t.GetLibraryProperty = Safe<GetProperty<kHostLibrary>>;
    t.SetLibraryProperty = Safe<SetProperty<kHostLibrary>>;
    t.GetThreadIds = Safe<GetThreadIds>;
    t.HoldClassInstances = Safe<AddInstancesToSafeJar>;
    t.ReleaseClassInstances = Safe<ReleaseSafeJarCookies>;
    t.CheckClassInstance = Safe<CheckHostClassInstance>;
    for (auto& one : t.Unsupported105) one = NotSupported;
    t.CoerceEnumValue = CoerceHostEnum;
    t.InitQXClient2 = InitQXClient2;
    for (auto& one : t.NotAvailable109) one = NotAvailable;
    for (auto& one : t.Unsupported111) one = NotSupported;
    t.SetWord = SetWord;
    t.WaitQXShuttingDown = WaitQXShuttingDown;
    t.UninitQXClientNoDelay = UninitQXClientNoDelay;
    t.CallVIOnSystem = Safe<CallVIOnSystem>;
    for (auto& one : t.Unsupported118) one = NotSupported;
    t.GetRefnumInfo = Safe<GetHostRefnumInfo>;
    return t;
}

}  // namespace

bool IsInHostsFunction() {
    return gIsInHostsFunction;
}

QXHostFunctions* GetCInterfaceFunctionTable() {
    static QXHostFunctions table = MakePresentTable();
    return &table;
}
QXHostFunctions* GetCIntVIServerFuncs() {
    static QXHostFunctions table = MakeTable<HostTypeForm::kRecord>();
    return &table;
}
