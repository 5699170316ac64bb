// Shortens paths to fit where a control shows them.
#pragma once
#include "mgcore/PathAbbreviation.h"

struct TextRecord;

class FontAndRectMeasurementStyle final : public PathRef::MeasurementStyle {
public:
    FontAndRectMeasurementStyle(int32_t font, int32_t height, int32_t width, uint32_t textFlags)
        : m_font(font), m_height(height), m_width(width), m_textFlags(textFlags) {}
    bool IsTooLong(const PathRef::StringType& text) const override;

private:
    int32_t m_font;  // borrowed font
    int32_t m_height, m_width;
    uint32_t m_textFlags;  // flags of the record that shows the text
};

// Replaces names in the middle of a path by "...", but keeps as much of the last one of them as fits. If there is no
// room for that, it replaces the first names.
class TrimFromCenterAbbreviationStyle final : public PathRef::AbbreviationStyle {
public:
    TrimFromCenterAbbreviationStyle(const char* format, int32_t font) : m_format(format), m_font(font) {}
    // Answers kErrBadArg for a path without names, and leaves out the paths behind it.
    MgErr PerformAbbreviation(const std::list<PathRef>& paths, std::vector<PathRef::StringType>* texts,
                              const PathRef::MeasurementStyle& measure) override;

private:
    std::string Shorten(PathRef::RootKind kind, std::vector<std::string> names,
                        const PathRef::MeasurementStyle& measure) const;
    const char* m_format;
    int32_t m_font;  // borrowed font; names are cut between its characters
};

// As the record has room for it, which stays as it is. Empty for what is no path.
std::string FitPathInto(TextRecord* record, const PathRef& path);
