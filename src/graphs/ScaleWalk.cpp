// The walk over a scale's markers, for drawing, measuring and hitting them. A text that would touch the one before it,
// or that at the larger end, isn't shown.
#include <algorithm>
#include <cmath>
#include <string>

#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "graphs/Scale.h"
#include "graphs/ScaleArcs.h"
#include "graphs/ScaleIncrements.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/Label.h"
#include "heapobjs/PanelImages.h"
#include "qxrt/Drawing.h"
#include "qxrt/Numerics.h"
#include "tdcore/SharedTDs.h"

namespace {

// Caps on the marker index in Run, chosen by whether the markers stand for the owner's items. The
// first also caps the minor ticks in each gap.
constexpr int32_t kMostMarkers = 1600, kMostItems = kMostItemMarkers;
Cosmetic* TickOf(const Scale* scale, int32_t partID) {
    return static_cast<Cosmetic*>(PartOfKind(scale, partID, kCosmeticClass));
}

constexpr int32_t kMinorTickLength = 3, kMajorTickLength = 5;  // for ticks that are lines on an arc

// The shift rounds down for negative sums too, so moving both edges by k moves the result by
// exactly k. A division would round towards zero, and parts moved across coordinate 0 could drift
// by a pixel.
int32_t Middle(int32_t a, int32_t b) { return (a + b) >> 1; }
// Halves go up: 2.5 gives 3 and -2.5 gives -2. The clamp comes before the cast because converting
// a double outside the range of int16_t is undefined.
int16_t Rounded(double coordinate) {
    return static_cast<int16_t>(std::clamp(std::floor(coordinate + 0.5), double{INT16_MIN}, double{INT16_MAX}));
}

// PlaceMarkerTick gives such a tick new end points for each marker. Other images are moved as they
// are.
bool IsLine(const Cosmetic* tick) { return tick->image && IQueryProcImagePoint(tick->image, nullptr, nullptr) == 2; }

// Lends the scale's label to the walk, which gives it one text after the other. Afterwards the label returns to its own
// place.
class MovingLabel {
public:
    MovingLabel(Label* label, bool isEdited) : m_label(label) {
        if (!m_label) return;
        m_savedBounds = m_label->bounds;
        if (isEdited && m_label->textRec && !m_label->PutEditAside()) {  // the user is typing into the label
            m_edited = m_label->textRec;
            // The walk writes into a copy, so what the user has typed stays untouched in m_edited.
            // If no copy can be made, textRec is null, Get answers null and the walk goes on
            // without texts.
            m_label->textRec = TDuplicate(m_edited, false);
        }
        if (!m_label->textRec) return;
        TGetOuterRect(m_label->textRec, &m_savedFrame);
        m_savedFlags = TGetFlags(m_label->textRec);
        m_fits = m_label->objFlags & kFitsWidth;
        // The layout flags give way to fitting, so that SetText can measure each text. They are
        // put back by the destructor, except on the copy, which is disposed of.
        if (m_fits) TSetFlags(m_label->textRec, (m_savedFlags & ~uint32_t{kTextLayout}) | kFitToText, false);
    }
    // Puts back the place and flags, or the whole edited record. Without an edited record the text
    // itself isn't put back: the label keeps the last one that the walk gave it.
    ~MovingLabel() {
        if (!m_label) return;
        m_label->bounds = m_savedBounds;
        if (m_edited) {
            if (m_label->textRec) TDispose(m_label->textRec);
            m_label->textRec = m_edited;
        } else if (m_label->textRec) {
            if (m_fits) TSetFlags(m_label->textRec, m_savedFlags, false);
            TSetRect(m_label->textRec, &m_savedFrame);
        }
    }
    MovingLabel(const MovingLabel&) = delete;
    MovingLabel& operator=(const MovingLabel&) = delete;

