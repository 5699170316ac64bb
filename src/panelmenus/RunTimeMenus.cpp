// The menus of VIs: the bar that a VI shows while it runs, and the user's choices in it. MenuTreeLock guards both; it
// isn't held while programs or the user are waited for.
#include "panelmenus/RunTimeMenus.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <vector>

#include "execsys/UIThreadCall.h"
#include "heapobjs/OHExtension.h"
#include "linker/Above.h"
#include "menus/BaseMenu.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "panel/WindowAreas.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/WindowMenus.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Occurrences.h"
#include "saveload/VIFileInfo.h"
#include "vi/Above.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

namespace {

// Bits of VirtualInstrument::savedFlagsWord. The upper half isn't saved.
enum MenuFlags : uint32_t {
    kMenuKind = 0x3,
    kNeverResumes = 0x4,
    kReadsMenus = 0x8,  // the program asks for choices, also in the application's menus
    kSavedMenuFlags = 0xFFFF,
    kTrackingBlocked = 0x10000,
    kResumesWhenAsked = 0x20000,
    kBlockedAtStart = 0x40000,  // blocked since the start of the run, not by the program
};
enum MenuKind : uint32_t { kDefaultMenu = 0, kSmallestMenu = 1, kMenuOfFile = 2 };

struct Selection {
    std::string tag, path;
};
struct VIMenus {
    MenuLink bar;
    bool isLoaded = false;     // true even if no menu was found
    bool isOfLastRun = false;  // the bar still has the changes of the last run
    PathRef file;              // menu file that a program has set
    ProgramMenu given;         // sent by the machine that has the program: its runs begin with it, not with the file
    std::deque<Selection> selections;
    std::deque<MagicCookie> waiting;
    uint32_t ref = 0;
};
using MenusOfVIs = std::unordered_map<const VirtualInstrument*, VIMenus>;
MenusOfVIs& All() {
    static auto& all = *new MenusOfVIs;
    return all;
}
VIMenus* Find(const VirtualInstrument* vi) {
    const auto found = All().find(vi);
    return found == All().end() ? nullptr : &found->second;
}

// Prepares blocking for a run. If the program reads choices, the menus stay blocked until it asks for the first time.
// The smallest bar has only items of the application, which need no program. For a panel of another machine, that
// machine tells when they are blocked.
void AllowTracking(VirtualInstrument* vi) {
    vi->savedFlagsWord &= kSavedMenuFlags;
    const uint32_t flags = vi->savedFlagsWord;
    const bool isElsewhere{vi->flags7 & vi7ShowsRemoteVI};
    const bool reads = ((flags & kMenuKind) == kMenuOfFile || flags & kReadsMenus) && !(flags & kNeverResumes);
    if (reads && !isElsewhere) vi->savedFlagsWord |= kTrackingBlocked | kResumesWhenAsked | kBlockedAtStart;
}

PathRef MenuFileOf(VirtualInstrument* vi) {
    for (const VirtualInstrument* const one : {vi, vi->GetMasterVI()})  // a clone uses the menu of its master
        if (const VIMenus* const menus = Find(one); menus && menus->file.IsAPath()) return menus->file;
    const PathRef own(vi->Identity().GetPath());
    Path path = FNotAPath(nullptr);
    if (ReadVIMenuPath(AutoPath(own), &path)) DbgMsg(kDPrintf) << "No menu path can be read.";
    PathRef file(path);
    FDestroyPath(&path);
    if (!file.IsAPath() || FIsAbsPath(AutoPath(file))) return file;
    return own.Parent().Append(file);
}
// The first item, which is the bar, gets the menu's name.
MgErr LoadMenu(VirtualInstrument* vi, uint32_t kind, ProgramMenu* items) {
    constexpr int32_t kSmallest = 101;
    if (kind == kSmallestMenu) return LoadRTMenuDataFromResource(MGApp()->GetAppResFile(), kSmallest, items);
    const PathRef file = MenuFileOf(vi);
    if (!file.IsAPath()) return kErrBadArg;
    if (const MgErr err = LoadRTMenuData(file, items)) return err;
    const std::string& name = file.ElementName();
    if (!items->empty()) items->front().name = name.substr(0, name.rfind('.'));
    return kErrNone;
}

void RedrawBar(ObjectHeap* heap) {
    const WindHandle window = heap ? HeapGetWindow(heap) : nullptr;
    Rect r;
    if (window && GetMenuBarRect(heap, &r)) WInvalRect(window, &r);
}

void UseMenu(VirtualInstrument* vi, MenuKind kind, const PathRef& file) {
    const MenuTreeLock lock;
    VIMenus& menus = All()[vi];
    DisposeRunTimeMenu(menus.bar);
    menus.isLoaded = false;
    menus.file = file;
    menus.given.clear();
    // Menus that the program has closed while it waits for a choice stay closed.
    const uint32_t kept = menus.waiting.empty() ? kSavedMenuFlags : kSavedMenuFlags | kTrackingBlocked;
    vi->savedFlagsWord = (vi->savedFlagsWord & kept & ~uint32_t{kMenuKind}) | kind;
    RedrawBar(vi->GetFPHeap());
}

class BarRef final : public MenuRef {
public:
    explicit BarRef(VirtualInstrument* vi) : m_vi(vi) {}

