// Documents: pages are written into a file of the temporary folder, which is given to the print command when all are
// there. If the configuration turns PostScript off, each page is drawn into a bitmap of one bit, which the program xpr
// converts.
#include "QXManager/PrintManager.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <utility>

#include "QXManager/Above.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/PrintSettings.h"
#include "extcode/SystemExec.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ProcessMark.h"
#include "qxrt/Errors.h"
#include "windows/Windows.h"

namespace {

// Carries a print job from its record to the print command. PDefault and PValidate work out the
// page rectangles, POpenDoc makes an offscreen window, POpenPage and PClosePage bracket the
// drawing of a page, and PCloseDoc prints and cleans up. With PostScript all pages go through one
// image into one file; without it, each page becomes a bitmap file that PrintBitmaps hands to xpr.
// The open job lives in gJob, so there can be only one at a time. Failures collect in gError,
// which callers read with PError, and while it is set no command is run.
constexpr uint32_t kAllHeaderItems = 63;
constexpr float kLeastMargin = 0.5f;

MgErr gError;
uint32_t gLandscape, gPageSize;  // of new records

struct {
    WindHandle window = nullptr;
    File file = nullptr;
    int32_t image = 0;   // the page to draw on
    int32_t bitmap = 0;  // the page without PostScript; 0: no page is open
    int32_t pages = 0;
    IPortSave port = {};
    Rect drawing = {};  // the rectangle in the print record, while a page is open
} gJob;

bool UsesPostScript() {
    return PrintConfig().postScriptPrinting.Value();
}
// Keeps the first failure, since later ones often just follow from it. PSetError, in contrast,
// replaces whatever is there.
void NoteFailure(MgErr err) {
    if (!gError) gError = err;
}

// Page 7 gets a name that ends in ".007". A PostScript document uses only the name of page 0, for
// all its pages together.
std::string PagePath(int32_t page) {
    char name[64];
    std::snprintf(name, sizeof name, "/tmp/vipg%s.%03d", ProcessMark().c_str(), page);
    return name;
}
std::string PrintFilePath() {
    return "/tmp/viprint-" + ProcessMark();
}
// Makes a new file that only this user can read. An old file of that name is deleted.
MgErr NewFile(const std::string& path, File* file) {
    *file = nullptr;
    // After the old file is gone, O_EXCL makes open fail if something has taken the name again in
    // the meantime, so an existing file is never written into.
    unlink(path.c_str());
    const int fd = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (fd < 0) return kErrNoPermission;
    const MgErr err = FOpenDescriptor(fd, kOpenReadWrite, file);
    // Without a File nobody else would close the descriptor. After success the caller has to close
    // the File.
    if (err) close(fd);
    return err;
}

// Runs the print command, but not after a failure, nor when the pages go into a file of the user's.
void Run(const std::string& command) {
    if (gError || gPSUserFile) return;
    // The brackets make the redirection hold for the whole command, even one with pipes or several
    // parts. The newline ends a shell comment at the end of the command, which would otherwise
    // swallow the closing bracket.
    SystemCommandResult result;
    // Programs that the command leaves running may keep its outputs open.
    const bool hasFailed = SystemExec({"(" + command + "\n) >/dev/null 2>&1"}, &result);
    if (hasFailed || result.exitCode) NoteFailure(kErrPrintCommand);
}

// The record starts as zeros, and its rectangles stay empty until the caller or PValidate fills
// them. Null when there is no memory; the print error is left to the caller.
PrintRecordHandle NewRecord() {
    const auto record = reinterpret_cast<PrintRecordHandle>(DSNewHClr(sizeof(PrintRecord)));
    if (!record) return nullptr;
    (*record)->allPages = 1;
    (*record)->version = kPrintRecordVersion;
    (*record)->headerItems = kAllHeaderItems;
    return record;
}

// Code 1 in landscape gives a bottom of 540 and a right of 936: the two sides just change places.
// An unknown code is reported and treated as code 0.
Rect PageOf(const PrintRecord& record) {
    static constexpr struct {  // in points, without half an inch on each side
        int16_t width, height;
    } kPages[] = {{540, 720}, {540, 936}, {720, 1152}, {769, 1118}, {523, 769}, {636, 931}, {443, 656}, {540, 720}};
    const uint32_t code = record.pageSize;
    if (code >= std::size(kPages)) DbgMsg(kDWarn) << "Undefined page size";
    const auto [width, height] = kPages[code < std::size(kPages) ? code : 0];
    return {0, 0, record.landscape ? width : height, record.landscape ? height : width};
}

// The printable part of a page between margins; empty when they leave no room.
Rect Between(const Rect& page, const PrintMargins& margins, const PrintMargins& least) {
    // The page already lacks the least margin, so only what goes beyond it is taken off: 0.75
    // inches with a least margin of 0.5 gives 18 points. A smaller margin takes off nothing.
    const auto points = [](float margin, float from) { return margin > from ? (double{margin} - from) * 72 : 0.0; };
    const double top = page.top + points(margins.top, least.top), left = page.left + points(margins.left, least.left);
    const double bottom = page.bottom - points(margins.bottom, least.bottom);
    const double right = page.right - points(margins.right, least.right);
    // Passing this test also keeps the four values within the page, so that they fit into 16 bits.
    // A huge margin ends here and not in the conversion.
    if (!(top < bottom && left < right)) return {};
    return {int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)};
}

