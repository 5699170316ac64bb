/*
 * Turns a description file into a loaded library with its callbacks, value type and picture, and
 * keeps the result under the file's name. LoadPlugInLibrary reads the description, loads the
 * library and calls its first function under a guard; only then are type and picture fetched and
 * the entry stored. A later request for the same name gets the stored entry, and FindPlugInLibrary
 * looks there without loading. Success and a thrown exception are kept, while other refusals leave
 * no entry. The service at the end gives everything back.
 */
#include "controls/PlugInLibraries.h"

#include <list>

#include "archives/ArchiveReading.h"
#include "extcode/CrashGuard.h"
#include "extcode/ExternalCode.h"
#include "extcode/LibraryExceptions.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/Images.h"
#include "saveload/ConPaneFromFile.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"

namespace {

struct LoadedLibrary : PlugInLibrary {
    ExtLib_t* library;
    MgErr result;  // kErrExternalException: its first function has thrown, and isn't called again
};
// Callers keep pointers to the entries, so this must be a container that doesn't move them when
// another library is added.
std::list<LoadedLibrary>& gLibraries = *new std::list<LoadedLibrary>;  // panels may go after static objects

// Finds entries whose first function has thrown as well. The callers have to look at result.
LoadedLibrary* Find(const std::string& name) {
    const auto hasName = [&](const LoadedLibrary& one) { return one.name == name; };
    const auto found = std::find_if(gLibraries.begin(), gLibraries.end(), hasName);
    return found == gLibraries.end() ? nullptr : &*found;
}

struct Description {  // the lines of the file; its first line only says what the file is
    int32_t number;
    std::string library, function, typeDefinition;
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
    // A file that holds the signature and nothing else is refused here too.
    if (size <= kSignature.size() || size > kMostBytes) {
        DbgMsg(kDWarnInternal) << "what is in this file?";
        return kErrGeneric;
    }
    const std::string text(reinterpret_cast<const char*>(*bytes.Get()), size);
    std::vector<std::string> lines;
    // Empty pieces are dropped, so "\r\n" counts as one line end, and blank lines don't shift the
    // numbers of those that follow.
    SplitString(text, "\r\n", &lines, kDropEmptyPieces);
    if (!text.starts_with(kSignature) || lines.size() < kLines) return kErrGeneric;
    if (lines[kLibrary].size() > kMostLetters || lines[kFunction].size() > kMostLetters) {
        DbgMsg(kDWarnInternal) << (lines[kLibrary].size() > kMostLetters ? "BIG file name" : "BIG func name");
        return kErrNoMemory;
    }
    *out = {atoi(lines[kNumber].c_str()), lines[kLibrary], lines[kFunction], lines[kTypeDefinition]};
    return kErrNone;
}

MgErr LoadLibrary(const std::string& folder, const Description& its, ExtLib_t** library, ExtProc* function) {
    // The description's folder comes first. Only when nothing is found there is the bare name
    // tried, which leaves the place to the loader; a library that is there but fails to load isn't
    // replaced by another one.
    MgErr err = LoadExternalLib((folder + '/' + its.library).c_str(), library, nullptr);
    if (err == kErrNotFound) err = LoadExternalLib(its.library.c_str(), library, nullptr);
    if (err) return err;
    err = LoadExternalFunc(its.function.c_str(), *library, function);
    // Without its function the library is of no use, and the caller gets no handle that it would
    // have to unload.
    if (err) UnloadExternalLib(*library);
    return err;
}

// CallGuarded passes a single pointer, so the arguments travel in this record, and the library
// fills the callbacks inside it.
struct FirstCall {
    MgErr (*function)(const char* product, uint32_t version, int32_t number, PlugInCallbacks* callbacks, uint32_t size);
    int32_t number;
    PlugInCallbacks callbacks;
};
MgErr CallFirst(void* data) {
    auto& call = *static_cast<FirstCall*>(data);
    return call.function("Qarnix", kRunningVersion, call.number, &call.callbacks, sizeof call.callbacks);
}

TDImpPtr TypeInFile(const PathRef& typeDefinition, uint64_t context) {
    // A missing or unreadable type becomes void, so an entry has a type in either case.
    const TDImpPtr type = GetVIConPaneTDRFromFile(context, AutoPath(typeDefinition));
    return type ? type : TDImpPtr(GetVoidTDR());
}
int32_t ImageInFile(const PathRef& file) {
    int32_t image = 0;
    // The picture is optional: any failure gives 0 and doesn't stop the library from loading.
    return file.IsFile() && !IGetFile(AutoPath(file), &image, 0) ? image : 0;
}

}  // namespace

MgErr LoadPlugInLibrary(const PathRef& description, uint64_t context, const PlugInLibrary** library) {
    *library = nullptr;
    // The key is the name without its folder. Two files of the same name in different folders
    // share one entry, the one that was loaded first.
    const std::string name = description.ElementName();
    LoadedLibrary* its = Find(name);
    if (!its) {
        const PathRef folder = description.Parent();
        Description says;
        LoadedLibrary loaded;
        ExtProc function = nullptr;
        if (const MgErr err = ReadDescription(description, &says)) return err;
        if (const MgErr err = LoadLibrary(folder.ToString(PathRefFormatUnix()), says, &loaded.library, &function))
            return err;
        // The callbacks start out empty, so those that the library doesn't fill in stay null.
        FirstCall call = {reinterpret_cast<decltype(FirstCall::function)>(function), says.number, {}};
        loaded.result = CallGuarded(CallFirst, &call);
        // A library that refuses, as a licence or a device is missing, is asked again. It stays loaded, since it may
        // have started threads.
        if (loaded.result && loaded.result != kErrExternalException) return loaded.result;
        // A library that has thrown gets here too. Its entry is what keeps it from being called
        // again.
        loaded.name = name;
        loaded.file = says.library;
        loaded.function = says.function;
        loaded.callbacks = call.callbacks;
        loaded.type = TypeInFile(PathRef(folder).Append(says.typeDefinition), context);
        loaded.picture = ImageInFile(PathRef(folder).Append(name + ".png"));
        its = &gLibraries.emplace_back(std::move(loaded));
    }
    // The pointer is given only with success; after an exception the caller gets the kept error
    // and null.
    if (!its->result) *library = its;
    return its->result;
}
const PlugInLibrary* FindPlugInLibrary(const std::string& name) {
    const LoadedLibrary* const its = Find(name);
    return its && !its->result ? its : nullptr;
}

class PlugInLibrariesService final : public RefcountedServiceObject_T<PlugInLibrariesService> {
    const char* GetName() const override { return "PlugInLibraries"; }
    MgErr Uninitialize() override {
        for (const LoadedLibrary& one : gLibraries) {
            // A library that has thrown stays in memory, but its picture is released like the
            // others. Clearing the list makes every pointer that was given out invalid, so no
            // control may use one after this.
            if (one.result != kErrExternalException) UnloadExternalLib(one.library);
            IRelease(one.picture);
        }
        gLibraries.clear();
        return kErrNone;
    }
};
IServiceObject* GetPlugInLibrariesService() {
    return PlugInLibrariesService::Instance();
}
