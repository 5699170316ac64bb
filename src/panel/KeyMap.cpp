/*
 * Keeps a panel's key bindings, finds the one for a key event and carries it out. KeyMapList is
 * the object that owns the array and is saved with the panel; a KeyMap is a short-lived view of
 * it, which makes the list at the first binding. The array stays sorted by key, with one binding
 * for each key, because lookups use binary search: loading sorts it, and bind inserts in place. A
 * key event becomes a QXKey, is normalized and looked up, and performAction passes a copy of the
 * binding to BoundAction. The help texts are built from the same bindings.
 */
#include "panel/KeyMap.h"

#include <strings.h>

#include <algorithm>
#include <climits>
#include <new>

#include "QXManager/TextRecord.h"
#include "actions/Requests.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/SuperCluster.h"
#include "heapobjs/SystemControls.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "panel/KeyFocus.h"
#include "panel/UsersPlace.h"
#include "saveload/ObjectLoaders.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// Lists of texts.
static constexpr int32_t kActionNames = 506, kKeyNames = 11109, kShownKeyNames = 11110, kModifierNames = 11111,
                         kHelpHeadings = 12001;

static constexpr uint32_t kKeyModifiers = kShiftModifier | kMenuModifier;

// Made from the order, so that the two can't disagree: find and the removal of duplicates need
// equal keys to be neighbours in the sorted array.
bool QXKey::operator==(const QXKey& other) const {
    return !(*this < other) && !(other < *this);
}
bool QXKey::operator<(const QXKey& other) const {
    // Only the low 16 bits of a code count, with their sign: 0x10003 and 3 are the same key.
    // Below, modifiers other than Shift and Menu are left out, so they can't keep an event from
    // its binding.
    if (int16_t(code) != int16_t(other.code)) return int16_t(code) < int16_t(other.code);
    if (character != other.character) return character < other.character;
    return (modifiers & kKeyModifiers) < (other.modifiers & kKeyModifiers);
}

// The caller sets *status to no error beforehand, since it is read here, not only written. An
// unknown name sets it to 1077 and returns a key with just the modifiers.
QXKey QXKey::fromName(std::string_view name, bool menuModifier, bool shift, MgErr* status) {
    QXKey key;
    key.modifiers = (menuModifier ? uint32_t{kMenuModifier} : 0) | (shift ? uint32_t{kShiftModifier} : 0);
    const auto is = [name](std::string_view other) {
        // Upper and lower case are the same. The sizes are compared first, because strncasecmp
        // looks no further than the given length and would take the start of a longer name for a
        // match.
        return name.size() == other.size() && !strncasecmp(name.data(), other.data(), name.size());
    };
    // An empty name stands for no key, which bind takes as a wish to unbind. It isn't an error.
    if (name.empty()) return key;
    if (is("<Enter>")) {
        key.code = vkReturn;
        return key;
    }
    if (*status) return key;
    for (int32_t code = 1; code <= vkScrollUp; code++) {
        if (!is(GetAppIndString(kKeyNames, code + 1))) continue;
        key.code = code;
        return key;
    }
    *status = 1077;
    return key;
}

static bool IsFunctionKey(int32_t code) {
    return (code >= vkF1 && code <= vkF12) || (code >= vkF13 && code <= vkF24);
}

// Function keys can have Shift and Menu, provided that WIsMappedVKey accepts them. The other keys
// can't: Escape may be bound, Shift+Escape may not.
bool QXKey::isMappable() const {
    const int32_t key = int16_t(code);
    if (IsFunctionKey(key)) return WIsMappedVKey(uint16_t(key));
    // noVirtualKey passes as well, so that a binding can be removed by writing an empty key. With
    // a modifier it fails like the others.
    const bool isPlain = key == noVirtualKey || key == vkClear || (key >= vkInsert && key <= vkPageDown) ||
                         key == vkEscape || (key >= vkReturn && key <= vkMute) ||
                         (key >= vkScrollLeft && key <= vkScrollUp);
    return isPlain && !(modifiers & kKeyModifiers);
}

