// What the user can learn of a VI.
#include <cstdio>

#include "dialogs/Dialogs.h"
#include "execsys/CodeBlock.h"
#include "execsys/VIProgram.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "panel/KeyFocus.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// 1536 bytes become "1.5K", 0 bytes "-". The largest 64-bit count has 17 digits before the point,
// so the buffer has room for it.
static std::string SizeText(uint64_t bytes) {
    char text[40];
    snprintf(text, sizeof text, "%.1fK", double(bytes) / 1024);
    return bytes ? text : "-";
}

MgErr ShowVIPropertiesDialog(VirtualInstrument* vi) {
    enum Item : int32_t { kName = 1, kPlace, kFileSize, kPanelSize, kCodeSize, kDataSize, kTotal, kOK };
    constexpr int32_t kPlaceTexts = 319, kNotSaved = 1;
    if (!vi) return kErrBadArg;
    if (ObjectHeap* const panel = vi->GetFPHeap()) ClearKeyFocus(panel);
    // OK and closing end the dialog alike, since nothing is read back from it.
    const auto handle = [](WEvent* event, ObjectHeap* dialog, void*) {
        if (event->what == weDlgCancel || (ItemHasChanged(*event) && ItemEventOf(*event).item == kOK))
            DlgQuit(dialog, 0);
        return 0;
    };
    ObjectHeap* const dialog = LoadEngineDialog(3600, handle, nullptr);
    if (!dialog) return kErrNoMemory;
    const PathRef path(vi->Identity().GetPath());
    // A valid path without any parts counts as not saved, too.
    const bool hasFile = path.IsAPath() && path.Depth();
    DlgSetCtrlValText(dialog, kName, vi->Identity().GetDisplayString());
    DlgSetCtrlValText(dialog, kPlace, hasFile ? path.ToString() : GetAppIndString(kPlaceTexts, kNotSaved));
    const VIProgram* const program = vi->Program();
    // In the order of kPanelSize, kCodeSize and kDataSize, because the loop below adds its index
    // to kPanelSize. A part that the VI lacks counts as 0 and is shown as "-".
    const uint64_t sizes[] = {vi->GetFPHeap() ? ObjHeapSize(vi->GetFPHeap()) : 0,
                              program && program->block ? program->block->Size() : 0,
                              program && program->space ? program->space->Size() : 0};
    // The size is only asked for when the file is there; otherwise 0 makes the text "-".
    DlgSetCtrlValText(dialog, kFileSize, SizeText(hasFile && path.IsFile() ? path.Size(PathRef::kLogicalSize) : 0));
    for (int32_t i = 0; i < 3; i++) DlgSetCtrlValText(dialog, kPanelSize + i, SizeText(sizes[i]));
    // The size of the file isn't part of the total, which is about memory.
    DlgSetCtrlValText(dialog, kTotal, SizeText(sizes[0] + sizes[1] + sizes[2]));
    const DialogKey returnKey = {vkReturn, 0, 0};
    DlgSetHotKey(dialog, kOK, &returnKey, -1);
    DlgBoxLoop(dialog);
    DlgUnload(dialog);
    return kErrNone;
}
