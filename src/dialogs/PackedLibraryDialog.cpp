/*
 * Lets the user pick from the files that a packed library exports. The exported names and paths
 * are read first, and both ways of asking work from them. If the installation has a VI for this
 * dialog, it is called; if that call fails for a reason other than cancelling, a built-in list
 * dialog asks instead. Either way the answer becomes full paths plus a flag that tells whether the
 * user stays inside the library.
 */
#include "dialogs/PackedLibraryDialog.h"

#include <climits>

#include "archives/PseudoPaths.h"
#include "archives/QXLibp.h"
#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "dialogs/DialogLists.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "vi/VICallParams.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

// Two parallel arrays: the name and the path at one index belong to the same file, and the list
// dialog relies on this.
struct ExportedFiles {
    QXLocalArray names{MakeArrayTD(1, GetStringTDR())};
    QXLocalArray paths{MakeArrayTD(1, GetPathTDR())};  // within the library, whose own path is first, and empty
    MgErr Read(const PathRef& library) {
        return QXLibpGetExportedFileList(AutoPath(library), static_cast<LStrArrayHandle*>(names.data),
                                         static_cast<PathListHandle*>(paths.data), 0);
    }
};

// Relative paths are appended to a copy of the library's path, others are taken as they are. The
// order of the list is kept, so indexes still fit the names.
std::vector<PathRef> PathsIn(const PathRef& library, const QXDataPtr& list) {
    std::vector<PathRef> paths;
    for (int32_t i = 0; i < int32_t(list.ArrayElementCount()); i++) {
        const PathRef path(*static_cast<const Path*>(list.Element(i).data));
        paths.push_back(path.IsOfRootKind(PathRef::kRelative) ? PathRef(library).Append(path) : path);
    }
    return paths;
}

// Finds the VI for this dialog, if the installation has one.
PathRef FindProgram() {
    const PathRef path =
        ResolvePseudoPath(CreatePseudoPath(kPseudoResource, "qxlibp", "dialog", "qxlibp_FD_Main.vi"), 0);
    // An empty path stands for "no such VI"; the caller tests its depth.
    return path.Depth() && FExistsUseContainer(AutoPath(path), nullptr, 0) == 1 ? path : PathRef();
}
// Writes *chosen and *staysInside after a call that succeeded and wasn't cancelled, so after a
// failure the caller can go on to the other dialog with both untouched.
MgErr AskByVI(const PathRef& program, const PathRef& library, const FileDialogRequest& request,
              const ExportedFiles& files, std::vector<PathRef>* chosen, bool* staysInside) {
    uint8_t isCancelled = 0, isInside = 0;
    const auto options = int32_t(request.options);
    QXLocalValue prompt(GetStringTDR()), pattern(GetStringTDR());
    QXLocalArray selected(MakeArrayTD(1, GetPathTDR()));
    // Needs a name of its own, because the parameters hold its address until the call is over.
    const AutoPath path(library);
    if (const MgErr err = prompt.SetString(request.prompt)) return err;
    VICallParams params;
    params.Input("DNL_file name list", files.names.type, files.names.data)
        .Input("DNL_file path list", files.paths.type, files.paths.data)
        .Input("DNL_fdOptions", GetInt32TDR(), &options)
        .Input("DNL_qxlibp path", GetPathTDR(), &path)
        .Input("DNL_prompt", GetStringTDR(), prompt.data)
        .Input("DNL_pattern", GetStringTDR(), pattern.data)
        .Output("DNL_selected items", selected.type, selected.data)
        .Output("DNL_in qxlibp?", GetBooleanTDR(), &isInside)
        .Output("DNL_user cancel?", GetBooleanTDR(), &isCancelled);
    if (const MgErr err = CallVIByPath(AutoPath(program), kCallAsDialog | kCallIsModal, params)) return err;
    if (isCancelled) return kErrCancelled;
    *staysInside = isInside;
    *chosen = PathsIn(library, selected);
    // Nothing chosen inside the library counts as cancelling. Outside it is a valid answer: the
    // user leaves without a place to begin.
    return isInside && chosen->empty() ? kErrCancelled : MgErr{kErrNone};
}

