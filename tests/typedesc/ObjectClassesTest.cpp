/*
 * Checks the class hierarchy that an open table provides: which class descends from which, which
 * have data, which ids exist and at what index they stand.
 */
#include "typedesc/ObjectClasses.h"

#include "DebugCapture.h"
#include "typedesc/Table.h"

TEST(ObjectClasses, DescendFromEachOther) {
    // Must come before OpenTable: the same pair is related once the table is open, as the first
    // case below shows.
    EXPECT_FALSE(QXObjClassIsA(18, 17));  // nothing is known yet
    DebugCapture capture;
    OpenTable open;
    EXPECT_TRUE(DebugCapture::Messages().empty());
    enum Class : int32_t { kApplication = 1, kVI, kGeneric, kText = 5, kControl, kNumeric = 17, kDigital };
    enum : int32_t { kSubsystemVI = 62, kTask = 16395, kSceneObject = 105, kScene = 127 };
    // Descent reaches past the nearest ancestor but does not work upwards. The ids 0, -5 and 20000
    // descend from nothing here and still count as having data.
    const struct {
        int32_t id, ancestor;
        bool isA, hasData;
    } kCases[] = {
        {kDigital, kNumeric, true, true},    {kDigital, kGeneric, true, true}, {kNumeric, kDigital, false, true},
        {kSubsystemVI, kVI, true, true},     {kDigital, kVI, false, true},     {kApplication, kGeneric, false, false},
        {kSceneObject, kScene, true, false}, {kTask, kGeneric, true, true},    {0, kGeneric, false, true},
        {-5, kGeneric, false, true},         {20000, kGeneric, false, true},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(test.isA, QXObjClassIsA(test.id, test.ancestor)) << test.id;
        EXPECT_EQ(test.hasData, QXObjClassHasData(test.id)) << test.id;
    }
    EXPECT_EQ(53, QXObjClassTableIndex(kControl));
    EXPECT_EQ(-1, QXObjClassTableIndex(0));

    EXPECT_TRUE(QXObjClassIsHeapObject(kText));
    EXPECT_FALSE(QXObjClassIsHeapObject(kVI));
    // The ids have gaps: 138 exists but 139 does not, and 16394 lies just below kTask.
    for (int32_t id : {45, 86, 107, 139, 16394, -1}) EXPECT_FALSE(QXObjClassExists(id)) << id;
    for (int32_t id : {1, 62, 138}) EXPECT_TRUE(QXObjClassExists(id)) << id;
}
