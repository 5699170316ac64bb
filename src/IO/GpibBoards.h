// GPIB boards, and the devices that are reached through them. Settings go to the driver when they differ from the last
// ones. An address has the primary one in its low byte, and 0x60 and the secondary one, if any, in its high byte.
#pragma once
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "IO/GpibLibrary.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Instruments.h"

constexpr uint16_t kGpibBoardItself = 0xFFFF;  // as an address
constexpr int32_t kGpibBoards = 1000;
constexpr int32_t kGpibDefaultTimeout = -1, kGpibUnchanged = -1;

struct GpibSettings {
    int32_t timeoutMs = kGpibDefaultTimeout;
    int32_t eot = kGpibUnchanged;  // whether the last byte is marked
    int32_t eos = kGpibUnchanged;  // how a byte ends a transfer
};

struct GpibTransfer {  // that a node waits for
    const GPIBNodeRecord* node = nullptr;
    int32_t descriptor = -1;
    AutoDSHandle<LStrHandle> data{};  // what the driver reads or writes
};

class GPIBBoardRecord {
public:
    explicit GPIBBoardRecord(int32_t number);
    ~GPIBBoardRecord();
    GPIBBoardRecord(const GPIBBoardRecord&) = delete;
    GPIBBoardRecord& operator=(const GPIBBoardRecord&) = delete;

    // Open the descriptor when need be; -1 when that fails.
    int32_t BoardDescriptor(uint16_t address, const GpibSettings& settings, bool takesCharge);
    int32_t DeviceDescriptor(uint16_t address, const GpibSettings& settings);
    bool HasDefaultTimeout();  // and is open
    void CloseDevice(uint16_t address);
    void Close(bool withBoard);
    void ForgetDescriptor();  // the board was taken off line
    void ClearInterface();    // and takes the remote-enable line, when that is wanted

    const int32_t number;
    UnitAccessRecord* const unit;
    // Plain settings: programs that share a board take its unit.
    bool isInitialised = false;  // the bus was cleared, or somebody else is in charge
    bool enablesRemote = true, readdresses = true;
    bool hasAsyncCalls = true;

    void AddTransfer(GpibTransfer transfer);
    bool TakeTransfer(const GPIBNodeRecord* node, GpibTransfer* out);

private:
    struct Device {
        int32_t descriptor = -1;
        uint16_t address = kGpibBoardItself;
        int32_t eos = 0, eot = 0, timeout = 0;
        uint32_t lastUse = 0;
        bool readdresses = false;
    };
    int32_t OpenLocked(uint16_t address, const GpibSettings& settings, bool takesCharge);
    void ApplyLocked(Device& device, const GpibSettings& settings);

    std::mutex m_mutex;  // guards what follows
    Device m_board;      // its own descriptor
    std::vector<Device> m_devices;
    uint32_t m_clock = 0;
    std::list<GpibTransfer> m_transfers;
};

std::shared_ptr<GPIBBoardRecord> GPIBGetBoardRecord(int32_t board);  // null for a number that no board can have
int32_t GpibTimeoutMs(int32_t timeoutMs);                            // in place of the default
void CloseGpibBoards();                                              // at the end
