// Tables of refnums, reference-counted objects, and the tokenizer.
#include "wuq_shared/RefnumMap.h"

#include <memory>
#include <string>

#include "wuq_shared/RefCounted.h"
#include "wuq_shared/Tokenizer.h"

namespace zd::pemso {

TEST(RefnumMapTest, ReusesTheRefnumFreedLast) {
    RefnumMap<std::shared_ptr<int>> map;
    const auto entry = std::make_shared<int>(5);
    EXPECT_EQ(nullptr, map.Find(0));
    EXPECT_EQ(nullptr, map.Find(1));
    for (uint32_t refnum = 1; refnum <= 3; refnum++) EXPECT_EQ(refnum, map.Add(entry));
    map.Remove(1);
    map.Remove(2);
    EXPECT_EQ(2, entry.use_count());
    EXPECT_EQ(nullptr, map.Find(2));
    EXPECT_EQ(2u, map.Add(entry));
    EXPECT_EQ(1u, map.Add(entry));
    EXPECT_EQ(4u, map.Add(std::make_shared<int>(7)));
    EXPECT_EQ(5, *map.Get(3));
    EXPECT_EQ(7, *map.Get(4));
    EXPECT_THROW(map.Get(0), exception::NullRefnum);
    EXPECT_THROW(map.Get(5), exception::InvalidRefnum);
    EXPECT_THROW(map.Remove(8), exception::InvalidRefnum);
}

TEST(RefCountedTest, DestroysWithTheLastReference) {
    struct INamed : RefCountedInterface<INamed> {
        virtual int32_t Value() const = 0;
    };
    struct Named final : RefCountedImplementation<INamed, RefCountedThreadSafePolicy> {
        explicit Named(bool* d) : destroyed(d) {}
        ~Named() override { *destroyed = true; }
        int32_t Value() const override { return 3; }
        bool* destroyed;
    };
    bool destroyed = false;
    INamed* named = new Named(&destroyed);
    EXPECT_EQ(1, named->AddRef());
    EXPECT_EQ(2, named->AddRef());
    EXPECT_EQ(1, named->Release());
    EXPECT_EQ(3, named->Value());
    EXPECT_FALSE(destroyed);
    EXPECT_EQ(0, named->Release());
    EXPECT_TRUE(destroyed);
}

TEST(TokenizerTest, SplitsAtDelimiters) {
    const struct {
        const char* text;
        bool keepEmpty;
        const char* tokens[4];
    } cases[] = {
        {",a,,b;c", false, {"a", "b", "c", ""}},
        {",a,b;", true, {"", "a", "b", ""}},
        {"a,,b", true, {"a", "", "b", ""}},
        {"", false, {"", "", "", ""}},
    };
    for (const auto& c : cases) {
        Tokenizer<NarrowString> tokenizer(c.text, ",;", c.keepEmpty);
        for (const char* token : c.tokens) EXPECT_STREQ(token, tokenizer.NextToken().CStr()) << c.text;
    }
}

}  // namespace zd::pemso
