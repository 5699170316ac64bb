/*
 * Finds VIs in memory or loads them from their files, together with what they use.
 * LoadVIByIdentity is the entry for a whole load: it sets up the load state, defers messages and
 * closes a VI that was loaded only in part. CoreInstLoadMethod handles a single VI and is reached
 * again, through LoadVILinkObj, for VIs that are used by the one being read. Two chains of objects
 * on the stack carry the state between these nested calls: the identities whose files are being
 * read, and the references that wait until the outermost load gets to them.
 */
#include "linker/VILoad.h"

#include <optional>

#include "BIMG/BIMGLoaderManager.h"
#include "linker/Above.h"
#include "linker/BrokenVILog.h"
#include "linker/CloseOperation.h"
#include "linker/DeferredAction.h"
#include "linker/LinkRef.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StackLeft.h"
#include "qxrt/Errors.h"
#include "saveload/LoadFailure.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadScope.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

// VIs whose files are being read, the innermost first. They have no link object yet, but VIs that they use may refer to
// them.
struct BeingLoaded {
    // Puts itself at the head of the chain, and the destructor takes it off again. This works as
    // long as objects end in the reverse order of their creation, so they belong on the stack. The
    // identity is only referred to and must live longer.
    explicit BeingLoaded(const LinkIdentity& vi) : identity(vi), outer(innermost) { innermost = this; }
    ~BeingLoaded() { innermost = outer; }
    BeingLoaded(const BeingLoaded&) = delete;
    BeingLoaded& operator=(const BeingLoaded&) = delete;
    const LinkIdentity& identity;
    BeingLoaded* const outer;
    static BeingLoaded* innermost;
};
BeingLoaded* BeingLoaded::innermost;

// References that are loaded later; they belong to the outermost load.
struct LaterLoads {
    // A nested load finds current set and leaves it alone, so references go to the outermost list,
    // and its own list stays empty.
    LaterLoads() : isOutermost(!current) {
        if (isOutermost) current = this;
    }
    ~LaterLoads() {
        if (isOutermost) current = nullptr;
    }
    LaterLoads(const LaterLoads&) = delete;
    LaterLoads& operator=(const LaterLoads&) = delete;
    void Run(LoadState& load) {
        // Does nothing in a nested load. Each reference is removed before it is loaded, because
        // loading may append others to the same list; the loop goes on until none are left. After
        // a cancellation the rest stays unloaded.
        while (isOutermost && !walk.refs.empty() && !load.isCancelled) {
            LinkRef* const ref = walk.refs.back();
            walk.refs.pop_back();
            if (ref) ref->Load(&load);
        }
    }
    const bool isOutermost;
    LinkRefWalk walk;
    static LaterLoads* current;
};
LaterLoads* LaterLoads::current;

bool IsBeingLoaded(const LinkIdentity& identity) {
    for (const BeingLoaded* one = BeingLoaded::innermost; one; one = one->outer)
        if (one->identity.Matches(identity)) return true;
    return false;
}

}  // namespace

VirtualInstrument* LoadVIByIdentity(const LinkIdentity& identity, uint64_t flags, MgErr* err, bool* wasInMemory,
                                    LoadInstrumentSource** source, std::string* whyNot) {
    // Three cases end here: a complete VI is returned, a half loaded one gives null and
    // kErrNotInThisState, and only an unknown one goes on to be loaded. wasInMemory is also true
    // for a half loaded VI that already has its object.
    VirtualInstrument* vi = FindMasterVIByIdentity(identity);
    if (wasInMemory) *wasInMemory = vi != nullptr;
    const bool isHalf = vi ? bool(vi->flags6 & vi6IsBeingLoaded) : IsBeingLoaded(identity);
    *err = isHalf ? kErrNotInThisState : MgErr{kErrNone};
    if (vi || isHalf) return isHalf ? nullptr : vi;
    bool isListed = false;
    {
        // Messages come after the load has ended, so that other loads can begin meanwhile.
        const DeferralScope messages;
        *err = TryMgErr([&] {
            const LoadStateScope scope(identity, flags);
            const struct WithFlags {
                // The state may belong to a load that is already under way, so its flags are put
                // back on every way out.
                WithFlags(LoadState& state, uint64_t wanted) : load(state), before(state.flags) { load.flags = wanted; }
                ~WithFlags() { load.flags = before; }
                LoadState& load;
                const uint64_t before;
            } during(scope.Get(), flags);
            MgErr failed = CoreInstLoadMethod(identity, kAnyVIFile, scope.Get(), &vi, source);
            // A nested load leaves the reason to the VI with which the whole load began.
            if (whyNot && identity.Matches(scope.Get().root)) *whyNot = scope.Get().whyNot;
            if (vi && !failed && flags & kLoadSourceOnly) {
                // A copy has no file from which its panel and its menu could come later.
                LoadPanelHeap(*vi);
                KeepMenuFile(*vi);
                failed = NameNewTemplateCopy(*vi);
            }
            if (!vi || (!failed && !scope.Get().isCancelled)) return failed;
            // The pointer is cleared before the VI is closed, so that the caller can't get a
            // closed one.
            MarkAndClose(*std::exchange(vi, nullptr));  // half of what the VI uses is missing
            return failed ? failed : kErrCancelled;
        });
        // Deferred messages are shown at the end of this block, when the VI is complete but nobody
        // holds it yet.
        if (vi) SetPurgeability(*vi, false);  // held, as messages handle events, too
        isListed = IsValidVI(vi);
    }
    // The pointer may be stale here, so it is only looked up. A VI that wasn't listed before the
    // messages can't be judged this way, hence isListed.
    if (isListed && !IsValidVI(vi)) {  // the VI's context has been closed meanwhile
        *err = kErrCancelled;
        return nullptr;
    }
    if (vi) SetPurgeability(*vi, true);
    return vi;
}

