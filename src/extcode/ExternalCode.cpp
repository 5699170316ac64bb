#include "extcode/ExternalCode.h"

#include <dlfcn.h>
#include <elf.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <new>
#include <vector>

#include "extcode/LibraryExceptions.h"
#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StaticObjects.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"

namespace {

constexpr char kEngineName[] = "Qarnix";
// Stands for a library without functions. Hosts may use it for one that they don't have.
ExtLib_t* const kEmptyLibrary = reinterpret_cast<ExtLib_t*>(1);
void* gProgram;  // the engine's own library, while the service is running

std::string EngineFolder() {
    char path[kProcessPathSize];
    if (!GetSharedLibPath(path, reinterpret_cast<const void*>(&LoadLibFromResDir))) return {};
    const std::string library = path;
    return library.substr(0, library.rfind('/') + 1);
}

std::string WithLib(const std::string& name) {
    const size_t file = name.rfind('/') + 1;  // 0 when there is no folder
    const std::string own = name.substr(file);
    return own.size() < 4 || own.starts_with("lib") || !own.ends_with(".so") ? std::string()
                                                                             : name.substr(0, file) + "lib" + own;
}

// The names that the library may have on this platform, beginning with the given one.
std::vector<std::string> NamesHere(const std::string& name) {
    std::string so = name;
    if (so.ends_with(".dll")) so.replace(so.size() - 4, 4, ".so");
    std::vector<std::string> names{name, WithLib(name)};
    if (so != name) names.insert(names.end(), {so, WithLib(so)});
    std::erase(names, std::string());
    return names;
}

// Reads from an open file; false when it has less.
bool ReadAt(std::ifstream& file, uint64_t size, uint64_t at, void* to, uint64_t count) {
    if (at > size || count > size - at) return false;
    file.seekg(static_cast<std::streamoff>(at));
    return !!file.read(static_cast<char*>(to), static_cast<std::streamsize>(count));
}

constexpr char kIsCut[] = ": only a part of the file is there";  // the system's "file too short" is also for texts
// Whether a file is shorter than its header says, as after half a copy. The system's loader would end the process.
bool IsCut(const std::string& path) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file || path.find('/') == std::string::npos) return false;  // other names are looked up by the loader
    const auto size = static_cast<uint64_t>(file.tellg());
    Elf64_Ehdr header;
    Elf64_Phdr part;
    if (!ReadAt(file, size, 0, &header, std::min<uint64_t>(size, sizeof header)) ||
        std::memcmp(header.e_ident, ELFMAG, std::min<uint64_t>(size, SELFMAG)))
        return false;  // a script for linkers, or a link that was copied as its text
    if (size < sizeof header) return true;
    if (header.e_phentsize != sizeof part) return false;
    for (uint64_t i = 0; i < header.e_phnum; i++) {
        if (!ReadAt(file, size, header.e_phoff + i * sizeof part, &part, sizeof part)) return true;
        if (part.p_type == PT_LOAD && (part.p_offset > size || part.p_filesz > size - part.p_offset)) return true;
    }
    return false;
}

void* OpenLibrary(const std::string& name, std::string* opened, std::string* error) {
    const KeptModes kept;
    for (const std::string& one : NamesHere(name)) {
        if (IsCut(one)) {
            *error = one + kIsCut;
            continue;
        }
        if (void* const library = dlopen(one.c_str(), RTLD_NOW)) {
            if (opened) *opened = one;
            WatchExceptionsOf(library);
            StayFirstAtExit();
            return library;
        }
        const char* const text = dlerror();
        if (error->empty() && text) *error = text;  // keeps the error for the given name
    }
    return nullptr;
}

MgErr Classify(const std::string& error, const std::string& name) {
    const auto has = [&error](const std::string& text) { return error.find(text) != std::string::npos; };
    if (has("unknown file type")) return kErrNotOnThisPlatform;
    if (has("undefined symbol") || has("symbol not found") || has(kIsCut)) return kErrWrongFileType;
    // The system says it in the language of its user.
    return has(std::strerror(ENOENT)) && !has(name) ? kErrWrongFileType : MgErr{kErrNotFound};
}

MgErr Load(const std::string& name, ExtLib_t** library, PStr errorText, std::string* opened) {
    if (errorText) errorText[0] = 0;
    *library = nullptr;
    if (name == kEngineName) {
        *library = static_cast<ExtLib_t*>(gProgram);
        if (!gProgram) DbgMsg(kDPrintf) << "Can't open program handle \"Qarnix\"";
        return gProgram ? kErrNone : MgErr{kErrNotSupported};
    }
    std::string error;
    void* found = OpenLibrary(name, opened, &error);
    if (!found && !name.starts_with('/')) found = OpenLibrary(EngineFolder() + name, opened, &error);
    *library = static_cast<ExtLib_t*>(found);
    if (found) return kErrNone;
    DbgMsg(kDPrintf) << error.c_str();
    if (errorText) StdStringToPStr(error, errorText);
    return Classify(error, name);
}

