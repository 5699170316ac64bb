/*
 * Lets the user choose a font, its size and styles, a colour and an alignment, with a sample that
 * follows each change. A TextStyle object holds the chosen font while the dialog runs; the handler
 * finds it through the dialog's data and passes it each changed item, after which all controls are
 * set anew from the font. Colour and alignment live in their controls and are read at the end. The
 * result goes to the caller and, for ticked boxes, into the defaults for new texts; the last
 * function applies it to the edited text or its selection.
 */
#include "dialogs/TextStyleDialog.h"

#include <algorithm>
#include <utility>

#include "QXManager/FontMenus.h"
#include "QXManager/TextRecord.h"
#include "controls/TextBoxes.h"
#include "dialogs/DialogPages.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/TextStyles.h"
#include "menus/MenuItems.h"
#include "menus/SlideListMenu.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/WindowAreas.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

// kName to kLastStyle form the first page and the four style items need consecutive numbers, so
// new items must not be put between them.
enum Item : int32_t {
    kCancel = 1,
    kOK,
    kName,
    kKnownSize,
    kSize,
    kAlignment,
    kColor,
    kPlain,
    kBold,
    kFirstStyle,
    kLastStyle = kFirstStyle + 3,
    kSample,
    kShowsAllFonts,
    kAllFonts,
    kForPanels,
    kForDiagrams
};
constexpr uint16_t kStyles[] = {kItalic, kUnderline, kStrikeout, kOutline};  // the items from kFirstStyle on
// The index is the row in the alignment ring; 0 means that neither flag is set. kAnyAlignment
// clears the old flags before new ones are added.
constexpr uint32_t kAlignments[] = {0, kAlignCenter, kAlignRight}, kAnyAlignment = kAlignCenter | kAlignRight;
// kStandardFonts includes the font of new texts.
constexpr int32_t kTexts = 307, kSampleText = 1, kFirstStandardName = 10, kStandardFonts = 4;
constexpr int32_t kGrey = 2;

// Lives outside the dialog, so the next one opens on the same page.
bool gShowsAllFonts;  // the user's last choice

