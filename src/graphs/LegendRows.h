// The rows of a legend that is a tree. Whoever owns the legend says which rows it wants; those that are there already
// keep their looks and their places. For the UI thread.
#pragma once
#include <string>
#include <vector>

class Tree;

struct LegendRow {
    std::string tag;
    int32_t level = 0;
    std::vector<std::string> texts;  // as many in all rows
    bool isClosed = false;
    int32_t symbol = -1;  // -1: the one that it has
};
bool HasLegendRows(const Tree& legend, int32_t at, const std::vector<LegendRow>& rows);
bool SetLegendTexts(Tree* legend, int32_t at, const std::vector<LegendRow>& rows);    // whether one is new
void SetLegendRows(Tree* legend, const std::vector<std::vector<LegendRow>>& blocks);  // these, and no others
