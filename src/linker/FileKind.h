// What kind of file a path names, as far as programs consist of such files.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class LinkIdentity;

enum FileKind : uint32_t {
    kNoFile = 0,
    kOtherFile = 1,
    kVIFile = 2,
    kControlFile = 3,
    kPolymorphicVIFile = 4,
    kProjectFile = 5,
    kLibraryFile = 6,
    kClassFile = 7,
    kXCtlFile = 8,   // a library that makes controls
    kXNodeFile = 9,  // a library that makes nodes
    kMenuFile = 14,
    kLibraryMenuFile = 15,
    kFileInClassFile = 19,  // a member that has no file of its own
    kStatechartFile = 20,
    kPackedLibraryFile = 23,
};
inline bool IsVIFileKind(uint32_t kind) {
    return kind >= kVIFile && kind <= kPolymorphicVIFile;
}
inline bool IsLibraryFileKind(uint32_t kind) {  // members have files of their own
    return (kind >= kLibraryFile && kind <= kXNodeFile) || kind == kStatechartFile;
}
bool IsTemplateFile(const std::string& name);        // VIs and controls that are opened as copies
uint32_t FileKindFromType(uint32_t type);            // type: of a file; other kinds come only as numbers
bool IsPolymorphicVI(const LinkIdentity& identity);  // looks in memory, or else in the file
