// The menus of programs, in files with the extension rtm and in resources:
//
//     0 "\15Run-Time Menu" | 14 u32 version | 18 a flattened cluster      all numbers are big-endian
//
//     i32 x 4: unused, language, kind, font flag | i32 count | items:
//         u32 level | name | tag | i32 hash of the tag | u32 flags | text of the key
//         since 1.3 also i16 key | i32 character | i32 modifiers
//
// Texts have their length before them, in 32 bits. Items below another follow it, a level deeper.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "menus/MenuShortcuts.h"
#include "mgcore/ApplicationLanguage.h"

class PathRef;

struct ProgramMenuItem {
    uint32_t level = 0;
    std::string name, tag;
    uint32_t flags = 0;  // kItemEnabled, kItemChecked
    MenuShortcut shortcut = {};
};
using ProgramMenu = std::vector<ProgramMenuItem>;  // the first item is the bar itself

constexpr uint32_t kMenuFormat = 0x01030000;
constexpr uint32_t kMenuFormat12 = 0x01020000;
bool IsRTMFile(const PathRef& path);
// Reads a file, which may lie in an archive, or in the image of a built application or a packed library.
MgErr LoadRTMenuData(const PathRef& path, ProgramMenu* menu);
MgErr LoadRTMenuDataFromResource(uint32_t file, int32_t id, ProgramMenu* menu);  // only version and cluster
MgErr UnflattenRTMenuData(std::string_view bytes, uint32_t version, ProgramMenu* menu);
std::string FlattenRTMenuData(const ProgramMenu& menu, uint32_t version = kMenuFormat);  // or kMenuFormat12

// Answers the code of a key from its name, such as "F5", "Delete" or "a", in the application's language or English. 0:
// there is no such key; vkAscii: the name is the key's character.
uint32_t RTMKeyNameToKeyCode(const std::string& name, uint32_t language = ApplicationLanguageCode);
