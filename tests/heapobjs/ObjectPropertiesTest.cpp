/*
 * Checks the tables that say which properties and methods a class of object has. Heap classes are
 * turned into object classes and asked for ids they must know, rows for the same id are compared
 * across the tables, and scales are reached through a path from their control. The path test opens
 * the type table first and pairs GetObjInfoTableIdx() with DisposeObjInfoTableIdx().
 */
#include "heapobjs/ObjectProperties.h"

#include <gtest/gtest.h>

#include <map>
#include <span>

#include "TestApp.h"
#include "heapobjs/HeapClasses.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"

namespace {

// The class that a property is told of is that of the object.
TEST(ObjectPropertiesTest, ClassesKnowTheirOwnProperties) {
    const struct {
        int32_t heapClass;
        uint32_t property;
    } cases[] = {{kClusterClass, 0x6347C01}, {kRadioButtonsClass, 0x57EC2C00},
                 {kPaneClass, 0x18166800},   {kSplitterClass, 0x7A90C800},
                 {kBooleanClass, 0x6333804}, {kTernaryClass, 0x33AFA005},
                 {kTagClass, 0x6346403},     {101, 0x633EC04},
                 {305, 0x50F27404}};
    for (const auto& one : cases)
        EXPECT_TRUE(QXObjClassPropertyInfo(QXObjClassOfHeapClass(one.heapClass), one.property)) << one.heapClass;
    EXPECT_TRUE(QXObjClassMethodInfo(QXObjClassOfHeapClass(305), 0x50F27007));
}

// Viewers on other machines are told of a property by its id alone.
template <class Call>
void ExpectRowsToAgree() {
    // Only these flags and row.whole must agree; other flags may differ from class to class.
    constexpr uint32_t kForViewers = kMethodForViewers | kPropChoosesPart | kPropPartFlags | kPropToldFourth;
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> known;
    for (const auto* its = ObjRows<Call>::First(); its; its = its->next)
        for (const auto& row : std::span(its->rows, its->count))
            for (uint32_t id = row.first; id <= row.last; id++) {
                const std::pair says(row.flags & kForViewers, row.whole);
                // An id seen for the first time is entered and agrees with itself. Later ones
                // leave the entry alone and are compared with it.
                EXPECT_EQ(says, known.try_emplace(id, says).first->second) << std::hex << id;
            }
}
TEST(ObjectPropertiesTest, RowsOfSeveralClassesTellViewersTheSame) {
    ExpectRowsToAgree<PropCall>();
    ExpectRowsToAgree<MethodCall>();
}

// Programs reach a scale through its control.
TEST(ObjectPropertiesTest, ScalesHaveThePropertiesOfTheirKind) {
    const OpenTable table;
    ASSERT_EQ(0, table.Error());
    GetObjInfoTableIdx();
    constexpr uint32_t kMarkersOfSlide = 0xF159C00, kArc = 0x7F6EBC00, kColors = 0x632FC03;
    const struct {
        RefClass control;
        // The first number is the count of ids that follow: {2, 0x6341000, kArc} goes through
        // 0x6341000 to kArc. The array is handed over as a PropPath, so it has to keep that
        // layout.
        uint32_t path[3];
    } cases[] = {{kSlideRefClass, {2, 0x6340403, kMarkersOfSlide}},
                 {kKnobRefClass, {2, 0x6341000, kArc}},
                 {kKnobRefClass, {2, 0x6341000, kColors}},
                 {kColorRampRefClass, {2, 0x633EC05, kColors}}};
    for (const auto& [control, path] : cases)
        EXPECT_TRUE(QXObjClassPropertyInfo(control, path[1], reinterpret_cast<const PropPath*>(path)))
            << std::hex << path[1] << " " << path[2];
    DisposeObjInfoTableIdx();
}

}  // namespace
