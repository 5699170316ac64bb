#include "heapobjs/ObjectProperties.h"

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
    const PropRow* row = nullptr;  // null for none
    int32_t classId = 0;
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
    KnownRow Find(uint32_t id) const {
        const auto after = std::upper_bound(m_rows.begin(), m_rows.end(), id, [](uint32_t wanted, const KnownRow& row) {
            return wanted < row.row->first;
        });
        return after != m_rows.begin() && id <= after[-1].row->last ? after[-1] : KnownRow{};
    }

private:
    std::vector<KnownRow> m_rows;
};

// All ids of the classes of panel objects. What no source tells more of is a look, and can be of any type.
constexpr struct {
    int16_t place;  // among the classes: see QXObjClassType
    uint32_t firstProperty, properties, firstMethod, methods;
} kRanges[] = {
    {0, 0x6327800, 7, 0x6327400, 14},
    {43, 0x632A800, 24, 0x632A400, 8},
    {44, 0x632B3FF, 18, 0, 0},
    {45, 0x632C000, 23, 0, 0},
    {46, 0x632CC00, 8, 0, 0},
    {47, 0x632D800, 28, 0x632D400, 1},
    {48, 0x632E400, 4, 0, 0},
    {49, 0x632F000, 25, 0, 0},
    {50, 0x632FC00, 5, 0, 0},
    {51, 0x6330800, 12, 0, 0},
    {52, 0x6331400, 12, 0, 0},
    {53, 0x6332000, 68, 0x6331C00, 24},
    {54, 0x6332C00, 7, 0, 0},
    {55, 0x6333801, 12, 0, 0},
    {56, 0x6334400, 1, 0, 0},
    {57, 0x6335000, 1, 0, 0},
    {59, 0x6336800, 25, 0, 0},
    {60, 0x6337401, 55, 0x6337000, 8},
    {61, 0x6338000, 50, 0x6337C00, 7},
    {62, 0x6338C01, 13, 0x6338800, 2},
    {63, 0x6339800, 14, 0x6339400, 1},
    {64, 0x633A400, 4, 0x633A000, 3},
    {65, 0x633B000, 33, 0, 0},
    {66, 0x633BC01, 9, 0, 0},
    {67, 0x633C800, 21, 0, 0},
    {69, 0x633E000, 9, 0, 0},
    {70, 0x633EC01, 7, 0, 0},
    {71, 0x633F800, 17, 0x633F400, 2},
    {72, 0x6340401, 3, 0, 0},
    {73, 0x6341000, 3, 0, 0},
    {74, 0x6341C00, 28, 0x6341800, 3},
    {75, 0x6342801, 24, 0x6342800, 8},
    {76, 0x6343401, 34, 0x6343000, 9},
    {77, 0x6344002, 6, 0x6343C00, 2},
    {78, 0x6344C01, 16, 0x6344800, 2},
    {79, 0x6345800, 22, 0x6345400, 4},
    {80, 0x6346400, 32, 0, 0},
    {81, 0x6347000, 8, 0, 0},
    {82, 0x6347C01, 10, 0x6347800, 1},
    {83, 0x6348800, 10, 0x6348400, 19},
    {84, 0x18D99000, 64, 0x18D99400, 9},
    {85, 0x7D3D4400, 1, 0, 0},
    {86, 0xB55EAC00, 4, 0, 0},
    {87, 0xD76C3000, 5, 0, 0},
    {88, 0xE354B000, 5, 0x6354B000, 1},
    {89, 0xE67CB800, 4, 0x667CB800, 1},
    {90, 0xF159C00, 1, 0, 0},
    {91, 0x3E91000, 2, 0x3E90C00, 3},
    {92, 0x18044C00, 14, 0x18044800, 4},
    {93, 0x24DEB400, 19, 0x24DEB000, 1},
    {94, 0x239A8400, 6, 0x239A8000, 8},
    {95, 0x2F3FC00, 28, 0, 0},
    {96, 0, 0, 0x5E48E400, 1},
    {97, 0x699BE400, 1, 0x699BE000, 4},
    {98, 0x2C7A800, 11, 0, 0},
    {99, 0x7494C000, 40, 0x7494BC00, 5},
    {100, 0x756A3C00, 79, 0x756A3800, 24},
    {102, 0x590A2800, 1, 0, 0},
    {103, 0x72584000, 16, 0x72583C00, 4},
    {104, 0x7F6EBC00, 3, 0, 0},
    {106, 0x47814000, 1, 0x47813C00, 1},
    {108, 0x57EC2C00, 2, 0, 0},
    {109, 0x18166800, 13, 0x64AFA400, 13},
    {112, 0x2DB0B000, 4, 0, 0},
    {113, 0x7A90C800, 8, 0, 0},
    {116, 0x66F4C000, 8, 0, 0},
    {117, 0x393E8C00, 27, 0x393E8800, 8},
    {118, 0x50F27400, 13, 0x50F27000, 11},
    {119, 0x250F9C00, 2, 0x250F9800, 1},
    {120, 0x1EE9D000, 13, 0, 0},
    {122, 0x33AFA000, 7, 0, 0},
    {123, 0x311C4C00, 6, 0, 0},
    {124, 0x632B411, 20, 0, 0},
    {126, 0x2CDBD000, 1, 0, 0},
    {127, 0x4E879000, 5, 0x4E878C00, 1},
    {128, 0x16099800, 6, 0x16099400, 1},
};
constexpr PropRow kAnyLook = {0, UINT32_MAX, kPropAnyType, kPropLookFlags};

KnownRow FindInRanges(uint32_t id, bool isMethod) {
    for (const auto& range : kRanges) {
        if (isMethod ? id - range.firstMethod >= range.methods : id - range.firstProperty >= range.properties) continue;
        const TDImpPtr& type = QXObjClassType(range.place);
        return type && type.IsQXObjRefnum() ? KnownRow{&kAnyLook, type.OMIdKind()} : KnownRow{};
    }
    return {};
}
KnownRow FindRow(uint32_t id, bool isMethod) {
    static const RowTable properties(false), methods(true);
    const KnownRow known = (isMethod ? methods : properties).Find(id);
    return known.row ? known : FindInRanges(id, isMethod);
}

constexpr int32_t kAnyClass = -1;  // of an object that a property names whose type nobody tells

const PropRow* RowOfClass(int32_t classId, uint32_t id, bool isMethod) {
    const KnownRow known = FindRow(id, isMethod);
    return known.row && (classId == kAnyClass || QXObjClassIsA(classId, known.classId)) ? known.row : nullptr;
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
    const KnownRow known = FindRow(id, false);
    if (classId) *classId = known.classId;
    return known.row;
}

uint32_t QXObjResolvePropertyPath(int32_t* classId, const PropPath& path) {
    if (path.count < 1 || path.count > kMostPropPathIds) return UINT32_MAX;
    for (int32_t i = 0; i + 1 < path.count; i++) {
        const PropRow* const row = RowOfClass(*classId, path.ids[i], false);
        if (row && row->type == kPropAnyType) {
            *classId = kAnyClass;
            continue;
        }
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
    const PropPath* const path = entry.flags & PropEntry::kHasPath ? entry.path : nullptr;
    // What the caller says counts only for the properties of plug-in objects, which no class tells of.
    if (const PropRow* const row = QXObjClassPropertyInfo(classId, entry.id, path)) return row->flags;
    return entry.flags & PropEntry::kHasOwnFlags ? entry.descFlags : UINT64_MAX;
}
