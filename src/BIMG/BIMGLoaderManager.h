// Finds the loader of an image, or makes it. There is one for each image while anybody uses it: who holds it, who holds
// a BIMGLoaderManagerUser, and the packed library that came from it.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class BIMGLoader;
class LinkIdentity;
class LoadState;
class PathRef;

// Loaders live as long as one of these, and a little longer. On any thread.
class BIMGLoaderManagerUser {
public:
    BIMGLoaderManagerUser();
    ~BIMGLoaderManagerUser();
    BIMGLoaderManagerUser(const BIMGLoaderManagerUser&) = delete;
    BIMGLoaderManagerUser& operator=(const BIMGLoaderManagerUser&) = delete;
};

// Of a packed library, or of the application's own file: their identities have the path and the name of the file. Null
// when memory runs out.
std::shared_ptr<BIMGLoader> GetBIMGLoader(const LinkIdentity& image);
void RemoveBIMGLoader(const LinkIdentity& image);  // the next one reads the file again

// On the UI thread: everything in the image comes into memory; item is what it is loaded for. Nothing happens when the
// image is there already. *fallback: its items are to be loaded one by one.
MgErr LoadFromImage(const LinkIdentity& image, const LinkIdentity& item, LoadState& load, bool* fallback);
// The same for an item in a packed library; no error for others, and for those whose library is there.
MgErr LoadPackedLibraryOf(const LinkIdentity& item, LoadState& load);

// Items by their paths, which lead through the image's file: of an image that is in use, or of a packed library. Null,
// and 7, for paths that lead into none.
std::shared_ptr<BIMGLoader> FindImageOfItem(const PathRef& path);
MgErr OpenImageItem(const PathRef& path, uint32_t* file);  // as a resource file, which the caller closes
// Whether images are used at all: the setting "LoadFromBIMGIfPresent".
bool UsesImages();
