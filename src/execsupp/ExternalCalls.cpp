#include "execsupp/ExternalCalls.h"

#include <algorithm>
#include <cstring>

#include "data/ArrayRoutines.h"
#include "execsupp/TextResults.h"
#include "execsys/CodeMemory.h"
#include "execsys/EContext.h"
#include "extcode/LibraryNames.h"
#include "linker/ExtFuncLinks.h"
#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/Execution.h"
#include "typedesc/DSTM.h"

namespace {

constexpr uint8_t kGuardByte = 0xA5;
size_t GuardSize(int32_t elementSize) {
    return std::max<size_t>(8, static_cast<size_t>(elementSize));
}

bool CatchesExceptions() {
    return GetSetting("extFuncCatching");
}

// Calls external code. What it throws becomes the caller's error, unless exceptions are to end the process.
template <class F>
MgErr CallExternal(F call) {
    if (!CatchesExceptions()) return call();
    return CallCatchingAll([](void* data) { return (*static_cast<F*>(data))(); }, &call, IsCodeMemory);
}

size_t CountOf(UHandle buffer, int32_t dimensions = 1) {  // 0 when the array is damaged
    if (!buffer) return 0;
    int32_t overflow = 0;
    const int64_t count = NArrayElts(std::max(dimensions, 1), reinterpret_cast<const int32_t*>(*buffer), &overflow);
    return overflow || count < 0 ? 0 : static_cast<size_t>(count);
}
bool IsText(int32_t kind) {
    return kind == kExtCStr || kind == kExtPStr;
}
bool IsArray(int32_t kind) {
    return kind == kExtArray || kind == kExtFlatArray || kind == kExtArrayPtr;
}

// Turns 32-bit elements into 64-bit ones in place, from the last one on.
void Widen(uint8_t* elements, size_t count, bool isSigned) {
    for (size_t i = count; i-- > 0;) {
        int32_t narrow;
        std::memcpy(&narrow, elements + 4 * i, 4);
        const int64_t wide = isSigned ? int64_t{narrow} : int64_t{static_cast<uint32_t>(narrow)};
        std::memcpy(elements + 8 * i, &wide, 8);
    }
}
void Compact(const uint8_t* wide, uint8_t* narrow, size_t count) {  // takes the low halves; works in place, too
    for (size_t i = 0; i < count; i++) std::memmove(narrow + 4 * i, wide + 8 * i, 4);
}

// Widens what a library gives back. It may have set a smaller count, but the buffer can't hold more than it has room
// for.
MgErr WidenResult(UHandle* value, int32_t offset, int32_t kind, int32_t flags) {
    if (!*value) return kErrNone;
    if (kind == kExtInt || kind == kExtUInt) {
        Widen(**value + offset, 1, kind == kExtInt);
        return kErrNone;
    }
    if (!IsArray(kind)) {
        DbgMsg(kDWarnInternal) << "Unhandled type in ExtFuncParamSizeWrapper: " << kind;
        return kErrNone;
    }
    const auto size = static_cast<size_t>(DSGetHandleSize(*value)), start = static_cast<size_t>(offset);
    const size_t told = CountOf(*value), count = std::min(told, size > start ? (size - start) / 4 : 0);
    if (count != told) *reinterpret_cast<int32_t*>(**value) = static_cast<int32_t>(count);
    if (const size_t needed = start + 8 * count; size < needed)
        if (const MgErr err = DSSetHandleSize(*value, needed)) return err;
    Widen(**value + offset, count, flags & kExtSigned);
    return kErrNone;
}

bool IsGuarded(UHandle buffer, size_t end, int32_t elementSize) {
    const size_t guard = GuardSize(elementSize);
    if (end + guard > static_cast<size_t>(DSGetHandleSize(buffer))) return false;
    const uint8_t* const bytes = *buffer + end;
    return std::all_of(bytes, bytes + guard, [](uint8_t one) { return one == kGuardByte; });
}

void StoreText(const std::string& text, int32_t kind, uint8_t* elements) {
    if (kind == kExtPStr) {
        const size_t length = std::min<size_t>(text.size(), 255);
        *elements = static_cast<uint8_t>(length);
        std::copy_n(text.data(), length, elements + 1);
    } else {
        std::copy(text.begin(), text.end(), elements);
        elements[text.size()] = 0;
    }
}

std::string NameOf(const DSTM* types, uint32_t index) {
    return PStrToStdString(types->Get(index).type.GetName());
}

}  // namespace