    // SetText and MoveCentre use the text record without a check, so they may be called only when
    // this isn't null. VisitMajor ensures that through m_record.label.
    Label* Get() const { return m_label && m_label->textRec ? m_label : nullptr; }
    // Where the label fits its text, its bounds become those of the text plus one pixel on each
    // side. Otherwise the label keeps its size and is merely moved.
    void SetText(std::string_view text) {
        TSetText(m_label->textRec, reinterpret_cast<const uint8_t*>(text.data()), static_cast<int32_t>(text.size()));
        if (!m_fits) return;
        TGetTextBounds(m_label->textRec, &m_label->bounds, nullptr);
        DInsetRect(&m_label->bounds, -1, -1);
    }
    // Moves the bounds and the text record by the same distance, counted from where the previous
    // marker left them. To keep one coordinate, pass the label's present middle for it.
    void MoveCentre(int32_t v, int32_t h) {
        const Rect& r = m_label->bounds;
        const Point by = {static_cast<int16_t>(v - Middle(r.top, r.bottom)),
                          static_cast<int16_t>(h - Middle(r.left, r.right))};
        DOffsetRect(&m_label->bounds, by.h, by.v);
        TOffset(m_label->textRec, by);
    }

private:
    Label* const m_label;
    TextRecord* m_edited = nullptr;
    Rect m_savedBounds, m_savedFrame;
    uint32_t m_savedFlags = 0;
    bool m_fits = false;
};

// One pass over the markers. Run chooses the values; VisitMajor and VisitMinorTick fill the single
// m_record, move the tick and label parts to the marker and hand the record to the visitor, which
// ends the walk by answering false. The record and the parts are reused, so a visitor must take
// what it needs during the call. Afterwards the label returns to its place, but the ticks stay
// where the last marker put them.
class MarkerWalk {
public:
    // With kOnlyValues the label isn't fetched, so it stays untouched. The mapping mode is read
    // here, so it must be settled before.
    MarkerWalk(Scale* scale, uint32_t options, MarkerVisitor& visitor)
        : m_scale(*scale),
          m_map(scale->map),
          m_options(options),
          m_flags(EffectiveFlags(*scale, options)),
          m_visitor(visitor),
          m_label(
              options & kOnlyValues ? nullptr : static_cast<Label*>(PartOfKind(scale, kScaleLabelPart, kLabelClass)),
              scale->activeMarker != Scale::kNoMarker),
          m_lower(m_map.LowerEnd()),
          m_upper(m_map.UpperEnd()),
          m_isLog(m_map.mappingMode != kLinearMapping),
          m_items(ObjIsKindOf(scale->owner, kDDOClass) ? static_cast<const DDO*>(scale->owner) : nullptr) {
        m_record = {};
        m_record.majorTick = TickOf(scale, kMajorTicksPart);
        m_record.minorTick = TickOf(scale, kMinorTicksPart);
        m_record.label = m_label.Get();
        // Index -1 asks in general whether the owner names the markers of this scale. If not,
        // their texts come from the values.
        if (m_items && !m_items->HasItemScale(scale, -1, nullptr, nullptr)) m_items = nullptr;
        m_minorStep = std::fabs(m_map.minorIncrement);
    }

    // The ends come before the inner markers, the upper one first, so that their texts win where
    // texts meet. For 0 to 10 with start 0 and increment 2, the order is 10, 0, 2, 4, 6, 8.
    void Run() {
        int32_t index = FirstInner();
        double inner = InnerValue(index, m_map.start);
        if (m_flags & (Scale::kEndLabels | Scale::kEndTicks)) {
            if (!VisitMajor(kUpperMarker, m_upper) || !VisitMajor(kLowerMarker, m_lower)) return;
            if (!(m_flags & (Scale::kInnerLabels | Scale::kInnerTicks | Scale::kMinorTicks))) return;
            // The first inner marker lies on the lower end, which has just been visited, so the
            // walk steps on. The index stays, and the next value becomes the first inner one. With
            // a list, FirstInner has already skipped such entries.
            if (!Markers() && inner == m_lower) inner = Next(m_lower, index);
            // Also stops when the increment is zero or negative, or when a value isn't a number.
            if (!(inner > m_lower)) return;
            if (!VisitMinor(m_lower, std::min(inner, m_upper))) return;
        }
        const int32_t most = m_items ? kMostItems : kMostMarkers;
        // A value that equals the upper end but for rounding is left out, since it would repeat
        // that end.
        while (inner >= m_lower && !NearlyGreaterOrEqual(inner, m_upper)) {
            if (index > most) {
                DbgMsg(kDPrintf) << "min " << m_lower << ", max " << m_upper << ", inc " << m_map.increment;
                DbgMsg(kDWarn) << "too many markers";
                return;
            }
            if (!VisitMajor(index, inner)) return;
            // The last gap may be shorter than the increment: from 0 to 10 by 4, the step after 8
            // gives 12, cut to 10, and minor ticks fill 8 to 10.
            const double next = std::min(Next(inner, index + 1), m_upper);
            // Without progress an increment of 0 would repeat the same marker. A list may hold
            // equal values, since its index advances and InnerValue answers the upper end after
            // the last entry.
            if (!VisitMinor(inner, next) || !(next > inner || Markers())) return;
            inner = next;
            index++;
        }
    }

private:
    // Options that ask for ticks replace the scale's own choice altogether and drop its labels.
    // This lets a caller walk the markers whatever style the scale shows.
    static uint32_t EffectiveFlags(const Scale& scale, uint32_t options) {
        uint32_t flags = scale.objFlags;
        if (options & (kWithEndTicks | kWithInnerTicks | kWithMinorTicks)) {
            flags &= ~uint32_t{Scale::kAnyLabels | Scale::kAnyTicks};
            if (options & kWithEndTicks) flags |= Scale::kEndTicks;
            if (options & kWithInnerTicks) flags |= Scale::kInnerTicks;
            if (options & kWithMinorTicks) flags |= Scale::kMinorTicks;
        }
        return flags;
    }

