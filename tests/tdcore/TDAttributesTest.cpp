/*
 * Checks the attributes attached to types (names, typedefs, enums and units) and qualified names:
 * their saved bytes, comparison, ordering and edits. Flat writes an attribute to bytes and Read
 * parses bytes into one, under an older version number if asked. The literals are big-endian, and
 * each text is a length byte followed by its characters.
 */
#include "tdcore/TDAttributes.h"

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TD80ReadWrite.h"

using namespace std::string_literals;

namespace {

// Every use also checks that FlatAttrSize foretells what WriteAttr puts out. The string is a copy,
// so the handle can go when the function returns.
std::string Flat(const TDAttributeImp& attr) {
    HandleOutputBuf out(64);
    PersistTDData persist(kRunningVersion);
    TDDataWriter writer(&persist, &out, GetSwappingEndianizer());
    EXPECT_EQ(0, attr.WriteAttr(writer));
    size_t size = 0;
    attr.FlatAttrSize(&size, kRunningVersion);
    AutoDSHandle<> bytes(out.ReleaseHandle(true));
    EXPECT_EQ(size, out.Count() + (attr.IsTypedef() ? 4 : 0));  // the record's two words around a typedef
    return std::string(reinterpret_cast<char*>(*bytes), DSGetHandleSize(bytes.Get()));
}

MgErr Read(TDAttributeImp& attr, const std::string& bytes, uint32_t version = kRunningVersion) {
    MemInputBuf in(bytes.data(), bytes.size());
    TDDataReader reader(&in, version, 0, GetSwappingEndianizer());
    return attr.ReadAttr(reader);
}

TEST(TDAttributesTest, NamesHaveEvenLengthAndAtMost255Bytes) {
    // The length byte counts towards the even total: four characters need a padding byte, five do
    // not, and 300 are cut to 255.
    EXPECT_EQ("\4abcd\0"s, Flat(TDNameImp("abcd", 4)));
    EXPECT_EQ("\5abcde"s, Flat(TDNameImp("abcde", 5)));
    EXPECT_EQ("\xFF" + std::string(255, 'x'), Flat(TDNameImp(std::string(300, 'x').data(), 300)));
    TDNameImp name("x", 1);
    EXPECT_EQ(0, Read(name, "\0\0"s));
    EXPECT_EQ(nullptr, name.Text());
    EXPECT_EQ(0, name.OrderNames(TDNameImp()));
}

TEST(TDAttributesTest, OldTypedefsHoldOnePaddedName) {
    TDTypedefImp attr;
    ASSERT_EQ(0, Read(attr, "\0\0\0\7\2ab\0"s, 0x08006015));
    EXPECT_EQ(7u, attr.TimeStamp());
    EXPECT_EQ("ab", attr.Name().Last());
    // From this version on, a count of names follows the time stamp instead of a single padded
    // name. The count is not to be believed beyond the bytes that follow it, as the last read
    // shows.
    ASSERT_EQ(0, Read(attr, "\0\0\0\7\0\0\0\2\1a\1b"s, 0x08006016));
    EXPECT_EQ(2, attr.Name().Size());
    EXPECT_NE(0, Read(attr, "\0\0\0\7\x7F\0\0\2\1a\1b"s));
}

TEST(TDAttributesTest, EnumsKeepTheirItems) {
    const TDEnumImpPtr attr(new TDEnumImp);
    TDWEnum(attr) << "a" << "bc";
    EXPECT_EQ("\0\2\1a\2bc\0"s, Flat(*attr));
    TDEnumImp read;
    ASSERT_EQ(0, Read(read, "\0\2\1a\2bc\0"s));
    EXPECT_TRUE(read.IsEqual(*attr));
    EXPECT_TRUE(InternEnum(attr).IsSame(InternEnum(CopyEnumAttr(attr))));
    EXPECT_EQ(1, attr->IndexOf(reinterpret_cast<ConstPStr>("\2bc")));
    EXPECT_EQ(-1, attr->IndexOf(reinterpret_cast<ConstPStr>("\1x")));
    read.AppendCString("more");
    // Items added at the end are no difference, but a changed item is.
    EXPECT_FALSE(attr->ItemsDiffer(&read));
    read.SetItem("x", 0);
    EXPECT_TRUE(attr->ItemsDiffer(&read));
    EXPECT_LT(attr->OrderEnums(read), 0);
    EXPECT_NE(0, Read(read, "\xFF\xFF\1a"s));
    DebugCapture capture;
    // Appending to a null attribute does nothing but log, one message for each item.
    TDWEnum(TDEnumImpPtr()) << "a" << "b";
    EXPECT_EQ(2u, capture.Messages().size());
}

TEST(TDAttributesTest, UnitsAreProductsOfPowers) {
    const TDUnitsImpPtr attr(new TDUnitsImp);
    TDWUnits(attr) << TDUnit{3, 1} << TDUnit{2, -2};
    // Units are saved in order of their number, whatever order they were added in.
    EXPECT_EQ("\0\2\0\2\xFF\xFE\0\3\0\1"s, Flat(*attr));
    TDUnitsImp other;
    EXPECT_EQ(1, other.SetUnit(10, 1));
    EXPECT_EQ(0, other.SetUnit(-12, 1));
    EXPECT_TRUE(other.HasPolymorphicUnit());
    // Units -12 and -2 count as one here: the exponents 1 and -1 cancel, and a unit with exponent
    // 0 is dropped.
    other.AddUnit(-2, -1);
    EXPECT_EQ(0u, other.NumUnits());
    EXPECT_EQ(1, Read(other, "\0\2\0\3\0\1\0\x0C\0\1"s));
    // The read fails at unit 12, but the unit before it has already been stored.
    EXPECT_EQ(1, other.GetExponent(3));

    TDUnitsImp metre, kilogram;  // one of them comes first, whichever side asks
    metre.SetUnit(3, 1);
    kilogram.SetUnit(4, 1);
    EXPECT_EQ(metre.OrderUnits(kilogram), -kilogram.OrderUnits(metre));
    EXPECT_NE(0, metre.OrderUnits(kilogram));
}

TEST(QualifiedNameTest, TextAndNames) {
    // A double colon separates like a single one, so "a:::b" is a, an empty name and b. A colon at
    // the end adds no name.
    const struct { const char* text; int32_t names; const char* back; } cases[] = {
        {"", 0, ""}, {":", 1, ""}, {"a::b", 2, "a:b"}, {":a", 2, ":a"}, {"a:::b", 3, "a::b"}, {"a:", 1, "a"},
    };
    for (const auto& c : cases) {
        QualifiedName name;
        std::string back;
        ASSERT_EQ(0, name.SetFromString(c.text));
        EXPECT_EQ(c.names, name.Size()) << c.text;
        ASSERT_EQ(0, name.ToString(&back));
        EXPECT_EQ(c.back, back) << c.text;
    }
}

TEST(QualifiedNameTest, OrderEditsAndBytes) {
    const auto make = [](const std::string& text) {
        QualifiedName name;
        name.SetFromString(text);
        return name;
    };
    QualifiedName name = make("a:b");
    EXPECT_LT(name.Compare(make("a:b:c")), 0);
    // Names are compared in turn before their number counts, so c after b outweighs the shorter
    // length.
    EXPECT_GT(make("a:c").Compare(make("a:b:c")), 0);
    EXPECT_TRUE(make("A:b").IsSameInAnyCase(make("a:B")));
    // The texts differ only behind a zero byte, where a C string comparison would stop.
    EXPECT_FALSE(make(std::string("a\0b", 3)).IsSameInAnyCase(make(std::string("A\0c", 3))));
    // A 4-byte count, then 3 + 2 + 3 bytes of names with their length bytes.
    EXPECT_EQ(12u, make("ab:c:de").FlatSize(kRunningVersion));
    name = make("x");
    // The 1 leaves out the last name of the prefix, so m is not taken over.
    name.PrependNames(make("L:C:m"), 1);
    EXPECT_TRUE(name == make("L:C:x"));
    // An index past the end removes the last name.
    name.Remove(7);
    EXPECT_TRUE(name == make("L:C"));
    EXPECT_TRUE(name.StartsWithSameNames(make("L:D"), 1));
    EXPECT_FALSE(name.StartsWithSameNames(make("L:D"), 2));
    EXPECT_FALSE(name.StartsWithSameNames(make("L:D"), 3));
}

}  // namespace
