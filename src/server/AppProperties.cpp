#include <strings.h>

#include <algorithm>
#include <iterator>

#include "QXManager/Images.h"
#include "QXManager/PrintSettings.h"
#include "QXManager/support.h"
#include "context/CompNode.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/QXContext.h"
#include "dialogs/FileDialog.h"
#include "heapobjs/ObjectProperties.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkObj.h"
#include "mgcore/ApplicationLanguage.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ZUncompress.h"
#include "panel/VIPrinting.h"
#include "panel/VIWindows.h"
#include "protocols/TSListener.h"
#include "protocols/TSLog.h"
#include "qxrt/Application.h"
#include "qxrt/Processors.h"
#include "saveload/Above.h"
#include "server/Above.h"
#include "server/AccessListProperties.h"
#include "server/AppRequests.h"
#include "server/AppWebRequests.h"
#include "server/Application.h"
#include "server/ProjectRefs.h"
#include "server/PropertyAccess.h"
#include "server/TargetRefs.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/QXData.h"
#include "tracing/NativeTracer.h"
#include "vi/InUseMarks.h"
#include "vi/VI.h"
#include "vi/VIHierarchy.h"
#include "vi/VISet.h"
#include "windows/ManagerSettings.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kEngineVersion = 0x22318008;

struct Access : PropertyAccess {
    ThisApp& application;
    QXContext* Context() const { return QXContext::Find(application.context); }
};
std::string VersionText(uint32_t version) {
    char text[64] = "";
    BuildVersionString(version, kVersionShort, text, sizeof text);
    return text;
}

// Open projects.

MgErr ItsProject(const Access& at) {
    constexpr uint32_t kCurrent = 129;
    return at.Give(at.entry.id == kCurrent ? GetCurrentProjectRefnum(at.application)
                                           : GetProjectRefnumOfContext(at.application, at.application.context));
}
MgErr ItsMachineInProject(const Access& at) {
    const uint32_t item = GetTargetRefnumOfContext(at.application, at.application.context);
    const MgErr err = at.Give(item);
    return item ? err : MgErr{kErrBadArg};
}
MgErr AllProjects(const Access& at) {
    QXDataPtr refnums = at.Value();
    if (!refnums.type.IsArray()) return kErrBadArg;
    constexpr uint32_t kLibraries = 136;
    const std::vector<uint32_t> all = ListProjectRefnums(at.application, at.entry.id == kLibraries);
    if (MgErr err = refnums.SetArraySize(int32_t(all.size()))) return err;
    for (size_t i = 0; i < all.size(); i++) refnums.Element(int32_t(i)).SetInt32(int32_t(all[i]));
    return kErrNone;
}

// Switches that the tools of projects share.
MgErr ProjectSwitch(const Access& at) {
    static bool switches[2];
    constexpr uint32_t kFirst = 168;
    bool& its = switches[at.entry.id - kFirst];
    if (at.IsRead()) return at.Give(its);
    its = at.TakeBool();
    return kErrNone;
}

// Whether changes on disk are kept from folders of projects. Delays nest.
MgErr DiskIsDelayed(const Access& at) {
    if (at.IsRead()) return at.Give(MonitorNotificationsDelayed());
    DelayMonitorNotifications(at.TakeBool());
    return kErrNone;
}

// The application and its user.

MgErr Name(const Access& at) {
    const char* const path = GetProgramFile();
    const std::string file = path ? path : "";
    return at.Give(file.substr(file.rfind('/') + 1));
}
MgErr Folder(const Access& at) {
    const char* const path = GetProgramFile();
    const AutoPath folder(path ? PathRef(path, PathRefFormatUnix()).Parent() : PathRef());
    return at.GivePath(folder);
}
MgErr UserName(const Access& at) {
    uint8_t name[256];
    GetUserNamePStr(name);
    return at.Give(std::string(reinterpret_cast<const char*>(name) + 1, name[0]));
}
MgErr Version(const Access& at) {
    constexpr uint32_t kText = 2, kNumber = 55, kFormatText = 222;
    const uint32_t id = at.entry.id;
    // The version also names the build.
    if (id == kText && MGApp()) return at.Give(std::string(MGApp()->GetVersionString()));
    const uint32_t version = id == kText || id == kNumber ? kEngineVersion : kRunningVersion;
    return id == kText || id == kFormatText ? at.Give(VersionText(version)) : at.Give(version);
}
MgErr ReleaseYear(const Access& at) {
    return at.Give(std::string("2022"));
}
MgErr Arguments(const Access& at) {
    int32_t count = 0;
    char** words = nullptr;
    GetUserArgs(&count, &words);
    return GiveTexts(at.Value(), {words, words + count});
}

