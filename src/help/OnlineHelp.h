// Documents that explain VIs and what programs bring along: pages of the help folder, other files, pages of the web.
// The engine ships none. For the UI thread.
#pragma once
#include "mgcore/PathRef.h"

class VirtualInstrument;

// What a VI's author has named: a document with a topic, or the URL of a page.
struct OnlineHelp {
    PathRef document;
    std::string topic, url;
};
bool FindOnlineHelp(const VirtualInstrument& vi, OnlineHelp* help);  // false: there is none, or it is missing
MgErr OpenOnlineHelp(const OnlineHelp& help);

// In the user's browser or, for a VI, as a program. 53 for files of other types.
MgErr HelpOpenDocument(const PathRef& document, const std::string& topic);
// The real path of a document that is named by a symbolic folder, or relative to the folder of base. Behind "#" there
// may be a place in it. False: there is no such file.
bool ResolveHelpPath(PathRef* document, const PathRef& base);
