/*
 * Runs the reading, writing, formatting and scanning of text on real files in a temporary folder
 * and compares error codes, data and what is left on disk. A file is named either by a path, with
 * 1 behind it, or by an open refnum, with 0. With a refnum a call goes on where the last one
 * stopped, so such calls depend on their order and end with a checked close. Several tests cut the
 * same text at different places, since a cut must not change the result.
 */
#include "execsupp/FileText.h"

#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "execsupp/Files.h"
#include "qxrt/TextFunctions.h"

using namespace std::string_literals;

namespace {

class FileText : public FileRoutines {
protected:
    // Joins the error and the flattened value in one string, so that a case can expect data along
    // with an error: "4: " before three characters is a short read that still delivers them.
    // Without a count the index is -1 instead of 0.
    std::string Read(const char* type, const int32_t* count, int32_t lines, int32_t convert = 0) {
        Value value(TypeFromText(type));
        const MgErr err = FPReadText(AsFile(At("f")), 1, count, lines, convert, value.Data(), &m_map, Type(type),
                                     count ? 0 : -1, nullptr, nullptr);
        return std::to_string(err) + ": " + Saved(value.Type(), value.Data());
    }
};

TEST_F(FileText, ReadsCharactersAndLines) {
    const int32_t all = -1, two = 2, five = 5, wrong = -2, zero = 0;
    // With its CR LF the line has 1025 bytes, 0x401, which is the \4\1 in the expected count; CR
    // is byte 1024 and LF the one after.
    const std::string longLine(1023, 'x');
    const struct {
        std::string file;
        const char* type;
        const int32_t* count;
        int32_t lines, convert;
        // The texts with zero bytes need the s suffix: made from a plain literal, the string would
        // end at the first of them.
        std::string expected;
    } cases[] = {
        {"abc", "string", &five, 0, 0, "4: \0\0\0\3abc"s},
        {"abc", "string", &two, 0, 0, "0: \0\0\0\2ab"s},
        {"abc", "string", &zero, 0, 0, "0: \0\0\0\0"s},
        {"abc", "string", nullptr, 0, 0, "0: \0\0\0\3abc"s},
        {"a\r\nb\rc", "string", &all, 0, 1, "0: \0\0\0\5a\nb\nc"s},
        {"abc", "string", &wrong, 0, 0, "1: \0\0\0\0"s},
        {"a\r\nb\nc", "array string", &all, 1, 0, "0: \0\0\0\3\0\0\0\1a\0\0\0\1b\0\0\0\1c"s},
        {"a\n\nb\n", "array string", &five, 1, 0, "4: \0\0\0\3\0\0\0\1a\0\0\0\0\0\0\0\1b"s},
        {"a\rb", "array string", &two, 1, 0, "0: \0\0\0\2\0\0\0\1a\0\0\0\1b"s},
        {"", "array string", &all, 1, 0, "0: \0\0\0\0"s},
        {"x\r\ny", "string", nullptr, 1, 0, "0: \0\0\0\3x\r\n"s},
        {"x\r\ny", "string", nullptr, 1, 1, "0: \0\0\0\2x\n"s},
        {"xy", "string", nullptr, 1, 0, "4: \0\0\0\2xy"s},
        {longLine + "\r\ny", "string", nullptr, 1, 0, "0: \0\0\4\1"s + longLine + "\r\n"},
    };
    // Asking for more than there is gives 4, while -1 takes all without an error and -2 is refused
    // with 1. A last line without an end is a full element of an array, but a single line read
    // without one gives 4.
    for (const auto& c : cases) {
        m_folder.Write("f", c.file);
        EXPECT_EQ(c.expected, Read(c.type, c.count, c.lines, c.convert)) << c.file.substr(0, 9) << c.lines;
    }
}

// Line ends of all kinds, at every place of the pieces in which files are read.
TEST_F(FileText, ReadsManyLinesAsItReadsFew) {
    static constexpr const char* kEnds[] = {"\n", "\r\n", "\r"};
    std::string text;
    std::vector<std::string> lines;
    // 11 paddings and 3 kinds of end have no common factor, so within 33 lines each padding meets
    // each end.
    for (int i = 0; i < 9000; i++) {
        lines.push_back(std::string(static_cast<size_t>(i % 11), 'x') + "end" + std::to_string(i));
        text += lines.back() + kEnds[i % 3];
    }
    m_folder.Write("f", text + "last");
    lines.push_back("last");
    const MagicCookie refnum = Open("f", kFileOpen, kOpenReadOnly);
    const uint32_t type = Type("array string");
    // The first four rounds take 5021 of the 9001 lines and -1 takes the other 3980, "last" among
    // them though it has no end.
    for (const int32_t count : {3, 17, 5000, 1, -1}) {
        TextArray read({0});
        EXPECT_EQ(0, FPReadText(refnum, 0, &count, 1, 0, read.Var(), &m_map, type, 0, nullptr, nullptr));
        const size_t got = count < 0 ? lines.size() : static_cast<size_t>(count);
        EXPECT_EQ(std::vector<std::string>(lines.begin(), lines.begin() + static_cast<int64_t>(got)), read.Texts())
            << count;
        // What was read leaves the list, so its front stays level with the position of refnum.
        lines.erase(lines.begin(), lines.begin() + static_cast<int64_t>(got));
    }
    EXPECT_EQ(0, RTFPClose(refnum));
}

// Large files of other systems are read in pieces.
TEST_F(FileText, ConvertsLineEndsThatLieAcrossTwoPieces) {
    for (const std::string end : {"\n", "\r\n", "\r"}) {
        const std::string file = "a" + end + "b" + end + end + "c" + end;
        m_folder.Write("f", file);
        // With pieces of one byte a CR and its LF come in different calls. The CR gives the line
        // end at once and the LF then adds nothing, so such a call answers with an empty text.
        for (const size_t piece : {1, 2, 3}) {
            std::string all;
            const MagicCookie refnum = Open("f", kFileOpen, kOpenReadOnly);
            for (size_t at = 0; at < file.size(); at += piece) {
                // With CR LF the file has 11 bytes, so pieces of 2 leave 1 and pieces of 3 leave 2
                // for the last call; a larger count would give 4.
                const auto count = static_cast<int32_t>(std::min(piece, file.size() - at));
                Value text(TypeFromText("string"));
                const uint32_t type = Type("string");
                EXPECT_EQ(0, FPReadText(refnum, 0, &count, 0, 1, text.Data(), &m_map, type, 0, nullptr, nullptr));
                all += Saved(text.Type(), text.Data()).substr(4);
            }
            EXPECT_EQ("a\nb\n\nc\n", all) << piece;
            EXPECT_EQ(0, RTFPClose(refnum));
        }
    }
}

// Such a piece may end with a whole line, and only a text has line ends.
TEST_F(FileText, ReadsALineOrOtherDataBehindAPiece) {
    m_folder.Write("f", "a\r\nb\r\n\r\nc");
    const MagicCookie refnum = Open("f", kFileOpen, kOpenReadOnly);
    const auto read = [&](int32_t count, int32_t convert) {
        Value text(GetStringTDR());
        const int32_t index = count ? 0 : -1;  // 0: a line
        EXPECT_EQ(0, FPReadText(refnum, 0, &count, !count, convert, text.Data(), &m_map, Type("string"), index, nullptr,
                                nullptr));
        return StrOf(text.As<LStrHandle>());
    };
    // Takes "a" and CR, which already becomes the line end. The next call passes over the LF left
    // behind and reads "b" with its own CR LF.
    EXPECT_EQ("a\n", read(2, 1));
    EXPECT_EQ("b\n", read(0, 1));
    // Read without conversion, this CR stays a CR, so the LF behind it is data for the next call
    // and must not be passed over.
    EXPECT_EQ("\r", read(1, 0));
    EXPECT_EQ("\nc", read(2, 1));
    EXPECT_EQ(0, RTFPClose(refnum));
}

// Otherwise the next line would be joined to one whose end found no room, and who follows a file would find two lines.
TEST_F(FileText, WritesALineTogetherWithItsEnd) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    const MagicCookie refnum = Open("disk/f");
    const uint32_t type = Type("array string");
    // The first line takes 1 byte and each further one 8, seven characters and the end. After 8191
    // of those 65529 bytes are written and 7 are free: room for the characters but not for their
    // end, so a divided write would show in the size.
    TextArray first({1}, {""}), line({1}, {"a line."});
    EXPECT_EQ(0, FPWriteText(refnum, 0, first.Var(), &m_map, type, nullptr, 0));
    while (!FPWriteText(refnum, 0, line.Var(), &m_map, type, nullptr, 0)) {
    }
    EXPECT_EQ(9, RTFPClose(refnum));
    EXPECT_EQ(65536u - 7, std::filesystem::file_size(m_folder / "disk/f"));
}

