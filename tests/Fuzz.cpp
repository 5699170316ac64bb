/*
 * Stores attacks as plain files of 32-bit numbers and makes new ones out of those that were of
 * use. What the environment names is loaded at the start and handed out first; after that, Next
 * changes copies of what Keep has collected, or returns nothing, so that the attack draws only
 * fresh numbers.
 */
#include "Fuzz.h"

#include <filesystem>
#include <fstream>

namespace {

using Numbers = std::vector<uint32_t>;

Numbers ReadNumbers(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    Numbers numbers;
    for (uint32_t number; file.read(reinterpret_cast<char*>(&number), sizeof number);) numbers.push_back(number);
    return numbers;
}

void WriteNumbers(const std::filesystem::path& path, const Numbers& numbers) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(uint32_t));
}

// The name follows from the numbers alone, so Next can work out which file to remove without a
// stored path.
std::string NameOf(const Numbers& numbers) {
    const std::string_view bytes(reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(uint32_t));
    return std::to_string(std::hash<std::string_view>()(bytes)) + ".attack";
}

// Numbers must not be empty, as the place is drawn modulo their size, and other must be a
// different vector, since it is read after numbers was cut. The stretch is 1 to 32 long, but ends
// with the numbers.
void Change(Numbers& numbers, const Numbers& other, FuzzRandom& random) {
    const size_t at = random() % numbers.size(), length = std::min<size_t>(numbers.size() - at, 1u << random() % 6);
    const auto from = numbers.begin() + at;
    switch (random() % 8) {
        case 0:
            numbers.erase(from, from + length);
            break;
        case 1: {
            // A copy, because insert may not take its range from the vector that it changes.
            const Numbers again(from, from + length);
            numbers.insert(from, again.begin(), again.end());
            break;
        }
        case 2:  // the end of the one and that of the other
            numbers.resize(at);
            numbers.insert(numbers.end(), other.begin() + std::min(at, other.size()), other.end());
            break;
        case 3:
            for (size_t i = 0; i < length && at + i < other.size(); ++i) numbers[at + i] = other[at + i];
            break;
        case 4:
            *from ^= 1u << random() % 32;
            break;
        case 5:
            *from += random() % 9 - 4;
            break;
        default:
            *from = static_cast<uint32_t>(random());
            break;
    }
}

}  // namespace

FuzzAttacks::FuzzAttacks() {
    if (const char* again = std::getenv("QXRT_FUZZ_ATTACK")) m_again.push_back(ReadNumbers(again));
    const char* folder = std::getenv("QXRT_FUZZ_FOLDER");
    if (!folder) return;
    m_folder = folder;
    for (const auto& file : std::filesystem::directory_iterator(m_folder))
        if (file.path().extension() == ".attack") m_again.push_back(ReadNumbers(file.path()));
}

Numbers FuzzAttacks::Next(uint32_t seed) {
    Numbers next;
    // The inverted seed keeps these choices apart from the numbers that the attack itself draws
    // with the seed.
    FuzzRandom random(~seed);
    if (!m_again.empty()) {
        next = std::move(m_again.back());
        m_again.pop_back();
        if (!m_folder.empty()) std::filesystem::remove(m_folder + "/" + NameOf(next));  // it comes back if it's of use
    } else if (!m_kept.empty() && random() % 16) {
        const auto any = [&] {  // one of the latest as often as one of all
            const size_t among = random() % 2 ? m_kept.size() : std::min<size_t>(m_kept.size(), 20);
            return m_kept.end() - 1 - random() % among;
        };
        next = *any();
        // One, two, four or eight changes, fewer if one of them erases everything.
        for (uint32_t times = 1u << random() % 4; times && !next.empty(); --times) Change(next, *any(), random);
    }
    // Written before the attack runs, so the file is there even if the process dies in it.
    if (!m_folder.empty())  // with the seed it does the same again
        WriteNumbers(std::filesystem::temp_directory_path() / "last", next);
    return next;
}

void FuzzAttacks::Keep(Numbers numbers) {
    if (numbers.empty() || numbers.size() > 100000) return;
    if (!m_folder.empty()) WriteNumbers(m_folder + "/" + NameOf(numbers), numbers);
    m_kept.push_back(std::move(numbers));
}
