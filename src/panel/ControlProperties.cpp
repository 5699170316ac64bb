#include "panel/ControlProperties.h"

#include "UDClass/OMUDClass.h"
#include "UDClass/OMUDClassMgr.h"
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
#include "heapobjs/PartProperties.h"
#include "linker/HeapLinkRefs.h"
#include "linker/VILinkObj.h"
#include "mgcore/ConfigManager.h"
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

enum ControlProperty : uint32_t {
    kVisible = 0x6332000,
    kDisabledMode = 0x6332001,
    kKeyFocus = 0x6332002,
    kBlinking = 0x6332003,
    kCaption = 0x6332004,
    kLabel = 0x6332005,
    kIsIndicator = 0x6332007,
    kControllerFlag = 0x6332008,
    kValueAsVariant = 0x633200D,
    kDefaultAsVariant = 0x633200E,
    kDescription = 0x633200F,
    kFocusKey = 0x6332010,
    kTypeWords = 0x6332011,
    kValue = 0x6332012,
    kDefaultValue = 0x6332013,
    kTipStrip = 0x6332014,
    kFirstBinding = 0x6332015,
    kLastBinding = 0x6332018,
    kStyle = 0x6332019,
    kTypeDefStatus = 0x633201A,
    kTypeDefPath = 0x633201B,
    kIsLinkedToTypeDef = 0x633201C,
    kTypeClass = 0x633201D,
    kBindingIsOn = 0x633201E,
    kValueAsVariant2 = 0x633201F,
    kSynchronous = 0x6332020,
    kSkipsTab = 0x6332021,
    kHasCaption = 0x6332022,
    kSignalVariant = 0x6332023,
    kSignalValue = 0x6332024,
    kTypeDefVI = 0x6332025,
    kHiddenText = 0x6332026,
    kTypeWords2 = 0x6332027,
    kFirstVariableBinding = 0x6332028,
    kLastVariableBinding = 0x633202E,
    kGrowInfo = 0x633202F,
    kFirstOfGrowInfo = 0x6332030,
    kLastOfGrowInfo = 0x6332035,
    kIsXControl = 0x6332036,
    kXControlSize = 0x6332037,
    kXControlHeight = 0x6332039,
    kStyleNumber = 0x633203A,
    kIsStub = 0x633203B,
    kHasTypeFlag = 0x633203C,
    kDisabledMode2 = 0x633203D,
    kOwningPane = 0x633203E,
    kWheelMode = 0x633203F,
    kIndexOnPanel = 0x6332040,
    kValueWithUndo = 0x6332041,
    kLastControlProperty = 0x6332043,
};

