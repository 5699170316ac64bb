// The help that belongs to a VI: what its author has named, or the page of the engine's own book for one of its
// dialogs. For the UI thread.
#pragma once
#include "mgcore/PathRef.h"

class VirtualInstrument;

struct OnlineHelp {  // a document with a topic, or the URL of a page
    PathRef document;
    std::string topic, url;
};
bool FindOnlineHelp(VirtualInstrument& vi, OnlineHelp* help);  // false: there is none, or it is missing
MgErr OpenOnlineHelp(const OnlineHelp& help);

// The application has topics for its errors and its dialogs, too: texts by the same numbers as these.
enum class HelpTopics : int32_t { kNodes, kErrors, kDialogs, kOtherNodes };
MgErr GetAltHelpTagFromRsc(std::string* tag, int32_t id, HelpTopics kind);
