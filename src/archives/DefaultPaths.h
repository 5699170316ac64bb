// The folders that the application works with. They are found while the engine starts; most can be chosen by a setting,
// which counts when it names a folder that exists.
#pragma once
#include "mgcore/Path.h"

enum AppFolder : int32_t {
    kTempFolder,
    kDefaultDataFolder,  // the user's data
    kLibraryFolder,      // "vi.lib", "menus" and others lie there
    kUserLibFolder,
    kRVIFolder,
    kExamplesFolder,
    kFirstSharedFolder,   // where the folder that several products share was looked for last
    kSecondSharedFolder,  // that folder
    kErrorsFolder,        // error documents of several products
    kAppFolderCount
};
MgErr GetAppFolder(AppFolder folder, Path path);  // kErrNotFound when there is none
MgErr FLibDir(Path path);                         // the folder of libraries; the application's until the engine starts

MgErr InitDefaultPaths();  // kErrNotFound without a folder for temporary files
void ForgetDefaultPaths();
