// Properties and methods of trees for programs. Programs name items by their tags, of which two stand for more than an
// item.
#include <algorithm>
#include <climits>
#include <utility>

#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "qxrt/Errors.h"
#include "tables/Grid.h"
#include "tables/TableRows.h"
#include "tables/Tree.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"

// Answers programs that read or set properties of a tree or call its methods, with two tables at
// the end that tie numeric codes to handlers. The item properties work on the tree's active cell,
// so a program first chooses that by tag, row or column and then reads or writes text, symbol,
// level or flags. Methods take tags as parameters instead, and TreeCall turns them into item
// indexes. Items form one flat list in which children directly follow their parent at a deeper
// level. Item indexes and row numbers are different counts, so handlers convert between them
// through the item list.
static const char kHeaderTag[] = "TREE_COLUMN_HEADERS", kAllRowsTag[] = "TREE_ALL_ROWS";

// A value without data gives an empty text, which is how the methods below recognize a text
// parameter that was left out.
static std::string TextIn(const QXDataPtr& value) {
    std::string text;
    if (value.data) value.GetString(&text);
    return text;
}
// A value without data means that nobody wants the text, and this counts as success.
static uint32_t GiveText(const std::string& text, QXDataPtr value, PropCall& call) {
    const MgErr err = value.data ? value.SetString(text) : MgErr{kErrNone};
    return err ? call.Fail(err) : 0;
}
// The two special indexes are tested before the list is asked, as neither is an item in it. An
// index that has no item gives an empty text, so callers need not check it first.
static std::string TagOf(const Tree& tree, int32_t item) {
    return item == kHeaderIndex     ? kHeaderTag
           : item == kEveryIndex    ? kAllRowsTag
           : tree.Items().Has(item) ? tree.Items().At(item).tag
                                    : std::string();
}

// True for a level that an item may have without another item losing its place.
static bool IsLevelPossible(const TreeItems& items, int32_t item, int32_t level) {
    // The first item has nothing above it, so 0 is its only possible level.
    if (level < 0 || (!item && level)) return false;
    if (item) {
        const TreeItem& above = items.At(item - 1);
        // An item can be at most one level below the one above it, and not below it at all when
        // that one may not have children. Under an item of level 2 the limit is 3, or 2 if that
        // item is child only.
        if (level > above.level + !(above.flags & TreeItem::kChildOnly)) return false;
    }
    // An item with children may not move up: if it went from level 1 to 0, its children at level 2
    // would be two levels below it.
    return !items.HasChildren(item) || level >= items.At(item).level;
}

// Properties of the active item.

