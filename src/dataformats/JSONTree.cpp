/*
 * Turns JSON text into a flat list of nodes, and reads strings and members back from it. Parser
 * goes through the text with its own stack of open containers instead of recursion, so deep
 * nesting doesn't use up the call stack. A container's node is added before those of its content,
 * and its next index is set when it closes. Escapes are only checked while parsing;
 * JSONTree::String decodes them on demand and relies on that check.
 */
#include "dataformats/JSONTree.h"

#include <cstring>

#include "mgcore/Strings.h"
#include "mgcore/UTF8Mark.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/Utf8Conversion.h"

namespace {

// Wider than the JSON standard: vertical tab and form feed count as blanks, too.
bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
int HexDigit(char c) { return IsDigit(c) ? c - '0' : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10 : -1; }

class Parser {
public:
    Parser(std::string_view text, std::vector<JSONNode>* nodes)
        : m_start(text.data()), m_at(text.data()), m_end(text.data() + text.size()), m_nodes(*nodes) {}

    bool Parse() {
        // The containers that are open, the outermost first.
        std::vector<uint32_t> open;
        bool wantsValue = true;
        for (;;) {
            Blanks();
            if (wantsValue) {
                if (!Value()) return false;
                // This reference holds only until another node is added and the vector grows, so
                // node must not be used after Key.
                JSONNode& node = m_nodes.back();
                wantsValue = false;
                if (node.kind >= JSONNode::kArray) {
                    if (open.size() == JSONTree::kMostNested) return false;
                    open.push_back(Index());
                    Blanks();
                    if (Take(node.kind == JSONNode::kArray ? ']' : '}')) {
                        open.pop_back();
                        node.next = Index() + 1;
                    } else if (node.kind == JSONNode::kArray && Numbers(&node.length)) {
                        open.pop_back();
                        // Add has set next to the index behind the array, and that stays right
                        // because the numbers get no nodes.
                        node.isNumbers = true;
                    } else {
                        // The container isn't empty, so it must have at least one element; each
                        // comma adds another.
                        node.length = 1;
                        if (node.kind == JSONNode::kObject && !Key()) return false;
                        wantsValue = true;
                    }
                }
                continue;
            }
            if (open.empty()) return m_at == m_end;
            JSONNode& container = m_nodes[open.back()];
            if (Take(container.kind == JSONNode::kArray ? ']' : '}')) {
                // All nodes of the content are in the list by now. For {"a":[1,"b"],"c":2} the
                // array is node 2 and gets next = 5, the object is node 0 and gets 7.
                container.next = Index() + 1;
                open.pop_back();
                continue;
            }
            if (!Take(',')) return false;
            container.length++;
            if (container.kind == JSONNode::kObject && !Key()) return false;
            wantsValue = true;
        }
    }

private:
    uint32_t Index() const { return static_cast<uint32_t>(m_nodes.size() - 1); }
    void Blanks() {
        while (m_at < m_end && IsBlank(*m_at)) m_at++;
    }
    bool Take(char c) {
        if (m_at == m_end || *m_at != c) return false;
        m_at++;
        return true;
    }
    bool Take(const char* word) {
        const size_t length = std::strlen(word);
        if (static_cast<size_t>(m_end - m_at) < length || std::memcmp(m_at, word, length)) return false;
        m_at += length;
        return true;
    }
    void Add(JSONNode::Kind kind, const char* from, size_t length, bool hasEscapes = false) {
        m_nodes.push_back({static_cast<uint32_t>(from - m_start), static_cast<uint32_t>(length),
                           static_cast<uint32_t>(m_nodes.size() + 1), kind, hasEscapes});
    }
    bool Key() {
        Blanks();
        if (!Take('"') || !String()) return false;
        Blanks();
        return Take(':');
    }

    bool Value() {
        if (m_at == m_end) return false;
        const char* const from = m_at;
        switch (*m_at) {
            case '[':
            case '{':
                Add(*m_at++ == '[' ? JSONNode::kArray : JSONNode::kObject, from, 0);
                return true;
            case '"':
                m_at++;
                return String();
            case 't': return Take("true") && (Add(JSONNode::kTrue, from, 4), true);
            case 'f': return Take("false") && (Add(JSONNode::kFalse, from, 5), true);
            case 'n': return Take("null") && (Add(JSONNode::kNull, from, 4), true);
            default: return Number();
        }
    }

    // Reads the rest of an array, if it holds only numbers.
    bool Numbers(uint32_t* count) {
        const char* const from = m_at;
        uint32_t found = 0;
        do {
            Blanks();
            if (!SkipNumber()) break;
            found++;
            Blanks();
            // In a do loop, continue jumps to the condition, so another number is read only after
            // a comma.
            if (!Take(']')) continue;
            *count = found;
            return true;
        } while (Take(','));
        // No nodes were added, so going back in the text is enough. Parse then reads the array
        // element by element.
        m_at = from;
        return false;
    }

