/*
 * Makes a string control offer items, each with a name that is shown and a value that is stored.
 * The names are in a list part, the values in `values`; where one of the two is lacking, the other
 * serves for both. StoreTyped, TakeItem, Step and OpenMenu turn a text or an item into a value,
 * while NameOfValue goes the other way for display and finds currentItem anew. Calls that display
 * the value or open a menu can run programs that delete the object, so an ObjWatcher is checked
 * before the object is used after them.
 */
#include "controls/ComboBox.h"

#include <algorithm>
#include <cstring>

#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "controls/Ring.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Templates.h"
#include "qxrt/Errors.h"
#include "saveload/ObjectLoaders.h"
#include "tables/Listbox.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

static HeapClassRegistration<StdComboBox> gClass(kComboBoxClass, "Combo Box", kStringClass, "DDO ");

// The first three are tied to their members; LoadObjectData reads the two that are saved by class.
static const SaveField kFields[] = {
    Saved<&StdComboBox::selLabFlags>("selLabFlags", kSaveInt32),
    Saved<&StdComboBox::selLabData>("selLabData", kSaveInt32),
    Saved<&StdComboBox::cboxTdOffset>("cboxTdOffset", kSaveInt32),
    SavedByClass("comboBoxIndex"),
    SavedByClass("comboBoxValues"),
};
const HeapObjSaveTable& StdComboBox::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
SaveLoadErr StdComboBox::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    // Holds the address of the handle, not the handle itself, because setting the size may create
    // or move the array.
    struct Loader final : IGenericArrayLoader {
        explicit Loader(LStrArrayHandle* to) : texts(to) {}
        SaveLoadErr SetSize(int32_t size) override { return MgErrToSaveLoadErr(LStrArraySetSize(texts, size)); }
        SaveLoadErr LoadElement(LoadFormat& reader, int32_t i) override { return reader.ReadLStr(&(**texts)->elt[i]); }
        LStrArrayHandle* texts;
    };
    if (tag.id == SaveTag("comboBoxIndex")) return load.reader.ReadInt32(&currentItem);
    if (tag.id == SaveTag("comboBoxValues")) return Loader(&values).Load(load.reader);
    return StdString::LoadObjectData(load, tag, field);
}

// Of the combo box the template has only the options.
BasicObject* StdComboBox::Init(Point place, int16_t templateId) {
    if (!StdString::Init(place, templateId)) return nullptr;
    ObjTemplate from(FourCC("SLbO"), templateId);
    if (!from) return nullptr;
    selLabFlags = from.Data().ReadUInt32();
    // No item is known until NameOfValue has looked for the value.
    currentItem = -1;
    if (Part* list = FindPart(this, kItemListPart)) {
        list->masterPart = kFramePart;
        ShowHideComboParts(this, false);
    } else {
        // Without a list, kMatchesCase is off whatever the template says.
        selLabFlags &= ~uint32_t{kMatchesCase};
    }
    // Checked once at the end, so a failed read of the options above also makes Init fail.
    return from.Data().Status() ? nullptr : this;
}
MgErr StdComboBox::Dispose(int32_t mode) {
    LStrArraySetSize(&values, 0);
    return StdString::Dispose(mode);
}
MgErr StdComboBox::CompleteCopy(BasicObject* source, int32_t mode) {
    // At this point the copy still has the handle of the source's array. It is cleared before
    // anything can fail, so that disposing of a half-made copy doesn't free the strings of the
    // source.
    const LStrArrayHandle from = std::exchange(values, nullptr);
    if (MgErr err = StdString::CompleteCopy(source, mode)) return err;
    const int32_t count = from ? (*from)->cnt : 0;
    // A source without values leaves the copy's handle null.
    if (MgErr err = count ? LStrArraySetSize(&values, count) : MgErr{kErrNone}) return err;
    for (int32_t i = 0; i < count; i++) {
        const std::string_view text = TextOf((*from)->elt[i]);
        if (MgErr err = LStrFromPtr(&(*values)->elt[i], int32_t(text.size()), text.data())) return err;
    }
    return kErrNone;
}

// Items. Their names are in the list beside the text.

