/*
 * Checks that loads form a stack, with the newest as the current one, and that a load keeps what
 * it learned about replaced identities and failed paths.
 */
#include "linker/LoadState.h"

#include "linker/LinkIds.h"

namespace {

TEST(LoadStateTest, LoadsNest) {
    EXPECT_EQ(nullptr, LoadState::Outermost());
    {
        LoadState outer(LinkId("a"));
        {
            // A scope joins a load that is already open; without one, as at the end of this test,
            // it opens its own with the given flags.
            const LoadStateScope joined(LinkId("b"), kLoadQuietly);
            EXPECT_EQ(&outer, &joined.Get());
            LoadState inner(LinkId("c"));
            EXPECT_EQ(&inner, LoadState::Current());
            EXPECT_EQ(&outer, LoadState::Outermost());
        }
        EXPECT_EQ(&outer, LoadState::Current());
    }
    const LoadStateScope own(LinkId("b"), kLoadQuietly);
    EXPECT_EQ(kLoadQuietly, LoadState::Current()->flags);
}

TEST(LoadStateTest, RemembersWhatItFoundOut) {
    LoadState load(LinkId("a"));
    EXPECT_EQ(0, load.AddReplacement(LinkId("x"), LinkId("L:x")));
    // The first entry wins, for replacements as for the error of a failed path below.
    EXPECT_EQ(0, load.AddReplacement(LinkId("x"), LinkId("M:x")));
    EXPECT_TRUE(load.GetReplacement(LinkId("x")).SameRecord(LinkId("L:x")));
    EXPECT_TRUE(load.GetReplacement(LinkId("x", 2)).IsNull());

    const AutoPath failed(PathRef("/b/x.vi", PathRefFormatUnix()));
    MgErr err = 0;
    EXPECT_FALSE(load.HasFailedPath(failed, &err));
    load.AddFailedPath(failed, 6);
    load.AddFailedPath(failed, 7);
    EXPECT_TRUE(load.HasFailedPath(failed, &err));
    EXPECT_EQ(6, err);
}

}  // namespace
