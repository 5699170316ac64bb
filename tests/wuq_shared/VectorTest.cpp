// Vectors, and the checked integers that they and all texts count with.
#include "wuq_shared/Vector.h"

#include <functional>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

static uint32_t LineOfRefusal(const std::function<void()>& run) {
    try {
        run();
        return 0;
    } catch (const exception::OutOfRange& caught) {
        return caught.line;
    }
}

TEST(NumericCastTest, RefusesWhatDoesNotFit) {
    EXPECT_EQ(0xFFFFFFFFu, NumericCast<uint32_t>(uint64_t{0xFFFFFFFF}));
    EXPECT_EQ(INT32_MIN, NumericCast<int32_t>(int64_t{INT32_MIN}));
    EXPECT_EQ(-5, NumericCast<int16_t>(-5));
    EXPECT_EQ(67u, LineOfRefusal([] { NumericCast<uint32_t>(uint64_t{0x100000000}); }));
    EXPECT_EQ(67u, LineOfRefusal([] { NumericCast<int32_t>(int64_t{0x80000000}); }));
    EXPECT_EQ(67u, LineOfRefusal([] { NumericCast<int32_t>(uint32_t{0x80000000}); }));
    EXPECT_EQ(92u, LineOfRefusal([] { NumericCast<uint32_t>(int64_t{-1}); }));
    EXPECT_EQ(92u, LineOfRefusal([] { NumericCast<uint64_t>(-1); }));
}

TEST(SafeIntegerTest, RefusesToWrap) {
    using U32 = SafeInteger<uint32_t>;
    EXPECT_EQ(0xFFFFFFFEu, U32(0x7FFFFFFF).Doubled().Value());
    EXPECT_EQ(125u, LineOfRefusal([] { U32(0xFFFFFFFF) + 1u; }));
    EXPECT_EQ(163u, LineOfRefusal([] { U32(0x40000000) * 4u; }));
    EXPECT_EQ(194u, LineOfRefusal([] { U32(0x80000000).Doubled(); }));
}

TEST(VectorTest, GrowsCopiesAndErases) {
    Vector<NarrowString> names;
    for (const char* name : {"a", "b", "c", "d"}) names.Append(name);
    EXPECT_EQ(7u, names.Capacity());
    names.Append(names[1]);
    const Vector<NarrowString> copy = names;
    names.Erase(names.begin() + 1, names.begin() + 3);
    ASSERT_EQ(3u, names.Count());
    EXPECT_STREQ("d", names[1].CStr());
    EXPECT_STREQ("b", names[2].CStr());
    EXPECT_STREQ("b", copy[4].CStr());
    EXPECT_EQ(793u, LineOfRefusal([&] { names[3]; }));
}

}  // namespace zd::pemso
