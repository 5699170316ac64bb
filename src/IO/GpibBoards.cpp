/*
 * Keeps one shared record per board number, opens driver descriptors when they are first needed,
 * and sends an option to the driver when its value differs from the remembered one.
 * GPIBGetBoardRecord makes or finds the record; BoardDescriptor and DeviceDescriptor then open or
 * adjust a descriptor under the board's mutex. Closing a board takes its record out of the table
 * first, so a later call starts with a new one while calls in progress keep the old one through
 * their shared pointer.
 */
#include "IO/GpibBoards.h"

#include <algorithm>
#include <map>

#include "mgcore/ConfigManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"

// Time limits: the driver knows 18 of them by their index.

constexpr int32_t kTimeouts[] = {0,   0,   0,    0,    0,     1,     3,      10,     30,
                                 100, 300, 1000, 3000, 10000, 30000, 100000, 300000, 1000000};
constexpr int32_t kTimeoutCount = 18, kNoIndex = -1;
static int32_t gDefaultTimeout = 13;  // changed by atomic operations

// Rounds up to the next limit in the table: 500 ms gives index 11, which is 1000 ms, and 0 gives
// index 0. Indexes 1 to 4 are never found, since index 0 holds the same value. Above 1000000 ms
// the answer is kNoIndex, which must not be used to index the table.
static int32_t TimeoutIndex(int32_t timeoutMs) {
    if (timeoutMs == kGpibDefaultTimeout) return __atomic_load_n(&gDefaultTimeout, __ATOMIC_RELAXED);
    const auto found = std::find_if(std::begin(kTimeouts), std::end(kTimeouts),
                                    [timeoutMs](int32_t each) { return each >= timeoutMs; });
    return found == std::end(kTimeouts) ? kNoIndex : int32_t(found - kTimeouts);
}
int32_t GpibTimeoutMs(int32_t timeoutMs) {
    return timeoutMs == kGpibDefaultTimeout ? kTimeouts[TimeoutIndex(timeoutMs)] : timeoutMs;
}
int32_t SetGPIBTimeout(int32_t timeoutMs) {
    const int32_t before = GpibTimeoutMs(kGpibDefaultTimeout);
    const int32_t index = TimeoutIndex(timeoutMs);
    // 2000 ms is stored as index 12, which is 3000 ms, and a time beyond the table as the last
    // index, 17. kGpibDefaultTimeout stores the present index again.
    __atomic_store_n(&gDefaultTimeout, index == kNoIndex ? kTimeoutCount - 1 : index, __ATOMIC_RELAXED);
    return before;
}

// The table.

static std::mutex gMutex;  // guards the table; lock it before the mutex of a board
// Call it with gMutex held. The map is allocated once and not deleted, so it outlasts the static
// destructors at exit.
static std::map<int32_t, std::shared_ptr<GPIBBoardRecord>>& Boards() {
    static auto* const boards = new std::map<int32_t, std::shared_ptr<GPIBBoardRecord>>;
    return *boards;
}

// Null also when no unit could be made. The result is set as the last step, so a failure inside
// TryMgErr leaves it null, and an entry without a unit is replaced at the next call.
std::shared_ptr<GPIBBoardRecord> GPIBGetBoardRecord(int32_t board) {
    if (board < 0 || board >= kGpibBoards) return nullptr;
    std::shared_ptr<GPIBBoardRecord> record;
    TryMgErr([&] {
        const std::lock_guard hold(gMutex);
        std::shared_ptr<GPIBBoardRecord>& place = Boards()[board];
        if (!place || !place->unit) place = std::make_shared<GPIBBoardRecord>(board);
        if (place->unit) record = place;
    });
    return record;
}

static std::shared_ptr<GPIBBoardRecord> TakeBoard(int32_t board) {
    const std::lock_guard hold(gMutex);
    const auto found = Boards().find(board);
    if (found == Boards().end()) return nullptr;
    const std::shared_ptr<GPIBBoardRecord> record = found->second;
    Boards().erase(found);
    return record;
}
void CloseGpibBoards() {
    std::map<int32_t, std::shared_ptr<GPIBBoardRecord>> boards;
    {
        // The table is emptied under the lock but the boards are closed after it, because Close
        // waits for the mutex of a board and calls the driver.
        const std::lock_guard hold(gMutex);
        boards.swap(Boards());
    }
    const bool withBoard = GetSetting("GPIBCloseBoard");
    for (const auto& [number, record] : boards) record->Close(withBoard);
}

