// The panel lies on a plane that is cut into pages, row by row; pages without anything are not printed.
//
//      ____________________
//     | header             |   the same height on each page
//     |--------------------|
//     | tile of the plane  |
//     |____________________|
#include "panel/VIPrinting.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "QXManager/Above.h"
#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/PostScript.h"
#include "QXManager/PrintSettings.h"
#include "QXManager/TextRecord.h"
#include "archives/ArchiveReading.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panel/UpdateQueue.h"
#include "panel/VIDescription.h"
#include "panel/VIPanelImage.h"
#include "qxrt/Errors.h"
#include "qxrt/Time.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kPrintTexts = 302;
enum PrintText : int32_t { kNothingToPrint = 10, kPageNumber = 11, kPrintFailed = 14, kModified = 15, kPrinted = 16 };
constexpr uint32_t kUsualOptions = 0x4E0009, kPanelOptions = 0x4E0000;
constexpr int32_t kFrame = 5, kIcon = 32;

// The text comes from the string table and serves as the format; it may use up to two strings. The
// buffer limits the result to 300 bytes.
std::string Text(PrintText text, const char* first, const char* second = "") {
    char buffer[300];
    SPrintfN(buffer, sizeof buffer, GetAppIndString(kPrintTexts, text).c_str(), first, second);
    return buffer;
}

// --- Records

PrintRecordHandle MakeDefaultVIPrintRecord() {
    const PrintRecordHandle record = PDefault();
    if (PError()) DbgMsg(kDPrintf) << "PDefault failed!";
    if (record) (*record)->options = kUsualOptions;
    return record;
}

// The VI's print record, adjusted to the present printer. Null when there is no memory.
PrintRecordHandle PrintBindVI(VirtualInstrument& vi) {
    PrintRecordHandle record = GetPrintRecord(vi);
    if (record) {
        // A stored record may come from another printer or machine, so it is checked against the
        // present one; a new one from PDefault needs no check. Callers have a PrintJob open before
        // they come here.
        PValidate(record);
    } else {
        record = MakeDefaultVIPrintRecord();
        if (!record) return nullptr;
        SetPrintRecord(vi, record);
    }
    (*record)->options &= ~uint32_t{0x400};
    // Scaling is done with PostScript sections in DrawTile, so without PostScript printing the
    // option must go, or LayOut would reserve a scaled place for a panel drawn at full size.
    if (!PrintConfig().postScriptPrinting.Value()) (*record)->options &= ~(kScalesToFit | kPrintOption40000);
    return record;
}

// A print job. A program may print while the user still looks at the dialog of another job, so this restores that job's
// error afterwards.
class PrintJob {
public:
    // The error is taken before POpen can change it.
    explicit PrintJob(WindHandle window) : m_error(PError()) {
        s_open++;
        POpen(window);
    }
    ~PrintJob() {
        PClose();
        // Only a job inside another puts the old error back. If the dialog's job had error 0 and a
        // program's job inside it fails, the dialog's job sees 0 again. The outermost job restores
        // nothing.
        if (--s_open) PSetError(m_error);
    }
    PrintJob(const PrintJob&) = delete;
    PrintJob& operator=(const PrintJob&) = delete;

private:
    static inline int32_t s_open;
    const MgErr m_error;
};

// Changes a field of the VI's print record for one job only: a user who chooses some pages in the dialog wants all of
// them when the next run prints.
template <uint32_t PrintRecord::*kField>
class FieldOfJob {
public:
    // The VI must have a print record by now, so PrintBindVI comes first. The AskedVI must be
    // declared before this object, since the destructor still asks it.
    FieldOfJob(VirtualInstrument& vi, const AskedVI& asked)
        : m_vi(vi), m_asked(asked), m_kept((*GetPrintRecord(vi))->*kField) {}
    // The other constructor runs first and keeps the old value before it is overwritten here.
    FieldOfJob(VirtualInstrument& vi, const AskedVI& asked, uint32_t value) : FieldOfJob(vi, asked) {
        (*GetPrintRecord(vi))->*kField = value;
    }
    ~FieldOfJob() {
        // The record is looked up again, since the VI or its record may have gone or been replaced
        // during the job. The value then goes into whatever record the VI has now.
        const PrintRecordHandle record = m_asked ? GetPrintRecord(m_vi) : nullptr;
        if (record) (*record)->*kField = m_kept;
    }
    FieldOfJob(const FieldOfJob&) = delete;
    FieldOfJob& operator=(const FieldOfJob&) = delete;

private:
    VirtualInstrument& m_vi;
    const AskedVI& m_asked;
    const uint32_t m_kept;
};
using OptionsOfJob = FieldOfJob<&PrintRecord::options>;
using PagesOfJob = FieldOfJob<&PrintRecord::allPages>;

