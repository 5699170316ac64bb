/*
 * Finds the table row for a property or method id, then either answers a call on an object with
 * that row's function or hands out the row as a description. Lookups go through one index per call
 * type, sorted by id and built from the registered rows at the first lookup. Calls on objects
 * choose a row by the object's class and its C++ type. Descriptions go by class number alone,
 * after a path, if there is one, has been followed to its last id.
 */
#include "heapobjs/ObjectProperties.h"

#include <algorithm>
#include <vector>

#include "heapobjs/Part.h"
#include "qxrt/Errors.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/ObjectClasses.h"

namespace {

template <class Call>
struct KnownRow {
    uint32_t id = 0;
    const ObjRow<Call>* row = nullptr;  // null when nothing was found
    int32_t classId = 0;
};

template <class Call>
const std::vector<KnownRow<Call>>& AllRows() {  // sorted by id
    // Built once, at the first call. Rows registered after that are not found, so no lookup may
    // run before the static row tables are constructed.
    static const auto all = [] {
        std::vector<KnownRow<Call>> found;
        for (const auto* rows = ObjRows<Call>::First(); rows; rows = rows->next)
            for (const auto* row = rows->rows; row < rows->rows + rows->count; row++)
                for (uint32_t id = row->first; id <= row->last; id++) found.push_back({id, row, rows->classId});
        std::sort(found.begin(), found.end(),
                  [](const auto& a, const auto& b) { return a.id != b.id ? a.id < b.id : a.classId < b.classId; });
        return found;
    }();
    return all;
}
// Finds a row with that id that passes the filter. Of several, the one of the most derived class.
template <class Call, class Filter>
KnownRow<Call> FindRow(uint32_t id, Filter filter) {
    const auto& all = AllRows<Call>();
    auto at =
        std::lower_bound(all.begin(), all.end(), id, [](const auto& row, uint32_t wanted) { return row.id < wanted; });
    KnownRow<Call> found;
    for (; at != all.end() && at->id == id; ++at)
        if (filter(*at) && !(found.row && QXObjClassIsA(found.classId, at->classId))) found = *at;
    return found;
}

constexpr int32_t kAnyClass = -1;  // for an object whose class is unknown, as its property doesn't tell the type

template <class Call>
const PropInfo* RowOfClass(int32_t classId, uint32_t id) {
    return FindRow<Call>(id,
                         [classId](const KnownRow<Call>& one) {
                             return classId == kAnyClass || QXObjClassIsA(classId, one.classId);
                         })
        .row;
}

// Plots, cursors and buses are no objects: their graph handles their properties.
bool IsOfGraph(int32_t classId) {
    return classId == 37 || classId == 38 || classId == 131;
}
template <class Call>
KnownRow<Call> RowOfObject(const BasicObject& object, uint32_t id, const Call& call) {
    const int32_t own = GetQXObjClass(&object);
    // The row's function casts the object statically, so a row may be used only after this check
    // of the C++ type.
    const auto takes = [&](const KnownRow<Call>& one) { return one.row->function.takes(object); };
    const KnownRow<Call> found = FindRow<Call>(id, [&](const KnownRow<Call>& one) {
        // The row's class may be the object's own or an ancestor, one that a graph handles for its
        // parts, or one that the call names.
        const bool isOfClass = QXObjClassIsA(own, one.classId) || IsOfGraph(one.classId) ||
                               QXObjClassIsA(int32_t(call.classId), one.classId);
        return isOfClass && takes(one);
    });
    // For a class in the table an empty result is final. Only other objects go on to the searches
    // below, which ignore the class numbers of rows.
    if (found.row || QXObjClassTableIndex(own) >= 0) return found;
    // The object's class is unknown to programs: rows for its C++ class come before those for all objects.
    const KnownRow<Call> ofItsLike = FindRow<Call>(id, [&](const KnownRow<Call>& one) {
        return one.row->function.takes != TakesObject<BasicObject> && takes(one);
    });
    return ofItsLike.row ? ofItsLike : FindRow<Call>(id, takes);
}

}  // namespace

