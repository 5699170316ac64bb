// Begins and ends documents and pages, and keeps the settings for all that is drawn on them.
#include <algorithm>
#include <cmath>

#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScriptPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "windows/Windows.h"

// Frames the PostScript text of a document and carries it to the page's file. PSFlushFileToPrinter
// begins a page by attaching it to a fresh gPS and writing the transform, after a header if the
// file is empty. Drawing then gathers in gPSText, which flushes into the file of gPS.page, until
// PSClosePage writes the rest and detaches the page. In between, a section can be scaled, and
// gSection holds what PSEndSectionScale puts back.
PSState gPS;
PSText gPSText;
File gPSUserFile;

namespace {

struct {
    int32_t horizontal = 72, vertical = 72;
} gPrinterResolution;

struct {
    WClipSave clip;
    Point origin;
    double scale = 1;  // 1 outside of a section
} gSection;

bool IsExport() {
    return DGetOutputMode() == kPlainEPS || DGetOutputMode() == kFullEPS;
}
// Drops the fraction, so 17.64 becomes 17. NaN becomes 0 and huge values are limited, as neither
// could be converted to an integer.
int32_t Points(double value) {
    return static_cast<int32_t>(std::clamp(std::isnan(value) ? 0 : value, -1e6, 1e6));
}
void NoteFailure(MgErr err) {
    if (err && !PError()) PSetError(err);
}

void WriteTransform(const PrintRecord& record) {
    const Rect& page = record.page;
    // PostScript counts upwards from the bottom, but v grows downwards. Upright pages and exports
    // are flipped: with a bottom of 792 and zeros in `least`, v = 0 lands at 792 and v = 792 at 0.
    // Other pages swap the axes, so that h runs up the sheet.
    if (page.right < page.bottom || IsExport()) {
        gPSText << "[1 0 0 -1 " << Points(record.least.left * 72.0) << ' '
                << Points(page.bottom + record.least.top * 72.0) << "] concat\n";
    } else {
        gPSText << "[0 1 1 0 " << Points(record.least.top * 72.0) << ' ' << Points(record.least.left * 72.0)
                << "] concat\n";
    }
}

// Copies to the user's file what it doesn't have yet.
void CopyToUserFile(PrintPage& page) {
    NoteFailure(FMSeek64(page.file, int64_t(page.copied), kFromStart));
    for (char block[32000];;) {
        uint32_t count = 0;
        const MgErr err = FMRead(page.file, sizeof block, &count, block);
        // A read can bring bytes together with the end of the file, so they are written before the
        // loop ends.
        if (err != kErrEOF) NoteFailure(err);
        if (!count) break;
        uint32_t written = 0;
        if (const MgErr failure = FMWrite(gPSUserFile, int32_t(count), &written, block)) return NoteFailure(failure);
        page.copied += count;
        if (err) break;
    }
    NoteFailure(FMSeek64(page.file, 0, kFromEnd));
}

}  // namespace

bool DrawingToPrinter() {
    const Image* const image = gPort.recording ? FindImage(gPort.image) : nullptr;
    return gPort.kind == kPrintPageImage || (image && image->flags & kForPrinting);
}
PictureForPage::PictureForPage(const Rect& r)
    : m_place(r), m_bounds{0, 0, int16_t(RectHeight(&r)), int16_t(RectWidth(&r))} {
    if (gPort.kind != kPrintPageImage) return;
    if (ICreatePict(gCurWind, &m_bounds, gPort.depth, nullptr, kForPrinting, &m_picture)) return;
    IOpen(m_picture, &m_port);
    // Callers go on drawing in page coordinates: with r at top 100 and left 50, that point falls
    // on the picture's corner.
    DSetOrigin(PackPoint({r.top, r.left}));
    WSetClipRect(&r, nullptr);
}
PictureForPage::~PictureForPage() {
    if (!m_picture) return;
    constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
    IClose(m_picture, &m_port);
    IDraw(m_picture, &m_bounds, &m_place, kBlackOnWhite, kBlackOnWhite);
    IRelease(m_picture);
}
int32_t PSSetPrinterResolution(int32_t horizontal, int32_t vertical) {
    if (!horizontal || !vertical) return 1;
    gPrinterResolution = {std::min(horizontal, 1000), std::min(vertical, 1000)};
    return 0;
}
void PSGetPrinterResolution(int32_t* horizontal, int32_t* vertical) {
    *horizontal = gPrinterResolution.horizontal;
    *vertical = gPrinterResolution.vertical;
}
float PSLineWidthScale() {
    int32_t horizontal, vertical;
    IGetResolution(&vertical, &horizontal, kPresentResolution);
    if (horizontal != gPrinterResolution.horizontal || vertical != gPrinterResolution.vertical) return 1;
    return static_cast<float>(std::min(horizontal / 72, vertical / 72));
}

