// Writes a document as the XML of its file.
#pragma once
#include "libraries/ProjectData.h"

// version: the release that is to read the file; the document takes it over. Fails when the text could not be read
// again, for instance because of broken XML in a property.
HResult WriteDocument(CProjectData& document, uint32_t version, std::string* text);
// Names of files and texts of programs may contain bytes that XML can't hold. They are replaced, since one of them must
// not keep a whole project from being saved.
std::string ReplaceForbidden(const std::string& text);
