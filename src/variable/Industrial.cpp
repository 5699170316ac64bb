/*
 * Defines an I/O variable type and the run-time interface through which program nodes use such
 * variables. InitConfigVolatileData resolves the address and decides whether the variable is on
 * this machine. CreateIndustrialNodeData then hangs a delegate on the program's node, bound to the
 * local interface or the shared network one, and Reserve and Unreserve pass on to that delegate. A
 * local delegate owns an IOVRuntimeImplementation from Reserve to Unreserve. The order is
 * therefore init, create, reserve, read or write, unreserve, dispose, and the volatile data has to
 * outlive the delegate, which points into it.
 */
#include "variable/Industrial.h"

#include <memory>
#include <new>
#include <utility>

#include "archives/PseudoPaths.h"
#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "sync/RTFIFOTypes.h"
#include "tdcore/SharedTDs.h"
#include "variable/IndustrialPack.h"
#include "variable/IndustrialRuntime.h"
#include "variable/NetworkConnection.h"
#include "variable/RealTimeVariables.h"
#include "variable/Variable.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/TrevanoURL.h"
#include "wuq_shared/osdep/HostInfo.h"

namespace zd::variable {

// ---- The type

IndustrialVarType::IndustrialVarType(const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = kIndustrialPack, .deployType = kByScanEngine, .localities = {1, 3}}, required, optional) {}

// Publishing on the network is enough by itself; RSI counts only with a holder on a scanned
// target, so a null holder is allowed and just fails that half.
static bool IsSupportedOnTarget(const Variable& variable, IVariableHolder* holder) {
    return variable.IsFeaturePackAttributeTrue(kIndustrialPack, "IsNetworkPublished") ||
           (variable.IsFeaturePackAttributeTrue(kIndustrialPack, "RSI") && holder && holder->IsOnScannedTarget());
}
bool IndustrialVarType::FirstCapabilityQuery(const Variable& variable, IVariableHolder* holder) const {
    return IsSupportedOnTarget(variable, holder);
}
bool IndustrialVarType::SecondCapabilityQuery(const Variable& variable, IVariableHolder* holder) const {
    return IsSupportedOnTarget(variable, holder);
}

static std::string MakeIndustrialIconPath(const Variable& variable, const char* extension) {
    static constexpr const char* kNames[] = {"Memory", "IO", "Alias"};
    // A variable without a Mode gets the IO icon, although GetIndustrialMode answers kMemory for
    // it. The unsigned cast makes a negative mode huge, so the one size test below keeps it out of
    // kNames too. Mode 1, published, gives "IO Network Variable".
    const auto mode = variable.GetFeaturePackAttribute(kIndustrialPack, "Mode")
                          ? static_cast<uint32_t>(GetIndustrialMode(variable))
                          : static_cast<uint32_t>(IndustrialMode::kPoint);
    PathRef path = CreatePseudoPath(kPseudoResource, "Framework", "Providers", "Icons");
    if (mode < std::size(kNames)) {
        std::string name = kNames[mode];
        if (variable.IsFeaturePackAttributeTrue(kIndustrialPack, "IsNetworkPublished")) name += " Network";
        path.Append(name + " Variable");
    }
    return path.ToString() + extension;
}
std::string IndustrialVarType::GetIconPath(const Variable& variable) const {
    return MakeIndustrialIconPath(variable, ".png");
}
std::string IndustrialVarType::GetBitmapPath(const Variable& variable) const {
    return MakeIndustrialIconPath(variable, ".bmp");
}

bool IndustrialVarType::IsDataTypeSupported(const TDImpPtr& type) const {
    return IsRTFIFOType(type) || type.IsStringOrSubString();
}

