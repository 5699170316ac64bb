// In which the user chooses among the files that a packed library exports. For the UI thread.
#pragma once
#include <vector>

#include "mgcore/PathRef.h"

struct FileDialogRequest;

// staysInside turns false when the user wants to look elsewhere: what was chosen is where he begins then, if anything.
MgErr ChooseInPackedLibrary(const PathRef& library, const FileDialogRequest& request, std::vector<PathRef>* chosen,
                            bool* staysInside);
