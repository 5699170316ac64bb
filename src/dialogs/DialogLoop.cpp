// How dialogs are loaded, run and end, and how they handle events.
#include <algorithm>
#include <climits>
#include <cstring>
#include <map>
#include <memory>
#include <vector>

#include "actions/Above.h"
#include "context/ContextService.h"
#include "controls/Boolean.h"
#include "dialogs/Above.h"
#include "dialogs/DialogPanel.h"
#include "dialogs/DialogText.h"
#include "dialogs/Dialogs.h"
#include "dialogs/ModalLoop.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/SuperCluster.h"
#include "linker/LoadState.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/PanelOpening.h"
#include "panel/PanelWindow.h"
#include "panel/WindowAreas.h"
#include "panes/PaneObjects.h"
#include "qxrt/Resources.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "tables/Listbox.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"
#include "windows/Above.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

struct Answer {  // the result for the caller of a dialog's loop
    ModalLoop loop;
    uint32_t result = 0;
};
struct DialogState {
    DialogState(const ObjectHeap* dialog, uint32_t id, DialogProc procedure, void* data, const DialogText& text)
        : id(id), procedure(procedure), data(data), panel(HeapExtension(dialog)) {
        if (text.IsResizable())
            for (const DialogItemText& item : text.items) follows.push_back(item.follows);
    }
    const uint32_t id;     // the dialog's number in the resource file
    DialogProc procedure;  // null once the dialog has ended
    void* data;
    Answer* answer = nullptr;       // set while the dialog's loop runs
    uint32_t result = 0;            // the latest result, with which the loop will end
    int32_t focus = 0;              // the item that had the key focus when the window lost it
    bool hasTyped = false;          // the user has typed since the dialog was loaded
    std::vector<uint32_t> follows;  // HowItemFollows for each object, if the dialog can be resized
    Point more = {};                // how much larger the dialog is than in the resource file
    const ObjWatcher panel;         // tells when others dispose of the panel, as at the application's end
};
std::map<const ObjectHeap*, DialogState>& Dialogs() {
    static std::map<const ObjectHeap*, DialogState> dialogs;
    return dialogs;
}
DialogState* StateOf(const ObjectHeap* dialog) {
    const auto found = Dialogs().find(dialog);
    return found == Dialogs().end() || !found->second.panel ? nullptr : &found->second;
}

ObjectHeap* gCurrent;  // the dialog that the user must answer now

}  // namespace

int32_t DlgDefaultProc(WEvent*, ObjectHeap*, void*) {
    return 0;
}

// Sizes.

static void FollowSize(ObjectHeap* dialog, DialogState& state) {
    const OHExtension& panel = *HeapExtension(dialog);
    const Pane* const pane = DialogRoot(dialog)->GetPane();
    const ObjList* const objects = pane ? pane->zPlaneList : nullptr;
    const WindHandle window = HeapGetWindow(dialog);
    if (state.follows.empty() || !objects || WIsMinimized(window)) return;
    Rect now;
    WGetRect(window, &now);
    const Point more = {int16_t(std::max(RectHeight(&now) - panel.minPanelSize.v, 0)),
                        int16_t(std::max(RectWidth(&now) - panel.minPanelSize.h, 0))};
    const int32_t higher = more.v - state.more.v, wider = more.h - state.more.h;
    if (!higher && !wider) return;
    state.more = more;
    for (int32_t i = 0; i < objects->count && size_t(i) < state.follows.size(); i++) {
        BasicObject* const object = objects->At(i);
        BasicObject* const item = ObjIsKindOf(object, kFPDCOClass) ? static_cast<FPDCO*>(object)->ddo : object;
        const auto by = [&, follows = state.follows[size_t(i)]](uint32_t how, int32_t change) {
            return follows & how ? change : 0;
        };
        const Point way = {int16_t(by(kStaysLow, higher)), int16_t(by(kStaysRight, wider))};
        if (way.v || way.h) item->OffsetBy(way);
        Rect place;
        item->GetRect(&place, 0);
        const int32_t down = by(kGrowsHigh, higher), right = by(kGrowsWide, wider);
        place.bottom = int16_t(place.bottom + down);
        place.right = int16_t(place.right + right);
        if (down || right) item->Size(&place, 0);
    }
    WInvalRect(window, nullptr);
}

