/*
 * Runs a modal dialog about a control's picture. ShowExportImageDialog keeps an Export object on
 * its stack, lets it set the items to their first state, attaches it to the dialog and runs the
 * loop. HandleEvent finds the object again through the dialog's data and passes it the user's
 * choices. The object stores none of them: Do reads them back from the items when the button for
 * exporting is pressed, and the dialog closes once Do answers true or the user cancels.
 */
#include "dialogs/ExportImageDialog.h"

#include "controls/ObjectImages.h"
#include "dialogs/Alerts.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "heapobjs/ObjWatcher.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

// Item 3 has no name, but it lies between kBitmap and kLastFormat, so HandleEvent takes it as a
// format too.
enum Item : int32_t { kBitmap = 1, kDrawing, kLastFormat = 4, kClipboard, kFile, kPath, kHideGrid, kExport, kCancel };
enum Text : int32_t { kNoName = 2, kNotSaved = 4, kNotCopied = 5 };

class Export {
public:
    Export(ObjectHeap* dialog, BasicObject* control) : m_dialog(dialog), m_control(control), m_lives(control) {}
    void Begin() const {
        ChooseFormat(kBitmap);
        ChooseDestination(kClipboard);
        if (ObjClassId(m_control) != kGraphClass) DlgHideControl(m_dialog, kHideGrid);
        SetReturnButton(m_dialog, kExport);
    }
    // Choosing a drawing also moves the destination to the file. Going back to another format
    // enables the clipboard again, but the file stays chosen.
    void ChooseFormat(int32_t item) const {
        DlgSetRadioGroup(m_dialog, kBitmap, kLastFormat, item);
        DlgGrayControl(m_dialog, kClipboard, item == kDrawing ? 2 : 0);  // no program takes drawings from the clipboard
        if (item == kDrawing) ChooseDestination(kFile);
    }
    void ChooseDestination(int32_t item) const {
        constexpr int32_t kButtonTexts = 32111;
        DlgSetRadioGroup(m_dialog, kClipboard, kFile, item);
        DlgGrayControl(m_dialog, kPath, item == kFile ? 0 : 2);
        const std::string text = GetAppIndString(kButtonTexts, item == kFile ? 2 : 1);
        DlgSetBoolTextStd(m_dialog, kExport, text);
    }
    bool Do() const {  // false: the dialog stays open
        // The control is gone, so there is nothing left to export and the dialog may close.
        if (!m_lives) return true;
        ObjectExport request;
        request.isDrawing = IsOn(kDrawing);
        request.isForClipboard = IsOn(kClipboard);
        request.hidesGrid = IsOn(kHideGrid);
        if (!request.isForClipboard && !FindPath(&request)) return false;
        // Asked again, because FindPath may have run the file dialog, and the control can go
        // during that time too.
        if (!m_lives) return true;
        const MgErr err = ExportObject(m_control, request);
        // Cancelling needs no message, but like other errors it keeps the dialog open.
        if (err && err != kErrCancelled) Tell(request.isForClipboard ? kNotCopied : kNotSaved);
        return !err;
    }

private:
    static void Tell(Text text) {
        constexpr int32_t kTexts = 33000;
        OneButtonAlertStd(GetAppIndString(kTexts, text), {}, {});
    }
    bool IsOn(int32_t item) const {
        uint8_t on = false;
        DlgGetCtrlVal(m_dialog, item, kBooleanValue, &on);
        return on;
    }
    // Takes the path typed in the dialog, or runs the file dialog when the item holds no path or
    // one without elements. False when that dialog gave no path or the name is empty.
    bool FindPath(ObjectExport* request) const {
        AutoPath typed;
        DlgGetCtrlVal(m_dialog, kPath, kPathValue, typed.Var());
        request->path = PathRef(typed);
        if (!request->path.IsAPath() || !request->path.Depth()) {
            FileDialogRequest file;
            file.options = kChoosesFiles | kChangesFolder | kMakesFolders | kForSaving | kChoosesOne;
            file.pattern = request->isDrawing ? "*.eps" : "*.bmp";
            if (FileDialogSinglePath(file, &request->path)) return false;
            request->mayReplace = request->HasUsualExtension();  // the file dialog has asked already
            const AutoPath chosen(request->path);
            // Shown in the dialog, so that another try after a failed export starts from this
            // path.
            DlgSetCtrlVal(m_dialog, kPath, kPathValue, &chosen);
        }
        if (request->path.Depth() && !request->path.ElementName().empty()) return true;
        Tell(kNoName);
        return false;
    }

    ObjectHeap* const m_dialog;
    BasicObject* const m_control;
    const ObjWatcher m_lives;  // programs may close the control's panel meanwhile
};

int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    const auto* const request = static_cast<const Export*>(DlgGetData(dialog));
    if (item == kCancel || event->what == weDlgCancel) {
        DlgQuit(dialog, 0);
    } else if (!request) {
        // The dialog is loaded with null data and gets its object after Begin, so earlier events
        // have nothing to act on.
        return 0;
    } else if (item >= kBitmap && item <= kLastFormat) {
        request->ChooseFormat(item);
    } else if (item == kClipboard || item == kFile) {
        request->ChooseDestination(item);
    } else if (item == kExport && request->Do()) {
        DlgQuit(dialog, 1);
    }
    return 0;
}

}  // namespace

void ShowExportImageDialog(BasicObject* control) {
    ObjectHeap* const dialog = LoadEngineDialog(9700, HandleEvent, nullptr);
    if (!dialog) return;
    // The dialog keeps a bare pointer to this object, so it must be unloaded before this scope
    // ends.
    Export request(dialog, control);
    request.Begin();
    DlgSetData(dialog, &request);
    DlgBoxLoop(dialog);
    DlgUnload(dialog);
}
