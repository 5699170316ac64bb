/*
 * Keeps machine names and their addresses in an INI store in memory, and offers them to the
 * service for I/O names. Changes reach the disk when Save is called, not before. The process has
 * one set, made by the first request that finds a path and kept until CloseMachineAliases; the
 * context of that request decides which file is read. ResolveMachineAlias doesn't read that set
 * directly but asks the name service. One mutex guards each store, another the pointer to the set
 * of the process.
 */
#include "project/Aliases.h"

#include <atomic>
#include <memory>

#include "IO/Above.h"
#include "IO/TagService.h"
#include "context/Above.h"
#include "context/BoundFile.h"
#include "inifile/IniFile.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Contexts.h"
#include "qxrt/Files.h"
#include "qxrt/Instruments.h"
#include "wuq_shared/Exception.h"

// The file.

static constexpr size_t kLineWidth = 80;

// Throws without a store, so the other methods use m_store without a test.
MachineAliasFile::MachineAliasFile() : m_store(IniNew(false)) {
    if (!m_store) ThrowMgErr(kErrNoMemory, "");
    IniSetWriteOptions(m_store, kLineWidth, 0, kIniWriteSafely | kIniWriteBlanks | kIniWriteSync);
}
MachineAliasFile::~MachineAliasFile() {
    IniFree(m_store);
}
// Delegates to the plain constructor first: from then on the object counts as built, so the
// destructor frees the store when loading throws below.
MachineAliasFile::MachineAliasFile(const PathRef& file) : MachineAliasFile() {
    if (!file.IsAPath()) {
        DbgMsg(kDPrintf) << "Missing file name for aliases";
        return;
    }
    const std::string name = file.ToString(PathRefFormatUnix());
    // Loading is tried first, and the file is looked for only to explain a failure: a missing file
    // leaves the set empty, one that exists but can't be loaded throws.
    if (IniLoadFile(m_store, name.c_str()) > 0) {
        DbgMsg(kDPrintf) << "no Aliases = " << IniSectionCount(m_store);
    } else if (!file.IsFile()) {
        DbgMsg(kDPrintf) << "File " << name.c_str() << " does not exist";
    } else {
        DbgMsg(kDWarnInternal) << "Failed to load alias file " << name.c_str();
        ThrowMgErr(kErrIO, "");
    }
}

// Leaves *value as it was when nothing is found; Resolve relies on that.
bool MachineAliasFile::GetValue(const std::string& section, const std::string& key, std::string* value) {
    if (section.empty() || key.empty()) return false;
    const std::lock_guard hold(m_mutex);
    // Points to text of the store, so it is copied before the lock is released.
    const char* text = nullptr;
    if (IniGetRaw(m_store, section.c_str(), key.c_str(), &text) <= 0) return false;
    *value = text;
    return true;
}

// Whether an INI file gives the text back unchanged.
static bool IsStorable(const std::string& text, bool isName) {
    // The cast matters: bytes of UTF-8 text above 127 are negative where char is signed and would
    // pass for control characters. In names, ] would end the section and = the key.
    for (const char c : text)
        if (uint8_t(c) < ' ' || c == 127 || (isName && (c == ']' || c == '='))) return false;
    // An empty name passes, because SetValue takes an empty key as the order to remove the
    // section.
    return !isName || text.empty() || (text[0] != ';' && text[0] != '[');
}

// Whether the line fits: long values are split over several lines, and each repeats the key with a number, so that a
// long key leaves no room for the value.
static bool HasRoom(const std::string& key, const std::string& value) {
    // With a key of 70 characters, a value of 7 just fits, as 70 + 3 + 7 = 80. A value of 8 would
    // have to be split, and 70 + 12 is not below 80, so it is refused. A key of 60 takes values of
    // any length.
    constexpr size_t kBetween = 3, kNumber = 12;
    return value.empty() || key.size() + kBetween + value.size() <= kLineWidth || key.size() + kNumber < kLineWidth;
}

