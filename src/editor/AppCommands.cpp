
/*
 * Carries out what the user chooses in the application's menus, and keeps the names, check marks
 * and availability of the items up to date. The table kCommands ties an item's number to a test
 * and an action. DoAppMenuCommand first deals with items that stand for windows, recent files or
 * documents, and then looks the number up in the table; UpdateAppCommands uses the same tests to
 * enable or disable the items. An action runs only after its test has succeeded, so many actions
 * use the heap and its VI without checking for null.
 */
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "actions/Above.h"
#include "context/ExecBehaviors.h"
#include "context/MenuRoutes.h"
#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "dialogs/FileModes.h"
#include "dialogs/PrintDialogs.h"
#include "editor/DirectoryMenus.h"
#include "editor/Documents.h"
#include "editor/PlugIns.h"
#include "editor/Quit.h"
#include "editor/RecentFiles.h"
#include "editor/StartWindow.h"
#include "editor/WindowList.h"
#include "heapobjs/Above.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "help/ContextHelp.h"
#include "help/HelpDocuments.h"
#include "help/OnlineHelp.h"
#include "menus/MenuItems.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLog.h"
#include "panel/Retrieval.h"
#include "panel/Toolbar.h"
#include "panel/VIPrinting.h"
#include "panel/VIWindows.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "protocols/PanelsByName.h"
#include "server/VIFlagWords.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/LaunchDocuments.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kOpenItem = 634;
// Asks the user for documents, and opens them in the context of the menu's panel.
void Open(ObjectHeap* heap) {
    // The context is settled before the user is asked, and the chosen documents open in it
    // whatever is in front by then.
    const uint64_t context = RouteMenuCommand(GetCommandContext(heap, nullptr), kOpenItem, 0);
    int32_t result;
    // A plug-in that ran and left 0 has dealt with the command. If it couldn't run, or left
    // another number, the file dialog below follows; result is only read after a run that
    // succeeded.
    if (!RunPlugIn(PlugIn::kOpen, &result) && !result) return;
    constexpr int32_t kPrompts = 11501, kOpenPrompt = 22, kExistingAlsoInArchives = 19;
    FileDialogRequest request;
    request.prompt = GetAppIndString(kPrompts, kOpenPrompt);
    request.options = FileDialogFlagsForCode(FileDialogModeCode(kExistingAlsoInArchives));
    request.filters = kDocumentFilters;
    std::vector<PathRef> chosen;
    // Any error, such as the user's cancelling, ends the command without a message.
    if (FileDialog(request, &chosen)) return;
    PostOpenDocuments(chosen, context);
}
// Posts the event of a click on the close box instead of closing the window itself, so the window
// still exists when this returns. CloseAll can therefore go through its whole list.
void CloseWindow(WindHandle window) {
    WEvent close = {};
    close.what = weCloseBox;
    close.window = window;
    PostEventToQueue(close, false);
}
// A running VI may have a window without a close box: then the menu doesn't close it, either.
bool MayClose(WindHandle window) {
    // A window without a panel, or whose panel has no VI, may be closed without further
    // conditions.
    const ObjectHeap* const heap = HeapFromWindow(window);
    const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    return !vi || !vi->Execution().IsRunning() || WGetStyle(window) & kCloseBoxStyle;
}
// Doesn't ask MayClose itself: HasClosableWindow has done so for the same window. CloseAll is
// enabled by any window and has to ask for each one.
void Close(ObjectHeap*) {
    if (const WindHandle window = WActiveDocWind(0)) CloseWindow(window);
}
void CloseAll(ObjectHeap*) {
    QXWindowList list;
    list.Rebuild();
    for (const QXWindowList::Window& entry : list.Windows())
        if (MayClose(entry.window)) CloseWindow(entry.window);
}
void Quit(ObjectHeap*) {
    HandleQuitRequest();
}
constexpr uint32_t kPropertiesItem = 646;
// Works on the selection in the text that the user edits, or on the whole text when nothing is selected.
bool TurnTextItalic(const ObjectHeap* heap) {
    // Without a label being edited the result is false, which lets ShowProperties go on to the
    // dialog.
    Label* const label = EditedLabel(heap);
    TextRecord* const text = label ? label->textRec : nullptr;
    if (!text) return false;
    // The font made here belongs to this function, which disposes of it after the text has taken
    // over the style.
    const int32_t italic = TModifyFont(TGetFont(text), nullptr, 0, kItalic, 0, kChangeStyle);
    TSetFont(text, italic, kAddStyle | kToggleStyle, false);
    TDisposeFont(italic);
    InterpretLabel(label, nullptr, 0);
    return true;
}
// With the setting, the command makes text italic while a label is edited. The dialog then appears
// only when there was no text to change.
void ShowProperties(ObjectHeap* heap) {
    if (!GetSetting("QuickBold") || !TurnTextItalic(heap)) ShowVIPropertiesDialog(HeapGetVI(heap));
}
bool HasProperties(ObjectHeap* heap) {  // whether the VI has properties of its own
    const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    // Without a VI the kind is set to kProbeVI. The first comparison below then fails, which keeps
    // the later ones from using the null pointer.
    const VITypes kind = vi ? vi->GetKind() : kProbeVI;
    return kind != kProbeVI && kind != kClipboardVI && kind != kHierarchyVI && !vi->IsClone() &&
           !(vi->flags7 & vi7ShowsRemoteVI);
}
void ShowAbout(ObjectHeap*) {
    int32_t result;
    if (RunPlugIn(PlugIn::kAbout, &result)) ShowAboutBox();
}
void ShowNotices(ObjectHeap*) {
    constexpr int32_t kNotices = 1202;
    std::string text = GetAppIndString(kNotices, 1);
    // The list has no stored length here: the first empty string from the second on ends it, so a
    // gap would hide all that follows.
    for (int32_t i = 2; !GetAppIndString(kNotices, i).empty(); i++) text += "\n\n" + GetAppIndString(kNotices, i);
    OneButtonAlertStd(text, {}, {});
}

