// The texts of error codes, read from error documents:
//
//     <?XML Version="1.0">
//     <zddocument>
//     <zdcomment>
//     <zdfamily familyname="Motors" displayname="Motor drivers">
//     </zdcomment>
//     <zderror code="-5100">
//     The motor does not answer.
//     </zderror>
//     </zddocument>
//
// Documents add to each other: a code that a family has twice keeps both texts. Texts are bytes as they stand in the
// documents. The owner serialises all use.
#pragma once
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "mgcore/PathRef.h"

class ErrorCodeCache {
public:
    using PathVec = std::vector<PathRef>;
    using Attributes = std::vector<std::pair<std::string, std::string>>;
    using CodeTexts = std::vector<std::pair<int32_t, std::string>>;
    enum Status : int32_t { kRead = 0, kNoMemory = 2, kUnreadable = 3, kBadFormat = 4 };

    // defaultFamily: the family of codes that no declaration covers. separator stands between two texts of a code,
    // joiner between two display names of a family.
    ErrorCodeCache(const char* defaultFamily, const char* separator, const char* joiner)
        : m_defaultFamily(defaultFamily), m_separator(separator), m_joiner(joiner) {}

    void Clear();
    // Reads the documents as far as possible. Answers the status of the last thing that went wrong or of a later
    // family.
    int32_t LoadFiles(const PathVec& documents);
    static int32_t ParseFamilyAttributes(std::string_view text, Attributes* attributes);

    size_t GetNumEntries() const { return m_entries.size(); }
    size_t GetNumFamilies() const { return m_families.size(); }
    const std::map<std::string, std::string>& GetFamilies() const { return m_families; }  // with their display names
    void GetFamilyDisplayNames(std::vector<std::string>* names) const;                    // appends to names
    std::string GetFamilyName(const std::string& displayName) const;
    const std::set<int32_t>& GetAllCodes() const { return m_allCodes; }
    const std::string* FindEntry(const std::string& family, int32_t code) const;
    int32_t CountFamiliesWithCode(int32_t code) const;
    std::string GetErrorText(int32_t code) const;                 // the texts of all families; "???" when there is none
    LStrHandle GetErrorTextHandle(int32_t code) const;            // owned by the caller; null when there is none
    int32_t SetErrorText(int32_t code, const std::string& text);  // 1 when it replaces a text, 0 when the code is new
    // Appends to codes, unless that is null.
    int32_t GetCodesInFamily(const std::string& family, CodeTexts* codes) const;
    int32_t GetNumCodesInFamily(const std::string& family) const { return GetCodesInFamily(family, nullptr); }

private:
    class Reader;
    std::string GetDefaultDisplayName() const;
    void Store(const std::string& family, int32_t code, const std::string& text);
    void StoreFamily(const std::string& name, const std::string& displayName);

    const std::string m_defaultFamily;
    const std::string m_separator;
    const std::string m_joiner;
    std::map<std::pair<std::string, int32_t>, std::string> m_entries;  // by family and code
    std::map<std::string, std::string> m_families;                     // display names
    std::multimap<std::string, int32_t> m_familyCodes;                 // one for each text that was read
    std::set<int32_t> m_allCodes;
};