void PaintWhite(const Rect& r) {
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(&r);
}

void OpenBitmapPage(const PrintRecord& record) {
    if (gJob.bitmap) {
        DbgMsg(kDPrintf) << "Nested call to POpenPage!!!";
        return PSetError(kErrCannotPrint);
    }
    if (const MgErr err = ICreatePixmap(gCurWind, &record.page, 1, &gJob.bitmap, 0)) {
        gJob.bitmap = 0;
        // The bitmap stays 0, so CloseBitmapPage will skip this page and its number goes to the
        // next one.
        return NoteFailure(err);
    }
    IOpen(gJob.bitmap, &gJob.port);
    PaintWhite(record.page);
}
void CloseBitmapPage(const PrintRecord& record) {
    if (!gJob.bitmap) return;
    const Rect &page = record.page, &printable = record.printable;
    // The clip has to go first, or it could keep the white from reaching the strips right of and
    // below the printable part. If that part is empty, its right edge is 0 and the first strip
    // covers the whole page.
    WSetClipRect(nullptr, nullptr);
    PaintWhite({page.top, printable.right, page.bottom, page.right});
    PaintWhite({printable.bottom, page.left, page.bottom, page.right});
    IClose(gJob.bitmap, &gJob.port);
    File file;
    // The page counts even if its file can't be made, so that PrintBitmaps also tries to delete
    // it.
    MgErr err = NewFile(PagePath(gJob.pages++), &file);
    if (!err) err = IDumpImage(gJob.bitmap, file);
    if (file) {
        // The file is closed after a failed dump too. A failure to close counts only if nothing
        // failed before it.
        const MgErr closed = FMClose(file);
        if (!err) err = closed;
    }
    if (err) NoteFailure(err);
    IRelease(std::exchange(gJob.bitmap, 0));
}

void PrintBitmaps(bool landscape) {
    const PrintMgrCfgData& settings = PrintConfig();
    const std::string printFile = PrintFilePath();
    File file = nullptr;
    if (!gError && !gPSUserFile) {
        if (const MgErr err = NewFile(printFile, &file)) NoteFailure(err);  // xpr writes into this file
    }
    // xpr opens the file by its name. From here on the variable only tells that the file was made
    // and must be deleted at the end.
    if (file) FMClose(file);
    for (int32_t page = 0; page < gJob.pages; page++) {
        const std::string path = PagePath(page);
        // Page 0 is written with -output, and later pages are added to the same file with -append,
        // so the order of the loop is the order of the pages.
        Run("xpr " + settings.xprOptions.Value() + (landscape ? " -landscape " : " -portrait ") +
            (page ? "-append " : "-output ") + printFile + ' ' + path);
        // Deleted even when Run did nothing because of an earlier failure; otherwise the page
        // files would stay behind.
        unlink(path.c_str());
    }
    if (gJob.pages) Run(settings.command.Value() + " < " + printFile);
    if (file) unlink(printFile.c_str());
}

bool CanAsk(PrintRecordHandle record, const char* message) {
    if (gError) return false;
    if (record) return true;
    DbgMsg(kDPrintf) << message;
    PSetError(kErrNoPrintRecord);
    return false;
}

}  // namespace

