/*
 * Checks how values are printed within a largest length: a text is never cut in the middle, but
 * parts of it are replaced by "..." or left out. The printer is a singleton that the fixture
 * creates and disposes of around each test. It prints containers, booleans and strings itself and
 * passes numbers to the handler that the fixture registers. Print demands success and a text no
 * longer than allowed.
 */
#include "tdutils/tdprint/TDPrint.h"

#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/Values.h"

namespace {

class TDPrintTest : public testing::Test {
protected:
    TDPrintTest() {
        EXPECT_EQ(0, TDPrint::CreateSingletonInstance());
        Printer().SetBooleanTexts({"True", "False", "T", "F"});
        Printer().SetUnknownTDRHandler(&m_numbers);
    }
    // The body of the destructor runs before the members are destroyed, so the printer is gone
    // before the handler it was given.
    ~TDPrintTest() override { EXPECT_EQ(0, TDPrint::DisposeSingletonInstance()); }
    static TDPrint& Printer() { return *TDPrint::GetSingletonInstance(); }
    static std::string Print(const TDImpPtr& type, const void* data, uint32_t maximum = 1024) {
        std::string text;
        EXPECT_EQ(0, Printer().ConvertToString(type, data, &text, maximum));
        EXPECT_LE(text.size(), maximum);
        return text;
    }

private:
    struct Numbers final : TDP::AppendTDRDescribedDataToStringFunctor {
        MgErr Append(const TDImpPtr& type, const void* data, std::string& text) const override {
            // Types other than numbers are refused with an error, so a test that sends one here
            // fails in Print and does not pass with a gap in the text.
            if (!type.IsNumeric()) return kErrNotSupported;
            text += std::to_string(QXDataPtr{type, const_cast<void*>(data)}.GetInt32());
            return kErrNone;
        }
    } m_numbers;
};

TEST_F(TDPrintTest, ContainersOpenLevelByLevel) {
    const TDImpPtr list = MakeArrayTD(1, GetInt32TDR());
    const TDImpPtr cluster =
        (MakeClusterTD() << MakeArrayTD(1, GetInt32TDR(), "xs") << MakeNumericTD(kTCInt32, "n") << MakeBooleanTD("b"))
            .Canonical();
    QXDataPtr value{cluster};
    ASSERT_EQ(0, value.Allocate());
    const int32_t numbers[] = {1, 22, 3333};
    QXDataPtr xs = value.Element(0);
    xs.SetNumericArray(kTCInt32, numbers, 3);
    value.Element(1).SetInt32(7);
    // 5, 17 and 25 are exactly the lengths of their texts, and with 14 there is no room for the
    // first element yet. The array stays closed while the others are added. With room for all,
    // names take the place of the numbers.
    const std::pair<uint32_t, const char*> cases[] = {
        {4, ""},
        {5, "{...}"},
        {14, "{...}"},
        {17, "{0 => [...], ...}"},
        {25, "{0 => [...], 1 => 7, ...}"},
        {33, "{0 => [...], 1 => 7, 2 => False}"},
        {1024, "{xs => [1, 22, 3333], n => 7, b => False}"},
    };
    for (const auto& [maximum, expected] : cases) {
        const std::string text = Print(cluster, value.data, maximum);
        EXPECT_EQ(expected, text) << maximum;
    }
    EXPECT_EQ("[1, 22, ...]", Print(list, xs.data, 12));
    EXPECT_EQ("[1, ...]", Print(list, xs.data, 8));
    // Only now, as xs points into the cluster and was still printed above.
    value.Dispose();
}

TEST_F(TDPrintTest, ScalarsAreWholeOrMissing) {
    const int32_t number = 12345;
    EXPECT_EQ("12345", Print(GetInt32TDR(), &number, 5));
    // One character too few gives no text at all, since half a number would be read as another
    // number.
    EXPECT_EQ("", Print(GetInt32TDR(), &number, 4));
    const LStrHandle text = nullptr;
    EXPECT_EQ(
        "<??"
        "?>",
        Print(GetStringTDR(), &text));
    QXLocalArray booleans(kTCBoolean);
    EXPECT_EQ("[]", Print(booleans.type, booleans.data));
    // New elements are false. In an array they print as the short "F", while the cluster above has
    // "False".
    ASSERT_EQ(0, booleans.SetArraySize(2));
    EXPECT_EQ("[F, F]", Print(booleans.type, booleans.data));
    EXPECT_EQ(1, Printer().ConvertToString(GetInt32TDR(), &number, nullptr, 9));
}

}  // namespace
