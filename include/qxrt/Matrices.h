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
 * codes; after one the matrix is empty. Indices that cannot be are no errors. The same matrix may be read
 * and changed by one call. */
#ifndef QXRT_MATRICES_H
#define QXRT_MATRICES_H

#include "qxrt/Kernels.h"

/* Selects rows or columns: the address of one index, or QX_ALL_INDICES, or null for the indices in the list, an
 * array with one dimension. All rows and all columns together select only the first column. */
#define QX_ALL_INDICES ((const int32_t*)~(size_t)0)

/* Declares a routine for both kinds of numbers. */
#define QX_MATRIX(name, real, complex)    \
    QX_EXPORT MgErr name##_Real real;     \
    QX_EXPORT MgErr name##_Complex complex
#define QX_MATRIX_ROUTINE(name, arguments) QX_MATRIX(name, arguments, arguments)

QX_MATRIX(RTGetMatrixElement, (UHandle matrix, int32_t row, int32_t column, double* out),
          (UHandle matrix, int32_t row, int32_t column, QXComplexD* out));
QX_MATRIX_ROUTINE(RTGetMatrixElements, (UHandle matrix, UHandle rowList, const int32_t* row, UHandle columnList,
                                        const int32_t* column, UHandle* out));
/* Gives the cells between the first and last row and column; null stands for the edges of the matrix. */
QX_MATRIX_ROUTINE(RTGetSubmatrix, (UHandle matrix, const int32_t* firstRow, const int32_t* lastRow,
                                   const int32_t* firstColumn, const int32_t* lastColumn, UHandle* out));
/* Gives a diagonal as one column. It starts at a row and a column; if only one is given and that is negative, it
 * stands for the other one, without its sign. */
QX_MATRIX_ROUTINE(RTGetMatrixDiagonal, (UHandle matrix, const int32_t* row, const int32_t* column, UHandle* out));

/* null keeps the number of rows or columns. A negative number empties the matrix. */
QX_MATRIX_ROUTINE(RTResizeMatrix, (UHandle * matrix, const int32_t* rows, const int32_t* columns));
QX_MATRIX_ROUTINE(RTTransposeMatrix, (UHandle * matrix)); /* complex numbers become their conjugates */

/* Append a value below the matrix as new rows, or right of it as new columns. */
QX_MATRIX(RTBuildMatrixAppendElem, (UHandle * matrix, const double* value, int32_t below),
          (UHandle * matrix, const QXComplexD* value, int32_t below));
QX_MATRIX_ROUTINE(RTBuildMatrixAppendVector, (UHandle * matrix, UHandle vector, int32_t below));
QX_MATRIX_ROUTINE(RTBuildMatrixAppendMatrix, (UHandle * matrix, UHandle source, int32_t below));

QX_MATRIX(RTSetMatrixElement,
          (UHandle * matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
           const double* value),
          (UHandle * matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
           const QXComplexD* value));
/* With one row and one column the source is copied as a block that begins there; otherwise its cells go to the
 * selected ones. */
QX_MATRIX_ROUTINE(RTSetMatrixElements, (UHandle * matrix, UHandle rowList, const int32_t* row, UHandle columnList,
                                        const int32_t* column, UHandle source));
QX_MATRIX(RTSetSubmatrixScalar,
          (UHandle * matrix, const int32_t* firstRow, const int32_t* lastRow, const int32_t* firstColumn,
           const int32_t* lastColumn, const double* value),
          (UHandle * matrix, const int32_t* firstRow, const int32_t* lastRow, const int32_t* firstColumn,
           const int32_t* lastColumn, const QXComplexD* value));
QX_MATRIX_ROUTINE(RTSetSubmatrix, (UHandle * matrix, const int32_t* firstRow, const int32_t* lastRow,
                                   const int32_t* firstColumn, const int32_t* lastColumn, UHandle source));
/* An impossible diagonal empties the matrix. If the values are a matrix, its only row or its first column is used. */
QX_MATRIX(RTSetMatrixDiagonalScalar, (UHandle * matrix, const int32_t* row, const int32_t* column, const double* value),
          (UHandle * matrix, const int32_t* row, const int32_t* column, const QXComplexD* value));
QX_MATRIX_ROUTINE(RTSetMatrixDiagonalVector,
                  (UHandle * matrix, const int32_t* row, const int32_t* column, UHandle vector));
QX_MATRIX_ROUTINE(RTSetMatrixDiagonal, (UHandle * matrix, const int32_t* row, const int32_t* column, UHandle source));

/* Exchanges an element of a vector with a buffer. An invalid index becomes -1. */
QX_EXPORT void VectorSwapReplaceElt(void* first, int64_t stride, int32_t elementSize, int32_t count, int32_t* index,
                                    void* buffer);

#endif
