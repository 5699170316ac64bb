/*
 * Builds and frees the parts of event records that need more than a plain initialiser: owned
 * copies of values, texts and paths, and keys translated into what programs read. The constructors
 * copy what the raiser passes, so the raiser keeps its own, and the destructors free the copies. A
 * text or value that can't be copied throws bad_alloc, which RaiseEvent and RaiseQuestion turn
 * into false.
 */
#include "events/EventRecords.h"

#include <iterator>
#include <string_view>

#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Paths.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "typedesc/TypeText.h"

namespace {

// The modifier of each key in EventKeys.
constexpr uint32_t kKeyBits[] = {0x2, 0x10, 0x40, 0x8, 0x1};

// What programs get for the virtual key of an InputEvent. Programs know both tables, so they never change.
constexpr uint8_t kEventKeys[80] = {0,  10, 1,  11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 23, 26, 27, 28, 29, 30,
                                    31, 32, 33, 34, 35, 36, 37, 0,  0,  54, 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
                                    0,  0,  0,  0,  0,  22, 3,  4,  5,  6,  7,  8,  9,  24, 25, 2,  50, 51, 52, 53,
                                    38, 39, 40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 0,  0,  0,  55, 56, 57, 58, 0};
// Entry 27 of kEventKeys is 0, so "no key" survives both directions: 0 becomes 27, and 27 becomes
// 0.
constexpr uint16_t kNoKey = 27, kCharacterInBothBytes = 29;

void* CopyOfValue(const TDImpPtr& type, const void* value) {
    if (!value) return nullptr;
    // At least one byte, so that a type without data still gets a block and null keeps meaning "no
    // value".
    void* const copy = DSNewPClr(std::max(type.DataSize(), 1u));
    if (!copy) throw std::bad_alloc();
    if (type.CopyData(value, copy)) {
        DSDisposePtr(static_cast<UPtr>(copy));
        throw std::bad_alloc();
    }
    return copy;
}
void DropValue(const TDImpPtr& type, void* value) {
    if (!value) return;
    // What the value holds goes first, while the block that leads to it still exists.
    type.DeflateDataEx(value, true);
    DSDisposePtr(static_cast<UPtr>(value));
}

}  // namespace

EventText::EventText(LStrHandle text) : EventText(TextOf(text).data(), TextOf(text).size()) {}
// The first byte is the length: 3 'a' 'b' 'c' gives "abc". Null gives an empty text.
EventText::EventText(ConstPStr text)
    : EventText(text ? reinterpret_cast<const char*>(text + 1) : nullptr, text ? text[0] : 0) {}
EventText::EventText(const char* text, size_t length) {
    // An empty text gets no handle, so Get answers null for it.
    if (length && SetText(&m_text, std::string_view(text, length))) throw std::bad_alloc();
}
EventText::~EventText() {
    if (m_text) DSDisposeHandle(reinterpret_cast<UHandle>(m_text));
}

EventPath::EventPath(Path path) : m_path(path) {
    // FPathToPath replaces the borrowed path with a copy. After a failure m_path must not stay the
    // caller's, because the destructor would destroy it.
    if (path && FPathToPath(&m_path)) m_path = FNotAPath(nullptr);
}
EventPath::~EventPath() {
    if (m_path) FDestroyPath(&m_path);
}

// EventArray copies and frees by the type answered here. The holder is static because a reference
// leaves the function.
const TDImpPtr& TypeOfTexts() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText("array string"); });
}
const TDImpPtr& TypeOfPaths() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText("array path"); });
}
const TDImpPtr& TypeOfObjectRefs() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText("array u32"); });
}
const TDImpPtr& TypeOfDragData() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText("array cluster { string \"data name\", variant \"drag data\" }"); });
}

EventKeys::EventKeys(uint32_t modifiers) {
    for (size_t i = 0; i < std::size(keys); i++) keys[i] = (modifiers & kKeyBits[i]) != 0;
}
// Bits without a key are lost: 0x92 gives the keys 1, 1, 0, 0, 0, and these give 0x12.
uint32_t EventKeys::Modifiers() const {
    uint32_t modifiers = 0;
    for (size_t i = 0; i < std::size(keys); i++)
        if (keys[i]) modifiers |= kKeyBits[i];
    return modifiers;
}

ValueChangedD::ValueChangedD(const EventD& header, const void* oldOne, const void* newOne, const TDImpPtr& type)
    : EventD(header), oldValue(CopyOfValue(type, oldOne)), newValue(nullptr), valueType(type) {
    try {
        newValue = CopyOfValue(type, newOne);
    } catch (const std::bad_alloc&) {
        // The destructor doesn't run when a constructor throws, so the first copy has to be freed
        // here.
        DropValue(type, oldValue);
        throw;
    }
}
ValueChangedD::~ValueChangedD() {
    DropValue(valueType, oldValue);
    DropValue(valueType, newValue);
}

MouseWheelD::MouseWheelD(const EventD& header, Point place, int32_t wheelAmount, uint32_t flag, uint32_t modifiers)
    : EventD(header),
      where(place),
      amount(wheelAmount),
      axis(static_cast<uint16_t>((flag & 0xFF) ^ 1)),
      buttons{(modifiers & 0x400) != 0, (modifiers & 0x2000) != 0, (modifiers & 0x4000) != 0},
      platform((modifiers & 0x20) != 0),
      keys(modifiers) {}

// Codes from 80 on lie beyond the table and give 0, like keys without an entry.
uint16_t EventVirtualKey(uint16_t virtualKey) {
    return virtualKey < std::size(kEventKeys) ? kEventKeys[virtualKey] : uint16_t{0};
}
uint16_t InputVirtualKey(uint16_t eventVirtualKey) {
    // Without this test 0 would match the table's first entry and give 0 instead of kNoKey.
    if (!eventVirtualKey) return kNoKey;
    for (uint16_t i = 0; i < std::size(kEventKeys); i++)
        if (kEventKeys[i] == eventVirtualKey) return i;
    return kNoKey;
}

// For virtual key 29 the bytes are swapped: 0x4142 becomes 0x4241, as the cast cuts off what the
// shift moves above 16 bits.
static uint16_t CharacterOf(const InputEvent& key) {
    const auto character = static_cast<uint16_t>(key.character);
    return key.virtualKey == kCharacterInBothBytes ? static_cast<uint16_t>(character << 8 | character >> 8) : character;
}
// CharacterOf has to see the InputEvent's own code, since EventVirtualKey turns 29 into 54.
KeyEventD::KeyEventD(const EventD& header, const InputEvent& key, uint32_t focusRef)
    : EventD(header),
      character(CharacterOf(key)),
      virtualKey(EventVirtualKey(key.virtualKey)),
      scanCode(key.scanCode),
      bits(key.modifiers, 0x80, 0x20),
      keys(key.modifiers),
      focus(focusRef) {}

// Copies the array; the caller keeps its handle.
SelectionChgD::SelectionChgD(const EventD& header, UHandle selection) : EventD(header), objects(selection) {}
