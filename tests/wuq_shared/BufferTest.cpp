#include "wuq_shared/Buffer.h"

#include <string>
#include <thread>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

static std::string Text(const AutoBuffer& buffer) {
    return std::string(reinterpret_cast<const char*>(buffer.Data()), buffer.Size());
}

TEST(AutoBufferTest, SharesItsBytesUntilOneWrites) {
    AutoBuffer first("abc", 3u);
    AutoBuffer second = first;
    EXPECT_EQ(first.Data(), second.Data());
    second.Append("de", 2);
    AutoBuffer third = first;
    third.Grow(1);
    third.Data()[3] = 'x';
    EXPECT_EQ("abc", Text(first));
    EXPECT_EQ("abcde", Text(second));
    EXPECT_EQ("abcx", Text(third));

    third = first;
    third.Clear();
    EXPECT_EQ(nullptr, third.Data());
    EXPECT_EQ("abc", Text(first));
    second.Clear();
    EXPECT_EQ(0u, second.Size());
    EXPECT_NE(nullptr, second.Data());
    const AutoBuffer& same = first;
    first = same;
    EXPECT_EQ("abc", Text(first));
}

TEST(AutoBufferTest, GrowsToAnySize) {
    AutoBuffer buffer;
    std::string expected;
    for (int i = 0; i < 5000; i++) {
        const char c = static_cast<char>('a' + i % 26);
        buffer.Append(&c, 1);
        expected += c;
    }
    EXPECT_EQ(expected, Text(buffer));
    EXPECT_THROW(buffer.Grow(0xFFFFFFFF), exception::OutOfRange);
    const char bytes[2] = {};
    EXPECT_THROW(ConstBuffer(bytes + 1, bytes), exception::OutOfRange);
}

TEST(AutoBufferThreadTest, IsSharedBetweenThreads) {
    const AutoBuffer shared("abc", 3u);
    const auto use = [](AutoBuffer own) {
        for (int i = 0; i < 1000; i++) {
            AutoBuffer copy = own;
            if (i % 2) copy.Append("d", 1);
            EXPECT_EQ(3u + i % 2, copy.Size());
        }
    };
    std::thread other(use, shared);
    use(shared);
    other.join();
    EXPECT_EQ("abc", Text(shared));
}

}  // namespace zd::pemso
