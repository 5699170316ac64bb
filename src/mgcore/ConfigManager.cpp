/*
 * Reads and writes typed settings. A manager keeps them as texts in two stores, memory and one
 * section of a file, and turns them into values and back through the registry of types. Read asks
 * memory first, then the file, and hands the text to ParseValue; Write takes the text from
 * FormatValue and stores it. The service makes the one manager of the process after the registry,
 * and CfgGetDefault, CfgWrite and CfgRemove forward to it or answer kErrGeneric while there is
 * none.
 */
#include "mgcore/ConfigManager.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>

#include "mgcore/CfgSettings.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigOperations.h"
#include "mgcore/ConfigTypeRegistry.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "mgcore/UnixUserUtil.h"
#include "qxrt/Files.h"

static ConfigManager* gConfigManager;  // set and cleared while one thread starts and stops the engine

// --- Where the settings stand

static PathRef GetDefaultConfigFilePath() {
    const MGAppInterface* app = MGApp();
    PathRef path;
    if (app->IsRealTime()) {
        path = PathRef("/etc/zuldix/share", PathRefFormatCommandLine());
    } else if (app->IsRunTime()) {
        if (MgErr err = FAppPath(&path)) ThrowMgErr(err, "GetDefaultConfigFilePath");
    } else {
        std::string folder = std::string(app->GetProductName()) + "-" + app->GetReleaseYear();
        // With the product "Some Suite" of 2020 and the program "tool", the file is
        // zuldix/.config/Some-Suite-2020/tool.conf in the home folder.
        std::replace(folder.begin(), folder.end(), ' ', '-');
        std::string home;
        GetUserHomeDir(&home, "");
        path = PathRef(home, PathRefFormatCommandLine());
        path.Append("zuldix").Append(".config").Append(folder);
    }
    return path.Append(std::string(app->GetAppName()) + ".conf");
}

static std::string GetConfigSectionName() {
    const MGAppInterface* app = MGApp();
    // The first match wins: a bound program keeps its own section even where IsRunTime holds as
    // well. The prefix "Ab" gives "AbRT" or "AbFFRT".
    if (app->IsRealTime()) return "qxrt";
    if (app->IsBoundApp()) return app->GetAppName();
    if (app->IsRunTime()) return std::string(app->GetProductPrefix()) + "RT";
    if (app->IsFullFeatureRunTime()) return std::string(app->GetProductPrefix()) + "FFRT";
    return app->GetProductName();
}

// --- The manager

// Completes a relative path, as people give it on the command line, with the present folder of the process.
static PathRef WholePath(const PathRef& file) {
    PathRef folder;
    Path variable = &folder;
    return file.IsOfRootKind(PathRef::kRelative) && !FCurrentDirPath(&variable) ? folder.Append(file) : file;
}

ConfigManager::ConfigManager(const PathRef& file) {
    const PathRef path = file.IsAPath() ? WholePath(file) : GetDefaultConfigFilePath();
    // The unique_ptr owns the file's operations until the second allocation has succeeded. No
    // destructor runs for an object whose constructor throws, so a plain pointer would leak them.
    auto operations =
        std::make_unique<ZDINIConfigOperations>(path.ToString(PathRefFormatCommandLine()), GetConfigSectionName());
    m_memory = new MemoryMapConfigOperations;
    m_file = operations.release();
}

ConfigManager::~ConfigManager() {
    delete m_file;
    delete m_memory;
}

void ConfigManager::AddRef() {
    m_references++;
}

uint32_t ConfigManager::Release() {
    // Deletes an object without any reference too, so it has to come from new.
    if (m_references > 1) return --m_references;
    delete this;
    return 0;
}

// Removes blanks at the ends of a setting's name; 1 when nothing is left.
static MgErr TrimName(const std::string& name, std::string* trimmed) {
    *trimmed = name;
    TrimBlanks(trimmed);
    return trimmed->empty() ? kErrBadArg : kErrNone;
}

MgErr ConfigManager::Read(uint32_t type, ConstPStr name, void* value) {
    return TryMgErr([&] { return Read(type, PStrToStdString(name), value); });
}