// Reads the names of the functions that a library of this platform exports, sorted.
MgErr ReadFunctions(const char* path, std::vector<std::string>* names) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) return kErrNone;
    const auto size = static_cast<uint64_t>(file.tellg());
    const auto read = [&](uint64_t at, void* to, uint64_t count) { return ReadAt(file, size, at, to, count); };
    Elf64_Ehdr header;
    if (!read(0, &header, sizeof header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) ||
        header.e_machine != EM_X86_64)
        return kErrNotSupported;
    std::vector<Elf64_Shdr> sections(header.e_shnum);
    if (header.e_shentsize != sizeof(Elf64_Shdr) ||
        !read(header.e_shoff, sections.data(), sections.size() * sizeof(Elf64_Shdr)))
        return kErrNone;
    for (const Elf64_Shdr& section : sections) {
        if (section.sh_type != SHT_DYNSYM || section.sh_link >= sections.size() || section.sh_size > size) continue;
        const Elf64_Shdr& strings = sections[section.sh_link];
        std::vector<Elf64_Sym> symbols(section.sh_size / sizeof(Elf64_Sym));
        if (strings.sh_size > size || !strings.sh_size) continue;
        std::string texts(strings.sh_size, '\0');
        if (!read(section.sh_offset, symbols.data(), symbols.size() * sizeof(Elf64_Sym)) ||
            !read(strings.sh_offset, texts.data(), texts.size()))
            continue;
        texts.back() = '\0';
        for (const Elf64_Sym& symbol : symbols) {
            const bool isCode = symbol.st_shndx && symbol.st_shndx < sections.size() &&
                                sections[symbol.st_shndx].sh_flags & SHF_EXECINSTR;
            if (isCode && ELF64_ST_BIND(symbol.st_info) == STB_GLOBAL && symbol.st_name < texts.size())
                names->push_back(texts.data() + symbol.st_name);
        }
    }
    std::sort(names->begin(), names->end());
    return kErrNone;
}

// The readable name of a function: "baz" for "_Z3bazi"; empty for functions of classes and namespaces.
std::string DisplayName(std::string name) {
    if (name.starts_with('_')) name.erase(0, 1);
    if (name.starts_with("ZN")) return {};
    if (name.starts_with('Z')) {
        size_t at = 1, count = 0;
        for (; at < name.size() && IsDigit(name[at]) && count < name.size(); at++)
            count = count * 10 + static_cast<size_t>(name[at] - '0');
        if (count) name = name.substr(at, count);
    }
    return name.substr(0, 255);
}

