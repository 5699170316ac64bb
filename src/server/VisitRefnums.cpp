/*
 * Walks a value along with its type and hands the object references it finds to a visitor, leaving
 * out those that are 0. Visit handles one value and calls itself for the parts of clusters,
 * arrays, sets and maps. Arrays, sets and maps are first checked with TypeHoldsObjRefs, so a large
 * array of numbers costs one look at its type. The first error from the visitor passes up through
 * all levels and ends the walk.
 */
#include "server/VisitRefnums.h"

#include "mgcore/DebugStream.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainer.h"

bool TypeHoldsObjRefs(const TDImpPtr& type) {
    if (type.IsQXObjRefnum()) return true;
    if (!type.IsArray() && !type.IsCluster() && !type.IsCollection()) return false;
    return type.Traverse([](const TDImpPtr& node) { return int32_t{node.IsQXObjRefnum()}; },
                         [](const TDImpPtr& node) { return !node.IsRefnum(); }) != 0;
}

namespace {

bool IsPlain(const TDImpPtr& type) {
    return type.IsNumeric() || type.IsString() || type.IsBoolean();
}

struct Walk {
    RefnumVisitor visitor;
    void* argument;

    MgErr Visit(const TDImpPtr& type, void* value) const {
        if (!value || IsPlain(type)) return kErrNone;
        if (type.IsQXObjRefnum()) {
            auto* const refnum = static_cast<uint32_t*>(value);
            return *refnum ? visitor(refnum, type, argument) : MgErr{kErrNone};
        }
        if (type.IsArrayInterface()) {
            DbgMsg(kDWarnInternal) << "VisitAllObjRefs : array interface not handled";
            return kErrNone;
        }
        if (type.IsArray()) return VisitElements({type, value});
        // The value of a set or map is a pointer to the container; a null one counts as nothing to
        // visit.
        if (type.IsSetCollection()) return VisitSet(type, *static_cast<GSet**>(value));
        if (type.IsMapCollection()) return VisitMap(type, *static_cast<GMap**>(value));
        if (!type.IsCluster()) return kErrNone;
        for (uint32_t i = 0; i < type.NumElts(); i++)
            if (const MgErr err = Visit(GetEltTDR(type, i), static_cast<uint8_t*>(value) + type.EltOffset(i)))
                return err;
        return kErrNone;
    }
    MgErr VisitElements(const QXDataPtr& array) const {
        if (!TypeHoldsObjRefs(array.type)) return kErrNone;
        const int64_t count = array.ArrayElementCount();
        const QXArrayDataPtr first = array.ArrayElementPtr();
        // Elements lie stride bytes apart: with a stride of 16, element 3 is at byte 48. Without
        // data nothing is visited, whatever the count.
        for (int64_t i = 0; i < count && first.data; i++)
            if (const MgErr err = Visit(first.type, static_cast<uint8_t*>(first.data) + i * first.stride)) return err;
        return kErrNone;
    }
    MgErr VisitSet(const TDImpPtr& type, const GSet* set) const {
        if (!set || !TypeHoldsObjRefs(type)) return kErrNone;
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        return ForEachGElement(*set,
                               [&](GIterator at) { return Visit(element, const_cast<void*>(set->IterElement(at))); });
    }
    MgErr VisitMap(const TDImpPtr& type, const GMap* map) const {
        if (!map || !TypeHoldsObjRefs(type)) return kErrNone;
        return ForEachGElement(*map, [&](GIterator at) {
            // Element type 0 is the key's, 1 the value's. An error for a key leaves its value
            // unvisited.
            const MgErr err = Visit(GetEltTDR(type, 0), const_cast<void*>(map->IterKey(at)));
            return err ? err : Visit(GetEltTDR(type, 1), map->IterValue(at));
        });
    }
};

}  // namespace

MgErr VisitAllObjRefs(const TDImpPtr& type, void* value, RefnumVisitor visitor, void* argument) {
    return Walk{visitor, argument}.Visit(type, value);
}
