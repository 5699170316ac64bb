// What a file tells of the VI in it, without loading it. Paths may lead into archives. What a file does not have is
// empty.
#pragma once
#include "qxrt/Paths.h"
#include "qxrt/Rectangles.h"

class QualifiedName;
class TagDataTable;

// The resource file of a VI: its own, or in memory when the VI lies in an archive. It is closed as an archive is.
MgErr OpenVIResFile(Path path, uint32_t* file);
MgErr ReadVIOwners(uint32_t file, QualifiedName* names);  // the libraries that the VI belongs to; none is no error

// The text of the library with the VI's function blocks, as libraries have it in files of their own. Null and no error
// when there is none, as mostly. The handle is the caller's.
MgErr ReadVIHiddenLibrary(Path path, UHandle* text);

struct VIDocumentation {  // each may be null; handles are replaced
    PStr title = nullptr;
    LStrHandle* description = nullptr;
    Path* helpPath = nullptr;
    LStrHandle* helpTag = nullptr;
    LStrHandle* helpText = nullptr;
    bool* helpFlag = nullptr;
};
MgErr ReadVIDocumentation(Path path, const VIDocumentation& out);
MgErr ReadVIDocumentation(uint32_t file, const VIDocumentation& out);  // of one that is open
MgErr ReadVIMenuPath(Path path, Path* menu);      // of the menus that it shows while it runs; may be relative to the VI
MgErr ReadVITags(Path path, TagDataTable* tags);  // the values with names that programs keep with it
MgErr ReadVIIcon(Path path, int32_t* image);      // the caller's; 0 for none
MgErr ReadVIRevision(Path path, uint32_t* revision);                            // 42 for a history of another form
MgErr ReadSavedVersionAndText(Path path, uint32_t* version, LStrHandle* text);  // the text as users know versions
MgErr ReadVIQualifiedNameText(Path path, LStrHandle* name);                     // with its libraries
MgErr ReadVISignatures(Path path, uint8_t (*signature0)[16], uint8_t (*signature1)[16]);
MgErr ReadSavedPanelValue(Path path, Rect* bounds);  // the rectangle that its panel had