static int32_t ShownNameOf(int32_t code) {  // the number of the key's shown name; 0 for none
    static constexpr struct {
        int32_t code, item;
    } kNames[] = {{noVirtualKey, 1}, {vkClear, 2},     {vkInsert, 3},      {vkDelete, 4}, {vkHome, 5},
                  {vkEnd, 6},        {vkPageUp, 7},    {vkPageDown, 8},    {vkReturn, 9}, {vkEscape, 10},
                  {vkPlay, 11},      {vkVolumeUp, 13}, {vkVolumeDown, 14}, {vkMute, 12}};
    // The codes of F1 to F12 serve as item numbers themselves. Those from F13 on start at item 27,
    // so F14 has 28.
    if (code >= vkF1 && code <= vkF12) return code;
    if (code >= vkF13 && code <= vkF24) return code - vkF13 + 27;
    for (const auto& name : kNames) {
        if (name.code == code) return name.item;
    }
    return 0;
}
static MgErr AppendText(int32_t list, int32_t item, std::string* out) {
    const std::string text = GetAppIndString(list, item);
    *out += text;
    // A missing text is an error, so callers don't show a name with a gap in it.
    return text.empty() ? kErrNotFound : kErrNone;
}

// The order of the entries in held is the order in the text: Menu, then Shift, each followed by a
// plus sign, then the key. After an error the text may hold just the first parts.
MgErr QXKey::nameText(std::string* out) const {
    out->clear();
    const struct {
        uint32_t modifier;
        int32_t item;
    } held[] = {{kMenuModifier, 2}, {kShiftModifier, 4}};
    for (const auto& one : held) {
        if (!(modifiers & one.modifier)) continue;
        if (const MgErr err = AppendText(kModifierNames, one.item, out)) return err;
        *out += '+';
    }
    const int32_t item = ShownNameOf(int16_t(code));
    if (!item) DbgMsg(kDWarnInternal) << "Unsupported key";
    // A key without a shown name gets item 1, the text for no key, after the warning.
    return AppendText(kShownKeyNames, std::max(item, 1), out);
}

// The list as panels save it.

static HeapClassRegistration<KeyMapList> gListClass(KeyMapList::kClass, "Key Mapping Lis", kBasicObjectClass, "LIST");

static const SaveField kListFields[] = {SavedByClass("bindings")};
const HeapObjSaveTable& KeyMapList::SaveTable() const {
    static const HeapObjSaveTable table(kListFields, &Table());
    return table;
}

// Grows by half or to the wanted count, whichever is more: from a capacity of 8, a request for 9
// gives 12. If memory runs out, the old array stays as it was. Pointers into the array are stale
// after it has grown, and count is left to the caller.
static bool KeepsRoomFor(KeyMapList* list, int32_t count) {
    if (count <= list->capacity) return true;
    const int32_t wanted = std::max(count, list->capacity + list->capacity / 2);
    auto* const room = new (std::nothrow) KeyBinding[size_t(wanted)]();
    if (!room) return false;
    std::copy(list->bindings, list->bindings + list->count, room);
    delete[] std::exchange(list->bindings, room);
    list->capacity = wanted;
    return true;
}

SaveLoadErr KeyMapList::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    static const SLTag kClasses[] = {{700, "KeyMappingBinding"}, kEndOfTags};
    enum Item { kCode, kCharacter, kModifiers, kObject, kAction };
    static const SLTag kItems[] = {{kCode, "VKey"},  {kCharacter, "CharCode"}, {kModifiers, "Mods"},
                                   {kObject, "Obj"}, {kAction, "Action"},      kEndOfTags};
    struct BindingLoader final : ISpecificObjectLoader {
        BindingLoader(HeapLoad& from, KeyMapList& to, int32_t at)
            : ISpecificObjectLoader(kClasses, 700, kItems), heapLoad(from), list(to), index(at) {}
        SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& item) override {
            KeyBinding& binding = list.bindings[index];
            switch (item.id) {
                case kCode:
                    return reader.ReadInt32(&binding.key.code);
                case kCharacter:
                    return reader.ReadInt32(&binding.key.character);
                case kModifiers:
                    return reader.ReadInt32(reinterpret_cast<int32_t*>(&binding.key.modifiers));
                case kObject:
                    // The object may not be loaded yet. The reference is registered with the list
                    // and the index, by which SwizzleReference stores the object later, so
                    // bindings must keep their places until EndLoadData.
                    return heapLoad.LoadReference(&list, index, &binding.object);
                default:
                    return reader.ReadInt32(reinterpret_cast<int32_t*>(&binding.action));
            }
        }
        HeapLoad& heapLoad;
        KeyMapList& list;
        const int32_t index;
    };
    struct Loader final : IGenericArrayLoader {
        Loader(HeapLoad& from, KeyMapList& to) : heapLoad(from), list(to) {}
        SaveLoadErr SetSize(int32_t size) override {
            // Drops what the list held before. The count is set before the elements come, because
            // LoadElement measures their index against it.
            list.Dispose(0);
            if (!KeepsRoomFor(&list, size)) return kSLNoMemory;
            list.count = size;
            return kSLDone;
        }
        SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
            return index < list.count ? BindingLoader(heapLoad, list, index).Load(reader) : kSLWrongContent;
        }
        HeapLoad& heapLoad;
        KeyMapList& list;
    };
    // Fields other than the bindings are the base class's business.
    if (tag.id != SaveTag("bindings")) return BasicObject::LoadObjectData(load, tag, field);
    return Loader(load, *this).Load(load.reader);
}
bool KeyMapList::SwizzleReference(int32_t index, BasicObject* target) {
    if (index < 0 || index >= count) return false;
    bindings[index].object = target;
    return true;
}

