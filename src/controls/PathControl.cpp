/*
 * Turns a path value into the text of a box, and what the user types, drops or picks back into a
 * value. ShownPath reads the value and ShowPath puts it into the label, perhaps shortened, so the
 * label can differ from the value and an edit starts by restoring the whole text. Typing, the
 * glyph's menu and the button end in StorePath, which writes but does not redraw, so these callers
 * display the object afterwards. Handlers may end an edit or run a dialog, after which the control
 * can be gone; hence the ObjWatcher tests before members are used again.
 */
#include "controls/PathControl.h"

#include <algorithm>
#include <string>

#include "QXManager/Pens.h"
#include "QXManager/TextFitting.h"
#include "QXManager/TextRecord.h"
#include "controls/TextBoxes.h"
#include "dialogs/FileDialog.h"
#include "dialogs/FileModes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/DragRecord.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "panel/DragData.h"
#include "panel/KeyFocus.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/TDTable.h"
#include "undo/Backups.h"
#include "vi/FPDCODataInterface.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdPath> gClass(kPathClass, "Path", kDDOClass, "DDO ");

static const SaveField kFields[] = {Saved<&StdPath::tdOffset>("tdOffset", kSaveInt32), SavedByClass("browseOptions")};
const HeapObjSaveTable& StdPath::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// Options of the dialog that the button opens.

static TDImpPtr BrowseType() {
    constexpr int32_t kType = 465;
    return LazyInitTDRTableEntry(kType);
}
// An existing record is kept with its contents, so this may be called whenever the record is
// needed. On failure the pointer stays null, which still means the default options.
MgErr StdPath::AllocBrowseOptions() {
    if (browseOptions) return kErrNone;
    QXDataPtr options{BrowseType(), nullptr};
    if (!options.type) return kErrNotSupported;
    if (MgErr err = options.Allocate()) return err;
    browseOptions = options.data;
    return kErrNone;
}
// The result points into the record and is no copy, so writing through it changes the options. Its
// data is null without a record: whoever dereferences it must have called AllocBrowseOptions or
// tested browseOptions.
QXDataPtr StdPath::BrowseOption(int32_t member) const {
    return browseOptions ? QXDataPtr{BrowseType(), browseOptions}.Element(member) : QXDataPtr();
}
MgErr StdPath::Dispose(int32_t) {
    if (browseOptions) QXDataPtr{BrowseType(), std::exchange(browseOptions, nullptr)}.Dispose();
    return kErrNone;
}
MgErr StdPath::CompleteCopy(BasicObject* source, int32_t mode) {
    // The field holds the source's record here, which this copy does not own. It is cleared first,
    // so that an error below leaves null and not a second owner; then the copy gets a record of
    // its own and the contents are copied into it.
    void* const options = std::exchange(browseOptions, nullptr);
    if (MgErr err = DDO::CompleteCopy(source, mode)) return err;
    if (!options) return kErrNone;
    if (MgErr err = AllocBrowseOptions()) return err;
    return QXDataPtr{BrowseType(), browseOptions}.CopyFrom({BrowseType(), options});
}
// The options are saved as a record, whose members have numbers.
SaveLoadErr StdPath::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    // The ids are those of BrowseMember, so an item that was read indexes the record directly:
    // startPath has the id 3 and goes into member 3.
    static const SLTag kItems[] = {{kPrompt, "prompt"},
                                   {kPattern, "pattern"},
                                   {kSelectionMode, "mode"},
                                   {kStartPath, "startPath"},
                                   {kPatternLabel, "patternLabel"},
                                   {kButtonText, "buttonText"},
                                   kEndOfTags};
    if (tag.id != SaveTag("browseOptions")) return DDO::LoadObjectData(load, tag, field);
    if (AllocBrowseOptions()) return kSLNoMemory;
    LoadFormat& reader = load.reader;
    const IAttributeList* attributes;
    if (SaveLoadErr err = reader.GetAttributes(&attributes)) return err;
    for (;;) {
        const SLTag* item;
        SaveLoadErr err = reader.BeginObjectInTable(kItems, &item);
        // An item that is not in the table does not end the load; the loop goes on with the next
        // one.
        if (err == kSLNotFound) continue;
        if (err) return err;
        if (item->id == kEndTag) return reader.EndObjectBody();
        // The member's type decides how it is read: the mode is a number, the start path a Path,
        // and the other four are string handles.
        void* const member = BrowseOption(item->id).data;
        if (item->id == kSelectionMode)
            err = reader.ReadInt32(static_cast<int32_t*>(member));
        else if (item->id == kStartPath)
            err = reader.ReadPath(static_cast<Path*>(member));
        else
            err = reader.ReadLStr(static_cast<LStrHandle*>(member));
        if (err) {
            reader.SkipObject(*item);
            return err;
        }
        if ((err = reader.EndObject(*item))) return err;
    }
}

