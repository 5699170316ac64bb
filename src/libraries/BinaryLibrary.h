// Libraries as images hold them: the elements of their files, without texts. Strings, identities and paths are numbers
// in the tables of the image. All is big-endian.
//
//     0x8F219B25 | u32 format, 2 | u32 version of the library's file | the root element
//
//     element: u32 kind | u32 URL, identity, type, name | u32 children, and the bytes of all of them |
//              u32 properties, and their bytes | children | properties
//     property: u32 name | u8 type, as qxProjectPropType | value
//
// Each child and each property has its length in front.
#pragma once
#include <memory>
#include <span>

#include "libraries/ProjectData.h"

class ObjectConsolidatorReader;

// Makes the same document that would be read from the library's own file, whose path is given. kErrPastEnd: damaged.
MgErr ReadBinaryLibrary(std::span<const uint8_t> bytes, const ObjectConsolidatorReader& tables, const PathRef& path,
                        std::shared_ptr<CProjectData>* document);
