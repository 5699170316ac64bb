/*
 * Times the text classes and conversions against the standard library, iconv and libcrypto. The
 * UTF-8 benchmarks go through BenchBothWays, which repeats a short piece up to 100 MB, decodes it
 * once to get the wide text and its length, and then measures one direction.
 */
#include <dlfcn.h>
#include <iconv.h>

#include <memory>
#include <string>
#include <vector>

#include "Bench.h"
#include "wuq_shared/TextEncoding.h"
#include "wuq_shared/Utf8Conversion.h"

using namespace zd::pemso;

namespace {

constexpr uint32_t kTenMillion = 10000000;
constexpr size_t kHundredMB = 100000000;

// Text in a western language: mostly ASCII, with a few accents.
std::string MakeText(const char* piece) {
    std::string text;
    // Whole pieces are added, so no character is cut and the text may pass the limit by less than
    // one piece. The extra 100 bytes take that in without a reallocation, as long as pieces stay
    // shorter.
    text.reserve(kHundredMB + 100);
    while (text.size() < kHundredMB) text += piece;
    return text;
}

// iconv advances in and end and counts down size and room. These are all locals, so the next run
// begins at the start of the text again.
void RunIconv(const char* to, const char* from, const void* text, size_t size, std::vector<char>* out) {
    const iconv_t converter = iconv_open(to, from);
    char *in = static_cast<char*>(const_cast<void*>(text)), *end = out->data();
    size_t room = out->size();
    iconv(converter, &in, &size, &end, &room);
    iconv_close(converter);
    Keep(end);
}

void BenchBothWays(Bench& bench, const char* piece, bool decode) {
    const std::string text = MakeText(piece);
    // A byte of UTF-8 gives at most one wide character, so the byte count is room enough; the
    // resize then cuts wide to the count that Utf8ToWide returns.
    std::vector<wchar_t> wide(text.size());
    wide.resize(Utf8ToWide(text.data(), text.data() + text.size(), wide.data(), wide.data() + wide.size()));
    // In bytes. When decoding, just iconv writes here; when encoding, both sides do, and the size
    // of the text from which wide was made is enough.
    std::vector<char> out(decode ? wide.size() * sizeof(wchar_t) : text.size());
    if (decode) {
        bench.Ours(
            [&] { Keep(Utf8ToWide(text.data(), text.data() + text.size(), wide.data(), wide.data() + wide.size())); });
        bench.Against("iconv", [&] { RunIconv("WCHAR_T", "UTF-8", text.data(), text.size(), &out); });
    } else {
        bench.Ours(
            [&] { Keep(WideToUtf8(wide.data(), wide.data() + wide.size(), out.data(), out.data() + out.size())); });
        bench.Against("iconv", [&] { RunIconv("UTF-8", "WCHAR_T", wide.data(), wide.size() * sizeof(wchar_t), &out); });
    }
}

constexpr char kWestern[] = "Die Messung l\xC3\xA4uft seit gestern; alle Werte liegen im Bereich. ";
// Seven letters of two bytes and a space: 15 bytes become 8 wide characters.
constexpr char kGreek[] = "\xCE\x9C\xCE\xAD\xCF\x84\xCF\x81\xCE\xB7\xCF\x83\xCE\xB7 ";

}  // namespace

BENCH(StringAppend, "ten million appends of one byte") {
    bench.Ours([] {
        NarrowString text;
        // The cast keeps the low byte, so the appended bytes run through all 256 values again and
        // again.
        for (uint32_t i = 0; i < kTenMillion; i++) text.Append(1, static_cast<char>(i));
        Keep(text.CStr());
    });
    bench.Against("std::string::push_back", [] {
        std::string text;
        for (uint32_t i = 0; i < kTenMillion; i++) text.push_back(static_cast<char>(i));
        Keep(text.data());
    });
}

BENCH(AutoBufferAppend, "ten million appends of one byte") {
    bench.Ours([] {
        AutoBuffer buffer;
        for (uint32_t i = 0; i < kTenMillion; i++) {
            const char c = static_cast<char>(i);
            buffer.Append(&c, 1);
        }
        Keep(buffer.Data());
    });
    bench.Against("std::string::append", [] {
        std::string text;
        for (uint32_t i = 0; i < kTenMillion; i++) {
            const char c = static_cast<char>(i);
            text.append(&c, 1);
        }
        Keep(text.data());
    });
}

BENCH(Utf8DecodeWestern, "100 MB of UTF-8 into wide text") {
    BenchBothWays(bench, kWestern, true);
}
BENCH(Utf8DecodeGreek, "100 MB of two-byte UTF-8 into wide text") {
    BenchBothWays(bench, kGreek, true);
}
BENCH(Utf8EncodeWestern, "wide text into 100 MB of UTF-8") {
    BenchBothWays(bench, kWestern, false);
}
BENCH(Utf8EncodeGreek, "wide text into 100 MB of two-byte UTF-8") {
    BenchBothWays(bench, kGreek, false);
}

BENCH(Base64Encode, "100 MB, into a new text") {
    const std::string bytes = MakeText("\x01\xA7\xFF some bytes");
    void* library = dlopen("libcrypto.so.3", RTLD_NOW);
    const auto encode = reinterpret_cast<int (*)(unsigned char*, const unsigned char*, int)>(
        library ? dlsym(library, "EVP_EncodeBlock") : nullptr);
    // The function is looked up at run time, so the program links without libcrypto. Where it is
    // missing, ours isn't measured either.
    if (!encode) return;
    bench.Ours([&] { Keep(Base64Encode(ConstBuffer(bytes.data(), static_cast<uint32_t>(bytes.size()))).CStr()); });
    bench.Against("EVP_EncodeBlock", [&] {
        // Four characters for every three bytes, four more for a rest of one or two, and one for
        // the closing zero: 100000012 bytes get 133333348 + 5.
        const std::unique_ptr<unsigned char[]> text(new unsigned char[bytes.size() / 3 * 4 + 5]);
        encode(text.get(), reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
        Keep(text[0]);
    });
}
