// What a built application has in its own file.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class BIMGLoader;
class PathRef;

// The image in the file comes into memory, with all its VIs. Panels are read from it later: who holds it keeps it at
// hand. 7: there is none.
MgErr LoadOwnImage(const PathRef& program, uint64_t context, std::shared_ptr<BIMGLoader>* image);
// Opens the items that the image gives to others, each as OpenInstrument does. The error of the last one.
MgErr LoadItemsInBIMGEXE(const BIMGLoader& image, uint64_t flags);
