// Whether this engine runs compiled code that another version saved.
#pragma once
#include "qxrt/Loading.h"

// Why a VI does not load.
enum LoadCode : int32_t {
    kLoadOk = 0,
    kLoadNoFile = 2,  // that can be opened
    kLoadNoVersion = 8,
    kLoadNewerVersion = 9,
    kLoadOlderVersion = 10,
    kLoadConnectorPane = 12,
    kLoadDefaultData = 14,  // or the types of the program's data
    kLoadDataSpace = 15,
    kLoadDataSpaceLinks = 16,
    kLoadLinks = 17,
    kLoadNeedsCompiler = 20,
    kLoadBadCode = 22,
    kLoadFailed = 23,  // for want of memory, or a reason that no other code has
    kLoadUncompress = 38,
    kLoadKindSettings = 39,
    kLoadTags = 40,
    kLoadRefused = 41,  // by the target, or the user
    kLoadUnsupportedKind = 42,
    kLoadPanel = 45,
    kLoadCloneName = 46,
    kLoadNoCode = 47,  // it is kept apart, and not to be had
    kLoadSignature = 49,
    kLoadOwnLinks = 51,  // what its kind links by itself
    kLoadPackedVersion = 54,
    kLoadNoPackedLibrary = 55,
    kLoadNotInPackedLibrary = 56,
    kLoadOtherTarget = 57,
    kLoadNoSaveRecord = 58,
    kLoadLacksCode = 59,  // of a file that should hold everything
    kLoadContainerImage = 60,
    kLoadOlderIfAllowed = 61,  // told in place of kLoadOlderVersion: a setting lets it load
};
LoadCode SavedVersionLoadCode(uint32_t saved);
// force: as if loading of earlier versions were on.
bool IsVersionLoadable(uint32_t saved, uint32_t running, bool force = false);
