// No panel runs as a dialog yet.
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "dialogs/Help.h"
#include "dialogs/TimeDialog.h"

MgErr ShowVIPropertiesDialog(VirtualInstrument*) {
    return kErrNotSupported;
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