    // Null both for a scale without a list and for one whose list is absent. InnerValue tells the
    // two apart by the flag.
    const ScaleMarkerArray* Markers() const {
        return m_scale.objFlags & Scale::kHasMarkers && m_map.markers ? *m_map.markers : nullptr;
    }
    // The index keeps the place in the list: with the entries 0, 0, 5 and a lower end of 0, the
    // walk begins at kFirstInnerMarker + 2.
    int32_t FirstInner() const {  // markers at or below the smaller end count as that end
        int32_t entry = 0;
        if (const ScaleMarkerArray* markers = Markers())
            while (entry < markers->count && !(markers->markers[entry].value > m_lower)) entry++;
        return kFirstInnerMarker + entry;
    }
    // A scale that has the flag but no entry left gets the upper end, which ends the loop in Run.
    // The value of otherwise counts just for scales without the flag.
    double InnerValue(int32_t index, double otherwise) const {
        if (!(m_scale.objFlags & Scale::kHasMarkers)) return otherwise;
        const ScaleMarkerArray* const markers = Markers();
        const int32_t entry = index - kFirstInnerMarker;
        return markers && entry < markers->count ? markers->markers[entry].value : m_upper;
    }
    double Next(double value, int32_t nextIndex) const {
        if (m_scale.objFlags & Scale::kHasMarkers) return InnerValue(nextIndex, m_upper);
        if (m_isLog) return value * m_map.increment;
        const double next = value + m_map.increment;
        // Repeated sums miss zero: -0.3 plus three times 0.1 gives about 2.8E-17, which would be
        // shown as such. When the increment itself is close to zero, small values are real and are
        // kept.
        return NearlyEqual(next, 0) && !NearlyEqual(m_map.increment, 0) ? 0 : next;
    }

    // The text of a marker: the name of the owner's item, or the value in the scale's format.
    std::string TextAt(int32_t index) {
        std::string text;
        if (m_items) {
            // This call also gets the record's value to fill in, so the position must be found
            // afterwards.
            m_items->HasItemScale(&m_scale, index, &text, &m_record.value);
            return text;
        }
        const std::string_view format = m_scale.Format();
        const double shown = ShownAtMarker(m_map, m_record.value);
        const int32_t code = m_scale.typeCode;
        // Binary formats show the bits of the integer.
        if (code > 0 && code < kNumSingle && format.find('b') != format.npos) {
            int64_t bits = 0;
            ConvertNum(kNumDouble, &shown, code, &bits);
            FormatDataForDisplay(format, MakeNumericTD(uint16_t(code)), &bits, nullptr, &text);
        } else {
            FormatDataForDisplay(format, GetFloat64TDR(), &shown, nullptr, &text);
        }
        return text;
    }

    // A straight scale sets just the position, a circular one just the sine and cosine. Code that
    // uses the record must check the kind of scale first.
    void FindPosition() {
        if (!m_scale.IsCircular()) {
            ScaleMapValuesToPixels32(m_map, kNumDouble, &m_record.value, 0, 1, &m_record.position, 0);
            return;
        }
        const double angle = ScaleMapValueToAngle(m_map, m_record.value);
        m_record.sine = std::sin(angle);
        m_record.cosine = std::cos(angle);
    }
    // Vertical coordinates grow downwards, hence the minus. With the centre at v 100, h 100 and
    // radius 50, a sine of 1 and cosine of 0 give v 50, h 100, straight above the centre.
    Point OnArc(double radius) const {
        return {Rounded(m_map.arcCentre.v - radius * m_record.sine),
                Rounded(m_map.arcCentre.h + radius * m_record.cosine)};
    }

