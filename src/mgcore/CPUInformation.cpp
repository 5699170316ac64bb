#include "mgcore/CPUInformation.h"

#include <dlfcn.h>

#include <string>

#include "mgcore/CPULibrary.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"

static void* gLibrary;
static CPULibraryEntries gEntries;

template <class Entry>
static bool Find(Entry& entry, const char* name) {
    entry = reinterpret_cast<Entry>(dlsym(gLibrary, name));
    return entry != nullptr;
}

template <class Entry>
static void Require(Entry& entry, const char* name) {
    if (!Find(entry, name)) DbgMsg(kDAbort) << "Unable to locate function " << name << "() in libzdCPULib.so.";
}

void LoadCPUInfoLibrary() {
    if (gLibrary) return;
    std::string path = MGGetAppPath();
    path.erase(path.rfind('/') + 1);
    path += "libzdCPULib.so";
    gLibrary = dlopen(path.c_str(), RTLD_NOW);
    if (!gLibrary) {
        DbgMsg(kDAbort) << "Unable to load libzdCPULib.so from " << path.c_str();
        return;
    }
    Require(gEntries.CurrProcessorID, "CurrProcessorID");
    Require(gEntries.GetMachineDescription, "GetMachineDescription");
    Require(gEntries.NumLogicalProcessors, "NumLogicalProcessors");
    if (!Find(gEntries.SetCPUInfoErrorReportCallback, "SetCPUInfoErrorReportCallback")) {
        DbgMsg(kDWarn) << "Unable to locate function SetCPUInfoErrorReportCallback() in libzdCPULib.so. Errors from "
                          "the library will not be reported.";
    }
}

void UnloadCPUInfoLibrary() {
    if (!gLibrary) return;
    gEntries = {};
    dlclose(gLibrary);
    gLibrary = nullptr;
}

uint32_t GetCurrentProcessorID(uint8_t kind) {
    return gEntries.CurrProcessorID(kind);
}