// Removes useless bindings, and sorts the others: a file can have any keys, in any order, for any object.
MgErr KeyMapList::EndLoadData(HeapLoad& load) {
    KeyBinding* const end = bindings + count;
    for (KeyBinding* binding = bindings; binding != end; binding++) {
        // A file may name the data controller instead of the control. This has to be resolved
        // before isWrong runs, which keeps only controls, apart from panel messages.
        if (ObjIsKindOf(binding->object, kFPDCOClass)) binding->object = static_cast<FPDCO*>(binding->object)->ddo;
        binding->object = WithoutTypeDef(binding->object);  // which the keys act on
    }
    const auto isWrong = [](const KeyBinding& binding) {
        const bool isForPanel = binding.action == KeyAction::PanelMessage;
        // A binding goes if its action lies above PanelMessage or if it has no key. A panel
        // message needs no object, since performAction sends it to the panel.
        return binding.action > KeyAction::PanelMessage || !int16_t(binding.key.code) ||
               !(isForPanel || ObjIsKindOf(binding.object, kDDOClass));
    };
    KeyBinding* last = std::remove_if(bindings, end, isWrong);
    // The sort is stable, so of several bindings with the same key the first in the file comes
    // first, and std::unique keeps that one.
    std::stable_sort(bindings, last, [](const KeyBinding& a, const KeyBinding& b) { return a.key < b.key; });
    last = std::unique(bindings, last, [](const KeyBinding& a, const KeyBinding& b) { return a.key == b.key; });
    count = int32_t(last - bindings);
    return BasicObject::EndLoadData(load);
}

MgErr KeyMapList::Dispose(int32_t) {
    // The pointer is emptied along with the deletion, so a second call does no harm and the list
    // can be filled again.
    delete[] std::exchange(bindings, nullptr);
    count = capacity = 0;
    return kErrNone;
}
MgErr KeyMapList::CompleteCopy(BasicObject* source, int32_t mode) {
    const auto* const from = static_cast<const KeyMapList*>(source);
    // Emptied before anything can fail, so that this object never deletes or overwrites the
    // source's array.
    bindings = nullptr;
    count = capacity = 0;
    if (const MgErr err = BasicObject::CompleteCopy(source, mode)) return err;
    if (!KeepsRoomFor(this, from->count)) return kErrNoMemory;
    // The bindings still name the same objects as in the source. RedirectToScratch is the step
    // that exchanges them.
    std::copy(from->bindings, from->bindings + from->count, bindings);
    count = from->count;
    return kErrNone;
}
void KeyMapList::RedirectToScratch() {
    for (int32_t i = 0; i < count; i++) bindings[i].object = oGetScratch(bindings[i].object);
    BasicObject::RedirectToScratch();
}
uint32_t KeyMapList::Traverse(ObjTraversal& walk) {
    // The function is called for the list alone. The objects in the bindings aren't visited from
    // here, since the list only refers to them. A reply with kReplyEndsWalk leaves out the second
    // call.
    uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply;
}

