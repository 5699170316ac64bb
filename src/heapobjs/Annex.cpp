/*
 * Saves, loads, copies and walks the part that holds a control's menu texts, object lists and drag
 * and drop options, and lets other code read and change those options. Loading goes field by field
 * through LoadObjectData and ends in EndLoadData, which fills gaps. Copying starts in CopyToHeap,
 * which runs CompleteCopy on the new object and then gives it lists of its own; RedirectToScratch
 * swaps the pointers for their scratch records. The option functions at the end find the annex
 * with FindAnnex and share annexDDOFlag, which the setters change through SetOptions.
 */
#include "heapobjs/Annex.h"

#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/WizardData.h"
#include "mgcore/MemoryManager.h"
#include "vi/VI.h"

static HeapClassRegistration<Annex> gClass(kAnnexClass, "Annex", kPartClass, "COSM");

static const SaveField kFields[] = {
    Saved<&Annex::wizData>("wizData", kSaveObject),
    SavedByClass("refList"),
    SavedByClass("refListLength"),
    SavedByClass("hGrowNodeList"),
    SavedByClass("hGrowNodeListLength"),
    Saved<&Annex::rsrcID>("rsrcID", kSaveInt16),
    Saved<&Annex::rtPopupVersion>("rtPopupVersion", kSaveInt32),
    Saved<&Annex::rtPopupString>("rtPopupString", kSavePStrList),
    Saved<&Annex::annexDDOFlag>("annexDDOFlag", kSaveInt32),
};
const HeapObjSaveTable& Annex::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Part::Table());
    return table;
}

// Reads the annex's own fields. Of its lists, only the lengths are kept.
SaveLoadErr Annex::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    // The count comes from the file, so it is checked before it sizes a list: 0x10000 still
    // passes, while 0x10001 and -1 give kSLWrongContent.
    constexpr int32_t kMostReferences = 0x10000;
    int32_t count;
    ObjList** list = nullptr;
    switch (tag.id) {
        case SaveTag("refList"):
        case SaveTag("hGrowNodeList"):
            list = tag.id == SaveTag("refList") ? &refList : &hGrowNodeList;
            // The elements are skipped but have to be read past, so that the reader stands behind
            // the array when the next field comes.
            if (SaveLoadErr err = load.reader.BeginArray(&count)) return err;
            if (SaveLoadErr err = load.SkipElements()) return err;
            break;
        // Here the file holds just the number, so there is nothing to skip; the list is made in
        // the same way.
        case SaveTag("refListLength"):
        case SaveTag("hGrowNodeListLength"):
            list = tag.id == SaveTag("refListLength") ? &refList : &hGrowNodeList;
            if (SaveLoadErr err = load.reader.ReadInt32(&count)) return err;
            break;
        default:
            return Part::LoadObjectData(load, tag, field);
    }
    if (count < 0 || count > kMostReferences) return kSLWrongContent;
    *list = NewObjList(heap, count, kCrossListClass);
    return *list ? kSLDone : kSLNoMemory;
}

MgErr Annex::EndLoadData(HeapLoad& load) {
    constexpr int32_t kNoTexts = 0;
    // A damaged file can name any object, even the annex's owner.
    if (!ObjIsKindOf(wizData, kWizardDataClass)) wizData = nullptr;
    // Without saved texts the handle gets four zero bytes, a count of 0. MenuFile starts behind
    // these bytes, finds the end at once and returns no path.
    if (!rtPopupString) {
        if (MgErr err = DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&rtPopupString), &kNoTexts, sizeof kNoTexts))
            return err;
    }
    return Part::EndLoadData(load);
}

MgErr Annex::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // A scratch record means that this annex has been copied already, so a second call changes
    // nothing.
    if (ObjGetScratch(this)) return kErrNone;
    if (MgErr err = BasicObject::CopyToHeap(to, offset, flags)) return err;
    auto* copy = static_cast<Annex*>(ObjGetScratch(this));
    // The new object starts with the source's pointers. They are cleared or replaced here, since
    // they lead to objects of the source's heap.
    copy->owner = copy->wizData = nullptr;
    copy->refList = NewObjList(to, 0, kCrossListClass);
    copy->hGrowNodeList = NewObjList(to, 0, kCrossListClass);
    // Either list can fail on its own; the copy exists by then, and the caller learns of it from
    // the error.
    return copy->refList && copy->hGrowNodeList ? MgErr{kErrNone} : MgErr{kErrNoMemory};
}
MgErr Annex::CompleteCopy(BasicObject* source, int32_t mode) {
    constexpr int32_t kWithoutMenu = 2;
    access = 0;
    // At this point the handle still belongs to the source, so it is dropped and not disposed.
    // This has to come before the base class completes the copy.
    if (mode == kWithoutMenu) rtPopupString = nullptr;
    return Part::CompleteCopy(source, mode);
}
void Annex::RedirectToScratch() {
    // oGetScratch passes null through, so an annex without wizData keeps none.
    wizData = oGetScratch(wizData);
    refList = static_cast<ObjList*>(oGetScratch(refList));
    hGrowNodeList = static_cast<ObjList*>(oGetScratch(hGrowNodeList));
    Part::RedirectToScratch();
}

