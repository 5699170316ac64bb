/* Matrices of running programs: arrays with two dimensions, rows first, of doubles (_Real) or complex doubles
 * (_Complex). A null handle is a matrix without rows and columns.
 *
 *     UHandle matrix = NULL;
 *     const int32_t size = 3;
 *     const double one = 1;
 *     if (!RTResizeMatrix_Real(&matrix, &size, &size)) RTSetMatrixDiagonalScalar_Real(&matrix, NULL, NULL, &one);
 *
 * What changes a matrix takes the address of its handle variable, makes the matrix when there is none, and lets it grow
 * when places outside are written; new cells are 0. Cells that a source doesn't cover, and what is read outside, are
 * NaN. Indices and values by address may be null: the default that a line names, or the value 0. Results are error
 * codes; after one the matrix is empty. Indices that cannot be are no errors. */
#ifndef QXRT_MATRICES_H
#define QXRT_MATRICES_H

#include "qxrt/Kernels.h"

/* Selected rows or columns: the address of one index, QX_ALL_INDICES, or null for those of the list beside it, a
 * one-dimensional array. All rows and all columns together mean the first column only. */
#define QX_ALL_INDICES ((const int32_t*)~(size_t)0)

/* Each routine for both kinds of numbers. */
#define QX_MATRIX(name, real, complex)    \
    QX_EXPORT MgErr name##_Real real;     \
    QX_EXPORT MgErr name##_Complex complex
#define QX_MATRIX_ROUTINE(name, arguments) QX_MATRIX(name, arguments, arguments)

QX_MATRIX(RTGetMatrixElement, (UHandle matrix, int32_t row, int32_t column, double* out),
          (UHandle matrix, int32_t row, int32_t column, QXComplexD* out));
QX_MATRIX_ROUTINE(RTGetMatrixElements, (UHandle matrix, UHandle rowList, const int32_t* row, UHandle columnList,
                                        const int32_t* column, UHandle* out));
/* From the first to the last of both; all of the matrix when they are null. */
QX_MATRIX_ROUTINE(RTGetSubmatrix, (UHandle matrix, const int32_t* firstRow, const int32_t* lastRow,
                                   const int32_t* firstColumn, const int32_t* lastColumn, UHandle* out));
/* A diagonal as one column. It starts at a row and a column; a negative one alone means the other, without its sign. */
QX_MATRIX_ROUTINE(RTGetMatrixDiagonal, (UHandle matrix, const int32_t* row, const int32_t* column, UHandle* out));

/* Null: the number stays. A negative number empties the matrix. */
QX_MATRIX_ROUTINE(RTResizeMatrix, (UHandle * matrix, const int32_t* rows, const int32_t* columns));
QX_MATRIX_ROUTINE(RTTransposeMatrix, (UHandle * matrix)); /* complex numbers become their conjugates */

/* Below the matrix as new rows, or right of it as new columns. */
QX_MATRIX(RTBuildMatrixAppendElem, (UHandle * matrix, const double* value, int32_t below),
          (UHandle * matrix, const QXComplexD* value, int32_t below));
QX_MATRIX_ROUTINE(RTBuildMatrixAppendVector, (UHandle * matrix, UHandle vector, int32_t below));
QX_MATRIX_ROUTINE(RTBuildMatrixAppendMatrix, (UHandle * matrix, UHandle source, int32_t below));

QX_MATRIX(RTSetMatrixElement,
          (UHandle * matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
           const double* value),
          (UHandle * matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
           const QXComplexD* value));
/* With one row and one column the source is put there as a block; else its cells go to the selected ones. */
QX_MATRIX_ROUTINE(RTSetMatrixElements, (UHandle * matrix, UHandle rowList, const int32_t* row, UHandle columnList,
                                        const int32_t* column, UHandle source));
QX_MATRIX(RTSetSubmatrixScalar,
          (UHandle * matrix, const int32_t* firstRow, const int32_t* lastRow, const int32_t* firstColumn,
           const int32_t* lastColumn, const double* value),
          (UHandle * matrix, const int32_t* firstRow, const int32_t* lastRow, const int32_t* firstColumn,
           const int32_t* lastColumn, const QXComplexD* value));
QX_MATRIX_ROUTINE(RTSetSubmatrix, (UHandle * matrix, const int32_t* firstRow, const int32_t* lastRow,
                                   const int32_t* firstColumn, const int32_t* lastColumn, UHandle source));
/* A diagonal that cannot be empties the matrix. Values from a matrix are its only row, or its first column. */
QX_MATRIX(RTSetMatrixDiagonalScalar, (UHandle * matrix, const int32_t* row, const int32_t* column, const double* value),
          (UHandle * matrix, const int32_t* row, const int32_t* column, const QXComplexD* value));
QX_MATRIX_ROUTINE(RTSetMatrixDiagonalVector,
                  (UHandle * matrix, const int32_t* row, const int32_t* column, UHandle vector));
QX_MATRIX_ROUTINE(RTSetMatrixDiagonal, (UHandle * matrix, const int32_t* row, const int32_t* column, UHandle source));

/* Exchanges an element of a vector with a buffer. An index that is none becomes -1. */
QX_EXPORT void VectorSwapReplaceElt(void* first, int64_t stride, int32_t elementSize, int32_t count, int32_t* index,
                                    void* buffer);

#endif
