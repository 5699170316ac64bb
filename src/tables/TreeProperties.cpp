// What programs ask of trees, and change. They name items by their tags, of which two stand for more than an item.
#include <algorithm>
#include <climits>
#include <utility>

#include "execsupp/TextResults.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "qxrt/Errors.h"
#include "tables/Grid.h"
#include "tables/Tree.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"

static const char kHeaderTag[] = "TREE_COLUMN_HEADERS", kAllRowsTag[] = "TREE_ALL_ROWS";

static std::string TextIn(const QXDataPtr& value) {
    std::string text;
    if (value.data) value.GetString(&text);
    return text;
}
static uint32_t GiveText(const std::string& text, QXDataPtr value, PropCall& call) {
    const MgErr err = value.data ? value.SetString(text) : MgErr{kErrNone};
    return err ? call.Fail(err) : 0;
}
static std::string TagOf(const Tree& tree, int32_t item) {
    return item == kHeaderIndex     ? kHeaderTag
           : item == kEveryIndex    ? kAllRowsTag
           : tree.Items().Has(item) ? tree.Items().At(item).tag
                                    : std::string();
}

// The levels that an item may have without another one losing its place.
static bool IsLevelPossible(const TreeItems& items, int32_t item, int32_t level) {
    if (level < 0 || (!item && level)) return false;
    if (item) {
        const TreeItem& above = items.At(item - 1);
        if (level > above.level + !(above.flags & TreeItem::kChildOnly)) return false;
    }
    return !items.HasChildren(item) || level >= items.At(item).level;
}

