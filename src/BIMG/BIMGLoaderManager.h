// Finds or makes the loader of an image. Each image has one loader, which lives while somebody holds it, a
// BIMGLoaderManagerUser exists, or the packed library that came from it is in memory.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class BIMGLoader;
class LinkIdentity;
class LoadState;
class PathRef;

// Keeps loaders alive, and a little longer than itself. On any thread.
class BIMGLoaderManagerUser {
public:
    BIMGLoaderManagerUser();
    ~BIMGLoaderManagerUser();
    BIMGLoaderManagerUser(const BIMGLoaderManagerUser&) = delete;
    BIMGLoaderManagerUser& operator=(const BIMGLoaderManagerUser&) = delete;
};

// Finds or makes the loader of a packed library, or of the application's own file. The identity has the path and the
// name of the file. Null when memory runs out.
std::shared_ptr<BIMGLoader> GetBIMGLoader(const LinkIdentity& image);
void RemoveBIMGLoader(const LinkIdentity& image);  // the next GetBIMGLoader reads the file again

// Brings the whole image into memory, for the sake of one item. Nothing happens when it is there already. *fallback:
// the items must be loaded one by one. On the UI thread.
MgErr LoadFromImage(const LinkIdentity& image, const LinkIdentity& item, LoadState& load, bool* fallback);
// The same for an item in a packed library. Answers 0 for all other items.
MgErr LoadPackedLibraryOf(const LinkIdentity& item, LoadState& load);

// Find an item by its path, which leads through the image's file, in an image that is in use or in a packed library.
// Null, or 7, when the path leads into no image.
std::shared_ptr<BIMGLoader> FindImageOfItem(const PathRef& path);
MgErr OpenImageItem(const PathRef& path, uint32_t* file);  // opens a resource file, which the caller closes
// Whether images are used at all: the setting "LoadFromBIMGIfPresent".
bool UsesImages();
