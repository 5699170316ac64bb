// The progress dialog. It opens with the first file that has to be searched for: loading without a search is too quick
// to be worth telling.
#include "editor/ProgressProc.h"

#include <utility>

#include "QXManager/TextFitting.h"
#include "context/AppState.h"
#include "context/QXContext.h"
#include "controls/TextBoxes.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "execsupp/qxerrors.h"
#include "linker/FileKind.h"
#include "linker/FileLocator.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "qxrt/Errors.h"
#include "windows/Display.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

// There is room for one procedure at a time; a null procedure means that none is installed.
struct {
    ProgressProc procedure = nullptr;
    void* data = nullptr;
} gInstalled;

std::string Text(int32_t list, int32_t entry, const std::string& value = {}) {
    std::string text = GetAppIndString(list, entry);
    // Only the first place is filled. In a text without one, the value is dropped.
    if (const size_t place = text.find("%s"); place != text.npos) text.replace(place, 2, value);
    return text;
}

// Follows a load through Post, which counts files, shows the step and lets the dialog handle its
// events. Handle only notes the button in m_answer; Post then acts on it and answers the loader.
class LoadProgress {
public:
    int32_t Post(LoadStep step, const LinkIdentity& item, const PathRef& path);
    void End() {
        // m_dialog is null before the unloading begins, so nothing that happens meanwhile can use
        // the dying dialog. The assignment below then clears counts, title and answers for the
        // next load.
        if (m_dialog) DlgUnload(std::exchange(m_dialog, nullptr));
        *this = {};
    }

private:
    // These are the numbers of the dialog's items, so their order has to match the resource.
    enum Item : int32_t { kFile = 1, kFolder, kSkip, kSkipAll, kBrowse, kStop, kAction, kCounter };
    static constexpr int32_t kActions = 318, kTexts = 15000;

    static int32_t Handle(WEvent* event, ObjectHeap*, void* data) {
        auto& its = *static_cast<LoadProgress*>(data);
        const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
        if (item == kSkip) its.m_answer = kSkipSearch;
        if (item == kSkipAll) its.m_answer = kSearchNoMore;
        if (item == kBrowse) its.m_answer = kBrowseForFile;
        // Closing the window counts as pressing the stop button.
        if (item == kStop || event->what == weDlgCancel) its.m_answer = kStopLoad;
        return 0;
    }

    void Open() {
        constexpr uint32_t kDialog = 6306;
        // These exits leave m_hasTried unset, so a later search tries again. Once a dialog has
        // been asked for, a failure isn't repeated until kLoadEnds.
        if (m_hasTried || WIsTracking() || !IsDisplayNamed() || !GetSetting("ShowLoadProgressDialog")) return;
        if (!MGApp() || !MGApp()->GetAppResFile()) return;
        m_hasTried = true;
        m_dialog = DlgLoad(MGApp()->GetAppResFile(), kDialog, nullptr, kDecoratedStyle | kCloseBoxStyle, Handle, this);
        if (!m_dialog) return;
        DlgSetTitleStd(m_dialog, m_title);
        DlgMove(m_dialog, 150, 150);
        DlgShow(m_dialog, true);
    }
    void EnableSearchButtons(bool on) {
        // After the user has chosen to skip all searches, the buttons stay grey in later ones too.
        for (const int32_t item : {kSkip, kSkipAll, kBrowse}) DlgGrayControl(m_dialog, item, on && !m_skipsAll ? 0 : 2);
    }
    // The last name of a path matters most.
    void ShowPlace(int32_t item, const std::string& text) {
        // Only a text that parses as a path with names is shortened to fit; any other is shown as
        // it is.
        const Label* const label = TextOfBox(DialogItem(m_dialog, item));
        const PathRef path = text.empty() ? PathRef() : PathRef(text, PathRefFormatUnix());
        DlgSetCtrlValText(m_dialog, item, label && path.Depth() ? FitPathInto(label->textRec, path) : text);
    }
    void Show(LoadStep step, const std::string& text) {
        constexpr int64_t kIntervalMs = 500;
        const int64_t now = MonotonicMs();
        const bool isNew = step != m_step;
        // The same step is redrawn at most every 500 ms, so that drawing doesn't slow the load.
        // After showing at 1000, a call at 1400 is dropped and one at 1500 shows. A new step shows
        // at once.
        if (!isNew && now - m_shownMs < kIntervalMs) return;
        if (isNew) {
            DlgSetCtrlValText(m_dialog, kAction, Text(kActions, step));
            EnableSearchButtons(step == kSearchesFile);
        }
        ShowPlace(kFile, m_item);
        ShowPlace(kFolder, step == kSearchesFile ? text : std::string());
        const bool areItems = step == kLoadsProjectItem;
        DlgSetCtrlValText(m_dialog, kCounter,
                          Text(kTexts, areItems ? 13 : 7, std::to_string(areItems ? m_items : m_files)));
        m_step = step;
        m_shownMs = now;
    }
    // When several files have been loaded, the user is asked what he wants to stop.
    int32_t AskWhatStops() {
        // With a single file, or in a project, there is no smaller part to choose, so the whole
        // load stops without a question.
        if (m_files == 1 || m_step == kLoadsProjectItem) return kStopLoad;
        const int32_t answer =
            AskUser(Text(kTexts, 3, m_title), {Text(kTexts, 4), Text(kTexts, 5), Text(kTexts, 6)}, 3);
        // Any answer but the first two lets the load go on.
        return answer == 1 ? int32_t{kStopItem} : answer == 2 ? int32_t{kStopLoad} : int32_t{kNothingStops};
    }

