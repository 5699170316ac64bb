/*
 * Builds the maps of data spaces, either from the type map saved in a VI or from the connector
 * pane of a call by reference, and computes a digest of a map. Loading finds the resource,
 * decompresses it if needed, unflattens it into a list of types with one word of flags each,
 * brings entries of old versions up to date and appends them to the map in order. That order
 * matters, since the position of an entry is its type index. Inside, errors travel as exceptions
 * thrown by Check, and TryMgErr turns them into codes at the border of each function.
 */
#include "typedesc/DataSpaceTypes.h"

#include <algorithm>
#include <string>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFile.h"
#include "mgcore/Settings.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "tdcore/Slices.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFunction.h"
#include "typedesc/TypeText.h"

namespace {

// Versions of the engine that saved a VI.
constexpr uint32_t kFirstWithMap = 0x08002129, kFirstWithPresentFlags = 0x08006015,
                   kFirstWithPresentClusters = 0x08602027, kFirstCompressed = 0x10006052;
constexpr uint16_t kBlockAlignment = 128;

void Check(MgErr err, const char* step) {
    if (err) ThrowMgErr(err, step);
}

// Reads the resource 'TM8D', or else 'TM80', which newer versions compress.
MgErr ReadMap(ResChain& file, int32_t id, const TypeMapOptions& options, TMTypeList* types,
              std::vector<uint32_t>* flags) {
    // A 'TM8D' resource is unflattened as it stands, whatever the version. The error of that first
    // search is dropped, so a file with neither resource reports the one for 'TM80'.
    Resource* resource = nullptr;
    if (!file.Get(FourCC("TM8D"), id, &resource))
        return UnflattenTypeMap(options, resource->DataPtr(), resource->DataSize(), types, flags);
    if (const MgErr err = file.Get(FourCC("TM80"), id, &resource)) return err;
    if (VersionShouldMutateToCurrent(options.version, kFirstCompressed))
        return UnflattenTypeMap(options, resource->DataPtr(), resource->DataSize(), types, flags);
    uint8_t* map = nullptr;
    uint32_t size = 0;
    if (const MgErr err = ZUncompressData(resource->DataPtr(), resource->DataSize(), &map, &size)) return err;
    // The decompressed bytes belong to this function and are freed on each way out, after the
    // types have been read from them.
    const std::unique_ptr<uint8_t, void (*)(void*)> owner(map, free);
    return UnflattenTypeMap(options, map, size, types, flags);
}

// Returns at most one flag to add. Shape A goes first, so a type that matches it is not tested for
// shape B, unless its flags already had kDSShapeA.
uint32_t FlagOfOldCluster(const TDImpPtr& type, uint32_t flags) {
    if (!(flags & kDSShapeA) && type.MatchesClusterShapeA()) return kDSShapeA;
    return type.MatchesClusterShapeB() ? uint32_t{kDSShapeB} : 0;
}

// Gives a block of aligned blocks the usual alignment.
TDImpPtr WithAlignedBlocks(const TDImpPtr& type) {
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (!type.IsRepeatedBlock() || !element.IsAlignedBlock() || element.BlockAlignment() == kBlockAlignment)
        return type;
    // Works on copies, because the type and its element may be in use elsewhere. The inner block
    // gets its alignment before it goes into the outer one, and Canonical comes last, when nothing
    // changes any more.
    const TDImpPtr copy = type.StrippedCopy(), block = element.StrippedCopy();
    Check(block.SetBlockAlignment(kBlockAlignment), "aligning a block");
    Check(copy.SetEltTD(block), "aligning a block");
    return copy.Canonical();
}

TDImpPtr WithFirstElement(const TDImpPtr& type, const TDImpPtr& first) {
    // An empty cluster has no element 0 to replace, and a null first means that the caller wants
    // no replacement; both return the type unchanged.
    if (!first || !type.IsCluster() || !type.NumElts()) return type;
    const TDWMultiContainer cluster = type.WritableCluster();
    Check(cluster.ReplaceEltTD(first, 0), "changing a cluster");
    return cluster.Canonical();
}

}  // namespace