uint32_t BasicObject::Property(PropCall& call) {
    const KnownRow<PropCall> known = RowOfObject(*this, call.Id(), call);
    if (!known.row) return call.Fail(kErrNoObjectProperty);
    if (IsKindOf(kPartClass)) {
        call.partID = static_cast<const Part*>(this)->partID;
        call.partOrder = static_cast<const Part*>(this)->partOrder;
    }
    // Reads skip these checks. For writes their order decides which error is reported: strict type
    // definition first, then read-only, then editors only.
    if (!call.IsRead()) {
        const uint32_t flags = known.row->flags;
        if (!call.GoesOn() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
        if (flags & kPropReadOnlyFlag) return call.Fail(kErrReadOnly);
        if (flags & (kPropOfEditors | kPropNotWritten))
            return call.Fail(flags & kPropOfEditors ? kErrNotServed : kErrNoObjectProperty);
    }
    // The function gets the index within the row's range: id 0x6336802 in a row that starts at
    // 0x6336800 gives 2.
    return known.row->function.answer(*this, known.id - known.row->first, call);
}
uint32_t BasicObject::Method(MethodCall& call) {
    const KnownRow<MethodCall> known = RowOfObject(*this, call.id, call);
    return known.row ? known.row->function.answer(*this, known.id - known.row->first, call)
                     : call.Fail(kErrNoObjectMethod);
}

const PropInfo* QXObjClassMethodInfo(int32_t classId, uint32_t id) {
    return RowOfClass<MethodCall>(classId, id);
}
const PropInfo* QXObjClassPropertyInfo(int32_t classId, uint32_t id, const PropPath* path) {
    // With a path, the id passed in is ignored, and both id and class are replaced by those at the
    // path's end.
    if (path && (id = QXObjResolvePropertyPath(&classId, *path)) == UINT32_MAX) return nullptr;
    return RowOfClass<PropCall>(classId, id);
}
const PropInfo* QXObjFindPropertyInfoById(uint32_t id) {
    return RowOfClass<PropCall>(kAnyClass, id);
}
const PropInfo* QXObjFindMethodInfoById(uint32_t id) {
    return RowOfClass<MethodCall>(kAnyClass, id);
}

uint32_t QXObjResolvePropertyPath(int32_t* classId, const PropPath& path) {
    if (path.count < 1 || path.count > kMostPropPathIds) return UINT32_MAX;
    // Only the ids before the last are steps. A path of one id leaves *classId as it was, and the
    // last id is returned without checking that a row exists for it.
    for (int32_t i = 0; i + 1 < path.count; i++) {
        const PropInfo* const row = RowOfClass<PropCall>(*classId, path.ids[i]);
        // The table can't tell which class this step leads to, so the next id is looked up in all
        // classes.
        if (row && row->type == kPropAnyType) {
            *classId = kAnyClass;
            continue;
        }
        // A step must yield an object reference, whose type names the class for the next id. On
        // failure *classId may already have been changed by earlier steps.
        const TDImpPtr* const type = row && row->type > 0 ? &GetCompatibilityTableTDR(uint32_t(row->type)) : nullptr;
        if (!type || !type->IsQXObjRefnum()) {
            DbgMsg(kDWarn) << "Property not found for the class";
            return UINT32_MAX;
        }
        *classId = type->OMIdKind();
    }
    return path.ids[path.count - 1];
}

uint64_t QXObjPropEltFlags(int32_t classId, const PropEntry& entry) {
    // The entry's path is used only when its flag is set.
    const PropPath* const path = entry.flags & PropEntry::kHasPath ? entry.path : nullptr;
    // The caller's flags count only for properties of plug-in objects, which no table describes.
    if (const PropInfo* const row = QXObjClassPropertyInfo(classId, entry.id, path)) return row->flags;
    return entry.flags & PropEntry::kHasOwnFlags ? entry.descFlags : UINT64_MAX;
}
