// What the linker asks of the floors above, which know the user and the places to which files have moved.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class LinkIdentity;
class LinkObj;
class LinkRef;
class LoadState;
class PathRef;
class VirtualInstrument;

enum LoadStep : uint32_t {
    kLoadsItem = 1,
    kSearchesFile = 2,
    kLoadsProjectItem = 5,
    kLoadEnds = 7,  // the progress window is closed; a later step opens it again
};
enum ProgressAnswer : int32_t {  // the load goes on after kNothingStops and after answers that aren't listed here
    kNothingStops = -1,
    kNobodySees = 1,
    kSkipSearch = 3,
    kBrowseForFile = 4,
    kStopLoad = 5,
    kStopItem = 6,      // and all that follows; what has been loaded stays
    kSearchNoMore = 7,  // nor ask the user, for the rest of the load
};
// Shows the user how far the load is, and answers what he wants: see ProgressAnswer. Events are handled meanwhile.
int32_t PostLoadProgress(LoadStep step, const LinkIdentity& item, const PathRef& path);
void StartLoadProgress();
void EndLoadProgress();

// Finds a file that this real-time target has got from its host, for a program that came from there, too: by its path
// on the host, or else by its name. Not-a-path when there is none.
PathRef FindSentFile(const LinkIdentity& wanted, bool byName);
// Asks the user for a file that no search has found. Error kErrNotFound: nobody can be asked; kErrCancelled: the user
// gives up.
MgErr AskForMissingFile(const LinkIdentity& wanted, uint32_t fileType, PathRef* chosen);
bool AsksAgainAfter(MgErr err, const PathRef& chosen);  // the chosen file isn't of the wanted kind

MgErr LoadPanelHeap(VirtualInstrument& vi);  // loads the panel of a VI in memory from its file, unless it is loaded
// Keeps the path of the menu file that the VI's file names; call it before the VI leaves that file.
void KeepMenuFile(VirtualInstrument& vi);

// Connects a control of a panel with the control VI that defines its type; null: with none.
void SetTypeDefinition(BasicObject& control, VirtualInstrument* definition);
// Draws the control again after a change of its definition. False: its type is another one now.
bool ShowTypeDefinition(BasicObject& control, const VirtualInstrument& definition);

// Loads the class whose file contains the item, such as the control with the data of a class. False for items with
// files of their own.
bool LoadClassAround(MgErr* err, const LinkIdentity& item, LoadState& load);

// The parts of programs that call a method by the class of a value. Empty for other items.
std::vector<LinkObj*> ListCallersByClass(const LinkObj& method);
bool IsForOtherClassVersion(const LinkRef& ref);  // a VI refers to a class, and was compiled for another version of it

// Whether the object is a class of which there are still values. It stays when all its users have gone, but the items
// that it uses don't.
bool IsKeptForValues(const LinkObj& object);