    VirtualInstrument* GetVI() const override { return m_vi; }
    BaseMenu* GetMenu(bool toChange) override {
        VIMenus* const menus = Find(m_vi);
        if (!menus) return nullptr;
        if (toChange) GetVIRunTimeMenu(m_vi);
        if (!menus->bar && toChange) menus->bar = CopyMenuAsRunTimeMenu(MenuMgrGetMenu(kDefaultMenuBar));
        return menus->bar ? menus->bar.Get() : MenuMgrGetMenu(kDefaultMenuBar);
    }
    void Redraw() override { RedrawBar(m_vi->GetFPHeap()); }
    bool MayChange(const BaseMenu* submenu) const override { return IsRunTimeMenu(submenu); }
    bool IsAppItem(const std::string& tag) const override { return IsRTMAppItemTag(tag); }
    MgErr Insert(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t* behind) override {
        return InsertRTMItem(menu, tags, item, *behind);
    }
    void Delete(BaseMenu* menu, int32_t position) override {
        const BaseMenuItem* const item = menu->At(position);
        if (!item) return;
        if (item->GetGroupOffset() > 0) return void(MenuDeleteGroup(menu, position));
        BaseMenu* const submenu = item->GetSubMenu();
        MenuDeleteItem(menu, position);
        DisposeRunTimeMenu(submenu);
    }
    MgErr MakeSubMenu(BaseMenu* menu, int32_t position, BaseMenu** submenu) override {
        uint8_t name[256];
        MenuGetItemText(menu, position, name);
        if (MgErr err = NewRunTimeMenu(PStrToStdString(name), false, submenu)) return err;
        MenuSetItemSubMenu(menu, position, *submenu);
        return kErrNone;
    }

private:
    VirtualInstrument* const m_vi;  // the VI releases the reference before it is disposed of
};

// Wakes all that wait for a choice.
void WakeWaiting(VIMenus* menus) {
    while (!menus->waiting.empty()) {
        Occur(menus->waiting.front());
        menus->waiting.pop_front();
    }
}

// Redraws the bar when a VI starts or stops, since its own bar shows only while it runs. A new run forgets the last
// one's choices. A VI that is called runs from the start of its callers to their end: it is reserved meanwhile.
class RunNews final : public INotificationEventHandler {
public:
    void HandleEvent(const NotificationEvent& event) override {
        const auto& change = static_cast<const VINotificationEvent&>(event);
        constexpr uint32_t kRunStates = 0xE;
        const uint32_t now = change.numbers[event.kind == kVIExecStateIsChanged];
        const bool ran = event.kind == kVIExecStateClearReserved || change.numbers[0] & kRunStates;
        const bool runs = event.kind == kVIExecStateReserved || now & kRunStates;
        if (ran == runs) return;
        const MenuTreeLock lock;
        VIMenus* const menus = Find(event.vi);
        if (menus || event.vi->savedFlagsWord & kMenuKind)
            PostWork([panel = event.vi->GetFPHeap()] {
                if (IsValidObjHeap(panel)) RedrawBar(panel);
            });
        if (!menus) return;
        if (!runs) return void(menus->isOfLastRun = true);
        menus->selections.clear();
        menus->waiting.clear();
        AllowTracking(event.vi);
    }
};
MagicCookie gRunNews;

// Carries out the application's item when programs have allowed it.
class HeldMenuChoice final : public FilterEventData {
public:
    HeldMenuChoice(ObjectHeap* panel, const MenuEvent& chosen) : m_panel(panel), m_chosen(chosen) {
        MenuGetItemText(MenuMgrGetMenu(chosen.menuID), int32_t(chosen.item), m_name);
    }
    void CarryOut(EventD&) override {
        if (!IsValidObjHeap(m_panel) || !FindItem()) return;
        WEvent selection = {};
        selection.what = wePostFilterMenuSelect;
        selection.window = HeapGetWindow(m_panel);
        MenuEventOf(selection) = m_chosen;
        HandleMenuSelection(selection, m_panel);
    }

private:
    // Finds the item again: items for files and windows have no numbers, and their lists may have changed meanwhile.
    bool FindItem() {
        uint8_t now[256] = {};
        BaseMenu* const menu = MenuMgrGetMenu(m_chosen.menuID);
        MenuGetItemText(menu, int32_t(m_chosen.item), now);
        if (!m_chosen.command && !PStrEqual(now, m_name)) m_chosen.item = MenuFindItemByName(menu, m_name, false);
        return m_chosen.item;
    }

