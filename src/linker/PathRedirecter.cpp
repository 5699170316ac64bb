/*
 * Swaps the leading folders of absolute paths between the application's folder and the folders
 * that installed components name in their .ini files. RedirectPath asks the setting first, so
 * while it is off the .ini files aren't read. The first call that gets further builds one
 * ComponentFolders, which then serves all later calls.
 */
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

// Reads the folder that a component's file names; not-a-path when it names none. False when the file can't be read.
bool ReadComponentFolder(const PathRef& file, PathRef* folder) {
    AutoPath path;
    // \13 is octal for 11, the length byte of the Pascal string ReplacePath.
    if (CfgGetDefaultFrom(AutoPath(file), FourCC("Pthp"), ConstPStr("\13ReplacePath"), path.Var())) return false;
    *folder = PathRef(path);
    return true;
}

// Moves a path from one folder to another. Not-a-path when it doesn't lie in the first folder.
PathRef Move(const PathRef& path, const PathRef& from, const PathRef& to) {
    // The path must lie deeper than the folder, so the folder itself isn't moved. With from /app
    // and to /parts/x, /app/lib/a.vi becomes /parts/x/lib/a.vi, but /apple/a.vi fails at its first
    // name, as whole names are compared.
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

ComponentFolders::ComponentFolders(const PathRef& application) : m_application(application) {
    constexpr size_t kMost = 10;
    if (!application.Depth()) return;
    PathRef folder = application;
    folder.Append("ComponentSpecifications");
    std::vector<std::string> names = ListNamesIn(folder.ToString(PathRefFormatUnix()));
    std::erase_if(names, [](const std::string& name) { return !name.ends_with(".ini"); });
    // Redirect takes the first component that fits, so this order settles which one wins.
    std::sort(names.begin(), names.end());
    for (const std::string& name : names) {
        PathRef file = folder, component;
        // A file that can't be read ends the loop: those sorted behind it don't count either. One
        // that names no folder still takes one of the ten places, and Move then refuses it.
        if (!ReadComponentFolder(file.Append(name), &component)) break;
        if (m_components.size() < kMost)
            m_components.push_back(component);
        else
            DbgMsg(kDWarn) << "path mapping failure - too many ComponentSpecifications files";
    }
}

PathRef ComponentFolders::Redirect(const PathRef& path, Redirection direction) const {
    const bool isIn = direction == Redirection::kToApplication;
    for (const PathRef& component : m_components) {
        const PathRef moved = isIn ? Move(path, component, m_application) : Move(path, m_application, component);
        // Towards a component only an existing file counts; the way back asks for no file.
        if (moved.Depth() && (isIn || FExistsUseContainer(AutoPath(moved), nullptr, 0) > 0)) return moved;
    }
    return path;
}

static const ComponentFolders& OfApplication() {
    static const ComponentFolders folders(ApplicationFolder());
    return folders;
}
bool IsRedirectionActive() {
    return GetSetting("enableFileRedirection") && !OfApplication().IsEmpty();
}
PathRef RedirectPath(const PathRef& path, Redirection direction) {
    return IsRedirectionActive() && path.IsOfRootKind(PathRef::kAbsolute) ? OfApplication().Redirect(path, direction)
                                                                          : path;
}