// --- Headers

uint32_t ModificationTime(const VirtualInstrument& vi) {
    uint32_t date = 0;
    ArchivedFileInfo info = {};
    const Path path = vi.Identity().GetPath();
    // A VI that was never saved counts as modified now. Otherwise the file's date is taken, then
    // the date recorded in the archive that holds the file, and the present time if both fail.
    if (!FIsAPath(path)) return TimeInSecs();
    if (!FGetFileModDate(path, nullptr, &date, nullptr)) return date;
    return GetArchivedPathInfo(path, &info, nullptr) ? TimeInSecs() : info.modDate;
}

// Text lines stand at the left, the page number and the icon at the right. The constructor
// measures everything once, because LayOut needs the height before the first page; Draw then
// repeats the same lines on each page and changes only the number.
class PageHeader {
public:
    PageHeader(VirtualInstrument& vi, const Rect& page, uint32_t items) : m_vi(vi), m_page(page), m_items(items) {
        const uint32_t modified = ModificationTime(vi), now = TimeInSecs();
        const int32_t font = gStandardFonts.application;
        Point32 number = {};
        // Room is kept for a number of three digits, the icon's 32 units and a gap of 5, hence 37.
        // A page 600 wide with a number text of 60 leaves 503 for the lines, whether or not number
        // and icon are wanted.
        const std::string widest = PageText(999);
        TMeasureText(Bytes(widest), int32_t(widest.size()), font, &number);
        const int32_t width = RectWidth(&page) - number.h - 37;
        if (items & kHeaderName) {
            ConstPStr title = vi.GetTitle();
            AddLine(title ? PStrToStdString(title) : vi.Identity().GetDisplayString(), width);
        }
        const PathRef path(vi.Identity().GetPath());
        if (items & kHeaderPath && path.IsAPath() && path.Depth()) AddLine(path.ToString(), width);
        if (items & kHeaderModified) AddLine(DateText(kModified, modified), width);
        if (items & kHeaderPrinted) AddLine(DateText(kPrinted, now), width);
        if (items & kHeaderPage) m_height = std::max(m_height, number.v);
        if (items & kHeaderIcon) m_height = std::max(m_height, kIcon);
        // Without any item the height stays 0 and the gap below is left out, so the panel gets the
        // full page.
        if (m_height) m_height += 5;
    }
    int32_t Height() const { return m_height; }
    void Draw(int32_t page) const {
        const auto draw = [](const std::string& text, const Rect& r, uint32_t flags) {  // a ground would cover others
            DDrawTextInRect(&r, flags, Bytes(text), int32_t(text.size()), gStandardFonts.application,
                            uint64_t{kNoColor} << 32);
        };
        const int32_t right = m_page.right - (m_items & kHeaderIcon ? kIcon : 0);
        if (m_items & kHeaderPage) {
            const Rect r = {m_page.top, int16_t(right - 205), int16_t(m_page.top + m_height), int16_t(right - 5)};
            draw(PageText(page), r, kAlignRight);
        }
        int32_t top = m_page.top;
        for (const Line& line : m_lines) {
            const Rect r = {int16_t(top), m_page.left, int16_t(top + line.height), int16_t(m_page.left + line.width)};
            // The same wrapping as in AddLine, so that the text fills just the lines that were
            // counted there.
            draw(line.text, r, kWrapAnywhere);
            top += line.height;
        }
        if (m_items & kHeaderIcon) {
            const Rect r = {m_page.top, int16_t(right), int16_t(m_page.top + kIcon), m_page.right};
            IDraw(GetVIIcon(m_vi), nullptr, &r, kBlackOnWhite, kBlackOnWhite);
        }
    }

private:
    struct Line {
        std::string text;
        int32_t width, height;
    };
    static const uint8_t* Bytes(const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); }
    static std::string DateText(PrintText text, uint32_t seconds) {
        const std::string date = DateCString(seconds, 0);  // copied, since the next call reuses the buffer
        return Text(text, date.c_str(), TimeCString(seconds, 0));
    }
    static std::string PageText(int32_t page) {
        char buffer[100];
        SPrintfN(buffer, sizeof buffer, GetAppIndString(kPrintTexts, kPageNumber).c_str(), page);
        return buffer;
    }
    // Measures the text as one line for the line height, and wraps it in a temporary text record
    // to count the lines: three lines of 12 units take 36. If the record can't be made, one line
    // is assumed. A width below 50 is raised to 50, so that a narrow page still leaves some room
    // for text.
    void AddLine(const std::string& text, int32_t width) {
        const int32_t font = gStandardFonts.application;
        const Rect r = {0, 0, 1000, int16_t(std::max(width, 50))};
        Point32 size = {};
        TMeasureText(Bytes(text), int32_t(text.size()), font, &size);
        int32_t lines = 1;
        if (TextRecord* const record = TNew(&r, kWrapAnywhere, Bytes(text), int32_t(text.size()), font, 0, 0xFFFFFF)) {
            lines = std::max(TGetLineCount(record), 1);
            TDispose(record);
        }
        m_lines.push_back({text, r.right, lines * size.v});
        m_textHeight += lines * size.v;
        m_height = std::max(m_height, m_textHeight);
    }

    VirtualInstrument& m_vi;
    const Rect m_page;
    const uint32_t m_items;
    std::vector<Line> m_lines;
    int32_t m_textHeight = 0, m_height = 0;
};