// The VI from whose menu somebody last opened something.
MgErr MenuLauncher(const Access& at) {
    const MenuLaunchVI launcher = GetMenuLaunchVI();
    if (at.entry.id == 29) return at.Give(launcher.name);
    const uint32_t refnum = launcher.context ? QXContextGetThisAppRefnum(launcher.context) : 0;
    at.Give(refnum);
    return refnum ? MgErr{kErrNone} : MgErr{kErrGeneric};
}
// Hides alerts with one button, or with two, for programs that must not stop for them.
MgErr HidesAlerts(const Access& at) {
    constexpr uint32_t kWithOneButton = 54;
    ManagerSettings& settings = gManagerSettings;
    uint32_t& its = at.entry.id == kWithOneButton ? settings.noOneButtonAlerts : settings.noTwoButtonAlerts;
    if (at.IsRead()) return at.Give(its);
    its = static_cast<uint32_t>(at.TakeNumber());
    return kErrNone;
}
// The folder in which dialogs for files begin.
MgErr DialogFolder(const Access& at) {
    if (at.IsRead()) return at.GivePath(AutoPath(GetDefaultDialogDirectory()));
    return at.HasPath() ? SetDefaultDialogDirectory(PathRef(*static_cast<const Path*>(at.entry.data)))
                        : MgErr{kErrBadArg};
}

// Screens.

MgErr Screen(const Access& at) {
    Rect screen;
    int32_t depth;
    if (!WStartUserInterface() || WGetScreenInfo(1, &screen, &depth)) return kErrNotSupported;
    return at.Give({screen.left, screen.top, screen.right, screen.bottom});
}
MgErr Monitors(const Access& at) {
    QXDataPtr all = at.Value();
    if (!WStartUserInterface()) return kErrNotSupported;
    if (!all.type.IsArray()) return kErrBadArg;
    if (MgErr err = all.SetArraySize(WScreenCount())) return err;
    for (int32_t i = 0; i < WScreenCount(); i++) {
        Rect screen;
        int32_t depth;
        if (MgErr err = WGetScreenInfo(int16_t(i + 1), &screen, &depth)) return err;
        const QXDataPtr one = all.Element(i);
        if (one.ArrayElementCount() < 2 || one.Element(0).ArrayElementCount() < 4) return kErrBadArg;
        const int16_t sides[] = {screen.left, screen.top, screen.right, screen.bottom};
        for (int32_t side = 0; side < 4; side++) one.Element(0).Element(side).SetInt32(sides[side]);
        one.Element(1).SetInt32(depth);
    }
    return kErrNone;
}

// The application's context, and its contents.

