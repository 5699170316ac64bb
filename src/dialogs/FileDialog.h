// The dialog in which the user chooses files and folders. For the UI thread.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "dialogs/FileFilters.h"
#include "mgcore/PathRef.h"

enum FileDialogOptions : uint32_t {
    kOpensArchives = 0x1,  // of VIs, as if they were folders
    kMakesFolders = 0x2,
    kMakesArchives = 0x4,
    kChoosesFiles = 0x8,
    kChoosesFolders = 0x10,
    kChoosesArchives = 0x20,
    kChangesFolder = 0x40,  // else the user stays in the one where it begins
    kForSaving = 0x80,      // asks before a file is to be replaced
    kMustExist = 0x100,
    kCannotCancel = 0x200,
    kInSecondFolder = 0x400,  // there are two that are remembered: of the engine's own dialogs, and of programs'
    kChoosesOne = 0x4000,
    kKnownTypesOnly = 0x8000,
    kOpensZips = 0x10000,
    kChoosesZips = 0x20000,
    kOpensPackedLibraries = 0x40000,  // in a dialog of their own, for what they export
};
struct FileDialogRequest {
    uint32_t options = kChoosesFiles | kChangesFolder | kMustExist | kChoosesOne;
    // Patterns stand between semicolons. Without a pattern the first of the filters counts, or else all files show;
    // then the name of another file gives typed names their ending.
    std::string prompt, pattern, patternLabel, buttonText, name, typeName;
    int32_t filters = kNoFileFilters;
    PathRef start;  // a folder, or something in one
    std::function<bool(const PathRef& file)> shows;
    bool opensOverOthers = false;  // what can't wait until another one has closed
};
MgErr FileDialog(const FileDialogRequest& request, std::vector<PathRef>* chosen);  // 6 while another one is open
MgErr FileDialogSinglePath(const FileDialogRequest& request, PathRef* chosen);
bool FileDialogIsOpen();

// Where it begins when nobody says so.
PathRef GetDefaultDialogDirectory();
MgErr SetDefaultDialogDirectory(const PathRef& folder);  // 7 when it does not exist
void SaveRecentFolders();                                // in the settings; when the engine ends
