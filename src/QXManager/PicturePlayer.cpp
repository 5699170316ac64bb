// Playing recorded pictures: every coordinate is mapped from the picture's frame to the place where it is drawn.
#include <algorithm>
#include <map>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Fades.h"
#include "QXManager/Fonts.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/PictureScenes.h"
#include "QXManager/Pixels.h"
#include "QXManager/PostScript.h"
#include "QXManager/RenderControl.h"
#include "QXManager/TextRecord.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "windows/Windows.h"

// Plays recorded pictures by reading their records in order and repeating each operation at the
// place asked for. IDrawPicture makes a PicturePlayer, whose PlayUntil loop hands the records to
// PlayRecord and whose destructor frees the pens and fonts that the picture defined. On a page, a
// PageShadow plays the same picture again into an image, in step with the page, and translucent
// parts are copied from it. Pixmaps made for bitmaps stay in the picture's record between plays,
// until ForgetPlayedBitmaps frees them. IGetPictBounds reads the same records to measure them
// without drawing.
struct PlayedBitmaps {
    std::map<size_t, KeptPixmap[2]> bitmaps;  // the key is the offset of the record
};
// Has to run whenever the stream changes, since the offsets used as keys would then point at other
// records. A second call does nothing, and the next play starts a new collection.
void ForgetPlayedBitmaps(PictureRecord& record) {
    if (!record.played) return;
    for (const auto& [offset, kept] : record.played->bitmaps)
        for (const KeptPixmap& one : kept) IFreeHostPixmap(one.pixmap);
    delete record.played;
    record.played = nullptr;
}

namespace {

constexpr int kMostNested = 16;  // how many pictures may draw each other
// Counts the calls of IDrawPicture that are under way. A picture that draws itself would otherwise
// go on until the stack is full.
int gNested;

// Hints for black and white are reduced to the two extremes. In the foreground white stays white
// and everything else becomes black, so 0x808080 gives 0.
constexpr uint32_t ForeHint(uint32_t hint) {
    return hint == 0xFFFFFF ? hint : 0;
}
// The counterpart for backgrounds: black stays black and everything else becomes white, so
// 0x808080 gives 0xFFFFFF. A grey hint on both sides thus still yields black on white.
constexpr uint32_t BackHint(uint32_t hint) {
    return hint ? 0xFFFFFF : 0;
}
// The foreground takes the low 32 bits and the background the high ones. The cast comes first,
// because a shift of a 32-bit number by 32 is undefined.
constexpr ColorPair Pair(uint32_t fore, uint32_t back) {
    return fore | uint64_t{back} << 32;
}

// Sets the factor for rendering while it lives and then puts back the one before, so that a
// picture drawn inside another leaves the outer factor as it was.
class RenderScale {
public:
    explicit RenderScale(double scale) : m_before(RMSetScaleFactor(scale)) {}
    ~RenderScale() { RMSetScaleFactor(m_before); }
    RenderScale(const RenderScale&) = delete;
    RenderScale& operator=(const RenderScale&) = delete;

private:
    const double m_before;
};

class PageShadow;

class PicturePlayer {
public:
    // The order of the members matters: m_unpacked is declared before m_in, which reads from it.
    // Without an unpacked copy the player reads the picture's own stream, where packed bitmaps are
    // then skipped by PlayBits.
    PicturePlayer(int32_t id, const Image& picture, const Rect& source, const Rect& destination, bool isShadow = false)
        : m_picture(id),
          m_unpacked(UnpackedCopy(picture)),
          m_in(m_unpacked.Get() ? m_unpacked.Get() : picture.picture.stream),
          m_record(*picture.picture.record),
          m_keeps(!isShadow && !(picture.flags & kBorrowedStream)),  // the owner of a borrowed stream may change it
          m_hasReferences(m_record.hasReferences),
          m_source(source),
          m_frame(source),
          m_place(destination),
          m_destination(destination) {
        // The clip found here bounds the picture: clips that it records are cut down to this one.
        DGetClip(&m_clip);
        // Players on a page form a chain through m_around, with the innermost in gOnPage.
        // PageShadow follows it to find what lies below a nested picture; the destructor takes the
        // player out again.
        if (gPort.kind == kPrintPageImage) m_around = std::exchange(gOnPage, this);
    }
    ~PicturePlayer();
    PicturePlayer(const PicturePlayer&) = delete;
    PicturePlayer& operator=(const PicturePlayer&) = delete;
    void Play() { PlayUntil(SIZE_MAX); }
    // Can be called again with a larger offset and goes on where it stopped. At the first call
    // m_waits is false, so the loop only fetches a record. When it stops at the offset, m_waits
    // stays true and the next call begins with that record instead of skipping it.
    void PlayUntil(size_t offset) {  // plays the records in front of this offset
        // A picture 100 wide that is drawn 300 wide gives 3. It takes the unchanging frame and
        // place, since m_source and m_destination may have got other numbers from a change of
        // resolution.
        const RenderScale scale(double(RectWidth(&m_place)) / RectWidth(&m_frame));
        for (; !m_isAtEnd; m_waits = m_in.Next(), m_isAtEnd = !m_waits) {
            if (m_waits && m_in.Offset() >= offset) return;
            if (m_waits) PlayRecord(m_in.Data());
        }
    }

private:
    friend class PageShadow;
    bool HasShadow();
    bool PlayFromShadow(const Rect& recorded);  // false: the record has to be played itself
    void PlayRecord(BinDataReader& data);
    void PlayShape(BinDataReader& data);
    void PlayPoints(BinDataReader& data);
    void PlayPoints32(BinDataReader& data);
    void PlayPattern(BinDataReader& data);
    void PlayRegion(BinDataReader& data);
    void PlayImage(BinDataReader& data);
    void PlayBits(BinDataReader& data);
    KeptPixmap* Kept() const;  // the pixmaps kept for this record; or null
    void PlayText(BinDataReader& data);
    void PlayTextRecord(BinDataReader& data);
    int32_t Font(int32_t code) const;
    void PlayResolution(BinDataReader& data);
    void NewPen(BinDataReader& data);
    PenState SetPenState(BinDataReader& data, int32_t pen);  // sets and answers what the record holds
    void SelectPenWithState(BinDataReader& data);

