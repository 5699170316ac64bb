/*
 * Translates between the GUIDs of project item types and their names. The free functions all ask
 * one Names object, which is filled from kBuiltIn at its first use and which AddItemType can
 * extend later. Names are found whatever the case of their letters, and types through their text
 * in braces. A mutex guards the two maps that can grow, while the library types are fixed once the
 * object is made.
 */
#include "libraries/ItemTypeNames.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <mutex>

#include "libraries/ProjectXMLFormat.h"
#include "mgcore/DebugStream.h"

namespace {

struct BuiltIn {
    const char* name;
    const char* type;
    // Only built-in types can be libraries: AddItemType has no way to say so for a new one.
    bool isLibrary = false;
};
constexpr BuiltIn kBuiltIn[] = {
    {"Source", "{0C750917-83D7-9871-8909-A04ED6A8099B}"},
    {"VI", "{D60740D6-F254-4BBC-5675-8858F35B810E}"},
    {"IIO Ladder Diagram", "{A267B0E3-E62F-4479-A57A-4AD56B0FBDA7}"},
    {"IIO Function Block", "{509ACF29-5F28-4DCE-807B-DA09FBF6FCF8}"},
    {"Document", "{D60740D6-F255-4BBC-5675-8858F35B820E}"},
    {"Project", "{D60740D6-F254-4BBC-9975-8858F35B810E}"},
    {"Build", "{0C750917-83D7-9871-8908-BB4ED6A8099B}"},
    {"Dependencies", "{0D75D917-83D7-9871-AA09-A0FFD6A8099B}"},
    {"Folder", "{D60740D6-F254-4BBC-5675-8858F35B820E}"},
    {"Library", "{ABC740D6-F254-4BBC-5675-8858F35B820E}", true},
    {"LibraryData", "{AE832914-DFCB-471F-930C-C57747746FF2}"},
    {"QXClass", "{EFD740D6-F254-4BBC-5675-8858F35B820E}", true},
    {"DIdereda", "{2E4BD3AC-4E04-45C9-B6C5-AD138962C435}", true},
    {"DAzav", "{35CAD751-77A8-4D0F-BF61-85A48475F6A5}", true},
    {"QXStatechart", "{FB056C2C-833C-414C-8330-397F164A5211}", true},
    {"QXStatechartVIItem", "{FB056C2D-833C-414C-8330-397F164A5211}"},
    {"Variable", "{9BA597C5-4996-4622-B9BB-444431834D0D}"},
    {"IO Server", "{55B66CBD-2EE0-4017-A920-B3C7C4DB3621}"},
    {"Help Item", "{9D8C2841-BA99-4019-95DF-E075C305D0E0}"},
    {"Hyperlink", "{CC472C20-0441-48DC-AF25-3E82ECC9376F}"},
    {"Property Definition", "{81C68620-8BE3-4643-B04A-4E83AA6363D2}"},
    {"Class Private Data", "{64A9BF48-4C55-45DB-8F18-9C796DA0C113}"},
    {"Dependency Item", "{1518C76C-919A-413E-99C9-B376A523BC76}"},
    {"Ability VI", "{DAABD3DA-4F44-4C3D-8BA3-E5D035A4F27A}"},
    {"Property VI", "{DAABD3DB-4F44-4C3D-8BA3-E5D035A4F27A}"},
    {"Method VI", "{DAABD3DC-4F44-4C3D-8BA3-E5D035A4F27A}"},
    {"Property Folder", "{93C4A07A-46E9-442F-AF0F-D6C6039546D1}"},
    {"EXE", "{9A75366A-79D3-4BFD-9532-E3070185C1E8}"},
    {"DLL", "{20A41099-3F2C-42C3-9544-7ABCC1E6CB0D}"},
    {".NET Interop Assembly", "{0E6E9692-2CDC-4645-B4F6-93F9260BF6FA}"},
    {"Source Distribution", "{15DA4F9E-0591-4AB1-A339-C3B4D54902D8}"},
    {"RESTful WS", "{EEA43651-876F-423E-A4A2-E7685CF2A672}"},
    {"Packed Library", "{E4492117-CED3-4F31-9F8D-E2118AE04F12}"},
    {"Installer", "{B912C944-F9D3-49E7-B0A6-073ED50A150B}"},
    {"Zip File", "{51F0E16F-7FA4-4E9F-AE30-C81D9D0444B0}"},
    {"Friends List", "{8BBF5BEC-12D5-4814-B3D9-15AC438E80A3}"},
    {"Friended Library", "{0F62A013-82BD-4108-98CB-078E3F74A26B}"},
    {"Friended VI", "{66AFDC2B-F789-4AD6-8EAC-EF32962D25FB}"},
    {"QXLibp", "{CF31838A-5E97-4315-AE50-9EBA613BCBBB}", true},
    {"Parent Libraries", "{8BBF5BEC-12D5-4814-C4EA-26BD549F91B4}"},
    {"Parent", "{0F62A013-82BD-4108-A9DC-189F4085B37C}"},
};

// The names that old releases used.
constexpr std::pair<std::string_view, std::string_view> kFormerNames[] = {{"Localhost", "My Computer"},
                                                                          {"Deploy", "System Definition"},
                                                                          {"User-defined Control", "DIdereda"},
                                                                          {"User-defined Class", "QXClass"}};

// Compares names as if all their letters were capitals, so that Folder and FOLDER are one key.
// is_transparent lets find take a string_view without making a string first.
struct LessInAnyCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const {
        // toupper is undefined for negative values other than EOF, and a char outside ASCII can be
        // negative; hence the cast.
        const auto upper = [](char c) { return std::toupper(static_cast<uint8_t>(c)); };
        return std::ranges::lexicographical_compare(a, b, {}, upper, upper);
    }
};

