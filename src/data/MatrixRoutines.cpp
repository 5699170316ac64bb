/*
 * Reads, builds and changes matrices of doubles or complex numbers that live in resizable handles.
 * A matrix has a header with its row and column counts, followed by its cells row by row.
 * Templates do the work, and MATRIX_ROUTINES turns them into exported functions for both kinds of
 * numbers. Writing past the end of a matrix makes it grow, with 0 in cells that are not written,
 * while reading outside gives NaN. A Cells view goes stale when its handle is resized, so a new
 * one is made after a resize. A failed resize leaves the matrix empty and returns the error code.
 */
#include "data/MatrixRoutines.h"

#include <algorithm>
#include <cstring>

#include "data/ArrayRoutines.h"
#include "mgcore/FloatingPointConstants.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDKinds.h"

namespace {

constexpr size_t kHeader = 8;  // the size of the header in matrices and vectors

// Gives the element type code for the resize calls. The general form answers with the code of
// double for every type, so a new cell type needs its own specialization.
template <class T>
constexpr int32_t kCode = kTCFloat64;
template <>
constexpr int32_t kCode<QXComplexD> = kTCComplex128;

template <class T>
T NaN() {
    if constexpr (sizeof(T) == sizeof(double))
        return FPConstDoubleNaN();
    else
        return {FPConstDoubleNaN(), FPConstDoubleNaN()};
}
// Copies a value of the same kind, or makes a complex number from a real one: 5 becomes {5, 0}.
template <class T, class S>
T From(const S& value) {
    if constexpr (sizeof(T) == sizeof(S))
        return value;
    else
        return {value, 0};
}
// A scalar that is left out counts as 0. The result is a copy, so a later resize of the matrix
// can't change it.
template <class T>
T ValueOr0(const T* value) {
    return value ? *value : T{};
}

// The cells of a matrix. Valid until its handle is resized.
template <class T>
struct Cells {
    T* at = nullptr;
    int64_t rows = 0, columns = 0;

    // A null handle gives 0 by 0 cells, and a negative size counts as 0, so loops over the cells
    // need no further checks.
    explicit Cells(UHandle matrix) {
        if (!matrix || !*matrix) return;
        at = reinterpret_cast<T*>(*matrix + kHeader);
        rows = std::max(ArraySizes(matrix)[0], 0);
        columns = std::max(ArraySizes(matrix)[1], 0);
    }
    bool Has(int64_t row, int64_t column) const { return row >= 0 && row < rows && column >= 0 && column < columns; }
    T& operator()(int64_t row, int64_t column) const { return at[row * columns + column]; }
    T Read(int64_t row, int64_t column) const { return Has(row, column) ? (*this)(row, column) : NaN<T>(); }
    // Reads a part of a row; NaN outside of the matrix.
    void ReadRow(int64_t row, int64_t column, T* to, int64_t count) const {
        const bool inside = row >= 0 && row < rows;
        // Splits the request into NaN before column 0, existing cells, and NaN after the last
        // column. With 4 columns, column = -1 and count = 6, before is 1, covered is 4 and one NaN
        // is left for the end. A row outside of the matrix puts the whole count into before.
        const int64_t before = inside ? std::clamp<int64_t>(-column, 0, count) : count;
        const int64_t covered = std::clamp<int64_t>(columns - (column + before), 0, count - before);
        std::fill_n(to, before, NaN<T>());
        if (covered) std::memcpy(to + before, &(*this)(row, column + before), covered * sizeof(T));
        std::fill_n(to + before + covered, count - before - covered, NaN<T>());
    }
};

template <class T>
struct Vector {
    const T* at = nullptr;
    int64_t count = 0;

