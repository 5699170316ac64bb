// JSON text, checked as a whole and taken apart into a list of its values. A value's members follow it, each key before
// its value, so that whole branches can be passed over. Only arrays of nothing but numbers keep them in the text.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct JSONNode {
    enum Kind : uint8_t { kNull, kTrue, kFalse, kNumber, kString, kArray, kObject };
    uint32_t text;    // where it begins; of strings behind the quotation mark
    uint32_t length;  // of numbers and strings; of arrays and objects how many elements or members
    uint32_t next;    // the index of what follows it
    Kind kind;
    bool hasEscapes;
    bool isNumbers = false;  // an array whose elements are all numbers, which ForEachNumber finds
};

class JSONTree {
public:
    static constexpr size_t kMostNested = 1000;  // arrays and objects

    // Exactly one value, with the tokens NaN, Infinity and -Infinity as numbers. The text is borrowed. False when it is
    // damaged.
    bool Parse(std::string_view text);

    const JSONNode* Root() const { return m_nodes.data(); }
    const JSONNode* First(const JSONNode& container) const { return &container + 1; }
    const JSONNode* Next(const JSONNode& node) const { return m_nodes.data() + node.next; }
    std::string_view Text(const JSONNode& node) const { return m_text.substr(node.text, node.length); }  // of numbers
    // The value of a string, in UTF-8. Without escapes it is the text itself; else it goes into the buffer.
    std::string_view String(const JSONNode& node, std::string* buffer) const;
    // Calls visit(const JSONNode& number) for the elements of such an array, until it returns false.
    template <class Visit>
    void ForEachNumber(const JSONNode& array, Visit visit) const {
        uint32_t at = array.text;
        for (uint32_t i = 0; i < array.length; i++) {
            const uint32_t from = SkipBlanks(at + 1), end = EndOfNumber(from);
            if (!visit(JSONNode{from, end - from, 0, JSONNode::kNumber, false})) return;
            at = SkipBlanks(end);  // the comma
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
