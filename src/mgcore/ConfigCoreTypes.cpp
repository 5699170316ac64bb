// The value types that every settings file may hold, and their texts there:
//
//     Bool True          I32 -7            F32 0.250000          I32L 1:2:3
//     NStr "text"        PStr, P255, LStr likewise
//     CPSt "one:two"     NStV likewise: the items cannot hold colons
//     ECPS "a\:b:c\\d"   ENSV likewise: a backslash takes the next character as it is
//     Path /a/b          Pthp likewise
//     PLst "/a:/b\:c"    PRfL likewise: a backslash stands before a colon that is part of a path, and only there
#include "mgcore/ConfigCoreTypes.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <list>
#include <string>
#include <vector>

#include "mgcore/ConfigManager.h"
#include "mgcore/ConfigTypeRegistry.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"

using Texts = std::vector<std::string>;

// Quotes inside the text need no escape, because ConfigManager::ParseValue takes off the outer
// pair alone. That pair also keeps blanks at the ends of the text, which ConfigManager::Write
// would trim.
static std::string Quoted(const std::string& text) {
    return "\"" + text + "\"";
}

// --- Booleans and numbers

static MgErr ParseBool(const std::string& text, void* value) {
    static constexpr struct {
        const char* word;
        int32_t value;
    } kWords[] = {{"true", 1}, {"yes", 1}, {"on", 1}, {"false", 0}, {"no", 0}, {"off", 0}};
    // A word outside the table, "1" for example, is an error and leaves the value as it was.
    for (const auto& row : kWords) {
        if (!StdStringCaseEqual(text, row.word)) continue;
        *static_cast<int32_t*>(value) = row.value;
        return kErrNone;
    }
    return kErrBadSettingText;
}

static MgErr FormatBool(const void* value, std::string* text) {
    *text = *static_cast<const int32_t*>(value) ? "True" : "False";
    return kErrNone;
}

// Reads the number at the beginning of the text; *end is set behind it.
static MgErr ParseInt(const char* text, char** end, int32_t* value) {
    const long number = strtol(text, end, 10);
    // Without digits strtol sets *end to text. Where long has 64 bits, it clamps a number that is
    // too big even for those, and the clamped one fails the range check too.
    if (*end == text || number < INT32_MIN || number > INT32_MAX) return kErrBadSettingText;
    *value = static_cast<int32_t>(number);
    return kErrNone;
}

// Ignores what stands behind the number: "12 px" gives 12.
static MgErr ParseI32(const std::string& text, void* value) {
    char* end;
    return ParseInt(text.c_str(), &end, static_cast<int32_t*>(value));
}

static MgErr FormatI32(const void* value, std::string* text) {
    *text = std::to_string(*static_cast<const int32_t*>(value));
    return kErrNone;
}

// Reads a decimal point in every locale. Old files may have a comma.
static MgErr ParseF32(const std::string& text, void* value) {
    // from_chars takes neither blanks nor a plus sign in front. For a text of nothing else,
    // find_first_not_of gives npos, at which substr would throw; std::min turns it into the size,
    // and the empty rest is then refused.
    std::string number = text.substr(std::min(text.find_first_not_of(" \t+"), text.size()));
    std::replace(number.begin(), number.end(), ',', '.');
    float result;
    if (std::from_chars(number.data(), number.data() + number.size(), result).ec != std::errc())
        return kErrBadSettingText;
    *static_cast<float*>(value) = result;
    return kErrNone;
}

static MgErr FormatF32(const void* value, std::string* text) {
    // The largest float has 39 digits before the point; with a sign, the point and 6 decimals that
    // makes 47 characters.
    char digits[64];
    const auto end =
        std::to_chars(digits, std::end(digits), *static_cast<const float*>(value), std::chars_format::fixed, 6);
    text->assign(digits, end.ptr);
    return kErrNone;
}

// The value is a handle to numbers of 4 bytes with their count in front: "1:2:3" is stored as 3,
// 1, 2, 3 in 16 bytes. Colons, blanks and tabs separate alike, and several in a row count as one,
// so there are no empty items.
static MgErr ParseI32L(const std::string& text, void* value) {
    const auto list = static_cast<int32_t**>(value);
    std::vector<int32_t> numbers(1);  // the count comes first
    MgErr result = kErrNone;
    const char* rest = text.c_str() + strspn(text.c_str(), ": \t");
    while (*rest && !result) {
        char* end = nullptr;
        result = ParseInt(rest, &end, &numbers.emplace_back());
        rest = end + strspn(end, ": \t");
    }
    if (result) numbers.resize(1);  // one wrong item makes the whole list empty
    numbers[0] = static_cast<int32_t>(numbers.size() - 1);
    const size_t size = numbers.size() * sizeof(int32_t);
    if (MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(list), size)) return err;
    // *list is read after the resizing, which may have moved the block.
    memcpy(*list, numbers.data(), size);
    return result;
}