const TDImpPtr& GetDataSpaceHeaderTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        const auto block = MakeRepeatedBlockTD();
        block.SetEltTD(GetUInt8TDR());
        // LayoutEntry places the second value at kHeaderSize without asking the type, so the size
        // of this block has to be the same 792 bytes.
        block.SetRepeatCount(DSTM::kHeaderSize);
        return block.Canonical();
    });
}

MgErr UnflattenTypeMap(const TypeMapOptions& options, const void* bytes, size_t size, TMTypeList* types,
                       std::vector<uint32_t>* flags) {
    PersistTDData persist(options.sharedTypes, options.context, options.version);
    std::vector<int32_t> words;
    if (const MgErr err = UnFlattenListOfTypesFromBuffer(persist, bytes, size, *types, &words, false)) return err;
    return TryMgErr([&] { flags->assign(words.begin(), words.end()); });
}

// Appends to the map, so it has to be empty for the indices to agree with the saved ones. After an
// error it keeps the entries added so far. mutated is only ever set to true; the caller sets it to
// false beforehand.
MgErr LoadDataSpaceTypeMap(DSTM* map, int32_t resourceId, ResChain& file, const TypeMapOptions& options,
                           bool* mutated) {
    if (!map || options.version < kFirstWithMap) return kErrGeneric;
    return TryMgErr([&] {
        TMTypeList types;
        std::vector<uint32_t> flags;
        Check(ReadMap(file, resourceId, options, &types, &flags), "reading a type map");
        // Also keeps the subtraction for count below from wrapping round.
        if (!types.Count()) ThrowMgErr(kErrNotInFile, "an empty type map");
        // There are two words more than real entries. With 5 types there are 4 entries with
        // flags[0] to flags[3]; flags[4] is the summary of the first table and flags[5] that of
        // the second, so at least 6 words are needed.
        flags.resize(std::max<size_t>(flags.size(), static_cast<size_t>(types.Count()) + 1));  // missing words are 0
        const bool oldFlags = options.version < kFirstWithPresentFlags;
        const bool oldClusters = VersionShouldMutateToCurrent(options.version, kFirstWithPresentClusters);

        const auto count = static_cast<uint32_t>(types.Count()) - 1;  // the last entry only marks the end of the map
        uint32_t i = 0;
        // The first entry with kDSSecondTable ends the first table. Those after it go to the
        // second one whatever their own flags say, and without the adjustments made here.
        for (; i < count && !(flags[i] & kDSSecondTable); i++) {
            TDImpPtr type = types.GetTD(static_cast<int32_t>(i));
            if (!i && !options.keepFirstEntry) {
                if (type.DataSize() != DSTM::kHeaderSize) {
                    // A header of another size is replaced only if it is a plain block. Any other
                    // type in its place means that the map is damaged.
                    if (!type.IsSizedBlock() && !type.IsRepeatedBlock())
                        ThrowMgErr(kErrPastEnd, "a type map without header");
                    if (mutated) *mutated = true;
                    type = GetDataSpaceHeaderTDR();
                }
            } else if (oldFlags) {
                // Must precede the steps below: the shape is recognised on the type as saved, and
                // a kDSShapeA found here makes an old cluster get its new first element.
                flags[i] |= FlagOfOldCluster(type, flags[i]);
            }
            if (flags[i] & kDSAlignBlocks && options.alignBlocks) type = WithAlignedBlocks(type);
            if (flags[i] & kDSShapeA && oldClusters) type = WithFirstElement(type, options.firstOfOldClusters);
            Check(map->AddTD(type, flags[i], nullptr), "building a type map");
        }
        for (; i < count; i++)
            Check(map->AddSecondTD(types.GetTD(static_cast<int32_t>(i)), flags[i], nullptr), "building a type map");
        map->SetSummaryFlags(flags[count]);
        if (count) map->AddSecondSummaryFlags(flags[count + 1]);
    });
}