Listbox* StdComboBox::ItemList() const {
    // Null when there is no such part or it isn't a listbox, so callers have to test it.
    Part* const list = FindPart(this, kItemListPart);
    return ObjIsKindOf(list, kListboxControlClass) ? static_cast<Listbox*>(list) : nullptr;
}
// The data of the list is currentItem itself: a click in the list writes the index right there,
// and Doit then takes that item. A list whose type isn't an integer of the same size gets no data,
// as it would write past the member or fill only part of it.
void* StdComboBox::DataPtr(BasicObject* part, int32_t mode) {
    if (!part || part != FindPart(this, kItemListPart)) return StdString::DataPtr(part, mode);
    const TDImpPtr type = ObjGetTDR(part);
    return type.IsInteger() && type.DataSize() == sizeof currentItem ? &currentItem : nullptr;
}

std::vector<TextItem> StdComboBox::GetComboItems() const {
    std::vector<TextItem> items;
    const Listbox* const list = ItemList();
    for (int32_t i = 0; list && i < list->ItemCount(); i++) {
        const std::string* const name = list->ItemText(i);
        // An item without a name is kept as an empty one, so that positions in the result still
        // match those in `values`.
        items.push_back({name ? *name : std::string(), !list->IsSelectable(i), 0});
    }
    const int32_t own = items.empty() && values ? (*values)->cnt : 0;  // without names, items show their values
    for (int32_t i = 0; i < own; i++) items.push_back({std::string(TextOf((*values)->elt[i])), false, 0});
    return items;
}
// index must be a position in items. With three names and two values, item 2 has its name as its
// value.
std::string StdComboBox::ValueOfItem(int32_t index, const std::vector<TextItem>& items) const {
    const bool hasOwn = values && index < (*values)->cnt;
    return hasOwn ? std::string(TextOf((*values)->elt[index])) : items[size_t(index)].name;
}

