// Reads facts about a VI from its file, without loading the VI. Paths may lead into archives. A missing resource gives
// an empty answer.
#pragma once
#include "qxrt/Paths.h"
#include "qxrt/Rectangles.h"

class QualifiedName;
class TagDataTable;

// Opens the resource file of a VI: its own, or one in memory when the VI lies in an archive. Close it like an archive.
MgErr OpenVIResFile(Path path, uint32_t* file);
// The libraries to which the VI belongs; having none is no error.
MgErr ReadVIOwners(uint32_t file, QualifiedName* names);

// Reads the text of the library with the VI's function blocks, in the form of library files. Null without an error for
// most VIs, which have none. The handle is the caller's.
MgErr ReadVIHiddenLibrary(Path path, UHandle* text);

struct VIDocumentation {  // each member may be null; handles are replaced
    PStr title = nullptr;
    LStrHandle* description = nullptr;
    Path* helpPath = nullptr;
    LStrHandle* helpTag = nullptr;
    LStrHandle* helpText = nullptr;
    bool* helpFlag = nullptr;
};
MgErr ReadVIDocumentation(Path path, const VIDocumentation& out);
MgErr ReadVIDocumentation(uint32_t file, const VIDocumentation& out);  // file: an open resource file
MgErr ReadVIMenuPath(Path path, Path* menu);          // the file of the VI's run-time menu; may be relative to the VI
MgErr ReadVITags(Path path, TagDataTable* tags);      // the named values that programs keep with the VI
MgErr ReadVIIcon(Path path, int32_t* image);          // the image is the caller's; 0 for none
MgErr ReadVIRevision(Path path, uint32_t* revision);  // kErrGeneric for a history in another form
MgErr ReadSavedVersionAndText(Path path, uint32_t* version, LStrHandle* text);  // text: the version as people know it
// Includes the names of the VI's libraries.
MgErr ReadVIQualifiedNameText(Path path, LStrHandle* name);
MgErr ReadVISignatures(Path path, uint8_t (*signature0)[16], uint8_t (*signature1)[16]);
MgErr ReadSavedPanelValue(Path path, Rect* bounds);  // the rectangle of the panel when it was saved
