// Registers, memory, triggers, lines and files of instruments.
#include <algorithm>
#include <cstring>

#include "IO/DirectWindows.h"
#include "IO/Visa.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Instruments.h"

// The library has a function for each width of numbers. Unknown codes of widths do nothing.
#define VI_FUNCTIONS(name, suffix)                                                                       \
    &VisaFunctions::name##8##suffix, &VisaFunctions::name##16##suffix, &VisaFunctions::name##32##suffix, \
        &VisaFunctions::name##64##suffix
template <class F8, class F16, class F32, class F64, class Work>
static MgErr ByWidth(uint32_t width, Work work, F8 f8, F16 f16, F32 f32, F64 f64) {
    switch (width) {
        case 5:
            return work(f8, uint8_t{});
        case 6:
            return work(f16, uint16_t{});
        case 7:
            return work(f32, uint32_t{});
        case 8:
            return work(f64, uint64_t{});
        default:
            return kErrNone;
    }
}
template <class T>
static T Load(const void* from) {
    T value{};
    if (from) std::memcpy(&value, from, sizeof value);
    return value;
}
template <class T>
static void Store(void* to, T value) {
    if (to) std::memcpy(to, &value, sizeof value);
}

// Single registers.

#define READ_REGISTER(offset, suffix)                                                                             \
    ByWidth(                                                                                                      \
        width,                                                                                                    \
        [&](auto function, auto number) {                                                                         \
            const MgErr status = CallWithSession(refnum, TypeAt(types, index), function, space, offset, &number); \
            if (!status) Store(value, number);                                                                    \
            return status;                                                                                        \
        },                                                                                                        \
        VI_FUNCTIONS(viIn, suffix))
MgErr VisaInXX(RefObject* refnum, uint16_t space, uint32_t offset, void* value, const DSTM* types, uint32_t index,
               uint32_t width) {
    return READ_REGISTER(uint64_t{offset}, );
}
MgErr VisaInXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, void* value, const DSTM* types,
                 uint32_t index, uint32_t width) {
    return READ_REGISTER(Load<uint64_t>(offset), Ex);
}
#define WRITE_REGISTER(offset, suffix)                                                             \
    ByWidth(                                                                                       \
        width,                                                                                     \
        [&](auto function, auto number) {                                                          \
            number = Load<decltype(number)>(value);                                                \
            return CallWithSession(refnum, TypeAt(types, index), function, space, offset, number); \
        },                                                                                         \
        VI_FUNCTIONS(viOut, suffix))
MgErr VisaOutXX(RefObject* refnum, uint16_t space, uint32_t offset, const void* value, const DSTM* types,
                uint32_t index, uint32_t width) {
    return WRITE_REGISTER(uint64_t{offset}, );
}
MgErr VisaOutXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, const void* value, const DSTM* types,
                  uint32_t index, uint32_t width) {
    return WRITE_REGISTER(Load<uint64_t>(offset), Ex);
}

// Windows into memory. Their users have the refnum's mutex.