// Loading.

struct DisposeOfVI {
    void operator()(VirtualInstrument* vi) const { DisposeInstrument(*vi); }
};
using OwnDialogVI = std::unique_ptr<VirtualInstrument, DisposeOfVI>;

// Makes a dialog from a text in the engine's own resource file.
static OwnDialogVI MakeDialogVI(std::string_view text, uint64_t context, DialogText* dialog) {
    if (!ParseDialog(text, dialog)) return nullptr;
    const LinkIdentity identity = context ? LinkIdentity::Intern({}, context, nullptr) : LinkIdentity();
    OwnDialogVI vi(CreateVI(kDialogVI, identity, nullptr));
    return vi && !MakeDialogPanel(*vi, *dialog) ? std::move(vi) : nullptr;
}

// Loads a dialog from the resource file of another library, which contains a VI that never runs. The window becomes as
// large as the visible objects.
static OwnDialogVI LoadDialogVI(std::string_view bytes, const std::string& name, uint64_t context) {
    constexpr uint64_t kHow =
        kLoadQuietly | kLoadWithoutProgress | kLoadActivatesNot | kLoadWithoutLinks | kLoadNeedsPanel;
    constexpr int16_t kMargin = 10;
    const LinkIdentity identity =
        LinkIdentity::Intern(QualifiedName(AsPStr(name)), context ? context : QXContextGetDefault(), nullptr);
    uint32_t file = 0;
    OwnLoadSource source;
    MgErr err = OpenCopyAsResFile(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), &file);
    if (!err) err = LoadInstrumentSource::Create(&source.its, identity, file, true, true);
    if (err) return nullptr;
    LoadState load(identity, kHow);
    OwnDialogVI vi(LoadInstrument(&err, identity, &source.its, load));
    const SuperCluster* const root = vi ? DialogRoot(vi->GetFPHeap()) : nullptr;
    Pane* const pane = root ? root->GetPane() : nullptr;
    if (!pane) return nullptr;
    for (const bool vertical : {false, true})
        if (GetPaneScrollbarMode(pane, vertical) == kBarAlways) SetPaneScrollbarMode(pane, kBarNever, vertical);
    UpdatePaneScrollbars(pane, true);
    Rect all = BoundsOfObjects(pane);
    DInsetRect(&all, -kMargin, -kMargin);
    SetPaneOrigin(pane, {int16_t(-all.top), int16_t(-all.left)});
    SetHeapPanelBounds(vi->GetFPHeap(), {0, 0, int16_t(RectHeight(&all)), int16_t(RectWidth(&all))});
    return vi;
}

static OwnDialogVI ReadDialog(uint32_t file, uint32_t id, uint64_t context, DialogText* dialog) {
    UHandle data = nullptr;
    if (!file || RGet(file, FourCC("DLG3"), int32_t(id), &data)) return nullptr;
    const std::string_view bytes(reinterpret_cast<const char*>(*data), size_t(DSGetHandleSize(data)));
    OwnDialogVI vi;
    if (bytes.starts_with("RSRC")) {
        uint8_t name[256] = {};
        RGetInfo(data, nullptr, nullptr, name);
        dialog->title = PStrToStdString(name);
        vi = LoadDialogVI(bytes, dialog->title, context);
    } else {
        vi = MakeDialogVI(bytes, context, dialog);
    }
    if (!vi) DbgMsg(kDWarn) << "dialog " << id << " is damaged";
    return vi;
}

