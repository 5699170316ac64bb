/*
 * Puts real-time FIFOs behind variables, either within this process or between it and the network.
 * Single values are read and written through an interface with procedures. For the two other kinds
 * the interface only keeps data for each variable, and nodes are set up and released by the
 * functions at the end, which hand out the number of a FIFO. Nodes of a variable within the
 * process share one FIFO, counted under a lock, while each network node has its own FIFO and a
 * subscription that connects it to the tagger. node->instance marks a node as set up, so each
 * successful setup needs its release.
 */
#include "variable/RealTimeVariables.h"

#include <memory>
#include <mutex>
#include <new>
#include <utility>

#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "sync/RTFIFO.h"
#include "sync/RTFIFOTypes.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "variable/EngineLibraries.h"
#include "variable/NodeRoutines.h"
#include "variable/SinglePoint.h"

namespace zd::variable {

// ---- Types

RTGlobal::RTGlobal(const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = "RTGlobal",
                   .folder = "RT/globalvar",
                   .icon = "GlobalVariable-fifo.png",
                   .bitmap = "GlobalVariable-fifo.bmp",
                   .scriptingVI = "GlobalVar_RT_DoScripting.vi"},
                  required, optional) {}
bool RTGlobal::IsDataTypeSupported(const TDImpPtr& type) const {
    return IsRTFIFOType(type);
}

RTShared::RTShared(const char* name, const FeaturePackList& required, const FeaturePackList& optional)
    : Shared({name, "RT/netvar", "NetworkVariable-fifo.png", "NetworkVariable-fifo.bmp", "NetVar_RT_DoScripting.vi"},
             required, optional) {}
// All conditions must hold: the type fits a FIFO, the network type accepts it, and for waveforms
// the samples have a type code from kTCInt8 to kTCFloat64. For an array of waveforms the element
// is examined.
bool RTShared::IsDataTypeSupported(const TDImpPtr& type) const {
    const TDImpPtr& element = type.IsArrayBase() ? GetEltTDRFromContainer(type) : type;
    if (element.IsAnalogWaveform()) {
        const uint16_t sample = WaveformSampleTD(element).TypeCode();
        if (sample < kTCInt8 || sample > kTCFloat64) return false;
    }
    return IsRTFIFOType(type) && Shared::IsDataTypeSupported(type);
}

// The type code is the index: code 3 gives 768 and code 9 gives 770, while 11 and above give 0
// after a warning. Subscribe takes 0 to mean that there is no waveform.
uint32_t GetWaveformYArrayFlexType(const TDImpPtr& sample) {
    static constexpr uint16_t kFlexTypes[] = {0, 256, 512, 768, 1024, 257, 513, 769, 1025, 770, 1026};
    const uint16_t code = sample.TypeCode();
    if (code < std::size(kFlexTypes)) return kFlexTypes[code];
    DbgMsg(kDWarn) << "Unexpected type in GetWaveformYArrayFlexType().  isValidDatatype() should have filtered this "
                      "out.  Type code: "
                   << code;
    return 0;
}

namespace {

// ---- A single value in this process

struct RTGlobalConfig {
    uint8_t hasTime;
    // Keeps bufferLength at offset 8.
    uint8_t reserved[7];
    uint32_t bufferLength, arrayLength, points;
};
// The record is read by casting a stored configuration, so its layout is fixed: 1 + 7 + 3 * 4
// bytes. A change of the fields would shift what is read.
static_assert(sizeof(RTGlobalConfig) == 20);

// One exists for each variable, and its nodes share it. The lock is held while the FIFO is created
// or deleted and counted; reads and writes go to the helper without it.
struct SinglePointData {
    std::mutex lock;  // guards uses; the value exists while there are any
    uint32_t uses = 0;
    std::unique_ptr<RT::RTFIFOHelper> helper;
};
// Belongs to one node. counts tells whether the node is included in uses, which decides if it may
// work and if Unreserve has to count it down.
struct SinglePointNode {
    RT::SpareValue spare;
    MgErr error = kErrNone;  // error of the reservation: all reads and writes answer it
    bool counts = false;
};

SinglePointData* DataOf(const VariableNode* node) {
    return static_cast<SinglePointData*>(node->info->data);
}

class RTGlobalNonBufferedRunTimeInterface final : public IVariableRunTimeProcs {
public:
    RTGlobalNonBufferedRunTimeInterface() : IVariableRunTimeProcs(kRTGlobalInterface, sizeof(RTGlobalConfig)) {}