// --- Layout

struct Layout {
    Rect area = {};      // the area of a page, below its header
    bool isWhole = true;  // false: only the part of the panel that its window shows is printed
    Rect panel = {};     // this part, in the panel's coordinates
    Rect32 placed = {};  // the panel's place on the plane
    Rect32 rule = {};    // the line above the panel; empty for none
    double scale = 1;
    std::vector<Rect32> pages;
};

// Parts go from top to bottom. The plane has page borders at each multiple of the page height, and
// a part is moved to the next page if that saves it a cut.
class Cursor {  // tells where on the plane the next part goes
public:
    Cursor(int32_t pageWidth, int32_t pageHeight) : m_width(pageWidth), m_height(pageHeight) {}
    // Whole-number division drops the rest: with pages 700 high, 1500 gives 1400.
    int32_t PageTop(int32_t v) const { return v / m_height * m_height; }
    void NextPage() { m_v = PageTop(m_v) + m_height; }
    Rect32 Place(int32_t width, int32_t height, int32_t gapBehind) {
        const int32_t candidate = m_v + m_gap, left = PageTop(m_v) + m_height - candidate;
        // What counts is the part's remainder after whole pages. On pages 700 high with 32 used,
        // 668 are left: a part of 500 stays, one of 668 goes to the next page, and one of 800
        // stays, since its remainder is 100. At the top of a page a part stays, because a
        // remainder is less than a page.
        if (left > height % m_height) {
            m_v = candidate;
        } else {
            NextPage();
        }
        // The gap counts only if the next part stays on this page; after a page break it is
        // dropped.
        m_gap = gapBehind;
        const Rect32 placed = {m_v, 0, m_v + height, width};
        m_v += height;
        return placed;
    }
    double ScaleToFit(int32_t width, int32_t height, int32_t ruleHeight) const {
        if (width <= m_width && height <= m_height) return 1;
        // These divisions are meant to drop the rest: a panel less than four pages high is
        // squeezed into one row of pages, one of four to eight into two, and likewise across.
        // Without a rule the scale thus stays above about a quarter.
        const double rows = height / (4 * m_height) + 1, columns = width / (4 * m_width) + 1;
        // The smaller factor makes both directions fit, and 0.99 leaves a little room for
        // rounding. A panel of 1000 by 1400 on pages of 500 by 700 without a rule gets 0.99 * 0.5
        // = 0.495, thus 495 by 693.
        return 0.99 * std::min((rows * m_height - ruleHeight) / height, columns * m_width / width);
    }

private:
    const int32_t m_width, m_height;
    int32_t m_v = 0, m_gap = 0;
};

bool Intersect(const Rect32& a, const Rect32& b) {
    Rect32 both;
    return DSectRect32(&a, &b, &both);
}