// Owns one reference to the current font and both menus. Changes replace the font by another one
// and never touch the caller's.
class TextStyle {
public:
    TextStyle(ObjectHeap* dialog, int32_t font, int32_t kind)
        : m_dialog(dialog), m_font(TRetainFont(font)), m_kind(kind), m_pages(dialog) {
        // Starts as a zero count, which is an empty list of names.
        const AutoDSHandle<CPStrHandle> all(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
        if (all && TGetAllFontNames(all.Get())) DlgReplaceList(dialog, kAllFonts, all.Get());
        // The titles are Pascal strings: \t is the length byte 9, and both "Font Name" and "Font
        // Size" have 9 letters. A new title needs a new first byte.
        NewSlideListMenu(&m_fonts, reinterpret_cast<ConstPStr>("\tFont Name"), 1);
        NewListMenu(&m_sizes, reinterpret_cast<ConstPStr>("\tFont Size"), 2);
        // These become items 1 to 4 of the menu and the separator item 5. ChooseInMenu counts on
        // these positions.
        for (int32_t i = 0; i < kStandardFonts; i++) {
            BaseMenuItem* item;
            const std::string name = GetAppIndString(kTexts, kFirstStandardName + i);
            if (!NewListMenuItem(&item, AsPStr(name))) MenuInsertItem(m_fonts, item, kLastMenuItem);
        }
        MenuInsertSeparator(m_fonts, kLastMenuItem);
        DlgSetRingFromStringList(dialog, kAlignment, kAlignmentTexts);
        const std::string sample = GetAppIndString(kTexts, kSampleText);
        DlgSetCtrlVal(dialog, kSample, kPStrValue, AsPStr(sample).bytes);
        Turn(kShowsAllFonts, gShowsAllFonts);
        // Pages count from 0 in the order they are added, so the bool can choose one: false the
        // styles, true the list.
        m_pages.AddPage(kName, kLastStyle);
        m_pages.AddPage(kAllFonts, kAllFonts);
        m_pages.ShowPage(gShowsAllFonts);
    }
    ~TextStyle() {
        DisposeMenu(m_fonts);
        DisposeMenu(m_sizes);
        TDisposeFont(m_font);
    }
    // A copy would dispose of the same font and menus a second time.
    TextStyle(const TextStyle&) = delete;
    TextStyle& operator=(const TextStyle&) = delete;

    void Choose(int32_t item) {
        // The last argument says which of the others count, so callers pass 0 for what is to stay.
        // The new font is made from m_font before Take lets the old one go.
        const auto modify = [&](int32_t size, uint16_t style, int32_t weight, uint16_t change) {
            Take(TModifyFont(m_font, nullptr, int16_t(size), style, int16_t(weight), change));
        };
        if (item == kName || item == kKnownSize) {
            ChooseInMenu(item);
        } else if (item == kSize) {
            constexpr int32_t kSmallest = 2, kLargest = 1000;
            // Typed sizes are brought into range: 1 becomes 2 and 5000 becomes 1000. Show then
            // writes the corrected size back.
            modify(std::clamp(Number(item), kSmallest, kLargest), 0, 0, kChangeSize);
        } else if (item == kPlain) {
            modify(0, 0, 0, kChangeStyle | kChangeWeight);
        } else if (item == kBold) {
            modify(0, 0, IsOn(kBold) ? kBoldWeight : 0, kChangeWeight);
        } else if (item >= kFirstStyle && item <= kLastStyle) {
            // Item 11, for instance, is kStyles[1], the underline. Toggling makes a second click
            // remove the style.
            modify(0, kStyles[item - kFirstStyle], 0, kAddStyle | kToggleStyle);
        } else if (item == kShowsAllFonts) {
            gShowsAllFonts = IsOn(item);
            m_pages.ShowPage(gShowsAllFonts);
        } else if (item == kAllFonts) {
            // Room for a length byte and the 255 characters it can count.
            uint8_t name[256];
            int32_t row;
            if (!DlgGetSelectedListItemText(m_dialog, item, &row, name)) return;
            DbgMsg(kDPrintf) << "Parsing \"" << PStrToStdString(name).c_str() << "\"";
            Take(TNewFont(name, 0, 0, 0));
        }
        Show();
    }
    int32_t Font() const { return m_font; }
    // Size and colour are numbers and travel as doubles; the other items asked for here are rings,
    // whose value is a row. Set makes the same distinction.
    int32_t Number(int32_t item) const {
        double number = 0;
        int32_t row = 0;
        if (item == kSize || item == kColor)
            return DlgGetCtrlVal(m_dialog, item, kNumberValue, &number), int32_t(number);
        return DlgGetCtrlVal(m_dialog, item, kRowValue, &row), row;
    }
    void Set(int32_t item, int32_t value) const {
        const double number = value;
        if (item == kSize || item == kColor)
            DlgSetCtrlVal(m_dialog, item, kNumberValue, &number);
        else
            DlgSetCtrlVal(m_dialog, item, kRowValue, &value);
    }
    // The clamp keeps the index within the three entries, so a row below 0 counts as 0.
    uint32_t Alignment() const { return kAlignments[std::clamp(Number(kAlignment), 0, 2)]; }
    bool IsOn(int32_t item) const {
        uint8_t on = 0;
        DlgGetCtrlVal(m_dialog, item, kBooleanValue, &on);
        return on;
    }
    void Turn(int32_t item, bool on) const {
        const uint8_t value = on;
        DlgSetCtrlVal(m_dialog, item, kBooleanValue, &value);
    }
    // Sets the controls and the sample from m_font, and the sample's colour and alignment from
    // their controls. It has to run after every change of these, which Choose does at its end.
    void Show() const {
        uint8_t name[256];
        int16_t size = 0, weight = 0;
        uint16_t style = 0;
        TGetFontInfo(m_font, name, &size, &style, &weight);
        // A name of one digit stands for a standard font: "1" gives 1, and the text shown is
        // number 11. Names with another length or a character outside 0 to 2 are shown as they
        // are.
        const int32_t standard = name[0] == 1 ? name[1] - '0' : -1;
        DlgSetBoolTextStd(m_dialog, kName,
                          standard >= 0 && standard <= 2 ? GetAppIndString(kTexts, kFirstStandardName + standard)
                                                         : PStrToStdString(name));
        DlgSetBoolTextStd(m_dialog, kKnownSize, std::to_string(size));
        double shown = 0;
        DlgGetCtrlVal(m_dialog, kSize, kNumberValue, &shown);
        if (shown != size) Set(kSize, size);  // writing takes the keys from it
        const bool isPlain = !(style & kPublicStyles) && weight < 1;
        Turn(kPlain, isPlain);
        // A plain font can't be made plainer, so the item is greyed while it is on.
        DlgGrayControl(m_dialog, kPlain, isPlain ? kGrey : 0);
        Turn(kBold, weight >= 1);
        const AutoDSHandle<> weights(DSNewHClr(sizeof(int32_t)));
        // The handle begins with the number of weights. Bold is offered if there is more than one;
        // a failed call greys it.
        const bool hasBoth =
            weights && !TGetFontWeights(m_font, weights.Get()) && *reinterpret_cast<const int32_t*>(*weights.Get()) > 1;
        DlgGrayControl(m_dialog, kBold, hasBoth ? 0 : kGrey);
        const uint16_t applicable = TGetApplicableStyles(m_font);
        for (int32_t i = kFirstStyle; i <= kLastStyle; i++) {
            Turn(i, style & kStyles[i - kFirstStyle]);
            DlgGrayControl(m_dialog, i, applicable & kStyles[i - kFirstStyle] ? 0 : kGrey);
        }
        const BasicObject* const box = DlgGetItemOfClass(m_dialog, kSample, kStringClass);
        Label* const sample = box ? TextOfBox(static_cast<const DDO*>(box)) : nullptr;
        // Without a sample text the controls are already up to date, and nothing else is left to
        // do.
        if (!sample || !sample->textRec) return;
        const auto color = uint32_t(Number(kColor));
        TSetRangeFont(sample->textRec, m_font, 0, INT32_MAX, kChangeAll, false);
        TSetRangeColor(sample->textRec, &color, 0, INT32_MAX);
        // The old alignment is cleared first, or centred and right could end up set together.
        TSetFlags(sample->textRec, (TGetFlags(sample->textRec) & ~kAnyAlignment) | Alignment(), false);
        DlgRefresh(m_dialog, kSample);
    }

private:
    static constexpr int32_t kAlignmentTexts = 1911;
    // Takes over the given reference and disposes of the former one, so a font owned by others
    // must be retained before it is passed in.
    void Take(int32_t font) { TDisposeFont(std::exchange(m_font, font)); }
    void ChooseInMenu(int32_t item) {
        // The order must match the names put into the menu by the constructor. The fourth is the
        // default font for the kind of text in question.
        const int32_t standard[kStandardFonts] = {gStandardFonts.application, gStandardFonts.system,
                                                  gStandardFonts.dialog, GetDefaultTextStyle(m_kind).font};
        // The five items at the top, four names and a separator, are the dialog's own and stay in
        // front of the fonts.
        if (TSetupFontMenus(m_fonts, kStandardFonts + 1, m_sizes, nullptr, nullptr, m_font, nullptr)) return;
        // Menu items count from 1, the table from 0. Several can be checked if standard fonts
        // coincide.
        for (int32_t i = 0; i < kStandardFonts; i++) MenuCheckItem(m_fonts, i + 1, m_font == standard[i]);
        int32_t id = 0, chosen = 0;
        Rect place;
        DlgGetItemRect(m_dialog, item, &place, 0);
        {
            // The port is needed while the menu is open, and the scope gives it back before the
            // fonts are worked out.
            const HeapPortScope port(m_dialog);
            if (!MenuPopUpInRect(item == kName ? m_fonts : m_sizes, &place, &id, &chosen, kMenuBelow, 0, true)) return;
        }
        // Item 2 gives standard[1], the system font. The table only borrows its fonts, hence the
        // retain. Later items and the size menu are left to TProcessMenus.
        if (item == kName && chosen <= kStandardFonts) return Take(TRetainFont(standard[chosen - 1]));
        int32_t font = 0;
        uint16_t change = 0;
        TProcessMenus(m_fonts, m_sizes, nullptr, id, chosen, &font, &change);
        m_font = TApplyFontChange(m_font, font, change, 0);
        TDisposeFont(font);
    }

    ObjectHeap* const m_dialog;
    int32_t m_font;
    const int32_t m_kind;
    DialogPages m_pages;  // the first page has a font's name and styles, the second a list of all fonts
    BaseMenu *m_fonts = nullptr, *m_sizes = nullptr;
};

int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    // Null until the dialog is set up and again after its loop; changes of items are ignored then,
    // but OK and Cancel still work.
    auto* const style = static_cast<TextStyle*>(DlgGetData(dialog));
    if (item == kCancel || event->what == weDlgCancel)
        DlgQuit(dialog, 0);
    else if (item == kOK)
        DlgQuit(dialog, 1);
    else if (item && style)
        style->Choose(item);
    return 0;
}

}  // namespace

