/*
 * Checks that the first failed allocation is remembered with its size while the service is
 * acquired, and that showing it reports it once and clears it.
 */
#include "windows/MemFullNotice.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

TEST(MemFullNoticeTest, TellsOnceOfTheFirstFailure) {
    constexpr size_t kTooMuch = SIZE_MAX - 8;
    ASSERT_EQ(0, GetMemFullInfoStringsService()->Acquire());
    EXPECT_FALSE(MemFullPending());
    EXPECT_EQ(nullptr, DSNewHandle(kTooMuch));
    // A second failure of another size must not replace the first, so the wanted size stays
    // kTooMuch.
    EXPECT_EQ(nullptr, DSNewHandle(kTooMuch - 100));
    size_t wanted = 0;
    EXPECT_TRUE(MemFullPending(&wanted));
    EXPECT_EQ(kTooMuch, wanted);
    const DebugCapture messages;
    MMShowMemFullInfo(kMemFullProbe);
    MMShowMemFullInfo(kMemFullProbe);
    EXPECT_EQ(1, DebugCapture::Messages().size());
    EXPECT_FALSE(MemFullPending());
    GetMemFullInfoStringsService()->Release();
    // Without the service a failure leaves nothing pending.
    EXPECT_EQ(nullptr, DSNewHandle(kTooMuch));
    EXPECT_FALSE(MemFullPending());
}

}  // namespace
