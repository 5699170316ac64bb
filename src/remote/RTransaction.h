// Methods that belong together, for one object and its mirrors.
//
// Flat form, big-endian: 0 kind | 4 whether the user interface waits | 8 the server's reference | 12 i32 count of the
// methods | 16 the methods: id, flags, and arguments, whose size only the method knows
#pragma once
#include <vector>

#include "remote/RMethod.h"

// Stored in what travels: never renumber them.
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
    uint64_t domain = 0;     // in which the reference is valid; it doesn't travel
    uint32_t serverRef = 0;  // of the object that the others mirror; 0 for none
    uint32_t kind = kGenericTxID;
    bool locksUI = false;
    std::vector<std::shared_ptr<const RMethod>> methods;

    // For another use. 1 while it has methods, and nothing changes; 1 also when the first two, unless they are 0, say
    // that it is for somebody else, as it stays.
    MgErr Reset(uint64_t itsDomain, uint32_t itsServer, uint32_t itsKind, bool itsLock);
    bool Equals(const RTransaction& other) const;  // but for kind and lock
    void Dump(const char* prefix) const;

    size_t FlatSize(const RReceiver& receiver) const;
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const;
    // All of it, or null and a report: for damaged bytes, and for a method that nobody knows.
    static std::unique_ptr<RTransaction> UnFlatten(uint64_t domain, const uint8_t* bytes, size_t size,
                                                   size_t* consumed = nullptr);
    // To all who watch the object that is addressed, but for the sender. Nothing happens when there is none, or when it
    // has no such methods: 1.
    MgErr Deliver(uint32_t sender = 0) const;
};
