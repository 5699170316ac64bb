// The dialog that shows the properties of a VI.
#include <charconv>
#include <iterator>
#include <string>

#include "actions/Above.h"
#include "dialogs/DialogPages.h"
#include "dialogs/Dialogs.h"
#include "execsys/CodeBlock.h"
#include "execsys/ProgramMemory.h"
#include "execsys/VIProgram.h"
#include "libraries/QXLibrary.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/VIDescription.h"
#include "saveload/VIFileInfo.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// 1536 bytes become "1.5K", 0 bytes "-".
static std::string SizeText(uint64_t bytes) {
    if (!bytes) return "-";
    char text[40];  // with a decimal point in every language
    // to_chars writes no terminating zero, so the end it returns bounds the string. It can't run
    // out of room: the largest count takes 19 characters.
    char* const end = std::to_chars(text, std::end(text), double(bytes) / 1024, std::chars_format::fixed, 1).ptr;
    return std::string(text, end) + "K";
}

// Describes the place of the VI's file.
static std::string PlaceOf(const VirtualInstrument& vi, const PathRef& path) {
    // Positions in the string list kPlaceTexts, so their values have to match the resource.
    enum PlaceText : int32_t { kNotSaved = 1, kControlNotSaved, kGlobalNotSaved, kInClass };
    constexpr int32_t kPlaceTexts = 319;
    // Such a VI is described by the file of the library that owns it. This has to come before the
    // test of the path, which would otherwise decide.
    if (vi.flags2 & vi2PrivateData) {
        const QXLibrary* const owner = GetOwningLibrary(vi);
        const PathRef file = owner ? owner->GetFile() : PathRef(PathRef::kNotAPath);
        std::string text = GetAppIndString(kPlaceTexts, kInClass);
        // A text without the placeholder is shown as it is. The question marks stand for a missing
        // owner or one without a file path.
        if (const size_t at = text.find("%s"); at != text.npos)
            text.replace(at, 2, file.IsAPath() ? file.ToString() : "???");
        return text;
    }
    if (path.IsAPath() && path.Depth()) return path.ToString();
    const VITypes kind = vi.GetKind();
    return GetAppIndString(kPlaceTexts, kind == kControlVI  ? kControlNotSaved
                                        : kind == kGlobalVI ? kGlobalNotSaved
                                                            : kNotSaved);
}

static std::string NameOf(const VirtualInstrument& vi) {
    constexpr int32_t kMarks = 27001, kShowsAnother = 12, kDebugged = 15;
    // When both flags are set, this one decides which mark is added. A VI without a title gets no
    // mark.
    const bool showsAnother = bool(vi.flags7 & vi7ShowsRemoteVI);
    std::string name = NameForUsers(vi);
    if (vi.GetTitle() && (showsAnother || bool(vi.flags3 & vi3IsDebuggedElsewhere)))
        name += GetAppIndString(kMarks, showsAnother ? kShowsAnother : kDebugged);
    return name;
}

