/*
 * Puts a text that depends on the owner's value into the text record inherited from Label. For a
 * list of texts, Draw and DisplayVal pass a 16-bit index to Show, which pins it and calls
 * ReplaceText to copy the entry into the record. Edits go the other way: Doit lets Label handle
 * the event, then writes the record back into the entry at index. Numbers are formatted from the
 * owner's type and value instead. The record is a copy, so changing the list alone doesn't change
 * what is shown.
 */
#include "heapobjs/MultiLabel.h"

#include <algorithm>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "mgcore/Strings.h"
#include "saveload/ObjectLoaders.h"
#include "windows/Input.h"

// A label whose file contains a place and colors for each text. They are ignored, but must be read: the newest form has
// all rectangles in a separate stream, where the next reader would get them otherwise.
class BigMultiLabel final : public MultiLabel {
public:
    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
};

static HeapClassRegistration<MultiLabel> gMultiClass(kMultiLabelClass, "MultiLabel", kLabelClass, "COSM");
static HeapClassRegistration<BigMultiLabel> gBigMultiClass(kBigMultiLabelClass, "BigMultiLabel", kMultiLabelClass,
                                                           "COSM");
static HeapClassRegistration<NumericLabel> gNumericClass(kNumericLabelClass, "Numeric Label", kLabelClass, "COSM");
static HeapClassRegistration<SelectLabel> gSelectClass(kSelectLabelClass, "SelLabel", kLabelClass, "COSM");

static const SaveField kMultiFields[] = {Saved<&MultiLabel::index>("index", kSaveInt32),
                                         Saved<&MultiLabel::buf>("buf", kSavePStrList)};
const HeapObjSaveTable& MultiLabel::Table() {
    static const HeapObjSaveTable table(kMultiFields, &Label::Table());
    return table;
}
static const SaveField kBigMultiFields[] = {SavedByClass("table")};
const HeapObjSaveTable& BigMultiLabel::SaveTable() const {
    static const HeapObjSaveTable table(kBigMultiFields, &MultiLabel::Table());
    return table;
}
SaveLoadErr BigMultiLabel::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    static const SLTag kClasses[] = {{901, "SubLabel"}, kEndOfTags};
    static const SLTag kItems[] = {{0, "bounds"}, {1, "fgColor"}, {2, "bgColor"}, kEndOfTags};
    struct Place final : ISpecificObjectLoader {
        Place() : ISpecificObjectLoader(kClasses, 901, kItems) {}
        SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& item) override {
            Rect place;
            uint32_t color;
            return item.id ? reader.ReadColor(&color) : reader.ReadRect(&place);
        }
    };
    struct Places final : IGenericArrayLoader {
        // Accepts whatever size is given, as nothing is stored. The elements are still read one by
        // one to move the reader past them.
        SaveLoadErr SetSize(int32_t) override { return kSLDone; }
        SaveLoadErr LoadElement(LoadFormat& reader, int32_t) override { return Place().Load(reader); }
    };
    return tag.id == SaveTag("table") ? Places().Load(load.reader) : MultiLabel::LoadObjectData(load, tag, field);
}
static const SaveField kNumericFields[] = {Saved<&NumericLabel::format>("format", kSaveLStr)};
const HeapObjSaveTable& NumericLabel::SaveTable() const {
    static const HeapObjSaveTable table(kNumericFields, &Label::Table());
    return table;
}
static const SaveField kSelectFields[] = {Saved<&SelectLabel::nVisItems>("nVisItems", kSaveInt32),
                                          Saved<&SelectLabel::width>("width", kSaveInt32)};
const HeapObjSaveTable& SelectLabel::SaveTable() const {
    static const HeapObjSaveTable table(kSelectFields, &Label::Table());
    return table;
}

