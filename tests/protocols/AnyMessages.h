// Messages of panels as hostile peers send them.
#pragma once
#include <cstring>

#include "Fuzz.h"
#include "protocols/PanelMessages.h"

// The fields behind the message's own say anything, and so does its body.
inline void AppendAnyMessage(const FPMsgInfo& message, uint32_t number, FuzzRandom& random, FPBytes* bytes) {
    const size_t header = bytes->size(), size = random() % 3 ? random() % 64 : 0;
    FPAppendMessage(message, number, false, bytes);
    bytes->resize(header + kFPHeaderSize);
    const auto put = [&](size_t word, uint32_t value) {
        value = __builtin_bswap32(value);
        std::memcpy(&(*bytes)[header + 4 * word], &value, sizeof value);
    };
    for (size_t word = 5; word < 12; word++) put(word, random() % 4 ? random() % 64 : uint32_t(random()));
    put(12, uint32_t(size));
    for (size_t i = 0; i < size; i++) bytes->push_back(uint8_t(random() % 3 ? random() % 12 : random()));
}