void SetUpPage(ObjectHeap* heap) {
    VIPageSetup(HeapGetVI(heap), HeapGetWindow(heap));
}
void Print(ObjectHeap* heap) {
    PrintWindow(HeapGetVI(heap), heap, 0);
}
void LogNow(ObjectHeap* heap) {
    // Finishing the edit may make the panel go away, so the heap is used again only if its
    // extension still exists.
    const ObjWatcher panel(HeapExtension(heap));
    FinishKeyFocusEdit(heap);  // the record includes what the user has typed
    if (panel) LogForUser(*HeapGetVI(heap));
}
// One item both starts and ends the retrieval, which is why UpdateAppCommands gives it a check
// mark.
void Retrieve(ObjectHeap* heap) {
    VirtualInstrument& vi = *HeapGetVI(heap);
    IsRetrieving(vi) ? EndRetrieval(vi) : StartRetrieval(vi);
}
void Purge(ObjectHeap* heap) {
    PurgeMarkedRecords(*HeapGetVI(heap));
}
void ChangeLog(ObjectHeap* heap) {
    ChangeLogFile(*HeapGetVI(heap));
}
void ClearLog(ObjectHeap* heap) {
    SetLogPath(*HeapGetVI(heap), nullptr);
}
// The other tests of the log commands begin with this one, directly or through HasLogFile. It is
// what allows them to use the heap's VI afterwards.
bool HasIdlePanel(ObjectHeap* heap) {
    return heap && HeapGetVI(heap) && IsStandardLikeVI(HeapGetVI(heap)->GetKind()) &&
           !HeapGetVI(heap)->Execution().IsRunning();
}
bool HasLogFile(ObjectHeap* heap) {
    AutoPath path;
    // GetLogPath returns an error code, so the path is looked at only after it has succeeded.
    return HasIdlePanel(heap) && !GetLogPath(*HeapGetVI(heap), path.Var()) && FIsAPath(path);
}
bool MayRetrieve(ObjectHeap* heap) {
    if (!HasLogFile(heap)) return false;
    const VirtualInstrument& vi = *HeapGetVI(heap);
    const bool callsRunInClones = vi.IsReentrant() && !vi.IsClone();  // other calls write over what the panel shows
    // While records are shown the item has to stay available, because it is also the way to end
    // the retrieval.
    return IsRetrieving(vi) || callsRunInClones || vi.GetExecState() <= kVIIsIdle;
}
bool MayLog(ObjectHeap* heap) {
    return HasIdlePanel(heap) && !IsRetrieving(*HeapGetVI(heap));
}
bool MayPurge(ObjectHeap* heap) {
    return HasIdlePanel(heap) && AnyRecordMarked(*HeapGetVI(heap));
}
// The path can't be taken away while records are being shown from the log.
bool MayClearLog(ObjectHeap* heap) {
    return HasLogFile(heap) && !IsRetrieving(*HeapGetVI(heap));
}

