// Keeps the values of controls while a panel is changed. Code that changes a control's type, or replaces a control by
// another one, first notes whose value the control is to get, also for each control inside it. In the end, all of them
// get their values:
//
//     AddTransactInfo(control, old, kDataSource);
//     controller->objFlags |= kObjTypeChanged;
//     PreserveData(vi);
//
// Each control writes the recipe for its value (heapobjs/DataRecipes.h), a container also for the controls inside. The
// recipe reads the source's value, and writes the control's own. For the UI thread.
#pragma once
#include "heapobjs/DDO.h"
#include "heapobjs/DataRecipes.h"

enum TransactFlags : uint32_t {
    kNoTransact = 0x2,             // a result: there is no note for the object
    kDataSource = 0x4,             // the object gets the value of the source
    kReplacement = 0x8,            // the object gets no value, whatever is noted for it later
    kSourceDefault = 0x10,         // both values of the object become the source's default value
    kNewType = 0x20,               // the object's type has changed; the source is the old object
    kOwnsSourceHeap = 0x80000000,  // the source's heap is disposed of with the last note that names it
};
struct TransactInfo {
    BasicObject* source = nullptr;  // null when the source was deleted
    uint32_t flags = 0;
    uint64_t extra = 0;  // for a new thumb, the point where it was made
    bool isFound = false;
};
// Adds a note. Does nothing while the VI runs.
MgErr AddTransactInfo(const BasicObject* object, BasicObject* source, uint32_t flags, uint64_t extra = 0);
TransactInfo GetTransactInfo(const BasicObject* object);
bool IsTransactSourceHeap(const ObjectHeap* heap);
// Forgets the notes for a VI; or those for a heap, also as a source; or those for an object and what is inside it.
MgErr ProcessTransactions(const VirtualInstrument* vi, const ObjectHeap* heap = nullptr,
                          const BasicObject* object = nullptr);

// Converts the value of the control around the object; for a panel's root, of all controls.
MgErr RunDataManager(BasicObject* object);
MgErr PreserveData(VirtualInstrument* vi);  // converts all values, then forgets the notes

// Functions for writing recipes.

enum class DDOCopy { kDefault = 0, kValue = 1, kValueToContext = 3, kNothing = 4 };
DDOCopy DDOGetCopyParameters(BasicObject* object, BasicObject** source);
enum class OpDefCopy { kUnknown = 0, kValue = 1, kUnfit = 2, kNewType = 3, kNoSource = 4, kNoTransact = 5 };
// Skips type definitions: *source receives the control inside.
OpDefCopy GetOpDefCopyParameters(BasicObject* object, BasicObject** source);
inline bool HasSource(OpDefCopy code) {
    return code == OpDefCopy::kValue || code == OpDefCopy::kNewType;
}
void* SourceValue(const BasicObject* object, RecipeKind kind);  // null without a source, or when that has no value
// Adds the recipe for the value of an object inside a control. isThere: the recipe's source pointer is already at that
// object's source value.
void AddRecipeOf(DataManagerRecipe* recipe, BasicObject* object, RecipeKind kind, bool isThere);