MgErr ICreatePSImage(WindHandle window, int32_t depth, File file, int32_t* image, PrintRecordHandle record) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrCannotDraw;
    made->kind = kPrintPageImage;
    made->printPage = new PrintPage{depth ? depth : WGetDepth(window), file, record};
    return kErrNone;
}

EPSDrawing::EPSDrawing(File file, int32_t width, int32_t height) {
    const Rect all = {0, 0, int16_t(height), int16_t(width)};
    const PrintRecordHandle record = PNewRecordFromRect(&all);
    m_record = reinterpret_cast<UHandle>(record);
    m_status = record ? ICreatePSImage(gCurWind, 24, file, &m_image, record) : MgErr{kErrNoMemory};
    DSetOutputMode(kFullEPS);
    PSSetPrinterResolution(300, 300);
}
EPSDrawing::~EPSDrawing() {
    DSetOutputMode(-1);
    if (m_image) IRelease(m_image);
    // The image's page refers to this record, so the image must go first.
    DSDisposeHandle(m_record);
}

void PSFlushFileToPrinter(PrintPage& page) {
    gPS = {};
    gPS.page = &page;
    gPSText.Forget();
    if (IsExport()) {
        if (gPSUserFile) DbgMsg(kDWarnInternal) << "gPSUserFile is about to be blapped";
        gPSUserFile = page.file;
    }
    uint64_t size = 0;
    if (FGetEOF64(page.file, &size)) {
        DbgMsg(kDPrintf) << "PSFlushFileToPrinter: FGetEOF error";
        PSetError(35);
        return;
    }
    const PrintRecord& record = **page.record;
    // An empty file means the first page, which gets the header and the prolog. Later pages still
    // have those definitions, but showpage has reset the graphics state, so transform and line
    // settings are written again.
    if (!size) {
        gPSText << "%!PS-Adobe-3.0";
        if (IsExport()) {
            gPSText << " EPSF-3.0\n%%BoundingBox: " << record.page.left << ' ' << record.page.top << ' '
                    << record.page.right << ' ' << record.page.bottom;
        }
        gPSText << "\n/mydict 250 dict def mydict begin\n";
    }
    WriteTransform(record);
    gPSText << (size ? "2 setmiterlimit 1 setlinejoin\n" : kPSProlog);
}

void PSClosePage(PrintPage& page) {
    gPSText << "showpage\n";
    // Flushing needs gPS.page, so it comes before the reset. The copy needs the complete page in
    // the file, so it comes after.
    gPSText.Flush();
    gPS = {};
    if (!gPSUserFile) return;
    // In mode -1 the user's file is a second one and gets a copy. For an export it is the page's
    // own file, which is just let go, as the caller owns it.
    if (DGetOutputMode() == -1) {
        CopyToUserFile(page);
    } else {
        gPSUserFile = nullptr;
    }
}

