/*
 * Keeps copies of panel objects on the front panel of a hidden VI, and remembers in one static
 * record what kind they are and which text the system clipboard held then. To copy, ClearClipboard
 * makes an empty panel, Lay or LayCopies fills it, and the kind is set last, so a copy that fails
 * halfway leaves kNothingCopied. To paste, GetClipboardKind first compares the clipboard's text
 * with the remembered one, and a newer text takes the place of the copies. CopyPanelValue and
 * CopyHotKey carry over what belongs to an object but lies outside its tree: its data and its
 * keys.
 */
#include "panel/ObjectClipboard.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "context/ContextService.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/KeyMap.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneObjects.h"
#include "qxrt/Images.h"
#include "qxrt/Windows.h"
#include "tdcore/QXDataPtr.h"
#include "typedesc/InstrTypes.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/Selections.h"

static struct {
    ClipboardKind kind = kNothingCopied;
    std::string text;  // the clipboard's text when the objects were copied
} gCopied;

// The handle starts as a zeroed length, which is already a valid empty string for TGetClipboard to
// fill. No memory and a failed read both give an empty string, so callers can't tell them from a
// clipboard without text.
std::string TextOnClipboard() {
    const AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    return text && !TGetClipboard(text.Get()) ? std::string(TextOf(text.Get())) : std::string();
}
// Asking for the kind can change the panel: an unknown text replaces the copied objects with a
// label. If that fails, the kind is kNothingCopied, because ClearClipboard resets it before
// anything else. An empty text proves nothing newer and leaves the kind as it was.
ClipboardKind GetClipboardKind(const std::string& text) {
    // Clipboard managers give the same text back, with line ends of their own.
    if (!text.empty() && NativeLineEnds(text) != NativeLineEnds(gCopied.text)) PutTextOnClipboard(text);
    return gCopied.kind;
}
// Call this after the system clipboard has its new contents. The text read here is the one that
// GetClipboardKind later takes for our own.
void SetClipboardKind(ClipboardKind kind) {
    gCopied.kind = kind;
    gCopied.text = TextOnClipboard();
}
VirtualInstrument* ClearClipboard(uint64_t context) {
    gCopied.kind = kNothingCopied;
    VirtualInstrument* const vi = MakeClipboardVI(context);
    ObjectHeap* const heap = vi ? vi->GetFPHeap() : nullptr;
    if (heap) HeapExtension(heap)->selection = NewObjList(heap, 0);
    // Makes a type record for the VI's settings where there is none yet; a nonzero answer from
    // NewInstrTypeRec makes the whole call fail.
    if (heap && !gTypeManager->HasInstrTypeRec(vi->Settings()) && gTypeManager->NewInstrTypeRec(vi->Settings()))
        return nullptr;
    return heap && HeapExtension(heap)->selection ? vi : nullptr;
}

// The clipboard's panel.

