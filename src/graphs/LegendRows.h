// The rows of a legend that is a tree. The legend's owner says which rows it wants; existing ones keep their looks and
// their places. For the UI thread.
#pragma once
#include <string>
#include <vector>

class Tree;

struct LegendRow {
    std::string tag;
    int32_t level = 0;
    std::vector<std::string> texts;  // the same number in all rows
    bool isClosed = false;
    int32_t symbol = -1;  // -1: the row keeps its symbol
};
bool HasLegendRows(const Tree& legend, int32_t at, const std::vector<LegendRow>& rows);
bool SetLegendTexts(Tree* legend, int32_t at, const std::vector<LegendRow>& rows);  // true when a text has changed
// The legend then has these rows and no others.
void SetLegendRows(Tree* legend, const std::vector<std::vector<LegendRow>>& blocks);
