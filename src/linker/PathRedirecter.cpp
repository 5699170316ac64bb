#include "linker/PathRedirecter.h"

#include <algorithm>
#include <string>
#include <vector>

#include "linker/SearchIndex.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "qxrt/Archives.h"
#include "qxrt/Files.h"

namespace {

PathRef ApplicationFolder() {
    AutoPath folder;
    *folder.Var() = FEmptyPath(nullptr);
    return folder && !FAppPath(folder) ? PathRef(folder) : PathRef();
}

// What a file names: no path when it names none. False when it cannot be read.
bool ReadComponentFolder(const PathRef& file, PathRef* folder) {
    AutoPath path;
    if (CfgGetDefaultFrom(AutoPath(file), FourCC("Pthp"), ConstPStr("\13ReplacePath"), path.Var())) return false;
    *folder = PathRef(path);
    return true;
}

// In the order of the files' names; read once.
const std::vector<PathRef>& Components() {
    static const std::vector<PathRef> components = [] {
        constexpr size_t kMost = 10;
        std::vector<PathRef> found;
        PathRef folder = ApplicationFolder();
        if (!GetSetting("enableFileRedirection") || !folder.Depth()) return found;
        folder.Append("ComponentSpecifications");
        std::vector<std::string> names = ListNamesIn(folder.ToString(PathRefFormatUnix()));
        std::erase_if(names, [](const std::string& name) { return !name.ends_with(".ini"); });
        std::sort(names.begin(), names.end());
        for (const std::string& name : names) {
            PathRef file = folder, component;
            if (!ReadComponentFolder(file.Append(name), &component)) break;
            if (found.size() < kMost)
                found.push_back(component);
            else
                DbgMsg(kDWarn) << "path mapping failure - too many ComponentSpecifications files";
        }
        return found;
    }();
    return components;
}

// The path moved from one folder to another; of no path when it does not lie in the first one.
PathRef Move(const PathRef& path, const PathRef& from, const PathRef& to) {
    if (!from.Depth() || !to.Depth() || path.Depth() <= from.Depth()) return PathRef();
    PathRef moved = to;
    for (uint32_t i = 0; i < path.Depth(); i++) {
        const std::string& name = path.ItemAt(static_cast<int32_t>(i));
        if (i >= from.Depth())
            moved.Append(name);
        else if (name != from.ItemAt(static_cast<int32_t>(i)))
            return PathRef();
    }
    return moved;
}

}  // namespace

bool IsRedirectionActive() {
    return GetSetting("enableFileRedirection") && !Components().empty();
}

PathRef RedirectPath(const PathRef& path, Redirection direction) {
    if (!IsRedirectionActive() || !path.IsOfRootKind(PathRef::kAbsolute)) return path;
    const PathRef application = ApplicationFolder();
    for (const PathRef& component : Components()) {
        const bool isIn = direction == Redirection::kToApplication;
        const PathRef moved = isIn ? Move(path, component, application) : Move(path, application, component);
        if (moved.Depth() && (isIn || FExistsUseContainer(AutoPath(moved), nullptr, 0) > 0)) return moved;
    }
    return path;
}
