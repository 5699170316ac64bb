/*
 * Switches between ranges of dialog items. AddPage hides the items it is given, so a page stays
 * hidden until ShowPage picks it.
 */
#include "dialogs/DialogPages.h"

#include "dialogs/Dialogs.h"

int32_t DialogPages::AddPage(int32_t firstItem, int32_t lastItem) {
    for (int32_t item = firstItem; item <= lastItem; item++) DlgHideControl(m_dialog, item);
    m_pages.emplace_back(firstItem, lastItem);
    return int32_t(m_pages.size());
}
void DialogPages::ShowPage(int32_t page) {
    if (page < 0 || size_t(page) >= m_pages.size() || page == m_shown) return;
    const auto change = [this](int32_t of, void (*how)(ObjectHeap*, int32_t)) {
        const auto [first, last] = m_pages[size_t(of)];
        for (int32_t item = first; item <= last; item++) how(m_dialog, item);
    };
    // Hiding comes first, so an item that belongs to both pages ends up shown.
    if (m_shown >= 0) change(m_shown, DlgHideControl);
    change(page, DlgShowControl);
    m_shown = page;
}
