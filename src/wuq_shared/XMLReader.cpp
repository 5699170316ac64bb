#include "wuq_shared/XMLReader.h"

#include <expat.h>

#include <new>
#include <utility>

namespace zd::pemso {

// Functions that the XML library calls. An exception stops the library, and is thrown again when that has returned.
struct XMLReader::Callbacks {
    template <class Work>
    static void Run(void* data, Work work) {
        auto& reader = *static_cast<XMLReader*>(data);
        if (reader.m_failed) return;
        try {
            work(reader);
        } catch (...) {
            reader.m_thrown = std::current_exception();
            reader.Fail();
        }
    }
    static void Start(void* data, const char* name, const char** attributes) {
        Run(data, [&](XMLReader& reader) { reader.StartElement(name, attributes); });
    }
    static void End(void* data, const char* name) {
        Run(data, [&](XMLReader& reader) { reader.EndElement(name); });
    }
    static void Text(void* data, const char* text, int length) {
        Run(data, [&](XMLReader& reader) { reader.CharacterData({text, static_cast<size_t>(length)}); });
    }
    static void Doctype(void* data, const char*, const char*, const char*, int) {
        Run(data, [](XMLReader& reader) { reader.Fail(); });
    }
};

XMLReader::XMLReader() : m_parser(XML_ParserCreate("utf-8")) {
    if (!m_parser) throw std::bad_alloc();
    const auto parser = static_cast<XML_Parser>(m_parser);
    XML_SetUserData(parser, this);
    XML_SetElementHandler(parser, Callbacks::Start, Callbacks::End);
    XML_SetCharacterDataHandler(parser, Callbacks::Text);
    XML_SetStartDoctypeDeclHandler(parser, Callbacks::Doctype);
}
XMLReader::~XMLReader() {
    XML_ParserFree(static_cast<XML_Parser>(m_parser));
}
void XMLReader::Fail() {
    m_failed = true;
    XML_StopParser(static_cast<XML_Parser>(m_parser), XML_FALSE);
}

XMLReader::Result XMLReader::Parse(std::string_view piece, bool isLast) {
    const auto parser = static_cast<XML_Parser>(m_parser);
    const XML_Status status = XML_Parse(parser, piece.data(), static_cast<int>(piece.size()), isLast);
    if (m_thrown) std::rethrow_exception(std::exchange(m_thrown, nullptr));
    if (status == XML_STATUS_OK && !m_failed) return Result::kRead;
    return XML_GetErrorCode(parser) == XML_ERROR_NO_MEMORY ? Result::kNoMemory : Result::kNotWellFormed;
}

}  // namespace zd::pemso
