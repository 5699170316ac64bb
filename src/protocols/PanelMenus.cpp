// What the user may do with a panel that others view, that runs elsewhere, or that is debugged. These items stand below
// the shortcut menus of the panel's objects, or alone when the user can't operate the panel.
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "menus/MenuItems.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "panel/Above.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelNews.h"
#include "protocols/PanelNotices.h"
#include "protocols/RemoteDebugging.h"
#include "protocols/ViewedPanels.h"
#include "vi/Above.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

namespace {

// ClientMenu finds its items by these IDs, and RemoteItemChosen gets one of them back for a chosen
// item. They have to match the items in the menus below, or a choice would run the wrong command
// or none.
enum Command : int32_t {
    kLockOrTake = 1035,
    kYield = 1036,
    kShowAlert = 1037,
    kRequestControl = 1039,
    kReleaseControl = 1040,
    kShowTime = 1041,
    kClosePanel = 1042,
    kEndDebugging = 1192,
};
enum MenuID : int32_t { kServerMenu = 200, kClientMenu = 201, kDebugMenu = 237 };

VirtualInstrument* VIOf(ObjectHeap* panel) {
    return HeapGetVI(HeapGetTop(panel));
}

// Sets the four items on or off at every showing, since the menu may still have the states that
// another panel gave it. A panel whose top heap has a host can't be closed from here.
BaseMenu* ClientMenu(ObjectHeap* panel, const RemoteFPObserver& viewer) {
    BaseMenu* const menu = MenuMgrGetMenu(kClientMenu);
    const auto enable = [menu](int32_t command, bool on) {
        (on ? MenuEnableItem : MenuDisableItem)(menu, MenuFindItem(menu, command));
    };
    if (!menu) return nullptr;
    enable(kRequestControl, viewer.GetState() == kViews);
    enable(kReleaseControl, viewer.HasControl());
    enable(kShowTime, viewer.GetState() == kControls);
    enable(kClosePanel, !HeapGetHost(HeapGetTop(panel)));
    return menu;
}
// Looks the viewer up again, and checks its state again for a request, since both can have changed
// while the menu was open.
void FPClientPopupSelected(ObjectHeap* panel, int32_t command) {
    VirtualInstrument* const vi = VIOf(panel);
    RemoteFPObserver* const viewer = vi ? FindViewerHere(*vi) : nullptr;
    if (!viewer) return;
    switch (command) {
        case kShowAlert:
            ShowPanelAlert(*vi, true);
            break;
        case kRequestControl:
            if (viewer->GetState() == kViews) FPClientRequestControl(*viewer);
            break;
        case kReleaseControl:
            FPClientReleasePanelControl(*viewer, *vi);
            break;
        case kShowTime:
            ShowControlTimeLeft(*vi);
            break;
        case kClosePanel:  // as soon as this click is over: the panel stays open until then
            PostEventToQueue({weCloseBox, 0, HeapGetWindow(HeapGetTop(panel)), 0, 0, {}}, false);
            break;
        default:
            DbgMsg(kDWarnInternal) << "FPClientPopupSelected: Menu commandID " << command << " not recognized !!!";
            break;
    }
}
}  // namespace

// Debugging goes before viewing, and viewing before being viewed, so a VI that fits several cases
// gets one menu. Without a VI, or when the setting hides the menu, item keeps its old value, so
// the caller has to test the result first.
BaseMenu* RemoteMenuOf(ObjectHeap* panel, int32_t* item) {
    constexpr int32_t kServerItem = 499, kClientItem = 500, kDebugItem = 1193;
    const VirtualInstrument* const vi = VIOf(panel);
    if (!vi) return nullptr;
    if (vi->flags3 & vi3IsDebuggedElsewhere || GetDebugConnectionOfVI(*vi)) {
        *item = kDebugItem;
        return MenuMgrGetMenu(kDebugMenu);
    }
    // The menu for debugging was chosen above, so this setting doesn't hide it.
    if (GetSetting("hideRemotePopupMenus") && vi->flags7 & vi7ShowsRemoteVI) return nullptr;
    if (const RemoteFPObserver* const viewer = FindViewerHere(*vi)) {
        *item = kClientItem;
        return ClientMenu(panel, *viewer);
    }
    *item = kServerItem;
    return VIHasRemoteClients(vi) ? FPServerPanelMenu(panel) : nullptr;
}
// False means that the command is none of these and is still to be dealt with. True doesn't
// promise an effect: a request for control, for example, does nothing unless the viewer is in
// state kViews.
bool RemoteItemChosen(ObjectHeap* panel, int32_t item) {
    switch (item) {
        case kEndDebugging:
            PopupSelected(panel, item);
            return true;
        case kShowAlert:
            ShowPanelAlert(*VIOf(panel), true);
            return true;
        case kLockOrTake:
        case kYield:
            FPServerPanelPopupSelected(panel, item);
            return true;
        case kRequestControl:
        case kReleaseControl:
        case kShowTime:
        case kClosePanel:
            FPClientPopupSelected(panel, item);
            return true;
        default:
            return false;
    }
}
// True means that the click is used up, even if there was no menu or nothing was chosen. False
// leaves it to the caller: the panel is operated here, and the click didn't hit its status.
bool ClickOnViewedPanel(ObjectHeap* heap, Point where) {
    VirtualInstrument* const vi = VIOf(heap);
    if (HidePanelNotice(vi, where)) return true;
    if (!IsControlledElsewhere(vi) && !IsOnPanelStatus(heap, where)) return false;
    const RemoteFPObserver* const viewer = FindViewerHere(*vi);
    BaseMenu* const menu = viewer ? ClientMenu(heap, *viewer) : FPServerPanelMenu(heap);
    // The panel may go away while the menu is open, so kept is asked afterwards, before a command
    // touches heap.
    const KeptHeap kept(heap);
    int32_t menuID = 0, item = 0;
    {
        const WSetupScope port(HeapGetWindow(heap));
        if (!menu || !MenuPopUp(menu, where, &menuID, &item)) return true;
    }
    // The popup yields a position in the menu, while commands go by the item's ID.
    const auto command = int32_t(MenuGetItem(menu, item)->GetItemID());
    if (kept.Get()) RemoteItemChosen(heap, command);
    return true;
}
