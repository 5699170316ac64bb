// Checks a JSON text as a whole, and makes a list of its values. The members of a value follow it, each key before its
// value, so that whole branches can be skipped. Arrays of nothing but numbers get no entries for their elements.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct JSONNode {
    enum Kind : uint8_t { kNull, kTrue, kFalse, kNumber, kString, kArray, kObject };
    uint32_t text;    // where its text begins; for strings, behind the quotation mark
    uint32_t length;  // of the text of numbers and strings; the number of elements or members of arrays and objects
    uint32_t next;    // the index of the value behind it
    Kind kind;
    bool hasEscapes;
    bool isNumbers = false;  // an array of nothing but numbers: use ForEachNumber
};

class JSONTree {
public:
    static constexpr size_t kMostNested = 1000;  // arrays and objects within each other

    // Parses exactly one value. The tokens NaN, Infinity and -Infinity count as numbers. The text must outlive the
    // tree. False when the text is damaged.
    bool Parse(std::string_view text);

    const JSONNode* Root() const { return m_nodes.data(); }
    const JSONNode* First(const JSONNode& container) const { return &container + 1; }
    const JSONNode* Next(const JSONNode& node) const { return m_nodes.data() + node.next; }
    std::string_view Text(const JSONNode& node) const { return m_text.substr(node.text, node.length); }  // for numbers
    // The text of a string, in UTF-8. It lies in the parsed text, or in the buffer if there were escapes.
    std::string_view String(const JSONNode& node, std::string* buffer) const;
    // Calls visit(const JSONNode& number) for each element of an array of numbers, until it returns false.
    template <class Visit>
    void ForEachNumber(const JSONNode& array, Visit visit) const {
        uint32_t at = array.text;
        for (uint32_t i = 0; i < array.length; i++) {
            const uint32_t from = SkipBlanks(at + 1), end = EndOfNumber(from);
            if (!visit(JSONNode{from, end - from, 0, JSONNode::kNumber, false})) return;
            at = SkipBlanks(end);  // skips the comma
        }
    }
    // The value of the first member with this key, or null.
    const JSONNode* Member(const JSONNode& object, std::string_view key) const;

private:
    uint32_t SkipBlanks(uint32_t at) const {
        while (m_text[at] <= ' ') at++;
        return at;
    }
    uint32_t EndOfNumber(uint32_t at) const {
        while (m_text[at] > ' ' && m_text[at] != ',' && m_text[at] != ']') at++;
        return at;
    }

    std::string_view m_text;
    std::vector<JSONNode> m_nodes;
};
