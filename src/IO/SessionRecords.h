// What the refnum object of an instrument holds while it has a session. The mutex of the object's list guards it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "execsupp/RefObjList.h"

class IVIDriver;
struct UnitAccessRecord;
class VisaTransfers;

struct VISASessionRecord final : IRefObjSessionRecord {
    VISASessionRecord();
    ~VISASessionRecord();
    bool HasSession(uint64_t number) const override { return session && session == number; }
    void Release() override { delete this; }

    std::string name;  // of the resource
    uint32_t session = 0;
    bool isRemote = false;         // on a machine that a server gives access to
    bool isEvent = false;          // the refnum was made for an event, and goes with it
    int32_t gpibBoard = -1;        // that it talks through
    UnitAccessRecord* unitAccess;  // of its own; null until somebody asks
    std::vector<uint32_t> enabledEvents;
    const std::shared_ptr<VisaTransfers> transfers;

    // A window into the instrument's memory.
    bool isMapped = false;
    bool isDirect = false;    // the memory can be read and written as it is,
    bool swapsBytes = false;  // but with the bytes in the other order
    void* window = nullptr;
    uint64_t windowSize = 0, windowBase = 0;
    uint16_t windowSpace = 0;
};

struct IVISessionRecord final : IRefObjSessionRecord {
    bool HasSession(uint64_t number) const override {
        return number && (entries[0].session == number || entries[1].session == number);
    }
    void Release() override { delete this; }

    std::string name;
    struct {
        uint32_t session = 0;
        std::shared_ptr<const IVIDriver> driver;  // once it has been needed
    } entries[2];                                 // through the driver of its class, and through its own
};

// The number of its VISA session, for those who take no mutex; 0: none.
inline uint32_t OpenSessionOf(const IORefObject& object) {
    return uint32_t(__atomic_load_n(&object.secondCount, __ATOMIC_ACQUIRE));
}
inline void PublishOpenSession(IORefObject& object, uint32_t session) {
    __atomic_store_n(&object.secondCount, int32_t(session), __ATOMIC_RELEASE);
}
inline VISASessionRecord* VisaRecordOf(const IORefObject& object) {
    return static_cast<VISASessionRecord*>(object.visaSession);
}
inline IVISessionRecord* IVIRecordOf(const IORefObject& object) {
    return static_cast<IVISessionRecord*>(object.iviSession);
}
