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
enum PrintMarginMode : uint32_t {  // the low 4 bits of the word
    kConfiguredMargins = 0,        // those of the print settings
    kOwnMarginsInches = 1,
    kOwnMarginsCentimetres = 2,
    kMarginModeMask = 0xF,
};

// What is to be printed, and how. VIs keep theirs in their files, in this layout.
struct PrintRecord {
    uint32_t printer;   // of a system that has such; 0
    uint32_t allPages;  // else from the first to the last; they count from 1
    int32_t firstPage, lastPage;
    Rect drawing;  // what is drawn on: the page
    Rect page;     // in points
    float verticalScale;
    uint32_t options;  // the client's
    uint32_t version;  // kPrintRecordVersion
    uint32_t landscape;
    uint32_t marginMode;
    uint32_t unused1[2];
    PrintMargins requested;  // in the unit of the mode
    PrintMargins effective;  // in inches, as the next
    PrintMargins least;      // where the printer cannot print
    Rect printable;          // in points
    uint32_t headerItems;    // the client's
    uint32_t unused2[3];
    uint32_t pageSize;  // 0 to 7: letter, legal, tabloid, A3, A4, B4, B5, letter
    uint32_t unused3[6];
};
static_assert(sizeof(PrintRecord) == 160 && offsetof(PrintRecord, options) == 36 &&
              offsetof(PrintRecord, requested) == 60 && offsetof(PrintRecord, printable) == 108 &&
              offsetof(PrintRecord, pageSize) == 132);
using PrintRecordHandle = PrintRecord**;
constexpr uint32_t kPrintRecordVersion = 4;

void PInit();                   // with the user interface
void POpen(WindHandle window);  // begins a job; the window doesn't matter here
void PClose();
MgErr PError();  // of the job; what follows a failure does nothing
void PSetError(MgErr error);
PrintRecordHandle PDefault();                         // the caller's; null after print error 30
PrintRecordHandle PNewRecordFromRect(const Rect* r);  // for drawing into it; or null
MgErr PValidate(PrintRecordHandle record);            // fills in what follows from the other fields

// The dialogs: 0 when the user has cancelled them, or there are none.
int32_t PStyleDialog(PrintRecordHandle record);  // paper and printer
int32_t PJobDialog(PrintRecordHandle record);    // which pages

uint32_t PGetOrientation();  // 0 portrait
void PSetOrientation(uint32_t landscape);
uint32_t PGetPageSize();
void PSetPageSize(uint32_t code);
const char* PGetPrintFileName();

WindHandle POpenDoc(PrintRecordHandle record, WSetupSave* save);  // the window that is drawn on; null: it failed
void POpenPage(PrintRecordHandle record);
void PClosePage(PrintRecordHandle record);
void PCloseDoc(PrintRecordHandle record, const WSetupSave* save);  // sends it off

void PSetPrintScale(double scale);
MgErr PRecordPrinterOpen(PrintRecordHandle record);  // 53: printers are those of the print command
void PRecordPrinterClose();
MgErr PGetPrinterList(UHandle* list);
MgErr PDisposePrinterList(UHandle list);
