// The dialog in which the user chooses files and folders. For the UI thread.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "dialogs/FileFilters.h"
#include "mgcore/PathRef.h"

enum FileDialogOptions : uint32_t {
    kOpensArchives = 0x1,  // archives of VIs are opened like folders
    kMakesFolders = 0x2,
    kMakesArchives = 0x4,
    kChoosesFiles = 0x8,
    kChoosesFolders = 0x10,
    kChoosesArchives = 0x20,
    kChangesFolder = 0x40,  // otherwise the user stays in the first folder
    kForSaving = 0x80,      // asks before an existing file is chosen
    kMustExist = 0x100,
    kCannotCancel = 0x200,
    kInSecondFolder = 0x400,  // uses the folder remembered for programs, not that for the engine's own dialogs
    kChoosesOne = 0x4000,
    kKnownTypesOnly = 0x8000,
    kOpensZips = 0x10000,
    kChoosesZips = 0x20000,
    kOpensPackedLibraries = 0x40000,  // shows the files that they export, in a dialog of their own
};
struct FileDialogRequest {
    uint32_t options = kChoosesFiles | kChangesFolder | kMustExist | kChoosesOne;
    // pattern: several patterns are separated by semicolons. Without one, the first of the filters counts; without
    // filters all files are shown, and the name of an existing file gives its extension to typed names.
    std::string prompt, pattern, patternLabel, buttonText, name, typeName;
    int32_t filters = kNoFileFilters;
    PathRef start;  // a folder, or an item in one
    std::function<bool(const PathRef& file)> shows;
    bool opensOverOthers = false;  // for a request that can't wait until another dialog has closed
};
// kErrIO: another file dialog is open.
MgErr FileDialog(const FileDialogRequest& request, std::vector<PathRef>* chosen);
MgErr FileDialogSinglePath(const FileDialogRequest& request, PathRef* chosen);
bool FileDialogIsOpen();

// The folder that a dialog begins with when the request names none.
PathRef GetDefaultDialogDirectory();
MgErr SetDefaultDialogDirectory(const PathRef& folder);  // kErrNotFound: the folder doesn't exist
void SaveRecentFolders();                                // writes them into the settings when the engine ends
