/*
 * Checks how URLs of variables are parsed, written out, compared, changed and composed, and how a
 * Status keeps its first error. Tables of texts drive much of it: Show flattens a URL, or the code
 * of its refusal, to one string, so that a single comparison covers type, host, port, path and
 * both canonical texts. Parse is the short way to a URL for tests that go on to use its methods.
 */
#include "variable/URL.h"

#include <gtest/gtest.h>

#include "qxrt/Errors.h"
#include "variable/Status.h"
#include "wuq_shared/TrevanoURL.h"

namespace {

using namespace zd::variable;
using zd::pemso::Vector;

// A null URL and an error in the status must come together, so each use checks that as well. The
// result is null for a refused text; the tests dereference it only for texts that parse.
URL::Ptr Parse(const std::string& text, const char* defaultScheme = nullptr) {
    Status status;
    URL::Ptr url = ParseURL(NarrowString(text.c_str()), defaultScheme, &status);
    EXPECT_EQ(!url, status.IsError()) << text;
    return url;
}
std::string Str(const WideString& text) {
    return NarrowString(text).CStr();
}

// The type of its variables, its parts, and its two canonical texts; "0055" and the like for what is refused.
std::string Show(const std::string& text, const char* defaultScheme = nullptr) {
    Status status;
    const URL::Ptr url = ParseURL(NarrowString(text.c_str()), defaultScheme, &status);
    char code[16];
    // The low 16 bits are enough to tell the refusals apart and give four digits: 0x8BBB0055 shows
    // as 0055.
    std::snprintf(code, sizeof code, "%04X", status.code & 0xFFFF);
    if (!url) return code;
    // An empty part still leaves its bar, and a blank goes before each segment: zd.var.sp:/Lib/
    // begins with "Global|||1 Lib|".
    std::string shown = std::string(url->GetTypeName()) + '|' + Str(url->GetHost()) + '|' + Str(url->GetPort()) + '|' +
                        std::to_string(url->GetPathKind());
    for (uint32_t i = 0; i < url->GetSegmentCount(); i++) shown += ' ' + Str(url->GetSegment(i));
    return shown + '|' + url->ToString(false).CStr() + '|' + url->ToString(true).CStr();
}

TEST(VariableURLTest, PartsAndCanonicalTexts) {
    // The number before the segments is 0 for a path without any, even if a slash was written, 1
    // for one that begins with a slash and 2 for one that doesn't. The first canonical text leaves
    // localhost out, the second puts it in where a scheme stands without a host, and also gives a
    // path of kind 2 its slash.
    const struct {
        const char *text, *shown;
    } kCases[] = {
        {"zd.var.vbx://localhost/Plant/Line%201/Temp",
         "VBX|localhost||1 Plant Line 1 Temp|zd.var.vbx:/Plant/Line 1/Temp|"
         "zd.var.vbx://localhost/Plant/Line 1/Temp"},
        {"ZD.VAR.SP:/Lib/Counter", "Global|||1 Lib Counter|zd.var.sp:/Lib/Counter|zd.var.sp://localhost/Lib/Counter"},
        {"//192.0.2.10/Lib/x", "|192.0.2.10||1 Lib x|//192.0.2.10/Lib/x|//192.0.2.10/Lib/x"},
        {"zd.var.io://[2001:DB8::5]/Mod1/AI0",
         "Industrial|2001:db8::5||1 Mod1 AI0|zd.var.io://[2001:db8::5]/Mod1/AI0|zd.var.io://[2001:db8::5]/Mod1/AI0"},
        {"zd.var.sp:Lib/x", "Global|||2 Lib x|zd.var.sp:Lib/x|zd.var.sp://localhost/Lib/x"},
        {"zd.var.vbx:", "VBX|||0|zd.var.vbx:|zd.var.vbx://localhost"},
        {"zd.var.sp:/", "Global|||0|zd.var.sp:|zd.var.sp://localhost"},
        {"zd.var.sp:/Lib/", "Global|||1 Lib|zd.var.sp:/Lib|zd.var.sp://localhost/Lib"},
        {"zd.var.sp://:5000/x", "Global||5000|1 x|zd.var.sp://:5000/x|zd.var.sp://localhost:5000/x"},
        {"zd.var.sp://192.0.2.10:/x", "Global|192.0.2.10||1 x|zd.var.sp://192.0.2.10/x|zd.var.sp://192.0.2.10/x"},
        // What passes the parser in escapes must pass it again.
        {"zd.var.sp:/%2E%2E/%2e/a%2Fb/50%25",
         "Global|||1 .. . a/b 50%|zd.var.sp:/%2E%2E/%2E/a%2Fb/50%25|zd.var.sp://localhost/%2E%2E/%2E/a%2Fb/50%25"},
        {"zd.var.vbx://192.0.2.10:2000/a", "005D"},
        {"zd.var.io:Mod1/AI0", "005E"},
        {"zd.var.sp:/Lib/../x", "005B"},
        {"zd.var.sp:/Lib//x", "005B"},
        {"zd.var.sp:/Lib/a;b", "005C"},
        {"zd.var.sp:/Lib/x?v=1", "0055"},
        {"zd.var.sp://op@plc1/x", "0058"},
        {"zd.var.sp:///x", "0057"},
        {"zd.var.sp://", "0057"},
        {"zd.var.sp://[::1/x", "0059"},
        {"zd.var.sp://[::1]x/", "0059"},
        {"zd.var.sp://[1.2.3.4]/", "0059"},
        {"zd.var.sp://h:1:2/x", "005A"},
        {"zd_var:/x", "0056"},
        {"", "0063"},
    };
    for (const auto& one : kCases) {
        const std::string shown = Show(one.text);
        EXPECT_EQ(one.shown, shown) << one.text;
        // A refusal is exactly four digits long, so anything longer is a URL that was accepted.
        if (shown.size() > 4) {
            const std::string canonical = Parse(one.text)->ToString(false).CStr();
            // The canonical text must come back unchanged. If %2E%2E were written as two plain
            // dots, the second parse would refuse it with 005B.
            EXPECT_EQ(canonical, Parse(canonical)->ToString(false).CStr());
        }
    }
    // The default scheme steps in for a text that has none; without it the same text has an empty
    // type name in the table above.
    EXPECT_EQ("Network|192.0.2.10||1 Lib x|zd.var.net://192.0.2.10/Lib/x|zd.var.net://192.0.2.10/Lib/x",
              Show("//192.0.2.10/Lib/x", "zd.var.net"));
    // A malformed default scheme is refused with the same code as one in the text.
    EXPECT_EQ("0056", Show("/x", "zd_var"));
}

TEST(VariableURLTest, EscapesThatAreMalformedBecomeUnderscores) {
    // Escapes are read as bytes of UTF-8, so %C3%A9 makes one character. A byte that fits no
    // sequence becomes an underscore by itself: %C3%41 gives _A, and the unfinished %E2%82 gives
    // two. An escape without two hex digits becomes one underscore as a whole, as %G1 does, or %4
    // at the end.
    const struct {
        const wchar_t *text, *decoded;
    } kCases[] = {
        {L"%41b", L"Ab"},   {L"x%4", L"x_"},  {L"%G1", L"_"},   {L"%C3%A9", L"\u00E9"}, {L"%C3%41", L"_A"},
        {L"%C3", L"_"},     {L"%80x", L"_x"}, {L"%FFx", L"_x"}, {L"%C0%AF", L"__"},     {L"%E2%82%AC", L"\u20AC"},
        {L"%E2%82", L"__"},
    };
    for (const auto& one : kCases)
        EXPECT_EQ(0, std::wcscmp(one.decoded, UnescapeURLComponent(one.text).CStr())) << Str(one.text);
    // The slash would split the segment and the percent sign would start an escape; a blank may
    // stay.
    EXPECT_STREQ("a%2Fb c%25", EscapeURLComponent(L"a/b c%").CStr());
}

TEST(VariableURLTest, RelativesAndDerivedURLs) {
    Status status;
    // The same line in another spelling: no host against localhost, other case, and a blank for
    // %20. The relations must hold all the same.
    const URL::Ptr temp = Parse("zd.var.vbx://localhost/Plant/Line%201/Temp"), line = Parse("zd.var.vbx:/PLANT/Line 1");
    EXPECT_TRUE(temp->IsChildOf(*line) && temp->IsDescendantOf(*line));
    // A URL doesn't count as its own descendant.
    EXPECT_FALSE(line->IsChildOf(*temp) || temp->Equals(*line) || line->IsDescendantOf(*line));
    // Since localhost and no host are the same server, it is the port that makes the difference
    // here.
    EXPECT_FALSE(Parse("zd.var.sp://localhost:5/a")->IsSameServer(*Parse("zd.var.sp:/a")));

    const URL::Ptr parent = temp->GetParent();
    EXPECT_TRUE(parent->Equals(*line));
    // GetText keeps the spelling of the original, here localhost and %20, where ToString would
    // give the canonical one. The parent's text ends with the slash that stood before the removed
    // name.
    EXPECT_STREQ("zd.var.vbx://localhost/Plant/Line%201/", parent->GetText().CStr());
    EXPECT_STREQ("VBX", parent->GetTypeName());
    const URL::Ptr top = Parse("zd.var.sp:/Lib")->GetParent();
    EXPECT_STREQ("zd.var.sp:", top->GetText().CStr());
    // Without a segment there is nothing above, and null ends a walk up the parents.
    EXPECT_EQ(nullptr, top->GetParent());
    const URL::Ptr cut = Parse("zd.var.sp:/a/b/c/");
    // This changes cut itself, and the closing slash doesn't count as a segment, so c goes and
    // /a/b stays. ChangeScheme leaves cut alone: its text still begins with zd.var.sp: below.
    cut->RemoveLastSegment();
    EXPECT_STREQ("zd.var.net:/a/b", cut->ChangeScheme(L"zd.var.net", &status)->ToString(false).CStr());
    cut->RemoveAllSegments();
    EXPECT_STREQ("zd.var.sp:", cut->GetText().CStr());

    EXPECT_STREQ("Network", temp->ChangeScheme(L"zd.var.net", &status)->GetTypeName());
    // The port outlives the change of host, and the brackets go with the old address. The relative
    // a/b gets a slash, as otherwise its first name would run into the host.
    const struct {
        const char *text, *changed;
    } kHosts[] = {
        {"zd.var.vbx:/Plant/Line 1", "zd.var.vbx://192.0.2.10/Plant/Line 1"},
        {"zd.var.sp:a/b", "zd.var.sp://192.0.2.10/a/b"},
        {"zd.var.sp:/", "zd.var.sp://192.0.2.10"},
        {"zd.var.sp:", "zd.var.sp://192.0.2.10"},
        {"zd.var.sp://:5/x", "zd.var.sp://192.0.2.10:5/x"},
        {"zd.var.sp://[::2]:5/x", "zd.var.sp://192.0.2.10:5/x"},
    };
    for (const auto& one : kHosts)
        EXPECT_STREQ(one.changed, Parse(one.text)->ChangeHost(L"192.0.2.10", &status)->ToString(false).CStr())
            << one.text;
    // One check is enough for all the changes above, as a status keeps its first error.
    EXPECT_FALSE(status.IsError());
}

TEST(VariableURLTest, MadeOfPartsAndOfNetworkPaths) {
    Status status;
    Vector<WideString> names;
    for (const wchar_t* const name : {L"C", L"data", L"log.txt"}) names.Append(name);
    // With true the first name is a volume: C becomes C: and its colon is escaped.
    EXPECT_STREQ("zd.var.file:/C%3A/data/log.txt", MakeFileURL(true, names, &status)->GetText().CStr());
    // A port can't stand without a host, so localhost is filled in; below, an address with colons
    // gets its brackets.
    EXPECT_STREQ("zd.var.sp://localhost:80/C/data/log.txt",
                 ComposeURL(L"zd.var.sp", L"", L"80", names, &status)->GetText().CStr());
    EXPECT_STREQ("zd.var.vbx://[::2]/C/data/log.txt",
                 ComposeURL(L"zd.var.vbx", L"::2", L"", names, &status)->GetText().CStr());
    names.Append(L"..");
    EXPECT_EQ(nullptr, MakeFileURL(true, names, &status));
    EXPECT_EQ(kErrURLSegment, status.code);
    EXPECT_EQ(nullptr, ParseURL(L"zd.var.sp:/x", nullptr, &status));  // it holds an error

    const struct {
        const wchar_t* path;
        const char* url;
    } kPaths[] = {{L"\\\\plc1\\Process\\Folder", "zd.var.io://plc1/Process/Folder"},
                  {L"\\\\.\\Process\\'a.b'", "zd.var.io:/Process/a.b"}};
    for (const auto& one : kPaths) {
        // A new status for each path, because the outer one holds an error by now and would make
        // the call fail.
        Status good;
        const URL::Ptr url = IOURLFromTrevanoText(NarrowString(one.path), &good);
        ASSERT_NE(nullptr, url);
        EXPECT_STREQ(one.url, url->GetText().CStr());
        // The way back must give the very same text: the dot for the own machine, and the quotes
        // around a name that has a dot in it.
        EXPECT_STREQ(Str(one.path).c_str(), static_cast<VBX_URL&>(*url).ToTrevanoString(false).CStr());
    }
    Status relative;
    EXPECT_EQ(nullptr, IOURLFromTrevanoText("Folder\\x", &relative));
    EXPECT_EQ(kErrNoMachineInPath, relative.code);
}

TEST(VariableStatusTest, TheFirstErrorStays) {
    Status status;
    status.SetWarning(5);
    // Neither a warning nor code 0 counts as an error. SetError returns whether it has stored one,
    // so it is false here and again once an error is there.
    EXPECT_FALSE(status.IsError() || status.SetError(0, "a", "b", 1));
    const std::string file(140, 'f');
    // Both texts are too long and keep their ends: the component its last 20 of 25 characters, the
    // file its last 100 of 143, which are 97 times f and "end".
    EXPECT_TRUE(status.SetError(7, "12345678901234567890tail!", (file + "end").c_str(), 3));
    EXPECT_FALSE(status.SetError(8, "other", "other", 4));
    MergeStatusError(&status, 9, false, "other", 5);
    Status copy;
    {
        // The source of the copy dies and the original is reset before copy is looked at, so the
        // detail must not depend on either of them.
        const Status dying = status;
        copy = dying;
        status = {};
    }
    EXPECT_EQ(7, copy.code);
    ASSERT_NE(nullptr, copy.detail);
    EXPECT_STREQ("678901234567890tail!", copy.detail->component);
    EXPECT_EQ(file.substr(0, 97) + "end", copy.detail->file);
    EXPECT_EQ(3u, copy.detail->line);
}

}  // namespace
