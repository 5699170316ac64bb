// GPIB boards, and the devices that are reached through them. Settings go to the driver when they have changed. An
// address has the primary address in its low byte. Its high byte is 0x60 plus the secondary address, or 0 without one.
#pragma once
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "IO/GpibLibrary.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Instruments.h"

constexpr uint16_t kGpibBoardItself = 0xFFFF;  // the address that stands for the board
constexpr int32_t kGpibBoards = 1000;
constexpr int32_t kGpibDefaultTimeout = -1, kGpibUnchanged = -1;

struct GpibSettings {
    int32_t timeoutMs = kGpibDefaultTimeout;
    int32_t eot = kGpibUnchanged;  // whether the last byte is marked as the end
    int32_t eos = kGpibUnchanged;  // how a byte ends a transfer
};

struct GpibTransfer {  // a transfer for which a node waits
    const GPIBNodeRecord* node = nullptr;
    int32_t descriptor = -1;
    AutoDSHandle<LStrHandle> data{};  // the bytes that the driver reads or writes
};

class GPIBBoardRecord {
public:
    explicit GPIBBoardRecord(int32_t number);
    ~GPIBBoardRecord();
    GPIBBoardRecord(const GPIBBoardRecord&) = delete;
    GPIBBoardRecord& operator=(const GPIBBoardRecord&) = delete;

    // These open the descriptor when that is necessary. -1 when they fail.
    int32_t BoardDescriptor(uint16_t address, const GpibSettings& settings, bool takesCharge);
    int32_t DeviceDescriptor(uint16_t address, const GpibSettings& settings);
    bool HasDefaultTimeout();  // false also when the board isn't open
    void CloseDevice(uint16_t address);
    void Close(bool withBoard);
    void ForgetDescriptor();  // call it when the board was taken off line
    void ClearInterface();    // and takes the remote-enable line, if a setting says so

    const int32_t number;
    UnitAccessRecord* const unit;
    // Plain settings. Programs that share a board lock its unit.
    bool isInitialised = false;  // the bus has been cleared, or another controller is in charge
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

    std::mutex m_mutex;  // guards the fields below
    Device m_board;      // the board's own descriptor
    std::vector<Device> m_devices;
    uint32_t m_clock = 0;
    std::list<GpibTransfer> m_transfers;
};

std::shared_ptr<GPIBBoardRecord> GPIBGetBoardRecord(int32_t board);  // null for a number that no board can have
int32_t GpibTimeoutMs(int32_t timeoutMs);                            // a negative time stands for the default
void CloseGpibBoards();                                              // call it when the engine ends
