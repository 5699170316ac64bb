/*
 * Converts path text between the form used in memory and the form a document's file holds. Make
 * and Resolve are opposites: they share one test for text that passes through unconverted and one
 * choice of the base that relative paths count from, so both must keep using them. The public
 * functions differ only in the text format on the memory side. Errors and exceptions raised during
 * a conversion end as false.
 */
#include "libraries/StoredPath.h"

#include "archives/PseudoPaths.h"
#include "libraries/ProjectData.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kFirstRelativeToFile = 0x08602025;  // paths of older files are relative to the file's folder
constexpr uint32_t kLastWithResourceInLibrary = 0x11008008;

bool StaysAsItIs(const CProjectData& document, const std::string& text) {
    return !document.GetConvertPaths() || text.empty() || text.find("://") != text.npos || text.starts_with('<') ||
           text.starts_with("/<");
}

// The version of the document decides, so a file of an older release is read and written by the
// same rule.
PathRef BaseOf(CProjectData& document) {
    const PathRef& file = document.GetFilePath();
    return VersionShouldMutateToCurrent(document.GetVersion(), kFirstRelativeToFile) ? file.Parent() : file;
}

// Relative paths count from the document's folder.
bool Make(CProjectData& document, const std::string& text, const char* format, std::string* stored) {
    if (StaysAsItIs(document, text)) {
        *stored = text;
        return true;
    }
    return !TryMgErr([&] {
        PathRef given(text, format);
        const PathRef& file = document.GetFilePath();
        // Relative input is completed with the document's folder whatever the version is, because
        // BaseOf may be the file itself. A document without a path skips this, and the text stays
        // relative.
        if (given.IsOfRootKind(PathRef::kRelative) && file.Depth()) given = file.Parent().Append(given);
        const AutoPath saved{given}, base{BaseOf(document)};
        // Without an absolute base, or when the document doesn't want relative paths, null is
        // passed as the base below.
        const bool hasBase = document.GetRelativeToDocument() && FIsAbsPath(base);
        if (FIsAbsPath(saved)) PathToPseudoOrRelPath(saved, hasBase ? base.Get() : nullptr, 1, nullptr);
        PathRef path(saved);
        const uint32_t version = document.GetVersion();
        // A version of 0 skips this step, though it would pass the comparison alone.
        if (version && version <= kLastWithResourceInLibrary) ConvertLegacyResourcePseudoPath(&path);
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
            // Only relative text needs a base. Without a usable one the conversion fails before
            // *text is touched.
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
