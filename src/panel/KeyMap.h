// Keys that a panel has bound to its controls: pressing one operates its control, whatever has the focus. Dialogs have
// their hot keys by this, and the button that Return presses. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "heapobjs/Actions.h"

// A key. Of the modifiers only kShiftModifier and kMenuModifier tell keys apart.
struct QXKey {
    int32_t code = 0;  // VirtualKey
    int32_t character = 0;
    uint32_t modifiers = 0;

    // kErrBadValue when no key has the name. An empty name yields an empty key.
    static QXKey fromName(std::string_view name, bool menuModifier, bool shift, MgErr* status);
    bool isMappable() const;
    MgErr nameText(std::string* out) const;
    bool operator==(const QXKey& other) const;
    bool operator<(const QXKey& other) const;
};

enum class KeyAction : uint32_t {  // saved in panels: never renumber them
    Focus = 0,
    Toggle = 1,  // leaves the focus where it is; so do Increment and Decrement
    ToggleAndFocus = 2,
    Increment = 3,
    IncrementAndFocus = 4,
    Decrement = 5,
    DecrementAndFocus = 6,
    PanelMessage = 7,  // for the panel, not for a control
};

struct KeyBinding {
    QXKey key;
    BasicObject* object;
    KeyAction action;
};

class KeyMapList final : public BasicObject {  // the bindings of a panel, as it saves them
public:
    static constexpr int32_t kClass = 257;
    int32_t count;
    int32_t capacity;
    KeyBinding* bindings;  // sorted by keys, each of which occurs once; owned by the list

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    bool SwizzleReference(int32_t index, BasicObject* target) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;

    MgErr insertSpaceAt(int32_t index);
    void deleteSpaceAt(int32_t index);
};

// True when Enter switches a boolean control that has the focus. A setting limits this to buttons.
bool EnterToggles(const BasicObject* boolean);

class KeyMap {  // the bindings of one panel; made for a single operation
public:
    explicit KeyMap(ObjectHeap* heap);

    const KeyBinding* find(const QXKey& key) const;  // the three find functions answer null for none
    BasicObject* lookupTarget(const QXKey& key) const;
    const KeyBinding* findByTarget(const BasicObject* object, KeyAction action) const;
    std::vector<KeyBinding> bindingsOf(const BasicObject* object) const;
    std::vector<KeyBinding> all() const;

    // Binds a key to a control. Each key has one control, and each control one key for each action: the last binding
    // counts. With a null object, or an empty key, this only removes the old binding. Nothing changes when memory runs
    // out.
    MgErr bind(const QXKey& key, BasicObject* object, KeyAction action);
    BasicObject* unbindKey(const QXKey& key);  // answers the object that had the key
    void unbindTarget(const BasicObject* object, KeyAction action);
    void clear();

    // Turns the Enter keys into Return, unless the control with the focus uses them.
    void normalizeKey(QXKey* key) const;
    BasicObject* targetForEvent(const WEvent& key) const;
    uint32_t performAction(const WEvent& key, ActionRecord& record);  // reply bits

    // Puts the object's keys in front of its help.
    MgErr describeBindings(const BasicObject* object, std::string* text) const;
    static MgErr actionName(KeyAction action, std::string* out);

private:
    int32_t findIndex(const QXKey& key) const;
    int32_t indexOf(const BasicObject* object, KeyAction action) const;
    bool create();

    ObjectHeap* const m_heap;
    KeyMapList* m_list = nullptr;
};