    double PlaceMarkerTick(Cosmetic* tick) {  // the tick's length across the scale
        if (!tick) return 0;
        const Rect old = tick->bounds;
        const int32_t width = RectWidth(&old), height = RectHeight(&old);
        if (m_scale.IsCircular()) {
            // On a circular scale this flag means that ticks and texts lie inside the arc. Lengths
            // are then negative, and PlaceLabel relies on that sign.
            const bool inwards = m_scale.objFlags & Scale::kHorizontal;
            if (IsLine(tick)) {
                const int32_t length = tick == m_record.minorTick ? kMinorTickLength : kMajorTickLength;
                const double reach = inwards ? -length : length;
                const Point from = OnArc(m_map.radius), to = OnArc(m_map.radius + reach);
                IProcImageSetWords(tick->image, PackPoint(from), PackPoint(to), &tick->bounds);
                return reach;
            }
            // The extent of the tick's box along the radius. A tick 4 wide and 10 high takes 4
            // where the radius is horizontal and 10 where it is vertical. Half of it, below, puts
            // the centre so that the box begins at the arc.
            double reach = width * std::fabs(m_record.cosine) + height * std::fabs(m_record.sine);
            if (inwards) reach = -reach;
            const Point centre = OnArc(m_map.radius + reach / 2);
            Move(tick, centre.v - Middle(old.top, old.bottom), centre.h - Middle(old.left, old.right));
            return reach;
        }
        // A straight scale moves its tick just along itself. The place across it is the one that
        // the part already has.
        if (m_scale.IsHorizontal()) {
            Move(tick, 0, m_record.position - Middle(old.left, old.right));
            return height;
        }
        Move(tick, m_record.position - Middle(old.top, old.bottom), 0);
        return width;
    }
    static void Move(Cosmetic* tick, int32_t down, int32_t right) {
        // The image is moved by comparing the old bounds with the new, so the old ones are copied
        // before the shift.
        const Rect old = tick->bounds;
        DOffsetRect(&tick->bounds, right, down);
        MovePanelImage(tick->image, old, &tick->bounds);
    }

    // On a straight scale the text moves just along the scale. On an arc it goes beyond the tick:
    // a text 20 wide at a horizontal radius has its centre 10 from the arc, or 15 with a tick of
    // 5, so it starts where the tick ends.
    void PlaceLabel(const std::string& text, double tickLength) {
        m_label.SetText(text);
        const Rect& r = m_record.label->bounds;
        if (!m_scale.IsCircular()) {
            if (m_scale.IsHorizontal()) m_label.MoveCentre(Middle(r.top, r.bottom), m_record.position);
            else m_label.MoveCentre(m_record.position, Middle(r.left, r.right));
            return;
        }
        double distance = (RectWidth(&r) * std::fabs(m_record.cosine) + RectHeight(&r) * std::fabs(m_record.sine)) / 2;
        if (m_scale.objFlags & Scale::kHorizontal) distance = -distance;
        // The major tick is placed and measured even when the scale shows none, so its length
        // counts only if some ticks are shown.
        if (m_flags & Scale::kAnyTicks) distance += tickLength;
        const Point centre = OnArc(m_map.radius + distance);
        m_label.MoveCentre(centre.v, centre.h);
    }
    // Compares the text with that of the upper end and with the last one shown. A hidden text
    // isn't remembered, so the next is again compared with the last visible one. Names of items
    // are kept even where they meet.
    void HideWhereLabelsMeet(int32_t index) {
        Rect area = m_record.label->bounds, common;
        DInsetRect(&area, -1, 1);  // with some space, since "54" right beside "60" would read as another number
        const auto meets = [&](const Rect& other) { return !DEmptyRect(&other) && DSectRect(&area, &other, &common); };
        if (!m_items && (meets(m_upperLabel) || meets(m_lastLabel))) {
            m_record.flags &= ~ScaleMarkerRecord::kShowsLabel;
            return;
        }
        m_lastLabel = area;
        if (index == kUpperMarker) m_upperLabel = area;
    }