MgErr GPIBCloseDevOrUnit(int32_t board, uint16_t address) {
    const std::shared_ptr<GPIBBoardRecord> record = GPIBGetBoardRecord(board);
    if (!record) return kErrNoGpibBoard;
    // TakeBoard answers null when another thread has taken the board meanwhile; then nothing is
    // left to close.
    if (address != kGpibBoardItself)
        record->CloseDevice(address);
    else if (const std::shared_ptr<GPIBBoardRecord> taken = TakeBoard(board))
        taken->Close(GetSetting("GPIBCloseBoard"));
    return kErrNone;
}

int32_t GPIBUnitAccess(int32_t board, QE* element, int32_t function) {
    const std::shared_ptr<GPIBBoardRecord> record = GPIBGetBoardRecord(board);
    return record ? UnitAccess(record->unit, element, function) : -1;
}

// A board.

GPIBBoardRecord::GPIBBoardRecord(int32_t theNumber) : number(theNumber), unit(NewUnitAccessRecord()) {}
GPIBBoardRecord::~GPIBBoardRecord() {
    if (unit) DisposeUnitAccessRecord(unit);
}

void GPIBBoardRecord::ClearInterface() {
    // With takesCharge false, opening the board doesn't clear the bus, so ibsic goes out once.
    // BoardDescriptor locks m_mutex, so don't call this with the mutex held.
    const int32_t descriptor = BoardDescriptor(kGpibBoardItself, {}, false);
    GpibCall(&GpibFunctions::ibsic, descriptor);
    isInitialised = true;
    if (enablesRemote) GpibConfigure(descriptor, kOptionRemoteEnable, 1);
}

// Learns the value of an option by setting it, and sets it back unless the caller wants another value.
static int32_t Learn(int32_t descriptor, GpibOption option, int32_t value) {
    GpibConfigure(descriptor, option, value);
    // The error field now has the old value. If the EOT option of a board is 0, Learn with 1 sets
    // 1, reads 0, sets 0 again and returns 0.
    const int32_t before = GpibLast().error;
    if (before == value) return value;
    GpibConfigure(descriptor, option, before);
    return before;
}

static int32_t SecondaryOf(uint16_t address) {
    // The 0x60 is kept: address 0x6205 gives 0x62, and 0x0005 gives 0.
    return (address >> 8) & 0x7F;
}

