/*
 * Loads libzdCPULib.so, resolves its functions into gEntries and answers questions about the
 * machine through one shared DefCPUInfo, made on first use. That object copies the plain numbers
 * when it is made and passes Query on to the library's machine description. Loading discards an
 * object made earlier, and unloading destroys the object before it closes the library, whose code
 * the object still needs.
 */
#include "mgcore/CPUInformation.h"

#include <dlfcn.h>

#include <cstdio>
#include <iterator>
#include <string>

#include "mgcore/CPULibrary.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/ProcessLocations.h"
#include "qxrt/Files.h"

static void* gLibrary;
static CPULibraryEntries gEntries;

template <class Entry>
static bool Find(Entry& entry, const char* name) {
    // A missing name leaves the entry null, which DefCPUInfo tests before it calls an optional
    // function.
    entry = reinterpret_cast<Entry>(dlsym(gLibrary, name));
    return entry != nullptr;
}

template <class Entry>
static bool Require(Entry& entry, const char* name) {
    if (Find(entry, name)) return true;
    DbgMsg(kDWarn) << "Unable to locate function " << name << "() in libzdCPULib.so.";
    return false;
}

static void ForgetCPUInfo();

// The library lies beside the run-time engine; development environments have it in the folder of their resources.
static std::string LibraryPath() {
    const bool isRunTime = MGGetIsRunTime(nullptr) || MGGetIsFullFeatureRunTime(nullptr);
    char program[kProcessPathSize] = "";
    if (!isRunTime) FAppCStr(program, sizeof program);
    std::string path = isRunTime ? MGGetAppPath() : program;
    // Cuts the file name but keeps the slash: "/opt/app/main" becomes "/opt/app/", then
    // "/opt/app/resource/libzdCPULib.so" in a development environment. Without a slash, npos + 1
    // is 0, so the whole string goes and a relative path remains.
    path.erase(path.rfind('/') + 1);
    return path + (isRunTime ? "" : "resource/") + "libzdCPULib.so";
}

static MgErr CannotStartWithout(const std::string& path) {
    fprintf(stderr, "Qarnix cannot start without \"%s\".\n", path.c_str());
    return kErrNotFound;
}

MgErr LoadCPUInfoLibrary() {
    if (gLibrary) return kErrNone;
    const std::string path = LibraryPath();
    gLibrary = dlopen(path.c_str(), RTLD_NOW);
    if (!gLibrary) {
        DbgMsg(kDWarn) << "Unable to load libzdCPULib.so from " << path.c_str();
        return CannotStartWithout(path);
    }
    ForgetCPUInfo();  // an object from before the library was loaded knows nothing
    // The engine can't do without these three, and the first one missing ends the search. The
    // callback below is optional and costs only a warning.
    if (!Require(gEntries.CurrProcessorID, "CurrProcessorID") ||
        !Require(gEntries.GetMachineDescription, "GetMachineDescription") ||
        !Require(gEntries.NumLogicalProcessors, "NumLogicalProcessors"))
        return CannotStartWithout(path);
    if (!Find(gEntries.SetCPUInfoErrorReportCallback, "SetCPUInfoErrorReportCallback")) {
        DbgMsg(kDWarn) << "Unable to locate function SetCPUInfoErrorReportCallback() in libzdCPULib.so. Errors from "
                          "the library will not be reported.";
    }
    return kErrNone;
}

const char* GetCPUArchName(uint32_t code) {
    static constexpr const char* kNames[] = {"InvalidCPU", "68K",   "PowerPC", "X86", "Sparc", "PARisc",
                                             "MIPS",       "Alpha", "ARM",     "x64", "PIC"};
    // The position in the table is the code: 9, kCPUTypeX64, gives "x64", and 11 is the first
    // unknown one.
    return code < std::size(kNames) ? kNames[code] : "<unknown value>";
}

