#include <algorithm>

#include "archives/PseudoPaths.h"
#include "context/TargetFolders.h"
#include "linker/FileLocator.h"
#include "linker/SearchIndex.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"

namespace {

class TargetFileLocator {
public:
    TargetFileLocator(const TargetClassConfiguration& target, const PathRef& wanted, const TargetFileSearch& search)
        : m_target(target), m_wanted(wanted), m_search(search) {}
    MgErr Locate(PathRef* found) {
        const bool isFound = LookForFile() || SearchFolders();
        if (!isFound && !(m_search.searchesElsewhere && SearchElsewhere())) return kErrNotFound;
        *found = m_found;
        return kErrNone;
    }

private:
    bool LookForFile() {
        if (!m_wanted.IsOfRootKind(PathRef::kRelative)) return CheckFile(RealPath(m_wanted, m_search.context));
        const auto isIn = [&](const TargetFolder& one) { return CheckFile(PathRef(one.directory).Append(m_wanted)); };
        return std::any_of(m_target.folders.begin(), m_target.folders.end(), isIn);
    }

    // Checks whether a file exists. The name may be a pattern, for which the first matching file is taken.
    bool CheckFile(const PathRef& path) {
        if (!path.IsOfRootKind(PathRef::kAbsolute) || !path.Depth()) return false;
        const auto exists = [](const PathRef& one) { return FExistsUseContainer(AutoPath(one), nullptr, 0) > 0; };
        m_found = path;
        if (exists(path)) return true;
        const std::string& pattern = path.ElementName();
        if (pattern.find('*') == pattern.npos) return false;
        const PathRef folder = path.Parent();
        std::vector<std::string> names = ListNamesIn(folder.ToString(PathRefFormatUnix()));
        std::sort(names.begin(), names.end());
        const auto fits = [&](const std::string& name) {
            return FStrFitsPat(pattern.data(), name.data(), static_cast<int32_t>(pattern.size()),
                               static_cast<int32_t>(name.size()));
        };
        const auto first = std::find_if(names.begin(), names.end(), fits);
        if (first == names.end()) return false;
        m_found = PathRef(folder).Append(*first);
        return true;
    }

    bool SearchFolders() {
        for (const PathRef& folder : m_search.folders) {
            // Each library may contain the symbolic folder.
            if (PathRef symbolic = folder; PathIsPseudoPath(&symbolic, 0)) {
                for (const PathRef& library : m_target.libraries)
                    if (PathRef real = folder; PseudoPathToPathIn(&real, library) && real.IsAPath())
                        if (SearchFolder(real)) return true;
            } else if (folder.IsOfRootKind(PathRef::kAbsolute)) {
                if (SearchFolder(folder)) return true;
            } else if (folder.IsAPath()) {
                for (const TargetFolder& one : m_target.folders)
                    if (SearchFolder(PathRef(one.directory).Append(folder))) return true;
            }
        }
        return false;
    }
    bool SearchFolder(const PathRef& folder) {
        if (folder.ElementName() != "*") return CheckFile(PathRef(folder).Append(m_wanted.ElementName()));
        const PathRef top = folder.Parent();
        if (!top.IsAPath() || !top.IsFolder()) return false;
        const SearchIndex index(top.ToString(PathRefFormatUnix()), [](const std::string&) { return true; });
        const std::vector<std::string> found = index.Find(m_wanted.ElementName());
        if (found.empty()) return false;
        m_found = PathRef(found[0], PathRefFormatUnix());
        return true;
    }
    bool SearchElsewhere() {
        const LinkIdentity wanted = LinkIdentity::InitFromPath(AutoPath(m_wanted), m_search.context);
        const LoadStateScope load(wanted, kLoadQuietly);
        FileLocator locator(wanted, load.Get());
        if (locator.Locate()) return false;
        m_found = PathRef(locator.GetFound().GetPath());
        return true;
    }

    const TargetClassConfiguration& m_target;
    const PathRef m_wanted;
    const TargetFileSearch& m_search;
    PathRef m_found;
};

}  // namespace

MgErr LocateFileInTarget(const TargetClassConfiguration& target, PathRef* path, const TargetFileSearch& search) {
    if (!path || !path->IsAPath() || !path->Depth()) return kErrNoWantedPath;
    return TryMgErr([&] { return TargetFileLocator(target, *path, search).Locate(path); });
}

MgErr LocateFileInTargetFolder(const PathRef& folder, PathRef* path, const TargetFileSearch& search) {
    MgErr err = kErrNotFound;
    const MgErr thrown = TryMgErr([&] {
        const TargetClassPtr target = BuildTargetClassConfiguration("", folder);
        if (target) err = LocateFileInTarget(*target, path, search);
    });
    return thrown ? thrown : err;
}