MgErr IndustrialVarType::ApplyTo(ApplyKind kind, IVariableHolder* holder, Variable* variable) {
    if (kind != kToNew) return kErrBadArg;
    if (const MgErr err = VarTypeBase::ApplyTo(variable)) return err;
    static constexpr const char* kDefaults[][2] = {{"EnableTimestamp", "False"}, {"Mode", "1"},
                                                   {"ChannelIndex", "0"},        {"IsNetworkPublished", "True"},
                                                   {"IODirection", "Input"},     {"BufferingEnabled", "False"},
                                                   {"BufferSize", "1"},          {"RSI", "True"}};
    for (const auto& [property, text] : kDefaults) variable->SetFeaturePackAttribute(kIndustrialPack, property, text);
    if (const MgErr err = variable->SetDataType(GetInt32TDR())) return err;
    int32_t channel;
    // Comes after the defaults, which would otherwise overwrite the channel found here with "0".
    // Without a holder or a free channel, that "0" stays.
    if (holder && holder->GetFreeChannel(false, &channel))
        variable->SetFeaturePackAttribute(kIndustrialPack, "ChannelIndex", std::to_string(channel));
    return kErrNone;
}

// ---- Running programs

namespace {

struct IndustrialConfig {  // the record that the compiler stores
    LStrHandle url;
    uint8_t reserved[6], isElsewhere;
    uint32_t bufferLength, arrayLength, points;
};
// With 8-byte handles, url fills bytes 0 to 7 and reserved 8 to 13, so isElsewhere is at 14; after
// a byte of padding the numbers start at 16, 20 and 24. The last ends at 28, while sizeof would
// round up to 32, hence the separate constant.
static_assert(offsetof(IndustrialConfig, isElsewhere) == 14 && offsetof(IndustrialConfig, points) == 24);
constexpr uint32_t kIndustrialConfigBytes = 28;

// Made by InitConfigVolatileData and freed by DisposeConfigVolatileData. Delegates keep pointers
// to address, and to network when the variable isn't local, so the record must not move while a
// delegate exists.
struct IndustrialData {  // one for each variable
    bool isLocal = false;
    NetworkData address;
    RTNetworkConfig network = {};  // how to reach the variable from elsewhere
};

// node has to stay the first member, because DisposeIndustrialNodeData frees the whole block
// through the address of node.
struct Delegate {
    VariableNode node;
    RunTimeInfo info;  // the node's own info
};

// The instance field differs by level: on the program's node it is the delegate, on a local
// delegate it is the variable that Reserve made.
VariableNode* DelegateOf(const VariableNode* node) {
    return static_cast<VariableNode*>(node->instance);
}
IOVRuntimeImplementation* VariableOf(const VariableNode* delegate) {
    return static_cast<IOVRuntimeImplementation*>(delegate->instance);
}

class IndustrialRunTimeLocalInterface final : public IVariableRunTimeProcs {
public:
    IndustrialRunTimeLocalInterface() : IVariableRunTimeProcs(kIndustrialLocalInterface, kIndustrialConfigBytes) {}

    MgErr InitConfigVolatileData(const TDImpPtr&, uint64_t, const std::string&, const void*, void**) override {
        return kErrNone;
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void*) override { return kErrNone; }

    MgErr Reserve(const TDImpPtr& type, DSHeader*, VariableNode* delegate) override {
        auto* const variable = new (std::nothrow) IOVRuntimeImplementation;
        delegate->instance = variable;
        if (!variable) return kErrNoMemory;
        // Has to precede setURL, which answers a stored error and so ends Reserve early; later
        // reads and writes then report kErrNoVariableOption.
        if (delegate->option) variable->setError(kErrNoVariableOption);
        uint32_t failed = 0;  // dropped: reading and writing will show the failure
        if (variable->setURL(AddressOf(delegate).url, &failed) || failed) return kErrNone;
        const std::string configuration = LStrHandleToStdString(ConfigurationOf(delegate));
        if (configuration.find("Mode=Immediate") != std::string::npos) variable->SetMode(IOMode::kImmediate);
        // An error from open isn't stored in the variable, so a later read still reaches the
        // library.
        variable->open(type, &failed);
        return kErrNone;
    }
    // The pointer is null if Reserve got no memory. close has to run before the unique_ptr deletes
    // the object, because the destructor doesn't give the reference back to the library.
    MgErr Unreserve(const TDImpPtr&, DSHeader*, VariableNode* delegate) override {
        const std::unique_ptr<IOVRuntimeImplementation> variable(VariableOf(delegate));
        delegate->instance = nullptr;
        if (variable) variable->close();
        return kErrNone;
    }