    bool VisitMajor(int32_t index, double value) {
        const bool isEnd = index < kFirstInnerMarker;
        m_record.index = index;
        m_record.value = value;
        m_record.flags = 0;
        if (m_flags & (isEnd ? Scale::kEndLabels : Scale::kInnerLabels))
            m_record.flags |= ScaleMarkerRecord::kShowsLabel;
        if (m_flags & (isEnd ? Scale::kEndTicks : Scale::kInnerTicks)) m_record.flags |= ScaleMarkerRecord::kShowsTick;
        // With items the text is fetched and placed even if it isn't shown, because TextAt can
        // also change the marker's value.
        const bool hasText = !(m_options & kOnlyValues) && m_record.label &&
                             (m_items || m_record.flags & ScaleMarkerRecord::kShowsLabel);
        std::string text;
        if (hasText) text = TextAt(index);
        FindPosition();
        if (!(m_options & kOnlyValues)) {
            const double tickLength = PlaceMarkerTick(m_record.majorTick);
            if (hasText) PlaceLabel(text, tickLength);
        }
        // Clears the flag when there is no label to show, so that a visitor may rely on the label
        // wherever the flag is set.
        if (!hasText) m_record.flags &= ~ScaleMarkerRecord::kShowsLabel;
        else if (m_record.flags & ScaleMarkerRecord::kShowsLabel) HideWhereLabelsMeet(index);
        if (m_options & kHidesEditedText && index == m_scale.activeMarker)  // the place of the edited text stays free
            m_record.flags &= ~ScaleMarkerRecord::kShowsLabel;
        return m_visitor.Visit(m_record);
    }

    // The record's index isn't changed here and still belongs to the major marker visited before,
    // so visitors must look at kMinorTick first.
    bool VisitMinorTick(double value) {
        m_record.value = value;
        m_record.flags = ScaleMarkerRecord::kMinorTick;
        FindPosition();
        if (!(m_options & kOnlyValues)) PlaceMarkerTick(m_record.minorTick);
        return m_visitor.Visit(m_record);
    }
    // Visits the minor ticks between two markers. Those below the first marker are counted backwards from it.
    bool VisitMinor(double from, double to) {
        if (!(m_flags & Scale::kMinorTicks)) return true;
        const bool isBeforeStart = from < m_map.start;
        // On a logarithmic scale the step belongs to one gap. With increment 10 and a step of 10,
        // the gap from 1 to 10 needs a step of 1. The end of this method multiplies it again for
        // the gap from 10 to 100.
        if (m_isLog && !isBeforeStart && to <= m_minorStep) m_minorStep /= m_map.increment;
        const double step = m_minorStep;
        // A step of zero, or one that isn't a finite number, means no minor ticks, not an error.
        if (!(step > 0) || !std::isfinite(step)) return true;
        double first = from + step;
        // Keeps the ticks in line with the start: with from 0, start 5 and step 2, this gives 5 -
        // (3 - 1) * 2 = 1, so the ticks are at 1 and 3.
        if (isBeforeStart) first = m_map.start - (std::ceil((m_map.start - from) / step) - 1) * step;
        else if (m_isLog) first = std::ceil(m_map.start / step - 1e-9) * step;
        // Logarithmic ticks lie on multiples of the step. With start 2, from 20 and step 10, the
        // line above gives 10, below this gap, so counting begins at 20. The 1e-9 keeps a quotient
        // that is a trifle above a whole number from being rounded up to the next.
        if (!isBeforeStart && m_isLog && first < from) first = std::ceil(from / step - 1e-9) * step;
        const double end = isBeforeStart ? std::min(to, m_map.start) : to;
        for (int32_t i = 0; i < kMostMarkers; i++) {
            // Multiplying instead of adding step after step keeps rounding errors from piling up.
            const double value = first + i * step;
            if (NearlyGreaterOrEqual(value, end)) break;
            // Rounding in the ceil above can yield one step too many, which would put a tick on
            // the marker itself.
            if (isBeforeStart && !NearlyGreater(value, from)) continue;
            if (!VisitMinorTick(value)) return false;
        }
        if (m_isLog) m_minorStep *= m_map.increment;
        return true;
    }

