// Paths as a document's file holds them: relative to the document, so that a project can move with its files. The file
// itself counts as a step: "../Main.vi" lies beside the document. Old releases wrote "Main.vi" for that.
//
// Paths that begin with a symbolic folder, as "<vilib>", and addresses such as "http://..." are the same on both sides.
// All answer false, and change nothing, when the text cannot be converted.
#pragma once
#include <string>

class CProjectData;

// Converts the platform's path text.
bool MakeStoredPath(CProjectData& document, const std::string& text, std::string* stored);
bool ResolveStoredPath(CProjectData& document, const std::string& stored, std::string* text);  // converts it back

// The same for properties, which hold platform-independent text in memory, too.
bool MakeStoredPathProperty(CProjectData& document, const std::string& text, std::string* stored);
bool ResolveStoredPathProperty(CProjectData& document, const std::string& stored, std::string* text);