// The result is either value itself or a static buffer that the next call overwrites, so it must
// be used or copied at once. The call also changes the object: it updates the second text,
// currentItem and the angle brackets.
const LStr& StdComboBox::NameOfValue(const LStr& value) {
    static std::vector<int32_t> buffer;  // an LStr: its length comes first
    const std::string_view text = TextOf(value.str, value.cnt);
    if (Part* const second = FindPart(this, kSecondTextPart); ObjIsKindOf(second, kLabelClass))
        static_cast<Label*>(second)->ShowText(value);
    const std::vector<TextItem> items = GetComboItems();
    const auto count = int32_t(items.size());
    // The search starts at the item chosen last and goes round, so among items with equal values
    // the present one stays. With four items and first = 2 the order is 2, 3, 0, 1.
    const int32_t first = currentItem >= 0 && currentItem < count ? currentItem : 0;
    currentItem = -1;
    for (int32_t i = 0; i < count && currentItem < 0; i++)
        if (ValueOfItem((first + i) % count, items) == text) currentItem = (first + i) % count;
    // A value that is none of the items comes from a program when the user can't type. It shows in angle brackets.
    if (Label* const shown = TextPart()) {
        const bool isUnknown = count && currentItem < 0 && !text.empty() && shown->objFlags & kNoTextEdit;
        shown->objFlags =
            isUnknown ? shown->objFlags | kInAngleBrackets : shown->objFlags & ~uint32_t{kInAngleBrackets};
    }
    if (currentItem < 0) return value;
    const std::string& name = items[size_t(currentItem)].name;
    // One element for the length, and the division rounded up for the text. A name of 5 bytes gets
    // 5 / 4 + 2 = 3 elements: 4 bytes of length and 8 for the text.
    buffer.assign(name.size() / sizeof(int32_t) + 2, 0);
    buffer[0] = int32_t(name.size());
    std::memcpy(buffer.data() + 1, name.data(), name.size());
    return *reinterpret_cast<const LStr*>(buffer.data());
}
MgErr StdComboBox::StoreTyped(const uint8_t* text, int32_t length) {
    const std::vector<TextItem> items = GetComboItems();
    // The search gets the former item, and currentItem is overwritten by its result.
    const int32_t before = currentItem;
    currentItem = FindTextItem(items, TextOf(text, length), before, selLabFlags);
    // A text that is none of the items was cut or pasted.
    if (currentItem < 0 && length && !items.empty() && !(selLabFlags & kTakesOtherTexts)) {
        WBeep();
        // The second try settles for an item that the text only begins to match.
        currentItem = FindTextItemByPrefix(items, TextOf(text, length), before, selLabFlags).index;
        if (currentItem < 0) return kErrNone;  // the value stays
    }
    // Reached without an item when other texts are allowed, the text is empty or there are no
    // items: the text is then the value. Otherwise the value of the item is stored, which may
    // differ from what was typed.
    if (currentItem < 0) return StoreText(text, length);
    const std::string value = ValueOfItem(currentItem, items);
    return StoreText(reinterpret_cast<const uint8_t*>(value.data()), int32_t(value.size()));
}
uint32_t StdComboBox::TakeItem(int32_t index, const std::vector<TextItem>& items) {
    // Returns 0, so nothing is reported as changed, for an index out of range or an item that
    // can't be chosen.
    if (index < 0 || index >= int32_t(items.size()) || !items[size_t(index)].IsChoice()) return 0;
    const std::string value = ValueOfItem(index, items);
    currentItem = index;
    if (StoreText(reinterpret_cast<const uint8_t*>(value.data()), int32_t(value.size()))) return kReplyFailed;
    // The text now stands for a chosen item. Left set, the flag would make Step and OpenMenu go by
    // the typed text instead of currentItem.
    if (Label* text = TextPart()) SetTextHasChanged(text, false);
    // Displaying the value may delete this object, hence the test before the text is selected.
    const ObjWatcher self(this);
    const uint32_t reply = kReplyValueChanged | DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
    if (self && TextPart()) SelectChosenText(TextPart(), 0, INT_MAX);
    return reply;
}
uint32_t StdComboBox::Step(int32_t by) {
    const std::vector<TextItem> items = GetComboItems();
    const auto count = int32_t(items.size());
    const Label* const text = TextPart();
    const int32_t current = text && text->objFlags & kTextHasChanged ? -1 : currentItem;  // what is typed counts
    int32_t index = current;
    // Stepping starts from the item that the typed text begins to match.
    if (index < 0 && text) index = FindTextItemByPrefix(items, TextOf(text->GetText()), 0, 0).index;
    const int32_t direction = by < 0 ? -1 : 1;
    for (int32_t left = std::min(std::abs(by), count); left > 0; left--) {
        // Passes over items that can't be chosen: if the middle one of three is disabled, a step
        // of 1 from the first leads to the third.
        int32_t next = index + direction;
        while (next >= 0 && next < count && !items[size_t(next)].IsChoice()) next += direction;
        // Stops at the last item that could be chosen and doesn't go round to the other end.
        if (next < 0 || next >= count) break;
        index = next;
    }
    // current is -1 while typed text counts, so a text that matches the first item still takes
    // that item on a step up, although the index can't move.
    return index == current ? 0 : TakeItem(index, items);
}

// The mouse and the keys.

