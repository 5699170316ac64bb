// The language in which the application speaks with its user. It has English, and each language with a folder of texts
// beside the English ones. A built application may name some of them, and its usual one: a list of type "LANG".
#pragma once
#include "mgcore/PathRef.h"

// Chooses the language that "-lang" asks for on the command line, or else the setting AppLanguage, if the application
// has it; otherwise the usual one, English. Sets ApplicationLanguageCode and name, which has room for 32 bytes. Answers
// the file with the texts.
PathRef ChooseLanguage(const PathRef& resources, const char* textsName, char* name);
void GetLanguageCode(uint32_t language, PStr code);  // such as "zh-cn"
