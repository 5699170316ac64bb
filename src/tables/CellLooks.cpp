/*
 * Keeps the looks of a grid's cells as a list of entries, each giving some attributes to a cell, a
 * row, a column or all cells, where a later entry wins over an earlier one. At merges the entries
 * that contain a cell; Set and SetFont walk from the newest to the oldest to change entries in
 * place or add new ones. A lazily built index, m_places, finds entries by their cells, and it must
 * be updated or forgotten whenever entries move. GridAxis turns such a list into sizes and offsets
 * of rows or columns.
 */
#include "tables/CellLooks.h"

#include <algorithm>
#include <climits>
#include <numeric>
#include <ranges>
#include <unordered_set>
#include <utility>

#include "QXManager/Fonts.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/TextProperties.h"
#include "mgcore/ResourceManager.h"
#include "tables/SavedCellLooks.h"

// Sizes.

static int32_t Clamped(int32_t size) {
    // No size is below 2, so IndexAt can divide by m_usual.
    return std::clamp(size, 2, 16000);
}

// Reads the sizes of one axis from the list, oldest entry first. What remains is a usual size and
// a sorted list of exceptions, so that offsets can be found by binary search instead of adding up
// all rows.
GridAxis::GridAxis(const std::vector<CellLook>& looks, bool rows, bool hasHeader) : m_hasHeader(hasHeader) {
    const uint32_t attribute = rows ? kCellHeight : kCellWidth;
    m_usual = Clamped(0);
    for (const CellLook& look : looks) {
        const int32_t index = rows ? look.cells.row : look.cells.col, other = rows ? look.cells.col : look.cells.row;
        // Only entries for whole rows or whole columns give a size; one for a single cell is
        // passed over.
        if (!(look.attributes & attribute) || other != kEveryIndex) continue;
        const int32_t size = Clamped(rows ? look.height : look.width);
        // Both the header's own entry and one for every index come here, so the later of them sets
        // the header's size.
        if (index < 0) m_header = hasHeader ? size : 0;
        if (index == kEveryIndex) {
            m_usual = size;
            // An entry for every index is newer than the exceptions collected so far and overrides
            // them.
            m_exceptions.clear();
        } else if (index >= 0) {
            m_exceptions.push_back({index, size, 0});
        }
    }
    // The newest exception of a row or column counts.
    std::stable_sort(m_exceptions.begin(), m_exceptions.end(),
                     [](const Exception& a, const Exception& b) { return a.index < b.index; });
    int64_t more = 0;
    size_t kept = 0;
    for (size_t i = 0; i < m_exceptions.size(); i++) {
        // Equal indexes stand in list order after the stable sort, so skipping all but the last
        // one keeps the newest.
        if (i + 1 < m_exceptions.size() && m_exceptions[i + 1].index == m_exceptions[i].index) continue;
        Exception& one = m_exceptions[kept++] = m_exceptions[i];
        // How much the exceptions before this one add to the usual sizes. With a usual size of 50,
        // index 2 at 80 and index 5 at 20, index 2 gets 0 and index 5 gets 30.
        one.moreBefore = more;
        more += one.size - m_usual;
    }
    m_exceptions.resize(kept);
}
GridAxis GridAxis::WithSize(int32_t size) const {
    GridAxis out = *this;
    out.m_usual = Clamped(size);
    out.m_exceptions.clear();
    return out;
}
// The index counts from 0 without the header. In the example with 50, 80 and 20, index 3 starts at
// 3 * 50 + 30 = 180, which is 50 + 50 + 80.
int64_t GridAxis::StartOfData(int32_t index) const {
    const auto next = std::lower_bound(m_exceptions.begin(), m_exceptions.end(), index,
                                       [](const Exception& one, int32_t i) { return one.index < i; });
    int64_t more = 0;
    if (next != m_exceptions.begin()) {
        const Exception& last = *(next - 1);
        more = last.moreBefore + last.size - m_usual;
    }
    return int64_t{index} * m_usual + more;
}
int64_t GridAxis::Start(int32_t index) const {
    if (m_hasHeader && index < 1) return 0;
    // The grid counts the header as 0, so one is taken off to get the data's index.
    return m_header + StartOfData(std::max(index - m_hasHeader, 0));
}
int32_t GridAxis::Size(int32_t index) const {
    if (m_hasHeader && index < 1) return m_header;
    const int32_t data = index - m_hasHeader;
    const auto found = std::lower_bound(m_exceptions.begin(), m_exceptions.end(), data,
                                        [](const Exception& one, int32_t i) { return one.index < i; });
    return found != m_exceptions.end() && found->index == data ? found->size : m_usual;
}
// The reverse of Start: finds the row or column that covers an offset. Offsets before the data
// give the first index, and those behind the last exception go on in steps of the usual size.
int32_t GridAxis::IndexAt(int64_t offset) const {
    if (m_hasHeader && offset < m_header) return 0;
    offset -= m_header;
    if (offset < 0) return m_hasHeader;
    const auto startOf = [this](const Exception& one) { return int64_t{one.index} * m_usual + one.moreBefore; };
    // The starts rise with the index, since no size is below 2, so this finds the first exception
    // that starts behind the offset.
    const auto next = std::partition_point(m_exceptions.begin(), m_exceptions.end(),
                                           [&](const Exception& one) { return startOf(one) <= offset; });
    int64_t index = offset / m_usual;
    if (next != m_exceptions.begin()) {
        const Exception& last = *(next - 1);
        const int64_t behind = offset - startOf(last) - last.size;
        // In the example, index 2 starts at 100 and is 80 wide. Offset 170 lies 10 before its end
        // and gives 2; offset 190 lies 10 behind it and gives 2 + 1 + 10 / 50 = 3.
        index = behind < 0 ? last.index : last.index + 1 + behind / m_usual;
    }
    // INT_MAX - 1 leaves room to add one for the header.
    return int32_t(std::min<int64_t>(index, INT_MAX - 1)) + m_hasHeader;
}

