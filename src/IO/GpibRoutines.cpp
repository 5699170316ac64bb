// The GPIB functions of programs. Asynchronous transfers use memory of their own, which the driver may still write to
// after an abort; the board keeps it until the node that began the transfer has returned.
#include <algorithm>
#include <cstring>
#include <vector>

#include "IO/GpibBoards.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "mgcore/Time.h"

// The build stops if one of these fields moves.
static_assert(offsetof(GPIBNodeRecord, addresses) == 24 && offsetof(GPIBNodeRecord, count) == 48 &&
              offsetof(GPIBNodeRecord, status) == 60 && offsetof(GPIBNodeRecord, board) == 68);

constexpr int32_t kNeedsAddress = 30, kNoSuchCommand = 17, kWaitedTooLong = 6;
// How a node is being called. With kWaits a transfer is made before the call returns; with kBegins
// it may go on in the background. A node that has set callAgain comes back with kAsksAgain, or
// with kEnds when it has to stop. Phases up to kBegins are thus a first call, and later ones
// continue it.
enum Phase : int32_t { kWaits = 0, kBegins = 1, kAsksAgain = 2, kEnds = 3 };

// Writes an int32 count of 16 and then one byte per bit, lowest bit first: status 0x0100 sets
// element 8, and an error sets element 15. A null pointer means that the caller wants no array.
static MgErr GPIBStatusToBoolArray(UHandle* array, uint16_t status) {
    constexpr int32_t kBits = 16;
    if (!array) return kErrNone;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(array, sizeof(int32_t) + kBits)) return err;
    std::memcpy(**array, &kBits, sizeof kBits);
    for (int32_t i = 0; i < kBits; i++) (**array)[sizeof(int32_t) + size_t(i)] = status >> i & 1;
    return kErrNone;
}

// The frame of every call.
namespace {
// Each function makes one of these first, which finds the board and resets callAgain, and leaves
// through one of the Finish methods or CallAgain. The shared pointer keeps the board's record
// alive until the function returns, even if the board is closed meanwhile.
class NodeCall {
public:
    NodeCall(int32_t board, UHandle* status, GPIBNodeRecord* record)
        : board(GPIBGetBoardRecord(board)), m_status(status), m_record(record) {
        record->callAgain = 0;
        // Needs this->, because the parameter of the same name is the board's number, and that is
        // 0 for the first board.
        if (this->board) record->error = 0;
    }
    MgErr Finish(const GpibOutcome& outcome) const {
        m_record->status = outcome.status;
        // Without the error bit the field may have something else in it, such as the old value of
        // an option after ibconfig.
        m_record->error = outcome.status & kGpibError ? outcome.error : 0;
        return GPIBStatusToBoolArray(m_status, outcome.status);
    }
    // Reports the thread's last driver call, so no other one may come between the command and
    // this.
    MgErr Finish() const { return Finish(GpibLast()); }
    // For cases in which the command didn't reach the driver: the status is kGpibError alone.
    MgErr FinishWithout(int32_t error = 0) const { return Finish({kGpibError, error, 0}); }
    // Asks for another call of the node. Status and error aren't written until a later call
    // finishes.
    MgErr CallAgain() const {
        m_record->callAgain = 1;
        return kErrNone;
    }
    void SetDeadline(int32_t timeoutMs) const {
        timeoutMs = GpibTimeoutMs(timeoutMs);
        const uint32_t deadline = MilliSecs() + uint32_t(timeoutMs);
        // A deadline of 0 means that there is none, so a sum that wraps to 0 is stored as 1. At
        // 0xFFFFFC18 ms, a limit of 1000 ms gives just that case.
        m_record->deadline = timeoutMs <= 0 ? 0 : deadline ? int32_t(deadline) : 1;
    }
    bool IsLate() const { return m_record->deadline && MillisecCmp(MilliSecs(), uint32_t(m_record->deadline)) >= 0; }

    const std::shared_ptr<GPIBBoardRecord> board;  // null when no such board can exist

private:
    UHandle* const m_status;
    GPIBNodeRecord* const m_record;
};
}  // namespace

// The board itself is opened with takesCharge true, as DeviceDescriptor also does before it opens
// a device.
static int32_t DescriptorFor(GPIBBoardRecord& board, uint16_t address, const GpibSettings& settings) {
    return address == kGpibBoardItself ? board.BoardDescriptor(address, settings, true)
                                       : board.DeviceDescriptor(address, settings);
}

// Transfers.

static AutoDSHandle<LStrHandle> NewText(int64_t size) {
    AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHandle(offsetof(LStr, str) + size_t(size))));
    // The allocation can fail, so callers test the handle. The size must fit an int32_t;
    // TradGPIBWrite checks that before it calls.
    if (text) (*text)->cnt = int32_t(size);
    return text;
}

