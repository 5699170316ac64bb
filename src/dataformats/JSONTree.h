// JSON text, checked as a whole and taken apart into a list of its values. A value's members follow it, each key before
// its value, so that whole branches can be passed over.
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
    // The value of the first member with this key, or null.
    const JSONNode* Member(const JSONNode& object, std::string_view key) const;

private:
    std::string_view m_text;
    std::vector<JSONNode> m_nodes;
};
