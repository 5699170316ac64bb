/*
 * Builds the front panel of a virtual instrument from the items of a dialog text. Make first fits
 * the items to font and screen with RoomyItems, then creates the heap, the root panel and one
 * pane, and hands each item to AddItem, which picks a maker by kind. The makers of controls start
 * with NewControl, which supplies controller, type and data, and then add parts from front to
 * back. They share heap, panel and pane through members, so these must be set first. Errors travel
 * as a thrown Failed, which Make turns into its result.
 */
#include "dialogs/DialogPanel.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "controls/Boolean.h"
#include "controls/ColorBox.h"
#include "controls/Ring.h"
#include "controls/String.h"
#include "dialogs/DialogText.h"
#include "execsupp/TextResults.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/SuperCluster.h"
#include "tables/Grid.h"
#include "tables/Listbox.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kFaceColor = kNoColor + 0x15, kTextColor = kNoColor + 0x19, kFieldColor = 0xFFFFFF;
constexpr uint16_t kAllEdges = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
// For parts at the right end of an item: they move with the right edge and keep their width, while
// their height follows the frame.
constexpr uint16_t kAtRightEdge = kMoveWithRight | kStretchTop | kStretchBottom;
// The button, radio and check numbers each start a run of four, because AddBoolean adds 0 to 3 to
// them: radio buttons use 292 to 295, check boxes 296 to 299.
enum Image : int32_t {
    kButtonImage = 272,
    kRadioImage = 292,
    kCheckImage = 296,
    kFieldImage = 300,
    kSwatchImage = 346,
    kBackgroundImage = 365,
    kGroupImage = 363,
    kPullDownImage = 366,
};

class PanelMaker {
public:
    explicit PanelMaker(VirtualInstrument& vi) : m_vi(vi) {}
    MgErr Make(const DialogText& dialog);

private:
    using Kind = DialogItemKind;
    // Carries an error code out of nested makers, so that these can return the object they made
    // instead of a code.
    struct Failed {
        MgErr err;
    };
    static void Check(MgErr err) {
        if (err) throw Failed{err};
    }
    // Throws instead of returning null, so callers use the result at once. The cast is unchecked:
    // T must fit the class that classId names.
    template <class T>
    T* New(int32_t classId, BasicObject* owner) {
        BasicObject* const object = NewObject(m_heap, 0, classId);
        if (!object) throw Failed{kErrNoMemory};
        object->owner = owner;
        return static_cast<T*>(object);
    }
    // Takes the address of the owner's list field, because the list is created on first use and
    // stored there. Objects go to the end, so the order of calls is the order in the list.
    void Append(ObjList** list, BasicObject* object) {
        if (!*list) *list = NewObjList(m_heap, 0);
        Check(*list ? ObjListInsert(list, object, ObjList::kAtEnd) : MgErr{kErrNoMemory});
    }
    template <class T>
    T* NewPart(Grouper* owner, int32_t classId, int16_t partID, const Rect& place) {
        T* const part = New<T>(classId, owner);
        Append(&owner->partsList, part);
        part->partID = partID;
        part->bounds = place;
        return part;
    }
    // Both colors start as the face color; a caller that wants another sets it afterwards, as
    // AddList does for the cells.
    Cosmetic* NewPicture(Grouper* owner, int16_t partID, const Rect& place, int32_t image) {
        auto* const part = NewPart<Cosmetic>(owner, kCosmeticClass, partID, place);
        part->image = GetPanelImage(image);
        part->fgColor = part->bgColor = kFaceColor;
        return part;
    }
    // Makes a part grow with the frame of its item, which lies behind all its other parts.
    static void Follow(Part* part, uint16_t howGrow) {
        part->masterPart = kFramePart;
        part->howGrow = howGrow;
    }
    template <class T = Label>
    T* NewText(Grouper* owner, int32_t classId, int16_t partID, const Rect& place, uint32_t flags) {
        T* const label = NewPart<T>(owner, classId, partID, place);
        GiveText(label, flags, {});
        return label;
    }
    // Needs the label's bounds to be set already, since the text rectangle is derived from them, 1
    // inside each edge: bounds from 10 to 30 give text from 11 to 29.
    void GiveText(Label* label, uint32_t flags, const std::string& text) {
        const Rect inner = Inset(label->bounds, 1);
        label->textRec = TNew(&inner, flags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                              gStandardFonts.dialog, kTextColor, kNoColor);
        if (!label->textRec) throw Failed{kErrNoMemory};
    }
    static Rect Inset(Rect r, int16_t by) {
        DInsetRect(&r, by, by);
        return r;
    }

