/*
 * Keeps the value of one panel control, as an operate and a default value in a counted FPDCOData,
 * and passes mouse, action, message, draw and display calls on to that control, ddo. BindDDO ties
 * a control to it; for a loaded one, LoadObjectData reads the saved fields, then EndLoadData
 * checks the control and lets ShareData join the data with the VI's record. BuildDataRecipes moves
 * the values to new data when the control's type has changed. Replies to Doit and Message go
 * through DCOCheckReply, unless they are 0 or failed or this object is gone by then.
 */
#include "heapobjs/FPDCO.h"

#include "execsys/TransferTypes.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DDO.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/Traversal.h"
#include "heapobjs/TypedValues.h"
#include "panes/Pane.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static const HeapClass kDCOClass = {17,      "DataController", kBasicObjectClass, sizeof(DCO), FourCC("DCO "),
                                    nullptr, nullptr};
[[maybe_unused]] static const bool gDCOClassIsKnown = (RegisterHeapClass(&kDCOClass), true);
static HeapClassRegistration<FPDCO> gClass(kFPDCOClass, "FrontPanelDataController", kDCOClass.id, "DCO ");

// Fields marked SavedByClass, here and in kFields, are read by LoadObjectData, so a new one needs
// a case for its tag there.
static const SaveField kDCOFields[] = {
    SavedByClass("termList"),
    Saved<&FPDCO::typeDesc>("typeDesc", kSaveTypeID),
    Saved<&FPDCO::dsw>("dsw", kSaveInt16),
    Saved<&FPDCO::dcoFiller>("dcoFiller", kSaveInt16),
};
const HeapObjSaveTable& DCO::Table() {
    static const HeapObjSaveTable table(kDCOFields, &BasicObject::Table());
    return table;
}
static const SaveField kFields[] = {
    Saved<&FPDCO::ddo>("ddo", kSaveOwnObject),
    Saved<&FPDCO::conNum>("conNum", kSaveInt16),
    SavedByClass("termListLength"),
    SavedByClass("DefaultData"),
};
const HeapObjSaveTable& FPDCO::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DCO::Table());
    return table;
}

TDImpPtr FPDCO::GetTDR() const {
    return ObjGetTDR(this);
}

BasicObject* FPDCO::BindDDO(BasicObject* control) {
    // The type is set first, since InspectState makes the data by it. Null means that the control
    // has no type, or that its data couldn't be made.
    typeDesc = control->TypeDescIndex();
    if (!typeDesc) return nullptr;
    ddo = control;
    conNum = -1;
    control->owner = this;
    if (InspectState()) return nullptr;
    dsw &= uint16_t(~DDO::kRangeBits);
    objFlags = (objFlags & ~uint32_t{kObjIndicator}) | (control->objFlags & kObjIndicator) | kIsNew;
    return this;
}
MgErr FPDCO::InspectState() {
    if (MgErr err = AllocData()) return err;
    return ddo ? ddo->InspectState() : kErrNone;
}

MgErr FPDCO::AllocData() {
    const TDImpPtr type = GetTDR();
    // Without a type this succeeds and leaves data null, so callers that need data have to check
    // it.
    if (data || !type) return kErrNone;
    data = FPDCOData::New(type);
    return data ? kErrNone : MgErr{kErrNoMemory};
}

