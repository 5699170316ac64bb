// Writes a document as the XML of its file.
#pragma once
#include "libraries/ProjectData.h"

// version: of the release that is to read it, which becomes the document's. Fails when the text could not be read
// again, as with control characters or broken XML in a property.
HResult WriteDocument(CProjectData& document, uint32_t version, std::string* text);
