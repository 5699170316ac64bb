// Pages of a dialog: groups of items in the same place, of which one shows at a time. For the UI thread.
#pragma once
#include <utility>
#include <vector>

class ObjectHeap;

class DialogPages {
public:
    explicit DialogPages(ObjectHeap* dialog) : m_dialog(dialog) {}
    int32_t AddPage(int32_t firstItem, int32_t lastItem);  // hides the items; answers the number of pages
    void ShowPage(int32_t page);                           // counts from 0; ignores other numbers
    int32_t ShownPage() const { return m_shown; }          // -1: no page

private:
    ObjectHeap* const m_dialog;
    std::vector<std::pair<int32_t, int32_t>> m_pages;  // the first and the last item of each page
    int32_t m_shown = -1;
};
