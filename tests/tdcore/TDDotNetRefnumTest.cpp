/*
 * Covers .NET names and the refnum types built on them. The first tests parse assembly and type
 * names from text and check the parts, the defaults and the refused forms. The fixture then makes
 * refnums from such names within a context, writes their ids for several versions and reads them
 * back, and compares the canonical types. Context is part of a type's identity and also decides
 * whether a refnum's value may be copied.
 */
#include "tdcore/TDDotNetRefnum.h"

#include <string>

#include "Values.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"

namespace {

std::string Parsed(const std::string& text) {  // the name and its parts, or the error
    DNAssemblyName name;
    // A nonzero error is returned as its decimal text, so one string comparison serves both good
    // and bad input.
    if (const MgErr err = DNAssemblyName::Parse(text, &name)) return std::to_string(err);
    std::string all = name.Name();
    for (int32_t i = 0; i < 4; i++) all += "|" + std::to_string(name.VersionNumber(i));
    return all + "|" + name.Culture() + "|" + name.PublicKeyToken();
}

TEST(DNNamesTest, AssembliesHaveANameAndParts) {
    // Blanks around the parts and the letter case of the keys do not matter, and an unknown key is
    // passed over.
    EXPECT_EQ("Lib|1|2|3|4|en|ab12", Parsed(" Lib ,version = 1.2.3.4, CULTURE=en ,PublicKeyToken=ab12, Other=1"));
    // Version numbers that were not given read as -1, whereas culture and token fall back to
    // neutral and null.
    EXPECT_EQ("Lib|1|2|-1|-1|neutral|null", Parsed("Lib, Version=1.2"));
    EXPECT_EQ("Lib|-1|-1|-1|-1|neutral|null", Parsed("Lib"));
    // Refused are an empty or blank text, a comma with nothing after it, a part without an equals
    // sign, and a text that starts with a part instead of a name.
    for (const char* bad : {"", "Lib,", "Lib, Version=1, other", "Version=1", " "}) EXPECT_EQ("1", Parsed(bad)) << bad;

    DNAssemblyName plain, made;
    EXPECT_EQ(0, DNAssemblyName::Parse("lib", &plain));
    EXPECT_EQ(0, DNAssemblyName::Create("Lib", "", "", "", &made));
    EXPECT_EQ("Lib, Version=0.0.0.0, Culture=neutral, PublicKeyToken=null", made.FullName());
    EXPECT_TRUE(plain.Matches(made, true));
    EXPECT_EQ(plain.Hash(), made.Hash());
    EXPECT_EQ(0, plain.Compare(made));
}

TEST(DNNamesTest, TypesHaveANamespaceAndAnAssembly) {
    // The namespace ends at the last dot outside the brackets. In the third case the dot in X.Y
    // and the comma before Other belong to the type argument, so neither splits the name.
    const struct {
        const char *text, *space, *name;
    } cases[] = {
        {"A.B.C, Lib", "A.B", "C"},
        {"C, Lib", "", "C"},
        {"A.List`1[[X.Y, Other]], Lib", "A", "List`1[[X.Y, Other]]"},
    };
    for (const auto& c : cases) {
        DNTypeName name;
        EXPECT_EQ(0, DNTypeName::Parse(c.text, &name));
        EXPECT_EQ(c.space, name.Namespace());
        EXPECT_EQ(c.name, name.ClassName());
        EXPECT_EQ("Lib", name.Assembly().Name());
    }
    DNTypeName name;
    // A type needs both a class name and an assembly; if either is empty or blank, the error is 1.
    for (const char* bad : {"", "A.B", "A., Lib", ", Lib", "A,", "A, "})
        EXPECT_EQ(1, DNTypeName::Parse(bad, &name)) << bad;
}

class TDDotNetRefnumTest : public testing::Test {
protected:
    static constexpr uint64_t kContext = 7;
    static TDImpPtr Refnum(const std::string& type, const std::string& assembly, uint64_t context = kContext) {
        const TDOMIdImpPtr id = GetOMIdFactory(kRefnumDotNet)->NewOMId(kRefnumDotNet, context);
        // An empty type name leaves the id as the factory made it, which gives a refnum of no
        // particular class.
        const MgErr err = type.empty() ? MgErr{0} : TDOMIdWrite<TDDotNetOMIdImp>(id)->SetType(type, assembly);
        EXPECT_EQ(0, err);
        return GetRefnumFactory(kRefnumDotNet)->NewTD(id, context);
    }
    // Saved for a version and read back.
    static TDImpPtr Saved(const TDImpPtr& type, uint32_t version) {
        HandleOutputBuf out(64);
        PersistTDData written(version), read(version);
        TDDataWriter writer(&written, &out, GetSwappingEndianizer());
        const TDOMIdImpPtr& id = GetOMIdPtr(type);
        size_t size = 0;
        // The size is worked out first and must equal the number of bytes written afterwards,
        // since it also bounds the input buffer below.
        EXPECT_EQ(0, id->FlatOMIdSize(&size, writer));
        EXPECT_EQ(0, id->FlattenOMId(writer));
        EXPECT_EQ(size, out.Count());
        // The buffer gives up its handle here and AutoDSHandle disposes of it, after the reader is
        // done with the bytes.
        const AutoDSHandle<> bytes(out.ReleaseHandle(true));
        MemInputBuf in(*bytes.Get(), size);
        TDDataReader reader(&read, &in, GetSwappingEndianizer());
        const TDOMIdImpPtr back = ConstructEltOMId(reader);
        EXPECT_TRUE(back);
        // The id is given its context again after reading. Without the same context the type could
        // not be the same as the one saved.
        back->SetContext(kContext);
        return GetRefnumFactory(kRefnumDotNet)->NewTD(back, kContext);
    }
    const StartTypes m_types;
};

TEST_F(TDDotNetRefnumTest, VersionsAndLetterCaseMakeNoOtherType) {
    const TDImpPtr type = Refnum("A.B", "Lib, Version=1.0.0.0").Canonical();
    ASSERT_TRUE(type);
    EXPECT_TRUE(type.IsDotNetRefnum());
    EXPECT_TRUE(type.IsSame(Refnum("a.b", "LIB, Version=2.0.0.0").Canonical()));
    // The same name in context 8 is another type.
    EXPECT_FALSE(type.IsSame(Refnum("A.B", "Lib", 8).Canonical()));
    EXPECT_FALSE(type.IsSame(Refnum("A.C", "Lib").Canonical()));
    EXPECT_FALSE(type.IsSame(Refnum("", "").Canonical()));
    for (const uint32_t version : {0x08104008u, 0x08104009u, kRunningVersion}) {
        EXPECT_TRUE(type.IsSame(Saved(type, version).Canonical())) << version;
        EXPECT_TRUE(Refnum("", "").Canonical().IsSame(Saved(Refnum("", ""), version).Canonical()));
    }
    // Classes of one assembly that differ in name are left for the value to decide; asked to tell
    // losses, the comparison reports a conversion.
    EXPECT_EQ(kTDValueDecides, type.CmpTD(Refnum("A.C", "Lib")));
    EXPECT_EQ(kTDConverts, type.CmpTD(Refnum("A.C", "Lib"), kCmpTellLosses));
}

TEST_F(TDDotNetRefnumTest, RefnumsStayInTheirContext) {
    const TDImpPtr type = Refnum("A.B", "Lib");
    // The target starts at 1 and holds 5 before the second copy, so both results must really be
    // written.
    uint32_t from = 5, to = 1;
    EXPECT_EQ(0, type->CopyData(&from, &to, 0, kContext));
    EXPECT_EQ(5u, to);
    // Copying into another context is no error, but the refnum arrives as 0.
    EXPECT_EQ(0, type->CopyData(&from, &to, 0, kContext + 1));
    EXPECT_EQ(0u, to);
}

TEST_F(TDDotNetRefnumTest, IsFoundInOtherTypes) {
    // A variant can only give "maybe", because its type does not tell what it will hold. The
    // search goes through array elements.
    EXPECT_EQ(kNoDotNetData, MayContainDotNetData(GetInt32ArrayTDR()));
    EXPECT_EQ(kMaybeDotNetData, MayContainDotNetData(MakeArrayTD(1, GetVariantTDR())));
    EXPECT_EQ(kHasDotNetData, MayContainDotNetData(MakeArrayTD(1, Refnum("A.B", "Lib"))));
}

}  // namespace