    ObjectHeap* m_dialog = nullptr;
    // m_hasTried limits the attempts to open the dialog, m_isHandling is on while Post handles
    // events, m_skipsAll keeps the search buttons grey, and m_stops notes a confirmed stop so that
    // the user isn't asked twice.
    bool m_hasTried = false, m_isHandling = false, m_skipsAll = false, m_stops = false;
    int32_t m_answer = kNothingStops;
    int32_t m_files = 0, m_items = 0;
    LoadStep m_step{};
    int64_t m_shownMs = 0;
    std::string m_title, m_item;
};

int32_t LoadProgress::Post(LoadStep step, const LinkIdentity& item, const PathRef& path) {
    // Only the dialog goes away here. Counts, title and a confirmed stop last until End.
    if (step == kLoadEnds) {
        if (m_dialog) DlgUnload(std::exchange(m_dialog, nullptr));
        m_hasTried = false;
        m_step = {};  // a window that opens again shows all of it
        return kNothingStops;
    }
    // The first item gives the title. A blank stands for a missing name, so that m_title isn't
    // empty and no later item replaces it.
    if (m_title.empty()) m_title = item.GetName().empty() ? " " : item.GetName();
    if (step == kLoadsItem) m_files++;
    if (step == kLoadsProjectItem) m_items++;
    const std::string text = path.Depth() ? path.ToString(PathRefFormatUnix()) : item.GetName();
    // A search leaves m_item alone: the dialog goes on showing the last item loaded, with the
    // place searched below it.
    if (step != kSearchesFile) m_item = text;
    if (GetSetting("EnableVerboseProgressOutput"))
        DbgMsg(kDPrintf) << MonotonicMs() << (step == kSearchesFile ? "PROG::Searching(" : "PROG::Loading(")
                         << text.c_str() << ")";
    if (step == kSearchesFile && !m_dialog) Open();
    // Without a dialog nobody can answer a search, and the loader is told so; other steps just go
    // on.
    if (!m_dialog) return step == kSearchesFile ? kNobodySees : kNothingStops;
    if (m_isHandling) return kNothingStops;  // an event that came during this load has started another one
    Show(step, text);
    // Handling events can start another load, which comes back into Post. The flag has to be set
    // before that and stay set during the question too.
    m_isHandling = true;
    DlgBoxStep(m_dialog);
    if (m_answer == kStopLoad && !m_stops) m_answer = AskWhatStops();
    m_isHandling = false;
    // A confirmed stop stays in m_answer, so later steps get the same answer without a new
    // question, until End clears it or another button replaces it.
    m_stops = m_answer == kStopLoad || m_answer == kStopItem;
    if (m_stops) {
        DlgSetCtrlValText(m_dialog, kAction, Text(kTexts, 14));
        return m_answer;
    }
    // Other answers are used up by one step. Only a search can follow them, so at other steps they
    // are dropped, though skipping all is still remembered.
    const int32_t answer = std::exchange(m_answer, kNothingStops);
    m_skipsAll |= answer == kSearchNoMore;
    return step == kSearchesFile ? answer : int32_t{kNothingStops};
}