// Without a setting the value isn't touched, so the caller can put its default there before. A
// text that can't be parsed is also an error, but some parsers have then changed the value:
// ParseI32L stores an empty list.
MgErr ConfigManager::Read(uint32_t type, const std::string& name, void* value) {
    if (name.empty() || !value) return kErrBadArg;
    CheckKnownToken(name);
    return TryMgErr([&]() -> MgErr {
        std::string key;
        std::string text;
        if (MgErr err = TrimName(name, &key)) return err;
        // A file that can't be read counts as empty.
        if (m_memory->Read(key, &text) && m_file->Read(key, &text)) return kErrNoSetting;
        return ParseValue(type, text, value);
    });
}

MgErr ConfigManager::Write(uint32_t type, ConstPStr name, const void* value, bool memoryOnly) {
    return TryMgErr([&] { return Write(type, PStrToStdString(name), value, memoryOnly); });
}

MgErr ConfigManager::Write(uint32_t type, const std::string& name, const void* value, bool memoryOnly) {
    if (name.empty() || !value) return kErrBadArg;
    CheckKnownToken(name);
    return TryMgErr([&]() -> MgErr {
        std::string key;
        std::string text;
        if (MgErr err = FormatValue(type, value, &text)) return err;
        if (MgErr err = TrimName(name, &key)) return err;
        // The formats of ConfigCoreTypes.cpp put quotes around texts whose blanks at the ends
        // matter, so those survive.
        TrimBlanks(&text);
        if (memoryOnly) return m_memory->Write(key, text);
        // Read asks memory first, so an old value there would hide the one in the file. Memory is
        // therefore written as well, and before the file: if it fails, the file keeps its value.
        if (m_memory->Contains(key)) {
            DbgMsg(kDPrintf) << "In Memory Config Token (" << key.c_str()
                             << ") is now asked to persist in file! Not recommended.";
            if (MgErr err = m_memory->Write(key, text)) return err;
        }
        return m_file->Write(key, text);
    });
}

MgErr ConfigManager::Remove(uint32_t type, ConstPStr name, bool memoryOnly) {
    return TryMgErr([&] { return Remove(type, PStrToStdString(name), memoryOnly); });
}

MgErr ConfigManager::Remove(uint32_t, const std::string& name, bool memoryOnly) {
    if (name.empty()) return kErrBadArg;
    CheckKnownToken(name);
    return TryMgErr([&]() -> MgErr {
        std::string key;
        if (MgErr err = TrimName(name, &key)) return err;
        // The result of memory is 0 when it held the setting. A missing one is no error, and the
        // file is asked either way unless memoryOnly is set.
        if (!m_memory->Remove(key) && !memoryOnly) {
            DbgMsg(kDPrintf) << "In Memory Config Token (" << key.c_str()
                             << ") is now asked to be removed from file! Not recommended.";
        }
        return memoryOnly ? MgErr{kErrNone} : m_file->Remove(key);
    });
}

MgErr ConfigManager::GetFilePath(Path* path) {
    if (!path) return kErrBadArg;
    return TryMgErr([&] { return PathRef(m_file->FilePath(), PathRefFormatCommandLine()).CopyToPath(path); });
}

MgErr ConfigManager::GetSectionName(LStrHandle* name) {
    if (!name) return kErrBadArg;
    return TryMgErr([&] { return StdStringToLStrHandleSafe(m_file->GetSection(), name); });
}

void ConfigManager::SetSectionName(const std::string& name) {
    // The section concerns the file alone; settings in memory stay visible whichever is chosen.
    m_file->SetSection(name);
}