    explicit Vector(UHandle vector) {
        if (!vector || !*vector) return;
        at = reinterpret_cast<const T*>(*vector + kHeader);
        count = std::max(*ArraySizes(vector), 0);
    }
};

// Sizing.

// Sets the size of a matrix. Its cells then have no meaningful order. After an error the matrix is empty.
template <class T>
MgErr SetSize(UHandle* matrix, int64_t rows, int64_t columns, MgErr err = kErrNone) {
    // The header stores 32-bit sizes, so larger ones are refused as a lack of memory. An error
    // handed in by the caller takes the same way and empties the matrix.
    if (std::max(rows, columns) > INT32_MAX) err = kErrNoMemory;
    if (!err) err = NumericArrayResize(kCode<T>, 2, matrix, static_cast<size_t>(rows) * static_cast<size_t>(columns));
    if (!matrix || !*matrix) return err;
    if (err) {
        rows = columns = 0;
        NumericArrayResize(kCode<T>, 2, matrix, 0);
    }
    ArraySizes(*matrix)[0] = static_cast<int32_t>(rows);
    ArraySizes(*matrix)[1] = static_cast<int32_t>(columns);
    return err;
}
template <class T>
MgErr Empty(UHandle* matrix, MgErr err = kErrNone) {
    return SetSize<T>(matrix, 0, 0, err);
}

// A matrix may be written from its own cells: then they are read from a copy.
MgErr KeepSource(UHandle* source, const UHandle* written, AutoDSHandle<>* copy) {
    // Only the same handle is treated as shared. The source is then switched to the copy, which
    // the caller's AutoDSHandle owns, so the caller must keep that object until it has finished
    // reading.
    if (!*source || !written || *written != *source) return kErrNone;
    const MgErr err = DSCopyHandle(copy->Var(), *source);
    *source = copy->Get();
    return err;
}

// Resizes a matrix. Cells keep their row and column, and new ones are 0. Rows are moved within the block, in an order
// in which none overwrites another.
template <class T>
MgErr ResizeMatrixKeepingElements(UHandle* matrix, int64_t rows, int64_t columns) {
    const Cells<T> before(*matrix);
    if (before.rows == rows && before.columns == columns && *matrix) return kErrNone;
    const int64_t keptRows = std::min(rows, before.rows), kept = std::min(columns, before.columns);
    // With no cells to keep, the block is just sized and cleared. Sizes above INT32_MAX come here
    // too, and SetSize turns them into an error.
    if (!keptRows || !kept || std::max(rows, columns) > INT32_MAX) {
        const MgErr err = SetSize<T>(matrix, rows, columns);
        if (!err) std::memset(**matrix + kHeader, 0, static_cast<size_t>(rows * columns) * sizeof(T));
        return err;
    }
    const int64_t countBefore = before.rows * before.columns, count = rows * columns;
    // A larger block is needed before any row moves, because rows may move past the old end. A
    // smaller one waits until the end, as cells that are still needed may lie in the part to be
    // cut off.
    if (count > countBefore)
        if (const MgErr err = NumericArrayResizeNoInit(kCode<T>, 2, matrix, static_cast<size_t>(count)))
            return Empty<T>(matrix, err);
    T* cells = reinterpret_cast<T*>(**matrix + kHeader);
    const auto move = [&](int64_t row) {
        std::memmove(cells + row * columns, cells + row * before.columns, kept * sizeof(T));
    };
    // Wider rows move towards the end, so the last goes first. From 2 by 2 to 2 by 3, row 1 moves
    // from cell 2 to cell 3, and only then is cell 2 free for the new cell of row 0.
    if (columns > before.columns) {
        for (int64_t row = keptRows; row-- > 0;) {
            move(row);
            std::fill(cells + row * columns + kept, cells + (row + 1) * columns, T{});
        }
    } else if (columns < before.columns) {
        // Narrower rows move towards the start, so the order is reversed. From 2 by 3 to 2 by 2,
        // row 1 moves from cell 3 to cell 2. Row 0 is already in place.
        for (int64_t row = 1; row < keptRows; row++) move(row);
    }
    // The resize without initialization leaves new memory as it is, and old cells may remain here
    // as well, so the added rows are cleared.
    std::fill(cells + keptRows * columns, cells + count, T{});
    ArraySizes(*matrix)[0] = static_cast<int32_t>(rows);
    ArraySizes(*matrix)[1] = static_cast<int32_t>(columns);
    if (count >= countBefore) return kErrNone;
    const MgErr err = NumericArrayResizeNoInit(kCode<T>, 2, matrix, static_cast<size_t>(count));
    return err ? Empty<T>(matrix, err) : err;
}
// Never shrinks: each size is the larger of the old and the wanted one. A request below 0, as
// negative indices can give, leaves that size alone.
template <class T>
MgErr Grow(UHandle* matrix, int64_t rows, int64_t columns) {
    const Cells<T> cells(*matrix);
    return ResizeMatrixKeepingElements<T>(matrix, std::max(cells.rows, rows), std::max(cells.columns, columns));
}

// A size that is left out keeps its old value. A negative one empties the matrix without an error.
template <class T>
MgErr Resize(UHandle* matrix, const int32_t* rows, const int32_t* columns) {
    if (!matrix) return kErrNone;
    const Cells<T> cells(*matrix);
    const int64_t newRows = rows ? *rows : cells.rows, newColumns = columns ? *columns : cells.columns;
    if (newRows < 0 || newColumns < 0) return Empty<T>(matrix);
    return ResizeMatrixKeepingElements<T>(matrix, newRows, newColumns);
}

// Appending.

// Makes room for a block of so many rows and columns, and tells where the block begins.
template <class T>
MgErr Extend(UHandle* matrix, int64_t rows, int64_t columns, bool below, T** start, int64_t* stride) {
    // For a 2 by 3 matrix, a row of 4 below gives 3 by 4 and starts at cell 2 * 4 = 8, counted
    // with the new stride. A column of 3 at the right also gives 3 by 4 and starts at cell 3.
    // Cells that neither part covers are 0.
    const Cells<T> before(*matrix);
    const int64_t newRows = below ? before.rows + rows : std::max(before.rows, rows);
    const int64_t newColumns = below ? std::max(before.columns, columns) : before.columns + columns;
    if (const MgErr err = ResizeMatrixKeepingElements<T>(matrix, newRows, newColumns)) return err;
    const Cells<T> after(*matrix);
    *stride = after.columns;
    *start = below ? after.at + before.rows * after.columns : after.at + before.columns;
    return kErrNone;
}
// The values must lie outside of the matrix, because Extend may move or rearrange its block before
// they are read. They are expected row by row without gaps.
template <class T, class S>
MgErr Append(UHandle* matrix, const S* from, int64_t rows, int64_t columns, bool below) {
    T* to;
    int64_t stride;
    if (const MgErr err = Extend(matrix, rows, columns, below, &to, &stride)) return err;
    for (int64_t r = 0; r < rows; r++)
        for (int64_t c = 0; c < columns; c++) to[r * stride + c] = From<T>(from[r * columns + c]);
    return kErrNone;
}
template <class T, class S>
MgErr AppendElem(UHandle* matrix, const S* value, int32_t below) {
    const S element = ValueOr0(value);
    return matrix ? Append<T>(matrix, &element, 1, 1, below) : MgErr{kErrNone};
}
template <class T, class S>
MgErr AppendVector(UHandle* matrix, UHandle vector, int32_t below) {
    const Vector<S> source(vector);
    if (!matrix || !source.count) return kErrNone;
    return Append<T>(matrix, source.at, below ? 1 : source.count, below ? source.count : 1, below);
}
template <class T, class S>
MgErr AppendMatrix(UHandle* matrix, UHandle source, int32_t below) {
    AutoDSHandle<> copy;
    if (const MgErr err = KeepSource(&source, matrix, &copy)) return Empty<T>(matrix, err);
    const Cells<S> cells(source);
    // A source with just one size of 0 isn't skipped: one of 0 by 5 placed below a narrower matrix
    // still widens it to 5 columns.
    if (!matrix || (!cells.rows && !cells.columns)) return kErrNone;
    return Append<T>(matrix, cells.at, cells.rows, cells.columns, below);
}

// The rows or columns that a caller selects.
struct Selection {
    const int32_t* indices = nullptr;  // null: all of them
    int64_t count = 0;