BasicObject* StdPath::Init(Point place, int16_t templateId) {
    if (!DDO::Init(place, templateId) || UseType(GetPathTDR())) return nullptr;
    objFlags |= kAbbreviates;
    if (objFlags & kObjIndicator) {
        ShowHidePart(this, kBrowsePart, false);
    } else if (Annex* annex = FindAnnex(this)) {
        annex->annexDDOFlag |= Annex::kDropText;
    }
    return this;
}

// The text gets the room of a hidden button.
void StdPath::MakeRoomForButton() {
    constexpr int16_t kBesideButton = 4, kBesideFrame = 3;
    const Part* const button = FindPart(this, kBrowsePart);
    Label* const text = TextOfBox(this);
    // There is nothing to do if the button ends left of the text's right edge, since it then does
    // not take room beside the text.
    if (!button || !text || !FrameHoldsButton(this) || button->bounds.right < text->bounds.right) return;
    const int32_t right =
        button->IsHidden() ? button->bounds.right - kBesideFrame : button->bounds.left - kBesideButton;
    // With a button from 100 to 120 the text ends at 96. Once the button is hidden the text may
    // reach 117, so wider is 21. Showing the button again gives 96 - 117 = -21, which undoes it
    // exactly.
    const int32_t wider = right - text->bounds.right;
    ForEachPart([&](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (!part || (part != text && part->partID != kTextCompanionPart)) return;
        Rect place = part->bounds;
        place.right = int16_t(place.right + wider);
        part->Size(&place, 0);
    });
    oUpdate(this, 0);
}
uint32_t StdPath::Size(const Rect* r, int32_t changedPart) {
    return DDO::Size(r, AdjustMaster(this, changedPart));
}
uint32_t StdPath::SetIndicator(bool indicator) {
    constexpr int32_t kControlColor = 5, kIndicatorColor = 4;
    uint32_t changed = DDO::SetIndicator(indicator);
    if (!partsList) return changed;
    // Only the change to an indicator takes the button and the drop option away; this block does
    // not restore them on the way back.
    if (changed && indicator) {
        ShowHidePart(this, kBrowsePart, false);
        MakeRoomForButton();
        if (Annex* annex = FindAnnex(this)) annex->annexDDOFlag &= ~uint32_t{Annex::kDropText};
    }
    for (const int32_t part : {kFramePart, kTextPart})
        changed |= SwapControlIndicatorColors(this, indicator, part, kControlColor, kIndicatorColor);
    if (!changed) return 0;
    // The object is marked before and after sizing, as its old and new extent may differ.
    oUpdate(this, 0);
    Size(nullptr, 0);
    oUpdate(this, 0);
    return changed;
}

// The value.

void* StdPath::DataPtr(BasicObject* part, int32_t mode) {
    return IsBrowseButton(part) ? BrowseButtonValue(part) : DDO::DataPtr(part, mode);
}
// Under an FPDCO the type of its data counts, under another owner the control's own. ShownPath and
// StorePath rely on this test before they treat the memory as a Path.
bool StdPath::HasPathValue() const {
    if (!ObjIsKindOf(owner, kFPDCOClass)) return ObjGetTDR(this).IsPath();
    const FPDCOData* const data = static_cast<const FPDCO*>(owner)->data;
    return data && data->Type().IsPath();
}
// Without a value, or with one of another type, the result is the empty absolute path, the same
// that SetPathNotAPath stores to make the value a path. Callers need no null test.
PathRef StdPath::ShownPath(const void* value) const {
    return value && HasPathValue() ? PathRef(*static_cast<const Path*>(value)) : PathRef(PathRef::kAbsolute);
}
MgErr StdPath::StorePath(const PathRef& path) {
    void* const value = owner && HasPathValue() ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value) return kErrBadArg;
    if (MgErr err = BkUpDSObject(heap, this, 0)) return err;
    return path.CopyToPath(static_cast<Path*>(value));
}