    Scale& m_scale;
    const ScaleMap& m_map;
    const uint32_t m_options, m_flags;
    MarkerVisitor& m_visitor;
    MovingLabel m_label;
    const double m_lower, m_upper;
    const bool m_isLog;
    const DDO* m_items;  // the owner whose items the markers stand for; mostly null
    // Changes from gap to gap on a logarithmic scale, so the gaps must be visited in rising order.
    double m_minorStep;
    ScaleMarkerRecord m_record;
    // Empty until a text is shown, and empty areas don't count as meeting.
    Rect m_upperLabel = {}, m_lastLabel = {};
};

}  // namespace

// A logarithmic mapping needs both ends above zero. Otherwise the scale's own map is switched to
// linear, and it stays so after the walk. This must precede MarkerWalk, whose constructor reads
// the mode.
void ScaleWalkMarkers(Scale* scale, uint32_t options, MarkerVisitor& visitor) {
    ScaleMap& map = scale->map;
    if (!(map.minimum > 0 && map.maximum > 0)) map.mappingMode = kLinearMapping;
    MarkerWalk(scale, options, visitor).Run();
}

// Unites the bounds of the parts during the walk, while they are at each marker. The result is an
// empty rectangle when the scale shows nothing of what was asked for.
Rect ScaleMarkerBounds(Scale* scale, bool labels, bool ticks) {
    Rect all = {};
    const bool anyTicks = scale->objFlags & Scale::kAnyTicks;
    if (!anyTicks && !(labels && scale->objFlags & Scale::kAnyLabels)) return all;
    const Cosmetic* const tick = TickOf(scale, kMajorTicksPart);
    if (scale->IsCircular() && scale->objFlags & Scale::kEndTicks && !(scale->objFlags & Scale::kNoArc) && tick &&
        IsLine(tick))
        all = ArcBounds(scale->map, scale->map.radius, scale->map.radius);
    ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
        const auto add = [&](const Part* part) {
            if (part) DUnionRect(&part->bounds, &all);
        };
        if (ticks && marker.flags & ScaleMarkerRecord::kMinorTick) add(marker.minorTick);
        if (ticks && marker.flags & ScaleMarkerRecord::kShowsTick) add(marker.majorTick);
        if (labels && marker.flags & ScaleMarkerRecord::kShowsLabel) add(marker.label);
        return true;
    });
    return all;
}

// The order matters: the name label is placed by dynBounds, and the loop over the parts then adds
// it to the full bounds.
void ScaleCalcBounds(Scale* scale) {
    int32_t count = 0;
    // Counts the ends and inner markers whatever the style shows, without moving any part. From 0
    // to 10 by 2, starting at 0, that makes 6.
    ForEachMarker(scale, kOnlyValues | kWithEndTicks | kWithInnerTicks, [&](const ScaleMarkerRecord& marker) {
        if (!(marker.flags & ScaleMarkerRecord::kMinorTick)) count++;
        return true;
    });
    scale->nMajDivs = static_cast<int16_t>(std::min<int32_t>(count, INT16_MAX));
    scale->dynBounds = ScaleMarkerBounds(scale, true, true);
    PlaceScaleNameLabel(scale, scale->dynBounds);
    Rect all = scale->dynBounds;
    scale->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass) || object->IsHidden()) return;
        const auto* const part = static_cast<const Part*>(object);
        const int32_t id = part->partID;
        // These parts lie wherever the walk last put them. Their places at all markers are already
        // in dynBounds.
        if (id == kScaleLabelPart || id == kMajorTicksPart || id == kMinorTicksPart) return;
        Rect area = part->bounds;
        if (id == kColorRampPart && scale->IsCircular()) area = ArcRampBounds(scale, part);
        DUnionRect(&area, &all);
    });
    scale->bounds = all;
}

// Draws the visible part of a line. Dashes don't move while it scrolls: any of their patterns repeats after kDashPeriod
// pixels.
static void DrawSeenLine(int32_t at, int32_t start, int32_t end, int32_t seenStart, int32_t seenEnd, bool isVertical) {
    constexpr int32_t kDashPeriod = 1320;
    if (start >= seenEnd || end < seenStart) return;
    // Skips whole periods: with start -3000 and seenStart 0, two periods fit, so drawing starts at
    // -360 with the dashes in the same phase.
    start += std::max(seenStart - start, 0) / kDashPeriod * kDashPeriod;
    const int32_t length = std::min(end, seenEnd) - start;
    isVertical ? DMoveTo(at, start) : DMoveTo(start, at);
    isVertical ? DLine(0, length) : DLine(length, 0);
}

