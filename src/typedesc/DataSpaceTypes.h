// The type maps of data spaces: read from the file of a VI, told apart by their digest, and made for calls by
// reference.
#pragma once
#include <memory>
#include <vector>

#include "mgcore/MD5.h"
#include "tdcore/TMTypeList.h"
#include "typedesc/DSTM.h"

class ResChain;

const TDImpPtr& GetDataSpaceHeaderTDR();  // 792 bytes at the start of every data space

// Flags of an entry that are read here; the others pass through.
enum DataSpaceFlags : uint32_t {
    kDSShapeA = 0x4,  // clusters of two forms in which old programs held errors and others
    kDSTakesNoSpace = 0x8,
    kDSShapeB = 0x10,
    kDSAlignBlocks = 0x10000,
    kDSSecondTable = 0x100000,  // this entry and all behind it
};

struct TypeMapOptions {
    uint32_t version = 0;  // the VI was saved by
    uint64_t context = 0;
    TMTypeList* sharedTypes = nullptr;  // that the map refers to
    bool alignBlocks = false;
    bool keepFirstEntry = false;  // even when it is not the header
    TDImpPtr firstOfOldClusters;  // what the first element of clusters of form A became; null: it stays
};
// The saved map of a VI, with the flags of the entries and two words for the whole.
MgErr UnflattenTypeMap(const TypeMapOptions& options, const void* bytes, size_t size, TMTypeList* types,
                       std::vector<uint32_t>* flags);
// *mutated: the first entry was another block than the header, whose place it took.
MgErr LoadDataSpaceTypeMap(DSTM* map, int32_t resourceId, ResChain& file, const TypeMapOptions& options, bool* mutated);
MD5Bytes DataSpaceTypeMapDigest(const DSTM& map);  // of no bytes for an empty map

// The data space of a call by reference: header, two tables of parameters, all terminals in a cluster, and slices of
// those that take them. Null when memory runs out.
std::unique_ptr<DSTM> BuildCallByRefTypeList(const TDImpPtr& connectorPane);
TDImpPtr MakeParameterTableTD(uint32_t terminals);
