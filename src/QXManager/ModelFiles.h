// Reads files with bodies of controls, which replace the built-in ones: see SolidModels.h. Any mistake in a file makes
// it useless.
//
//     ptc   u32 patches | each: u32 0 or 1 | 16 or 15 points                    little-endian; a point is 3 floats
//                               another kind, which isn't drawn: nothing more
//     pat   the same as text, with blanks between the numbers
//     3ds   chunks: u16 type | u32 size with these 6 bytes | data, or chunks within it
//           4D4D, 3D3D, 4100 have chunks alone | 4000 begins with a name, which ends with 0
//           4110 u16 points | points         4120 u16 faces | each: u16 corners[3], flags
//                within it: 4150 u32 for each face: those that share a bit are smooth where they meet
#pragma once
#include <string_view>

struct SolidModel;

// lift: the height of the lowest point above the ground, in hundredths of the file's unit.
bool ReadPatchModel(std::string_view file, bool isText, float lift, SolidModel* model);
bool ReadMeshModel(std::string_view file, SolidModel* model);
