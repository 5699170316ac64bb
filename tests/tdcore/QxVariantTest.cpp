#include "tdcore/QxVariant.h"

#include "Texts.h"
#include "Values.h"
#include "tdcore/TDString.h"
#include "tdcore/TDVariant.h"

namespace {

struct Holder {
    ~Holder() { QxVariantDestroy(variant); }
    QxVariant** operator&() { return &variant; }
    operator QxVariant*() const { return variant; }
    QxVariant* variant = nullptr;
};

class QxVariantTest : public testing::Test {
protected:
    StartTypes m_types;
};

TEST_F(QxVariantTest, HoldsACopyThatConverts) {
    Holder variant;
    double value = 2.5;
    ASSERT_EQ(0, QxVariantSetContents(&variant, &value, &GetFloat64TDR()));
    value = 0;
    int32_t number = 0;
    EXPECT_EQ(0, QxVariantGetContents(variant, &value, &GetFloat64TDR()));
    EXPECT_EQ(0, QxVariantGetContents(variant, &number, &GetInt32TDR()));
    EXPECT_EQ(2.5, value);
    EXPECT_EQ(2, number);
    LStrHandle text = nullptr;
    EXPECT_EQ(91, QxVariantGetContents(variant, &text, &GetStringTDR()));
    EXPECT_EQ(nullptr, text);

    Holder copy;
    ASSERT_EQ(0, QxVariantCopy(variant, &copy));
    EXPECT_EQ(0, QxVariantCompare(variant, copy));
    EXPECT_EQ(0, QxVariantSetToEmpty(&variant));
    EXPECT_TRUE(QxVariantIsEmpty(variant));
    EXPECT_EQ(2.5, *static_cast<double*>(QxVariantGetDataPtr(copy)));
}

TEST_F(QxVariantTest, AttributesKeepTheirTypes) {
    Holder variant;
    LongText text("V");
    EXPECT_EQ(0, QxVariantCStrSetStringAttr(&variant, "unit", text.Get()));
    EXPECT_EQ(0, QxVariantCStrSetDoubleAttr(&variant, "gain", 0.5));
    double gain = 0;
    EXPECT_EQ(0, QxVariantCStrGetDoubleAttr(&variant, "gain", &gain));
    EXPECT_EQ(0.5, gain);
    EXPECT_EQ(90, QxVariantCStrGetDoubleAttr(&variant, "missing", &gain));
    EXPECT_FALSE(QxVariantIsEmpty(variant));

    Holder copy;
    ASSERT_EQ(0, QxVariantCopy(variant, &copy));
    LStrHandle unit = nullptr;
    EXPECT_EQ(0, QxVariantCStrGetStringAttr(&copy, "unit", &unit));
    AutoDSHandle<LStrHandle> owner(unit);
    EXPECT_EQ("V", StrOf(unit));
    uint8_t found = 0;
    EXPECT_EQ(0, QxVariantAttributeDestroy(&copy, nullptr, &found));
    EXPECT_TRUE(QxVariantIsEmpty(copy));
}

TEST_F(QxVariantTest, SavesItsTypeValueAndAttributes) {
    Holder variant;
    LongText text("inside");
    const LStrHandle value = text.Get();
    ASSERT_EQ(0, QxVariantSetContents(&variant, &value, &GetStringTDR()));
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(&variant, "n", 7));
    ASSERT_EQ(0, QxVariantSetVariant(&variant, variant));  // now in one of its own
    for (const uint32_t version : {kRunningVersion, 0x08208000u}) {
        const std::string saved = Saved(GetVariantTDR(), &variant, 1, version);
        Holder read;
        ASSERT_EQ(0, Load(GetVariantTDR(), saved, &read, 1, version)) << version;
        EXPECT_EQ(0, QxVariantCompare(variant, read));
        for (size_t size = 0; size < saved.size(); size++) {
            Holder broken;
            EXPECT_NE(0, Load(GetVariantTDR(), saved.substr(0, size), &broken, 1, version)) << size;
        }
    }
}

TEST_F(QxVariantTest, VariantsNestedTooDeepAreRefused) {
    Holder variant;
    for (int depth = 0; depth < 300; depth++) {
        Holder outer;
        ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&outer));
        auto** inner = static_cast<QxVariant**>(outer.variant->Data());
        std::swap(*inner, variant.variant);
        std::swap(outer.variant, variant.variant);
    }
    const std::string saved = Saved(GetVariantTDR(), &variant);
    Holder read;
    EXPECT_EQ(116, Load(GetVariantTDR(), saved, &read));
}

}  // namespace
