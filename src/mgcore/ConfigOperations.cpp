/*
 * Keeps settings as texts in sections, either in an INI file or in a map in memory. In the file
 * store, m_ini holds the settings as last read or changed, and operations on them first call
 * RefreshLocked, which loads the file again if it has changed. Write and Remove also hold a
 * FolderLock from before that refresh until SaveLocked is done, so that no other holder of that
 * lock can change the file in between. The methods ending in Locked expect the caller to hold
 * m_mutex.
 */
#include "mgcore/ConfigOperations.h"

#include <cstring>

#include "inifile/IniFile.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Configuration.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Time.h"

constexpr uint32_t kFreshForMs = 1000;

// --- In the store's own section

MgErr ConfigOperationsInterface::Read(const std::string& name, std::string* text) {
    return Read(GetSection(), name, text);
}

MgErr ConfigOperationsInterface::Write(const std::string& name, const std::string& text) {
    return Write(GetSection(), name, text);
}

MgErr ConfigOperationsInterface::Remove(const std::string& name) {
    return Remove(GetSection(), name);
}

bool ConfigOperationsInterface::Contains(const std::string& name) {
    return Contains(GetSection(), name);
}

MgErr ConfigOperationsInterface::GetKeyNames(std::vector<std::string>* names) {
    return GetKeyNames(GetSection(), names);
}

// --- The file

static MgErr IniResultToMgErr(int32_t result) {
    switch (result) {
        case 0:
        case 1:
            return kErrNone;
        case kIniNoRoom:
            return kErrGeneric;
        case kIniWideText:
            return kErrNotSupported;
        case kIniEmptyName:
            return kErrUnknownSettingType;
        case kIniNoMemory:
            return kErrNotTaken;
        case kIniNotWritable:
        case kIniCannotRead:  // must not count as a missing file, which a change would replace
            return kErrNoPermission;
        case kIniNotFound:
            return kErrNotFound;
        case kIniWriteFailed:
            return kErrDiskFull;
        case kIniReadFailed:
        case kIniNoTemporary:
        case kIniCannotWrite:
            return kErrIO;
        case kIniNotInt:
        case kIniNotUInt:
        case kIniNotBool:
            return kErrBadArg;
    }
    DbgMsg(kDWarnInternal) << "Warning, unexpected result.";
    return kErrGeneric;
}

// Refuses a text that the file would read back as something else, or as several settings.
static MgErr CheckFileText(const std::string& name, const std::string& text) {
    // The length is given because a view made from the bare literal would end before its null
    // character.
    constexpr std::string_view kLineEnds("\n\r\0", 3);
    // With the text c, a name like a=b would make a line that reads back as a with the text b=c.
    if (name.find_first_of(kLineEnds) != name.npos || name.find_first_of("=:") != name.npos) return kErrBadArg;
    if (name[0] == '[' || name[0] == ';') return kErrBadArg;
    return text.find_first_of(kLineEnds) == text.npos ? MgErr{kErrNone} : MgErr{kErrBadSettingText};
}

static IniObject* NewSettings() {
    IniObject* const ini = IniNew(0);
    if (!ini) return nullptr;
    // Quotes stay: they belong to the text of the value's type, which takes them off exactly once.
    IniSetReadOptions(ini, kIniReadColons | kIniReadComments);
    IniSetWriteOptions(ini, -1, 0, kIniWriteSafely | kIniWriteUniqueTemp | kIniWriteComments);
    return ini;
}

ZDINIConfigOperations::ZDINIConfigOperations(const std::string& filePath, const std::string& section)
    : m_filePath(filePath), m_section(section), m_ini(NewSettings()) {
    // ThMutexCreate gives 0 on success. A constructor that throws gets no destructor call, so
    // m_ini has to be freed here.
    if (m_ini && !ThMutexCreate(&m_mutex, nullptr)) return;
    IniFree(m_ini);
    ThrowMgErr(kErrNoMemory, "ZDINIConfigOperations");
}

ZDINIConfigOperations::~ZDINIConfigOperations() {
    ThMutexDestroy(m_mutex);
    IniFree(m_ini);
}