// The index may be anything from 0 to count. With 3 bindings and index 1, the bindings 1 and 2
// move to 2 and 3, from the back so that none is overwritten. The slot keeps its old content until
// the caller fills it.
MgErr KeyMapList::insertSpaceAt(int32_t index) {
    if (!KeepsRoomFor(this, count + 1)) return kErrNoMemory;
    std::copy_backward(bindings + index, bindings + count, bindings + count + 1);
    count++;
    return kErrNone;
}
void KeyMapList::deleteSpaceAt(int32_t index) {
    if (index < 0 || index >= count) {
        DbgMsg(kDWarnInternal) << "Bad index value in KeyMap::deleteSpaceAt";
        return;
    }
    std::copy(bindings + index + 1, bindings + count, bindings + index);
    count--;
}

// The map.

static SuperCluster* PanelOf(const ObjectHeap* heap) {
    const OHExtension* const extension = heap->kind == kPanelHeap ? HeapExtension(heap) : nullptr;
    const bool isPanel = extension && ObjIsKindOf(extension->root, kFrontPanelClass);
    return isPanel ? static_cast<SuperCluster*>(extension->root) : nullptr;
}

// Without a list, or with one of another class, m_list stays null. The lookups take that as no
// bindings, so reading never creates a list.
KeyMap::KeyMap(ObjectHeap* heap) : m_heap(heap) {
    const SuperCluster* const panel = PanelOf(heap);
    if (panel && panel->keyMappingList && ObjClassId(panel->keyMappingList) == KeyMapList::kClass)
        m_list = static_cast<KeyMapList*>(panel->keyMappingList);
}
// Returns whether there is a list now. Only bind needs one, so panels without bound keys don't get
// a list to save.
bool KeyMap::create() {
    SuperCluster* const panel = PanelOf(m_heap);
    if (m_list || !panel) return m_list;
    m_list = static_cast<KeyMapList*>(NewObject(m_heap, 0, KeyMapList::kClass));
    if (!m_list) return false;
    m_list->owner = panel;
    panel->keyMappingList = m_list;
    return true;
}

// The place of the key, or the one where it belongs. With codes 2, 5 and 9, key 5 gives 1, key 6
// gives 2 and key 10 gives 3, which is past the end, so find checks the range and compares the
// key.
int32_t KeyMap::findIndex(const QXKey& key) const {
    if (!m_list) return 0;
    const KeyBinding *const begin = m_list->bindings, *const end = begin + m_list->count;
    return int32_t(std::lower_bound(begin, end, key, [](const KeyBinding& a, const QXKey& b) { return a.key < b; }) -
                   begin);
}
const KeyBinding* KeyMap::find(const QXKey& key) const {
    const int32_t index = findIndex(key);
    const bool isThere = m_list && index < m_list->count && m_list->bindings[index].key == key;
    // Points into the array, so it only holds until the next change to the bindings.
    return isThere ? &m_list->bindings[index] : nullptr;
}
BasicObject* KeyMap::lookupTarget(const QXKey& key) const {
    const KeyBinding* const binding = find(key);
    return binding ? binding->object : nullptr;
}
int32_t KeyMap::indexOf(const BasicObject* object, KeyAction action) const {
    // The array is sorted by key, not by object, so all bindings have to be looked through.
    for (int32_t i = 0; m_list && i < m_list->count; i++) {
        if (m_list->bindings[i].object == object && m_list->bindings[i].action == action) return i;
    }
    return -1;
}
const KeyBinding* KeyMap::findByTarget(const BasicObject* object, KeyAction action) const {
    if (action == KeyAction::PanelMessage) DbgMsg(kDWarnInternal) << "This function not supported for this action";
    const int32_t index = indexOf(object, action);
    return index < 0 ? nullptr : &m_list->bindings[index];
}
std::vector<KeyBinding> KeyMap::all() const {
    return m_list ? std::vector<KeyBinding>(m_list->bindings, m_list->bindings + m_list->count)
                  : std::vector<KeyBinding>();
}
std::vector<KeyBinding> KeyMap::bindingsOf(const BasicObject* object) const {
    std::vector<KeyBinding> found = all();
    std::erase_if(found, [object](const KeyBinding& binding) { return binding.object != object; });
    return found;
}

