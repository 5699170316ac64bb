// Services on types for other parts of the engine. Those for external code are in the public header.
#pragma once
#include <string>

#include "mgcore/Path.h"
#include "qxrt/Types.h"
#include "tdcore/QXData.h"
#include "tdcore/TMTypeList.h"

class IVITypes;
class QualifiedName;
class ResChain;

// Sets the path of all type definitions with this name within the type. *type becomes the changed type.
MgErr SetTypedefPathByName(TDImpPtr* type, const QualifiedName& name, Path path);

// Finds an element within nested clusters by its index. Elements are counted from 0, and a cluster comes before its own
// elements. Answers the element's offset; -1 when there is no such element.
int32_t FindEltByDepthFirstIndex(const TDImpPtr& cluster, uint32_t index, TDImpPtr* element,
                                 const ITargetPlatformAlignment* layout = nullptr);

// True for a wire that passes on values while both of its ends run. Its type has a type definition whose name begins
// with ")". Such wires only exist when the setting "asynchWiresEnabled" is on.
bool IsAsynchWireTD(const TDImpPtr& type);
bool ClusterHasAsynchWireElt(const TDImpPtr& type);  // only looks at the cluster's own elements

enum TDRTextMode : int32_t { kTDRTextFull = 0, kTDRTextNames = 1, kTDRTextCompact = 2 };
// Appends the type to the text, as an indented tree with all types within it.
MgErr TDRToText(LStrHandle* text, const TDImpPtr& type, int32_t indent, int32_t offset, TDRTextMode mode);
void DbgPrintTDR(const TDImpPtr& type);

// Removes unused types. This happens when a VI is disposed, unless the setting "GarbageCollectOnVIDispose" is off.
// While collection is held it is postponed. Only one thread may hold and release it.
void GarbageCollectTypesOnVIDispose();
void HoldTDGarbageCollection(bool hold);
// Removes unused types soon, even if no VI is disposed: programs can make types, too, for instance from texts with ever
// new names. Any thread. False when it can't be scheduled.
bool CollectTypesSoon();

// Loads the types that the saved panels, diagrams and data of a VI refer to, from the resource 'VCTP'. The compiled
// code may have a list of its own, 'VCTO'.
struct TypeLoadResult {
    MgErr err = kErrNone;
    bool failed = false;  // also false when the file's version doesn't need the missing types
};
TypeLoadResult LoadConsolidatedTypeList(ResChain& file, uint32_t resourceType, int32_t resourceId, uint64_t context,
                                        uint32_t version, TMTypeList* types);
// Does nothing if the VI has its types already.
TypeLoadResult LoadListOfThisVIsSrcTypes(IVITypes& vi, ResChain& file, int32_t resourceId);

// Loads the same types for code that reads a file without its VI. Use Persist() to read data that refer to them.
class ConsolidatedTypeLoader {
public:
    struct Options {
        uint64_t context = 0;
        uint32_t version = 0;         // the version that saved the file
        bool preferObjTypes = false;  // uses 'VCTO' if it exists and the setting "sourceOnlyEnabled" is on
        bool skipFile = false;        // only loads the types of a packed library
    };
    ConsolidatedTypeLoader(ResChain& file, int32_t resourceId, const Options& options);
    ConsolidatedTypeLoader(const ConsolidatedTypeLoader&) = delete;
    ConsolidatedTypeLoader& operator=(const ConsolidatedTypeLoader&) = delete;

    MgErr Error() const { return m_error; }
    const TMTypeList& Types() const { return m_types; }
    PersistTDData& Persist() { return m_persist; }

private:
    MgErr Load(ResChain& file, int32_t resourceId, const Options& options);

    TMTypeList m_types;
    PersistTDData m_persist;  // refers to the list
    MgErr m_error;
};
