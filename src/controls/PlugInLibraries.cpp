#include "controls/PlugInLibraries.h"

#include <list>

#include "archives/ArchiveReading.h"
#include "extcode/CrashGuard.h"
#include "extcode/ExternalCode.h"
#include "extcode/LibraryExceptions.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"

namespace {

struct PlugInLibrary {
    std::string name;  // of its description file
    ExtLib_t* library;
    PlugInCallbacks callbacks;
    MgErr result;  // of its first function
};
std::list<PlugInLibrary>& gLibraries = *new std::list<PlugInLibrary>;  // panels may go after static objects

// The first line only says what the file is, and the last one is for who makes new controls.
struct Description {
    int32_t number;
    std::string library, function;
};
MgErr ReadDescription(const PathRef& file, Description* out) {
    constexpr std::string_view kSignature = "PlugInControl";
    constexpr size_t kMostBytes = 9999, kMostLetters = 255;
    enum Line : size_t { kNumber = 1, kLibrary, kFunction, kTypeDefinition, kLines };
    AutoDSHandle<> bytes;
    if (const MgErr err = ReadWholeFile(AutoPath(file), bytes.Var())) {
        DbgMsg(kDPrintf) << "Couldn't open plugin file";
        return err;
    }
    const size_t size = DSGetHandleSize(bytes.Get());
    if (size <= kSignature.size() || size > kMostBytes) {
        DbgMsg(kDWarnInternal) << "what is in this file?";
        return kErrGeneric;
    }
    const std::string text(reinterpret_cast<const char*>(*bytes.Get()), size);
    std::vector<std::string> lines;
    SplitString(text, "\r\n", &lines, kDropEmptyPieces);
    if (!text.starts_with(kSignature) || lines.size() < kLines) return kErrGeneric;
    if (lines[kLibrary].size() > kMostLetters || lines[kFunction].size() > kMostLetters) {
        DbgMsg(kDWarnInternal) << (lines[kLibrary].size() > kMostLetters ? "BIG file name" : "BIG func name");
        return kErrNoMemory;
    }
    *out = {atoi(lines[kNumber].c_str()), lines[kLibrary], lines[kFunction]};
    return kErrNone;
}

MgErr LoadLibrary(const std::string& folder, const Description& its, ExtLib_t** library, ExtProc* function) {
    MgErr err = LoadExternalLib((folder + '/' + its.library).c_str(), library, nullptr);
    if (err == kErrNoLibrary) err = LoadExternalLib(its.library.c_str(), library, nullptr);
    if (err) return err;
    err = LoadExternalFunc(its.function.c_str(), *library, function);
    if (err) UnloadExternalLib(*library);
    return err;
}

struct FirstCall {
    MgErr (*function)(const char* product, uint32_t version, int32_t number, PlugInCallbacks* callbacks, uint32_t size);
    int32_t number;
    PlugInCallbacks callbacks;
};
MgErr CallFirst(void* data) {
    constexpr uint32_t kVersion = 0x22308000;
    auto& call = *static_cast<FirstCall*>(data);
    return call.function("Qarnix", kVersion, call.number, &call.callbacks, sizeof call.callbacks);
}

}  // namespace

MgErr LoadPlugInLibrary(const PathRef& description, const PlugInCallbacks** callbacks) {
    *callbacks = nullptr;
    const std::string name = description.ElementName();
    const auto hasName = [&](const PlugInLibrary& one) { return one.name == name; };
    auto found = std::find_if(gLibraries.begin(), gLibraries.end(), hasName);
    if (found == gLibraries.end()) {
        Description its;
        ExtLib_t* library = nullptr;
        ExtProc function = nullptr;
        if (const MgErr err = ReadDescription(description, &its)) return err;
        if (const MgErr err = LoadLibrary(description.Parent().ToString(PathRefFormatUnix()), its, &library, &function))
            return err;
        FirstCall call = {reinterpret_cast<decltype(FirstCall::function)>(function), its.number, {}};
        const MgErr result = CallGuarded(CallFirst, &call);
        found = gLibraries.insert(gLibraries.end(), {name, library, call.callbacks, result});
    }
    if (!found->result) *callbacks = &found->callbacks;
    return found->result;
}

void UnloadPlugInLibraries() {
    for (const PlugInLibrary& one : gLibraries)
        if (one.result != kErrExternalException) UnloadExternalLib(one.library);
    gLibraries.clear();
}