MgErr LayOut(const PrintRecord& record, int32_t headerHeight, bool isDataPrint, Layout* out) {
    constexpr int32_t kMostPages = 32767, kRuleHeight = 32;
    out->area = record.printable;
    const int32_t width = RectWidth(&out->area), height = RectHeight(&out->area) - headerHeight;
    // Margins or a high header can use up the page. The divisions by width and height below need
    // at least 1.
    if (width < 1 || height < 1) return kErrCannotPrint;
    out->area.top = int16_t(out->area.top + headerHeight);

    Cursor cursor(width, height);
    const uint32_t options = record.options;
    // The empty page that this leaves on the plane isn't printed, as no part touches its tile.
    if (options & kOnNewPage) cursor.NextPage();
    const bool hasRule = options & kRuleAbovePanel && !isDataPrint;
    if (hasRule) out->rule = cursor.Place(width, kRuleHeight, 0);
    const int32_t panelWidth = RectWidth(&out->panel), panelHeight = RectHeight(&out->panel);
    if (options & kScalesToFit) out->scale = cursor.ScaleToFit(panelWidth, panelHeight, hasRule ? kRuleHeight : 0);
    // At least one unit each way, so that even a tiny panel touches a tile and the list of pages
    // isn't empty.
    Rect32& placed = out->placed = cursor.Place(std::max(int32_t(panelWidth * out->scale), 1),
                                                std::max(int32_t(panelHeight * out->scale), 1), kFrame);
    // The rule must not stay alone on the page before. With pages 700 high the rule first takes 0
    // to 32, and a panel of 668 goes to 700. The rule then moves to 700 and the panel to 732,
    // ending at 1400.
    if (hasRule && cursor.PageTop(out->rule.top) != cursor.PageTop(placed.top)) {
        out->rule = {placed.top, 0, placed.top + kRuleHeight, width};
        placed.top += kRuleHeight;
        placed.bottom += kRuleHeight;
    }
    const int32_t rest = placed.right % width;
    // Moves the panel 20 units in from the left if its last column of pages has room for that. On
    // pages 500 wide a panel of 300 moves, but one of 490 stays, since it would reach into a
    // further column; so does one that ends exactly at a page border.
    if (rest && rest < width - 20) {
        placed.left += 20;
        placed.right += 20;
    }

    // Subtracting 1 before the division rounds up without counting a page too many: with a width
    // of 500, a right edge of 500 gives one column, and 501 gives two. The product is taken in 64
    // bits, so that a huge panel can't slip under the limit by overflow.
    const int64_t across = (placed.right - 1) / width + 1, down = (placed.bottom - 1) / height + 1;
    if (across * down > kMostPages) return kErrCannotPrint;
    for (int32_t row = 0; row < down; row++) {
        for (int32_t column = 0; column < across; column++) {
            const Rect32 tile = {row * height, column * width, (row + 1) * height, (column + 1) * width};
            // Tiles are listed row by row, and this order gives the page numbers. Empty tiles get
            // no number.
            if (Intersect(tile, placed) || Intersect(tile, out->rule)) out->pages.push_back(tile);
        }
    }
    return kErrNone;
}

// --- Pages

void DrawTile(const Layout& layout, const Rect32& tile, BasicObject* panel, bool isFramed) {
    const Rect& area = layout.area;
    // The clip is in page coordinates, so the origin must be 0 here; the end of this function puts
    // it back for the next page.
    WSetClipRect(&area, nullptr);
    if (Intersect(tile, layout.rule)) {
        const int32_t v = area.top + layout.rule.top - tile.top;
        DSelectNormPen(0, 0);
        DMoveTo(area.left, v);
        DLineTo(area.right - 1, v);
    }
    if (!Intersect(tile, layout.placed)) return;

    // Moves the origin, so that the panel can be drawn in its own coordinates.
    const int32_t dh = area.left + layout.placed.left - tile.left, dv = area.top + layout.placed.top - tile.top;
    // dh and dv tell where the panel's corner falls on this page, perhaps outside it. With the
    // area at 30, the panel placed at 20 and the tile at 500, dh is -450. For a panel that starts
    // at 10 the origin becomes 460, so that its point 490 lands at 30, the edge of the area.
    const auto setOrigin = [](int32_t h, int32_t v) { DSetOrigin(PackPoint({int16_t(v), int16_t(h)})); };
    const bool isScaled = layout.scale != 1;
    if (isScaled) {
        const auto scale = static_cast<float>(layout.scale);
        // The origin goes to the panel's corner first, since the scaling is done about the point
        // 0, 0. The origin for the panel's own coordinates follows inside the scaled section.
        setOrigin(-dh, -dv);
        PSBeginSectionScale(&scale, 0, 0);
    }
    setOrigin(layout.panel.left - dh, layout.panel.top - dv);
    // Turns an edge of the page's area into panel coordinates, the reverse of placing and scaling.
    // With scale 0.5, offset 50 and start 10, the edge 530 becomes (530 - 50) / 0.5 + 10 = 970.
    // Top and left round down, bottom and right round up, so that no strip is lost between two
    // pages. The limits keep the result within 16 bits.
    const auto toPanel = [&](int32_t edge, int32_t offset, int32_t start, bool up) {
        const double place = (edge - offset) / layout.scale + start;
        return int16_t(std::clamp(up ? std::ceil(place) : std::floor(place), -32000.0, 32000.0));
    };
    Rect clip = {toPanel(area.top, dv, layout.panel.top, false), toPanel(area.left, dh, layout.panel.left, false),
                 toPanel(area.bottom, dv, layout.panel.top, true), toPanel(area.right, dh, layout.panel.left, true)};
    DSectRect(&clip, &layout.panel, &clip);
    WSetClipRect(&clip, nullptr);
    Rect inside = layout.panel;
    // PrintPanel has enlarged the area by the frame's width, which is taken off again here, so
    // that the panel itself is drawn inside the frame.
    if (isFramed) DInsetRect(&inside, kFrame, kFrame);
    {
        const PanelStateScope focus(gPanelState.noFocusFrames, true);
        const PictureForPage picture(clip);
        DrawPanelInto(inside, panel, layout.isWhole);
    }
    WSetClipRect(&clip, nullptr);
    if (isFramed) {
        DSelectNormPen(0, 0);
        DFrameRect(&layout.panel);
    }
    if (isScaled) PSEndSectionScale();
    // Origin and clip go back to those of the page, after the scaled section has ended. The next
    // page's header is drawn before DrawTile sets any clip.
    setOrigin(0, 0);
    WSetClipRect(nullptr, nullptr);
}