MgErr ContextName(const Access& at) {
    const QXContext* const context = at.Context();
    return context ? at.Give(context->GetName()) : kErrNoAppRef;
}
MgErr ContextFlagsOf(const Access& at) {
    return at.Give(GetContextFlags(at.application.context));
}
MgErr ContextIsPrivate(const Access& at) {
    return at.Give(bool(GetContextFlags(at.application.context) & kPrivateContext));
}
// An option that only exists for contexts in which programs may be cloned.
MgErr CloneOption(const Access& at) {
    constexpr uint32_t kMayClone = 0x800000, kOption = 0x200;
    const QXContext* const context = at.Context();
    const bool has = context && context->GetFlags() & kMayClone;
    const MgErr err = at.Give(has && context->Parts().stateBits & kOption);
    return has ? err : MgErr{kErrBadArg};
}
// The file with the context's settings, when the context has settings of its own.
MgErr SettingsFile(const Access& at) {
    const QXContext* const context = at.Context();
    if (!context || !context->Parts().settings) return kErrNoSetting;
    return at.HasPath() ? context->Parts().settings->GetFilePath(static_cast<Path*>(at.entry.data)) : MgErr{kErrBadArg};
}
MgErr SettingsSection(const Access& at) {
    const QXContext* const context = at.Context();
    if (!context || !context->Parts().settings) return kErrNoSetting;
    AutoDSHandle<LStrHandle> name;
    const MgErr err = context->Parts().settings->GetSectionName(name.Var());
    return err ? err : at.Give(LStrToStdString(name ? *name.Get() : nullptr));
}
MgErr ReadsObjectCache(const Access& at) {
    return at.Give(RTEHasObjCacheAccess());
}
MgErr ToolWord(const Access& at) {
    const QXContext* const context = at.Context();
    return context ? at.Give(context->Parts().toolWord) : kErrNoAppRef;
}
MgErr MainApplication(const Access& at) {
    const std::vector<QXContext*>& all = QXContext::All();
    return at.Give(all.empty() ? 0 : QXContextGetThisAppRefnum(all.front()->GetNumber()));
}
MgErr AllApplications(const Access& at) {
    QXDataPtr refnums = at.Value();
    if (!refnums.type.IsArray()) return kErrBadArg;
    const std::vector<QXContext*>& all = QXContext::All();
    if (MgErr err = refnums.SetArraySize(int32_t(all.size()))) return err;
    for (size_t i = 0; i < all.size(); i++)
        refnums.Element(int32_t(i)).SetInt32(int32_t(QXContextGetThisAppRefnum(all[i]->GetNumber())));
    return kErrNone;
}
MgErr VIsInMemory(const Access& at) {
    constexpr uint32_t kAll = 8, kOutsideHierarchies = 30;
    const bool wantsFlagged = at.entry.id != kOutsideHierarchies;
    UpdateVIInUseMarks();
    std::vector<std::string> names;
    for (TestSetIterator all(at.application.context); const VirtualInstrument* const vi = all.Next();) {
        const uint16_t kind = vi->GetKind();
        const bool isListed =
            IsStandardLikeVI(kind) || kind == kGlobalVI || kind == kControlVI || kind == kUnsupportedVI;
        const bool isFlagged = bool(vi->flags2 & vi2InFlaggedHierarchy);
        if (!isListed || vi->IsClone() || vi->flags & viNeedsPanelData || isFlagged != wantsFlagged) continue;
        const std::string name = GetVIDisplayName(vi);
        if (at.entry.id == kAll || IsExportedVI(at.application.context, name, vi->Identity().GetPath()))
            names.push_back(name);
    }
    return GiveTexts(at.Value(), names);
}
MgErr Libraries(const Access& at) {
    constexpr uint32_t kOfContext = 205;
    std::vector<std::string> names;
    for (const LinkObj* const one : ListLinkObjs(kLibraryLink, at.entry.id == kOfContext ? at.application.context : 0))
        if (!static_cast<const QXLibrary*>(one)->isHidden) names.push_back(one->GetIdentity().GetDisplayString());
    return GiveTexts(at.Value(), names);
}

// The machine on which the context runs.

MgErr MachineText(const Access& at) {
    const QXTarget* const target = FindTargetOf(at.application.context);
    if (!target) return kErrNotSupported;
    const TargetPlatform platform = target->GetPlatform();
    switch (at.entry.id) {
        case 6:
            return at.Give(platform.osName);
        case 7:
            return at.Give(platform.osVersion);
        case 85:
            return at.Give(GetDefaultTargetIDName(*target));
        case 84:
            return at.Give(target->GetDescription(at.application.context));
        default:
            return at.Give(target->GetName());
    }
}
MgErr MachineNumber(const Access& at) {
    if (!FindTargetOf(at.application.context)) return kErrNotSupported;
    const TargetPlatform platform = GetPlatformOf(at.application.context);
    return at.Give(at.entry.id == 4 ? platform.osType : at.entry.id == 5 ? platform.cpuType : platform.numLogicalCPUs);
}
MgErr Machine(const Access& at) {
    const uint32_t refnum = NewTargetRef(at.application);
    return refnum ? at.Give(refnum) : MgErr{kErrNotSupported};
}

