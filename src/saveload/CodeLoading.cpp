/*
 * Turns the code stored with a VI into a CodeBlock and registers the shared routines it calls.
 * LoadCodeBlock reads the VI's own block at index 0. It then takes each further name in that block
 * as a shared routine, which is either found in the code registry or read from the same source and
 * patched. A routine may call others that come later, so loading runs in passes until a pass
 * brings nothing new. On success the VI counts as a user of each routine; on failure these usages
 * are given back and no block is returned.
 */
#include "saveload/CodeLoading.h"

#include <algorithm>
#include <string>
#include <vector>

#include "execsys/CPUFeatures.h"
#include "execsys/CodeRegistry.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Errors.h"
#include "saveload/LoadInstrumentSource.h"
#include "tdcore/QXData.h"
#include "typedesc/DataSpaceTypes.h"

namespace {

constexpr uint32_t kForThisTarget = 0x100;  // a flag of the code
constexpr int32_t kFirstVariant = 4;

// Reads a code block that a built image has made ready, or that is stored as it is, or compressed.
CodeState ReadBlock(LoadInstrumentSource& source, int32_t id, int32_t index, std::unique_ptr<CodeBlock>* code) {
    void* ready = nullptr;
    bool isReady = false;
    if (const MgErr err = source.QueryPreloadedData(kPreloadedCode, static_cast<uint32_t>(index), &ready, &isReady);
        err)
        return CodeState::kNone;
    if (isReady && ready) {
        code->reset(static_cast<CodeBlock*>(ready));
        return CodeState::kLoaded;
    }
    // A prepared entry without a block is only logged; the block is then read from the resources
    // instead.
    if (isReady) DbgMsg(kDWarnInternal) << "error! Code block empty: " << index;
    UHandle data = nullptr;
    // Declared outside the branch so that the uncompressed data lives until CodeBlock::Create has
    // read it.
    AutoDSHandle<> unfolded;
    if (source.GetResource(FourCC("VCDD"), id, &data)) {
        if (source.GetResource(FourCC("VICD"), id, &data)) return CodeState::kNone;
        if (ZUncompressHandle(data, unfolded.Var())) return CodeState::kDamaged;
        data = unfolded.Get();
    }
    MgErr err;
    *code = CodeBlock::Create({*data, static_cast<size_t>(DSGetHandleSize(data))}, &err);
    if (*code) return CodeState::kLoaded;
    // Lack of memory counts as having no code; other errors are taken for a block of another
    // processor.
    return err == kErrNoMemory ? CodeState::kNone : CodeState::kOtherProcessor;
}

// Reads the type map of a shared routine, which is stored beside it. Null when the routine has none.
std::unique_ptr<DSTM> LoadTypesOf(LoadInstrumentSource& source, int32_t id, const TypeMapOptions& options) {
    auto types = std::make_unique<DSTM>();
    const MgErr err =
        LoadDataSpaceTypeMap(types.get(), id, source.GetResChainFor(FourCC("TM8D"), id), options, nullptr);
    if (err && err != kErrNotInFile) DbgMsg(kDPrintf) << " dstm load err=" << err;
    // Types that failed to load are dropped, so the caller gets a complete map or none.
    if (err) types.reset();
    return types;
}

// Holds the routines that a new routine calls. Running programs may release them until the registry knows of the calls.
struct HeldRoutines {
    explicit HeldRoutines(const CodeBlock& caller) {
        // Starts at 1 because name 0 is the routine's own. Only names whose usage was really added
        // are noted, so the destructor gives back exactly those.
        for (uint32_t i = 1; i < caller.CountNames(); i++)
            if (GetCodeRegistry().AddUsage(caller.Name(i))) names.emplace_back(caller.Name(i));
    }
    ~HeldRoutines() {
        for (const std::string& name : names) GetCodeRegistry().RemoveUsage(name);
    }
    HeldRoutines(const HeldRoutines&) = delete;
    HeldRoutines& operator=(const HeldRoutines&) = delete;
    std::vector<std::string> names;
};

bool LoadVariant(LoadInstrumentSource& source, int32_t id, int32_t index, int32_t level, const std::string& signature,
                 const TypeMapOptions* types, bool* waits) {
    std::unique_ptr<CodeBlock> code;
    if (ReadBlock(source, id + index, index, &code) != CodeState::kLoaded) return false;
    // Resources are found by position alone, so the name in the block has to confirm that this is
    // the wanted routine.
    if (code->Name(0) != signature) {
        DbgMsg(kDWarn) << "LoadReusableCode sig mismatch: cpuExt=" << level << " rid=" << id + index;
        return false;
    }
    constexpr uint32_t kMostCalled = 4096;  // finding a name takes longer with each further one
    if (!IsVersionLoadable(code->Version(), kRunningVersion) || code->CountNames() > kMostCalled) return false;
    std::unique_ptr<DSTM> its = types ? LoadTypesOf(source, id + index, *types) : nullptr;
    code->SetTypes(its.get());  // the code may refer to these types
    // Has to come before the patching and last until the return, so that the called routines stay
    // loaded until AddRoutine is done.
    const HeldRoutines held(*code);
    const std::span<uint8_t> patches = code->PatchBlock();
    if (!patches.empty() && PatchCode(patches, *code, true)) {
        DbgMsg(kDPrintf) << " ext codeblock InitCode failed! sig=" << signature.c_str();
        *waits = true;
        return false;
    }
    if (!GetCodeRegistry().AddRoutine(code, level)) return false;
    // The types are handed over only once the routine is registered; until then this function owns
    // them and frees them on failure.
    if (its) GetCodeRegistry().SetDSTM(signature, std::move(its));
    return true;
}

// Loads a shared routine. The file has the routines for every processor behind the VI's own block, then those for each
// level of processors. *waits: the routine may call one that isn't loaded yet.
bool LoadShared(LoadInstrumentSource& source, int32_t id, int32_t index, int32_t count, const std::string& signature,
                const TypeMapOptions* types, bool* waits) {
    // A routine that is already registered needs only one more usage, and nothing is read.
    if (GetCodeRegistry().AddUsage(signature)) return true;
    // Tries the highest level of the host first. With count 3, index 2 and host level 5, the
    // resources tried are id + 8, id + 5 and at last id + 2, the one for all processors.
    if (GetSetting("EnableReusableCodeCPUExt"))
        for (int32_t level = HostCpuExt(); level >= kFirstVariant; level--)
            if (LoadVariant(source, id, (level - kFirstVariant + 1) * count + index, level, signature, types, waits))
                return true;
    return LoadVariant(source, id, index, CodeRegistry::kForAll, signature, types, waits);
}

}  // namespace

