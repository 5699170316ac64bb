/*
 * Checks that a disk which doesn't answer holds its callers up once: the first question waits for
 * a limited time, later ones about the same disk fail at once, and the disk counts as answering
 * again after it recovers.
 */
#include "mgcore/DiskAnswers.h"

#include "mgcore/FilesForTests.h"
#include "mgcore/PathRef.h"
#include "mgcore/Time.h"

namespace {

TEST(DiskAnswersThreadTest, ADeadDiskIsAskedOnce) {
    const TempFolder folder;
    SilentDisk disk(folder / "far away");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can have such a disk";
    const auto at = [&](const char* name) { return PathRef(folder / name, PathRefFormatUnix()); };
    std::filesystem::create_directory(folder / "links");
    // The link lies on a healthy disk but leads to the dead one, so LinksAnswer must differ from
    // DiskAnswers for its folder.
    std::filesystem::create_symlink(folder / "far away/sub", folder / "links/one");
    uint32_t start = MilliSecs();
    EXPECT_FALSE(DiskAnswers(at("far away/sub/file")));
    EXPECT_GT(4000u, MilliSecs() - start);
    start = MilliSecs();
    for (int i = 0; i < 10; i++) EXPECT_FALSE(DiskAnswers(at("far away/other")));
    EXPECT_GT(1000u, MilliSecs() - start) << "it isn't waited for again";
    // The name begins like that of the dead disk but isn't below it.
    EXPECT_TRUE(DiskAnswers(at("far away else")));
    EXPECT_TRUE(DiskAnswers(at("links")));
    EXPECT_FALSE(DiskAnswers(at("links/one/file")));
    EXPECT_FALSE(LinksAnswer(at("links")));
    EXPECT_TRUE(LinksAnswer(PathRef(folder.Path(), PathRefFormatUnix()))) << "what is mounted there isn't looked at";
    disk.GoAway();
    const auto answers = [&] { return DiskAnswers(at("far away/sub/file")) && LinksAnswer(at("links")); };
    // Recovery may take a while to be noticed, so the question is repeated for up to 10 seconds.
    for (start = MilliSecs(); !answers() && MilliSecs() - start < 10000;) usleep(1000);
    EXPECT_TRUE(answers());
}

}  // namespace
