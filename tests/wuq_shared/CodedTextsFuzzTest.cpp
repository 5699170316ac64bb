// Texts of other machines and of files: coded bytes, UTF-8, paths of network variables, identifiers, numbers. What they
// make becomes the same again from the text that is made of it.
#include "FuzzTexts.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/Guid.h"
#include "wuq_shared/NumberText.h"
#include "wuq_shared/TextEncoding.h"
#include "wuq_shared/TrevanoURL.h"
#include "wuq_shared/Utf8Conversion.h"

using namespace zd::pemso;

namespace {

template <class Work>
bool Reads(Work work) {  // false: refused
    try {
        work();
        return true;
    } catch (const exception::Exception&) {
        return false;
    }
}

TEST(CodedTextsFuzzTest, WhatIsReadIsWrittenAsTheSame) {
    constexpr std::string_view kPieces[] = {"\\",
                                            "\\\\",
                                            ".",
                                            "..",
                                            "'",
                                            "''",
                                            "a",
                                            "host",
                                            "localhost",
                                            " ",
                                            "=",
                                            "==",
                                            "QUJD",
                                            "+/",
                                            "-7",
                                            "0x1F",
                                            "1.5e9",
                                            "99999999999999999999",
                                            "{4FA77805-5C83-4BA2-AA76-E2EF72969839}",
                                            "\xC3\xA9",
                                            "\xE4\xB8\xAD",
                                            "\xF7\xBF\xBF\xBF",
                                            "\xED\xA0\x80",
                                            "\xC3",
                                            "%",
                                            "/",
                                            ":",
                                            "!\"#$",
                                            "`"};
    uint32_t paths = 0, coded = 0;
    Fuzz(1500, [&](FuzzRandom& random) {
        const std::string text = AnyText(kPieces, 8, random);
        const std::vector<char> exact(text.begin(), text.end());
        const char *const begin = exact.data(), *const end = begin + exact.size();
        const NarrowString narrow(text.c_str());
        std::vector<wchar_t> wide(exact.size() + 1);
        WideString shown;
        if (Reads([&] { wide.resize(Utf8ToWide(begin, end, wide.data(), wide.data() + wide.size())); })) {
            std::vector<char> back(exact.size() + 1);
            const size_t size =
                WideToUtf8(wide.data(), wide.data() + wide.size(), back.data(), back.data() + back.size());
            EXPECT_EQ(text, std::string(back.data(), size));
            wide.push_back(0);
            shown = WideString(wide.data());
        }
        for (const char* encoding : {"UTF-8", "ISO-8859-1", "UTF-16", "SHIFT_JIS"}) {
            std::vector<wchar_t> room(4);
            wchar_t* last = room.data() + room.size();
            Reads([&] { ConvertToWide(begin, end, encoding, room.data(), &last); });
        }
        Reads([&] {
            const TrevanoURL path(shown);
            paths++;
            const WideString written = path.ToString();
            EXPECT_TRUE(written == TrevanoURL(written).ToString()) << text;
            TrevanoURL longer(L"\\\\here\\there.it");
            Reads([&] { longer.AppendPath(path, '.'); });
        });
        Reads([&] {
            const NarrowString bytes = Base64Decode(narrow);
            coded++;
            std::string same(narrow.begin(), narrow.end());
            Base64Decode(&same);
            EXPECT_EQ(same, std::string(bytes.begin(), bytes.end()));
        });
        PrintableToBytes(narrow);
        Reads([&] { Guid{shown}; });
        for (const int32_t base : {2, 10, 16}) {
            Reads([&] { StringToUInt64(narrow, base); });
            Reads([&] { StringToInt32(shown, base); });
            Reads([&] { StringToUInt8Strict(narrow, base); });
        }
        Reads([&] { StringToFloat(narrow, "C"); });
    });
    EXPECT_LT(100u, paths);
    EXPECT_LT(100u, coded);
}

}  // namespace