    // Puts a controller both in the pane's list and in the panel's list of controls, and makes the
    // control its ddo. The type goes into the instrument's own table, and control and controller
    // share its index. AllocData comes last, when type and ddo are known; only then may a maker
    // ask for DataPtr.
    template <class T>
    T* NewControl(int32_t classId, const TDImpPtr& type, const Rect& place) {
        auto* const controller = New<FPDCO>(kFPDCOClass, m_pane);
        Append(&m_pane->zPlaneList, controller);
        Append(&m_panel->ddoList, controller);
        T* const control = New<T>(classId, controller);
        uint32_t typeIndex = 0;
        Check(gTypeManager->AddType(m_vi.Settings(), type, &typeIndex));
        control->bounds = place;
        control->typeDesc = controller->typeDesc = typeIndex;
        controller->ddo = control;
        Check(controller->AllocData());
        return control;
    }

    void AddItem(const DialogItemText& item);
    void AddLabel(const DialogItemText& item);
    BasicObject* AddBoolean(const DialogItemText& item);
    BasicObject* AddString(const DialogItemText& item);
    BasicObject* AddNumber(const DialogItemText& item);
    BasicObject* AddColor(const DialogItemText& item);
    BasicObject* AddRing(const DialogItemText& item);
    BasicObject* AddList(const DialogItemText& item);

    VirtualInstrument& m_vi;
    // These three are null until Make fills them in; New allocates in the heap, and NewControl
    // uses all three.
    ObjectHeap* m_heap = nullptr;
    SuperCluster* m_panel = nullptr;
    Pane* m_pane = nullptr;
};

// Labels and frames have no value, so they go straight into the pane without controller or data.
// AddItem returns right after this call, which is why the hidden flag is handled here too.
void PanelMaker::AddLabel(const DialogItemText& item) {
    const bool isFrame = item.kind == Kind::kFrame;
    Cosmetic* const object = New<Cosmetic>(isFrame ? kCosmeticClass : kLabelClass, m_pane);
    Append(&m_pane->zPlaneList, object);
    object->bounds = item.place;
    if (isFrame)
        object->image = GetPanelImage(kGroupImage);
    else
        GiveText(static_cast<Label*>(object), kWrapWords, item.text);
    object->fgColor = object->bgColor = isFrame ? kFaceColor : kNoColor;
    if (item.isHidden) object->objFlags |= kObjHidden;
}

BasicObject* PanelMaker::AddBoolean(const DialogItemText& item) {
    const bool isButton = item.kind == Kind::kButton;
    const int32_t image = isButton ? kButtonImage : item.kind == Kind::kCheckBox ? kCheckImage : kRadioImage;
    constexpr int16_t kMarkSize = 13, kMarkGap = 5;
    auto* const boolean = NewControl<StdBool>(kBooleanClass, GetBooleanTDR(), item.place);
    if (isButton) boolean->objFlags |= StdBool::kOnRelease | StdBool::kLatches;
    Rect face = item.place, words = item.place;
    // Check boxes and radio buttons get a square mark, centered in height, with the words to its
    // right. An item from 10 to 30 with left edge 20 has its mark from 13 to 26 and from 20 to 33,
    // and words from 38.
    if (!isButton) {
        face.top = int16_t((face.top + face.bottom - kMarkSize) / 2);
        face.bottom = int16_t(face.top + kMarkSize);
        face.right = int16_t(face.left + kMarkSize);
        words.left = int16_t(face.right + kMarkGap);
    }
    auto* const text = NewText<MultiLabel>(boolean, kMultiLabelClass, kButtonTextPart, words,
                                           isButton ? kAlignCenter | kCenterVertically : uint32_t{kCenterVertically});
    constexpr int32_t kTexts = 4;  // a text for each state of the button, pressed or not
    // The four entries must exist before SetEntry fills them. All get the same words, so only the
    // picture differs between states.
    Check(CPStrSetEmptyCount(&text->buf, kTexts));
    for (int32_t i = 0; i < kTexts; i++) Check(text->SetEntry(i, item.text));
    text->index = -1;
    Check(text->ReplaceText(0));
    auto* const button = NewPart<MultiCosmetic>(boolean, kMultiCosmeticClass, kButtonPart, face);
    button->entries = new MultiCosmetic::Entry[kTexts]();
    button->count = kTexts;
    for (int32_t i = 0; i < kTexts; i++) button->entries[i].image = GetPanelImage(image + i);
    button->image = button->entries[0].image;
    button->fgColor = button->bgColor = kFaceColor;
    return boolean;
}

