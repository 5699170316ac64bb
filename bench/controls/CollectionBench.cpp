/*
 * Measures how long a set control takes to display a value of 100,000 numbers. The control is
 * assembled by hand from a list, a cluster as the list's element, and a number inside that
 * cluster. The same numbers go into a std::set, whose copy into a vector is the measure for
 * walking through so many members.
 */
#include <gtest/gtest.h>

#include <set>

#include "../../tests/panel/TextOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "controls/Array.h"
#include "controls/Collection.h"
#include "controls/Numeric.h"
#include "heapobjs/Cluster.h"
#include "tdcore/GCollection.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDCollection.h"

BENCH(CollectionValue, "a set of 100,000 numbers gets a new value") {
    constexpr int32_t kCount = 100000;
    const PanelApp app;
    if (!app) return;
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    SuperCluster* const panel = MakeFullPanel(*vi, {0, 0, 100, 100});
    const Rect place = {0, 0, 60, 100};
    auto* const set = AddControl<CollectionDDO>(panel, kSetClass, MakeSetTD(GetInt32TDR()), place);
    auto* const list = AddPart<IndexArray>(set, kArrayClass, kElementPart, place);
    AddPart<Cosmetic>(list, kCosmeticClass, kContentPart, place);
    list->lastCell = {1, 0};
    auto* const member = static_cast<StdCluster*>(NewObject(panel->heap, 0, kClusterClass));
    member->owner = list;
    member->bounds = {0, 0, 20, 100};
    // The element is linked both ways: the cluster knows the list as owner, and the list knows the
    // cluster as element.
    list->element = member;
    auto* const number = static_cast<StdNumeric*>(NewObject(panel->heap, 0, kNumericClass));
    number->owner = member;
    number->bounds = member->bounds;
    member->ddoList = NewObjList(panel->heap, 0);
    ObjListInsert(&member->ddoList, number, ObjList::kAtEnd);

    const QXDataPtr value = {ObjGetTDR(set), set->owner->DataPtr(set, 0)};
    // A reference to the pointer in the panel's own data, so the new set becomes the control's
    // value without a copy.
    GSet*& numbers = *static_cast<GSet**>(value.data);
    numbers = NewGSet(ClassifyGSetKind(GetInt32TDR()), GetInt32TDR(), 0);
    std::set<int32_t> same;
    for (int32_t i = 0; i < kCount; i++) {
        // 7919 and 100000 have no common factor, so the numbers from 0 to 99999 each come once,
        // but out of order: 0, 7919, 15838, and at i = 13 102947 % 100000 = 2947.
        auto one = int32_t(i * int64_t{7919} % kCount);
        bool isThere;
        numbers->Insert(&one, kGCopy, &isThere);
        same.insert(one);
    }
    OpenFrontPanel(vi.get(), true);
    while (WEventAvail()) WMainLoop(false);
    // Only DisplayVal is timed; no WUpdate follows.
    bench.Ours([&] { set->DisplayVal(nullptr, value.data, 0); });
    bench.Against("copying a std::set into a vector",
                  [&] { Keep(std::vector<int32_t>(same.begin(), same.end()).data()); });
    ClosePanel(panel->heap);
}