// Begins a transfer, or makes it at once when the board can't do so in the background. True when it is under way.
template <class Bytes>
static bool Begin(const NodeCall& call, GPIBNodeRecord* record, int32_t descriptor, AutoDSHandle<LStrHandle>& data,
                  int32_t timeoutMs, int32_t (*GpibFunctions::*async)(int32_t, Bytes, int64_t),
                  int32_t (*GpibFunctions::*waiting)(int32_t, Bytes, int64_t)) {
    LStr* const text = *data;
    GpibTransfer left;  // a transfer that an aborted run has left
    // Transfers are found by their node, so an old one must be out of the list before a new one is
    // added. Its memory is freed when this function returns, after ibstop.
    if (call.board->TakeTransfer(record, &left)) GpibCall(&GpibFunctions::ibstop, left.descriptor);
    GpibCall(async, descriptor, static_cast<void*>(text->str), int64_t{text->cnt});
    // The board can't work in the background. That is remembered, and this transfer is made again
    // with the function that waits.
    if (GpibLast().status & kGpibError && GpibLast().error == kGpibNoCapability) {
        call.board->hasAsyncCalls = false;
        GpibCall(waiting, descriptor, static_cast<void*>(text->str), int64_t{text->cnt});
    }
    // The transfer is over already, and data still belongs to the caller. Only the path that
    // returns true moves it to the board.
    if (GpibLast().status & (kGpibComplete | kGpibError)) return false;
    call.SetDeadline(timeoutMs);
    call.board->AddTransfer({record, descriptor, std::move(data)});
    return true;
}

// False while the transfer goes on. Otherwise it belongs to the caller again.
static bool HasEnded(const NodeCall& call, const GPIBNodeRecord* record, GpibTransfer& transfer, GpibOutcome* outcome) {
    // An error without the end of the transfer: the device has been closed meanwhile, and the driver knows of no
    // transfer.
    const auto hasEnded = [outcome] {
        *outcome = GpibLast();
        // Without the completion bit the count doesn't belong to this transfer.
        if (!(outcome->status & kGpibComplete)) outcome->count = 0;
        return (outcome->status & (kGpibComplete | kGpibError)) != 0;
    };
    // A mask of 0 makes ibwait return at once with the present status.
    GpibCall(&GpibFunctions::ibwait, transfer.descriptor, 0);
    if (hasEnded()) return true;
    const bool isLate = record->phase == kAsksAgain && call.IsLate();
    // A late transfer and one whose node must end are both stopped, and then the status is read
    // again, since ibstop can complete the transfer. The timeout bit is added for the late one, so
    // that the program sees why it ended.
    if (isLate || record->phase == kEnds) {
        GpibCall(&GpibFunctions::ibstop, transfer.descriptor);
        const bool isOver = hasEnded();
        if (isLate) outcome->status |= kGpibTimeout;
        if (isOver) return true;
    }
    // The driver may still use the memory, so the board gets it back. The caller took the transfer
    // out of the list and must not let it be freed here; the next call of the node looks for it
    // again.
    call.board->AddTransfer(std::move(transfer));
    return false;
}

// The first call writes the data with the line ending that the mode selects, either before it
// returns or in the background. Later calls take the transfer back from the board and ask whether
// it has ended.
MgErr TradGPIBWrite(int32_t board, uint16_t address, LStrHandle data, int32_t timeoutMs, int32_t mode, UHandle* status,
                    GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    if (record->phase > kBegins) {
        GpibTransfer transfer;
        // Nothing is found when the board was closed meanwhile: GPIBGetBoardRecord has then made a
        // new record, which knows no transfers.
        if (!call.board->TakeTransfer(record, &transfer)) return call.FinishWithout();
        GpibOutcome outcome;
        return HasEnded(call, record, transfer, &outcome) ? call.Finish(outcome) : call.CallAgain();
    }
    // Modes 0 to 3 and 4 to 6 share the endings and differ in whether the last byte is marked as
    // the end. Mode 1 sends "\r" with the mark, mode 4 the same without it. Other modes add
    // nothing. The table hides the phase of the same name from here on.
    static constexpr const char* kEnds[] = {"", "\r", "\n", "\r\n", "\r", "\n", "\r\n"};
    const char* const end = mode >= 0 && mode < int32_t(std::size(kEnds)) ? kEnds[mode] : "";
    GpibSettings settings;
    settings.timeoutMs = timeoutMs;
    settings.eot = mode < 4;
    const int32_t descriptor = DescriptorFor(*call.board, address, settings);
    if (descriptor < 0) return call.FinishWithout();

    const int32_t given = data ? (*data)->cnt : 0;
    const int64_t count = given + int64_t(std::strlen(end));
    const bool isAsync = record->phase == kBegins && call.board->hasAsyncCalls;
    // Nothing to send, not even an ending: the driver is asked for its status only.
    if (!count) {
        GpibCall(&GpibFunctions::ibwait, descriptor, 0);
    } else if (!isAsync && !*end) {
        // The caller's bytes can be used directly, because the driver is done with them when ibwrt
        // returns. As count isn't 0 and there is no ending, data isn't null.
        GpibCall(&GpibFunctions::ibwrt, descriptor, static_cast<const void*>((*data)->str), count);
    } else {
        // A copy is needed to append the ending, and for the background, where the bytes must
        // outlive this call. A sum above INT32_MAX leaves the handle null, and the call ends with
        // kErrNoMemory.
        AutoDSHandle<LStrHandle> own = count > INT32_MAX ? AutoDSHandle<LStrHandle>() : NewText(count);
        if (!own) return kErrNoMemory;
        if (given) std::memcpy((*own)->str, (*data)->str, size_t(given));
        std::memcpy((*own)->str + given, end, std::strlen(end));
        if (!isAsync)
            GpibCall(&GpibFunctions::ibwrt, descriptor, static_cast<const void*>((*own)->str), count);
        else if (Begin(call, record, descriptor, own, timeoutMs, &GpibFunctions::ibwrta, &GpibFunctions::ibwrt))
            return call.CallAgain();
    }
    return call.Finish();
}