// Sets of cells.

static int32_t Retained(int32_t font) {
    // Takes a reference for an entry to own. A number that isn't a valid font, such as -1, is
    // passed on as it is, and Release ignores it likewise.
    return TIsValidFont(font) ? TRetainFont(font) : font;
}
static void Release(int32_t font) {
    if (TIsValidFont(font)) TDisposeFont(font);
}
static void DropAttributes(CellLook& look, uint32_t attributes) {
    // An entry owns a font reference only while it has kCellFont, so the bit and the reference
    // must go together.
    if (look.attributes & attributes & kCellFont) Release(std::exchange(look.font, -1));
    look.attributes &= ~attributes;
}

namespace {

enum class Relation { kSame, kEntryInside, kSetInside, kOverlap, kApart };  // how an entry's set lies to another set

// both becomes the cells that the two sets have in common.
Relation RelationOf(CellIndex set, CellIndex entry, CellIndex* both = nullptr) {
    // Finds the common part of one coordinate; kEveryIndex meets any index. Row 3 and column 2
    // have the cell (3, 2) in common, which is neither of the two sets, so they overlap.
    const auto common = [](int32_t a, int32_t b, int32_t* out) {
        *out = a == kEveryIndex ? b : a;
        return a == b || a == kEveryIndex || b == kEveryIndex;
    };
    CellIndex unused;
    CellIndex& meet = both ? *both : unused;
    if (!common(set.row, entry.row, &meet.row) || !common(set.col, entry.col, &meet.col)) return Relation::kApart;
    if (set == entry) return Relation::kSame;
    return meet == entry ? Relation::kEntryInside : meet == set ? Relation::kSetInside : Relation::kOverlap;
}

}  // namespace

static bool SameIn(const CellLook& a, const CellLook& b, uint32_t attribute) {
    switch (attribute) {
        case kCellTextMode:
            return a.textMode == b.textMode;
        case kCellTextColor:
            return a.textColor == b.textColor;
        case kCellBackColor:
            return a.backColor == b.backColor;
        case kCellWidth:
            return a.width == b.width;
        case kCellHeight:
            return a.height == b.height;
        case kCellGlyph:
            return a.glyph == b.glyph;
        default:
            return true;
    }
}
// Copies the font's number without taking a reference. Whoever copies a font into an entry has to
// see to the references.
static void Copy(const CellLook& from, CellLook* to, uint32_t attributes) {
    if (attributes & kCellFont) to->font = from.font;
    if (attributes & kCellTextMode) to->textMode = from.textMode;
    if (attributes & kCellTextColor) to->textColor = from.textColor;
    if (attributes & kCellBackColor) to->backColor = from.backColor;
    if (attributes & kCellWidth) to->width = from.width;
    if (attributes & kCellHeight) to->height = from.height;
    if (attributes & kCellGlyph) to->glyph = from.glyph;
}

