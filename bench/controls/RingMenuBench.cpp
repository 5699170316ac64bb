#include <string>
#include <vector>

#include "Bench.h"
#include "controls/RingMenus.h"
#include "menus/Menus.h"

BENCH(RingMenu, "the menu of a ring with 10,000 items is made") {
    constexpr int32_t kItems = 10000;
    CPStrHandle texts = nullptr;
    CPStrSetEmptyCount(&texts, 0);
    for (int32_t i = 0; i < kItems; i++) {
        const std::string name = "A channel of the plant " + std::to_string(i);
        uint8_t text[64] = {uint8_t(name.size())};
        name.copy(reinterpret_cast<char*>(text + 1), name.size());
        CPStrInsertEfficient(texts, text, i, 0);
    }
    bench.Ours([=] { DisposeMenu(BuildRingMenu(texts, kItems, 7, false)); });
    // Ours makes an object with a name for each item, and replaces tabs and line ends in names by blanks.
    bench.Against("as many strings", [=] {
        std::vector<std::string> all;
        const uint8_t* at = (*texts)->str;
        for (int32_t i = 0; i < kItems; i++, at += at[0] + 1)
            all.emplace_back(reinterpret_cast<const char*>(at + 1), at[0]);
        Keep(all.data());
    });
}