uint32_t StdComboBox::OpenMenu(int32_t menu, Point where) {
    // Handles the menu of items; others go to the base class. The items are read twice, before and
    // after the menu, and the choice is found again by its value rather than its position.
    Label* const text = TextPart();
    if (menu != kItemsMenu || !text) return StdString::OpenMenu(menu, where);
    const std::vector<TextItem> items = GetComboItems();
    const ObjWatcher self(this);
    std::vector<std::string> offered;  // programs may change the items while the menu is open
    for (int32_t i = 0; i < int32_t(items.size()); i++) offered.push_back(ValueOfItem(i, items));
    const std::string_view typed = text->objFlags & kTextHasChanged ? TextOf(text->GetText()) : std::string_view();
    // Typed text that hasn't been taken yet decides which item is marked, ahead of currentItem.
    const int32_t current = typed.empty() ? currentItem : FindTextItem(items, typed, currentItem, selLabFlags);
    const int32_t chosen = DoSelLabelMenu(text, items, current);
    if (!self || chosen < 0) return 0;
    const std::vector<TextItem> now = GetComboItems();
    const auto count = int32_t(now.size());
    // Begins at the position that was chosen, so unchanged items match at once; if 2 was chosen of
    // three, the order is 2, 0, 1. A list that is now empty skips the loop, and with it the
    // division by zero. A value that is gone chooses nothing.
    for (int32_t i = 0; i < count; i++) {
        const int32_t item = (chosen + i) % count;
        if (ValueOfItem(item, now) == offered[size_t(chosen)]) return TakeItem(item, now);
    }
    return 0;
}
uint32_t StdComboBox::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = StdString::Mouse(tool, at, record);
    // A hit test only asks what is there, so its answer is passed on as it is.
    if (!action || tool.kind == kHitTestTool) return action;
    const Label* const text = TextPart();
    const bool isInText = text && DPtInRect(PackPoint(tool.where), &text->bounds);
    // The wheel acts only over the text; over other parts it is swallowed.
    if (action == kWheelAction) {
        EndAtControl(at, this);
        return isInText ? action : uint32_t{kSwallowedAction};
    }
    const bool isButton = action == kTrackAction && record.partID == kDropDownPart;
    // Where the user can't type, a press on the text opens the menu just as the button does.
    const bool isMenuOnly = tool.kind == kPressTool && isInText && text->objFlags & kNoTextEdit && PartIsOperable(this);
    if (!isButton && !isMenuOnly) return action;
    // The path must end at the combo box, not at the part that was hit, as OpenMenu of this class
    // handles kItemsMenu.
    EndAtControl(at, this);
    record.popUp.menuID = kItemsMenu;
    return kPopUpClickAction;
}
uint32_t StdComboBox::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    const Label* const text = TextPart();
    // True for the press that starts the editing, not for later ones, which may place the cursor
    // as usual.
    const bool isPress = action == kEventAction && record.event.what == weMouseDown && text &&
                         record.text.record == text->textRec && !LabelIsEdited(text);
    if (isPress && !(selLabFlags & kTakesOtherTexts) && !GetComboItems().empty()) {
        // Only an item may stand here: what is typed next chooses another one.
        record.text.start = 0;
        // The whole text is selected, and with the flag below cleared the mouse doesn't change
        // that.
        record.text.end = INT32_MAX;
        record.text.flags &= ~kSelectsByMouse;
        record.text.record = nullptr;  // other programs only get what the mouse selects
    }
    const uint32_t reply = DoitWithList(at, action, record);
    // A text typed into the second label is taken as a value. The reply of the edit is replaced by
    // the one from TakeTypedValue, since what counts outside is the value.
    if (self && record.partID == kSecondTextPart && reply & kReplyTextEdited)
        return (reply & ~uint32_t{kReplyTextEdited}) | TakeTypedValue();
    // The list has already written its index to currentItem through DataPtr. Its own report of a
    // change is dropped, because the value only changes when TakeItem succeeds, and TakeItem
    // reports that itself.
    const bool isOfList = self && record.partID == kItemListPart && reply & kReplyValueChanged;
    return isOfList ? (reply & ~uint32_t{kReplyValueChanged}) | TakeItem(currentItem, GetComboItems()) : reply;
}
// Where a panel shows the value in a second text, the user may type it there.
uint32_t StdComboBox::TakeTypedValue() {
    const Part* const second = FindPart(this, kSecondTextPart);
    if (!ObjIsKindOf(second, kLabelClass)) return 0;
    const std::string typed(TextOf(static_cast<const Label*>(second)->GetText()));
    const std::vector<TextItem> items = GetComboItems();
    // Here values are compared, not names, and exactly: case counts whatever kMatchesCase says.
    bool isKnown = selLabFlags & kTakesOtherTexts || items.empty();
    for (int32_t i = 0; i < int32_t(items.size()); i++) isKnown |= ValueOfItem(i, items) == typed;
    if (!isKnown) WBeep();
    if (isKnown && StoreText(reinterpret_cast<const uint8_t*>(typed.data()), int32_t(typed.size())))
        return kReplyFailed;
    // After a refused text the stored value is the same as before, yet it must be shown again in
    // place of what was typed. The setting lasts until the end of this method.
    const PanelStateScope again(gPanelState.displayUnchanged, true);
    const uint32_t reply = DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
    return isKnown ? reply | kReplyValueChanged : reply | kReplyFailed;
}
void StdComboBox::CompleteTyped() {
    CompleteSelLabel(TextPart(), GetComboItems(), currentItem, selLabFlags);
}
bool StdComboBox::TakesDropped(const std::string& text) {
    const std::vector<TextItem> items = GetComboItems();
    if (selLabFlags & kTakesOtherTexts || items.empty()) return true;
    const ItemMatch match = FindTextItemByPrefix(items, text, currentItem, selLabFlags);
    // The whole dropped text has to be the beginning of an item: "App" fits an item "Apple",
    // "Apples" doesn't. An empty text is refused.
    return match.length && match.length == int32_t(text.size());
}