// Hands over as many bytes as the driver has read.
static MgErr DeliverData(LStrHandle* data, const GpibOutcome& outcome) {
    // On entry cnt is the size that was asked for, not what was read.
    const int32_t room = *data ? (**data)->cnt : 0;
    // An error bit without an error number is treated as a call that read nothing.
    const bool isLost = outcome.status & kGpibError && !outcome.error;
    if (isLost || outcome.count <= 0 || !room) return DSDisposeHandleVar(reinterpret_cast<UHandle*>(data));
    if (outcome.count >= room) return kErrNone;
    (**data)->cnt = outcome.count;
    // With room for 100 bytes and 12 read, cnt becomes 12 and the handle shrinks to the header and
    // 12 bytes. A full buffer has returned above and keeps its size.
    return DSSetHandleSize(reinterpret_cast<UHandle>(*data), offsetof(LStr, str) + size_t(outcome.count));
}

MgErr TradGPIBRead(int32_t board, uint16_t address, LStrHandle* data, int32_t timeoutMs, int32_t mode, int32_t count,
                   UHandle* status, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    if (!data) {
        DbgMsg(kDWarn) << "TradGPIBRead: no data handle";
        return kErrBadArg;
    }
    // Both steps run even if the first fails, so that data is left with the right length; the
    // first error is the one returned.
    const auto finish = [&](const GpibOutcome& outcome) {
        const MgErr err = call.Finish(outcome);
        const MgErr delivered = DeliverData(data, outcome);
        return err ? err : delivered;
    };
    if (record->phase > kBegins) {
        GpibTransfer transfer;
        if (!call.board->TakeTransfer(record, &transfer)) return call.FinishWithout();
        GpibOutcome outcome;
        if (!HasEnded(call, record, transfer, &outcome)) return call.CallAgain();
        // The program's old handle is replaced by the buffer that the driver has filled. Release
        // gives up ownership, so transfer doesn't free it.
        DSDisposeHandle(reinterpret_cast<UHandle>(*data));
        *data = transfer.data.Release();
        return finish(outcome);
    }
    if (count < 0) return kErrBadArg;
    GpibSettings settings;
    settings.timeoutMs = timeoutMs;
    // Mode 0 turns the end character off. Mode 1 gives 0x140D, mode 2 gives 0x140A, and another
    // mode is itself the character: 0x3B gives 0x143B.
    settings.eos = !mode ? 0 : 0x1400 | (mode == 1 ? '\r' : mode == 2 ? '\n' : mode & 0xFF);
    const int32_t descriptor = DescriptorFor(*call.board, address, settings);
    AutoDSHandle<LStrHandle> own = NewText(count);
    if (!own) return kErrNoMemory;
    // Goes through finish, not FinishWithout, so that the old contents of data are dropped and
    // can't pass for an answer.
    if (descriptor < 0) return finish({kGpibError, 0, 0});
    if (!count) {
        GpibCall(&GpibFunctions::ibwait, descriptor, 0);
        // The count is set to 0 here, as the driver's count may come from an earlier transfer.
        return finish({GpibLast().status, GpibLast().error, 0});
    }
    // Both ways read into own. When Begin returns false, own is still here and is handed over
    // below; when it returns true, the board has it.
    if (record->phase != kBegins || !call.board->hasAsyncCalls)
        GpibCall(&GpibFunctions::ibrd, descriptor, static_cast<void*>((*own)->str), int64_t{count});
    else if (Begin(call, record, descriptor, own, timeoutMs, &GpibFunctions::ibrda, &GpibFunctions::ibrd))
        return call.CallAgain();
    DSDisposeHandle(reinterpret_cast<UHandle>(*data));
    *data = own.Release();
    return finish(GpibLast());
}