template <class Function>
static MgErr MapWindow(RefObject* refnum, uint16_t space, uint64_t offset, uint32_t size, uint32_t access, void* wanted,
                       const TDImpPtr& type, Function VisaFunctions::*function) {
    const VisaHold hold(refnum, type);
    if (hold.status < 0) return hold.status;
    if (!hold.record) return kViInvalidObject;
    VISASessionRecord& record = *hold.record;
    if (record.window) return kViWindowMapped;
    const MgErr status = VisaCall(Visa().*function, record.session, space, offset, uint64_t{size},
                                  uint16_t((access & 0xFF) != 0), wanted, &record.window);
    if (status < 0) record.window = nullptr;  // the library may have left anything there
    if (status) return status;
    record.isMapped = true;
    record.windowSize = size;
    record.windowSpace = space;
    record.windowBase = offset;
    enum : uint16_t { kDirect = 3, kDirectSwapped = 4 };
    uint64_t kind[2] = {};
    const bool isKnown =
        !VisaCall(Visa().viGetAttribute, record.session, uint32_t{kViWindowAccess}, static_cast<void*>(kind));
    record.isDirect = isKnown && record.window && (uint16_t(kind[0]) == kDirect || uint16_t(kind[0]) == kDirectSwapped);
    record.swapsBytes = isKnown && uint16_t(kind[0]) == kDirectSwapped;
    return kErrNone;
}
MgErr VisaMapAddress(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t size, uint32_t access, void* wanted,
                     const DSTM* types, uint32_t index) {
    return MapWindow(refnum, space, offset, size, access, wanted, TypeAt(types, index), &VisaFunctions::viMapAddress);
}
MgErr VisaMapAddressEx(RefObject* refnum, uint16_t space, const uint64_t* offset, uint32_t size, uint32_t access,
                       void* wanted, const DSTM* types, uint32_t index) {
    return MapWindow(refnum, space, Load<uint64_t>(offset), size, access, wanted, TypeAt(types, index),
                     &VisaFunctions::viMapAddressEx);
}

MgErr VisaUnmapAddress(RefObject* refnum) {
    const VisaHold hold(refnum);
    if (hold.status) return hold.status;
    VISASessionRecord& record = *hold.record;
    const bool wasMapped = record.isMapped;
    if (record.isDirect) ForgetDirectWindows();
    record.window = nullptr;
    record.windowSize = record.windowBase = 0;
    record.windowSpace = 0;
    record.isMapped = record.isDirect = record.swapsBytes = false;
    return wasMapped ? VisaCall(Visa().viUnmapAddress, record.session) : MgErr{kViWindowNotMapped};
}

template <class T>
static T Swapped(T value) {
    if constexpr (sizeof(T) == 2) return __builtin_bswap16(value);
    if constexpr (sizeof(T) == 4) return __builtin_bswap32(value);
    if constexpr (sizeof(T) == 8) return __builtin_bswap64(value);
    return value;
}
static MgErr CheckRange(uint64_t windowSize, uint32_t offset, size_t size) {
    return offset + uint64_t{size} > windowSize ? MgErr{kViInvalidOffset} : kErrNone;
}
static MgErr CheckWindow(const VisaHold& hold, uint32_t offset, size_t size) {
    if (hold.status) return hold.status;
    return hold.record->isMapped ? CheckRange(hold.record->windowSize, offset, size) : MgErr{kViWindowNotMapped};
}
static DirectWindow DirectWindowOf(const VISASessionRecord& record) {
    return {static_cast<uint8_t*>(record.window), record.windowSize, record.swapsBytes};
}

template <class T>
static MgErr PeekDirect(const DirectWindow& window, uint32_t offset, T* number) {
    if (const MgErr err = CheckRange(window.size, offset, sizeof *number)) return err;
    *number = *reinterpret_cast<volatile T*>(window.memory + offset);
    if (window.swapsBytes) *number = Swapped(*number);
    return kErrNone;
}
template <class T>
static MgErr PokeDirect(const DirectWindow& window, uint32_t offset, T number) {
    if (const MgErr err = CheckRange(window.size, offset, sizeof number)) return err;
    *reinterpret_cast<volatile T*>(window.memory + offset) = window.swapsBytes ? Swapped(number) : number;
    return kErrNone;
}