namespace {

int32_t SeverityOf(int32_t level) {
    // Levels 1 to 4 are passed on unchanged; anything else becomes 0.
    return level >= 1 && level <= 4 ? level : 0;
}

// Turns a message of the library into one of the engine.
void ReportError(int32_t level, const char* text) {
    // This callback gets no source position, so a fixed name and line stand in for it.
    DebugStream("CPUInformation", 97, SeverityOf(level)) << text;
}
void ReportDetailedError(int32_t level, const char* file, int32_t line, void*, const char* text) {
    DebugStream(file, line, SeverityOf(level)) << text;
}

class DefCPUInfo final : public CPUInformation {
public:
    DefCPUInfo() {
        // Returning early, here or without a description, leaves the initial values: one
        // processor, core and package, and one byte of memory.
        if (!gLibrary) return;
        // The detailed callback is preferred because it names the file and line. Either is set
        // before the description is requested, so that errors of that call can be reported too.
        if (Find(gEntries.SetCPUInfoDetailedErrorReportCallback, "SetCPUInfoDetailedErrorReportCallback"))
            gEntries.SetCPUInfoDetailedErrorReportCallback(ReportDetailedError);
        else if (gEntries.SetCPUInfoErrorReportCallback)
            gEntries.SetCPUInfoErrorReportCallback(ReportError);
        m_machine = gEntries.GetMachineDescription ? gEntries.GetMachineDescription() : nullptr;
        if (!m_machine) return;
        m_logicalCPUs = m_machine->NumLogicalProcessors();
        m_memoryBytes = m_machine->MemoryBytes();
        m_packages = m_machine->NumPackages();
        // Only the low 8 bits hold the count: 0x108 means 8 cores, which with 2 packages makes 16.
        // Without this leaf m_cores stays 1.
        if (const CPUFeatureLeaf* topology = m_machine->GetLeaf(kCPUTopologyLeaf))
            m_cores = (topology->CoresPerPackage() & 0xFF) * m_packages;
    }
    ~DefCPUInfo() override {
        // The description belongs to this object, and Release is code of the library, so this must
        // run before dlclose.
        if (m_machine) m_machine->Release();
    }
    uint32_t GetCPUType() const override { return kCPUTypeX64; }
    const char* GetCPUArchName() const override { return ::GetCPUArchName(kCPUTypeX64); }
    uint32_t GetNumLogicalCPUs() const override { return m_logicalCPUs; }
    uint32_t GetNumCores() const override { return m_cores; }
    uint32_t GetNumPackages() const override { return m_packages; }
    uint64_t GetMemoryBytes() const override { return m_memoryBytes; }
    uint64_t Query(uint32_t selector, void* argument) const override {
        return m_machine ? m_machine->Query(selector, argument) : 0;
    }
    const CPUMachineDescription* GetMachineDescription() const override { return m_machine; }
    void PrintCPUInfo(DebugStream& stream) const override {
        stream << "CPUArch: " << GetCPUArchName() << ", NumLogicalCPUs: " << m_logicalCPUs;
    }

private:
    CPUMachineDescription* m_machine = nullptr;
    uint32_t m_logicalCPUs = 1, m_cores = 1, m_packages = 1;
    uint64_t m_memoryBytes = 1;
};

DefCPUInfo* gCPUInfo;  // guarded by the lock of the singletons

}  // namespace

static void ForgetCPUInfo() {
    // Pointers that GetCPUInfo gave out earlier are invalid after this.
    MGSingletonLock lock;
    delete gCPUInfo;
    __atomic_store_n(&gCPUInfo, nullptr, __ATOMIC_RELEASE);
}

const CPUInformation* GetCPUInfo() {
    // The usual path takes no lock: the acquire pairs with the release below, so whoever sees the
    // pointer also sees a finished object. The second test, under the lock, keeps two threads from
    // each making one.
    if (const DefCPUInfo* info = __atomic_load_n(&gCPUInfo, __ATOMIC_ACQUIRE)) return info;
    MGSingletonLock lock;
    if (!gCPUInfo) __atomic_store_n(&gCPUInfo, new DefCPUInfo, __ATOMIC_RELEASE);
    return gCPUInfo;
}

void UnloadCPUInfoLibrary() {
    ForgetCPUInfo();
    if (!gLibrary) return;
    // The entries point into the library and would dangle once it is closed.
    gEntries = {};
    dlclose(gLibrary);
    gLibrary = nullptr;
}

uint32_t GetCurrentProcessorID(uint8_t kind) {
    return gEntries.CurrProcessorID(kind);
}
