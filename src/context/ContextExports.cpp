/*
 * Entry points for callers that know a context by its number or by an application refnum. They
 * turn that into a QXContext, go on to its target, bound file or settings, and report failures as
 * MgErr codes. TextOfTarget and LocateWith hold the argument checks and the copying of results
 * that several entry points share, and take the differing step as a function. Some entry points
 * only answer a constant.
 */
#include "context/Above.h"
#include "context/BoundFile.h"
#include "context/ContextParts.h"
#include "context/TargetFolders.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Contexts.h"

// Null when the refnum leads to no open context; callers turn that into their own error code.
static QXContext* ContextOfApplication(uint32_t application) {
    return QXContext::Find(ContextOfAppRefnum(application));
}

// An unknown number gives null, so callers must check before they read the length byte.
ConstPStr QXContextGetName(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    return found ? found->GetShortName() : nullptr;
}
int32_t IsBuildContext(uint64_t) {
    return 0;
}
MgErr QXContextGoOnline(uint64_t context, int32_t hostSide) {
    if (!QXContext::Find(context)) return kErrNoContext;
    QXTarget* const target = FindTargetOf(context);
    // A context without a target has nothing to connect, which counts as success.
    return target ? TryMgErr([&] { return target->GoOnline(context, hostSide != 0); }) : kErrNone;
}

// Having no bound file is no error: *file becomes 0 and *path is left alone. The path is optional,
// the file is not.
MgErr QXContextGetBoundFileAndPath(uint64_t context, uint32_t* file, Path* path) {
    if (!file) return kErrBadArg;
    const std::shared_ptr<IBoundFile> bound = GetBoundFile(context);
    *file = bound ? bound->GetResFileRefnum() : 0;
    PathRef its;
    // *file is 0 when bound is null, so this test also guards the call through bound.
    const MgErr err = *file && path ? bound->GetPath(&its) : MgErr{kErrNone};
    return err || !*file || !path ? err : its.CopyToPath(path);
}
// *kind is written only when path is exactly the bound file's path. Otherwise the call still
// succeeds and leaves *kind as it was, so the caller must set it beforehand.
MgErr QXContextGetBoundFileTypeAndPath(uint64_t context, Path path, int32_t* kind) {
    if (!path || !kind) return kErrBadArg;
    const std::shared_ptr<IBoundFile> bound = GetBoundFile(context);
    PathRef its;
    const MgErr err = bound ? bound->GetPath(&its) : MgErr{kErrNone};
    // The depth test keeps an empty path from matching when no file is bound.
    if (!err && its.Depth() && its.Compare(*path, PathRef::kExact)) *kind = bound->GetKind();
    return err;
}

// The type decides what value must point to. A target without settings answers kErrNoSetting here,
// but kErrNotFound when writing.
MgErr TargetAppGetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, void* value) {
    const QXContext* const context = ContextOfApplication(application);
    if (!context) return kErrNoContext;
    const SettingsPtr& settings = context->Parts().binding->GetTargetCfg();
    return settings ? settings->Read(type, name, value) : MgErr{kErrNoSetting};
}
MgErr TargetAppSetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, const void* value,
                                 int32_t memoryOnly) {
    // The first byte of a Pascal string is its length, so 0 there means an empty name.
    if (!name || !name[0]) return kErrBadArg;
    const QXContext* const context = ContextOfApplication(application);
    if (!context) return kErrNoContext;
    const SettingsPtr& settings = context->Parts().binding->GetTargetCfg();
    return settings ? settings->Write(type, name, value, memoryOnly != 0) : MgErr{kErrNotFound};
}

// Checks out first, then the context, then its target, and calls text only when all three exist.
// The caller chooses the code for a missing context, since TargetURL and TargetClassName answer
// differently.
template <class Text>
static MgErr TextOfTarget(uint32_t application, LStrHandle* out, MgErr noContext, Text text) {
    if (!out) return kErrBadArg;
    const QXContext* const context = ContextOfApplication(application);
    if (!context) return noContext;
    const QXTarget* const target = FindTargetOf(context->GetNumber());
    return target ? StdStringToLStrHandleSafe(text(*target), out) : MgErr{kErrNotSupported};
}
MgErr TargetURL(uint32_t application, LStrHandle* url) {
    return TextOfTarget(application, url, kErrNoContext, [](const QXTarget& target) { return target.GetName(); });
}
MgErr TargetClassName(uint32_t application, LStrHandle* name) {
    return TextOfTarget(application, name, kErrNoObject,
                        [](const QXTarget& target) { return target.GetClassName(); });
}
// Gives no name in any case: an unknown application yields kErrNoContext if name isn't null, and
// other calls yield kErrBadArg.
MgErr TargetModelName(uint32_t application, LStrHandle* name) {
    return name && !ContextOfApplication(application) ? kErrNoContext : MgErr{kErrBadArg};
}

// path is both the question and the answer: locate gets it as the wanted file, and after a success
// its content is copied to found, if that isn't null.
template <class Locate>
static MgErr LocateWith(Path path, int32_t searchElsewhere, PathListHandle folders, Path* found, Locate locate) {
    if (!path) return kErrNoWantedPath;
    return TryMgErr([&]() -> MgErr {
        TargetFileSearch search;
        search.searchesElsewhere = searchElsewhere;
        // A null list means no additional folders.
        for (int32_t i = 0; folders && i < (*folders)->cnt; i++) search.folders.emplace_back((*folders)->elt[i]);
        if (const MgErr err = locate(path, search)) return err;
        return found ? path->CopyToPath(found) : MgErr{kErrNone};
    });
}
MgErr LocateTargetFile(uint64_t context, Path path, uint32_t, int32_t searchElsewhere, PathListHandle folders,
                       Path* found) {
    return LocateWith(path, searchElsewhere, folders, found, [&](Path wanted, TargetFileSearch& search) -> MgErr {
        const QXTarget* const target = FindTargetOf(context);
        // A context without a target, or a target without a class, ends as kErrNotFound, not as a
        // missing context.
        const TargetClassPtr chain = target ? target->GetClassConfiguration() : nullptr;
        search.context = context;
        return chain ? LocateFileInTarget(*chain, wanted, search) : MgErr{kErrNotFound};
    });
}
MgErr LocateFileByTargetDirChain(Path folder, Path path, uint32_t, int32_t searchElsewhere, PathListHandle folders,
                                 Path* found) {
    // Here the search starts from the given folder, so no context is set in it.
    return LocateWith(path, searchElsewhere, folders, found, [&](Path wanted, const TargetFileSearch& search) -> MgErr {
        return folder ? LocateFileInTargetFolder(*folder, wanted, search) : MgErr{kErrNotFound};
    });
}

// Callers don't look inside: the number finds the folders, even after they have been read again.
void* QXContextGetTargetLibChain(uint64_t context) {
    if (FindTargetOf(context)) return reinterpret_cast<void*>(context);
    DbgMsg(kDWarnInternal) << "No QXTargetBase for Context: " << context;
    return nullptr;
}

// This function and the two below answer constants and touch no state, so they need no open
// context.
MgErr TargetGetPPSymbol() {
    return kErrNotSupported;
}
int32_t TargetIfdefinedPPSymbol() {
    return 0;
}
int32_t GetComputingDeviceConfig() {
    return 0;
}