uint32_t Tree::ActiveItemProperty(uint32_t what, PropCall& call) {
    enum What { kOpen = 0xE, kDisabled, kChildOnly, kLevel, kSymbol, kText = 0x19 };
    TreeItems& its = Items();
    const int32_t item = activeCell.row;
    if (what == kText) {
        const bool isHeader = item == kHeaderIndex;
        if ((!isHeader && !its.Has(item)) || activeCell.col == kEveryIndex) return call.Fail(kErrNotOfThisRow);
        const CellIndex cell = {isHeader ? item : its.RowOf(item), activeCell.col};
        if (call.IsRead())
            return GiveText(isHeader || cell.col < 0           ? CellText(cell)
                            : Data().texts.Has(item, cell.col) ? Data().texts.At(item, cell.col)
                                                               : std::string(),
                            call.Value(), call);
        std::vector<std::string>& headers = Cells().columnHeaders;
        if (!isHeader) return SetItemText(item, std::max(activeCell.col, 0), TextIn(call.Value()), false);
        if (activeCell.col < 0 || activeCell.col >= 1 << 16) return call.Fail(kErrNotOfThisRow);
        headers.resize(std::max(headers.size(), size_t(activeCell.col) + 1));
        headers[size_t(activeCell.col)] = TextIn(call.Value());
        oUpdate(this, 0);
        return kReplyLookChanged | kReplyRedrawn;
    }
    if (what == kSymbol) {
        if (item < 0 && item != kEveryIndex) return call.Fail(kErrNotOfThisRow);
        if (call.IsRead()) return call.Give(Cells().looks.At({item, 0}).glyph);
        const int32_t symbol = call.TakeInt32();
        CellLook look;
        look.attributes = kCellGlyph;
        look.cells = {item, kEveryIndex};
        if (symbol != kSeparator && item != kEveryIndex) {
            if (Cells().looks.At({item, 0}).glyph == kSeparator) SetCellLook(look);  // it was a line over all columns
            look.cells.col = 0;
        }
        look.glyph = symbol;
        SetCellLook(look);
        std::vector<std::string> selected = SelectedTags();
        const bool isLine = symbol == kSeparator && its.Has(item);
        const uint32_t stored = isLine && std::erase(selected, its.At(item).tag) ? StoreTags(selected) : 0;
        return stored | kReplyLookChanged | kReplyRedrawn;
    }
    if (!its.Has(item)) return call.Fail(kErrNotOfThisRow);
    const uint32_t flags = its.At(item).flags;
    const auto flag = [&](uint32_t bit) -> uint32_t {
        if (call.IsRead()) return call.Give((flags & bit) != 0);
        its.SetFlags(item, call.TakeBool() ? flags | bit : flags & ~bit);
        oUpdate(this, 0);
        return kReplyLookChanged | kReplyRedrawn;
    };
    switch (what) {
        case kOpen:
            if (call.IsRead()) return call.Give(!(flags & TreeItem::kClosed));
            SetOpen(item, call.TakeBool());
            return kReplyLookChanged | kReplyRedrawn;
        case kDisabled:
            return flag(TreeItem::kDisabled);
        case kChildOnly:
            if (!call.IsRead() && call.TakeBool() && its.HasChildren(item)) return call.Fail(kErrNotOfThisRow);
            return flag(TreeItem::kChildOnly);
        default: {
            if (call.IsRead()) return call.Give(its.At(item).level);
            if (!IsLevelPossible(its, item, call.TakeInt32())) return call.Fail(kErrBadValue);
            its.SetLevel(item, call.TakeInt32());
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
    }
}

uint32_t Tree::Property(PropCall& call) {
    constexpr uint32_t kFirst = 0x756A3C00;
    enum What : uint32_t {
        kActiveCell_ = 0x9,
        kActiveTag = 0xD,
        kFirstOfItem = 0xE,
        kLastOfItem = 0x12,
        kActiveColumn = 0x13,
        kItemText = 0x19,
        kExpanderStyle = 0x1A,
        kShownTags = 0x1C,
        kShowsLines = 0x1D,
        kSelectsParents = 0x1E,
        kOnlyChildren = 0x1F,
        kDropRule = 0x20,
        kExpanderStyle2 = 0x24,
        kActiveRow = 0x42,
        kAllTags = 0x43,
        kSiblings = 0x44,
        kTopIndent = 0x48,
        kLineStyle = 0x4D,
        kFocusTag = 0x4E,
    };
    const uint32_t what = call.Id() - kFirst;
    const auto flag = [&](uint32_t bit, bool isInverted = false) -> uint32_t {
        const bool now = bool(treeFlags & bit) != isInverted;
        if (call.IsRead()) return call.Give(now);
        if (call.TakeBool() == now) return 0;
        treeFlags ^= bit;
        oUpdate(this, 0);
        return kReplyLookChanged | kReplyRedrawn;
    };
    const auto tags = [&](bool onlyShown) -> uint32_t {
        if (!call.IsRead()) return call.Fail(kErrReadOnly);
        std::vector<std::string> all;
        for (int32_t i = 0; i < Items().Count(); i++)
            if (!onlyShown || Items().IsShown(i)) all.push_back(Items().At(i).tag);
        const MgErr err = TextsToArray(all, call.Value());
        return err ? call.Fail(err) : 0;
    };
    static constexpr uint32_t kOwn[] = {
        kActiveCell_,
        kActiveTag,
        0xE,
        0xF,
        0x10,
        0x11,
        0x12,
        kActiveColumn,
        kItemText,
        kExpanderStyle,
        kShownTags,
        kShowsLines,
        kSelectsParents,
        kOnlyChildren,
        kDropRule,
        kExpanderStyle2,
        kActiveRow,
        kAllTags,
        kSiblings,
        kTopIndent,
        kLineStyle,
        kFocusTag,
    };
    if (std::find(std::begin(kOwn), std::end(kOwn), what) == std::end(kOwn)) return BaseListbox::Property(call);
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);

    const auto itemOf = [this](const std::string& tag) {
        return tag == kHeaderTag       ? kHeaderIndex
               : tag == kAllRowsTag    ? kEveryIndex
               : Items().Find(tag) < 0 ? INT_MIN
                                       : Items().Find(tag);
    };
    switch (what) {
        case kActiveCell_: {
            const QXDataPtr value = call.Value();
            if (!value.data) return 0;
            if (!value.type.IsCluster() || value.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
            if (call.IsRead()) {
                if (activeCell.row < kEveryIndex) return call.Fail(kErrNoSuchTag);
                value.Element(1).SetInt32(activeCell.col);
                return GiveText(TagOf(*this, activeCell.row), value.Element(0), call);
            }
            const int32_t item = itemOf(TextIn(value.Element(0)));
            if (item == INT_MIN) return call.Fail(kErrNoSuchTag);
            activeCell = {item, std::clamp(value.Element(1).GetInt32(), kEveryIndex, kLastIndex)};
            return 0;
        }
        case kActiveTag: {
            if (call.IsRead()) return GiveText(TagOf(*this, activeCell.row), call.Value(), call);
            const int32_t item = itemOf(TextIn(call.Value()));
            if (item == INT_MIN) return call.Fail(kErrNoSuchTag);
            activeCell.row = item;
            return 0;
        }
        case kActiveColumn:
            if (call.IsRead()) return call.Give(activeCell.col);
            if (call.TakeInt32() < kEveryIndex) return call.Fail(kErrBadValue);
            activeCell.col = std::min(call.TakeInt32(), kLastIndex);
            return 0;
        case kActiveRow:
            if (call.IsRead()) return call.Give(Items().RowOf(activeCell.row));
            if (call.TakeInt32() < kEveryIndex || call.TakeInt32() >= Items().RowCount())
                return call.Fail(kErrBadValue);
            activeCell.row = Items().ItemInRow(call.TakeInt32());
            return 0;
        case kFocusTag: {
            if (call.IsRead())
                return GiveText(focusRow < 0 ? std::string() : TagOf(*this, Items().ItemInRow(focusRow)), call.Value(),
                                call);
            const int32_t item = itemOf(TextIn(call.Value()));
            if (item < 0) return call.Fail(kErrNoSuchTag);
            focusRow = lastSelRow = Items().RowOf(item);
            oUpdate(this, 0);
            return kReplyRedrawn;
        }
        case kExpanderStyle:
        case kExpanderStyle2: {
            constexpr int32_t kStyles = 5;
            if (call.IsRead()) return call.Give(int32_t(treeFlags & kExpanders));
            if (call.TakeInt32() < 0 || call.TakeInt32() >= kStyles) return call.Fail(kErrBadValue);
            if (treeFlags & kFixedExpanders) return call.Fail(kErrNoColors);
            treeFlags = (treeFlags & ~uint32_t{kExpanders}) | uint32_t(call.TakeInt32());
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kLineStyle: {  // never, always, as usual
            static constexpr uint32_t kStyles[] = {kLines, 0, kUsualLines};
            constexpr uint32_t kBits = kLines | kUsualLines;
            if (call.IsRead()) return call.Give(treeFlags & kUsualLines ? 2 : treeFlags & kLines ? 0 : 1);
            if (call.TakeInt32() < 0 || call.TakeInt32() > 2) return call.Fail(kErrBadValue);
            treeFlags = (treeFlags & ~kBits) | kStyles[call.TakeInt32()];
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kShownTags:
            return tags(true);
        case kAllTags:
            return tags(false);
        case kShowsLines:
            return flag(kLines);
        case kSelectsParents:
            return flag(kParentsSelectable);
        case kOnlyChildren:
            return flag(kAllChildOnly);
        case kDropRule:
            return flag(0x200);
        case kSiblings:
            return flag(kOnlySiblings);
        case kTopIndent:
            return flag(kNoTopIndent, true);
        default:
            return ActiveItemProperty(what, call);
    }
}

// Each item is a cluster: where it comes (the place of another one: it takes its looks and texts; -1: last), the texts
// of its columns, its symbol, whether it is open, its level. Of fewer numbers the first ones are missing; a text by
// itself is the tag. All of them come, or none.
uint32_t Tree::AddMany(const QXDataPtr& items, QXDataPtr tags, MethodCall& call) {
    struct Record {
        NewItem item;
        int32_t position = -1;
        bool isOpen = true;
    };
    const auto read = [](const QXDataPtr& cluster) {
        Record record;
        std::vector<int32_t> numbers;
        const int64_t count = cluster.type.IsCluster() ? cluster.ArrayElementCount() : 0;
        for (int64_t i = 0; i < count; i++) {
            const QXDataPtr field = cluster.Element(int32_t(i));
            if (field.type.IsBoolean())
                record.isOpen = field.GetInt32();
            else if (field.type.IsNumeric())
                numbers.push_back(field.GetInt32());
            else if (field.type.IsString())
                record.item.tag = TextIn(field);
            else if (IsArrayOfTexts(field.type, 1))
                record.item.texts = TextsOfArray(field.GetHandle());
        }
        if (!numbers.empty()) record.item.level = numbers.back();
        if (numbers.size() > 1) record.item.symbol = numbers[numbers.size() - 2];
        if (numbers.size() > 2) record.position = numbers[0];
        return record;
    };
    if (!items.data || !items.type.IsArray() || !GetEltTDRFromContainer(items.type).IsCluster())
        return call.Fail(kErrBadArg);
    std::vector<int32_t> levels;  // as they will be
    for (int32_t i = 0; i < Items().Count(); i++) levels.push_back(Items().At(i).level);
    std::vector<Record> records;
    for (int64_t i = 0; i < items.ArrayElementCount(); i++) {
        Record record = read(items.Element(int32_t(i)));
        const auto end = int32_t(levels.size());
        if (record.position == -1) record.position = end;
        if (record.position < 0 || record.position > end) return call.Fail(kErrBadMethodArg);
        if (record.position == end) levels.push_back(0);
        levels[size_t(record.position)] = record.item.level;
        records.push_back(std::move(record));
    }
    for (size_t i = 0; i < levels.size(); i++) {
        const auto isAsBefore = [&](size_t item) {
            return Items().Has(int32_t(item)) && levels[item] == Items().At(int32_t(item)).level;
        };
        const int64_t deepest = i ? int64_t{levels[i - 1]} + 1 : 0;
        const bool wasSo = i && isAsBefore(i) && isAsBefore(i - 1);  // programs may have changed single levels
        if (levels[i] < 0 || (levels[i] > deepest && !wasSo)) return call.Fail(kErrBadMethodArg);
    }
    std::vector<std::string> given;
    for (const Record& record : records) {
        if (record.position < Items().Count()) RemoveItems(record.position, record.position + 1);
        InsertItem(record.position, record.item);
        if (!record.isOpen) Items().SetFlags(record.position, TreeItem::kClosed);
        given.push_back(Items().At(record.position).tag);
    }
    const MgErr err = tags.data ? TextsToArray(given, tags) : MgErr{0};
    return err ? call.Fail(err) : kReplyLookChanged | kReplyRedrawn;
}

// The answer is parameter 0; what a method is given follows in the order told beside it.
uint32_t Tree::Method(MethodCall& call) {
    enum What : uint32_t {
        kNext = 0,  // tag; none: the first item
        kParent,    // tag
        kPath,      // tag; the tags from the top down to it
        kDelete,    // tag; none: all of them | with what is in it
        kAddChild,  // parent's tag | position | text | texts of other columns | tag | child only
        kAppend,    // text | texts of other columns | tag | level | child only
        kOpen,      // tag | open
        kSort,      // parent's tag | column | case: 2 doesn't count | all levels | downwards
        kShow,      // tag
        kOpenAll,   // open
        kDoubleClicked,
        kMove = 0xC,          // tag | new parent's tag | position | with what is in it
        kFirstChild,          // tag
        kSetTag,              // tag | new tag
        kPointToItem = 0x15,  // point | column | on the symbol
        kPrevious,            // tag
        kAddMany,             // an array of what AddMany reads
    };
    constexpr uint32_t kFirst = 0x756A3800;
    const uint32_t what = call.id - kFirst;
    if (what > kAddMany || what == 0xB || (what > kSetTag && what < kPointToItem)) return BaseListbox::Method(call);
    const auto value = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    const auto text = [&](int32_t i) { return TextIn(value(i)); };
    const auto number = [&](int32_t i, int32_t other) { return value(i).data ? value(i).GetInt32() : other; };
    const auto texts = [&](int32_t first) {
        std::vector<std::string> all = {text(first)};
        if (const QXDataPtr more = value(first + 1); more.data && IsArrayOfTexts(more.type, 1))
            for (std::string& one : TextsOfArray(more.GetHandle())) all.push_back(std::move(one));
        return all;
    };
    const auto give = [&](int32_t item) -> uint32_t {
        const MgErr err =
            value(0).data ? value(0).SetString(item < 0 ? std::string() : Items().At(item).tag) : MgErr{0};
        return err ? call.Fail(err) : 0;
    };
    if (what == kAddMany) return AddMany(value(1), value(0), call);
    TreeItems& its = Items();
    const std::string tag = text(1);
    const int32_t item = its.Find(tag);
    static constexpr uint32_t kMayLackTag[] = {kNext, kDelete,        kAddChild,    kAppend,   kSort,      kOpenAll,
                                               kPath, kDoubleClicked, kPointToItem, kPrevious, kFirstChild};
    const bool mayLackTag = std::find(std::begin(kMayLackTag), std::end(kMayLackTag), what) != std::end(kMayLackTag);
    if (item < 0 && what != kAppend && what != kOpenAll && what != kDoubleClicked && what != kPointToItem &&
        !(mayLackTag && tag.empty()))
        return call.Fail(what == kAddChild ? kErrBadMethodArg
                         : what == kOpen   ? MgErr{kErrBadArg}
                                           : MgErr{kErrNoSuchTag});

    constexpr uint32_t kShownAnew = kReplyLookChanged | kReplyRedrawn;
    switch (what) {
        case kNext: {
            if (item < 0) return give(its.Count() ? 0 : -1);
            const int32_t next = its.EndOf(item);
            return give(next < its.Count() && its.At(next).level == its.At(item).level ? next : -1);
        }
        case kPrevious: {
            int32_t before = item - 1;
            while (before >= 0 && its.At(before).level > its.At(item).level) before--;
            return give(before >= 0 && its.At(before).level == its.At(item).level ? before : -1);
        }
        case kParent:
            return give(its.ParentOf(item));
        case kFirstChild:
            return give(item < 0 ? its.Count() ? 0 : -1 : its.HasChildren(item) ? item + 1 : -1);
        case kPath: {
            std::vector<std::string> path;
            for (int32_t at = item; at >= 0; at = its.ParentOf(at)) path.insert(path.begin(), its.At(at).tag);
            const MgErr err = value(0).data && item >= 0 ? TextsToArray(path, value(0)) : MgErr{0};
            return err ? call.Fail(err) : 0;
        }
        case kDelete: {
            const bool withContent = number(2, true);
            if (item < 0 && !withContent) return call.Fail(kErrNoSuchTag);
            const int32_t end = item < 0 ? its.Count() : its.EndOf(item);
            RemoveItems(std::max(item, 0), withContent ? end : item + 1, !withContent);
            return kShownAnew;
        }
        case kAddChild: {
            const int32_t position = number(2, -1);
            if (position < -1) return call.Fail(kErrBadMethodArg);
            if (item >= 0 && IsChildOnly(item)) return call.Fail(kErrHasNoChildren);
            const int32_t place = its.PlaceOfChild(item, position), level = item < 0 ? 0 : its.At(item).level + 1;
            InsertItem(place, {texts(3), text(5), level, 0, number(6, false) != 0});
            return give(place) | kShownAnew;
        }
        case kAppend: {
            const int32_t level = number(4, 0), last = its.Count() - 1;
            const int64_t deeper = last < 0 ? level : int64_t{level} - its.At(last).level;
            if (level < 0 || deeper > (last >= 0)) return call.Fail(kErrBadMethodArg);
            if (last >= 0 && deeper == 1 && IsChildOnly(last)) return call.Fail(kErrHasNoChildren);
            InsertItem(last + 1, {texts(1), text(3), level, 0, number(5, false) != 0});
            return give(last + 1) | kShownAnew;
        }
        case kOpen:
            SetOpen(item, number(2, true));
            return kShownAnew;
        case kOpenAll:
            SetAllOpen(number(1, true));
            return kShownAnew;
        case kSort: {
            constexpr int32_t kAnyCaseMode = 2;
            const int32_t column = number(2, 0), caseMode = number(3, 0);
            if (column < 0 || column >= Data().texts.Columns() || caseMode < 0 || caseMode > kAnyCaseMode)
                return call.Fail(kErrBadMethodArg);
            Sort(item, column, caseMode == kAnyCaseMode, number(4, false), number(5, false));
            return kShownAnew;
        }
        case kShow:
            ShowItem(item);
            return kShownAnew;
        case kDoubleClicked: {
            const int32_t clicked = std::exchange(Data().doubleClickedRow, kEveryIndex);
            return give(its.Has(clicked) ? clicked : -1);
        }
        case kMove: {
            const int32_t parent = its.Find(text(2)), position = number(3, -1);
            if (parent < 0 && !text(2).empty()) return call.Fail(kErrNoSuchTag);
            if (position < -1) return call.Fail(kErrBadMethodArg);
            if (parent >= 0 && IsChildOnly(parent)) return call.Fail(kErrHasNoChildren);
            const int32_t level = parent < 0 ? 0 : its.At(parent).level + 1;
            return MoveItem(item, its.PlaceOfChild(parent, position), level, number(4, true))
                       ? kShownAnew
                       : call.Fail(kErrBadMethodArg);
        }
        case kSetTag:
            its.SetTag(item, text(2));
            return give(item);
        default: {
            const QXDataPtr point = value(1);
            Grid* const grid = GetGrid();
            if (!grid || !point.data || !point.type.IsCluster() || point.ArrayElementCount() != 2)
                return call.Fail(kErrBadArg);
            const Point where = {PinnedAdd16(point.Element(1).GetInt32(), 0),
                                 PinnedAdd16(point.Element(0).GetInt32(), 0)};
            CellIndex cell;
            CellZone zone;
            const bool isInCell = grid->CellAt(where, &cell, &zone);
            cell = FromGrid(cell);
            if (QXDataPtr column = value(2); column.data) column.SetInt32(isInCell ? cell.col : kEveryIndex);
            if (QXDataPtr onSymbol = value(3); onSymbol.data) onSymbol.SetInt32(zone == kOnSymbol);
            const MgErr err =
                value(0).data && isInCell ? value(0).SetString(TagOf(*this, its.ItemInRow(cell.row))) : MgErr{0};
            return err ? call.Fail(err) : 0;
        }
    }
}
