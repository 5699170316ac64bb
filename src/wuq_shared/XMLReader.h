// Reads XML in pieces, and passes its content to the derived class. The text may come from anybody: document type
// declarations, and so entities, are refused.
#pragma once
#include <exception>
#include <string_view>

namespace zd::pemso {

class XMLReader {  // reads one document
public:
    XMLReader(const XMLReader&) = delete;
    XMLReader& operator=(const XMLReader&) = delete;

protected:
    XMLReader();
    virtual ~XMLReader();

    enum class Result { kRead, kNotWellFormed, kNoMemory };
    // Reads a piece of up to 2 GB. Throws the exceptions of the functions below. After a failure all further pieces
    // fail.
    Result Parse(std::string_view piece, bool isLast);

    // Attributes: names and values, with a null at the end.
    virtual void StartElement(const char* name, const char** attributes) = 0;
    virtual void EndElement(const char* name) = 0;
    virtual void CharacterData(std::string_view text) = 0;  // the text may come in several parts
    void Fail();                                            // the functions above call it to stop reading

private:
    struct Callbacks;
    void* m_parser;               // belongs to the XML library
    std::exception_ptr m_thrown;  // kept while the library returns, which knows no exceptions
    bool m_failed = false;
};

}  // namespace zd::pemso