template <class T, class In, class PeekAt>
static MgErr Peek(RefObject* refnum, uint32_t offset, void* value, In in, PeekAt peekAt) {
    T number{};
    MgErr status;
    if (const DirectWindowScope window(refnum); window) {
        status = PeekDirect(*window, offset, &number);
        Store(value, number);
        return status;
    }
    const VisaHold hold(refnum);
    status = CheckWindow(hold, offset, sizeof number);
    if (!status) {
        const VISASessionRecord& record = *hold.record;
        if (record.isDirect) {
            RememberDirectWindow(refnum, DirectWindowOf(record));
            status = PeekDirect(DirectWindowOf(record), offset, &number);
        } else if (record.isRemote) {
            status = VisaCall(Visa().*in, record.session, record.windowSpace, record.windowBase + offset, &number);
        } else {  // operations without a result
            VisaCall(Visa().*peekAt, record.session, static_cast<void*>(static_cast<uint8_t*>(record.window) + offset),
                     &number);
        }
    }
    Store(value, number);
    return status;
}
MgErr VisaPeekXX(RefObject* refnum, uint32_t offset, void* value, uint32_t width) {
    using F = VisaFunctions;
    switch (width) {
        case 5:
            return Peek<uint8_t>(refnum, offset, value, &F::viIn8, &F::viPeek8);
        case 6:
            return Peek<uint16_t>(refnum, offset, value, &F::viIn16, &F::viPeek16);
        case 7:
            return Peek<uint32_t>(refnum, offset, value, &F::viIn32, &F::viPeek32);
        case 8:
            return Peek<uint64_t>(refnum, offset, value, &F::viIn64, &F::viPeek64);
        default:
            return VisaHold(refnum).status;
    }
}

template <class T, class Out, class PokeAt>
static MgErr Poke(RefObject* refnum, uint32_t offset, const void* value, Out out, PokeAt pokeAt) {
    const auto number = Load<T>(value);
    if (const DirectWindowScope window(refnum); window) return PokeDirect(*window, offset, number);
    const VisaHold hold(refnum);
    if (const MgErr status = CheckWindow(hold, offset, sizeof number)) return status;
    const VISASessionRecord& record = *hold.record;
    if (record.isDirect) {
        RememberDirectWindow(refnum, DirectWindowOf(record));
        return PokeDirect(DirectWindowOf(record), offset, number);
    }
    if (record.isRemote)
        return VisaCall(Visa().*out, record.session, record.windowSpace, record.windowBase + offset, number);
    VisaCall(Visa().*pokeAt, record.session, static_cast<void*>(static_cast<uint8_t*>(record.window) + offset), number);
    return kErrNone;
}
MgErr VisaPokeXX(RefObject* refnum, uint32_t offset, const void* value, uint32_t width) {
    using F = VisaFunctions;
    switch (width) {
        case 5:
            return Poke<uint8_t>(refnum, offset, value, &F::viOut8, &F::viPoke8);
        case 6:
            return Poke<uint16_t>(refnum, offset, value, &F::viOut16, &F::viPoke16);
        case 7:
            return Poke<uint32_t>(refnum, offset, value, &F::viOut32, &F::viPoke32);
        case 8:
            return Poke<uint64_t>(refnum, offset, value, &F::viOut64, &F::viPoke64);
        default:
            return VisaHold(refnum).status;
    }
}

// Blocks.

static int32_t SizeOfWidth(uint32_t width) {  // also of signed numbers
    if (width >= 1 && width <= 8) return 1 << ((width - 1) & 3);
    DbgMsg(kDWarnInternal) << "Bad type code passed to GetLengthAndBufferOfNumericArray.";
    return 4;
}
struct NumericArray {
    uint32_t count = 0;
    uint8_t* elements = nullptr;
};
static NumericArray GetLengthAndBufferOfNumericArray(uint32_t width, UHandle array) {
    if (!array) return {};
    return {Load<uint32_t>(*array), *array + std::max(SizeOfWidth(width), int32_t{sizeof(int32_t)})};
}
static MgErr ResizeArray(uint32_t width, UHandle* array, uint32_t count) {
    if (count > INT32_MAX) return kErrNoMemory;
    const size_t size = size_t(SizeOfWidth(width));
    const MgErr err = DSSetHandleSizeOrNewHandle(array, std::max(size, sizeof(int32_t)) + count * size);
    if (!err) Store(**array, count);
    return err;
}

