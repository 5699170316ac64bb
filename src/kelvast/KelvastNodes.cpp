// The nodes of diagrams that read and write values by URL.
#include "execsupp/TextResults.h"
#include "kelvast/DiagramVelkas.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"

namespace {

// The URL or variable by which a node names its connection; 54 for none.
MgErr NameOf(const void* name, uint32_t kind, std::string* text) {
    if (!name) return kErrBadAddress;
    AutoDSHandle<LStrHandle> copy;
    if (kind == kKelvastURL)
        *text = TextOf(*static_cast<const LStrHandle*>(name));
    else if (const MgErr err = CopyRsrcObjNameToStr(static_cast<RefObject* const*>(name), copy.Var(), ~0u))
        return err;
    else
        *text = TextOf(copy.Get());
    return text->empty() ? kErrBadAddress : MgErr{kErrNone};
}

// The connection of a node: that of its refnum, or one that the node keeps in its block.
struct Target {
    DiagramVelkas::Ref object;
    std::string name;

    MgErr Find(const void* source, uint32_t kind, KelvastNodeBlock* block) {
        if (kind < kKelvastURL || kind > kKelvastRefnum) return kErrBadArg;
        if (kind == kKelvastRefnum) {
            block->refnum = source ? *static_cast<const uint32_t*>(source) : 0;
            object = DiagramVelkas::Find(block->refnum);
            return object ? kErrNone : MgErr{kErrBadArg};
        }
        if (const MgErr err = NameOf(source, kind, &name)) return err;
        object = DiagramVelkas::Find(block->refnum);
        if (object && !object->IsBeingReleased()) return kErrNone;
        object = DiagramVelkas::New();
        block->refnum = object ? object->Refnum() : 0;
        return object ? kErrNone : MgErr{kErrNoMemory};
    }
};

void SetTimedOut(KelvastNodeBlock* block, bool timedOut) {
    if (block->timedOut) *block->timedOut = timedOut;
}

// Reading and writing. The block must have the result before another thread sees that the node is done.
template <class Work>
MgErr Run(const void* name, uint32_t kind, int32_t timeoutMs, KelvastNodeBlock* block, DiagramVelkas::Activity activity,
          Work work) {
    if (!block) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        Target target;
        VelkasLock lock;
        SetTimedOut(block, false);
        if (const MgErr err = target.Find(name, kind, block)) return block->result = err;
        DiagramVelkas::Ref& object = target.object;
        const bool reads = activity == DiagramVelkas::kReading;
        if (kind == kKelvastRefnum && !object->LoadError()) {
            if (object->IsBusy()) return block->result = kErrConnectionBusy;
            if (!object->MayBe(reads ? kKelvastMayRead : kKelvastMayWrite))
                return block->result = reads ? kErrNotForReading : kErrNotForWriting;
        }
        if (const MgErr err = object->Start(activity)) return block->result = err;
        block->timeoutMs = timeoutMs;
        const MgErr prepared = object->Prepare(lock, kind, target.name, block);
        if (prepared == kErrInProgress) return block->result = prepared;
        if (prepared && prepared != kErrConnecting) return block->result = object->Finish(prepared);
        return block->result = work(object, lock);
    });
}

}  // namespace

MgErr RTVelkasRefOpen(uint32_t* refnum, const void* name, uint32_t kind, uint32_t mode, int32_t timeoutMs,
                      KelvastNodeBlock* block) {
    static constexpr uint32_t kAccess[] = {3, 69, 7, 11, 15}, kOtherAccess = 7;
    if (!block || (kind != kKelvastURL && kind != kKelvastVariable)) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::string text;
        if (const MgErr err = NameOf(name, kind, &text)) return err;
        if (!timeoutMs) return kErrNetTimeout;
        DiagramVelkas::Ref object;
        VelkasLock lock;
        object = DiagramVelkas::New();
        if (!object) return kErrNoMemory;
        block->refnum = object->Refnum();
        if (refnum) *refnum = block->refnum;
        block->timeoutMs = timeoutMs;
        block->access = mode < std::size(kAccess) ? kAccess[mode] : kOtherAccess;
        return block->result = object->Open(kind == kKelvastURL ? text : URLOfVariable(text), block);
    });
}

MgErr RTVelkasRefRead(const void* name, uint32_t kind, int32_t timeoutMs, uint32_t waitsForUpdate,
                      KelvastNodeBlock* block) {
    if (block) block->waitsForUpdate = waitsForUpdate;
    return Run(name, kind, timeoutMs, block, DiagramVelkas::kReading,
               [block](DiagramVelkas::Ref& object, VelkasLock&) { return object->Read(block); });
}
MgErr RTVelkasRefWrite(const void* name, uint32_t kind, int32_t timeoutMs, KelvastNodeBlock* block) {
    if (block) block->waitsForUpdate = 0;
    return Run(name, kind, timeoutMs, block, DiagramVelkas::kWriting,
               [block](DiagramVelkas::Ref& object, VelkasLock& lock) { return object->Write(lock, block); });
}
MgErr RTVelkasRefClose(uint32_t refnum, int32_t timeoutMs, KelvastNodeBlock* block) {
    if (!block) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        DiagramVelkas::Ref object;
        const VelkasLock lock;
        SetTimedOut(block, false);
        object = DiagramVelkas::Find(refnum);
        if (!object) return block->result = kErrBadArg;
        block->refnum = refnum;
        block->timeoutMs = timeoutMs;
        return block->result = object->Close(block);
    });
}

MgErr KelvastGetProperty(uint32_t refnum, uint32_t property, void* value) {
    if (!value) return kErrNone;
    DiagramVelkas::Ref object;
    const VelkasLock lock;
    object = DiagramVelkas::Find(refnum);
    switch (property) {
        case kKelvastStatus:
            *static_cast<KelvastStatusRecord*>(value) = object ? object->Status() : KelvastStatusRecord{};
            return kErrNone;
        case kKelvastURLText:
            return SetText(static_cast<LStrHandle*>(value), object ? object->URL() : std::string());
        case kKelvastMaxBytes:
        case kKelvastMaxPackets:
            *static_cast<int32_t*>(value) = !object                        ? 0
                                            : property == kKelvastMaxBytes ? object->Buffer().MaxBytes()
                                                                           : object->Buffer().MaxPackets();
            return object ? kErrNone : MgErr{kErrBadArg};
        case kKelvastBytesInUse:
        case kKelvastPacketsInUse:
            *static_cast<double*>(value) = !object                          ? 0
                                           : property == kKelvastBytesInUse ? object->Buffer().ByteUtilisation()
                                                                            : object->Buffer().PacketUtilisation();
            return kErrNone;
        default:
            return kErrBadArg;
    }
}

MgErr KelvastSetProperty(uint32_t refnum, uint32_t property, const int32_t* value) {
    if (!value) return kErrNone;
    if ((property != kKelvastMaxBytes && property != kKelvastMaxPackets) || *value <= 0) return kErrBadArg;
    DiagramVelkas::Ref object;
    VelkasLock lock;
    object = DiagramVelkas::Find(refnum);
    if (!object) return kErrBadArg;
    KelvastBuffer& buffer = object->Buffer();
    const int32_t maxBytes = property == kKelvastMaxBytes ? *value : buffer.MaxBytes();
    const int32_t maxPackets = property == kKelvastMaxPackets ? *value : buffer.MaxPackets();
    buffer.Configure(maxBytes, maxPackets, buffer.Diagnostics());
    lock.Unlock();
    return object->SetBufferLimits(maxBytes, maxPackets);  // older libraries have no such limits
}