MgErr ConfigManager::GetMemoryTokens(LStrArrayHandle* names, LStrArrayHandle* texts, int32_t* count) {
    return TryMgErr([&]() -> MgErr {
        std::vector<std::string> keys;
        if (MgErr err = m_memory->GetKeyNames(&keys)) return err;
        *count = static_cast<int32_t>(keys.size());
        if (MgErr err = LStrArraySetSize(names, *count)) return err;
        if (MgErr err = LStrArraySetSize(texts, *count)) return err;
        // Names and texts with the same index belong together. The texts are fetched after the
        // names, so a setting that another thread removes in between ends the call with Read's
        // error.
        for (size_t i = 0; i < keys.size(); i++) {
            std::string text;
            if (MgErr err = m_memory->Read(keys[i], &text)) return err;
            if (MgErr err = StdStringToLStrHandleSafe(keys[i], &(**names)->elt[i])) return err;
            if (MgErr err = StdStringToLStrHandleSafe(text, &(**texts)->elt[i])) return err;
        }
        return kErrNone;
    });
}

static MgErr CheckType(uint32_t type, MgErr result) {
    if (result == kErrUnknownSettingType)
        DbgMsg(kDWarnInternal) << "Unknown config type '" << DbgFmtQuadChar(type) << "'.";
    return result;
}

MgErr ConfigManager::ParseValue(uint32_t type, const std::string& text, void* value) {
    // A text counts as quoted when it begins and ends with the same quote character: "one:two"
    // loses the pair, "a' stays whole. A lone quote is its own beginning and end, and gives an
    // empty text.
    const bool quoted = !text.empty() && text.front() == text.back() && (text[0] == '"' || text[0] == '\'');
    if (!quoted) return CheckType(type, CfgParseValue(type, text, value));
    return CheckType(type, CfgParseValue(type, text.size() < 2 ? "" : text.substr(1, text.size() - 2), value));
}

MgErr ConfigManager::FormatValue(uint32_t type, const void* value, std::string* text) {
    return CheckType(type, CfgFormatValue(type, value, text));
}

void ConfigManager::CheckKnownToken(const std::string& name) {
    const auto isName = [&](const char* known) {
        return BytesCaseEqual(known, strlen(known), name.data(), name.size());
    };
    const char* const* end = m_knownTokens + m_knownTokenCount;
    // none_of is true for an empty range, so without the test of the count every name would be
    // reported where no list of known names is set.
    if (m_knownTokenCount && std::none_of(m_knownTokens, end, isName))
        DbgMsg(kDWarnInternal) << "Unknown INI token: " << name.c_str();
}

// --- The one of the process

ConfigManager* CfgGetConfigManager() {
    return gConfigManager;
}

MgErr CfgGetDefault(uint32_t type, ConstPStr name, void* value) {
    return gConfigManager ? gConfigManager->Read(type, name, value) : MgErr{kErrGeneric};
}

MgErr CfgGetConfigFilePath(Path* path) {
    return gConfigManager ? gConfigManager->GetFilePath(path) : MgErr{kErrGeneric};
}

MgErr CfgOpenConfigFile(Path file, ConfigManager** manager) {
    if (!manager) return kErrNone;
    *manager = nullptr;
    if (!FIsAPath(file)) return kErrNone;
    return TryMgErr([&] {
        *manager = new ConfigManager(*file);
        (*manager)->AddRef();
    });
}

// Opens the file anew for one setting and thus sees nothing of what the process's manager holds in
// memory. For an invalid path it returns kErrNone and leaves the value alone.
MgErr CfgGetDefaultFrom(Path file, uint32_t type, ConstPStr name, void* value) {
    ConfigManager* manager = nullptr;
    MgErr err = CfgOpenConfigFile(file, &manager);
    if (!manager) return err;
    err = manager->Read(type, name, value);
    manager->Release();
    return err;
}

MgErr CfgWrite(uint32_t type, ConstPStr name, const void* value) {
    const MgErr err = gConfigManager ? gConfigManager->Write(type, name, value, false) : MgErr{kErrGeneric};
    if (err && !MGGetIsRunTime(nullptr)) {
        DbgMsg(err == kErrNoPermission ? kDWarnInternal : kDWarn) << "Writing config token produced error " << err;
    }
    return err;
}

MgErr CfgRemove(uint32_t type, ConstPStr name) {
    return gConfigManager ? gConfigManager->Remove(type, name, false) : MgErr{kErrGeneric};
}