static MgErr FormatI32L(const void* value, std::string* text) {
    const int32_t* list = *static_cast<const int32_t* const*>(value);
    text->clear();
    for (int32_t i = 1; i <= list[0]; i++) text->append(i > 1 ? ":" : "").append(std::to_string(list[i]));
    return kErrNone;
}

// --- Texts

static MgErr ParseNStr(const std::string& text, void* value) {
    *static_cast<std::string*>(value) = text;
    return kErrNone;
}

static MgErr FormatNStr(const void* value, std::string* text) {
    *text = Quoted(*static_cast<const std::string*>(value));
    return kErrNone;
}

// The value points to a pointer to the caller's buffer, which needs 256 bytes: one for the length
// and up to 255 for the text.
static MgErr ParseP255(const std::string& text, void* value) {
    if (text.size() > 255) return kErrBadSettingText;
    StdStringToPStr(text, *static_cast<PStr*>(value));
    return kErrNone;
}

// The value is a handle here, which has the same shape as ParseP255's pointer to a pointer; once
// the block fits, that function can fill it. "abc" needs 4 bytes.
static MgErr ParsePStr(const std::string& text, void* value) {
    if (text.size() > 255) return kErrBadSettingText;
    if (MgErr err = DSSetHandleSize(static_cast<UHandle>(value), text.size() + 1)) return err;
    return ParseP255(text, value);
}

// Serves PStr and P255, since both values lead through one pointer to a length byte and its text.
static MgErr FormatPStr(const void* value, std::string* text) {
    *text = Quoted(PStrToStdString(*static_cast<const ConstPStr*>(value)));
    return kErrNone;
}

static MgErr ParseLStr(const std::string& text, void* value) {
    return StdStringToLStrHandleSafe(text, static_cast<LStrHandle*>(value));
}

// Takes the handle itself as the value, where ParseLStr takes the address of a handle.
static MgErr FormatLStr(const void* value, std::string* text) {
    *text = Quoted(LStrHandleToStdString(static_cast<LStrHandle>(const_cast<void*>(value))));
    return kErrNone;
}

// --- Lists of texts

static Texts Split(const std::string& text) {
    Texts items;
    SplitString(text, ":", &items, kKeepEmptyPieces);
    return items;
}

static Texts SplitEscaped(const std::string& text) {
    // One item stands ready from the start, so an empty text gives one empty item, and "a:" gives
    // two.
    Texts items(1);
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == ':') {
            items.emplace_back();
        } else {
            // The character behind the backslash is added without the test for a colon:
            // "a\:b:c\\d" gives "a:b" and "c\d". A backslash at the very end has nothing to
            // protect and stays.
            if (text[i] == '\\' && i + 1 < text.size()) i++;
            items.back() += text[i];
        }
    }
    return items;
}

static std::string Join(const Texts& items) {
    std::string text;
    JoinStrings(items, ":", &text);
    return Quoted(text);
}

static std::string JoinEscaped(Texts items) {
    for (std::string& item : items) {
        // Backslashes go first. The other way round, "a:b" would turn into "a\:b" and then
        // "a\\:b", which SplitEscaped reads as "a\" and "b".
        StdStringReplaceAll(&item, "\\", "\\\\");
        StdStringReplaceAll(&item, ":", "\\:");
    }
    return Join(items);
}

// Lays out a count of 4 bytes and then each text behind its length byte: "one" and "two" take 4 +
// 4 + 4 = 12 bytes. The sizes are checked before the handle is touched, so an item of more than
// 255 bytes leaves the old list whole.
static MgErr StoreCPStr(const Texts& items, void* value) {
    size_t size = sizeof(int32_t);
    for (const std::string& item : items) {
        if (item.size() > 255) return kErrBadSettingText;
        size += item.size() + 1;
    }
    const auto list = static_cast<CPStrHandle>(value);
    if (MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(list), size)) return err;
    (*list)->cnt = static_cast<int32_t>(items.size());
    uint8_t* next = (*list)->str;
    for (const std::string& item : items) {
        *next++ = static_cast<uint8_t>(item.size());
        next = std::copy(item.begin(), item.end(), next);
    }
    return kErrNone;
}

static Texts LoadCPStr(const void* value) {
    const CPStr* list = *static_cast<const CPStr* const*>(value);
    Texts items;
    const uint8_t* next = list->str;
    for (int32_t i = 0; i < list->cnt; i++, next += *next + 1) items.push_back(PStrToStdString(next));
    return items;
}