    Selection(UHandle list, const int32_t* selector, int64_t size) {
        // QX_ALL_INDICES is recognised by its address, so it must be tested before the pointer is
        // taken for an index. A single index wins over a list, and without either nothing is
        // selected.
        if (selector == QX_ALL_INDICES) {
            count = size;
        } else if (selector) {
            indices = selector;
            count = 1;
        } else if (list && *list) {
            // The indices follow the 4-byte count directly, unlike the values of a Vector, which
            // begin after kHeader bytes. They are not copied, so the list must stay in place while
            // the selection is used.
            indices = ArraySizes(list) + 1;
            count = std::max(*ArraySizes(list), 0);
        }
    }
    int64_t operator[](int64_t i) const { return indices ? indices[i] : i; }
    // Gives the size that holds the largest index: {4, 1} needs 5. The sum is made in 64 bits, so
    // the largest 32-bit index doesn't overflow.
    int64_t Needed() const { return indices && count ? int64_t{*std::max_element(indices, indices + count)} + 1 : 0; }
};
struct Selected {
    Selection rows, columns;

    template <class T>
    Selected(const Cells<T>& cells, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column)
        : rows(rowList, row, cells.rows), columns(columnList, column, cells.columns) {
        // When both sides ask for everything, only the first column is selected: a 3 by 4 matrix
        // gives 3 by 1.
        if (row == QX_ALL_INDICES && column == QX_ALL_INDICES) columns.count = std::min<int64_t>(columns.count, 1);
    }
};

// Writes value(i, j) to the cells in row i and column j of a selection.
template <class T, class Value>
MgErr SetSelected(UHandle* matrix, const Selected& selected, Value value) {
    const auto& [rows, columns] = selected;
    if (!rows.count || !columns.count) return kErrNone;
    // A selection of all rows or columns refers to the size before this growth. With all rows and
    // column 7, a 3 by 4 matrix becomes 3 by 8.
    if (const MgErr err = Grow<T>(matrix, rows.Needed(), columns.Needed())) return err;
    const Cells<T> cells(*matrix);
    // Here i and j are positions in the selection, not in the matrix. Negative indices are left
    // out by Has, and for a repeated index the last value stays.
    for (int64_t i = 0; i < rows.count; i++)
        for (int64_t j = 0; j < columns.count; j++)
            if (cells.Has(rows[i], columns[j])) cells(rows[i], columns[j]) = value(i, j);
    return kErrNone;
}

template <class T>
MgErr GetElement(UHandle matrix, int32_t row, int32_t column, T* out) {
    if (out) *out = Cells<T>(matrix).Read(row, column);
    return kErrNone;
}
template <class T>
MgErr GetElements(UHandle matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
                  UHandle* out) {
    AutoDSHandle<> copy;
    // Must come before SetSize, which would otherwise destroy the source when it is also the
    // output.
    if (const MgErr err = KeepSource(&matrix, out, &copy)) return Empty<T>(out, err);
    const Cells<T> cells(matrix);
    const auto [rows, columns] = Selected(cells, rowList, row, columnList, column);
    if (const MgErr err = SetSize<T>(out, rows.count, columns.count)) return err;
    T* to = Cells<T>(*out).at;
    // The result follows the order of the selection, so rows {2, 0} with column 1 give cells (2,
    // 1) and (0, 1). A repeated index gives repeated values.
    for (int64_t i = 0; i < rows.count; i++)
        for (int64_t j = 0; j < columns.count; j++) *to++ = cells.Read(rows[i], columns[j]);
    return kErrNone;
}
template <class T>
MgErr SetElement(UHandle* matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
                 const T* value) {
    if (!matrix) return kErrNone;
    const T element = ValueOr0(value);
    const Selected selected(Cells<T>(*matrix), rowList, row, columnList, column);
    return SetSelected<T>(matrix, selected, [&](int64_t, int64_t) { return element; });
}
template <class T>
MgErr SetElements(UHandle* matrix, UHandle rowList, const int32_t* row, UHandle columnList, const int32_t* column,
                  UHandle source) {
    AutoDSHandle<> copy;
    if (const MgErr err = KeepSource(&source, matrix, &copy)) return Empty<T>(matrix, err);
    if (!matrix) return kErrNone;
    const Cells<T> from(source);
    // Two single indices are the top left corner of a block, and the source is pasted there whole.
    // In other cases source cell (i, j) goes to the selected row at position i and the selected
    // column at position j, with NaN where the source is too small.
    const bool block = !rowList && !columnList && row && column && row != QX_ALL_INDICES && column != QX_ALL_INDICES;
    if (!block) {
        const Selected selected(Cells<T>(*matrix), rowList, row, columnList, column);
        return SetSelected<T>(matrix, selected, [&](int64_t i, int64_t j) { return from.Read(i, j); });
    }
    const int64_t firstRow = *row, firstColumn = *column;
    if (const MgErr err = Grow<T>(matrix, firstRow + from.rows, firstColumn + from.columns)) return err;
    const Cells<T> to(*matrix);
    // Cuts off the part that lies above or left of the matrix. With a first row of -1 and 3 source
    // rows, 2 rows are needed and i begins at 1.
    for (int64_t i = std::max<int64_t>(0, -firstRow); i < from.rows; i++)
        for (int64_t j = std::max<int64_t>(0, -firstColumn); j < from.columns; j++)
            to(firstRow + i, firstColumn + j) = from(i, j);
    return kErrNone;
}

// A rectangle of cells, including its last row and column.
struct Rectangle {
    int64_t firstRow, lastRow, firstColumn, lastColumn;