// Reads the file into m_ini and mends section names, using the section that is set at this moment.
// With the section a]b the file's header comes back as a, and is renamed to a]b.
MgErr ZDINIConfigOperations::LoadLocked(Freshness wanted) {
    if (MgErr err = IniResultToMgErr(IniLoadFile(m_ini, m_filePath.c_str()))) return err;
    m_isSaved = true;
    // Reading ends a header's name at its first bracket: the section gets its whole name back.
    if (const size_t bracket = m_section.find(']'); bracket != m_section.npos)
        IniRenameSection(m_ini, m_section.substr(0, bracket).c_str(), m_section.c_str());
    // A file whose only section is called (null) has its settings moved to the store's own
    // section. A read then saves only if the file is still the one it loaded; otherwise it would
    // undo someone else's change. The result of saving isn't passed on, but m_isSaved remembers a
    // failure.
    const char* only = nullptr;
    if (IniSectionCount(m_ini) == 1 && IniSectionNameAt(m_ini, 1, &only) && !strcmp(only, "(null)")) {
        IniRenameSection(m_ini, "(null)", m_section.c_str());
        // Writers lock others out already. Settings count even when the file can't be written.
        FolderLock others;
        if (wanted == kOfNow || (!others.Take(FileBehindLinks(m_filePath)) && !IniFileChanged(m_ini))) SaveLocked();
    }
    return kErrNone;
}

MgErr ZDINIConfigOperations::SaveLocked() {
    const MgErr err = IniResultToMgErr(IniSaveFile(m_ini, m_filePath.c_str()));
    m_isSaved = !err;
    return err;
}

MgErr ZDINIConfigOperations::RefreshLocked(Freshness wanted) {
    const uint32_t now = MilliSecs();
    // The subtraction is unsigned, so it survives the wrap of the clock: checked at 4294967196 and
    // asked at 200, it gives 300, which is still fresh.
    if (wanted == kOfTheLastSecond && m_checked && now - m_checkedMs < kFreshForMs)
        return m_isMissing ? kErrNotFound : kErrNone;
    // An early return or a failed load leaves this false, so that the next call looks at the file
    // again.
    m_checked = false;
    MgErr err = kErrNone;
    const int32_t changed = IniFileChanged(m_ini);
    if (changed == kIniNotFound) {
        if (!m_isMissing) {  // the file was deleted, with all its settings
            // The new object is made first, so that m_ini stays usable when memory runs out.
            IniObject* const empty = NewSettings();
            if (!empty) return kErrNoMemory;
            IniFree(m_ini);
            m_ini = empty;
            m_missingMs = now;
        }
        err = kErrNotFound;
    } else if (changed) {
        err = LoadLocked(wanted);
    }
    m_isMissing = changed == kIniNotFound;
    // A program that replaces the file may delete the old one first: then the new one counts as soon as it exists.
    m_checked = !err || (m_isMissing && now - m_missingMs >= kFreshForMs);
    // If the file is first missed at 5000, reads keep looking for it until a check at 6000 sets
    // m_checked. From then on they answer kErrNotFound without looking, up to 6999.
    m_checkedMs = now;
    return err;
}

std::string ZDINIConfigOperations::GetSection() const {
    ThMutexScope hold(m_mutex);
    return m_section;
}

void ZDINIConfigOperations::SetSection(const std::string& name) {
    ThMutexScope hold(m_mutex);
    m_section = name;
}

// Overridden so that the section and its setting are read under one hold of the mutex; the
// inherited form would let SetSection in between the two.
MgErr ZDINIConfigOperations::Read(const std::string& name, std::string* text) {
    ThMutexScope hold(m_mutex);
    return ReadLocked(m_section, name, text);
}

MgErr ZDINIConfigOperations::Read(const std::string& section, const std::string& name, std::string* text) {
    ThMutexScope hold(m_mutex);
    return ReadLocked(section, name, text);
}