// Items that set what follows each run of the VI: bits of its state.
constexpr uint32_t kPrintItem = 739, kLogItem = 740, kRetrieveItem = 844;
// Any number but kPrintItem gives the bit for logging, so it is to be called with these two items
// only.
constexpr uint64_t CompletionBit(uint32_t item) {
    return item == kPrintItem ? viPrintsAtCompletion : viLogsAtCompletion;
}
bool MayToggleCompletion(ObjectHeap* heap) {
    if (!heap || !HeapGetVI(heap)) return false;
    const VirtualInstrument& vi = *HeapGetVI(heap);
    // Refused while records are retrieved, and for VIs whose buttons setting leaves these items
    // out.
    return IsStandardLikeVI(vi.GetKind()) && !(vi.hiddenButtons & kNoCompletionItems) && !IsRetrieving(vi) &&
           !ExecBehaviorOf(vi).IsRTHostSide();  // a target's programs end there
}
// The item is a template argument because the table holds plain functions that get nothing but the
// heap. The exclusive or flips one bit and writes the others back as they were.
template <uint32_t item>
void ToggleCompletion(ObjectHeap* heap) {
    VirtualInstrument& vi = *HeapGetVI(heap);
    SetVIFlagWord(vi, vi.GetInstrState() ^ CompletionBit(item), VIWord::kInstrState);
}

constexpr uint32_t kUndoItem = 665, kRedoItem = 666, kContextHelpItem = 793, kHelpLockItem = 794, kHelpForVIItem = 799;
// Each panel has its own steps to undo. In a window with subpanels the panel with the focus counts, and it keeps the
// focus.
ObjectHeap* PanelWithFocus(ObjectHeap* heap) {
    while (ObjectHeap* const inner = PanelShownIn(FocusOf(heap))) heap = inner;
    // The loop has gone inward until the focus holds no further panel. Without subpanels this is
    // the heap that was given.
    return heap;
}
template <UndoMode mode>
void TakeBack(ObjectHeap* heap) {
    ObjectHeap* const panel = PanelWithFocus(heap);
    UndoRedo(HeapGetVI(panel), mode);
    // The step taken back may have done away with the panel, so it is checked before it is asked
    // for its host. The host is the object in the outer panel that shows this one; giving it the
    // focus keeps the next Undo on the same panel. A panel without a host needs nothing.
    BasicObject* const host = IsValidObjHeap(panel) ? HeapGetHost(panel) : nullptr;
    if (host) SetKeyFocus(host->heap, host, 0, nullptr);
}
template <UndoMode mode>
bool CanTakeBack(ObjectHeap* heap) {
    std::string name;
    const VirtualInstrument* const vi = heap ? HeapGetVI(PanelWithFocus(heap)) : nullptr;
    // Only whether there is a step counts here; NameItems asks for its name again.
    return vi && (mode == kUndo ? GetUndoItemName(vi, &name) : GetRedoItemName(vi, &name));
}

void ToggleContextHelp(ObjectHeap*) {
    // The setting blocks hiding the window as well as showing it.
    if (!GetSetting("DisableContextHelp")) ShowContextHelp(!IsContextHelpShown());
}
void ToggleHelpLock(ObjectHeap*) {
    LockContextHelp(!IsContextHelpLocked());
}
bool IsHelpShown(ObjectHeap*) {
    return IsContextHelpShown();
}
void OpenHelpForVI(ObjectHeap* heap) {
    OnlineHelp help;
    // Looked up a second time, since the test HasHelpForVI keeps nothing of what it found.
    if (FindOnlineHelp(*HeapGetVI(heap), &help)) ErrDialog(OpenOnlineHelp(help));
}
void ConnectToPanel(ObjectHeap*) {
    FPShowConnectionDialog();
}
void OpenContents(ObjectHeap*) {
    if (OpenHelpTopic(kMainHelp, nullptr)) WBeep();
}
bool HasContents(ObjectHeap*) {
    return HelpDocumentExists(kMainHelp);
}
bool HasHelpForVI(ObjectHeap* heap) {
    OnlineHelp help;
    return heap && HeapGetVI(heap) && FindOnlineHelp(*HeapGetVI(heap), &help);
}