// Finds types by name and names by type; the first entry counts. Any thread may ask.
class Names {
public:
    Names() {
        for (const BuiltIn& one : kBuiltIn) {
            QXGuidType type;
            BracedTextToGuid(one.type, &type);
            Add(one.name, type);
            // The key is the text of the table as it stands, while IsLibraryItemType looks for
            // what GuidToBracedText makes. The two must agree to the letter, so a new library type
            // has to be written in that same form.
            if (one.isLibrary) m_libraries.emplace(one.type, one.name);
        }
    }
    MgErr Add(const std::string& name, const QXGuidType& type) {
        const std::lock_guard hold(m_mutex);
        const std::string text = GuidToBracedText(type);
        // emplace leaves an existing entry alone and returns it, so comparing the entry with the
        // argument shows whether the name had another type before. Adding the same pair twice is
        // therefore no error.
        const bool isOther = !QXGuidEqual(m_types.emplace(name, type).first->second, type);
        // This comparison heeds case, unlike the map of types: adding vi with the type of VI finds
        // the right type but the other name VI, and gives kErrBadArg.
        const bool hasOther = m_names.emplace(text, name).first->second != name;
        if (isOther || hasOther)
            DbgMsg(kDWarnInternal) << "the name " << name.c_str() << " or its type has another meaning";
        return isOther || hasOther ? kErrBadArg : kErrNone;
    }
    bool FindType(std::string_view name, QXGuidType* type) {
        const std::lock_guard hold(m_mutex);
        const auto found = m_types.find(name);
        // Copied while the lock is held. An unknown name leaves type as it was.
        if (found != m_types.end()) *type = found->second;
        return found != m_types.end();
    }
    std::string NameOf(const std::string& type) {
        const std::lock_guard hold(m_mutex);
        const auto found = m_names.find(type);
        // The result is a copy, made before the lock is released.
        return found == m_names.end() ? type : found->second;
    }
    // Needs no lock, since only the constructor writes to m_libraries.
    bool IsLibrary(const std::string& type) const { return m_libraries.contains(type); }

private:
    std::mutex m_mutex;
    std::map<std::string, QXGuidType, LessInAnyCase> m_types;
    std::map<std::string, std::string, std::less<>> m_names, m_libraries;
};
// The first call makes the object; threads that call meanwhile wait until it is complete, as the
// language promises for local statics.
Names& AllNames() {
    static Names& names = *new Names;  // lives on while the process ends: others may still ask
    return names;
}

}  // namespace

QXGuidType GetItemTypeFromName(std::string_view name) {
    QXGuidType type = {};
    if (AllNames().FindType(name, &type)) return type;
    // Former names must match in case, unlike present ones, and give the type of the name that
    // replaced them: User-defined Class gives that of QXClass. My Computer and System Definition
    // are not in kBuiltIn, so Localhost and Deploy lead to a type only after AddItemType has added
    // those two.
    for (const auto& [former, now] : kFormerNames)
        if (name == former && AllNames().FindType(now, &type)) return type;
    // Text in braces is parsed only when no name matches. A failure gives all zero, whatever
    // BracedTextToGuid has left in type.
    return BracedTextToGuid(name, &type) ? type : QXGuidType{};
}
std::string GetItemTypeName(const QXGuidType& type) {
    return AllNames().NameOf(GuidToBracedText(type));
}
bool IsLibraryItemType(const QXGuidType& type) {
    return AllNames().IsLibrary(GuidToBracedText(type));
}
MgErr AddItemType(const std::string& name, const QXGuidType& type) {
    return AllNames().Add(name, type);
}
