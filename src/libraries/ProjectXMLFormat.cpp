/*
 * Translates between the text of saved project files and the values that the program works with:
 * element kinds, property types, GUIDs, path steps and the signature at the end. Name lookup rests
 * on CompareNames, which also gives names their sort order. GUIDs and path steps have a writer and
 * a reader here that must agree on the form. The functions keep no state between calls, so these
 * need no order.
 */
#include "libraries/ProjectXMLFormat.h"

#include <algorithm>

#include "wuq_shared/CharsetConversion.h"

using zd::pemso::ToUpperC;

namespace {

// Both lookups take the first fitting row, so the order counts. "Library" stands in two rows:
// kNewLibraryItem is written as "Library" but read back as kLibraryItem. "Invalid" must stay
// first, since GetElementName falls back to that row.
constexpr struct {
    const char* name;
    ItemKind kind;
} kElements[] = {
    // of several names for a kind the first one is written
    {"Invalid", kInvalidItem},
    {"Project", kProjectItem},
    {"zddna:ProjectFile", kProjectItem},
    {"Library", kLibraryItem},
    {"Item", kEntryItem},
    {"Property", kPropertyElement},
    {"QXClass", kClassItem},
    {"UDClass", kClassItem},
    {"DIdereda", kDIderedaItem},
    {"DAzav", kDAzavItem},
    {"QXStatechart", kStatechartItem},
    {"Library", kNewLibraryItem},
};

// Indexed by the value of qxProjectPropType, so the order must follow the enum: kPathRelProp is 10
// and gives "PathRel".
constexpr const char* kTypeNames[] = {"", "Str", "Int", "Bin", "Ref", "Dbl", "UInt", "Bool", "Xml", "Path", "PathRel"};

}  // namespace

const char* GetElementName(ItemKind kind) {
    const auto* found = std::find_if(std::begin(kElements), std::end(kElements),
                                     [&](const auto& element) { return element.kind == kind; });
    return found == std::end(kElements) ? kElements[0].name : found->name;
}

ItemKind GetElementKind(std::string_view name) {
    const auto* found = std::find_if(std::begin(kElements), std::end(kElements),
                                     [&](const auto& element) { return SameName(element.name, name); });
    return found == std::end(kElements) ? kInvalidItem : found->kind;
}

const char* GetPropertyTypeName(qxProjectPropType type) {
    return kTypeNames[type];
}

qxProjectPropType GetPropertyTypeOf(std::string_view word) {
    switch (word.empty() ? '\0' : word[0]) {
        case 'B':
            // "Bool" and "Bin" part at the second letter. For a lone "B" substr gives an empty
            // view rather than an error, and the word counts as kBinProp.
            return word.substr(1, 1) == "o" ? kBoolProp : kBinProp;
        case 'P':
            return word == "PathRel" ? kPathRelProp : kPathProp;
        case 'D':
            return kDblProp;
        case 'I':
            return kIntProp;
        case 'R':
            return kRefProp;
        case 'S':
            return kStrProp;
        case 'U':
            return kUIntProp;
        case 'X':
            return kXmlProp;
        default:
            return SameName(word, "Xml") ? kXmlProp : kNoProp;
    }
}

int32_t CompareNames(std::string_view a, std::string_view b) {
    const size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; i++) {
        if (a[i] == b[i]) continue;  // a quick test that mostly suffices
        // The casts make the bytes of non-ASCII characters count as 128 to 255, behind ASCII, even
        // where char is signed. 'b' against 'C' gives 66 - 67 = -1.
        if (const int32_t difference = static_cast<uint8_t>(ToUpperC(a[i])) - static_cast<uint8_t>(ToUpperC(b[i])))
            return difference;
    }
    // Equal as far as both reach: the shorter one comes first, so "Item" against "Items" gives -1.
    return (a.size() > b.size()) - (a.size() < b.size());
}

