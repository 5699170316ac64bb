// Services on types for other parts of the engine; those for external code stand in the public header.
#pragma once
#include <string>

#include "mgcore/Path.h"
#include "qxrt/Types.h"
#include "tdcore/QXData.h"
#include "tdcore/TMTypeList.h"

class IVITypes;
class QualifiedName;
class ResChain;

// Gives all type definitions of that name in the type a path; the type is replaced by the changed one.
MgErr SetTypedefPathByName(TDImpPtr* type, const QualifiedName& name, Path path);

// Elements of clusters in clusters are numbered from 0 in the order in which they stand, a cluster before what is in
// it. Its offset, or -1 when there is no such element.
int32_t FindEltByDepthFirstIndex(const TDImpPtr& cluster, uint32_t index, TDImpPtr* element,
                                 const ITargetPlatformAlignment* layout = nullptr);

// Wires that carry values while both ends run are types with a type definition whose name begins with ")". There are
// some only when the setting "asynchWiresEnabled" is on.
bool IsAsynchWireTD(const TDImpPtr& type);
bool ClusterHasAsynchWireElt(const TDImpPtr& type);  // among its own elements

enum TDRTextMode : int32_t { kTDRTextFull = 0, kTDRTextNames = 1, kTDRTextCompact = 2 };
// The type and all in it as an indented tree, behind what the text holds.
MgErr TDRToText(LStrHandle* text, const TDImpPtr& type, int32_t indent, int32_t offset, TDRTextMode mode);
void DbgPrintTDR(const TDImpPtr& type);

// Types that nobody uses any more go when a VI does, unless the setting "GarbageCollectOnVIDispose" is off. While that
// is held back it is remembered. One thread holds and releases.
void GarbageCollectTypesOnVIDispose();
void HoldTDGarbageCollection(bool hold);
// The same while no VI goes: programs make types, too, for instance from texts with ever new names. On any thread.
// False where nobody will do it.
bool CollectTypesSoon();

// The types that a VI's saved panels, diagrams and data refer to: 'VCTP'. What its compiler made may have a list of
// its own, 'VCTO'.
struct TypeLoadResult {
    MgErr err = kErrNone;
    bool failed = false;  // false also for data of versions that can do without
};
TypeLoadResult LoadConsolidatedTypeList(ResChain& file, uint32_t resourceType, int32_t resourceId, uint64_t context,
                                        uint32_t version, TMTypeList* types);
TypeLoadResult LoadListOfThisVIsSrcTypes(IVITypes& vi, ResChain& file, int32_t resourceId);  // unless it has them

// The same types for who reads a file without its VI. Data that refer to them are read with Persist().
class ConsolidatedTypeLoader {
public:
    struct Options {
        uint64_t context = 0;
        uint32_t version = 0;         // the file was saved by
        bool preferObjTypes = false;  // 'VCTO', where there is one and the setting "sourceOnlyEnabled" is on
        bool skipFile = false;        // types of a packed library only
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