static MgErr ParseCPSt(const std::string& text, void* value) {
    return StoreCPStr(Split(text), value);
}
static MgErr ParseECPS(const std::string& text, void* value) {
    return StoreCPStr(SplitEscaped(text), value);
}

static MgErr FormatCPSt(const void* value, std::string* text) {
    *text = Join(LoadCPStr(value));
    return kErrNone;
}

static MgErr FormatECPS(const void* value, std::string* text) {
    *text = JoinEscaped(LoadCPStr(value));
    return kErrNone;
}

// Replaces the list, while ParseENSV adds to it.
static MgErr ParseNStV(const std::string& text, void* value) {
    *static_cast<Texts*>(value) = Split(text);
    return kErrNone;
}

static MgErr FormatNStV(const void* value, std::string* text) {
    *text = Join(*static_cast<const Texts*>(value));
    return kErrNone;
}

static MgErr ParseENSV(const std::string& text, void* value) {  // appends to the list
    Texts items = SplitEscaped(text);
    std::move(items.begin(), items.end(), std::back_inserter(*static_cast<Texts*>(value)));
    return kErrNone;
}

static MgErr FormatENSV(const void* value, std::string* text) {
    *text = JoinEscaped(*static_cast<const Texts*>(value));
    return kErrNone;
}

// --- Paths

// Hands the path to take. A text that is no path is an error.
template <class Take>
static MgErr ParsePathText(const std::string& text, Take take) {
    // take runs inside TryMgErr together with the making of the PathRef, so that errors of both
    // arrive here as one code. It may return an error or nothing.
    const MgErr err = TryMgErr([&] { return take(PathRef(text, PathRefFormatDisplay())); });
    return err && err != kErrNoMemory ? MgErr{kErrBadSettingText} : err;
}

static MgErr ParsePath(const std::string& text, void* value) {
    // The value is the PathRef itself. CopyToPath wants the address of a pointer to it, which this
    // variable supplies.
    auto path = static_cast<Path>(value);
    return ParsePathText(text, [&](const PathRef& read) { return read.CopyToPath(&path); });
}

static MgErr FormatPath(const void* value, std::string* text) {
    *text = static_cast<const PathRef*>(value)->ToString();
    // Reading removes blanks, and then quotes around the text: a path that has them gets additional ones.
    std::string trimmed = *text;
    TrimBlanks(&trimmed);
    if (trimmed != *text || IsQuotedString(*text)) *text = Quoted(*text);
    return kErrNone;
}

static MgErr ParsePthp(const std::string& text, void* value) {
    return ParsePathText(text, [&](const PathRef& read) { return read.CopyToPath(static_cast<Path*>(value)); });
}

static MgErr FormatPthp(const void* value, std::string* text) {
    const Path path = *static_cast<const Path*>(value);
    // FormatPath reads the PathRef behind the pointer, so null must stop here.
    return path ? FormatPath(path, text) : MgErr{kErrBadArg};
}

static Texts SplitPaths(const std::string& text) {
    Texts items(1);
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == ':') {
            items.emplace_back();
        } else {
            // Any other backslash is an ordinary character of the path: "/a\b:/c" gives "/a\b" and
            // "/c". At the last character compare sees one character only and so finds no match.
            if (text.compare(i, 2, "\\:") == 0) i++;
            items.back() += text[i];
        }
    }
    return items;
}

static std::string PathItem(const PathRef& path) {
    std::string text = path.ToString();
    // Backslashes needn't be doubled: a path "a\:b" becomes "a\\:b", where SplitPaths keeps the
    // first backslash and drops the second.
    StdStringReplaceAll(&text, ":", "\\:");
    if (text.ends_with('\\')) text += '/';  // otherwise the colon behind it would belong to the path
    if (text.starts_with(' ')) text.insert(0, "./");  // reading removes blanks
    return text;
}

static MgErr ParsePRfL(const std::string& text, void* value) {  // appends to the list
    // The paths gather in a list of their own, so that a wrong item leaves the caller's list as it
    // was. An empty text isn't skipped: it reaches PathRef as one empty item.
    std::list<PathRef> paths;
    for (const std::string& item : SplitPaths(text)) {
        if (MgErr err = ParsePathText(item, [&](PathRef&& read) { paths.push_back(std::move(read)); })) return err;
    }
    const auto list = static_cast<std::list<PathRef>*>(value);
    list->splice(list->end(), paths);
    return kErrNone;
}

