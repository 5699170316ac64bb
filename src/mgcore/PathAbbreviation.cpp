/*
 * Makes short display texts for a list of paths. Abbreviate hands the work to a style, which asks
 * a measure whether each candidate text fits. The style here shows last names, or whole paths with
 * "..." in place of names, and tries the longest candidates first.
 */
#include "mgcore/PathAbbreviation.h"

#include <set>

#include "mgcore/PathTextFormatPriv.h"
#include "mgcore/QXExcept.h"

MgErr PathRef::Abbreviate(const std::list<PathRef>& paths, std::vector<StringType>* texts, AbbreviationStyle& style,
                          const MeasurementStyle& measure) {
    return style.PerformAbbreviation(paths, texts, measure);
}

// Stops at the first character beyond the limit. With a limit of 3, "abc" fits, and the "d" of
// "abcd" finds count at 3.
bool PathRef::CharCountMeasurementStyle::IsTooLong(const StringType& text) const {
    uint32_t count = 0;
    for (size_t i = 0; i < text.size(); i += PathCharLength(text, i))
        if (count++ == m_limit) return true;
    return false;
}

// The name, or as much of its end as fits behind "...".
static std::string TrimName(const std::string& name, const PathRef::MeasurementStyle& measure) {
    if (!measure.IsTooLong(name)) return name;
    // Cuts whole characters from the front: with room for 6, "report.txt" becomes "...txt".
    for (size_t from = 0; from < name.size(); from += PathCharLength(name, from)) {
        std::string text = "..." + name.substr(from);
        if (!measure.IsTooLong(text)) return text;
    }
    // Returned even if this is too long itself.
    return "...";
}

static std::string TrimPath(const PathRef& path, const PathRef::MeasurementStyle& measure) {
    std::string text;
    std::vector<bool> elided(path.Depth());
    const auto render = [&] {
        if (MgErr err = WritePathText(path, GetDisplayTextFormat(), elided, &text))
            ThrowMgErr(err, "TrimFromFrontAbbreviationStyle::PerformAbbreviation");
        return !measure.IsTooLong(text);
    };
    if (render()) return text;
    if (elided.empty()) return {};
    // Hides one more name each time, but keeps the first and the last.
    for (size_t i = 1; i + 1 < elided.size(); i++) {
        elided[i] = true;
        if (render()) return text;
    }
    // The first name goes last, and only if another one remains.
    elided[0] = elided.size() > 1;
    return elided[0] && render() ? text : TrimName(path.ElementName(), measure);
}

MgErr PathRef::TrimFromFrontAbbreviationStyle::PerformAbbreviation(const std::list<PathRef>& paths,
                                                                   std::vector<StringType>* texts,
                                                                   const MeasurementStyle& measure) {
    if (!texts) return kErrBadArg;
    return TryMgErr([&] {
        std::set<std::string_view> names;
        bool full = ShowFullPaths();
        // A single repeated name switches all paths to full display, not just the equal ones.
        for (const PathRef& path : paths) full |= !names.insert(path.ElementName()).second;
        for (const PathRef& path : paths)
            texts->push_back(full ? TrimPath(path, measure) : TrimName(path.ElementName(), measure));
    });
}
