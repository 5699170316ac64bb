/*
 * Exercises the calls by which programs fill variants, read them, give them attributes, and save
 * or restore them. A Holder owns one variant and empties it at the end, while the fixture supplies
 * a type map with an i32 and a string entry, because many of the calls name a type by map and
 * index. Values are mostly put in by one call and taken out by its counterpart, then compared
 * directly or as saved bytes. Failures are checked for what they leave behind as well as for their
 * code: a default, a null pointer, a cleared flag or an empty variant.
 */
#include "DebugCapture.h"
#include "data/Arrays.h"
#include "qxrt/Strings.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/Values.h"
#include "typedesc/OldTD.h"
#include "typedesc/TypeText.h"

using namespace std::string_literals;

namespace {

class Holder {
public:
    Holder() = default;
    // Only the address of value is passed on, so T must have the memory layout of type: int16_t{5}
    // for an i16, not a plain 5.
    template <class T>
    Holder(const TDImpPtr& type, T value) {
        EXPECT_EQ(0, QxVariantSetContents(&m_variant, &value, &type));
    }
    // Two holders of one pointer would both empty it.
    Holder(const Holder&) = delete;
    Holder& operator=(const Holder&) = delete;
    ~Holder() { QxVariantSetToEmpty(&m_variant); }
    QxVariant** Var() { return &m_variant; }
    operator const QxVariant*() const { return m_variant; }
    const TDImpPtr& Type() const { return *QxVariantGetType(m_variant); }
    std::string SavedValue() const { return Saved(Type(), QxVariantGetDataPtr(m_variant)); }

private:
    QxVariant* m_variant = nullptr;
};

class VariantsOfPrograms : public testing::Test {
protected:
    VariantsOfPrograms() : number(AddType(map, GetInt32TDR())), text(AddType(map, GetStringTDR())) {}
    // The order counts: number and text come from adding types to map, so map must be declared
    // before them. It is also destroyed before watch and types.
    StartTypes types;
    HandleWatch watch;
    DSTM map;
    const uint32_t number, text;
};

TEST_F(VariantsOfPrograms, ValuesGoInAndOut) {
    Holder holder;
    LongText value("abc"), other;
    EXPECT_EQ(0, ConvertGDataToQxVariantExec(value.Var(), &map, text, holder.Var()));
    EXPECT_EQ("abc", value.Str());
    EXPECT_EQ(0, ConvertQxVariantToGDataExec(holder, other.Var(), &map, text));
    EXPECT_EQ("abc", other.Str());
    // Swapping moves the handle itself.
    const LStrHandle handle = value.Get();
    EXPECT_EQ(0, SwapGDataWithQxVariant(value.Var(), &map, text, holder.Var()));
    EXPECT_EQ(0, SwapQxVariantWithGData(holder, other.Var(), &map, text));
    EXPECT_EQ(handle, other.Get());
    // What cannot be moved out leaves the default.
    const Holder five(GetInt32TDR(), 5);
    // An i32 can't leave as a string, and other loses the text it held.
    EXPECT_EQ(91, SwapQxVariantWithGData(five, other.Var(), &map, text));
    EXPECT_EQ("", other.Get() ? other.Str() : "");
    int32_t seven = 7;
    // A missing variant is an error too, and the 7 still gives way to the default.
    EXPECT_NE(0, SwapQxVariantWithGData(nullptr, &seven, &map, number));
    EXPECT_EQ(0, seven);
}

TEST_F(VariantsOfPrograms, AValueOfTheRightTypeIsNotCopied) {
    const Holder five(GetInt32TDR(), 5), word(GetInt16TDR(), int16_t{5});
    const int32_t fallback = 9;
    const struct {
        const QxVariant* variant;
        int32_t expected;
        bool inPlace;
    } cases[] = {{five, 5, true}, {word, 9, false}, {nullptr, 9, false}};
    // In place means that data points into the variant; otherwise the fallback is put into copy
    // and data points there. The i16 isn't converted to an i32, so it gives 9, just as no variant
    // does.
    for (const auto& c : cases) {
        int32_t copy = 0;
        const void* data = nullptr;
        EXPECT_EQ(0, GetVariantPtrIfValid(c.variant, &data, &fallback, &copy, &map, number));
        EXPECT_EQ(c.expected, *static_cast<const int32_t*>(data));
        EXPECT_EQ(!c.inPlace, data == &copy);
    }
}

TEST_F(VariantsOfPrograms, Attributes) {
    Holder holder;
    const LongText name("n"), other("other");
    int32_t value = 5, back = 0;
    // Neither 0 nor 1, so that the checks prove that the calls write it.
    uint8_t flag = 9;
    // When setting, the flag tells whether the attribute was there before: 0 here, 1 when it is
    // set again below. When getting, it tells whether a value was delivered.
    EXPECT_EQ(0, QxVariantSetAttribute(holder.Var(), name.Get(), &value, &map, number, &flag));
    EXPECT_EQ(0, flag);
    EXPECT_EQ(0, QxVariantGetAttribute(holder, name.Get(), &back, &map, number, &flag));
    EXPECT_TRUE(back == 5 && flag == 1);
    Holder asVariant;
    // Without a map, the place is a variant, which takes the attribute's value together with its
    // type.
    EXPECT_EQ(0, QxVariantGetAttribute(holder, name.Get(), asVariant.Var(), nullptr, 0, nullptr));
    EXPECT_EQ("\0\0\0\5"s, asVariant.SavedValue());
    EXPECT_EQ(0, QxVariantSetAttribute(holder.Var(), name.Get(), asVariant.Var(), nullptr, 0, &flag));
    EXPECT_EQ(1, flag);
    void* data;
    EXPECT_EQ(0, GetQxVariantAttributePtr(holder, name.Get(), &data));
    EXPECT_EQ(5, *static_cast<int32_t*>(data));
    // 90 stands for a name that isn't there, 91 further down for an attribute of another type.
    EXPECT_EQ(90, GetQxVariantAttributePtr(holder, other.Get(), &data));
    EXPECT_FALSE(data);
    EXPECT_EQ(90, QxVariantGetAttribute(holder, other.Get(), &back, &map, number, &flag));
    EXPECT_EQ(0, flag);
    flag = 9;
    EXPECT_EQ(0, QxVariantCStrSetStringAttr(holder.Var(), "other", name.Get()));
    EXPECT_EQ(91, QxVariantGetAttribute(holder, other.Get(), &back, &map, number, &flag));  // no number
    EXPECT_EQ(0, flag);
    EXPECT_EQ(90, GetQxVariantAttributePtr(nullptr, name.Get(), &data));
}

// Programs that use only the "found" output give no place for the value.
TEST_F(VariantsOfPrograms, AnAttributeIsFoundWhateverItsType) {
    const TDImpPtr defined = MakeNumericTD(kTCInt32);
    QualifiedName definition;
    ASSERT_EQ(0, definition.SetFromString("Count.ctl"));
    defined.SetTypedefAttr(MakeTypedefAttr(definition, 1));
    Holder holder;
    int32_t value = 5;
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(holder.Var(), "n", &value, defined.Canonical()));
    uint8_t found = 9;
    // No type is passed to compare with, so the type definition can't stand in the way.
    EXPECT_EQ(0, QxVariantGetAttribute(holder, LongText("n").Get(), nullptr, nullptr, 0, &found));
    EXPECT_EQ(1, found);
    EXPECT_EQ(90, QxVariantGetAttribute(holder, LongText("m").Get(), nullptr, nullptr, 0, &found));
    EXPECT_EQ(0, found);
}

