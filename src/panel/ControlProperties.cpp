/*
 * Serves the properties of controls that programs read and write. The table at the end pairs each
 * property number with a handler, and is registered for kControlRefClass. A handler that serves
 * both directions answers a read with call.Give, and otherwise takes the new value and applies it;
 * it returns reply bits for what has changed, 0 when there is nothing to report, or the result of
 * call.Fail. Visibility, disabling, captions and labels belong to the type definition around a
 * control, if there is one. Handlers that run other code midway watch their object, which may be
 * gone afterwards.
 */
#include "panel/ControlProperties.h"

#include "UDClass/OMUDClass.h"
#include "UDClass/OMUDClassMgr.h"
#include "bindings/BindingProperties.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/WizardData.h"
#include "linker/HeapLinkRefs.h"
#include "linker/VILinkObj.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/ObjectTips.h"
#include "panel/UpdateQueue.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/OldTD.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

// Looks at the direct owner only: a control that lies deeper inside a definition answers itself.
// The result is never null, so callers that must know whether there is a definition use TypeDefOf.
BasicObject* TypeDefOrControl(BasicObject* control) {
    BasicObject* const owner = control->owner;
    return owner && ObjClassId(owner) == kTypeDefClass ? owner : control;
}
static constexpr int32_t kStubClass = 241;

static BasicObject* TypeDefOf(BasicObject* control) {
    BasicObject* const target = TypeDefOrControl(control);
    return ObjClassId(target) == kTypeDefClass ? target : nullptr;
}

// Visibility and operation.

