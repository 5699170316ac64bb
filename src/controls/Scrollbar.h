// A scroll bar whose place is a number. The thumb shows how much of the range is visible at a time; a click beside it
// moves on by that much.
#pragma once
#include "heapobjs/DDO.h"

class StdScroll final : public DDO {
public:
    static constexpr uint32_t kIsHorizontal = 0x200000;  // a bit of objFlags
    double scrollbarMin, scrollbarMax;                   // the ends of the track; either may be the larger one
    double scrollbarInc, scrollbarVis;

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t ResetPartSize() override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    bool GetValueRange(ValueRange* out) const override;  // from the thumb's first place to its last
    bool CanAcceptTypeCode(uint16_t code) const override;
    bool CanAcceptType(const TDImpPtr& type) const override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t RangeProperty(double StdScroll::*field, PropCall& call);
    uint32_t RangeModeProperty(uint16_t bit, PropCall& call);

private:
    struct Track {  // in pixels along the bar
        int32_t start, length, across;
    };
    Track GetTrack() const;  // the track between the arrows
    Rect HeldPage() const;   // the track between the thumb and the end towards which the user pages
    void PlaceArrows();
    bool PlaceThumb(const void* value, bool draw);  // true when the thumb has moved

    uint32_t SetValue(long double wanted);
    uint32_t Step(bool forward, bool byPage);
    uint32_t TrackPart(ActionRecord& record);
};