static uint32_t TextOfItem(Tree* tree, PropCall& call) {
    const CellIndex active = tree->activeCell;
    const int32_t item = active.row;
    const bool isHeader = item == kHeaderIndex;
    if ((!isHeader && !tree->Items().Has(item)) || active.col == kEveryIndex) return call.Fail(kErrNotOfThisRow);
    if (!isHeader && active.col >= 0) {
        const ItemTexts& texts = tree->Data().texts;
        if (!call.IsRead()) return tree->SetItemText(item, active.col, TextIn(call.Value()), false);
        return GiveText(texts.Has(item, active.col) ? texts.At(item, active.col) : std::string(), call.Value(), call);
    }
    std::vector<std::string>& headers = isHeader ? tree->Cells().columnHeaders : tree->Cells().rowHeaders;
    const int32_t index = isHeader ? active.col : item;
    const bool has = index >= 0 && size_t(index) < headers.size();
    if (call.IsRead()) return GiveText(has ? headers[size_t(index)] : std::string(), call.Value(), call);
    // Reading a header that doesn't exist gives an empty text, but writing must have a valid
    // index. The limit on the column bounds how far the next step can grow the list of column
    // headers.
    if (index < 0 || active.col >= 1 << 16) return call.Fail(kErrNotOfThisRow);
    // The list grows just far enough: writing header 5 when there are 3 makes it 6 long, with
    // empty texts at 3 and 4.
    if (!has) headers.resize(size_t(index) + 1);
    headers[size_t(index)] = TextIn(call.Value());
    return Redrawn(tree);
}
// The symbol is the glyph in column 0 of the row. All rows together can be addressed here, but the
// header row can't.
static uint32_t SymbolOfItem(Tree* tree, PropCall& call) {
    const TreeItems& its = tree->Items();
    const int32_t item = tree->activeCell.row;
    if (item < 0 && item != kEveryIndex) return call.Fail(kErrNotOfThisRow);
    const int32_t now = tree->Cells().looks.At({item, 0}).glyph;
    if (call.IsRead()) return call.Give(now);
    const int32_t symbol = call.TakeInt32();
    if (!ShowNewestValue(tree)) return 0;  // lines can't be selected
    CellLook look;
    look.attributes = kCellGlyph;
    // A separator is set across all columns, and so is any symbol given to all rows at once.
    // Another symbol for a single item belongs to column 0 alone, so the column is narrowed below.
    // If the item was a separator, the look is first applied to the whole row with its default
    // glyph; otherwise the other columns would keep the separator.
    look.cells = {item, kEveryIndex};
    if (symbol != Tree::kSeparator && item != kEveryIndex) {
        if (now == Tree::kSeparator) tree->SetCellLook(look);  // the separator was a look of the whole row
        look.cells.col = 0;
    }
    look.glyph = symbol;
    tree->SetCellLook(look);
    std::vector<std::string> selected = tree->SelectedTags();
    const bool isLine = symbol == Tree::kSeparator && its.Has(item);
    // An item that becomes a separator must leave the selection. The tags are stored again only if
    // the item was really among them, and an error from storing them is passed on with the reply.
    const uint32_t stored = isLine && std::erase(selected, its.At(item).tag) ? tree->StoreTags(selected) : 0;
    return stored | kReplyLookChanged | kReplyRedrawn;
}
static uint32_t IsOpen(Tree* tree, PropCall& call) {
    const int32_t item = tree->activeCell.row;
    if (!tree->Items().Has(item)) return call.Fail(kErrNotOfThisRow);
    // The flag records the closed state, so the property is its opposite.
    if (call.IsRead()) return call.Give(!(tree->Items().At(item).flags & TreeItem::kClosed));
    tree->SetOpen(item, call.TakeBool());
    return kReplyLookChanged | kReplyRedrawn;
}
// Serves several properties, each with its own bit, and leaves the item's other flags as they are.
// An item that has children can't be made child only; they would have to go first.
static uint32_t ItemFlag(Tree* tree, uint32_t bit, PropCall& call) {
    TreeItems& its = tree->Items();
    const int32_t item = tree->activeCell.row;
    if (!its.Has(item)) return call.Fail(kErrNotOfThisRow);
    const uint32_t flags = its.At(item).flags;
    if (call.IsRead()) return call.Give((flags & bit) != 0);
    if (bit == TreeItem::kChildOnly && call.TakeBool() && its.HasChildren(item)) return call.Fail(kErrNotOfThisRow);
    its.SetFlags(item, call.TakeBool() ? flags | bit : flags & ~bit);
    return Redrawn(tree);
}
static uint32_t LevelOfItem(Tree* tree, PropCall& call) {
    TreeItems& its = tree->Items();
    const int32_t item = tree->activeCell.row;
    if (!its.Has(item)) return call.Fail(kErrNotOfThisRow);
    if (call.IsRead()) return call.Give(its.At(item).level);
    if (!IsLevelPossible(its, item, call.TakeInt32())) return call.Fail(kErrBadValue);
    its.SetLevel(item, call.TakeInt32());
    return Redrawn(tree);
}

// The active item, and the one with the focus.