    Rect Mapped(Rect r) const {
        DMapRect(&r, &m_source, &m_destination);
        return r;
    }
    Point Mapped(Point p) const {
        DMapPt(&p, &m_source, &m_destination);
        return p;
    }
    Point MappedStep(Point step) const {  // mapped like the size of a rectangle, so that no step vanishes
        // The amount of -32768 is 32768, which int16 can't hold, so it is cut to 32767.
        const auto size = [](int32_t value) { return static_cast<int16_t>(std::min(std::abs(value), INT16_MAX)); };
        const Rect r = Mapped(Rect{0, 0, size(step.v), size(step.h)});
        const int32_t v = RectHeight(&r), h = RectWidth(&r);
        // The signs were left out for the mapping and come back here: at twice the size a step of
        // -10 is mapped as 10, gives 20, and becomes -20. Taking width and height also drops the
        // offset between source and destination, which must not count for a step.
        return {static_cast<int16_t>(step.v < 0 ? -v : v), static_cast<int16_t>(step.h < 0 ? -h : h)};
    }
    static uint32_t ReadColor(BinDataReader& data) { return DColorToPenColor(data.ReadUInt32(), nullptr); }
    // Pens are numbered by their place in m_tools. An unknown number gives 0, and so does the
    // number of a font; callers take 0 as no pen.
    int32_t Pen(int32_t tool) const {
        return tool >= 0 && size_t(tool) < m_tools.size() ? m_tools[size_t(tool)].pen : 0;
    }
    // Sets what the first drawing operation expects, unless the picture has set a pen.
    void NeedPen(bool select, bool move) {
        // Works once for each player: the first operation that comes here decides whether a pen is
        // selected and moved, and later calls do nothing.
        if (m_hasPen) return;
        m_hasPen = true;
        if (select) DSelectNormPen(0, 0);
        if (move) DMoveTo(m_destination.left, m_destination.top);
    }

    static PicturePlayer* gOnPage;  // the innermost player that draws on a page
    // The player that was innermost before this one; null when the picture isn't nested on a page.
    PicturePlayer* m_around = nullptr;
    // Made when the first translucent part turns up, so most of the cost of a second play falls
    // only on pictures that have one.
    std::unique_ptr<PageShadow> m_shadow;

    // PageShadow uses this number to find the picture again for its own player.
    const int32_t m_picture;
    const AutoDSHandle<> m_unpacked;
    PictureReader m_in;
    // m_waits: the reader stands on a record that hasn't been played yet. m_isAtEnd: there are no
    // more records.
    bool m_waits = false, m_isAtEnd = false;
    PictureRecord& m_record;
    const bool m_keeps;
    // Tells whether the pointers and image numbers in the stream mean anything here. Records with
    // regions, images and text records are skipped without it, since following their pointers
    // would read arbitrary memory.
    const bool m_hasReferences;
    // Changes while the picture plays, with its origin and its resolution.
    Rect m_source;
    const Rect m_frame;  // the source as it was at the beginning
    const Rect m_place;  // the place of the picture, in the port's coordinates
    Rect m_destination;  // this place in the present resolution, which matters on pages
    Rect m_clip = {};
    bool m_otherResolution = false;  // whether the picture has changed the resolution
    Rect m_sourceBefore = {};        // the source before that change
    // The origin set last. A new one is absolute, so the source moves by the difference between
    // the two.
    Point m_origin = {};
    struct Tool {
        int32_t pen = 0, font = -1;  // a pen or a font, or neither
    };
    // Records refer to tools by their index here, so each definition has to add exactly one entry,
    // even when its pen or font can't be made.
    std::vector<Tool> m_tools;                     // in the order of their definitions
    std::map<int32_t, int32_t> m_numberedPens;     // pens that SelectPenWithState has made
    int32_t m_font = gStandardFonts.application;   // font of the last text; borrowed
    // Kept from one text to the next, because a run of texts often has the same font; m_scaledFrom
    // tells which font it was made from.
    int32_t m_scaledFont = -1, m_scaledFrom = -1;  // that font in the size of the destination
    bool m_hasPen = false;
};

PicturePlayer* PicturePlayer::gOnPage;

// Draws translucent parts of a picture on a page. A page can't draw them, since nobody can read what lies below. So the
// picture is played a second time into an image, as far as the page has got, and these parts are copied from there.
class PageShadow {
public:
    explicit PageShadow(PicturePlayer& page) : m_page(page) {
        constexpr int32_t kMostPixels = 1 << 25;
        const int32_t width = RectWidth(&page.m_destination), height = RectHeight(&page.m_destination);
        // Tries twice the size of the place for finer detail, then the plain size. With 5000 by
        // 4000, scale 2 fails, since 10000 > 33554432 / 8000 = 4194; scale 1 passes, since 5000 is
        // below 33554432 / 4000 = 8388. If neither works, m_image stays 0 and Exists answers
        // false.
        for (int32_t scale = 2; scale && !m_image; scale--) {
            // The image's edges are int16, so at scale 2 no side may be longer than 16383.
            if (std::max(width, height) > INT16_MAX / scale || width * scale > kMostPixels / (height * scale)) continue;
            m_bounds = {0, 0, static_cast<int16_t>(height * scale), static_cast<int16_t>(width * scale)};
            if (ICreatePixmap(gCurWind, &m_bounds, 0, &m_image, 0)) m_image = 0;
        }
        if (m_image) DrawGround();
    }
    ~PageShadow() {
        if (!m_image) return;
        if (m_player) {  // the player restores the settings of its own port
            // The player has to go before the image is released, and with the image open.
            const Opened opened(*this);
            m_player.reset();
        }
        IRelease(m_image);
    }
    PageShadow(const PageShadow&) = delete;
    PageShadow& operator=(const PageShadow&) = delete;
    bool Exists() const { return m_image; }

