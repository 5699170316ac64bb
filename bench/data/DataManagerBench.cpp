/*
 * Measures bulk work on data of about 100 MB: flattening, unflattening, type casts, replacing
 * words, and copying an array of strings. Inputs are built once and kept in statics, which the
 * captureless lambdas can reach and which are never freed. The results, in contrast, start from
 * null handles and are disposed of in the same run, so allocation counts on both sides. The casts
 * and the deep copy find their types by index in a DSTM, which must be filled before they run.
 */
#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "Bench.h"
#include "data/DataManager.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Strings.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

// 100000000 / 8 makes 12500000 doubles.
constexpr size_t kBytes = 100000000, kDoubles = kBytes / 8, kTexts = 1000000;

// Returns the index under which the type was entered; it is valid for this table only.
uint32_t Add(DSTM& types, const TDImpPtr& type) {
    uint32_t index;
    types.AddTD(type, 0, &index);
    return index;
}

// The same array for all runs; it is never freed.
UHandle Doubles() {
    // The initializer runs once, in the first call; later calls return the same handle, so callers
    // must neither change nor dispose of it.
    static const UHandle array = [] {
        // The int32 length stands at the start, and the doubles begin at 8 because of their
        // alignment.
        UHandle made = DSNewHClr(8 + kBytes);
        *reinterpret_cast<int32_t*>(*made) = kDoubles;
        for (size_t i = 0; i < kDoubles; i++) reinterpret_cast<double*>(*made + 8)[i] = static_cast<double>(i);
        return made;
    }();
    return array;
}

// memcpy reads and writes the words without asking for alignment, and compilers turn it into plain
// moves. The double 1.0, in memory 00 00 00 00 00 00 F0 3F, comes out as 3F F0 and six zero bytes.
void SwapLoop(const uint8_t* source, uint8_t* destination, size_t count) {
    for (size_t i = 0; i < count; i++) {
        uint64_t word;
        std::memcpy(&word, source + 8 * i, 8);
        word = __builtin_bswap64(word);
        std::memcpy(destination + 8 * i, &word, 8);
    }
}
// The swap loop reverses the bytes of each double while copying; memcpy shows the limit set by
// memory alone. new without parentheses leaves the block uninitialized, so no time goes into
// clearing it.
void AgainstSwapAndCopy(Bench& bench) {
    bench.Against("a new block, a swap loop", [] {
        std::unique_ptr<uint8_t[]> block(new uint8_t[kBytes]);
        SwapLoop(*Doubles() + 8, block.get(), kDoubles);
        Keep(block.get());
    });
    bench.Against("a new block, memcpy", [] {
        std::unique_ptr<uint8_t[]> block(new uint8_t[kBytes]);
        std::memcpy(block.get(), *Doubles() + 8, kBytes);
        Keep(block.get());
    });
}

}  // namespace

BENCH(FlattenDoubles, "100 MB of doubles into a string") {
    bench.Ours([] {
        LStrHandle text = nullptr;
        // The routine takes the address of a handle, so the result of Doubles needs a variable.
        const UHandle array = Doubles();
        FlattenToLStrHandle(&text, GetFloat64ArrayTDR(), &array);
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
    });
    AgainstSwapAndCopy(bench);
}

BENCH(UnflattenDoubles, "100 MB of doubles out of a string") {
    static LStrHandle text = nullptr;
    const UHandle array = Doubles();
    // The text to read is produced before the timing, so only the way back is measured.
    FlattenToLStrHandle(&text, GetFloat64ArrayTDR(), &array);
    bench.Ours([] {
        UHandle read = nullptr;
        UnflattenFromLStrHandleTD(text, GetFloat64ArrayTDR(), &read);
        DSDisposeHandle(read);
    });
    AgainstSwapAndCopy(bench);
}

BENCH(TypeCastToString, "100 MB of doubles cast to a string") {
    static DSTM types;
    // Statics in a function are initialized in the order of their declarations, so the table
    // exists before the two types are added to it.
    static const uint32_t array = Add(types, GetFloat64ArrayTDR()), string = Add(types, GetStringTDR());
    bench.Ours([] {
        LStrHandle text = nullptr;
        const UHandle source = Doubles();
        TypeCast(&types, array, string, &source, &text, 0, nullptr);
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
    });
    AgainstSwapAndCopy(bench);
}

BENCH(TypeCastFromString, "a string of 100 MB cast to doubles") {
    static DSTM types;
    static const uint32_t array = Add(types, GetFloat64ArrayTDR()), string = Add(types, GetStringTDR());
    static LStrHandle text = nullptr;
    const UHandle source = Doubles();
    // The cast in the other direction prepares the input; the measured one below exchanges the two
    // indexes.
    TypeCast(&types, array, string, &source, &text, 0, nullptr);
    bench.Ours([] {
        UHandle made = nullptr;
        TypeCast(&types, string, array, &text, &made, 0, nullptr);
        DSDisposeHandle(made);
    });
    AgainstSwapAndCopy(bench);
}