// Makes new data of the control's type. They take over the old values as far as the types allow.
MgErr FPDCO::TakeNewType() {
    typeDesc = ddo->TypeDescIndex();
    const TDImpPtr type = GetTDR();
    if (!type || !data) {
        DbgMsg(kDWarnInternal) << "Type information corrupt";
        return kErrBadArg;
    }
    if (!type.CmpTD(data->Type(), kCmpIgnoreTypedefs)) return kErrNone;
    FPDCOData* const made = FPDCOData::New(type);
    if (!made) return kErrNoMemory;
    // A value that can't be converted is reset, rather than failing the whole change.
    if (made->operate.CopyFrom(data->operate)) made->operate.Reset();
    if (made->defaultValue.CopyFrom(data->defaultValue)) made->defaultValue.Reset();
    std::exchange(data, made)->Release();
    VirtualInstrument* const vi = HeapGetVI(heap);
    const int32_t index = vi ? GetDCOIndex() : -1;
    if (index < 0) return kErrNone;
    // The VI's record at this index still holds the old data, so it is cleared before the new data
    // are added.
    if (vi->FPData().GetDCORecord(index)) vi->FPData().ClearDCO(index);
    return vi->FPData().AddDCO(index, data);
}
MgErr FPDCO::BuildDataRecipes() {
    if (!ddo) return kErrNone;
    if (InspectState()) return kErrNoMemory;
    objFlags &= ~uint32_t{kIsNew};
    if (!(objFlags & kObjTypeChanged)) return kErrNone;
    // On failure kObjTypeChanged stays set, so the next call tries again. Once the new type is
    // taken, the flag is cleared even if the recipe fails.
    if (const MgErr err = TakeNewType()) return err;
    DataManagerRecipe recipe;
    recipe.Call(ddo->PrivateDataRecipe());
    // The order matters: each destination pointer comes ahead of the control's instructions for
    // that same value, first operate, then default.
    recipe.Add<AssignDestPtr_DMInstruction>(data->operate.data);
    AddRecipeOf(&recipe, ddo, kOperateData, false);
    recipe.Add<AssignDestPtr_DMInstruction>(data->defaultValue.data);
    AddRecipeOf(&recipe, ddo, kDefaultData, false);
    const MgErr err = recipe.InterpretRecipe();
    objFlags &= ~uint32_t{kObjTypeChanged};
    return err;
}

const ObjList* ControllersOf(const ObjectHeap* heap) {
    const OHExtension* const extension = heap ? HeapExtension(heap) : nullptr;
    const bool isPanel = extension && ObjIsKindOf(extension->root, kFrontPanelClass);
    return isPanel ? static_cast<const StdCluster*>(extension->root)->ddoList : nullptr;
}
int32_t FPDCO::GetDCOIndex() const {
    const ObjList* const all = ControllersOf(heap);
    // The place in the panel's list is also the key of the VI's record for this controller, so the
    // two must stay in step. -1 when the controller isn't in the list.
    return all ? ObjListSearch(all, this) : -1;
}

MgErr FPDCO::ShareData() {
    // In a damaged file, the saved value can have another type than the control.
    if (data && GetTDR().CmpTD(data->Type(), kCmpIgnoreTypedefs)) std::exchange(data, nullptr)->Release();
    VirtualInstrument* const vi = HeapGetVI(heap);
    const int32_t index = vi ? GetDCOIndex() : -1;
    if (index < 0) return AllocData();
    FPDCOData* const known = vi->FPData().GetDCORecord(index);
    if (!known) {
        const MgErr err = AllocData();
        // The first controller to come with an index supplies the VI's record; without a type
        // there is nothing to add.
        return err || !data ? err : vi->FPData().AddDCO(index, data);
    }
    if (known == data) return kErrNone;
    // In a damaged file, the control's type can differ from that of the program, whose record holds the values. If
    // neither type can read the other's values, the control has none.
    if (const TDImpPtr type = GetTDR(); type.CmpTD(known->Type(), kCmpIgnoreTypedefs)) {
        DbgMsg(kDWarn) << FormatHeapObj(this) << " has another type than its value";
        // Here the controller goes on apart from the VI's record; in the other case it gives up
        // both its data and its type.
        if (!type || PassesFor(known->Type(), type)) return AllocData();
        if (data) std::exchange(data, nullptr)->Release();
        typeDesc = 0;
        return kErrNone;
    }
    if (data) data->Release();
    // The controller now holds a count on the VI's record, so both work on the same values;
    // Dispose gives the count back.
    data = known->Retain();
    return kErrNone;
}

