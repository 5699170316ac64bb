/*
 * Turns the text of a dialog into a DialogText, line by line. ParseDialog cuts the text into lines
 * and reads the dialog line itself; the lines after it go to ParseItem, which looks up the kind
 * and appends an item. Both read through a Line, which takes words, numbers and quoted texts off
 * its front, so the order of the calls is the order of the fields. Reading stops at the first bad
 * line and gives its number, with the items before it left in the result.
 */
#include "dialogs/DialogText.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <optional>
#include <utility>

namespace {

struct Kind {
    std::string_view word;
    DialogItemKind kind;
};
constexpr Kind kKinds[] = {
    {"label", DialogItemKind::kLabel},       {"frame", DialogItemKind::kFrame},
    {"button", DialogItemKind::kButton},     {"checkbox", DialogItemKind::kCheckBox},
    {"radio", DialogItemKind::kRadioButton}, {"string", DialogItemKind::kString},
    {"text", DialogItemKind::kText},         {"password", DialogItemKind::kPassword},
    {"color", DialogItemKind::kColor},       {"number", DialogItemKind::kNumber},
    {"path", DialogItemKind::kPath},         {"ring", DialogItemKind::kRing},
    {"list", DialogItemKind::kList},         {"several", DialogItemKind::kSeveralList},
    {"user", DialogItemKind::kUser},
};

// Only views the text, which must outlive it. Each read removes what it has taken.
class Line {
public:
    explicit Line(std::string_view line) : m_rest(line) {}

    // Also skips blanks, which the other methods count on before they look at the next character.
    bool IsAtEnd() {
        const size_t next = m_rest.find_first_not_of(" \t\r");
        m_rest.remove_prefix(next == m_rest.npos ? m_rest.size() : next);
        return m_rest.empty() || m_rest[0] == '#';
    }
    // Empty at the end of the line and before a quotation mark. A word also ends at such a mark,
    // so button"OK" gives button.
    std::string_view Word() {
        if (IsAtEnd() || m_rest[0] == '"') return {};
        const std::string_view word = m_rest.substr(0, m_rest.find_first_of(" \t\r\""));
        m_rest.remove_prefix(word.size());
        return word;
    }
    // The whole word must be a number that fits: 12a and 40000 both give nothing, though the word
    // is used up.
    std::optional<int16_t> Number() {
        const std::string_view word = Word();
        int16_t number = 0;
        const auto [end, err] = std::from_chars(word.data(), word.data() + word.size(), number);
        if (err != std::errc() || end != word.data() + word.size()) return {};
        return number;
    }
    // A text without its closing mark is left in place, so that the line later fails as not fully
    // read.
    std::optional<std::string> Text() {  // empty when there is no text
        if (IsAtEnd() || m_rest[0] != '"') return {};
        const size_t end = m_rest.find('"', 1);
        if (end == m_rest.npos) return {};
        std::string text(m_rest.substr(1, end - 1));
        m_rest.remove_prefix(end + 1);
        return text;
    }

private:
    std::string_view m_rest;
};

bool ParseItem(std::string_view word, Line& line, DialogText* dialog) {
    const Kind* kind = std::begin(kKinds);
    while (kind != std::end(kKinds) && kind->word != word) kind++;
    if (kind == std::end(kKinds)) return false;
    const auto left = line.Number(), top = line.Number(), width = line.Number(), height = line.Number();
    constexpr int16_t kMost = 10000;
    // The limit also keeps the sums below in range: 10000 + 10000 still fits in 16 bits.
    for (const auto& number : {left, top, width, height})
        if (!number || *number < 0 || *number > kMost) return false;
    // The line has left, top, width, height, the Rect top, left, bottom, right: 10 20 300 40
    // becomes 20, 10, 60, 310.
    DialogItemText item = {kind->kind, {*top, *left, int16_t(*top + *height), int16_t(*left + *width)}, {}, false, 0};
    item.text = line.Text().value_or("");
    static constexpr std::pair<std::string_view, uint32_t> kFollows[] = {
        {"wide", kGrowsWide}, {"high", kGrowsHigh}, {"right", kStaysRight}, {"low", kStaysLow}};
    while (!line.IsAtEnd()) {
        const std::string_view more = line.Word();
        const auto* const follows = std::find_if(std::begin(kFollows), std::end(kFollows),
                                                 [more](const auto& known) { return known.first == more; });
        if (follows != std::end(kFollows))
            item.follows |= follows->second;
        else if (more == "hidden")
            item.isHidden = true;
        else
            return false;
    }
    dialog->items.push_back(std::move(item));
    return true;
}

}  // namespace

bool DialogText::IsResizable() const {
    return std::any_of(items.begin(), items.end(), [](const DialogItemText& item) { return item.follows; });
}

bool ParseDialog(std::string_view text, DialogText* dialog, int32_t* badLine) {
    *dialog = {};
    for (int32_t number = 1; !text.empty(); number++) {
        const size_t end = text.find('\n');
        Line line(text.substr(0, end));
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        if (line.IsAtEnd()) continue;
        const std::string_view word = line.Word();
        bool isGood = false;
        // A second dialog line goes to ParseItem, which knows no such kind and refuses it.
        if (word == "dialog" && !dialog->id) {
            dialog->id = line.Number().value_or(0);
            dialog->title = line.Text().value_or("");
            isGood = dialog->id > 0 && line.IsAtEnd();
        } else if (dialog->id) {
            isGood = ParseItem(word, line, dialog);
        }
        if (isGood) continue;
        if (badLine) *badLine = number;
        return false;
    }
    if (badLine) *badLine = 1;
    return dialog->id && !dialog->items.empty();
}