    MgErr InitConfigVolatileData(const TDImpPtr& type, uint64_t, const std::string&, const void* config,
                                 void** data) override {
        const auto& settings = *static_cast<const RTGlobalConfig*>(config);
        *data = nullptr;
        // This interface holds one value. Longer buffers belong to the buffered interface below,
        // whose nodes are set up by SetUpRTGlobalNode.
        if (settings.bufferLength != 1) {
            DbgMsg(kDWarn)
                << "Should have used the custom-gencode version in this case.  This should not have been reached";
            return kErrGeneric;
        }
        return TryMgErr([&] {
            auto made = std::make_unique<SinglePointData>();
            const MgErr err =
                RT::MakeRTFIFOHelper(type, settings.arrayLength, settings.points, settings.hasTime != 0, &made->helper);
            // The record is handed over only with a finished helper; otherwise it is freed here
            // and *data stays null.
            if (!err) *data = made.release();
            return err;
        });
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        delete static_cast<SinglePointData*>(data);
        return kErrNone;
    }

    MgErr Reserve(const TDImpPtr&, DSHeader*, VariableNode* node) override {
        auto* const own = new (std::nothrow) SinglePointNode;
        // The record stays in the node even if a later step fails, so that reads and writes can
        // answer the kept error. Unreserve must therefore also follow a failed Reserve, or the
        // record is lost.
        node->instance = own;
        if (!own) return kErrNoMemory;
        SinglePointData* const data = DataOf(node);
        // Only reading nodes need a spare element. It is allocated before the node is counted, so
        // a failure here leaves uses unchanged.
        if (!node->Writes()) own->error = data->helper->AllocElement(&own->spare);
        if (own->error) return own->error;
        const std::lock_guard lock(data->lock);
        // The first node creates the FIFO. If that works, uses goes from 0 to 1, and a second node
        // just makes it 2. If it fails, counts is false and uses stays 0, so the next node tries
        // again.
        if (!data->uses) own->error = data->helper->CreateFIFO();
        own->counts = !own->error;
        data->uses += own->counts;
        return own->error;
    }
    MgErr Unreserve(const TDImpPtr&, DSHeader*, VariableNode* node) override {
        // Takes the record out of the node first, so a second call finds null and ends. The record
        // is freed on every way out.
        const std::unique_ptr<SinglePointNode> own(
            static_cast<SinglePointNode*>(std::exchange(node->instance, nullptr)));
        if (!own) return kErrNone;
        SinglePointData* const data = DataOf(node);
        data->helper->FreeElement(&own->spare);
        // A node whose reservation failed was never counted; counting it down would delete the
        // FIFO under other nodes.
        if (!own->counts) return kErrNone;
        const std::lock_guard lock(data->lock);
        // The count and the deletion share the lock, so no node can be reserved between the two
        // and find the FIFO gone.
        if (!--data->uses) data->helper->DeleteFIFO();
        return kErrNone;
    }
    bool NodeQuery() const override { return true; }