    // Plays the picture up to the record at this offset, and answers where the recorded rectangle lies in the image.
    Rect PlayUntil(size_t offset, const Rect& recorded) {
        const Opened opened(*this);
        if (!m_player) {
            const Image& picture = *FindImage(m_page.m_picture);
            // Made while the image is open, so its constructor notes the image's clip and port and
            // not those of the page. It starts from the page's original frame and fills the whole
            // image.
            m_player = std::make_unique<PicturePlayer>(m_page.m_picture, picture, m_page.m_frame, m_bounds, true);
        }
        // Plays just the records that have come since the last call, so a picture with many
        // translucent parts is still played only once into the image.
        m_player->PlayUntil(offset);
        // Mapped after playing, because the records before may have moved the origin.
        return m_player->Mapped(recorded);
    }
    void CopyTo(const Rect& from, const Rect& to) const { IDraw(m_image, &from, &to, kBlackOnWhite, kBlackOnWhite); }

private:
    class Opened {  // opens the image with the pen and the clip that it had last
    public:
        // The member m_pen saves the page's pen before this body runs. At the first openings there
        // is no player and so nothing to put back: the image keeps the settings it opens with.
        explicit Opened(PageShadow& shadow) : m_shadow(shadow) {
            DGetPenLoc(&m_place);
            IOpen(shadow.m_image, &m_save);
            if (!shadow.m_player) return;
            WSetClipRect(&shadow.m_clip, nullptr);
            DRestorePen(&shadow.m_pen);
            DMoveTo(shadow.m_place.h, shadow.m_place.v);
        }
        ~Opened() {
            // Clip, pen and place are noted while the image is still open; after IClose they would
            // be those of the page.
            DGetClip(&m_shadow.m_clip);
            DSavePen(&m_shadow.m_pen);
            DGetPenLoc(&m_shadow.m_place);
            IClose(m_shadow.m_image, &m_save);
            DMoveTo(m_place.h, m_place.v);
        }

    private:
        PageShadow& m_shadow;
        const PenScope m_pen;  // the page gets back its pen last
        IPortSave m_save;
        Point m_place;
    };

    // Paints the image white, or copies what the picture around this one has drawn there.
    void DrawGround() {
        PicturePlayer* const around = m_page.m_around;
        const bool hasGround = around && around->HasShadow();
        // Brings the outer shadow up to the record that draws this picture, without that record
        // itself; playing it would draw this picture once more. It has to come before our own
        // image is opened.
        if (hasGround) around->m_shadow->PlayUntil(around->m_in.Offset(), {});
        const Opened opened(*this);
        // Done with a ground as well, so that the image has defined pixels wherever the copy
        // leaves something out.
        DSelectNormPen(0xFFFFFF, 0xFFFFFF);
        DPaintRect(&m_bounds);
        if (!hasGround) return;
        Rect from = m_page.m_destination;
        // Both pictures lie on the same page, so the place of this one, taken within the outer
        // place, tells which part of the outer image lies below it.
        DMapRect(&from, &around->m_destination, &around->m_shadow->m_bounds);
        around->m_shadow->CopyTo(from, m_bounds);
    }