void PrintVIPages(PrintRecordHandle record, const Layout& layout, const PageHeader* header, BasicObject* panel) {
    WSetupSave save;
    const ObjWatcher lives(panel);
    // The document is closed even if it couldn't be opened.
    if (!POpenDoc(record, &save)) return PCloseDoc(record, &save);
    const auto count = int32_t(layout.pages.size());
    int32_t first = 1, last = count;
    if (!(*record)->allPages) {
        // Brings the chosen pages into the range that exists, and writes them back to the record.
        // Of five pages, 3 to 99 becomes 3 to 5, and 8 to 9 becomes page 5 alone. If the first
        // page lies behind the last, nothing is printed. LayOut lists at least one page, which the
        // clamping needs.
        first = (*record)->firstPage = std::clamp((*record)->firstPage, 1, count);
        last = (*record)->lastPage = std::clamp((*record)->lastPage, 1, count);
    }
    // Drawing may dispose of the panel, and the printer may fail, so both are asked before each
    // page.
    for (int32_t page = first; page <= last && !PError() && lives; page++) {
        POpenPage(record);
        if (header) header->Draw(page);
        DrawTile(layout, layout.pages[size_t(page) - 1], panel, (*record)->options & kFramesPanel);
        PClosePage(record);
    }
    PCloseDoc(record, &save);
}

// Prints the panel with the present options of the record. 35 when the page has no room.
MgErr PrintPanel(VirtualInstrument& vi, PrintRecordHandle record, bool visibleAreaOnly, bool isDataPrint) {
    if (MgErr err = LoadPanelHeap(vi)) return err;
    ObjectHeap* const heap = vi.GetFPHeap();
    const OHExtension* const extension = HeapExtension(heap);
    const ObjWatcher lives(extension->root);
    // The values come first, since what follows measures and draws the panel. The panel may go
    // away meanwhile, so its root is read again only after the check.
    ShowNewestValues(vi);
    if (!lives) return kErrGeneric;
    BasicObject* const panel = extension->root;
    const uint32_t options = (*record)->options;
    if (!(options & kPrintsPanel)) return kErrNone;

    const bool hasHeader = options & kPageHeaders;
    // Built even without headers, then with no items and height 0, so that the layout needs no
    // second way.
    const PageHeader header(vi, (*record)->printable, hasHeader ? (*record)->headerItems : 0);
    Layout layout;
    layout.isWhole = !visibleAreaOnly;
    layout.panel = GetPanelArea(heap, layout.isWhole);
    // The frame lies outside the panel, so the area grows by its width on each side before it is
    // laid out.
    if (options & kFramesPanel) DInsetRect(&layout.panel, -kFrame, -kFrame);
    if (MgErr err = LayOut(**record, header.Height(), isDataPrint, &layout)) return err;
    PrintVIPages(record, layout, hasHeader ? &header : nullptr, panel);
    return kErrNone;
}

void ReportPrintError(MgErr err) {
    if (err) ErrDialogStd(err, GetAppIndString(kPrintTexts, kPrintFailed));
}

}  // namespace

static bool HasOpenPanel(VirtualInstrument& vi) {
    return vi.GetFPHeap() && HeapGetWindow(vi.GetFPHeap());
}
// Remembers whether the VI was in the list of valid VIs and had an open panel, and keeps it from
// being purged until the destructor runs.
AskedVI::AskedVI(VirtualInstrument& vi) : m_vi(&vi), m_isListed(IsValidVI(&vi)), m_isOpen(HasOpenPanel(vi)) {
    SetPurgeability(vi, false);
}
AskedVI::~AskedVI() {
    // A VI that has gone meanwhile must not be touched.
    if (!*this) return;
    SetPurgeability(*m_vi, true);
    if (m_isOpen && !HasOpenPanel(*m_vi)) PostCloseVI(*m_vi);  // the VI would have been closed with its panel
}
AskedVI::operator bool() const {
    // A VI that wasn't listed at the start can't be looked up later either, so it counts as
    // present.
    return !m_isListed || IsValidVI(m_vi);
}

PrintRecordHandle GetPrintRecord(VirtualInstrument& vi) {
    return reinterpret_cast<PrintRecordHandle>(vi.Settings().printRecord.Get());
}
void SetPrintRecord(VirtualInstrument& vi, PrintRecordHandle record) {
    vi.Settings().printRecord.Reset(reinterpret_cast<UHandle>(record));
}

