#include "server/ObjectProperties.h"

#include <algorithm>
#include <vector>

#include "heapobjs/PropCall.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/ObjectClasses.h"

static const PropRows* gFirstRows;

PropRows::PropRows(int32_t itsClass, const PropRow* its, size_t itsCount, bool methods)
    : rows(its), count(itsCount), classId(itsClass), areMethods(methods), next(gFirstRows) {
    gFirstRows = this;
}

namespace {

struct KnownRow {
    const PropRow* row;
    int32_t classId;
};

// By their first ids. Ids of properties and of methods don't meet, but for those of VIs.
class RowTable {
public:
    explicit RowTable(bool areMethods) {
        for (const PropRows* rows = gFirstRows; rows; rows = rows->next)
            for (size_t i = 0; rows->areMethods == areMethods && i < rows->count; i++)
                m_rows.push_back({&rows->rows[i], rows->classId});
        std::sort(m_rows.begin(), m_rows.end(),
                  [](const KnownRow& a, const KnownRow& b) { return a.row->first < b.row->first; });
    }
    const KnownRow* Find(uint32_t id) const {
        const auto after = std::upper_bound(m_rows.begin(), m_rows.end(), id, [](uint32_t wanted, const KnownRow& row) {
            return wanted < row.row->first;
        });
        return after != m_rows.begin() && id <= after[-1].row->last ? &after[-1] : nullptr;
    }

private:
    std::vector<KnownRow> m_rows;
};

const KnownRow* FindRow(uint32_t id, bool isMethod) {
    static const RowTable properties(false), methods(true);
    return (isMethod ? methods : properties).Find(id);
}

const PropRow* RowOfClass(int32_t classId, uint32_t id, bool isMethod) {
    const KnownRow* const known = FindRow(id, isMethod);
    return known && QXObjClassIsA(classId, known->classId) ? known->row : nullptr;
}

}  // namespace

const PropRow* QXObjClassMethodInfo(int32_t classId, uint32_t id) {
    return RowOfClass(classId, id, true);
}
const PropRow* QXObjClassPropertyInfo(int32_t classId, uint32_t id, const PropPath* path) {
    if (path && (id = QXObjResolvePropertyPath(&classId, *path)) == UINT32_MAX) return nullptr;
    return RowOfClass(classId, id, false);
}
const PropRow* QXObjFindPropertyInfoById(uint32_t id, int32_t* classId) {
    const KnownRow* const known = FindRow(id, false);
    if (!known) return nullptr;
    if (classId) *classId = known->classId;
    return known->row;
}

uint32_t QXObjResolvePropertyPath(int32_t* classId, const PropPath& path) {
    if (path.count < 1 || path.count > kMostPropPathIds) return UINT32_MAX;
    for (int32_t i = 0; i + 1 < path.count; i++) {
        const PropRow* const row = RowOfClass(*classId, path.ids[i], false);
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
    if (entry.flags & PropEntry::kHasOwnFlags) return entry.descFlags;
    const PropPath* const path = entry.flags & PropEntry::kHasPath ? entry.path : nullptr;
    const PropRow* const row = QXObjClassPropertyInfo(classId, entry.id, path);
    return row ? row->flags : UINT64_MAX;
}