SaveLoadErr FPDCO::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    switch (tag.id) {
        case SaveTag("termList"): {
            int32_t count;
            if (SaveLoadErr err = load.reader.BeginArray(&count)) return err;
            termList = NewObjList(heap, count, kCrossListClass);
            return termList ? load.SkipElements() : kSLNoMemory;
        }
        case SaveTag("termListLength"): {
            constexpr int32_t kMostTerminals = 0x10000;
            int32_t count;
            if (SaveLoadErr err = load.reader.ReadInt32(&count)) return err;
            // Checked before the list is made, so that a wrong count can't ask for a huge one;
            // 65536 itself still passes.
            if (count < 0 || count > kMostTerminals) return kSLWrongContent;
            termList = NewObjList(heap, count, kCrossListClass);
            return termList ? kSLDone : kSLNoMemory;
        }
        case SaveTag("DefaultData"): {
            if (MgErr err = AllocData()) return MgErrToSaveLoadErr(err);
            // AllocData also succeeds when there is no type, and then makes no data, so typeDesc
            // must have been loaded before.
            if (!data) return kSLBadArg;
            // The value is read into a temporary one first, so a read that fails leaves the data
            // as they were.
            QXLocalValue value(data->Type());
            if (SaveLoadErr err = LoadFlatDataInto(load, data->Type(), value.data)) return err;
            return MgErrToSaveLoadErr(data->Init(value));
        }
        default:
            return DCO::LoadObjectData(load, tag, field);
    }
}

// Removes objects that can't be a controller's: a damaged file can name any object.
MgErr FPDCO::EndLoadData(HeapLoad& load) {
    if (ddo && (ddo->owner != this || !ddo->IsKindOf(kGrouperClass))) {
        DbgMsg(kDWarn) << FormatHeapObj(this) << " has no control";
        ddo = nullptr;
    }
    if (MgErr err = ShareData()) return err;
    // Compares the type that the control names, since it reads its value by that.
    if (DDO* const control = ObjIsKindOf(ddo, kDDOClass) ? static_cast<DDO*>(ddo) : nullptr;
        control && control->typeDesc != typeDesc) {
        const TDImpPtr own = GetTDR(), claimed = ObjGetTDR(control);
        if (!own || !claimed || own.CmpTD(claimed, kCmpIgnoreTypedefs)) {
            DbgMsg(kDWarn) << FormatHeapObj(control) << " has another type than its value";
            // The data follow the controller's type, so it is the control that has to give way.
            control->typeDesc = typeDesc;
        }
    }
    return DCO::EndLoadData(load);
}

// The control itself and a null object get the whole value; objects further inside must pass
// MayShareValue.
void* FPDCO::DataPtr(BasicObject* object, int32_t mode) {
    // A damaged panel can have several controls here, or another object with parts.
    const bool isStray = object && object != ddo &&
                         (object->owner == this || !ObjIsKindOf(ddo, kDDOClass) || !MayShareValue(this, object));
    if (!data || isStray) return nullptr;
    return mode == kDataDefault || mode == kDataDefaultSaved ? data->defaultValue.data : data->operate.data;
}

uint32_t FPDCO::SetIndicator(bool indicator) {
    const bool changes = indicator != bool(objFlags & kObjIndicator);
    if (changes) {
        FlipMethodTerminal(*this);
        objFlags ^= kObjIndicator;
    }
    // The control is told even when this flag already agreed, and a change in either shows in the
    // answer.
    return changes | (ddo ? ddo->SetIndicator(indicator) : 0);
}

MgErr FPDCO::Dispose(int32_t) {
    // The member is null before Release runs, so a second Dispose does nothing.
    if (data) std::exchange(data, nullptr)->Release();
    return kErrNone;
}
MgErr FPDCO::CompleteCopy(BasicObject*, int32_t) {  // the copy gets its own values
    // The pointer came along with the copied fields, without a count of its own, so it is dropped
    // and not released.
    FPDCOData* const source = std::exchange(data, nullptr);
    if (!source) return kErrNone;
    data = FPDCOData::New(source->Type());
    if (!data) return kErrNoMemory;
    if (MgErr err = data->operate.CopyFrom(source->operate)) return err;
    return data->defaultValue.CopyFrom(source->defaultValue);
}