// The machine's processors.
MgErr Processors(const Access& at) {
    enum Id : uint32_t { kPackages = 208, kCores, kThreads, kCacheSizes, kLineSizes, kCaches };
    uint32_t total = 0, packages = 0, cores = 0, threads = 0;
    QXProcessorHierarchy(&total, &packages, &cores, &threads);
    const uint32_t caches = QXNumCacheLevels(), id = at.entry.id;
    if (id == kCaches) return at.Give(caches);
    if (id != kCacheSizes && id != kLineSizes)
        return at.Give(id == kPackages ? packages : id == kCores ? cores : threads);
    QXDataPtr sizes = at.Value();
    if (!sizes.type.IsArray()) return kErrBadArg;
    if (const MgErr err = sizes.SetArraySize(int32_t(caches))) return err;
    for (uint32_t level = 1; level <= caches; level++) {
        uint32_t size = 0, line = 0;
        QXDataCacheSizesForLevel(level, &size, &line);
        sizes.Element(int32_t(level - 1)).SetInt32(int32_t(id == kCacheSizes ? size : line));
    }
    return kErrNone;
}

// The number of images in use, or of the places for images.
MgErr Images(const Access& at) {
    constexpr uint32_t kInUse = 272;
    return at.Give(static_cast<uint32_t>(at.entry.id == kInUse ? ICountImagesInUse() : IGetImageTableSize()));
}

// Printing.

MgErr PrintsInColor(const Access& at) {
    if (at.IsRead()) return at.Give(PrintConfig().colorPrinting.Value() != 0);
    const uint32_t on = at.TakeBool();
    SetColorPrinting(GetPrintMgrSettings(), &on);
    return kErrNone;
}
MgErr PrinterName(const Access& at) {  // only the command that prints knows the printer
    return at.Give(std::string("unknown"));
}
MgErr PrinterKind(const Access& at) {
    return at.IsRead() ? at.Give(GetPrinterKind()) : SetPrinterKind(static_cast<uint32_t>(at.TakeNumber()));
}

// The access of other machines, and their rights.

MgErr ServerIsOn(const Access& at) {
    const uint64_t context = at.application.context;
    return at.IsRead() ? at.Give(GetTCPServerStatus(context, nullptr)) : TSSetServerStatus(context, at.TakeBool());
}
MgErr TracesAll(const Access& at) {
    QXNativeEventTracer& tracer = QXNativeEventTracer::Instance();
    if (at.IsRead()) return at.Give(tracer.GetTraceAll());
    tracer.SetTraceAll(at.TakeBool());
    return kErrNone;
}
// Switches of the memory manager. They hold until the process ends.
MgErr NeverShrinksBuffers(const Access& at) {
    if (at.IsRead()) return at.Give(GetNeverShrinkBuffers());
    SetNeverShrinkBuffers(at.TakeBool());
    return kErrNone;
}
MgErr UsesMasterPointerPool(const Access& at) {
    if (at.IsRead()) return at.Give(GetUseMasterPointerPool());
    SetUseMasterPointerPool(at.TakeBool());
    return kErrNone;
}
MgErr ServerPort(const Access& at) {
    const uint64_t context = at.application.context;
    ContextConfig config = *GetContextConfig(context);
    const uint16_t port = GetListenerPort(context);
    if (at.IsRead()) return at.Give(port ? uint32_t{port} : static_cast<uint32_t>(config.tcpPort));
    const int32_t wanted = at.TakeNumber();
    if (wanted < 0 || wanted > UINT16_MAX) return kErrBadArg;
    config.tcpPort = wanted;
    SetContextConfig(context, std::move(config));
    return RestartTCPServer(context);
}
MgErr ServerLists(const Access& at) {
    constexpr uint32_t kMachines = 26, kVIs = 27;
    const uint64_t context = at.application.context;
    const uint32_t id = at.entry.id;
    const auto member = id == kMachines ? &ContextConfig::tcpAccess
                        : id == kVIs    ? &ContextConfig::viAccess
                                        : &ContextConfig::debugAccess;
    ContextConfig config = *GetContextConfig(context);
    if (at.IsRead()) return GiveTexts(at.Value(), config.*member);
    std::vector<std::string> list;
    const AccessListKind kind = id == kVIs ? AccessListKind::kVIs : AccessListKind::kMachines;
    if (const MgErr err = TakeAccessList(at, kind, &list)) return err;
    if (list == config.*member) return kErrNone;  // clients stay connected
    const char* const name = id == kMachines ? "server.tcp.access"
                             : id == kVIs    ? "server.vi.access"
                                             : "DebugServerAccess";
    const QXContext* const its = at.Context();
    SaveAccessList(its ? its->Parts().settings.get() : nullptr, name, list, (*GetContextConfig(0)).*member);
    config.*member = std::move(list);
    SetContextConfig(context, std::move(config));
    return id == kMachines ? RestartTCPServer(context) : MgErr{kErrNone};
}
MgErr ServerLog(const Access& at) {
    return at.IsRead() ? at.Give(GetTSLogFile(nullptr)) : SwitchTSLogFile(at.TakeBool(), "Property");
}
MgErr ServerLogPath(const Access& at) {
    PathRef path;
    if (at.IsRead()) {
        GetTSLogFile(&path);
        return at.GivePath(AutoPath(path));
    }
    if (!at.HasPath()) return kErrBadArg;
    return SetTSLogPath(PathRef(*static_cast<const Path*>(at.entry.data)), "Property");
}