MgErr ExtFuncWrapper(ExtThunk thunk, int32_t hooks, int32_t catchMode, uint8_t* dataSpace, int32_t elementOffset,
                     uint64_t extra) {
    const KeptModes kept;
    auto* const element = reinterpret_cast<QE*>(dataSpace + elementOffset);
    EContext* const context = element->context;
    QE* const before = context ? context->externalCall : nullptr;
    if (context) context->externalCall = element;
    const auto call = [&] { return thunk(dataSpace, hooks, catchMode, dataSpace, elementOffset, extra); };
    const MgErr err = catchMode ? call() : CallExternal(call);
    // The call is over, and with it what it registered for its own abort.
    if (context) {
        RTSetCleanupProc(nullptr, nullptr, kCleanOnClumpAbort);
        context->externalCall = before;
    }
    return err;
}

MgErr ExtFuncCBWrapper(ExtCallback callback, int32_t, void** instanceData) {
    const KeptModes kept;
    return CallExternal([&] {
        callback(instanceData);
        return MgErr{kErrNone};
    });
}

MgErr ExtFuncParamSizeWrapper(UHandle source, UHandle* destination, int32_t least, int32_t sourceOffset,
                              int32_t destinationOffset, int32_t elementSize, int32_t kind, int32_t flags) try {
    if (!destination || sourceOffset < 0 || destinationOffset < 0 || elementSize < 1) return kErrBadArg;
    if (flags & kExtWiden) return WidenResult(destination, destinationOffset, kind, flags);
    const bool isText = IsText(kind), isCompacted = kind == kExtFlatArray && flags & kExtCompact;
    const size_t given = CountOf(source), count = std::max(given, static_cast<size_t>(std::max(least, 0))) + isText;
    const int32_t size = flags & kExtCompact ? 4 : elementSize;
    const size_t end = static_cast<size_t>(destinationOffset) + count * static_cast<size_t>(size);
    // The source may be the buffer itself, whose size changes; and texts move behind a length byte.
    const std::string text(isText && given ? reinterpret_cast<const char*>(*source) + sourceOffset : "",
                           isText ? given : 0);
    const bool isInPlace = source && source == *destination;
    if (isCompacted && isInPlace) Compact(*source + sourceOffset, *source + destinationOffset, given);
    if (const MgErr err = DSSetHSzOrNewHClr(destination, end + (flags & kExtGuard ? GuardSize(size) : 0))) return err;
    uint8_t* const elements = **destination + destinationOffset;
    *reinterpret_cast<int32_t*>(**destination) = static_cast<int32_t>(count);
    // Clears what the last call has left there.
    if (!given) std::memset(elements, 0, count * static_cast<size_t>(size));
    if (isText) StoreText(text, kind, elements);
    if (isCompacted && !isInPlace && given) Compact(*source + sourceOffset, elements, given);
    if (flags & kExtGuard) std::memset(**destination + end, kGuardByte, GuardSize(size));
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ExtFuncParamCheckGuardWrapper(UHandle buffer, int32_t, int32_t offset, int32_t elementSize) {
    return ExtFuncParamSrcCheckGuardWrapper(buffer, 1, offset, elementSize, kExtArray);
}

MgErr ExtFuncParamSrcGuardWrapper(UHandle source, UHandle* destination, int32_t dimensions, int32_t sourceOffset,
                                  int32_t destinationOffset, int32_t elementSize, int32_t kind, int32_t flags) try {
    if (!destination || sourceOffset < 0 || destinationOffset < 0 || elementSize < 1) return kErrBadArg;
    const bool isText = IsText(kind), isCompacted = IsArray(kind) && flags & kExtCompact;
    if (!source && !(isText && flags & kExtGuard)) return kErrNone;
    const size_t given = CountOf(source, dimensions);
    const auto from = static_cast<size_t>(sourceOffset), to = static_cast<size_t>(destinationOffset);
    const auto wide = static_cast<size_t>(elementSize);
    if (source && from + given * wide > static_cast<size_t>(DSGetHandleSize(source))) return kErrBadArg;
    const int32_t size = isCompacted ? 4 : elementSize;
    const size_t end = to + (given + isText) * static_cast<size_t>(size);
    const std::string text(isText && given ? reinterpret_cast<const char*>(*source) + from : "", isText ? given : 0);
    const bool isInPlace = source && source == *destination;
    if (isCompacted && isInPlace) Compact(*source + from, *source + to, given);
    if (const MgErr err = DSSetHSzOrNewHClr(destination, end + (flags & kExtGuard ? GuardSize(size) : 0))) return err;
    uint8_t* const elements = **destination + to;
    if (isText) {
        *reinterpret_cast<int32_t*>(**destination) = static_cast<int32_t>(given) + 1;
        StoreText(text, kind, elements);
    } else if (!isInPlace) {
        std::memcpy(**destination, *source, std::min({from, to, size_t{4} * static_cast<size_t>(dimensions)}));
        if (isCompacted)
            Compact(*source + from, elements, given);
        else
            std::memcpy(elements, *source + from, given * wide);
    }
    if (flags & kExtGuard) std::memset(**destination + end, kGuardByte, GuardSize(size));
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
MgErr ExtFuncParamSrcCheckGuardWrapper(UHandle buffer, int32_t dimensions, int32_t offset, int32_t elementSize,
                                       int32_t kind) {
    size_t count = CountOf(buffer, dimensions);
    if (!count && buffer && IsText(kind)) count = 1;
    if (!count) return kErrNone;
    return IsGuarded(buffer, static_cast<size_t>(offset) + count * static_cast<size_t>(elementSize), elementSize)
               ? MgErr{kErrNone}
               : kErrGuardDamaged;
}

int32_t ExtFuncResizeElementsInPlace(void* elements, int32_t count, int32_t flags) {
    auto* const bytes = static_cast<uint8_t*>(elements);
    const auto n = static_cast<size_t>(std::max(count, 0));
    if (flags & kExtCompact) {
        Compact(bytes, bytes, n);
        std::memset(bytes + 4 * n, 0, 4 * n);
    } else if (flags & kExtWiden) {
        Widen(bytes, n, flags & kExtSigned);
    }
    return 0;
}

void ExtFuncDWarnOnCorruption(MgErr err, Path library, const DSTM* types, uint32_t connector) {
    const PathRef path(library);
    DbgMsg(kDWarn) << "Got corruption with error " << err << " calling library " << path.ElementName().c_str()
                   << " function " << NameOf(types, connector).c_str() << ". Full path to library is " << path;
}
void ExtFuncWarnTerminalCorruption(const void* data, const DSTM* types, uint32_t connector, uint32_t terminal,
                                   Path library) {
    if (CheckMMGuardBytes(data, types->Get(terminal).type)) return;
    DbgMsg(kDWarn) << "Call Library Function Node '" << NameOf(types, connector).c_str()
                   << "' corrupted memory on terminal '" << NameOf(types, terminal).c_str()
                   << "'. Library Path: " << PathRef(library);
}

namespace {

// Finds a function by the name in the node, or by the name under which the library's functions are listed for people.
MgErr FindFunction(const ExtFuncState& state, LStrHandle name, const std::string& library, ExtProc* function) {
    *function = nullptr;
    const std::string wanted = LStrHandleToStdString(name);
    if (wanted.empty()) return kErrNone;
    const MgErr err = LoadExternalFunc(wanted.c_str(), state.library, function);
    if (!err) return kErrNone;
    AutoDSHandle<CPStrHandle> names;
    LStrArrayHandle symbols = nullptr;
    std::string symbol;
    if (!ListExternalLibFunctions(library.c_str(), names.Var(), &symbols) && names.Get() && symbols) {
        const uint8_t* text = (*names.Get())->str;
        for (int32_t i = 0; i < (*names.Get())->cnt && i < (*symbols)->cnt && symbol.empty(); i++, text += 1 + *text)
            if (PStrToStdString(text) == wanted) symbol = LStrHandleToStdString((*symbols)->elt[i]);
    }
    LStrArraySetSize(&symbols, 0);
    return symbol.empty() ? err : LoadExternalFunc(symbol.c_str(), state.library, function);
}

MgErr FindFunctions(const ExtFuncNode& node, const std::string& library, ExtFuncState* state) {
    MgErr err = FindFunction(*state, node.function, library, &state->function);
    for (size_t i = 0; !err && i < std::size(state->callbacks); i++)
        err = FindFunction(*state, node.callbacks[i], library, &state->callbacks[i]);
    return err;
}

MgErr CallBack(ExtFuncState* state, ExtProc callback) {
    return callback ? ExtFuncCBWrapper(reinterpret_cast<ExtCallback>(callback), static_cast<int32_t>(state->hooks),
                                       &state->instanceData)
                    : kErrNone;
}

void Forget(ExtFuncState* state) {  // unloads the library without calling it
    if (state->library) UnloadExternalLib(state->library);
    FDestroyPath(&state->path);
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&state->statusText));
    const uint32_t hooks = state->hooks;
    *state = {};
    state->hooks = hooks;
}

// Finds the file name here for a name such as "libfoo*.*".
PathRef Expanded(const PathRef& library) {
    if (!library.IsOfRootKind(PathRef::kAbsolute) || !library.Depth()) return library;
    std::string name = library.ElementName();
    return ExpandLibraryName(&name) ? PathRef(library).Replace(-1, name) : library;
}

MgErr LoadForNode(const PathRef& library, const ExtFuncNode& node, DSHeader* program, ExtFuncState* state) {
    const AutoPath path(library);
    std::string opened;
    MgErr err = LoadExternalLibReportName(path, &state->library, nullptr, &opened);
    if (!err) err = FindFunctions(node, opened, state);
    if (err) return err;
    if (library.ToString() != "Qarnix") LoadExternalFunc(kExtStatusFunction, state->library, &state->status);
    state->asksStatus = state->status != nullptr;
    if (state->asksStatus) err = ExtFuncCheckQXLibStatus(program, node.state);
    return err ? err : CallBack(state, state->callbacks[0]);
}

}  // namespace

