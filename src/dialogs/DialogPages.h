// Items of a dialog that show by turns: its pages, which lie over each other. For the UI thread.
#pragma once
#include <utility>
#include <vector>

class ObjectHeap;

class DialogPages {
public:
    explicit DialogPages(ObjectHeap* dialog) : m_dialog(dialog) {}
    int32_t AddPage(int32_t firstItem, int32_t lastItem);  // hides them; the number of pages
    void ShowPage(int32_t page);                           // from 0; one that there isn't changes nothing
    int32_t ShownPage() const { return m_shown; }          // -1: none

private:
    ObjectHeap* const m_dialog;
    std::vector<std::pair<int32_t, int32_t>> m_pages;  // their first and last items
    int32_t m_shown = -1;
};
