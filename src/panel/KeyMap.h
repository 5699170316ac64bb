// Keys that a panel has bound to its controls: pressing one operates its control, whatever has the focus. Dialogs have
// their hot keys so, and the button that Return presses. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "heapobjs/Actions.h"

// Of the modifiers only kShiftModifier and kMenuModifier tell keys apart.
struct QXKey {
    int32_t code = 0;  // VirtualKey
    int32_t character = 0;
    uint32_t modifiers = 0;

    // 1077 for a name that no key has. An empty name is no key.
    static QXKey fromName(std::string_view name, bool menuModifier, bool shift, MgErr* status);
    bool isMappable() const;
    MgErr nameText(std::string* out) const;
    bool operator==(const QXKey& other) const;
    bool operator<(const QXKey& other) const;
};

enum class KeyAction : uint32_t {  // saved in panels: never renumber them
    Focus = 0,
    Toggle = 1,  // without the focus, as the next but one and so on
    ToggleAndFocus = 2,
    Increment = 3,
    IncrementAndFocus = 4,
    Decrement = 5,
    DecrementAndFocus = 6,
    PanelMessage = 7,  // of no control
};

struct KeyBinding {
    QXKey key;
    BasicObject* object;
    KeyAction action;
};

class KeyMapList final : public BasicObject {  // as it is saved
public:
    static constexpr int32_t kClass = 257;
    int32_t count;
    int32_t capacity;
    KeyBinding* bindings;  // by their keys, of which there is each once; owned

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

// Enter presses a switch that has the focus. Some want that only of buttons.
bool EnterToggles(const BasicObject* boolean);

class KeyMap {  // of one panel, for the length of an operation
public:
    explicit KeyMap(ObjectHeap* heap);

    const KeyBinding* find(const QXKey& key) const;  // null for none, as the next two
    BasicObject* lookupTarget(const QXKey& key) const;
    const KeyBinding* findByTarget(const BasicObject* object, KeyAction action) const;
    std::vector<KeyBinding> bindingsOf(const BasicObject* object) const;
    std::vector<KeyBinding> all() const;

    // A key has one control, and a control one key for each action: the last that was bound. No control, or no key,
    // only takes away. Nothing changes when memory runs out.
    MgErr bind(const QXKey& key, BasicObject* object, KeyAction action);
    BasicObject* unbindKey(const QXKey& key);  // whose it was
    void unbindTarget(const BasicObject* object, KeyAction action);
    void clear();

    // What the control with the focus leaves of the Enter keys is Return.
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