LoadProgress& TheProgress() {
    // The object is never deleted, so its address stays good as the procedure's data, and
    // EndLoadProgress can recognize its own installation by it.
    static auto* const progress = new LoadProgress;
    return *progress;
}
int32_t ShowProgress(void* data, LoadStep step, const LinkIdentity& item, const PathRef& path) {
    return static_cast<LoadProgress*>(data)->Post(step, item, path);
}

}  // namespace

bool InstallProgressProc(ProgressProc procedure, void* data) {
    if (!procedure || gInstalled.procedure) return false;
    gInstalled = {procedure, data};
    return true;
}
void* RemoveProgressProc() {
    if (!gInstalled.procedure) DbgMsg(kDWarn) << "double release on progress proc";
    return std::exchange(gInstalled, {}).data;
}

void StartLoadProgress() {
    // If somebody else's procedure is installed already, the call fails without harm and that one
    // goes on getting the steps.
    if (!IsRTTarget()) InstallProgressProc(ShowProgress, &TheProgress());
}
void EndLoadProgress() {
    // Another procedure's installation isn't ended here; whoever installed it has to remove it.
    if (gInstalled.data != &TheProgress()) return;
    RemoveProgressProc();
    TheProgress().End();
}
int32_t PostLoadProgress(LoadStep step, const LinkIdentity& item, const PathRef& path) {
    if (!gInstalled.procedure || GetSetting("suppressAllProgressProcs")) return kNobodySees;
    return gInstalled.procedure(gInstalled.data, step, item, path);
}

MgErr AskForMissingFile(const LinkIdentity& wanted, uint32_t fileType, PathRef* chosen) {
    const bool isPrivate = GetContextFlags(wanted.GetContext()) & kPrivateContext;
    const bool hasUser = MGApp() && MGApp()->GetAppResFile() && !gDebugSwitches.unattended;
    // Where nobody can or may be asked, the file simply counts as not found.
    if (!hasUser || isPrivate || GetSetting("suppressFileDlgForMissingVIs")) return kErrNotFound;
    FileDialogRequest request;
    request.options |= kOpensArchives;
    request.prompt = Text(14548, 1, wanted.GetDisplayString());
    // The pattern keeps the wanted file's extension: "Sum.vi" gives "*.vi". A name without a dot
    // gets no pattern.
    const size_t dot = wanted.GetName().rfind('.');
    if (fileType == FourCC("QXXC"))
        request.filters = kXControlFilters;
    else if (fileType != 0 && dot != std::string::npos)
        request.pattern = "*" + wanted.GetName().substr(dot);
    const LoadState* const load = LoadState::Outermost();
    const PathRef place = RealPath(wanted).Parent(), beside = load ? RealPath(load->root).Parent() : PathRef();
    // The dialog starts in the folder where the file should be, else beside the file with which
    // the outermost load began, else with no folder given.
    request.start = place.Exists() ? place : beside.Exists() ? beside : PathRef();
    const MgErr err = FileDialogSinglePath(request, chosen);
    // Cancelling stays apart from other failures of the dialog, which all become kErrNotFound.
    return err && err != kErrCancelled ? MgErr{kErrNotFound} : err;
}
bool AsksAgainAfter(MgErr err, const PathRef& chosen) {
    constexpr int32_t kTexts = 14548, kCannotBeUsed = 2, kNeedsItsName = 3;
    // The kind comes from the extension alone. It matters only after kErrNotFound, when a chosen
    // library gets its own explanation; other errors are explained by their meaning.
    const uint32_t kind = FileKindFromType(PathStringTypeFromExtension(chosen.ElementName()));
    std::string why;
    if (err != kErrNotFound)
        why = MeaningOfError(err) + "\n\n";
    else if (IsLibraryFileKind(kind) || kind == kPackedLibraryFile)
        why = Text(kTexts, kNeedsItsName) + "\n\n";
    return TwoButtonAlertStd(why + GetPathMessage(kTexts, kCannotBeUsed, chosen), {}, {}, 1, {});
}
