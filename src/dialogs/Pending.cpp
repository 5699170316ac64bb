#include "dialogs/Dialogs.h"
#include "dialogs/Help.h"
#include "dialogs/TimeDialog.h"

MgErr ShowVIPropertiesDialog(VirtualInstrument*) {
    return kErrNotSupported;
}
// The user cannot choose a time yet.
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