MgErr ZDINIConfigOperations::ReadLocked(const std::string& section, const std::string& name, std::string* text) {
    if (section.empty() || name.empty() || !text) return kErrBadArg;
    if (MgErr err = RefreshLocked(kOfTheLastSecond)) return err == kErrNotFound ? MgErr{kErrNoSetting} : err;
    // The text is copied while the mutex is held, since another thread's refresh may free m_ini.
    const char* value = nullptr;
    if (!IniGetRaw(m_ini, section.c_str(), name.c_str(), &value)) return kErrNoSetting;
    *text = value;
    return kErrNone;
}

MgErr ZDINIConfigOperations::Write(const std::string& section, const std::string& name, const std::string& text) {
    if (section.empty() || name.empty()) return kErrBadArg;
    if (MgErr err = CheckFileText(name, text)) return err;
    PathRef folder = PathRef(m_filePath, PathRefFormatCommandLine()).Parent();
    if (MgErr err = FCreateFolderChain(&folder)) return err;
    // The mutex comes before the FolderLock here, in Remove and in reads that save from
    // LoadLocked. Another order in one place could leave two threads waiting for each other.
    ThMutexScope hold(m_mutex);
    FolderLock others;  // others wait with reading until this change is saved
    if (MgErr err = others.Take(FileBehindLinks(m_filePath))) return err;
    if (MgErr err = RefreshLocked(kOfNow); err && err != kErrNotFound) return err;
    // m_isMissing promises that m_ini is empty, which ends here. Were it kept after a failed save,
    // the next refresh would not put an empty object in place of the unsaved setting.
    if (m_isMissing) m_isMissing = m_checked = false;  // if saving fails, the file is still missing
    // Without a change there is no need to wait for the disk.
    const char* old = nullptr;
    const bool isThere = IniGetRaw(m_ini, section.c_str(), name.c_str(), &old);
    // If an earlier save of 7 failed, m_ini has 7 but the file doesn't. m_isSaved is false then,
    // and writing 7 again goes on instead of reporting success.
    if (m_isSaved && isThere && !text.empty() && text == old) return kErrNone;
    // A line without a value is no setting: it would stay for ever, and the next write would add another.
    const int32_t changed = text.empty() ? IniRemoveKey(m_ini, section.c_str(), name.c_str())
                                         : IniSetRaw(m_ini, section.c_str(), name.c_str(), text.c_str(), 0);
    return changed == 1 ? SaveLocked() : IniResultToMgErr(changed);
}

MgErr ZDINIConfigOperations::Remove(const std::string& section, const std::string& name) {
    if (section.empty() || name.empty()) return kErrBadArg;
    ThMutexScope hold(m_mutex);
    FolderLock others;
    if (MgErr err = others.Take(FileBehindLinks(m_filePath))) return err;
    // Without a file there is nothing to remove, which counts as success.
    if (MgErr err = RefreshLocked(kOfNow)) return err == kErrNotFound ? MgErr{kErrNone} : err;
    const int32_t removed = IniRemoveKey(m_ini, section.c_str(), name.c_str());
    return removed == 1 ? SaveLocked() : IniResultToMgErr(removed);
}

bool ZDINIConfigOperations::Contains(const std::string& section, const std::string& name) {
    if (section.empty() || name.empty()) return false;
    ThMutexScope hold(m_mutex);
    return !RefreshLocked(kOfTheLastSecond) && IniHasKey(m_ini, section.c_str(), name.c_str());
}

MgErr ZDINIConfigOperations::GetSectionNames(std::vector<std::string>* names) {
    if (!names) return kErrBadArg;
    // Cleared first, so that the list is empty after a failed refresh too. A missing file gives
    // kErrNotFound here, where Read gives kErrNoSetting.
    names->clear();
    ThMutexScope hold(m_mutex);
    if (MgErr err = RefreshLocked(kOfTheLastSecond)) return err;
    const char* name = nullptr;
    for (int32_t i = 1; IniSectionNameAt(m_ini, i, &name); i++) names->push_back(name);
    return kErrNone;
}

