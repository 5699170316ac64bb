// Slides and knobs: a number that shows as the place of a thumb along a scale, or as the angle of a needle. With
// several thumbs the value is a cluster with a number for each. Thumbs, the fills from them to an end of the scale, and
// their digital displays have the number of their thumb as partOrder.
#pragma once
#include "controls/Numeric.h"

class Cosmetic;
class Scale;
class StdRing;

class StdSlide : public StdNumeric {
public:
    enum Flags : uint32_t {
        kShowsItems = 0x100000,  // of the ring that is its digital display, along the scale
        kIsHorizontal = 0x200000,
        kEndsAreTrack = 0x800000,     // and filled like it; alone, the lower end is the bulb of a thermometer
        kFollowsPointer = 0x1000000,  // of a knob: the needle jumps to the pointer
        kShowsTip = 0x10000000,       // with the value, while a thumb is held
        kStopsAtEnds = 0x40000000,    // of a knob: the needle doesn't jump from one end to the other
    };
    enum FillFlags : uint32_t { kFillsToMaximum = 0x400000, kFillsToNextThumb = 0x800000 };

    int32_t activeThumb;  // that the keys step

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    void* DataPtr(BasicObject* part, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    uint32_t Property(PropCall& call) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    bool HasItemScale(const Scale* scale, int32_t marker, std::string* text, double* value) const override;
    bool CanAcceptFixedPoint() const override { return false; }

    Scale* GetScale() const;  // null for a damaged one
    int32_t ThumbCount() const;
    QXDataPtr ThumbValue(const void* data, int32_t thumb) const;  // within its value; no data without one
    double ValueAtPoint(Point where) const;                       // of the panel, along the scale
    StdRing* ItemRing() const;                                    // whose items stand along the scale; null: numbers do
    uint32_t StepItem(ActionRecord& record);  // of the active thumb to the next one; see controls/IncDec.h
    // Thumbs and fills go to where the value is. draw: the panel shows them there.
    bool MoveThumbs(const void* data, bool draw);

protected:
    void DrawValueParts(const void* value, int32_t state) override;

private:
    int16_t ThumbFace(const Cosmetic* thumb, bool isTracked) const;
    bool PlaceThumb(Cosmetic* thumb, double value, bool draw);
    bool PlaceFill(Part* fill, const void* data, bool draw);
    Cosmetic* TrackAtEnd(const Part* end) const;  // null when the ends are buttons
    bool ColorEnds(bool draw);
    double MostAtEnd(double end, int32_t thumb, const void* data) const;
    bool ValueAtPointer(Point where, bool isPress, int32_t thumb, const void* data, double* value) const;
    uint32_t TrackThumb(ActionRecord& record);
    uint32_t PutThumb(double wanted);
    uint32_t TakeLabel(Point where);
    void ShowValueTip(const ActionRecord& record) const;
    uint32_t KeepOnScale(uint32_t reply);
    uint32_t GiveKeysToThumb(int32_t thumb, ActionRecord& record);
};

// Whether the item of a ring that stands there, along a scale of a slide, can't be chosen.
bool MarkerIsDisabledItem(const Scale* scale, double value);

class StdKnob final : public StdSlide {
public:
    int32_t outerR, innerR;  // where its needle ends and begins, from the centre

    const HeapObjSaveTable& SaveTable() const override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
};
