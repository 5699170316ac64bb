/*
 * Turns XML into the tree of a document while a parser runs through the text. ParseFile gets the
 * bytes and passes them to ParseBuffer, which starts the parser; StartElement, CharacterData and
 * EndElement then follow the text from start to end. m_stack holds the open elements and, on top,
 * an open property, whose value collects in m_text until its end tag. References that are still
 * paths wait in m_references until the whole tree exists.
 */
#include "libraries/ProjectDataBuilder.h"

#include <expat.h>

#include <cstring>

#include "archives/QXFileContainer.h"
#include "archives/QXLibp.h"
#include "libraries/StoredPath.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"

ProjectDataBuilder::ProjectDataBuilder(CProjectData& document) : m_document(document) {}

HResult ProjectDataBuilder::ParseBuffer(std::string_view bytes) {
    if (bytes.size() > kMaxBytes) return kHResultFail;
    // Building the tree is no change to the document: up to the end of ResolveReferences it isn't
    // marked modified and observers hear nothing.
    const ChangeSuspension suspended(m_document);
    const Result result = Parse(bytes, true);
    if (result != Result::kRead) return result == Result::kNoMemory ? kHResultNoMemory : kHResultFail;
    ResolveReferences();
    return kHResultOK;
}

// Stores the ID of each reference's element: with it the element is found even when it is renamed or moved later.
void ProjectDataBuilder::ResolveReferences() {
    // The type is checked again because a later property of the same name reuses the object and
    // may have given it another type.
    for (CProjectDataProperty* property : m_references)
        if (property->GetType() == kRefProp) property->SetText(std::string(property->GetText()));
}

HResult ProjectDataBuilder::ParseFile(const PathRef& file) {
    if (QXLibpPathNameIsPackedLibrary(file)) {
        DbgMsg(kDWarn) << "Cannot extract a xml library from an QXLibp";
        return kHResultFail;
    }
    // Owns the bytes until ParseBuffer returns; text is merely a view of them.
    AutoDSHandle<> bytes;
    if (const MgErr err = ReadFileUseContainer(file, 0, bytes.Var()))
        return err == kErrNoPermission ? kHResultAccessDenied : err == kErrNoMemory ? kHResultNoMemory : kHResultFail;
    std::string_view text(reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get())));
    TakeOffSignature(&text);
    return ParseBuffer(text);
}

void ProjectDataBuilder::StartElement(const char* name, const char** attributes) {
    // Within an XML value, tags become text again. The parser has already decoded entities, so
    // attribute values are escaped anew, and an empty element comes out as a start tag and an end
    // tag.
    if (m_inXml) {
        m_xmlDepth++;
        m_text.append("<").append(name);
        for (; *attributes; attributes += 2) {
            m_text.append(" ").append(attributes[0]).append("=\"");
            AppendEscaped(&m_text, attributes[1], kInnerAttributeEscapes);
            m_text.append("\"");
        }
        m_text.append(">");
        return;
    }
    // A property holds no elements unless its value is XML. With 256 entries open, the next
    // element fails; depth matters because methods such as CopyFrom walk the tree by recursion.
    const bool inProperty = !m_stack.empty() && m_stack.back().property;
    if (inProperty || m_stack.size() >= kMaxNesting || ++m_elements > kMaxElements) return Fail();
    const ItemKind kind = GetElementKind(name);
    if (kind == kPropertyElement)
        StartProperty(attributes);
    else
        StartItem(kind, attributes);
}

void ProjectDataBuilder::StartProperty(const char** attributes) {
    const char *name = nullptr, *type = nullptr;
    for (; *attributes; attributes += 2) {
        if (!std::strcmp(attributes[0], "Name")) name = attributes[1];
        if (!std::strcmp(attributes[0], "Type")) type = attributes[1];
    }
    if (m_stack.empty() || !name || !type) return Fail();
    CProjectDataProperty& property = m_stack.back().element->FindOrAddProperty(name, true);
    property.SetTypeName(type);
    m_inXml = property.GetType() == kXmlProp;  // several words stand for this type
    m_xmlDepth = 0;
    // EndElement leaves the text of the last property behind, so it must go before this one
    // collects its own.
    m_text.clear();
    m_stack.push_back({nullptr, &property});
}

// All attributes are set before the element is attached, so that its parent indexes it under its
// final name. An ID from the file replaces the one that Make generated; one that can't be read
// fails the parse.
void ProjectDataBuilder::StartItem(ItemKind kind, const char** attributes) {
    const CProjectDataItem::Ref item = CProjectDataItem::Make(&m_document, kind);
    bool hasName = false, hasType = false;
    uint32_t count = 0;
    for (; *attributes; attributes += 2) {
        const std::string_view name = attributes[0];
        std::string value = attributes[1];
        hasName |= name == "Name" || name == "Label";
        hasType |= name == "Type";
        if (SameName(name, "URL")) ResolveStoredPath(m_document, value, &value);
        if (++count > kMaxAttributes || item->SetAttribute(name, value)) return Fail();
    }
    if (kind == kEntryItem && !(hasName && hasType)) return Fail();
    if (m_stack.empty())
        m_document.SetRootItem(item);
    else if (m_stack.back().element->AppendChild(item))
        return Fail();
    m_stack.push_back({item, nullptr});
}

void ProjectDataBuilder::EndElement(const char* name) {
    // At depth 0 the end tag is the property's own. For a value with one element, its start raises
    // the depth to 1, its end lowers it to 0, and the next end tag closes the property.
    if (m_inXml && m_xmlDepth) {
        m_xmlDepth--;
        m_text.append("</").append(name).append(">");
        return;
    }
    m_inXml = false;
    CProjectDataProperty* const property = m_stack.back().property;
    m_stack.pop_back();
    if (!property || m_text.empty()) return;
    if (property->GetType() == kPathRelProp) ResolveStoredPathProperty(m_document, m_text, &m_text);
    property->SetText(m_text);  // an invalid number becomes 0
    if (property->GetType() == kRefProp && property->GetText().starts_with('/')) m_references.push_back(property);
}

void ProjectDataBuilder::CharacterData(std::string_view text) {
    if (m_stack.empty() || !m_stack.back().property) return;  // ignores text between elements
    // The parser may deliver one text in several pieces, so both branches append.
    if (m_inXml)
        AppendEscaped(&m_text, text, kContentEscapes);
    else
        m_text.append(text);
}

bool IsWellFormedXML(std::string_view text) {
    // The limit is 2^28 bytes, so the size fits the int that XML_Parse takes.
    if (text.size() > ProjectDataBuilder::kMaxBytes) return false;
    const XML_Parser parser = XML_ParserCreate("utf-8");
    if (!parser) throw std::bad_alloc();
    // XML_TRUE says that nothing follows, which makes empty text or an unclosed element an error.
    const XML_Status status = XML_Parse(parser, text.data(), static_cast<int>(text.size()), XML_TRUE);
    XML_ParserFree(parser);
    return status == XML_STATUS_OK;
}
