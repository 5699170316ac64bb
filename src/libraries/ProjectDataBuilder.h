// Reads the XML of a project, library or class file into a document. The file may come from anybody: nesting, size
// and the number of elements are limited.
#pragma once
#include <vector>

#include "libraries/ProjectData.h"
#include "wuq_shared/XMLReader.h"

class ProjectDataBuilder final : zd::pemso::XMLReader {  // an object reads one file
public:
    explicit ProjectDataBuilder(CProjectData& document);

    HResult ParseBuffer(std::string_view bytes);
    HResult ParseFile(const PathRef& file);  // in any folder or archive

    static constexpr size_t kMaxNesting = 256;
    static constexpr size_t kMaxBytes = 256u << 20;
    static constexpr uint32_t kMaxAttributes = 1000;   // for one element
    static constexpr size_t kMaxElements = 4'000'000;  // properties included

private:
    struct Entry {
        CProjectDataItem::Ref element;   // null for a property
        CProjectDataProperty* property;  // belongs to its element
    };
    void StartElement(const char* name, const char** attributes) override;
    void StartProperty(const char** attributes);
    void StartItem(ItemKind kind, const char** attributes);
    void EndElement(const char* name) override;
    void CharacterData(std::string_view text) override;
    void ResolveReferences();

    CProjectData& m_document;
    std::vector<Entry> m_stack;
    std::vector<CProjectDataProperty*> m_references;  // references to elements that haven't been read yet
    std::string m_text;                               // the text of the property on top of the stack
    bool m_inXml = false;                             // the property's value is XML, which is turned into text again
    size_t m_xmlDepth = 0;                            // the number of open elements in that value
    size_t m_elements = 0;
};

// Whether a parser accepts the text as a document.
bool IsWellFormedXML(std::string_view text);
