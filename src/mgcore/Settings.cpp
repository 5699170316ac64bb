/*
 * Keeps the current value of each setting in one array, indexed by the setting's place in the
 * table. The array starts with standard values worked out at compile time; LoadSettings then puts
 * the file's values over them, applies limits and picks the folder name that searches skip.
 * GetSetting and SetSetting touch only this array, while SaveSettings compares a short list of
 * switches with the file and writes the differences. Code that walks the table must count every
 * entry, of whatever type, since that count links a name to its value.
 */
#include "mgcore/Settings.h"

#include <algorithm>
#include <array>
#include <string>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"

namespace {

constexpr size_t kCount = [] {
    size_t count = 0;
    ForEachSetting([&](const SettingGroup&, const char*, uint32_t) { count++; });
    return count;
}();

// Reads up to a space or the end of the text, at compile time for the table and at run time for
// names with "#". Hex digits must be capitals: 0xC8 gives 12 * 16 + 8 = 200.
constexpr int32_t ReadNumber(const char* text) {
    if (*text == '-') return -ReadNumber(text + 1);
    const bool isHex = text[0] == '0' && text[1] == 'x';
    int32_t number = 0;
    for (text += isHex ? 2 : 0; *text && *text != ' '; text++)
        number = number * (isHex ? 16 : 10) + (*text >= 'A' ? *text - 'A' + 10 : *text - '0');
    return number;
}
constexpr std::array<int32_t, kCount> kStandardValues = [] {
    std::array<int32_t, kCount> values = {};
    size_t i = 0;
    ForEachSetting([&](const SettingGroup& group, const char* name, uint32_t length) {
        // QuickBold=0 is in a group whose standard is 1, so its own 0 wins; a name without "="
        // takes the group's value.
        values[i++] = name[length] == '=' ? ReadNumber(name + length + 1) : group.standard;
    });
    return values;
}();
constinit std::array<int32_t, kCount> gValues = kStandardValues;

// Changes that the user makes to these settings are saved for the next start. Of settings that have only a number in this
// source, the engine makes no use itself.
constexpr Setting kSaved[] = {"#348", "#74",  "#328", "#434", "#435", "#436", "#437",
                              "#438", "#439", "#440", "#441", "#487", "#488"};

std::string gSkippedFolder;  // written only while the engine starts

// The codes must stand in the order of SettingType, whose value is the index.
constexpr CfgTypeOf<int32_t> CodeOf(SettingType type) {
    constexpr CfgTypeOf<int32_t> kTypes[] = {FourCC("Bool"), FourCC("I32 "), FourCC("Colr")};
    return kTypes[static_cast<size_t>(type)];
}
// For "#105=1000" the length is 4, so "105" is copied out first; in the table's own text
// ReadNumber would run on into "=1000".
std::string FileName(const char* name, uint32_t length) {
    return name[0] == '#' ? GetConfigTokenName(ReadNumber(std::string(name + 1, length - 1).c_str()))
                          : std::string(name, length);
}

// CfgGetDefault answers zero when it has found a value, here a text with its length in the first
// byte. Otherwise skipSVNFolders decides, which must be loaded by then.
void ReadSkippedFolder() {
    uint8_t name[256] = {};
    PStr buffer = name;
    if (!CfgGetDefault(FourCC("P255"), "skipSCCFolders", &buffer))
        gSkippedFolder.assign(reinterpret_cast<const char*>(name + 1), name[0]);
    else
        gSkippedFolder = GetSetting("skipSVNFolders") ? ".svn" : "";
}

void ApplyLimits() {
    const auto limit = [](Setting setting, int32_t least, int32_t most) {
        SetSetting(setting, std::clamp(GetSetting(setting), least, most));
    };
    limit(kHelpTextLimit, 50, INT32_MAX);
    limit("#167", 1, 99);
    // Negative numbers become 0 and 0 stays, but a positive number is raised to at least 10: 3
    // gives 10.
    limit("#284", GetSetting("#284") > 0 ? 10 : 0, INT32_MAX);
    if (GetSetting("sourceOnlyTransactionFrequency") >= 3) SetSetting("sourceOnlyTransactionFrequency", 1);
    if (GetSetting("#593") < 0 || GetSetting("#593") > 2) SetSetting("#593", 0);
    if (!GetSetting("honorOffScreenSettings")) SetSetting(kDrawOffScreen, 0);
    if (GetSetting("sourceOnlyEnvironment")) SetSetting("#245", 1);
    if (GetSetting("skipAllLaunchVIs")) {
        SetSetting("#347", 0);
        SetSetting("#165", 1);
    }
}

}  // namespace

// Relaxed access gives a whole value, but no order between two settings. The index must be a place
// in the table, so callers test for the -1 of FindSwitch first.
int32_t GetSetting(Setting setting) {
    return __atomic_load_n(&gValues[static_cast<size_t>(setting.index)], __ATOMIC_RELAXED);
}
void SetSetting(Setting setting, int32_t value) {
    __atomic_store_n(&gValues[static_cast<size_t>(setting.index)], value, __ATOMIC_RELAXED);
}

Setting FindSwitch(const std::string& wanted) {
    int32_t i = 0, found = -1;
    ForEachSetting([&](const SettingGroup& group, const char* name, uint32_t length) {
        if (group.type == SettingType::kBool && FileName(name, length) == wanted) found = i;
        i++;
    });
    const bool isSaved = std::ranges::any_of(kSaved, [&](Setting saved) { return saved.index == found; });
    return Setting(isSaved ? -1 : found);
}

void LoadSettings() {
    size_t i = 0;
    ForEachSetting([&](const SettingGroup& group, const char* name, uint32_t length) {
        int32_t value = kStandardValues[i];
        CfgGetDefault(CodeOf(group.type), FileName(name, length).c_str(), &value);
        __atomic_store_n(&gValues[i++], value, __ATOMIC_RELAXED);
    });
    int32_t isOn = 0;  // for settings that used to be switches
    // The loop above has asked for a number. Only when the file has none is a Boolean tried, and
    // its 0 or 1 becomes the number.
    if (CfgGetDefault(FourCC("I32 "), "asynchWiresEnabled", &isOn) &&
        !CfgGetDefault(FourCC("Bool"), "asynchWiresEnabled", &isOn))
        SetSetting("asynchWiresEnabled", isOn);
    ApplyLimits();
    ReadSkippedFolder();
}

void SaveSettings() {
    for (const Setting setting : kSaved) {
        int32_t i = 0;
        ForEachSetting([&](const SettingGroup&, const char* text, uint32_t length) {
            if (i++ != setting.index) return;
            uint8_t name[256];
            CToPStr(FileName(text, length).c_str(), name);
            const int32_t value = GetSetting(setting);
            const int32_t standard = kStandardValues[static_cast<size_t>(setting.index)];
            int32_t stored = standard;  // the value when the file has none
            CfgGetDefault(FourCC("Bool"), name, &stored);
            // The standard of #348 is 0. Switched on, it is written as 1; switched off in a later
            // run, stored is 1 and value is 0, so the entry is removed.
            if (stored == value) return;
            if (value == standard)
                CfgRemove(FourCC("Bool"), name);
            else
                CfgWrite(FourCC("Bool"), name, &value);
        });
    }
}

bool IsSkippedFolderName(const std::string& name) {
    return !gSkippedFolder.empty() && name == gSkippedFolder;
}

std::string GetConfigTokenName(int32_t token) {
    constexpr int32_t kTokenNames = 11400;
    const std::string name = GetAppIndString(kTokenNames, token);
    return name.empty() ? "token" + std::to_string(token) : name;
}