// Either part can be missing: without an object the key is freed, and without a key the object
// loses this action. Otherwise the key goes to this object, even if another one had it.
MgErr KeyMap::bind(const QXKey& key, BasicObject* object, KeyAction action) {
    if (!key.isMappable()) DbgMsg(kDWarnInternal) << "This key should not be mapped.";
    if (!object) {
        unbindKey(key);
        return kErrNone;
    }
    if (!int16_t(key.code)) {
        unbindTarget(object, action);
        return kErrNone;
    }
    // Room is made before the old binding is removed. If memory runs out, nothing has changed yet,
    // and insertSpaceAt further down finds its room already there.
    if (!create() || !KeepsRoomFor(m_list, m_list->count + 1)) return kErrNoMemory;
    // Must come before findIndex, since a removal shifts the bindings behind it. An object has one
    // key for each action, but panel messages can have many keys.
    if (action != KeyAction::PanelMessage) unbindTarget(object, action);
    const int32_t index = findIndex(key);
    // If the key is bound already, its binding is overwritten in place. The order stays right,
    // because the key is the same.
    if (!find(key)) m_list->insertSpaceAt(index);
    m_list->bindings[index] = {key, object, action};
    return kErrNone;
}
BasicObject* KeyMap::unbindKey(const QXKey& key) {
    const KeyBinding* const binding = find(key);
    if (!binding) return nullptr;
    // Read before the removal, after which the pointer leads to the next binding.
    BasicObject* const object = binding->object;
    m_list->deleteSpaceAt(int32_t(binding - m_list->bindings));
    return object;
}
void KeyMap::unbindTarget(const BasicObject* object, KeyAction action) {
    if (const int32_t index = indexOf(object, action); index >= 0) m_list->deleteSpaceAt(index);
}
void KeyMap::clear() {
    // The array and its capacity stay for later bindings.
    if (m_list) m_list->count = 0;
}

// Removes all bindings to the object, so that no key leads to an object that has gone. If the
// object is the list itself, the panel just lets go of it.
void KeyMapForgetObject(const BasicObject* object) {
    SuperCluster* const panel = PanelOf(object->heap);
    if (!panel || panel == object || !panel->keyMappingList) return;
    if (panel->keyMappingList == object) {
        panel->keyMappingList = nullptr;
        return;
    }
    if (ObjClassId(panel->keyMappingList) != KeyMapList::kClass) return;
    auto* const list = static_cast<KeyMapList*>(panel->keyMappingList);
    KeyBinding* const end = list->bindings + list->count;
    const auto isIts = [object](const KeyBinding& binding) { return binding.object == object; };
    // The remaining bindings keep their order, so the array is still sorted.
    list->count = int32_t(std::remove_if(list->bindings, end, isIts) - list->bindings);
}

// What bound keys do.

bool EnterToggles(const BasicObject* boolean) {
    // Without the setting the look isn't asked for, and Enter toggles any boolean. With it, radio
    // buttons and check boxes are left out.
    const BooleanLook look = GetSetting("enterTogglesOnlyButtons") ? BooleanSystemLook(boolean) : kOwnLook;
    return look != kSystemRadioButton && look != kSystemCheckBox;
}
// Makes the Enter key and the characters CR and LF into Return, the form in which bindings hold
// it. An Enter that only ends an edit is left alone.
void KeyMap::normalizeKey(QXKey* key) const {
    constexpr uint32_t kEndsEdit = 0x100;
    const bool isEnter = (key->code == vkEnter && !(key->modifiers & kEndsEdit)) ||
                         (key->code == vkAscii && (key->character == '\r' || key->character == '\n'));
    if (!isEnter) return;
    const BasicObject* const focus = FindKeyNavigationOwner(m_heap);
    // A boolean with the focus that Enter toggles needs the key for itself, so it isn't made into
    // Return and doesn't reach that binding.
    if (ObjIsKindOf(focus, kBooleanClass) && EnterToggles(focus)) return;
    key->code = vkReturn;
    // Characters count in comparisons, so a leftover CR would keep the key from matching.
    key->character = 0;
}
static QXKey KeyOf(const WEvent& event) {  // the character only counts for keys without a name
    const bool isCharacter = event.input.virtualKey == vkAscii;
    return {event.input.virtualKey, isCharacter ? int32_t(event.input.character) : 0, event.input.modifiers};
}
BasicObject* KeyMap::targetForEvent(const WEvent& event) const {
    QXKey key = KeyOf(event);
    normalizeKey(&key);
    return key.code ? lookupTarget(key) : nullptr;
}

