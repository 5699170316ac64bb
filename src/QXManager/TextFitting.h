// Whether a path fits where a control shows it.
#pragma once
#include "mgcore/PathAbbreviation.h"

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
