// What programs may ask the user for: a file, a folder, either; one that exists, a new one, either; in archives or not.
// Each has a place in a list, which programs choose it by, and a code, which panels and code keep.
#pragma once
#include <cstdint>

constexpr int32_t kFileDialogModes = 21;

int32_t FileDialogModeCode(int32_t index);  // these take what there isn't for a file, old or new
int32_t FileDialogModeIndex(int32_t code);
uint32_t FileDialogFlagsForCode(int32_t code);  // FileDialogOptions
