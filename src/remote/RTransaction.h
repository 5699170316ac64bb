// Methods that belong together, for one object and its mirrors.
//
// Flat form, big-endian: 0 kind | 4 whether the user interface waits | 8 the server's reference | 12 i32 count of the
// methods | 16 the methods: id, flags, and arguments, whose size only the method knows
#pragma once
#include <vector>

#include "remote/RMethod.h"

// These numbers are sent to other machines: never change them.
enum RTransactionKind : uint32_t {
    kGenericTxID,
    kExecDebugEventRTxID,
    kChgDSNodeDBGFlagsFlagsRTxID,
    kVIUpdateSStepMaskRTxID,
    kSetVIPausedRTxID,
    kSetVIUnPausedRTxID,
    kSetVIOnRTxID,
    kCallReturnedRTxID,
    kSetVIExecStateRTxID,
    kSetVIReservedRTxID,
    kLocalGoRightsRTxID,
    kUpdateDCOValueRtxID,
    kGoRTxID,
    kSetDSFPHeapStatusRTxID,
    kClearVIReservedRTxID,
    kLastTxID
};

class RTransaction {
public:
    uint64_t domain = 0;     // the domain in which serverRef is valid; it isn't sent
    uint32_t serverRef = 0;  // number of the object that the others mirror; 0: there is none
    uint32_t kind = kGenericTxID;
    bool locksUI = false;
    std::vector<std::shared_ptr<const RMethod>> methods;

    // Prepares an empty transaction for another use. Answers kErrBadArg, and changes nothing, if it has methods. Also
    // answers kErrBadArg if domain or server differ from its own and aren't 0; it keeps its own.
    MgErr Reset(uint64_t itsDomain, uint32_t itsServer, uint32_t itsKind, bool itsLock);
    bool Equals(const RTransaction& other) const;  // ignores kind and lock
    void Dump(const char* prefix) const;

    size_t FlatSize(const RReceiver& receiver) const;
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const;
    // Reads a whole transaction. Null, after a report, for damaged bytes and for unknown methods.
    static std::unique_ptr<RTransaction> UnFlatten(uint64_t domain, const uint8_t* bytes, size_t size,
                                                   size_t* consumed = nullptr);
    // Sends the transaction to all observers of its object, except the sender. Answers kErrBadArg, and does nothing, if
    // there is no such object, or if it doesn't have these methods.
    MgErr Deliver(uint32_t sender = 0) const;
};
