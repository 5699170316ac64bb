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
// Programs may forbid a choice. The menu is gone while a program is asked. When it agrees, whoever opened the menu
// makes it again, and passes the choice on.
struct MenuChoice {
    int32_t menuID = 0, item = 0;  // item 0: nothing was chosen yet
    PickedColors colors;
    std::string tag;
    explicit operator bool() const { return item != 0; }
};
struct MenuPrograms {             // without `again`, programs neither are asked nor hear of the choice
    bool isOfAnnotation = false;  // false: the menu of a plot or a cursor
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
    // Adds a menu below an item. It lives as long as this one.
    ChoiceMenu& AddMenu(int32_t appItem, int32_t menuID, ItemState state = {});
    // Adds a menu of pictures, and takes it over. checked: the item with the mark, or 0.
    void AddPictures(int32_t appItem, BaseMenu* pictures, int32_t checked, std::function<void(int32_t item)> action);
    // Adds an item for picking a color, or one for picking two colors together or separately. The preview gets every
    // color under the pointer, and in the end the old one.
    void AddColor(int32_t appItem, uint32_t color, std::function<void(uint32_t)> action,
                  std::function<void(uint32_t)> preview = {});
    void AddColors(int32_t appItem, PickedColors colors, std::function<void(PickedColors)> action,
                   std::function<void(PickedColors)> preview = {});

    // where: in the object's coordinates. Colors that are the only item open at once. False when nothing was chosen, or
    // the object has gone.
    bool PopUp(BasicObject* object, Point where, const MenuChoice& made = {}, const MenuPrograms& programs = {});
    bool Choose(int32_t menuID, int32_t item);  // carries out the item's action

private:
    // The tag by which programs know the item. An item without a tag has that of the item that opens its menu. False
    // when the item isn't in this menu.
    bool FindTag(const MenuChoice& choice, std::string* tag) const;
    void Append(int32_t position, Action action, ItemState state);
    struct Pictures {
        BaseMenu* menu;
        int32_t opener;  // the position of the item that opens the menu
        std::function<void(int32_t)> action;
    };
    BaseMenu* m_menu = nullptr;
    int32_t m_opener = 0;           // the position of the item that opens this menu, in the menu above
    std::vector<Action> m_actions;  // by the position of their items
    std::vector<std::unique_ptr<ChoiceMenu>> m_menus;
    std::vector<Pictures> m_pictures;
    PickedColors m_colors;
    int32_t m_colorOpener = 0;
    bool m_hasTwoColors = false;
    std::function<void(PickedColors)> m_colorAction, m_colorPreview;
};
