/*
 * Collects an object and what it owns, directly or through others, into a list, and copies or
 * disposes of that list as a whole. Copying takes several passes: shallow copies first, with each
 * source's scratch pointing to its copy, then the data of the copies, and last the references
 * between them, which are looked up through the scratch. Disposal has two passes, since each
 * object is prepared before the first one goes.
 */
#include "heapobjs/ObjTrees.h"

#include <unordered_set>
#include <vector>

#include "heapobjs/CLStrObj.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

uint32_t TypeInHeap(uint32_t type, const ObjectHeap* from, const ObjectHeap* to) {
    if (to == from || !type) return type;
    VirtualInstrument *const source = HeapGetVI(from), *const own = HeapGetVI(to);
    // The index stays the same when either heap has no VI, or when both VIs have the same master.
    if (!source || !own || !gTypeManager || source->GetMasterVI() == own->GetMasterVI()) return type;
    return gTypeManager->CopyTypeToHeap({&own->Settings(), to->kind}, {&source->Settings(), from->kind}, type);
}

// Calls the function for each object that belongs to this one. Damaged panels can name any object anywhere: only those
// with this owner count.
template <class Function>
static void ForEachOwned(BasicObject* object, const Function& function) {
    for (const auto& [tag, field] : object->SaveTable().All()) {
        if (!field->place) continue;
        void* const place = field->place(object);
        if (field->kind == kSaveList || field->kind == kSaveCrossList) {
            ObjList* const list = *static_cast<ObjList**>(place);
            if (!ObjIsKindOf(list, kListClass)) continue;
            // The list itself belongs to the object, whichever kind it is. The elements of a cross
            // list aren't visited, only those of a plain one.
            function(list);
            for (int32_t i = 0; field->kind == kSaveList && i < list->count; i++) {
                BasicObject* const element = list->At(i);
                if (element && element->owner == object) function(element);
            }
        } else if (field->kind == kSaveOwnObject || field->kind == kSaveObject || field->kind == kSaveReference) {
            BasicObject* const target = *static_cast<BasicObject**>(place);
            if (target && (target->owner == object || (!target->owner && ObjClassId(target) == kStringListClass)))
                function(target);
        }
    }
}
static std::vector<BasicObject*> TreeOf(BasicObject* root) {  // owners come before the objects that they own
    std::vector<BasicObject*> tree = {root};
    std::unordered_set<const BasicObject*> known = {root};
    // Goes by index, since the list grows during the loop and may move in memory. The set keeps an
    // object that is reachable in two ways from being listed twice.
    for (size_t i = 0; i < tree.size(); i++) {
        ForEachOwned(tree[i], [&](BasicObject* owned) {
            if (known.insert(owned).second) tree.push_back(owned);
        });
    }
    return tree;
}

static void DisposeEach(const std::vector<BasicObject*>& objects) {
    // Backwards, so that owned objects go before their owners.
    for (size_t i = objects.size(); i-- > 0;) {
        objects[i]->DisposeAll();
        objects[i]->DisposeFieldData();
        DisposeObject(objects[i]);
    }
}
void DisposeObjectTree(BasicObject* object) {
    const std::vector<BasicObject*> tree = TreeOf(object);
    for (BasicObject* one : tree) oPrepareDispose(one);
    DisposeEach(tree);
}

static void TranslateTypes(BasicObject* copy, const ObjectHeap* from) {
    for (const auto& [tag, field] : copy->SaveTable().All()) {
        if (field->kind != kSaveTypeID) continue;
        uint32_t& type = *static_cast<uint32_t*>(field->place(copy));
        type = TypeInHeap(type, from, copy->heap);
    }
}

BasicObject* CopyObjectTree(ObjectHeap* to, BasicObject* source) {
    ObjectHeap* const from = source->heap;
    const std::vector<BasicObject*> tree = TreeOf(source);
    std::vector<BasicObject*> copies;
    copies.reserve(tree.size());
    const AutoReserveScratch scratch(from, kTreeScratch), ofCopies(to, kTreeScratch);
    // Within one heap, each object stands for itself at first, so references that leave the tree
    // lead to the same objects after RedirectToScratch. The loop below then overwrites the scratch
    // of the tree's own objects.
    if (to == from) BroadcastCall(from, [](BasicObject* object) { SetObjScratch(object, object); });
    for (BasicObject* object : tree) {
        BasicObject* const copy = ObjToObj(to, object);
        if (!copy) {  // not with DisposeAll: the copies still share their sources' data
            for (BasicObject* made : copies) DisposeObject(made);
            return nullptr;
        }
        SetObjScratch(object, copy);
        copies.push_back(copy);
    }
    MgErr err = kErrNone;
    for (size_t i = 0; i < tree.size(); i++) {
        // Goes on after a failure and keeps the first error: a copy left out here would still
        // share its source's data when DisposeEach releases it.
        const MgErr failed = copies[i]->CompleteCopy(tree[i], 0);
        if (!err) err = failed;
    }
    for (BasicObject* copy : copies) {
        copy->RedirectToScratch();
        copy->objFlags &= ~uint32_t{kObjHasFocus};
        if (to != from) TranslateTypes(copy, from);
    }
    // The root comes first in the tree, so this is its copy. Its source's owner is outside the
    // tree.
    copies[0]->owner = nullptr;
    if (!err) return copies[0];
    DisposeEach(copies);
    return nullptr;
}
