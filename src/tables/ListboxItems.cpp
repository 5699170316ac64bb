/*
 * Keeps the texts of a list in one flat vector, row after row, and the images that replace
 * built-in symbols in a vector of image numbers. InsertColumn and RemoveColumn let Resize lay out
 * the texts for the new width and rotate them within each row. Take and Give convert between the
 * vector and an array of strings, and Load reads such an array and passes it to Take. FindAgain
 * compares an old and a new state of the texts to follow a row. ItemSymbols owns its images, so
 * copying, replacing and clearing must leave each with one owner.
 */
#include "tables/ListboxItems.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "execsupp/TextResults.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/TypedValues.h"
#include "qxrt/Errors.h"
#include "saveload/ObjectLoaders.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

// Texts.

bool ItemTexts::HasRow(int32_t at, std::span<const std::string> row) const {
    return Has(at, 0) && std::ranges::equal(Row(at), row);
}
// Rows that have the same texts at the same number in both are passed over, as they haven't moved.
// This keeps an equal row that was there all along from being taken for the one that is sought.
int32_t ItemTexts::FindMoved(std::span<const std::string> row, const ItemTexts& other) const {
    for (int32_t at = 0; at < m_rows; at++)
        if (HasRow(at, row) && !other.HasRow(at, row)) return at;
    return -1;
}
int32_t ItemTexts::FindAgain(const ItemTexts& before, int32_t row) const {
    if (HasRow(row, before.Row(row))) return row;
    const int32_t place = FindMoved(before.Row(row), before);
    // The row counts as renamed if its old texts are nowhere new and its present texts didn't come
    // from elsewhere. From A, B, C to A, X, C, row 1 stays 1. From A, B, C to A, C, row 1 now has
    // the C of old row 2, so B has gone and the result is -1.
    const bool isRenamed = Has(row, 0) && place < 0 && before.FindMoved(Row(row), *this) < 0;
    return isRenamed ? row : place;
}
bool ItemTexts::Resize(int32_t rows, int32_t columns) {
    constexpr int64_t kMost = 1 << 26;
    rows = std::max(rows, 0);
    columns = std::max(columns, 1);
    // Counts in 64 bits, since the product can exceed 32. Sizes up to the present one are allowed
    // even above kMost, so that a large list can still shrink.
    if (int64_t{rows} * columns > std::max(kMost, int64_t{m_rows} * m_columns)) return false;
    if (columns == m_columns) {
        m_texts.resize(size_t(rows) * size_t(columns));
    } else {
        // Another width changes the index of every text behind the first row, so the texts move
        // into a new vector.
        std::vector<std::string> texts(size_t(rows) * size_t(columns));
        for (int32_t row = 0; row < std::min(rows, m_rows); row++)
            for (int32_t column = 0; column < std::min(columns, m_columns); column++)
                texts[size_t(row) * size_t(columns) + size_t(column)] = std::move(At(row, column));
        // Until here m_columns must keep the old width, because At computes its index with it.
        m_texts = std::move(texts);
    }
    m_rows = rows;
    m_columns = columns;
    return true;
}
void ItemTexts::InsertRows(int32_t at, int32_t count) {
    at = std::clamp(at, 0, m_rows);
    m_texts.insert(m_texts.begin() + long(Index(at, 0)), size_t(count) * size_t(m_columns), {});
    m_rows += count;
}
void ItemTexts::RemoveRows(int32_t at, int32_t count) {
    at = std::clamp(at, 0, m_rows);
    count = std::clamp(count, 0, m_rows - at);
    m_texts.erase(m_texts.begin() + long(Index(at, 0)), m_texts.begin() + long(Index(at + count, 0)));
    m_rows -= count;
}
bool ItemTexts::InsertColumn(int32_t at) {
    if (!Resize(m_rows, m_columns + 1)) return false;
    for (int32_t row = 0; row < m_rows; row++) {
        const auto end = m_texts.begin() + long(Index(row + 1, 0));
        // Resize has put the empty text at the end of the row; this brings it to its column.
        // Inserting at 1 turns a, b, c, empty into a, empty, b, c.
        std::rotate(m_texts.begin() + long(Index(row, at)), end - 1, end);
    }
    return true;
}
bool ItemTexts::RemoveColumn(int32_t at) {
    if (m_columns < 2) return false;
    for (int32_t row = 0; row < m_rows; row++) {
        const auto there = m_texts.begin() + long(Index(row, at));
        // Brings the text to the end of its row, where Resize then cuts it off. Removing column 1
        // turns a, b, c into a, c, b and then a, c.
        std::rotate(there, there + 1, m_texts.begin() + long(Index(row + 1, 0)));
    }
    return Resize(m_rows, m_columns - 1);
}

void ItemTexts::Reorder(int32_t first, const std::vector<int32_t>& order) {
    // The texts go through a second vector, as writing in place would overwrite rows that are
    // still to be read. The order must name each row of the range from first on exactly once: a
    // text that has been moved out can't be moved again.
    std::vector<std::string> moved;
    moved.reserve(order.size() * size_t(m_columns));
    for (const int32_t row : order)
        for (int32_t column = 0; column < m_columns; column++) moved.push_back(std::move(At(row, column)));
    std::move(moved.begin(), moved.end(), m_texts.begin() + long(Index(first, 0)));
}