TEST_F(VariantsOfPrograms, SavedValuesWithTypeStrings) {
    const TDImpPtr type = TypeFromText("cluster { i16, array string }");
    Value value(type);
    static_cast<int16_t*>(value.Data())[0] = 258;
    Holder source, back;
    EXPECT_EQ(0, QxVariantSetContents(source.Var(), value.Data(), &type));
    LongText data;
    AutoDSHandle<> typeString;
    EXPECT_EQ(0, ConvertQxVariantToFlatGData(source, data.Var(), typeString.Var()));
    // 258 is 0x0102, hence the bytes 1 and 2; the empty array adds a four-byte count of zero.
    EXPECT_EQ("\1\2\0\0\0\0"s, data.Str());
    // Gives back something to hold before it is filled. The flat bytes, zeros included, serve as
    // the attribute's name.
    EXPECT_EQ(0, QxVariantSetAttribute(back.Var(), data.Get(), value.Data(), &map, number, nullptr));
    EXPECT_EQ(0, ConvertFlatGDataToQxVariant(data.Get(), typeString.Get(), back.Var(), nullptr));
    EXPECT_TRUE(back.Type().IsSame(type));
    EXPECT_EQ(data.Str(), back.SavedValue());

    // One byte can't fill the i16, and after the failure the contents that back had are gone.
    EXPECT_EQ(116, ConvertFlatGDataToQxVariant(LongText("\1"s).Get(), typeString.Get(), back.Var(), nullptr));
    EXPECT_TRUE(QxVariantIsEmpty(back));
    EXPECT_NE(0, ConvertFlatGDataToQxVariant(data.Get(), nullptr, back.Var(), nullptr));
}

TEST_F(VariantsOfPrograms, ATypeStringAloneGivesTheDefault) {
    Holder holder;
    EXPECT_EQ(0, TypeStringToQxVariant(nullptr, holder.Var()));
    EXPECT_TRUE(holder.Type().IsVoid());
    // size | type | flag and code of a string
    const std::string record = "\0\x08\0\x30\xFF\xFF\xFF\xFF"s;
    const LongText typeString(record);
    EXPECT_EQ(0, TypeStringToQxVariant(reinterpret_cast<UHandle>(typeString.Get()), holder.Var()));
    EXPECT_TRUE(holder.Type().IsString());
    // Five bytes are left, while the size within them still says eight.
    const LongText damaged(record.substr(0, 5));
    EXPECT_EQ(116, TypeStringToQxVariant(reinterpret_cast<UHandle>(damaged.Get()), holder.Var()));
}

TEST_F(VariantsOfPrograms, WholeVariantsComeBack) {
    const Holder source(GetInt32TDR(), 5);
    Holder back;
    LongText flat;
    EXPECT_EQ(0, QxVariantFlattenExp(source, flat.Var(), kRunningVersion));
    const auto read = [&](int32_t length, uint32_t application) {
        return QxVariantUnFlattenExp(back.Var(), (*flat.Get())->str, length, kRunningVersion, application);
    };
    const int32_t length = (*flat.Get())->cnt, six = 6;
    EXPECT_EQ(0, read(length, 0));
    EXPECT_EQ("\0\0\0\5"s, back.SavedValue());
    EXPECT_EQ(1025, read(length, 2)) << "no application has this number";
    EXPECT_EQ(116, read(length - 1, 0));
    // Neither 3 nor 0 is accepted here, and each has its own error.
    EXPECT_EQ(1055, SetEventNodeVariantData(3, &six, back.Var()));
    EXPECT_EQ(1, SetEventNodeVariantData(0, &six, back.Var()));
}

}  // namespace