MgErr Web(const Access& at) {
    return AccessWebProperty(at);
}

// Values that never change.

MgErr True(const Access& at) {
    return at.Give(true);
}
MgErr False(const Access& at) {  // or an empty array
    return at.entry.type.IsArray() ? GiveTexts(at.Value(), {}) : at.Give(false);
}
MgErr StaysAsItIs(const Access&) {
    return kErrNone;
}
MgErr Constant(const Access& at) {
    constexpr uint32_t kTwo = 3;
    return at.Give(at.entry.id == kTwo ? 2u : 0u);
}

// The format in which editors are to save panels.
MgErr PanelFormat(const Access& at) {
    static constexpr const char* kFormats[] = {"XML", "Binary", "VerboseTT", "Binary2", "Binary3"};
    constexpr uint32_t kUsual = 4;
    std::string wanted;
    if (CfgGetDefault(FourCC("NStr"), "BigSavingsFormat", &wanted)) return at.Give(kUsual);
    for (uint32_t i = 0; i < std::size(kFormats); i++)
        if (!strcasecmp(kFormats[i], wanted.c_str())) return at.Give(i + 1);
    DbgMsg(kDPrintf) << "Unknown format \"" << wanted.c_str() << "\" encountered, going to Binary";
    return at.Give(kUsual);
}

MgErr CompressionLevel(const Access& at) {
    return at.Give(static_cast<uint32_t>(GetZCompressLevel()));
}
MgErr EmptyText(const Access& at) {
    return at.Give(std::string());
}
MgErr NotSupported(const Access&) {
    return kErrNotSupported;
}

MgErr Language(const Access& at) {
    uint8_t code[256];
    GetLanguageCode(ApplicationLanguageCode, code);
    return at.Give(PStrToStdString(code));
}

MgErr NotServed(const Access&) {  // only editors have the property
    return kErrNotServed;
}

