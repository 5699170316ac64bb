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
        std::vector<int> codes;
        for (int code = 0; code < 256; code++)
            if (GetTypeFactory(static_cast<uint16_t>(code))) codes.push_back(code);
        EXPECT_EQ((std::vector<int>{0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13,  14,  21,  22,  23,  25,  26,  27,  28,
                                    29, 30, 32, 33, 48, 50, 51, 52, 53, 55, 63, 64, 65, 79,  80,  83,  84,  94,  95,  96,  97,  98,
                                    99, 100, 101, 112, 115, 116, 128, 131, 132, 160, 161, 240, 242}),
                  codes);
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
