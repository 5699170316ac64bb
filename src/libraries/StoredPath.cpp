#include "libraries/StoredPath.h"

#include "libraries/ProjectData.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kFirstRelativeToFile = 0x08602025;  // older ones are relative to its folder

bool StaysAsItIs(const CProjectData& document, const std::string& text) {
    return !document.GetConvertPaths() || text.empty() || text.find("://") != text.npos || text.starts_with('<') ||
           text.starts_with("/<");
}

PathRef BaseOf(CProjectData& document) {
    const PathRef& file = document.GetFilePath();
    return VersionShouldMutateToCurrent(document.GetVersion(), kFirstRelativeToFile) ? file.Parent() : file;
}

bool Make(CProjectData& document, const std::string& text, const char* format, std::string* stored) {
    if (StaysAsItIs(document, text)) {
        *stored = text;
        return true;
    }
    return !TryMgErr([&] {
        PathRef path(text, format);
        const PathRef base = BaseOf(document);
        const bool related = path.IsOfRootKind(PathRef::kAbsolute) && base.IsOfRootKind(PathRef::kAbsolute) &&
                             base.CommonAncestor(path, PathRef::kExact).Depth() > 0;
        if (document.GetRelativeToDocument() && related)
            path = base.GetRelativePathFromThisToThat(path, PathRef::kExact);
        *stored = path.ToString(PathRefFormatPlatformIndependent());
    });
}

bool Resolve(CProjectData& document, const std::string& stored, const char* format, std::string* text) {
    if (StaysAsItIs(document, stored)) {
        *text = stored;
        return true;
    }
    return !TryMgErr([&]() -> MgErr {
        PathRef path(stored, PathRefFormatPlatformIndependent());
        if (path.IsOfRootKind(PathRef::kRelative)) {
            PathRef base = BaseOf(document);
            if (!base.IsAPath()) return kErrBadArg;
            path = base.Append(path);
        }
        *text = path.ToString(format);
        return kErrNone;
    });
}

}  // namespace

bool MakeStoredPath(CProjectData& document, const std::string& text, std::string* stored) {
    return Make(document, text, PathRefFormatDisplay(), stored);
}
bool ResolveStoredPath(CProjectData& document, const std::string& stored, std::string* text) {
    return Resolve(document, stored, PathRefFormatDisplay(), text);
}
bool MakeStoredPathProperty(CProjectData& document, const std::string& text, std::string* stored) {
    return Make(document, text, PathRefFormatPlatformIndependent(), stored);
}
bool ResolveStoredPathProperty(CProjectData& document, const std::string& stored, std::string* text) {
    return Resolve(document, stored, PathRefFormatPlatformIndependent(), text);
}
