#include "wuq_shared/TrevanoURL.h"

#include <string>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

// "type: " and each segment with its separator in front, parents as "^".
static std::wstring Described(const TrevanoURL& url) {
    std::wstring text = std::to_wstring(url.GetType()) + L":";
    for (const Segment& segment : url) {
        EXPECT_EQ(&segment == url.begin(), segment.IsLeading());
        text += L' ';
        if (segment.GetSeparator()) text += static_cast<wchar_t>(segment.GetSeparator());
        text += segment.IsParent() ? L"^" : segment.GetName().CStr();
    }
    return text;
}

TEST(TrevanoURLTest, ReadsAndWritesPaths) {
    const struct {
        const wchar_t *text, *segments, *written;  // written: null for the same text
    } cases[] = {
        {L"\\\\host\\proc\\a.b", L"1: host \\proc \\a .b", nullptr},
        {L"\\\\host.x.org", L"1: host.x.org", nullptr},
        {L"\\\\host\\", L"1: host", L"\\\\host"},
        {L"\\\\", L"1:", nullptr},
        {L"\\\\.\\proc\\x", L"2: proc \\x", nullptr},
        {L"\\a.b", L"3: a .b", nullptr},
        {L"\\..\\a", L"3: ^ \\a", nullptr},
        {L"..\\..\\x", L"4: ^ \\^ \\x", nullptr},
        {L"", L"4:", nullptr},
        {L"a.", L"4: a.", L"'a.'"},
        {L"a\\", L"4: a", L"a"},
        {L"'it''s a.b'.c", L"4: it's a.b .c", nullptr},
        {L"\\\\host\\'p.q'\\'x\\y'", L"1: host \\p.q \\x\\y", nullptr},
    };
    for (const auto& c : cases) {
        const TrevanoURL url(c.text);
        EXPECT_EQ(c.segments, Described(url)) << c.text;
        EXPECT_STREQ(c.written ? c.written : c.text, url.ToString().CStr());
    }
}

TEST(TrevanoURLTest, RefusesMalformedText) {
    for (const wchar_t* text :
         {L"a..b", L"\\\\\\x", L"\\\\host\\pro/c", L"'open", L"\\\\ host", L"\\\\.x", L"\\\\host\\.x",
          L"\\\\host\\proc\\\\x", L".a", L"..", L"..x", L"..\\\\x", L"\\..\\..\\x", L"a'b'", L"a\rb",
          L"\\\\host\\'a\\b'", L"\\\\host\\proc.x", L"\\\\host/x"}) {
        EXPECT_FALSE(IsAcceptedPathText(text)) << text;
        EXPECT_THROW(TrevanoURL{text}, exception::SyntaxError) << text;
    }
}

TEST(TrevanoURLTest, QuotesNames) {
    EXPECT_STREQ(L"'a.b'", QuoteName(L"a.b", true).CStr());
    EXPECT_STREQ(L"a.b", QuoteName(L"a.b", false).CStr());
    EXPECT_STREQ(L"'it''s'", QuoteName(L"it's", true).CStr());
    EXPECT_STREQ(L"abc", QuoteName(L"abc", true).CStr());
    EXPECT_STREQ(L"", QuoteName(L"", true).CStr());
    const struct {
        WideString text;
        const wchar_t* name;
    } cases[] = {{L"a'b''c'd", L"ab'cd"}, {L"''", L""}, {L"'''", L"'"}, {L"'open", L"open"}};
    for (const auto& c : cases) EXPECT_STREQ(c.name, UnquoteName(c.text.begin(), c.text.end()).CStr());
}

TEST(TrevanoURLTest, AppendsPathsAndResolvesParents) {
    const struct {
        const wchar_t *path, *appended, *result;
    } cases[] = {
        {L"\\\\host\\proc", L"a.b", L"\\\\host\\proc\\a.b"},
        {L"\\\\host\\proc\\a", L"..\\..\\x", L"\\\\host\\x"},
        {L"\\\\host", L"..\\..\\", L"\\\\"},
        {L"\\a", L"..\\..\\..\\x", L"\\..\\x"},
        {L"a", L"..\\..\\..\\x", L"..\\..\\x"},
        {L"", L"a.b", L"a.b"},
    };
    for (const auto& c : cases) {
        TrevanoURL url(c.path);
        url.AppendPath(TrevanoURL(c.appended), '\\');
        EXPECT_STREQ(c.result, url.ToString().CStr()) << c.path << " and " << c.appended;
    }
    const TrevanoURL url(L"\\\\host\\proc\\a.b");
    EXPECT_STREQ(L"a.b", TrevanoURL(url.begin() + 2, url.end(), TrevanoURL::Relative).ToString().CStr());
}

TEST(TrevanoURLTest, ChecksSegmentsAndTypes) {
    TrevanoURL url;
    url.AppendSegment(Segment('.', L"a"));
    EXPECT_TRUE(url[0].IsLeading());
    EXPECT_THROW(url.AppendSegment(Segment(0, L"b")), exception::SyntaxError);
    EXPECT_THROW(url.AppendSegment(Segment::MakeParentSegment('.')), exception::SyntaxError);
    EXPECT_THROW(Segment('/', L"x"), exception::SyntaxError);
    EXPECT_THROW(Segment('.', L""), exception::SyntaxError);
    EXPECT_THROW(url[1], exception::OutOfRange);
    EXPECT_THROW(url.SetType(0), exception::InvalidArgument);
    url.SetType(7);
    EXPECT_STREQ(L"ERRORa", url.ToString().CStr());
}

}  // namespace zd::pemso
