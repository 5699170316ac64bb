/*
 * Checks settings that are read from the configuration at first use and kept from then on, the
 * list of those alive, and first use by several threads at once.
 */
#include "mgcore/LazyConfigValue.h"

#include <thread>
#include <vector>

#include "ConfigFixture.h"

using LazyConfigValueTest = ConfigTest;

// Constructed before main, so before a fixture can set up a configuration. The last argument 1
// puts it on the list.
static LazyConfigValue_Bool32 gEarly("EarlySwitch", 1, 1);

TEST(LazyConfigValueWithoutServiceTest, GivesTheDefaultAndTriesAgain) {
    EXPECT_TRUE(gEarly.Get());
}

TEST_F(LazyConfigValueTest, ReadsOnce) {
    Put("[testRT]\nEarlySwitch=off\nFolder=/a/b\n");
    LazyConfigValue_Bool32 value("EarlySwitch", 1, 0);
    EXPECT_FALSE(value.Get());
    // Nonzero values are stored as 1, so 7 reads back as 1.
    value.SetValue(7);
    EXPECT_EQ(1, *value.ValuePtr());

    LazyConfigValue_PathRef folder("Folder", PathRef("/c", PathRefFormatUnix()));
    EXPECT_EQ("/a/b", folder.Get().ToString());
    folder.SetValue(PathRef("/d", PathRefFormatUnix()));
    EXPECT_EQ("/d", folder.Get().ToString());
}

TEST_F(LazyConfigValueTest, TheListHoldsWhatIsAlive) {
    const size_t before = ListLazyConfigValues().size();
    {
        LazyConfigValue_Bool32 first("First", 0, 1);
        LazyConfigValue_Bool32 unlisted("Unlisted", 0, 0);
        EXPECT_EQ(before + 1, ListLazyConfigValues().size());
        // The newest comes first, ahead of gEarly, which has been registered since the start.
        EXPECT_EQ(&first, ListLazyConfigValues()[0]);
        EXPECT_EQ(&first, FindLazyConfigValue("First"));
        EXPECT_EQ(nullptr, FindLazyConfigValue("first"));
        EXPECT_EQ(nullptr, FindLazyConfigValue("Unlisted"));
    }
    EXPECT_EQ(nullptr, FindLazyConfigValue("First"));
    EXPECT_EQ(&gEarly, FindLazyConfigValue("EarlySwitch"));
}

using LazyConfigValueThreadTest = ConfigTest;

TEST_F(LazyConfigValueThreadTest, AllThreadsSeeTheSetting) {
    Put("[testRT]\nSwitch=on\nFolder=/a/b\n");
    LazyConfigValue_Bool32 value("Switch", 0, 1);
    LazyConfigValue_PathRef folder("Folder", PathRef());
    // The eight threads compete for the first read. They are joined before value and folder, which
    // they use by reference, go away.
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) {
        threads.emplace_back([&] {
            EXPECT_TRUE(value.Get());
            EXPECT_EQ("/a/b", folder.Get().ToString());
        });
    }
    for (std::thread& thread : threads) thread.join();
}