void PSBeginSectionScale(const float* scale, int32_t v, int32_t h) {
    // Keeps the point (h, v) in place: with s = 0.5 and h = 200, th is 100, and 200 maps to 100 +
    // 0.5 * 200 = 200.
    const double s = *scale, th = h - s * h, tv = v - s * v;
    (gPSText << "gsave ").Fixed(th, 1) << ' ';
    gPSText.Fixed(tv, 1) << " translate ";
    gPSText.Fixed(s, 4) << ' ';
    gPSText.Fixed(s, 4) << " scale  % scale this section\n";
    Rect all = {};
    DGetDrawableRect(&all);
    // Undoes the transform to get the drawable area in scaled coordinates: with s = 0.5 and t =
    // 100, an edge at 600 becomes 1000. A scale that isn't positive gives an empty clip.
    const auto back = [s](double edge, double t) {
        return int16_t(std::clamp(s > 0 ? (edge - t) / s : 0, double{INT16_MIN}, double{INT16_MAX}));
    };
    const Rect clip = {back(all.top, tv), back(all.left, th), back(all.bottom, tv), back(all.right, th)};
    WSetClipRect(&clip, &gSection.clip);
    DGetOrigin(&gSection.origin);
    gSection.scale = s > 0 ? s : 1;
    gPS.hasClip = false;
}
void PSGetScaledPage(Point corner, Rect* page) {
    const double scale = gSection.scale;
    if (scale == 1 || gPort.kind != kPrintPageImage) return;
    const auto place = [scale](int32_t from, int32_t begun, int32_t edge) {
        // With corner and origin at 0 and a scale of 0.5, a page 600 wide gets 601 / 0.5 = 1202 as
        // its right edge. The limits keep results within 16 bits.
        return int16_t(std::clamp(std::round(from - begun + (begun + edge) / scale), -32000.0, 32000.0));
    };
    const Rect all = gPort.bounds;
    const Point begun = gSection.origin;
    *page = {place(corner.v, begun.v, 0), place(corner.h, begun.h, 0), place(corner.v, begun.v, RectHeight(&all) + 1),
             place(corner.h, begun.h, RectWidth(&all) + 1)};
}
void PSEndSectionScale() {
    gSection.scale = 1;
    gPSText << "grestore   % reset the section scale\n";
    // grestore brings back the pen and clip from before the section, so what was sent within it no
    // longer counts.
    gPS.hasClip = false;
    gPS.hasPen = false;
    gPort.originH = gSection.origin.h;  // WRestoreClip restores the rest
    gPort.originV = gSection.origin.v;
    WRestoreClip(&gSection.clip);
}

// --- Text

char* PSText::AddNumber(char* to, int64_t number) {
    char digits[20];
    int count = 0;
    // Negating as unsigned also works for the lowest int64_t, which has no positive counterpart.
    uint64_t left = number < 0 ? 0 - uint64_t(number) : uint64_t(number);
    if (number < 0) *to++ = '-';
    do {
        digits[count++] = char('0' + left % 10);
    } while (left /= 10);
    while (count) *to++ = digits[--count];
    return to;
}

PSText& PSText::Fixed(double number, int decimals) {
    static constexpr int32_t kPowers[] = {1, 10, 100, 1000, 10000};
    const int32_t power = kPowers[decimals];
    const int64_t scaled = std::llrint(std::clamp(std::isnan(number) ? 0 : number, -1e12, 1e12) * power);
    const uint64_t size = scaled < 0 ? 0 - uint64_t(scaled) : uint64_t(scaled);
    char* to = Room(kLongestNumber);
    // The sign is written apart, since the whole part can be 0: -0.25 with 4 decimals is scaled to
    // -2500, and 2500 / 10000 would lose the minus.
    if (scaled < 0) *to++ = '-';
    to = AddNumber(to, int64_t(size / uint64_t(power)));
    *to++ = '.';
    const auto fraction = int32_t(size % uint64_t(power));
    // Keeps leading zeros: 1.05 with two decimals has the fraction 5, which gives 0 and then 5.
    for (int32_t digit = power / 10; digit; digit /= 10) *to++ = char('0' + fraction / digit % 10);
    Took(to);
    return *this;
}

PSText& PSText::AddLong(std::string_view text) {
    while (!text.empty()) {
        if (m_length == kRoom) Flush();
        const size_t count = text.copy(m_text + m_length, std::min(text.size(), kRoom - m_length));
        m_length += count;
        text.remove_prefix(count);
    }
    return *this;
}

void PSText::Flush() {
    uint32_t written = 0;
    if (gPS.page && m_length && !PError()) NoteFailure(FMWrite(gPS.page->file, int32_t(m_length), &written, m_text));
    // The buffer is emptied even if nothing was written, because AddLong relies on having room
    // after a flush.
    m_length = 0;
}