    MgErr Read(const TDImpPtr& type, DSHeader*, VariableNode* delegate, void* value, ATime128* time, uint32_t* failed,
               uint64_t) override {
        return With(type, delegate, failed, [&](IOVRuntimeImplementation& variable) {
            return variable.readVariable(value, time, variable.GetMode(), failed);
        });
    }
    MgErr Write(const TDImpPtr& type, DSHeader*, VariableNode* delegate, const void* value, uint32_t* failed,
                uint64_t) override {
        return With(type, delegate, failed, [&](IOVRuntimeImplementation& variable) {
            return variable.writeVariable(value, variable.GetMode(), failed);
        });
    }
    bool GetErrorText(const VariableNode* delegate, MgErr error, std::string* text) override {
        if (error) *text = AddressOf(delegate).url;
        return error != kErrNone;
    }
    bool FirstProcedureQuery() const override { return true; }
    bool SecondProcedureQuery() const override { return true; }
    MagicCookie GetNewDataNotificationOccurrence(const VariableNode*) override { return 0; }

private:
    static const NetworkData& AddressOf(const VariableNode* delegate) {
        return *static_cast<const NetworkData*>(delegate->info->data);
    }
    static LStrHandle ConfigurationOf(const VariableNode* delegate) {
        return reinterpret_cast<LStrHandle>(delegate->configuration);  // NOLINT(performance-no-int-to-ptr)
    }

    // Runs work. If the variable has gone and come again, it is opened once more.
    template <class Work>
    static MgErr With(const TDImpPtr& type, const VariableNode* delegate, uint32_t* failed, Work work) {
        IOVRuntimeImplementation* const variable = VariableOf(delegate);
        if (!variable) {
            *failed = 1;
            return kErrGeneric;
        }
        const MgErr err = work(*variable);
        if (err != kErrIOVariableGone || !*failed) return err;
        TDImpPtr present;
        // Asking for the data type only tests whether the variable exists again; the type itself
        // isn't used. If the question fails, the caller gets the error of the first try, not this
        // one.
        if (GetIOVariableDataType(StdStringToWString(AddressOf(delegate).url, 0), &present)) return err;
        // open gives up the stale reference before it gets a new one. It leaves failed at 1 from
        // the first try when it succeeds, but the second run of work sets failed anew.
        const MgErr opened = variable->open(type, failed);
        return opened ? opened : work(*variable);
    }
};

class IndustrialRunTimeInterface final : public IVariableRunTimeCustomGencode {
public:
    IndustrialRunTimeInterface() : IVariableRunTimeCustomGencode(kIndustrialInterface, kIndustrialConfigBytes) {}

