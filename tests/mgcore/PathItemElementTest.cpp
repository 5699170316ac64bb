/*
 * Tests the tree of shared elements behind PathRef: their storage in blocks, their release and the
 * items cached on them. Paths hold their elements alive, so the tests steer lifetimes through the
 * scope of the paths. Cached items are set and looked up on an element with gPathTreeMutex held,
 * while ToString and FlushCache are called without it.
 */
#include "mgcore/PathItemElementPriv.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "DebugCapture.h"
#include "mgcore/PathTexts.h"

namespace {

TEST(PathItemElementTest, DeepPathsEndWithoutRecursion) {
    PathRef path(PathRef::kRelative);
    // Each name adds a level to the chain that the assignment below releases. A stack frame for
    // each of the 200000 levels could exhaust the stack.
    for (int i = 0; i < 200000; i++) path.Append("d");
    EXPECT_EQ(200000u, path.Depth());
    path = PathRef();
    EXPECT_NE(path.Element(), PathRef(PathRef::kRelative).Append("d").Element());
}

TEST(PathItemElementTest, BlocksFillUpBeforeOthersAreMade) {
    const size_t before = PathItemStorage::CountBlocks();
    std::vector<PathRef> paths;
    // The vector keeps the paths alive, so no slot comes free while two blocks' worth of elements
    // is made. The second round uses new names, which need slots of their own and must get those
    // that clear released.
    for (uint32_t i = 0; i < 2 * PathItemStorage::kSlotsPerBlock; i++) paths.push_back(P("/n" + std::to_string(i)));
    const size_t grown = PathItemStorage::CountBlocks();
    EXPECT_LE(grown, before + 2);
    EXPECT_TRUE(PathItemStorage::Contains(paths[0].Element()));
    EXPECT_FALSE(PathItemStorage::Contains(reinterpret_cast<PathItemElement*>(&paths)));
    paths.clear();
    for (uint32_t i = 0; i < 2 * PathItemStorage::kSlotsPerBlock; i++) paths.push_back(P("/m" + std::to_string(i)));
    EXPECT_EQ(grown, PathItemStorage::CountBlocks()) << "slots are used again";
}

TEST(PathItemElementTest, PathsMayOutliveTheTreeAndItsNextStart) {
    const pid_t child = fork();  // the paths of other tests stay out of it
    if (!child) {
        static int messages;
        auto* const old = new PathRef(P("/kept/long"));
        SetDebugOutputProc([](const char*, int32_t, int32_t, uint32_t, const char*, void*) {
            // Making a path in here shows that the tree can still be used while Uninit reports.
            messages += P("/made/by/who/hears/it").Depth() == 5;
        });
        PathRef::Uninit();
        const bool wasTold = messages > 0;
        PathRef::Init();
        const PathRef fresh = P("/kept/long");
        // This path stems from before Uninit, and its end must not disturb the element of the same
        // name in the new tree.
        delete old;
        const bool works = fresh.Element() == P("/kept/long").Element() && PathItemStorage::Contains(fresh.Element());
        // Leaving by _exit skips the exit handlers and the buffered output inherited from the
        // parent.
        _exit(wasTold && works ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
}

TEST(PathItemElementTest, TooManyReleasesAreReported) {
    PathItemElement* element;
    {
        // No other path holds this element, so once the scope ends, the Release below is one too
        // many.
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
        // An item is found under its own class name and under CachedItem, but not under another
        // class.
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
    // The item sits on /search/a alone, so a search from /search/a/b meets it upwards and one from
    // /search downwards.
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
        // The pointer has no initial value, so the search must set it even when nothing is found.
        const PathItemElement* holder;
        const bool found = c.from.Element()->FindCachedLocked("Key", "CachedBool", c.direction, &holder);
        EXPECT_EQ(c.found, found);
        EXPECT_EQ(c.found ? middle.Element() : nullptr, holder);
    }
}

}  // namespace