class ExternalCode_Service final : public RefcountedServiceObject_T<ExternalCode_Service> {
    const char* GetName() const override { return "ExternalCode"; }
    MgErr Initialize() override {
        // Finds the engine's library under the name by which it was loaded: its file may have been replaced, and would
        // be loaded as a second engine.
        Dl_info own;
        if (dladdr(reinterpret_cast<const void*>(&LoadLibFromResDir), &own))
            gProgram = dlopen(own.dli_fname, RTLD_NOW | RTLD_NOLOAD);
        if (!gProgram) gProgram = dlopen(nullptr, RTLD_NOW);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        UnwatchExceptions();
        if (gProgram) dlclose(gProgram);
        gProgram = nullptr;
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetExternalCodeService() {
    return ExternalCode_Service::Instance();
}

MgErr LoadExternalLib(const char* name, ExtLib_t** library, PStr errorText) {
    return Load(name, library, errorText, nullptr);
}
MgErr LoadExternalLibByPath(Path path, ExtLib_t** library, PStr errorText) {
    return LoadExternalLibReportName(path, library, errorText, nullptr);
}
MgErr LoadExternalLibReportName(Path path, ExtLib_t** library, PStr errorText, std::string* opened) {
    *library = nullptr;
    char* text = nullptr;
    if (const MgErr err = FPathToCStrPtr(path, &text)) return err;
    const AutoDSPtr<char> owner(text);
    return Load(text, library, errorText, opened);
}

MgErr LoadExternalLibByAnyName(const std::string& name, ExtLib_t** library, PStr errorText) {
    MgErr err = kErrNotFound;
    for (const std::string& one : NamesHere(name)) {
        err = Load(one, library, errorText, nullptr);
        // The text begins with the file that is at fault. It may be another one, which the library needs.
        const std::string why = PStrToStdString(errorText);
        if (err == kErrNotFound && why.find(one) > why.find(": ")) err = kErrWrongFileType;
        if (err != kErrNotFound) break;
    }
    return err;
}

bool IsOfOtherFile(ExtLib_t* library, const std::string& path) {
    struct stat own, other;
    link_map* loaded = nullptr;
    const std::vector<std::string> names = NamesHere(path);
    if (std::ranges::none_of(names, [&](const std::string& one) { return !stat(one.c_str(), &other); })) return false;
    if (!library) return true;
    return !dlinfo(library, RTLD_DI_LINKMAP, &loaded) && !stat(loaded->l_name, &own) &&
           (own.st_dev != other.st_dev || own.st_ino != other.st_ino);
}

// The path of one of the engine's own files; null when memory runs out.
static Path OwnFile(const char* fileName) {
    Path path = FEmptyPath(nullptr);
    uint8_t name[256];
    CToPStr(fileName, name);
    if (path && (FResDir(path) || FAppendName(path, name))) FDestroyPath(&path);
    return path;
}

MgErr InitExtCode() {
    return kErrNone;
}
void UninitExtCode() {}
MgErr LoadLibFromResDir(const char* fileName, ExtLib_t** library) {
    *library = nullptr;
    Path path = OwnFile(fileName);
    if (!path) return kErrNoMemory;
    const MgErr err = LoadExternalLibByPath(path, library, nullptr);
    FDestroyPath(&path);
    return err;
}

MgErr FindExternalLibFile(const char* fileName) {
    static const std::vector<std::string> folders = [] {
        std::vector<std::string> all;
        if (const char* const set = getenv("LD_LIBRARY_PATH")) SplitString(set, ":", &all, kDropEmptyPieces);
        std::ifstream list("/etc/ld.so.conf");
        for (std::string line; std::getline(list, line);)
            if (!line.empty()) all.push_back(line);
        all.insert(all.end(), {"/usr/lib", "/lib"});
        return all;
    }();
    const std::string file = std::string("/") + fileName;
    if (std::any_of(folders.begin(), folders.end(),
                    [&file](const std::string& folder) { return !access((folder + file).c_str(), R_OK); }))
        return kErrNone;
    Path own = OwnFile(fileName);
    const bool found = own && FExists(own) == 1;
    if (own) FDestroyPath(&own);
    return found ? kErrNone : MgErr{kErrNotFound};
}

MgErr LoadExternalFunc(const char* name, ExtLib_t** holder, ExtProc* function) {
    std::string plain = name;
    // Another platform changes "Init" to "_Init@8".
    if (const size_t at = plain.rfind('@'); plain.starts_with('_') && at != std::string::npos)
        plain = plain.substr(1, at - 1);
    ExtLib_t* const library = holder && *holder != kEmptyLibrary ? *holder : nullptr;
    *function = library ? reinterpret_cast<ExtProc>(dlsym(library, plain.c_str())) : nullptr;
    if (*function) return kErrNone;
    const bool isOptional =
        plain.find("SetQXRTTLSIndex") != std::string::npos || plain.find("QXDLLStatus") != std::string::npos;
    const char* const error = library && !isOptional ? dlerror() : nullptr;
    if (error) DbgMsg(kDPrintf) << error;
    return kErrNotInFile;
}

void UnloadExternalLib(ExtLib_t* library) {
    if (!library || library == kEmptyLibrary || library == gProgram) return;
    if (dlclose(library)) DbgMsg(kDPrintf) << dlerror();
}

MgErr ListExternalLibFunctions(const char* path, CPStrHandle* names, LStrArrayHandle* symbols) try {
    *names = nullptr;
    *symbols = nullptr;
    if (!path || !*path) return kErrNotFound;
    std::vector<std::string> functions;
    if (const MgErr err = ReadFunctions(path, &functions)) return err;
    std::vector<std::pair<std::string, std::string>> shown;
    for (const std::string& function : functions)
        if (const std::string name = DisplayName(function); !name.empty()) shown.emplace_back(name, function);
    std::stable_sort(shown.begin(), shown.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    // Functions with the same name get numbers: "baz", "baz-2".
    for (size_t i = 1, same = 1; i < shown.size(); i++) {
        same = shown[i].first == shown[i - same].first ? same + 1 : 1;
        if (same > 1) shown[i].first += "-" + std::to_string(same);
    }
    MgErr err = CPStrSetEmptyCount(names, 0);
    if (!err) err = LStrArraySetSize(symbols, static_cast<int32_t>(shown.size()));
    for (size_t i = 0; i < shown.size() && !err; i++) {
        uint8_t name[256];
        err = CPStrInsert(*names, StdStringToPStr(shown[i].first, name), static_cast<int32_t>(i));
        if (!err) err = StdStringToLStrHandleSafe(shown[i].second, &(**symbols)->elt[i]);
    }
    if (!err) return kErrNone;
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(names));
    LStrArraySetSize(symbols, 0);
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr InitCode(void* code, size_t size) {
    const uintptr_t page = static_cast<uintptr_t>(sysconf(_SC_PAGESIZE));
    const uintptr_t start = reinterpret_cast<uintptr_t>(code) & ~(page - 1),
                    end = reinterpret_cast<uintptr_t>(code) + size;
    const int result = mprotect(reinterpret_cast<void*>(start), end - start, PROT_READ | PROT_WRITE | PROT_EXEC);
    if (result) DbgMsg(kDPrintf) << "InitCode: mprotect ret=" << result << " errno=" << errno;
    return result ? kErrBadArg : MgErr{kErrNone};
}