// Waiting.

// The board's state, and the device's state when the mask has bits that only a device knows.
static GpibOutcome AskBus(int32_t board, int32_t device, uint16_t mask, uint16_t* response) {
    const auto ask = [](int32_t descriptor) {
        GpibCall(&GpibFunctions::ibwait, descriptor, 0);
        return GpibLast();
    };
    GpibOutcome outcome = ask(board);
    // 0xF800 covers the bits from kGpibDeviceRequests up to kGpibError. If none of them is wanted,
    // the device isn't asked.
    if (device < 0 || !(mask & 0xF800)) return outcome;
    outcome.status |= ask(device).status;
    // A serial poll takes back the device's request, so it is made only when there is one.
    if (!(outcome.status & (kGpibDeviceRequests | kGpibServiceRequest))) return outcome;
    uint8_t byte = 0;
    GpibCall(&GpibFunctions::ibrsp, device, &byte);
    outcome.status |= GpibLast().status;
    // Bit 0x40 of the status byte says that this device requested service. With 0x50 the response
    // is 0x50; with 0x10 another device made the request, and the response stays as it was.
    if (byte & 0x40) {
        outcome.status |= kGpibDeviceRequests;
        if (response) *response = byte;
    }
    return outcome;
}

// Doesn't block: each call asks for the status once and has the node called again until a wanted
// bit is set, the time is over or the node must end. The mask, the descriptors and the deadline
// are worked out at the first call and kept in the record.
MgErr TradGPIBWait(int32_t board, uint16_t address, uint16_t* response, int32_t timeoutMs, UHandle* mask,
                   UHandle* status, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    // Stands for no response; a real one is a single byte.
    if (response) *response = 0xFFFF;
    if (!call.board) return kErrNoMemory;
    const bool isFirst = record->phase <= kBegins;
    if (isFirst) {
        if (mask) {
            int32_t count = 0;
            if (*mask) std::memcpy(&count, **mask, sizeof count);
            record->mask = 0;
            // Elements 8 and 14 give 0x4100. Elements past the 16th are ignored, and a null handle
            // gives an empty mask.
            for (int32_t i = 0; i < std::min(count, 16); i++)
                if ((**mask)[sizeof count + size_t(i)]) record->mask = int16_t(record->mask | 1 << i);
        }
        record->board = call.board->BoardDescriptor(kGpibBoardItself, {}, true);
        GpibSettings atOnce;
        // The driver gets no limit of its own for the device, since the deadline in the record
        // limits the wait.
        atOnce.timeoutMs = 0;
        record->device = address == kGpibBoardItself || !(uint16_t(record->mask) & 0xF800)
                             ? -1
                             : call.board->DeviceDescriptor(address, atOnce);
    }
    if (record->board < 0) return call.FinishWithout();
    // The field is signed, and bit 15 makes it negative; the cast gives back the plain bits.
    const auto wanted = uint16_t(record->mask);
    GpibOutcome outcome = AskBus(record->board, record->device, wanted, response);
    // A deadline is set only if the mask has the timeout bit. Without it the old value must be
    // cleared, as the record may come from an earlier run.
    if (isFirst && wanted & kGpibTimeout)
        call.SetDeadline(timeoutMs);
    else if (isFirst)
        record->deadline = 0;
    const bool isLate = wanted & kGpibTimeout && call.IsLate();
    if (isLate) outcome.status |= kGpibTimeout;
    // An empty mask ends at once with the present status, and kEnds ends whatever the status is.
    if (wanted && !(outcome.status & wanted) && record->phase != kEnds) return call.CallAgain();
    if (const int32_t seen = wanted & outcome.status & (kGpibClear | kGpibTrigger))
        // The events stay set until somebody has waited for them.
        GpibCall(&GpibFunctions::ibwait, record->board, seen);
    return call.Finish(outcome);
}

MgErr TradGPIBStatus(int32_t board, UHandle* status, GPIBNodeRecord* record) {
    // Copied first, because BoardDescriptor and ibwait below overwrite the thread's outcome. The
    // program gets the error and count of its last call together with the present status of the
    // board.
    const GpibOutcome last = GpibLast();
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    const int32_t descriptor = call.board->BoardDescriptor(kGpibBoardItself, {}, true);
    if (descriptor < 0) return call.FinishWithout();
    record->driverError = uint16_t(last.error);
    record->count = last.count;
    GpibCall(&GpibFunctions::ibwait, descriptor, 0);
    return call.Finish();
}

