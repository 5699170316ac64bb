#include "execsupp/UniversalEscapeHatch.h"

#include <map>
#include <mutex>

#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"

namespace {

constexpr uint32_t kVersion = 20;

int64_t EscapeHatchNoOp(uint64_t, uint64_t, uint64_t) {
    return kErrNone;
}
int64_t EscapeHatchTestEcho(uint64_t a, uint64_t b, uint64_t c) {
    if (!c) return kErrBadArg;
    char text[128];
    SPrintfN(text, sizeof text, "TestEcho (1); flags=0x%Ix; input=0x%Ix; output=0x%Ix", a, b, c);
    return CToLHStr(text, reinterpret_cast<LStrHandle*>(c));
}
int64_t EscapeHatchVersion(uint64_t, uint64_t, uint64_t c) {
    if (!c) return kErrBadArg;
    *reinterpret_cast<uint32_t*>(c) = kVersion;
    return kErrNone;
}

std::mutex gMutex;  // guards the functions, and is free while one runs
std::map<int32_t, UniversalEscapeHatch::Function>& Functions() {
    static auto* functions = new std::map<int32_t, UniversalEscapeHatch::Function>{
        {0, EscapeHatchNoOp}, {1, EscapeHatchTestEcho}, {2, EscapeHatchVersion}};
    return *functions;
}

}  // namespace

void UniversalEscapeHatch::RegisterImplementation(int32_t selector, Function function) {
    try {
        const std::lock_guard hold(gMutex);
        Functions()[selector] = function;
    } catch (const std::exception& e) {
        DbgMsg(kDPrintf) << "UniversalEscapeHatch::RegisterImplementation; caught exception: what=\"" << e.what()
                         << "\"";
    }
}

int64_t runtime_ueh(int32_t selector, uint64_t a, uint64_t b, uint64_t c) {
    try {
        UniversalEscapeHatch::Function function = nullptr;
        {
            const std::lock_guard hold(gMutex);
            if (const auto found = Functions().find(selector); found != Functions().end()) function = found->second;
        }
        return function ? function(a, b, c) : int64_t{kErrTypeNotSupported};
    } catch (const std::exception&) {
        return kErrTypeNotSupported;
    }
}