// The list starts with an entry that has all attributes. The other methods rely on its staying at
// place 0: Set never empties it, and Move never removes it.
CellLooks::CellLooks() {
    CellLook all;
    all.attributes = kAllCellAttributes;
    all.font = Retained(gStandardFonts.application);
    all.backColor = 0xFFFFFF;
    all.width = 50;
    m_list.push_back(all);
}
// Both lists release their fonts in the end, so the copy needs references of its own. The index
// isn't copied and is built again when needed.
CellLooks::CellLooks(const CellLooks& other) : m_list(other.m_list) {
    for (CellLook& look : m_list)
        if (look.attributes & kCellFont) look.font = Retained(look.font);
}
CellLooks& CellLooks::operator=(const CellLooks& other) {
    CellLooks copy(other);
    // The old entries go into the copy, whose destructor releases their fonts. This also works
    // when a list is assigned to itself.
    m_list.swap(copy.m_list);
    ForgetPlaces();
    return *this;
}
CellLooks::~CellLooks() {
    for (CellLook& look : m_list) DropAttributes(look, kCellFont);
}

static uint64_t KeyOf(CellIndex cells) {
    // The cast to uint32_t keeps a negative column, such as kEveryIndex, from spilling into the
    // row's half.
    return uint64_t(uint32_t(cells.row)) << 32 | uint32_t(cells.col);
}
static bool IsBefore(CellIndex a, CellIndex b) {
    // Rows are compared first, so all entries of one row lie side by side in the index, which
    // PlacesMeeting needs.
    return a.row != b.row ? a.row < b.row : a.col < b.col;
}
void CellLooks::MakeIndex() const {
    if (!m_places.empty()) return;
    m_places.reserve(m_list.size());
    for (size_t i = 0; i < m_list.size(); i++) m_places.push_back({m_list[i].cells, i});
    SortIndex();
}
// Sorts the tail behind m_sorted and merges it into the sorted part. Both steps are stable and the
// tail holds newer entries, so places with equal cells stay in list order.
void CellLooks::SortIndex() const {
    const auto isBefore = [](const Place& a, const Place& b) { return IsBefore(a.cells, b.cells); };
    const auto middle = m_places.begin() + int64_t(m_sorted);
    std::stable_sort(middle, m_places.end(), isBefore);
    std::inplace_merge(m_places.begin(), middle, m_places.end(), isBefore);
    m_sorted = m_places.size();
}
// The first 8 searches after the index was forgotten go through the list; the ninth builds the
// index. Sorting wouldn't pay for a few searches between changes.
bool CellLooks::HasIndex() const {
    constexpr int32_t kFewSearches = 8;
    if (m_places.empty() && ++m_searches > kFewSearches) MakeIndex();
    return !m_places.empty();
}
// Needed whenever entries change their places or cells in a way that the index doesn't follow.
void CellLooks::ForgetPlaces() {
    m_searches = 0;
    m_places.clear();
    m_sorted = 0;
}
// Adds the entries whose cells lie from first to last, both included. The sorted part is searched
// by halves, the short tail one by one. The index must exist.
void CellLooks::AddPlaces(CellIndex first, CellIndex last, Places* to) const {
    const auto end = m_places.begin() + int64_t(m_sorted);
    auto place = std::lower_bound(m_places.begin(), end, first,
                                  [](const Place& one, CellIndex cells) { return IsBefore(one.cells, cells); });
    for (; place != end && !IsBefore(last, place->cells); ++place) to->push_back(place->entry);
    for (place = end; place != m_places.end(); ++place)
        if (!IsBefore(place->cells, first) && !IsBefore(last, place->cells)) to->push_back(place->entry);
}
CellLooks::Places CellLooks::PlacesOf(CellIndex cells) const {
    MakeIndex();
    Places out;
    AddPlaces(cells, cells, &out);
    return out;
}
static bool HasAll(const CellLook& look, CellIndex cells) {
    const Relation relation = RelationOf(cells, look.cells);
    return relation == Relation::kSame || relation == Relation::kSetInside;
}
// Finds the entries that contain all of the given cells, in list order. In the index these can
// only be under four keys: the cells themselves, their row, their column and everything.
CellLooks::Places CellLooks::PlacesWith(CellIndex cells) const {
    Places out;
    if (!HasIndex()) {
        for (size_t i = 0; i < m_list.size(); i++)
            if (HasAll(m_list[i], cells)) out.push_back(i);
        return out;
    }
    const auto add = [&](CellIndex set) { AddPlaces(set, set, &out); };
    const bool isRow = cells.col == kEveryIndex, isColumn = cells.row == kEveryIndex;
    add(cells);
    if (!isRow) add({cells.row, kEveryIndex});
    if (!isColumn) add({kEveryIndex, cells.col});
    if (!isRow && !isColumn) add({kEveryIndex, kEveryIndex});
    // The keys were searched one after another, but callers need list order, where the later entry
    // wins.
    std::sort(out.begin(), out.end());
    return out;
}
// Finds the entries that may share cells with the set. For a column or for everything it returns
// the whole list, so callers must still check for kApart.
CellLooks::Places CellLooks::PlacesMeeting(CellIndex cells) const {
    Places out;
    if (cells.row == kEveryIndex) {
        out.resize(m_list.size());
        std::iota(out.begin(), out.end(), size_t{0});
    } else if (cells.col != kEveryIndex) {
        // For a single cell, meeting it and containing it are the same.
        out = PlacesWith(cells);
    } else if (!HasIndex()) {
        for (size_t i = 0; i < m_list.size(); i++)
            if (m_list[i].cells.row == cells.row || m_list[i].cells.row == kEveryIndex) out.push_back(i);
    } else {
        for (const int32_t row : {cells.row, kEveryIndex}) AddPlaces({row, INT_MIN}, {row, INT_MAX}, &out);
        std::sort(out.begin(), out.end());
    }
    return out;
}
// Puts the entry at the end, where it wins over all others, and keeps an existing index up to
// date. The list takes over the entry's font reference.
void CellLooks::Append(const CellLook& look) {
    if (!m_places.empty()) {
        constexpr size_t kMostUnsorted = 64;
        // An entry that belongs behind the last sorted one extends the sorted part at once, so
        // filling cells in order needs no sorting. Others wait in the tail until there are more
        // than 64.
        const bool isLast = m_sorted == m_places.size() && !IsBefore(look.cells, m_places.back().cells);
        m_places.push_back({look.cells, m_list.size()});
        m_sorted += isLast;
        if (m_places.size() - m_sorted > kMostUnsorted) SortIndex();
    }
    m_list.push_back(look);
}