int32_t GPIBBoardRecord::OpenLocked(uint16_t address, const GpibSettings& settings, bool takesCharge) {
    const int32_t descriptor = GpibCall(&GpibFunctions::ibfindA, ("gpib" + std::to_string(number)).c_str());
    m_board = {};
    // A missing ibfindA answers 0x8000, which isn't negative, so the status has to be tested too.
    // m_board then has descriptor -1, and the next call tries again.
    if (descriptor < 0 || GpibLast().status == kGpibError) return -1;

    int32_t isController = 0;
    GpibCall(&GpibFunctions::ibask, descriptor, int32_t{kOptionSystemController}, &isController);
    // A board that isn't system controller counts as initialised unless the caller wants charge. A
    // system controller that is in charge already needs no clearing. One that isn't in charge
    // clears the bus if asked to; otherwise isInitialised stays as it is, and later functions
    // clear the bus when they find it false.
    if (!isController) {
        if (!takesCharge) isInitialised = true;
    } else if (GpibLast().status & kGpibInCharge) {
        isInitialised = true;
    } else if (takesCharge) {
        GpibCall(&GpibFunctions::ibsic, descriptor);
        isInitialised = true;
        if (enablesRemote) GpibConfigure(descriptor, kOptionRemoteEnable, 1);
    }

    const int32_t wanted = std::max(TimeoutIndex(settings.timeoutMs), 0);
    int32_t timeout = 0;
    GpibCall(&GpibFunctions::ibask, descriptor, int32_t{kOptionTimeout}, &timeout);
    // When ibask gives no error code, the limit is sent only if it differs. Otherwise a limit is
    // set outright, and for index 0 Learn keeps and remembers the one that the board has.
    if (!GpibLast().error) {
        if (timeout != wanted) GpibConfigure(descriptor, kOptionTimeout, wanted);
        m_board.timeout = wanted;
    } else if (wanted) {
        GpibConfigure(descriptor, kOptionTimeout, wanted);
        m_board.timeout = wanted;
    } else {
        m_board.timeout = Learn(descriptor, kOptionTimeout, 0);
    }

    const auto set = [descriptor](GpibOption option, int32_t value) {
        GpibConfigure(descriptor, option, value);
        return value;
    };
    const bool hasEOS = settings.eos != kGpibUnchanged, hasEOT = settings.eot != kGpibUnchanged;
    m_board.eos = hasEOS ? set(kOptionEOS, settings.eos) : Learn(descriptor, kOptionEOS, 0);
    // An end-of-string setting without an EOT setting turns EOT on. With neither, the board's own
    // value is learnt and kept.
    m_board.eot = hasEOT   ? set(kOptionEOT, settings.eot)
                  : hasEOS ? set(kOptionEOT, 1)
                           : Learn(descriptor, kOptionEOT, 1);
    if (address != kGpibBoardItself) {
        set(kOptionPrimary, address & 0xFF);
        set(kOptionSecondary, SecondaryOf(address));
        m_board.address = address;
    } else {
        const int32_t primary = Learn(descriptor, kOptionPrimary, 0);
        m_board.address = uint16_t(primary | Learn(descriptor, kOptionSecondary, 0) << 8);
    }
    // Opening resets this field, so TradGPIBInit must set its own choice after BoardDescriptor.
    readdresses = true;
    return m_board.descriptor = descriptor;
}

void GPIBBoardRecord::ApplyLocked(Device& device, const GpibSettings& settings) {
    const auto apply = [&device](GpibOption option, int32_t wanted, int32_t* last) {
        // A negative value means that the option stays as it is, for kGpibUnchanged as for
        // kNoIndex. The default time limit isn't negative here, since it has become an index.
        if (wanted < 0 || wanted == *last) return;
        GpibConfigure(device.descriptor, option, wanted);
        *last = wanted;
    };
    // The time limit is longer than any that the driver knows: devices then have none, and a board keeps its own.
    const int32_t timeout = TimeoutIndex(settings.timeoutMs);
    apply(kOptionTimeout, &device == &m_board ? timeout : std::max(timeout, 0), &device.timeout);
    apply(kOptionEOS, settings.eos, &device.eos);
    apply(kOptionEOT, settings.eot, &device.eot);
}

int32_t GPIBBoardRecord::BoardDescriptor(uint16_t address, const GpibSettings& settings, bool takesCharge) {
    const std::lock_guard hold(m_mutex);
    if (m_board.descriptor < 0) return OpenLocked(address, settings, takesCharge);
    ApplyLocked(m_board, settings);
    // The address is the board's own on the bus, and kGpibBoardItself leaves it alone.
    if (address == kGpibBoardItself || address == m_board.address) return m_board.descriptor;
    if (SecondaryOf(address) != SecondaryOf(m_board.address))
        GpibConfigure(m_board.descriptor, kOptionSecondary, SecondaryOf(address));
    if ((address & 0xFF) != (m_board.address & 0xFF)) GpibConfigure(m_board.descriptor, kOptionPrimary, address & 0xFF);
    m_board.address = address;
    return m_board.descriptor;
}
bool GPIBBoardRecord::HasDefaultTimeout() {
    const std::lock_guard hold(m_mutex);
    return m_board.descriptor >= 0 && m_board.timeout == TimeoutIndex(kGpibDefaultTimeout);
}
void GPIBBoardRecord::ForgetDescriptor() {
    const std::lock_guard hold(m_mutex);
    m_board = {};
}

