// Long menus.
#include <array>
#include <memory>
#include <string>
#include <vector>

#include "Bench.h"
#include "QXManager/Fonts.h"
#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"
#include "mgcore/ServiceRegistry.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kItems = 10000;

// Holds the main loop and window manager services, released in reverse order, along with the texts
// of the items. The benchmarks keep it alive while they use its menus.
struct Names {
    Names() {
        GetMainLoopService()->Acquire();
        GetWindowManagerService()->Acquire();
        WStartUserInterface();
        for (int32_t i = 0; i < kItems; i++) {
            // 7919 shares no factor with 10000, so each channel number occurs once but out of
            // order: 0, 7919, 5838 and so on.
            const std::string name = "Channel " + std::to_string(i * 7919 % kItems);
            // A length byte precedes the text, for example 12 before "Channel 7919".
            texts.push_back(static_cast<char>(name.size()) + name);
        }
    }
    ~Names() {
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    // Points into texts, so it is valid only while this object lives.
    ConstPStr At(int32_t i) const { return reinterpret_cast<ConstPStr>(texts[static_cast<size_t>(i)].data()); }
    BaseMenu* Make() const {
        BaseMenu* menu;
        NewListMenu(&menu, At(0), 0);
        for (int32_t i = 0; i < kItems; i++) {
            BaseMenuItem* item;
            // The numbers passed here start at 1, so that no item gets 0.
            NewListMenuItem(&item, At(i), static_cast<uint64_t>(i) + 1);
            MenuInsertItem(menu, item, kLastMenuItem);
        }
        return menu;
    }
    std::vector<std::string> texts;
};

void Open(BaseMenu* menu) {
    const Rect launch = {10, 10, 10, 10};
    Rect screen, place;
    WGetScreenRect({0, 0}, &screen);
    MenuPlaceMenu(menu, &launch, kMenuAtCorner, &screen, &place);
    MenuCreateMenuWindow(menu, &place);
    if (MenuGetWindow(menu)) WUpdate(MenuGetWindow(menu));
}

}  // namespace

BENCH(MenuOpening, "a menu of 10,000 items made, laid out, opened and closed") {
    const auto names = std::make_shared<Names>();
    bench.Ours([=] {
        BaseMenu* const menu = names->Make();
        Open(menu);
        DisposeMenu(menu);
        WMainLoop(0, 1);
    });
    // Half of our time goes into making and deleting the items, a third into the window.
    bench.Against("measuring the texts", [=] {
        for (int32_t i = 0; i < kItems; i++) {
            Point32 size;
            // The first byte is the length, so the text starts one further on.
            TMeasureText(names->At(i) + 1, names->At(i)[0], MenuFont(), &size);
            Keep(size);
        }
    });
    bench.Against("as many objects", [=] {
        // Blocks of the size of a menu item, which leaves just the cost of allocating, clearing
        // and freeing them.
        std::vector<std::unique_ptr<std::array<char, sizeof(ListMenuItem)>>> objects;
        for (int32_t i = 0; i < kItems; i++)
            objects.push_back(std::make_unique<std::array<char, sizeof(ListMenuItem)>>());
        Keep(objects.data());
    });
}

BENCH(MenuHighlight, "the highlight moved from item to item a thousand times") {
    const auto names = std::make_shared<Names>();
    const std::shared_ptr<BaseMenu> menu(names->Make());
    Open(menu.get());
    // Four places, so that items 2 and 3 can be used as indexes directly; 0 and 1 stay unused.
    const auto rows = std::make_shared<std::vector<Rect>>(4);
    for (int32_t i = 2; i <= 3; i++) menu->GetItemRect(i, &(*rows)[static_cast<size_t>(i)]);
    bench.Ours([=] {
        for (int32_t i = 0; i < 1000; i++) {
            const Rect& r = (*rows)[2 + static_cast<size_t>(i & 1)];
            // The rectangle is local to the window, so the point is converted to global
            // coordinates before the request.
            Point p = {static_cast<int16_t>(r.top + 5), static_cast<int16_t>(r.left + 50)};
            WLocalToGlobal(menu->window, &p);
            WEvent event;
            SendMenuTrackRequest(&event, menu->window, p, false, menu->lastItem);
            // The item found becomes the last one, so that the next request, on the other row,
            // starts from it.
            menu->lastItem = MenuTrackOf(event).item;
        }
    });
    bench.Against("drawing two rows", [=] {
        const WSetupScope setup(menu->window);
        for (int32_t i = 0; i < 1000; i++) {
            // These are the two rows that a move changes: with i even, 2 is drawn plain and 3
            // highlighted, and with i odd the reverse.
            menu->At(2 + (i & 1))->Draw(&(*rows)[2 + static_cast<size_t>(i & 1)], kLookOverOthers);
            menu->At(3 - (i & 1))->Draw(&(*rows)[3 - static_cast<size_t>(i & 1)], kLookOverOthers | kLookHighlighted);
        }
    });
}