enum AppPropType : int16_t {  // types that only one property has, beside PropType
    kAppKindType = 167,
    kMachineKindType = 169,
    kSystemKindType = 170,
    kMonitorsType = 171,
    kAccessListType = 172,
    kPrinterKindType = 173,
    kAppRefsType = 174,
    kProjectsType = 175,
    kLibrariesType = 176,
    kNotHereType = 177,
};
constexpr uint32_t kWritten = 0x80000000;
struct Property {
    uint16_t id;
    MgErr (*access)(const Access& at);
    int16_t type;
    uint32_t flags = 0;
};
constexpr Property kProperties[] = {
    {0, Name, kPropString},
    {1, UserName, kPropString},
    {2, Version, kPropString},
    {3, Constant, kAppKindType},
    {4, MachineNumber, kMachineKindType},
    {5, MachineNumber, kSystemKindType},
    {6, MachineText, kPropString},
    {7, MachineText, kPropString},
    {8, VIsInMemory, kPropTexts},
    {25, Folder, kPropPathType},
    {26, ServerLists, kPropTexts, kPropNotRemote | kWritten},
    {27, ServerLists, kPropTexts, kPropNotRemote | kWritten},
    {28, VIsInMemory, kPropTexts},
    {29, MenuLauncher, kPropString, kPropNotRemote},
    {30, VIsInMemory, kPropTexts},
    {32, ServerIsOn, kPropBool, kPropNotRemote | kWritten},
    {33, Screen, kPropRect},
    {34, Monitors, kMonitorsType},
    {39, ServerLog, kPropBool, kPropNotRemote | kWritten},
    {40, ServerLogPath, kPropPathType, kPropNotRemote | kWritten},
    {45, DialogFolder, kPropPathType, kWritten},
    {46, Web, kPropBool, kPropNotRemote | kWritten},
    {47, Web, kPropPathType, kPropNotRemote | kWritten},
    {48, Web, kPropU16, kPropNotRemote | kWritten},
    {49, Web, kPropI32, kPropNotRemote | kWritten},
    {50, Web, kPropBool, kPropNotRemote | kWritten},
    {51, Web, kPropPathType, kPropNotRemote | kWritten},
    {52, Web, kPropTexts, kPropNotRemote | kWritten},
    {53, Web, kPropTexts, kPropNotRemote | kWritten},
    {54, HidesAlerts, kPropI32, kWritten},
    {55, Version, kPropI32},
    {56, NotServed, kPropPathType},
    {57, SettingsFile, kPropPathType},
    {58, SettingsSection, kPropString},
    {59, EmptyText, kPropString},
    {60, EmptyText, kPropString},
    {61, EmptyText, kPropString},
    {62, StaysAsItIs, kPropAnyType},
    {63, NotServed, kPropBool},
    {65, Web, kAccessListType},
    {66, Web, kAccessListType},
    {67, True, kPropBool},
    {68, Constant, kPropU32},
    {69, Web, kPropBool},
    {72, PrintsInColor, kPropBool, kWritten},
    {73, PrinterName, kPropString},
    {74, PrinterKind, kPrinterKindType, kWritten},
    {75, False, kPropTexts},
    {77, False, kPropBool},
    {78, NotServed, kPropPathType},
    {79, Arguments, kPropTexts, kPropNotRemote},
    {82, NotServed, kPropBool},
    {83, NotServed, kPropBool},
    {84, MachineText, kPropString},
    {85, MachineText, kPropString},
    {86, NotServed, kPropBool},
    {87, NotServed, kPropPathType},
    {88, NotServed, kPropPaths},
    {89, NotServed, kPropBool},
    {90, True, kPropBool},
    {93, ServerPort, kPropU32, kPropNotRemote | kWritten},
    {94, True, kPropBool},
    {96, NotServed, kPropBool},
    {98, NotServed, kPropBool},
    {99, Language, kPropString},
    {100, HidesAlerts, kPropI32, kWritten},
    {103, False, kPropBool},
    {104, AllApplications, kAppRefsType, kPropHasRefs},
    {105, AllProjects, kProjectsType},
    {106, NotServed, kPropBool},
    {107, NotServed, kPropBool},
    {110, NotServed, kPropString},
    {111, NotServed, kPropString},
    {112, NotServed, kPropString},
    {113, NotServed, kPropBool},
    {114, NotServed, kPropBool},
    {115, NotServed, kPropBool},
    {116, NotServed, kPropBool},
    {117, NotServed, kPropBool},
    {118, NotServed, kPropBool},
    {119, NotServed, kPropBool},
    {120, NotServed, kPropBool},
    {122, ContextName, kPropString},
    {125, False, kPropBool},
    {127, MenuLauncher, kPropAppRef, kPropNotRemote},
    {129, ItsProject, kPropProjectRef},
    {130, False, kPropBool},
    {131, Machine, kPropTargetRef, kPropHasRefs},
    {132, ContextIsPrivate, kPropBool},
    {133, False, kPropBool},
    {134, ItsMachineInProject, kPropTargetItemRef},
    {135, Constant, kPropI32},
    {136, AllProjects, kLibrariesType},
    {137, PanelFormat, kPropI32},
    {139, MachineText, kPropString},
    {140, NotSupported, kNotHereType},
    {141, NotServed, kPropString},
    {142, ContextFlagsOf, kPropI32},
    {143, NotServed, kPropString},
    {144, MainApplication, kPropAppRef, kPropHasRefs},
    {145, Libraries, kPropTexts},
    {146, ItsProject, kPropProjectRef},
    {148, EmptyText, kPropString},
    {150, CompressionLevel, kPropI32},
    {151, NotServed, kPropBool},
    {152, False, kPropBool},
    {153, ServerLists, kPropTexts, kPropNotRemote | kWritten},
    {155, NotServed, kPropBool},
    {156, NotServed, kPropBool},
    {162, DiskIsDelayed, kPropBool, kWritten},
    {167, NotServed, kPropBool},
    {168, ProjectSwitch, kPropBool, kWritten},
    {169, ProjectSwitch, kPropBool, kWritten},
    {170, False, kPropBool},
    {175, True, kPropBool},
    {176, NotServed, kPropBool},
    {179, NotServed, kPropBool},
    {180, NotServed, kPropBool},
    {181, Web, kPropPathType},
    {182, Web, kPropPathType},
    {183, NotServed, kPropBool},
    {184, NotServed, kPropBool},
    {186, False, kPropBool},
    {189, NotServed, kPropBool},
    {191, NotServed, kPropString},
    {193, True, kPropBool},
    {194, True, kPropBool},
    {198, NotServed, kPropString},
    {205, Libraries, kPropTexts},
    {206, MachineNumber, kPropI32},
    {208, Processors, kPropI32},
    {209, Processors, kPropI32},
    {210, Processors, kPropI32},
    {211, Processors, kPropNumbers},
    {212, Processors, kPropNumbers},
    {213, Processors, kPropI32},
    {215, ReleaseYear, kPropString},
    {217, True, kPropBool},
    {219, NotServed, kPropI32},
    {220, NotServed, kPropBool},
    {222, Version, kPropString},
    {223, Version, kPropI32},
    {228, NotServed, kPropI32},
    {230, True, kPropBool},
    {234, True, kPropBool},
    {235, True, kPropBool},
    {238, StaysAsItIs, kPropAnyType},
    {243, ReadsObjectCache, kPropBool},
    {245, NotServed, kPropPathType},
    {249, NotServed, kPropBool},
    {253, CloneOption, kPropBool},
    {254, ToolWord, kPropU32},
    {255, Constant, kPropU32},
    {256, True, kPropBool},
    {257, True, kPropBool},
    {258, NotServed, kPropBool},
    {259, NotServed, kPropBool},
    {260, NotServed, kPropBool},
    {261, NotServed, kPropI32},
    {262, NotServed, kPropBool},
    {263, NotServed, kPropBool},
    {264, ReleaseYear, kPropString},
    {265, ReleaseYear, kPropString},
    {272, Images, kPropU32},
    {273, NotServed, kPropBool},
    {274, NotServed, kPropBool},
    {276, Images, kPropU32},
    {277, NotServed, kPropBool},
    {278, NotServed, kPropBool},
    {280, TracesAll, kPropBool},
    {281, NeverShrinksBuffers, kPropBool, kWritten},
    {282, NotServed, kPropPaths},
    {283, UsesMasterPointerPool, kPropBool, kWritten},
    {284, NotServed, kPropBool},
};
constexpr uint16_t kNoProperties[] = {35,  64,  76,  81,  92,  97,  108, 109, 121, 123, 138, 149, 154,
                                      157, 172, 174, 187, 188, 192, 195, 196, 197, 199, 200, 201, 203,
                                      204, 207, 214, 216, 225, 226, 229, 266, 267, 268, 269, 270, 271};
