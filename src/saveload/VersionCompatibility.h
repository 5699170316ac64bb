// Tells whether this engine runs compiled code from other versions.
#pragma once
#include "qxrt/Loading.h"

// The reasons why a VI does not load.
enum LoadCode : int32_t {
    kLoadOk = 0,
    kLoadNoFile = 2,  // no file can be opened
    kLoadNoVersion = 8,
    kLoadNewerVersion = 9,
    kLoadOlderVersion = 10,
    kLoadConnectorPane = 12,
    kLoadDefaultData = 14,  // the default values, or their types
    kLoadDataSpace = 15,
    kLoadDataSpaceLinks = 16,
    kLoadLinks = 17,
    kLoadNeedsCompiler = 20,
    kLoadBadCode = 22,
    kLoadFailed = 23,  // memory has run out, or no other code fits
    kLoadUncompress = 38,
    kLoadKindSettings = 39,
    kLoadTags = 40,
    kLoadRefused = 41,  // the target refuses the VI, or the load was cancelled
    kLoadUnsupportedKind = 42,
    kLoadPanel = 45,
    kLoadCloneName = 46,
    kLoadNoCode = 47,  // the code is kept apart, and can't be found
    kLoadSignature = 49,
    kLoadOwnLinks = 51,  // links that VIs of some kinds have in addition
    kLoadPackedVersion = 54,
    kLoadNoPackedLibrary = 55,
    kLoadNotInPackedLibrary = 56,
    kLoadOtherTarget = 57,
    kLoadNoSaveRecord = 58,
    kLoadLacksCode = 59,  // the file has no code, though it should hold everything
    kLoadContainerImage = 60,
    kLoadOlderIfAllowed = 61,  // replaces kLoadOlderVersion when a setting would let the VI load
    kLoadVariableNodes = 62,   // or references to script files
};
LoadCode SavedVersionLoadCode(uint32_t saved);
// force: allows older versions whatever the setting says.
bool IsVersionLoadable(uint32_t saved, uint32_t running, bool force = false);