static MgErr FormatPRfL(const void* value, std::string* text) {  // leaves out paths that no line of a file can hold
    Texts items;
    for (const PathRef& path : *static_cast<const std::list<PathRef>*>(value))
        if (path.ToString().find_first_of("\n\r") == std::string::npos) items.push_back(PathItem(path));
    *text = items.empty() ? "" : Join(items);  // quotes alone would be read as one path
    return kErrNone;
}

// Replaces the list in two stages: all items are read before the old paths are destroyed, so a
// wrong text changes nothing, while a failure after that leaves the paths copied so far.
static MgErr ParsePLst(const std::string& text, void* value) {
    std::vector<PathRef> paths;
    for (std::string& item : SplitPaths(text)) {
        StdStringTrim(&item, " ", kTrimLeading);
        // An empty text thus gives an empty list.
        if (item.empty()) continue;
        if (MgErr err = ParsePathText(item, [&](PathRef&& read) { paths.push_back(std::move(read)); })) return err;
    }
    const auto list = static_cast<PathListHandle>(value);
    while ((*list)->cnt > 0) FDestroyPath(&(*list)->elt[--(*list)->cnt]);
    if (MgErr err = DSSetHSzClr(reinterpret_cast<UHandle>(list), offsetof(PathList, elt) + paths.size() * sizeof(Path)))
        return err;
    for (const PathRef& path : paths) {
        // cnt grows only after a copy has succeeded, so the elements below it are whole paths and
        // can be destroyed after a failure.
        if (MgErr err = path.CopyToPath(&(*list)->elt[(*list)->cnt])) return err;
        (*list)->cnt++;
    }
    return kErrNone;
}

static MgErr FormatPLst(const void* value, std::string* text) {
    const PathList* list = *static_cast<const PathList* const*>(value);
    Texts items;
    for (int32_t i = 0; i < list->cnt; i++) items.push_back(PathItem(*list->elt[i]));
    *text = Join(items);
    return kErrNone;
}

// --- The service

static constexpr uint32_t kNoAlias = UINT32_MAX;

// One row per type drives both Initialize and Uninitialize. For the typed CfgGetDefault a code
// must also stand in kCfgTypes of ConfigManager.h; PStr and PLst, for example, don't, and are read
// through an untyped value.
static constexpr struct {
    uint32_t type;
    uint32_t alias;  // a second code of the same type
    ConfigParseProc parse;
    ConfigFormatProc format;
} kCoreTypes[] = {
    {FourCC("NStr"), kNoAlias, ParseNStr, FormatNStr}, {FourCC("NStV"), kNoAlias, ParseNStV, FormatNStV},
    {FourCC("ENSV"), kNoAlias, ParseENSV, FormatENSV}, {FourCC("PStr"), 2, ParsePStr, FormatPStr},
    {FourCC("Bool"), 3, ParseBool, FormatBool},        {FourCC("I32 "), 4, ParseI32, FormatI32},
    {FourCC("Path"), 5, ParsePath, FormatPath},        {FourCC("PLst"), 6, ParsePLst, FormatPLst},
    {FourCC("CPSt"), 8, ParseCPSt, FormatCPSt},        {FourCC("F32 "), 9, ParseF32, FormatF32},
    {FourCC("I32L"), 10, ParseI32L, FormatI32L},       {FourCC("LStr"), 11, ParseLStr, FormatLStr},
    {FourCC("P255"), 12, ParseP255, FormatPStr},       {FourCC("Pthp"), 13, ParsePthp, FormatPthp},
    {FourCC("ECPS"), 14, ParseECPS, FormatECPS},       {FourCC("PRfL"), kNoAlias, ParsePRfL, FormatPRfL},
};

namespace {

class ConfigCoreTypes_Service final : public RefcountedServiceObject_T<ConfigCoreTypes_Service> {
    const char* GetName() const override { return "ConfigCoreTypes"; }
    // The configuration manager must run first and stop last, because its Initialize sets up the
    // registry that the types go into, and its Uninitialize disposes of it.
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetPathManagerService());
        list.Add(GetConfigManagerService());
    }
    MgErr Initialize() override {
        for (const auto& row : kCoreTypes) {
            CfgRegisterType(row.type, row.parse, row.format);
            if (row.alias != kNoAlias) CfgRegisterType(row.alias, row.parse, row.format);
        }
        return kErrNone;
    }
    MgErr Uninitialize() override {
        for (const auto& row : kCoreTypes) {
            CfgUnregisterType(row.type);
            if (row.alias != kNoAlias) CfgUnregisterType(row.alias);
        }
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetConfigCoreTypesService() {
    return ConfigCoreTypes_Service::Instance();
}
