// Types as text, for those that the engine is built with:
//
//     TypeFromText("cluster { i32 \"size\", array string \"names\" } \"list\"")
//
// The head of resource/tdtable.txt lists the words.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "tdcore/TDImpPtr.h"

// Makes the type that a text describes, interned. Definitions may stand before it. Only for texts in the code: an error
// in the text ends the process. Throws std::bad_alloc without memory.
TDImpPtr TypeFromText(const char* text);

// Reads a list of types from a text. Throws QXExcept for an invalid text.
class TypeTextReader {
public:
    using FindEntry = std::function<TDImpPtr(int32_t index)>;  // finds the type for "entry" and a number
    TypeTextReader(std::string_view text, FindEntry entry) : m_text(text), m_entry(std::move(entry)) {}

    bool AtEnd();
    bool ReadDefinition();  // reads: type NAME TYPE. False for any other text, of which nothing is read
    int32_t ReadNumber();
    TDImpPtr ReadType();
    size_t Line() const;  // the number of the current line, from 1

private:
    void SkipBlanks();
    char Peek();
    bool Next(char c);
    void Expect(char c);
    std::string ReadWord();
    std::string ReadQuoted();
    template <class Read>
    void ReadItems(Read read);
    TDImpPtr ReadUnnamed();
    TDImpPtr ReadEnum();
    TDImpPtr ReadPlivex();

    std::string_view m_text;
    size_t m_at = 0;
    uint32_t m_depth = 0;
    FindEntry m_entry;
    std::map<std::string, TDImpPtr> m_defined;
};
