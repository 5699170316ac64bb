// Cells as the text that tables and spreadsheets exchange: a line for each row, with a tab behind each cell. Behind the
// last one it may lack, unless that cell is empty. Cells with tabs or line ends of their own stand in quotes, and the
// quotes in them are doubled:
//     5 \t Miller \t "first line\n""second"" line" \n
#pragma once
#include <string>
#include <string_view>
#include <vector>

void AddCellText(std::string_view cell, std::string* out);
std::vector<std::vector<std::string>> CellsByRow(std::string_view text);  // its lines end with \n alone
