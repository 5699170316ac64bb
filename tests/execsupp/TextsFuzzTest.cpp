// Any text through the text functions of programs: formats, numbers, times, tables, tokens and patterns. Programs get
// such texts from instruments, files and people.
#include <ctime>

#include "FuzzTexts.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "qxrt/Numerics.h"
#include "qxrt/TextFunctions.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "typedesc/TypeText.h"

namespace {

// Pieces that are joined at random. Some are whole codes, some break off, as "%<" and "%1$" do,
// and single signs such as "<" or "$" can complete or spoil the piece before them. 99999999999
// doesn't fit in 32 bits, so widths and argument numbers can overflow.
constexpr std::string_view kFormats[] = {"%",
                                         "%%",
                                         "%d",
                                         "%5.3f",
                                         "%x",
                                         "%s",
                                         "%t",
                                         "%T",
                                         "%<%H:%M:%S%3u>t",
                                         "%^<%Y-%m-%d %p>T",
                                         "%[a-z]",
                                         "%[^]]",
                                         "%2$d",
                                         "%1$",
                                         "%-+08.2e",
                                         "%_4g",
                                         "%#p",
                                         "%{m}",
                                         "%,;",
                                         "%.;",
                                         "%;",
                                         "\\",
                                         "\\41",
                                         "\\n",
                                         " ",
                                         ",",
                                         "<",
                                         ">",
                                         "%<",
                                         "$",
                                         "99999999999",
                                         "%300d",
                                         "%b",
                                         "%o",
                                         "%u",
                                         "*",
                                         "-",
                                         "^",
                                         "\xC3\xA9",
                                         "%20.15g",
                                         "%c"};
// Pieces of what programs read: numbers and halves of numbers, times, line ends and the heading of
// a table's page. "red" is a name from the fixture's enum, and the long row of nines doesn't fit
// in 64 bits.
constexpr std::string_view kInputs[] = {"1",           "-",
                                        "+",           ".",
                                        ",",           "e",
                                        "E+5",         "1.5",
                                        "12:30:05.25", "2026-12-25",
                                        "inf",         "NaN",
                                        "0x",          "FF",
                                        " ",           "\t",
                                        "\r\n",        "\n",
                                        "i",           "k",
                                        "m",           "red",
                                        "TRUE",        "99999999999999999999",
                                        "abc",         "[",
                                        "]",           "/",
                                        "PM",          "\xC3\xA9",
                                        "%",           "_",
                                        "[0, 0, 0]\n", "00000000000000000000000"};

// A std::string keeps a NUL behind its text, which would hide a read one byte too far. This copy
// has none and ends with its last character. An empty text may give a null pointer with size 0.
std::vector<char> Exact(const std::string& text) {  // reads beyond it are found
    return {text.begin(), text.end()};
}
const uint8_t* Bytes(const std::vector<char>& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}
int32_t Size(const std::vector<char>& text) {
    return static_cast<int32_t>(text.size());
}

// Sets up the types that the tests draw from. kinds and indices run in parallel: the same position
// gives a type and its index in types. start and waveforms are declared first, so they exist
// before a type is made and are destroyed after the rest.
struct TextsFuzzTest : testing::Test {
    TextsFuzzTest() {
        const TDWFixedPoint fixed = MakeFixedPointTD();
        fixed->SetEncoding(true, 40, 12);
        std::vector<TDImpPtr> all = {GetFloatExtTDR(), GetTimestampTDR(), fixed};
        // TablesAndTokens picks kinds by position, so new ones belong at the end. "green" is the
        // beginning of "greenish", which makes a scan choose between two names that both fit.
        for (const char* text : {"i8", "u64", "sgl", "dbl", "cdb", "string", "path", "bool", "array i32",
                                 "enum u16 { \"red\", \"green\", \"greenish\" }"})
            all.push_back(TypeFromText(text));
        for (const TDImpPtr& type : all) {
            kinds.push_back(type.Canonical());
            // The new element is filled through a reference to it, which holds only until indices
            // grows again.
            EXPECT_EQ(0, types.AddTD(kinds.back(), 0, &indices.emplace_back()));
        }
    }
    const StartTypes start;
    const StartWaveforms waveforms;
    std::vector<TDImpPtr> kinds;
    DSTM types;
    std::vector<uint32_t> indices;
};

TEST_F(TextsFuzzTest, FormatsAndScans) {
    const StartWaveforms waveforms;
    uint32_t written = 0;
    const uint32_t all = Fuzz(4000, [&](FuzzRandom& random) {
        std::vector<std::unique_ptr<Value>> values;
        std::vector<FormatArg> args;
        for (uint32_t left = random() % 4; left; left--) {
            const size_t kind = random() % kinds.size();
            // Each Value has its own allocation, so the data pointers in args stay good while
            // values grows. values has to live until both calls are done.
            values.push_back(std::make_unique<Value>(kinds[kind]));
            args.push_back({indices[kind], 0, values.back()->Data()});
        }
        const LongText format(AnyText(kFormats, 6, random)), input(AnyText(kInputs, 10, random));
        LongText output, rest;
        const auto count = static_cast<int32_t>(args.size());
        int32_t bad = 0, next = 0;
        // Up to 11, which may lie behind the end of a short input.
        const auto offset = static_cast<int32_t>(random() % 12);
        const std::vector<const void*> defaults(args.size());
        DoStrScanfNode(format.Get(), input.Get(), rest.Var(), offset, &next, count, &bad, defaults.data(), args.data(),
                       &types);
        // Whatever the format says, bad has to stay within the arguments that were passed.
        EXPECT_TRUE(bad >= 0 && bad <= count);
        // A start behind the end of the input may come back as it was, hence the larger of the two
        // as the limit.
        EXPECT_TRUE(next >= 0 && next <= std::max(offset, (*input.Get())->cnt));
        // A scan that stops halfway must still leave each argument as a proper value of its type,
        // because the printing below reads them all.
        for (size_t i = 0; i < args.size(); i++) EXPECT_EQ(0u, values[i]->Type().VerifyData(values[i]->Data()));
        // Prints what the scan has stored, with the scan's rest as the text to begin with. Success
        // is 0, so written counts the formats that worked.
        written += !DoStrPrintfNode(format.Get(), rest.Get(), output.Var(), count, &bad, args.data(), &types);
        // Widths come from the random text and may be huge, yet the output has to stay under
        // 100000 bytes.
        EXPECT_TRUE(!output.Get() || (*output.Get())->cnt < 100000) << format.Str();
    });
    // If nearly all formats were refused, the test would only see the error paths, so more than a
    // tenth must print.
    EXPECT_LT(all / 10, written);
}

TEST_F(TextsFuzzTest, TimesAndNumbers) {
    const StartWaveforms waveforms;
    constexpr std::string_view kCodes[] = {"%",   "%a",   "%A",  "%b",  "%B", "%d", "%m", "%Y",  "%y",
                                           "%j",  "%U",   "%W",  "%w",  "%H", "%I", "%p", "%M",  "%S",
                                           "%3u", "%u",   "%z",  "%Z",  "%c", "%x", "%X", "%1x", "%2X",
                                           "%#d", "%99u", "%.;", "%,;", "%;", "-",  ":",  " ",   "%99999999999u"};
    Fuzz(2000, [&](FuzzRandom& random) {
        const LongText format(AnyText(kCodes, 8, random)), input(AnyText(kInputs, 10, random));
        LongText written, again;
        ATime128 time = {};
        auto offset = static_cast<int32_t>(random() % 12);
        const int32_t before = offset;
        const bool isTime = !TextToAbsTimeFromG(format.Get(), input.Get(), &offset, &time);
        // A time that was read moves the offset forward, at most to the end of the input. After a
        // failure the offset has to be where it was.
        EXPECT_TRUE(isTime ? offset >= before && offset <= (*input.Get())->cnt : offset == before);
        // One round in four replaces the time by random bits, which reaches times far outside
        // those that a text can give.
        if (random() % 4 == 0) {
            const uint64_t halves[] = {uint64_t{random()} << 32 | random(), random()};
            std::memcpy(&time, halves, sizeof time);
        }
        // Unlike reading, writing has to succeed for each format and each time.
        EXPECT_EQ(0, FormatDateTimeString(format.Get(), 84, &time, random() % 2, written.Var()));
        const std::vector<char> text = Exact(input.Str());
        // The same text is read in four bases. at must end up inside the text or just behind it,
        // also when nothing in it is a number.
        for (const int32_t radix : {2, 8, 10, 16}) {
            const char* at = text.data();
            int64_t room[2] = {};
            RTStrToNum64(&at, Size(text), kNumDouble, radix, random() % 2, room);
            EXPECT_TRUE(at >= text.data() && at <= text.data() + text.size());
        }
        const size_t kind = random() % kinds.size();
        Value value(kinds[kind]);
        const char* at = text.data();
        // From -8 to 71, which takes in the codes -6, 64 and 66 that the tests of single functions
        // use.
        const auto code = static_cast<int32_t>(random() % 80) - 8;
        RTStrToNumTDR(&at, Size(text), code, random() % 2, &types, indices[kind], value.Data());
        EXPECT_TRUE(at >= text.data() && at <= text.data() + text.size());
        // The result isn't checked, since a format code need not suit the type. The value is
        // whatever the conversion above left, and the width goes up to 299.
        RTMakeStrTDR(&types, indices[kind], value.Data(), static_cast<int16_t>(random() % 300), code, random() % 2,
                     again.Var());
    });
}

TEST_F(TextsFuzzTest, TablesAndTokens) {
    const StartWaveforms waveforms;
    std::vector<uint32_t> arrays;
    std::vector<TDImpPtr> arrayKinds;
    // Positions in kinds: the extended float, i8, dbl, cdb, string, bool and the enum. With one to
    // four dimensions each, that makes 28 array types.
    for (const size_t kind : {0, 3, 6, 7, 8, 10, 12}) {
        for (uint32_t dims = 1; dims < 5; dims++) {
            arrayKinds.push_back(MakeArrayTD(dims, kinds[kind]).Canonical());
            EXPECT_EQ(0, types.AddTD(arrayKinds.back(), 0, &arrays.emplace_back()));
        }
    }
    Fuzz(1500, [&](FuzzRandom& random) {
        const std::vector<char> text = Exact(AnyText(kInputs, 30, random)),
                                format = Exact(AnyText(kFormats, 1, random));
        const std::string delimiters[] = {"", "\t", ",", ", ", "\n", "[", AnyText(kInputs, 1, random)};
        // One of six fixed delimiters or a random piece. The choice includes an empty one, a line
        // end and the bracket that also begins a page's heading.
        const std::vector<char> delimiter = Exact(delimiters[random() % 7]);
        const size_t which = random() % arrays.size();
        const uint32_t index = arrays[which];
        Value array(arrayKinds[which]);
        TableToArray(Size(text), Bytes(text), Size(format), Bytes(format), &types, index,
                     static_cast<UHandle*>(array.Data()), Size(delimiter), delimiter.data(), 0);
        // The table may well be refused, but the array must then still be valid for its type.
        EXPECT_EQ(0u, array.Type().VerifyData(array.Data()));

        Value marks(MakeArrayTD(1, GetStringTDR()).Canonical()), signs(marks.Type());
        // The fixed middle keeps this text from being empty, so the remainder below never divides
        // by zero. It also brings a number code and a plain sign into many of the lists.
        const std::string many = AnyText(kInputs, 4, random) + "\n%d\n+\n" + AnyText(kFormats, 4, random);
        for (Value* list : {&marks, &signs}) {
            // A random tail of the text, cut at its line ends, becomes the list. The two lists
            // thus differ in length but share their last entries.
            const std::vector<char> lines = Exact(many.substr(random() % many.size()));
            uint32_t texts;
            EXPECT_EQ(0, types.AddTD(list->Type(), 0, &texts));
            EXPECT_EQ(0, TableToArray(Size(lines), Bytes(lines), 0, nullptr, &types, texts,
                                      static_cast<UHandle*>(list->Data()), 1, "\n", 0));
        }
        int32_t offset = 0, token = 0, tokens = 0;
        // The tokenizer ends the walk with a negative offset; an offset behind the text or an
        // error ends it too.
        while (offset >= 0 && offset <= Size(text)) {
            LongText found;
            const int32_t before = offset;
            // Lists and the permission for empty tokens are drawn anew for each token, so an
            // offset left by one setting has to suit the next.
            if (TokenizeString(Bytes(text), Size(text), random() % 2 ? marks.As<UHandle>() : nullptr,
                               random() % 2 ? signs.As<UHandle>() : nullptr, &offset, random() % 2, found.Var(), &token,
                               nullptr))
                break;
            // A call that didn't move on would repeat for ever. The limit turns this into a
            // failure that names the offset where it happened.
            ASSERT_GT(1000, ++tokens) << "from " << before;
        }
    });
}

TEST_F(TextsFuzzTest, Patterns) {
    const StartWaveforms waveforms;
    // Plain characters meet complete and broken pieces of regular expressions: open groups and
    // classes, counts, recursion, conditions and verbs. The letters give the patterns something to
    // find, and "$1" or "${2}" matter in replacements. The long run of a is there for repeats that
    // nest.
    constexpr std::string_view kPieces[] = {"a",     "b",       ".",         "*",
                                            "+",     "?",       "[",         "]",
                                            "[a-z]", "[^a]",    "[~b",       "^",
                                            "$",     "\\",      "\\n",       "(",
                                            ")",     "|",       "{2,3}",     "{",
                                            "}",     "(?:",     "(?i)",      "\\1",
                                            "\\d",   "\\b",     "(?=",       "\\K",
                                            "(?R)",  "\\x{41}", "\xC3\xA9",  "-",
                                            "$1",    "${2}",    "$0",        "[[:alpha:]]",
                                            "(?<n>", "(?(1)",   "(*ACCEPT)", "(?C1)",
                                            "\\Q",   "\\E",     "{999}",     "aaaaaaaaaaaaaaaaaa"};
    Fuzz(3000, [&](FuzzRandom& random) {
        const LongText pattern(AnyText(kPieces, 8, random)), replacement(AnyText(kPieces, 4, random));
        LongText text(AnyText(kPieces, 20, random)), compiled, parts[3];
        const std::string subject = text.Str();
        const std::vector<char> bytes = Exact(subject);
        // From -1 to 6, so a negative start and one behind a short subject both occur.
        const auto offset = static_cast<int32_t>(random() % 8) - 1;
        int32_t next = 0, count = 0;
        const std::clock_t before = std::clock();  // the processor's time: others may run beside it
        // Both calls give 0 on success, and the match is tried only with a pattern that compiled.
        if (!MakePattern((*pattern.Get())->cnt, (*pattern.Get())->str, compiled.Var()) &&
            !MatchPattern(compiled.Get(), Size(bytes), Bytes(bytes), offset, parts[0].Var(), parts[1].Var(),
                          parts[2].Var(), &next, 0)) {
            std::string all;
            for (const LongText& part : parts) all += part.Get() ? part.Str() : "";
            // The three parts, joined in order, must give back the whole subject, wherever the
            // search began. A null part counts as empty.
            EXPECT_EQ(subject, all);
        }
        // Replaces within text itself, which is why subject was copied before. The pattern goes in
        // as text, so this also runs for patterns that MakePattern refused.
        RegExpReplace(pattern.Get(), replacement.Get(), text.Var(), random() % 2, random() % 2, random() % 8 == 0,
                      offset, random() % 2, &count, &next);
        // Replacing everywhere can make the text grow, but it has to stay under 1 << 20 bytes.
        EXPECT_TRUE(!text.Get() || (*text.Get())->cnt < 1 << 20);
        // Nested repeats can make a matcher try an exponential number of ways. Ten seconds of
        // processor time bound the match and the replacement together, and the message gives the
        // pattern and subject to repeat it.
        EXPECT_GT(10 * CLOCKS_PER_SEC, std::clock() - before) << pattern.Str() << " in " << subject;
    });
}

}  // namespace
