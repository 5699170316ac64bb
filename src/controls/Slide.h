// Slides and knobs: a number that shows as the place of a thumb along a scale, or as the angle of a needle. With
// several thumbs the value is a cluster with a number for each. Thumbs, the fills from them to an end of the scale, and
// their digital displays have the number of their thumb as partOrder.
#pragma once
#include "controls/Numeric.h"
#include "graphs/ScaleArcs.h"

class Cosmetic;
class Scale;
class StdRing;

class StdSlide : public StdNumeric {
public:
    enum Flags : uint32_t {
        kShowsItems = 0x100000,  // the items of the ring in its display stand along the scale
        kIsHorizontal = 0x200000,
        // The ends are filled like the track; a single lower end is the bulb of a thermometer.
        kEndsAreTrack = 0x800000,
        kFollowsPointer = 0x1000000,  // the needle of a knob jumps to the pointer
        kShowsTip = 0x10000000,       // shows the value while a thumb is held
        kStopsAtEnds = 0x40000000,    // the needle of a knob doesn't jump from one end to the other
    };
    enum FillFlags : uint32_t { kFillsToMaximum = 0x400000, kFillsToNextThumb = 0x800000 };

    int32_t activeThumb;  // the thumb that the keys step

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    void Invalidate(int32_t mode) override;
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

    Scale* GetScale() const;  // null in a damaged panel
    int32_t ThumbCount() const;
    // The thumb's part of the value; without data if there is none.
    QXDataPtr ThumbValue(const void* data, int32_t thumb) const;
    double ValueAtPoint(Point where) const;  // the place is on the panel
    // The ring whose items stand along the scale; null when numbers do.
    StdRing* ItemRing() const;
    uint32_t StepItem(ActionRecord& record);  // moves the active thumb to the next item; see IncDec.h
    // Moves thumbs and fills to the place of the value. draw: the panel shows them there.
    bool MoveThumbs(const void* data, bool draw);

protected:
    void DrawValueParts(const void* value, int32_t state) override;

private:
    int16_t ThumbFace(const Cosmetic* thumb, bool isTracked) const;
    bool PlaceThumb(Cosmetic* thumb, double value, bool draw);
    bool PlaceFill(Part* fill, const void* data, bool draw);
    Cosmetic* TrackAtEnd(const Part* end) const;  // null when the ends are buttons
    bool ColorEnds(bool draw);
    bool IsValueAtEnd(double value, double end) const;
    bool ValueAtPointer(Point where, bool isPress, int32_t thumb, const void* data, double* value) const;
    void ActivateThumb(int32_t thumb);
    uint32_t TrackThumb(ActionRecord& record);
    uint32_t PutThumb(double wanted);
    uint32_t TakeLabel(Point where);
    void ShowValueTip(const ActionRecord& record) const;
    uint32_t KeepOnScale(uint32_t reply);
    uint32_t GiveKeysToThumb(int32_t thumb, ActionRecord& record);
    bool HasThumb(int32_t thumb) const { return thumb >= 0 && thumb < ThumbCount(); }
    uint32_t HoldThumb(ActionRecord& record);  // for each event from the press on a thumb to the release
    uint32_t TakeOwnKey(DoitStep at, ActionRecord& record, uint32_t reply);
};

// Whether the item that stands at this place along a slide's scale can't be chosen.
bool MarkerIsDisabledItem(const Scale* scale, double value);

struct KnobDial {
    double radius, v, h;  // of the arc; its centre is counted from the upper left corner of the part that it follows
    ColorRing ring;
    bool operator==(const KnobDial&) const = default;
};

class StdKnob final : public StdSlide {
public:
    int32_t outerR, innerR;  // the ends of the needle, from the centre

    const HeapObjSaveTable& SaveTable() const override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;

private:
    // Windows grow by single pixels, and a small dial has no room for its texts. So the dial's exact share of the knob
    // is kept, as long as it shows as it was fitted last.
    KnobDial m_wanted, m_fitted;
    bool m_lacksRoom;  // its texts belong inside the knob, but don't fit
    double m_outerR, m_innerR;
};