// Reading ahead must not leave the position beyond the second line, or "c" would be missing from
// the rest.
TEST_F(FileText, ReadsOnWhereItStopped) {
    m_folder.Write("f", "a\nb\nc");
    const MagicCookie refnum = Open("f", kFileOpen, kOpenReadOnly);
    const int32_t two = 2;
    Value lines(TypeFromText("array string")), rest(GetStringTDR());
    EXPECT_EQ(0, FPReadText(refnum, 0, &two, 1, 0, lines.Data(), &m_map, Type("array string"), 0, nullptr, nullptr));
    EXPECT_EQ(0, FPReadText(refnum, 0, nullptr, 0, 0, rest.Data(), &m_map, Type("string"), -1, nullptr, nullptr));
    EXPECT_EQ("c", StrOf(rest.As<LStrHandle>()));
    EXPECT_EQ(0, RTFPClose(refnum));
}

// The system's own files say that they are empty.
TEST_F(FileText, ReadsFilesWithoutASize) {
    Value text(GetStringTDR());
    EXPECT_EQ(0, FPReadText(AsFile(AutoPath(P("/proc/self/status"))), 1, nullptr, 0, 0, text.Data(), &m_map,
                            Type("string"), -1, nullptr, nullptr));
    EXPECT_TRUE(StrOf(text.As<LStrHandle>()).starts_with("Name:"));
}