// The driver has a limited number of descriptors: 16 devices keep theirs, and the device that wasn't used for the
// longest time loses its own.
int32_t GPIBBoardRecord::DeviceDescriptor(uint16_t address, const GpibSettings& settings) {
    constexpr size_t kMost = 16;
    const std::lock_guard hold(m_mutex);
    if (m_board.descriptor < 0) OpenLocked(kGpibBoardItself, {}, true);
    const auto with = [this](auto matches) {
        const auto found = std::find_if(m_devices.begin(), m_devices.end(), matches);
        return found == m_devices.end() ? nullptr : &*found;
    };
    Device* device = with([address](const Device& each) { return each.descriptor >= 0 && each.address == address; });
    if (!device) {
        device = with([](const Device& each) { return each.descriptor < 0; });
        if (device || m_devices.size() < kMost) {
            // Filled outside the list, so that a failed ibdev leaves m_devices as it was.
            Device made;
            made.address = address;
            made.timeout = std::max(TimeoutIndex(settings.timeoutMs), 0);
            made.eot = settings.eot == kGpibUnchanged ? 1 : settings.eot;
            made.eos = settings.eos == kGpibUnchanged ? 0 : settings.eos;
            made.descriptor =
                GpibCall(&GpibFunctions::ibdev, number, address & 0xFF, address >> 8, made.timeout, made.eot, made.eos);
            if (made.descriptor < 0 || GpibLast().status == kGpibError) return -1;
            if (!device) device = &m_devices.emplace_back();
            *device = made;
        } else {
            // With 16 open devices, a 17th address takes over the descriptor with the smallest
            // lastUse, which gets the new address instead of being closed.
            device = &*std::min_element(m_devices.begin(), m_devices.end(),
                                        [](const Device& a, const Device& b) { return a.lastUse < b.lastUse; });
            GpibConfigure(device->descriptor, kOptionPrimary, address & 0xFF);
            GpibConfigure(device->descriptor, kOptionSecondary, address >> 8);
            device->address = address;
        }
        // The opposite of what is wanted, so that the comparison below surely sends the option for
        // a new or taken descriptor.
        device->readdresses = !readdresses;
    }
    device->lastUse = m_clock++;
    if (device->readdresses != readdresses) GpibConfigure(device->descriptor, kOptionReaddress, readdresses);
    device->readdresses = readdresses;
    ApplyLocked(*device, settings);
    return device->descriptor;
}

void GPIBBoardRecord::CloseDevice(uint16_t address) {
    const std::lock_guard hold(m_mutex);
    for (Device& device : m_devices) {
        if (device.descriptor < 0 || device.address != address) continue;
        GpibCall(&GpibFunctions::ibonl, device.descriptor, 0);
        // The slot now has descriptor -1, and DeviceDescriptor uses it for the next new device.
        device = {};
        return;
    }
}
void GPIBBoardRecord::Close(bool withBoard) {
    {
        const std::lock_guard hold(m_mutex);
        // Transfers are stopped before their descriptors go off line. They stay in the list, which
        // keeps their memory for as long as the record lives.
        for (const GpibTransfer& transfer : m_transfers) GpibCall(&GpibFunctions::ibstop, transfer.descriptor);
        for (const Device& device : m_devices)
            if (device.descriptor >= 0) GpibCall(&GpibFunctions::ibonl, device.descriptor, 0);
        if (withBoard && m_board.descriptor >= 0) GpibCall(&GpibFunctions::ibonl, m_board.descriptor, 0);
        m_devices.clear();
        m_board = {};
    }
    // Comes after the mutex is released, as a woken program may use this record.
    SetUnitAccessActive(unit, false);  // wakes waiting programs
}

void GPIBBoardRecord::AddTransfer(GpibTransfer transfer) {
    const std::lock_guard hold(m_mutex);
    m_transfers.push_back(std::move(transfer));
}
// The bytes pass to the caller, who must add the transfer again if it is still under way. Without
// a match *out stays untouched.
bool GPIBBoardRecord::TakeTransfer(const GPIBNodeRecord* node, GpibTransfer* out) {
    const std::lock_guard hold(m_mutex);
    const auto found = std::find_if(m_transfers.begin(), m_transfers.end(),
                                    [node](const GpibTransfer& each) { return each.node == node; });
    if (found == m_transfers.end()) return false;
    *out = std::move(*found);
    m_transfers.erase(found);
    return true;
}