void PInit() {
    PrintConfig();
    gLandscape = gPageSize = 0;
}
// Starts with a clean state: an error left from an earlier job would keep PValidate, the dialogs
// and the print command from doing anything.
void POpen(WindHandle) {
    gError = kErrNone;
}
void PClose() {}
MgErr PError() {
    return gError;
}
void PSetError(MgErr error) {
    gError = error;
}

uint32_t PGetOrientation() {
    return gLandscape;
}
// Changes only what PDefault gives to later records; existing records keep their orientation.
void PSetOrientation(uint32_t landscape) {
    gLandscape = landscape;
}
uint32_t PGetPageSize() {
    return gPageSize;
}
void PSetPageSize(uint32_t code) {
    gPageSize = code;
}
// The text belongs to this function and is good until the next call.
const char* PGetPrintFileName() {
    static std::string name;
    return (name = PrintFilePath()).c_str();
}

PrintRecordHandle PDefault() {
    const PrintRecordHandle record = NewRecord();
    if (!record) {
        PSetError(kErrNoPrintRecord);
        return nullptr;
    }
    (*record)->landscape = gLandscape;
    (*record)->pageSize = gPageSize;
    // If an error is already set, PValidate returns at once and the record is handed out with
    // empty rectangles.
    PValidate(record);
    return record;
}
// For output to a given rectangle: page, printable part and drawing area are all the same, and no
// margins are taken off.
PrintRecordHandle PNewRecordFromRect(const Rect* r) {
    const PrintRecordHandle record = NewRecord();
    if (!record) return nullptr;
    (*record)->printable = (*record)->drawing = (*record)->page = *r;
    (*record)->verticalScale = 1;
    return record;
}

// The result is kErrNone in every case; a missing record shows only in PError. The rectangles are
// computed anew from page size and orientation, so call it after changing either.
MgErr PValidate(PrintRecordHandle handle) {
    if (gError) return kErrNone;
    if (!handle) {
        DbgMsg(kDPrintf) << "print record not supplied to PValidate";
        PSetError(kErrNoPrintRecord);
        return kErrNone;
    }
    PrintRecord& record = **handle;
    record.printer = 0;
    record.drawing = record.printable = record.page = PageOf(record);
    record.least = {kLeastMargin, kLeastMargin, kLeastMargin, kLeastMargin};
    record.verticalScale = 1;

    const PrintMgrCfgData& settings = PrintConfig();
    const uint32_t mode = record.marginMode & kMarginModeMask;
    // A mode in the record goes before the configuration: its own margins and unit are then used,
    // even if the configuration has margins turned off.
    if (mode || settings.useMargins.Value()) {
        const bool centimetres = mode ? mode == kOwnMarginsCentimetres : !settings.marginUnitInch.Value();
        PrintMargins margins = {settings.marginT.Value(), settings.marginL.Value(), settings.marginB.Value(),
                                settings.marginR.Value()};
        if (mode) margins = record.requested;
        // From here on margins are in inches. 2.54 cm becomes 1 inch, and Between then moves that
        // edge in by 36 points, as half an inch is already missing from the page.
        if (centimetres)
            for (float* margin : {&margins.top, &margins.left, &margins.bottom, &margins.right}) *margin /= 2.54f;
        record.effective = margins;
        record.printable = Between(record.page, margins, record.least);
    }
    if (UsesPostScript()) PSSetPrinterResolution(300, 300);
    return kErrNone;
}

int32_t PStyleDialog(PrintRecordHandle record) {
    if (!CanAsk(record, "No print record supplied to PStyleDialog")) return 0;
    uint32_t landscape = (*record)->landscape, pageSize = (*record)->pageSize;
    const int32_t result = RunPrintStyleDialog(&landscape, &pageSize);
    if (!result) return 0;
    // The choice is kept for new records even if this record has gone. That is why the dialog
    // works on copies and not on the record.
    PSetOrientation(landscape);
    PSetPageSize(pageSize);
    if (DSCheckHandle(reinterpret_cast<UHandle>(record))) return 0;  // its VI may have been closed
    (*record)->landscape = landscape;
    (*record)->pageSize = pageSize;
    // The record has the new size and orientation now, but its rectangles change only with the
    // next PValidate.
    return result;
}
int32_t PJobDialog(PrintRecordHandle record) {
    return CanAsk(record, "No print record supplied to PJobDialog") ? RunPrintJobDialog(record) : 0;
}