static int32_t ItemOfTag(const Tree& tree, const std::string& tag) {  // INT_MIN when no item has the tag
    return tag == kHeaderTag            ? kHeaderIndex
           : tag == kAllRowsTag         ? kEveryIndex
           : tree.Items().Find(tag) < 0 ? INT_MIN
                                        : tree.Items().Find(tag);
}
// The value is a cluster of tag and column. When it is written, the tag is resolved before
// anything is stored, so an unknown tag leaves the old active cell in place. A column out of range
// is moved to the nearest limit here, whereas ActiveColumn refuses one that is too small.
static uint32_t ActiveCell(Tree* tree, PropCall& call) {
    CellIndex& active = tree->activeCell;
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (!value.type.IsCluster() || value.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    if (call.IsRead()) {
        if (active.row < kEveryIndex) return call.Fail(kErrNoSuchTag);
        value.Element(1).SetInt32(active.col);
        return GiveText(TagOf(*tree, active.row), value.Element(0), call);
    }
    const int32_t item = ItemOfTag(*tree, TextIn(value.Element(0)));
    if (item == INT_MIN) return call.Fail(kErrNoSuchTag);
    active = {item, std::clamp(value.Element(1).GetInt32(), kEveryIndex, kLastIndex)};
    return 0;
}
static uint32_t ActiveTag(Tree* tree, PropCall& call) {
    if (call.IsRead()) return GiveText(TagOf(*tree, tree->activeCell.row), call.Value(), call);
    const int32_t item = ItemOfTag(*tree, TextIn(call.Value()));
    if (item == INT_MIN) return call.Fail(kErrNoSuchTag);
    tree->activeCell.row = item;
    return 0;
}
static uint32_t ActiveColumn(Tree* tree, PropCall& call) {
    if (call.IsRead()) return call.Give(tree->activeCell.col);
    if (call.TakeInt32() < kEveryIndex) return call.Fail(kErrBadValue);
    tree->activeCell.col = std::min(call.TakeInt32(), kLastIndex);
    return 0;
}
// Rows are translated to items and back, as the active cell holds an item index. Accepted are the
// special values from kEveryIndex on and the existing rows: with 5 rows, 4 is the highest.
static uint32_t ActiveRow(Tree* tree, PropCall& call) {
    const TreeItems& its = tree->Items();
    if (call.IsRead()) return call.Give(its.RowOf(tree->activeCell.row));
    if (call.TakeInt32() < kEveryIndex || call.TakeInt32() >= its.RowCount()) return call.Fail(kErrBadValue);
    tree->activeCell.row = its.ItemInRow(call.TakeInt32());
    return 0;
}
static uint32_t FocusTag(Tree* tree, PropCall& call) {
    // The focus is kept as a row and not as an item. A negative row means that nothing has the
    // focus and reads as an empty tag.
    const int32_t row = tree->focusRow;
    if (call.IsRead())
        return GiveText(row < 0 ? std::string() : TagOf(*tree, tree->Items().ItemInRow(row)), call.Value(), call);
    const int32_t item = ItemOfTag(*tree, TextIn(call.Value()));
    // The focus needs a real item, so negative indexes from special tags are refused together with
    // unknown tags.
    if (item < 0) return call.Fail(kErrNoSuchTag);
    tree->focusRow = tree->lastSelRow = tree->Items().RowOf(item);
    oUpdate(tree, 0);
    return kReplyRedrawn;
}

// Properties of the whole tree.

static uint32_t ExpanderStyle(Tree* tree, PropCall& call) {
    constexpr int32_t kStyles = 5;
    if (call.IsRead()) return call.Give(int32_t(tree->treeFlags & Tree::kExpanders));
    if (call.TakeInt32() < 0 || call.TakeInt32() >= kStyles) return call.Fail(kErrBadValue);
    if (tree->treeFlags & Tree::kFixedExpanders) return call.Fail(kErrNoColors);
    tree->treeFlags = (tree->treeFlags & ~uint32_t{Tree::kExpanders}) | uint32_t(call.TakeInt32());
    return Redrawn(tree);
}
static uint32_t LineStyle(Tree* tree, PropCall& call) {  // 0 always, 1 never, 2 as usual
    static constexpr uint32_t kStyles[] = {Tree::kLines, 0, Tree::kUsualLines};
    constexpr uint32_t kBits = Tree::kLines | Tree::kUsualLines;
    const uint32_t flags = tree->treeFlags;
    // kUsualLines is tested first and hides kLines: a tree with both bits reads as 2. That can
    // happen because kLines also has a property of its own, which doesn't touch kUsualLines.
    if (call.IsRead()) return call.Give(flags & Tree::kUsualLines ? 2 : flags & Tree::kLines ? 0 : 1);
    if (call.TakeInt32() < 0 || call.TakeInt32() > 2) return call.Fail(kErrBadValue);
    // The range check above keeps the index within the three entries. Both bits are cleared first
    // so that nothing of the old style remains.
    tree->treeFlags = (flags & ~kBits) | kStyles[call.TakeInt32()];
    return Redrawn(tree);
}
static uint32_t Tags(Tree* tree, bool onlyShown, PropCall& call) {
    std::vector<std::string> all;
    for (int32_t i = 0; i < tree->Items().Count(); i++)
        if (!onlyShown || tree->Items().IsShown(i)) all.push_back(tree->Items().At(i).tag);
    return call.Fail(TextsToArray(all, call.Value()));
}
static uint32_t Flag(Tree* tree, uint32_t bit, bool isInverted, PropCall& call) {
    // An inverted property is true while its bit is clear. With kNoTopIndent set it reads false;
    // writing true then differs from the present value, and flipping the bit clears it. Writing
    // the present value changes nothing and causes no redraw.
    const bool now = bool(tree->treeFlags & bit) != isInverted;
    if (call.IsRead()) return call.Give(now);
    if (call.TakeBool() == now) return 0;
    tree->treeFlags ^= bit;
    return Redrawn(tree);
}

// Arguments of By after the handler are passed to it between the tree and the call, which lets
// ItemFlag, Tags and Flag each serve several codes. Two codes lead to the same ExpanderStyle.
static constexpr PropRow kRows[] = {
    {0x756A3C09, By<ActiveCell>, kPropAnyType, kPropStateFlags},
    {0x756A3C0D, By<ActiveTag>, kPropAnyType, kPropStateFlags},
    {0x756A3C0E, By<IsOpen>, kPropAnyType, kPropStateFlags},
    {0x756A3C0F, By<ItemFlag, TreeItem::kDisabled>},
    {0x756A3C10, By<ItemFlag, TreeItem::kChildOnly>},
    {0x756A3C11, By<LevelOfItem>},
    {0x756A3C12, By<SymbolOfItem>},
    {0x756A3C13, By<ActiveColumn>, kPropAnyType, kPropStateFlags},
    {0x756A3C19, By<TextOfItem>},
    {0x756A3C1A, By<ExpanderStyle>},
    {0x756A3C1C, By<Tags, true>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x756A3C1D, By<Flag, Tree::kLines, false>},
    {0x756A3C1E, By<Flag, Tree::kParentsSelectable, false>},
    {0x756A3C1F, By<Flag, Tree::kAllChildOnly, false>},
    {0x756A3C20, By<Flag, Tree::kDropsBetween, false>},
    {0x756A3C24, By<ExpanderStyle>},
    {0x756A3C42, By<ActiveRow>, kPropAnyType, kPropStateFlags},
    {0x756A3C43, By<Tags, false>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x756A3C44, By<Flag, Tree::kOnlySiblings, false>},
    {0x756A3C48, By<Flag, Tree::kNoTopIndent, true>},
    {0x756A3C4D, By<LineStyle>},
    {0x756A3C4E, By<FocusTag>, kPropAnyType, kPropStateFlags},
};
static const PropRows gProperties(kTreeRefClass, kRows);

// Methods. Parameter 0 is the result; the comment beside each method names the parameters from 1 on.

namespace {

constexpr uint32_t kShownAnew = kReplyLookChanged | kReplyRedrawn;

// Reads the parameters of one method call and writes its result. It only refers to the tree and
// the call, so it must not outlive them; handlers make it as a local or a temporary.
class TreeCall {
public:
    TreeCall(Tree* tree, MethodCall& call) : m_tree(*tree), m_call(call) {}
    QXDataPtr Value(int32_t i) const { return ParameterOf(m_call, i); }
    std::string Text(int32_t i) const { return TextIn(Value(i)); }
    // The other value applies only when the parameter has no data; a 0 that was passed stays 0.
    // Handlers read switches this way too, with true or false as the default.
    int32_t Number(int32_t i, int32_t other) const { return Value(i).data ? Value(i).GetInt32() : other; }
    std::vector<std::string> Texts(int32_t first) const {  // one text, and those of the array in the next parameter
        // The first text is taken even if it is empty, so the texts of the array always begin at
        // the second place, for the column after the first.
        std::vector<std::string> all = {Text(first)};
        if (const QXDataPtr more = Value(first + 1); more.data && IsArrayOfTexts(more.type, 1))
            for (std::string& one : TextsOfArray(more.GetHandle())) all.push_back(std::move(one));
        return all;
    }
    // Finds the item by the tag in parameter 1; item -1 for an empty tag. False: no item has the tag, and the call has
    // failed.
    bool FindItem(int32_t* item, bool mayBeNone, MgErr error = kErrNoSuchTag) const {
        *item = m_tree.Items().Find(Text(1));
        // Only an empty tag counts as left out. A tag that no item has is an error even where the
        // parameter is optional, and so is a special tag, because the list of items alone is
        // searched here.
        if (*item >= 0 || (mayBeNone && Text(1).empty())) return true;
        m_call.Fail(error);
        return false;
    }
    uint32_t Give(const std::string& text) const { return Value(0).data ? m_call.Fail(Value(0).SetString(text)) : 0; }
    // A negative item gives an empty text, so a search that finds no neighbour, parent or child
    // succeeds with an empty tag.
    uint32_t Give(int32_t item) const { return Give(item < 0 ? std::string() : m_tree.Items().At(item).tag); }

private:
    Tree& m_tree;
    MethodCall& m_call;
};

}  // namespace

// Adds several items, all or none of them. Each is a cluster: its position (it replaces the item there, with its looks
// and texts; -1: last), the texts of its columns, its symbol, whether it is open, its level. When there are fewer
// numbers the first ones are missing; a single text is the tag.
static uint32_t AddMany(Tree* tree, MethodCall& call) {
    const QXDataPtr items = TreeCall(tree, call).Value(1), tags = TreeCall(tree, call).Value(0);
    struct Record {
        Tree::NewItem item;
        int32_t position = -1;
        bool isOpen = true;
    };
    // Fields are recognized by their type and not by their place in the cluster. Numbers are
    // collected in order and assigned from the end: 3, 7, 1 means position 3, symbol 7, level 1,
    // while a single 1 is just the level.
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
    std::vector<int32_t> levels;  // the levels of all items after the change
    for (int32_t i = 0; i < tree->Items().Count(); i++) levels.push_back(tree->Items().At(i).level);
    std::vector<Record> records;
    // First pass: the records are played through on the list of levels alone. Every refusal of a
    // position or level thus comes before the tree is touched, which makes it possible to add all
    // or none.
    for (int64_t i = 0; i < items.ArrayElementCount(); i++) {
        Record record = read(items.Element(int32_t(i)));
        const auto end = int32_t(levels.size());
        // The end moves as records are added: in a tree of 4 items, two records with position -1
        // get places 4 and 5. A later record may also replace an earlier one of the same call.
        if (record.position == -1) record.position = end;
        if (record.position < 0 || record.position > end) return call.Fail(kErrBadMethodArg);
        if (record.position == end) levels.push_back(0);
        levels[size_t(record.position)] = record.item.level;
        records.push_back(std::move(record));
    }
    for (size_t i = 0; i < levels.size(); i++) {
        const auto isAsBefore = [&](size_t item) {
            return tree->Items().Has(int32_t(item)) && levels[item] == tree->Items().At(int32_t(item)).level;
        };
        // An item may be at most one level below the item before it, and the first must be at
        // level 0. The sum is made in 64 bits because a program can pass the largest level.
        const int64_t deepest = i ? int64_t{levels[i - 1]} + 1 : 0;
        // A jump that was already there is tolerated while both levels stay the same: existing
        // levels 0 and 2 pass, but a record that creates this pair is refused.
        const bool wasSo = i && isAsBefore(i) && isAsBefore(i - 1);  // programs may have set single levels before
        if (levels[i] < 0 || (levels[i] > deepest && !wasSo)) return call.Fail(kErrBadMethodArg);
    }
    std::vector<std::string> given;
    for (const Record& record : records) {
        // Second pass: the count is asked anew for each record, since earlier ones may have
        // lengthened the list. An item at the position is removed before its successor is
        // inserted, which keeps the positions of the others.
        if (record.position < tree->Items().Count()) tree->RemoveItems(record.position, record.position + 1);
        tree->InsertItem(record.position, record.item);
        if (!record.isOpen) tree->Items().SetFlags(record.position, TreeItem::kClosed);
        // The tag is read from the tree after the insertion, so the program gets the one that the
        // item really has.
        given.push_back(tree->Items().At(record.position).tag);
    }
    const MgErr err = tags.data ? TextsToArray(given, tags) : MgErr{0};
    return err ? call.Fail(err) : kShownAnew;
}

static uint32_t Next(Tree* tree, MethodCall& call) {  // tag; without it: the first item
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    int32_t item;
    // FindItem has already reported the error to the call, so there is nothing to add to the
    // reply.
    if (!given.FindItem(&item, true)) return 0;
    if (item < 0) return given.Give(its.Count() ? 0 : -1);
    // EndOf skips the whole branch of the item. With levels 0, 1, 1, 0, item 0 leads to item 3,
    // which is its sibling; item 2 also leads to item 3, but the level differs, so it has no next
    // one.
    const int32_t next = its.EndOf(item);
    return given.Give(next < its.Count() && its.At(next).level == its.At(item).level ? next : -1);
}
static uint32_t Previous(Tree* tree, MethodCall& call) {  // tag
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    int32_t item;
    if (!given.FindItem(&item, true)) return 0;
    // Goes back over deeper items, which belong to the branches of earlier siblings. With levels
    // 0, 1, 2, 1, item 3 passes item 2 and stops at item 1. Without a tag the search starts at -2,
    // so neither the loop nor the result looks at an item.
    int32_t before = item - 1;
    while (before >= 0 && its.At(before).level > its.At(item).level) before--;
    return given.Give(before >= 0 && its.At(before).level == its.At(item).level ? before : -1);
}
static uint32_t Parent(Tree* tree, MethodCall& call) {  // tag
    const TreeCall given(tree, call);
    int32_t item;
    return given.FindItem(&item, false) ? given.Give(tree->Items().ParentOf(item)) : 0;
}
static uint32_t FirstChild(Tree* tree, MethodCall& call) {  // tag
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    int32_t item;
    if (!given.FindItem(&item, true)) return 0;
    // Children directly follow their parent, so the first child is the next item.
    return given.Give(item < 0 ? its.Count() ? 0 : -1 : its.HasChildren(item) ? item + 1 : -1);
}
static uint32_t PathTo(Tree* tree, MethodCall& call) {  // tag; the result has the tags from the top down to it
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    int32_t item;
    if (!given.FindItem(&item, true)) return 0;
    std::vector<std::string> path;
    // Climbs from the item to the top and puts each tag in front. Without an item the loop doesn't
    // run, and the result parameter is left as it was.
    for (int32_t at = item; at >= 0; at = its.ParentOf(at)) path.insert(path.begin(), its.At(at).tag);
    return given.Value(0).data && item >= 0 ? call.Fail(TextsToArray(path, given.Value(0))) : 0;
}
static uint32_t Delete(Tree* tree, MethodCall& call) {  // tag; without it: all items | with its children
    const TreeCall given(tree, call);
    // Read before the search because it decides whether the tag may be empty: all items can be
    // deleted only together with their children.
    const bool withContent = given.Number(2, true);
    int32_t item;
    if (!given.FindItem(&item, withContent)) return 0;
    const int32_t end = item < 0 ? tree->Items().Count() : tree->Items().EndOf(item);
    // The end is exclusive. For item 2 whose branch ends at 5, items 2 to 4 go with the children
    // and item 2 alone without them; the last argument is true only in the second case.
    tree->RemoveItems(std::max(item, 0), withContent ? end : item + 1, !withContent);
    return kShownAnew;
}
// Parent's tag | position | text | texts of other columns | tag | child only.
static uint32_t AddChild(Tree* tree, MethodCall& call) {
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    const int32_t position = given.Number(2, -1);
    int32_t item;
    if (!given.FindItem(&item, true, kErrBadMethodArg)) return 0;
    if (position < -1) return call.Fail(kErrBadMethodArg);
    if (item >= 0 && tree->IsChildOnly(item)) return call.Fail(kErrHasNoChildren);
    // PlaceOfChild turns a position among the children into an index in the flat list. An item
    // without a parent gets level 0, others one more than their parent.
    const int32_t place = its.PlaceOfChild(item, position), level = item < 0 ? 0 : its.At(item).level + 1;
    tree->InsertItem(place, {given.Texts(3), given.Text(5), level, 0, given.Number(6, false) != 0});
    // The tag is given only after the insertion, when the index refers to the new item.
    return given.Give(place) | kShownAnew;
}
static uint32_t Append(Tree* tree, MethodCall& call) {  // text | texts of other columns | tag | level | child only
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    const int32_t level = given.Number(4, 0), last = its.Count() - 1;
    const int64_t deeper = last < 0 ? level : int64_t{level} - its.At(last).level;
    // The comparison yields the greatest allowed step, 1 if there is a last item and 0 in an empty
    // tree. After an item of level 2, levels 0 to 3 are possible; the first item must have level
    // 0.
    if (level < 0 || deeper > (last >= 0)) return call.Fail(kErrBadMethodArg);
    // One level deeper makes the new item a child of the last one, which must therefore be allowed
    // to have children.
    if (last >= 0 && deeper == 1 && tree->IsChildOnly(last)) return call.Fail(kErrHasNoChildren);
    tree->InsertItem(last + 1, {given.Texts(1), given.Text(3), level, 0, given.Number(5, false) != 0});
    return given.Give(last + 1) | kShownAnew;
}
static uint32_t Open(Tree* tree, MethodCall& call) {  // tag | open
    const TreeCall given(tree, call);
    int32_t item;
    if (!given.FindItem(&item, false, kErrBadArg)) return 0;
    tree->SetOpen(item, given.Number(2, true));
    return kShownAnew;
}
static uint32_t OpenAll(Tree* tree, MethodCall& call) {  // open
    tree->SetAllOpen(TreeCall(tree, call).Number(1, true));
    return kShownAnew;
}
// Parent's tag | column | case: 2 doesn't count | all levels | downwards.
static uint32_t Sort(Tree* tree, MethodCall& call) {
    constexpr int32_t kAnyCaseMode = 2;
    const TreeCall given(tree, call);
    const int32_t column = given.Number(2, 0), caseMode = given.Number(3, 0);
    int32_t item;
    if (!given.FindItem(&item, true)) return 0;
    if (column < 0 || column >= tree->Data().texts.Columns() || caseMode < 0 || caseMode > kAnyCaseMode)
        return call.Fail(kErrBadMethodArg);
    // Modes 0 and 1 lead to the same order, as only mode 2 is told apart. Item -1, from an empty
    // tag, is passed on in place of a parent.
    tree->Sort(item, column, caseMode == kAnyCaseMode, given.Number(4, false), given.Number(5, false));
    return kShownAnew;
}
static uint32_t Show(Tree* tree, MethodCall& call) {  // tag
    int32_t item;
    if (!TreeCall(tree, call).FindItem(&item, false)) return 0;
    tree->ShowItem(item);
    return kShownAnew;
}
static uint32_t DoubleClicked(Tree* tree, MethodCall& call) {
    // The value is reset while it is read, so a double click is reported once and the next call
    // gives an empty tag. An index whose item no longer exists gives an empty tag too.
    const int32_t clicked = std::exchange(tree->Data().doubleClickedRow, kEveryIndex);
    return TreeCall(tree, call).Give(tree->Items().Has(clicked) ? clicked : -1);
}
static uint32_t Move(Tree* tree, MethodCall& call) {  // tag | new parent's tag | position | with its children
    const TreeCall given(tree, call);
    const TreeItems& its = tree->Items();
    const int32_t parent = its.Find(given.Text(2)), position = given.Number(3, -1);
    int32_t item;
    if (!given.FindItem(&item, false)) return 0;
    // An empty tag means the top level; a tag that isn't found must not be mistaken for it.
    if (parent < 0 && !given.Text(2).empty()) return call.Fail(kErrNoSuchTag);
    if (position < -1) return call.Fail(kErrBadMethodArg);
    if (parent >= 0 && tree->IsChildOnly(parent)) return call.Fail(kErrHasNoChildren);
    const int32_t level = parent < 0 ? 0 : its.At(parent).level + 1;
    // The place is worked out in the list as it is before the move, with the item still at its old
    // position.
    const bool hasMoved = tree->MoveItems({item}, its.PlaceOfChild(parent, position), level, given.Number(4, true));
    return hasMoved ? kShownAnew : call.Fail(kErrBadMethodArg);
}
static uint32_t SetTag(Tree* tree, MethodCall& call) {  // tag | new tag
    const TreeCall given(tree, call);
    int32_t item;
    if (!given.FindItem(&item, false)) return 0;
    tree->Items().SetTag(item, given.Text(2));
    return given.Give(item);
}
static uint32_t ItemAtPoint(Tree* tree, MethodCall& call) {  // point | column | on the symbol
    const TreeCall given(tree, call);
    const QXDataPtr point = given.Value(1);
    Grid* const grid = tree->GetGrid();
    if (!grid || !point.data || !point.type.IsCluster() || point.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    const Point where = PointIn(tree, point);
    CellIndex cell;
    CellZone zone;
    const bool isInCell = grid->CellAt(where, &cell, &zone);
    // The grid counts cells in its own way, so the cell is converted before its row and column are
    // used.
    cell = tree->FromGrid(cell);
    if (QXDataPtr column = given.Value(2); column.data) column.SetInt32(isInCell ? cell.col : kEveryIndex);
    if (QXDataPtr onSymbol = given.Value(3); onSymbol.data) onSymbol.SetInt32(zone == kOnSymbol);
    // A point outside the cells leaves the result untouched, while the column parameter has
    // received kEveryIndex. Going through TagOf lets a point in the header row give the header's
    // tag.
    return isInCell ? given.Give(TagOf(*tree, tree->Items().ItemInRow(cell.row))) : 0;
}

// Methods that change the tree or what it shows have kMethodForViewers; the searches don't, nor
// does DoubleClicked, although it resets the remembered click. One code is kept only to be refused
// as not supported.
static constexpr MethodRow kMethods[] = {
    {0x756A3800, By<Next>},
    {0x756A3801, By<Parent>},
    {0x756A3802, By<PathTo>},
    {0x756A3803, By<Delete>, kMethodForViewers},
    {0x756A3804, By<AddChild>, kMethodForViewers},
    {0x756A3805, By<Append>, kMethodForViewers},
    {0x756A3806, By<Open>, kMethodForViewers},
    {0x756A3807, By<Sort>, kMethodForViewers},
    {0x756A3808, By<Show>, kMethodForViewers},
    {0x756A3809, By<OpenAll>, kMethodForViewers},
    {0x756A380A, By<DoubleClicked>},
    {0x756A380B, RefuseCall<kErrNotSupported>},
    {0x756A380C, By<Move>, kMethodForViewers},
    {0x756A380D, By<FirstChild>},
    {0x756A380E, By<SetTag>, kMethodForViewers},
    {0x756A3815, By<ItemAtPoint>},
    {0x756A3816, By<Previous>},
    {0x756A3817, By<AddMany>, kMethodForViewers},
};
static const MethodRows gMethods(kTreeRefClass, kMethods);
