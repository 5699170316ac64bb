// What controls made of VIs do where panels are edited.
#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "abilities/AbilityTypes.h"
#include "abilities/InterfaceLinkObj.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ResizeParts.h"
#include "linker/VILinkObj.h"
#include "panelmenus/ShortcutMenus.h"
#include "vi/VI.h"
#include "vicontrols/DIdereda.h"

// New controls.

template <class T>
static T* NewPart(Grouper* owner, int32_t classId, int16_t partID, const Rect& place) {
    // The part joins the owner's list before its owner, number and place are set, and null means
    // that the object, the list or the insertion failed. The list is made on first need, and parts
    // keep the order in which they are asked for.
    auto* const part = static_cast<T*>(NewObject(owner->heap, 0, classId));
    if (!owner->partsList) owner->partsList = NewObjList(owner->heap, 0);
    if (!part || !owner->partsList || ObjListInsert(&owner->partsList, part, ObjList::kAtEnd)) return nullptr;
    part->owner = owner;
    part->partID = partID;
    part->bounds = place;
    return part;
}
MgErr DIdereda::InitFromClass(const XCtlInterfaceLinkObj& library, Point place) {
    constexpr int16_t kFrameWidth = 3, kLabelHeight = 17;
    VirtualInstrument* const vi = HeapGetVI(heap);
    LinkObj* const panel = vi ? FindHeapLinkObj(*vi->GetMasterVI(), kPanelLink) : nullptr;
    TDImpPtr type;
    Point size;
    // The link of the master VI's panel is needed only by the last step, but it is looked up here,
    // with type and size, so that a refusal comes before any part exists.
    if (!panel) return kErrBadArg;
    if (const MgErr err = library.GetAbilityVIType(kXCtlData, &type)) return err;
    if (const MgErr err = GetInitialDropSize(library, &size)) return err;
    // With place v 100, h 200 and a size of v 40, h 60, top is 80 and left 170. The content is
    // then {80, 170, 120, 230}, the frame {77, 167, 123, 233} and the label {60, 167, 77, 233},
    // just above the frame.
    const int16_t top = Pinned(place.v - size.v / 2), left = Pinned(place.h - size.h / 2);
    const Rect content = {top, left, Pinned(top + size.v), Pinned(left + size.h)};
    Rect frame = content;
    DInsetRect(&frame, -kFrameWidth, -kFrameWidth);
    auto* const name = NewPart<Label>(this, kLabelClass, kLabelPart,
                                      {Pinned(frame.top - kLabelHeight), frame.left, frame.top, frame.right});
    auto* const inner = NewPart<Cosmetic>(this, kCosmeticClass, kContentPart, content);
    auto* const outer = NewPart<Cosmetic>(this, kCosmeticClass, kFramePart, frame);
    if (!name || !inner || !outer) return kErrNoMemory;
    name->objFlags |= kFitsWidth | kFitsHeight;
    name->textRec = TNew(&name->bounds, 0, nullptr, 0, gStandardFonts.application, 0, kNoColor);
    name->masterPart = inner->masterPart = kFramePart;
    name->howGrow = kMoveWithLeft | kMoveWithTop;
    inner->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    bounds = frame;
    if (const MgErr err = UseType(type)) return err;
    // The library's link gets the control's uid, not its address.
    return AddXCtlObject(*panel, library, int32_t(uid));
}

uint32_t DIdereda::InternalPopUp(ActionRecord& record) {
    constexpr int32_t kReloadItem = 1317;
    record.popUp.section++;
    if (!HeapTakesAllInput(heap)) return 0;
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        // The instance serves as the condition: without the library in memory the item cannot be
        // chosen.
        AddShortcutItem(record, kReloadItem, instance);
    } else if (ChosenShortcutItem(record) == kReloadItem) {
        ReloadFacade();
    }
    return 0;
}
