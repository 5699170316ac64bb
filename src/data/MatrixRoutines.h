// Matrix routines that only compiled code calls. They append real numbers to a matrix of complex ones.
#pragma once
#include "qxrt/Matrices.h"

MgErr RTBuildMatrixAppendElem_RealToComplex(UHandle* matrix, const double* value, int32_t below);
MgErr RTBuildMatrixAppendVector_RealToComplex(UHandle* matrix, UHandle vector, int32_t below);
MgErr RTBuildMatrixAppendMatrix_RealToComplex(UHandle* matrix, UHandle source, int32_t below);