CodeState LoadCodeBlock(VirtualInstrument* vi, LoadInstrumentSource& source, int32_t id,
                        std::unique_ptr<CodeBlock>* code, const TypeMapOptions* types) {
    constexpr uint32_t kMostNames = 1 << 16;
    const CodeState state = ReadBlock(source, id, 0, code);
    if (state != CodeState::kLoaded) return state;
    if ((*code)->Version() != kRunningVersion)
        DbgMsg(kDPrintf) << "codeBlock version difference " << DbgFmtHex("0x%08x", (*code)->Version()) << ", "
                         << DbgFmtHex("0x%08x", kRunningVersion);
    if (!((*code)->Flags() & kForThisTarget)) {
        code->reset();
        return CodeState::kOtherTarget;
    }
    (*code)->SetOwner(vi);
    const uint32_t names = (*code)->CountNames();
    // A block with only its own name needs no shared routines, so the setting doesn't matter to
    // it.
    const bool areAllowed = names <= kMostNames && (names < 2 || GetSetting("EnableReusableCode"));
    std::vector<uint32_t> missing;
    for (uint32_t i = 1; areAllowed && i < names; i++) missing.push_back(i);
    bool goesOn = areAllowed;
    // Called once in each pass for each missing routine. If routine 1 calls routine 2, the first
    // pass leaves 1 waiting and loads 2, and the second loads 1. A failure other than waiting
    // clears goesOn, so the rest isn't tried. Routines that wait for each other end the loop too,
    // since a pass then removes nothing.
    const auto load = [&](uint32_t i) {
        bool waits = false;
        const bool isLoaded = goesOn && LoadShared(source, id, static_cast<int32_t>(i), static_cast<int32_t>(names),
                                                   std::string((*code)->Name(i)), types, &waits);
        goesOn &= isLoaded || waits;
        return isLoaded;
    };
    while (std::erase_if(missing, load) && goesOn) continue;
    if (!areAllowed || !missing.empty()) {
        DbgMsg(kDPrintf) << "FAILED to load reusable code blocks, need recompile";
        // The missing indexes are still in ascending order, as erase_if keeps the order, so a
        // binary search works. The names belong to the block, so the usages have to go before it
        // is reset.
        for (uint32_t i = 1; areAllowed && i < names; i++)
            if (!std::ranges::binary_search(missing, i)) GetCodeRegistry().RemoveUsage((*code)->Name(i));
        code->reset();
        return CodeState::kNone;
    }
    return CodeState::kLoaded;
}
