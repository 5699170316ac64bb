/*
 * Measures a list box and a tree as they are filled, selected, sorted, rearranged and scrolled.
 * ListOnPanel puts the control on the front panel of a new VI, and its two derived structs choose
 * the class and the type. Most rivals do the bare work on standard containers; scrolling compares
 * a large tree with a small one, and is the only benchmark that opens windows. Each benchmark
 * needs a usable PanelApp first, and measures nothing without it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "../../tests/tables/TableOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "tables/Tree.h"

namespace {

constexpr int32_t kRows = 100000, kColumns = 3;

// The control is part of the panel that vi owns; list is a plain pointer, and is valid only as
// long as vi lives.
template <class List>
class ListOnPanel {
public:
    ListOnPanel(int classId, const TDImpPtr& type) : vi(CreateVI(kStandardVI, {}, nullptr)) {
        const Rect outer = {10, 10, 190, 190};
        list = AddControl<List>(MakeFullPanel(*vi, {0, 0, 200, 200}), classId, type, outer);
        AddTableParts(list, outer, false);
        list->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
        list->listboxFlags = BaseListbox::kSeveral;
    }
    ~ListOnPanel() {
        // This runs before vi is destroyed, so the window closes while its heap still exists. A
        // list that wasn't opened has no window.
        if (HeapGetWindow(list->heap)) ClosePanel(list->heap);
    }
    void Open() const {
        // The events caused by opening are handled here, so they don't fall into the measured
        // time.
        OpenFrontPanel(vi.get(), true);
        while (WEventAvail()) WMainLoop(false);
    }
    const std::unique_ptr<VirtualInstrument> vi;
    List* list;
};
struct ListOfItems : ListOnPanel<Listbox> {
    ListOfItems() : ListOnPanel(kListboxControlClass, MakeArrayTD(1, GetInt32TDR())) {}
};
// A count of 0 leaves the tree empty for the caller to fill.
struct TreeOfItems : ListOnPanel<Tree> {
    explicit TreeOfItems(int32_t count) : ListOnPanel(kTreeClass, MakeArrayTD(1, GetStringTDR())) {
        list->treeFlags = Tree::kParentsSelectable;
        // Since 7919 shares no factor with 100 or 100,000, each number below count appears once,
        // in scrambled order: with 100,000 items, item 13 gets 102947 % 100000 = 2947. The 64-bit
        // product can't overflow where int32 would, from about 271,000 items on. The third
        // argument is 0 for every tenth item and 1 for the nine after it.
        for (int32_t i = 0; i < count; i++)
            list->InsertItem(i, {{"item " + std::to_string(i * int64_t{7919} % count)}, "", i % 10 > 0, 0, false});
    }
};

std::vector<std::string> Texts() {
    std::vector<std::string> texts;
    for (int32_t i = 0; i < kRows * kColumns; i++) texts.push_back("the text of cell " + std::to_string(i));
    return texts;
}

}  // namespace

BENCH(ListFilled, "a list box gets 100,000 rows of three columns") {
    const PanelApp app;
    if (!app) return;
    const ListOfItems on;
    const std::vector<std::string> texts = Texts();
    bench.Ours([&] {
        // The table is built anew in each run, because the previous one was moved into the list.
        ItemTexts items;
        items.Resize(kRows, kColumns);
        // Texts are numbered row by row: number 7 goes to row 2, column 1.
        for (int32_t i = 0; i < kRows * kColumns; i++) items.At(i / kColumns, i % kColumns) = texts[size_t(i)];
        on.list->ReplaceItems(std::move(items));
    });
    bench.Against("copying a vector of the texts", [&] { Keep(std::vector<std::string>(texts).data()); });
}

BENCH(ListSelected, "100,000 rows are selected at once") {
    const PanelApp app;
    if (!app) return;
    const ListOfItems on;
    ItemTexts items;
    // The cells stay empty, as only the number of rows matters for selecting.
    items.Resize(kRows, 1);
    on.list->ReplaceItems(std::move(items));
    bench.Ours([&] {
        // Clearing first lets a repeated run start without selected rows, too.
        on.list->Select({});
        on.list->SelectRange(0, kRows - 1, false);
    });
    // Ours checks for each row whether it can be selected: separators and disabled rows can't.
    bench.Against("filling a vector with their numbers", [] {
        std::vector<int32_t> rows;
        for (int32_t i = 0; i < kRows; i++) rows.push_back(i);
        Keep(rows.data());
    });
}

BENCH(ListTreeFilled, "100,000 items with one text come into a tree") {
    const PanelApp app;
    if (!app) return;
    bench.Ours([] {
        // Each run fills its own tree, so building and destroying it are measured as well.
        const TreeOfItems on(0);
        for (int32_t i = 0; i < kRows; i++) on.list->InsertItem(i, {{"the same"}, "", 0, 0, false});
    });
    // Ours looks up each tag twice until it finds an unused one, and makes texts and a row for each item.
    bench.Against("their tags into a set", [] {
        std::unordered_set<std::string> tags;
        for (int32_t i = 0; i < kRows; i++) tags.insert("the same_" + std::to_string(i));
        Keep(&tags);
    });
}

BENCH(ListTreeSorted, "100,000 items of a tree are sorted") {
    const PanelApp app;
    if (!app) return;
    // The constructor would pass 1 for nine of ten items; here all get 0, and their texts are also
    // kept for the rival.
    const TreeOfItems on(0);
    std::vector<std::string> texts;
    for (int32_t i = 0; i < kRows; i++) {
        texts.push_back("item " + std::to_string(i * int64_t{7919} % kRows));
        on.list->InsertItem(i, {{texts.back()}, "", 0, 0, false});
    }
    bool descends = false;
    // The direction flips before each run, so a run doesn't find the items already in the order it
    // asks for.
    bench.Ours([&] { on.list->Sort(-1, 0, false, false, descends = !descends); });
    bench.Against("sorting the texts", [&] {
        std::vector<std::string> sorted = texts;
        std::sort(sorted.begin(), sorted.end());
        Keep(sorted.data());
    });
}

BENCH(ListTreeMoved, "10,000 items of a tree move into another one, and back") {
    constexpr int32_t kMoved = 10000;
    const PanelApp app;
    if (!app) return;
    const TreeOfItems on(0);
    std::vector<std::string> texts;
    // There is one item more than is moved: item 0 stays in place, and the others go into it.
    for (int32_t i = 0; i <= kMoved; i++) {
        texts.push_back("item " + std::to_string(i));
        on.list->InsertItem(i, {{texts.back()}, "", 0, 0, false});
    }
    std::vector<int32_t> which(kMoved);
    std::iota(which.begin(), which.end(), 1);
    bench.Ours([&] {
        // The second call takes back the first, so each run starts from the same tree. Both use
        // the indexes 1 to 10,000, which relies on the moved items staying together behind item 0.
        on.list->MoveItems(which, 1, 1);
        on.list->MoveItems(which, kMoved + 1, 0);
    });
    // Ours also moves their tags, levels and looks.
    bench.Against("copying the texts twice", [&] {
        for (int i = 0; i < 2; i++) Keep(std::vector<std::string>(texts).data());
    });
}

BENCH(ListTreeScrolled, "a tree of 100,000 items finds one and scrolls there, a hundred times") {
    const PanelApp app;
    if (!app) return;
    const TreeOfItems large(kRows), small(100);
    // Both trees contain "item 0" to "item 99", so the same loop serves both, and only the number
    // of other items differs.
    const auto scroll = [](const TreeOfItems& on) {
        for (int32_t i = 0; i < 100; i++) {
            const int32_t item = on.list->Items().Find("item " + std::to_string(i));
            // Items and rows are numbered separately, so the found item is translated into its row
            // before scrolling.
            on.list->SetFirstInView(true, on.list->Items().RowOf(item));
            WUpdate(HeapGetWindow(on.list->heap));
        }
    };
    large.Open();
    small.Open();
    bench.Ours([&] { scroll(large); });
    bench.Against("one of 100 items", [&] { scroll(small); });
}