namespace {

// Carries out one bound action on one object. The event is held by reference, so this must not
// outlive it. m_lives watches the control through all steps, since the program may remove it in
// any of them.
class BoundAction {
public:
    BoundAction(ObjectHeap* heap, BasicObject* object, const WEvent& event)
        : m_heap(heap), m_object(object), m_lives(object), m_event(event) {}
    uint32_t Run(KeyAction action, ActionRecord& record);

private:
    uint32_t Focus(ActionRecord& record);
    uint32_t Toggle(bool continues);
    uint32_t Step(KeyAction action, bool continues);
    uint32_t AfterFocus(KeyAction action, ActionRecord& record);
    uint32_t Send(BasicObject* object, uint32_t action, ActionRecord& record, bool continues, uint32_t toldAction);

    ObjectHeap* const m_heap;
    BasicObject* const m_object;
    const ObjWatcher m_lives;
    const WEvent& m_event;
};

// Sends an action to an object. continues: it belongs to an operation that undo knows already. Dialogs are told of
// toldAction instead.
uint32_t BoundAction::Send(BasicObject* object, uint32_t action, ActionRecord& record, bool continues,
                           uint32_t toldAction) {
    ObjectHeap* const top = HeapGetTop(m_heap);
    const bool isNested = top != m_heap;
    NewDoEventContext context;
    const ObjWatcher lives(object);
    // What changes in a cluster or an array goes into the value that the program has written last.
    if (!IsTopLevelDDO(object, true) && !ShowNewestValue(object)) return 0;
    // Only the first failure here is reported as one: a value whose panel has closed gives 0, an
    // object without a path gives kReplyFailed.
    if (!ObjBuildDoitPath(object, {.includeSubPanels = true})) return kReplyFailed;
    record.heap = m_heap;
    uint32_t reply = 0;
    // A panel in a subpanel is reached from the root of the outermost panel, along a path that
    // crosses the subpanels. The reply stays 0 in that case.
    if (isNested)
        HeapExtension(top)->root->Doit(context.First(), action, record);
    else
        reply = continues ? HeapDoit(m_heap, context.First(), action, record)
                          : HeapDoitEx(m_heap, context.First(), action, record);
    // A key event is only reported if it has brought the focus to the object; other actions are
    // reported in any case, as long as the objects exist.
    if (lives && m_lives && (action != kEventAction || FocusOf(object->heap) == object))
        DlgDispatchEvent(m_heap, context.First(), reply, &record, toldAction);
    return reply;
}

uint32_t BoundAction::Focus(ActionRecord& record) {
    // Only the record's event is changed. m_event keeps the real key for a toggle or a step that
    // follows.
    record.event.input.virtualKey = vkHotKeyFocus;
    record.text.start = 0;
    record.text.end = INT_MAX;
    return Send(m_object, kEventAction, record, false, kEventAction);
}

// Switches the control over. Another control that has the focus keeps it, perhaps in a subpanel: its text is taken over
// first, since the program may need both, and selected again afterwards.
uint32_t BoundAction::Toggle(bool continues) {
    if (!m_object->IsKindOf(kBooleanClass) && !m_object->IsKindOf(kTernaryClass)) {
        DbgMsg(kDWarnInternal) << "Toggle only works on boolean or ternary controls";
        return kReplyFailed;
    }
    if (m_event.what == weKeyRepeat) return kReplyConsumed;  // a key that is held switches once
    const UsersPlace user(m_heap);
    // If the control has the focus itself, there is no other edit to finish and nothing to give
    // back.
    const bool isElsewhere = user.Control() != m_object;
    if (isElsewhere) FinishKeyFocusEdit(m_heap);
    // Taking over the other control's text can run code that removes this one.
    if (!m_lives) return kReplyFailed;
    ActionRecord record;
    record.event = m_event;
    const uint32_t reply = Send(m_object, kToggleAction, record, continues, kToggleAction);
    if (m_lives && isElsewhere) user.Return(true);
    return reply;
}
uint32_t BoundAction::Step(KeyAction action, bool continues) {
    if (!m_object->IsKindOf(kNumericClass)) {
        DbgMsg(kDWarnInternal) << "Increment only works on numeric controls";
        return kReplyFailed;
    }
    ActionRecord record;
    // A fresh record with the original key, since the caller's may hold vkHotKeyFocus by now.
    // Dialogs hear of kTrackAction for a step in either direction.
    record.event = m_event;
    return Send(m_object, action == KeyAction::Increment ? kStepUpAction : kStepDownAction, record, continues,
                kTrackAction);
}
uint32_t BoundAction::AfterFocus(KeyAction action, ActionRecord& record) {
    const bool toggles = action == KeyAction::Toggle;
    // Checked before the focus moves, so that a control of the wrong class doesn't get it for
    // nothing.
    if (toggles && !m_object->IsKindOf(kBooleanClass) && !m_object->IsKindOf(kTernaryClass)) {
        DbgMsg(kDWarnInternal) << "ToggleAndFocus only works on boolean or ternary controls";
        return kReplyFailed;
    }
    const uint32_t reply = Focus(record);
    if (reply & kReplyFailed || !m_lives) return reply;
    const BasicObject* const focus = FocusOf(m_heap);
    // For a step, the focus may also be at a part that the control owns directly; a toggle needs
    // it at the control itself. If the control hasn't taken the focus, its value stays as it is.
    const bool hasFocus = focus && (focus == m_object || (!toggles && focus->owner == m_object));
    if (!hasFocus) return reply;
    // Passed as a continuation, so that undo sees the focus and the new value as one operation.
    // The reply has the bits of both.
    return reply | (toggles ? Toggle(true) : Step(action, true));
}

uint32_t BoundAction::Run(KeyAction action, ActionRecord& record) {
    switch (action) {
        case KeyAction::Focus:
            return Focus(record);
        case KeyAction::Toggle:
            return Toggle(false);
        case KeyAction::ToggleAndFocus:
            return AfterFocus(KeyAction::Toggle, record);
        case KeyAction::Increment:
        case KeyAction::Decrement:
            return Step(action, false);
        case KeyAction::IncrementAndFocus:
            return AfterFocus(KeyAction::Increment, record);
        case KeyAction::DecrementAndFocus:
            return AfterFocus(KeyAction::Decrement, record);
        case KeyAction::PanelMessage:
            return Send(m_object, kPanelMessageAction, record, false, kPanelMessageAction);
    }
    return 0;
}

}  // namespace