// Later entries overwrite what earlier ones gave. The font in the result is borrowed from the
// list, so a caller that keeps it must take a reference.
CellLook CellLooks::At(CellIndex cells) const {
    constexpr size_t kFew = 8;  // most lists are so short: no index, since each cell asks when it is drawn
    CellLook out;
    out.cells = cells;
    const auto take = [&out](const CellLook& look) {
        Copy(look, &out, look.attributes);
        out.attributes |= look.attributes;
    };
    if (m_list.size() > kFew) {
        for (const size_t i : PlacesWith(cells)) take(m_list[i]);
    } else {
        for (const CellLook& look : m_list)
            if (HasAll(look, cells)) take(look);
    }
    return out;
}

// Sets all given attributes but the font, which goes through ShareFont and SetFont. Going from the
// newest entry to the oldest, it changes an entry for the same cells where it can, clears those
// that the new values cover, and appends only what is left in needed.
void CellLooks::Set(const CellLook& given) {
    CellLook look = given;
    look.width = Clamped(look.width);
    look.height = Clamped(look.height);
    look.attributes &= kAllCellAttributes & ~uint32_t{kCellFont};
    uint32_t needed = look.attributes;  // attributes that need a new entry
    uint32_t open = needed;             // attributes whose newest entry for these cells hasn't been found
    uint32_t hidden = 0;                // attributes that a newer entry sets for some of the cells
    const auto drop = [this](CellLook& entry, uint32_t attributes) {
        const bool hadSome = entry.attributes;
        DropAttributes(entry, attributes);
        m_emptied += hadSome && !entry.attributes;
    };
    for (const size_t i : std::views::reverse(PlacesMeeting(look.cells))) {
        CellLook& entry = m_list[i];
        const uint32_t common = entry.attributes & look.attributes;
        switch (RelationOf(look.cells, entry.cells)) {
            case Relation::kSame: {
                // Nothing newer gives these attributes to any of the cells, so the entry can take
                // the new values where it stands.
                const uint32_t here = open & ~hidden;
                Copy(look, &entry, here);
                entry.attributes |= here;
                needed &= ~here;
                open &= hidden;
                // Hidden attributes will be given by a new entry at the end, so the old values
                // here are no longer of use.
                if (i) drop(entry, open);
                break;
            }
            case Relation::kEntryInside:
                if (i) drop(entry, common);
                break;
            case Relation::kSetInside:
                for (uint32_t bit = 1; bit <= kCellGlyph; bit <<= 1)
                    if (common & open & ~hidden & bit && SameIn(look, entry, bit)) needed &= ~bit;
                open &= ~common;
                break;
            case Relation::kOverlap:
                // When a newer entry for column 2 crosses row 3, changing an older entry for row 3
                // would leave the cell (3, 2) as it is. Such attributes need a new entry at the
                // end.
                hidden |= common;
                break;
            case Relation::kApart:
                break;
        }
    }
    if (m_emptied > m_list.size() / 2) {  // not each time: setting one row would take as long as setting all
        // Erasing shifts the places, so the index must be gone before Append below, which would
        // otherwise add to it.
        ForgetPlaces();
        std::erase_if(m_list, [this](const CellLook& entry) { return &entry != &m_list[0] && !entry.attributes; });
        m_emptied = 0;
    }
    if (!needed) return;
    look.attributes = needed;
    look.font = -1;
    Append(look);
}