    // Bounds that are left out reach to the edges. For an empty matrix the last row and column are
    // 0 rather than -1, so that writing without bounds makes one cell.
    template <class T>
    Rectangle(const Cells<T>& cells, const int32_t* row, const int32_t* toRow, const int32_t* column,
              const int32_t* toColumn)
        : firstRow(row ? *row : 0),
          lastRow(toRow ? *toRow : std::max<int64_t>(cells.rows - 1, 0)),
          firstColumn(column ? *column : 0),
          lastColumn(toColumn ? *toColumn : std::max<int64_t>(cells.columns - 1, 0)) {}
    bool Reversed() const { return lastRow < firstRow || lastColumn < firstColumn; }
};

template <class T>
MgErr GetSubmatrix(UHandle matrix, const int32_t* row, const int32_t* toRow, const int32_t* column,
                   const int32_t* toColumn, UHandle* out) {
    AutoDSHandle<> copy;
    if (const MgErr err = KeepSource(&matrix, out, &copy)) return Empty<T>(out, err);
    const Cells<T> cells(matrix);
    const Rectangle part(cells, row, toRow, column, toColumn);
    if (!matrix || part.Reversed()) return Empty<T>(out);
    // A matrix without cells gives its own sizes, such as 0 by 3, instead of a block of NaN.
    if (!cells.rows || !cells.columns) return SetSize<T>(out, cells.rows, cells.columns);
    if (const MgErr err = SetSize<T>(out, part.lastRow - part.firstRow + 1, part.lastColumn - part.firstColumn + 1))
        return err;
    const Cells<T> to(*out);
    // The result has the size of the rectangle, not of the part that exists: rows 2 to 4 of a
    // matrix with 3 rows give one row of cells and two of NaN.
    for (int64_t r = 0; r < to.rows; r++) cells.ReadRow(part.firstRow + r, part.firstColumn, &to(r, 0), to.columns);
    return kErrNone;
}

// Calls write(r, c, cells, count) to fill each row of a rectangle. r and c are relative to its first cell.
template <class T, class Write>
MgErr SetRectangle(UHandle* matrix, const int32_t* row, const int32_t* toRow, const int32_t* column,
                   const int32_t* toColumn, Write write) {
    if (!matrix) return kErrNone;
    const Rectangle part(Cells<T>(*matrix), row, toRow, column, toColumn);
    // A rectangle wholly above or left of the matrix is ignored before Grow. From here on both
    // last indices are at least 0, so every row written has one cell or more.
    if (part.lastRow < 0 || part.lastColumn < 0 || part.Reversed()) return kErrNone;
    if (const MgErr err = Grow<T>(matrix, part.lastRow + 1, part.lastColumn + 1)) return err;
    const Cells<T> cells(*matrix);
    const int64_t first = std::max<int64_t>(part.firstColumn, 0);
    // Negative rows and columns are skipped, but r and c still count from the given corner. With a
    // first row of -2 the first call gets r = 2, which keeps a source in line with its target.
    for (int64_t r = std::max<int64_t>(part.firstRow, 0); r <= part.lastRow; r++)
        write(r - part.firstRow, first - part.firstColumn, &cells(r, first), part.lastColumn - first + 1);
    return kErrNone;
}
template <class T>
MgErr SetSubmatrixScalar(UHandle* matrix, const int32_t* row, const int32_t* toRow, const int32_t* column,
                         const int32_t* toColumn, const T* value) {
    const T element = ValueOr0(value);
    return SetRectangle<T>(matrix, row, toRow, column, toColumn,
                           [&](int64_t, int64_t, T* to, int64_t count) { std::fill_n(to, count, element); });
}
// ReadRow supplies NaN where the rectangle is larger than the source, and source cells beyond the
// rectangle are not used.
template <class T>
MgErr SetSubmatrix(UHandle* matrix, const int32_t* row, const int32_t* toRow, const int32_t* column,
                   const int32_t* toColumn, UHandle source) {
    AutoDSHandle<> copy;
    if (const MgErr err = KeepSource(&source, matrix, &copy)) return Empty<T>(matrix, err);
    const Cells<T> from(source);
    return SetRectangle<T>(matrix, row, toRow, column, toColumn,
                           [&](int64_t r, int64_t c, T* to, int64_t count) { from.ReadRow(r, c, to, count); });
}

// Diagonals.

struct Diagonal {
    int64_t row, column;