static SuperCluster* RootOf(const VirtualInstrument* vi) {
    return static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
}
// Adopts the object at the end of the root's lists of shown objects and of values, then adds it to
// the selection, so the selection keeps the order of copying. If the second step fails, the root
// owns the object already.
static MgErr Lay(VirtualInstrument* vi, BasicObject* object) {
    SuperCluster* const root = RootOf(vi);
    constexpr int32_t kBoth = SuperCluster::kAmongShown | SuperCluster::kAmongValues;
    if (root->AdoptAndAttach(object, ObjList::kAtEnd, kBoth) != 1) return kErrBadArg;
    return ObjListInsert(&HeapExtension(root->heap)->selection, object, ObjList::kAtEnd);
}
// Copies between two objects of the same structure. Groups are walked in step by index, up to the
// shorter list, and a null on either side is skipped. Objects without a value, such as
// decorations, count as success.
MgErr CopyPanelValue(const BasicObject* source, BasicObject* copy, bool removesPasswords) {
    if (ObjClassId(source) == kGrouperClass) {
        const ObjList* const from = static_cast<const Grouper*>(source)->partsList;
        const ObjList* const to = static_cast<Grouper*>(copy)->partsList;
        MgErr err = kErrNone;
        for (int32_t i = 0; from && to && i < std::min(from->count, to->count) && !err; i++)
            if (from->At(i) && to->At(i)) err = CopyPanelValue(from->At(i), to->At(i), removesPasswords);
        return err;
    }
    // The value belongs to the control inside the FPDCO, so both sides step down to it before the
    // owners are asked for data.
    if (ObjIsKindOf(source, kFPDCOClass) && ObjIsKindOf(copy, kFPDCOClass)) {
        source = static_cast<const FPDCO*>(source)->ddo;
        copy = static_cast<FPDCO*>(copy)->ddo;
        if (!source || !copy) return kErrNone;
    }
    if (!ObjIsKindOf(copy->owner, kFPDCOClass) || !source->owner) return kErrNone;
    // Both the current data and the default are copied. A mode that has no data on one of the
    // sides is passed over.
    for (const int32_t mode : {kDataIfThere, kDataDefault}) {
        auto* const control = const_cast<BasicObject*>(source);
        const QXDataPtr from{ObjGetTDR(source), source->owner->DataPtr(control, mode)};
        QXDataPtr to{ObjGetTDR(copy), copy->owner->DataPtr(copy, mode)};
        if (!from.data || !to.data) continue;
        if (const MgErr err = to.CopyFrom(from)) return err;
        // Passwords are taken out of the copy after the transfer, so the source keeps its own.
        if (removesPasswords) RemovePasswords(source, to);
    }
    return kErrNone;
}
static BasicObject* LayCopy(VirtualInstrument* vi, BasicObject* source) {  // null when that fails
    BasicObject* const copy = CopyObjectTree(vi->GetFPHeap(), source);
    if (!copy) return nullptr;
    // A connector pane hangs on the root's conPane instead of in its lists. It doesn't enter the
    // selection and gets no keys.
    if (copy->IsKindOf(kConnectorPaneClass)) {
        SuperCluster* const root = RootOf(vi);
        copy->owner = root;
        root->conPane = copy;
        return copy;
    }
    if (Lay(vi, copy)) {
        // Lay can fail after the root has adopted the copy. Disposing of it then would leave the
        // root with a pointer to a dead object, so this is done just for a copy without an owner.
        if (!copy->owner) DisposeObjectTree(copy);
        return nullptr;
    }
    return CopyHotKey({source}, copy, true) ? nullptr : copy;
}
// Works in two passes: the copies are all laid first, PreserveData runs once for them, and then
// copies[i] gets the value of sources[i]. A failure leaves the earlier copies on the panel, and
// the caller has to clear it or mark it as kNothingCopied.
static MgErr LayCopies(VirtualInstrument* vi, const std::vector<BasicObject*>& sources, bool removesPasswords) {
    std::vector<BasicObject*> copies;
    for (BasicObject* const source : sources) {
        copies.push_back(LayCopy(vi, source));
        if (!copies.back()) return kErrNoMemory;
    }
    MgErr err = PreserveData(vi);  // new controls have the values of their types
    for (size_t i = 0; i < copies.size() && !err; i++) err = CopyPanelValue(sources[i], copies[i], removesPasswords);
    return err;
}

MgErr CopyValueToClipboard(BasicObject* control) {
    const VirtualInstrument* const vi = HeapGetVI(control->heap);
    VirtualInstrument* const clipboard = vi ? ClearClipboard(ContextOfVI(vi)) : nullptr;
    const MgErr err = clipboard ? LayCopies(clipboard, {control}, true) : MgErr{kErrNoMemory};
    // Sets the kind alone and leaves the remembered text. A caller who then puts a text on the
    // system clipboard must call SetClipboardKind, or GetClipboardKind takes that text for a newer
    // one and replaces the value.
    gCopied.kind = err ? kNothingCopied : kValuesCopied;
    return err;
}
// The result points at the value on the clipboard's panel itself, so use it before the next
// ClearClipboard.
QXDataPtr LastCopiedValue() {
    const VirtualInstrument* const vi = gCopied.kind == kValuesCopied ? CreateClipboardVI() : nullptr;
    const ObjList* const copies = vi ? HeapExtension(vi->GetFPHeap())->selection : nullptr;
    BasicObject* const first = copies && copies->count ? copies->At(0) : nullptr;
    if (!first || !first->owner) return {};
    return {ObjGetTDR(first), first->owner->DataPtr(first, kDataIfThere)};
}
QXDataPtr ValueOnClipboard(const std::string& text) {
    if (text.empty() && !OwnsClipboard()) return {};  // another program has copied something else since, an image say
    return GetClipboardKind(text) == kValuesCopied ? LastCopiedValue() : QXDataPtr();
}