// Changing fonts. Cells that lie in several sets keep what each of the sets gives of the font.
void CellLooks::ShareFont(CellIndex from, CellIndex to) {
    // At only lends the font, so each entry that gets it below takes a reference of its own.
    const int32_t font = At(from).font;
    if (At(to).font == font) return;
    if (const Places own = PlacesOf(to); !own.empty()) {
        CellLook& look = m_list[own.front()];
        if (look.attributes & kCellFont) Release(look.font);
        look.font = Retained(font);
        look.attributes |= kCellFont;
        return;
    }
    CellLook look;
    look.cells = to;
    look.attributes = kCellFont;
    look.font = Retained(font);
    Append(look);
}
// Applies the change to each font that the cells have now, so that different fonts stay different.
// Making row 3 bold when column 2 has its own font gives the row the general font in bold, and the
// cell (3, 2) the column's font in bold.
void CellLooks::SetFont(CellIndex cells, const FontChange& change) {
    struct Added {
        size_t behind;
        CellLook look;
    };
    std::vector<Added> added;  // the newest first
    std::unordered_set<uint64_t> sets;
    bool isNewest = true;  // no entry behind this one gives some of the cells a font
    for (const size_t i : std::views::reverse(PlacesMeeting(cells))) {
        if (!(m_list[i].attributes & kCellFont)) continue;
        CellIndex both;
        const Relation relation = RelationOf(cells, m_list[i].cells, &both);
        if (relation == Relation::kApart) continue;
        // This reference is ours: each path below either stores it in an entry or releases it.
        const int32_t font = change.AppliedTo(m_list[i].font);
        if (relation == Relation::kSame || relation == Relation::kEntryInside) {
            Release(std::exchange(m_list[i].font, font));
            // This entry covers all of the cells, so the fonts of older ones don't show there.
            if (relation == Relation::kSame) break;
            isNewest = false;
            continue;
        }
        // The entry also gives its font to cells outside the set, so it can't be changed itself.
        // The changed font goes to an entry for just the common cells.
        const Places places = PlacesOf(both);
        const auto own = std::upper_bound(places.begin(), places.end(), i);
        if (own != places.end()) {
            CellLook& look = m_list[*own];
            // Such an entry is newer and had its font changed earlier in this loop.
            if (look.attributes & kCellFont)
                Release(font);
            else
                look.font = font;
            look.attributes |= kCellFont;
        } else if (!sets.insert(KeyOf(both)).second) {
            Release(font);
        } else {
            CellLook look;
            look.cells = both;
            look.attributes = kCellFont;
            look.font = font;
            // The new entry must stand directly behind the one it comes from, so that newer
            // entries still win over it. If none of those matters here, the end of the list does
            // as well and is cheaper.
            added.push_back({isNewest ? m_list.size() - 1 : i, look});
        }
        if (relation == Relation::kSetInside) break;
        isNewest = false;
    }
    // One entry at the end is appended, which saves copying the list and keeps the index.
    if (added.size() == 1 && added[0].behind == m_list.size() - 1) return Append(added[0].look);
    if (added.empty()) return;
    std::vector<CellLook> list;
    for (size_t i = 0; i < m_list.size(); i++) {
        list.push_back(m_list[i]);
        // The added ones were collected newest first, so the back has the lowest place and one
        // pass merges them.
        for (; !added.empty() && added.back().behind == i; added.pop_back()) list.push_back(added.back().look);
    }
    m_list.swap(list);
    ForgetPlaces();
}