// Reads a PrintRecord. These words are big-endian, the others in the machine's order. Old records are shorter.
PrintRecordHandle LoadPrintInfo(RFReader& file, int32_t id, uint32_t version) {
    constexpr size_t kLeastSize = 48, kOldSize = 128;
    constexpr uint32_t kFieldsBehind132Clear = 0x5008004;
    const uint8_t* stored = nullptr;
    uint32_t size = 0;
    // Without a usable record the result is null, and PrintBindVI makes a default one when it is
    // needed.
    if (file.GetPtr(FourCC("PRT "), id, &stored, &size) || size < kLeastSize) return nullptr;
    const auto record = reinterpret_cast<PrintRecordHandle>(DSNewHClr(sizeof(PrintRecord)));
    if (!record) {
        DbgMsg(kDPrintf) << "LoadPrintInfo: Failed expanding print record.";
        return nullptr;
    }
    uint8_t* const bytes = reinterpret_cast<uint8_t*>(*record);
    // What a short record lacks stays zero, since the handle was cleared; bytes behind the present
    // structure are dropped.
    std::memcpy(bytes, stored, std::min<size_t>(size, sizeof(PrintRecord)));
    const auto swap = [bytes](std::initializer_list<size_t> offsets) {
        for (const size_t offset : offsets) {
            uint32_t word;
            std::memcpy(&word, bytes + offset, sizeof word);
            word = __builtin_bswap32(word);
            std::memcpy(bytes + offset, &word, sizeof word);
        }
    };
    swap({36, 40, 44, 48, 52, 56, 60, 64, 68, 72, 116, 120});
    // A record of another version keeps just its first 128 bytes. One of this version that an
    // older program saved loses the fields from pageSize on. Both then count as the present
    // version.
    if ((*record)->version != kPrintRecordVersion) {
        std::memset(bytes + kOldSize, 0, sizeof(PrintRecord) - kOldSize);
    } else if (version < kFieldsBehind132Clear) {
        std::memset(bytes + offsetof(PrintRecord, pageSize), 0, sizeof(PrintRecord) - offsetof(PrintRecord, pageSize));
    }
    (*record)->version = kPrintRecordVersion;
    return record;
}

MgErr VIDataPrint(VirtualInstrument* vi, WindHandle window, bool visibleAreaOnly, PrintRecordHandle job,
                  bool showDialog) {
    if (!vi) {
        DbgMsg(kDWarn) << "Called VIDataPrint with no vi";
        PSetError(kErrBadArg);
        return kErrBadArg;
    }
    if (!WStartUserInterface()) return kErrNotSupported;
    // With a job record that names a printer, and no dialog, this just opens that printer.
    if (job && !showDialog && (*job)->printer) return PRecordPrinterOpen(job);
    if (const MgErr err = LoadPanelHeap(*vi)) return err;  // the VI's print record comes with it
    const PrintJob printing(window);
    const PrintRecordHandle record = PrintBindVI(*vi);
    if (!record) return kErrNoMemory;
    const AskedVI asked(*vi);
    // The order of these objects matters: they end in reverse, so the fields are restored while
    // the AskedVI can still tell whether the VI exists. The pages are kept before the dialog,
    // which may change them.
    const PagesOfJob pages(*vi, asked);
    // The VI may disappear while the dialog is open; that counts as cancelled, and the VI isn't
    // used any more.
    if (showDialog && (!PJobDialog(record) || !asked)) {
        PSetError(kErrCancelled);
        return kErrCancelled;
    }
    // The options are read after the dialog. Only those in kPanelOptions remain, and kPrintsPanel
    // is added, as PrintPanel would otherwise return without printing.
    const OptionsOfJob options(*vi, asked, ((*record)->options & kPanelOptions) | kPrintsPanel);
    const MgErr err = PrintPanel(*vi, record, visibleAreaOnly, true);
    return err ? err : PError();
}