// Copies the texts of an array. Its memory has the sizes of the dimensions first, then the strings from a multiple of 8
// on.
MgErr ItemTexts::Take(const QXDataPtr& array) {
    const TDRead<TDArrayImp> type(array.type);
    if (!type || !type->Elt().IsString() || type->NumDims() > 2) return kErrBadArg;
    UHandle handle;
    std::memcpy(&handle, array.data, sizeof handle);
    // A null handle is an empty array, with no sizes to read.
    const auto* const sizes = handle ? reinterpret_cast<const int32_t*>(*handle) : nullptr;
    const int32_t rows = sizes ? sizes[0] : 0, columns = sizes && type->NumDims() == 2 ? sizes[1] : 1;
    const int64_t count = int64_t{std::max(rows, 0)} * std::max(columns, 0);
    m_texts.resize(size_t(count));
    // A table without columns holds no texts, so it gets no rows either. The width stays at least
    // 1, as Resize keeps it too.
    m_rows = columns > 0 ? std::max(rows, 0) : 0;
    m_columns = std::max(columns, 1);
    const auto* const texts = sizes ? reinterpret_cast<const LStrHandle*>(*handle + 8) : nullptr;
    for (int64_t i = 0; i < count; i++) m_texts[size_t(i)] = TextOf(texts[i]);
    return kErrNone;
}
// An array with one dimension gets only the first column. Without a place for the data there is
// nothing to do, and that is no error.
MgErr ItemTexts::Give(QXDataPtr array) const {
    if (!array.data) return kErrNone;
    const TDRead<TDArrayImp> type(array.type);
    if (!type || !type->Elt().IsString() || type->NumDims() > 2) return kErrBadArg;
    const bool isTable = type->NumDims() == 2;
    if (const MgErr err = isTable ? array.SetArraySize2D(m_rows, m_columns) : array.SetArraySize(m_rows)) return err;
    const int32_t columns = isTable ? m_columns : 1;
    for (int32_t row = 0; row < m_rows; row++)
        for (int32_t column = 0; column < columns; column++)
            if (const MgErr err = array.Element(row * columns + column).SetString(At(row, column))) return err;
    return kErrNone;
}
SaveLoadErr ItemTexts::Load(LoadFormat& reader) {
    const TDImpPtr type = MakeArrayTD(2, GetStringTDR());
    UHandle array = nullptr;
    const SaveLoadErr err = Load2DArray(reader, GetStringTDR(), &array);
    // Take fails only for a type that isn't an array of strings with one dimension or two, and
    // this one is made to fit. It copies the texts, so the array can go afterwards, also when
    // loading has failed.
    if (!err) Take({type, &array});
    type.DeflateDataEx(&array, true);
    return err;
}

// Symbols.

int32_t BuiltInSymbol(int32_t symbol) {
    static constexpr int16_t kImages[] = {2019, 2076, 2077, 2020, 2022, 2021, 2023, 2081, 2082, 2078, 2079,
                                          2080, 2017, 2008, 2009, 2012, 2014, 2013, 2015, 2016, 2018, 2069,
                                          2073, 2074, 2075, 2010, 2011, 2066, 2070, 2071, 2086, 2087, 2088,
                                          2089, 2090, 2091, 296,  297,  299,  298,  2108};
    static_assert(std::size(kImages) == 41);
    // Symbols count from 1 and the table from 0, so symbol 1 takes the first entry and 41 the
    // last.
    return symbol < 1 || symbol > int32_t(std::size(kImages)) ? 0 : GetPanelImage(kImages[symbol - 1]);
}

ItemSymbols::ItemSymbols(const ItemSymbols& other) : m_images(other.m_images) {
    for (int32_t& image : m_images)
        if (image && QXCopyImage(&image)) image = 0;
}
ItemSymbols::~ItemSymbols() {
    Clear();
}
void ItemSymbols::Clear() {
    for (const int32_t image : m_images) QXDisposeImage(image);
    m_images.clear();
}
int32_t ItemSymbols::At(int32_t symbol) const {
    return symbol >= 0 && symbol < Count() ? m_images[size_t(symbol)] : 0;
}
MgErr ItemSymbols::Set(int32_t symbol, int32_t image) {
    if (symbol < 0 || symbol >= kMost) {
        // The image belongs to this object even when the number is refused, so it is disposed of
        // here instead of by the caller.
        QXDisposeImage(image);
        return kErrBadMethodArg;
    }
    if (symbol >= Count()) m_images.resize(size_t(symbol) + 1);
    // Disposes of the image that was there before. Numbers skipped by the resizing hold 0 and so
    // show the built-in symbol.
    QXDisposeImage(std::exchange(m_images[size_t(symbol)], image));
    return kErrNone;
}
SaveLoadErr ItemSymbols::Load(HeapLoad& load) {
    struct Loader final : IGenericArrayLoader {
        Loader(HeapLoad& from, ItemSymbols& to) : heapLoad(from), symbols(to) {}
        SaveLoadErr SetSize(int32_t count) override {
            if (count > kMost) return kSLWrongContent;
            // Disposes of the old images before their numbers are overwritten. The new entries
            // start as 0, so those not loaded after an error stand for built-in symbols.
            symbols.Clear();
            symbols.m_images.resize(size_t(count));
            return kSLDone;
        }
        SaveLoadErr LoadElement(LoadFormat&, int32_t index) override {
            return LoadImageField(heapLoad, &symbols.m_images[size_t(index)]);
        }
        HeapLoad& heapLoad;
        ItemSymbols& symbols;
    };
    return Loader(load, *this).Load(load.reader);
}
