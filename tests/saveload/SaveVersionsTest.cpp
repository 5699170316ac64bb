#include "saveload/SaveVersions.h"

#include <gmock/gmock.h>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "linker/LinkIds.h"
#include "saveload/LoadFailure.h"
#include "vi/VIKinds.h"

namespace {

TEST(SaveVersionsTest, OnlyKnownVersionsHaveAPlace) {
    uint32_t index = 99;
    EXPECT_EQ(0, VersionToIndex(0x08008005, &index));
    EXPECT_EQ(17u, index);
    DebugCapture log;
    EXPECT_EQ(1, VersionToIndex(0x08008004, &index));
    EXPECT_EQ(17u, index);
    EXPECT_TRUE(log.Has(kDWarnInternal,
                        "Invalid version passed to VersionToIndex, aborting operation, version = 08008004"));
    const StandardVI vi(LinkId("a"));
    SaveOptions options;
    EXPECT_EQ(0, MakeSaveOptionsForVersion(&options, 7, 0x21008000, vi));
    EXPECT_EQ(7u, options.flags);
    EXPECT_EQ(1u, options.versionIndex);
    const VirtualInstrument global(kGlobalVI, LinkId("b"));
    EXPECT_EQ(4u, MakeSaveOptionsForCurrentVersion(7, global).flags);
}

TEST(LoadFailureTest, ItNamesTheItemAndTheReason) {
    const AppTexts texts;
    EXPECT_EQ("L:a.vi could not be loaded.\nIt was saved by version 23.0, which is newer than this one (22.3).",
              LoadFailureText(LinkId("L:a.vi"), MakeLoadError(0, kLoadNewerVersion), 0x23008000));
    // A setting helps for these versions, and only saving anew for those before.
    EXPECT_THAT(LoadFailureText(LinkId("a"), MakeLoadError(0, kLoadOlderVersion), 0x17008000),
                testing::HasSubstr("17.0. This version (22.3) loads it when the setting LoadBinaryCompatibleCode"));
    EXPECT_THAT(LoadFailureText(LinkId("a"), MakeLoadError(0, kLoadOlderVersion), 0x14008000),
                testing::HasSubstr("14.0. For this version (22.3) the development system has to save it anew."));
    EXPECT_EQ("a could not be loaded.", LoadFailureText(LinkId("a"), {5, 99}, 0));
}

}  // namespace
