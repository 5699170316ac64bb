#include "tables/CellTexts.h"

#include <algorithm>

void AddCellText(std::string_view cell, std::string* out) {
    if (cell.find_first_of("\t\r\n") == cell.npos && !cell.starts_with('"')) {
        *out += cell;
        return;
    }
    *out += '"';
    for (const char c : cell) out->append(c == '"' ? 2 : 1, c);
    *out += '"';
}

// Reads a cell in quotes at the beginning of the text. Answers how long it is there; 0 when the cell needs no quotes,
// since then they are part of it. A quote alone is a ditto mark: what seems to be quoted then reaches into other cells.
static size_t ReadQuoted(std::string_view text, std::string* cell) {
    if (!text.starts_with('"') || text.starts_with("\"\t")) return 0;
    for (size_t i = 1; i < text.size(); i++) {
        if (text[i] == '"' && !text.substr(++i).starts_with('"')) {
            const bool isWhole = i == text.size() || text[i] == '\t' || text[i] == '\n';
            const bool isDitto = cell->starts_with('\n') && (cell->ends_with('\n') || cell->find('\t') != cell->npos);
            return isWhole && !isDitto && cell->find_first_of("\t\r\n\"") != cell->npos ? i : 0;
        }
        *cell += text[i];
    }
    return 0;
}
std::vector<std::vector<std::string>> CellsByRow(std::string_view text) {
    std::vector<std::vector<std::string>> rows;
    for (bool isNewRow = true; !text.empty();) {
        if (isNewRow) rows.emplace_back();
        std::string cell;
        size_t end = ReadQuoted(text, &cell);
        if (!end) cell = text.substr(0, end = std::min(text.find_first_of("\t\n"), text.size()));
        rows.back().push_back(std::move(cell));
        text.remove_prefix(end);
        if (text.starts_with("\t\n") || text == "\t") text.remove_prefix(1);
        isNewRow = !text.starts_with('\t');
        text.remove_prefix(std::min<size_t>(1, text.size()));
    }
    return rows;
}
