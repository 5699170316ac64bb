/*
 * Remembers where controls get their values from when they are replaced or change type, and uses
 * this to carry the values over. AddTransactInfo collects notes in one list for the whole process;
 * PreserveData runs the recipes, whose helpers look the notes up through GetTransactInfo, and then
 * has ProcessTransactions remove them. The notes, and the source heaps that they own, must
 * therefore last until the recipes have run.
 */
#include "heapobjs/PreserveData.h"

#include <algorithm>
#include <set>
#include <utility>

#include "heapobjs/DDO.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/DebugStream.h"
#include "undo/Transactions.h"
#include "vi/VI.h"

// The notes. Panels may be closed, and objects deleted, at any time.

namespace {

// A pointer that turns to null once its object is deleted. Copies share one watcher, so notes can
// be moved about in the list.
class NotedObject {
public:
    explicit NotedObject(BasicObject* object)
        : m_object(object), m_watcher(object ? std::make_shared<ObjWatcher>(object) : nullptr) {}
    BasicObject* Get() const { return m_watcher && *m_watcher ? m_object : nullptr; }

private:
    BasicObject* m_object;
    std::shared_ptr<const ObjWatcher> m_watcher;
};
struct Note {
    NotedObject object, source;
    KeptHeap sourceHeap;
    uint32_t flags;
    uint64_t extra;
};

}  // namespace

static std::vector<Note>& Notes() {
    static auto& notes = *new std::vector<Note>;  // never destroyed: panels may be closed after static objects
    return notes;
}

