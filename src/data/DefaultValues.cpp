/*
 * Compares a value with the default of its type. IsDefaultDefaultValue chooses a test by the type
 * code, and the helpers before it look into handles, interfaces and refnums. Clusters and repeated
 * blocks call it again for their elements, and the first element that differs ends the search. For
 * arrays, paths, strings and collections a null pointer counts as the default.
 */
#include <algorithm>

#include "InterfaceToData/IQXData.h"
#include "UDClass/UDClassInterface.h"
#include "data/ArrayRoutines.h"
#include "data/DataManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Path.h"
#include "qxrt/Variant.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/MDTManager.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureDataImp.h"

namespace {

// Every dimension has to be 0. An array of 0 rows and 3 columns has no elements, yet its 3 makes
// it differ from the default.
bool IsEmptyArray(UHandle array, uint32_t nDims) {
    return !array || std::all_of(ArraySizes(array), ArraySizes(array) + nDims, [](int32_t size) { return size == 0; });
}
// An empty path of another type, such as a relative one, is not the default.
bool IsDefaultPath(Path path) { return !path || (FIsEmptyPath(path) && FIsAPathOfType(path, kAbsPathType)); }
bool IsEmptyInterface(IQXArray* array) { return !array || array->IsEmpty(); }
bool IsEmptyText(LStrHandle text) { return !text || !(*text)->cnt; }

bool IsDefaultMeasureData(const TDImpPtr& type, const void* data) {
    IMDTBase* flavor = static_cast<const TDMeasureDataImp&>(*type).GetMDTClass();
    return !flavor || flavor->IsDefaultData(data);
}

// Only two kinds of refnums can have values other than the default. All others are numbers that mean nothing without
// their session.
bool IsDefaultRefnum(const TDImpPtr& type, const void* data) {
    if (type.IsDataLogRefnum()) return !Load<uint32_t>(data);
    UDClassInterface* const classes = GetUDClassInterface();
    // Load comes last, so the value of any other refnum isn't read. Without a class interface an
    // instance counts as default.
    return !type.IsUDClassInst() || !classes || classes->IsDefaultInst(type, Load<const UDClassInst*>(data));
}

bool IsDefaultCluster(const TDImpPtr& type, const void* data) {
    for (uint32_t i = 0; i < type.NumElts(); i++)
        if (!IsDefaultDefaultValue(GetEltTDR(type, i), At(data, type.EltOffset(i)))) return false;
    return true;
}
bool IsDefaultRow(const TDImpPtr& element, const void* data, uint32_t count) {
    // The index has 64 bits so that the offset can't wrap: 70000 elements of 70000 bytes need
    // 4900000000. A count of 0 gives true.
    for (uint64_t i = 0; i < count; i++)
        if (!IsDefaultDefaultValue(element, At(data, i * element.DataSize()))) return false;
    return true;
}

}  // namespace

bool IsDefaultDefaultValue(const TDImpPtr& type, const void* data) {
    switch (type.TypeCode()) {
        case kTCMeasureData: return IsDefaultMeasureData(type, data);
        case kTCArrayInterface: return !data || IsEmptyInterface(Load<IQXArray*>(data));
        case kTCFunction:
        case kTCPolyVI: DbgMsg(kDWarn) << "IsDefaultDefaultValue?"; return true;
        case kTCExtData:
            if (!type.IsOleVariant()) DbgMsg(kDWarn) << "IsDefaultDefaultValue is not valid for IUnknown or IDispatch";
            return true;  // such variants are always empty on this platform
        case kTCSet:
        case kTCMap: {
            const auto* collection = Load<const GCollection*>(data);
            return !collection || collection->IsEmpty();
        }
        case kTCRepeatedBlock: return IsDefaultRow(GetEltTDRFromContainer(type), data, type.RepeatCount());
        case kTCRefnum: return IsDefaultRefnum(type, data);
        case kTCVariant: return QxVariantIsEmpty(Load<const QxVariant*>(data));
        case kTCCluster: return IsDefaultCluster(type, data);
        case kTCArray: return IsEmptyArray(Load<UHandle>(data), type.NumDims());
        case kTCPath: return IsDefaultPath(Load<Path>(data));
        case kTCString:
        case kTCPict:
        case kTCTag: return IsEmptyText(Load<LStrHandle>(data));
        case 49: return !DSGetHandleSize(Load<UHandle>(data));  // a handle of plain bytes
        // Compares bytes, not numbers: a floating-point -0.0 has its sign bit set, so it is not
        // the default.
        default: return std::all_of(At(data, 0), At(data, type.DataSize()), [](uint8_t byte) { return byte == 0; });
    }
}