bool MoveCellIndex(CellIndex* index, CellIndex at, int32_t rows, int32_t cols) {
    const auto move = [](int32_t* place, int32_t from, int32_t by) {
        // Places before the change stay, and so do the negative header and every index when from
        // isn't negative.
        if (!by || *place < from) return true;
        const int64_t moved = int64_t{*place} + by;
        // When 2 rows are removed at 5, rows 5 and 6 come to 3 and 4 and are gone, while row 7
        // becomes 5.
        if (moved < from) return false;
        *place = int32_t(std::min<int64_t>(moved, INT_MAX));
        return true;
    };
    // A single & moves both coordinates even if the first one is gone.
    return move(&index->row, at.row, rows) & move(&index->col, at.col, cols);
}
void MoveRows(std::vector<int32_t>* rows, int32_t at, int32_t count) {
    std::erase_if(*rows, [&](int32_t& row) {
        CellIndex cell = {row, 0};
        const bool stays = MoveCellIndex(&cell, {at, 0}, count, 0);
        row = cell.row;
        return !stays;
    });
}
// Inserts rows and columns at a place, or removes them when the count is negative. Entries whose
// cells are gone release their fonts; the others close up. The index is carried along instead of
// being built again.
void CellLooks::Move(CellIndex at, int32_t rows, int32_t cols) {
    constexpr size_t kGone = SIZE_MAX;
    std::vector<size_t> places(m_list.size());  // the new places of entries that stay
    size_t kept = 0;
    for (size_t i = 0; i < m_list.size(); i++) {
        CellLook& look = m_list[i];
        const bool stays = !i || MoveCellIndex(&look.cells, at, rows, cols);
        places[i] = stays ? kept : kGone;
        if (stays)
            m_list[kept++] = look;
        else
            DropAttributes(look, kCellFont);
    }
    // What is cut off here was either dropped or moved forward, so no font is released again.
    m_list.resize(kept);
    // Sorted by the old cells first: moving keeps the order of the cells that stay, so the index
    // is still sorted afterwards.
    SortIndex();
    std::erase_if(m_places, [&](Place& place) {
        place.entry = places[place.entry];
        if (place.entry && place.entry != kGone) place.cells = m_list[place.entry].cells;
        return place.entry == kGone;
    });
    m_sorted = m_places.size();
}

// Gives each row from firstRow on the number at its place in the list. With firstRow 10 and places
// {11, 10}, rows 10 and 11 change places. Rows outside that range, headers included, keep their
// numbers.
void CellLooks::Reorder(int32_t firstRow, const std::vector<int32_t>& places) {
    ForgetPlaces();
    for (CellLook& look : m_list)
        if (look.cells.row >= firstRow && size_t(look.cells.row - firstRow) < places.size())
            look.cells.row = places[size_t(look.cells.row - firstRow)];
}

// Adds the saved entries to the list in their order. If reading fails, the list stays as it was.
SaveLoadErr CellLooks::Load(HeapLoad& load) {
    ForgetPlaces();
    constexpr uint32_t kFontsAreNumbers = 0x08006062;
    std::vector<CellLook> saved;
    if (SaveLoadErr err = LoadCellLooks(load.reader, &saved)) return err;
    const bool hasFonts = gStandardFonts.application >= 0;
    const uint32_t file = load.resources && load.version >= kFontsAreNumbers ? load.resources->GetRefNum() : 0;
    for (CellLook& look : saved) {
        if (look.cells.row < kEveryIndex || look.cells.col < kEveryIndex) continue;
        // Higher indexes couldn't be counted with a header in 32 bits, so their entries are left
        // out.
        if (look.cells.row > kLastIndex || look.cells.col > kLastIndex) continue;
        look.width = Clamped(look.width);
        look.height = Clamped(look.height);
        look.attributes &= kAllCellAttributes;
        m_hasSavedHeight |= bool(look.attributes & kCellHeight);
        if (look.attributes & kCellFont)
            look.font = !hasFonts ? -1
                        : file    ? TLoadFontReference(file, look.font)
                                  : Retained(gStandardFonts.application);
        // An entry for all cells goes into the first one only while that is alone. Later on it
        // must be appended, to win over the entries before it.
        const bool isForAll = look.cells == CellIndex{kEveryIndex, kEveryIndex} && m_list.size() == 1;
        if (!isForAll) {
            m_list.push_back(look);
            continue;
        }
        // The old font must be released before Copy overwrites its number.
        DropAttributes(m_list[0], look.attributes & kCellFont);
        Copy(look, &m_list[0], look.attributes);
        m_list[0].attributes |= look.attributes;
    }
    return kSLDone;
}
