#include <gtest/gtest.h>

#include "tdcore/GDataDispatchTable.h"
#include "tdcore/SharedTDs.h"

namespace {

int32_t CompareBackwards(const void* a, const void* b) {
    return *static_cast<const int16_t*>(b) - *static_cast<const int16_t*>(a);
}
MgErr ResetToSeven(void* data) {
    return *static_cast<int16_t*>(data) = 7, kErrNone;
}

TEST(GDataGenDispatchTableTest, GeneratedRoutinesTakeThePlaceOfTheUsualOnes) {
    const void* const routines[7] = {nullptr, reinterpret_cast<void*>(ResetToSeven),     nullptr, nullptr,
                                     nullptr, reinterpret_cast<void*>(CompareBackwards), nullptr};
    GDataDispatchTable* const own = GetGDataDispatchTable(GetInt16TDR(), routines);
    GDataDispatchTable* const usual = GetGDataDispatchTable(GetUInt16TDR(), nullptr);
    ASSERT_TRUE(own && usual);
    GData data = nullptr;
    ASSERT_EQ(0, own->NewData(&data));
    EXPECT_EQ(7, *static_cast<int16_t*>(data));
    const int16_t one = 1, two = 2;
    EXPECT_TRUE(own->LessThan(&two, &one));
    EXPECT_TRUE(own->IsEqual(&two, &two));
    EXPECT_EQ(0, own->CopyData(&two, data));
    EXPECT_EQ(2, *static_cast<int16_t*>(data));
    own->DisposeData(&data);
    EXPECT_TRUE(usual->LessThan(&one, &two));
    ASSERT_EQ(0, usual->NewData(&data));
    EXPECT_EQ(0, *static_cast<int16_t*>(data));
    usual->DisposeData(&data);
    own->Release();
    usual->Release();
}

}  // namespace