// On return *font is a reference that the caller must dispose of, after OK, cancel and a failed
// load alike; the one passed in is not disposed of here. A null colour or alignment greys its
// control.
bool TextStyleDialog(int32_t* font, uint32_t* color, uint32_t* alignment, const std::string& title, int32_t kind) {
    ObjectHeap* const dialog = LoadEngineDialog(1911, HandleEvent, nullptr);
    if (!dialog) {
        *font = TRetainFont(*font);
        return false;
    }
    if (!title.empty()) DlgSetTitle(dialog, AsPStr(title));
    bool isChosen;
    {
        TextStyle style(dialog, *font, kind);
        // Turns the flags into a ring row, kAlignRight into 2 for example. Flags that aren't in
        // the table leave the ring as it was loaded.
        const auto* const place =
            alignment ? std::find(std::begin(kAlignments), std::end(kAlignments), *alignment) : nullptr;
        if (place && place != std::end(kAlignments)) style.Set(kAlignment, int32_t(place - kAlignments));
        if (color) style.Set(kColor, int32_t(*color));
        if (!alignment) DlgGrayControl(dialog, kAlignment, kGrey);
        if (!color) DlgGrayControl(dialog, kColor, kGrey);
        // When the defaults of one kind are being edited, its box is ticked and greyed, so OK is
        // sure to store them. The other box stays free.
        if (kind == kPanelTexts || kind == kDiagramTexts) {
            const int32_t box = kind == kPanelTexts ? kForPanels : kForDiagrams;
            style.Turn(box, true);
            DlgGrayControl(dialog, box, kGrey);
        }
        // Colour and alignment have to be in their controls by now, because the sample takes them
        // from there.
        style.Show();
        DlgSetData(dialog, &style);
        SetReturnButton(dialog, kOK);
        DlgSetKbdFocus(dialog, kOK, 0, 0);
        isChosen = DlgBoxLoop(dialog);
        *font = TRetainFont(isChosen ? style.Font() : *font);
        // Values are read inside this block, while the dialog and its controls still exist.
        if (isChosen && color) *color = uint32_t(style.Number(kColor));
        if (isChosen && alignment) *alignment = style.Alignment();
        // Each ticked box makes the result the default for its kind of text. What the caller
        // didn't ask for keeps its present default.
        for (const auto& [box, its] : {std::pair(kForPanels, kPanelTexts), std::pair(kForDiagrams, kDiagramTexts)}) {
            if (!isChosen || !style.IsOn(box)) continue;
            const NewTextStyle now = GetDefaultTextStyle(its);
            SetDefaultTextStyle(its, {*font, color ? *color : now.color, alignment ? *alignment : now.alignment});
        }
        // style ends with this block, so the handler must not find it any more. The block in turn
        // ends before the unload, because style's pages refer to the dialog.
        DlgSetData(dialog, nullptr);
    }
    DlgUnload(dialog);
    return isChosen;
}