// Mouse and Doit pass everything on to the control. Doit gives the control's new value to the program.
uint32_t FPDCO::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || !ddo) return 0;
    // Mouse writes this step and hands on the position behind it; Doit accepts only a path that
    // has a step of this kind here.
    InitDoitRec(at, this, FourCC("DCO "), kPartByIndex, 0);
    return ddo->Mouse(tool, at.Next(), record);
}
uint32_t FPDCO::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at || !ddo || at->kind != FourCC("DCO ")) return 0;
    // Handling the action can delete this object, so nothing of it is touched afterwards without
    // asking self.
    const ObjWatcher self(this);
    const uint32_t reply = ddo->Doit(at.Peek(), action, record);
    if (!self || !reply || reply & kReplyFailed) return reply;
    // Programs get no events for their own changes, unless they ask for them: else they might answer each event with a
    // new change.
    const bool asksForEvent = action == kPropertyAction && record.property && record.property->raisesEvent;
    // Without an old value the program gets no event for the change, so this has to precede
    // DCOCheckReply.
    if (data && !asksForEvent && (action == kPropertyAction || action == kMethodAction)) data->hasOld = false;
    return DCOCheckReply(this, reply);
}

// Whether the value contains texts, which kValuesMessage is about. Controls inside have their values in this one's.
static bool HasTextToLookAt(const BasicObject* control) {
    const TDImpPtr type = ObjGetTDR(control);
    // The walk may go into every node and answers 1 for a text, so a cluster with a single text
    // inside counts.
    return type.Traverse([](const TDImpPtr& node) { return node.TypeCode() == kTCString ? 1 : 0; },
                         [](const TDImpPtr&) { return true; }) != 0;
}
uint32_t FPDCO::Message(int32_t code, ObjMessage& message) {
    if (!ddo) return 0;
    if (code == kValuesMessage) {
        if (!HasTextToLookAt(ddo)) return 0;
        auto& values = static_cast<ValuesMessage&>(message);
        values.operate = DataPtr(ddo, kDataWritten);
        values.defaultValue = DataPtr(ddo, kDataDefault);
    }
    const ObjWatcher self(this);
    const uint32_t reply = oMessage(ddo, code, message);
    return !self || !reply || reply & kReplyFailed ? reply : DCOCheckReply(this, reply);
}

void FPDCO::Draw(void*, int32_t) {
    constexpr int32_t kWithData = 4;
    if (!ddo || ddo->IsHidden()) return;
    // In a damaged panel, `ddo` may be no control: its parts would take the value for one of their own.
    ddo->Draw(ddo->IsKindOf(kDDOClass) ? DataPtr(ddo, kDataWritten) : nullptr, kWithData);
}
uint32_t FPDCO::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "FPDCO::DisplayVal: no execute data";
        return kReplyFailed;
    }
    return data && ObjIsKindOf(ddo, kDDOClass) ? ddo->DisplayVal(old, value, form) : 0;
}
void FPDCO::GetRect(Rect* out, int32_t selector) {
    if (ddo)
        ddo->GetRect(out, selector);
    else
        *out = {};
}
void FPDCO::RedirectToScratch() {
    ddo = oGetScratch(ddo);
    termList = static_cast<ObjList*>(oGetScratch(termList));
    DCO::RedirectToScratch();
}

uint32_t FPDCO::Traverse(ObjTraversal& walk) {
    // Read before the walk, since walk is passed on by reference and its options can be different
    // afterwards.
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    // A reply with kReplyEndsWalk keeps the walk from going into the control; EndTraverse still
    // runs.
    if (!(reply & kReplyEndsWalk) && ddo) reply |= oTraverse(ddo, walk);
    return EndTraverse(this, walk, reply, callerDoesAfter);
}
