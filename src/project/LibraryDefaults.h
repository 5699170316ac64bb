// The default settings of libraries for the logging of their shared variables.
#pragma once
#include "libraries/ProjectDataItem.h"

class ILibraryPropertyBag;

const CProjectDataItem& GetLibraryDefaults();
// Makes a name that every database accepts: "/data" becomes "DB__data".
std::string DatabaseNameFromPath(const std::string& path);
// Makes a property bag with the defaults for databases. Nothing in it is saved.
HResult CreateDatabasePropertyBag(ILibraryPropertyBag** out);