uint32_t CopySelectionToClipboard(ObjectHeap* heap, int32_t command) {
    const OHExtension* const extension = HeapExtension(heap);
    const ObjList* const selection = extension ? extension->selection : nullptr;
    VirtualInstrument* const vi = HeapGetVI(heap);
    // The clipboard's own panel is refused because ClearClipboard would empty the very panel that
    // is being copied. An empty selection leaves the earlier copies alone.
    if (!selection || !selection->count || !vi || vi->GetKind() == kClipboardVI) return 0;
    VirtualInstrument* const clipboard = ClearClipboard(ContextOfVI(vi));
    if (!clipboard) {
        WBeep();
        return 0;
    }
    const bool isForValues = command == kCutDataItem || command == kCopyDataItem;
    const bool isEdited = vi->GetInstrState() & viPanelIsEdited;
    const ClipboardKind values = heap->kind == kPanelHeap ? kValuesCopied : kDiagramObjectsCopied;
    ClipboardKind kind = isForValues ? values : kPictureCopied;
    std::vector<BasicObject*> sources;
    for (int32_t i = 0; i < selection->count; i++) {
        BasicObject* const object = selection->At(i);
        sources.push_back(object);
        // Two free decorations stay kPictureCopied; one control among them makes it
        // kObjectsCopied. A cosmetic that a DDO owns doesn't count as a decoration. A connector
        // pane wins in whatever order the objects come.
        const bool isDecoration = object->IsKindOf(kCosmeticClass) && !ObjIsKindOf(object->owner, kDDOClass);
        if (object->IsKindOf(kConnectorPaneClass))
            kind = kConnectorPaneCopied;
        else if (kind == kPictureCopied && !isDecoration)
            kind = kObjectsCopied;
    }
    if (LayCopies(clipboard, sources, isForValues && !isEdited)) {
        ClearClipboard(ContextOfVI(vi));
        return kReplyFailed;
    }
    const Pane* const from = GetHeapRootPane(heap);
    // The pane's colour has to be set before RefreshClipboardImage draws, so that the image has
    // the ground of the source panel.
    if (from) SetPaneColor(RootOf(clipboard)->GetPane(), GetPaneColor(from));
    RefreshClipboardImage();
    SetClipboardKind(kind);
    if (command != kCutDataItem) return 0;
    // The cut runs over this list and not over the selection, which may change meanwhile. Get
    // answers null for an object that has gone.
    std::vector<KeptObject> cut;  // programs are told of each object, and may close the panel
    for (int32_t i = 0; i < selection->count; i++) cut.emplace_back(selection->At(i));
    uint32_t reply = 0;
    for (const KeptObject& one : cut)
        if (BasicObject* const control = one.Get()) reply |= CutSelectedData(control);
    return reply;
}

