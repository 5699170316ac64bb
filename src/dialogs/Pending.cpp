// No panel runs as a dialog yet.
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "dialogs/Help.h"
#include "dialogs/TimeDialog.h"

void DlgDispatchEvent(ObjectHeap*, DoitStep, uint32_t, ActionRecord*, uint32_t) {}
bool DlgDispatchMouseEvent(ObjectHeap*, DoitStep, const WEvent&, uint32_t) {
    return false;
}
bool DlgDispatchKeyEvent(ObjectHeap*, const WEvent&) {
    return false;
}
MgErr ShowVIPropertiesDialog(VirtualInstrument*) {
    return kErrNotSupported;
}
bool PanelFocusOnClick(const ObjectHeap*) {
    return false;
}
int32_t DlgFilterVIEvents(WEvent*, ObjectHeap*) {
    return 0;
}

// The user cannot choose a file yet.
MgErr FileDialogSinglePath(const FileDialogRequest&, PathRef*) {
    return kFileDialogCancelled;
}

// Nor a time.
MgErr PickTimeDialog(std::string_view, ATime128*) {
    return kTimeDialogCancelled;
}

// There are no help documents.
bool HelpDocumentExists(int32_t) {
    return false;
}
MgErr OpenHelpTopic(int32_t, const char*) {
    return kErrNotSupported;
}
