/*
 * Times arrays and strings that are reached through reference-counted interfaces against plain C++
 * containers. Objects come from a factory that is given a type descriptor, and are then resized,
 * indexed or filled through virtual calls. Where making the object isn't to be measured, it is a
 * static outside the lambda, which also lets lambdas without captures use it.
 */
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "Bench.h"
#include "InterfaceToData/ArrayInterface.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// Makes an object of the given type and returns it as the wanted interface. The cast isn't
// checked, so the caller must name an interface that fits the type, such as IQXArray for an array
// type.
template <class Interface>
InterfaceRef<Interface> NewOne(const TDImpPtr& type) {
    // With no handle to start from, the object begins without data; callers size or fill it
    // afterwards.
    UHandle none = nullptr;
    IQXData* object = nullptr;
    QXDataInterfaceFactoryFromTDR(type, &none, kTakeOver, true, &object);
    return InterfaceRef<Interface>(static_cast<Interface*>(object));
}

// Sizes are given per dimension, rows first. Callers that resize the matrix later have to keep
// that order.
InterfaceRef<IQXArray> NewMatrix(uint64_t rows, uint64_t columns) {
    InterfaceRef<IQXArray> matrix = NewOne<IQXArray>(MakeArrayTD(2, GetFloat64TDR()));
    const uint64_t sizes[] = {rows, columns};
    matrix->Resize(sizes);
    return matrix;
}

}  // namespace

BENCH(ArrayInterfaceResize, "a matrix of 1000 x 1000 doubles that gains a column and loses it again, 50 times") {
    constexpr uint64_t kSize = 1000;
    bench.Ours([] {
        const auto matrix = NewMatrix(kSize, kSize);
        for (uint64_t i = 0; i < 100; i++) {
            // Even turns ask for 1001 columns and odd ones for 1000, so the 100 calls are 50 gains
            // and 50 losses, and the matrix ends as it began.
            const uint64_t sizes[] = {kSize, kSize + 1 - i % 2};
            matrix->Resize(sizes);
        }
    });
    bench.Against("rows copied into a new matrix", [] {
        std::vector<double> matrix(kSize * kSize);
        for (uint64_t i = 0, columns = kSize; i < 100; i++) {
            const uint64_t wanted = kSize + 1 - i % 2;
            // New elements are zero, so a gained column needs no filling.
            std::vector<double> next(kSize * wanted);
            // Rows lie one after another, so a new width moves every row but the first: from 1000
            // to 1001 columns, row 2 moves from element 2000 to 2002. The narrower of both widths
            // is copied.
            for (uint64_t row = 0; row < kSize; row++)
                std::memcpy(&next[row * wanted], &matrix[row * columns], std::min(columns, wanted) * sizeof(double));
            matrix.swap(next);
            columns = wanted;
        }
        Keep(matrix.data());
    });
}

// Ours is slower: each Resize checks the old and new sizes of both dimensions, and then the handle (24 ns).
BENCH(ArrayInterfaceRows, "a matrix of 20000 x 10 doubles made row by row") {
    constexpr uint64_t kRows = 20000, kColumns = 10;
    bench.Ours([] {
        const auto matrix = NewMatrix(1, kColumns);
        // Starts at 2, because the matrix is made with its first row. Only the first dimension
        // grows, so existing elements keep their offsets.
        for (uint64_t rows = 2; rows <= kRows; rows++) {
            const uint64_t sizes[] = {rows, kColumns};
            matrix->Resize(sizes);
        }
    });
    bench.Against("std::vector", [] {
        std::vector<double> matrix;
        for (uint64_t rows = 1; rows <= kRows; rows++) matrix.resize(rows * kColumns);
        Keep(matrix.data());
    });
}

// Ours is slower: it not only allocates the elements, but also counts references to the interface and the type of each,
// with atomic operations.
BENCH(ArrayInterfaceElements, "a million doubles set through interfaces of the elements") {
    // Static, so that it has an address: Resize takes a pointer to one size per dimension, and
    // this array has a single one.
    static constexpr uint64_t kCount = 1000000;
    static const auto array = [] {
        InterfaceRef<IQXArray> numbers = NewOne<IQXArray>(GetFloat64ArrayTDR());
        numbers->Resize(&kCount);
        return numbers;
    }();
    bench.Ours([] {
        for (uint64_t i = 0; i < kCount; i++) {
            InterfaceRef<IQXData> element;
            // A new reference in each pass, so the interface of an element is released before the
            // next one is fetched.
            array->GetElement(&i, false, element.Var());
            // Relies on the array being made of doubles above; the cast itself checks nothing.
            static_cast<IQXFloat64*>(element.Get())->SetValue(static_cast<double>(i));
        }
    });
    bench.Against("a heap object for each", [] {
        static std::vector<double> numbers(kCount);
        for (uint64_t i = 0; i < kCount; i++) {
            // The least that an element object could be: an allocation that holds a pointer to its
            // number.
            auto* element = new double*(&numbers[i]);
            // Shows the pointer to the compiler as used, so that it can't drop the allocation.
            Keep(element);
            **element = static_cast<double>(i);
            delete element;
        }
    });
}

// Ours is slower: each part is an object with a type of its own, which is made and looked up.
BENCH(ArrayInterfaceIndex, "every row and every column of a matrix of 500 x 500 doubles as an array") {
    constexpr uint64_t kSize = 500;
    static const auto matrix = NewMatrix(kSize, kSize);
    bench.Ours([] {
        for (uint64_t i = 0; i < kSize; i++) {
            // kAll leaves a dimension whole, so {i, kAll} is row i and {kAll, i} is column i.
            const uint64_t row[] = {i, IQXArray::kAll}, column[] = {IQXArray::kAll, i};
            InterfaceRef<IQXArray> part, other;
            matrix->Index(row, part.Var());
            matrix->Index(column, other.Var());
        }
    });
    bench.Against("std::vector, element by element", [] {
        static const std::vector<double> numbers(kSize * kSize);
        for (uint64_t i = 0; i < kSize; i++) {
            std::vector<double> row, column;
            for (uint64_t k = 0; k < kSize; k++) {
                // With i = 3 and k = 2 the row reads element 1502 and the column element 1003: a
                // row is contiguous, while a column steps by 500.
                row.push_back(numbers[i * kSize + k]);
                column.push_back(numbers[k * kSize + i]);
            }
            Keep(row.data());
            Keep(column.data());
        }
    });
}

// Ours is slower: each Append is a virtual call that asks the handle for its size (5 ns).
BENCH(StringInterfaceAppend, "a million pieces of 10 bytes appended to a string with room for them") {
    constexpr uint64_t kCount = 1000000;
    bench.Ours([] {
        const auto text = NewOne<IQXString>(GetStringTDR());
        // Makes room for all 10,000,000 bytes first, as the other side does, so that the loop
        // measures appending and not growing.
        text->Reserve(kCount * 10);
        for (uint64_t i = 0; i < kCount; i++) text->Append(reinterpret_cast<const uint8_t*>("0123456789"), 10);
    });
    bench.Against("std::string", [] {
        std::string text;
        text.reserve(kCount * 10);
        for (uint64_t i = 0; i < kCount; i++) text.append("0123456789", 10);
        Keep(text.data());
    });
}
