// Which properties and methods the classes of panel objects have, and what programs may do with each. The source that
// answers them tells so, beside the function that does:
//
//     static constexpr PropRow kRows[] = {
//         {0x6333809, 0x6333809, kPropBool, kPropStateFlags},  // whether the button is pressed
//         {0x6333804, 0x6333805, kPropAnyType, kPropLookFlags},
//     };
//     static const PropRows gProperties(8, kRows);  // the class as programs know it: typedesc/ObjectClasses.h
//
// Properties without a row are looks of any type. Each id belongs to one class, whose descendants have it, too.
#pragma once
#include <cstddef>
#include <cstdint>

#include "mgcore/MgTypes.h"

class TDImpPtr;
struct PropEntry;
struct PropPath;

enum PropFlags : uint32_t {
    kPropWhileRunning = 0x1,  // may be written, or the method called, while the VI runs
    kPropNeedsPanel = 0x2,
    kPropNotRemote = 0x8,
    kPropOnUIThread = 0x20,
    kPropOnTargets = 0x10C0,  // of each kind
    kPropInStrictTypeDefs = 0x200,
    kPropHasRefs = 0x400,  // the value contains references to objects
    kMethodWithoutUndo = 0x800000,

    kPropLookFlags = kPropWhileRunning | kPropNeedsPanel | kPropOnUIThread | kPropOnTargets,
    kPropStateFlags = kPropLookFlags | kPropInStrictTypeDefs,
    kPropRefFlags = kPropStateFlags | kPropHasRefs,
};

// Types by their numbers among the compatibility types: typedesc/CompatibilityTypes.h.
enum PropType : int16_t {
    kPropAnyType = -1,  // that of the caller, such as the control's own
    kPropNoData = 0,
    kPropI16 = 2,
    kPropI32 = 3,
    kPropU8 = 5,
    kPropU16 = 6,
    kPropU32 = 7,
    kPropDouble = 10,
    kPropString = 15,
    kPropBool = 16,
    kPropPathType = 17,
    kPropVariant = 21,
    // References. What follows them in a path is a property of that class.
    kPropGeneric = 33,
    kPropVIRef = 35,
    kPropPanelRef = 48,
    kPropControlRef = 51,
    kPropGObjectRef = 55,
    kPropTextRef = 68,
    kPropNumericTextRef = 72,
    kPropPaneRef = 77,
    kPropDecorationRef = 90,
    kPropScaleRef = 126,
};

struct PropRow {
    uint32_t first, last;  // ids, all of which are alike
    int16_t type;
    uint32_t flags;
};
using MethodRow = PropRow;  // the type is that of the answer

class PropRows {  // of a static object
public:
    template <size_t N>
    PropRows(int32_t classId, const PropRow (&rows)[N], bool areMethods = false)
        : PropRows(classId, rows, N, areMethods) {}
    PropRows(const PropRows&) = delete;
    PropRows& operator=(const PropRows&) = delete;

    const PropRow* const rows;
    const size_t count;
    const int32_t classId;
    const bool areMethods;
    const PropRows* const next;

private:
    PropRows(int32_t classId, const PropRow* rows, size_t count, bool areMethods);
};

constexpr int32_t kMostPropPathIds = 10;

// Null when neither the class nor its ancestors have it. With a path, of its last id; the class is that of the object
// that the path begins at.
const PropRow* QXObjClassPropertyInfo(int32_t classId, uint32_t id, const PropPath* path = nullptr);
const PropRow* QXObjClassMethodInfo(int32_t classId, uint32_t id);
const PropRow* QXObjFindPropertyInfoById(uint32_t id, int32_t* classId = nullptr);  // whichever class has it
// The last id, and the class that has it; UINT32_MAX when a step leads nowhere.
uint32_t QXObjResolvePropertyPath(int32_t* classId, const PropPath& path);
void ClearAnswers(PropEntry* entries, int32_t count);  // of a request that failed: nobody sees half an answer
bool IsValueProperty(const PropEntry& entry);          // of what programs work with: references in it are theirs
// What type it has, also of VIs and of the application; null when only who asks can tell.
TDImpPtr QXObjClassPropertyTD(int32_t classId, uint32_t id, const PropPath* path = nullptr);
TDImpPtr QXObjClassMethodParamTD(int32_t classId, uint32_t id, uint32_t parameter, bool* isOutput = nullptr);
// All bits are set when neither the class nor the entry says anything of it.
uint64_t QXObjPropEltFlags(int32_t classId, const PropEntry& entry);
