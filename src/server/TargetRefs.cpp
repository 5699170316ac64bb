/*
 * Gives programs numbers for the machine behind an application's context, and answers their
 * property reads and method calls on it. A number stands both in the table of references and in
 * the list of its context; both change under the same lock. The reference holds its node weakly,
 * so it doesn't keep the machine alive. Each access therefore goes through NodeOf, which locks the
 * node, and keeps the result until the access has ended.
 */
#include "server/TargetRefs.h"

#include <algorithm>

#include "archives/PseudoPaths.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/TargetFolders.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Archives.h"
#include "server/Application.h"
#include "server/InternalCommands.h"
#include "server/PropertyAccess.h"
#include "server/ReferencesPriv.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/TDContainer.h"
#include "typedesc/ObjectClasses.h"

uint32_t NewTargetRef(AppRefCore& application) {
    const QXContext* const context = QXContext::Find(application.context);
    if (!context || !context->Parts().node) return 0;
    const auto ref = Held<TargetRef>::Adopt(new TargetRef(&application, context->Parts().node));
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    std::vector<uint32_t>& all = its.applications[application.context].targets;
    // Room is made before the number exists, so that adding to the list can't fail afterwards and
    // leave a number that the list doesn't know.
    MakeRoomForOne(all);
    ref->refnum = its.NewNumberLocked(ref.get());
    // When no number was given, the list stays as it was and the new object goes with ref.
    if (ref->refnum) all.push_back(ref->refnum);
    return ref->refnum;
}
MgErr CloseTargetRef(uint32_t refnum) {
    const Held<TargetRef> ref = ResolveTargetRef(refnum);
    return ref ? ref->owner->ReleaseTargetRef(refnum, false) : MgErr{kErrNoObject};
}
MgErr ThisApp::ReleaseTargetRef(uint32_t refnum, bool) {
    RefTables& its = TheRefs();
    Held<ServerRef> last;  // destroyed after the lock
    const RefLock lock(its.mutex);
    const auto known = its.applications.find(context);
    // Only a number in this application's own list is released. For any other, also one closed
    // before, the table of references isn't touched.
    if (known == its.applications.end() || !std::erase(known->second.targets, refnum)) return kErrNoObject;
    last = its.ForgetNumberLocked(refnum);
    return kErrNone;
}

