// Printing: what is drawn on pages goes to the configured print command as one document. One job at a time, on the UI
// thread.
//
//     POpen(nullptr);
//     PrintRecordHandle record = PDefault();
//     WSetupSave save;
//     if (POpenDoc(record, &save))
//         for (...) { POpenPage(record); /* draw */ PClosePage(record); }
//     PCloseDoc(record, &save);
//     PClose();  // PError() tells what went wrong
#pragma once
#include <cstddef>

#include "QXManager/Rectangles.h"
#include "qxrt/Windows.h"

struct PrintMargins {
    float top, left, bottom, right;
};
enum PrintMarginMode : uint32_t {  // the low 4 bits of marginMode
    kConfiguredMargins = 0,        // margins of the print settings
    kOwnMarginsInches = 1,
    kOwnMarginsCentimetres = 2,
    kMarginModeMask = 0xF,
};

// What to print, and how. VIs keep their record in their files, in this layout.
struct PrintRecord {
    uint32_t printer;   // 0; other systems have a printer's number here
    uint32_t allPages;  // 0: only pages firstPage to lastPage, which count from 1
    int32_t firstPage, lastPage;
    Rect drawing;  // the page, in the coordinates for drawing
    Rect page;     // the page, in points
    float verticalScale;
    uint32_t options;  // for the client's use
    uint32_t version;  // kPrintRecordVersion
    uint32_t landscape;
    uint32_t marginMode;
    uint32_t unused1[2];
    PrintMargins requested;  // in the unit of marginMode
    PrintMargins effective;  // in inches
    PrintMargins least;      // in inches; the printer can't print closer to the edge
    Rect printable;          // in points
    uint32_t headerItems;    // for the client's use
    uint32_t unused2[3];
    uint32_t pageSize;  // 0 to 7: letter, legal, tabloid, A3, A4, B4, B5, letter
    uint32_t unused3[6];
};
static_assert(sizeof(PrintRecord) == 160 && offsetof(PrintRecord, options) == 36 &&
              offsetof(PrintRecord, requested) == 60 && offsetof(PrintRecord, printable) == 108 &&
              offsetof(PrintRecord, pageSize) == 132);
using PrintRecordHandle = PrintRecord**;
constexpr uint32_t kPrintRecordVersion = 4;

void PInit();                   // call it when the user interface starts
void POpen(WindHandle window);  // begins a job; the window doesn't matter here
void PClose();
MgErr PError();  // the job's first error; after it nothing is printed
void PSetError(MgErr error);
PrintRecordHandle PDefault();                         // the caller's; null after print error 30
PrintRecordHandle PNewRecordFromRect(const Rect* r);  // for drawing into a rectangle; may be null
MgErr PValidate(PrintRecordHandle record);            // fills in the fields that follow from others

// The dialogs. They answer 0 when the user has cancelled them, or there is no dialog.
int32_t PStyleDialog(PrintRecordHandle record);  // asks for paper and printer
int32_t PJobDialog(PrintRecordHandle record);    // asks which pages to print

// The usual page, which new records get. Printing doesn't change it, the dialog about paper does.
uint32_t PGetOrientation();  // 0: portrait
void PSetOrientation(uint32_t landscape);
uint32_t PGetPageSize();
void PSetPageSize(uint32_t code);
const char* PGetPrintFileName();

WindHandle POpenDoc(PrintRecordHandle record, WSetupSave* save);  // answers the window to draw on; null: failed
void POpenPage(PrintRecordHandle record);
void PClosePage(PrintRecordHandle record);
void PCloseDoc(PrintRecordHandle record, const WSetupSave* save);  // sends the document to the printer

void PSetPrintScale(double scale);
// Answers kErrNotSupported: only the print command chooses printers.
MgErr PRecordPrinterOpen(PrintRecordHandle record);
void PRecordPrinterClose();
MgErr PGetPrinterList(UHandle* list);
MgErr PDisposePrinterList(UHandle list);