ObjectHeap* DlgLoadEx(uint32_t file, uint32_t id, WindHandle, uint32_t style, DialogProc procedure, void* data,
                      WindHandle reused, uint64_t context) {
    DialogText text;
    if (!WStartUserInterface()) return nullptr;
    OwnDialogVI vi = ReadDialog(file, id, context, &text);
    if (!vi) return nullptr;
    ObjectHeap* const dialog = vi->GetFPHeap();
    Rect place = HeapExtension(dialog)->pBounds;
    WindHandle window = reused;
    if (reused) {
        if (!WIsWindow(reused)) return nullptr;
        Rect old;
        WGetContentRect(reused, &old);
        DOffsetRect(&place, old.left - place.left, old.top - place.top);
    } else {
        uint8_t title[256];
        CToPStr(text.title.c_str(), title);
        if (style & kModalStyle) style |= kFrontModalStyle;  // a program's modal dialog could keep the user from it
        if (text.IsResizable()) style |= kResizableStyle;
        window = WCreateEx(style, title, PanelWindowProc, &place, 0, 0, reinterpret_cast<uint64_t>(dialog), 0);
        if (!window) return nullptr;
    }
    if (!OpenFrontPanel(vi.get(), {.show = false, .window = window})) {
        if (!reused && WIsWindow(window)) WDestroy(window);
        return nullptr;
    }
    Dialogs().erase(dialog);  // an old dialog at this address, disposed of by others
    Dialogs().try_emplace(dialog, dialog, id, procedure ? procedure : DlgDefaultProc, data, text);
    vi.release();  // closing the panel disposes of the VI
    if (reused && WIsVisible(window))
        DlgSize(dialog, &place);
    else
        DlgMove(dialog, kAnyDialogPlace, kAnyDialogPlace);
    return dialog;
}
ObjectHeap* DlgLoad(uint32_t file, uint32_t id, WindHandle parent, uint32_t style, DialogProc procedure, void* data) {
    return DlgLoadEx(file, id, parent, style, procedure, data, nullptr, 0);
}
ObjectHeap* LoadEngineDialog(uint32_t id, DialogProc procedure, void* data) {
    constexpr uint32_t kStyle = kModalStyle | kDecoratedStyle | kCloseBoxStyle;
    return MGApp() ? DlgLoad(MGApp()->GetAppResFile(), id, nullptr, kStyle, procedure, data) : nullptr;
}

int32_t DialogResourceId(const ObjectHeap* dialog) {
    const DialogState* const state = StateOf(dialog);
    return state ? int32_t(state->id) : 0;
}

void DlgUnload(ObjectHeap* dialog) {
    const DialogState* const state = StateOf(dialog);
    if (!state) return;
    if (state->answer) state->answer->loop.End();
    Dialogs().erase(dialog);
    DisposeInstrument(*HeapGetVI(dialog));
}

void* DlgGetData(ObjectHeap* dialog) {
    const DialogState* const state = StateOf(dialog);
    if (!state) DbgMsg(kDWarn) << "no such dialog";
    return state ? state->data : nullptr;
}
void DlgSetData(ObjectHeap* dialog, void* data) {
    DialogState* const state = StateOf(dialog);
    if (!state) DbgMsg(kDWarn) << "no such dialog";
    if (state) state->data = data;
}

// Running.

