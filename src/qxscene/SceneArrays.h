// What the properties of three-dimensional scenes need of pictures and matrices.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxscene/SceneInterface.h"

// The bytes of a row of pixels. Those of 1, 4 and 8 bits a pixel fill whole 16-bit words. -1: another depth, or too
// wide.
int32_t SceneImageRowBytes(int32_t width, uint32_t depth);

// A 4 x 4 array of SGL, with element (c, r) in row r and column c. On an error, as without a matrix, there is none.
MgErr SceneMatrixToArray(UHandle* array, const SceneMatrix* matrix);
