// Reads the bitfiles that come out of the compilation of FPGA VIs: XML, with all that a program has to know to use the
// FPGA, and last the bitstream. A bitfile is read as far as what is asked for, so that nobody waits for a bitstream
// that he doesn't need. Elements are found by the names that lead to them, "Bitfile/VI/Name", in any case of letters;
// of several with one name it is the first.
//
// Files of all ages look like those of version 4 here. Until version 3 that takes all of the file.
//
// One thread at a time uses a parser. Its class functions throw; TryBitfile makes the exported functions' results.
#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "mgcore/QXExcept.h"
#include "wuq_shared/XMLReader.h"

struct BitfileElement {
    std::string name, text;                                       // text: UTF-8, without the texts of elements inside
    std::vector<std::pair<std::string, std::string>> attributes;  // ordered by name; each name once
    std::vector<std::unique_ptr<BitfileElement>> children;
    BitfileElement* parent = nullptr;
    bool isComplete = false;  // the whole element has been read

    const std::string& GetAttribute(std::string_view attribute) const;
    void SetAttribute(const char* attribute, const char* value);  // an attribute that exists already stays
};

class BitfileParser final : zd::pemso::XMLReader {
public:
    ~BitfileParser() override;

    void Load(const std::string& path);  // call it once; the path is in the system's form
    const std::string& GetPath() const { return m_path; }

    // These search below start, or below the document when start is null.
    BitfileElement& Find(std::string_view names, const BitfileElement* start = nullptr);
    BitfileElement* FindOptional(std::string_view names, const BitfileElement* start = nullptr);  // null for none
    const std::string& GetText(std::string_view names, const BitfileElement* start = nullptr);
    std::string GetXml(std::string_view names);  // the element as a document of its own

private:
    void StartElement(const char* name, const char** attributes) override;
    void EndElement(const char* name) override;
    void CharacterData(std::string_view text) override;
    void ParseMore();
    size_t BytesLeft() const;  // an upper bound
    void ReadDocument(int32_t majorVersion);
    void UpgradeTo4(int32_t majorVersion);
    void Insert(const char* name, std::string text, std::string_view parent, std::string_view before);

    std::string m_path;
    int m_file = -1;
    std::string m_memory;  // is parsed in place of a file
    size_t m_parsed = 0;   // how much of m_memory has been parsed
    BitfileElement m_document;
    BitfileElement* m_current = &m_document;
    uint32_t m_depth = 0;
};

std::string ReadWholeBitfile(const std::string& path);  // all bytes; throws when it can't be opened
// The whole bitfile as text. Files older than version 4 are converted to version 4.
std::string GetBitfileContents(const std::string& path);

// The exported functions call it in a catch block for their result. Exceptions of the shared library have codes of
// their own.
MgErr BitfileErrorInCatch();
template <class Work>
MgErr TryBitfile(Work work) {
    try {
        work();
        return kErrNone;
    } catch (...) {
        return BitfileErrorInCatch();
    }
}
