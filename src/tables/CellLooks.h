// How the cells of a table look: fonts, colours, sizes. Looks belong to sets of cells: a single one, a row, a column,
// or all; where sets meet, the newer entry counts. For the UI thread.
#pragma once
#include <vector>

#include "saveload/SaveLoadErr.h"
#include "tables/Cell.h"

struct FontChange;
class HeapLoad;

enum CellAttribute : uint32_t {  // stored in panels
    kCellFont = 0x1,
    kCellTextMode = 0x2,
    kCellTextColor = 0x4,
    kCellBackColor = 0x8,
    kCellWidth = 0x10,   // for columns
    kCellHeight = 0x20,  // for rows
    kCellGlyph = 0x80,
    kAllCellAttributes = 0xBF,
};

struct CellLook {
    CellIndex cells = {kEveryIndex, kEveryIndex};
    uint32_t attributes = 0;  // the attributes that the entry sets
    int32_t font = -1;        // the list holds a reference to it
    uint32_t textMode = 0, textColor = 0, backColor = 0xE2E2E2;
    int32_t width = 30, height = 16, glyph = 0;
};

// The positions of a grid's rows, or of its columns; most of them have the same size. Indices are those of the grid.
class GridAxis {
public:
    GridAxis(const std::vector<CellLook>& looks, bool rows, bool hasHeader);
    GridAxis WithSize(int32_t size) const;  // gives all but the header this size
    int32_t Size(int32_t index) const;
    int64_t Start(int32_t index) const;              // counts from the first one
    int32_t IndexAt(int64_t offset) const;           // the first one for an offset before it
    int32_t HeaderSize() const { return m_header; }  // 0 without a header

private:
    struct Exception {
        int32_t index, size;
        int64_t moreBefore;  // how much more the ones before it take than with the usual size
    };
    int64_t StartOfData(int32_t index) const;
    int32_t m_usual = 1, m_header = 0;
    bool m_hasHeader;
    std::vector<Exception> m_exceptions;
};

class CellLooks {
public:
    CellLooks();  // makes all cells black on white, in the application's font
    CellLooks(const CellLooks& other);
    ~CellLooks();
    CellLooks& operator=(const CellLooks& other);

    CellLook At(CellIndex cells) const;  // the look that all cells of the set share; the list keeps the font
    CellLook& Defaults() { return m_list.front(); }
    // Sets the attributes that the look names, except the font. Sizes are kept within what can be drawn.
    void Set(const CellLook& look);
    void SetFont(CellIndex cells, const FontChange& change);
    void ShareFont(CellIndex from, CellIndex to);
    // Inserts rows or columns in front of a cell, or removes them from there on: the looks of all others move along.
    void Move(CellIndex at, int32_t rows, int32_t cols);
    // places: where each row from firstRow on is now.
    void Reorder(int32_t firstRow, const std::vector<int32_t>& places);

    GridAxis Axis(bool rows, bool hasHeader) const { return {m_list, rows, hasHeader}; }
    const std::vector<CellLook>& List() const { return m_list; }
    SaveLoadErr Load(HeapLoad& load);
    bool HasSavedHeight() const { return m_hasSavedHeight; }

private:
    using Places = std::vector<size_t>;
    bool HasIndex() const;
    void MakeIndex() const;
    void SortIndex() const;
    void AddPlaces(CellIndex first, CellIndex last, Places* to) const;  // entries for the sets from first to last
    Places PlacesOf(CellIndex cells) const;                             // entries for exactly this set
    // The entries whose set contains all of these cells; the oldest first.
    Places PlacesWith(CellIndex cells) const;
    // The entries whose set has some of these cells; all entries when the cells lie in several rows.
    Places PlacesMeeting(CellIndex cells) const;
    void Append(const CellLook& look);
    void ForgetPlaces();

    std::vector<CellLook> m_list;  // the first entry is for all cells; others may have lost all their attributes
    size_t m_emptied = 0;          // the highest number of entries without attributes
    bool m_hasSavedHeight = false;
    // An index of the entries, sorted by row and column, but for the last few: a list box can have an entry for each of
    // its rows. It is made only after a few searches, since programs may change one thing after the other, and ask for
    // little in between. Rows that are inserted keep it valid: a tree may grow by one row after the other.
    struct Place {
        CellIndex cells;
        size_t entry;
    };
    mutable std::vector<Place> m_places;
    mutable size_t m_sorted = 0;
    mutable int32_t m_searches = 0;  // searches without the index
};

// Moves a single index in the same way. False when its row or column has gone.
bool MoveCellIndex(CellIndex* index, CellIndex at, int32_t rows, int32_t cols);
// Moves a list of rows, which loses those that are removed.
void MoveRows(std::vector<int32_t>* rows, int32_t at, int32_t count);