    // A negative start given alone means the same distance on the other axis: row = -2 starts at
    // (0, 2). When both are given, a negative one stays and makes the diagonal invalid.
    Diagonal(const int32_t* givenRow, const int32_t* givenColumn)
        : row(givenRow ? *givenRow : 0), column(givenColumn ? *givenColumn : 0) {
        if (!givenColumn && row < 0) {
            column = -row;
            row = 0;
        } else if (!givenRow && column < 0) {
            row = -column;
            column = 0;
        }
    }
    bool Valid() const { return row >= 0 && column >= 0; }
    template <class T>
    int64_t Length(const Cells<T>& cells) const {
        // The diagonal ends at whichever edge comes first: in 3 by 5 cells from (0, 3), min(3, 2)
        // gives 2. A start past an edge gives 0.
        return std::max<int64_t>(0, std::min(cells.rows - row, cells.columns - column));
    }
};

// Returns the diagonal as a matrix with one column. An invalid start, or one outside of the
// matrix, gives an empty matrix and no error.
template <class T>
MgErr GetDiagonal(UHandle matrix, const int32_t* row, const int32_t* column, UHandle* out) {
    AutoDSHandle<> copy;
    if (const MgErr err = KeepSource(&matrix, out, &copy)) return Empty<T>(out, err);
    const Cells<T> cells(matrix);
    const Diagonal from(row, column);
    const int64_t count = from.Valid() ? from.Length(cells) : 0;
    if (!count) return Empty<T>(out);
    if (const MgErr err = SetSize<T>(out, count, 1)) return err;
    T* to = Cells<T>(*out).at;
    for (int64_t i = 0; i < count; i++) to[i] = cells(from.row + i, from.column + i);
    return kErrNone;
}
// The stride picks the values: 0 repeats one scalar, 1 walks along a row, and the width of a
// matrix walks down its first column. An invalid start empties the matrix without an error of its
// own.
template <class T>
MgErr SetDiagonalValues(UHandle* matrix, const int32_t* row, const int32_t* column, const T* values, int64_t stride,
                        int64_t count) {
    const Diagonal to(row, column);
    if (!to.Valid()) return Empty<T>(matrix);
    if (count > to.Length(Cells<T>(*matrix)))
        if (const MgErr err = Grow<T>(matrix, to.row + count, to.column + count)) return err;
    const Cells<T> cells(*matrix);
    for (int64_t i = 0; i < count; i++) cells(to.row + i, to.column + i) = values[i * stride];
    return kErrNone;
}
template <class T>
MgErr SetDiagonalScalar(UHandle* matrix, const int32_t* row, const int32_t* column, const T* value) {
    if (!matrix) return kErrNone;
    const T element = ValueOr0(value);
    // At least one cell is written, even outside of the matrix. With row 5 on a 2 by 2 matrix,
    // length is 0, the count becomes 1, and the matrix grows to 6 by 2.
    const int64_t length = Diagonal(row, column).Length(Cells<T>(*matrix));
    return SetDiagonalValues(matrix, row, column, &element, 0, std::max<int64_t>(length, 1));
}
template <class T>
MgErr SetDiagonalVector(UHandle* matrix, const int32_t* row, const int32_t* column, UHandle vector) {
    const Vector<T> source(vector);
    return matrix && source.count ? SetDiagonalValues(matrix, row, column, source.at, 1, source.count)
                                  : MgErr{kErrNone};
}
template <class T>
MgErr SetDiagonal(UHandle* matrix, const int32_t* row, const int32_t* column, UHandle source) {
    AutoDSHandle<> copy;
    if (const MgErr err = KeepSource(&source, matrix, &copy)) return Empty<T>(matrix, err);
    const Cells<T> from(source);
    if (!matrix || !from.rows || !from.columns) return kErrNone;
    // A source of one row is used like a vector. Otherwise its first column holds the values, and
    // its other columns are not read.
    const bool oneRow = from.rows == 1;
    return SetDiagonalValues(matrix, row, column, from.at, oneRow ? 1 : from.columns,
                             oneRow ? from.columns : from.rows);
}

}  // namespace