// Without items the button is grey.
void StdComboBox::Draw(void* data, int32_t mode) {
    StdString::Draw(data, mode);
    Part* const button = FindPart(this, kDropDownPart);
    if (!ObjIsKindOf(button, kCosmeticClass) || button->IsHidden() || !GetComboItems().empty()) return;
    Rect inside = button->bounds;
    // Leaves the border of the button as it is.
    DInsetRect(&inside, 1, 1);
    const uint32_t color = static_cast<Cosmetic*>(button)->bgColor;
    // A button without a color of its own is painted in the color of the canvas behind it.
    PaintRectOrGreyOut(inside, color == kNoColor ? GetObjCanvasColor(this, kCanvasColor) : color, true);
}

// Properties.

uint32_t StdComboBox::OptionProperty(uint32_t option, PropCall& call) {
    if (call.IsRead()) return call.Give((selLabFlags & option) != 0);
    selLabFlags = call.TakeBool() ? selLabFlags | option : selLabFlags & ~option;
    // When the option goes off, the present value may no longer be allowed. When it goes on, the
    // call returns at once.
    if (option == kTakesOtherTexts) DropUnknownValue();
    return kReplyLookChanged;
}
void StdComboBox::DropUnknownValue() {
    if (selLabFlags & kTakesOtherTexts) return;
    // Called for its effect, not its result: it sets currentItem to the item with the shown value,
    // or to -1.
    NameOfValue(ShownValue(ShownValueOf(this)));
    if (currentItem < 0) MakeCurValueDefault(this, false);
}
// The items as names, or as clusters of a name and a value.
uint32_t StdComboBox::ItemsProperty(bool withValues, PropCall& call) {
    QXDataPtr all = call.Value();
    // A call without data or with another type than an array changes nothing and reports no error.
    if (!all.data || !all.type.IsArray()) return 0;
    const std::vector<TextItem> items = GetComboItems();
    if (call.IsRead()) {
        if (MgErr err = all.SetArraySize(int32_t(items.size()))) return call.Fail(err);
        for (int32_t i = 0; i < int32_t(items.size()); i++) {
            QXDataPtr one = all.Element(i);
            const MgErr err = (withValues ? one.Element(0) : one).SetString(items[size_t(i)].name);
            if (err) return call.Fail(err);
            if (withValues)
                if (MgErr failed = one.Element(1).SetString(ValueOfItem(i, items))) return call.Fail(failed);
        }
        return 0;
    }
    const auto count = size_t(all.ArrayElementCount());
    // All elements are read before anything is set, so an element that can't be read leaves the
    // items as they were.
    std::vector<std::string> names(count), given(withValues ? count : 0);
    for (size_t i = 0; i < count; i++) {
        const QXDataPtr one = all.Element(int64_t(i));
        if (MgErr err = (withValues ? one.Element(0) : one).GetString(&names[i])) return call.Fail(err);
        if (!withValues) continue;
        if (MgErr err = one.Element(1).GetString(&given[i])) return call.Fail(err);
    }
    if (withValues) return SetItems(std::move(names), &given, call);
    // Without a list there is nowhere to put names, so own is 0 and SetItems makes the names the
    // values.
    const auto own = size_t(values && ItemList() ? (*values)->cnt : 0);  // the values stay, and get other names
    if (own) names.resize(std::min(count, own));
    // Values that got no name show themselves in angle brackets, and names beyond the values are
    // dropped. With the values 1, 2 and 3, the names "a" and "b" become "a", "b" and "<3>".
    for (size_t i = names.size(); i < own; i++) names.push_back("<" + std::string(TextOf((*values)->elt[i])) + ">");
    return SetItems(std::move(names), nullptr, call);
}
// ownValues may be null: then the values stay and only the names change. Errors are left in call.
uint32_t StdComboBox::SetItems(std::vector<std::string> names, const std::vector<std::string>* ownValues,
                               PropCall& call) {
    Listbox* const list = ItemList();
    if (!list && !ownValues) ownValues = &names;
    if (ownValues) {
        // A value has to lead to one item, as NameOfValue searches by it. Sorting a copy puts
        // equal values side by side and leaves the order of the items alone; the test comes before
        // any change.
        std::vector<std::string> sorted = *ownValues;
        std::sort(sorted.begin(), sorted.end());
        if (std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end()) return call.Fail(kErrSameValueTwice);
        const auto count = int32_t(ownValues->size());
        // The new array is built aside and swapped in when it is complete, so a lack of memory
        // keeps the old values. Setting the size to 0 afterwards frees whichever array is left in
        // made: the old one, or the unfinished one.
        LStrArrayHandle made = nullptr;
        MgErr err = LStrArraySetSize(&made, count);
        for (int32_t i = 0; i < count && !err; i++) {
            const std::string& text = (*ownValues)[size_t(i)];
            err = LStrFromPtr(&(*made)->elt[i], int32_t(text.size()), text.data());
        }
        if (!err) std::swap(made, values);
        LStrArraySetSize(&made, 0);
        if (err) return call.Fail(err);
    }
    if (list) {
        ItemTexts texts;
        if (!texts.Resize(int32_t(names.size()), 1)) return call.Fail(kErrNoMemory);
        // The names may be moved out: ownValues points to them only when there is no list, and
        // then this isn't reached.
        for (int32_t i = 0; i < texts.Rows(); i++) texts.At(i, 0) = std::move(names[size_t(i)]);
        list->ReplaceItems(std::move(texts));
    }
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

// Adds a text behind the first one. The first shows the name of an item, the second its value.
MgErr StdComboBox::AddSecondText(bool isEditable) {
    constexpr int16_t kTemplate = 6041;
    constexpr uint32_t kFore = 0x100, kBack = 0x200;
    const Label* const first = TextPart();
    // Nothing to do without a first text, and a second one is added only once, so the call can be
    // repeated.
    if (!first || FindPart(this, kSecondTextPart)) return kErrNone;
    auto* const second = static_cast<Label*>(NewObject(heap, 0, kLabelClass));
    if (!second) return kErrNoMemory;
    const MgErr err = second->Init({}, kTemplate) ? ObjListInsert(&partsList, second, ObjList::kAtEnd) : kErrNotFound;
    if (err) {
        // Until it is in partsList nothing else owns the new label, so it is disposed of here.
        DisposeObjectTree(second);
        return err;
    }
    second->owner = this;
    second->partID = kSecondTextPart;
    second->masterPart = kTextPart;
    // Starts hidden. One that isn't editable is an indicator that takes no typing.
    second->objFlags = kObjHidden | (isEditable ? 0 : uint32_t{kObjIndicator} | kNoTextEdit);
    second->SetColors(kSecondTextPart, 0, first->fgColor, first->bgColor, kFore | kBack);
    second->Size(&first->bounds, 0);
    return kErrNone;
}
MgErr StdComboBox::SetNewItems(std::vector<std::string> names, const std::vector<std::string>& ownValues,
                               uint32_t options) {
    // Serves only to carry an error out of SetItems; it has no value.
    PropCall call;
    SetItems(std::move(names), &ownValues, call);
    if (call.error) return call.error;
    const bool takesOthers = options & kItemsTakeOthers;
    // Reached only when the items were set, so a failure leaves the option as it was.
    selLabFlags = takesOthers ? selLabFlags | kTakesOtherTexts : selLabFlags & ~uint32_t{kTakesOtherTexts};
    // The second text is editable only if other texts are allowed. One that exists already keeps
    // its state.
    return AddSecondText(takesOthers);
}

// OptionProperty serves three of the rows; the flag named in the row is the option it reads or
// changes.
static constexpr PropRow kRows[] = {
    {0x6347000, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x6347001, By<PropertyAs, kControlDefaultValue>, kPropAnyType, kPropStateFlags},
    {0x6347002, By<&StdComboBox::OptionProperty, kTakesOtherTexts>},
    {0x6347003, 0x6347004, By<&StdComboBox::ItemsProperty>},
    {0x6347005, By<PropertyAs, kControlSignalValue>, kPropAnyType, kPropStateFlags},
    {0x6347006, By<&StdComboBox::OptionProperty, kMatchesCase>},
    {0x6347007, By<&StdComboBox::OptionProperty, kTakesFirstMatch>},
};
static const PropRows gProperties(kComboBoxRefClass, kRows);
