// Panels on paper: how a VI is printed, which its file remembers, and printing it. For the UI thread.
#pragma once
#include "QXManager/PrintManager.h"
#include "qxrt/Paths.h"

class ObjectHeap;
class RFReader;
class VirtualInstrument;

enum PrintOptions : uint32_t {  // stored
    kPrintsPanel = 0x8,
    kPrintMask = 0x801C429,       // one of these, or there is nothing to print
    kScalesToFit = 0x20000,       // the panel, to the page
    kPrintOption40000 = 0x40000,  // kept for its property
    kPageHeaders = 0x80000,
    kOnNewPage = 0x100000,
    kRuleAbovePanel = 0x200000,
    kFramesPanel = 0x400000,
    kVisibleAreaOnly = 0x1000000,  // what the window shows
};
enum PrintHeaderItems : uint32_t {  // stored
    kHeaderName = 1,
    kHeaderPath = 2,
    kHeaderModified = 4,
    kHeaderPrinted = 8,
    kHeaderPage = 16,
    kHeaderIcon = 32,
};

// A VI while the user is asked about it: programs may close its panel meanwhile, but it stays in memory until this
// goes. False when the application has ended it all the same.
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

// Prints the panel. job: a print job that goes on; null for one of its own. 43 when the user cancels the dialog.
MgErr VIDataPrint(VirtualInstrument* vi, WindHandle window, bool visibleAreaOnly, PrintRecordHandle job,
                  bool showDialog);
void PrintForUser(VirtualInstrument& vi);  // without a dialog; he is told of an error
MgErr PrintPanelToPostScriptFile(VirtualInstrument* vi, bool entirePanel, Path path, bool append);
int32_t PrintWindow(VirtualInstrument* vi, ObjectHeap* heap, uint32_t destination);  // for the user; 0

// How it is printed. It has no record until somebody wants it otherwise than usual.
PrintRecordHandle GetPrintRecord(VirtualInstrument& vi);
void SetPrintRecord(VirtualInstrument& vi, PrintRecordHandle record);           // which becomes the VI's
PrintRecordHandle LoadPrintInfo(RFReader& file, int32_t id, uint32_t version);  // or null

// One of its words. 2 when memory runs out.
MgErr GetPrintWord(VirtualInstrument& vi, uint32_t PrintRecord::*word, uint32_t* value);
MgErr SetPrintWord(VirtualInstrument& vi, uint32_t PrintRecord::*word, uint32_t mask, uint32_t value);

struct PrintMargin : PrintMargins {
    uint8_t isCentimetres;
};
void GetPrintMargin(VirtualInstrument* vi, PrintMargin* out);
MgErr SetPrintMargin(VirtualInstrument* vi, const PrintMargin* margins);
struct PrintMarginSettings {
    uint8_t isCustom = 0, isInches = 1, isCentimetres = 0;  // custom: the VI has its own
    PrintMargins margins = {}, system = {};                 // system: where the printer cannot print; inches
};
void GetPrintMarginSettings(VirtualInstrument* vi, PrintMarginSettings* out, bool withSystem);
void SetPrintMarginSettings(VirtualInstrument* vi, const PrintMarginSettings* settings);
void GetSystemMargins(VirtualInstrument* vi, PrintMargins* out);

uint32_t GetPrinterKind();            // 0 as the system prints, 1 PostScript, 2 bitmaps
MgErr SetPrinterKind(uint32_t kind);  // 1043 for another one
