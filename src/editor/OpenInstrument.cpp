/*
 * Loads a VI from a path or a bare name, opens its panel and starts it as the load flags ask.
 * OpenInstrument makes an identity of the path, checks the file, loads it, shows the panel and
 * hands over to RunOpened, which starts the VI or leaves it to WaitForUser. Cleanup procs set
 * after the start take over when the run ends: they close a VI without a window, and ask for the
 * check whether the application is still needed. CallAutoLaunchVIs sends the paths of a resource
 * list through the same function.
 */
#include "editor/OpenInstrument.h"

#include <atomic>

#include "archives/PseudoPaths.h"
#include "context/QXContext.h"
#include "dialogs/Alerts.h"
#include "editor/Quit.h"
#include "execsys/CleanupProcs.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/OHExtension.h"
#include "linker/ExplainVI.h"
#include "linker/FileKind.h"
#include "linker/NameClash.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panel/VIPrinting.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "saveload/LoadFailure.h"
#include "saveload/LoadInstrument.h"
#include "tdcore/QualifiedName.h"
#include "vi/BadVI.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

static MgErr CheckFileType(const LinkIdentity& identity) {
    if (identity.GetKind() != kPlainFile) return kErrNone;  // the archive's directory has told the file's kind already
    uint32_t type = 0;
    // An error of reading the type goes back unchanged, so the caller can tell a missing file from
    // one of the wrong type.
    if (const MgErr err = RGetFileTypeCreator(identity.GetPath(), &type, nullptr)) return err;
    const uint32_t kind = FileKindFromType(type);
    return kind == kVIFile || kind == kControlFile ? kErrNone : MgErr{kErrWrongFileType};
}

// Counts the runs that CloseAfterRun watches: raised once their cleanup proc is set, lowered by
// that proc.
static std::atomic<int32_t> gRunWithoutPanel;
bool RunsWithoutPanel() {
    return gRunWithoutPanel > 0;
}

// A program without a window stays in memory until it has ended, as nobody else holds it.
static void CloseAfterRun(VirtualInstrument& vi) {
    SetPurgeability(vi, false);
    const auto close = [](void* address) {
        // The count goes down before the VI is checked, so a VI that has gone meanwhile doesn't
        // leave it raised.
        gRunWithoutPanel--;
        auto* const ended = static_cast<VirtualInstrument*>(address);
        if (!IsValidVI(ended)) return;
        SetPurgeability(*ended, true);
        PostCloseVI(*ended);
        NotifyHiddenProgramEnded();
    };
    // An error means that no proc will follow the run. Purgeability is then given back at once and
    // the count isn't raised, as nothing would undo either.
    if (SetCleanupProcForVI(&vi, close, &vi, kCleanOnIdle))
        SetPurgeability(vi, true);
    else
        gRunWithoutPanel++;
}
static void TellRunsEnd(VirtualInstrument& vi) {
    const auto tell = [](void* address) {
        // The window is looked up only when the posted work runs. The VI may be gone by then, or
        // its panel closed, and then nothing is sent.
        PostWork([program = static_cast<VirtualInstrument*>(address)] {
            ObjectHeap* const heap = IsValidVI(program) ? program->GetFPHeap() : nullptr;
            if (const WindHandle window = heap ? HeapGetWindow(HeapGetTop(heap)) : nullptr) WSendCloseBox(window);
        });
    };
    SetCleanupProcForVI(&vi, tell, &vi, kCleanOnIdle);
}

static bool HasWindow(const VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    return heap && HeapGetWindow(HeapGetTop(heap));
}

// The values are entry numbers in the list of texts that TextOf reads.
enum Failure : int32_t { kNobodyCanStart = 2, kNoThread = 3 };
static std::string TextOf(Failure failure, const VirtualInstrument& vi) {
    constexpr int32_t kWhatFailed = 305;
    return FillIn(GetAppIndString(kWhatFailed, failure), {GetVIDisplayName(&vi)});
}

// Answers the error when the VI has no panel either: nothing could follow then.
static MgErr TellItRunsNot(const VirtualInstrument& vi, MgErr err, const std::string& text, const LoadState& load) {
    TellUserAfterLoad(err, text, load);
    if (HasWindow(vi)) return kErrNone;
    // No run will end here to cause the check whether the application is still needed, so it is
    // asked for now.
    NotifyHiddenProgramEnded();
    return err;
}

// For a VI that doesn't run by itself: reports an error when no user can start it here.
static MgErr WaitForUser(const VirtualInstrument& vi, LoadState& load) {
    // The flags and the window are tested first, so WStartUserInterface is called only when its
    // answer matters. A VI that other machines can call isn't stuck without a user.
    if (!(load.flags & kLoadOpensPanel) || load.flags & (kLoadRunsNot | kLoadPrints) || HasWindow(vi) ||
        WStartUserInterface() || IsOpenToOtherMachines(ContextOfVI(&vi)))
        return kErrNone;
    return TellItRunsNot(vi, kErrNotInThisState, TextOf(kNobodyCanStart, vi), load);
}