void AppendEscaped(std::string* out, std::string_view text, std::string_view escapes) {
    static constexpr struct {
        char character;
        const char* escape;
    } kEscapes[] = {{'&', "&amp;"},  {'<', "&lt;"},  {'>', "&gt;"},   {'\'', "&apos;"},
                    {'"', "&quot;"}, {'\t', "&#9;"}, {'\n', "&#10;"}, {'\r', "&#13;"}};
    // Copies the run before the next listed character, then its escape: "a<b" appends "a", "&lt;"
    // and "b". A character in escapes needs a row in kEscapes, or it would vanish from the output.
    for (size_t from = 0;;) {
        const size_t next = std::min(text.find_first_of(escapes, from), text.size());
        out->append(text, from, next - from);
        if (next == text.size()) return;
        for (const auto& row : kEscapes)
            if (row.character == text[next]) out->append(row.escape);
        from = next + 1;
    }
}

std::string GuidToBracedText(const QXGuidType& guid) {
    char text[kGuidTextSize];
    QXGuidToString(guid, text);
    std::transform(std::begin(text), std::end(text), text, ToUpperC<char>);
    return std::string("{").append(text).append("}");
}

bool BracedTextToGuid(std::string_view text, QXGuidType* guid) {
    // A '0' in the form stands for any hex digit; braces and hyphens must match as they are. Text
    // of another form is refused before *guid is touched.
    constexpr std::string_view kForm = "{00000000-0000-0000-0000-000000000000}";
    if (text.size() != kForm.size()) return false;
    for (size_t i = 0; i < kForm.size(); i++) {
        const char c = ToUpperC(text[i]);
        if (kForm[i] == '0' ? !((c >= '0' && c <= '9') || (c >= 'A' && c <= 'F')) : c != kForm[i]) return false;
    }
    return !StringToQXGuid(std::string(text.substr(1, kGuidTextSize - 1)).c_str(), guid);
}

namespace {

constexpr std::string_view kLabelPart = "Item[@Label='", kTypePart = "' and @Type='", kStepEnd = "']";

std::string WithEscapedSlashes(const std::string& text) {
    std::string escaped;
    for (const char c : text) {
        if (c == '/') escaped += '\\';
        escaped += c;
    }
    return escaped;
}

}  // namespace

std::string MakePathStep(const std::string& name, const std::string* type) {
    std::string step = WithEscapedSlashes(name);
    // The name "a/b" with the type "VI" becomes Item[@Label='a\/b' and @Type='VI'].
    if (type) step.insert(0, kLabelPart).append(kTypePart).append(WithEscapedSlashes(*type)).append(kStepEnd);
    return step;
}

PathStep ReadPathStep(std::string_view step) {
    const size_t label = step.find("@Label");
    const size_t quote = label == step.npos ? step.npos : step.find('\'', label);
    if (quote == step.npos) return {std::string(step), {}, false};
    // Names may contain apostrophes: the text behind the name tells where it ends.
    std::string_view rest = step.substr(quote + 1);
    // Cuts at the last apostrophe, which closes the type: Item[@Label='It's' and @Type='VI']
    // leaves It's' and @Type='VI, which is then split into It's and VI.
    rest = rest.substr(0, rest.rfind('\''));
    const size_t type = rest.find(kTypePart);
    if (type == rest.npos) return {std::string(rest), {}, false};
    return {std::string(rest.substr(0, type)), std::string(rest.substr(type + kTypePart.size())), true};
}

std::string_view TakeOffSignature(std::string_view* text) {
    constexpr std::string_view kBegin = "<?sig ";
    constexpr size_t kDigits = 32;
    while (!text->empty() && (text->back() == '\r' || text->back() == '\n')) text->remove_suffix(1);
    for (const std::string_view end : {"?>", ">"}) {
        // 6 + 32 characters and the end: 40 with "?>", 39 with ">".
        const size_t size = kBegin.size() + kDigits + end.size();
        if (text->size() < size || !text->ends_with(end)) continue;
        const std::string_view trailer = text->substr(text->size() - size);
        if (!trailer.starts_with(kBegin)) continue;
        // The trailer was taken before and points into the caller's buffer, so the digits outlive
        // the shortened view but not that buffer.
        text->remove_suffix(size);
        return trailer.substr(kBegin.size(), kDigits);
    }
    return {};
}
