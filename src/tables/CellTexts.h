// Cells as the text that tables and spreadsheets exchange: a line for each row, and tabs between the cells. Cells with
// tabs or line ends of their own stand in quotes, and the quotes in them are doubled:
//     5 \t Miller \t "first line\n""second"" line" \n
// Texts that the engine exports have another tab behind the last cell.
#pragma once
#include <string>
#include <string_view>
#include <vector>

void AddCellText(std::string_view cell, std::string* out);
std::vector<std::vector<std::string>> CellsByRow(std::string_view text, bool isExport);  // its lines end with \n alone