// Starts the VI if it is to run.
static MgErr RunOpened(VirtualInstrument& vi, LoadState& load) {
    const uint64_t flags = load.flags;
    // kLoadPrints holds back only the VI's own wish to run. With kLoadRuns set as well, the VI
    // still starts; kLoadRunsNot overrides both.
    const bool runsByItself = vi.flags & viRunsWhenOpened && !(flags & kLoadPrints);
    if (flags & kLoadRunsNot || !(flags & kLoadRuns || runsByItself)) return WaitForUser(vi, load);
    if (!vi.GetExecState()) return TellItRunsNot(vi, kErrNotExecutable, ExplainWhyVINotRunnable(vi), load);
    // What others call in clones may also run by itself.
    const MgErr err = vi.GetExecState() & kVIIsIdle ? vi.Execution().Go() : MgErr{kErrNotInThisState};
    // Lack of memory leaves here as kErrNotInThisState, and only if the VI has no window;
    // otherwise the user has been told and the open counts as done.
    if (err == kErrNoMemory) return TellItRunsNot(vi, kErrNotInThisState, TextOf(kNoThread, vi), load);
    if (err) return kErrNone;  // it runs already, or something that it calls does
    if (!HasWindow(vi)) {
        CloseAfterRun(vi);
        return kErrNone;
    }
    const auto tellHidden = [](void*) { NotifyHiddenProgramEnded(); };  // the program may hide its panel itself
    SetCleanupProcForVI(&vi, tellHidden, &vi, kCleanOnIdle);
    if (flags & kLoadTellsRunsEnd) TellRunsEnd(vi);
    return kErrNone;
}

MgErr OpenInstrument(uint64_t context, const PathRef& path, VirtualInstrument** out, uint64_t flags,
                     WindHandle window) {
    // Cleared first and set only at the very end, so the caller gets null with each error.
    if (out) *out = nullptr;
    const uint32_t kind = FileKindFromType(PathStringTypeFromExtension(path.ElementName()));
    if (kind == kProjectFile || kind == kLibraryFile || kind == kClassFile) {
        DbgMsg(kDWarn) << "Caller should have used OpenAnyQXFile to open a project or library:" << path;
        return kErrBadArg;
    }
    const QXContext* const into = QXContext::Find(context);
    if (!into || into->IsClosing()) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDPrintf);
        DbgFmtQXContext(message, context) << " is being deleted. Can not load any VIs into this QXContext";
        return kErrAppCloses;
    }
    const bool isAbsolute = path.IsOfRootKind(PathRef::kAbsolute);
    LinkIdentity identity = IdentityOfVIFile(AutoPath(path), context);
    // Without its path the identity has only the name to search by, and the file check below is
    // left out.
    if (!isAbsolute) identity = identity.WithPath(nullptr);
    // Lasts to the end of the function, as RunOpened needs this state for its flags and messages.
    const LoadStateScope load(identity, flags);
    if (const MgErr err = isAbsolute ? CheckFileType(identity) : MgErr{kErrNone}) {
        // A missing file is left to the caller to report; other errors are shown here unless the
        // load is quiet.
        if (!(flags & kLoadQuietly) && err != kErrNotFound)
            ErrDialogStd(err, LoadFailureText(identity, {err, kLoadNoFile}, 0));
        return err;
    }
    MgErr err = kErrNone;
    bool wasInMemory = false;
    VirtualInstrument* const vi = LoadVIByIdentity(identity, flags, &err, &wasInMemory);
    if (err || !vi) return err ? err : MgErr{kErrNotFound};
    if (wasInMemory && IsTemplateCopy(*vi) && flags & kLoadOpensPanel && !(flags & kLoadQuietly))
        OneButtonAlertStd(GetAppIndString(14545, 13), {}, {});
    const VIHold hold(*vi);
    // The VI may have been found by its name in memory while the path means another file. Going on
    // would show or run the wrong one.
    if (HidesOtherFile(vi->Identity(), path)) {
        if (!(flags & kLoadQuietly)) ErrDialog(kErrNameIsTaken, &path);
        return kErrNameIsTaken;
    }
    MgErr ofPanel = kErrNone;
    if (flags & kLoadOpensPanel) {
        PanelOpenOptions options;
        options.show = !(flags & kLoadActivatesNot);
        options.window = window;
        // OpenFrontPanel only tells that it failed. Loading the panel's heap gives the error code,
        // which is kept until the VI has been started.
        if (!OpenFrontPanel(vi, options) && !(flags & kLoadQuietly) && WStartUserInterface())
            ofPanel = LoadPanelHeap(*vi);
    }
    if (const MgErr failed = RunOpened(*vi, load.Get())) return failed;
    // Printing needs a VI that isn't bad and a panel heap that loads; otherwise it is left out
    // without an error.
    if (flags & kLoadPrints && !IsVIBad(*vi, kAnyBadReason) && !LoadPanelHeap(*vi)) PrintForUser(*vi);
    if (ofPanel) ErrDialog(ofPanel, &path);  // the program runs although its panel can't be shown
    if (out) *out = vi;
    return kErrNone;
}

void CallAutoLaunchVIs(uint64_t context) {
    constexpr int32_t kLaunchList = 200;
    for (int32_t i = 1;; i++) {
        AutoPath listed;
        // The list has no count: the first index that can't be read ends the loop.
        if (RGetIndPathResource(MGApp()->GetAppResFile(), listed.Var(), kLaunchList, i)) return;
        const PathRef path(listed.Get());
        if (!path.IsOfRootKind(PathRef::kAbsolute)) {
            DbgMsg(kDWarn) << "Could not launch VI " << path << " (bad path type)";
            continue;
        }
        const PathRef file = ResolvePseudoPath(path, context);
        if (FindVIByIdentity(LinkIdentity::InitFromPath(AutoPath(file), context))) continue;
        // Exceptions become an error code here, so one VI that fails doesn't keep the rest of the
        // list from starting.
        const MgErr err =
            TryMgErr([&] { return OpenInstrument(context, file, nullptr, kLoadOpensPanel | kLoadQuietly); });
        if (err) DbgMsg(kDWarn) << "Could not launch VI " << file << ": " << err;
    }
}
