#include "dialogs/Help.h"

// There are no help documents.
bool HelpDocumentExists(int32_t) {
    return false;
}
MgErr OpenHelpTopic(int32_t, const char*) {
    return kErrNotSupported;
}
