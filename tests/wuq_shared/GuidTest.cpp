#include "wuq_shared/Guid.h"

#include <cstring>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/GuidGenerator.h"

namespace zd::pemso {

TEST(GuidTest, ReadsAndWritesItsText) {
    WideString text;
    Guid().ToString(&text);
    EXPECT_STREQ(L"{5DCB1616-8ADE-4496-8D70-895D84034A17}", text.CStr());
    EXPECT_TRUE(Guid(WideString(L"{5dcb1616-8ade-4496-8d70-895d84034a17}")).IsDefault());
    QXGuidType value;
    for (const wchar_t* bad : {L"", L"5dcb1616-8ade-4496-8d70-895d84034a17", L"{5dcb1616-8ade-4496-8d70-895d84034a1G}",
                               L"{5dcb1616:8ade-4496-8d70-895d84034a17}", L"{5dcb1616-8ade-4496-8d70-895d84034a17} "}) {
        EXPECT_THROW(Guid{WideString(bad)}, exception::BadGuidString) << bad;
        value.data1 = 1;
        EXPECT_EQ(1, GuidFromWideCStr(bad, &value));
        EXPECT_TRUE(Guid(value) == NullGuid);
    }
    EXPECT_EQ(0, GuidFromWideCStr(text.CStr(), &value));
    EXPECT_TRUE(Guid(value).IsDefault());
    EXPECT_TRUE(Guid(QXGuidType{0x100, 0, 0, {}}) < Guid(QXGuidType{1, 0, 0, {}}));
}

TEST(GuidThreadTest, MakesNoTwoAlike) {
    std::vector<Guid> made[2];
    const auto make = [](std::vector<Guid>* out) {
        for (int i = 0; i < 300; i++) out->emplace_back().CreateNew();
    };
    std::thread other(make, &made[0]);
    make(&made[1]);
    other.join();
    std::set<Guid> all(made[0].begin(), made[0].end());
    all.insert(made[1].begin(), made[1].end());
    EXPECT_EQ(600u, all.size());
    for (const Guid& guid : all) {
        EXPECT_EQ(1, guid.Value().data3 >> 12);
        EXPECT_EQ(2, guid.Value().data4[0] >> 6);
    }
}

TEST(GuidTest, TakesItsNodeFromAnAdapter) {
    uint8_t node[6], other[6];
    osdep::MakeGuidNode(L"00:1a:2B:3c:4d:ff", node);
    EXPECT_EQ(0, std::memcmp("\x00\x1A\x2B\x3C\x4D\xFF", node, 6));
    for (const wchar_t* bad : {L"", L"00:1a:2B:3c:4d", L"00:1a:2B:3c:4d:fg", L"00:1a:2B:3c:4d:ff:"}) {
        osdep::MakeGuidNode(bad, node);
        osdep::MakeGuidNode(bad, other);
        EXPECT_EQ(1, node[0] & 1) << bad;
        EXPECT_NE(0, std::memcmp(node, other, 6)) << bad;
    }
}

}  // namespace zd::pemso
