#include "saveload/CodeLoading.h"

#include <string>

#include "execsys/CPUFeatures.h"
#include "execsys/CodeRegistry.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Resources.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kForThisTarget = 0x100;  // of the code's flags
constexpr int32_t kFirstVariant = 4;

bool Setting(const char* name) {
    int32_t on = 1;
    CfgGetDefault(FourCC("Bool"), name, &on);
    return on;
}

// Stored as it is or compressed.
CodeState ReadBlock(uint32_t file, int32_t id, std::unique_ptr<CodeBlock>* code) {
    UHandle data = nullptr;
    AutoDSHandle<> unfolded;
    if (RGet(file, FourCC("VCDD"), id, &data)) {
        if (RGet(file, FourCC("VICD"), id, &data)) return CodeState::kNone;
        if (ZUncompressHandle(data, unfolded.Var())) return CodeState::kDamaged;
        data = unfolded.Get();
    }
    MgErr err;
    *code = CodeBlock::Create({*data, static_cast<size_t>(DSGetHandleSize(data))}, &err);
    if (*code) return CodeState::kLoaded;
    return err == kErrNoMemory ? CodeState::kNone : CodeState::kOtherProcessor;
}

bool LoadVariant(uint32_t file, int32_t id, int32_t level, const std::string& signature) {
    std::unique_ptr<CodeBlock> code;
    if (ReadBlock(file, id, &code) != CodeState::kLoaded) return false;
    if (code->Name(0) != signature) {
        DbgMsg(kDWarn) << "LoadReusableCode sig mismatch: cpuExt=" << level << " rid=" << id;
        return false;
    }
    return IsVersionLoadable(code->Version(), kRunningVersion) && GetCodeRegistry().AddRoutine(code, level);
}

// Behind the VI's own block stand those for every processor, then those for each level of processors.
bool LoadShared(uint32_t file, int32_t id, int32_t index, int32_t count, const std::string& signature) {
    if (GetCodeRegistry().AddUsage(signature)) return true;
    if (Setting("EnableReusableCodeCPUExt"))
        for (int32_t level = HostCpuExt(); level >= kFirstVariant; level--)
            if (LoadVariant(file, id + (level - kFirstVariant + 1) * count + index, level, signature)) return true;
    return LoadVariant(file, id + index, CodeRegistry::kForAll, signature);
}

}  // namespace

CodeState LoadCodeBlock(VirtualInstrument* vi, uint32_t file, int32_t id, std::unique_ptr<CodeBlock>* code) {
    constexpr uint32_t kMostNames = 1 << 16;
    const CodeState state = ReadBlock(file, id, code);
    if (state != CodeState::kLoaded) return state;
    if (!((*code)->Flags() & kForThisTarget)) {
        code->reset();
        return CodeState::kOtherTarget;
    }
    (*code)->SetOwner(vi);
    const uint32_t names = (*code)->CountNames();
    for (uint32_t i = 1; i < names; i++) {
        const std::string signature((*code)->Name(i));
        if (names <= kMostNames && Setting("EnableReusableCode") &&
            LoadShared(file, id, static_cast<int32_t>(i), static_cast<int32_t>(names), signature))
            continue;
        DbgMsg(kDPrintf) << "FAILED to load reusable code blocks, need recompile";
        while (--i) GetCodeRegistry().RemoveUsage((*code)->Name(i));
        code->reset();
        return CodeState::kNone;
    }
    return CodeState::kLoaded;
}