// Serves strings, passwords, paths and fixed text. Fixed text is an indicator without a frame, so
// it uses the whole place; the others stay 2 inside to leave the frame visible.
BasicObject* PanelMaker::AddString(const DialogItemText& item) {
    const bool isPath = item.kind == Kind::kPath, isFixed = item.kind == Kind::kText;
    DDO* const box = isPath ? NewControl<DDO>(kPathClass, GetPathTDR(), item.place)
                            : NewControl<DDO>(kStringClass, GetStringTDR(), item.place);
    constexpr int32_t kSeveralLines = 40;
    // The height is the one after RoomyItems: a field laid out 30 high and enlarged 1.5 times is
    // 45 high and therefore wraps its words.
    const bool isHigh = RectHeight(&item.place) >= kSeveralLines;
    uint32_t flags = isFixed || isHigh ? kWrapWords : kUnwrapped;
    if (!isFixed) flags |= kEditable;
    if (item.kind == Kind::kPassword) flags |= kPasswordText;
    const Rect inner = isFixed ? item.place : Inset(item.place, 2);
    Label* const text = NewText(box, kLabelClass, kTextPart, inner, flags);
    text->bgColor = isFixed ? kNoColor : kFieldColor;
    if (!isFixed && !isHigh) text->objFlags |= kReturnEnds;
    if (isFixed) {
        box->objFlags |= kObjIndicator;
    } else {
        Follow(text, kAllEdges);
        NewPicture(box, kFramePart, item.place, kFieldImage);
    }
    // The starting text goes into the control's data as well as into the label, so that value and
    // display agree. A path's data is not a string, so its item text is not used.
    if (!isPath && !item.text.empty()) {
        QXDataPtr value{GetStringTDR(), box->owner->DataPtr(box, kDataWritten)};
        Check(value.SetString(item.text));
        Check(text->SetText(reinterpret_cast<const uint8_t*>(item.text.data()), int32_t(item.text.size())));
    }
    return box;
}

BasicObject* PanelMaker::AddNumber(const DialogItemText& item) {
    auto* const number = NewControl<StdNumeric>(kNumericClass, GetFloat64TDR(), item.place);
    auto* const text =
        NewText<NumericLabel>(number, kNumericLabelClass, kNumberTextPart, Inset(item.place, 2), kEditable);
    text->bgColor = kFieldColor;
    Follow(text, kAllEdges);
    // For a number, the item's text is the display format and not a starting value.
    Check(SetText(&text->format, item.text.empty() ? "%#g" : item.text));
    NewPicture(number, kFramePart, item.place, kFieldImage);
    return number;
}

BasicObject* PanelMaker::AddColor(const DialogItemText& item) {
    auto* const box = NewControl<StdColor>(kColorBoxClass, GetUInt32TDR(), item.place);
    Follow(NewPicture(box, kColorSwatchPart, Inset(item.place, 2), kSwatchImage), kAllEdges);
    NewPicture(box, kFramePart, item.place, kFieldImage);
    return box;
}

BasicObject* PanelMaker::AddRing(const DialogItemText& item) {
    auto* const ring = NewControl<StdRing>(kRingClass, GetInt32TDR(), item.place);
    Rect words = Inset(item.place, 2), arrow = Inset(item.place, 2);
    // The arrow is a square at the right end, and the words end where it starts. In a place 100
    // wide and 24 high, the inside runs from 2 to 98 and is 20 high, so the arrow starts at 78.
    words.right = arrow.left = int16_t(arrow.right - RectHeight(&arrow));
    auto* const text = NewText<MultiLabel>(ring, kMultiLabelClass, kRingTextPart, words, kOneLine);
    Check(CPStrSetEmptyCount(&text->buf, 0));
    text->index = -1;
    Follow(text, kAllEdges);
    // A hidden numeric label lies in the same place as the words and grows with them.
    Label* const number = NewText(ring, kNumericLabelClass, kNumberTextPart, words, kEditable);
    number->objFlags |= kObjHidden;
    Follow(number, kAllEdges);
    Follow(NewPicture(ring, kDropDownPart, arrow, kPullDownImage), kAtRightEdge);
    NewPicture(ring, kFramePart, item.place, kFieldImage);
    // Comes after all parts have been added, so that the ring can find them.
    Check(ring->InspectState());
    return ring;
}