static constexpr int32_t kControlClassId = 6, kTextClassId = 5;
static constexpr PropRow kControlRows[] = {
    {kVisible, kVisible, kPropBool, kPropStateFlags},
    {kDisabledMode, kDisabledMode, kPropU8, kPropStateFlags},
    {kKeyFocus, kBlinking, kPropBool, kPropStateFlags},
    {kCaption, kLabel, kPropTextRef, kPropRefFlags},
    {kIsIndicator, kControllerFlag, kPropBool, kPropLookFlags},
    {kValueAsVariant, kDefaultAsVariant, kPropVariant, kPropRefFlags},
    {kDescription, kDescription, kPropString, kPropLookFlags},
    {kFocusKey, kTypeWords, kPropAnyType, kPropStateFlags},
    {kValue, kDefaultValue, kPropAnyType, kPropRefFlags},
    {kTipStrip, kTipStrip, kPropString, kPropLookFlags},
    {kFirstBinding, kLastBinding, kPropAnyType, kPropStateFlags},
    {kStyle, kTypeDefStatus, kPropAnyType, kPropLookFlags},
    {kTypeDefPath, kTypeDefPath, kPropPathType, kPropLookFlags},
    {kIsLinkedToTypeDef, kIsLinkedToTypeDef, kPropBool, kPropStateFlags},
    {kTypeClass, kTypeClass, kPropU32, kPropLookFlags},
    {kBindingIsOn, kBindingIsOn, kPropBool, kPropStateFlags},
    {kValueAsVariant2, kValueAsVariant2, kPropVariant, kPropRefFlags},
    {kSynchronous, kHasCaption, kPropBool, kPropStateFlags},
    {kSignalVariant, kSignalVariant, kPropVariant, kPropRefFlags},
    {kSignalValue, kSignalValue, kPropAnyType, kPropRefFlags},
    {kTypeDefVI, kTypeDefVI, kPropVIRef, kPropRefFlags},
    {kHiddenText, kHiddenText, kPropString, kPropLookFlags},
    {kTypeWords2, kLastVariableBinding, kPropAnyType, kPropStateFlags},
    {kGrowInfo, kGrowInfo, kPropAnyType, kPropLookFlags},
    {kFirstOfGrowInfo, kFirstOfGrowInfo + 1, kPropBool, kPropLookFlags},
    {kFirstOfGrowInfo + 2, kLastOfGrowInfo, kPropI16, kPropLookFlags},
    {kIsXControl, kIsXControl, kPropBool, kPropLookFlags},
    {kXControlSize, kXControlSize, kPropAnyType, kPropLookFlags},
    {kXControlSize + 1, kStyleNumber, kPropU32, kPropLookFlags},
    {kIsStub, kHasTypeFlag, kPropBool, kPropLookFlags},
    {kDisabledMode2, kDisabledMode2, kPropAnyType, kPropStateFlags},
    {kOwningPane, kOwningPane, kPropPaneRef, kPropRefFlags},
    {kWheelMode, kWheelMode, kPropAnyType, kPropStateFlags},
    {kIndexOnPanel, kIndexOnPanel, kPropI32, kPropStateFlags},
    {kValueWithUndo, kValueWithUndo, kPropVariant, kPropRefFlags},
    {kValueWithUndo + 1, kLastControlProperty, kPropAnyType, kPropLookFlags},
};
static const PropRows gControlProperties(kControlClassId, kControlRows);

BasicObject* TypeDefOrControl(BasicObject* control) {
    BasicObject* const owner = control->owner;
    return owner && ObjClassId(owner) == kTypeDefClass ? owner : control;
}
static BasicObject* TypeDefOf(BasicObject* control) {
    BasicObject* const target = TypeDefOrControl(control);
    return ObjClassId(target) == kTypeDefClass ? target : nullptr;
}

// Whether it shows and can be operated.

