// What the user can learn of a VI.
#include <charconv>
#include <iterator>
#include <string>

#include "actions/Above.h"
#include "dialogs/Dialogs.h"
#include "execsys/CodeBlock.h"
#include "execsys/ProgramMemory.h"
#include "execsys/VIProgram.h"
#include "libraries/QXLibrary.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "panel/KeyFocus.h"
#include "saveload/VIFileInfo.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static std::string SizeText(uint64_t bytes) {
    if (!bytes) return "-";
    char text[40];  // whatever decimal point the host has
    char* const end = std::to_chars(text, std::end(text), double(bytes) / 1024, std::chars_format::fixed, 1).ptr;
    return std::string(text, end) + "K";
}

// Where it is, for the user.
static std::string PlaceOf(const VirtualInstrument& vi, const PathRef& path) {
    enum PlaceText : int32_t { kNotSaved = 1, kControlNotSaved, kGlobalNotSaved, kInClass };
    constexpr int32_t kPlaceTexts = 319;
    if (vi.flags2 & vi2PrivateData) {
        const QXLibrary* const owner = GetOwningLibrary(vi);
        const PathRef file = owner ? owner->GetFile() : PathRef(PathRef::kNotAPath);
        std::string text = GetAppIndString(kPlaceTexts, kInClass);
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

MgErr ShowVIPropertiesDialog(VirtualInstrument* vi) {
    enum Item : int32_t { kName = 1, kPlace, kRevision, kFileSize, kPanelSize, kCodeSize, kDataSize, kTotal, kOK };
    if (!vi) return kErrBadArg;
    if (ObjectHeap* const panel = vi->GetFPHeap()) ClearKeyFocus(panel);
    const auto handle = [](WEvent* event, ObjectHeap* dialog, void*) {
        if (event->what == weDlgCancel || (ItemHasChanged(*event) && ItemEventOf(*event).item == kOK))
            DlgQuit(dialog, 0);
        return 0;
    };
    ObjectHeap* const dialog = LoadEngineDialog(3600, handle, nullptr);
    if (!dialog) return kErrNoMemory;
    constexpr int32_t kTitles = 132, kOfControls = 1, kOfGlobals = 2;
    if (const VITypes kind = vi->GetKind(); kind == kControlVI || kind == kGlobalVI)
        DlgSetTitleStd(dialog, GetAppIndString(kTitles, kind == kControlVI ? kOfControls : kOfGlobals));
    const PathRef path(vi->Identity().GetPath());
    const bool hasFile = path.IsAPath() && path.Depth();
    DlgSetCtrlValText(dialog, kName, vi->Identity().GetDisplayString());
    DlgSetCtrlValText(dialog, kPlace, PlaceOf(*vi, path));
    uint32_t revision = 0;
    const bool hasRevision = hasFile && !ReadVIRevision(AutoPath(path), &revision);
    DlgSetCtrlValText(dialog, kRevision, hasRevision ? std::to_string(revision) : "-");
    const VIProgram* const program = vi->Program();
    const bool standsStill = vi->GetExecState() < kVIRuns;  // then nobody changes its values
    const uint64_t sizes[] = {vi->GetFPHeap() ? ObjHeapSize(vi->GetFPHeap()) : 0,
                              program && program->block ? program->block->Size() : 0,
                              program && program->space ? GetProgramMemory(*program->space, standsStill).Total() : 0};
    DlgSetCtrlValText(dialog, kFileSize, SizeText(hasFile && path.IsFile() ? path.Size(PathRef::kLogicalSize) : 0));
    for (int32_t i = 0; i < 3; i++) DlgSetCtrlValText(dialog, kPanelSize + i, SizeText(sizes[i]));
    DlgSetCtrlValText(dialog, kTotal, SizeText(sizes[0] + sizes[1] + sizes[2]));
    const DialogKey returnKey = {vkReturn, 0, 0};
    DlgSetHotKey(dialog, kOK, &returnKey, -1);
    DlgBoxLoop(dialog);
    DlgUnload(dialog);
    return kErrNone;
}