BasicObject* PanelMaker::AddList(const DialogItemText& item) {
    constexpr int16_t kBar = 16;
    const bool hasSeveral = item.kind == Kind::kSeveralList;
    // The value is one int32 for a single selection and an array of int32 for several; the end of
    // this method depends on that difference.
    auto* const list = NewControl<Listbox>(kListboxControlClass,
                                           hasSeveral ? MakeArrayTD(1, GetInt32TDR()) : GetInt32TDR(), item.place);
    const Rect inner = Inset(item.place, 2);
    const int16_t right = int16_t(inner.right - kBar);
    Follow(NewPicture(list, kVerticalBarPart, {inner.top, right, inner.bottom, inner.right}, 0), kAtRightEdge);
    // The horizontal bar is hidden, so the cells reach down to the bottom of the inside and
    // overlap its place. Only the vertical bar takes width from them: 200 wide gives cells from 2
    // to 182.
    Cosmetic* const across =
        NewPicture(list, kHorizontalBarPart, {int16_t(inner.bottom - kBar), inner.left, inner.bottom, right}, 0);
    across->objFlags |= kObjHidden;
    Follow(across, kMoveWithBottom | kStretchLeft | kStretchRight);
    const Rect cells = {inner.top, inner.left, inner.bottom, right};
    auto* const grid = NewPart<Grid>(list, kGridClass, kGridPart, cells);
    Follow(grid, kAllEdges);
    NewPicture(grid, kContentPart, cells, 0)->bgColor = kFieldColor;
    // Made with New and not NewPart: the grid owns this label and reaches it through its label
    // field, but it is not in the parts list.
    auto* const label = New<Label>(kLabelClass, grid);
    label->bounds = cells;
    GiveText(label, kOneLine | kEditable, {});
    label->objFlags |= kObjHidden;
    grid->label = label;
    NewPicture(list, kFramePart, item.place, kFieldImage);
    list->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
    list->listboxFlags = BaseListbox::kShowsSymbols | BaseListbox::kHighlightsRow | BaseListbox::kAnyCase |
                         (hasSeveral ? uint32_t{BaseListbox::kSeveral} : 0);
    list->selectionColor = 0x3060C0;
    list->focusRow = list->lastSelRow = -1;
    list->Data().texts.Resize(0, 1);
    CellLook& look = list->Cells().looks.Defaults();  // the letters need a row that is a little higher than usual
    look.height = std::max(look.height, MeasureCellText(nullptr, 0, look.font).v + 1);
    // Starts with -1, the same as lastSelRow above. With several selections the data holds an
    // array, and writing a plain number over it would corrupt it.
    if (!hasSeveral) *static_cast<int32_t*>(list->owner->DataPtr(list, kDataWritten)) = -1;
    return list;
}

void PanelMaker::AddItem(const DialogItemText& item) {
    BasicObject* control = nullptr;
    switch (item.kind) {
        case Kind::kLabel:
        case Kind::kFrame:
            return AddLabel(item);
        case Kind::kButton:
        case Kind::kCheckBox:
        case Kind::kRadioButton:
            control = AddBoolean(item);
            break;
        case Kind::kNumber:
            control = AddNumber(item);
            break;
        case Kind::kColor:
            control = AddColor(item);
            break;
        case Kind::kRing:
            control = AddRing(item);
            break;
        case Kind::kList:
        case Kind::kSeveralList:
            control = AddList(item);
            break;
        case Kind::kUser:
            control = NewControl<DDO>(kUserItemClass, GetInt32TDR(), item.place);
            break;
        // Every kind without a case of its own lands here, so a new kind becomes a string field
        // unless it gets a case.
        default:
            control = AddString(item);
            break;
    }
    if (item.isHidden) control->objFlags |= kObjHidden;
}