int32_t PrintWindow(VirtualInstrument* vi, ObjectHeap* heap, uint32_t destination) {
    if (!vi || !heap) {
        DbgMsg(kDWarn) << (vi ? "Called PrintWindow with no heap" : "Called PrintWindow with no vi");
        return 0;
    }
    const PrintJob printing(HeapGetWindow(heap));
    const AskedVI asked(*vi);
    const PrintRecordHandle record = PrintBindVI(*vi);
    if (record) {
        const PagesOfJob pages(*vi, asked);
        // Taken before the options are reduced below, since kVisibleAreaOnly is still looked up in
        // it.
        const uint32_t wanted = (*record)->options;
        const bool isPanel = heap == vi->GetFPHeap();
        const OptionsOfJob options(*vi, asked, isPanel ? (wanted & kPanelOptions) | kPrintsPanel : wanted);
        if (!((*record)->options & kPrintMask)) {
            OneButtonAlertStd(GetAppIndString(kPrintTexts, kNothingToPrint), "", "");
        } else if (!PError() && PJobDialog(record)) {
            // Redraws the windows before a perhaps long print; afterwards the VI is checked again.
            WUpdate(kEveryWindow);
            if (!asked) return 0;
            if (destination) {
                DbgMsg(kDWarn) << "PrintInstrument - printDestOption unsupported.";
            } else if (const MgErr err = PrintPanel(*vi, record, wanted & kVisibleAreaOnly, false)) {
                // A page without room gets its own message about margins, and isn't stored as the
                // print error, so that ReportPrintError doesn't add a second one.
                if (err == kErrCannotPrint) {
                    BadMarginAlert();
                } else {
                    PSetError(err);
                }
            }
        }
    }
    ReportPrintError(PError());
    return 0;
}

void PrintForUser(VirtualInstrument& vi) {
    const ObjectHeap* const heap = vi.GetFPHeap();
    // Asked before printing, while the VI surely exists.
    const bool isOperatedHere = !IsControlledElsewhere(&vi);
    const MgErr err =
        VIDataPrint(&vi, heap ? HeapGetWindow(HeapGetTop(vi.GetFPHeap())) : nullptr, false, nullptr, false);
    if (isOperatedHere)
        ReportPrintError(err);
    else if (err)  // nobody here might close a message, and the program would wait for that
        DbgMsg(kDWarn) << "A panel can't be printed: " << err;
}

static MgErr PrintIntoFile(VirtualInstrument* vi, bool entirePanel, File file) {
    // The print code finds the file through this global, so it is set just for this one print and
    // cleared after errors, too. The panel must be loaded already.
    gPSUserFile = file;
    const MgErr err = VIDataPrint(vi, HeapGetWindow(vi->GetFPHeap()), !entirePanel, nullptr, false);
    gPSUserFile = nullptr;
    return err;
}
// Adds to a file. After an error the file is as it was.
static MgErr AppendToFile(VirtualInstrument* vi, bool entirePanel, Path path) {
    File file = nullptr;
    uint64_t size = 0;
    if (const MgErr err = FMOpen(&file, path, kOpenReadWrite, kDenyWriteOnly)) return err;
    MgErr err = FGetEOF64(file, &size);
    if (!err) err = FMSeek64(file, 0, kFromEnd);
    if (!err) {
        err = PrintIntoFile(vi, entirePanel, file);
        // Cuts off what the failed print has added. An error of printing is reported before one of
        // closing.
        if (err) FSetEOF64(file, static_cast<int64_t>(size));
    }
    const MgErr closed = FMClose(file);
    return err ? err : closed;
}

MgErr PrintPanelToPostScriptFile(VirtualInstrument* vi, bool entirePanel, Path path, bool append) {
    if (!vi) return kErrBadArg;
    if (!WStartUserInterface()) return kErrNotSupported;
    if (MgErr err = LoadPanelHeap(*vi)) return err;
    // Without a file path the panel goes to the printer.
    if (!FIsAPath(path)) return VIDataPrint(vi, HeapGetWindow(vi->GetFPHeap()), !entirePanel, nullptr, false);
    // Only a file that exists already can be added to; otherwise a new one is written as if append
    // were false.
    if (append && FExists(path) == 1) return AppendToFile(vi, entirePanel, path);
    FileOutputBuf file(path);
    return file.Status() ? file.Status() : file.Close(PrintIntoFile(vi, entirePanel, file.GetFile()));
}

// --- Settings for programs and users

MgErr GetPrintWord(VirtualInstrument& vi, uint32_t PrintRecord::*word, uint32_t* value) {
    if (const PrintRecordHandle record = GetPrintRecord(vi)) {
        *value = (*record)->*word;
        return kErrNone;
    }
    // Reading doesn't give the VI a record: a default one is made for the moment. It is declared
    // after the job and so disposed of before the job closes.
    const PrintJob job(nullptr);
    const AutoDSHandle<> record(reinterpret_cast<UHandle>(MakeDefaultVIPrintRecord()));
    if (!record.Get()) return kErrNoMemory;
    *value = (*reinterpret_cast<PrintRecordHandle>(record.Get()))->*word;
    return kErrNone;
}
// Changes just the bits in mask: a word of 0x0C with mask 0x06 and value 0x03 becomes 0x08 | 0x02
// = 0x0A. A VI without a record gets one first.
MgErr SetPrintWord(VirtualInstrument& vi, uint32_t PrintRecord::*word, uint32_t mask, uint32_t value) {
    const PrintJob job(nullptr);
    const PrintRecordHandle record = PrintBindVI(vi);
    if (!record) return kErrNoMemory;
    (*record)->*word = ((*record)->*word & ~mask) | (value & mask);
    return kErrNone;
}

