// Stands in for the menus until the application has texts for them: nothing opens.
#include "graphs/ChoiceMenu.h"

ChoiceMenu::ChoiceMenu(int32_t) {}
ChoiceMenu::~ChoiceMenu() {
    for (const Pictures& pictures : m_pictures) DisposeMenu(pictures.menu);
}
void ChoiceMenu::Add(int32_t, Action, ItemState) {}
void ChoiceMenu::AddText(const std::string&, const std::string&, Action, ItemState) {}
void ChoiceMenu::AddSeparator() {}
ChoiceMenu& ChoiceMenu::AddMenu(int32_t, int32_t menuID, ItemState) {
    return *m_menus.emplace_back(std::make_unique<ChoiceMenu>(menuID));
}
void ChoiceMenu::AddPictures(int32_t, BaseMenu* pictures, int32_t, std::function<void(int32_t)> action) {
    if (pictures) m_pictures.push_back({pictures, std::move(action)});
}
void ChoiceMenu::AddColor(int32_t, uint32_t, std::function<void(uint32_t)>) {}
bool ChoiceMenu::PopUp(BasicObject*, Point) {
    return false;
}
bool ChoiceMenu::Choose(int32_t, int32_t) {
    return false;
}