    PicturePlayer& m_page;
    int32_t m_image = 0;
    Rect m_bounds = {};
    std::unique_ptr<PicturePlayer> m_player;
    PenSel m_pen = {};
    Point m_place = {};
    Rect m_clip = {};
};

PicturePlayer::~PicturePlayer() {
    // The shadow goes first, as it refers to this player and its own player still has to clean up
    // in the image's port.
    m_shadow.reset();
    if (gOnPage == this) gOnPage = m_around;
    // For pictures that end without restoring the resolution themselves.
    if (m_otherResolution) IRestoreDrawResolution(nullptr, nullptr);
    for (const Tool& tool : m_tools) {
        if (tool.pen) DDestroyPen(tool.pen);
        if (tool.font >= 0) TDisposeFont(tool.font);
    }
    for (const auto& [number, pen] : m_numberedPens) DDestroyPen(pen);
    // m_font is not disposed: it is either a tool, freed above, or belongs to somebody else.
    if (m_scaledFont >= 0) TDisposeFont(m_scaledFont);
}

// A shadow exists on pages only. The shadow's own player draws into an image, gets false here and
// plays the translucent records itself, which keeps the two from calling each other for ever. If
// the image couldn't be made, the empty shadow stays and no second attempt follows.
bool PicturePlayer::HasShadow() {
    if (gPort.kind != kPrintPageImage || m_otherResolution) return false;
    if (!m_shadow) m_shadow = std::make_unique<PageShadow>(*this);
    return m_shadow->Exists();
}
bool PicturePlayer::PlayFromShadow(const Rect& recorded) {
    if (DEmptyRect(&recorded) || !HasShadow()) return false;
    // The 1 takes in the present record, as PlayUntil stops in front of the offset it is given.
    const Rect from = m_shadow->PlayUntil(m_in.Offset() + 1, recorded);
    m_shadow->CopyTo(from, Mapped(recorded));
    return true;
}

void PicturePlayer::NewPen(BinDataReader& data) {
    PenState state = {};
    state.fore = ReadColor(data);
    state.back = ReadColor(data);
    data.ReadBytes(state.pattern, sizeof state.pattern);
    state.width = data.ReadInt16();
    state.mode = data.ReadUInt16();
    state.style = data.ReadUInt32();
    state.fillRule = data.ReadUInt32();
    const bool valid = !data.Status() && state.mode < 8 && state.style < 5;
    // A broken definition still takes its number, with pen 0, so that the tools after it keep
    // theirs.
    m_tools.push_back({valid ? DNewPen(-1, kPenAll, &state) : 0, -1});
}

// The mask tells which fields follow, always in the order below; with the bit for the width alone,
// just two bytes are read after it. Fields left out are 0 in the answer. The pen changes only if
// the record was whole and mode and style are in range.
PenState PicturePlayer::SetPenState(BinDataReader& data, int32_t pen) {
    const uint32_t mask = data.ReadUInt32();
    PenState state = {};
    if (mask & kPenFore) state.fore = ReadColor(data);
    if (mask & kPenBack) state.back = ReadColor(data);
    if (mask & kPenPattern) data.ReadBytes(state.pattern, sizeof state.pattern);
    if (mask & kPenWidth) state.width = data.ReadInt16();
    if (mask & kPenMode) state.mode = data.ReadUInt16();
    if (mask & kPenStyle) state.style = data.ReadUInt32();
    // Two bytes here, while NewPen reads four.
    if (mask & kPenFillRule) state.fillRule = data.ReadUInt16();
    if (mask & kPenExtra) state.extra = static_cast<int8_t>(data.ReadInt32());
    if (mask && pen && !data.Status() && state.mode < 8 && state.style < 5)
        DSetPenState(pen, static_cast<int32_t>(mask), &state);
    return state;
}

// Selects a pen of the picture's own in the place of a numbered one: a number that somebody else wrote means nothing
// here.
void PicturePlayer::SelectPenWithState(BinDataReader& data) {
    // A number seen before finds the pen made for it then, so settings from earlier records remain
    // unless this one replaces them.
    const auto [pen, isNew] = m_numberedPens.try_emplace(data.ReadInt32(), 0);
    if (isNew) pen->second = DNewPen(-1, 0, nullptr);
    const PenState state = SetPenState(data, pen->second);
    // No colour calls for a normal pen that draws nothing, in place of the numbered one.
    if (state.fore == kNoColor) {
        DSelectNormPen(kNoColor, kNoColor);
    } else if (pen->second) {
        DSelectPen(pen->second, state.fore, state.back);
    }
}

// The edges are mapped, but the two further numbers for arcs and round corners go on as recorded.
// Plain rectangles and ovals don't use them.
void PicturePlayer::PlayShape(BinDataReader& data) {
    const Rect r = Mapped(m_in.ReadRect());
    const int32_t first = data.ReadInt16(), second = data.ReadInt16();
    if (DEmptyRect(&r)) return;
    switch (m_in.Opcode()) {
        case kOpFrameRect:
            return DFrameRect(&r);
        case kOpPaintRect:
            return DPaintRect(&r);
        case kOpFrameOval:
            return DFrameOval(&r);
        case kOpPaintOval:
            return DPaintOval(&r);
        case kOpFrameArc:
            return DFrameArc(&r, first, second);
        case kOpPaintArc:
            return DPaintArc(&r, first, second);
        case kOpFrameRoundRect:
            return DFrameRoundRect(&r, first, second);
        default:
            return DPaintRoundRect(&r, first, second);
    }
}

void PicturePlayer::PlayPoints(BinDataReader& data) {
    const int32_t last = data.ReadInt32();
    const int32_t shape = m_in.Opcode() == kOpPaintPoly ? data.ReadInt32() : 0;
    // The record holds the index of the last point, not the count. With 40 bytes left there is
    // room for 10 points of 4 bytes: 9 passes and 10 is refused, before memory is taken. The
    // number for a polygon has to be read first, since it isn't part of the points.
    if (last < 0 || uint64_t(last) >= m_in.DataLeft() / sizeof(Point)) return;
    std::vector<Point> points(size_t(last) + 1);
    for (Point& p : points) p = Mapped(m_in.ReadPoint());
    if (m_in.Opcode() == kOpPaintPoly) {
        DPaintPoly(points.data(), last, shape);
    } else {
        DPolyLine(points.data(), last);
    }
}
void PicturePlayer::PlayPoints32(BinDataReader& data) {
    const int32_t last = data.ReadInt32();
    const int32_t shape = m_in.Opcode() == kOpPaintPoly32 ? data.ReadInt32() : 0;
    // As in PlayPoints, but a point takes 8 bytes here, so 40 bytes left allow a last index of 4.
    if (last < 0 || uint64_t(last) >= m_in.DataLeft() / sizeof(Point32)) return;
    std::vector<Point32> points(size_t(last) + 1);
    for (Point32& p : points) {
        p = m_in.ReadPoint32();
        DMapPt32(&p, &m_source, &m_destination);
    }
    if (m_in.Opcode() == kOpPaintPoly32) {
        DPaintPoly32(points.data(), last, shape);
    } else {
        DPolyLine32(points.data(), last);
    }
}
void PicturePlayer::PlayPattern(BinDataReader& data) {
    uint8_t pattern[5] = {};
    data.ReadBytes(pattern, sizeof pattern);
    const int32_t count = data.ReadInt32();
    // This is a true count, unlike in PlayPoints: 0 is allowed, and a count that just fills the
    // data passes.
    if (count < 0 || uint64_t(count) > m_in.DataLeft() / sizeof(Point)) return;
    std::vector<Point> points(static_cast<size_t>(count));
    for (Point& p : points) p = Mapped(m_in.ReadPoint());
    const Rect bounds = Mapped(m_in.ReadRect());
    DPolyPattern(pattern, count, points.data(), &bounds);
}

void PicturePlayer::PlayRegion(BinDataReader& data) {
    if (!m_hasReferences) return;
    const Region region = reinterpret_cast<Region>(data.ReadUInt64());
    Region moved = region ? DRectRgn(nullptr) : nullptr;
    if (!moved) return;
    // Combining the region with itself makes a copy, so the recorded one stays where it is for the
    // next play.
    DCombineRgn(moved, region, region, 1);  // regions are moved but not scaled
    DOffsetRgn(moved, m_destination.left - m_source.left, m_destination.top - m_source.top);
    if (m_in.Opcode() == kOpFrameRgn) {
        DFrameRgn(moved);
    } else {
        DPaintRgn(moved);
    }
    DDestroyRgn(moved);
}

void PicturePlayer::PlayImage(BinDataReader& data) {
    if (!m_hasReferences) return;
    const int32_t image = data.ReadInt32();
    // The parts of one declaration are evaluated from left to right, so the source is read before
    // the destination, as they lie in the record.
    const Rect source = m_in.ReadRect(), recorded = m_in.ReadRect(), destination = Mapped(recorded);
    const uint32_t fore = ReadColor(data), back = ReadColor(data);
    const uint32_t bwFore = ForeHint(data.ReadUInt32()), bwBack = BackHint(data.ReadUInt32());
    const int32_t mask = m_in.Opcode() == kOpDrawMasked ? data.ReadInt32() : 0;
    // An image may have been released since the picture was recorded. FindImage is followed
    // without a check below, so this test has to come first.
    if (!IIsImageInUse(image) || (mask && !IIsImageInUse(mask))) {
        DbgMsg(kDWarnInternal) << "Invalid image recorded in qxpict";
        return;
    }
    constexpr uint32_t kRenderedLook = 2;
    // Masked images, animations and images with the rendered look may let the page shine through,
    // so these come from the shadow if there is one.
    const bool isBlended = mask || FindImage(image)->kind == kAnimatedImage || IQueryProcImage(image) == kRenderedLook;
    if (isBlended && PlayFromShadow(recorded)) return;
    // An empty source stands for the whole image.
    const Rect* part = DEmptyRect(&source) ? nullptr : &source;
    if (mask) {
        IDrawMasked(image, part, &destination, Pair(fore, back), Pair(bwFore, bwBack), mask);
    } else {
        IDraw(image, part, &destination, Pair(fore, back), Pair(bwFore, bwBack));
    }
}

bool ShinesThrough(const PixelBlock& block) {  // true when the alpha of any pixel is neither 0 nor 255
    // Takes the rows as 4 bytes for each pixel without padding. The caller has already checked
    // that the data reach that far.
    const uint8_t* const end = block.pixels + size_t(block.width) * size_t(block.height) * 4;
    for (const uint8_t* pixel = block.pixels; pixel < end; pixel += 4)
        if (pixel[3] && pixel[3] != 255) return true;
    return false;
}

// Draws a bitmap: i32 bytes of pixels | Rect | i16 depth | u32 foreground | u32 background | i16 colours - 1, or 0:
// none | with colours: u16 flags, then 4 u16 for each: index, red, green, blue | the pixels | masked: a mask of one bit
// for each pixel
void PicturePlayer::PlayBits(BinDataReader& data) {
    const int32_t size = data.ReadInt32();
    const Rect r = m_in.ReadRect();
    const int32_t depth = data.ReadInt16();
    const uint32_t fore = ReadColor(data), back = ReadColor(data);
    const int32_t lastColor = data.ReadInt16();
    std::vector<uint32_t> colors;
    if (lastColor) {
        data.ReadUInt16();
        // An entry takes 8 bytes, so a count that can't fit is refused before the vector grows.
        if (lastColor < 0 || size_t(lastColor) >= m_in.DataLeft() / 8) return;
        colors.resize(size_t(lastColor) + 1);
        for (uint32_t& color : colors) color = m_in.ReadColorEntry();
        // The table is read all the same, because the pixels lie behind it.
        if (depth == 1) colors.clear();  // one bit: the two colours above count
    }
    // Packed bitmaps have a size below 0. They get here when there was no unpacked copy to play
    // from.
    if (size < 0) {
        DbgMsg(kDWarnInternal) << "Compressed images are not supported in a DSIM.";
        return;
    }
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    // Needs at least the bytes that the sides and the depth call for; more are allowed, and the
    // mask then begins behind all of them.
    if (DEmptyRect(&r) || !IsPixelDepth(depth) || uint64_t(size) > m_in.DataLeft() ||
        size_t(size) < RowBytes(width, depth) * size_t(height)) {
        DbgMsg(kDPrintf) << "Bad image voodoo buddy.  We'll have none of that.";
        return;
    }
    // Points straight into the stream, without a copy of the pixels.
    const PixelBlock block = {
        data.GetBytes(size_t(size)),        width, height, depth, colors.empty() ? nullptr : &colors[0],
        static_cast<int32_t>(colors.size())};
    const size_t maskBytes = RowBytes(width, 1) * size_t(height);
    const uint8_t* mask = nullptr;
    if (m_in.Opcode() == kOpCopyMaskedBits) {
        if (m_in.DataLeft() < maskBytes) return;
        mask = data.GetBytes(maskBytes);
    }
    const Rect destination = Mapped(r);
    // Pixels that are fully opaque or fully clear need no mixing with the page, so such bitmaps
    // are drawn directly.
    if (m_in.Opcode() == kOpCopyAlphaBits && depth == 32 && ShinesThrough(block) && PlayFromShadow(r)) return;
    IDrawPixels(block, mask, m_in.Opcode() == kOpCopyAlphaBits && depth == 32, &destination, fore, back, Kept());
}
KeptPixmap* PicturePlayer::Kept() const {
    constexpr size_t kMostBitmaps = 50;
    // Pixmaps are not kept for a shadow, for a borrowed stream or while the port is recording.
    if (!m_keeps || gPort.recording) return nullptr;
    if (!m_record.played) m_record.played = new PlayedBitmaps;
    auto& bitmaps = m_record.played->bitmaps;
    // Up to 50 records of a picture get a place; a record that already has one still finds it when
    // the limit is reached. The answer points to the first of two entries and stays valid as
    // others are added, since a map doesn't move its elements.
    return bitmaps.size() < kMostBitmaps || bitmaps.contains(m_in.Offset()) ? bitmaps[m_in.Offset()] : nullptr;
}

// Codes from 0 up are tools of the picture, with -1 for an unknown one. Some negative codes name
// standard fonts or the font of the last text; any other stands for a font number less 100, so
// that -60, unless it is one of these, means font 40.
int32_t PicturePlayer::Font(int32_t code) const {
    if (code >= 0) return size_t(code) < m_tools.size() ? m_tools[size_t(code)].font : -1;
    if (code == kLastFontCode) return m_font;
    if (code == kApplicationFontCode) return gStandardFonts.application;
    if (code == kSystemFontCode) return gStandardFonts.system;
    return code == kDialogFontCode ? gStandardFonts.dialog : code + 100;
}

// Draws a text: i32 length | Rect | u32 flags | the text, padded to an even length | i32 font | colours of the text and
// of highlights
void PicturePlayer::PlayText(BinDataReader& data) {
    const int32_t length = data.ReadInt32();
    const Rect r = Mapped(m_in.ReadRect());
    const uint32_t flags = data.ReadUInt32();
    // A text of 5 bytes takes 6 in the record, and one of 6 takes 6. A negative length counts as 0
    // here and is refused in the next line.
    const size_t padded = (static_cast<size_t>(std::max(length, 0)) + 1) & ~size_t{1};
    if (length < 0 || padded > m_in.DataLeft()) return;
    const uint8_t* text = data.GetBytes(padded);
    const int32_t font = Font(data.ReadInt32());
    const uint32_t fore = ReadColor(data), back = ReadColor(data);
    const uint32_t bwFore = ForeHint(data.ReadUInt32()), bwBack = BackHint(data.ReadUInt32());
    if (data.Status()) return;
    // Remembered for later texts whose code asks for the last font. An invalid font gives way to
    // the application font.
    m_font = TIsValidFont(font) ? font : gStandardFonts.application;
    const bool scaled =
        RectWidth(&m_source) != RectWidth(&m_destination) || RectHeight(&m_source) != RectHeight(&m_destination);
    // Scales again only when the font has changed since the last scaled text.
    if (scaled && m_scaledFrom != m_font) {
        if (m_scaledFont >= 0) TDisposeFont(m_scaledFont);
        m_scaledFont = TScaleFont(m_font, &m_source, &m_destination, text, length);
        m_scaledFrom = m_font;
    }
    DDrawTextInRect(&r, flags, text, length, scaled ? m_scaledFont : m_font, Pair(fore, back), Pair(bwFore, bwBack));
}
void PicturePlayer::PlayTextRecord(BinDataReader& data) {
    TextRecord* text = m_hasReferences ? reinterpret_cast<TextRecord*>(data.ReadUInt64()) : nullptr;
    // Works on a scaled copy, which is disposed of below; the recorded text isn't changed.
    TextRecord* scaled = text ? TScaleText(text, &m_source, &m_destination) : nullptr;
    if (!scaled) return;
    DDrawTextRecPlain(scaled);
    TDispose(scaled);
}

// Changes the resolution: the operations that follow count in pixels of another size, so the picture's frame gets other
// numbers.
void PicturePlayer::PlayResolution(BinDataReader& data) {
    const int32_t horizontal = data.ReadInt32(), vertical = data.ReadInt32();
    int32_t oldVertical, oldHorizontal;
    IGetResolution(&oldVertical, &oldHorizontal, kPresentResolution);
    // Only one change can be open at a time, because there is one m_sourceBefore to go back to.
    // Non-positive resolutions are ignored.
    if (horizontal < 1 || vertical < 1 || m_otherResolution) return;
    // At 72 before and 144 now, an edge at 720 becomes 1440. One at 30000 would become 60000 and
    // is cut to 32767, as the edges are int16.
    const auto scaled = [](int16_t value, int32_t now, int32_t before) {
        return static_cast<int16_t>(std::clamp<int64_t>(int64_t{value} * now / before, INT16_MIN, INT16_MAX));
    };
    m_otherResolution = true;
    m_sourceBefore = m_source;
    const auto counted = [&](const Rect& r) {
        return Rect{scaled(r.top, vertical, oldVertical), scaled(r.left, horizontal, oldHorizontal),
                    scaled(r.bottom, vertical, oldVertical), scaled(r.right, horizontal, oldHorizontal)};
    };
    m_source = counted(m_source);
    // On a page the place is counted in the same units as the drawing, so it changes along with
    // the source.
    if (gPort.kind == kPrintPageImage) m_destination = counted(m_destination);
    ISetDrawResolution(horizontal, vertical);
}

// Cases may return without reading their record to the end, as the loop in PlayUntil moves on by
// records. Unknown opcodes are passed over.
void PicturePlayer::PlayRecord(BinDataReader& data) {
    const uint16_t opcode = m_in.Opcode();
    switch (opcode) {
        case kOpSelectNormPen: {
            const uint32_t color = ReadColor(data);
            DSelectNormPen(color, ForeHint(data.ReadUInt32()));
            // The pen has just been selected, so only its position may still be missing.
            return NeedPen(false, true);
        }
        case kOpSelectPen: {
            const int32_t pen = Pen(data.ReadInt32());
            const uint32_t fore = ForeHint(data.ReadUInt32()), back = BackHint(data.ReadUInt32());
            // Without such a pen the one before remains, and the next drawing operation can still
            // ask for the standard one.
            if (!pen) return;
            DSelectPen(pen, fore, back);
            return NeedPen(false, true);
        }
        case kOpSetPenState: {
            const int32_t tool = data.ReadInt32();
            // A tool of -1 means the current pen. For an unknown tool Pen answers 0, and the
            // settings are read but not applied.
            SetPenState(data, tool == -1 ? kCurrentPen : Pen(tool));
            return;
        }
        case kOpSetPictPenState:
            SelectPenWithState(data);
            return NeedPen(false, true);
        case kOpSetPixel:
        case kOpMoveTo:
        case kOpLineTo:
        case kOpMHLineTo: {
            NeedPen(true, true);
            const Point p = Mapped(m_in.ReadPoint());
            if (opcode == kOpSetPixel) return DSetPixel(p.h, p.v);
            if (opcode == kOpMoveTo) return DMoveTo(p.h, p.v);
            if (opcode == kOpLineTo) return DLineTo(p.h, p.v);
            return DMHLineTo(p.h, p.v, data.ReadInt32());
        }
        case kOpMove:
        case kOpLine: {
            NeedPen(true, true);
            const Point step = MappedStep(m_in.ReadPoint());
            return opcode == kOpMove ? DMove(step.h, step.v) : DLine(step.h, step.v);
        }
        case kOpFrameRect:
        case kOpPaintRect:
        case kOpFrameOval:
        case kOpPaintOval:
            NeedPen(true, false);
            return PlayShape(data);
        case kOpFrameArc:
        case kOpPaintArc:
        case kOpFrameRoundRect:
        case kOpPaintRoundRect:
            NeedPen(true, true);
            return PlayShape(data);
        case kOpPolyLine:
        case kOpPaintPoly:
            NeedPen(true, true);
            return PlayPoints(data);
        case kOpPolyLine32:
        case kOpPaintPoly32:
            NeedPen(true, true);
            return PlayPoints32(data);
        case kOpPolyPattern:
            NeedPen(true, true);
            return PlayPattern(data);
        case kOpGrayOutRect: {
            const Rect recorded = m_in.ReadRect(), r = Mapped(recorded);
            // This and the cases below try the shadow before they read on: its player has its own
            // reader, and on success the rest of this record isn't needed.
            if (PlayFromShadow(recorded)) return;
            return DGrayOutRect(&r, ReadColor(data));
        }
        case kOpFadeRect: {
            const Rect recorded = m_in.ReadRect(), r = Mapped(recorded);
            if (PlayFromShadow(recorded)) return;
            const uint32_t color = ReadColor(data);
            return DFadeRect(&r, color, data.ReadFloat32());
        }
        case kOpRenderScene: {
            const Rect recorded = m_in.ReadRect(), r = Mapped(recorded);
            if (PlayFromShadow(recorded)) return;
            const int32_t size = data.ReadInt32();
            if (const uint8_t* scene = size > 0 ? data.GetBytes(size_t(size)) : nullptr) RMRenderScene(scene, size, r);
            return;
        }
        case kOpFadeImage: {
            const Rect recorded = m_in.ReadRect(), r = Mapped(recorded);
            if (PlayFromShadow(recorded)) return;
            const int32_t image = data.ReadInt32();
            // The image number counts only if the stream's references hold, and the image may be
            // gone by now.
            if (m_hasReferences && IIsImageInUse(image)) DFadeImage(&r, image, data.ReadFloat32());
            return;
        }
        case kOpFrameRgn:
        case kOpPaintRgn:
            NeedPen(true, true);
            return PlayRegion(data);
        case kOpDrawImage:
        case kOpDrawMasked:
            return PlayImage(data);
        case kOpCopyBits:
        case kOpCopyMaskedBits:
        case kOpCopyAlphaBits:
            return PlayBits(data);
        case kOpLimitClip:
        case kOpSetClip: {
            Rect clip = m_in.ReadRect();
            // Clips are mapped to m_place, not to m_destination, because they count in the port's
            // coordinates even while the picture draws in another resolution.
            DMapRect(&clip, &m_source, &m_place);
            // Keeps the picture inside the clip that its caller had set, whatever the record asks
            // for.
            DSectRect(&clip, &m_clip, &clip);
            return opcode == kOpLimitClip ? WLimitClipRect(&clip, nullptr) : WSetClipRectQX(&clip, nullptr);
        }
        case kOpNewPen:
            return NewPen(data);
        case kOpNewFont: {
            const uint8_t* stashed = data.GetBytes(m_in.Size());
            // The first byte gives the length of the stashed font, which has to be at least 10 and
            // lie within the record.
            const bool whole = stashed && stashed[0] >= 10 && stashed[0] <= m_in.Size();
            m_tools.push_back({0, whole ? TNewFontFromStash(stashed) : -1});
            // A new font also becomes the last font, for texts that ask for it by that code.
            if (m_tools.back().font >= 0) m_font = m_tools.back().font;
            return;
        }
        case kOpNewText:
        case kOpNewImage:
            // An empty entry, with neither pen nor font, so that the numbers of later tools stay
            // right.
            return m_tools.push_back({});
        case kOpTextBox:
            return PlayText(data);
        case kOpTextRecord:
            return PlayTextRecord(data);
        case kOpPaintIconMask: {
            const uint8_t* mask = data.GetBytes(128);
            // The mask comes first in the record, so it has to be fetched before the rectangle.
            const Rect r = Mapped(m_in.ReadRect());
            if (mask) IPaintIconMask(mask, &r);
            return;
        }
        case kOpSetOrigin: {
            const Point origin = m_in.ReadPoint();
            // From an origin of 0 to one of 10 the source moves by 10; a following origin of 15
            // moves it by 5 more.
            DOffsetRect(&m_source, origin.h - m_origin.h, origin.v - m_origin.v);
            m_origin = origin;
            return;
        }
        case kOpSetResolution:
            return PlayResolution(data);
        case kOpRestoreResolution:
            if (!m_otherResolution) return;
            m_otherResolution = false;
            m_source = m_sourceBefore;
            // Goes back to the numbers of the port, which m_place has kept.
            m_destination = m_place;
            IRestoreDrawResolution(nullptr, nullptr);
            return;
        case kOpForceBW:
            return DSetForceBW(data.ReadInt32() != 0);
        default:
            return;
    }
}

}  // namespace