TEST_F(FileText, WritesStringsAndLines) {
    const TextArray lines({3}, {"a", "", "b\r\nc"});
    // The data passed is the address of the handle, not the handle, so both handles need variables
    // that last through the loop.
    const UHandle array = const_cast<TextArray&>(lines).Var()[0];
    const LongText text("x\r\ny");
    const LStrHandle string = text.Get();
    const int32_t number = 5;
    const struct {
        const char* type;
        const void* data;
        uint32_t options;
        std::string expected;
    } cases[] = {
        {"array string", &array, 0, "a\n\nb\r\nc\n"},
        {"array string", &array, kTextConvertEOL, "a\n\nb\nc\n"},
        {"string", &string, 0, "x\r\ny"},
        {"string", &string, kTextConvertEOL, "x\ny"},
        {"i32", &number, 0, ""},
    };
    // The cases write the same path and their texts get shorter, so old contents left behind would
    // show. The i32 writes nothing and leaves an empty file.
    for (const auto& c : cases) {
        EXPECT_EQ(0, FPWriteText(AsFile(At("f")), 1, c.data, &m_map, Type(c.type), nullptr, c.options));
        EXPECT_EQ(c.expected, m_folder.Read("f")) << c.type << c.options;
    }
}

TEST_F(FileText, FormatsAndScans) {
    int32_t number = 42, badArg = 0;
    double real = 2.5;
    FormatArg args[2] = {};
    args[0].type = Type("i32"), args[0].data = &number;
    args[1].type = Type("dbl"), args[1].data = &real;
    const LongText format("%d;%.3f\n"), wrong("%d"), scan("%d;%f");
    EXPECT_EQ(0, DoFilPrintfNode(format.Get(), AsFile(At("f")), 1, nullptr, 2, &badArg, args, &m_map));
    EXPECT_EQ("42;2.500\n", m_folder.Read("f"));
    // One directive for two values is refused before the file is opened, so "g" must not come into
    // being.
    EXPECT_EQ(-83, DoFilPrintfNode(wrong.Get(), AsFile(At("g")), 1, nullptr, 2, &badArg, args, &m_map));
    EXPECT_FALSE(std::filesystem::exists(m_folder / "g"));
    EXPECT_EQ(-1, DoFilPrintfNode(format.Get(), 99, 0, nullptr, 2, &badArg, args, &m_map));

    std::string numbers(5000, ' ');
    m_folder.Write("f", numbers += "7;1e3 rest");
    MagicCookie refnum = 0;
    // The refnum handed back stands right behind 1e3, not behind what was read ahead, so the rest
    // starts with the blank. The caller has to close it.
    EXPECT_EQ(0, DoFilScanfNode(scan.Get(), AsFile(At("f")), 1, &refnum, 2, &badArg, nullptr, args, &m_map));
    EXPECT_EQ(7, number);
    EXPECT_EQ(1000, real);
    Value rest(GetStringTDR());
    EXPECT_EQ(0, FPReadText(refnum, 0, nullptr, 0, 0, rest.Data(), &m_map, Type("string"), -1, nullptr, nullptr));
    EXPECT_EQ(" rest", StrOf(rest.As<LStrHandle>()));
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_EQ(-7, DoFilScanfNode(scan.Get(), AsFile(At("none")), 1, nullptr, 2, &badArg, nullptr, args, &m_map));
}