// Defines the exported routines for one kind of numbers.
#define MATRIX_ROUTINES(kind, T)                                                                                   \
    MgErr RTGetMatrixElement_##kind(UHandle matrix, int32_t row, int32_t column, T* out) {                         \
        return GetElement(matrix, row, column, out);                                                               \
    }                                                                                                              \
    MgErr RTGetMatrixElements_##kind(UHandle matrix, UHandle rowList, const int32_t* row, UHandle columnList,      \
                                     const int32_t* column, UHandle* out) {                                        \
        return GetElements<T>(matrix, rowList, row, columnList, column, out);                                      \
    }                                                                                                              \
    MgErr RTGetSubmatrix_##kind(UHandle matrix, const int32_t* row, const int32_t* toRow, const int32_t* column,   \
                                const int32_t* toColumn, UHandle* out) {                                           \
        return GetSubmatrix<T>(matrix, row, toRow, column, toColumn, out);                                         \
    }                                                                                                              \
    MgErr RTGetMatrixDiagonal_##kind(UHandle matrix, const int32_t* row, const int32_t* column, UHandle* out) {    \
        return GetDiagonal<T>(matrix, row, column, out);                                                           \
    }                                                                                                              \
    MgErr RTResizeMatrix_##kind(UHandle* matrix, const int32_t* rows, const int32_t* columns) {                    \
        return Resize<T>(matrix, rows, columns);                                                                   \
    }                                                                                                              \
    MgErr RTBuildMatrixAppendElem_##kind(UHandle* matrix, const T* value, int32_t below) {                         \
        return AppendElem<T>(matrix, value, below);                                                                \
    }                                                                                                              \
    MgErr RTBuildMatrixAppendVector_##kind(UHandle* matrix, UHandle vector, int32_t below) {                       \
        return AppendVector<T, T>(matrix, vector, below);                                                          \
    }                                                                                                              \
    MgErr RTBuildMatrixAppendMatrix_##kind(UHandle* matrix, UHandle source, int32_t below) {                       \
        return AppendMatrix<T, T>(matrix, source, below);                                                          \
    }                                                                                                              \
    MgErr RTSetMatrixElement_##kind(UHandle* matrix, UHandle rowList, const int32_t* row, UHandle columnList,      \
                                    const int32_t* column, const T* value) {                                       \
        return SetElement(matrix, rowList, row, columnList, column, value);                                        \
    }                                                                                                              \
    MgErr RTSetMatrixElements_##kind(UHandle* matrix, UHandle rowList, const int32_t* row, UHandle columnList,     \
                                     const int32_t* column, UHandle source) {                                      \
        return SetElements<T>(matrix, rowList, row, columnList, column, source);                                   \
    }                                                                                                              \
    MgErr RTSetSubmatrixScalar_##kind(UHandle* matrix, const int32_t* row, const int32_t* toRow,                   \
                                      const int32_t* column, const int32_t* toColumn, const T* value) {            \
        return SetSubmatrixScalar(matrix, row, toRow, column, toColumn, value);                                    \
    }                                                                                                              \
    MgErr RTSetSubmatrix_##kind(UHandle* matrix, const int32_t* row, const int32_t* toRow, const int32_t* column,  \
                                const int32_t* toColumn, UHandle source) {                                         \
        return SetSubmatrix<T>(matrix, row, toRow, column, toColumn, source);                                      \
    }                                                                                                              \
    MgErr RTSetMatrixDiagonalScalar_##kind(UHandle* matrix, const int32_t* row, const int32_t* column,             \
                                           const T* value) {                                                       \
        return SetDiagonalScalar(matrix, row, column, value);                                                      \
    }                                                                                                              \
    MgErr RTSetMatrixDiagonalVector_##kind(UHandle* matrix, const int32_t* row, const int32_t* column,             \
                                           UHandle vector) {                                                       \
        return SetDiagonalVector<T>(matrix, row, column, vector);                                                  \
    }                                                                                                              \
    MgErr RTSetMatrixDiagonal_##kind(UHandle* matrix, const int32_t* row, const int32_t* column, UHandle source) { \
        return SetDiagonal<T>(matrix, row, column, source);                                                        \
    }

