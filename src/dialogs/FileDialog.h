// The dialog in which the user chooses files and folders. For the UI thread.
#pragma once
#include <string>

#include "mgcore/PathRef.h"

struct FileDialogRequest {
    uint32_t options = 0;  // what may be chosen
    std::string prompt, pattern, patternLabel, buttonText;
    PathRef start;
};
constexpr MgErr kFileDialogCancelled = 43;
MgErr FileDialogSinglePath(const FileDialogRequest& request, PathRef* chosen);
