// How the cells of a table look: fonts, colours, sizes. Not each cell has them, but sets of cells: one, a row, a
// column, or all; where sets meet, the newer entry counts. For the UI thread.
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
    kCellWidth = 0x10,   // of columns
    kCellHeight = 0x20,  // of rows
    kCellGlyph = 0x80,
    kAllCellAttributes = 0xBF,
};

struct CellLook {
    CellIndex cells = {kEveryIndex, kEveryIndex};
    uint32_t attributes = 0;  // those that the entry sets
    int32_t font = -1;        // counted by the list
    uint32_t textMode = 0, textColor = 0, backColor = 0xE2E2E2;
    int32_t width = 30, height = 16, glyph = 0;
};

// Where the rows of a grid are, or its columns; most of them have the same size. By the grid's numbers.
class GridAxis {
public:
    GridAxis(const std::vector<CellLook>& looks, bool rows, bool hasHeader);
    GridAxis WithSize(int32_t size) const;  // of all but the header
    int32_t Size(int32_t index) const;
    int64_t Start(int32_t index) const;              // from the first one
    int32_t IndexAt(int64_t offset) const;           // the first for what lies before it
    int32_t HeaderSize() const { return m_header; }  // 0 without a header

private:
    struct Exception {
        int32_t index, size;
        int64_t moreBefore;  // than if all had the usual size
    };
    int64_t StartOfData(int32_t index) const;
    int32_t m_usual = 1, m_header = 0;
    bool m_hasHeader;
    std::vector<Exception> m_exceptions;
};

class CellLooks {
public:
    CellLooks();  // black on white, in the application's font
    CellLooks(const CellLooks& other);
    ~CellLooks();
    CellLooks& operator=(const CellLooks& other);

    CellLook At(CellIndex cells) const;  // what all cells of the set have; the font is borrowed
    CellLook& Defaults() { return m_list.front(); }
    // Those that it names, but no font. Sizes are kept within what can be drawn.
    void Set(const CellLook& look);
    void SetFont(CellIndex cells, const FontChange& change);
    void ShareFont(CellIndex from, CellIndex to);
    // Rows or columns come before a cell, or go, from that one on: what is stored for the others moves.
    void Move(CellIndex at, int32_t rows, int32_t cols);
    void Reorder(int32_t firstRow, const std::vector<int32_t>& places);  // where each row from there on is now

    GridAxis Axis(bool rows, bool hasHeader) const { return {m_list, rows, hasHeader}; }
    const std::vector<CellLook>& List() const { return m_list; }
    SaveLoadErr Load(HeapLoad& load);
    bool HasSavedHeight() const { return m_hasSavedHeight; }

private:
    using Places = std::vector<size_t>;
    bool HasIndex() const;
    void MakeIndex() const;
    void SortIndex() const;
    void AddPlaces(CellIndex first, CellIndex last, Places* to) const;  // of the sets from one to the other
    Places PlacesOf(CellIndex cells) const;                             // of the entries for this very set
    // Of the entries whose set has all of these cells; the oldest first.
    Places PlacesWith(CellIndex cells) const;
    // Of those whose set has some of them; but all entries when they lie in several rows.
    Places PlacesMeeting(CellIndex cells) const;
    void Append(const CellLook& look);
    void ForgetPlaces();

    std::vector<CellLook> m_list;  // the first one is for all cells; others may be left without attributes
    size_t m_emptied = 0;          // at most so many
    bool m_hasSavedHeight = false;
    // A list box can have an entry for each of its rows: where those for a set are, by row and column, but for the last
    // few, which are in no order. Made after a few searches: programs may change one thing after the other, and ask for
    // little in between. Rows that come between others don't unmake it: a tree may grow by one row after the other.
    struct Place {
        CellIndex cells;
        size_t entry;
    };
    mutable std::vector<Place> m_places;
    mutable size_t m_sorted = 0;
    mutable int32_t m_searches = 0;  // without them
};

// The same for a single place; whether it is still there.
bool MoveCellIndex(CellIndex* index, CellIndex at, int32_t rows, int32_t cols);
void MoveRows(std::vector<int32_t>* rows, int32_t at, int32_t count);  // of a list, which loses those that go
