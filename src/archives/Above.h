// What VI archives ask of the user.
#pragma once
#include "mgcore/MgTypes.h"

class PathRef;

// The changes of an archive could not be written back, because of the error. They lie in a file of their own, and the
// user may choose a folder for it. From any thread; nobody waits for him.
void OfferRescuedArchive(const PathRef& rescued, const PathRef& archive, MgErr why);