uint32_t Annex::Traverse(ObjTraversal& walk) {
    // The cast to a member function of Part is valid because TraverseWith gets this same object,
    // which is an Annex.
    return TraverseWith(walk, static_cast<uint32_t (Part::*)(ObjTraversal&)>(&Annex::TraverseLists));
}
uint32_t Annex::TraverseLists(ObjTraversal& walk) {
    uint32_t reply = 0;
    for (BasicObject* object :
         {wizData, static_cast<BasicObject*>(refList), static_cast<BasicObject*>(hGrowNodeList)}) {
        // Once a reply has kReplyEndsWalk, the remaining objects are passed over, and the flag
        // reaches the caller with the other bits.
        if (object && !(reply & kReplyEndsWalk)) reply |= oTraverse(object, walk);
    }
    return reply;
}

// A relative path counts from the VI's folder, unless an old version has saved it.
PathRef Annex::MenuFile() const {
    constexpr uint32_t kPathsAreRelative = 0x08006031;
    if (!(objFlags & kMenuFromFile) || !rtPopupString) return PathRef();
    const auto* const bytes = reinterpret_cast<const uint8_t*>(*rtPopupString);
    const size_t size = size_t(DSGetHandleSize(reinterpret_cast<UHandle>(rtPopupString)));
    std::string text;
    // Joins the texts behind the four-byte count, which itself isn't used. With lengths 3 and 2
    // the handle has 4 + 4 + 3 = 11 bytes: at goes from 4 to 8 to 11 and the loop ends. A length
    // that reaches past the end stops the loop before any byte is read there.
    for (size_t at = sizeof(int32_t); at < size && bytes[at] < size - at; at += 1u + bytes[at])
        text.append(reinterpret_cast<const char*>(bytes) + at + 1, bytes[at]);
    if (text.empty()) return PathRef();
    PathRef file(text, PathRefFormatPlatformIndependent());
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!file.IsOfRootKind(PathRef::kRelative) || !vi || HeapVIVersion(heap) < kPathsAreRelative) return file;
    PathRef folder = PathRef(vi->Identity().GetPath()).Parent();
    return folder.IsAPath() ? folder.Append(file) : PathRef();  // VIs of templates and other machines have none here
}

Annex* FindAnnex(const BasicObject* control) {
    // Only controls are searched, and the part's class is checked again before the cast.
    Part* part = control->IsKindOf(kDDOClass) ? FindPart(control, kAnnexPart) : nullptr;
    return part && part->IsKindOf(kAnnexClass) ? static_cast<Annex*>(part) : nullptr;
}

// Dragging and dropping.

static uint32_t SetOptions(BasicObject* control, uint32_t mask, uint32_t options) {
    Annex* const annex = FindAnnex(control);
    if (!annex) return kReplyFailed;
    // Replaces just the bits in mask. Turning the drag mode on when the flags are 0x5 gives (0x5 &
    // ~0xC) | 0x8 = 0x9, so kDragTextOut stays. If the value is the same as before, the document
    // isn't marked as changed and the reply is 0.
    const uint32_t before = std::exchange(annex->annexDDOFlag, (annex->annexDDOFlag & ~mask) | options);
    if (annex->annexDDOFlag == before) return 0;
    SetHeapDocMod(control->heap, kPartRestyled);
    return kReplyLookChanged;
}
DragMode GetDragMode(const BasicObject* control) {
    const Annex* const annex = FindAnnex(control);
    const uint32_t options = annex ? annex->annexDDOFlag : 0;
    // If both bits are set, On wins. A control without an annex reads as Default.
    return options & Annex::kDragModeOn    ? DragMode::On
           : options & Annex::kDragModeOff ? DragMode::Off
                                           : DragMode::Default;
}
uint32_t SetDragMode(BasicObject* control, DragMode mode) {
    // Default has no bit of its own: SetOptions clears both bits and sets none.
    const uint32_t options = mode == DragMode::On    ? uint32_t{Annex::kDragModeOn}
                             : mode == DragMode::Off ? uint32_t{Annex::kDragModeOff}
                                                     : 0;
    return SetOptions(control, Annex::kDragModeOn | Annex::kDragModeOff, options);
}
bool DropEnabled(const BasicObject* control) {
    // One bit of the two in kDropSwitch decides. SetDropEnabled sets or clears both together, so
    // what it writes reads back correctly here.
    constexpr uint32_t kIsOff = 0x10;
    const Annex* const annex = FindAnnex(control);
    return annex && !(annex->annexDDOFlag & kIsOff);
}
uint32_t SetDropEnabled(BasicObject* control, bool on) {
    return SetOptions(control, Annex::kDropSwitch, on ? 0 : uint32_t{Annex::kDropSwitch});
}
