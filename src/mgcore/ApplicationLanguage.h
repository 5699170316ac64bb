// The language that the application speaks with its user.
#pragma once
#include <cstdint>

enum LanguageCode : uint32_t {
    kLanguageEnglish = 0,
    kLanguageFrench = 1,
    kLanguageGerman = 3,
    kLanguageJapanese = 14,
    kLanguageKorean = 23,
    kLanguageSimplifiedChinese = 33,
};

inline uint32_t ApplicationLanguageCode = kLanguageEnglish;  // set while the application starts
