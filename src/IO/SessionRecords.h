// The data of an instrument's refnum object while it has a session. The mutex of the object's list guards it.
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

    std::string name;  // the resource's name
    uint32_t session = 0;
    bool isRemote = false;         // a server gives access to the instrument
    bool isEvent = false;          // the refnum was made for an event, and goes with it
    int32_t gpibBoard = -1;        // the board to which the instrument is connected
    UnitAccessRecord* unitAccess;  // the refnum's own; null until somebody asks for it
    std::vector<uint32_t> enabledEvents;
    const std::shared_ptr<VisaTransfers> transfers;

    // The state of a window into the instrument's memory.
    bool isMapped = false;
    bool isDirect = false;    // programs may read and write the memory directly,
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
        std::shared_ptr<const IVIDriver> driver;  // null until it has been needed
    // One through the driver of the class, one through the instrument's own driver.
    } entries[2];
};

// The number of the refnum's VISA session, readable without the mutex; 0: none.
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