    ObjectHeap* const m_panel;
    MenuEvent m_chosen;
    uint8_t m_name[256] = {};
};

// Opens the menus when programs have allowed it.
class HeldActivation final : public FilterEventData {
public:
    HeldActivation(ObjectHeap* panel, const WEvent& input) : m_panel(panel), m_input(input) {}
    void CarryOut(EventD&) override {
        if (!IsValidObjHeap(m_panel)) return;
        WEvent again = m_input;
        again.what = m_input.what == weKey ? wePostFilterKeyActivateMenu : wePostFilterMouseActivateMenu;
        again.window = HeapGetWindow(m_panel);
        if (again.window) PushAnsweredEvent(m_panel, again);
    }

private:
    ObjectHeap* const m_panel;
    const WEvent m_input;
};

bool IsAnyoneRegistered(ObjectHeap* panel, uint32_t type) {
    return panel && FPHeapHasEventHandling(panel) && IsEventRegistered(EventsOfPanel(panel), type);
}

}  // namespace

void InitRunTimeMenus() {
    static constexpr NotificationKind kKinds[] = {kVIExecStateIsChanged, kVIExecStateReserved,
                                                  kVIExecStateClearReserved};
    if (!gRunNews) gRunNews = CreateNotifier(std::make_shared<RunNews>(), kKinds);
    RegisterMenuPrimitives();
}
void CleanUpRTMenus() {
    DestroyNotifier(std::exchange(gRunNews, 0));
    while (!All().empty()) ForgetProgramMenus(All().begin()->first);
    DisposeMenuRefs();
}
void ForgetProgramMenus(const VirtualInstrument* vi) {
    const MenuTreeLock lock;
    VIMenus* const menus = Find(vi);
    if (!menus) return;
    if (menus->ref) MenuRefRelease(menus->ref);
    DisposeRunTimeMenu(menus->bar);
    All().erase(vi);
}