MgErr MachineAliasFile::SetValue(const std::string& section, const std::string& key, const std::string& value) {
    if (section.empty() || !IsStorable(section, true) || !IsStorable(key, true) || !IsStorable(value, false) ||
        !HasRoom(key, value)) {
        DbgMsg(kDWarnInternal) << "An aliases file cannot hold this name or address: " << section.c_str();
        return kErrBadArg;
    }
    const std::lock_guard hold(m_mutex);
    // Removals leave this at 1, so removing what isn't there counts as success.
    int32_t result = 1;
    if (key.empty())
        IniRemoveSection(m_store, section.c_str());
    else if (value.empty())
        IniRemoveKey(m_store, section.c_str(), key.c_str());
    else
        result = IniSetRaw(m_store, section.c_str(), key.c_str(), value.c_str(), 0);
    return result > 0 ? kErrNone : result == kIniNoMemory ? kErrNoMemory : kErrBadArg;
}
// The name serves as section and as key. An empty address removes the whole section, with other
// keys that it may hold.
MgErr MachineAliasFile::SetAddress(const std::string& name, const std::string& address) {
    return address.empty() ? SetValue(name, "", "") : SetValue(name, name, address);
}
void MachineAliasFile::RemoveAlias(const std::string& name) {
    const std::lock_guard hold(m_mutex);
    IniRemoveSection(m_store, name.c_str());
}

// Holds the lock while writing, so that no other thread changes the store halfway. A path that
// isn't valid ends in the same exception as a failed write.
void MachineAliasFile::Save(const PathRef& file) {
    const std::string name = file.IsAPath() ? file.ToString(PathRefFormatUnix()) : "";
    const std::lock_guard hold(m_mutex);
    if (!name.empty() && IniSaveFile(m_store, name.c_str()) > 0) return;
    DbgMsg(kDPrintf) << "Failed to write to alias file";
    throw zd::pemso::exception::FileWriteFailed();
}

MgErr MachineAliasFile::Resolve(LStrHandle name, LStrHandle* address) {
    return TryMgErr([&]() -> MgErr {
        std::string text = LStrHandleToStdString(name);
        // The same string is name and result. That works because GetValue writes the result after
        // its last use of the name, and leaves the name in place when there is no alias.
        const bool isAlias = GetAddress(text, &text);
        const MgErr err = StdStringToLStrHandleSafe(text, address);
        // A failed conversion goes before the answer that the name is no alias.
        return err ? err : isAlias ? kErrNone : MgErr{kErrBadArg};
    });
}

MgErr MachineAliasFile::ListAliases(LStrArrayHandle* names) {
    const std::lock_guard hold(m_mutex);
    const int32_t count = std::max(IniSectionCount(m_store), 0);
    MgErr err = LStrArraySetSize(names, count);
    for (int32_t i = 0; !err && i < count; i++) {
        const char* name = nullptr;
        // Sections count from 1, the array from 0.
        if (IniSectionNameAt(m_store, i + 1, &name) > 0) {
            err = CToLHStr(name, &(**names)->elt[i]);
        } else {
            DbgMsg(kDPrintf) << "Error reading " << i + 1 << " section";
            err = kErrBadSettingText;
        }
    }
    // Callers get the whole list or an empty one, never a part.
    if (err) LStrArraySetSize(names, 0);
    return err;
}

// Finding the file.

MgErr MakeAliasFilePath(const PathRef& file, PathRef* aliases) {
    return TryMgErr([&] {
        std::string name = file.ElementName();
        const size_t library = name.find(".so");
        // Cutting at the last dot alone would turn "run.so.1" into "run.so", so ".so" is looked
        // for first. Otherwise "plot.v2.exe" becomes "plot.v2", and a name without a dot stays
        // whole, as rfind then gives a number larger than its size.
        name.resize(library != std::string::npos ? library : std::min(name.rfind('.'), name.size()));
        PathRef path = file.Parent();
        path.Append(name + ".aliases");
        *aliases = path;
    });
}
MgErr MakeAliasFilePath(Path file, Path aliases) {
    PathRef path;
    const MgErr err = MakeAliasFilePath(PathRef(file), &path);
    return err ? err : path.CopyToPath(&aliases);
}

// Tries the setting, then the file beside the one bound to the context, then the one beside the
// program. The second counts only if it exists; the last is given even if it doesn't, which the
// constructor of MachineAliasFile accepts.
static MgErr GetAliasFilePathForContext(uint64_t context, PathRef* path) {
    AutoPath set;
    if (!CfgGetDefault(FourCC("Pthp"), "AliasFilePath", set.Var())) *path = PathRef(set);
    if (path->IsAPath()) return kErrNone;
    const std::shared_ptr<IBoundFile> bound = GetBoundFile(context);
    PathRef file;
    if (bound && !bound->GetPath(&file) && !MakeAliasFilePath(file, path) && path->IsFile()) return kErrNone;
    AutoPath program{PathRef(PathRef::kAbsolute)};
    if (FAppExePath(program)) return kErrNone;
    return MakeAliasFilePath(PathRef(program), path);
}

// The provider.

MachineAliasNameProvider::MachineAliasNameProvider(MachineAliasFile* file, Filter isShown)
    : m_file(file), m_isShown(isShown) {}