bool MultiLabel::Show(uint32_t wanted) {
    const int32_t count = TextCount();
    // While the user types, the record holds the typed text, and a new value must not replace it.
    if (LabelIsEdited(this)) return false;
    if (!count) {
        DbgMsg(kDWarn) << "bad mlabel length";
        return false;
    }
    // The comparison is unsigned: with three texts, 7 gives 2, and so does a negative number that
    // was cast.
    const int32_t shown = int32_t(std::min(wanted, uint32_t(count) - 1));
    // An unchanged index ends here even if the entry has been given another text. Code that
    // changes the shown entry calls ReplaceText to see it.
    if (shown == index) return false;
    ReplaceText(shown);
    return true;
}
MgErr MultiLabel::ReplaceText(int32_t i) {
    static constexpr uint8_t kNone[] = {0};
    // The index is stored even when it lies outside the list. The label is then empty, and a later
    // Show with a valid index sees a difference.
    index = i;
    ConstPStr const text = i >= 0 && i < TextCount() ? CPStrIndex(buf, i) : kNone;
    // The list holds Pascal strings, with the length in byte 0 and the text from byte 1 on.
    return SetText(text + 1, text[0]);
}
MgErr MultiLabel::SetEntry(int32_t i, std::string_view text) {
    if (i < 0 || i >= TextCount()) {
        DbgMsg(kDWarn) << "bad mlabel length";
        return kErrBadArg;
    }
    // The length has to fit into one byte, and the buffer has room for that byte and 255 more.
    const size_t length = MBCutLength(text.data(), text.size(), 255);
    uint8_t entry[256];
    entry[0] = uint8_t(length);
    std::copy_n(text.data(), length, entry + 1);
    return CPStrReplace(buf, entry, i);
}

// The texts of buttons and of check boxes with three states: one for each value, then one for each while it is held. A
// button that is held shows that of the value that it will have.
static int32_t ValuesWithTexts(const MultiLabel* label) {  // 0: each text is an item
    constexpr int16_t kThreeStateText = 110;
    return label->partID == kButtonTextPart ? 2 : label->partID == kThreeStateText ? 3 : 0;
}
int32_t MultiLabel::EntryOfValue() const {
    const int32_t values = ValuesWithTexts(this);
    // Programs see a latched button pressed only for a moment: what they call it meanwhile is its name there, too.
    if (!values || index < values || IsLatchedBoolean(owner)) return index;
    // Maps a held entry back to its value. With two values the order is crossed, because the held
    // text is that of the coming value: 2 gives 1, and 3 gives 0. With three, 3, 4 and 5 give 0, 1
    // and 2.
    return values == 2 ? 3 - index : index - values;
}
MgErr MultiLabel::SetEntryAndHeld(int32_t i, std::string_view text) {
    if (MgErr err = SetEntry(i, text)) return err;
    const int32_t values = ValuesWithTexts(this), held = i + values;
    // For a button, entry 0 goes with 2 and 1 with 3. A list without held texts, or an entry that
    // is itself a held one, has no partner within the count, and just the one text is set.
    return values && held < TextCount() ? SetEntry(held, text) : MgErr{kErrNone};
}
MgErr MultiLabel::Rename(std::string_view text) {
    const int32_t entry = EntryOfValue();
    const auto textAt = [this](int32_t i) {
        ConstPStr const its = i >= 0 && i < TextCount() ? CPStrIndex(buf, i) : nullptr;
        return its ? std::string(reinterpret_cast<const char*>(its) + 1, its[0]) : std::string();
    };
    // Must be taken before the entry is overwritten, as the loop below looks for other entries
    // that had the same text.
    const std::string before = textAt(entry);
    MgErr err = SetEntryAndHeld(entry, text);
    // A latched button has one name, pressed or not, unless its texts differ. Only one that stays pressed until it is
    // released gets a name for that.
    const bool hasOneName = IsLatchedBoolean(owner) && !IsHeldUntilReleased(owner);
    // With "Start", "Start", "Start" and "Stop", renaming entry 0 to "Go" has already changed 0
    // and 2. The loop then changes 1, and "Stop" stays because it differs.
    for (int32_t i = 0; hasOneName && !err && i < TextCount(); i++)
        if (textAt(i) == before) err = SetEntry(i, text);
    return err;
}

