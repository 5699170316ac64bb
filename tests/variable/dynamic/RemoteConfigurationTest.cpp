/*
 * Checks that values survive the way to another machine as hexadecimal text and that malformed
 * text is refused with a code. Parameter blocks are written as one text for the block and a
 * separate one for what its pointer leads to, then read back into a new block. Single properties
 * go another way: their type is registered first, and the number this gives is needed for each
 * later conversion until it is unregistered.
 */
#include "qxrt/RemoteConfiguration.h"

#include "Fuzz.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "mgcore/StringUtils.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDOther.h"
#include "tdcore/Values.h"
#include "typedesc/TDTable.h"
#include "variable/dynamic/RemoteConfiguration.h"

namespace {

using namespace zd::variable::dynamic;

constexpr uint32_t kVersion = 0x22308000;

class RemoteConfigurationTest : public testing::Test {
protected:
    StartTypes m_types;
    StartWaveforms m_waveforms;
};

// Blocks of ParametersType are accessed through this struct, so the two must be changed together.
struct Parameters {  // of a method: an answer, a number, a text
    LStrHandle* answer;
    int32_t number;
    LStrHandle text;
};
TDImpPtr ParametersType() {
    return (MakeClusterTD() << MakePtrToTD(GetStringTDR()) << GetInt32TDR() << GetStringTDR()).Canonical();
}

// Builds the block from cleared memory, so both text handles are null before they are filled. The
// tests don't dispose of it: they pass it to SerializeParameterBlock with true and don't touch it
// again.
Parameters* NewParameters(const std::string& answer) {
    auto* const block = reinterpret_cast<Parameters*>(DSNewPClr(sizeof(Parameters)));
    block->answer = reinterpret_cast<LStrHandle*>(DSNewPClr(sizeof(LStrHandle)));
    EXPECT_EQ(0, StdStringToLStrHandleSafe(answer, block->answer));
    block->number = 5;
    EXPECT_EQ(0, StdStringToLStrHandleSafe("x", &block->text));
    return block;
}

TEST_F(RemoteConfigurationTest, ParametersOfAMethodTravelWithWhatTheyPointTo) {
    const TDImpPtr type = ParametersType();
    std::string text;
    std::vector<std::string> pointerTexts;
    ASSERT_EQ(0, SerializeParameterBlock(type, kVersion, true, &text, &pointerTexts, NewParameters("hello")));
    ASSERT_EQ(1u, pointerTexts.size());
    // Eight digits for the length 5, then the bytes of "hello", two digits each.
    EXPECT_EQ("0000000568656c6c6f", pointerTexts[0]);
    // 00000005 is the number, 00000001 the length of the last text and 78 its letter x. The digits
    // before these belong to the pointer.
    const std::string rest = "000000050000000178";
    EXPECT_TRUE(text.ends_with(rest)) << text;

    // Engines whose pointers have 4 bytes write them so.
    for (const std::string& sent : {text, "00000000" + rest}) {
        void* made = nullptr;
        ASSERT_EQ(0, DeserializeParameterBlock(type, kVersion, sent, pointerTexts, &made)) << sent;
        auto* const block = static_cast<Parameters*>(made);
        EXPECT_EQ("hello", StrOf(*block->answer));
        EXPECT_EQ(5, block->number);
        EXPECT_EQ("x", StrOf(block->text));
        // Replaces just the text behind the pointer in a block that exists already: length 1 and
        // 79, which is y.
        EXPECT_EQ(0, UnflattenPointerTexts(type, kVersion, {"0000000179"}, block));
        EXPECT_EQ("y", StrOf(*block->answer));
        std::string again;
        std::vector<std::string> pointersAgain;
        EXPECT_EQ(0, SerializeParameterBlock(type, kVersion, true, &again, &pointersAgain, block));
        // Holds for the short form as well: once read, the block is written with pointers of this
        // machine's size.
        EXPECT_EQ(text, again);
    }
    void* made = nullptr;
    // A pointer without its text and a byte too many at the end are both refused, and so is a type
    // that isn't a cluster, with a code of its own. None of them may leave a block behind.
    EXPECT_EQ(-356045, DeserializeParameterBlock(type, kVersion, text, {}, &made));
    EXPECT_EQ(-356045, DeserializeParameterBlock(type, kVersion, text + "00", pointerTexts, &made));
    EXPECT_EQ(-356012, DeserializeParameterBlock(GetInt32TDR(), kVersion, text, pointerTexts, &made));
    EXPECT_EQ(nullptr, made);
}

TEST_F(RemoteConfigurationTest, FuzzedTextsOfOtherMachinesDoNoHarm) {
    const TDImpPtr type = ParametersType();
    std::string text;
    std::vector<std::string> pointerTexts;
    ASSERT_EQ(0, SerializeParameterBlock(type, kVersion, true, &text, &pointerTexts, NewParameters("hello")));
    Fuzz(5000, [&](FuzzRandom& random) {
        std::string sent = text, pointed = pointerTexts[0];
        // Damages either the block or the pointed text in up to three places. The 19 characters
        // are the digits, an upper-case F and two that aren't hexadecimal. One time in five the
        // text is cut as well, perhaps to nothing.
        std::string& changed = random() % 2 ? sent : pointed;
        for (uint32_t left = random() % 3 + 1; left; left--)
            changed[random() % changed.size()] = "0123456789abcdefF g"[random() % 19];
        if (random() % 5 == 0) changed.resize(random() % changed.size());
        void* block = nullptr;
        if (DeserializeParameterBlock(type, kVersion, sent, {pointed}, &block)) {
            EXPECT_EQ(nullptr, block);
            return;
        }
        std::string again;
        std::vector<std::string> pointersAgain;
        // Writing the block again visits all that was read, so a bad handle or size would show
        // here.
        EXPECT_EQ(0, SerializeParameterBlock(type, kVersion, true, &again, &pointersAgain, block));
    });
}

TEST_F(RemoteConfigurationTest, PropertiesHaveRegisteredTypes) {
    LongText text;
    uint32_t number = 0, other = 7;
    std::string type;
    ASSERT_EQ(0, TypeToHexText(GetUInt16TDR(), kVersion, &type));
    ASSERT_EQ(0, registerTDR(type.c_str(), static_cast<uint32_t>(type.size()), kVersion, &number));
    EXPECT_EQ(2u, getDataSize(number));
    uint16_t value = 0x1234;
    EXPECT_EQ(0, serializePropertyValue(number, kVersion, text.Var(), &value));
    EXPECT_EQ("1234", text.Str());
    EXPECT_EQ(0, deserializePropertyValue(number, kVersion, "00ff", 4, &value));
    EXPECT_EQ(255, value);
    // Has the right length, but x isn't a digit.
    EXPECT_EQ(42, deserializePropertyValue(number, kVersion, "0xff", 4, &value));
    // The number starts as 7, so the 0 found afterwards shows that a failed registration clears
    // it.
    EXPECT_EQ(-356040, registerTDR("00", 2, kVersion, &other));
    EXPECT_EQ(0u, other);
    EXPECT_EQ(0, unregisterTDR(number));
    // The number is gone after the first call. From then on its size is 0, and writing and reading
    // each fail with their own code.
    EXPECT_EQ(-356041, unregisterTDR(number));
    EXPECT_EQ(0u, getDataSize(number));
    EXPECT_EQ(-356042, serializePropertyValue(number, kVersion, text.Var(), &value));
    EXPECT_EQ(-356043, deserializePropertyValue(number, kVersion, "00ff", 4, &value));
}

}  // namespace
