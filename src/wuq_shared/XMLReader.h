// Reads XML in pieces and tells the derived class what is in it. The text may come from anybody: document type
// declarations, and with them entities, are refused.
#pragma once
#include <exception>
#include <string_view>

namespace zd::pemso {

class XMLReader {  // for one document
public:
    XMLReader(const XMLReader&) = delete;
    XMLReader& operator=(const XMLReader&) = delete;

protected:
    XMLReader();
    virtual ~XMLReader();

    enum class Result { kRead, kNotWellFormed, kNoMemory };
    // Up to 2 GB. Throws what the functions below throw. After a failure all further pieces fail.
    Result Parse(std::string_view piece, bool isLast);

    virtual void StartElement(const char* name, const char** attributes) = 0;  // names and values, with a null behind
    virtual void EndElement(const char* name) = 0;
    virtual void CharacterData(std::string_view text) = 0;  // perhaps only a part of it
    void Fail();                                            // by them: reads no further

private:
    struct Callbacks;
    void* m_parser;               // of the XML library
    std::exception_ptr m_thrown;  // on its way through the library, which knows no exceptions
    bool m_failed = false;
};

}  // namespace zd::pemso