namespace {

// Subtracting this from a property's id gives the cases of ReadProperty: 0x5D37C005 becomes 5. An
// id below it wraps to a large number and ends in the default case.
constexpr uint32_t kFirstProperty = 0x5D37C000;

// Null when the number is unknown, the node has gone or it has no target. Callers must keep the
// pointer as long as they use the target, since it may be all that keeps the node alive.
std::shared_ptr<CompNode> NodeOf(uint32_t refnum) {
    const Held<TargetRef> ref = ResolveTargetRef(refnum);
    const std::shared_ptr<CompNode> node = ref ? ref->node.lock() : nullptr;
    return node && node->GetTarget() ? node : nullptr;
}

// The borrowed handles point to the elements of paths and own nothing, so they are good only
// during this call.
MgErr GivePathRefs(const QXDataPtr& array, const std::vector<PathRef>& paths) {
    std::vector<Path> borrowed;
    for (const PathRef& path : paths) borrowed.push_back(const_cast<PathRef*>(&path));
    return GivePaths(array, borrowed);
}

MgErr ReadProperty(const QXTarget& target, uint32_t which, const PropertyAccess& at) {
    switch (which) {
        case 0:
            return at.Give(target.GetClassName());
        case 1:
            return at.Give(target.GetName());
        case 2:
            return at.Give(target.GetDescription(0));
        case 5:
            return at.Give(target.GetPlatform().osName);
        case 6:
            return at.Give(target.GetPlatform().osVersion);
        case 7:
            return at.GivePath(AutoPath(target.GetTargetDirPath()));
        case 8:
            return at.Give(target.GetPlatform().cpuArchName);
        case 9: {
            std::vector<PathRef> folders;
            // Without a class configuration the program gets an empty array and no error.
            if (const TargetClassPtr chain = target.GetClassConfiguration())
                for (const TargetFolder& folder : chain->folders) folders.push_back(folder.directory);
            return GivePathRefs(at.Value(), folders);
        }
        case 10: {
            const QXContext* const editor = GetWellKnownContext(kEditorContext);
            return editor ? at.Give(QXContextGetThisAppRefnum(editor->GetNumber())) : MgErr{kErrNotSupported};
        }
        case 11:
            return at.Give(false);
        default:
            break;
    }
    // Properties 3 and 4 are still known but no longer answered, so they get an error of their
    // own: 0x5D37C003 gives kErrNotSupported, 0x5D37C00C kErrNoProperty.
    const bool isOld = which == 3 || which == 4;
    DbgMsg(kDWarnInternal) << (isOld ? "DoQXTargetProperty : Deprecated property "
                                     : "DoQXTargetProperty : Unhandled property ")
                           << DbgFmtHex("0x%08x", kFirstProperty + which);
    return isOld ? MgErr{kErrNotSupported} : kErrNoProperty;
}

// The places of a path in each folder where the class of targets has it, and in their libraries.
std::vector<PathRef> ResolveTargetPath(const PathRef& path, const TargetClassConfiguration* target) {
    // The result is never empty, on which method 0x5D37C006 relies when it takes the first
    // element. A path that isn't a pseudo path, or a missing target, gives the path unchanged.
    std::vector<PathRef> found;
    PathRef plain = path;
    if (!target || !PathIsPseudoPath(&plain, 0)) return {path};
    const auto add = [&](const PathRef& folder) {
        PathRef real = path;
        const auto isIt = [&](const PathRef& one) { return one.Compare(real, PathRef::kExact); };
        // The conversion must come first, because isIt compares with the converted path. A place
        // counts once, and only when the file exists, which may be inside a container.
        if (PseudoPathToPathIn(&real, folder) && real.IsAPath() && std::none_of(found.begin(), found.end(), isIt) &&
            FExistsUseContainer(AutoPath(real), nullptr, 0))
            found.push_back(real);
    };
    // The order decides which place is first: each folder comes before its libraries, and both
    // before the next folder.
    for (const TargetFolder& folder : target->folders) {
        add(folder.directory);
        for (const PathRef& library : folder.libraries) add(library);
    }
    // When no folder has the file, the answer is the ordinary translation of the path, whether or
    // not anything exists there.
    PseudoPathToPath(&plain, nullptr);
    return found.empty() ? std::vector<PathRef>{plain} : found;
}

std::vector<PathRef> TakePaths(const QXDataPtr& array) {
    std::vector<PathRef> paths;
    // A value that isn't an array of paths counts as an empty list, not as an error. Null elements
    // are left out.
    if (!array.data || !array.type.IsArray() || !GetEltTDRFromContainer(array.type).IsPath()) return paths;
    for (int32_t i = 0; i < array.ArrayElementCount(); i++)
        if (const Path path = *static_cast<const Path*>(array.Element(i).data)) paths.emplace_back(path);
    return paths;
}

// The ids come from two ranges, and parameters are counted from 0. A missing optional parameter
// mostly means that its answer is left out, not that the call fails.
MgErr DoMethod(QXTarget& target, const MethodRequest& request, uint64_t context) {
    const MethodParameters given(request);  // the first parameter is for the answer
    const TargetClassPtr chain = target.GetClassConfiguration();
    const auto path = [&](int32_t index) { return given.GetPath(index) ? PathRef(given.GetPath(index)) : PathRef(); };
    const auto answer = [&](const PathRef& found) { return given.GivePath(0, found); };
    switch (request.id) {
        case 0x5D37BC00: {
            std::string value;
            const std::string name = given.Text(1);
            // An empty name is refused before the target is asked.
            const MgErr err = name.empty() ? MgErr{kErrBadArg} : target.GetConfigString(name, &value);
            return err ? err : given.Give(2, value);
        }
        case 0x5D37BC01:
            return kErrNotSupported;
        case 0x5D37BC02: {
            constexpr size_t kMost = 99;
            const std::string name = given.Text(1);
            if (!given.Has(1) || !given.Has(2)) return kErrBadArg;
            // A name of 99 characters is still looked up; one of 100 gets the same answer as an
            // unknown command.
            if (name.empty() || name.size() > kMost) return kErrNoCommand;
            return ExecuteNamedAction(name.c_str(), given.Variant(2), given.VariantHolder(0), 0);
        }
        case 0x5D37C003: {
            // Goes in as the path to look for and comes out as the place where it was found.
            PathRef found = path(1);
            TargetFileSearch search;
            search.searchesElsewhere = given.Bool(2);
            search.folders = TakePaths(given.Value(3));
            search.context = context;
            // Without a class configuration there are no folders to search, so nothing can be
            // found.
            const MgErr err = chain ? LocateFileInTarget(*chain, &found, search) : MgErr{kErrNotFound};
            return err ? err : answer(found);
        }
        case 0x5D37C004: {
            std::vector<PathRef> paths;
            // Here a missing configuration isn't an error: the program gets an empty array.
            const MgErr err = chain ? chain->GetChainSpecialDirPaths(given.Number(1), &paths) : MgErr{kErrNone};
            return err || !given.Has(2) ? err : GivePathRefs(given.Value(2), paths);
        }
        case 0x5D37C005:
            if (!given.Has(1) || !given.Has(2)) return kErrNone;
            return GivePathRefs(given.Value(2), ResolveTargetPath(path(1), chain.get()));
        case 0x5D37C006:
            return given.Has(1) ? answer(ResolveTargetPath(path(1), chain.get())[0]) : kErrNone;
        // Accepted without doing anything, so that programs that call it go on.
        case 0x5D37C007:
            return kErrNone;
        default:
            break;
    }
    DbgMsg(kDWarnInternal) << "QXTargetRefDoMethodSub : Unknown QXTarget method";
    return kErrNoMethod;
}

}  // namespace

