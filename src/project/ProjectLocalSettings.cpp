/*
 * Keeps typed values by section and item in an INI store in memory, and writes them to a file on
 * Save. The type is part of the key, so a setter first clears the item's keys of other types, and
 * a getter finds a value under its own type alone. Names pass through Escape on writing and on
 * reading, so both build the same key. Setters and removers change the store and set m_isModified;
 * Save, which the destructor also calls, uses that mark to decide whether to write.
 */
#include "project/ProjectLocalSettings.h"

#include <cstdio>

#include "inifile/IniFile.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

namespace {

constexpr const char *kInteger = "[Integer]", *kString = "[String]", *kPath = "[Path]", *kBoolean = "[Boolean]";
constexpr const char* kTags[] = {kInteger, kString, kPath, kBoolean};

// Escapes characters that have a meaning in INI files, such as "\x3D" for "=".
std::string Escape(const std::string& name) {
    if (name.empty()) return "\\x";  // otherwise its type would begin a section
    std::string text;
    text.reserve(name.size() + sizeof "[Integer]");  // leaves room for a type
    for (size_t i = 0; i < name.size(); i++) {
        const char byte = name[i];
        // These three matter at the start of a line: "[b" becomes "\x5Bb", but "a[b" stays as it
        // is.
        const bool isFirst = !i && (byte == '[' || byte == ';' || byte == '#');
        // Blanks at the ends could be trimmed by a reader, so " a b " becomes "\x20a b\x20"; inner
        // blanks stay.
        const bool isBlankEnd = byte == ' ' && (!i || i + 1 == name.size());
        // Keeps a name that looks like an escape apart from a real one: "\x41" becomes "\x5Cx41".
        // At the last character name[i + 1] is the terminating zero, which std::string lets us
        // read.
        const bool isEscape = byte == '\\' && name[i + 1] == 'x';
        // Without the cast, a signed char from 0x80 up would be negative and count as a control
        // character. With it, the bytes of UTF-8 text stay unescaped.
        if (static_cast<uint8_t>(byte) >= ' ' && byte != '=' && byte != ']' && !isFirst && !isBlankEnd && !isEscape) {
            text += byte;
            continue;
        }
        char escaped[8];
        snprintf(escaped, sizeof escaped, "\\x%02X", static_cast<uint8_t>(byte));
        text += escaped;
    }
    return text;
}
// Escape turns "]" into "\x5D", so a name can't imitate a tag: the item "a[Path]" gives
// "a[Path\x5D[Integer]".
std::string KeyOf(const std::string& item, const char* tag) {
    return Escape(item) + tag;
}

struct Place {
    std::string section, key;
};
// Finds the place for the item's value of this type, and removes its values of other types. type null: removes all of
// them.
Place RemoveOthers(IniObject* store, const std::string& section, const std::string& item, const char* type) {
    Place place{Escape(section), Escape(item)};
    const size_t length = place.key.size();
    for (const char* const tag : kTags) {
        // Compares pointers, not texts, so type must be one of the four constants above or null.
        // Null equals none of them, and all four keys are removed.
        if (tag == type) continue;
        place.key.replace(length, std::string::npos, tag);
        IniRemoveKey(store, place.section.c_str(), place.key.c_str());
    }
    // Cuts off the tag of the last round and puts the wanted one in its place.
    place.key.replace(length, std::string::npos, type ? type : "");
    return place;
}

}  // namespace

ProjectLocalSettings::ProjectLocalSettings(const PathRef& file) : m_store(IniNew(true)), m_file(file) {
    // A constructor that throws gets no destructor call, so IniFree isn't reached with a null
    // store.
    if (!m_store) ThrowMgErr(kErrNoMemory, "");
    IniSetWriteOptions(m_store, -1, 0, kIniWriteSafely | kIniWriteBlanks | kIniWriteSync);
    // A file that doesn't exist yet is no error: the store begins empty, and m_isUnreadable stays
    // false so that Save may create the file.
    if (!file.IsAPath() || !file.IsFile()) return;
    m_isUnreadable = IniLoadFile(m_store, file.ToString(PathRefFormatUnix()).c_str()) < 0;
    if (m_isUnreadable) DbgMsg(kDWarn) << "Local settings can't be read, and stay as they are: " << file;
}
ProjectLocalSettings::~ProjectLocalSettings() {
    // An exception must not leave a destructor, so the last save runs inside TryMgErr. It has to
    // come before IniFree, because it writes from the store.
    TryMgErr([this] { Save(m_file); });
    IniFree(m_store);
}