uint32_t KeyMap::performAction(const WEvent& event, ActionRecord& record) {
    // Made and normalized as in targetForEvent, or a key that was found there would be missed
    // here.
    QXKey key = KeyOf(event);
    normalizeKey(&key);
    const KeyBinding* const found = find(key);
    if (!found) {
        DbgMsg(kDWarn) << "This key must be bound";
        return 0;
    }
    // A copy, because the action may run code that changes the bindings and moves the array.
    const KeyBinding binding = *found;
    // A panel message goes to the panel itself, whatever object the binding names.
    BasicObject* const object = binding.action == KeyAction::PanelMessage ? PanelOf(m_heap) : binding.object;
    return BoundAction(m_heap, object, event).Run(binding.action, record);
}

// Help.

MgErr KeyMap::actionName(KeyAction action, std::string* out) {
    out->clear();
    // Actions count from 0 and items from 1, so action 0 has item 1.
    return AppendText(kActionNames, int32_t(action) + 1, out);
}
MgErr KeyMap::describeBindings(const BasicObject* object, std::string* text) const {
    const std::vector<KeyBinding> bindings = bindingsOf(object);
    // Without bindings the text stays as it is, with no empty heading.
    if (bindings.empty()) return kErrNone;
    std::string all;
    MgErr err = AppendText(kHelpHeadings, 1, &all);
    // A colon follows the heading, and commas come between the bindings, as in "Heading: F2-->A,
    // F3-->B".
    const char* between = ": ";
    for (size_t i = 0; i < bindings.size() && !err; i++) {
        std::string key, action;
        err = bindings[i].key.nameText(&key);
        if (!err) err = actionName(bindings[i].action, &action);
        if (!err) all += between + key + "-->" + action;
        between = ", ";
    }
    // The text is only touched once all names have been found. The bindings go in front of it,
    // with an empty line between.
    if (!err) *text = all + "\n\n" + *text;
    return err;
}
