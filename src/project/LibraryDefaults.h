// What libraries say of the logging of their shared variables when nobody has said anything else.
#pragma once
#include "libraries/ProjectDataItem.h"

class ILibraryPropertyBag;

const CProjectDataItem& GetLibraryDefaults();
// "/data" becomes "DB__data": what every database takes for a name.
std::string DatabaseNameFromPath(const std::string& path);
// Properties that nobody saves, with the defaults of databases.
HResult CreateDatabasePropertyBag(ILibraryPropertyBag** out);