ProgramMenu GetMenuOfRuns(VirtualInstrument* vi) {
    const uint32_t kind = vi->savedFlagsWord & kMenuKind;
    const MenuTreeLock lock;
    const VIMenus* const menus = Find(vi);
    if (menus && !menus->given.empty()) return menus->given;
    ProgramMenu items;
    return kind == kDefaultMenu || LoadMenu(vi, kind, &items) ? ProgramMenu() : items;
}
BaseMenu* GetVIRunTimeMenu(VirtualInstrument* vi) {
    const MenuTreeLock lock;
    VIMenus* menus = Find(vi);
    if (menus && std::exchange(menus->isOfLastRun, false)) {
        DisposeRunTimeMenu(menus->bar);
        menus->isLoaded = false;
    }
    if (menus && (menus->bar || menus->isLoaded)) return menus->bar;
    if ((vi->savedFlagsWord & kMenuKind) == kDefaultMenu) return nullptr;
    menus = &All()[vi];
    menus->isLoaded = true;
    BaseMenu* bar = nullptr;
    const ProgramMenu items = GetMenuOfRuns(vi);
    if (!items.empty() && !BuildRunTimeMenu(items, items[0].name, &bar) && bar) {
        menus->bar = bar;
        // Who waits for a choice already won't ask again before there is one.
        if (menus->waiting.empty() || vi->savedFlagsWord & kTrackingBlocked) AllowTracking(vi);
    }
    return bar;
}
bool UsesRunTimeMenu(const VirtualInstrument& vi) {
    return vi.Execution().IsRunning() || vi.GetExecState() & kVIIsReserved;
}
MgErr SetVIRunTimeMenuPath(VirtualInstrument* vi, Path path) {
    PathRef file(path);
    if (file.IsAPath() && !FIsAbsPath(path)) {
        PathRef folder;
        AutoPath app(folder);
        if (MgErr err = FAppPath(app)) return err;
        file = PathRef(app).Append(file);
    }
    UseMenu(vi, file.IsAPath() ? kMenuOfFile : kDefaultMenu, file);
    return kErrNone;
}
void SetSmallestVIRunTimeMenu(VirtualInstrument* vi) {
    UseMenu(vi, kSmallestMenu, {});
}
bool HasSmallestVIRunTimeMenu(const VirtualInstrument* vi) {
    return (vi->savedFlagsWord & kMenuKind) == kSmallestMenu;
}
MgErr SetVIRunTimeMenu(VirtualInstrument* vi, const ProgramMenu& present, const ProgramMenu* ofRuns) {
    if (present.empty()) return kErrNone;
    BaseMenu* bar = nullptr;
    if (const MgErr err = BuildRunTimeMenu(present, present[0].name, &bar)) return err;
    if (ofRuns) UseMenu(vi, ofRuns->empty() ? kDefaultMenu : kMenuOfFile, {});
    const MenuTreeLock lock;
    VIMenus& menus = All()[vi];
    DisposeRunTimeMenu(menus.bar);
    menus.bar = bar;
    menus.isLoaded = true;
    menus.isOfLastRun = false;
    if (ofRuns) menus.given = *ofRuns;
    AllowTracking(vi);
    RedrawBar(vi->GetFPHeap());
    return kErrNone;
}
MgErr GetVIRunTimeMenuPath(VirtualInstrument* vi, Path* path) {
    const MenuTreeLock lock;
    const bool isOfFile = (vi->savedFlagsWord & kMenuKind) == kMenuOfFile;
    return (isOfFile ? MenuFileOf(vi) : PathRef()).CopyToPath(path);
}
void KeepMenuFile(VirtualInstrument& vi) {
    const MenuTreeLock lock;
    if ((vi.savedFlagsWord & kMenuKind) == kMenuOfFile) All()[&vi].file = MenuFileOf(&vi);
}
void RefreshVIRunTimeMenu(VirtualInstrument* vi) {
    const MenuTreeLock lock;
    VIMenus* const menus = Find(vi);
    if (menus && RefreshLinkedRTMItems(menus->bar)) RedrawBar(vi->GetFPHeap());
}

