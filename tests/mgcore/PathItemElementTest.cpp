#include "mgcore/PathItemElementPriv.h"

#include <cstring>

#include "DebugCapture.h"
#include "mgcore/PathTexts.h"

namespace {

TEST(PathItemElementTest, DeepPathsEndWithoutRecursion) {
    PathRef path(PathRef::kRelative);
    for (int i = 0; i < 200000; i++) path.Append("d");
    EXPECT_EQ(200000u, path.Depth());
    path = PathRef();
    EXPECT_NE(path.Element(), PathRef(PathRef::kRelative).Append("d").Element());
}

TEST(PathItemElementTest, BlocksFillUpBeforeOthersAreMade) {
    const size_t before = PathItemStorage::CountBlocks();
    std::vector<PathRef> paths;
    for (uint32_t i = 0; i < 2 * PathItemStorage::kSlotsPerBlock; i++) paths.push_back(P("/n" + std::to_string(i)));
    const size_t grown = PathItemStorage::CountBlocks();
    EXPECT_LE(grown, before + 2);
    EXPECT_TRUE(PathItemStorage::Contains(paths[0].Element()));
    EXPECT_FALSE(PathItemStorage::Contains(reinterpret_cast<PathItemElement*>(&paths)));
    paths.clear();
    for (uint32_t i = 0; i < 2 * PathItemStorage::kSlotsPerBlock; i++) paths.push_back(P("/m" + std::to_string(i)));
    EXPECT_EQ(grown, PathItemStorage::CountBlocks()) << "slots are used again";
}

TEST(PathItemElementTest, TooManyReleasesAreReported) {
    PathItemElement* element;
    {
        const PathRef path = P("/released");
        element = path.Element();
    }
    DebugCapture messages;
    element->Release();
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Release of PathItemElement, but we did not have enough retains"));
}

TEST(PathItemElementTest, AnswersOfTheFileSystemAreFlushedButNotTexts) {
    const PathRef path = P("/cached/item");
    path.ToString();
    path.ToString(PathRefFormatDos());
    {
        ThMutexScope lock(gPathTreeMutex);
        EXPECT_EQ(0, path.Element()->SetCachedLocked("Answer", std::make_unique<CachedBool>(60000, true)));
        EXPECT_NE(nullptr, path.Element()->FindCachedLocked("Answer", "CachedBool"));
        EXPECT_NE(nullptr, path.Element()->FindCachedLocked("Answer", "CachedItem"));
        EXPECT_EQ(nullptr, path.Element()->FindCachedLocked("Answer", "CachedPathString"));
        EXPECT_EQ(0, path.Element()->SetCachedLocked("Old", std::make_unique<CachedBool>(0, true)));
        EXPECT_EQ(nullptr, path.Element()->FindCachedLocked("Old", "CachedBool")) << "expired";
    }
    EXPECT_GT(path.FlushCache(), 0u);
    ThMutexScope lock(gPathTreeMutex);
    EXPECT_EQ(nullptr, path.Element()->FindCachedLocked("Answer", "CachedBool"));
    EXPECT_NE(nullptr, path.Element()->FindCachedLocked("internal_dos", "CachedPathString"));
    EXPECT_EQ("/cached/item", *path.Element()->UnixText());
}

TEST(PathItemElementTest, CachesAreSearchedAlongTheTree) {
    const PathRef top = P("/search"), middle = P("/search/a"), deep = P("/search/a/b");
    ThMutexScope lock(gPathTreeMutex);
    EXPECT_EQ(0, middle.Element()->SetCachedLocked("Key", std::make_unique<CachedBool>(60000, true)));
    const struct {
        const PathRef& from;
        PathItemElement::CacheDirection direction;
        bool found;
    } cases[] = {
        {deep, PathItemElement::kUpwards, true},  {deep, PathItemElement::kThisOnly, false},
        {top, PathItemElement::kDownwards, true}, {deep, PathItemElement::kDownwards, false},
        {top, PathItemElement::kUpwards, false},  {middle, PathItemElement::kThisOnly, true},
    };
    for (const auto& c : cases) {
        const PathItemElement* holder;
        const bool found = c.from.Element()->FindCachedLocked("Key", "CachedBool", c.direction, &holder);
        EXPECT_EQ(c.found, found);
        EXPECT_EQ(c.found ? middle.Element() : nullptr, holder);
    }
}

}  // namespace