static std::string TextOfPath(const PathRef& path) {
    std::string text;
    const MgErr err = path.ToStringInFormat(&text, PathRefFormatDisplay());
    return err ? "?" + std::to_string(err) : text;
}
void StdPath::ShowPath(const void* value) {
    constexpr uint32_t kBars = kVerticalBar | kHorizontalBar;
    Label* const label = TextOfBox(this);
    if (!label) return;
    const PathRef path = ShownPath(value);
    std::string text = TextOfPath(path);
    const uint32_t flags = TGetFlags(label->textRec);
    // A label that grows with its text or has a scroll bar can give access to the whole path, so
    // nothing is shortened there. Nor is it during an edit, when the shortened text could be
    // committed as if the user had typed it.
    const bool isShort = objFlags & kAbbreviates && !(label->objFlags & (kFitsWidth | kFitsHeight)) && !(flags & kBars);
    if (isShort && path.Depth() && !LabelIsEdited(label)) text = FitPathInto(label->textRec, path);
    static constexpr LStr kNone = {};
    LStrHandle shown = nullptr;
    if (!LStrFromPtr(&shown, int32_t(text.size()), text.data())) label->ShowText(shown ? **shown : kNone);
    const AutoDSHandle<LStrHandle> owned(shown);
}

bool StdPath::ShowsShortPath() const {
    const Label* const text = TextOfBox(this);
    return text && objFlags & kAbbreviates && TextOf(text->GetText()) != TextOfPath(ShownPath(ShownValueOf(this)));
}

uint32_t StdPath::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdPath::DisplayVal: no execute data";
        return kReplyFailed;
    }
    Label* const text = TextOfBox(this);
    if (!text || !ObjIsShown(this)) return 0;
    const PathRef now = ShownPath(value);
    // An equal value is not shown again unless displayUnchanged asks for it, as CommitPathText
    // does.
    if (old && !gPanelState.displayUnchanged && now.Compare(ShownPath(old), PathRef::kExact)) return 0;
    // Typing that is not yet committed must not be overwritten by a new value.
    if (LabelIsEdited(text) && text->objFlags & kTextHasChanged) return 0;
    ShowPath(value);
    oUpdate(this, 1);
    if (Part* glyph = FindPart(this, kPathValidityPart)) oUpdate(glyph, 0);
    return kReplyRedrawn;
}

// Drawing. When the value is no path, a stroke lies across the glyph.

static void StrikeOut(const Cosmetic* glyph) {
    const Rect& r = glyph->bounds;
    // The stroke keeps a distance from the corners. In a glyph 16 wide and 12 high, d is (6 + 1) /
    // 2 = 3, so the stroke runs from 4 above the bottom edge up to 3 below the top.
    const int32_t d = (std::min(RectHeight(&r), RectWidth(&r)) / 2 + 1) / 2;
    const PenScope pen;
    DSelectNormPen(glyph->fgColor, 0xFFFFFF);
    DMoveTo(r.left, r.bottom - 1 - d);
    DLineTo(r.right - 1, r.top + d);
}
void StdPath::DrawPathParts(const void* value, int32_t state) {
    ShowPath(value);
    const bool isPath = ShownPath(value).IsAPath();
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        const bool isGlyph =
            object->IsKindOf(kCosmeticClass) && static_cast<Part*>(object)->partID == kPathValidityPart;
        int16_t look = objFlags & kObjIndicator ? 1 : 0;
        DrawPart(this, isGlyph && object->IsKindOf(kMultiCosmeticClass) ? &look : nullptr, object, state);
        // The stroke is drawn right after its glyph, so parts further to the front still cover it.
        if (isGlyph && !isPath) StrikeOut(static_cast<const Cosmetic*>(object));
    });
}
void StdPath::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    DrawPathParts(data ? data : ShownValueOf(this), ObjBlinkDrawState(this, CheckDrawState(heap, mode)));
    DrawMarks();
}

// The mouse and the keys.