// Single commands.

MgErr TradGPIBTrg(int32_t board, uint16_t address, UHandle* status, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    // A trigger needs a device, so the board's own address is refused before the driver is called.
    if (address == kGpibBoardItself) return call.FinishWithout(kNeedsAddress);
    const int32_t descriptor = call.board->DeviceDescriptor(address, {});
    if (descriptor < 0) return call.FinishWithout();
    GpibCall(&GpibFunctions::ibtrg, descriptor);
    return call.Finish();
}
MgErr TradGPIBClr(int32_t board, uint16_t address, UHandle* status, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    // With kGpibBoardItself the clear goes to the board's descriptor.
    const int32_t descriptor = DescriptorFor(*call.board, address, {});
    if (descriptor < 0) return call.FinishWithout();
    GpibCall(&GpibFunctions::ibclr, descriptor);
    return call.Finish();
}
MgErr TradGPIBSPoll(int32_t board, uint16_t address, uint16_t* response, UHandle* status, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    if (response) *response = 0xFFFF;
    if (!call.board) return kErrNoMemory;
    // The board itself can't be polled and ends like a device that couldn't be opened, with the
    // response at 0xFFFF.
    const int32_t descriptor = address == kGpibBoardItself ? -1 : call.board->DeviceDescriptor(address, {});
    if (descriptor < 0) return call.FinishWithout();
    uint8_t byte = 0;
    GpibCall(&GpibFunctions::ibrsp, descriptor, &byte);
    GpibOutcome outcome = GpibLast();
    if (outcome.status & kGpibError) return call.Finish(outcome);
    if (response) *response = byte;
    // The driver's status after ibrsp need not show the request, so it is taken from the byte.
    if (byte & 0x40) outcome.status |= kGpibDeviceRequests;
    return call.Finish(outcome);
}

// Opens the board, clears the bus if that hasn't been done, picks the board's or the device's
// descriptor as the target and sends one command to it. The outcome is that of the last driver
// call, which for kSic may be the one that sets the remote-enable line.
MgErr TradGPIBMisc(int32_t board, int32_t command, uint16_t address, const uint8_t* bytes, UHandle* response,
                   UHandle* status, GPIBNodeRecord* record) {
    // The order is the number that programs pass, from 0 for kCac to 15 for kSre, so new commands
    // belong at the end.
    enum Command { kCac, kCmd, kDma, kGts, kIst, kLlo, kLoc, kOff, kPct, kPpc, kPpu, kRpp, kRsc, kRsv, kSic, kSre };
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    GPIBBoardRecord& unit = *call.board;
    // kSic clears the bus itself below; opening with takesCharge could clear it a first time.
    const int32_t descriptor = unit.BoardDescriptor(kGpibBoardItself, {}, command != kSic);
    if (descriptor >= 0 && command != kSic && !unit.isInitialised) unit.ClearInterface();
    if (command < kCac || command > kSre) return call.FinishWithout(kNoSuchCommand);
    // kOff belongs to a device or to the board, depending on the address. The other three go
    // through DescriptorFor, which takes the board's address too.
    const bool ofDevice =
        command == kLoc || command == kPct || command == kPpc || (command == kOff && address != kGpibBoardItself);
    const int32_t target = ofDevice ? DescriptorFor(unit, address, {}) : descriptor;
    if (target < 0) return call.FinishWithout();

    const int32_t value = record->value;
    const auto send = [target](uint8_t byte) {
        GpibCall(&GpibFunctions::ibcmd, target, static_cast<const void*>(&byte), int64_t{1});
    };
    uint8_t answer = 0;
    switch (command) {
        case kCac:
            GpibCall(&GpibFunctions::ibcac, target, value);
            break;
        case kCmd:
            // Without bytes, or with a negative count, the driver gets a count of 0.
            GpibCall(&GpibFunctions::ibcmd, target, static_cast<const void*>(bytes),
                     int64_t{std::max(bytes ? record->count : 0, 0)});
            break;
        case kDma:
            GpibConfigure(target, kOptionDMA, value);
            break;
        case kGts:
            GpibCall(&GpibFunctions::ibgts, target, value);
            break;
        case kIst:
            GpibConfigure(target, kOptionStatusBit, value);
            break;
        case kLlo:
            send(0x11);
            break;
        case kLoc:
            GpibCall(&GpibFunctions::ibloc, target);
            break;
        case kOff:
            if (ofDevice) {
                unit.CloseDevice(address);
            } else {
                GpibCall(&GpibFunctions::ibonl, target, 0);
                // The descriptor is off line now. Forgetting it makes the next call open the board
                // again.
                unit.ForgetDescriptor();
            }
            break;
        case kPct:
            GpibCall(&GpibFunctions::ibpct, target);
            break;
        case kPpc:
            GpibCall(&GpibFunctions::ibppc, target, value);
            break;
        case kPpu:
            send(0x15);
            break;
        case kRpp:
            GpibCall(&GpibFunctions::ibrpp, target, &answer);
            break;
        case kRsc:
            GpibConfigure(target, kOptionSystemController, value);
            // A board that becomes system controller has to clear the bus first, and the next
            // command does that. One that gives it up leaves it to another.
            unit.isInitialised = !value;
            break;
        case kRsv:
            GpibConfigure(target, kOptionServiceRequest, value);
            break;
        case kSic:
            unit.ClearInterface();
            break;
        case kSre:
            GpibConfigure(target, kOptionRemoteEnable, value);
            break;
    }
    const GpibOutcome outcome = GpibLast();
    // The answer is returned as a text of one byte. If it can't be made, the error goes back
    // without a new status.
    if (command == kRpp && response)
        if (const MgErr err = LStrFromPtr(reinterpret_cast<LStrHandle*>(response), 1, &answer)) return err;
    return call.Finish(outcome);
}