void SetVIMenuTrackingBlocked(VirtualInstrument* vi, bool isBlocked) {
    const bool was = vi->savedFlagsWord & kTrackingBlocked;
    const uint32_t others = vi->savedFlagsWord & ~uint32_t{kBlockedAtStart};
    vi->savedFlagsWord = isBlocked ? others | kTrackingBlocked : others & kSavedMenuFlags;
    if (was == isBlocked || !VIHasRemoteClients(vi)) return;
    MenuChange change{MenuChange::kTracking};
    change.isBlocked = isBlocked;
    TellViewersOfMenu(*vi, change);
}
bool IsVIMenuTrackingBlocked(VirtualInstrument* vi) {
    {
        const MenuTreeLock lock;
        if (!Find(vi) || !(vi->savedFlagsWord & kTrackingBlocked) || !vi->Execution().IsRunning()) return false;
    }
    if (!(vi->savedFlagsWord & kBlockedAtStart)) return true;
    // Programs that get choices as events never ask for them.
    const auto isAwaited = [vi](uint32_t event) { return IsAnyoneRegistered(vi->GetFPHeap(), event); };
    return !isAwaited(kUserMenuSelectionEvent) && !isAwaited(kMenuSelectionQuestion);
}

bool HandleRunTimeMenuSelection(VirtualInstrument* vi, BaseMenu* menu, int32_t position, bool isAppItem) {
    uint8_t text[256];
    ObjectHeap* const panel = vi->GetFPHeap();
    if (!panel || (!isAppItem && !IsRunTimeMenu(menu)) || !MenuGetItemTag(menu, position, text)) return false;
    if (!isAppItem && ChooseMenuItemElsewhere(*vi, PStrToStdString(text))) return true;
    const uint32_t type = isAppItem ? kMenuSelectionQuestion : kUserMenuSelectionEvent;
    const bool tells = IsAnyoneRegistered(panel, type);
    if (isAppItem && !tells) return false;
    Selection chosen{PStrToStdString(text), {}};
    uint32_t ref = 0;
    // The event needs the reference, even if no program has asked for it before.
    if (tells && RTMGetCurVIsMenu(vi, &ref)) return false;
    {
        const MenuTreeLock lock;
        VIMenus* const menus = Find(vi);
        if (!menus) return false;
        BaseMenu* const bar = menus->bar ? menus->bar.Get() : MenuMgrGetMenu(kDefaultMenuBar);
        chosen.path = GetRTMTagPath(bar, chosen.tag);
        if (!tells) {
            // Between two calls of the VI nobody asks, and a call that gets choices as events wouldn't open the menus.
            if (vi->Execution().IsRunning()) SetVIMenuTrackingBlocked(vi, true);
            menus->selections.push_back(chosen);
            WakeWaiting(menus);
            return true;
        }
    }
    const EventText tag(chosen.tag.data(), chosen.tag.size()), path(chosen.path.data(), chosen.path.size());
    if (!isAppItem) return RaiseEvent<MenuSelectedD>(EventsOfPanel(panel), type, ref, tag, path);
    BaseMenu* appMenu = menu;
    RTMMapToAppItem(menu, position, &appMenu, &position);
    MenuEvent held = {};
    held.menuID = MenuGetID(appMenu);
    held.item = position;
    held.command = uint32_t(MenuGetItemIDAt(appMenu, 0, position));
    return RaiseQuestion<MenuSelectedD>(
        EventsOfPanel(panel), type, [&] { return std::make_unique<HeldMenuChoice>(panel, held); }, ref, tag, path);
}