namespace {

// The order matters beyond the numbers: items 5 to 11 form the first page and 12 to 21 the second,
// while 1 to 4 belong to neither. The three sizes from kPanelSize on have to stay in a row for the
// loop in FillMemoryUsage.
enum Item : int32_t {
    kPages = 1,
    kOK,
    kCancel,
    kHelp,
    kName,
    kPlace,
    kRevision,
    kCodeIsApart,
    kPanelSize = 12,
    kCodeSize,
    kDataSize,
    kTotal,
    kFileSize,
    kLast = 21
};

void FillGeneral(ObjectHeap* dialog, const VirtualInstrument& vi, const PathRef& path) {
    DlgSetCtrlValText(dialog, kName, NameOf(vi));
    DlgSetCtrlValText(dialog, kPlace, PlaceOf(vi, path));
    DlgDisableTextSelection(dialog, kPlace, false);
    for (const int32_t item : {kName, kPlace}) DlgSetTextVScrollbar(dialog, item);
    uint32_t revision = 0;
    // ReadVIRevision returns an error code, so a file that can't be read shows "-" and not
    // revision 0.
    const bool hasRevision = path.IsAPath() && path.Depth() && !ReadVIRevision(AutoPath(path), &revision);
    DlgSetCtrlValText(dialog, kRevision, hasRevision ? std::to_string(revision) : "-");
    // Made a bool first, because the flag's bit could be lost when the word is cut to a byte. The
    // control takes the value through a pointer to that byte.
    const uint8_t isApart = bool(vi.flags2 & vi2CodeIsApart);
    DlgSetCtrlVal(dialog, kCodeIsApart, kBooleanValue, &isApart);
    DlgGrayControl(dialog, kCodeIsApart, 2);
}
void FillMemoryUsage(ObjectHeap* dialog, const VirtualInstrument& vi, const PathRef& path) {
    const VIProgram* const program = vi.Program();
    const bool standsStill = vi.GetExecState() < kVIRuns;  // then the VI's values don't change
    // In the order of the items from kPanelSize on. Parts that the VI lacks count as 0, so the
    // total can be formed in any case.
    const uint64_t sizes[] = {vi.GetFPHeap() ? ObjHeapSize(vi.GetFPHeap()) : 0,
                              program && program->block ? program->block->Size() : 0,
                              program && program->space ? GetProgramMemory(*program->space, standsStill).Total() : 0};
    for (int32_t i = 0; i < 3; i++) DlgSetCtrlValText(dialog, kPanelSize + i, SizeText(sizes[i]));
    DlgSetCtrlValText(dialog, kTotal, SizeText(sizes[0] + sizes[1] + sizes[2]));
    const bool hasFile = path.IsAPath() && path.Depth() && path.IsFile();
    DlgSetCtrlValText(dialog, kFileSize, SizeText(hasFile ? path.Size(PathRef::kLogicalSize) : 0));
}

// A help event is reported as handled with 1 and goes no further. The pages are those that
// ShowVIPropertiesDialog hands over with DlgSetData.
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void* pages) {
    if (DlgHandleHelpEvent(event, dialog, kHelp)) return 1;
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    int32_t page = 0;
    if (item == kOK)
        DlgQuit(dialog, 1);
    else if (item == kCancel || event->what == weDlgCancel)
        DlgQuit(dialog, 0);
    else if (item == kPages && !DlgGetCtrlVal(dialog, kPages, kRowValue, &page))
        static_cast<DialogPages*>(pages)->ShowPage(page);
    return 0;
}

}  // namespace

MgErr ShowVIPropertiesDialog(VirtualInstrument* vi) {
    // Kept from call to call while the program runs, beginning with the first page.
    static int32_t lastPage;  // the page that was open when the user last pressed OK
    if (!vi) return kErrBadArg;
    ObjectHeap* const dialog = LoadEngineDialog(3600, HandleEvent, nullptr);
    if (!dialog) return kErrNoMemory;
    constexpr int32_t kTitles = 132, kOfControls = 1, kOfGlobals = 2, kPageNames = 333;
    // VIs of other kinds keep the title that the dialog was loaded with.
    if (const VITypes kind = vi->GetKind(); kind == kControlVI || kind == kGlobalVI)
        DlgSetTitleStd(dialog, GetAppIndString(kTitles, kind == kControlVI ? kOfControls : kOfGlobals));
    const PathRef path(vi->Identity().GetPath());
    FillGeneral(dialog, *vi, path);
    FillMemoryUsage(dialog, *vi, path);
    DialogPages pages(dialog);
    // Has to be done before the loop, because HandleEvent uses the pages without a test for null.
    // They live on this stack, which outlasts the loop.
    DlgSetData(dialog, &pages);
    // The order of the two calls has to match the list of page names: the row of the ring is used
    // as the number of the page.
    pages.AddPage(kName, kPanelSize - 1);
    pages.AddPage(kPanelSize, kLast);
    DlgSetRingFromStringList(dialog, kPages, kPageNames);
    DlgSetCtrlVal(dialog, kPages, kRowValue, &lastPage);
    pages.ShowPage(lastPage);
    SetReturnButton(dialog, kOK);
    // Only OK gives a value other than 0, so Cancel leaves the remembered page as it was.
    if (DlgBoxLoop(dialog)) lastPage = pages.ShownPage();
    DlgUnload(dialog);
    return kErrNone;
}