MgErr ExtFuncDynLibWrapper(Path library, DSHeader* program, int32_t nodeOffset) {
    auto* const bytes = reinterpret_cast<uint8_t*>(program);
    const ExtFuncNode* const shared = SharedNodeAt(program, nodeOffset);
    const ExtFuncNode& node = shared ? *shared : *reinterpret_cast<const ExtFuncNode*>(bytes + nodeOffset);
    ExtFuncState& state = *reinterpret_cast<ExtFuncState*>(bytes + node.state);
    return TryMgErr([&]() -> MgErr {
        const PathRef wanted(library), loaded(state.path);
        const bool isNone = !library || FIsEmptyPath(library);  // not-a-path is a library that can't be found
        if (state.library && wanted.Compare(loaded, PathRef::kExact)) return kErrNone;
        const bool isSame = state.library && !isNone && Expanded(wanted).Compare(Expanded(loaded), PathRef::kExact);
        if (!isSame) {
            if (state.library) CallBack(&state, state.callbacks[1]);
            Forget(&state);
            if (isNone) return kErrNone;
            if (const MgErr err = LoadForNode(Expanded(wanted), node, program, &state)) {
                Forget(&state);
                return err;
            }
        }
        return wanted.CopyToPath(&state.path);
    });
}

MgErr ExtFuncCheckQXLibStatus(DSHeader* program, int32_t stateOffset) {
    ExtFuncState& state = *reinterpret_cast<ExtFuncState*>(reinterpret_cast<uint8_t*>(program) + stateOffset);
    if (!state.asksStatus || !state.status) {
        DbgMsg(kDWarn) << "ExtFuncCheckQXLibStatus called at the wrong time";
        return kErrNone;
    }
    if (IsUIThreadContext()) {  // the library may take its time
        DbgMsg(kDPrintf) << "Skipping call to QXDLLStatus from UIThread";
        return kErrNone;
    }
    using Status = MgErr (*)(char* text, int32_t room, int32_t reserved);
    char text[256] = {};
    const KeptModes kept;
    state.statusCode = CallExternal(
        [&] { return reinterpret_cast<Status>(state.status)(text, static_cast<int32_t>(sizeof text) - 1, 0); });
    text[sizeof text - 1] = 0;
    SetText(&state.statusText, text);
    state.asksStatus = false;
    return state.statusCode;
}
