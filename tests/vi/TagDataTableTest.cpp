/*
 * Tests a table of named variants: setting, replacing and deleting entries, and writing them out
 * and reading them back. The table is saved to a handle once, then read from every shorter prefix,
 * from the whole and from a copy with one damaged value.
 */
#include "vi/TagDataTable.h"

#include <gtest/gtest.h>

#include "Texts.h"
#include "mgcore/DataBuffers.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Values.h"

namespace {

QxVariant Number(int32_t value) {
    QxVariant variant;
    EXPECT_EQ(0, variant.SetContents(&value, GetInt32TDR()));
    return variant;
}
int32_t Of(const QxVariant& variant) {
    int32_t value = -1;
    EXPECT_EQ(0, variant.GetContents(&value, GetInt32TDR()));
    return value;
}

TEST(TagDataTableTest, KeepsNamedValues) {
    // Declared first and so destroyed last, after the table and the variants that use the shared
    // types.
    const StartTypes types;
    TagDataTable tags;
    const uint32_t mark = 5;
    QxVariant previous = Number(9);
    EXPECT_EQ(0, tags.Set("a", Number(1), &mark, &previous));
    // There was no earlier "a", so the 9 put there beforehand has to be cleared.
    EXPECT_TRUE(previous.IsEmpty());
    EXPECT_EQ(0, tags.Set("b", Number(2)));
    EXPECT_EQ(0, tags.Set("a", Number(3), nullptr, &previous));
    EXPECT_EQ(1, Of(previous));
    // Replacing the value without passing an attribute keeps the old one.
    EXPECT_EQ(5u, tags.Find("a")->attribute);

    HandleOutputBuf out(256);
    {
        QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
        EXPECT_EQ(0, tags.Write(writer));
    }
    const AutoDSHandle<> saved(out.ReleaseHandle(false));
    const auto size = static_cast<size_t>(DSGetHandleSize(saved.Get()));
    TagDataTable read;
    // Each prefix must fail and only the full size succeed. That is the last round, so the table
    // holds the complete data afterwards.
    for (size_t cut = 0; cut <= size; cut++) {
        read.Clear();
        PersistTDData persist(nullptr, 0, kRunningVersion);
        MemInputBuf in(*saved.Get(), cut);
        QXDataReader reader(&persist, &in, GetSwappingEndianizer());
        EXPECT_EQ(cut < size, read.Read(reader) != 0) << cut;
    }
    ASSERT_EQ(2u, read.All().size());
    EXPECT_EQ("a", read.All()[0].name);
    EXPECT_EQ(3, Of(*read.All()[0].value));
    EXPECT_EQ(2, Of(*read.Find("b")->value));

    // The size of the first value stands behind its name. One that can't be read doesn't take the others away.
    uint8_t* const value = *saved.Get() + 4 + 4 + 1 + 4;
    // The damage starts 4 bytes into the value, which begins at offset 13. The size in front of it
    // stays intact, so the reader can still find where "b" starts.
    value[4] = value[5] = 0x7F;
    read.Clear();
    PersistTDData persist(nullptr, 0, kRunningVersion);
    MemInputBuf in(*saved.Get(), size);
    QXDataReader reader(&persist, &in, GetSwappingEndianizer());
    EXPECT_EQ(0, read.Read(reader));
    ASSERT_EQ(2u, read.All().size());
    // The entry itself stays, with an empty value.
    EXPECT_TRUE(read.All()[0].value->IsEmpty());
    EXPECT_EQ(2, Of(*read.Find("b")->value));

    EXPECT_TRUE(tags.Delete("a"));
    EXPECT_FALSE(tags.Delete("a"));
    EXPECT_FALSE(tags.SetAttribute("a", 1));
}

}  // namespace