uint32_t StdPath::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (tool.kind == kHitTestTool) return action;
    if (tool.kind == kDragTool) {
        if (!action) return 0;
        EndAtControl(at, this);
        // The control becomes the target only if the dragged data has a path, its annex option
        // allows it and it can be operated. Otherwise the action is swallowed.
        const bool takes = gDragRecord && gDragRecord->data && gDragRecord->data->Has(kDragPath) &&
                           AnnexOption1(this) && PartIsOperable(this) && !ObjIsDisabled(this, true);
        if (takes) gDragRecord->target = this;
        return takes ? kDragOverAction : uint32_t{kSwallowedAction};
    }
    if (action == kWheelAction) return TextBoxWheelAction(this, at, record);
    if (action == kEventAction && record.partID == kTextPart) PutTextEventTarget(this, at, record);
    if (action != kTrackAction || record.partID != kPathValidityPart || FindOwningCollection(this)) return action;
    EndAtControl(at, this);
    return kPopUpClickAction;
}

// While the user edits it, the whole path shows. What he selected in the shortened text is found in it again.
uint32_t StdPath::StdPathTextDoit(ActionRecord& record, uint32_t reply) {
    Label* const label = TextOfBox(this);
    if (!label) return reply;
    const bool wasEdited = LabelIsEdited(label);
    const bool isPress = record.event.what == weMouseDown;
    // The text of a value that is no path is selected whole, wherever the press was, so that
    // typing replaces it.
    if (isPress && !ShownPath(ShownValueOf(this)).IsAPath()) {
        record.text.start = 0;
        record.text.end = INT32_MAX;
        record.text.flags &= ~kSelectsByMouse;
    }
    const ObjWatcher self(this);
    reply = LabelPartDoit(this, label, kTextPart, record, reply);
    // What follows is for the one event that starts the edit. In a later one, or once the text has
    // changed, putting the whole path back would discard what the user typed.
    if (!self || wasEdited || !LabelIsEdited(label) || label->objFlags & kTextHasChanged) return reply;
    const std::string shown(TextOf(label->GetText())), full = TextOfPath(ShownPath(ShownValueOf(this)));
    if (shown == full) return reply;
    const auto same =
        int32_t(std::mismatch(shown.begin(), shown.end(), full.begin(), full.end()).first - shown.begin());
    const auto longer = int32_t(full.size()) - int32_t(shown.size());
    int32_t start, end;
    TGetSelection(label->textRec, &start, &end);
    const ObjCoordSystemScope port(label);
    TSetText(label->textRec, reinterpret_cast<const uint8_t*>(full.data()), int32_t(full.size()));
    // Offsets up to the end of the common beginning stay, later ones keep their distance from the
    // end. If /data/.../x stands for /data/reports/x, same is 6 and longer is 15 - 11 = 4: offset
    // 3 stays 3, and 10, just before the x, becomes 14.
    TSetSelection(label->textRec, start > same ? start + longer : start, end > same ? end + longer : end);
    TScrollToOffset(label->textRec, end > same ? end + longer : end, false);
    record.text.flags &= ~kSelectsByMouse;  // other letters are under the mouse now
    oUpdate(label, 0);
    return reply;
}

// Where a setting allows it, a text with only the other platforms' separators is a path, too.
static const char* FormatOfTypedPath(const std::string& text) {
    // A backslash without any slash counts, as in a\b; for a/b\c the display format is kept.
    const bool isOther = text.find('\\') != std::string::npos && text.find('/') == std::string::npos;
    return isOther && GetSetting("CoerceWrongPlatformPathInput") ? PathRefFormatPlatformAgnostic()
                                                                 : PathRefFormatDisplay();
}
uint32_t StdPath::CommitPathText(uint32_t reply) {
    Label* const label = TextOfBox(this);
    if (!label) return reply;
    PathRef path;
    const std::string text(TextOf(label->GetText()));
    // A text that cannot be parsed leaves path at its default, so StorePath makes the value
    // not-a-path. The error is only logged.
    if (MgErr err = TryMgErr([&] { path = PathRef(text, FormatOfTypedPath(text)); }))
        DbgMsg(kDPrintf) << "no path: " << text.c_str() << ", error " << err;
    if (StorePath(path)) return reply | kReplyFailed;
    const PanelStateScope again(gPanelState.displayUnchanged, true);  // the path may be shortened now
    reply |= DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
    return (reply & ~uint32_t{kReplyTextEdited}) | kReplyValueChanged;
}

