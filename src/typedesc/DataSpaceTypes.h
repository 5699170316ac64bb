// The type maps of data spaces. They are read from the file of a VI, compared by their digest, and built for calls by
// reference.
#pragma once
#include <memory>
#include <vector>

#include "mgcore/MD5.h"
#include "tdcore/TMTypeList.h"
#include "typedesc/DSTM.h"

class ResChain;

const TDImpPtr& GetDataSpaceHeaderTDR();  // a cluster of 792 bytes, with which every data space begins

// The flags of entries that are used here. The others are passed on.
enum DataSpaceFlags : uint32_t {
    kDSShapeA = 0x4,  // two forms of clusters, which contained errors and other values in old programs
    kDSTakesNoSpace = 0x8,
    kDSShapeB = 0x10,
    kDSAlignBlocks = 0x10000,
    kDSSecondTable = 0x100000,  // this entry and all following ones belong to the second table
};

struct TypeMapOptions {
    uint32_t version = 0;  // the version that saved the VI
    uint64_t context = 0;
    TMTypeList* sharedTypes = nullptr;  // the types that the map refers to
    bool alignBlocks = false;
    bool keepFirstEntry = false;  // even if it isn't the header
    TDImpPtr firstOfOldClusters;  // the present type for the first element of kDSShapeA clusters; null: unchanged
};
// Reads the saved type map of a VI, the flags of its entries, and two words for the whole map.
MgErr UnflattenTypeMap(const TypeMapOptions& options, const void* bytes, size_t size, TMTypeList* types,
                       std::vector<uint32_t>* flags);
// *mutated: true when the first entry was another block, which the header has replaced.
MgErr LoadDataSpaceTypeMap(DSTM* map, int32_t resourceId, ResChain& file, const TypeMapOptions& options, bool* mutated);
MD5Bytes DataSpaceTypeMapDigest(const DSTM& map);  // an empty map has the digest of no bytes

// Builds the type map for a call by reference: the header, two tables of parameters, a cluster of all terminals, and
// slices of the terminals that use them. Null without memory.
std::unique_ptr<DSTM> BuildCallByRefTypeList(const TDImpPtr& connectorPane);
TDImpPtr MakeParameterTableTD(uint32_t terminals);