template <class Function8, class Function16, class Function32, class Function64>
static MgErr ReadBlock(RefObject* refnum, uint16_t space, uint64_t offset, uint32_t count, UHandle* array,
                       uint32_t width, const TDImpPtr& type, Function8 f8, Function16 f16, Function32 f32,
                       Function64 f64) {
    ViSession session;
    if (const MgErr status = VRefnumToSesn(refnum, type, &session); status < 0) return status;
    AutoDSHandle own;
    if (!array) array = own.Var();
    if (const MgErr err = ResizeArray(width, array, count)) return err;
    const MgErr status = ByWidth(
        width,
        [&](auto function, auto number) {
            auto* const to =
                reinterpret_cast<decltype(number)*>(GetLengthAndBufferOfNumericArray(width, *array).elements);
            return VisaCall(Visa().*function, session, space, offset, uint64_t{count}, to);
        },
        f8, f16, f32, f64);
    const bool isPartial = status == kViBusError || status == kViIOError;
    if ((status < 0 && !isPartial) || status == kErrNotInFile) ResizeArray(width, array, 0);
    return status;
}
MgErr VisaMInXX(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t count, UHandle* array, uint32_t width,
                const DSTM* types, uint32_t index) {
    return ReadBlock(refnum, space, offset, count, array, width, TypeAt(types, index), VI_FUNCTIONS(viMoveIn, ));
}
MgErr VisaMInXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, uint32_t count, UHandle* array,
                  uint32_t width, const DSTM* types, uint32_t index) {
    return ReadBlock(refnum, space, Load<uint64_t>(offset), count, array, width, TypeAt(types, index),
                     VI_FUNCTIONS(viMoveIn, Ex));
}

#define WRITE_BLOCK(offset, suffix)                                                                              \
    const NumericArray block = GetLengthAndBufferOfNumericArray(width, array ? *array : nullptr);                \
    if (!block.count) return kErrNone;                                                                           \
    return ByWidth(                                                                                              \
        width,                                                                                                   \
        [&](auto function, auto number) {                                                                        \
            const auto* const from = reinterpret_cast<const decltype(number)*>(block.elements);                  \
            return CallWithSession(refnum, TypeAt(types, index), function, space, offset, uint64_t{block.count}, \
                                   from);                                                                        \
        },                                                                                                       \
        VI_FUNCTIONS(viMoveOut, suffix))
MgErr VisaMOutXX(RefObject* refnum, uint16_t space, uint32_t offset, UHandle* array, uint32_t width, const DSTM* types,
                 uint32_t index) {
    WRITE_BLOCK(uint64_t{offset}, );
}
MgErr VisaMOutXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, UHandle* array, uint32_t width,
                   const DSTM* types, uint32_t index) {
    WRITE_BLOCK(Load<uint64_t>(offset), Ex);
}

MgErr VisaMove(RefObject* refnum, uint16_t fromSpace, uint32_t from, uint16_t fromWidth, uint16_t toSpace, uint32_t to,
               uint16_t toWidth, uint32_t length, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMove, fromSpace, uint64_t{from}, fromWidth,
                           toSpace, uint64_t{to}, toWidth, uint64_t{length});
}
MgErr VisaMoveEx(RefObject* refnum, uint16_t fromSpace, const uint64_t* from, uint16_t fromWidth, uint16_t toSpace,
                 const uint64_t* to, uint16_t toWidth, uint32_t length, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMoveEx, fromSpace, Load<uint64_t>(from),
                           fromWidth, toSpace, Load<uint64_t>(to), toWidth, uint64_t{length});
}