namespace {

class Turn {  // the time that a dialog waits for its answer; programs go on meanwhile
public:
    explicit Turn(ObjectHeap* dialog) : m_outer(gCurrent), m_focus(m_outer ? DlgGetKbdFocus(m_outer) : 0) {
        gCurrent = dialog;
        m_wasInExec = ChangeInExec(false);
    }
    ~Turn() {
        ChangeInExec(m_wasInExec);
        gCurrent = StateOf(m_outer) ? m_outer : nullptr;
        if (gCurrent && m_focus > 0) DlgSetKbdFocus(gCurrent, m_focus, 0, INT_MAX);
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

private:
    ObjectHeap* const m_outer;
    const int32_t m_focus;
    bool m_wasInExec;
};

}  // namespace

uint32_t DlgBoxLoop(ObjectHeap* dialog) {
    DialogState* state = StateOf(dialog);
    if (!state || !state->procedure || state->answer) return 0;
    const Turn turn(dialog);
    Answer answer;
    state->answer = &answer;
    DlgShow(dialog, false);
    answer.loop.Run();
    state = StateOf(dialog);
    if (!state) return answer.result;
    state->answer = nullptr;
    DlgHide(dialog);
    return answer.result;
}
uint32_t DlgBoxStep(ObjectHeap* dialog) {
    if (!StateOf(dialog)) return WMainLoop(false);
    EndTrackingIn(nullptr);
    const TrackingPause pause;
    const Turn turn(dialog);
    return WMainLoop(false);
}

MgErr DlgPostQuit(ObjectHeap* dialog, uint32_t result, uint32_t unload) {
    DialogState* const state = StateOf(dialog);
    const WindHandle window = state ? HeapGetWindow(dialog) : nullptr;
    if (!window) return kErrBadArg;
    state->result = result;
    WEvent event = {};
    event.what = weDlgQuit;
    event.window = window;
    event.data[0] = unload;
    return PostEventToQueue(event, false);
}
MgErr DlgQuit(ObjectHeap* dialog, uint32_t result) {
    return DlgPostQuit(dialog, result, false);
}

static void End(ObjectHeap* dialog, bool unload) {
    DialogState& state = *StateOf(dialog);
    state.procedure = nullptr;
    if (state.answer) {
        state.answer->result = state.result;
        state.answer->loop.End();
    }
    DlgHide(dialog);
    if (unload) DlgUnload(dialog);
}

static MgErr GiveKeys(ObjectHeap* dialog, int32_t item, int32_t selectFrom, int32_t selectTo);

// Remembers the item with the key focus while the window has lost it, and gives it back. Windows may lose the focus as
// soon as they show, when another one has just gone.
static void KeepFocus(const WEvent& event, ObjectHeap* dialog, DialogState& state) {
    const bool loses = event.what == weKillFocus || event.what == weWindDeactivate;
    const bool gets = event.what == weSetFocus || event.what == weWindActivate;
    if (event.what == weKey) state.hasTyped = true;
    if (!loses && !gets) return;
    const int32_t focus = DlgGetKbdFocus(dialog);
    if (loses && focus) state.focus = focus;
    if (gets && !focus && state.focus) GiveKeys(dialog, state.focus, state.hasTyped ? INT_MAX : 0, INT_MAX);
}

int32_t DlgFilterVIEvents(WEvent* event, ObjectHeap* dialog) {
    DialogState* state = StateOf(dialog);
    if (!state || !state->procedure) return 0;
    if (event->what == weWindSize) FollowSize(dialog, *state);
    KeepFocus(*event, dialog, *state);
    state = StateOf(dialog);
    if (!state || !state->procedure) return 1;
    if (event->what == weWindDestroy) {  // the dialog can't be answered any more
        state->procedure = nullptr;
        if (state->answer) state->answer->loop.End();
        return 0;
    }
    const auto ask = [&] {
        const int32_t answer = state->procedure(event, dialog, state->data);
        state = StateOf(dialog);
        return answer || !state;
    };
    if (ask()) return 1;
    const bool isKey = IsKey(*event);
    if (event->what == weDlgQuit) {
        End(dialog, event->data[0]);
        return 1;
    }
    if (event->what != weCloseBox && (!isKey || event->input.virtualKey != vkEscape)) return 0;
    event->what = weDlgCancel;
    ask();
    return 1;  // only the dialog's procedure may close it
}

// What the user does to items.

DialogItemEvent ItemEventOf(const WEvent& event) {
    DialogItemEvent item;
    std::memcpy(&item, event.data, sizeof item);
    return item;
}
bool ItemHasChanged(const WEvent& event) {
    return event.what == weDlgDoit && ItemEventOf(event).reply & kReplyValueChanged;
}

// Passes an item's event to the dialog's procedure, which may change it.
static int32_t Ask(ObjectHeap* dialog, int32_t what, DialogItemEvent* item) {
    const DialogState* const state = StateOf(dialog);
    const WindHandle window = state && state->procedure ? HeapGetWindow(dialog) : nullptr;
    if (!window) return 0;
    WEvent event = {};
    event.what = what;
    event.window = window;
    static_assert(sizeof *item <= sizeof event.data);
    std::memcpy(event.data, item, sizeof *item);
    const int32_t answer = WSendEvent(&event);
    *item = ItemEventOf(event);
    return answer;
}
static int32_t Tell(ObjectHeap* dialog, int32_t what, DialogItemEvent item) {
    return Ask(dialog, what, &item);
}
bool AskDialogOfItem(int32_t what, const BasicObject* control, DialogItemEvent* event) {
    ObjectHeap* const dialog = control->heap;
    if (!StateOf(dialog)) return false;
    event->item = DCOIdToDItem(dialog, control->owner);
    Ask(dialog, what, event);
    return true;
}

bool PanelFocusOnClick(const ObjectHeap* heap) {
    return StateOf(heap);
}

// Releases a button that was pressed.
static void LetGo(ObjectHeap* dialog, int32_t item) {
    const DDO* const control = DialogItem(dialog, item);
    if (!ObjIsKindOf(control, kBooleanClass) || !(control->objFlags & StdBool::kLatches)) return;
    const uint8_t off = false;
    DlgSetCtrlVal(dialog, item, kBooleanValue, &off);
}
static bool IsDoubleClicked(const DDO* control) {  // for a row of a list, which may have been selected before
    return ObjIsKindOf(control, kListboxControlClass) &&
           static_cast<const Listbox*>(control)->Data().doubleClickedRow >= 0;
}
void DlgDispatchEvent(ObjectHeap* heap, DoitStep path, uint32_t reply, ActionRecord* record, uint32_t action) {
    if (!StateOf(heap)) return;
    const int32_t item = path ? ItemOfPath(heap, path) : -1;
    if (item > 0 && reply & kReplyValueChanged) LetGo(heap, item);
    if (item > 0 && IsDoubleClicked(DialogItem(heap, item))) reply |= kReplyValueChanged;
    Tell(heap, weDlgDoit, {item, reply, record, action, path.path});
}
bool DlgDispatchMouseEvent(ObjectHeap* heap, DoitStep path, const WEvent& event, uint32_t action) {
    if (!StateOf(heap)) return false;
    return Tell(heap, weDlgMouse, {ItemOfPath(heap, path), 0, const_cast<WEvent*>(&event), action, path.path});
}
// Tells the dialog's procedure of a key. It gets all forms of Enter as one, and may change the key.
static bool TellKey(ObjectHeap* heap, int32_t item, void* path, WEvent* key) {
    if (!StateOf(heap)) return false;
    constexpr uint32_t kHeld = kOptionModifier | kShiftModifier | kKeypadModifier;
    InputEvent& input = key->input;
    const InputEvent before = input;
    const bool isEnter = input.character == '\n' && !(input.modifiers & kHeld);
    if (isEnter) {
        input.virtualKey = vkEnter;
        input.character = 0;
    }
    if (Tell(heap, weDlgKey, {item, 0, key, 0, path})) return true;
    if (isEnter && input.virtualKey == vkEnter && !(input.modifiers & kHeld)) input = before;
    return false;
}
bool DlgDispatchKeyEvent(ObjectHeap* heap, WEvent* key) {
    return TellKey(heap, DlgGetKbdFocus(heap), nullptr, key);
}

// Functions for external code, which gets the path to an object by its beginning.
static DoitStep StepOf(void* path) {
    return {static_cast<DoitPath*>(path), 0};
}
int32_t DlgObjPathToDItem(ObjectHeap* dialog, void* path) {
    return ItemOfPath(dialog, StepOf(path));
}
void DlgDispatchEvent(ObjectHeap* dialog, void* path, uint32_t reply, void* record, uint32_t action) {
    DlgDispatchEvent(dialog, StepOf(path), reply, static_cast<ActionRecord*>(record), action);
}
int32_t DlgDispatchMouseEvent(ObjectHeap* dialog, void* path, uint32_t reply, void* record, uint32_t action) {
    return Tell(dialog, weDlgMouse, {DlgObjPathToDItem(dialog, path), reply, record, action, path});
}
int32_t DlgDispatchKeyEvent(ObjectHeap* dialog, void* path, WEvent* key) {
    return TellKey(dialog, DlgObjPathToDItem(dialog, path), path, key);
}
int32_t DlgDispatchHelpEvent(BasicObject* object, uint32_t word) {
    if (!object || !StateOf(object->heap)) return 0;
    NewDoEventContext context;
    if (!ObjBuildDoitPath(object, {})) return 0;
    const DoitStep path = context.First();
    return Tell(object->heap, weDlgHelp, {ItemOfPath(object->heap, path), 0, object, word, path.path});
}

// Help.

int32_t DlgHandleHelpEvent(WEvent* event, ObjectHeap* dialog, int32_t helpItem) {
    if (!StateOf(dialog)) return false;
    VirtualInstrument& vi = *HeapGetVI(dialog);
    const bool isKey = event->what == weKey && event->input.virtualKey == vkF1;
    if (isKey || (ItemHasChanged(*event) && ItemEventOf(*event).item == helpItem)) {
        if (OpenHelpOfVI(vi)) WBeep();
        return true;
    }
    if (event->what == weWindShow) DlgGrayControl(dialog, helpItem, VIHasOnlineHelp(vi) ? 0 : 2);
    return false;
}

// Items.

SuperCluster* DialogRoot(ObjectHeap* dialog) {
    const OHExtension* const extension = IsValidObjHeap(dialog) ? HeapExtension(dialog) : nullptr;
    return extension && ObjIsKindOf(extension->root, kFrontPanelClass) ? static_cast<SuperCluster*>(extension->root)
                                                                       : nullptr;
}
DDO* DialogItem(ObjectHeap* dialog, int32_t item) {
    const SuperCluster* const root = DialogRoot(dialog);
    const ObjList* const items = root ? root->ddoList : nullptr;
    BasicObject* const controller = items && item > 0 && item <= items->count ? items->At(item - 1) : nullptr;
    if (ObjIsKindOf(controller, kFPDCOClass)) return static_cast<DDO*>(static_cast<FPDCO*>(controller)->ddo);
    DbgMsg(kDWarnInternal) << "Dialog item id out of range";
    return nullptr;
}
BasicObject* DlgGetItemOfClass(ObjectHeap* dialog, int32_t item, int32_t classId) {
    DDO* const control = DialogItem(dialog, item);
    if (!control || ObjIsKindOf(control, classId)) return control;
    const HeapClass* const wanted = HeapClassById(classId);
    const char* const name = wanted ? wanted->name : "";
    DbgMsg(kDWarn) << "Calling Dlg for " << name << " on a non-" << name << "!";
    return nullptr;
}
void* DItemToDCOId(ObjectHeap* dialog, uint32_t item) {
    const DDO* const control = DialogItem(dialog, int32_t(item));
    return control ? control->owner : nullptr;
}
int32_t DCOIdToDItem(ObjectHeap* dialog, const void* controller) {
    const SuperCluster* const root = DialogRoot(dialog);
    const ObjList* const items = root ? root->ddoList : nullptr;
    for (int32_t i = 0; items && i < items->count; i++)
        if (items->At(i) == controller) return i + 1;
    return 0;
}
int32_t ZPlaneIndexToDItem(ObjectHeap* dialog, uint32_t index) {
    const SuperCluster* const root = DialogRoot(dialog);
    const Pane* const pane = root ? root->GetPane() : nullptr;
    const ObjList* const objects = pane ? pane->zPlaneList : nullptr;
    return objects && index < uint32_t(objects->count) ? DCOIdToDItem(dialog, objects->At(int32_t(index))) : -1;
}
uint32_t DlgCreate() {
    DbgMsg(kDWarnInternal) << "Unsupported function";
    return 0;
}
int32_t ItemOfPath(const ObjectHeap* dialog, DoitStep path) {
    const SuperCluster* const root = DialogRoot(const_cast<ObjectHeap*>(dialog));
    const ObjList* const items = root ? root->ddoList : nullptr;
    for (; items && path && path->kind; path = path.Peek())
        for (int32_t i = 0; i < items->count; i++)
            if (items->At(i) == path->object) return i + 1;
    return 0;
}

// Keys.

int32_t DlgGetKbdFocus(ObjectHeap* dialog) {
    const SuperCluster* const root = DialogRoot(dialog);
    const BasicObject* const focus = root ? HeapExtension(dialog)->keyFocus : nullptr;
    for (int32_t i = 0; focus && root->ddoList && i < root->ddoList->count; i++)
        if (IsOwnerOf(root->ddoList->At(i), focus)) return i + 1;
    return 0;
}
static MgErr GiveKeys(ObjectHeap* dialog, int32_t item, int32_t selectFrom, int32_t selectTo) {
    DDO* const control = DialogItem(dialog, item);
    if (!control) return kItemRefuses;
    const ObjWatcher lives(control);
    const WSetupScope port(HeapGetWindow(dialog));  // since drawing may be directed to another dialog
    FinishKeyFocusEdit(dialog);
    NewDoEventContext context;
    if (!lives || !ObjBuildDoitPath(control, {})) return kItemRefuses;
    DoitStep last = context.First();
    while (last.Peek() && last.Peek()->kind) last = last.Peek();
    ActionRecord record;
    record.heap = dialog;
    record.event.what = weKey;
    record.event.input.virtualKey = vkHotKeyFocus;
    record.text.start = selectFrom;
    record.text.end = selectTo;
    return control->Doit(last, kEventAction, record) & (kReplyNotTaken | kReplyFailed) ? kItemRefuses : MgErr{kErrNone};
}
MgErr DlgSetKbdFocus(ObjectHeap* dialog, int32_t item, int32_t selectFrom, int32_t selectTo) {
    if (item > 0 && DlgGetKbdFocus(dialog) == item) return kErrNone;
    const WindHandle window = DialogItem(dialog, item) ? HeapGetWindow(dialog) : nullptr;
    if (window && WActiveDocWind(0) != window) WActivate(window, true);
    return GiveKeys(dialog, item, selectFrom, selectTo);
}

static QXKey KeyOf(const DialogKey& key) {
    return {key.code, key.character, key.modifiers};
}
void SetReturnButton(ObjectHeap* dialog, int32_t item) {
    const DialogKey returnKey = {vkReturn, 0, 0};
    DlgSetHotKey(dialog, item, &returnKey, -1);
}
void DlgSetHotKey(ObjectHeap* dialog, int32_t item, const DialogKey* key, int32_t action) {
    DDO* const control = DialogItem(dialog, item);
    if (!control) return;
    if (!KeyOf(*key).isMappable()) return void(DbgMsg(kDWarnInternal) << "Invalid hotKey");
    const bool isButton = ObjIsKindOf(control, kBooleanClass);
    const KeyAction wanted = action >= 0 ? KeyAction(action) : isButton ? KeyAction::ToggleAndFocus : KeyAction::Focus;
    BasicObject* const before = KeyMap(dialog).lookupTarget(KeyOf(*key));
    KeyMap(dialog).bind(KeyOf(*key), control, wanted);
    if (before == control) return;
    for (BasicObject* const button : {before, static_cast<BasicObject*>(control)})
        if (button) UpdateAndInvalObj(button);  // the button that Return presses has a ring
}
int32_t DlgFindHotKeyItem(ObjectHeap* dialog, const DialogKey* key) {
    const SuperCluster* const root = DialogRoot(dialog);
    const BasicObject* const target = root ? KeyMap(dialog).lookupTarget(KeyOf(*key)) : nullptr;
    for (int32_t i = 0; target && root->ddoList && i < root->ddoList->count; i++)
        if (root->ddoList->At(i) == target || root->ddoList->At(i) == target->owner) return i + 1;
    return 0;
}
void DlgClearHotKeys(ObjectHeap* dialog) {
    if (DialogRoot(dialog)) KeyMap(dialog).clear();
}