// Loads one VI, or finds it, and resolves its references. Null together with kErrNone is possible:
// the file of this VI is being read further out, and the reference has to wait. A VI together with
// an error is possible as well, when its references can't be resolved.
MgErr CoreInstLoadMethod(const LinkIdentity& wanted, uint32_t fileType, LoadState& load, VirtualInstrument** vi,
                         LoadInstrumentSource** given) {
    *vi = nullptr;
    load.locatedHow = kNotLocated;
    if (IsStackShort()) {  // each VI is loaded while its user is being read
        DbgMsg(kDWarn) << "too many VIs that use each other in a row: " << wanted << " is not loaded";
        return kErrNoMemory;
    }
    // A copy, as locating the file may change the identity.
    LinkIdentity identity = wanted;
    LoadInstrumentSource* own = nullptr;
    const bool isGiven = given && *given;
    LoadInstrumentSource** const source = isGiven ? given : &own;
    if (!isGiven) {
        if (!FIsAbsPath(identity.GetPath())) return kErrNotFound;
        MgErr err = kErrNone;
        if (identity.IsInPackedLibrary()) {  // mostly the library is loaded as a whole
            err = LoadPackedLibraryOf(identity, load);
            // If the library was loaded but doesn't contain the VI under this identity, the search
            // goes on below.
            if (!err && (*vi = FindMasterVIByIdentity(identity))) return kErrNone;
        }
        if (!err) err = LocateVISource(&identity, fileType, load, source);
        if (err) {
            // A missing file isn't reported as a failure, but its path is noted.
            if (err == kErrNotFound && FIsAPath(identity.GetPath()))
                SetFirstMissingDependency(PathRef(identity.GetPath()).ToString(PathRefFormatUnix()), false);
            if (err != kErrNotFound && err != kErrCancelled)  // these two errors are expected
                ReportLoadFailure(identity, MakeLoadError(err, kLoadNoFile), load, 0);
            return err;
        }
    } else {
        load.locatedHow = kLocatedInPlace;
    }
    MgErr err = kErrNone;
    if (load.HasFailedPath(identity.GetPath(), &err)) {
        // A file that failed before isn't read again in this load. Without an error of its own it
        // gets this one, so that the failure doesn't look like success.
        if (!err) err = kErrPastEnd;
    } else if ((*vi = FindMasterVIByIdentity(identity))) {  // the file may have given it another name
        const DataSpace* const space = (*vi)->Execution().DataBlock();
        DSLinkObj* const program = space ? FindDSLinkObj(*space) : nullptr;
        // The VI's own references are resolved only if this succeeds.
        if (program) err = program->Resolve(&load);
        if (!err && (*vi)->linkObj) err = (*vi)->linkObj->Resolve(&load);
        // Otherwise the VI resolves the references that wait for it when it is ready.
    } else if (!IsBeingLoaded(identity)) {
        std::optional<VIHold> hold;  // held, as events are handled meanwhile
        const RegisterLoadInProgress all(&load);
        LaterLoads later;
        {
            // The scope ends before the waiting references are loaded, so that those to this VI no
            // longer find it half loaded.
            const BeingLoaded scope(identity);
            *vi = LoadInstrument(&err, identity, source, load);
        }
        if (*vi) hold.emplace(**vi);
        later.Run(load);
        // Noted so that other users of the same file don't try it again.
        if (err) load.AddFailedPath(identity.GetPath(), err);
        if (*vi && load.flags & kLoadLaysOutPanes) (*vi)->flags6 &= ~vi6LaysOutPanes;
    }
    // A source that was found here is released in any case; one that was given stays only if the
    // flags ask for it.
    if (!isGiven || !(load.flags & kLoadKeepsSource)) ReleaseLoadSource(source);
    return err;
}

// False means that the reference wasn't taken, because no load is under way or the list couldn't
// grow. The caller then has to deal with it.
bool LoadLater(LinkRef& ref) {
    LaterLoads* const later = LaterLoads::current;
    return later && !TryMgErr([&] { later->walk.refs.push_back(&ref); });
}

VILinkObj* LoadVILinkObj(MgErr* err, const LinkIdentity& identity, uint32_t type, LoadState& load) {
    *err = kErrNone;
    const uint32_t file = type == kAnyVILink                              ? kAnyVIFile
                          : type == kVILink || type == kPolymorphicVILink ? kVILink
                          : type == kControlLink                          ? kControlLink
                                                                          : 0;
    // A type that isn't a kind of VI gives null without an error.
    if (!file) return nullptr;
    VirtualInstrument* vi = nullptr;
    // When a class around the VI has been loaded, the VI should be in memory already and is only
    // looked up. Otherwise it is loaded on its own.
    if (LoadClassAround(err, identity, load))
        vi = *err ? nullptr : FindMasterVIByIdentity(identity);
    else
        *err = CoreInstLoadMethod(identity, file, load, &vi);
    return vi ? vi->linkObj : nullptr;
}
