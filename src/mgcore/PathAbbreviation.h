// Shortens paths for places with little room. A style chooses the parts that are shown, a measure tells what fits.
#pragma once
#include "mgcore/PathRef.h"

// The order of the virtual functions is fixed, in both base classes.
class PathRef::AbbreviationStyle {
public:
    virtual ~AbbreviationStyle() = default;
    // One text for each path, appended in order.
    virtual MgErr PerformAbbreviation(const std::list<PathRef>& paths, std::vector<StringType>* texts,
                                      const MeasurementStyle& measure) = 0;
    virtual bool ShowFullPaths() const { return m_showFullPaths; }
    virtual void SetShowFullPaths(bool show) { m_showFullPaths = show; }

private:
    bool m_showFullPaths = false;
};

class PathRef::MeasurementStyle {
public:
    virtual ~MeasurementStyle() = default;
    virtual bool IsTooLong(const StringType& text) const = 0;
};

// Shows only the last names, unless two of them are equal or full paths are wanted. Then "..." replaces names from the
// second one on, as far as necessary.
class PathRef::TrimFromFrontAbbreviationStyle final : public AbbreviationStyle {
public:
    MgErr PerformAbbreviation(const std::list<PathRef>& paths, std::vector<StringType>* texts,
                              const MeasurementStyle& measure) override;
};

class PathRef::CharCountMeasurementStyle final : public MeasurementStyle {
public:
    explicit CharCountMeasurementStyle(uint32_t limit) : m_limit(limit) {}  // limit: the number of characters that fit
    bool IsTooLong(const StringType& text) const override;

private:
    uint32_t m_limit;
};
