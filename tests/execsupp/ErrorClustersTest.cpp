/*
 * Checks how the calls that fill an ErrorCluster build its status, code and source text, and how
 * that source reads once it has been merged and put into words. The tests work on one fixture
 * cluster that starts with a null source. Each call replaces what the one before it left there, so
 * cases run one after another without a reset in between.
 */
#include "execsupp/ErrorClusters.h"

#include <gtest/gtest.h>

#include "Texts.h"
#include "data/ErrorMerge.h"
#include "mgcore/StringUtils.h"

namespace {

class ErrorClustersTest : public testing::Test {
protected:
    // A null text leaves the source null, so this last call gives up the handle that a test has
    // stored.
    ~ErrorClustersTest() override { SetErrorIOClust(&error, 0, 0, 0, nullptr, nullptr, 0); }
    std::string Source() const { return StrOf(error.source); }
    ErrorCluster error = {1, 5, nullptr};
};

TEST_F(ErrorClustersTest, EachCallReplacesTheError) {
    EXPECT_EQ(0, SetErrorIOClust(&error, 0x30001, 7, kSourceIsCStr, "Open File", nullptr, 0));
    EXPECT_EQ(1, error.status);
    EXPECT_EQ(7, error.code);
    EXPECT_EQ("Open File", Source());
    // Status 0 with code 8 is a warning: unlike the all-zero call below, it keeps its code and
    // source.
    EXPECT_EQ(0, SetErrorIOClust(&error, 0, 8, kSourceIsPStr, static_cast<PStr>(ShortText("a warning")), nullptr, 0));
    EXPECT_EQ(0, error.status);
    EXPECT_EQ("a warning", Source());
    EXPECT_EQ(0, SetErrorIOClust(&error, 0, 0, 0, nullptr, nullptr, 0));
    EXPECT_EQ(nullptr, error.source);
    EXPECT_EQ(0, SetErrorIOClust(nullptr, 1, 1, 0, nullptr, nullptr, 0));
}

TEST_F(ErrorClustersTest, TextsAreAppendedBehindATag) {
    const struct {
        const char* text;
        bool addsDetail;
        // A text that already starts with a known tag, in either case, gets only a newline. In the
        // last row the tag comes second, so <APPEND> is still put in.
        const char* expected;
    } cases[] = {{"why", false, "node<ERR>\nwhy"},
                 {"more", true, "node<APPEND>\nmore"},
                 {"<err>x", true, "node\n<err>x"},
                 {"<a><ERR>", true, "node<APPEND>\n<a><ERR>"}};
    for (const auto& c : cases) {
        const LongText text(c.text);
        EXPECT_EQ(0, SetErrorIOClustWithAppendInfo(&error, 1, 1, kSourceIsCStr, "node", text.Get(), nullptr, 0,
                                                   c.addsDetail));
        EXPECT_EQ(c.expected, Source());
    }
    LongText text("gone");
    // The call takes the text over and nulls the caller's handle, hence Var() rather than Get().
    EXPECT_EQ(0, SetErrorIOClustWithRsrcAndErrString(&error, 1, 1, 1, text.Var(), nullptr, 0, 0));
    EXPECT_EQ(nullptr, text.Get());
    EXPECT_EQ("<ERR>\ngone", Source());
    for (const bool isLast : {false, true}) {
        const LongText own("own");
        EXPECT_EQ(0,
                  SetErrorIOClustWithArgAndSrc(&error, 1, 1, 1, 0, own.Get(), nullptr, isLast, 1, ShortText("x"), 0));
        // The pieces are " x" and "own", joined by one space; isLast decides which of them comes
        // second.
        EXPECT_EQ(isLast ? " x own" : "own  x", Source());
    }
    PropNodeCallBlock block = {};
    block.failedProperty = 2;
    for (const bool isProperty : {false, true}) {
        // Each call consumes the handle, so every round needs a new one.
        block.node.text = StdStringToLStrHandle("more");
        EXPECT_EQ(0, isProperty ? SetErrorIOClustForPropNode(&error, 1, 1, 1, &block, nullptr, 0)
                                : SetErrorIOClustWithRsrcAndParamBlock(&error, 1, 1, 1, &block.node, nullptr, 0));
        EXPECT_EQ(nullptr, block.node.text);
        EXPECT_EQ("<APPEND>\nmore", Source());
    }
    int32_t start, end;
    EXPECT_EQ(ErrorSourceTag::kObject, FindErrorSourceTag("x<OBJ>", &start, &end));
    // Both positions are inclusive: in "x<OBJ>" the brackets stand at 1 and 5.
    EXPECT_EQ(1, start);
    EXPECT_EQ(5, end);
    EXPECT_EQ(ErrorSourceTag::kNone, FindErrorSourceTag("> <", &start, &end));
    EXPECT_EQ(-1, end);
}

TEST_F(ErrorClustersTest, UsersReadWhatProgramsHaveMerged) {
    constexpr char kSentence[] = "Error %s at %s";
    ErrorCluster other = {0, 0, nullptr};
    // The %s inside the text must come out unchanged, not be filled in like those of the sentence.
    const LongText why("why %s");
    EXPECT_EQ(0, SetErrorIOClustWithAppendInfo(&error, 1, 7, kSourceIsCStr, "Open", why.Get(), nullptr, 0, false));
    EXPECT_EQ("Error 7 at Open\nwhy %s", ErrorInWords(kSentence, 7, Source()));
    EXPECT_EQ(0, SetErrorIOClust(&other, 1, 8, kSourceIsCStr, "\"Close\"", nullptr, 0));
    EXPECT_EQ(0, MergeErrorClusters(&error, &other));
    EXPECT_EQ("Error 7 at Open\nwhy %s\n\nError 8 at \"Close\"", ErrorInWords(kSentence, 7, Source()));
    EXPECT_EQ("Error 1 at <JSONErrorMultiple_1.0>[", ErrorInWords(kSentence, 1, "<JSONErrorMultiple_1.0>["));
    // The fixture clears only its own cluster, so this local one has to be emptied here.
    SetErrorIOClust(&other, 0, 0, 0, nullptr, nullptr, 0);
}

}  // namespace