void ProjectLocalSettings::SetInteger(const std::string& section, const std::string& item, int32_t value) {
    m_isModified = true;
    const Place place = RemoveOthers(m_store, section, item, kInteger);
    IniSetInt(m_store, place.section.c_str(), place.key.c_str(), value);
}
void ProjectLocalSettings::SetText(const std::string& section, const std::string& item, const char* type,
                                   const std::string& value) {
    m_isModified = true;
    const Place place = RemoveOthers(m_store, section, item, type);
    IniSetString(m_store, place.section.c_str(), place.key.c_str(), value.c_str(), true, true);
}
void ProjectLocalSettings::SetString(const std::string& section, const std::string& item, const std::string& value) {
    SetText(section, item, kString, value);
}
void ProjectLocalSettings::SetPath(const std::string& section, const std::string& item, const PathRef& value) {
    // Not-a-path is stored as an empty text, which GetPath turns back into PathRef().
    SetText(section, item, kPath, value.IsAPath() ? value.ToString(PathRefFormatPlatformIndependent()) : "");
}
void ProjectLocalSettings::SetBoolean(const std::string& section, const std::string& item, bool value) {
    m_isModified = true;
    const Place place = RemoveOthers(m_store, section, item, kBoolean);
    IniSetBool(m_store, place.section.c_str(), place.key.c_str(), value);
}

bool ProjectLocalSettings::GetInteger(const std::string& section, const std::string& item, int32_t* value) const {
    return IniGetInt(m_store, Escape(section).c_str(), KeyOf(item, kInteger).c_str(), value) > 0;
}
bool ProjectLocalSettings::GetString(const std::string& section, const std::string& item, std::string* value) const {
    const char* text = nullptr;
    if (IniGetString(m_store, Escape(section).c_str(), KeyOf(item, kString).c_str(), &text) <= 0) return false;
    *value = text;
    return true;
}
bool ProjectLocalSettings::GetPath(const std::string& section, const std::string& item, PathRef* value) const {
    const char* text = nullptr;
    if (IniGetString(m_store, Escape(section).c_str(), KeyOf(item, kPath).c_str(), &text) <= 0) return false;
    // Text that can't be made into a path gives false. The assignment isn't reached then, so
    // *value keeps what it had.
    return !TryMgErr([&] { *value = *text ? PathRef(text, PathRefFormatPlatformIndependent()) : PathRef(); });
}
bool ProjectLocalSettings::GetBoolean(const std::string& section, const std::string& item, bool* value) const {
    // The store answers with an integer; *value is set after the lookup has succeeded.
    int32_t on = 0;
    if (IniGetBool(m_store, Escape(section).c_str(), KeyOf(item, kBoolean).c_str(), &on) <= 0) return false;
    *value = on;
    return true;
}

void ProjectLocalSettings::RemoveItem(const std::string& section, const std::string& item) {
    m_isModified = true;
    RemoveOthers(m_store, section, item, nullptr);
}
void ProjectLocalSettings::RemoveSection(const std::string& section) {
    m_isModified = true;
    IniRemoveSection(m_store, Escape(section).c_str());
}
bool ProjectLocalSettings::HasItem(const std::string& section, const std::string& item) const {
    for (const char* const tag : kTags)
        if (IniHasKey(m_store, Escape(section).c_str(), KeyOf(item, tag).c_str()) > 0) return true;
    return false;
}
bool ProjectLocalSettings::HasSection(const std::string& section) const {
    return IniHasSection(m_store, Escape(section).c_str()) > 0;
}

void ProjectLocalSettings::Save(const PathRef& file) {
    // True for a real path that differs from the present one, or when there was none. The settings
    // then move to that file and are written even if nothing has changed, since the new file
    // doesn't have them yet.
    const bool isOther = file.IsAPath() && !(m_file.IsAPath() && file.Compare(m_file, PathRef::kExact));
    if (isOther) {
        m_file = file;
        m_isUnreadable = false;
    }
    if (!m_file.IsAPath() || m_isUnreadable || !(m_isModified || isOther)) return;
    const std::string name = m_file.ToString(PathRefFormatUnix());
    m_isModified = false;
    if (IniSectionCount(m_store) <= 0) {
        // Without sections there is nothing to keep, so the file goes. The result isn't checked: a
        // file that was never written is no error here.
        remove(name.c_str());
    } else if (IniSaveFile(m_store, name.c_str()) <= 0) {
        DbgMsg(kDWarn) << "Local settings can't be written: " << m_file;
        // Needed for a new file too: m_file has changed already, so the next call with the same
        // path no longer counts as another file.
        m_isModified = true;  // another try may succeed
    }
}