uint32_t MultiLabel::Size(const Rect* r, int32_t changedPart) {
    const bool fits = objFlags & (kFitsWidth | kFitsHeight);
    // Measuring all texts makes sense only if the label fits itself to its text and has several of
    // them. An explicit rectangle goes straight to Label.
    if (r || !fits || !textRec || TextCount() < 2 || heap->kind != kPanelHeap) return Label::Size(r, changedPart);
    // The texts are measured by putting each into the label's own record, so the present text and
    // selection are kept to be restored. They may belong to an unfinished edit.
    const std::string shown(TextOf(GetText()));
    int32_t start, end;
    TGetSelection(textRec, &start, &end);
    Rect all = {};
    uint32_t reply = 0;
    for (int32_t i = 0; i < TextCount() && !reply; i++) {
        ConstPStr const text = CPStrIndex(buf, i);
        if (SetText(text + 1, text[0])) return kReplyFailed;
        reply = Label::Size(nullptr, changedPart);
        // The first rectangle is assigned and the others are united with it, so the zero rectangle
        // that it starts from doesn't count.
        i ? DUnionRect(&bounds, &all) : void(all = bounds);
    }
    // Writes to the record directly and leaves the index alone, since the index never changed
    // during the measuring.
    TSetText(textRec, reinterpret_cast<const uint8_t*>(shown.data()), int32_t(shown.size()));
    TSetSelection(textRec, start, end);
    return reply ? reply : Label::Size(&all, changedPart);
}

// The text can be edited only while the panel is edited.
uint32_t MultiLabel::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    return HeapTakesAllInput(heap) ? Label::Mouse(tool, at, record) : Cosmetic::Mouse(tool, at, record);
}
// Adds an empty text behind the edited one, and edits it.
static uint32_t AddEntry(MultiLabel* label) {
    static constexpr uint8_t kEmpty[] = {0};
    // With an index of 1 in three texts, the new one goes to 2. An empty list limits the index to
    // -1, which gives 0.
    const int32_t next = std::clamp(label->index, -1, label->TextCount() - 1) + 1;
    // ReplaceText moves the index to the new entry before editing starts, so that Doit later
    // stores the typed text there.
    if (!label->buf || CPStrInsert(label->buf, kEmpty, next) || label->ReplaceText(next)) return kReplyFailed;
    oUpdate(label, 0);
    return EditWholeText(label) ? uint32_t{kReplyTrackOn} : 0;
}
// After an edit, the text replaces the entry that the label shows.
uint32_t MultiLabel::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool wasEdited = LabelIsEdited(this);
    // Handling an action can delete the label, so no member may be used afterwards until this
    // watcher has been asked.
    const ObjWatcher lives(this);
    const bool adds = wasEdited && partID == kRingTextPart && action == kEventAction && IsReturnKey(record.event) &&
                      record.event.input.modifiers & kShiftModifier && HeapTakesAllInput(heap);
    if (adds) {
        ActionRecord enter = record;
        // The copied event becomes an Enter key and goes through Doit again. This way the typed
        // text is stored in its own entry before AddEntry moves the index on.
        enter.event.input.virtualKey = vkEnter;
        const uint32_t taken = Doit(at, action, enter);
        return lives && !(taken & kReplyFailed) ? taken | AddEntry(this) : taken;
    }
    const uint32_t reply = Label::Doit(at, action, record);
    if (!lives) return reply;
    if (wasEdited && !LabelIsEdited(this)) oUpdate(this, 0);  // shows the text for the value again
    if (action != kEventAction || reply & kReplyFailed || !(reply & kReplyTextEdited)) return reply;
    // Once the list has the new text, the label is sized again, as the largest text may now be
    // another one.
    if (!SetEntryAndHeld(index, std::string(TextOf(GetText())))) Size(nullptr, 0);
    return reply;
}
// While the panel is edited, begins to edit the found text. Otherwise, the label goes on showing the text for the
// value.
uint32_t MultiLabel::LocateObject(ObjRecipe& place) {
    const int64_t wanted = place.indices.empty() ? -1 : place.indices[0];
    if (wanted < 0 || wanted >= TextCount() || !HeapTakesAllInput(heap)) return 0;
    // The label takes its own index off the front of the recipe.
    place.indices.erase(place.indices.begin());
    const ObjWatcher self(this);
    FinishKeyFocusEdit(heap);  // the typed text belongs to another entry
    // Finishing the other edit may have deleted the label or shortened the list, so both are
    // tested again.
    if (!self || wanted >= TextCount() || ReplaceText(int32_t(wanted))) return 0;
    oUpdate(this, 0);
    // Replies 2 when editing has begun and 1 when the text is merely shown. The returns above give
    // 0 for a text that wasn't reached.
    return EditWholeText(this) ? 2 : 1;
}