MATRIX_ROUTINES(Real, double)
MATRIX_ROUTINES(Complex, QXComplexD)

MgErr RTTransposeMatrix_Real(UHandle* matrix) {
    // The matrix is both input and output. After a failure it is emptied, as after a failed
    // resize.
    const MgErr err = TransposeArray(matrix, sizeof(double));
    return err ? Empty<double>(matrix, err) : err;
}
MgErr RTTransposeMatrix_Complex(UHandle* matrix) {
    const MgErr err = TransposeConjugate(matrix);
    return err ? Empty<QXComplexD>(matrix, err) : err;
}

MgErr RTBuildMatrixAppendElem_RealToComplex(UHandle* matrix, const double* value, int32_t below) {
    return AppendElem<QXComplexD>(matrix, value, below);
}
// The vector is read as doubles, so it must not hold complex numbers. From adds an imaginary part
// of 0 to each value on its way into the matrix.
MgErr RTBuildMatrixAppendVector_RealToComplex(UHandle* matrix, UHandle vector, int32_t below) {
    return AppendVector<QXComplexD, double>(matrix, vector, below);
}
MgErr RTBuildMatrixAppendMatrix_RealToComplex(UHandle* matrix, UHandle source, int32_t below) {
    return AppendMatrix<QXComplexD, double>(matrix, source, below);
}

// Hands the element at *index and the buffer to SwapBlock. An index outside of the vector becomes
// -1, which tells the caller that nothing was done. The stride is separate from elementSize, so
// elements may lie further apart than their size. An elementSize of 0 or less skips the swap but
// keeps a valid index.
void VectorSwapReplaceElt(void* first, int64_t stride, int32_t elementSize, int32_t count, int32_t* index,
                          void* buffer) {
    if (*index < 0 || *index >= count)
        *index = -1;
    else if (elementSize > 0)
        SwapBlock(static_cast<uint8_t*>(first) + *index * stride, buffer, static_cast<size_t>(elementSize));
}