MgErr MachineAliasNameProvider::GetIOControlNames(const NameQuery& query, uint32_t, TagNames* out) {
    if (m_file->ListAliases(&out->names)) return kErrNotFound;
    int32_t kept = 0;
    const int32_t count = out->names ? (*out->names)->cnt : 0;
    for (int32_t i = 0; i < count; i++) {
        LStrHandle* const names = (*out->names)->elt;
        // Swaps the handles so that each stays in the array once, and the hidden ones end up
        // behind the kept ones, where the resizing cuts them off. With b hidden, a, b, c becomes
        // a, c, b and is cut to two.
        if (!m_isShown || m_isShown(query.context, LStrHandleToStdString(names[i]))) std::swap(names[kept++], names[i]);
    }
    MgErr err = LStrArraySetSize(&out->names, kept);
    if (!err) err = VariantArraySetSize(&out->attributes, kept);
    for (int32_t i = 0; !err && i < kept; i++)
        err = SetNameEntryAttributes(&(*out->attributes)->elt[i], *(*out->names)->elt[i], 0, 0);
    return err;
}

MgErr MachineAliasNameProvider::GetIOControlAttributes(const NameQuery&, LStrHandle name, LStrArrayHandle* out) {
    constexpr int32_t kProjectTexts = 33400, kLocalComputer = 281;
    AutoDSHandle<LStrHandle> address;
    MgErr result = m_file->Resolve(name, address.Var());
    const std::string wanted = LStrHandleToStdString(name);
    // The program's own text for the local computer stands for localhost, in upper or lower case,
    // unless an alias has that name: aliases are tried first.
    if (result && !wanted.empty() && StdStringCaseEqual(wanted, GetAppIndString(kProjectTexts, kLocalComputer)))
        result = CToLHStr("localhost", address.Var());
    LStrArraySetSize(out, 0);
    if (!result) result = LStrArraySetSize(out, 1);
    // The array takes over the handle; without Release it would be freed here as well.
    if (!result) (**out)->elt[0] = address.Release();
    return result;
}

// The aliases of the process.

struct ProcessAliases {
    explicit ProcessAliases(std::unique_ptr<MachineAliasFile> theFile) : file(std::move(theFile)) {}
    const std::unique_ptr<MachineAliasFile> file;
    // Has to stay below file: members are built in this order, and the provider borrows the
    // pointer.
    MachineAliasNameProvider provider{file.get()};
};
static std::mutex gMutex;  // guards the pointer to the aliases
static ProcessAliases* gAliases;

// Gives null when no path or no memory is found; nothing is stored then, so the next call tries
// again.
static ProcessAliases* GetProcessAliases(uint64_t context) {
    const std::lock_guard hold(gMutex);
    if (gAliases) return gAliases;
    PathRef path;
    if (GetAliasFilePathForContext(context, &path)) return nullptr;
    TryMgErr([&] {
        std::unique_ptr<MachineAliasFile> file;
        // Programs go on without the names of a damaged file.
        if (TryMgErr([&] { file = std::make_unique<MachineAliasFile>(path); }))
            file = std::make_unique<MachineAliasFile>();
        gAliases = new ProcessAliases(std::move(file));
    });
    return gAliases;
}
NameProvider* GetMachineAliasNameProvider(uint64_t context) {
    ProcessAliases* const aliases = GetProcessAliases(context);
    return aliases ? &aliases->provider : nullptr;
}
// Pointers from GetMachineAliasNameProvider are invalid after this; a later request reads the file
// anew.
void CloseMachineAliases() {
    const std::lock_guard hold(gMutex);
    delete gAliases;
    gAliases = nullptr;
}

// Gives the name back unchanged when the service fails or finds nothing, so callers can pass plain
// addresses too.
std::string ResolveMachineAlias(uint64_t context, const std::string& name) {
    const AutoDSHandle<LStrHandle> text(StdStringToLStrHandle(name));
    TagNames found;
    const bool isKnown = text && !ResolveName({context, "MachineAlias"}, text.Get(), &found.names) && found.names;
    return isKnown && (*found.names)->cnt > 0 ? LStrHandleToStdString((*found.names)->elt[0]) : name;
}
MgErr ResolveMachineAliasProgrammatic(uint32_t application, LStrHandle name, LStrHandle* address) {
    const uint64_t context = ContextOfAppRefnum(application);
    if (!context || !address) return kErrBadArg;
    return TryMgErr(
        [&] { return StdStringToLStrHandleSafe(ResolveMachineAlias(context, LStrHandleToStdString(name)), address); });
}
