// What the linker asks of the floors above: of the user, who may see how far a load is, and knows where files have
// gone.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class LinkIdentity;
class LinkObj;
class LoadState;
class PathRef;
class VirtualInstrument;

enum LoadStep : uint32_t {
    kLoadsItem = 1,
    kSearchesFile = 2,
    kLoadsProjectItem = 5,
    kLoadEnds = 7,  // a step that comes later opens the window again
};
enum ProgressAnswer : int32_t {  // kNothingStops and what is not here: go on
    kNothingStops = -1,
    kNobodySees = 1,
    kSkipSearch = 3,
    kBrowseForFile = 4,
    kStopLoad = 5,
    kStopItem = 6,      // with all that follows; what has been loaded stays
    kSearchNoMore = 7,  // nor ask, for the rest of the load
};
// Events are handled meanwhile.
int32_t PostLoadProgress(LoadStep step, const LinkIdentity& item, const PathRef& path);
void StartLoadProgress();
void EndLoadProgress();

// A file that the host of this real-time target has sent, for a program that he sent, too. By its path there, or else
// by its name. Not-a-path for others.
PathRef FindSentFile(const LinkIdentity& wanted, bool byName);
// Where a file is that no search has found. 7: nobody can be asked; 43: the user gives up.
MgErr AskForMissingFile(const LinkIdentity& wanted, uint32_t fileType, PathRef* chosen);
bool AsksAgainAfter(MgErr err, const PathRef& chosen);  // the file was none of that kind

// A control of a panel, and the control VI that defines its type; null for none.
void SetTypeDefinition(BasicObject& control, VirtualInstrument* definition);
// Draws it again after a change of the definition. False: its type is another one.
bool ShowTypeDefinition(BasicObject& control, const VirtualInstrument& definition);

// The class in whose file the item lies, as the control with its data does. False for items that have files of their
// own.
bool LoadClassAround(MgErr* err, const LinkIdentity& item, LoadState& load);

// The parts of programs that call a method by the class of a value. None for other items.
std::vector<LinkObj*> ListCallersByClass(const LinkObj& method);

// A class of which there are values still: it stays when all that used it has gone, but not what it uses itself.
bool IsKeptForValues(const LinkObj& object);
