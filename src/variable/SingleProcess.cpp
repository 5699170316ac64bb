/*
 * Keeps the values of variables in this process's own memory and offers two ways to reach them.
 * Both interfaces create a GlobalData for a variable, filled with default data, and delete it when
 * the variable is disposed of. The first hands out the address of the value, and callers bracket
 * their work on it with LockData and UnlockData. The second copies one 8-byte word atomically in
 * Read and Write and takes no lock, so the two ways must not be mixed on one variable.
 */
#include "variable/SingleProcess.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureData.h"

namespace zd::variable {

namespace {

constexpr uint32_t kFlatBytes = 8;
constexpr size_t kCacheLine = 64;

// Owns the memory of one value. The destructor deflates the value before it frees the memory, but
// only once inflating has succeeded, so an object that was left half made can be deleted too.
struct GlobalData {
    explicit GlobalData(const TDImpPtr& itsType) : type(itsType) {}
    ~GlobalData() {
        if (isInflated) type.DeflateDataEx(value, true);
        std::free(value);
    }
    const TDImpPtr type;
    // Has cache lines of its own: threads that write it don't slow down access to neighbouring data.
    void* value = nullptr;
    bool isInflated = false;
    std::mutex lock;  // guards the value
};

GlobalData* Of(const VariableNode* node) {
    return static_cast<GlobalData*>(node->info->data);
}

bool HasTimestamp(const void* config) {
    return *static_cast<const uint8_t*>(config) != 0;
}

// TryMgErr turns exceptions into error codes. After a failure the unique_ptr has freed everything
// and out is unchanged.
MgErr NewGlobalData(const TDImpPtr& type, const void* config, void** out) {
    return TryMgErr([&] {
        auto data = std::make_unique<GlobalData>(type);
        TDImpPtr stored = type;
        if (HasTimestamp(config)) stored = (MakeClusterTD() << type.StrippedCopy() << NewTimestampTD()).Canonical();
        // At least 8 bytes, because the flat interface moves a whole word even for a smaller type.
        // Rounding up to full cache lines also gives aligned_alloc a multiple of the alignment: 8
        // bytes become 64, and 72 become 128.
        const size_t size = (std::max(stored.DataSize(), kFlatBytes) + kCacheLine - 1) / kCacheLine * kCacheLine;
        data->value = std::aligned_alloc(kCacheLine, size);
        if (!data->value) throw std::bad_alloc();
        std::memset(data->value, 0, size);
        if (const MgErr err = type.InflateDefData(data->value, true, false))
            ThrowMgErr(err, "GlobalRunTimeInterface::InitConfigVolatileData: Could not inflate default data");
        data->isInflated = true;
        *out = data.release();
    });
}

class GlobalRunTimeInterface final : public IVariableRunTimeDataPointer {
public:
    GlobalRunTimeInterface() : IVariableRunTimeDataPointer(kGlobalInterface, 1) {}
    MgErr InitConfigVolatileData(const TDImpPtr& type, uint64_t, const std::string&, const void* config,
                                 void** data) override {
        return NewGlobalData(type, config, data);
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        delete static_cast<GlobalData*>(data);
        return kErrNone;
    }
    void* GetDataPtr(const VariableNode* node) override { return Of(node)->value; }
    void LockData(const VariableNode* node) override { Of(node)->lock.lock(); }
    void UnlockData(const VariableNode* node) override { Of(node)->lock.unlock(); }
    bool GetTimestampFlag(const void* config) const override { return HasTimestamp(config); }
};

class Global8ByteFlatRunTimeInterface final : public IVariableRunTimeProcs {
public:
    Global8ByteFlatRunTimeInterface() : IVariableRunTimeProcs(kGlobal8ByteInterface, 1) {}
    MgErr InitConfigVolatileData(const TDImpPtr& type, uint64_t, const std::string&, const void* config,
                                 void** data) override {
        return type.ShapeCode() ? kErrGeneric : NewGlobalData(type, config, data);
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        delete static_cast<GlobalData*>(data);
        return kErrNone;
    }
    MgErr Read(const TDImpPtr&, DSHeader*, VariableNode* node, void* value, ATime128*, uint32_t* failed,
               uint64_t) override {
        // The acquire load pairs with the release store in Write: a reader gets one whole word,
        // never halves of two. The caller's value may be unaligned, hence memcpy, but it needs
        // room for 8 bytes.
        const uint64_t word = __atomic_load_n(static_cast<const uint64_t*>(Of(node)->value), __ATOMIC_ACQUIRE);
        std::memcpy(value, &word, kFlatBytes);
        *failed = 0;
        return kErrNone;
    }
    MgErr Write(const TDImpPtr&, DSHeader*, VariableNode* node, const void* value, uint32_t* failed,
                uint64_t) override {
        uint64_t word;
        std::memcpy(&word, value, kFlatBytes);
        __atomic_store_n(static_cast<uint64_t*>(Of(node)->value), word, __ATOMIC_RELEASE);
        *failed = 0;
        return kErrNone;
    }
    MagicCookie GetNewDataNotificationOccurrence(const VariableNode*) override {
        DbgMsg(kDWarn)
            << "Gloabl8ByteFlatRunTimeInterface::GetNewDataNotificationOccurrence: This should never be called";
        return 0;
    }
};

}  // namespace

IVariableRunTimeBase* NewGlobalRunTimeInterface() {
    return new GlobalRunTimeInterface;
}
IVariableRunTimeBase* NewGlobal8ByteFlatRunTimeInterface() {
    return new Global8ByteFlatRunTimeInterface;
}

}  // namespace zd::variable
