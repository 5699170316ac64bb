// The language in which the application speaks with its user. It has those for which there is a folder with texts
// beside its English ones. A built application may name some of them, and its usual one: a list of type "LANG".
#pragma once
#include "mgcore/PathRef.h"

// What "-lang" asks for on the command line, or else the setting AppLanguage, if the application has it; its usual one
// otherwise, English. Sets ApplicationLanguageCode, and name: room for 32 bytes. The result is the file with the texts.
PathRef ChooseLanguage(const PathRef& resources, const char* textsName, char* name);
void GetLanguageCode(uint32_t language, PStr code);  // as in "zh-cn"