BENCH(TypeCastWords, "100 MB of 16-bit words cast to a string") {
    static DSTM types;
    static const uint32_t array = Add(types, GetUInt16ArrayTDR()), string = Add(types, GetStringTDR());
    // Elements of 2 bytes need no padding after the int32 length, so they begin at 4 rather than
    // 8. There are 50000000 of them.
    static UHandle words = [] {
        UHandle made = DSNewHClr(4 + kBytes);
        *reinterpret_cast<int32_t*>(*made) = kBytes / 2;
        return made;
    }();
    bench.Ours([] {
        LStrHandle text = nullptr;
        TypeCast(&types, array, string, &words, &text, 0, nullptr);
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
    });
    bench.Against("a new block, a swap loop", [] {
        std::unique_ptr<uint16_t[]> block(new uint16_t[kBytes / 2]);
        // Skips the 4 bytes of the length, so that only elements are swapped.
        const auto* source = reinterpret_cast<const uint16_t*>(*words + 4);
        for (size_t i = 0; i < kBytes / 2; i++) block[i] = __builtin_bswap16(source[i]);
        Keep(block.get());
    });
}

// Both replace in a copy of the text, like a program that uses the original text elsewhere, too.
static void BenchReplace(Bench& bench, const char* search, const char* replacement) {
    // The three replacing benchmarks share these statics, so each call sets the words and builds
    // the text again.
    static std::string text, wanted, put;
    wanted = search;
    put = replacement;
    // The sentence has 45 bytes and contains each searched word once. 2222223 repetitions give
    // 100000035 bytes, the first length that is not below kBytes.
    text.clear();
    while (text.size() < kBytes) text += "The quick brown fox jumps over the lazy dog. ";
    bench.Ours([] {
        LStrHandle string = nullptr;
        // The replacement changes the string itself, so each run needs a fresh copy; otherwise
        // later runs would find nothing to replace.
        LStrFromPtr(&string, static_cast<int32_t>(text.size()), text.data());
        SearchReplaceString(&string, reinterpret_cast<const uint8_t*>(wanted.data()),
                            static_cast<int32_t>(wanted.size()), reinterpret_cast<const uint8_t*>(put.data()),
                            static_cast<int32_t>(put.size()), 0, 1, 0, nullptr, nullptr);
        DSDisposeHandle(reinterpret_cast<UHandle>(string));
    });
    bench.Against("memmem, std::string::append", [] {
        const std::string source = text;
        std::string result;
        const char *from = source.data(), *const end = from + source.size();
        // memmem returns null when no hit is left, which ends the loop. The search goes on behind
        // the hit in the source, so inserted words are never searched.
        while (const auto* found = static_cast<const char*>(memmem(from, end - from, wanted.data(), wanted.size()))) {
            result.append(from, found).append(put);
            from = found + wanted.size();
        }
        // Adds what follows the last hit, or the whole text if there was none.
        result.append(from, end);
        Keep(result.data());
    });
}
BENCH(ReplaceByLonger, "every \"fox\" in 100 MB becomes a longer word") { BenchReplace(bench, "fox", "hedgehog"); }
BENCH(ReplaceByShorter, "every \"brown\" in 100 MB becomes a shorter word") { BenchReplace(bench, "brown", "red"); }
BENCH(ReplaceByEqual, "every \"fox\" in 100 MB becomes another word") { BenchReplace(bench, "fox", "cat"); }

// Ours is slower: each text is a handle, which consists of a word, and a header of 32 bytes in front of the data.
BENCH(CopyStrings, "an array of a million strings copied and freed") {
    static DSTM types;
    static const uint32_t index = Add(types, MakeArrayTD(1, GetStringTDR()).Canonical());
    // Since the text does not fit into the object, copying a std::string allocates memory as well,
    // which keeps the comparison fair.
    static const std::vector<std::string> texts(kTexts, "a text that is too long to lie in the string object itself");
    static const UHandle source = [] {
        // 8 bytes for the length and its padding, then one 8-byte handle for each text. The block
        // is made cleared, since LStrFromPtr gets the address of a handle in it and must find null
        // there.
        UHandle made = DSNewHClr(8 + 8 * kTexts);
        *reinterpret_cast<int32_t*>(*made) = kTexts;
        for (size_t i = 0; i < kTexts; i++)
            LStrFromPtr(reinterpret_cast<LStrHandle*>(*made + 8) + i, static_cast<int32_t>(texts[i].size()),
                        texts[i].data());
        return made;
    }();
    bench.Ours([] {
        UHandle copy = nullptr;
        CopyDataDSTM(&types, index, &source, &copy, 0);
        // The data to free reaches from &copy up to &copy + 1, that is one array handle, whose
        // type leads on to the strings in it.
        DeflateDataDSTM(&types, index, &copy, &copy + 1);
    });
    bench.Against("std::vector<std::string>", [] {
        // The copy is destroyed at the end of the lambda, so freeing is timed here too.
        const std::vector<std::string> copy(texts);
        Keep(copy.data());
    });
}
