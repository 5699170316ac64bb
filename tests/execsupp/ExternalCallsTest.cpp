#include "execsupp/ExternalCalls.h"
#include "extcode/LibraryNames.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "Texts.h"

namespace {

TEST(ExternalCallsTest, NamesOfLibraries) {
    const struct {
        const char *name, *expanded;
    } cases[] = {{"lib*.*", "lib64.so"},
                 {"lib**", "lib_64"},
                 {"lib.so", "lib.so"},
                 {"a**b*.*", "a_64b64.so"},
                 {"a.*b", "a.64b"}};
    for (const auto& c : cases) {
        std::string name = c.name;
        const bool changes = name != c.expanded;
        EXPECT_EQ(changes, ExpandLibraryName(&name));
        EXPECT_EQ(c.expanded, name);
    }
    EXPECT_EQ("a.*:f:E", MakeExtFuncName("a.*", "f", true, false));
    std::string library, function;
    bool isD = true;
    EXPECT_TRUE(ParseExtFuncName("a.*:n::f:E", &library, &function, &isD));
    EXPECT_EQ("a.so", library);
    EXPECT_EQ("n::f", function);
    EXPECT_FALSE(isD);
    EXPECT_FALSE(ParseExtFuncName("a.so:f:D", &library, &function, &isD));
    EXPECT_TRUE(isD);
}

TEST(ExternalCallsTest, BuffersHaveGuards) {
    LongText text("abc");
    AutoDSHandle<UHandle> buffer;
    const auto size = [&](int32_t kind, int32_t flags) {
        return ExtFuncParamSizeWrapper(reinterpret_cast<UHandle>(text.Get()), buffer.Var(), 10, 4, 4, 1, kind, flags);
    };
    EXPECT_EQ(0, size(kExtCStr, kExtGuard));
    EXPECT_EQ(4 + 11 + 8, DSGetHandleSize(buffer.Get()));
    EXPECT_STREQ("abc", reinterpret_cast<char*>(*buffer.Get()) + 4);
    EXPECT_EQ(0, ExtFuncParamCheckGuardWrapper(buffer.Get(), 0, 4, 1));
    (*buffer.Get())[4 + 11 + 7] = 0;
    EXPECT_EQ(kErrGuardDamaged, ExtFuncParamCheckGuardWrapper(buffer.Get(), 0, 4, 1));
    EXPECT_EQ(0, size(kExtPStr, 0));
    EXPECT_EQ("abc", StrOf(*buffer.Get() + 4));

    // Pointer-sized elements are half as wide for the call, and come back whole.
    AutoDSHandle<UHandle> numbers(DSNewHClr(8 + 3 * 8));
    *reinterpret_cast<int32_t*>(*numbers.Get()) = 3;
    auto* const wide = reinterpret_cast<int64_t*>(*numbers.Get() + 8);
    for (int i = 0; i < 3; i++) wide[i] = -i;
    EXPECT_EQ(0, ExtFuncParamSizeWrapper(numbers.Get(), buffer.Var(), 0, 8, 8, 8, kExtFlatArray, kExtCompact));
    EXPECT_EQ(-2, reinterpret_cast<int32_t*>(*buffer.Get() + 8)[2]);
    EXPECT_EQ(0, ExtFuncParamSizeWrapper(nullptr, buffer.Var(), 0, 8, 8, 8, kExtFlatArray, kExtWiden | kExtSigned));
    EXPECT_EQ(-2, reinterpret_cast<int64_t*>(*buffer.Get() + 8)[2]);
}

TEST(ExternalCallsTest, ExceptionsBecomeErrors) {
    DSHeader header{};
    constexpr int32_t kElement = offsetof(DSHeader, topQE);
    const ExtThunk answers = [](void*, int32_t, int32_t, void*, int32_t, uint64_t extra) {
        return static_cast<MgErr>(extra);
    };
    const ExtThunk throws = [](void*, int32_t, int32_t, void*, int32_t, uint64_t) -> MgErr {
        throw std::runtime_error("x");
    };
    auto* const dataSpace = reinterpret_cast<uint8_t*>(&header);
    EXPECT_EQ(7, ExtFuncWrapper(answers, 0, 0, dataSpace, kElement, 7));
    EXPECT_EQ(kErrExternalException, ExtFuncWrapper(throws, 0, 0, dataSpace, kElement, 0));
    EXPECT_THROW(ExtFuncWrapper(throws, 0, 1, dataSpace, kElement, 0), std::runtime_error);
    EXPECT_EQ(kErrExternalException, ExtFuncCBWrapper([](void**) -> MgErr { throw 1; }, 0, nullptr));
}

}  // namespace