// For straight scales, since it uses the marker's position. The area is given before the
// horizontal offset and seen after it, so the offset is added before comparing with seen. An end
// marker on the area's border is skipped, but an inner one there is drawn.
void DrawGridLineAtMarker(const Scale* scale, const ScaleMarkerRecord& marker, const Rect& area, const Rect& seen,
                          int32_t offset) {
    const int32_t at = marker.position;
    const bool isEnd = at == scale->map.pixelStart || at == scale->map.pixelEnd;  // the plot area's frame may be there
    if (scale->IsHorizontal()) {
        if (at < area.left || at >= area.right || (isEnd && (at == area.left || at == area.right - 1))) return;
        if (at + offset < seen.left || at + offset >= seen.right) return;
        DrawSeenLine(at + offset, area.top, area.bottom - 1, seen.top, seen.bottom, true);
    } else {
        if (at < area.top || at >= area.bottom || (isEnd && (at == area.top || at == area.bottom - 1))) return;
        if (at < seen.top || at >= seen.bottom) return;
        DrawSeenLine(at, area.left + offset, area.right - 1 + offset, seen.left, seen.right, false);
    }
}

// The parts that each style shows: texts at all markers, at the ends or nowhere; larger ticks, none, or also smaller
// ones.
static constexpr uint32_t kEndL = Scale::kEndLabels, kEndT = Scale::kEndTicks, kInnerL = Scale::kInnerLabels,
                          kInnerT = Scale::kInnerTicks, kMinorT = Scale::kMinorTicks;
// The index is the style. Entry 0 is no style, and the hidden one has its own branch in
// SetScaleStyle, so neither entry is read there.
static constexpr uint32_t kStyles[] = {0,
                                       kEndL | kEndT | kInnerL | kInnerT,
                                       kEndL | kEndT,
                                       kEndT | kInnerT,
                                       kEndL | kInnerL,
                                       kEndL,
                                       0,
                                       kEndL | kEndT | kInnerL | kInnerT | kMinorT,
                                       kEndL | kEndT | kInnerT | kMinorT,
                                       kEndT | kInnerT | kMinorT};
static constexpr int32_t kHiddenStyle = 6;

// Finds the style from the flags by the pattern of kStyles: end labels with ticks and minor ticks
// give 2 + 6 = 8, end labels alone 2 + 3 = 5. A visible scale with neither labels nor ticks gives
// 6, the same as a hidden one.
int32_t GetScaleStyle(const Scale* scale) {
    const uint32_t flags = scale->objFlags;
    if (scale->IsHidden()) return kHiddenStyle;
    const int32_t labels = flags & Scale::kInnerLabels ? 1 : flags & Scale::kEndLabels ? 2 : 3;
    if (!(flags & Scale::kEndTicks)) return labels + 3;
    return flags & Scale::kMinorTicks ? labels + 6 : labels;
}

// Answers false, with nothing changed, for a style outside 1 to 9. Hiding leaves the label and
// tick flags as they are, while any other style replaces them and shows the scale.
bool SetScaleStyle(Scale* scale, int32_t style) {
    if (style < 1 || style > 9) return false;
    const uint32_t before = scale->objFlags;
    if (style == kHiddenStyle) {
        scale->objFlags |= kObjHidden;
    } else {
        scale->objFlags &= ~(uint32_t{kObjHidden} | Scale::kAnyLabels | Scale::kAnyTicks);
        scale->objFlags |= kStyles[style];
    }
    // If the ticks stay the same, or the scale is circular, the bounds aren't computed again here.
    if (!((before ^ scale->objFlags) & Scale::kAnyTicks) || scale->IsCircular()) return true;
    // Called while the bounds still hold the old place. The right edge is saved for the same
    // reason: if it goes from 80 to 85, the scale is moved by -5.
    oUpdate(scale, 0);
    const int32_t right = scale->bounds.right;
    ScaleCalcBounds(scale);
    // The texts stay in place when ticks come or go. A horizontal scale isn't moved, since it would no longer fit its
    // owner.
    if (!scale->IsHorizontal()) scale->OffsetBy({0, static_cast<int16_t>(right - scale->bounds.right)});
    return true;
}
