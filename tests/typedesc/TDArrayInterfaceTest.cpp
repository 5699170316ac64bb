/*
 * Checks a type whose values are references to IQXArray objects, following its data from creation
 * through saving, loading, copying and comparing to release. The fixture makes a one-dimensional
 * type of strings, and each Value holds the pointer that the type's methods work on. SetTexts
 * fills the array behind a Value and Texts reads it back as one string, so contents are compared
 * as text, while raw pointers show whether the same object was kept.
 */
#include "typedesc/TDArrayInterface.h"

#include "InterfaceToData/ArrayInterface.h"
#include "InterfaceToData/Interfaces.h"
#include "Texts.h"
#include "tdcore/FlexData.h"
#include "tdcore/TDUtilityCompare.h"
#include "tdcore/Values.h"

using namespace std::string_literals;

namespace {

using Sizes = std::vector<uint64_t>;

class TDArrayInterfaceTest : public ::testing::Test {
protected:
    StartTypes m_types;
    TDImpPtr m_type = MakeArrayInterfaceTD(1, GetStringTDR());

    static void SetTexts(const Value& value, const std::vector<std::string>& texts) {
        auto* array = value.As<IQXArray*>();
        // The list has one size because the type has one dimension. The temporary vector lives
        // until the whole statement ends, so the pointer from data() is still valid inside Resize.
        EXPECT_EQ(0, array->Resize(Sizes{texts.size()}.data()));
        for (uint64_t i = 0; i < texts.size(); i++) EXPECT_EQ(0, array->SetElement(&i, NewString(texts[i]).Get()));
    }
    static std::string Texts(IQXArray* array) {
        std::string texts;
        // The pointer is tested before SizesOf runs, so a null array reads as an empty string.
        for (uint64_t i = 0; array && i < SizesOf(array)[0]; i++) {
            InterfaceRef<IQXData> element;
            EXPECT_EQ(0, array->GetElement(&i, false, element.Var()));
            texts += StrOf(static_cast<IQXString*>(element.Get())) + ";";
        }
        return texts;
    }
    static std::string Texts(const Value& value) { return Texts(value.As<IQXArray*>()); }
};

TEST_F(TDArrayInterfaceTest, IsAnArrayAndNone) {
    EXPECT_EQ(160, m_type.TypeCode());
    EXPECT_EQ(8u, m_type.DataSize());
    EXPECT_TRUE(m_type.IsArrayInterface() && m_type.IsArrayOrSubArray() && !m_type.IsArray());
    EXPECT_TRUE(GetArrayInterfaceTDR().IsSame(MakeArrayInterfaceTD(1, GetVoidTDR(), "Array Interface")));
    EXPECT_FALSE(MakeArrayInterfaceTDUninterned(2, GetInt8TDR(), "x").IsInterned());
    EXPECT_TRUE(LoadType(SavedType(m_type)).IsSame(m_type));
}

TEST_F(TDArrayInterfaceTest, ValuesAreReferences) {
    Value value(m_type);
    auto* array = value.As<IQXArray*>();
    EXPECT_TRUE(array->IsEmpty());
    SetTexts(value, {"a", "b"});
    // This extra reference keeps the object alive when DeflateDataEx gives up the one in value.
    // Release can then return 0 at the end, which shows that nobody else still held it.
    array->AddRef();
    EXPECT_EQ(0, m_type.InflateDefData(value.Data(), true, false));
    EXPECT_EQ(array, value.As<IQXArray*>());
    EXPECT_TRUE(array->IsEmpty());
    EXPECT_EQ(8, m_type.DeflateDataEx(value.Data(), true));
    EXPECT_EQ(nullptr, value.As<IQXArray*>());
    EXPECT_EQ(0u, array->Release());
}

TEST_F(TDArrayInterfaceTest, SavesTheArrayBehindIt) {
    Value value(m_type), back(m_type);
    // The count 2 takes four bytes, high byte first, then each text has a four-byte length and its
    // characters: 4 + 5 + 6 = 15 bytes. The s suffix keeps the zeros inside the literal.
    const std::string bytes = "\0\0\0\2\0\0\0\1a\0\0\0\2bc"s;
    SetTexts(value, {"a", "bc"});
    EXPECT_EQ(bytes, Saved(m_type, value.Data()));
    EXPECT_EQ(bytes.size(), FlatSize(m_type, value.Data()));
    auto* array = back.As<IQXArray*>();
    EXPECT_EQ(0, Load(m_type, bytes, back.Data()));
    EXPECT_EQ(array, back.As<IQXArray*>());
    EXPECT_EQ("a;bc;", Texts(back));
    m_type.DeflateDataEx(back.Data(), true);
    // Without its last byte, the second text promises two characters but has one. The reference
    // was null before this load and must stay null after it fails.
    EXPECT_NE(0, Load(m_type, bytes.substr(0, 14), back.Data()));  // cut off
    EXPECT_EQ(nullptr, back.As<IQXArray*>());
    EXPECT_EQ(0, Load(m_type, bytes, back.Data()));
    EXPECT_EQ("a;bc;", Texts(back));
}

TEST_F(TDArrayInterfaceTest, CopiesStandAlone) {
    Value value(m_type), copy(m_type), array(MakeArrayTD(1, GetStringTDR()));
    SetTexts(value, {"a", "b"});
    EXPECT_EQ(0, m_type.CopyData(value.Data(), copy.Data()));
    SetTexts(copy, {"x"});
    EXPECT_EQ("a;b;", Texts(value));
    auto* kept = copy.As<IQXArray*>();
    // Converting to the same type refills the array that copy already has, so its address stays.
    // Further down, copy is deflated to null first, and the same call has to make an array.
    EXPECT_EQ(0, m_type.CopyDataConvert(m_type, value.Data(), copy.Data()));
    EXPECT_EQ(kept, copy.As<IQXArray*>());
    SetTexts(value, {"y"});
    EXPECT_EQ("a;b;", Texts(copy));
    EXPECT_EQ(0, m_type.CopyDataConvert(array.Type(), copy.Data(), array.Data()));
    EXPECT_EQ("\0\0\0\2\0\0\0\1a\0\0\0\1b"s, Saved(array.Type(), array.Data()));
    m_type.DeflateDataEx(copy.Data(), true);
    EXPECT_EQ(0, m_type.CopyDataConvert(m_type, value.Data(), copy.Data()));
    EXPECT_EQ("y;", Texts(copy));
    EXPECT_EQ(0, m_type.ResetToDefaultData(copy.Data()));
    EXPECT_EQ("", Texts(copy));
}

TEST_F(TDArrayInterfaceTest, ComparesTheArraysBehind) {
    Value value(m_type), other(m_type);
    SetTexts(value, {"a", "b"});
    SetTexts(other, {"a", "b"});
    EXPECT_EQ(0, CompareDataTDR(m_type, value.Data(), other.Data(), 0, 1));
    SetTexts(other, {"a", "c"});
    // EXPECT_GT(0, x) asks for a negative x: the first texts are equal, and "b" sorts before "c".
    EXPECT_GT(0, CompareDataTDR(m_type, value.Data(), other.Data(), 1, 0));
    EXPECT_LT(0, CompareDataTDR(m_type, other.Data(), value.Data(), 1, 0));
}

TEST_F(TDArrayInterfaceTest, HasNoFlexForm) {
    Value value(m_type);
    SetTexts(value, {"a"});
    for (const bool withType : {false, true}) {
        CZDLBlob blob;
        EXPECT_EQ(42, FlattenToVIFlexData(&blob, m_type, value.Data(), withType, true, false));
    }
}

}  // namespace