void TellOfAppMenuChoice(VirtualInstrument* vi, const MenuEvent& chosen) {
    uint8_t text[256];
    ObjectHeap* const panel = vi->GetFPHeap();
    BaseMenu* const menu = chosen.menuID ? MenuMgrGetMenu(chosen.menuID) : nullptr;
    if (!menu || !IsAnyoneRegistered(panel, kAppMenuSelectionEvent)) return;
    if (!MenuGetItemTag(menu, int32_t(chosen.item), text)) return;
    const std::string tag = PStrToStdString(text);
    std::string path;
    uint32_t ref = 0;
    if (RTMGetCurVIsMenu(vi, &ref)) return;
    {
        const MenuTreeLock lock;
        const VIMenus* const menus = Find(vi);
        path = GetRTMTagPath(menus && menus->bar ? menus->bar.Get() : MenuMgrGetMenu(kDefaultMenuBar), tag);
    }
    RaiseEvent<MenuSelectedD>(EventsOfPanel(panel), kAppMenuSelectionEvent, ref, EventText(tag.data(), tag.size()),
                              EventText(path.data(), path.size()));
}
bool AskForMenuActivation(ObjectHeap* panel, const WEvent& input) {
    uint32_t menu = 0;
    if (!IsAnyoneRegistered(panel, kMenuActivationQuestion) || RTMGetCurVIsMenu(HeapGetVI(panel), &menu)) return false;
    return RaiseQuestion<MenuActivationD>(
        EventsOfPanel(panel), kMenuActivationQuestion, [&] { return std::make_unique<HeldActivation>(panel, input); },
        menu);
}

// Functions for compiled code.

MgErr RTMGetCurVIsMenu(VirtualInstrument* vi, uint32_t* menu) {
    *menu = 0;
    if (!vi) return kErrNone;
    {
        const MenuTreeLock lock;
        const VIMenus* const menus = Find(vi);
        if (menus && !menus->isOfLastRun) *menu = menus->ref;
    }
    if (*menu) return kErrNone;
    return CallOnUIThread([=] {
        MenuMgrGetMenuList();  // menus are made on the UI thread
        GetVIRunTimeMenu(vi);
        const MenuTreeLock lock;
        VIMenus& menus = All()[vi];
        const MgErr err = menus.ref ? MgErr{kErrNone} : NewMenuRef(std::make_unique<BarRef>(vi), &menus.ref);
        *menu = menus.ref;
        return err;
    });
}

MgErr RTMGetMenuSelection(uint32_t menu, LStrHandle* tag, LStrHandle* path, uint32_t block, uint8_t* timedOut) {
    *timedOut = 1;
    for (LStrHandle* const out : {tag, path})
        if (out && *out) (**out)->cnt = 0;
    Selection chosen;
    {
        const MenuTreeLock lock;
        MenuRef* const ref = ResolveMenuRef(menu);
        if (!ref) return kErrNoMenu;
        VirtualInstrument* const vi = ref->GetVI();
        VIMenus* const menus = vi ? Find(vi) : nullptr;
        if (!menus) return kErrNone;
        if (vi->savedFlagsWord & kResumesWhenAsked) SetVIMenuTrackingBlocked(vi, false);
        if (menus->selections.empty()) return kErrNone;
        chosen = std::move(menus->selections.front());
        menus->selections.pop_front();
        SetVIMenuTrackingBlocked(vi, block & 1);
    }
    MgErr err = OutText(chosen.tag, tag);
    if (!err) err = OutText(chosen.path, path);
    *timedOut = err != 0;
    return err;
}

MgErr RTMAddMenuSelOccur(uint32_t menu, MagicCookie occurrence, MagicCookie handler, int32_t ignorePast,
                         int32_t timeoutMs, QE* element) {
    VirtualInstrument* vi = nullptr;
    {
        const MenuTreeLock lock;
        MenuRef* const ref = ResolveMenuRef(menu);
        if (!ref) return kErrNoMenu;
        vi = ref->GetVI();
        VIMenus* const menus = vi ? Find(vi) : nullptr;
        if (!menus) return kErrBadArg;
        if (std::find(menus->waiting.begin(), menus->waiting.end(), occurrence) == menus->waiting.end())
            menus->waiting.push_back(occurrence);
    }
    const MgErr err = OnOccurrenceWithTimeoutForExec(handler, ignorePast, timeoutMs, element);
    const MenuTreeLock lock;
    VIMenus* const menus = Find(vi);
    // The user may have chosen before the handler was armed. The handler missed that wake-up only if it ignores the
    // past; waking it twice would end its next wait.
    if (menus && !menus->selections.empty() && (std::erase(menus->waiting, occurrence) || ignorePast))
        Occur(occurrence);
    return err;
}