TEST_F(FileText, NoLineOfAPipeIsLost) {
    ASSERT_EQ(0, mkfifo((m_folder / "pipe").c_str(), 0600));
    // On Linux a pipe opened for both directions does not wait for a partner, and the open for
    // reading below then finds a writer.
    const int writer = open((m_folder / "pipe").c_str(), O_RDWR);
    const MagicCookie refnum = Open("pipe", kFileOpen, kOpenReadOnly);
    const std::string lines = "T=1\nT=2\n3\n4\n5\n6;\n";
    EXPECT_EQ(ssize_t(lines.size()), write(writer, lines.data(), lines.size()));
    // Closed only now: the open reader keeps the written bytes alive, and without a writer the
    // scans meet an end instead of waiting for more.
    close(writer);
    int32_t a = 0, b = 0;
    Value text(GetStringTDR());
    const FormatArg first = {Type("i32"), 0, &a}, second = {Type("i32"), 0, &b},
                    third = {Type("string"), 0, text.Data()};
    const auto scan = [&](const char* format, const std::vector<FormatArg>& args) {
        EXPECT_EQ(0, DoFilScanfNode(LongText(format).Get(), refnum, 0, nullptr, int32_t(args.size()), nullptr, nullptr,
                                    args.data(), &m_map))
            << format;
    };
    // A pipe cannot be set back, so what a scan takes beyond its match must still reach the next
    // one. Here the format ends with the line end of "T=1", and the second scan has to start at
    // "T=2".
    scan("T=%d\n", {first});
    EXPECT_EQ(1, a);
    scan("T=%d ", {first});
    EXPECT_EQ(2, a);
    scan("%d %d\n", {first, second});
    EXPECT_EQ(34, 10 * a + b);
    scan("%[^;]", {third});
    EXPECT_EQ("5\n6", StrOf(text.As<LStrHandle>()));
    EXPECT_EQ(0, RTFPClose(refnum));
}

// Files are read in pieces; that must not show.
TEST_F(FileText, FuzzedFilesAreScannedAsTheirTextIs) {
    constexpr std::string_view kFormats[] = {"%d", "%f", "%s", "%x", ";", " ", "%[a-z]", "%5s", "\\n", "%[^;]"};
    constexpr std::string_view kTexts[] = {"1", "-2.5e3", "abc", ";", " ", "\n", "FF", "99999999999999999999"};
    const uint32_t kinds[] = {Type("i32"), Type("dbl"), Type("string")};
    Fuzz(250, [&](FuzzRandom& random) {
        // Format, text and argument types are drawn independently, so many do not fit together;
        // then both routes must fail with the same code and argument.
        const LongText format(AnyText(kFormats, 4, random));
        std::string all = AnyText(kTexts, 8, random);
        if (random() % 8 == 0) all.append(random() % 3000, " x;1"[random() % 4]);
        all += AnyText(kTexts, 4, random);
        std::erase(all, '\r');  // line ends of other systems count in files only
        const LongText text(all);
        // Lie in pairs, the value for the text scan before that for the file scan. Each is
        // allocated by itself, so the addresses kept in args hold while the vector grows.
        std::vector<std::unique_ptr<Value>> values;
        std::vector<FormatArg> args[2];
        for (uint32_t left = random() % 3 + 1; left; left--) {
            const uint32_t kind = kinds[random() % 3];
            for (std::vector<FormatArg>& list : args) {
                values.push_back(std::make_unique<Value>(m_map.Get(kind).type));
                list.push_back({kind, 0, values.back()->Data()});
            }
        }
        std::filesystem::remove(m_folder / "f");
        m_folder.Write("f", text.Str());
        const auto count = static_cast<int32_t>(args[0].size());
        const std::vector<const void*> defaults(args[0].size());
        int32_t bad[2] = {}, next = 0;
        const MgErr ofText = DoStrScanfNode(format.Get(), text.Get(), nullptr, 0, &next, count, &bad[0],
                                            defaults.data(), args[0].data(), &m_map);
        const MgErr ofFile = DoFilScanfNode(format.Get(), AsFile(At("f")), 1, nullptr, count, &bad[1], defaults.data(),
                                            args[1].data(), &m_map);
        EXPECT_EQ(ofText, ofFile) << format.Str() << " of " << text.Str();
        EXPECT_EQ(bad[0], bad[1]);
        // Compared after failures too, as a failed scan also has to leave equal values.
        for (size_t i = 0; i < values.size(); i += 2)
            EXPECT_EQ(Saved(values[i]->Type(), values[i]->Data()), Saved(values[i]->Type(), values[i + 1]->Data()))
                << format.Str() << " of " << text.Str();
    });
}

}  // namespace