// Only types and flags of the first table count; offsets, summary flags and the second table do
// not. An empty map and a failure both give the digest of no bytes.
MD5Bytes DataSpaceTypeMapDigest(const DSTM& map) {
    constexpr uint32_t kOnlyAtRunTime = 0x800 | 0x1000 | 0x4000;
    AutoDSHandle<> flat;
    const MgErr err = TryMgErr([&] {
        if (!map.Count()) return;
        TMTypeList types;
        std::vector<int32_t> flags;
        for (uint32_t i = 0; i < map.Count(); i++) {
            const DSTMEntry& entry = map.Get(i);
            const bool empty = entry.flags & kDSTakesNoSpace;
            Check(types.Append(empty ? MakeVoidBlockTD(entry.type) : entry.type), "a type map's digest");
            // Leaves out three bits, 0x5800 together, so that entries with the flags 0x5802 and 2
            // give the same digest.
            flags.push_back(static_cast<int32_t>(entry.flags & ~kOnlyAtRunTime));
        }
        // Ends the list with a void type and a zero word, in the way that LoadDataSpaceTypeMap
        // expects an end mark and a summary.
        Check(types.Append(GetVoidTDR()), "a type map's digest");
        flags.push_back(0);
        PersistTDData persist(GetRunningVersion());
        Check(FlattenListOfTypes(persist, types, flags.data(), flat.Var(), false), "a type map's digest");
    });
    return err || !flat ? MD5Of(nullptr, 0) : MD5Of(*flat, DSGetHandleSize(flat.Get()));
}

// Ten fixed elements come first, then two for each terminal: those of terminal i are elements 10 +
// 2i and 11 + 2i. Two terminals make a cluster of 14 elements.
TDImpPtr MakeParameterTableTD(uint32_t terminals) {
    std::string text = "cluster { pointer, pointer, pointer, i32, i32, u32, u32, i32, pointer, i32";
    for (uint32_t i = 0; i < terminals; i++) text += ", pointer, u32";
    return TypeFromText((text + " }").c_str());
}

// The entries have fixed places: 0 is the header, 1 and 2 are parameter tables, 3 is the cluster
// of terminals, and slices follow from 4. Null is returned when any step fails.
std::unique_ptr<DSTM> BuildCallByRefTypeList(const TDImpPtr& connectorPane) {
    constexpr uint32_t kOwnsValue = 2, kUnused = kPtabInPlace;
    std::unique_ptr<DSTM> map;
    const MgErr err = TryMgErr([&] {
        map = std::make_unique<DSTM>();
        const TDWMultiContainer terminals = MakeClusterTD();
        const uint32_t count = connectorPane.NumElts();
        for (uint32_t i = 0; i < count; i++) {
            // An unused terminal becomes void instead of being left out, so that element i of the
            // cluster still belongs to terminal i of the connector pane.
            const bool unused = FunctionPtabEntry(connectorPane, i) & kUnused;
            Check(terminals.AppendEltTD(unused ? GetVoidTDR() : GetEltTDR(connectorPane, i)), "a call's terminals");
        }
        const TDImpPtr parameters = MakeParameterTableTD(count);
        const auto add = [&](const TDImpPtr& type, uint32_t flags) {
            // A null type, for example from a text that gave none, is turned into an error here,
            // before it could enter the map.
            Check(type ? map->AddTD(type, flags, nullptr) : MgErr{kErrNoMemory}, "a call's data space");
        };
        add(GetDataSpaceHeaderTDR(), 0);
        add(parameters, 0);
        add(parameters, 0);
        add(terminals.Canonical(), kOwnsValue);
        // Slices are numbered without gaps: if only terminals 1 and 3 have kPtabSlice, theirs are
        // entries 4 and 5. With the setting off the map ends after entry 3.
        for (uint32_t i = 0; i < count && GetSetting("InplacerFindArraySlices"); i++)
            if (FunctionEltHas(connectorPane, i, kPtabSlice)) add(GetSliceTDR(GetEltTDR(connectorPane, i)), kOwnsValue);
    });
    return err ? nullptr : std::move(map);
}