void IDrawPicture(int32_t picture, const Rect* source, const Rect* destination) {
    if (!destination) {
        DbgMsg(kDWarnInternal) << "You called IDrawPicture without a destRect";
        return;
    }
    const Image* found = ValidateImage(picture);
    if (!found || found->kind != kPictureImage || !found->picture.stream || gNested >= kMostNested) return;
    // Without a source the whole picture is drawn.
    const Rect frame = source ? *source : found->picture.record->bounds;
    // PlayUntil divides by the width of the frame, so an empty one must not get there.
    if (DEmptyRect(&frame)) return;
    const bool forceBW = DGetForceBW();
    gNested++;
    try {
        // The player is a temporary: its destructor has run by the end of this statement, also
        // after an exception, so resolution, pens and fonts are settled before the count goes
        // down.
        PicturePlayer(picture, *found, frame, *destination).Play();
    } catch (const std::bad_alloc&) {
        DbgMsg(kDWarn) << "IDrawPicture: out of memory";
    }
    gNested--;
    // The picture may have switched black and white on or off with kOpForceBW.
    if (DGetForceBW() != forceBW) DSetForceBW(forceBW);
}

// Only enlarges the bounds it is given, so the caller has to set them beforehand. A picture that
// isn't found leaves them as they are.
void IGetPictBounds(int32_t picture, Rect* bounds) {
    const Image* found = ValidateImage(picture);
    if (!found || found->kind != kPictureImage || !found->picture.stream) return;
    const auto addPoint = [=](Point p) {
        DPtAndRect(PackPoint(p), bounds);
        // Right and bottom edges lie just outside a rectangle, so a point on them needs one more:
        // with h = 10 and right = 10, right becomes 11. At 32767 there is no room left for that.
        if (p.h == bounds->right && p.h < INT16_MAX) bounds->right++;
        if (p.v == bounds->bottom && p.v < INT16_MAX) bounds->bottom++;
    };
    for (PictureReader in(found->picture.stream); in.Next();) {
        BinDataReader& data = in.Data();
        switch (in.Opcode()) {
            case kOpSetPixel:
            case kOpMove:
            case kOpMoveTo:
            case kOpLine:
            case kOpLineTo:
            case kOpMHLineTo:
                addPoint(in.ReadPoint());
                break;
            case kOpPolyLine:
            case kOpPaintPoly:
            case kOpPolyLine32:
            case kOpPaintPoly32: {
                const int32_t last = data.ReadInt32();
                // Relies on the opcodes of the 32-bit operations being numbered above the two
                // others in this case.
                const bool wide = in.Opcode() >= kOpPolyLine32;
                if (in.Opcode() == kOpPaintPoly || in.Opcode() == kOpPaintPoly32) data.ReadInt32();
                // The count comes from the stream, so the data left are checked before each point.
                for (int32_t i = 0; i <= last && in.DataLeft() >= (wide ? 8u : 4u); i++) {
                    Point p;
                    if (wide) {
                        const Point32 from = in.ReadPoint32();
                        Point32ToPoint(&from, &p);
                    } else {
                        p = in.ReadPoint();
                    }
                    addPoint(p);
                }
                break;
            }
            case kOpPolyPattern: {
                data.ReadBytes(nullptr, 5);
                const int32_t count = data.ReadInt32();
                for (int32_t i = 0; i < count && in.DataLeft() >= 4; i++) addPoint(in.ReadPoint());
                const Rect r = in.ReadRect();
                DUnionRect(&r, bounds);
                break;
            }
            case kOpTextBox:
            case kOpCopyBits:
            case kOpCopyMaskedBits:
            case kOpCopyAlphaBits:
                // The length of a text or the size of a bitmap lies in front of the rectangle.
                // Packed bitmaps begin the same way, so they needn't be unpacked to be measured.
                data.ReadInt32();
                [[fallthrough]];
            case kOpFrameRect:
            case kOpPaintRect:
            case kOpFrameOval:
            case kOpPaintOval:
            case kOpFrameArc:
            case kOpPaintArc:
            case kOpGrayOutRect:
            case kOpFrameRoundRect:
            case kOpPaintRoundRect:
            case kOpFadeRect:
            case kOpFadeImage:
            case kOpRenderScene: {
                const Rect r = in.ReadRect();
                DUnionRect(&r, bounds);
                break;
            }
            case kOpTextRecord: {
                TextRecord* text = reinterpret_cast<TextRecord*>(data.ReadUInt64());
                Rect r = {};
                // The pointer is followed only if the stream's references hold; otherwise an empty
                // rectangle is added.
                if (text && found->picture.record->hasReferences) TGetTextBounds(text, &r, nullptr);
                DUnionRect(&r, bounds);
                break;
            }
            case kOpDrawImage:
            case kOpDrawMasked: {
                // Skips the image number and the source, 4 + 8 bytes, to get to the rectangle
                // where it is drawn.
                data.ReadBytes(nullptr, 12);
                const Rect r = in.ReadRect();
                DUnionRect(&r, bounds);
                break;
            }
            case kOpPaintIconMask: {
                data.ReadBytes(nullptr, 128);
                const Rect r = in.ReadRect();
                DUnionRect(&r, bounds);
                break;
            }
            default:
                break;
        }
    }
}
