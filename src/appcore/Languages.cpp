#include "appcore/Languages.h"

#include <strings.h>

#include <cstring>
#include <string>

#include "mgcore/ApplicationLanguage.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"

static constexpr struct {
    uint32_t language;
    const char *name, *code;
} kLanguages[] = {{kLanguageEnglish, "English", "en"}, {kLanguageFrench, "French", "fr"},
                  {kLanguageGerman, "German", "de"},   {kLanguageJapanese, "Japanese", "ja"},
                  {kLanguageKorean, "Korean", "ko"},   {kLanguageSimplifiedChinese, "ChineseS", "zh-cn"}};

static std::string WantedOnCommandLine() {
    int32_t count = 0;
    char** words = nullptr;
    GetAppArgs(&count, &words);
    for (int32_t i = 1; i + 1 < count; i++)
        if (!strcmp(words[i], "-lang") || !strcmp(words[i], "/lang")) return words[i + 1];
    return {};
}
static std::string WantedInSettings() {
    std::string name;
    CfgGetDefault(FourCC("NStr"), "AppLanguage", &name);
    return name;
}

PathRef ChooseLanguage(const PathRef& resources, const char* textsName, char* name) {
    const PathRef english = PathRef(resources).Append(textsName);
    strcpy(name, kLanguages[0].name);
    ApplicationLanguageCode = kLanguageEnglish;
    for (const std::string& wanted : {WantedOnCommandLine(), WantedInSettings()}) {
        if (wanted.empty()) continue;
        bool isKnown = false;
        for (const auto& one : kLanguages) {
            if (strcasecmp(one.name, wanted.c_str())) continue;
            isKnown = true;
            const PathRef folder = PathRef(resources).Append(one.name), texts = PathRef(folder).Append(textsName);
            const bool hasTexts = texts.Exists();
            if (one.language && !hasTexts && !PathRef(folder).Append("vidialogs.rsc").Exists()) continue;
            strcpy(name, one.name);
            ApplicationLanguageCode = one.language;
            return hasTexts ? texts : english;
        }
        if (!isKnown)
            DbgMsg(kDWarnInternal) << "Unknown language \"" << wanted.c_str()
                                   << "\" encountered -- defaulting to English";
    }
    return english;
}

void GetLanguageCode(uint32_t language, PStr code) {
    for (const auto& one : kLanguages)
        if (one.language == language) return void(CToPStr(one.code, code));
    DbgMsg(kDWarn) << "Unknown language " << language << " in GetLanguageCode.  Defaulting to English";
    CToPStr(kLanguages[0].code, code);
}