MgErr VisaMemAlloc(RefObject* refnum, uint32_t size, uint32_t* offset, const DSTM* types, uint32_t index) {
    uint64_t at = 0;
    const MgErr status = CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMemAlloc, uint64_t{size}, &at);
    const bool fits = at <= UINT32_MAX;
    if (offset) *offset = fits && status >= 0 ? uint32_t(at) : 0;
    if (fits || status < 0 || !offset) return status;
    CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMemFree, at);  // the program could not free it
    return kViOffsetNotSupported;
}
MgErr VisaMemAllocEx(RefObject* refnum, uint32_t size, uint64_t* offset, const DSTM* types, uint32_t index) {
    uint64_t at = 0;
    const MgErr status =
        CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMemAllocEx, uint64_t{size}, &at);
    Store(offset, at);
    return status;
}
MgErr VisaMemFree(RefObject* refnum, uint32_t offset, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMemFree, uint64_t{offset});
}
MgErr VisaMemFreeEx(RefObject* refnum, const uint64_t* offset, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMemFreeEx, Load<uint64_t>(offset));
}

// Buses.

MgErr VisaAssertTrigger(RefObject* refnum, uint16_t protocol, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viAssertTrigger, protocol);
}
MgErr VisaReadSTB(RefObject* refnum, uint16_t* statusByte, const DSTM* types, uint32_t index) {
    uint16_t read = 0;
    const MgErr status = CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viReadSTB, &read);
    if (!status) Store(statusByte, read);
    return status;
}
MgErr VisaClear(RefObject* refnum, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viClear);
}

// Buffers of formatted output would mix with the bytes that are read and written here.
static bool IsFormattedMask(uint16_t mask) {
    return (mask & 0xF) != 0;
}
MgErr VisaSetBuf(RefObject* refnum, uint16_t mask, uint32_t size, const DSTM* types, uint32_t index) {
    if (IsFormattedMask(mask)) return kViInvalidMask;
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viSetBuf, mask, size);
}
MgErr VisaFlush(RefObject* refnum, uint16_t mask, const DSTM* types, uint32_t index) {
    if (IsFormattedMask(mask)) return kViInvalidMask;
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viFlush, mask);
}

MgErr VisaGPIBREN(RefObject* refnum, uint16_t mode, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viGpibControlREN, mode);
}
MgErr VisaGpibControlAtn(RefObject* refnum, uint16_t mode, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viGpibControlATN, mode);
}
MgErr VisaGpibPassControl(RefObject* refnum, uint16_t primary, uint16_t secondary, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viGpibPassControl, primary, secondary);
}
MgErr VisaGpibSIC(RefObject* refnum, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viGpibSendIFC);
}
MgErr VisaGpibCommand(RefObject* refnum, const LStrHandle* command, uint32_t* returned, const DSTM* types,
                      uint32_t index) {
    if (!command) return kErrBadArg;
    const LStr* const text = *command ? **command : nullptr;
    if (text && text->cnt < 0) return kErrBadArg;
    ViSession session;
    if (const MgErr status = VRefnumToSesn(refnum, TypeAt(types, index), &session)) return status;
    uint32_t sent = 0;
    const MgErr status =
        VisaCall(Visa().viGpibCommand, session, text ? text->str : nullptr, text ? uint32_t(text->cnt) : 0, &sent);
    Store(returned, sent);
    return status;
}

MgErr VisaCommandQuery(RefObject* refnum, uint16_t mode, uint32_t command, uint32_t* response, const DSTM* types,
                       uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viVxiCommandQuery, mode, command, response);
}
MgErr VisaAssertIntSig(RefObject* refnum, int16_t mode, uint32_t statusId, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viAssertIntrSignal, mode, statusId);
}
MgErr VisaAssertUtilSig(RefObject* refnum, uint16_t line, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viAssertUtilSignal, line);
}
MgErr VisaMapTrigger(RefObject* refnum, int16_t source, int16_t destination, uint16_t mode, const DSTM* types,
                     uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viMapTrigger, source, destination, mode);
}
MgErr VisaUnMapTrigger(RefObject* refnum, int16_t source, int16_t destination, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viUnmapTrigger, source, destination);
}