// True if the caller must give up. The getters clear their result before they ask, so that a
// missing VI yields zeros.
static bool Complains(const void* given, const char* message, const VirtualInstrument* vi, const char* verb) {
    if (!given) {
        DbgMsg(kDWarn) << message;
    } else if (!vi) {
        DbgMsg(kDWarn) << "No VI for " << verb << " system margins";
    }
    return !given || !vi;
}

void GetPrintMargin(VirtualInstrument* vi, PrintMargin* out) {
    if (out) *out = {};
    if (Complains(out, "GetPrintMargin: null prMar", vi, "getting")) return;
    PrintMarginSettings settings;
    GetPrintMarginSettings(vi, &settings, false);
    static_cast<PrintMargins&>(*out) = settings.margins;
    out->isCentimetres = settings.isCentimetres;
}
MgErr SetPrintMargin(VirtualInstrument* vi, const PrintMargin* margins) {
    if (Complains(margins, "SetPrintMargin: null prMar", vi, "setting")) return kErrBadArg;
    const PrintJob job(nullptr);
    // Makes sure that there is a record, because SetPrintMarginSettings does nothing without one.
    const PrintRecordHandle record = PrintBindVI(*vi);
    if (!record) return kErrNoMemory;
    const PrintMarginSettings settings = {1, uint8_t(!margins->isCentimetres), margins->isCentimetres, *margins, {}};
    SetPrintMarginSettings(vi, &settings);
    return kErrNone;
}

void GetPrintMarginSettings(VirtualInstrument* vi, PrintMarginSettings* out, bool withSystem) {
    if (out) *out = {};
    if (Complains(out, "GetPrintMarginSettings: NULL prMar", vi, "getting")) return;
    const PrintRecordHandle record = GetPrintRecord(*vi);
    const PrintMgrCfgData& configured = PrintConfig();
    const uint32_t mode = record ? (*record)->marginMode & kMarginModeMask : uint32_t{kConfiguredMargins};
    // This relies on kConfiguredMargins being 0: without a record the mode is that, and the branch
    // that reads the record is skipped.
    if (mode) {
        out->isCustom = 1;
        out->isCentimetres = mode != kOwnMarginsInches;
        out->margins = (*record)->requested;
    } else if (configured.useMargins.Value()) {
        out->isCentimetres = !configured.marginUnitInch.Value();
        out->margins = {configured.marginT.Value(), configured.marginL.Value(), configured.marginB.Value(),
                        configured.marginR.Value()};
    }
    out->isInches = !out->isCentimetres;
    if (withSystem) GetSystemMargins(vi, &out->system);
}
void SetPrintMarginSettings(VirtualInstrument* vi, const PrintMarginSettings* settings) {
    if (Complains(settings, "SetPrintMarginSettings: null prMar", vi, "setting")) return;
    const PrintRecordHandle record = GetPrintRecord(*vi);
    if (!record) return;
    const uint32_t mode = !settings->isCustom  ? kConfiguredMargins
                          : settings->isInches ? kOwnMarginsInches
                                               : kOwnMarginsCentimetres;
    (*record)->marginMode = ((*record)->marginMode & ~uint32_t{kMarginModeMask}) | mode;
    // Going back to the configured margins leaves the VI's own values in the record.
    if (settings->isCustom) (*record)->requested = settings->margins;
}
void GetSystemMargins(VirtualInstrument* vi, PrintMargins* out) {
    if (out) *out = {};
    if (Complains(out, "GetSystemMargins: NULL sysM", vi, "getting")) return;
    const PrintJob job(nullptr);
    const PrintRecordHandle record = PrintBindVI(*vi);
    // The least margins depend on the printer, so the record is bound to the present one first.
    // After an error the result stays zero.
    if (record && !PError()) *out = (*record)->least;
}

uint32_t GetPrinterKind() {
    const PrintMgrCfgData& settings = PrintConfig();
    // PostScript goes before bitmaps if both are set.
    return settings.postScriptPrinting.Value() ? 1 : settings.printUsingBitmap.Value() ? 2 : 0;
}
MgErr SetPrinterKind(uint32_t kind) {
    const uint32_t postScript = kind == 1, bitmap = kind == 2;
    PrintMgrSettings& settings = GetPrintMgrSettings();
    // Both settings are written each time, so that choosing one kind turns the other off.
    SetPostScriptPrinting(settings, &postScript);
    SetPrintUsingBitmap(settings, &bitmap);
    return kind > 1 ? kErrNotServed : MgErr{kErrNone};
}
