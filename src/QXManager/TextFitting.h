// Paths that have to fit where a control shows them.
#pragma once
#include "mgcore/PathAbbreviation.h"

struct TextRecord;

class FontAndRectMeasurementStyle final : public PathRef::MeasurementStyle {
public:
    FontAndRectMeasurementStyle(int32_t font, int32_t height, int32_t width, uint32_t textFlags)
        : m_font(font), m_height(height), m_width(width), m_textFlags(textFlags) {}
    bool IsTooLong(const PathRef::StringType& text) const override;

private:
    int32_t m_font;  // borrowed
    int32_t m_height, m_width;
    uint32_t m_textFlags;  // of the record that shows it
};

// Puts "..." in the place of names in the middle, and as much of the last one of them as fits; without room for that,
// in the place of the first ones.
class TrimFromCenterAbbreviationStyle final : public PathRef::AbbreviationStyle {
public:
    TrimFromCenterAbbreviationStyle(const char* format, int32_t font) : m_format(format), m_font(font) {}
    // 1 for a path without names; what follows it is left out.
    MgErr PerformAbbreviation(const std::list<PathRef>& paths, std::vector<PathRef::StringType>* texts,
                              const PathRef::MeasurementStyle& measure) override;

private:
    std::string Shorten(PathRef::RootKind kind, std::vector<std::string> names,
                        const PathRef::MeasurementStyle& measure) const;
    const char* m_format;
    int32_t m_font;  // borrowed; its characters aren't cut
};

// As the record has room for it, which stays as it is. Empty for what is no path.
std::string FitPathInto(TextRecord* record, const PathRef& path);