MgErr AccessTargetProperty(uint32_t refnum, PropEntry& entry) {
    const std::shared_ptr<CompNode> node = NodeOf(refnum);
    // Tested before the kind of access, so writing to a machine that has gone gives kErrNoObject,
    // not kErrReadOnly.
    if (!node) return kErrNoObject;
    const PropertyAccess at{entry};
    return at.IsRead() ? TryMgErr([&] { return ReadProperty(*node->GetTarget(), entry.id - kFirstProperty, at); })
                       : kErrReadOnly;
}
MgErr DoTargetMethod(uint32_t refnum, const MethodRequest& request, uint64_t context) {
    constexpr uint32_t kNamedAction = 0x5D37BC02;
    // The named action runs only for local requests. This is tested before the reference is looked
    // up, so other callers get kErrForbidden even for a number that doesn't exist.
    if (!(request.options & kLocalRequest) && request.id == kNamedAction) return kErrForbidden;
    const std::shared_ptr<CompNode> node = NodeOf(refnum);
    return node ? TryMgErr([&] { return DoMethod(*node->GetTarget(), request, context); }) : MgErr{kErrNoObject};
}
MgErr ThisApp::TargetRefTypeCast(uint32_t refnum, CastRequest& request) {
    enum Mode : uint32_t { kMakesNewRef = 0x4 };
    // Cleared first, so that each failure below leaves no number behind.
    request.refnum = 0;
    if (!NodeOf(refnum)) return kErrNoObject;
    const int32_t row = QXObjClassTableIndex(kMachineRefClass);
    if (row < 0) return kErrNoVIRef;
    if (!TypeCastCompatible(request.target, QXObjClassType(row))) return kErrCannotCast;
    // Without kMakesNewRef the caller gets the same number back, and closing it closes the
    // original. With it, the new number has to be closed separately.
    request.refnum = request.mode & kMakesNewRef ? NewTargetRef(*this) : refnum;
    // A new reference that couldn't be made is reported as lack of memory, whatever the cause.
    return request.refnum ? kErrNone : MgErr{kErrNoMemory};
}
