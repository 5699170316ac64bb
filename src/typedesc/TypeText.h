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

// The type, interned; definitions may stand in front of it. For texts in the code: a wrong one ends the process, and
// without memory it throws std::bad_alloc.
TDImpPtr TypeFromText(const char* text);

// Reads a list of types. Throws QXExcept for text that is none.
class TypeTextReader {
public:
    using FindEntry = std::function<TDImpPtr(int32_t index)>;  // for the word "entry"
    TypeTextReader(std::string_view text, FindEntry entry) : m_text(text), m_entry(std::move(entry)) {}

    bool AtEnd();
    bool ReadDefinition();  // type NAME TYPE; false, and nothing read, for anything else
    int32_t ReadNumber();
    TDImpPtr ReadType();
    size_t Line() const;  // where it is, from 1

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