void CfgFileNameFromLibName(const char* libraryName, char* out) {
    const char* const slash = strrchr(libraryName, '/');
    // The search begins at the last slash, so ".so" in a folder's name doesn't count. The suffix
    // must end there or go on with a point: in "libx.sound.so.1" the loop passes over ".sound" and
    // stops at ".so.1", which gives "libx.sound.conf".
    const char* suffix = strstr(slash ? slash : libraryName, ".so");
    while (suffix && suffix[3] && suffix[3] != '.') suffix = strstr(suffix + 1, ".so");
    const size_t length = suffix ? static_cast<size_t>(suffix - libraryName) : strlen(libraryName);
    // memmove lets out be libraryName itself.
    memmove(out, libraryName, length);
    strcpy(out + length, ".conf");
}

namespace {

// A file that can't be read counts as empty: who wonders why his settings don't work finds the reason on standard
// error. Nothing has to be there, unless somebody has typed the file's name, or a link leads to it.
class OwnSettings final : public ConfigManager {
public:
    explicit OwnSettings(const char* named)
        : ConfigManager(named ? PathRef(named, PathRefFormatCommandLine()) : PathRef()) {
        const std::string& path = m_file->FilePath();
        std::vector<std::string> sections;
        struct stat link;
        const MgErr err = m_file->GetSectionNames(&sections);
        // Compares addresses, not texts: without a path from the host GetPrefFilePath returns the
        // very pointer of GetTypedPrefFilePath, while SetPrefFilePath keeps a copy elsewhere.
        const bool isTyped = named && named == GetTypedPrefFilePath();
        // lstat looks at the link itself, so it also finds one whose target is missing. A default
        // file that isn't there at all is passed over in silence.
        if (err && (err != kErrNotFound || isTyped || !lstat(path.c_str(), &link)))
            std::fprintf(stderr, "There are no settings: \"%s\" cannot be read (error %d).\n", path.c_str(), err);
    }
};

class ConfigManager_Service final : public RefcountedServiceObject_T<ConfigManager_Service> {
    const char* GetName() const override { return "ConfigManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetThMutexService());
        list.Add(GetPathManagerService());
        list.Add(GetFileManagerService());
        list.Add(GetMemoryManagerService());
    }
    MgErr Initialize() override {
        if (gConfigManager) return kErrGeneric;
        // The registry of types must stand before the first setting is parsed. It is taken down
        // again when the manager can't be made, so that a later start can set it up anew.
        if (MgErr err = CfgTypeRegistryInit()) return err;
        CfgSettingsRegistry::Instance().Clear();
        const MgErr err = TryMgErr([] {
            gConfigManager = new OwnSettings(GetPrefFilePath());
            gConfigManager->AddRef();
        });
        if (err) CfgTypeRegistryDispose();
        return err;
    }
    MgErr Uninitialize() override {
        if (!gConfigManager) return kErrNone;
        gConfigManager->Release();
        gConfigManager = nullptr;
        CfgTypeRegistryDispose();
        CfgSettingsRegistry::Instance().Clear();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetConfigManagerService() {
    return ConfigManager_Service::Instance();
}

MgErr CfgGetPathList(ConstPStr name, PathListHandle list) {
    if (!list) return kErrBadArg;
    // The temporary handle keeps the caller's list unchanged until the setting is read. It starts
    // cleared, because ParsePLst first destroys the paths that cnt counts.
    const AutoDSHandle<> read(DSNewHClr(sizeof(PathList)));
    if (!read.Get()) return kErrNoMemory;
    if (const MgErr err = CfgGetDefault(FourCC("PLst"), name, read.Get())) return err;
    const auto size = static_cast<size_t>(DSGetHandleSize(read.Get()));
    if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(list), size)) {
        // These paths have no owner other than the temporary list, whose handle frees only its
        // block, so they are destroyed one by one.
        PathList& paths = *reinterpret_cast<PathList*>(*read.Get());
        while (paths.cnt > 0) FDestroyPath(&paths.elt[--paths.cnt]);
        return err;
    }
    // The pointers pass to the caller, who then owns the paths. What the list held before is
    // overwritten without being destroyed, so it must come without paths of its own.
    std::memcpy(*list, *read.Get(), size);  // copies the paths with the list
    return kErrNone;
}
