/*
 * Keeps the words of the command line and the path of the preference file in static variables.
 * SetCommandLine cuts the words at "--": the engine's part points into the caller's array, which
 * must therefore outlive it, while the user's part is an allocated array that ClearCommandLine
 * frees. GetPrefFilePath prefers a path set by the host to one found among the engine's words.
 */
#include "mgcore/CommandLine.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "mgcore/MGAppInterface.h"

namespace {

struct Words {
    int32_t count;
    char** words;
};
Words gEngine;  // the array belongs to the caller
Words gUser;    // the array belongs to this file
bool gAllToUser;
char* gPrefFilePath;

bool IsRealTime() {
    return MGApp() && MGApp()->IsRealTime();
}

}  // namespace

MgErr SetCommandLine(int32_t count, char** words) {
    if (IsRealTime()) return kErrNotSupported;
    if (count <= 0 || !words || gEngine.count || gUser.words) {
        gEngine = {words ? std::max(count, 0) : 0, words};
        return kErrBadArg;
    }
    char** const end = words + count;
    char** const separator =
        gAllToUser ? words : std::find_if(words + 1, end, [](const char* word) { return !strcmp(word, "--"); });
    gEngine = {static_cast<int32_t>(separator - words), words};
    // For "app -pref a -- x y" the separator has index 3: the engine gets 3 words, and the user
    // gets 6 - 3 = 3, since the program's name takes the place of the "--".
    const int32_t userCount = separator == end ? 1 : static_cast<int32_t>(end - separator);
    gUser.words = static_cast<char**>(malloc(userCount * sizeof(char*)));
    if (!gUser.words) return kErrNoMemory;
    gUser.count = userCount;
    gUser.words[0] = words[0];
    std::copy_n(separator + 1, userCount - 1, gUser.words + 1);
    return kErrNone;
}

void GetAppArgs(int32_t* count, char*** words) {
    *count = gEngine.count;
    *words = gEngine.words;
}

void GetUserArgs(int32_t* count, char*** words) {
    *count = gUser.count;
    *words = gUser.words;
}

void SetAllArgsToUser(bool on) {
    if (!IsRealTime()) gAllToUser = on;
}

MgErr ClearCommandLine() {
    if (IsRealTime()) return kErrNone;
    free(gUser.words);
    gEngine = {};
    gUser = {};
    gAllToUser = false;
    return kErrNone;
}

MgErr SetPrefFilePath(const char* path) {
    // The copy comes first: after a failure the old path still stands, and path may be the stored
    // one.
    char* copy = path ? strdup(path) : nullptr;
    if (path && !copy) return kErrNoMemory;
    free(gPrefFilePath);
    gPrefFilePath = copy;
    return kErrNone;
}

const char* GetPrefFilePath() {
    return gPrefFilePath ? gPrefFilePath : GetTypedPrefFilePath();
}
const char* GetTypedPrefFilePath() {
    const char* found = nullptr;
    for (int32_t i = 0; i + 1 < gEngine.count && strcmp(gEngine.words[i], "--"); i++) {
        // ++i steps over the path, so that a path named "--" doesn't end the search.
        if (!strcmp(gEngine.words[i], "-pref")) found = gEngine.words[++i];
    }
    return found;
}

bool IsManagerOption(const char* word, int32_t* index) {
    const std::string_view text = word;
    if (text == "-pref") ++*index;
    return text == "-pref" || text.starts_with("QX_ALLOC_TRACKER=") || text.starts_with("QX_USE_MALLOC=") ||
           text.starts_with("mgcore=");
}
