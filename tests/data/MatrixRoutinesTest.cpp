/*
 * Checks the routines that read, write, resize and join matrices of real and complex numbers. A
 * small matrix class turns a handle into a short text with its sizes and rows, so each case
 * compares one string. The same rules run through the cases: reading outside gives NaN, which
 * shows as "?", and writing beyond the end enlarges the matrix with zeros, while cells before the
 * first row or column are dropped. Further cases use one matrix as both source and target, and the
 * last one swaps an element of a plain vector.
 */
#include "data/MatrixRoutines.h"

#include <cmath>

#include "Arrays.h"

namespace {

// A matrix of either kind. Complex cells are written as their real part, with as much of the imaginary one.
template <class T>
class Matrix : public PlainArray<T> {
public:
    // Has two dimensions but no handle, which Str() shows as "null", unlike an allocated matrix of
    // 0 by 0.
    Matrix() : PlainArray<T>(2) {}
    Matrix(int32_t rows, int32_t columns, const std::vector<double>& cells = {})
        : PlainArray<T>({rows, columns}, Of(cells)) {}
    std::string Str() const {  // "2x2: 1 2 | 3 4"
        if (!this->Get()) return "null";
        const auto sizes = this->Sizes();
        std::string text = std::to_string(sizes[0]) + "x" + std::to_string(sizes[1]) + ":";
        // The handle must be exactly as large as its sizes say: 8 bytes for two int32 sizes, then
        // the cells. A 2 by 3 matrix of doubles takes 8 + 6 * 8 = 56 bytes.
        EXPECT_EQ(int64_t(8 + size_t(sizes[0]) * sizes[1] * sizeof(T)), DSGetHandleSize(this->Get()));
        int32_t i = 0;
        for (const T& cell : this->Elements()) {
            // Starts a new row. With no columns there are no cells, so the loop does not run and
            // the remainder never divides by zero.
            if (i && i % sizes[1] == 0) text += " |";
            text += " " + Text(cell);
            i++;
        }
        return text;
    }

private:
    // Tells the kinds apart by size, as a double has 8 bytes. A complex cell gets the number in
    // both parts, so both kinds print alike and can share an expected text.
    static std::vector<T> Of(const std::vector<double>& cells) {
        std::vector<T> all;
        for (const double cell : cells) {
            if constexpr (sizeof(T) == 8)
                all.push_back(cell);
            else
                all.push_back({cell, cell});
        }
        return all;
    }
    // Cuts to a whole number, so the expected values have to be whole. NaN is caught first because
    // it has no int value.
    static std::string Number(double x) { return std::isnan(x) ? "?" : std::to_string(static_cast<int>(x)); }
    static std::string Text(const double& cell) { return Number(cell); }
    static std::string Text(const QXComplexD& cell) {
        // One number stands for two equal parts. Where they differ both are shown, as in "5,0" for
        // a real 5 in a complex matrix.
        return Number(cell.re) == Number(cell.im) ? Number(cell.re) : Number(cell.re) + "," + Number(cell.im);
    }
};
using Real = Matrix<double>;
using Complex = Matrix<QXComplexD>;

// The address of a number, as the routines take indices.
struct At {
    int32_t value;
    bool given = true;
    // The pointer leads into the object itself, so an At written in a call lasts just until that
    // call is over. The routines must not keep it.
    operator const int32_t*() const { return given ? &value : nullptr; }
};
// Converts to a null pointer, which the routines take as an index that was not given.
const At kNone{0, false};

TEST(MatrixTest, ReadsNaNOutside) {
    const Real matrix(2, 2, {1, 2, 3, 4});
    const Complex complex(1, 2, {1, 2});
    const struct {
        int32_t row, column;
        bool inside;
    } cases[] = {{1, 0, true}, {-1, 0, false}, {2, 0, false}, {0, 2, false}, {0, -1, false}};
    for (const auto& c : cases) {
        // Preset to 7, so a routine that failed to write NaN would be noticed.
        double cell = 7;
        EXPECT_EQ(0, RTGetMatrixElement_Real(matrix.Get(), c.row, c.column, &cell));
        EXPECT_TRUE(c.inside ? cell == 3 : std::isnan(cell));
        EXPECT_EQ(0, RTGetMatrixElement_Real(nullptr, c.row, c.column, &cell));
        EXPECT_TRUE(std::isnan(cell));
    }
    QXComplexD cell;
    EXPECT_EQ(0, RTGetMatrixElement_Complex(complex.Get(), 0, 1, &cell));
    EXPECT_EQ(2, cell.im);
    EXPECT_EQ(0, RTGetMatrixElement_Complex(complex.Get(), 1, 1, &cell));
    EXPECT_TRUE(std::isnan(cell.re) && std::isnan(cell.im));
    // A null target is accepted, and the call still returns 0.
    EXPECT_EQ(0, RTGetMatrixElement_Real(matrix.Get(), 0, 0, nullptr));
}

TEST(MatrixTest, ResizingKeepsPositions) {
    // Cells keep their row and column and not their place in memory. From 2 by 3 to 3 by 2 the 4
    // stays first in row 1, although it moves from the fourth cell to the third. New cells are 0,
    // and a negative size gives 0 by 0.
    const struct {
        int32_t rows, columns;
        const char* expected;
    } cases[] = {{3, 2, "3x2: 1 2 | 4 5 | 0 0"},
                 {3, 0, "3x0:"},
                 {1, 5, "1x5: 1 2 3 0 0"},
                 {2, 3, "2x3: 1 2 3 | 4 5 6"},
                 {3, 4, "3x4: 1 2 3 0 | 4 5 6 0 | 0 0 0 0"},
                 {-1, 2, "0x0:"},
                 {4, 1, "4x1: 1 | 4 | 0 | 0"},
                 {1, 3, "1x3: 1 2 3"}};
    for (const auto& c : cases) {
        Real real(2, 3, {1, 2, 3, 4, 5, 6});
        Complex complex(2, 3, {1, 2, 3, 4, 5, 6});
        EXPECT_EQ(0, RTResizeMatrix_Real(real.Var(), &c.rows, &c.columns));
        EXPECT_EQ(0, RTResizeMatrix_Complex(complex.Var(), &c.rows, &c.columns));
        EXPECT_EQ(c.expected, real.Str());
        EXPECT_EQ(c.expected, complex.Str());
    }
    Real matrix;
    // A size that is not given stays as it is, and for a matrix without a handle that is 0. The
    // second call thus keeps the 2 rows and only sets the columns.
    EXPECT_EQ(0, RTResizeMatrix_Real(matrix.Var(), At{2}, kNone));
    EXPECT_EQ("2x0:", matrix.Str());
    EXPECT_EQ(0, RTResizeMatrix_Real(matrix.Var(), kNone, At{2}));
    EXPECT_EQ("2x2: 0 0 | 0 0", matrix.Str());
    // The product of the sizes is too large to allocate. The call returns 2 and leaves an empty
    // matrix, not the old one.
    EXPECT_EQ(2, RTResizeMatrix_Real(matrix.Var(), At{INT32_MAX}, At{INT32_MAX}));
    EXPECT_EQ("0x0:", matrix.Str());
    EXPECT_EQ(0, RTResizeMatrix_Real(nullptr, At{2}, At{2}));
}

TEST(MatrixTest, Transposes) {
    Real real(2, 3, {1, 2, 3, 4, 5, 6}), none;
    EXPECT_EQ(0, RTTransposeMatrix_Real(real.Var()));
    EXPECT_EQ("3x2: 1 4 | 2 5 | 3 6", real.Str());
    Complex complex(1, 3, {1, 2, 3});
    // The complex transpose also conjugates, so the cell 1,1 becomes 1,-1.
    EXPECT_EQ(0, RTTransposeMatrix_Complex(complex.Var()));
    EXPECT_EQ("3x1: 1,-1 | 2,-2 | 3,-3", complex.Str());
    EXPECT_EQ(0, RTTransposeMatrix_Real(none.Var()));
    EXPECT_EQ("null", none.Str());
}

TEST(MatrixTest, Appends) {
    const double five = 5;
    const PlainArray<double> vector({4}, {6, 7, 8, 9}), empty({0}, {});
    const Real noRow(0, 3), block(1, 2, {8, 9}), oblong(2, 0);
    // Starts each case from a fresh 2 by 3 matrix. The last argument of the routines is 1 to
    // append rows and 0 to append columns.
    const auto check = [&](const char* expected, auto append) {
        Real matrix(2, 3, {1, 2, 3, 4, 5, 6});
        EXPECT_EQ(0, append(matrix.Var()));
        EXPECT_EQ(expected, matrix.Str());
    };
    check("3x3: 1 2 3 | 4 5 6 | 5 0 0", [&](UHandle* m) { return RTBuildMatrixAppendElem_Real(m, &five, 1); });
    check("2x4: 1 2 3 5 | 4 5 6 0", [&](UHandle* m) { return RTBuildMatrixAppendElem_Real(m, &five, 0); });
    // The row has 4 cells and the matrix 3 columns, so the matrix is widened first and the old
    // rows are filled up with 0.
    check("3x4: 1 2 3 0 | 4 5 6 0 | 6 7 8 9",
          [&](UHandle* m) { return RTBuildMatrixAppendVector_Real(m, vector.Get(), 1); });
    check("4x4: 1 2 3 6 | 4 5 6 7 | 0 0 0 8 | 0 0 0 9",
          [&](UHandle* m) { return RTBuildMatrixAppendVector_Real(m, vector.Get(), 0); });
    check("2x3: 1 2 3 | 4 5 6", [&](UHandle* m) { return RTBuildMatrixAppendVector_Real(m, empty.Get(), 1); });
    check("3x3: 1 2 3 | 4 5 6 | 8 9 0", [&](UHandle* m) { return RTBuildMatrixAppendMatrix_Real(m, block.Get(), 1); });
    check("2x5: 1 2 3 8 9 | 4 5 6 0 0", [&](UHandle* m) { return RTBuildMatrixAppendMatrix_Real(m, block.Get(), 0); });
    // A source of 2 by 0 has no cells but still adds its two rows, filled with zeros.
    check("4x3: 1 2 3 | 4 5 6 | 0 0 0 | 0 0 0",
          [&](UHandle* m) { return RTBuildMatrixAppendMatrix_Real(m, oblong.Get(), 1); });
    check("2x3: 1 2 3 | 4 5 6", [&](UHandle* m) { return RTBuildMatrixAppendMatrix_Real(m, nullptr, 1); });

    Real narrow(2, 2, {1, 2, 3, 4}), made;
    // The reverse case: a source without rows still widens the matrix to its 3 columns.
    EXPECT_EQ(0, RTBuildMatrixAppendMatrix_Real(narrow.Var(), noRow.Get(), 1));
    EXPECT_EQ("2x3: 1 2 0 | 3 4 0", narrow.Str());
    EXPECT_EQ(0, RTBuildMatrixAppendElem_Real(made.Var(), &five, 0));
    EXPECT_EQ("1x1: 5", made.Str());

    Complex complex(1, 1, {1});
    // Real numbers get an imaginary part of 0, hence "5,0", while the first cell shows as 1
    // because both its parts are 1. The matrix grows from 1 by 1 to 2 by 1, then 3 by 4, then 4 by
    // 4.
    EXPECT_EQ(0, RTBuildMatrixAppendElem_RealToComplex(complex.Var(), &five, 1));
    EXPECT_EQ(0, RTBuildMatrixAppendVector_RealToComplex(complex.Var(), vector.Get(), 1));
    EXPECT_EQ(0, RTBuildMatrixAppendMatrix_RealToComplex(complex.Var(), block.Get(), 1));
    EXPECT_EQ("4x4: 1 0 0 0 | 5,0 0 0 0 | 6,0 7,0 8,0 9,0 | 8,0 9,0 0 0", complex.Str());
}

TEST(MatrixTest, Diagonals) {
    const Real matrix(3, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    // A negative row alone means the same as a positive column, so row -1 starts at column 1 and
    // reads 2, 7, 12. With both given they name the starting cell. Writing enlarges the matrix
    // just enough to hold that cell: row 5 makes it 6 by 2. Row 1 with column -1 names no
    // diagonal, and both routines leave an empty matrix.
    const struct {
        At row, column;
        const char* read;     // of the matrix above
        const char* written;  // value 5 into 2 x 2
    } cases[] = {{kNone, kNone, "3x1: 1 | 6 | 11", "2x2: 5 0 | 0 5"},
                 {{-1}, kNone, "3x1: 2 | 7 | 12", "2x2: 0 5 | 0 0"},
                 {{1}, kNone, "2x1: 5 | 10", "2x2: 0 0 | 5 0"},
                 {kNone, {-2}, "1x1: 9", "3x2: 0 0 | 0 0 | 5 0"},
                 {kNone, {3}, "1x1: 4", "2x4: 0 0 0 5 | 0 0 0 0"},
                 {{1}, {2}, "2x1: 7 | 12", "2x3: 0 0 0 | 0 0 5"},
                 {{1}, {-1}, "0x0:", "0x0:"},
                 {{5}, kNone, "0x0:", "6x2: 0 0 | 0 0 | 0 0 | 0 0 | 0 0 | 5 0"}};
    for (const auto& c : cases) {
        Real read, written(2, 2, {0, 0, 0, 0});
        const double five = 5;
        EXPECT_EQ(0, RTGetMatrixDiagonal_Real(matrix.Get(), c.row, c.column, read.Var()));
        EXPECT_EQ(c.read, read.Str());
        EXPECT_EQ(0, RTSetMatrixDiagonalScalar_Real(written.Var(), c.row, c.column, &five));
        EXPECT_EQ(c.written, written.Str());
    }

    const PlainArray<double> vector({3}, {7, 8, 9}), empty({0}, {});
    const Real row(1, 2, {7, 8}), table(2, 2, {7, 0, 8, 0});
    Real target(2, 2, {1, 1, 1, 1});
    // The same start empties the matrix when a scalar is written, but an empty vector changes
    // nothing.
    EXPECT_EQ(0, RTSetMatrixDiagonalVector_Real(target.Var(), At{1}, At{-1}, empty.Get()));
    EXPECT_EQ("2x2: 1 1 | 1 1", target.Str());
    // Here the vector sets the size: three cells starting at column 1 reach row 2 and column 3, so
    // the matrix becomes 3 by 4.
    EXPECT_EQ(0, RTSetMatrixDiagonalVector_Real(target.Var(), kNone, At{1}, vector.Get()));
    EXPECT_EQ("3x4: 1 7 0 0 | 1 1 8 0 | 0 0 0 9", target.Str());
    // A matrix with a single row is used along that row, another one by its first column. Both
    // sources thus give 7 and 8.
    for (const Real* source : {&row, &table}) {
        Real small(2, 2, {1, 1, 1, 1});
        EXPECT_EQ(0, RTSetMatrixDiagonal_Real(small.Var(), kNone, kNone, source->Get()));
        EXPECT_EQ("2x2: 7 1 | 1 8", small.Str());
    }
}

TEST(MatrixTest, SelectedRowsAndColumns) {
    const Real matrix(3, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    const PlainArray<int32_t> some({2}, {0, 7}), back({3}, {2, 1, 1}), fourth({2}, {4, -1}), all({3}, {0, 1, 2}),
        none({0}, {});
    // Rows and columns are each chosen by a list of indices or by a single index, which may also
    // be the mark for all of them.
    const auto read = [&](UHandle rows, const int32_t* row, UHandle columns, const int32_t* column) {
        Real out;
        EXPECT_EQ(0, RTGetMatrixElements_Real(matrix.Get(), rows, row, columns, column, out.Var()));
        return out.Str();
    };
    // All rows together with all columns give the first column alone, not the whole matrix.
    EXPECT_EQ("3x1: 1 | 5 | 9", read(nullptr, QX_ALL_INDICES, nullptr, QX_ALL_INDICES));
    // Row 7 does not exist, but the list still gets a row for it, filled with NaN.
    EXPECT_EQ("2x1: 2 | ?", read(some.Get(), nullptr, nullptr, At{1}));
    // The list sets the order of the rows and may repeat one.
    EXPECT_EQ("3x4: 9 10 11 12 | 5 6 7 8 | 5 6 7 8", read(back.Get(), nullptr, nullptr, QX_ALL_INDICES));
    EXPECT_EQ("0x1:", read(nullptr, nullptr, nullptr, At{1}));

    const double five = 5;
    Real made, target(2, 2, {1, 2, 3, 4});
    // The row 4 makes the matrix 5 rows high. The row -1 is skipped.
    EXPECT_EQ(0, RTSetMatrixElement_Real(made.Var(), fourth.Get(), nullptr, nullptr, At{0}, &five));
    EXPECT_EQ("5x1: 0 | 0 | 0 | 0 | 5", made.Str());
    // With no row selected nothing is written, and the column 9 does not widen the matrix either.
    EXPECT_EQ(0, RTSetMatrixElement_Real(target.Var(), none.Get(), nullptr, nullptr, At{9}, &five));
    EXPECT_EQ("2x2: 1 2 | 3 4", target.Str());
    // Without a value nothing is stored, yet the matrix is widened to hold column 2.
    EXPECT_EQ(0, RTSetMatrixElement_Real(target.Var(), nullptr, QX_ALL_INDICES, nullptr, At{2}, nullptr));
    EXPECT_EQ("2x3: 1 2 0 | 3 4 0", target.Str());
    EXPECT_EQ(0, RTSetMatrixElement_Real(target.Var(), nullptr, QX_ALL_INDICES, nullptr, QX_ALL_INDICES, &five));
    EXPECT_EQ("2x3: 5 2 0 | 5 4 0", target.Str());

    const Real source(2, 2, {6, 7, 8, 9});
    const auto write = [&](UHandle rows, const int32_t* row, UHandle columns, const int32_t* column) {
        Real out(2, 2, {1, 2, 3, 4});
        EXPECT_EQ(0, RTSetMatrixElements_Real(out.Var(), rows, row, columns, column, source.Get()));
        return out.Str();
    };
    // Two single indices place the whole source with its corner at that cell. From row and column
    // -1 only the source's last cell, 9, lands inside, at the first cell.
    EXPECT_EQ("3x3: 1 2 0 | 3 6 7 | 0 8 9", write(nullptr, At{1}, nullptr, At{1}));
    EXPECT_EQ("2x2: 9 2 | 3 4", write(nullptr, At{-1}, nullptr, At{-1}));
    // With a list of rows the column 0 stands for that column alone, so the 2 and the 4 stay. The
    // source has no third row, so that cell becomes NaN.
    EXPECT_EQ("3x2: 6 2 | 8 4 | ? 0", write(all.Get(), nullptr, nullptr, At{0}));
}

TEST(MatrixTest, Rectangles) {
    const Real matrix(2, 2, {1, 2, 3, 4});
    // The last row and column belong to the rectangle, and bounds that are not given reach to the
    // edge. Reading keeps the full size and shows NaN outside, whereas writing drops what lies
    // before the start. With -1 to 1 the source is thus shifted, and its 15 lands in the first
    // cell. A rectangle that lies wholly before the first column changes nothing, not even the
    // number of rows.
    const struct {
        At firstRow, lastRow, firstColumn, lastColumn;
        const char *read, *filled, *written;  // filled with 5; written from the source below
    } cases[] = {
        {kNone, kNone, kNone, kNone, "2x2: 1 2 | 3 4", "2x2: 5 5 | 5 5", "2x2: 11 12 | 14 15"},
        {{1}, {2}, {1}, {2}, "2x2: 4 ? | ? ?", "3x3: 1 2 0 | 3 5 5 | 0 5 5", "3x3: 1 2 0 | 3 11 12 | 0 14 15"},
        {{2}, {1}, kNone, kNone, "0x0:", "2x2: 1 2 | 3 4", "2x2: 1 2 | 3 4"},
        {{-1}, {1}, {-1}, {1}, "3x3: ? ? ? | ? 1 2 | ? 3 4", "2x2: 5 5 | 5 5", "2x2: 15 16 | 18 19"},
        {{-3}, {-1}, kNone, kNone, "3x2: ? ? | ? ? | ? ?", "2x2: 1 2 | 3 4", "2x2: 1 2 | 3 4"},
        {{0}, {0}, {0}, {3}, "1x4: 1 2 ? ?", "2x4: 5 5 5 5 | 3 4 0 0", "2x4: 11 12 13 ? | 3 4 0 0"},
        {{5}, {5}, {-4}, {-4}, "1x1: ?", "2x2: 1 2 | 3 4", "2x2: 1 2 | 3 4"},
    };
    const Real source(3, 3, {11, 12, 13, 14, 15, 16, 17, 18, 19});
    for (const auto& c : cases) {
        Real read, filled(2, 2, {1, 2, 3, 4}), written(2, 2, {1, 2, 3, 4});
        const double five = 5;
        EXPECT_EQ(0, RTGetSubmatrix_Real(matrix.Get(), c.firstRow, c.lastRow, c.firstColumn, c.lastColumn, read.Var()));
        EXPECT_EQ(c.read, read.Str());
        EXPECT_EQ(0,
                  RTSetSubmatrixScalar_Real(filled.Var(), c.firstRow, c.lastRow, c.firstColumn, c.lastColumn, &five));
        EXPECT_EQ(c.filled, filled.Str());
        EXPECT_EQ(0,
                  RTSetSubmatrix_Real(written.Var(), c.firstRow, c.lastRow, c.firstColumn, c.lastColumn, source.Get()));
        EXPECT_EQ(c.written, written.Str());
    }
    Complex out;
    const Complex oblong(0, 5);
    // Taking the whole of a matrix without rows keeps its 5 columns.
    EXPECT_EQ(0, RTGetSubmatrix_Complex(oblong.Get(), kNone, kNone, kNone, kNone, out.Var()));
    EXPECT_EQ("0x5:", out.Str());
    // Rows 0 to INT32_MAX are one more than an int32 can count, so the call returns 2 and empties
    // the result.
    EXPECT_EQ(2, RTGetSubmatrix_Real(matrix.Get(), At{0}, At{INT32_MAX}, kNone, kNone, out.Var()));
    EXPECT_EQ("0x0:", out.Str());
}

// As if it had been read whole before.
TEST(MatrixTest, AMatrixIsWrittenFromItsOwnCells) {
    // Passes the same handle as source and as target. The source must be read before the target is
    // resized or overwritten.
    const auto check = [](const char* expected, auto change) {
        Real matrix(2, 2, {1, 2, 3, 4});
        EXPECT_EQ(0, change(matrix.Get(), matrix.Var()));
        EXPECT_EQ(expected, matrix.Str());
    };
    check("4x2: 1 2 | 3 4 | 1 2 | 3 4",
          [](UHandle m, UHandle* to) { return RTBuildMatrixAppendMatrix_Real(to, m, 1); });
    check("2x4: 1 2 1 2 | 3 4 3 4", [](UHandle m, UHandle* to) { return RTBuildMatrixAppendMatrix_Real(to, m, 0); });
    // Moves both rows down by one. If row 1 were overwritten before it was read, row 2 would get 1
    // 2 instead of 3 4.
    check("3x2: 1 2 | 1 2 | 3 4",
          [](UHandle m, UHandle* to) { return RTSetSubmatrix_Real(to, At{1}, At{2}, kNone, kNone, m); });
    check("3x3: 1 2 0 | 3 1 2 | 0 3 4",
          [](UHandle m, UHandle* to) { return RTSetMatrixElements_Real(to, nullptr, At{1}, nullptr, At{1}, m); });
    check("3x3: 1 2 0 | 3 1 0 | 0 0 3",
          [](UHandle m, UHandle* to) { return RTSetMatrixDiagonal_Real(to, At{1}, At{1}, m); });
    // The result replaces the matrix that it is read from.
    check("1x2: 3 4", [](UHandle m, UHandle* to) { return RTGetSubmatrix_Real(m, At{1}, kNone, kNone, kNone, to); });
    check("2x1: 2 | 4", [](UHandle m, UHandle* to) {
        return RTGetMatrixElements_Real(m, nullptr, QX_ALL_INDICES, nullptr, At{1}, to);
    });
    check("2x1: 1 | 4", [](UHandle m, UHandle* to) { return RTGetMatrixDiagonal_Real(m, kNone, kNone, to); });
}

TEST(MatrixTest, SwapsAnElementOfAVector) {
    uint8_t vector[] = "aaaaaa--bbbbbb--cccccc--", buffer[] = "123456789";
    int32_t index = 1;
    // Elements are 8 bytes apart but only 6 bytes are swapped, so the dashes between them and the
    // "789" in the buffer stay.
    VectorSwapReplaceElt(vector, 8, 6, 3, &index, buffer);
    EXPECT_STREQ("aaaaaa--123456--cccccc--", reinterpret_cast<char*>(vector));
    EXPECT_STREQ("bbbbbb789", reinterpret_cast<char*>(buffer));
    EXPECT_EQ(1, index);
    // An index outside the 3 elements is set to -1 and nothing is swapped.
    for (int32_t outside : {3, -5}) {
        VectorSwapReplaceElt(vector, 8, 6, 3, &outside, buffer);
        EXPECT_EQ(-1, outside);
    }
    EXPECT_STREQ("bbbbbb789", reinterpret_cast<char*>(buffer));
}

}  // namespace