    bool Number() {
        const char* const from = m_at;
        if (!SkipNumber()) return false;
        Add(JSONNode::kNumber, from, static_cast<size_t>(m_at - from));
        return true;
    }
    bool SkipNumber() {
        const auto digits = [this] {
            const char* const first = m_at;
            while (m_at < m_end && IsDigit(*m_at)) m_at++;
            return m_at > first;
        };
        const bool negative = Take('-');
        if (Take("Infinity") || (!negative && Take("NaN"))) return true;
        // After a leading 0 no more digits are taken. In 012 the 1 is left over, and Parse fails
        // because it finds no comma, bracket or end.
        if (!Take('0') && !digits()) return false;
        if (Take('.') && !digits()) return false;
        if (Take('e') || Take('E')) {
            if (!Take('-')) Take('+');
            if (!digits()) return false;
        }
        return true;
    }

    bool String() {  // the quotation mark has been read
        const char* const from = m_at;
        bool ascii = true, hasEscapes = false;
        for (; m_at < m_end && *m_at != '"'; m_at++) {
            const auto c = static_cast<uint8_t>(*m_at);
            if (c < 0x20) return false;
            ascii &= c < 0x80;
            if (c != '\\') continue;
            hasEscapes = true;
            if (++m_at == m_end) return false;
            if (*m_at == 'u') {
                for (int i = 0; i < 4; i++)
                    if (++m_at == m_end || HexDigit(*m_at) < 0) return false;
            } else if (!*m_at || !std::strchr("\"\\/bfnrt", *m_at)) {
                // strchr also finds the zero that ends its string, so a null character has to be
                // ruled out before the search.
                return false;
            }
        }
        // ASCII alone is valid UTF-8, so only strings with other bytes need the check.
        if (m_at == m_end || (!ascii && !IsUtf8(from, m_at))) return false;
        Add(JSONNode::kString, from, static_cast<size_t>(m_at - from), hasEscapes);
        m_at++;
        return true;
    }
    static bool IsUtf8(const char* from, const char* end) {
        try {
            // The count itself doesn't matter: whether an exception comes is the answer.
            zd::pemso::CountUtf8Chars(from, end);
            return true;
        } catch (const zd::pemso::exception::Exception&) {
            return false;
        }
    }

    const char* const m_start;
    const char* m_at;
    const char* const m_end;
    std::vector<JSONNode>& m_nodes;
};

void AppendUtf8(uint32_t codePoint, std::string* out) {
    char bytes[6];
    const int32_t length = zd::pemso::EncodeUtf8Char(bytes, bytes + sizeof bytes, static_cast<wchar_t>(codePoint));
    out->append(bytes, static_cast<size_t>(length));
}

}  // namespace

bool JSONTree::Parse(std::string_view text) {
    SkipUTF8Mark(&text);
    // The offsets in the nodes count from here, behind the mark, so m_text has to be the same view
    // that the parser gets.
    m_text = text;
    m_nodes.clear();
    m_nodes.reserve(text.size() / 8 + 1);  // enough for short numbers; unused pages cost nothing
    return Parser(text, &m_nodes).Parse();
}

std::string_view JSONTree::String(const JSONNode& node, std::string* buffer) const {
    const std::string_view text = Text(node);
    if (!node.hasEscapes) return text;
    size_t at = text.find('\\');
    buffer->clear();
    const auto number = [text](size_t from) {
        uint32_t value = 0;
        // HexDigit can't answer -1 here, since the parser has checked all four digits.
        for (size_t i = from; i < from + 4; i++) value = value << 4 | static_cast<uint32_t>(HexDigit(text[i]));
        return value;
    };
    size_t from = 0;
    for (; at != std::string_view::npos; at = text.find('\\', from)) {
        buffer->append(text.substr(from, at - from));
        const char escape = text[at + 1];
        from = at + 2;
        if (escape != 'u') {
            // Each letter in this list is followed by the character it stands for. The quotation
            // mark, backslash and slash aren't in it and stand for themselves.
            const char* const known = std::strchr("b\bf\fn\nr\rt\t", escape);
            *buffer += known ? known[1] : escape;
            continue;
        }
        uint32_t codePoint = number(from);
        from += 4;
        if (codePoint >> 10 == 0xD800 >> 10 && text.substr(from, 2) == "\\u" &&
            number(from + 2) >> 10 == 0xDC00 >> 10) {
            // Each half carries 10 bits: D83D and DE00 give 0x10000 + (0x3D << 10 | 0x200) =
            // 0x1F600.
            codePoint = 0x10000 + ((codePoint & 0x3FF) << 10 | (number(from + 2) & 0x3FF));
            from += 6;
        } else if (codePoint >> 11 == 0xD800 >> 11) {
            codePoint = '?';  // half of a surrogate pair
        }
        AppendUtf8(codePoint, buffer);
    }
    buffer->append(text.substr(from));
    // The answer points into the buffer, so it holds only until the buffer changes.
    return *buffer;
}

const JSONNode* JSONTree::Member(const JSONNode& object, std::string_view key) const {
    std::string buffer;
    const JSONNode* member = First(object);
    for (uint32_t i = 0; i < object.length; i++) {
        const JSONNode* const value = Next(*member);
        if (String(*member, &buffer) == key) return value;
        // Goes past everything within the value, so keys of nested objects aren't compared.
        member = Next(*value);
    }
    return nullptr;
}