WindHandle POpenDoc(PrintRecordHandle record, WSetupSave* save) {
    gJob = {};
    gJob.window = WCreateEx(kOffscreenStyle, reinterpret_cast<ConstPStr>("\7Printer"), nullptr, &(*record)->drawing, 0,
                            false, 0, 0);
    if (!gJob.window) {
        NoteFailure(kErrNoPage);
        return nullptr;
    }
    // Pages without PostScript are bitmaps of one bit, so colour is possible only with PostScript.
    const bool inColor = PrintConfig().colorPrinting.Value() && UsesPostScript();
    if (!inColor) (*gJob.window)->depth = 1;
    WSetup(gJob.window, save);
    if (!UsesPostScript()) return gJob.window;
    MgErr err = NewFile(PagePath(0), &gJob.file);
    if (!err) err = ICreatePSImage(gJob.window, 0, gJob.file, &gJob.image, record);
    // The window is answered all the same, so callers must look at PError. Without an image the
    // page calls draw nothing, and PCloseDoc still removes a file that was made.
    if (err) NoteFailure(err);
    return gJob.window;
}

void POpenPage(PrintRecordHandle record) {
    if (!gJob.window) return;
    if (gJob.image) {
        gJob.pages++;
        IOpen(gJob.image, &gJob.port);
    } else if (!UsesPostScript()) {
        OpenBitmapPage(**record);
    }
    // While a page is open, the record's drawing area is the whole page. Each call needs its
    // PClosePage before the next one, or the saved rectangle is overwritten with that of the page.
    gJob.drawing = std::exchange((*record)->drawing, (*record)->page);
}
void PClosePage(PrintRecordHandle record) {
    if (!gJob.window) return;
    if (gJob.image) {
        IClose(gJob.image, &gJob.port);
    } else {
        // Also reached when the PostScript image could not be made; there is no bitmap then, and
        // the call does nothing.
        CloseBitmapPage(**record);
    }
    (*record)->drawing = gJob.drawing;
}

void PCloseDoc(PrintRecordHandle record, const WSetupSave* save) {
    if (gJob.file) {
        // Closing comes before the command, which must find the complete text. If it fails, the
        // error is set and Run won't print a file that may be cut short.
        if (const MgErr err = FMClose(gJob.file)) NoteFailure(err);
        IRelease(gJob.image);
        const std::string path = PagePath(0);
        Run(PrintConfig().command.Value() + " < " + path);
        unlink(path.c_str());
    } else if (!UsesPostScript()) {
        PrintBitmaps((*record)->landscape);
    }
    if (gJob.window) {
        // Puts back what WSetup saved in POpenDoc, while the window still exists; save must be the
        // same one.
        WRestore(save);
        WDestroy(gJob.window);
    }
    gJob = {};
}

void PSetPrintScale(double) {}
MgErr PRecordPrinterOpen(PrintRecordHandle) {
    return kErrNotSupported;
}
void PRecordPrinterClose() {}
MgErr PGetPrinterList(UHandle* list) {
    *list = nullptr;
    return kErrNotSupported;
}
MgErr PDisposePrinterList(UHandle list) {
    MgErr result = kErrNone;
    if (!list || !*list) return result;
    // The first slot, as large as a handle, holds the count, and the handles follow from index 1.
    // With slots of 8 bytes, a list of 32 bytes has room for 3, so a larger count is cut to 3.
    const size_t room = (DSGetHandleSize(list) - sizeof(UHandle)) / sizeof(UHandle);
    const auto count = std::min<size_t>(*reinterpret_cast<uint32_t*>(*list), room);
    for (size_t i = 0; i < count; i++) {
        const MgErr err = DSDisposeHandle(reinterpret_cast<UHandle*>(*list)[i + 1]);
        // Goes on after a failure so that the other names are still freed, and answers the first
        // error.
        if (!result) result = err;
    }
    // The list goes last, because the loop reads the handles from it.
    const MgErr err = DSDisposeHandle(list);
    return result ? result : err;
}