    MgErr Read(const TDImpPtr&, DSHeader*, VariableNode* node, void* value, ATime128* time, uint32_t* failed,
               uint64_t) override {
        auto* const own = static_cast<SinglePointNode*>(node->instance);
        // The address of the spare is formed only when With runs this function, which it does only
        // for a node that has a record.
        return With(own, failed, [&] { return DataOf(node)->helper->Read(value, time, &own->spare); });
    }
    MgErr Write(const TDImpPtr&, DSHeader*, VariableNode* node, const void* value, uint32_t* failed,
                uint64_t) override {
        auto* const own = static_cast<SinglePointNode*>(node->instance);
        return With(own, failed, [&] { return DataOf(node)->helper->Write(value); });
    }
    bool GetErrorText(const VariableNode* node, MgErr error, std::string* text) override {
        *text = *node->info->url;
        // Without an error the URL is still written, but the answer says that there is no text.
        return error != kErrNone;
    }
    bool FirstProcedureQuery() const override { return true; }
    MagicCookie GetNewDataNotificationOccurrence(const VariableNode*) override {
        DbgMsg(kDWarn)
            << "RTGlobalNonBufferedRunTimeInterface: GetNewDataNotificationOccurrence:  This should never be "
               "called.";
        return 0;
    }

private:
    // Runs the work only for a node that was counted. Without a record the answer is kErrGeneric,
    // and after a failed reservation it is the kept error. kErrNoValueYet is answered too, but
    // with *failed 0, so it serves as a warning.
    template <class Work>
    static MgErr With(const SinglePointNode* own, uint32_t* failed, Work work) {
        const MgErr err = !own ? kErrGeneric : own->counts ? work() : own->error;
        *failed = err && err != kErrNoValueYet;
        return err;
    }
};

// ---- A FIFO within this process

struct BufferedData {
    std::mutex lock;  // guards the next two
    uint32_t uses = 0;
    uint32_t refnum = 0;  // 0: there is no FIFO
};

// Has no procedures for reading and writing: it provides the shared data, and SetUpRTGlobalNode
// gives nodes the FIFO's number.
class RTGlobalBufferedRunTimeInterface final : public IVariableRunTimeCustomGencode {
public:
    RTGlobalBufferedRunTimeInterface()
        : IVariableRunTimeCustomGencode(kRTGlobalBufferedInterface, sizeof(RTGlobalConfig)) {}
    MgErr InitConfigVolatileData(const TDImpPtr&, uint64_t, const std::string&, const void*, void** data) override {
        *data = new (std::nothrow) BufferedData;
        return *data ? kErrNone : kErrNoMemory;
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        delete static_cast<BufferedData*>(data);
        return kErrNone;
    }
    bool NodeQuery() const override { return true; }
};

// Makes a FIFO for values of this type.
MgErr CreateFIFO(const TDImpPtr& type, uint32_t depth, uint32_t length, uint32_t points, uint8_t mode,
                 uint32_t* refnum) {
    RTFIFOElementSizes sizes;
    // The sizes are passed on as signed 32-bit numbers. A depth of 0x80000000 would become
    // negative, so larger values than INT32_MAX are refused before the casts.
    if (!GetRTFIFOElementSizes(type, &sizes) || depth > INT32_MAX || length > INT32_MAX || points > INT32_MAX)
        return kErrGeneric;
    if (const MgErr err = RTFIFOSysInit()) return err;
    // An arrayOffset of 0 marks a type that isn't an array; its length is 1 whatever the
    // configuration says.
    return RTFIFOCreateCore(type, static_cast<int32_t>(depth), sizes.arrayOffset ? static_cast<int32_t>(length) : 1,
                            static_cast<int32_t>(points), nullptr, type.TypeCode(),
                            static_cast<int32_t>(sizes.elementBytes), static_cast<int32_t>(sizes.sampleBytes),
                            sizes.arrayOffset, true, mode != 0, nullptr, refnum, nullptr, false);
}

// Makes room for all elements that a reading node can get, so that reading takes no memory.
MgErr PrepareArray(const TDImpPtr& type, uint32_t length, const VariableNode* node, UHandle* array) {
    // Writing nodes, types that aren't arrays and callers without an array need no room, and for
    // them this succeeds without doing anything.
    return array && !node->Writes() && type.IsArrayBase() ? SetArraySizeFromTDPtr(type, array, length)
                                                          : MgErr{kErrNone};
}

// ---- A FIFO between this process and the network

struct Subscription {
    // The subscribe call gets the address of this field, so the record is on the heap and stays in
    // place until the node has unsubscribed.
    void* handle = nullptr;
};

// Keeps the same data for each variable as the plain network interface. Connecting is left to
// SetUpRTSharedNode, because it needs a FIFO for each node.
class RTSharedRunTimeInterface final : public IVariableRunTimeCustomGencode {
public:
    RTSharedRunTimeInterface() : IVariableRunTimeCustomGencode(kRTNetworkInterface, kRTNetworkConfigBytes) {}
    MgErr InitConfigVolatileData(const TDImpPtr&, uint64_t context, const std::string& url, const void* config,
                                 void** data) override {
        // The cast requires that the stored record begins with its NetworkConfig part.
        return NewNetworkData(context, url, *static_cast<const NetworkConfig*>(config), data);
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        DisposeNetworkData(data);
        return kErrNone;
    }
    bool NodeQuery() const override { return true; }
};

// Makes the value that a variable has until somebody writes one. For a writing node an array has its full length.
MgErr MakeDefaultValue(const TDImpPtr& type, uint32_t length, bool writes, std::unique_ptr<QxVariant>* value) {
    value->reset(new QxVariant);
    // Setting the type without contents gives the empty value, which is enough for reading nodes
    // and for types that aren't arrays.
    if (const MgErr err = (*value)->SetContents(static_cast<const void*>(nullptr), type)) return err;
    if (!writes || !type.IsArrayBase()) return kErrNone;
    auto* const array = static_cast<UHandle*>((*value)->Data());
    const MgErr err = SetArraySizeFromTDPtr(type, array, length);
    // Resizing makes the room, and the count at the start of the array is set separately. With
    // length 100 there is room for 100 elements, and only this line makes the array count as
    // having 100.
    if (!err && *array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(length);
    return err;
}

// Bundles the arguments for Subscribe, which receives just one pointer. It refers to local
// variables of SetUpRTSharedNode, so it is valid only during that call.
struct SubscribeCall {
    const TDImpPtr& type;
    const RTNetworkConfig& config;
    const std::string& url;
    const VariableNode* node;
    uint32_t* failed;
    uint8_t mode;
    uint32_t passThrough;
    void** handle;
};

// Runs inside WithRTFIFOInstance, which supplies the FIFO for the number. The caller deletes the
// FIFO if this answers an error.
MgErr Subscribe(FIFOInstance fifo, void* argument) {
    const SubscribeCall& call = *static_cast<SubscribeCall*>(argument);
    const TaggerFunctions* const tagger = LoadedTagger();
    if (!tagger) return kErrNotInTagger;
    std::unique_ptr<QxVariant> value;
    const bool isArray = call.type.IsArrayBase();
    if (const MgErr err = MakeDefaultValue(call.type, call.config.arrayLength, call.node->Writes(), &value)) return err;
    const TDImpPtr& element = isArray ? GetEltTDRFromContainer(call.type) : call.type;
    // A sampleType of 0 also zeroes the length and points that are passed on. With arrayLength 5,
    // points 1000 and samples of code 10, an array of waveforms gives 5, 1000 and 1026, a single
    // waveform 0, 1000 and 1026, and an array of numbers three zeros.
    const uint32_t sampleType = element.IsAnalogWaveform() ? GetWaveformYArrayFlexType(WaveformSampleTD(element)) : 0;
    ReadCVESPRILProc* read;
    WriteCVESPRILProc* write;
    // The tagger's library gets these two functions, and Occur, as pointers to work on the FIFO.
    RTFIFOGetLibraryReadWrite(&read, &write);
    const MgErr err = tagger->netvar_subscribe3(
        call.url.c_str(), fifo, value.get(), sampleType && isArray ? call.config.arrayLength : 0,
        sampleType ? call.config.points : 0, sampleType, !call.node->Writes(), !call.config.flag, call.mode,
        call.config.network.elementCount, call.config.network.bufferSize, call.failed, call.passThrough, read, write,
        Occur, call.handle);
    if (!err) value.release();  // the library owns it now
    return err;
}

}  // namespace

IVariableRunTimeBase* NewRTGlobalNonBufferedRunTimeInterface() {
    return new RTGlobalNonBufferedRunTimeInterface;
}
IVariableRunTimeBase* NewRTGlobalBufferedRunTimeInterface() {
    return new RTGlobalBufferedRunTimeInterface;
}
IVariableRunTimeBase* NewRTSharedRunTimeInterface() {
    return new RTSharedRunTimeInterface;
}

// Checks a node's interface: programs call the routines that the compiler recorded with any node.
static bool IsNodeOf(const VariableNode* node, const pemso::Guid& guid) {
    // A match of the identifier is what permits the callers to cast the node's config, data and
    // instance to the types of that interface.
    const IVariableRunTimeBase* const runTime = RunTimeOf(node);
    return runTime && runTime->GetGuid() == guid;
}

// Gives the node the number of the variable's shared FIFO and counts the node. On each failing way
// out *refnum is 0, the node isn't counted and its instance stays null, so no release is needed.
MgErr SetUpRTGlobalNode(DSHeader* dataSpace, uint32_t typeIndex, VariableNode* node, UHandle* array, uint32_t* refnum,
                        MgErr* error, uint8_t mode) {
    *refnum = 0;
    *error = kErrGeneric;
    // A node with an instance is already counted; setting it up again would raise uses twice for
    // one release.
    if (!IsNodeOf(node, kRTGlobalBufferedInterface) || node->instance) return *error;
    const TDImpPtr& type = TypeOfNode(dataSpace, typeIndex);
    const auto& config = *static_cast<const RTGlobalConfig*>(node->info->config);
    auto* const data = static_cast<BufferedData*>(node->info->data);
    *error = PrepareArray(type, config.arrayLength, node, array);
    if (*error) return *error;
    const std::lock_guard lock(data->lock);
    // Only the first node makes the FIFO, so its mode applies, and later nodes get the same number
    // whatever their mode is. The lock keeps two first nodes from creating one each.
    if (!data->refnum)
        *error = CreateFIFO(type, config.bufferLength, config.arrayLength, config.points, mode, &data->refnum);
    if (*error) return *error;
    data->uses++;
    node->instance = data;  // shows that this node is counted
    *refnum = data->refnum;
    return kErrNone;
}

void ReleaseRTGlobalNode(VariableNode* node, uint32_t) {
    // A node whose setup failed has no instance and is ignored, so the count drops only for
    // counted nodes. The number passed in isn't used, because the shared record has it.
    if (!IsNodeOf(node, kRTGlobalBufferedInterface) || !node->instance) return;
    auto* const data = static_cast<BufferedData*>(std::exchange(node->instance, nullptr));
    const std::lock_guard lock(data->lock);
    if (--data->uses) return;
    // Cleared while the lock is held, so the next setup sees 0 and creates a new FIFO instead of
    // using the deleted one.
    const uint32_t last = std::exchange(data->refnum, 0);
    RTFIFODelete(&last, 1, 0);
}

// Makes a FIFO for this node alone and subscribes it. The caller keeps *refnum and has to pass it
// to ReleaseRTSharedNode, since the node doesn't store it.
MgErr SetUpRTSharedNode(DSHeader* dataSpace, uint32_t typeIndex, VariableNode* node, UHandle* array, uint32_t* refnum,
                        uint32_t* failed, MgErr* error, uint8_t mode, uint32_t passThrough) {
    *refnum = 0;
    *failed = 1;
    *error = kErrGeneric;
    if (!IsNodeOf(node, kRTNetworkInterface) || node->instance) return *error;
    *error = TryMgErr([&]() -> MgErr {
        const TDImpPtr& own = TypeOfNode(dataSpace, typeIndex);
        // The FIFO carries strings as arrays of bytes, so the room, the FIFO and the subscription
        // all use the array type.
        const TDImpPtr& type = own.IsStringOrSubString() ? GetUInt8ArrayTDR() : own;
        const auto& config = *static_cast<const RTNetworkConfig*>(node->info->config);
        // Allocated before the FIFO, so a lack of memory at this point leaves no FIFO behind.
        auto subscription = std::make_unique<Subscription>();
        const TaggerFunctions* tagger;
        // Loads the tagger if needed; Subscribe only looks for one that is already loaded.
        if (const MgErr err = GetTagger(&tagger)) return err;
        if (const MgErr err = PrepareArray(type, config.arrayLength, node, array)) return err;
        if (const MgErr err = CreateFIFO(type, config.bufferLength, config.arrayLength, config.points, mode, refnum))
            return err;
        *failed = 0;
        // *failed is 0 from here on, so the tagger can report a failure through it separately from
        // its code.
        SubscribeCall call{type,
                           config,
                           static_cast<const NetworkData*>(node->info->data)->url,
                           node,
                           failed,
                           mode,
                           passThrough,
                           &subscription->handle};
        const MgErr err = WithRTFIFOInstance(*refnum, Subscribe, &call);
        // On an error the FIFO is removed at once and its number cleared, because without an
        // instance the release would skip this node.
        if (err) {
            RTFIFODelete(refnum, 1, 0);
            *refnum = 0;
        } else {
            node->instance = subscription.release();
        }
        return err;
    });
    // An error code implies *failed 1. With code 0 the tagger's own value stays, and a node that
    // failed this way still has its instance and must be released.
    if (*error) *failed = 1;
    return *error;
}

MgErr ReleaseRTSharedNode(VariableNode* node, uint32_t refnum) {
    if (!IsNodeOf(node, kRTNetworkInterface) || !node->instance) return kErrNone;
    // The node is marked as released first, but the record lives until the end of the function
    // because its handle is needed to unsubscribe.
    const std::unique_ptr<Subscription> subscription(
        static_cast<Subscription*>(std::exchange(node->instance, nullptr)));
    const TaggerFunctions* const tagger = LoadedTagger();
    const MgErr err = tagger ? tagger->netvar_unsubscribe(subscription->handle) : kErrNotInTagger;
    // Comes after unsubscribing, since until then the tagger's library works with this FIFO. It is
    // deleted even if unsubscribing failed, and that error is still answered.
    RTFIFODelete(&refnum, 1, 0);
    return err;
}

MgErr GetRTNodeErrorText(const VariableNode* node, LStrHandle* text) {
    IVariableRunTimeBase* const runTime = RunTimeOf(node);
    if (!runTime) return kErrGeneric;
    const bool isNetwork = runTime->GetGuid() == kRTNetworkInterface;
    // info->data is a NetworkData only for the network interface, which gives the URL used for
    // subscribing. Other nodes pass the stored URL, so their text gets the same URL in both
    // places.
    const std::string& url = isNetwork ? static_cast<const NetworkData*>(node->info->data)->url : *node->info->url;
    const MgErr err = FormatNodeErrorText(node, url, text);
    if (err) DbgMsg(kDWarn) << "Encountered error " << err << "while trying to generate error string.";
    return err;
}

}  // namespace zd::variable