// Flag 1 takes charge, 2 enables remote, 4 sets the status bit, 8 turns DMA off and 0x10 turns
// re-addressing on. Flags 0x13 take charge with remote and re-addressing, and leave DMA on.
MgErr TradGPIBInit(int32_t board, uint16_t ownAddress, uint32_t flags, GPIBNodeRecord* record) {
    const NodeCall call(board, nullptr, record);
    if (!call.board) return kErrNoMemory;
    GPIBBoardRecord& unit = *call.board;
    const bool takesCharge = flags & 1;
    // Set before the board is opened, because OpenLocked reads it after it has cleared the bus.
    unit.enablesRemote = flags & 2;
    const int32_t descriptor = unit.BoardDescriptor(ownAddress, {}, takesCharge);
    if (descriptor < 0) return call.FinishWithout();
    // Set after the board is opened, because OpenLocked puts it back to true.
    unit.readdresses = flags & 0x10;
    GpibConfigure(descriptor, kOptionSystemController, takesCharge);
    // The program gets the outcome of this option; the later calls would overwrite it.
    const GpibOutcome outcome = GpibLast();
    if (takesCharge) {
        // Opening may have cleared the bus already, and then this isn't repeated.
        if (!unit.isInitialised) GpibCall(&GpibFunctions::ibsic, descriptor);
        GpibConfigure(descriptor, kOptionRemoteEnable, unit.enablesRemote);
    }
    unit.isInitialised = true;
    GpibConfigure(descriptor, kOptionStatusBit, (flags & 4) != 0);
    GpibConfigure(descriptor, kOptionDMA, !(flags & 8));
    return call.Finish(outcome);
}

// The functions of the newer standard, which take lists of devices.

static std::vector<uint16_t> AddressList(UHandle array) {
    int32_t count = 0;
    if (array) std::memcpy(&count, *array, sizeof count);
    // One place more than the count, for the 0xFFFF at the end: the addresses 5 and 0x6205 give 5,
    // 0x6205, 0xFFFF. A null handle or a count of 0 gives the end mark alone, so the list is never
    // empty.
    std::vector<uint16_t> list(size_t(std::max(count, 0)) + 1, 0xFFFF);
    if (count > 0) std::memcpy(list.data(), *array + sizeof count, size_t(count) * sizeof(uint16_t));
    return list;
}
static MgErr SetResults(UHandle* array, const std::vector<uint16_t>& results, int32_t count) {
    // The count may come from the driver, so it is limited to what the vector has.
    const size_t size = size_t(std::clamp(count, 0, int32_t(results.size()))) * sizeof(uint16_t);
    // With no results and no handle there is nothing to write. An existing handle is cut down to a
    // count of 0 instead, so that old results don't stay.
    if (!size && !*array) return kErrNone;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(array, sizeof count + size)) return err;
    count = int32_t(size / sizeof(uint16_t));
    std::memcpy(**array, &count, sizeof count);
    std::memcpy(**array + sizeof count, results.data(), size);
    return kErrNone;
}

static void SendInterfaceClear(GPIBBoardRecord& unit) {
    const uint16_t none = 0xFFFF;
    GpibCall(&GpibFunctions::SendIFC, int16_t(unit.number));
    // The empty list addresses no device; the call just raises the remote-enable line.
    GpibCall(&GpibFunctions::EnableRemote, int16_t(unit.number), &none);
    unit.isInitialised = true;
}

