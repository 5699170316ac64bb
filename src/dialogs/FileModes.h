// The modes of a program's file dialog: for a file, a folder, or either; for existing ones, new ones, or either; within
// archives or not. Each mode has an index, by which programs choose it, and a code, which panels and compiled code
// contain.
#pragma once
#include <cstdint>

constexpr int32_t kFileDialogModes = 21;

int32_t FileDialogModeCode(int32_t index);  // for both: unknown numbers mean a file that may be old or new
int32_t FileDialogModeIndex(int32_t code);
uint32_t FileDialogFlagsForCode(int32_t code);  // answers bits of FileDialogOptions
