// The texts of a list box in rows and columns, and the symbols in front of them.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"
#include "saveload/SaveLoadErr.h"

class HeapLoad;
class LoadFormat;
struct QXDataPtr;

class ItemTexts {
public:
    int32_t Rows() const { return m_rows; }
    int32_t Columns() const { return m_columns; }
    bool Has(int32_t row, int32_t column) const {
        return row >= 0 && row < m_rows && column >= 0 && column < m_columns;
    }
    const std::string& At(int32_t row, int32_t column) const { return m_texts[Index(row, column)]; }
    std::string& At(int32_t row, int32_t column) { return m_texts[Index(row, column)]; }
    std::span<const std::string> Row(int32_t row) const { return {m_texts.data() + Index(row, 0), size_t(m_columns)}; }
    // Finds an item again that these texts had before, unless it has just got other texts. -1: it has gone.
    int32_t FindAgain(const ItemTexts& before, int32_t row) const;
    // Texts that fit both sizes stay; false: too large, and nothing is changed.
    bool Resize(int32_t rows, int32_t columns);
    void InsertRows(int32_t at, int32_t count);  // inserts empty rows
    void RemoveRows(int32_t at, int32_t count);
    bool InsertColumn(int32_t at);                                   // inserts an empty column; false: there is no room
    bool RemoveColumn(int32_t at);                                   // false: it is the only column
    // order: the old row for each new one from first on.
    void Reorder(int32_t first, const std::vector<int32_t>& order);

    // Copies the texts of an array of strings with one dimension or two.
    MgErr Take(const QXDataPtr& array);
    MgErr Give(QXDataPtr array) const;
    SaveLoadErr Load(LoadFormat& reader);

private:
    bool HasRow(int32_t at, std::span<const std::string> row) const;
    // The first row with these texts where the other ones have different texts, so that it came there; -1: none.
    int32_t FindMoved(std::span<const std::string> row, const ItemTexts& other) const;
    size_t Index(int32_t row, int32_t column) const { return size_t(row) * size_t(m_columns) + size_t(column); }
    int32_t m_rows = 0, m_columns = 1;
    std::vector<std::string> m_texts;  // row by row
};

// Images that programs have put in the place of the built-in symbols, by their numbers; 0: the built-in one.
class ItemSymbols {
public:
    ItemSymbols() = default;
    ItemSymbols(const ItemSymbols& other);
    ~ItemSymbols();
    ItemSymbols& operator=(const ItemSymbols&) = delete;
    static constexpr int32_t kMost = 1 << 15;

    int32_t Count() const { return int32_t(m_images.size()); }
    int32_t At(int32_t symbol) const;
    MgErr Set(int32_t symbol, int32_t image);  // owns the image from now on, even if it fails
    void Clear();
    SaveLoadErr Load(HeapLoad& load);

private:
    std::vector<int32_t> m_images;
};
int32_t BuiltInSymbol(int32_t symbol);  // the image of a symbol from 1 to 41; 0 for none