static uint32_t VisibleProperty(DDO* control, PropCall& call) {
    BasicObject* const target = TypeDefOrControl(control);
    if (call.IsRead()) return call.Give(!target->IsHidden());
    const bool shows = call.TakeBool();
    if (shows != target->IsHidden()) return 0;
    const ObjWatcher lives(target);
    const OHExtension* const extension = HeapExtension(target->heap);
    if (!shows && extension && extension->keyFocus &&
        (extension->keyFocus == control || IsOwnerOf(control, extension->keyFocus)))
        FinishKeyFocusEdit(target->heap);
    if (shows && lives) ShowNewestValue(control);
    if (!lives) return 0;
    if (!shows) oUpdate(target, 0);  // while there is something to erase
    target->objFlags ^= kObjHidden;
    if (shows) {
        // Hidden controls don't follow their values.
        if (void* const value = target->owner ? target->owner->DataPtr(target, 0) : nullptr)
            DisplayObjNow(target, nullptr, value, 0);
        if (!lives) return 0;
        oUpdate(target, 0);
    }
    SetHeapDocMod(target->heap, kLooksChanged);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

static int32_t SavedDisabledState(const BasicObject* object) {
    if (object->objFlags & kObjGreyed) return kObjIsGreyed;
    return object->objFlags & kObjDisabled ? kObjIsDisabled : kObjEnabled;
}
static uint32_t DisabledProperty(DDO* control, PropCall& call) {
    BasicObject* const target = TypeDefOrControl(control);
    const int32_t before = SavedDisabledState(target);
    if (call.IsRead()) return call.Give(before);
    const int32_t wanted = call.TakeInt32();
    if (wanted < 0 || wanted > int32_t{kObjIsGreyed}) return call.Fail(kErrBadValue);
    if (wanted == before) return 0;
    const ObjWatcher lives(target);
    const OHExtension* const extension = HeapExtension(target->heap);
    if (wanted && extension && extension->keyFocus &&
        (extension->keyFocus == control || IsOwnerOf(control, extension->keyFocus)))
        FinishKeyFocusEdit(target->heap);
    if (!lives) return 0;
    const bool changesLook = before == int32_t{kObjIsGreyed} || wanted == int32_t{kObjIsGreyed};
    target->objFlags &= ~uint32_t{kObjGreyed | kObjDisabled};
    if (wanted) target->objFlags |= kObjDisabled;
    if (wanted == int32_t{kObjIsGreyed}) target->objFlags |= kObjGreyed;
    SetHeapDocMod(target->heap, kLooksChanged);
    if (!changesLook) return kReplyLookChanged;
    oUpdate(target, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

// Of a slide its digits may have it.
static bool HasFocus(const DDO* control) {
    const OHExtension* const extension = HeapExtension(control->heap);
    const BasicObject* const focus = extension ? extension->keyFocus : nullptr;
    return focus && (focus == control || (control->IsKindOf(kSlideClass) && IsDirectPart(control, focus)));
}
static uint32_t KeyFocusProperty(DDO* control, PropCall& call) {
    const bool has = HasFocus(control);
    if (call.IsRead()) return call.Give(has);
    const bool wanted = call.TakeBool();
    ObjectHeap* const top = HeapGetTop(control->heap);
    const WindHandle window = HeapGetWindow(top);
    if (wanted == has || !window || !WIsActive(window)) return 0;
    if (!wanted) {
        FinishKeyFocusEdit(control->heap);
        return 0;
    }
    const ObjWatcher lives(control);
    WUpdate(window);
    if (!lives) return 0;
    NewDoEventContext context;
    ActionRecord record;
    record.heap = control->heap;
    record.event.what = weKey;
    record.event.window = window;
    record.event.input.virtualKey = vkAttrFocus;
    record.text.end = INT32_MAX;
    if (ObjBuildDoitPath(control, {.includeSubPanels = true}))
        HeapExtension(top)->root->Doit(context.First(), kEventAction, record);
    return 0;
}

static uint32_t TextPartProperty(DDO* control, int32_t partID, PropCall& call) {
    Part* const part = FindPart(TypeDefOrControl(control), partID);
    if (!part && (call.IsRead() || call.GoesOn())) return call.Fail(kErrNoText);
    return PropertyOfSubObject(part, kTextClassId, call);
}

// Texts for help.

uint32_t HelpTextProperty(BasicObject* control, ObjText which, PropCall& call) {
    if (!call.prop->data) return 0;
    if (call.IsRead()) return call.Fail(call.Give(GetObjDescriptionString(control, which)));
    const LStrHandle* const given = call.String();
    if (!given) return 0;
    const LStrHandle text = *given;
    if (const MgErr err = SetObjDescriptionString(control, text ? *text : nullptr, which)) return call.Fail(err);
    SetHeapDocMod(control->heap, kTextsForHelpChanged);
    RefreshContextHelp(control);
    if (which == kTipStripText) RefreshObjectTip(control);
    return 0;
}

// How far it grows, as a cluster of six or one of them.
static uint32_t GrowInfoProperty(DDO* control, uint32_t id, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    GrowRecord grow = {};
    grow.growPart = control;
    grow.handle = -1;
    control->PrepareGrow(0, grow);
    const auto may = [&](uint16_t none) { return int32_t{grow.growable && !(grow.modifiers & none)}; };
    const Rect& area = grow.handlesArea;
    const int32_t values[] = {
        may(GrowRecord::kNoHorizontal), may(GrowRecord::kNoVertical), area.left, area.top, area.right, area.bottom};
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (id != kGrowInfo) {
        const int32_t one = values[id - kFirstOfGrowInfo];
        return id < kFirstOfGrowInfo + 2 ? call.Give(one != 0) : call.Give(one);
    }
    if (!value.type.IsCluster() || value.ArrayElementCount() != 6) return call.Fail(kErrBadArg);
    for (int32_t i = 0; i < 6; i++) {
        QXDataPtr element = value.Element(i);
        if (element.type.IsBoolean())
            *static_cast<uint8_t*>(element.data) = values[i] != 0;
        else
            element.SetInt32(values[i]);
    }
    return 0;
}

// Type definitions.

static bool GivePath(Path from, PropCall& call) {  // null: an empty one
    Path* const its = call.PathVar();
    if (!its) return false;
    Path& path = *its;
    Path copy = from;
    if (from ? FPathToPath(&copy) : !(copy = FEmptyPath(nullptr))) {
        call.Fail(kErrNoMemory);
        return false;
    }
    if (path) FDisposePath(path);
    path = copy;
    return true;
}
// Known by the panel's reference to the definition, which needn't be in memory.
static LinkIdentity DefinitionOf(const BasicObject* typeDef) {
    const VirtualInstrument* const vi = HeapGetVI(typeDef->heap);
    const LinkObj* const panel = vi ? FindHeapLinkObj(*vi->GetMasterVI(), kPanelLink) : nullptr;
    const HeapLinkRef* const ref = panel ? FindObjLinkRef(*panel, FourCC("TDCC"), int32_t(typeDef->uid)) : nullptr;
    return ref ? ref->GetIdentity() : LinkIdentity();
}
// An empty path, too, when it has none.
static uint32_t TypeDefPathProperty(DDO* control, PropCall& call) {
    BasicObject* const definition = TypeDefOf(control);
    if (ObjClassId(control) == kObjectRefClass) {
        const TDUDClassInstOMIdRef id(GetOMIdPtr(ObjGetTDR(control)));
        OMUDClassRef its;
        if (id) OMUDClassMgr::Get()->FindUDClassByName(id->ClassName(), id->GetContext(), IUDClassMgr::kLoaded, &its);
        GivePath(its ? its->Identity().GetPath() : nullptr, call);
        return its ? 0 : call.Fail(kErrNotFound);
    }
    if (!definition) return GivePath(nullptr, call), 0;
    const VirtualInstrument* const vi = definition->GetReferencedVI();
    const LinkIdentity identity = vi ? vi->Identity() : DefinitionOf(definition);
    GivePath(identity.GetPath(), call);
    return identity.IsNull() ? call.Fail(kErrNotFound) : 0;
}
static uint32_t TypeDefProperty(DDO* control, uint32_t id, PropCall& call) {
    constexpr uint32_t kIsCutOff = 0x20000;
    BasicObject* const definition = TypeDefOf(control);
    if (id == kIsLinkedToTypeDef) {
        const bool isLinked = definition && !(definition->objFlags & kIsCutOff);
        if (call.IsRead()) return call.Give(isLinked);
        if (!definition || call.TakeBool() == isLinked) return 0;
        definition->objFlags ^= kIsCutOff;
        SetHeapDocMod(control->heap, 0x80000004);
        return kReplyLookChanged;
    }
    if (!call.IsRead()) return id == kTypeDefVI ? HandleObjectProperty(control, call) : call.Fail(kErrReadOnly);
    if (id == kTypeDefStatus) {
        enum { kNone, kIsTypeDef, kIsStrict, kIsClass };
        if (ObjClassId(control) == kObjectRefClass) return call.Give(int32_t{kIsClass});
        return call.Give(int32_t{!definition ? kNone : IsFlaggedTypeDefContent(control) ? kIsStrict : kIsTypeDef});
    }
    if (!call.prop->data) return 0;
    if (id == kTypeDefPath) return TypeDefPathProperty(control, call);
    uint32_t* const refnum = call.Refnum();
    if (!refnum) return 0;
    *refnum = 0;
    VirtualInstrument* const vi = definition ? definition->GetReferencedVI() : nullptr;
    if (vi) return call.Fail(GetRefOfVI(vi, call.objRef, refnum));
    return definition ? call.Fail(kErrNotFound) : 0;
}

// Only a control made of panels has a size of its own that programs may change so.
static uint32_t XControlSizeProperty(DDO* control, PropPair which, PropCall& call) {
    if (ObjClassId(control) != kDIderedaClass) return call.Fail(kErrBadArg);
    return PartSizeProperty(control, kContentPart, 0, which, call);
}

static uint32_t PlaceAmongControls(DDO* control, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    const BasicObject* const controller = GetOwningFPDCO(control);
    if (!controller || !IsTopLevelDDO(control, true)) return call.Fail(kErrNotOnPanel);
    const int32_t index = static_cast<const FPDCO*>(controller)->GetDCOIndex();
    if (index < 0) DbgMsg(kDWarn) << "Control is top-level but not on SuperCluster's ddoList??";
    return call.Give(index);
}

static uint32_t WheelModeProperty(DDO* control, PropCall& call) {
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

static uint32_t BitProperty(DDO* control, uint32_t bit, PropCall& call) {
    constexpr uint32_t kFlagChanged = 0x21000000;
    const bool isSet = control->objFlags & bit;
    if (call.IsRead()) return call.Give(isSet);
    if (call.TakeBool() == isSet) return 0;
    SetHeapDocMod(control->heap, kFlagChanged);
    control->objFlags ^= bit;
    return 0;
}

// A latched Boolean goes back when the program has read it: another reader in between would take its value away.
static bool IsLatchedWhileRunning(const DDO* control, uint32_t id) {
    constexpr uint32_t kIsLatched = 0x20000;
    if (id == kDefaultAsVariant || id == kDefaultValue || id == kValueAsVariant2 ||
        ObjClassId(control) != kBooleanClass || !(control->objFlags & kIsLatched) || control->objFlags & kObjIndicator)
        return false;
    static const bool isAllowed = [] {
        int32_t allowed = 0;
        CfgGetDefault(FourCC("Bool"), "disableDialogVIsAndLatchButtonsForAutomation", &allowed);
        return allowed != 0;
    }();
    const VirtualInstrument* const vi = HeapGetVI(control->heap);
    return !isAllowed && vi && (vi->GetExecState() & 0xF) > 1;
}

static uint32_t ReadOnlyNumber(DDO* control, uint32_t id, PropCall& call) {
    switch (id) {
        case kControllerFlag:
        case kSynchronous: {
            constexpr uint32_t kControllerBit = 0x400;
            constexpr uint16_t kAsynchronous = 0x8000;
            const auto* const controller = static_cast<const FPDCO*>(GetOwningFPDCO(control));
            if (!controller) return call.Give(id == kSynchronous);
            return call.Give(id == kSynchronous ? !(controller->dsw & kAsynchronous)
                                                : (controller->objFlags & kControllerBit) != 0);
        }
        case kHasCaption:
            return call.Give(FindPart(TypeDefOrControl(control), kCaptionPart) != nullptr);
        case kIsIndicator:
            return call.Give((control->objFlags & kObjIndicator) != 0);
        case kIsXControl:
            return call.Give(ObjClassId(control) == kDIderedaClass);
        default: {
            constexpr int32_t kStubClass = 241;
            return call.Give(ObjClassId(control) == kStubClass);
        }
    }
}

// Which data on the network a control follows. Panels come without any, and only whoever edits them binds controls.
static uint32_t BindingProperty(const DDO* control, PropCall& call) {
    if (!call.IsRead()) return call.Fail(IsTopLevelDDO(control, true) ? kErrNotBound : kErrControlKind);
    QXDataPtr value = call.Value();
    return value.data ? call.Fail(value.type.ResetToDefaultData(value.data)) : 0;
}

uint32_t HandleControlProperty(BasicObject* object, PropCall& call) {
    const uint32_t id = call.Id();
    if (!ObjIsKindOf(object, kDDOClass)) return HandleObjectProperty(object, call);
    auto* const control = static_cast<DDO*>(object);
    const bool isOwn = id >= kVisible && id <= kLastControlProperty;
    if (isOwn && !call.IsRead() && !call.GoesOn() && StrictTypeDefBlocksWrite(object, call))
        return call.Fail(kErrInStrictTypeDef);
    if (IsControlValueProperty(id))
        return IsLatchedWhileRunning(control, id) ? call.Fail(kErrLatched)
                                                  : ControlValueProperty(control, call);
    switch (id) {
        case kVisible:
            return VisibleProperty(control, call);
        case kDisabledMode:
        case kDisabledMode2:
            return DisabledProperty(control, call);
        case kKeyFocus:
            return KeyFocusProperty(control, call);
        case kBlinking:
            if (call.IsRead()) return call.Give(ObjIsBlinking(control));
            SetObjBlink(control, call.TakeBool());
            return 0;
        case kCaption:
        case kLabel:
            return TextPartProperty(control, id == kCaption ? kCaptionPart : kLabelPart, call);
        case kDescription:
        case kTipStrip:
            return HelpTextProperty(control, id == kDescription ? kDescriptionText : kTipStripText, call);
        case kFocusKey:
            return KeyBindingProperty(control, KeyAction::Focus, call);
        case kTypeDefStatus:
        case kTypeDefPath:
        case kIsLinkedToTypeDef:
        case kTypeDefVI:
            return TypeDefProperty(control, id, call);
        case kSkipsTab:
            return BitProperty(control, DDO::kTakesFocusKeys, call);
        case kIsIndicator:
        case kControllerFlag:
        case kSynchronous:
        case kIsXControl:
        case kIsStub:
            return call.IsRead() ? ReadOnlyNumber(control, id, call) : HandleObjectProperty(object, call);
        case kHasCaption:
            return call.IsRead() ? ReadOnlyNumber(control, id, call) : call.Fail(kErrReadOnly);
        case kXControlSize:
        case kXControlSize + 1:
        case kXControlHeight:
            return XControlSizeProperty(control, PropPair(id - kXControlSize), call);
        case kOwningPane:
            return PropertyOfSubObject(FindOwningPane(control), 0, call);
        case kWheelMode:
            return WheelModeProperty(control, call);
        case kIndexOnPanel:
            return PlaceAmongControls(control, call);
        case kHiddenText:
            return call.IsRead() ? call.Fail(kErrNotServed) : HandleObjectProperty(object, call);
        case kStyle:
            return call.Fail(call.IsRead() ? MgErr{kErrNotSupported} : MgErr{kErrNotServed});
        case kHasTypeFlag:
            return call.IsRead() ? call.Give(ObjGetTDR(control).HasFlag13()) : call.Fail(kErrNotServed);
        case kStyleNumber: {
            const Annex* const annex = FindAnnex(control);
            return call.IsRead() ? call.Give(int32_t{annex ? annex->rsrcID : int16_t{0}})
                                 : HandleObjectProperty(object, call);
        }
        case kTypeWords:
        case kTypeWords2:
            if (!call.IsRead()) return call.Fail(kErrReadOnly);
            if (UHandle* const words = call.Array(&TDImpPtr::IsNumeric, sizeof(uint16_t)))
                return call.Fail(TDRToOldTDHandle(ObjGetTDR(control), words, false));
            return 0;
        case kTypeClass:
            return call.Fail(call.IsRead() ? MgErr{kErrNotSupported} : MgErr{kErrReadOnly});
        default:
            break;
    }
    if (id >= kGrowInfo && id <= kLastOfGrowInfo) return GrowInfoProperty(control, id, call);
    const bool isBinding = (id >= kFirstBinding && id <= kLastBinding) || id == kBindingIsOn ||
                           (id >= kFirstVariableBinding && id <= kLastVariableBinding);
    return isBinding ? BindingProperty(control, call) : HandleObjectProperty(object, call);
}