MgErr ZDINIConfigOperations::GetKeyNames(const std::string& section, std::vector<std::string>* names) {
    if (section.empty() || !names) return kErrBadArg;
    names->clear();
    ThMutexScope hold(m_mutex);
    if (MgErr err = RefreshLocked(kOfTheLastSecond)) return err;
    const char* name = nullptr;
    for (int32_t i = 1; IniKeyNameAt(m_ini, section.c_str(), i, &name); i++) names->push_back(name);
    return kErrNone;
}

// --- The map

static std::string MapKey(const std::string& section, const std::string& name) {
    // Section Display and name Width give Display.Width. An empty section is allowed, unlike in
    // the file store, and then the name Display.Width alone reaches the same setting.
    return section.empty() ? name : section + "." + name;
}

MemoryMapConfigOperations::MemoryMapConfigOperations() {
    if (ThMutexCreate(&m_mutex, nullptr)) ThrowMgErr(kErrNoMemory, "MemoryMapConfigOperations");
}

MemoryMapConfigOperations::~MemoryMapConfigOperations() {
    ThMutexDestroy(m_mutex);
}

std::string MemoryMapConfigOperations::GetSection() const {
    ThMutexScope hold(m_mutex);
    return m_section;
}

void MemoryMapConfigOperations::SetSection(const std::string& name) {
    ThMutexScope hold(m_mutex);
    m_section = name;
}

MgErr MemoryMapConfigOperations::Read(const std::string& name, std::string* text) {
    ThMutexScope hold(m_mutex);
    return ReadLocked(m_section, name, text);
}

MgErr MemoryMapConfigOperations::Read(const std::string& section, const std::string& name, std::string* text) {
    ThMutexScope hold(m_mutex);
    return ReadLocked(section, name, text);
}

MgErr MemoryMapConfigOperations::ReadLocked(const std::string& section, const std::string& name,
                                            std::string* text) const {
    if (name.empty() || !text) return kErrBadArg;
    if (m_texts.empty()) return kErrNoSetting;
    const auto found = m_texts.find(MapKey(section, name));
    if (found == m_texts.end()) return kErrNoSetting;
    *text = found->second;
    return kErrNone;
}

MgErr MemoryMapConfigOperations::Write(const std::string& section, const std::string& name, const std::string& text) {
    if (name.empty()) return kErrBadArg;
    ThMutexScope hold(m_mutex);
    // An empty text is kept as a setting here, where the file store would remove the setting.
    m_texts[MapKey(section, name)] = text;
    return kErrNone;
}

MgErr MemoryMapConfigOperations::Remove(const std::string& section, const std::string& name) {
    if (name.empty()) return kErrBadArg;
    ThMutexScope hold(m_mutex);
    return m_texts.erase(MapKey(section, name)) ? MgErr{kErrNone} : MgErr{kErrNoSetting};
}

bool MemoryMapConfigOperations::Contains(const std::string& section, const std::string& name) {
    if (name.empty()) return false;
    ThMutexScope hold(m_mutex);
    return m_texts.contains(MapKey(section, name));
}

MgErr MemoryMapConfigOperations::GetSectionNames(std::vector<std::string>* names) {
    if (!names) return kErrBadArg;
    ThMutexScope hold(m_mutex);
    // The section ends at the first full stop: the keys A.x, A.y and z give A twice, and z is
    // passed over.
    for (const auto& [key, text] : m_texts) {
        if (const size_t stop = key.find('.'); stop != key.npos) names->push_back(key.substr(0, stop));
    }
    return kErrNone;
}

MgErr MemoryMapConfigOperations::GetKeyNames(const std::string& section, std::vector<std::string>* names) {
    if (!names) return kErrBadArg;
    // The map is sorted, so a section's keys stand together from lower_bound on. For section A,
    // the keys A.x, A.y and AB.z give x and y; the full stop in the start keeps AB out. An empty
    // section makes the start empty, which lists all keys whole.
    const std::string start = MapKey(section, "");
    ThMutexScope hold(m_mutex);
    for (auto entry = m_texts.lower_bound(start); entry != m_texts.end() && entry->first.starts_with(start); ++entry)
        names->push_back(entry->first.substr(start.size()));
    return kErrNone;
}