static uint32_t Visible(DDO* control, PropCall& call) {
    BasicObject* const target = TypeDefOrControl(control);
    if (call.IsRead()) return call.Give(!target->IsHidden());
    const bool shows = call.TakeBool();
    // Equal values mean that there is work to do: to show a hidden control, both are true. To show
    // a visible one, shows is true and IsHidden() false, and nothing happens.
    if (shows != target->IsHidden()) return 0;
    const ObjWatcher lives(target);
    const OHExtension* const extension = HeapExtension(target->heap);
    // A hidden control must not keep the key focus, neither itself nor through something inside
    // it. Ending the edit can run other code, so the object is checked again before it is touched.
    if (!shows && extension && extension->keyFocus &&
        (extension->keyFocus == control || IsOwnerOf(control, extension->keyFocus)))
        FinishKeyFocusEdit(target->heap);
    if (shows && lives) ShowNewestValue(control);
    if (!lives) return 0;
    if (!shows) oUpdate(target, 0);  // while the control still has something to erase
    // Flipping the bit is enough, since the test at the top has let only real changes through.
    target->objFlags ^= kObjHidden;
    if (shows) {
        // A hidden control doesn't follow its value, so it shows the present one now. It has heard of each new one.
        if (void* const value = target->owner ? target->owner->DataPtr(target, kDataIfThere) : nullptr) {
            // The value is most likely the one that the control already knows, so this asks for it
            // to be displayed although it is unchanged. The scope puts the old setting back at its
            // end.
            const PanelStateScope again(gPanelState.displayUnchanged, true);
            DisplayObjNow(target, nullptr, value, 0);
        }
        if (!lives) return 0;
        // Erasing had to come before the flag changed; drawing has to come after it, when the
        // control counts as visible.
        oUpdate(target, 0);
    }
    SetHeapDocMod(target->heap, kLooksChanged);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

// The greyed flag is tested first, because Disabled sets both flags for a greyed control. The
// other way round, a greyed control would be reported as merely disabled.
static int32_t SavedDisabledState(const BasicObject* object) {
    if (object->objFlags & kObjGreyed) return kObjIsGreyed;
    return object->objFlags & kObjDisabled ? kObjIsDisabled : kObjEnabled;
}
static uint32_t Disabled(DDO* control, PropCall& call) {
    BasicObject* const target = TypeDefOrControl(control);
    const int32_t before = SavedDisabledState(target);
    if (call.IsRead()) return call.Give(before);
    const int32_t wanted = call.TakeInt32();
    if (wanted < 0 || wanted > int32_t{kObjIsGreyed}) return call.Fail(kErrBadValue);
    if (wanted == before) return 0;
    const ObjWatcher lives(target);
    const OHExtension* const extension = HeapExtension(target->heap);
    // Any state but enabled takes the focus away from the control and from what lies inside it,
    // before the flags change.
    if (wanted && extension && extension->keyFocus &&
        (extension->keyFocus == control || IsOwnerOf(control, extension->keyFocus)))
        FinishKeyFocusEdit(target->heap);
    if (!lives) return 0;
    // Only greying is visible. Going from enabled to disabled changes a flag and needs no
    // redrawing, while going to greyed, or back from it, does.
    const bool changesLook = before == int32_t{kObjIsGreyed} || wanted == int32_t{kObjIsGreyed};
    // Both flags are cleared and then built up again, so no old state shines through. Greyed
    // includes disabled: code that tests kObjDisabled alone also finds greyed controls.
    target->objFlags &= ~uint32_t{kObjGreyed | kObjDisabled};
    if (wanted) target->objFlags |= kObjDisabled;
    if (wanted == int32_t{kObjIsGreyed}) target->objFlags |= kObjGreyed;
    SetHeapDocMod(target->heap, kLooksChanged);
    if (!changesLook) return kReplyLookChanged;
    oUpdate(target, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

// True also when a radio button, the digits of a slide, or the name in a reference have the focus.
static bool HasFocus(const DDO* control) {
    const OHExtension* const extension = HeapExtension(control->heap);
    const BasicObject* const focus = extension ? extension->keyFocus : nullptr;
    // Slides and references count only their direct parts, radio buttons whatever lies inside
    // them. A control of any other class has the focus only when it is the focus itself.
    const bool isOfParts = control->IsKindOf(kSlideClass) || control->IsKindOf(kRefNumClass);
    return focus && (focus == control || (isOfParts && IsDirectPart(control, focus)) ||
                     (control->IsKindOf(kRadioButtonsClass) && IsOwnerOf(control, focus)));
}
// Gives the focus by sending a made-up key event down the path from the top panel's root to the
// control, so that each object on the way can take part as it does for real events. A request is
// dropped without an error when nothing would change, when the panel has no window, or when
// another document window is active.
static uint32_t KeyFocus(DDO* control, PropCall& call) {
    const bool has = HasFocus(control);
    if (call.IsRead()) return call.Give(has);
    const bool wanted = call.TakeBool();
    ObjectHeap* const top = HeapGetTop(control->heap);
    const WindHandle window = HeapGetWindow(top);
    // When a window in front has just closed, none is active until the window manager has chosen this one.
    if (wanted == has || !window || (!WIsActive(window) && WActiveDocWind(0))) return 0;
    if (!wanted) {
        FinishKeyFocusEdit(control->heap);
        return 0;
    }
    const ObjWatcher lives(control);
    // Brings the window up to date before the focus moves. This can run other code, hence the
    // checks of the watcher after it and after the value is shown.
    WUpdate(window);
    if (lives) ShowNewestValue(control);  // so that its text is selected, and gives way to what the user types
    if (!lives) return 0;
    NewDoEventContext context;
    ActionRecord record;
    record.heap = control->heap;
    record.event.what = weKey;
    record.event.window = window;
    record.event.input.virtualKey = vkAttrFocus;
    // The end lies beyond any real text, so the length needn't be known here.
    record.text.end = INT32_MAX;
    // The panel may lie inside another one. The path therefore crosses panels, and starts at the
    // root of the top heap, not of the control's own. Without a path the focus stays where it is.
    if (ObjBuildDoitPath(control, {.includeSubPanels = true}))
        HeapExtension(top)->root->Doit(context.First(), kEventAction, record);
    return 0;
}

// A missing part is an error for a read, and for a call that goes on to something of the text.
// Only a plain write reaches PropertyOfSubObject with a null part.
static uint32_t TextOfPart(DDO* control, int32_t partID, PropCall& call) {
    Part* const part = FindPart(TypeDefOrControl(control), partID);
    if (!part && (call.IsRead() || call.GoesOn())) return call.Fail(kErrNoText);
    return PropertyOfSubObject(part, kTextRefClass, call);
}

// Texts for help.

MgErr WriteHelpText(BasicObject* control, const LStr* text, ObjText which) {
    if (const MgErr err = SetObjDescriptionString(control, text, which)) return err;
    SetHeapDocMod(control->heap, kTextsForHelpChanged);
    RefreshContextHelp(control);
    if (which == kTipStripText) RefreshObjectTip(control);
    return kErrNone;
}
uint32_t HelpTextProperty(BasicObject* control, ObjText which, PropCall& call) {
    if (!call.prop->data) return 0;
    // Giving a string can fail, so its error goes through Fail; kErrNone there means success.
    if (call.IsRead()) return call.Fail(call.Give(GetObjDescriptionString(control, which)));
    const LStrHandle* const given = call.String();
    if (!given) return 0;
    // A null handle from the program is passed on as a null text.
    const MgErr err = WriteHelpText(control, *given ? **given : nullptr, which);
    return err ? call.Fail(err) : 0;
}

// In which directions the control can grow, and how far: as a cluster of six numbers, or one of them.
static uint32_t GrowInfo(DDO* control, int32_t place, PropCall& call) {
    GrowRecord grow = {};
    grow.growPart = control;
    grow.handle = -1;
    control->PrepareGrow(0, grow);
    // A direction is open when the control can grow at all and the modifier that forbids this
    // direction is missing.
    const auto may = [&](uint16_t none) { return int32_t{grow.growable && !(grow.modifiers & none)}; };
    const Rect& area = grow.handlesArea;
    const int32_t values[] = {
        may(GrowRecord::kNoHorizontal), may(GrowRecord::kNoVertical), area.left, area.top, area.right, area.bottom};
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    // Place 0 asks for the whole cluster, and places 1 to 6 for one entry, so the index is one
    // less: place 3 gives values[2], the left edge. The first two entries are given as booleans,
    // the four edges as numbers.
    if (place) return place < 3 ? call.Give(values[place - 1] != 0) : call.Give(values[place - 1]);
    // The loop below writes by index, so the cluster must have exactly six elements.
    if (!value.type.IsCluster() || value.ArrayElementCount() != 6) return call.Fail(kErrBadArg);
    for (int32_t i = 0; i < 6; i++) {
        QXDataPtr element = value.Element(i);
        // Booleans are stored directly as one byte; numbers of other types are converted by
        // SetInt32.
        if (element.type.IsBoolean())
            *static_cast<uint8_t*>(element.data) = values[i] != 0;
        else
            element.SetInt32(values[i]);
    }
    return 0;
}

// Type definitions.

static bool GivePath(Path from, PropCall& call) {  // from null: gives an empty path
    Path* const its = call.PathVar();
    if (!its) return false;
    Path& path = *its;
    Path copy = from;
    // FPathToPath replaces the handle in copy with that of a new path. The program's old path is
    // still untouched here, so it survives when memory runs out.
    if (from ? FPathToPath(&copy) : !(copy = FEmptyPath(nullptr))) {
        call.Fail(kErrNoMemory);
        return false;
    }
    if (path) FDisposePath(path);
    path = copy;
    return true;
}
// The definition that a panel refers to. It needn't be in memory.
static LinkIdentity DefinitionOf(const BasicObject* typeDef) {
    const VirtualInstrument* const vi = HeapGetVI(typeDef->heap);
    const LinkObj* const panel = vi ? FindHeapLinkObj(*vi->GetMasterVI(), kPanelLink) : nullptr;
    const HeapLinkRef* const ref = panel ? FindObjLinkRef(*panel, FourCC("TDCC"), int32_t(typeDef->uid)) : nullptr;
    return ref ? ref->GetIdentity() : LinkIdentity();
}
// Gives an empty path when the control has no definition.
static uint32_t TypeDefPath(DDO* control, PropCall& call) {
    if (!call.prop->data) return 0;
    BasicObject* const definition = TypeDefOf(control);
    // References to objects have a class in place of a type definition. Only classes that are
    // loaded are found; for others the program gets an empty path together with kErrNotFound.
    if (ObjClassId(control) == kObjectRefClass) {
        const TDUDClassInstOMIdRef id(GetOMIdPtr(ObjGetTDR(control)));
        OMUDClassRef its;
        if (id) OMUDClassMgr::Get()->FindUDClassByName(id->ClassName(), id->GetContext(), IUDClassMgr::kLoaded, &its);
        GivePath(its ? its->Identity().GetPath() : nullptr, call);
        return its ? 0 : call.Fail(kErrNotFound);
    }
    if (!definition) return GivePath(nullptr, call), 0;
    const VirtualInstrument* const vi = definition->GetReferencedVI();
    // The definition in memory knows best where it is. The saved link serves only when it isn't
    // loaded.
    const LinkIdentity identity = vi ? vi->Identity() : DefinitionOf(definition);
    GivePath(identity.GetPath(), call);
    return identity.IsNull() ? call.Fail(kErrNotFound) : 0;
}
// The bit means the opposite of the property: set, it cuts the control off. Writing false to a
// linked control differs from the present true, so the bit is flipped on and the next read gives
// false. Without a definition, reads give false and writes do nothing.
static uint32_t IsLinkedToTypeDef(DDO* control, PropCall& call) {
    constexpr uint32_t kIsCutOff = 0x20000;
    BasicObject* const definition = TypeDefOf(control);
    const bool isLinked = definition && !(definition->objFlags & kIsCutOff);
    if (call.IsRead()) return call.Give(isLinked);
    if (!definition || call.TakeBool() == isLinked) return 0;
    definition->objFlags ^= kIsCutOff;
    SetHeapDocMod(control->heap, 0x80000004);
    return kReplyLookChanged;
}
// Gives 3 for a reference to an object, whatever surrounds it, since that test comes first.
// Otherwise it is 0 without a definition, 2 when the control is flagged as the content of a strict
// one, and 1 for the rest.
static uint32_t TypeDefStatus(DDO* control, PropCall& call) {
    enum { kNone, kIsTypeDef, kIsStrict, kIsClass };
    if (ObjClassId(control) == kObjectRefClass) return call.Give(int32_t{kIsClass});
    return call.Give(int32_t{!TypeDefOf(control) ? kNone : IsFlaggedTypeDefContent(control) ? kIsStrict : kIsTypeDef});
}
// Has three outcomes. Without a definition the program gets 0 and no error; with one that isn't in
// memory, 0 and kErrNotFound; otherwise a reference to the definition's VI. The 0 is stored before
// anything can fail, so no old reference is left in the variable.
static uint32_t TypeDefVI(DDO* control, PropCall& call) {
    BasicObject* const definition = TypeDefOf(control);
    uint32_t* const refnum = call.Refnum();
    if (!refnum) return 0;
    *refnum = 0;
    VirtualInstrument* const vi = definition ? definition->GetReferencedVI() : nullptr;
    if (vi) return call.Fail(GetRefOfVI(vi, call.objRef, refnum));
    return definition ? call.Fail(kErrNotFound) : 0;
}

// Only for controls that are made of panels: no others have a size that this property can change.
static uint32_t XControlSize(DDO* control, PropPair which, PropCall& call) {
    if (ObjClassId(control) != kDIderedaClass) return call.Fail(kErrBadArg);
    return PartSizeProperty(control, kContentPart, 0, which, call);
}

// Only controls that lie directly on the panel have an index, so those inside other controls fail
// with kErrNotOnPanel.
static uint32_t IndexOnPanel(DDO* control, PropCall& call) {
    const BasicObject* const controller = GetOwningFPDCO(control);
    if (!controller || !IsTopLevelDDO(control, true)) return call.Fail(kErrNotOnPanel);
    const int32_t index = static_cast<const FPDCO*>(controller)->GetDCOIndex();
    if (index < 0) DbgMsg(kDWarn) << "Control is top-level but not on SuperCluster's ddoList??";
    return call.Give(index);
}

static uint32_t WheelMode(DDO* control, PropCall& call) {
    // Modes 0 to 3 are valid. A negative one, or 4 and above, fails and leaves the control's mode
    // as it is.
    constexpr int32_t kModes = 4;
    if (call.IsRead()) return call.Give(control->mouseWheelSupport);
    const int32_t mode = call.TakeInt32();
    if (mode < 0 || mode >= kModes)
        call.Fail(kErrBadValue);
    else
        control->mouseWheelSupport = mode;
    SetHeapDocMod(control->heap, kLooksChanged);
    return kReplyLookChanged;
}

static uint32_t SkipsTab(DDO* control, PropCall& call) {
    constexpr uint32_t kFlagChanged = 0x21000000;
    // The property is true exactly when kTakesFocusKeys is set. The flag is flipped only after the
    // comparison has found a difference.
    const bool skips = control->objFlags & DDO::kTakesFocusKeys;
    if (call.IsRead()) return call.Give(skips);
    if (call.TakeBool() == skips) return 0;
    SetHeapDocMod(control->heap, kFlagChanged);
    control->objFlags ^= DDO::kTakesFocusKeys;
    return 0;
}
static uint32_t ControllerFlag(DDO* control, PropCall& call) {
    constexpr uint32_t kControllerBit = 0x400;
    const BasicObject* const controller = GetOwningFPDCO(control);
    return call.Give(controller && controller->objFlags & kControllerBit);
}
// The bit stands for the opposite, so the answer is negated. A control without a controller counts
// as synchronous.
static uint32_t IsSynchronous(DDO* control, PropCall& call) {
    constexpr uint16_t kAsynchronous = 0x8000;
    const auto* const controller = static_cast<const FPDCO*>(GetOwningFPDCO(control));
    return call.Give(!controller || !(controller->dsw & kAsynchronous));
}
// Searches in the same place as TextOfPart does for the caption, so true also means that reading
// the caption doesn't fail for want of the part.
static uint32_t HasCaption(DDO* control, PropCall& call) {
    return call.Give(FindPart(TypeDefOrControl(control), kCaptionPart) != nullptr);
}
static uint32_t IsIndicator(DDO* control, PropCall& call) {
    return call.Give((control->objFlags & kObjIndicator) != 0);
}
static uint32_t IsOfHeapClass(DDO* control, int32_t heapClass, PropCall& call) {
    return call.Give(ObjClassId(control) == heapClass);
}
static uint32_t Blinking(DDO* control, PropCall& call) {
    if (call.IsRead()) return call.Give(ObjIsBlinking(control));
    SetObjBlink(control, call.TakeBool());
    return 0;
}
static uint32_t OwningPane(DDO* control, PropCall& call) {
    return PropertyOfSubObject(FindOwningPane(control), 0, call);
}
// A control without an annex answers 0.
static uint32_t StyleNumber(DDO* control, PropCall& call) {
    const Annex* const annex = FindAnnex(control);
    return call.Give(int32_t{annex ? annex->rsrcID : int16_t{0}});
}
static uint32_t HasTypeFlag(DDO* control, PropCall& call) {
    return call.Give(ObjGetTDR(control).IsGeneric());
}
// For controls that a wizard has made: three numbers and a text.
static uint32_t WizardDataOf(DDO* control, PropCall& call) {
    const Annex* const annex = FindAnnex(control);
    const QXDataPtr value = call.Value();
    // A control without wizard data leaves the program's cluster unchanged, and that is no error.
    // The class is checked here because the cast below relies on it.
    if (!value.data || !annex || !ObjIsKindOf(annex->wizData, kWizardDataClass)) return 0;
    // The elements are filled by position: wizID, wizVersion and wizDataID go to 0, 1 and 2, and
    // the text to 3. Any other number of elements is refused before something is written.
    if (!value.type.IsCluster() || value.ArrayElementCount() != 4) return call.Fail(kErrBadArg);
    const auto& its = *static_cast<const WizardData*>(annex->wizData);
    const int32_t numbers[] = {its.wizID, its.wizVersion, its.wizDataID};
    for (int32_t i = 0; i < 3; i++) value.Element(i).SetInt32(numbers[i]);
    return call.Fail(value.Element(3).SetString(LStrHandleToStdString(its.wizDataH)));
}
// Fills an array of 16-bit words with the control's type in the old format. Without a fitting
// array from the call it does nothing.
static uint32_t TypeWords(DDO* control, PropCall& call) {
    UHandle* const words = call.Array(&TDImpPtr::IsNumeric, sizeof(uint16_t));
    return words ? call.Fail(TDRToOldTDHandle(ObjGetTDR(control), words, false)) : 0;
}

static constexpr uint32_t kReadLook = kPropLookFlags | kPropReadOnlyFlag,
                          kReadState = kPropStateFlags | kPropReadOnlyFlag,
                          kOnlyReadLook = kPropLookFlags | kPropNotWritten;
// By binds the extra arguments of a handler, so that one function can serve several rows: GrowInfo
// with 0 gives the cluster, and with 1 to 6 a single entry. Those arguments must agree with the
// row's type, as with 3 to 6, which give edges as kPropI16. Refuse rows answer a known number with
// a fixed error. Some handlers appear twice with different types or flags, such as Disabled and
// TypeWords.
static constexpr PropRow kRows[] = {
    {0x6332000, By<Visible>, kPropBool, kPropStateFlags},
    {0x6332001, By<Disabled>, kPropU8, kPropStateFlags},
    {kKeyFocusProperty, By<KeyFocus>, kPropBool, kPropStateFlags},
    {0x6332003, By<Blinking>, kPropBool, kPropStateFlags},
    {0x6332004, By<TextOfPart, kCaptionPart>, kPropTextRef, kPropRefFlags},
    {0x6332005, By<TextOfPart, kLabelPart>, kPropTextRef, kPropRefFlags},
    {0x6332007, By<IsIndicator>, kPropBool, kOnlyReadLook},
    {0x6332008, By<ControllerFlag>, kPropBool, kOnlyReadLook},
    {0x633200F, By<HelpTextProperty, kDescriptionText>, kPropString},
    {0x6332010, By<KeyBindingProperty, KeyAction::Focus>, kPropAnyType, kPropStateFlags},
    {0x6332011, By<TypeWords>, kPropAnyType, kReadState},
    {0x6332014, By<HelpTextProperty, kTipStripText>, kPropString},
    {0x6332015, By<BindingURL, BindingKind::kKelvast>, kPropAnyType, kPropStateFlags},
    {0x6332016, By<BindingAccess, BindingKind::kKelvast>, kPropAnyType, kPropStateFlags},
    {0x6332017, By<BindingFlag, BindingKind::kKelvast, BitsOf(BindingKind::kKelvast).enabled>, kPropAnyType,
     kPropStateFlags},
    {0x6332018, By<BindingStatus, BindingKind::kKelvast>, kPropAnyType, kPropStateFlags},
    {0x6332019, By<WizardDataOf>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x633201A, By<TypeDefStatus>, kPropAnyType, kReadLook},
    {0x633201B, By<TypeDefPath>, kPropPathType, kReadLook},
    {0x633201C, By<IsLinkedToTypeDef>, kPropBool, kPropStateFlags},
    {0x633201D, Refuse<kErrNotSupported>, kPropU32, kReadLook},
    {0x633201E, By<BindingSignShown, BindingKind::kKelvast>, kPropBool, kPropStateFlags},
    {0x6332020, By<IsSynchronous>, kPropBool, kPropStateFlags | kPropNotWritten},
    {0x6332021, By<SkipsTab>, kPropBool, kPropStateFlags},
    {0x6332022, By<HasCaption>, kPropBool, kReadState},
    {0x6332025, By<TypeDefVI>, kPropVIRef, kPropRefFlags | kPropNotWritten},
    {0x6332026, Refuse<kErrNotServed>, kPropString, kOnlyReadLook},
    {0x6332027, By<TypeWords>, kPropAnyType, kPropStateFlags | kPropNotWritten},
    {0x6332028, By<BindingURL, BindingKind::kVBX>, kPropAnyType, kPropStateFlags},
    {0x6332029, By<BindingAccess, BindingKind::kVBX>, kPropAnyType, kPropStateFlags},
    {0x633202A, By<BindingStatus, BindingKind::kVBX>, kPropAnyType, kPropStateFlags | kPropNotWritten},
    {0x633202B, By<BindingSignShown, BindingKind::kVBX>, kPropAnyType, kPropStateFlags},
    {0x633202C, By<BindingVariable>, kPropAnyType, kPropStateFlags | kPropNotWritten},
    {0x633202D, By<BindingItemKind>, kPropAnyType, kPropStateFlags | kPropNotWritten},
    {0x633202E, By<BindingFlag, BindingKind::kVBX, kBlinksOnAlarm>, kPropAnyType, kPropStateFlags},
    {0x633202F, By<GrowInfo, 0>, kPropAnyType, kReadLook},
    {0x6332030, By<GrowInfo, 1>, kPropBool, kReadLook},
    {0x6332031, By<GrowInfo, 2>, kPropBool, kReadLook},
    {0x6332032, By<GrowInfo, 3>, kPropI16, kReadLook},
    {0x6332033, By<GrowInfo, 4>, kPropI16, kReadLook},
    {0x6332034, By<GrowInfo, 5>, kPropI16, kReadLook},
    {0x6332035, By<GrowInfo, 6>, kPropI16, kReadLook},
    {0x6332036, By<IsOfHeapClass, kDIderedaClass>, kPropBool, kOnlyReadLook},
    {0x6332037, By<XControlSize, kWholePair>},
    {0x6332038, By<XControlSize, kFirstOfPair>, kPropU32},
    {0x6332039, By<XControlSize, kSecondOfPair>, kPropU32},
    {0x633203A, By<StyleNumber>, kPropU32, kOnlyReadLook},
    {0x633203B, By<IsOfHeapClass, kStubClass>, kPropBool, kOnlyReadLook},
    {0x633203C, By<HasTypeFlag>, kPropBool, kPropLookFlags | kPropOfEditors},
    {0x633203D, By<Disabled>, kPropAnyType, kPropStateFlags},
    {0x633203E, By<OwningPane>, kPropPaneRef, kPropRefFlags},
    {0x633203F, By<WheelMode>, kPropAnyType, kPropStateFlags},
    {0x6332040, By<IndexOnPanel>, kPropI32, kReadState},
    {0x6332043, Refuse<kErrNoObjectProperty>, kPropAnyType, kPropLookFlags | kPropOfEditors},
};
// Hands the table over when the object is constructed; no handler has to be called by name from
// elsewhere. The rows are static, so they last as long as the program does.
static const PropRows gProperties(kControlRefClass, kRows);
