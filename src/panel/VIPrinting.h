// Printing panels, and how a VI is printed, which its file remembers. For the UI thread.
#pragma once
#include "QXManager/PrintManager.h"
#include "qxrt/Paths.h"

class ObjectHeap;
class RFReader;
class VirtualInstrument;

enum PrintOptions : uint32_t {  // the numbers are stored in files
    kPrintsPanel = 0x8,
    kPrintMask = 0x801C429,       // without any of these bits there is nothing to print
    kScalesToFit = 0x20000,       // shrinks the panel to the page
    kPrintOption40000 = 0x40000,  // only kept for a property of programs
    kPageHeaders = 0x80000,
    kOnNewPage = 0x100000,
    kRuleAbovePanel = 0x200000,
    kFramesPanel = 0x400000,
    kVisibleAreaOnly = 0x1000000,  // prints only the part that the window shows
};
enum PrintHeaderItems : uint32_t {  // the numbers are stored in files
    kHeaderName = 1,
    kHeaderPath = 2,
    kHeaderModified = 4,
    kHeaderPrinted = 8,
    kHeaderPage = 16,
    kHeaderIcon = 32,
};

// Keeps a VI in memory while the user is asked about it, since programs may close its panel meanwhile. False when the
// application has ended the VI all the same.
class AskedVI {
public:
    explicit AskedVI(VirtualInstrument& vi);
    ~AskedVI();
    AskedVI(const AskedVI&) = delete;
    AskedVI& operator=(const AskedVI&) = delete;
    explicit operator bool() const;

private:
    VirtualInstrument* m_vi;
    bool m_isListed, m_isOpen;
};

// Prints the panel. job: an open print job to add to; null: a new one. kErrCancelled when the user cancels the dialog.
MgErr VIDataPrint(VirtualInstrument* vi, WindHandle window, bool visibleAreaOnly, PrintRecordHandle job,
                  bool showDialog);
void PrintForUser(VirtualInstrument& vi);  // prints without a dialog, and tells the user about errors
MgErr PrintPanelToPostScriptFile(VirtualInstrument* vi, bool entirePanel, Path path, bool append);
int32_t PrintWindow(VirtualInstrument* vi, ObjectHeap* heap, uint32_t destination);  // shows errors; answers 0

// The VI's print record; null as long as its print settings are the usual ones.
PrintRecordHandle GetPrintRecord(VirtualInstrument& vi);
void SetPrintRecord(VirtualInstrument& vi, PrintRecordHandle record);           // the VI takes over the record
PrintRecordHandle LoadPrintInfo(RFReader& file, int32_t id, uint32_t version);  // null when the file has none

// Get or set a word of the print record. kErrNoMemory when memory runs out.
MgErr GetPrintWord(VirtualInstrument& vi, uint32_t PrintRecord::*word, uint32_t* value);
MgErr SetPrintWord(VirtualInstrument& vi, uint32_t PrintRecord::*word, uint32_t mask, uint32_t value);

struct PrintMargin : PrintMargins {
    uint8_t isCentimetres;
};
void GetPrintMargin(VirtualInstrument* vi, PrintMargin* out);
MgErr SetPrintMargin(VirtualInstrument* vi, const PrintMargin* margins);
struct PrintMarginSettings {
    uint8_t isCustom = 0, isInches = 1, isCentimetres = 0;  // isCustom: the VI has margins of its own
    PrintMargins margins = {}, system = {};                 // system: the margins of the printer, in inches
};
void GetPrintMarginSettings(VirtualInstrument* vi, PrintMarginSettings* out, bool withSystem);
void SetPrintMarginSettings(VirtualInstrument* vi, const PrintMarginSettings* settings);
void GetSystemMargins(VirtualInstrument* vi, PrintMargins* out);

uint32_t GetPrinterKind();            // 0: as the system prints, 1: PostScript, 2: bitmaps
MgErr SetPrinterKind(uint32_t kind);  // kErrNotServed for other numbers
