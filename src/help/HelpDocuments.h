// Documents for users, and how they open: pages of the help folder, other files, pages of the web, VIs. The engine
// ships none. For the UI thread.
#pragma once
#include "mgcore/PathRef.h"

// In the user's browser or, for a VI, as a program of that context. kErrNotSupported for files of other types.
MgErr HelpOpenDocument(const PathRef& document, const std::string& topic, uint64_t context = 0);
MgErr OpenHelpPage(const std::string& url, const std::string& topic);
// Documents may be named by a symbolic folder, or relative to the folder of base, with a place in them behind "#"; or
// by a book of the help folder, of which the topic is a page. They get their real paths. False: there is no such file.
bool FindHelpDocument(PathRef* document, std::string* topic, const PathRef& base);

// Documents that may have been installed for the engine itself, in the application's help folder: by their places in
// two lists of the application's texts, from 0, which is that of the menu. Not-a-path for what isn't there.
enum class HelpList : int32_t { kUsual = 30001, kRunTime = 30004 };
PathRef GetHelpPath(int32_t number, HelpList list = HelpList::kUsual);
constexpr int32_t kMainHelp = 0;  // what the menu opens
// The pages in "guide.x" are one book when "guide_attributes.xml" lies beside that folder.
bool IsHelpBook(const PathRef& folder);