// Files.

template <class Function>
static MgErr TransferFile(RefObject* refnum, Path path, uint32_t count, uint32_t* returned, const TDImpPtr& type,
                          Function function) {
    if (const MgErr err = VisaLoadLibrary()) return err;
    std::string name;
    uint32_t moved = 0;
    if (TryMgErr([&] { name = PathRef(path).ToString(PathRefFormatUnix()); }) || name.empty()) return kErrNoMemory;
    const MgErr status = CallWithSession(refnum, type, function, name.c_str(), count, &moved);
    Store(returned, moved);
    return status;
}
MgErr VisaReadToFile(RefObject* refnum, Path path, uint32_t count, uint32_t* returned, const DSTM* types,
                     uint32_t index) {
    return TransferFile(refnum, path, count, returned, TypeAt(types, index), &VisaFunctions::viReadToFile);
}
MgErr VisaWriteFromFile(RefObject* refnum, Path path, uint32_t count, uint32_t* returned, const DSTM* types,
                        uint32_t index) {
    return TransferFile(refnum, path, count, returned, TypeAt(types, index), &VisaFunctions::viWriteFromFile);
}

// USB.

constexpr uint32_t kBytes = 5;

MgErr VisaUSBCtrlIn(RefObject* refnum, uint16_t value, uint16_t wIndex, int16_t requestType, int16_t request,
                    uint16_t length, UHandle* bytes, const DSTM* types, uint32_t index) {
    ViSession session;
    if (const MgErr status = VRefnumToSesn(refnum, TypeAt(types, index), &session); status < 0) return status;
    AutoDSHandle own;
    if (!bytes) bytes = own.Var();
    if (const MgErr err = ResizeArray(kBytes, bytes, length)) return err;
    uint8_t* const to = length ? GetLengthAndBufferOfNumericArray(kBytes, *bytes).elements : nullptr;
    uint16_t returned = 0;
    const MgErr status =
        VisaCall(Visa().viUsbControlIn, session, requestType, request, value, wIndex, length, to, &returned);
    if (returned >= length) return status;  // a device can't have sent more than was asked for
    const MgErr err = ResizeArray(kBytes, bytes, returned);
    return err ? err : status;
}
MgErr VisaUSBCtrlOut(RefObject* refnum, uint16_t value, uint16_t wIndex, int16_t requestType, int16_t request,
                     UHandle* bytes, const DSTM* types, uint32_t index) {
    ViSession session;
    if (const MgErr status = VRefnumToSesn(refnum, TypeAt(types, index), &session)) return status;
    const NumericArray block = GetLengthAndBufferOfNumericArray(kBytes, bytes ? *bytes : nullptr);
    if (block.count > UINT16_MAX) return kViInvalidLength;
    return VisaCall(Visa().viUsbControlOut, session, requestType, request, value, wIndex, uint16_t(block.count),
                    block.count ? static_cast<const uint8_t*>(block.elements) : nullptr);
}
MgErr VisaGetUSBIntData(uint32_t session, UHandle* bytes) {
    VisaLoadLibrary();
    AutoDSHandle own;
    if (!bytes) bytes = own.Var();
    uint64_t size[2] = {};
    MgErr status =
        session ? VisaCall(Visa().viGetAttribute, session, uint32_t{kViUSBInterruptSize}, static_cast<void*>(size))
                : MgErr{kViInvalidObject};
    const uint16_t count = status < 0 || status == kErrNotInFile ? uint16_t{0} : uint16_t(size[0]);
    if (const MgErr err = ResizeArray(kBytes, bytes, count)) return err;
    if (!count) return status;
    void* const to = GetLengthAndBufferOfNumericArray(kBytes, *bytes).elements;
    status = VisaCall(Visa().viGetAttribute, session, uint32_t{kViUSBInterruptData}, to);
    if (status < 0) ResizeArray(kBytes, bytes, 0);
    return status;
}