// Adjusts the items to the font. Dialogs are laid out for letters of the usual size; larger ones, as on finer screens,
// get as much room as the screen has. On low screens, lists that grow with their dialog become lower first.
std::vector<DialogItemText> RoomyItems(const DialogText& dialog) {
    // Height and alphabet width, in the order v, h, of the letters that dialogs are laid out for.
    constexpr Point32 kUsual = {17, 207};
    constexpr uint8_t kLetters[] = "abcdefghijklmnopqrstuvwxyz";
    constexpr int32_t kFrame = 40;
    Point32 letters;
    TMeasureText(kLetters, sizeof kLetters - 1, gStandardFonts.dialog, &letters);
    Rect screen = {};
    WGetScreenInfo(1, &screen, nullptr);
    const int32_t room = RectHeight(&screen) - kFrame;
    // Starts at 1 and not 0, so that the divisions below also work for a dialog without items.
    Point32 size = {1, 1};
    int32_t fromList = 0;  // how much of its height it can do without
    std::vector<DialogItemText> items = dialog.items;
    for (const DialogItemText& item : items) {
        size = {std::max<int32_t>(size.v, item.place.bottom), std::max<int32_t>(size.h, item.place.right)};
        // A list 200 high can give up 150. If several items grow high, the last one counts.
        if (item.follows & kGrowsHigh) fromList = RectHeight(&item.place) * 3 / 4;
    }
    // The font sets the factor, the screen limits it, and it never falls below 1. Letters 34 high
    // ask for 2; with a dialog 600 high, 150 to spare and room for 1040, the limit is 1040 / 450,
    // about 2.3, so 2 stands.
    const double higher = std::max(std::min(double(letters.v) / kUsual.v, double(room) / (size.v - fromList)), 1.0);
    const double wider =
        std::max(std::min(double(letters.h) / kUsual.h, double(RectWidth(&screen) - kFrame) / size.h), 1.0);
    // What still doesn't fit is taken from the list, up to its enlarged spare height. In the same
    // example 1200 - 1040 leaves 160 missing, below the limit of 300.
    const auto missing = int32_t(std::clamp(size.v * higher - room, 0.0, fromList * higher));
    for (DialogItemText& item : items) {
        const Rect r = item.place;
        // Items that stay low move up as a whole, while a growing list loses height at its bottom
        // only. With factor 2 and 160 missing, a button from 560 to 584 lands at 960 to 1008, and
        // a list from 100 to 300 at 200 to 440.
        const int32_t up = item.follows & kStaysLow ? missing : 0, lower = item.follows & kGrowsHigh ? missing : up;
        item.place = {int16_t(r.top * higher - up), int16_t(r.left * wider), int16_t(r.bottom * higher - lower),
                      int16_t(r.right * wider)};
    }
    return items;
}

// The try covers the whole body, so a Failed from any maker, however deep, ends here as an error
// code.
MgErr PanelMaker::Make(const DialogText& dialog) try {
    const std::vector<DialogItemText> items = RoomyItems(dialog);
    m_heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    if (!m_heap) return kErrNoMemory;
    Check(m_vi.SetFPHeap(m_heap));
    // NewControl adds types to this record, so it has to exist before the first item; one that is
    // already there is kept.
    if (!gTypeManager->HasInstrTypeRec(m_vi.Settings())) gTypeManager->NewInstrTypeRec(m_vi.Settings());
    m_panel = New<SuperCluster>(kFrontPanelClass, nullptr);
    OHExtension* const extension = HeapExtension(m_heap);
    extension->root = m_panel;
    m_pane = New<Pane>(kPaneClass, m_panel);
    m_panel->paneHierarchy = m_pane;

    constexpr int16_t kMargin = 10;
    Rect all = {};
    // Measures the items after scaling. The panel starts at 0, 0 and gets a margin at the bottom
    // and right only: items reaching 200 down and 300 across make it 210 by 310.
    for (const DialogItemText& item : items) {
        all.bottom = std::max(all.bottom, item.place.bottom);
        all.right = std::max(all.right, item.place.right);
    }
    all.bottom = int16_t(all.bottom + kMargin);
    all.right = int16_t(all.right + kMargin);
    m_pane->bounds = extension->pBounds = all;
    // A resizable dialog can't become smaller than its first size, at which all items fit.
    if (dialog.IsResizable()) extension->minPanelSize = {all.bottom, all.right};
    NewPicture(m_pane, kContentPart, all, kBackgroundImage);
    for (const DialogItemText& item : items) AddItem(item);
    return kErrNone;
} catch (const Failed& failure) {
    return failure.err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

}  // namespace

// The maker lives only for this call; what it built stays in the heap given to the instrument.
MgErr MakeDialogPanel(VirtualInstrument& vi, const DialogText& dialog) {
    return PanelMaker(vi).Make(dialog);
}
