// Loads and opens what a built application has in its own file.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"

class BIMGLoader;
class PathRef;

// Loads the image in the program's file, with all its VIs. Panels are read from it later, so the caller keeps the
// image. Error kErrNotFound: there is none. whyNot: gets the VI that has failed, and the reason, when it is a VI.
MgErr LoadOwnImage(const PathRef& program, uint64_t context, std::shared_ptr<BIMGLoader>* image,
                   std::string* whyNot = nullptr);
// Opens the items that the image exports, each as OpenInstrument does. Answers the error of the last one.
MgErr LoadItemsInBIMGEXE(const BIMGLoader& image, uint64_t flags);
