// Values that outlive what is done to a panel. Whoever gives a control another type, or puts it in the place of another
// one, notes for it, and for each control within it, whose value it is to have. In the end all of them get theirs:
//
//     AddTransactInfo(control, old, kDataSource);
//     controller->objFlags |= kObjTypeChanged;
//     PreserveData(vi);
//
// Each control writes the recipe for its value (heapobjs/DataRecipes.h), as a container does for what it contains. It
// reads where its source has its value, and writes where it has its own. For the UI thread.
#pragma once
#include "heapobjs/DDO.h"
#include "heapobjs/DataRecipes.h"

enum TransactFlags : uint32_t {
    kNoTransact = 0x2,             // an answer: nothing is noted for the object
    kDataSource = 0x4,             // it gets the value of the source,
    kReplacement = 0x8,            // or none: what is noted later for the object doesn't count
    kSourceDefault = 0x10,         // the source's default value is its current one, too
    kNewType = 0x20,               // it has another type now; the source is what it was
    kOwnsSourceHeap = 0x80000000,  // which goes with the last note that names it
};
struct TransactInfo {
    BasicObject* source = nullptr;  // null when it has gone
    uint32_t flags = 0;
    uint64_t extra = 0;  // of a new thumb the point where it was made
    bool isFound = false;
};
// Nothing is noted while the VI runs.
MgErr AddTransactInfo(const BasicObject* object, BasicObject* source, uint32_t flags, uint64_t extra = 0);
TransactInfo GetTransactInfo(const BasicObject* object);
bool IsTransactSourceHeap(const ObjectHeap* heap);
// Forgets what is noted for the VI; else for the heap, also as a source; else for the object and what is in it.
MgErr ProcessTransactions(const VirtualInstrument* vi, const ObjectHeap* heap = nullptr,
                          const BasicObject* object = nullptr);

MgErr RunDataManager(BasicObject* object);  // for the control that it is in; for the panel's root for all
MgErr PreserveData(VirtualInstrument* vi);  // the same, and forgets what was noted

// For those who write recipes.

enum class DDOCopy { kDefault = 0, kValue = 1, kValueToContext = 3, kNothing = 4 };
DDOCopy DDOGetCopyParameters(BasicObject* object, BasicObject** source);
enum class OpDefCopy { kUnknown = 0, kValue = 1, kUnfit = 2, kNewType = 3, kNoSource = 4, kNoTransact = 5 };
// The source is the control itself, where a type definition wraps it.
OpDefCopy GetOpDefCopyParameters(BasicObject* object, BasicObject** source);
inline bool HasSource(OpDefCopy code) {
    return code == OpDefCopy::kValue || code == OpDefCopy::kNewType;
}
void* SourceValue(const BasicObject* object, RecipeKind kind);  // null when it has no source, or that no value
// The recipe for the value of what lies in a control. isThere: the source's pointer leads to that of its source.
void AddRecipeOf(DataManagerRecipe* recipe, BasicObject* object, RecipeKind kind, bool isThere);
