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
bool FindOnlineHelp(VirtualInstrument& vi, OnlineHelp* help);  // false: there is none, or it is missing
MgErr OpenOnlineHelp(const OnlineHelp& help);

// The application has topics for its errors and its dialogs, too: texts by the same numbers as these.
enum class HelpTopics : int32_t { kNodes, kErrors, kDialogs, kOtherNodes };
MgErr GetAltHelpTagFromRsc(std::string* tag, int32_t id, HelpTopics kind);

// In the user's browser or, for a VI, as a program of that context. 53 for files of other types.
MgErr HelpOpenDocument(const PathRef& document, const std::string& topic, uint64_t context = 0);
// Documents that may have been installed for the engine itself, in the application's help folder: by their places in
// two lists of the application's texts, from 0, which is that of the menu. Not-a-path for what isn't there.
enum class HelpList : int32_t { kUsual = 30001, kRunTime = 30004 };
PathRef GetHelpPath(int32_t number, HelpList list = HelpList::kUsual);
constexpr int32_t kMainHelp = 0;  // what the menu opens
// The pages in "guide.x" are one book when "guide_attributes.xml" lies beside that folder.
bool IsHelpBook(const PathRef& folder);

// The real path of a document that is named by a symbolic folder, or relative to the folder of base. Behind "#" there
// may be a place in it. False: there is no such file.
bool ResolveHelpPath(PathRef* document, const PathRef& base);
