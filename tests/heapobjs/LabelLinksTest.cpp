/*
 * Checks the search for links in label texts, where an address may be followed by the words to
 * show for it in angle brackets. FindLink goes through the raw text from an offset, and its
 * wholeEnd is where the next search starts. FindShownLink begins with an offset that was clicked
 * and leads back to the address in the raw text.
 */
#include "heapobjs/LabelLinks.h"

#include <gtest/gtest.h>

namespace {

TEST(LabelLinksTest, FindsAddressesWithoutWhatFollowsThem) {
    const struct {
        std::string_view text;
        std::string_view address, shown;
    } cases[] = {
        {"see http://a.org/b, page 2", "http://a.org/b", ""},
        {"(http://a.org).", "http://a.org", ""},
        {"<http://a.org/a b> c", "http://a.org/a b", ""},
        {"http://a.org<the manual> c", "http://a.org", "the manual"},
        {"a://", "", ""},
        {"://x", "", ""},
        {"no link", "", ""},
        {"http://a.org<unfinished", "http://a.org", ""},
    };
    for (const auto& one : cases) {
        const LinkInText link = FindLink(one.text, 0);
        // Without a link, start and end must still be equal and lie within the text, since substr
        // throws for a start behind the end.
        EXPECT_EQ(one.address, one.text.substr(size_t(link.start), size_t(link.end - link.start))) << one.text;
        EXPECT_EQ(one.shown, one.text.substr(size_t(link.shownStart), size_t(link.shownEnd - link.shownStart)));
    }
    const std::string_view two = "http://a.org http://b.org";
    EXPECT_EQ(13, FindLink(two, FindLink(two, 0).wholeEnd).start);
    // The second address is part of the words shown for the first, so wholeEnd skips it, and
    // "c<d>" has no link.
    const std::string_view nested = "http://a.org<x http://b.org>c<d>";
    EXPECT_FALSE(FindLink(nested, FindLink(nested, 0).wholeEnd));
}

TEST(LabelLinksTest, ClicksOpenWhatIsSeen) {
    const std::string_view text =
        "see http://a.org<one> or http://b.org<two>, http://c.org";  // "see one or two, http://c.org"
    const struct {
        int32_t offset;
        std::string_view address;
    } cases[] = {{3, ""}, {4, "http://a.org"}, {7, ""}, {11, "http://b.org"}, {14, ""}, {27, "http://c.org"}, {28, ""}};
    for (const auto& one : cases) {
        const LinkInText link = FindShownLink(text, one.offset, false);
        EXPECT_EQ(one.address, text.substr(size_t(link.start), size_t(link.end - link.start))) << one.offset;
    }
    EXPECT_EQ(4, FindShownLink(text, 20, true).start);
}

}  // namespace