enum Item : int32_t { kFiles = 1, kOK, kCancel, kElsewhere };
// What Handle passes to DlgQuit and Ask gets back from DlgBoxLoop.
enum Answer : uint32_t { kCancelled, kChosen, kLeaves };

int32_t Handle(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    int32_t row = 0;
    if (event->what == weDlgCancel || item == kCancel) DlgQuit(dialog, kCancelled);
    if (item == kElsewhere) DlgQuit(dialog, kLeaves);
    // A double click on a row works like selecting it and pressing OK.
    const bool isOpened = event->what == weDlgDoit && ItemEventOf(*event).item == kFiles &&
                          DlgGetDoubleClickListItem(dialog, kFiles, &row);
    // With no row selected, OK does nothing and the dialog stays open.
    if ((item == kOK || isOpened) && DlgGetNumSelectedListItems(dialog, kFiles)) DlgQuit(dialog, kChosen);
    return 0;
}

MgErr Ask(const PathRef& library, const FileDialogRequest& request, const ExportedFiles& files,
          std::vector<PathRef>* chosen, bool* staysInside) {
    constexpr uint32_t kDialog = 9770;
    ObjectHeap* const dialog = LoadEngineDialog(kDialog, Handle, nullptr);
    if (!dialog) return kErrNoMemory;
    std::vector<DialogRow> rows;
    // One row for each name, in order, so that row numbers can serve as indexes into the paths
    // later.
    for (int32_t i = 0; i < int32_t(files.names.ArrayElementCount()); i++) {
        rows.emplace_back();
        files.names.Element(i).GetString(&rows.back().text);
    }
    SetDialogRows(dialog, kFiles, rows);
    SetDialogListIsSingle(dialog, kFiles, request.options & kChoosesOne);
    const std::string title = request.prompt.empty() ? library.ElementName() : request.prompt;
    DlgSetTitleStd(dialog, title);
    DlgSetSelectedListItem(dialog, kFiles, 0, true);
    SetReturnButton(dialog, kOK);
    DlgSetKbdFocus(dialog, kFiles, 0, INT_MAX);
    // The selection is read from the dialog's list, so the unload has to wait until after the loop
    // below.
    const uint32_t answer = DlgBoxLoop(dialog);
    const std::vector<PathRef> paths = PathsIn(library, files.paths);
    chosen->clear();
    // Each call looks for the next selected row after the given one, and a negative result ends
    // the loop. With rows 1 and 3 selected, row goes from -1 to 1, then 3, then below 0. A row
    // without a path is skipped.
    for (int32_t row = -1; answer == kChosen && (row = DlgGetSelectedMultiListItem(dialog, kFiles, row)) >= 0;)
        if (size_t(row) < paths.size()) chosen->push_back(paths[size_t(row)]);
    DlgUnload(dialog);
    *staysInside = answer != kLeaves;
    // Leaving the library succeeds with an empty result, while kChosen without a usable path
    // counts as cancelled.
    return answer == kLeaves || !chosen->empty() ? MgErr{kErrNone} : kErrCancelled;
}

}  // namespace

MgErr ChooseInPackedLibrary(const PathRef& library, const FileDialogRequest& request, std::vector<PathRef>* chosen,
                            bool* staysInside) {
    return TryMgErr([&] {
        ExportedFiles files;
        *staysInside = true;
        // The user learns of the failure here, so the caller gets kErrCancelled and not the error
        // itself.
        if (files.Read(library)) {
            PathMessageAlertStd(11500, 43, library, true, {}, {}, 1);
            return MgErr{kErrCancelled};
        }
        if (const PathRef program = FindProgram(); program.Depth()) {
            const MgErr err = AskByVI(program, library, request, files, chosen, staysInside);
            // Cancelling is an answer too; going on to the second dialog would ask the user twice.
            if (!err || err == kErrCancelled) return err;
            DbgMsg(kDWarn) << program << " can't be called: " << err;
        }
        return Ask(library, request, files, chosen, staysInside);
    });
}
