// Whether this engine runs compiled code that another version saved.
#pragma once
#include "qxrt/Loading.h"

// Why a VI does not load.
enum LoadCode : int32_t {
    kLoadOk = 0,
    kLoadNewerVersion = 9,
    kLoadOlderVersion = 10,
};
LoadCode SavedVersionLoadCode(uint32_t saved);
// force: as if loading of earlier versions were on.
bool IsVersionLoadable(uint32_t saved, uint32_t running, bool force = false);