bool Always(ObjectHeap*) {
    return true;
}
bool HasWindow(ObjectHeap*) {
    return WActiveDocWind(0);
}
bool HasClosableWindow(ObjectHeap*) {
    const WindHandle window = WActiveDocWind(0);
    return window && MayClose(window);
}
bool HasVI(ObjectHeap* heap) {
    return heap && HeapGetVI(heap);
}
bool HasPanel(ObjectHeap* heap) {  // one that can be printed
    return HasVI(heap) && HeapGetVI(heap)->GetKind() != kProbeVI && HeapGetVI(heap)->GetKind() != kClipboardVI;
}
bool IsApplication(ObjectHeap*) {
    return MGApp()->IsTopLevel();
}

// A new command needs a row here, and its test has to cope with a null heap, because it is also
// called when no window is there. Each number may stand only once: DoAppMenuCommand stops at the
// first match.
constexpr struct {
    uint32_t number;
    bool (*isEnabled)(ObjectHeap* heap);
    void (*carryOut)(ObjectHeap* heap);
} kCommands[] = {
    {kOpenItem, Always, Open},
    {635, HasClosableWindow, Close},
    {636, HasWindow, CloseAll},
    {649, IsApplication, Quit},
    {kPropertiesItem, HasProperties, ShowProperties},
    {643, HasPanel, SetUpPage},
    {645, HasPanel, Print},
    {kPrintItem, MayToggleCompletion, ToggleCompletion<kPrintItem>},
    {kLogItem, MayToggleCompletion, ToggleCompletion<kLogItem>},
    {843, MayLog, LogNow},
    {kRetrieveItem, MayRetrieve, Retrieve},
    {845, MayPurge, Purge},
    {846, HasIdlePanel, ChangeLog},
    {847, MayClearLog, ClearLog},
    {751, Always, ConnectToPanel},
    {kContextHelpItem, Always, ToggleContextHelp},
    {kHelpLockItem, IsHelpShown, ToggleHelpLock},
    {795, HasContents, OpenContents},
    {kHelpForVIItem, HasHelpForVI, OpenHelpForVI},
    {805, Always, ShowNotices},
    {806, Always, ShowAbout},
    {kUndoItem, CanTakeBack<kUndo>, TakeBack<kUndo>},
    {kRedoItem, CanTakeBack<kRedo>, TakeBack<kRedo>},
};

}  // namespace

int32_t DoAppMenuCommand(int32_t menuID, int32_t position, uint32_t number, ObjectHeap* heap) {
    // An item of this menu that isn't a window goes on to the code below, like any other command.
    if (menuID == kWindowsMenu && ActivateWindowOfMenu(position)) return 1;
    const uint64_t context = RouteMenuCommand(GetCommandContext(heap, nullptr), 0, menuID);
    if (menuID == kRecentFilesMenu || menuID == kRecentProjectsMenu) {
        const RecentFiles which = menuID == kRecentFilesMenu ? kRecentFiles : kRecentProjects;
        // Positions count from 1 and the list from 0: the third item opens entry 2.
        OpenRecentFile(which, uint32_t(position) - 1, context);  // tells the user when it fails
        return 1;
    }
    // Only an item without a number of its own can stand for a document; numbered ones are left to
    // the table.
    const PathRef document = menuID && !number ? MenuItemPath(MenuMgrGetMenu(menuID), position) : PathRef();
    if (document.IsAPath()) {
        RememberMenuLaunchVI(heap);
        MgErr err = HelpOpenDocument(document, "", context);  // the help menu has pages and books, too
        // Only a document that the help can't handle is opened as an ordinary one. Any other error
        // is shown to the user, and the choice still counts as handled.
        if (err == kErrNotSupported) err = PostOpenDocument(document, 0, context);
        if (err) ErrDialog(err, &document);
        return 1;
    }
    for (const auto& command : kCommands) {
        if (command.number != number) continue;
        // The test is made again, as things may have changed since the menus were updated. A
        // command that isn't possible now does nothing but still counts as the application's.
        if (command.isEnabled(heap)) command.carryOut(heap);
        return 1;
    }
    return 0;
}