uint32_t StdPath::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const ObjWatcher self(this);
    // This has to come before DDO::Doit, so that the base class and the label both see Enter.
    if (isForItself && action == kEventAction && IsReturnKey(record.event)) record.event.input.virtualKey = vkEnter;
    uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    if (isForItself && action == kEventAction) {
        reply = StdPathTextDoit(record, reply);
        if (!self) return reply;
        // The commit further down asks for kTextPart. Without this line, edited text could be left
        // in the label and not reach the value.
        if (reply & (kReplyTextEdited | kReplyResized)) record.partID = kTextPart;
        reply = DDOCheckReply(this, kTextPart, reply);
    } else if (isForItself && action == kScrollAction) {
        reply |= ScrollTextBox(this, record);
    } else if (isForItself && action == kPopUpClickAction) {
        reply |= ChooseValidity(record.where);
    } else if (isForItself && action == kGrabAction && gDragRecord && gDragRecord->data) {
        const QXLocalValue path(GetPathTDR());
        return gDragRecord->data->Get(kDragPath, path.data) ? uint32_t{kReplyFailed}
                                                            : reply | TakeValue(path.type, path.data);
    }
    if (!self || reply & kReplyFailed) return reply;
    if (reply & kReplyTextEdited && record.partID == kTextPart) return CommitPathText(reply);
    if (reply & kReplyResized) reply |= RemoveUselessBar(this);
    // The dialog waits for the button's own value to change, which the reply from the base class
    // tells; a press without that change opens nothing.
    const bool isButton = !isForItself && record.partID == kBrowsePart && action != kPopUpAction;
    return isButton && reply & kReplyValueChanged ? DoBrowseButton() : reply;
}

// Makes the value a path, or not-a-path.
uint32_t StdPath::SetPathNotAPath(bool makePath) {
    const ObjWatcher self(this);
    const OHExtension* const extension = HeapExtension(heap);
    // Ending the edit can commit typed text, and so change the value or even remove the control.
    // That is why both are tested after it.
    if (extension && extension->keyFocus == this) FinishKeyFocusEdit(heap);
    if (!self || ShownPath(ShownValueOf(this)).IsAPath() == makePath) return 0;
    if (StorePath(makePath ? PathRef(PathRef::kAbsolute) : PathRef())) return kReplyFailed;
    return kReplyValueChanged | DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
}
uint32_t StdPath::ChooseValidity(Point where) {
    const bool isPath = ShownPath(ShownValueOf(this)).IsAPath();
    const ObjWatcher self(this);
    const int32_t chosen = ChooseText(this, where, 34182, 2, isPath ? 1 : 2);
    // Text 1 stands for a path and 2 for none; 0 means that nothing was chosen and leaves the
    // value alone.
    return self && chosen ? SetPathNotAPath(chosen == 1) : 0;
}

uint32_t StdPath::DoBrowseButton() {
    const ObjWatcher self(this);
    const OHExtension* const extension = HeapExtension(heap);
    // A pending edit is finished first, so that the dialog starts from the path just typed.
    if (extension && extension->keyFocus == this) FinishKeyFocusEdit(heap);
    if (!self) return 0;
    constexpr int32_t kNewOrExistingFile = 2;
    FileDialogRequest request;
    request.options = FileDialogFlagsForCode(FileDialogModeCode(kNewOrExistingFile));
    if (const PathRef value = ShownPath(ShownValueOf(this)); value.Depth()) request.start = value;
    if (browseOptions) {
        const struct {
            int32_t member;
            std::string* text;
        } texts[] = {{kPrompt, &request.prompt},
                     {kPattern, &request.pattern},
                     {kPatternLabel, &request.patternLabel},
                     {kButtonText, &request.buttonText}};
        for (const auto& one : texts) BrowseOption(one.member).GetString(one.text);
        request.options = FileDialogFlagsForCode(BrowseOption(kSelectionMode).GetInt32());
        const PathRef start(*static_cast<Path*>(BrowseOption(kStartPath).data));
        // A start path from the options takes precedence over the value, unless it is empty or no
        // path.
        if (start.IsAPath() && start.Depth()) request.start = start;
    }
    PathRef chosen;
    if (FileDialogSinglePath(request, &chosen) || !self) return kReplyFailed;
    if (StorePath(chosen)) return kReplyFailed;
    return kReplyValueChanged | DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
}
