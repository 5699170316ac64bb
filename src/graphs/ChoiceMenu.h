// A shortcut menu in which each item knows what it does. One is made for each click, and goes when the choice has been
// carried out. Texts and tags are those of the application's items: see panelmenus/AppMenus.h. For the UI thread.
//
//     ChoiceMenu menu(kAnnotationMenu);
//     menu.Add(1241, [&] { DeleteAnnotation(graph, index); });
//     menu.PopUp(graph, where);
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "menus/Menus.h"

class BasicObject;

struct ItemState {
    bool enabled = true, checked = false;
};
struct PickedColors {
    uint32_t fore = 0, back = 0;
};
// Programs may forbid what was chosen. While one is asked the menu is gone; when it has agreed, whoever opened the menu
// makes it again, and hands over what was chosen.
struct MenuChoice {
    int32_t menuID = 0, item = 0;  // item 0: none yet
    PickedColors colors;
    std::string tag;
    explicit operator bool() const { return item != 0; }
};
struct MenuPrograms {             // without a way to come back they aren't asked, nor told
    bool isOfAnnotation = false;  // else of a plot or a cursor
    std::function<void(BasicObject* object, const MenuChoice& made)> again;
};

class ChoiceMenu {
public:
    using Action = std::function<void()>;

    explicit ChoiceMenu(int32_t menuID);
    ~ChoiceMenu();
    ChoiceMenu(const ChoiceMenu&) = delete;
    ChoiceMenu& operator=(const ChoiceMenu&) = delete;

    void Add(int32_t appItem, Action action, ItemState state = {});
    void AddText(const std::string& name, const std::string& tag, Action action, ItemState state = {});
    void AddSeparator();
    // A menu below an item; it lives as long as this one.
    ChoiceMenu& AddMenu(int32_t appItem, int32_t menuID, ItemState state = {});
    // One whose items are alike. It is the menu's from then on; checked: an item, or 0.
    void AddPictures(int32_t appItem, BaseMenu* pictures, int32_t checked, std::function<void(int32_t item)> action);
    // The user picks a color there, or with the second one either or both of two. The preview gets every one that he
    // passes, and in the end the old one.
    void AddColor(int32_t appItem, uint32_t color, std::function<void(uint32_t)> action,
                  std::function<void(uint32_t)> preview = {});
    void AddColors(int32_t appItem, PickedColors colors, std::function<void(PickedColors)> action,
                   std::function<void(PickedColors)> preview = {});

    // At a point in the object's coordinates. False: nothing was chosen, or the object has gone.
    bool PopUp(BasicObject* object, Point where, const MenuChoice& made = {}, const MenuPrograms& programs = {});
    bool Choose(int32_t menuID, int32_t item);  // carries it out

private:
    // By which programs know it; an item without one has that of the item that opens its menu. False: it isn't here.
    bool FindTag(const MenuChoice& choice, std::string* tag) const;
    void Append(int32_t position, Action action, ItemState state);
    struct Pictures {
        BaseMenu* menu;
        int32_t opener;  // its position
        std::function<void(int32_t)> action;
    };
    BaseMenu* m_menu = nullptr;
    int32_t m_opener = 0;           // of this menu, in the one above
    std::vector<Action> m_actions;  // by position
    std::vector<std::unique_ptr<ChoiceMenu>> m_menus;
    std::vector<Pictures> m_pictures;
    PickedColors m_colors;
    int32_t m_colorOpener = 0;
    bool m_hasTwoColors = false;
    std::function<void(PickedColors)> m_colorAction, m_colorPreview;
};
