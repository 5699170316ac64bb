/*
 * Turns the tree of a document into XML text, depth first from the root: the attributes of an
 * element, then its saved properties, then those children that belong in the file. All output is
 * appended to one string, and references and relative paths get their file form on the way.
 * WriteDocument sets the document's version before the walk and tests the finished text
 * afterwards. If the text isn't well-formed even after forbidden characters are replaced, the
 * former version is put back.
 */
#include "libraries/ProjectDataWriter.h"

#include <utility>

#include "libraries/ProjectDataBuilder.h"
#include "libraries/StoredPath.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QXData.h"

namespace {

// From this release on the text starts with a byte order mark and names its encoding.
constexpr uint32_t kFirstWithEncoding = 0x08602036;
// From this release on projects don't list the items of their libraries.
constexpr uint32_t kFirstWithoutLibraryItems = 0x08502000;

class Writer {
public:
    Writer(CProjectData& document, uint32_t version, std::string* out)
        : m_document(document),
          m_out(*out),
          m_leavesLibraryItems(!VersionShouldMutateToCurrent(version, kFirstWithoutLibraryItems)) {}

    // False when the tree is deeper than readers allow.
    bool WriteItem(const CProjectDataItem& item, uint32_t depth) {
        if (depth + 1 >= ProjectDataBuilder::kMaxNesting) return false;  // properties are one level deeper
        const char* const name = GetElementName(item.GetKind());
        m_out.append(depth, '\t').append("<").append(name);
        const bool needed = item.GetKind() == kEntryItem;  // readers need the attributes of these elements
        WriteAttribute("Name", item.GetLabel(), needed);
        WriteAttribute("Type", item.GetType(), needed);
        for (const auto& [attribute, value] : item.GetOtherAttributes()) {
            // Starts as the plain value, which is written if MakeStoredPath leaves it alone.
            std::string stored = value;
            if (SameName(attribute, "URL")) MakeStoredPath(m_document, value, &stored);
            WriteAttribute(attribute, stored);
        }
        bool hasContent = false;
        // Closes the start tag before the first property or child only. An element without either
        // never gets here and ends with "/>".
        const auto beginContent = [&] {
            if (!std::exchange(hasContent, true)) m_out.append(">\n");
        };
        for (const auto& [property, value] : item.GetProperties()) {
            // FindOrAddProperty creates properties with kNoProp; one that never got a value is
            // left out.
            if (!value.IsSaved() || value.GetType() == kNoProp) continue;
            beginContent();
            WriteProperty(property, value, depth + 1);
        }
        if (WritesChildren(item)) {
            for (const CProjectDataItem::Ref& child : *item.GetChildren()) {
                // Skipping a child drops everything below it, too, even elements that are marked
                // as saved.
                if (!child->IsSaved() || (child->GetKind() == kEntryItem && !item.GetSavesChildItems())) continue;
                beginContent();
                if (!WriteItem(*child, depth + 1)) return false;
            }
        }
        if (hasContent)
            m_out.append(depth, '\t').append("</").append(name).append(">\n");
        else
            m_out.append("/>\n");
        return true;
    }

private:
    void WriteAttribute(std::string_view name, const std::string& value, bool evenEmpty = false) {
        if (value.empty() && !evenEmpty) return;
        m_out.append(" ").append(name).append("=\"");
        AppendEscaped(&m_out, value, kAttributeEscapes);
        m_out.append("\"");
    }

    bool WritesChildren(const CProjectDataItem& item) const {
        if (!m_leavesLibraryItems || m_document.IsRoot(&item)) return true;
        // Goes by the Type attribute, not by the element's own kind. The comparison relies on the
        // order of ItemKind: from kClassItem on, children are left out.
        const ItemKind type = GetElementKind(item.GetType());
        return type != kLibraryItem && type < kClassItem;
    }

    void WriteProperty(const std::string& name, const CProjectDataProperty& property, uint32_t depth) {
        m_out.append(depth, '\t').append("<Property");
        m_out.append(" Name=\"");  // written even when it is empty
        AppendEscaped(&m_out, name, kAttributeEscapes);
        m_out.append("\" Type=\"").append(GetPropertyTypeName(property.GetType())).append("\">");
        // This text is markup already, and escaping would turn it into plain characters. If it is
        // broken, the test in WriteDocument fails for the whole document.
        if (property.GetType() == kXmlProp)
            m_out.append(property.GetText());
        else
            AppendEscaped(&m_out, ValueText(property), kContentEscapes);
        m_out.append("</Property>\n");
    }

    std::string ValueText(const CProjectDataProperty& property) const {
        const std::string text = property.ToFileText();
        // A reference still held as a path goes out unchanged; an ID is first turned into the path
        // of its element.
        if (property.GetType() == kRefProp && !text.starts_with('/')) return RefText(text);
        std::string stored = text;
        if (property.GetType() == kPathRelProp) MakeStoredPathProperty(m_document, text, &stored);
        return stored;
    }

    std::string RefText(const std::string& text) const {
        QXGuidType id;
        const CProjectDataItem* item = BracedTextToGuid(text, &id) ? m_document.FindItemByID(id) : nullptr;
        const CProjectDataItem* top = item;
        while (top && top->GetParent()) top = top->GetParent();
        // An element that doesn't stand below the root has no path in the file, so its reference
        // is written empty, as is one whose ID is unknown.
        return top && m_document.IsRoot(top) ? item->GetItemPath() : "";
    }

    CProjectData& m_document;
    std::string& m_out;
    const bool m_leavesLibraryItems;
};

}  // namespace

std::string ReplaceForbidden(const std::string& text) {
    constexpr wchar_t kReplacement = 0xFFFD;
    std::wstring characters = ReadUTF8(text);
    // XML 1.0 allows no control characters below the blank except these three, not even as
    // escapes.
    for (wchar_t& c : characters)
        if ((c < ' ' && c != '\t' && c != '\n' && c != '\r') || c == 0xFFFE || c == 0xFFFF) c = kReplacement;
    return WStringToUTF8(characters);
}

HResult WriteDocument(CProjectData& document, uint32_t version, std::string* text) {
    const CProjectDataItem::Ref root = document.GetRootItem();
    if (!root || !root->IsSaved()) return kHResultFail;
    const uint32_t former = document.GetVersion();
    // Stays in force after a success; a failure restores the former version below.
    document.SetVersion(version);
    const bool hasEncoding = !VersionShouldMutateToCurrent(version, kFirstWithEncoding);
    *text = hasEncoding ? "\xEF\xBB\xBF<?xml version='1.0' encoding='UTF-8'?>\n" : "<?xml version='1.0'?>\n";
    if (Writer(document, version, text).WriteItem(*root, 0)) {
        // The replacement runs over the whole text, so it is tried only after a first failure. It
        // can't mend broken markup, hence the second test.
        if (IsWellFormedXML(*text)) return kHResultOK;
        *text = ReplaceForbidden(*text);
        if (IsWellFormedXML(*text)) return kHResultOK;
    }
    document.SetVersion(former);
    return kHResultFail;
}