MgErr AddTransactInfo(const BasicObject* object, BasicObject* source, uint32_t flags, uint64_t extra) try {
    if (!object) return kErrBadArg;
    const VirtualInstrument* const vi = HeapGetVI(object->heap);
    // Nothing is noted for a VI that is running or wants no notes; this counts as success.
    if (vi && (vi->flags3 & vi3NotesNothing || vi->GetExecState() > kVIIsIdle)) return kErrNone;
    if (vi && flags & kReplacement && vi->flags7 & vi7ObjOperation) return kErrNone;
    Notes().push_back({NotedObject(const_cast<BasicObject*>(object)), NotedObject(source),
                       KeptHeap(source ? source->heap : nullptr), flags, extra});
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
TransactInfo GetTransactInfo(const BasicObject* object) {
    TransactInfo info;
    for (const Note& note : Notes()) {
        // Deleted objects also answer null, so a null object must be ruled out before the
        // comparison.
        if (!object || note.object.Get() != object) continue;
        if (note.extra) info.extra = note.extra;
        info.isFound |= note.extra != 0;
        // A replacement ends the search, with what earlier notes have given so far.
        if (note.flags & kReplacement) return info;
        // The search goes on after a kNewType note. If a kDataSource note follows, its source
        // takes the place of the earlier one, and both flags are set.
        if (note.flags & (kDataSource | kNewType)) info.source = note.source.Get();
        if (note.flags & kNewType) info.flags |= kNewType;
        if (!(note.flags & kDataSource)) continue;
        // Ownership of the heap is a matter between the notes, so it isn't passed on.
        info.flags |= note.flags & ~uint32_t{kOwnsSourceHeap};
        info.isFound = true;
        return info;
    }
    if (!info.isFound) info.flags |= kNoTransact;
    return info;
}
bool IsTransactSourceHeap(const ObjectHeap* heap) {
    const std::vector<Note>& notes = Notes();
    // Notes without a source heap answer null, which must not match a null argument.
    return heap &&
           std::any_of(notes.begin(), notes.end(), [&](const Note& one) { return one.sourceHeap.Get() == heap; });
}
MgErr ProcessTransactions(const VirtualInstrument* vi, const ObjectHeap* heap, const BasicObject* object) {
    if (!vi && !heap && !object) return kErrBadArg;
    // Tells which notes stay. vi takes precedence over object, and object over heap; notes whose
    // object is deleted go in each case.
    const auto isLeft = [&](const Note& one) {
        const BasicObject* const its = one.object.Get();
        if (!its) return false;
        if (vi) return HeapGetVI(its->heap) != vi;
        if (!object) return its->heap != heap && one.sourceHeap.Get() != heap;
        return its != object && !IsOwnerOf(object, its);
    };
    std::vector<Note>& notes = Notes();
    // Keeps the order of the notes that stay, as GetTransactInfo depends on it.
    const auto firstDone = std::stable_partition(notes.begin(), notes.end(), isLeft);
    // A set, so that a heap owned through several notes is disposed of once.
    std::set<ObjectHeap*> free;
    for (auto one = firstDone; one != notes.end(); ++one)
        if (ObjectHeap* const its = one->flags & kOwnsSourceHeap ? one->sourceHeap.Get() : nullptr) free.insert(its);
    notes.erase(firstDone, notes.end());
    // If a note that stays still uses such a heap, ownership moves to it and the heap is spared.
    // With two notes on one heap and the owning one done, the other becomes the owner.
    for (Note& one : notes)
        if (free.erase(one.sourceHeap.Get())) one.flags |= kOwnsSourceHeap;
    for (ObjectHeap* const one : free) DisposeHeapWithData(one);
    return kErrNone;
}

// Running the recipes.

MgErr RunDataManager(BasicObject* object) {
    static bool runs = false;
    const VirtualInstrument* const vi = HeapGetVI(object->heap);
    // Building recipes can lead back here; the flag turns such a nested call into an error.
    if (runs) {
        DbgMsg(kDWarn) << "Recursive invokation of DataManager not allowed";
        return kErrBadArg;
    }
    if (vi && vi->flags3 & vi3KeepsNothing) return kErrNone;
    while (object && !ObjIsKindOf(object, kFPDCOClass) && !object->IsKindOf(kFrontPanelClass)) object = object->owner;
    // The climb through the owners has found neither a kFPDCOClass object nor a front panel, so
    // there is nothing to run.
    if (!object) return kErrNone;
    runs = true;
    const MgErr err = object->BuildDataRecipes();
    runs = false;
    return err;
}
MgErr PreserveData(VirtualInstrument* vi) {
    if (vi->flags3 & vi3KeepsNothing) return kErrNone;  // the notes are kept for later
    const OHExtension* const extension = vi->GetFPHeap() ? HeapExtension(vi->GetFPHeap()) : nullptr;
    const bool isUndone = bool(vi->flags2 & vi2AbortRuns);
    // Without a root, or with vi2AbortRuns set, the recipes are left out, but the notes are still
    // removed below.
    MgErr err = isUndone || !extension || !extension->root ? MgErr{kErrNone} : RunDataManager(extension->root);
    // After an error the notes stay in the list.
    if (!err) err = ProcessTransactions(vi);
    if (err) DbgMsg(kDWarnInternal) << "PreserveData encountered error " << err;
    return err;
}

// The contents of recipes.

void* SourceValue(const BasicObject* object, RecipeKind kind) {
    const TransactInfo info = GetTransactInfo(object);
    if (!info.source || !info.source->owner) return nullptr;
    // The default value is taken if the recipe is for defaults, or if the note says that the
    // source's default is meant.
    const bool isDefault = kind == kDefaultData || info.flags & kSourceDefault;
    return info.source->owner->DataPtr(info.source, isDefault ? kDataDefault : kDataShown);
}
DDOCopy DDOGetCopyParameters(BasicObject* object, BasicObject** source) {
    constexpr uint32_t kHarmless = 0x80009;
    const TransactInfo info = GetTransactInfo(object);
    *source = info.source;
    // With a new type, values aren't copied here: a known source means nothing to do, a missing
    // one means the default.
    if (info.flags & kNewType) return info.source ? DDOCopy::kNothing : DDOCopy::kDefault;
    if (!(info.flags & kDataSource) || !SourceValue(object, kOperateData)) return DDOCopy::kDefault;
    const TDImpPtr type = ObjGetTDR(object);
    // Differences outside the kHarmless bits would lose data, so the default is used instead.
    if (type.CmpTD(ObjGetTDR(info.source), kCmpTellLosses) & ~kHarmless) return DDOCopy::kDefault;
    // A different context matters just for types that contain one; others are copied as plain
    // values.
    const bool isElsewhere = ContextOfVI(HeapGetVI(object->heap)) != ContextOfVI(HeapGetVI(info.source->heap));
    return isElsewhere && type.ContainsContext() ? DDOCopy::kValueToContext : DDOCopy::kValue;
}
OpDefCopy GetOpDefCopyParameters(BasicObject* object, BasicObject** source) {
    constexpr int32_t kStubClass = 241;
    const TransactInfo info = GetTransactInfo(object);
    *source = info.source;
    if (!object->IsKindOf(kDDOClass)) return OpDefCopy::kUnknown;
    const bool hasNewType = info.flags & kNewType;
    if (!info.source)
        return info.flags & kDataSource ? OpDefCopy::kNoSource
               : hasNewType             ? OpDefCopy::kUnknown
                                        : OpDefCopy::kNoTransact;
    const TDImpPtr type = ObjGetTDR(info.source);
    const bool isStub = object->IsKindOf(kStubClass) || info.source->IsKindOf(kStubClass);
    if (isStub || !type || !SourceValue(object, kOperateData)) return OpDefCopy::kUnfit;
    // Steps through nested type definitions to the control inside. If one wraps nothing, it stays
    // the source itself.
    for (BasicObject* at = *source; at; at = at->IsKindOf(kTypeDefClass) ? GetWrappedDDO(at) : nullptr) *source = at;
    if (!(info.flags & kDataSource)) return OpDefCopy::kNewType;
    return object->IsTypeCompatible(type) ? OpDefCopy::kValue : OpDefCopy::kUnfit;
}

void AddRecipeOf(DataManagerRecipe* recipe, BasicObject* object, RecipeKind kind, bool isThere) {
    std::unique_ptr<DataManagerRecipe> own(kind == kOperateData ? object->OperateDataRecipe()
                                                                : object->DefaultDataRecipe());
    // An object without a recipe of this kind adds nothing.
    if (!own) return;
    if (!isThere) {
        auto elsewhere = std::make_unique<DataManagerRecipe>();
        // The source pointer must be set before the object's own recipe runs, so both go into a
        // new recipe in this order.
        elsewhere->Add<AssignSrcPtr_DMInstruction>(SourceValue(object, kind));
        elsewhere->Add<CallSubRecipe_DMInstruction>(std::move(own));
        own = std::move(elsewhere);
    }
    recipe->Add<CallSubRecipe_DMInstruction>(std::move(own));
}
