/*
 * Works on groupers and their parts without any window: finding and counting parts, showing and
 * hiding them, moving, scaling, limits on size, walks through the tree, making objects from
 * templates and copying them into another heap. New() builds the trees by hand, setting the owner
 * and the parts list as a pair, since the functions tested go down through the list and back up
 * through the owner.
 */
#include "heapobjs/Part.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "TestApp.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/RectText.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

using namespace std::string_literals;

namespace {

class PartTest : public testing::Test {
protected:
    ~PartTest() override { DisposeHeapWithData(heap); }
    Grouper* NewGrouper(Grouper* owner = nullptr, int16_t partID = 0) {
        return static_cast<Grouper*>(New(kGrouperClass, owner, partID, {}));
    }
    // An object without an owner is in no parts list and is freed with the heap. The list is made
    // with the first part and passed by address, because inserting can replace it.
    Part* New(int32_t classId, Grouper* owner, int16_t partID, const Rect& bounds) {
        auto* part = static_cast<Part*>(NewObject(heap, 0, classId));
        part->partID = partID;
        part->bounds = bounds;
        part->owner = owner;
        if (!owner) return part;
        if (!owner->partsList) owner->partsList = NewObjList(heap, 0);
        EXPECT_EQ(0, ObjListInsert(&owner->partsList, part, ObjList::kAtEnd));
        return part;
    }
    ObjectHeap* heap = NewObjHeap(kPrintHeap, 0, 0);
};

TEST_F(PartTest, PartsAreFoundByRoleAndOrder) {
    Grouper* grouper = NewGrouper();
    Part *first = New(kCosmeticClass, grouper, 5, {}), *second = New(kCosmeticClass, grouper, 5, {}),
         *third = New(kCosmeticClass, grouper, 5, {}), *follower = New(kCosmeticClass, grouper, 8, {});
    New(kCosmeticClass, grouper, kAnnexPart, {});
    // Two parts share order 1 on purpose. Both the search for 1 and the one for the highest order
    // settle on the earlier of them.
    second->partOrder = third->partOrder = 1;
    follower->masterPart = 5;
    EXPECT_EQ(first, FindPart(grouper, 5));
    EXPECT_EQ(second, FindPart(grouper, 5, 1));
    EXPECT_EQ(second, FindPart(grouper, 5, kHighestOrder));
    // With 0 the answer is third, although the follower and the annex come after it in the list.
    EXPECT_EQ(third, FindPart(grouper, 0));
    EXPECT_EQ(nullptr, FindPart(grouper, 6));
    EXPECT_TRUE(HasAttachedPart(grouper, 5));
    EXPECT_FALSE(HasAttachedPart(grouper, 8));

    EXPECT_FALSE(PartIsHidden(grouper, 5));
    // A part that doesn't exist counts as hidden.
    EXPECT_TRUE(PartIsHidden(grouper, 6));
    EXPECT_TRUE(ShowHidePart(grouper, 5, false));
    // The result tells whether anything changed, so hiding again gives false.
    EXPECT_FALSE(ShowHidePart(grouper, 5, false));
    EXPECT_TRUE(PartIsHidden(grouper, 5));
    // Naming an order shows that one part alone. The second stays hidden, which also proves that
    // the call without an order had hidden it.
    EXPECT_TRUE(ShowHidePart(grouper, 5, true, 0));
    EXPECT_FALSE(first->IsHidden());
    EXPECT_TRUE(second->IsHidden());

    DebugCapture messages;
    EXPECT_EQ(nullptr, FindPart(first, 5));
    EXPECT_TRUE(messages.Has(kDWarn, "FindPart expects grouper-type object"));
}

TEST_F(PartTest, PlainGroupersWithinOthersCountByTheirParts) {
    Grouper *grouper = NewGrouper(), *inner = NewGrouper(grouper);
    for (int i = 0; i < 2; i++) New(kCosmeticClass, grouper, 1, {});
    for (int i = 0; i < 3; i++) New(kCosmeticClass, inner, 1, {});
    // Without going inwards, the inner grouper counts as one, giving 2 + 1. Going inwards, it is
    // replaced by its own parts, giving 2 + 3.
    EXPECT_EQ(3, CountParts(grouper, false));
    EXPECT_EQ(5, CountParts(grouper, true));
    EXPECT_EQ(0, CountParts(nullptr, true));
}

TEST_F(PartTest, AGrouperMovesAndScalesWithItsParts) {
    Grouper* grouper = NewGrouper();
    Part *a = New(kCosmeticClass, grouper, 1, {0, 0, 10, 10}), *b = New(kCosmeticClass, grouper, 2, {10, 10, 20, 40}),
         *hidden = New(kCosmeticClass, grouper, 3, {0, 0, 99, 99});
    hidden->objFlags |= kObjHidden;
    // With no rectangle given, the bounds are gathered from the parts. The hidden one is left out,
    // or the result would reach to 99.
    EXPECT_EQ(0u, grouper->Size(nullptr, 0));
    EXPECT_EQ("0 0 20 40", Text(grouper->bounds));
    const Rect twice = {0, 0, 40, 80};
    EXPECT_EQ(0u, grouper->Size(&twice, 0));
    EXPECT_EQ("0 0 40 80", Text(grouper->bounds));
    EXPECT_EQ("0 0 20 20", Text(a->bounds));
    // Scaled by two about the grouper's top left corner: 10 10 20 40 becomes 20 20 40 80.
    EXPECT_EQ("20 20 40 80", Text(b->bounds));
    EXPECT_EQ(0u, grouper->OffsetBy({5, -5}));
    EXPECT_EQ("5 -5 45 75", Text(grouper->bounds));
    EXPECT_EQ("25 15 45 75", Text(b->bounds));

    // The controls of a group hide, and not what has their values.
    auto* const controller = static_cast<FPDCO*>(NewObject(heap, 0, kFPDCOClass));
    controller->owner = grouper;
    // The controller itself isn't hidden, but the control it points to is. The bounds must stay as
    // they were, so it is the control's flag that has to be asked.
    controller->ddo = hidden;
    ASSERT_TRUE(ObjListRemove(grouper->partsList, hidden));
    ASSERT_EQ(0, ObjListInsert(&grouper->partsList, controller, ObjList::kAtEnd));
    EXPECT_EQ(0u, grouper->Size(nullptr, 0));
    EXPECT_EQ("5 -5 45 75", Text(grouper->bounds));
}

TEST_F(PartTest, WhatFollowsAPartLimitsItsSize) {
    Grouper* grouper = NewGrouper();
    Part* part = New(kCosmeticClass, grouper, 1, {0, 0, 40, 100});
    Grouper* follower = NewGrouper(grouper, 2);
    follower->bounds = {10, 60, 20, 90};
    follower->masterPart = 1;
    follower->howGrow = kMoveWithLeft;
    const auto smallest = [&](int32_t corner) {
        const Point size = UnpackPoint(MinSizeForAttachedParts(grouper, part, part->bounds, corner));
        return std::pair{int(size.h), int(size.v)};
    };
    // When the left edge moves in by 10, the follower goes along from 60..90 to 70..100 and
    // touches the right edge, so 90 is the least width. The 5 is the lower limit where nothing
    // else stands in the way.
    EXPECT_EQ(std::pair(90, 5), smallest(0));  // the left edge moves; it ends 10 in front of the right one
    EXPECT_EQ(std::pair(5, 5), smallest(3));
    follower->howGrow = kStretchRight;
    EXPECT_EQ(std::pair(100, 5), smallest(2));  // it cannot shrink
    // A hidden follower sets no limit.
    follower->objFlags |= kObjHidden;
    EXPECT_EQ(std::pair(5, 5), smallest(2));
    Part* cells = New(kGridClass, grouper, 3, {0, 0, 40, 100});
    cells->masterPart = 1;
    cells->howGrow = kStretchRight | kStretchBottom;
    EXPECT_EQ(std::pair(5, 5), smallest(3)) << "there are fewer then";
    // The part is still 100 wide while the grid has only 2, less than the least size. The limit
    // must not come out above the present width.
    cells->bounds.right = 2;
    EXPECT_EQ(std::pair(100, 5), smallest(3)) << "never larger than it is";
}

TEST_F(PartTest, WalksGoThroughThePartsAndCanSkipThem) {
    Grouper *grouper = NewGrouper(), *inner = NewGrouper(grouper, 7);
    New(kCosmeticClass, inner, 0, {});
    New(kCosmeticClass, grouper, 0, {});
    struct Walk : ObjTraversal {
        std::string seen;
        uint32_t skip = 0;
    };
    const auto walk = [&](uint32_t options, uint32_t skip) {
        Walk state;
        state.skip = skip;
        state.options = options;
        state.function = [](BasicObject* object, ObjTraversal& traversal, ObjTraversal::Options phase) {
            // The function captures nothing, so its own state travels in a type derived from
            // ObjTraversal and is cast back here.
            auto& own = static_cast<Walk&>(traversal);
            const int32_t id = ObjClassId(object);
            const char name = id == kGrouperClass ? object->owner ? 'i' : 'g' : id == kListClass ? 'l' : 'c';
            // Small letters mark the visit before the parts, capitals the one after them.
            own.seen += phase == ObjTraversal::kBefore ? name : char(name - 32);
            // The reply steers the walk. It is given only on first meeting the inner grouper, so
            // its effect can be read from the letters that follow.
            return name == 'i' && phase == ObjTraversal::kBefore ? own.skip : 0;
        };
        oTraverse(grouper, state);
        // A walk must hand the options back unchanged, so that the same state could be used again.
        EXPECT_EQ(options, state.options);
        return state.seen;
    };
    EXPECT_EQ("gicc", walk(ObjTraversal::kBefore, 0));
    EXPECT_EQ("gicCIcCG", walk(ObjTraversal::kBefore | ObjTraversal::kAfter, 0));
    // Skipping the children loses the part inside, while the walk goes on with the next part of
    // the outer grouper. Stopping ends it altogether.
    EXPECT_EQ("gic", walk(ObjTraversal::kBefore, kReplySkipChildren));
    EXPECT_EQ("gi", walk(ObjTraversal::kBefore, kReplyStopHere));
    // The inner grouper has part id 7 and is passed over with all it holds; the part with id 0 is
    // still visited.
    EXPECT_EQ("gc", walk(ObjTraversal::kBefore | ObjTraversal::kSkipNamedParts, 0));
}

TEST_F(PartTest, NewObjectsAreMadeAfterTemplates) {
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    TestApp app;
    // Templates are looked up in the application's resource file, so one in memory is put in its
    // place.
    ASSERT_EQ(0, RCreateMemFile(&app.resFile, 0, 0));
    const auto add = [&](uint32_t type, int32_t id, const std::string& bytes) {
        EXPECT_EQ(0, RFReadWrite(app.resFile).AddFromPtr(bytes.data(), uint32_t(bytes.size()), type, id, nullptr));
    };
    // The s at the end makes a string that knows its full length; a plain literal would be cut off
    // at the first zero byte.
    const std::string frame =
        "\0\0\0\x08"
        "\0\7"
        "\0\5"
        "\0\4"
        "\0\0"
        "\0\1\0\2\0\3\0\4"  // flags to the bounds
        "\2\0\0\x09"
        "\0\0\0\x33"
        "\0\0\0\0"
        "\0\0\0\0"s;  // colours, no image
    add(FourCC("Cosm"), 9, frame);
    add(FourCC("DDOD"), 5,
        "\0\0\0\1"
        "\0\x0B"
        "\0\0"
        "\0\0"
        "\0\1"
        "\0\0\0\x09"
        "\0\x09"
        "\0\0"s);
    add(FourCC("DDOD"), 6,
        "\0\0\0\1"
        "\0\x0B"
        "\0\0"
        "\0\0"
        "\0\1"
        "\0\0\0\x09"
        "\0\x08"
        "\0\0"s);  // without a part's

    Grouper* grouper = NewGrouper();
    ASSERT_EQ(grouper, grouper->Init({10, 20}, 5));
    EXPECT_EQ(11, grouper->partID);
    const auto* part = static_cast<Cosmetic*>(FindPart(grouper, 7));
    ASSERT_NE(nullptr, part);
    EXPECT_EQ(grouper, part->owner);
    EXPECT_TRUE(part->IsHidden());
    // The template's bounds 1 2 3 4 are moved by the place given to Init(), 10 down and 20 to the
    // right.
    EXPECT_EQ("11 22 13 24", Text(part->bounds));
    EXPECT_EQ(0x64FF00u, part->fgColor);
    EXPECT_EQ(0x33u, part->bgColor);
    // A template that names a part without a template of its own makes Init() fail, whereas a
    // missing template for the grouper itself merely leaves it without parts.
    EXPECT_EQ(nullptr, NewGrouper()->Init({}, 6));
    EXPECT_NE(nullptr, NewGrouper()->Init({}, 77));  // no template, no parts
    EXPECT_EQ(0, RCloseFile(app.resFile));
    EXPECT_EQ(0, GetResourceManagerService()->Release());
}

TEST_F(PartTest, ACopyInAnotherHeapHasItsOwnParts) {
    Grouper* grouper = NewGrouper();
    New(kCosmeticClass, grouper, 4, {1, 1, 2, 2});
    ObjectHeap* other = NewObjHeap(kPrintHeap, 0, 0);
    {
        // Both heaps need scratch, reserved here for the same reason. The copy is found through
        // the scratch of the original, and the inner block releases both before the other heap is
        // disposed of.
        AutoReserveScratch here(heap, 1), there(other, 1);
        ASSERT_EQ(0, grouper->CopyToHeap(other, {10, 20}, 0));
        // A second call finds the copy already made and succeeds without adding to it, so the
        // parts list below still has one entry.
        ASSERT_EQ(0, grouper->CopyToHeap(other, {10, 20}, 0));  // once is enough
        auto* copy = static_cast<Grouper*>(ObjGetScratch(grouper));
        // The original has no owner, so neither has the copy, while the part inside must point to
        // the copied grouper and not to the original one.
        EXPECT_EQ(nullptr, copy->owner);
        ASSERT_EQ(1, copy->partsList->count);
        const Part* part = FindPart(copy, 4);
        EXPECT_EQ(copy, part->owner);
        EXPECT_EQ(other, part->heap);
        EXPECT_EQ("11 21 12 22", Text(part->bounds));
    }
    DisposeHeapWithData(other);
}

}  // namespace