static MgErr CallGPIB4882(const NodeCall& call, int32_t operation, GPIBNodeRecord* record) {
    // Programs pass these numbers. 17 and 35 are gaps, and the switch answers them, like other
    // unknown numbers, with status 0.
    enum Operation {
        kAllSpoll = 10,
        kDevClear,
        kDevClearList,
        kEnableLocal,
        kEnableRemote,
        kFindLstn,
        kFindRQS,
        kPassControl = 18,
        kPPoll,
        kPPollConfig,
        kPPollUnconfig,
        kRcvRespMsg,
        kReadStatusByte,
        kReceive,
        kReceiveSetup,
        kResetSys,
        kSend,
        kSendCmds,
        kSendDataBytes,
        kSendIFC,
        kSendList,
        kSendLLO,
        kSendSetup,
        kSetRWLS,
        kTestSRQ = 36,
        kTestSys,
        kTrigger,
        kTriggerList,
        kWaitSRQ
    };
    using F = GpibFunctions;
    GPIBBoardRecord& unit = *call.board;
    // The functions below take a board number and no time limit, so the board must have the
    // default limit before they run. An open board that has it already needs no driver call.
    if (!unit.HasDefaultTimeout()) unit.BoardDescriptor(kGpibBoardItself, {}, operation != kSendIFC);
    if (operation == kSendIFC || !unit.isInitialised) SendInterfaceClear(unit);
    if (operation == kSendIFC) return call.Finish();

    const auto board = int16_t(unit.number);
    const auto address = uint16_t(record->address);
    const std::vector<uint16_t> addresses = AddressList(record->addresses);
    const uint16_t* const list = addresses.data();
    // The end mark doesn't count.
    const auto listed = int32_t(addresses.size()) - 1;
    const LStr* const text = record->data ? *record->data : nullptr;
    const void* const bytes = text ? text->str : nullptr;
    const int64_t length = text ? text->cnt : 0;
    const auto finishWithResults = [&](int32_t room, auto ask) {
        // The extra place means that results.data() points to real memory even if room is 0.
        std::vector<uint16_t> results(size_t(room) + 1);
        record->count = 0;
        GpibOutcome outcome{GpibLast().status, 0, 0};
        // Without addresses the driver isn't called, and the program gets an empty array and a
        // count of 0.
        if (listed) {
            ask(results.data());
            outcome = GpibLast();
            const bool isLost = outcome.status & kGpibError && !outcome.error;
            record->count = isLost ? 0 : outcome.count;
        }
        // kFindLstn returns as many results as the driver has found, the others one for each
        // address in the list.
        const MgErr err = SetResults(&record->results, results,
                                     !listed                  ? 0
                                     : operation == kFindLstn ? std::min(record->count, room)
                                                              : room);
        return err ? err : call.Finish(outcome);
    };
    const auto finishWithData = [&](auto receive) -> MgErr {
        if (record->count < 0) return kErrBadArg;
        AutoDSHandle<LStrHandle> own = NewText(record->count);
        if (!own) return kErrNoMemory;
        receive(static_cast<void*>((*own)->str), int64_t{record->count});
        const GpibOutcome outcome = GpibLast();
        // The driver has filled the new buffer before the old handle goes. DeliverData then cuts
        // it to the count, or drops it if nothing came, and the count below follows that.
        DSDisposeHandle(reinterpret_cast<UHandle>(record->data));
        record->data = own.Release();
        const MgErr err = DeliverData(&record->data, outcome);
        record->count = record->data ? outcome.count : 0;
        return err ? err : call.Finish(outcome);
    };
    const auto finishWithCount = [&](bool hasWork, auto send) {
        // An empty text, or an empty list for kSendList, sends nothing, and the count is 0.
        if (hasWork) send();
        record->count = hasWork ? GpibLast().count : 0;
        return call.Finish();
    };
    uint16_t result = 0;
    switch (operation) {
        case kAllSpoll:
            return finishWithResults(listed, [&](uint16_t* to) { GpibCall(&F::AllSpoll, board, list, to); });
        case kTestSys:
            return finishWithResults(listed, [&](uint16_t* to) { GpibCall(&F::TestSys, board, list, to); });
        case kFindLstn: {
            const int32_t room = std::min(listed, 31) * 30;  // a bus has no more addresses
            // The limit comes from the program and must not exceed the room in the vector. Two
            // addresses give room for 60 results, so a limit of 100 becomes 60 and a negative one
            // 0.
            const int32_t limit = std::clamp(int32_t{record->limit}, 0, room);
            return finishWithResults(room, [&](uint16_t* to) { GpibCall(&F::FindLstn, board, list, to, limit); });
        }
        case kRcvRespMsg:
            return finishWithData(
                [&](void* to, int64_t count) { GpibCall(&F::RcvRespMsg, board, to, count, int32_t{record->mode}); });
        case kReceive:
            return finishWithData([&](void* to, int64_t count) {
                GpibCall(&F::Receive, board, address, to, count, int32_t{record->mode});
            });
        case kSend:
            return finishWithCount(length,
                                   [&] { GpibCall(&F::Send, board, address, bytes, length, int32_t{record->mode}); });
        case kSendCmds:
            return finishWithCount(length, [&] { GpibCall(&F::SendCmds, board, bytes, length); });
        case kSendDataBytes:
            return finishWithCount(length,
                                   [&] { GpibCall(&F::SendDataBytes, board, bytes, length, int32_t{record->mode}); });
        case kSendList:
            return finishWithCount(length && listed,
                                   [&] { GpibCall(&F::SendList, board, list, bytes, length, int32_t{record->mode}); });
        case kFindRQS:
            GpibCall(&F::FindRQS, board, list, &record->result);
            record->count = GpibLast().count;
            break;
        case kPPoll:
            GpibCall(&F::PPoll, board, &result);
            record->result = result;
            break;
        case kReadStatusByte:
            GpibCall(&F::ReadStatusByte, board, address, &result);
            record->result = result;
            break;
        case kTestSRQ:
            GpibCall(&F::TestSRQ, board, &result);
            record->result = result;
            break;
        case kWaitSRQ:
            GpibCall(&F::WaitSRQ, board, &result);
            record->result = result;
            // Ends with status 0 whatever the driver reports; the result alone tells whether
            // service was requested.
            return call.Finish({0, 0, 0});
        case kDevClear:
            GpibCall(&F::DevClear, board, address);
            break;
        case kDevClearList:
            GpibCall(&F::DevClearList, board, list);
            break;
        case kEnableLocal:
            GpibCall(&F::EnableLocal, board, list);
            break;
        case kEnableRemote:
            GpibCall(&F::EnableRemote, board, list);
            break;
        case kPassControl:
            GpibCall(&F::PassControl, board, address);
            break;
        case kPPollConfig:
            // The record has no fields of its own for these, so mode carries the line and limit
            // the sense.
            GpibCall(&F::PPollConfig, board, address, int32_t{record->mode}, int32_t{record->limit});
            break;
        case kPPollUnconfig:
            GpibCall(&F::PPollUnconfig, board, list);
            break;
        case kReceiveSetup:
            GpibCall(&F::ReceiveSetup, board, address);
            break;
        case kResetSys:
            GpibCall(&F::ResetSys, board, list);
            break;
        case kSendLLO:
            GpibCall(&F::SendLLO, board);
            break;
        case kSendSetup:
            GpibCall(&F::SendSetup, board, list);
            break;
        case kSetRWLS:
            GpibCall(&F::SetRWLS, board, list);
            break;
        case kTrigger:
            GpibCall(&F::Trigger, board, address);
            break;
        case kTriggerList:
            GpibCall(&F::TriggerList, board, list);
            break;
        default:
            return call.Finish({0, 0, 0});
    }
    return call.Finish();
}
MgErr GPIB4882(int32_t board, UHandle* status, int32_t operation, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    // The vectors for addresses and results can throw, and TryMgErr turns that into an error code.
    return call.board ? TryMgErr([&] { return CallGPIB4882(call, operation, record); }) : MgErr{kErrNoMemory};
}

// Waits for a service request without blocking: each call tests the line once with TestSRQ and
// asks to be called again. It uses the default time limit, which is read at the first call.
MgErr GPIB4882WaitSRQ(int32_t board, UHandle* status, GPIBNodeRecord* record) {
    const NodeCall call(board, status, record);
    if (!call.board) return kErrNoMemory;
    uint16_t isRequested = 0;
    GpibCall(&GpibFunctions::TestSRQ, int16_t(board), &isRequested);
    record->result = isRequested;
    const GpibOutcome outcome = GpibLast();
    // An error, a request or the end of the node finishes at once, even if the deadline has
    // passed.
    if (outcome.status & kGpibError || isRequested || record->phase == kEnds) return call.Finish(outcome);
    if (record->phase <= kBegins) call.SetDeadline(kGpibDefaultTimeout);
    // Lateness counts from the second call on. The error bit is added to the timeout bit, since
    // Finish would otherwise store error 0 instead of kWaitedTooLong.
    if (record->phase != kAsksAgain || !call.IsLate()) return call.CallAgain();
    return call.Finish({uint16_t(outcome.status | kGpibError | kGpibTimeout), kWaitedTooLong, 0});
}