static constexpr Point kFirstPlace = {50, 50};
MgErr PutTextOnClipboard(const std::string& text) {
    VirtualInstrument* const vi = ClearClipboard(GetMainContextNumber());
    auto* const label = vi ? static_cast<Label*>(NewObject(vi->GetFPHeap(), 0, kLabelClass)) : nullptr;
    if (!label) return kErrNoMemory;
    // The label starts as an empty rectangle; with the two fit flags, Size grows it around the
    // text. It needs its text record before SetText.
    label->bounds = {kFirstPlace.v, kFirstPlace.h, kFirstPlace.v, kFirstPlace.h};
    label->objFlags = kFitsWidth | kFitsHeight;
    label->textRec = TNew(&label->bounds, 0, nullptr, 0, gStandardFonts.application, 0, kNoColor);
    MgErr err = label->textRec ? label->SetText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()))
                               : MgErr{kErrNoMemory};
    if (!err && label->Size(nullptr, 0) & kReplyFailed) err = kErrNoMemory;
    if (!err) err = Lay(vi, label);
    // Keeps the text as given, so GetClipboardKind doesn't take the same text in again.
    if (!err) gCopied = {kTextCopied, text};
    return err;
}
MgErr PutImageOnClipboard(int32_t image) {
    Rect place = {};
    IGetRect(image, &place);
    VirtualInstrument* const vi = ClearClipboard(GetMainContextNumber());
    auto* const picture = vi ? static_cast<Cosmetic*>(NewObject(vi->GetFPHeap(), 0, kCosmeticClass)) : nullptr;
    if (!picture) return kErrNoMemory;
    // An image 30 high and 40 wide gets the bounds {50, 50, 80, 90}. The pinned sums stay within
    // 16 bits for huge images.
    picture->bounds = {kFirstPlace.v, kFirstPlace.h, PinnedAdd16(kFirstPlace.v, RectHeight(&place)),
                       PinnedAdd16(kFirstPlace.h, RectWidth(&place))};
    // The picture gets a copy of its own, since the caller keeps the image that was passed in.
    int32_t own = image;
    MgErr err = QXCopyImage(&own);
    if (!err) picture->image = own;
    if (!err) err = Lay(vi, picture);
    if (!err) err = ISetClipboard(image);
    if (!err) SetClipboardKind(kPictureCopied);
    return err;
}
MgErr RefreshClipboardImage() {
    const VirtualInstrument* const vi = CreateClipboardVI();
    if (!vi) return kErrNoMemory;
    Pane* const pane = RootOf(vi)->GetPane();
    const Rect all = BoundsOfObjects(pane);
    if (DEmptyRect(&all)) return kErrNone;
    // Fits the pane closely around the objects. Bounds of {50, 50, 80, 90} give a size of 30 by 40
    // and an origin of {-50, -50}, which brings their upper left corner to the pane's corner.
    const Rect place = {0, 0, Pinned(RectHeight(&all)), Pinned(RectWidth(&all))};
    if (pane->Size(&place, 0) & kReplyFailed) return kErrNoMemory;
    SetPaneOrigin(pane, {Pinned(-all.top), Pinned(-all.left)});
    return CopyImageToClipboard(pane);
}

bool CanPaste(const ObjectHeap* heap) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // An edited panel takes whatever was copied. Elsewhere a paste needs an operable control with
    // the key focus and an open text edit, and then just text will do.
    if (vi && vi->GetInstrState() & viPanelIsEdited && vi->GetKind() != kClipboardVI)
        return GetClipboardKind() != kNothingCopied;
    const BasicObject* const focus = FindKeyNavigationOwner(heap);
    if (!focus || !HeapExtension(focus->heap)->editObject || !PartIsOperable(focus)) return false;
    return OwnsClipboard() ? !TextOnClipboard().empty() : OthersOfferText();  // doesn't wait for their text
}

MgErr CopyHotKey(const std::vector<BasicObject*>& sources, BasicObject* copy, bool replace) {
    // Drops bindings that the copy's class can't carry out: a Toggle key from a Boolean isn't
    // bound to a numeric copy. Focus suits every class.
    const auto suits = [&](KeyAction action) {
        switch (action) {
            case KeyAction::Toggle:
            case KeyAction::ToggleAndFocus:
                return copy->IsKindOf(kBooleanClass);
            case KeyAction::Increment:
            case KeyAction::IncrementAndFocus:
            case KeyAction::Decrement:
            case KeyAction::DecrementAndFocus:
                return copy->IsKindOf(kNumericClass);
            case KeyAction::PanelMessage:
                return copy->IsKindOf(kSubPanelClass);
            case KeyAction::Focus:
                break;
        }
        return true;
    };
    KeyMap keys(copy->heap);
    for (const BasicObject* const source : sources)
        for (const KeyBinding& binding : KeyMap(source->heap).bindingsOf(source))
            if (suits(binding.action) && (replace || !keys.find(binding.key)))
                if (const MgErr err = keys.bind(binding.key, copy, binding.action)) return err;
    return kErrNone;
}
