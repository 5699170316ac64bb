// The dialog in which the user chooses among the files that a packed library exports. For the UI thread.
#pragma once
#include <vector>

#include "mgcore/PathRef.h"

struct FileDialogRequest;

// staysInside becomes false when the user wants to look outside the library. Then the result, if there is one, is the
// place to begin there.
MgErr ChooseInPackedLibrary(const PathRef& library, const FileDialogRequest& request, std::vector<PathRef>* chosen,
                            bool* staysInside);
