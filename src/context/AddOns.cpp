/*
 * Finds the add-on folders that suit the running engine. The root comes from a folder set by the
 * program, then from the setting, then from the shared place. DiscoverAddOns walks its two levels
 * of folders, reads the info file of each version and keeps at most one version per add-on.
 * Versions are compared as packed words, so VersionWord must give the same form as the
 * application's own version.
 */
#include "context/AddOns.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <fstream>
#include <mutex>
#include <optional>

#include "archives/SpecialDirs.h"
#include "context/LogicalFolders.h"
#include "dataformats/JSONTree.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"

namespace {

std::mutex gMutex;  // guards the variables below
// Callers must hold gMutex. The optional tells "never chosen" from a chosen empty path. The object
// is never destroyed, so it can still be used while the process ends.
std::optional<PathRef>& ChosenRoot() {
    static auto& chosen = *new std::optional<PathRef>;
    return chosen;
}

PathRef DefaultRoot() {
    PathRef shared(PathRef::kAbsolute);
    if (!UsesAddOns() || FGetSpecialDir(kSpecialDirShared, &shared) || !shared.Depth()) return PathRef();
    return shared.Append("qxaddons");
}

std::vector<PathRef> FoldersIn(const PathRef& folder) {
    FolderNames names = ReadFolder(folder);
    // Sorting makes the outcome independent of the order in which the system lists folders. Names
    // are compared as text, so "10" comes before "9".
    std::sort(names.folders.begin(), names.folders.end());
    std::vector<PathRef> folders;
    for (const std::string& name : names.folders) folders.push_back(PathRef(folder).Append(name));
    return folders;
}

// Converts a version such as "22.3" to the form of the engine's version. UINT32_MAX for other texts.
uint32_t VersionWord(std::string_view text) {
    uint32_t major = 0, minor = 0;
    const char* const end = text.data() + text.size();
    const auto first = std::from_chars(text.data(), end, major);
    if (first.ec != std::errc() || first.ptr == end || *first.ptr != '.' || !major || major > 99) return UINT32_MAX;
    std::from_chars(first.ptr + 1, end, minor);
    // Each decimal digit of the major version gets four bits, so "22.3" becomes 0x22302000 and
    // "9.0" becomes 0x09002000, and plain comparison orders them rightly. The minor version has
    // just four bits, hence the limit of 15.
    return minor > 15 ? UINT32_MAX : major / 10 << 28 | major % 10 << 24 | minor << 20 | 0x2000;
}

PathRef InfoFileOf(const PathRef& version) {
    PathRef file = version;
    if (file.Append("qxaddoninfo.json").IsFile()) return file;
    // Append has changed the path itself, so the second try starts again from the folder.
    file = version;
    if (!file.Append("qxaddoninfo").IsFile()) return PathRef();
    static std::atomic<bool> isTold;
    if (!isTold.exchange(true))
        DbgMsg(kDWarnInternal) << "Deprecated qxaddoninfo in QXAddons folder; please rename " << file
                               << " to qxaddoninfo.json";
    return file;
}

}  // namespace

bool UsesAddOns() {
    return GetSetting("QXAddons.Enabled");
}
PathRef GetAddOnsRoot() {
    {
        // The lock ends before the settings are read. SetAddOnsRoot calls this method before it
        // takes the lock, because locking the same mutex twice on one thread would hang.
        const std::lock_guard hold(gMutex);
        if (ChosenRoot()) return *ChosenRoot();
    }
    PathRef custom;
    return CfgGetDefault(FourCC("Path"), "QXAddons.CustomLocation", &custom) ? DefaultRoot() : custom;
}
PathRef SetAddOnsRoot(const PathRef& root) {
    PathRef before = GetAddOnsRoot();
    const std::lock_guard hold(gMutex);
    ChosenRoot() = root;
    return before;
}

MgErr ReadAddOnInfo(const PathRef& file, AddOnInfo* info) {
    constexpr size_t kLargest = 64 * 1024;
    constexpr int kDeepest = 16;
    *info = {};
    std::ifstream stream(file.ToString(PathRefFormatUnix()), std::ios::binary);
    if (!stream) return kErrNotFound;
    // One byte more than allowed is requested, so a file that is too large shows itself without
    // being read whole.
    std::string text(kLargest + 1, 0);
    stream.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<size_t>(stream.gcount()));
    if (text.size() > kLargest) return kErrBadArg;
    int depth = 0;
    bool isText = false;
    // Limits the nesting before the parser sees the text: the 17th open bracket is refused.
    // Brackets within strings don't count, and the character after a backslash is skipped so that
    // an escaped quote doesn't end its string.
    for (size_t i = 0; i < text.size(); i++) {
        if (isText && text[i] == '\\')
            i++;
        else if (text[i] == '"')
            isText = !isText;
        else if (!isText && (text[i] == '{' || text[i] == '[') && ++depth > kDeepest)
            return kErrBadArg;
        else if (!isText && (text[i] == '}' || text[i] == ']'))
            depth--;
    }
    JSONTree tree;
    if (!tree.Parse(text) || tree.Root()->kind != JSONNode::kObject) return kErrBadArg;
    AddOnInfo read;
    const JSONNode* key = tree.First(*tree.Root());
    for (uint32_t i = 0; i < tree.Root()->length; i++) {
        // The node after a key is its value, and the node after that value is the next key, even
        // if the value is an object with content of its own.
        const JSONNode* const value = tree.Next(*key);
        std::string keyBuffer, buffer;
        const std::string name(tree.String(*key, &keyBuffer));
        // Values that aren't strings count as empty. For a required entry this leads to kErrBadArg
        // below, while the bitness may be missing.
        const std::string given(value->kind == JSONNode::kString ? tree.String(*value, &buffer) : std::string_view());
        if (StdStringCaseEqual(name, "AddonName")) read.name = given;
        if (StdStringCaseEqual(name, "ApiVersion")) read.apiVersion = given;
        if (StdStringCaseEqual(name, "SupportedBitness")) read.bitness = given;
        if (StdStringCaseEqual(name, "MinimumSupportedQXVersion")) read.oldestVersion = VersionWord(given);
        key = tree.Next(*value);
    }
    if (read.name.empty() || read.apiVersion.empty() || read.oldestVersion == UINT32_MAX) return kErrBadArg;
    *info = read;
    return kErrNone;
}

std::vector<PathRef> DiscoverAddOns() {
    const PathRef root = GetAddOnsRoot();
    std::vector<PathRef> found;
    if (!root.IsAPath() || !root.Depth()) return found;
    // Without an application this is 0. VersionWord gives at least 0x01002000 for a valid text, so
    // then no version fits.
    const uint32_t running = MGApp() ? MGApp()->GetAppAPIVersion() : 0;
    for (const PathRef& addOn : FoldersIn(root)) {
        PathRef best;
        uint32_t bestVersion = 0;
        for (const PathRef& version : FoldersIn(addOn)) {
            const PathRef file = InfoFileOf(version);
            AddOnInfo info;
            if (!file.IsAPath() || ReadAddOnInfo(file, &info)) continue;
            // With an engine of 23.0 and versions that need 21.0, 22.3 and 24.0, the one for 22.3
            // is kept. If two need the same engine, the later folder in sorted order wins.
            if (info.oldestVersion > running || info.oldestVersion < bestVersion) continue;
            if (!info.bitness.empty() && info.bitness != "64") continue;
            best = version;
            bestVersion = info.oldestVersion;
        }
        // An add-on without a suitable version leaves the path empty and is left out.
        if (best.IsAPath()) found.push_back(best);
    }
    return found;
}
