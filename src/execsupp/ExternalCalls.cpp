#include "execsupp/ExternalCalls.h"

#include <algorithm>
#include <cstring>

#include "execsys/EContext.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Execution.h"

namespace {

constexpr uint8_t kGuardByte = 0xA5;
size_t GuardSize(int32_t elementSize) {
    return std::max<size_t>(8, static_cast<size_t>(elementSize));
}

bool CatchesExceptions() {
    static const bool catches = [] {
        int32_t mode = 1;
        CfgGetDefault(FourCC("I32 "), "extFuncCatching", &mode);
        return mode != 0;
    }();
    return catches;
}

// What the external code throws is the caller's error, unless it is to end the process.
template <class F>
MgErr CallExternal(F call) {
    if (!CatchesExceptions()) return call();
    try {
        return call();
    } catch (...) {
        return kErrExternalException;
    }
}

int32_t CountOf(UHandle buffer) {
    return buffer ? std::max(*reinterpret_cast<const int32_t*>(*buffer), 0) : 0;
}

// 64-bit elements in place of 32-bit ones, from the last on.
void Widen(uint8_t* elements, size_t count, bool isSigned) {
    for (size_t i = count; i-- > 0;) {
        int32_t narrow;
        std::memcpy(&narrow, elements + 4 * i, 4);
        const int64_t wide = isSigned ? int64_t{narrow} : int64_t{static_cast<uint32_t>(narrow)};
        std::memcpy(elements + 8 * i, &wide, 8);
    }
}

MgErr WidenResult(UHandle* value, int32_t offset, int32_t kind, int32_t flags) {
    if (!*value) return kErrNone;
    if (kind == kExtInt || kind == kExtUInt) {
        Widen(**value + offset, 1, kind == kExtInt);
        return kErrNone;
    }
    if (kind != kExtArray && kind != kExtFlatArray && kind != kExtArrayPtr) {
        DbgMsg(kDWarnInternal) << "Unhandled type in ExtFuncParamSizeWrapper: " << kind;
        return kErrNone;
    }
    const auto count = static_cast<size_t>(CountOf(*value));
    const size_t needed = static_cast<size_t>(offset) + 8 * count;
    if (static_cast<size_t>(DSGetHandleSize(*value)) < needed)
        if (const MgErr err = DSSetHandleSize(*value, needed)) return err;
    Widen(**value + offset, count, flags & kExtSigned);
    return kErrNone;
}

}  // namespace

MgErr ExtFuncWrapper(ExtThunk thunk, int32_t hooks, int32_t catchMode, uint8_t* dataSpace, int32_t elementOffset,
                     uint64_t extra) {
    auto* const element = reinterpret_cast<QE*>(dataSpace + elementOffset);
    EContext* const context = element->context;
    QE* const before = context ? context->externalCall : nullptr;
    if (context) context->externalCall = element;
    const auto call = [&] { return thunk(dataSpace, hooks, catchMode, dataSpace, elementOffset, extra); };
    const MgErr err = catchMode ? call() : CallExternal(call);
    // What the call registered for its own abort is over.
    if (context) {
        RTSetCleanupProc(nullptr, nullptr, kCleanOnClumpAbort);
        context->externalCall = before;
    }
    return err;
}

MgErr ExtFuncCBWrapper(ExtCallback callback, int32_t, void** instanceData) {
    return CallExternal([&] {
        callback(instanceData);
        return MgErr{kErrNone};
    });
}

MgErr ExtFuncParamSizeWrapper(UHandle source, UHandle* destination, int32_t least, int32_t sourceOffset,
                              int32_t destinationOffset, int32_t elementSize, int32_t kind, int32_t flags) {
    if (!destination || sourceOffset < 0 || destinationOffset < 0 || elementSize < 1) return kErrBadArg;
    if (flags & kExtWiden) return WidenResult(destination, destinationOffset, kind, flags);
    const bool isText = kind == kExtCStr || kind == kExtPStr;
    const auto given = static_cast<size_t>(CountOf(source));
    const size_t count = std::max(given, static_cast<size_t>(std::max(least, 0))) + isText;
    const int32_t size = flags & kExtCompact ? 4 : elementSize;
    const size_t end = static_cast<size_t>(destinationOffset) + count * static_cast<size_t>(size);
    // The text may be its own buffer, which grows; its bytes move behind a length byte.
    const std::string text(isText && given ? reinterpret_cast<const char*>(*source) + sourceOffset : "",
                           isText ? given : 0);
    if (const MgErr err = DSSetHSzOrNewHClr(destination, end + (flags & kExtGuard ? GuardSize(size) : 0))) return err;
    uint8_t* const elements = **destination + destinationOffset;
    *reinterpret_cast<int32_t*>(**destination) = static_cast<int32_t>(count);
    if (kind == kExtPStr) {
        const size_t length = std::min<size_t>(text.size(), 255);
        *elements = static_cast<uint8_t>(length);
        std::copy_n(text.data(), length, elements + 1);
    } else if (kind == kExtCStr) {
        std::copy(text.begin(), text.end(), elements);
        elements[text.size()] = 0;
    } else if (given && kind == kExtFlatArray && flags & kExtCompact) {
        const uint8_t* const wide = *source + sourceOffset;
        for (size_t i = 0; i < given; i++) std::memmove(elements + 4 * i, wide + 8 * i, 4);
    }
    if (flags & kExtGuard) std::memset(**destination + end, kGuardByte, GuardSize(size));
    return kErrNone;
}

MgErr ExtFuncParamCheckGuardWrapper(UHandle buffer, int32_t, int32_t offset, int32_t elementSize) {
    const auto count = static_cast<size_t>(CountOf(buffer));
    if (!count) return kErrNone;
    const size_t end = static_cast<size_t>(offset) + count * static_cast<size_t>(elementSize),
                 guard = GuardSize(elementSize);
    if (end + guard > static_cast<size_t>(DSGetHandleSize(buffer))) return kErrGuardDamaged;
    const uint8_t* const bytes = *buffer + end;
    return std::all_of(bytes, bytes + guard, [](uint8_t one) { return one == kGuardByte; }) ? kErrNone
                                                                                            : kErrGuardDamaged;
}
