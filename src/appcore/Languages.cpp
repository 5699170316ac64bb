/*
 * Picks the language of the application's texts and maps language numbers to short codes. The
 * candidates come from the application's own file or, failing that, from the folders that exist.
 * The command line, the settings and the file's first name are then asked in turn. The choice goes
 * out as a name, a path and the global ApplicationLanguageCode.
 */
#include "appcore/Languages.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "mgcore/ApplicationLanguage.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Resources.h"

static constexpr struct Language {
    uint32_t language;
    const char *name, *code;
} kLanguages[] = {{kLanguageEnglish, "English", "en"}, {kLanguageFrench, "French", "fr"},
                  {kLanguageGerman, "German", "de"},   {kLanguageJapanese, "Japanese", "ja"},
                  {kLanguageKorean, "Korean", "ko"},   {kLanguageSimplifiedChinese, "ChineseS", "zh-cn"}};

// Ignores case. An unknown name gives null, not English, so callers choose what follows.
static const Language* FindLanguage(const std::string& name) {
    for (const Language& one : kLanguages)
        if (!strcasecmp(one.name, name.c_str())) return &one;
    DbgMsg(kDWarnInternal) << "Unknown language \"" << name.c_str() << "\" encountered -- defaulting to English";
    return nullptr;
}

// Reads the languages of a built application from its own file: the usual one first, then the others that it has.
static std::vector<std::string> ReadOwnLanguages() {
    std::vector<std::string> names;
    uint32_t file = 0;
    if (ROpenFileOrApp(nullptr, 1, &file)) return names;
    // Strings are numbered from 1, so the count of names read plus one is the next; the first
    // failure ends the list.
    for (PStr name; !RGetIndPStrPtr(file, &name, 0, int32_t(names.size()) + 1, FourCC("LANG"));)
        names.push_back(PStrToStdString(name));
    RCloseFile(file);
    return names;
}
static std::string WantedOnCommandLine() {
    int32_t count = 0;
    char** words = nullptr;
    GetAppArgs(&count, &words);
    // The bound i + 1 leaves out a last word "-lang" that has no value after it.
    for (int32_t i = 1; i + 1 < count; i++)
        if (!strcmp(words[i], "-lang") || !strcmp(words[i], "/lang")) return words[i + 1];
    return {};
}
static std::string WantedInSettings() {
    std::string name;
    CfgGetDefault(FourCC("NStr"), "AppLanguage", &name);
    return name;
}

// name needs room for 9 bytes, as for "Japanese" and its final zero.
PathRef ChooseLanguage(const PathRef& resources, const char* textsName, char* name) {
    const auto find = [&](const Language& one, const char* file) {
        return (one.language ? PathRef(resources).Append(one.name) : PathRef(resources)).Append(file);
    };
    const auto isThere = [&](const Language& one) {
        return !one.language || find(one, textsName).Exists() || find(one, "vidialogs.rsc").Exists();
    };
    const std::vector<std::string> own = ReadOwnLanguages();
    std::vector<const Language*> supported;
    // Entry 0 is only a wish. With {German, English, German}, English and German are supported,
    // and German wins if nothing else is asked for.
    for (size_t i = 1; i < own.size(); i++) {
        const Language* const one = FindLanguage(own[i]);
        if (!one || !isThere(*one)) break;
        supported.push_back(one);
    }
    if (supported.empty())
        for (const Language& one : kLanguages)
            if (isThere(one)) supported.push_back(&one);
    const Language* chosen = nullptr;
    for (const std::string& wanted : {WantedOnCommandLine(), WantedInSettings(), own.empty() ? "" : own[0]}) {
        if (chosen || wanted.empty()) continue;
        // An unknown or unsupported wish isn't found here, so the next one gets its turn.
        const auto found = std::find(supported.begin(), supported.end(), FindLanguage(wanted));
        if (found != supported.end()) chosen = *found;
    }
    if (!chosen) chosen = supported[0];
    strcpy(name, chosen->name);
    ApplicationLanguageCode = chosen->language;
    const PathRef texts = find(*chosen, textsName);
    // A language may count as there by its vidialogs.rsc alone; its texts then come from the first
    // table entry.
    return texts.Exists() ? texts : find(kLanguages[0], textsName);
}

void GetLanguageCode(uint32_t language, PStr code) {
    for (const auto& one : kLanguages)
        if (one.language == language) return void(CToPStr(one.code, code));
    DbgMsg(kDWarn) << "Unknown language " << language << " in GetLanguageCode.  Defaulting to English";
    CToPStr(kLanguages[0].code, code);
}