constexpr uint16_t kLast = 284;

const Property* Find(uint32_t id) {  // null for none
    const Property* const found =
        std::ranges::lower_bound(kProperties, id, {}, [](const Property& one) -> uint32_t { return one.id; });
    return found != std::end(kProperties) && found->id == id ? found : nullptr;
}

}  // namespace

uint32_t AppPropertyFlags(uint32_t property) {
    const Property* const found = Find(property);
    return kPropWhileRunning | (found ? found->flags & ~kWritten : 0);
}
int16_t AppPropertyType(uint32_t property) {
    const Property* const found = Find(property);
    return found ? found->type : int16_t{kPropAnyType};
}

MgErr AccessAppProperty(ThisApp& application, PropEntry& entry) {
    if (!entry.data) return kErrNone;
    const uint32_t id = entry.id;
    if (id > kLast || std::binary_search(std::begin(kNoProperties), std::end(kNoProperties), id)) {
        DbgMsg(kDWarn) << "AppGetAttribute: bad selector: " << id;
        return kErrNoProperty;
    }
    const Access at{{entry}, application};
    const Property* const found = Find(id);
    if (!found || found->access == NotServed) return kErrNotServed;
    return at.IsRead() || found->flags & kWritten ? TryMgErr([&] { return found->access(at); }) : kErrReadOnly;
}