// The names of some items tell whose properties and whose help they mean, and what will be undone or done again.
static void NameItems(ObjectHeap* heap, BaseMenu* bar) {
    constexpr int32_t kThisVI = 12002, kProperties = 323, kOfVI = 1, kOfControl = 2, kOfGlobal = 3;
    const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    BaseMenu* ofProperties = nullptr;
    // Position 0 means that there is no VI or that the bar lacks the item.
    if (const int32_t position = vi ? MenuFindItemByID(bar, kPropertiesItem, true, &ofProperties) : 0) {
        const VITypes kind = vi->GetKind();
        const int32_t name = kind == kGlobalVI ? kOfGlobal : kind == kControlVI ? kOfControl : kOfVI;
        MenuGetItem(ofProperties, position)->SetName(AsPStr(GetAppIndString(kProperties, name)));
    }
    for (const uint32_t number : {kUndoItem, kRedoItem, kHelpForVIItem}) {
        BaseMenu* menu = nullptr;
        const int32_t position = MenuFindItemByID(bar, number, true, &menu);
        if (!position) continue;
        // Pascal strings: a byte for the length and up to 255 characters.
        uint8_t text[256], plain[256];
        // Begins with the item's original text each time. Adding to the present name would pile up
        // the steps: "Undo Move" would become "Undo Move Move".
        GetAppMenuItemName(int32_t(number), text);
        ParseAppMenuItemText(text, plain, nullptr);
        std::string name = PStrToStdString(plain), step;
        // A name with the placeholder gets the window title of a hierarchy VI, or else a fixed
        // text. One without it gets a space and the step of the panel with the focus, if there is
        // a step.
        if (const size_t place = name.find("%p"); place != name.npos)
            name.replace(place, 2,
                         vi && vi->GetKind() == kHierarchyVI ? BuildVIWindowTitle(*vi) : GetAppIndString(kThisVI, 1));
        else if (const VirtualInstrument* const own = vi ? HeapGetVI(PanelWithFocus(heap)) : nullptr;
                 own && (number == kUndoItem ? GetUndoItemName(own, &step) : GetRedoItemName(own, &step)))
            name += ' ' + step;
        MenuGetItem(menu, position)->SetName(AsPStr(name));
    }
}

void UpdateAppCommands(ObjectHeap* heap, BaseMenu* bar) {
    // Bars differ in their items; a number that this bar lacks gives position 0 and is passed
    // over.
    const auto enable = [bar](uint32_t number, bool isOn) {
        BaseMenu* menu = nullptr;
        const int32_t position = MenuFindItemByID(bar, number, true, &menu);
        if (position) isOn ? MenuEnableItem(menu, position) : MenuDisableItem(menu, position);
    };
    for (const auto& command : kCommands) enable(command.number, command.isEnabled(heap));
    NameItems(heap, bar);
    const auto check = [bar](uint32_t number, bool isOn) {
        BaseMenu* menu = nullptr;
        const int32_t position = MenuFindItemByID(bar, number, true, &menu);
        if (position) MenuGetItem(menu, position)->SetChecked(isOn);
    };
    check(kContextHelpItem, IsContextHelpShown());
    check(kHelpLockItem, IsContextHelpLocked());
    check(kRetrieveItem, HasVI(heap) && IsRetrieving(*HeapGetVI(heap)));
    // Reads the same bits that ToggleCompletion flips, so the marks follow the VI's state. Without
    // a VI both marks are taken away.
    for (const uint32_t number : {kPrintItem, kLogItem})
        check(number, HasVI(heap) && HeapGetVI(heap)->GetInstrState() & CompletionBit(number));
    RebuildWindowsMenu();
}
