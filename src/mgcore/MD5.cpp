/*
 * Computes the MD5 digest of a buffer in one call and keeps nothing between calls. MD5Of feeds
 * whole blocks of 64 bytes straight from the input into four state words, then builds the padded
 * end in a local buffer and feeds that. The steps of a block are unrolled at compile time, so that
 * round, word and shift are constants in each.
 */
#include "mgcore/MD5.h"

#include <bit>
#include <cstring>
#include <utility>

namespace {

constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

// One of the 64 steps. b, the value of the step before, comes last into each sum: everything else is ready by then.
template <size_t i>
inline void Step(uint32_t& a, uint32_t b, uint32_t c, uint32_t d, const uint32_t (&words)[16]) {
    constexpr size_t round = i / 16, factors[] = {1, 5, 3, 7}, starts[] = {0, 1, 5, 0};
    // Picks the word for this step: step 16 takes (5 * 16 + 1) % 16 = 1, step 17 takes 6. The sums
    // wrap at 32 bits, as MD5 requires.
    a += kSines[i] + words[(factors[round] * i + starts[round]) % 16];
    if constexpr (round == 0)
        a += d ^ (b & (c ^ d));
    else if constexpr (round == 1)
        a = a + (c & ~d) + (b & d);
    else if constexpr (round == 2)
        a += (c ^ d) ^ b;
    else
        a += c ^ (b | ~d);
    a = b + std::rotl(a, kShifts[round][i % 4]);
}
template <size_t... fours>
void Digest(uint32_t (&state)[4], const uint8_t* block, std::index_sequence<fours...>) {
    uint32_t words[16];
    // Copying lets the block start at any address.
    std::memcpy(words, block, sizeof words);  // little-endian, as the machine
    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
    (
        [&] {
            // The variables change roles instead of values: four steps update each of them once,
            // and the next four start with the same order. The fold over the comma runs the groups
            // from first to last, which matters because each step uses the results before it.
            Step<4 * fours>(a, b, c, d, words);
            Step<4 * fours + 1>(d, a, b, c, words);
            Step<4 * fours + 2>(c, d, a, b, words);
            Step<4 * fours + 3>(b, c, d, a, words);
        }(),
        ...);
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}
void Digest(uint32_t (&state)[4], const uint8_t* block) {
    Digest(state, block, std::make_index_sequence<16>());
}

}  // namespace

MD5Bytes MD5Of(const void* bytes, size_t length) {
    uint32_t state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    const auto* next = static_cast<const uint8_t*>(bytes);
    size_t left = length;
    for (; left >= 64; left -= 64, next += 64) Digest(state, next);

    uint8_t rest[128] = {};
    // Skipped when nothing is left, as bytes may be null for an empty input.
    if (left) std::memcpy(rest, next, left);
    rest[left] = 0x80;
    // The byte 0x80 and the length need 9 bytes: 55 left over fill 64 exactly, 56 need a second
    // block.
    const size_t size = left < 56 ? 64 : 128;
    const uint64_t bits = uint64_t{length} * 8;
    // The length goes into the last 8 bytes, low byte first; the zeros before it are the padding.
    std::memcpy(rest + size - sizeof bits, &bits, sizeof bits);
    for (size_t i = 0; i < size; i += 64) Digest(state, rest + i);

    MD5Bytes digest;
    std::memcpy(digest.data(), state, sizeof state);
    return digest;
}
