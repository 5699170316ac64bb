#include "tdcore/TypeManager.h"

#include "Values.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDTypeFactory.h"

namespace {

TEST(TypeManagerTest, StartsAndStopsAgain) {
    for (int i = 0; i < 2; i++) {
        StartTypes types;
        EXPECT_STREQ("TypeManager", GetTypeManagerService()->GetName());
        EXPECT_EQ(GetTypeFactory(kTCFloat64), GetTypeFactory(kTCUnitFloat64));
        EXPECT_EQ(nullptr, GetTypeFactory(24));
        EXPECT_TRUE(GetTypeFactory(kTCBoolean)->Prototype(kTCBoolean).IsSame(GetBooleanTDR()));
    }
    EXPECT_EQ(nullptr, GetTypeFactory(kTCBoolean));
    EXPECT_TRUE(GetRegisteredDictionaries().empty());
}

TEST(TypeManagerTest, CollectsWhatNobodyHolds) {
    StartTypes types;
    GarbageCollectTypes();
    const uint32_t before = GetTDDictionary().Count();
    TDImpPtr held = MakeNumericTD(kTCInt32, "held").Canonical();
    { const TDImpPtr dropped = MakeNumericTD(kTCInt32, "dropped").Canonical(); }
    GarbageCollectTypes();
    EXPECT_EQ(before + 1, GetTDDictionary().Count());
    EXPECT_TRUE(held.IsSame(MakeNumericTD(kTCInt32, "held").Canonical()));
}

}  // namespace
