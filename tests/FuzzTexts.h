// Texts for attacks on what reads texts.
#pragma once
#include <string_view>

#include "Fuzz.h"

// Up to so many of the pieces, one after the other, and now and then any byte.
template <class Pieces>
std::string AnyText(const Pieces& pieces, uint32_t most, FuzzRandom& random) {
    std::string text;
    for (uint32_t left = random() % (most + 1); left; left--) {
        if (random() % 16)
            text += pieces[random() % std::size(pieces)];
        else
            text += static_cast<char>(random());
    }
    return text;
}

// A text some of whose pieces, which reach from one of the marks to another one, are left out, doubled or exchanged, or
// some of whose bytes are others.
inline std::string Rearranged(std::string text, std::string_view marks, FuzzRandom& random) {
    const std::string sound = text;
    for (uint32_t times = random() % 3 + 1; times; times--) {
        const auto place = [&](const std::string& in) {
            return std::min(in.find_first_of(marks, random() % (in.size() + 1)), in.size());
        };
        const auto length = [&](const std::string& in, size_t from) {
            size_t end = from;
            for (uint32_t pieces = random() % 3 + 1; pieces && end < in.size(); pieces--)
                end = std::min(in.find_first_of(marks, end + 1), in.size());
            return end - from;
        };
        const size_t at = place(text), from = place(sound);
        switch (random() % 8) {
            case 0:
                text.erase(at, length(text, at));
                break;
            case 1:
            case 2:
                text.insert(at, sound, from, length(sound, from));
                break;
            case 3:
                text.replace(at, length(text, at), sound, from, length(sound, from));
                break;
            default:
                if (!text.empty()) text = Damaged(text, random);
        }
    }
    return text;
}