MgErr MultiLabel::EndLoadData(HeapLoad& load) {
    // Setting the index to -1 first makes Show see a change. With the saved index still in place,
    // it would return early and the record would not get the text.
    if (buf) Show(uint32_t(std::exchange(index, -1)));
    return Label::EndLoadData(load);
}
void MultiLabel::Draw(void* data, int32_t mode) {
    if (data) Show(*static_cast<const uint16_t*>(data));
    // The data is an index that has been used up here, so Label gets null.
    Label::Draw(nullptr, mode);
}
uint32_t MultiLabel::DisplayVal(const void*, const void* data, int32_t) {
    if (!data) {
        DbgMsg(kDWarn) << "MultiLabel::DisplayVal: no execute data";
        return kReplyFailed;
    }
    // Show comes first, so a hidden label still takes over the new text. An unchanged index or a
    // running edit replies 0.
    if (!Show(*static_cast<const uint16_t*>(data)) || IsHidden()) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}

MgErr NumericLabel::ShowValue(const void* data) {
    constexpr uint32_t kStaysEmpty = 0x10000000;
    constexpr size_t kLongest = 1024;
    // If the edit can't be put aside and its text has been changed, the new value is dropped
    // without an error, and the typed text stays.
    if (LabelIsEdited(this) && !PutEditAside() && objFlags & kTextHasChanged) return kErrNone;
    std::string text;
    // When one of these conditions fails, the text stays empty and replaces the number shown
    // before.
    if (!(objFlags & kStaysEmpty) && HeapGetVI(heap) && owner) {
        const TDImpPtr type = ObjGetTDR(owner);
        const std::string_view how = format ? TextOf(format) : "%0.2f";
        if (!type) return kErrBadArg;
        if (const MgErr err = FormatDataForDisplay(how, type, data, owner, &text)) return err;
        text.resize(std::min(text.size(), kLongest));  // huge numbers are cut: no more would be visible
    }
    const LStrHandle old = GetText();
    // An equal text isn't set again, so the record is left untouched when a new value looks the
    // same.
    if (old && TextOf(old) == text) return kErrNone;
    return SetText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
}
static int32_t LineCount(std::string_view text) {
    int32_t lines = 1;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] != '\r' && text[i] != '\n') continue;
        lines++;
        const char other = text[i] == '\r' ? '\n' : '\r';
        // Two different break characters in a row count as one break, in either order: "a\r\nb"
        // has two lines, but "a\n\nb" has three.
        if (i + 1 < text.size() && text[i + 1] == other) i++;
    }
    return lines;
}
uint32_t NumericLabel::Size(const Rect* r, int32_t changedPart) {
    constexpr uint32_t kBoth = kFitsWidth | kFitsHeight;
    const Rect present = bounds;
    if (!r && FindPart(owner, kRingTextPart)) r = &present;  // rings are as high as their items
    if (r || !textRec || (objFlags & kBoth) == kBoth) return Label::Size(r, changedPart);
    const std::string_view text = TextOf(GetText());
    Point32 line;
    // Only the first line is measured, for the height of a line. An empty text has none to
    // measure, so a letter stands in for it.
    const std::string_view measured = text.empty() ? "v" : text.substr(0, text.find_first_of("\r\n"));
    TMeasureText(reinterpret_cast<const uint8_t*>(measured.data()), int32_t(measured.size()), TGetFont(textRec), &line);
    Rect frame;
    TGetOuterRect(textRec, &frame);
    // What the bounds have beyond the frame of the text, to be added again below: 20 against 16
    // gives 4.
    const int32_t insets = RectHeight(&bounds) - RectHeight(&frame);
    const int32_t marks = TFontMarks(TGetFont(textRec));  // so that numbers are level with texts beside them
    // The lines are counted in the format, so the height doesn't vary with the value. Two lines of
    // 12, marks of 1 and insets of 4 give 29.
    const int32_t height = LineCount(format ? TextOf(format) : "%0.2f") * line.v + marks + insets;
    Rect place = bounds;
    // The sum is limited while it has 32 bits: a top of 32760 and a height of 29 give 32767, where
    // a plain cast would turn negative.
    place.bottom = int16_t(std::min(place.top + height, int32_t{INT16_MAX}));
    return Label::Size(&place, changedPart);
}
void NumericLabel::Draw(void* data, int32_t mode) {
    if (data) ShowValue(data);
    Label::Draw(nullptr, mode);
}
uint32_t NumericLabel::DisplayVal(const void*, const void* data, int32_t) {
    // The value is formatted even for a hidden label, which is then up to date when it is shown.
    if (!data || ShowValue(data)) return kReplyFailed;
    if (IsHidden()) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}
