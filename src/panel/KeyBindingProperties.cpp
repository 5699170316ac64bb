/*
 * Reads and writes a control's key binding as a cluster, by way of the KeyMap of its panel. Both
 * directions first check the shape of the cluster, and do nothing when there is no data. Two
 * neighbouring actions share one cluster, whose first flag chooses between them, so a write binds
 * one of them and unbinds the other.
 */
#include "heapobjs/DocMods.h"
#include "mgcore/ResourceManager.h"
#include "panel/ControlProperties.h"
#include "panel/KeyMap.h"
#include "qxrt/Errors.h"
#include "qxrt/Windows.h"
#include "windows/Input.h"

static constexpr uint32_t kKeysChanged = 0x21000000;

// Focus is its own partner, and the caller sees from this that there is nothing else to unbind.
static constexpr KeyAction OtherOfPair(KeyAction first) {
    return first == KeyAction::Focus ? first : KeyAction(uint32_t(first) + 1);
}

// True for a cluster of these elements: for pairs, the flag for the second action; two modifiers; the key's name.
static bool IsBindingValue(const QXDataPtr& value, bool isPair) {
    // isPair counts as 0 or 1 in sums here and below: a pair has four elements with the name at
    // index 3, Focus has three with the name at index 2.
    if (!value.type.IsCluster() || value.ArrayElementCount() != 3 + isPair) return false;
    for (int32_t i = 0; i < 2 + isPair; i++)
        if (!value.Element(i).type.IsBoolean()) return false;
    return true;
}

static uint32_t ReadBinding(BasicObject* object, KeyAction first, PropCall& call) {
    const QXDataPtr value = call.Value();
    const bool isPair = first != KeyAction::Focus;
    if (!value.data) return 0;
    if (!IsBindingValue(value, isPair)) return call.Fail(kErrBadArg);
    QXKey key;
    bool isSecond = false;
    if (object->heap->kind == kPanelHeap) {
        const KeyMap keys(object->heap);
        const KeyBinding* binding = keys.findByTarget(object, first);
        if (!binding && isPair) {
            binding = keys.findByTarget(object, OtherOfPair(first));
            isSecond = binding != nullptr;
        }
        if (binding) key = binding->key;
    }
    constexpr int32_t kKeyNames = 11109;
    // The name of a code is the item after its number, so code 5 has item 6. QXKey::fromName
    // searches the same list with the same offset.
    const std::string name = key.code ? GetAppIndString(kKeyNames, key.code + 1) : std::string();
    const auto give = [&](int32_t index, bool on) { *static_cast<uint8_t*>(value.Element(index).data) = on; };
    if (isPair) give(0, isSecond);
    give(isPair, key.modifiers & kMenuModifier);
    give(isPair + 1, key.modifiers & kShiftModifier);
    return call.Fail(value.Element(isPair + 2).SetString(name));
}

uint32_t KeyBindingProperty(BasicObject* object, KeyAction first, PropCall& call) {
    if (call.IsRead()) return ReadBinding(object, first, call);
    const QXDataPtr value = call.Value();
    const bool isPair = first != KeyAction::Focus;
    if (!value.data) return 0;
    if (!IsBindingValue(value, isPair)) return call.Fail(kErrBadArg);
    if (object->objFlags & kObjIndicator) return call.Fail(kErrIsIndicator);
    const auto take = [&](int32_t index) { return *static_cast<const uint8_t*>(value.Element(index).data) != 0; };
    std::string name;
    if (const MgErr err = value.Element(isPair + 2).GetString(&name)) return call.Fail(err);
    MgErr err = kErrNone;
    const QXKey key = QXKey::fromName(name, take(isPair), take(isPair + 1), &err);
    if (err) return call.Fail(err);
    if (!key.isMappable()) return call.Fail(kErrBadValue);
    const bool isSecond = isPair && take(0);
    const KeyAction action = isSecond ? OtherOfPair(first) : first, other = isSecond ? first : OtherOfPair(first);
    KeyMap keys(object->heap);
    // Nothing changes if the action has this key already, or if an empty name comes while neither
    // action has a key. If just the other action has one, the empty name must go on to remove it.
    if (const KeyBinding* now = keys.findByTarget(object, action);
        now ? now->key == key : !key.code && !keys.findByTarget(object, other))
        return 0;
    // Has to be looked up before the first unbinding: the new key may take Return from another
    // control, or this control may give it up.
    BasicObject* const before = keys.lookupTarget({vkReturn});
    if (other != action) keys.unbindTarget(object, other);
    if ((err = keys.bind(key, object, action))) return call.Fail(err);
    BasicObject* const after = keys.lookupTarget({vkReturn});
    for (BasicObject* const button : {before, after})
        if (button && before != after) oUpdate(button, 0);  // the button that Return presses has a ring
    SetHeapDocMod(object->heap, kKeysChanged);
    return kReplyLookChanged;
}