// With a text being edited, its selection or else the whole text is restyled. Otherwise the
// defaults for new texts of this heap's kind are changed, which TextStyleDialog stores itself.
void ChooseTextStyle(ObjectHeap* heap) {
    Label* const label = EditedLabel(heap);
    TextRecord* const text = label ? label->textRec : nullptr;
    if (!text) {
        const int32_t kind = heap->kind == kPanelHeap ? kPanelTexts : kDiagramTexts;
        NewTextStyle style = GetDefaultTextStyle(kind);
        TextStyleDialog(&style.font, &style.color, &style.alignment, {}, kind);
        // The local copy has served its purpose; its font is the reference that the dialog
        // returned.
        return TDisposeFont(style.font);
    }
    // The label may be deleted while the dialog is open, so it and its text are touched again only
    // if it still lives.
    const ObjWatcher lives(label);
    int32_t font = TGetFont(text), start, end;
    uint32_t color, alignment = TGetFlags(text) & kAnyAlignment;
    TGetFontAndColor(text, &color, nullptr);
    // start and end are used only when there is a selection; otherwise the range is 0 to
    // INT32_MAX, the whole text.
    const bool isSelected = TGetSelection(text, &start, &end);
    if (TextStyleDialog(&font, &color, &alignment, {}, 0) && lives) {
        oUpdate(label, 0);  // smaller letters may no longer cover the old place
        TSetRangeFont(text, font, isSelected ? start : 0, isSelected ? end : INT32_MAX, kChangeAll, false);
        TSetRangeColor(text, &color, isSelected ? start : 0, isSelected ? end : INT32_MAX);
        TSetFlags(text, (TGetFlags(text) & ~kAnyAlignment) | alignment, false);
        // The size depends on the new font, so it is worked out after the text has changed and
        // before the new place is redrawn.
        label->Size(nullptr, 0);
        SetHeapDocMod(heap, kTextsRestyled);
        oUpdate(label, 0);
        InvalidateToolbar(heap);
    }
    // Needed after cancel too, since the dialog returns a reference in either case.
    TDisposeFont(font);
}