    MgErr InitConfigVolatileData(const TDImpPtr&, uint64_t context, const std::string& url, const void* config,
                                 void** data) override {
        const auto& settings = *static_cast<const IndustrialConfig*>(config);
        *data = nullptr;
        auto made = std::make_unique<IndustrialData>();
        // On failure data stays null and the unique_ptr frees the record; release gives it away
        // only once it is complete.
        if (const MgErr err =
                ResolveVariableURL(context, url, settings.url, &made->address.url, &made->address.isUnresolved))
            return err;
        made->isLocal = !settings.isElsewhere && IsOnThisMachine(made->address.url, url);
        const uint32_t length = settings.bufferLength;
        // Filled for local variables too, though MakeDelegate uses it only for the others. The
        // flag after the 0 is true from a length of 2 on: 10 gives true, 1 and 0 give false.
        made->network = {
            {settings.url, 0xFFFFFFFF, length}, 0, length > 1, length, settings.arrayLength, settings.points};
        *data = made.release();
        return kErrNone;
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        delete static_cast<IndustrialData*>(data);
        return kErrNone;
    }
    // Fails without a delegate, so CreateIndustrialNodeData has to come first. Unreserve takes a
    // missing delegate as success, so cleaning up after an incomplete start raises no error.
    MgErr Reserve(const TDImpPtr& type, DSHeader* dataSpace, VariableNode* node) override {
        VariableNode* const delegate = DelegateOf(node);
        return delegate ? delegate->info->runTime->Reserve(type, dataSpace, delegate) : MgErr{kErrGeneric};
    }
    MgErr Unreserve(const TDImpPtr& type, DSHeader* dataSpace, VariableNode* node) override {
        VariableNode* const delegate = DelegateOf(node);
        return delegate ? delegate->info->runTime->Unreserve(type, dataSpace, delegate) : MgErr{kErrNone};
    }
    bool NodeQuery() const override { return true; }

    void MakeDelegate(const VariableNode& node, Delegate* delegate) {
        auto* const data = static_cast<IndustrialData*>(node.info->data);
        // Starts with the local case; for other variables the next step swaps the interface and
        // the config, while data stays the resolved address in both cases.
        delegate->info = {&m_local, node.info->config, &data->address, node.info->url};
        if (!data->isLocal) {
            delegate->info.runTime = m_network.get();
            delegate->info.config = &data->network;
        }
        // The copy has to come first, as it would overwrite the two fields set after it. The
        // instance starts out null because the delegate's own Reserve fills it.
        delegate->node = node;
        delegate->node.instance = nullptr;
        delegate->node.info = &delegate->info;
    }

private:
    // Compares the first segment with the local host only if there is one. A URL that can't be
    // parsed counts as not on this machine, which sends the variable to the network interface.
    static bool IsOnThisMachine(const std::string& resolved, const std::string& url) {
        try {
            const pemso::TrevanoURL path{pemso::WideString(resolved.c_str())};
            return path.GetType() == pemso::TrevanoURL::LocalMachine ||
                   (path.GetSegmentCount() && pemso::osdep::IsLocalHost(path[0].GetName()));
        } catch (const pemso::exception::Exception&) {
            DbgMsg(kDWarn) << "Syntax Error when parsing IOV url: " << url.c_str();
            return false;
        }
    }

    IndustrialRunTimeLocalInterface m_local;
    const std::unique_ptr<IVariableRunTimeBase> m_network{NewRTSharedRunTimeInterface()};
};

}  // namespace

IVariableRunTimeBase* NewIndustrialRunTimeInterface() {
    return new IndustrialRunTimeInterface;
}

MgErr CreateIndustrialNodeData(VariableNode* node, VariableNode** delegate, uint8_t* isLocal) {
    *delegate = nullptr;
    *isLocal = 0;
    if (!node) return kErrNone;
    // The GUID test makes the cast to IndustrialRunTimeInterface below valid. A node that already
    // has a delegate is refused, so a second call can't lose the first block.
    if (!node->info || node->info->runTime->GetGuid() != kIndustrialInterface || node->instance) return kErrGeneric;
    auto* const made = reinterpret_cast<Delegate*>(DSNewPClr(sizeof(Delegate)));
    if (!made) return kErrNoMemory;
    static_cast<IndustrialRunTimeInterface*>(node->info->runTime)->MakeDelegate(*node, made);
    node->instance = *delegate = &made->node;
    *isLocal = static_cast<const IndustrialData*>(node->info->data)->isLocal;
    return kErrNone;
}

// Frees the block but not a variable still held in the delegate's instance, so Unreserve must run
// first. Clearing the node's instance makes a second call harmless.
MgErr DisposeIndustrialNodeData(VariableNode* node) {
    if (!node || !node->instance) return kErrNone;
    return DSDisposePtr(static_cast<UPtr>(std::exchange(node->instance, nullptr)));
}

}  // namespace zd::variable
