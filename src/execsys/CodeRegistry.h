// Routines that many programs share, found by their signatures. A routine may have variants for newer processors. The
// registry counts the users of each routine; a few unused ones stay for the next program. Any thread may call: running
// programs make collections, whose elements have such routines.
#pragma once
#include <list>
#include <map>
#include <string>
#include <vector>

#include "execsys/CodeBlock.h"

class DSTM;

class CodeRegistry {
public:
    static constexpr int32_t kForAll = -1;  // the variant for every processor

    // Takes the block when the routine is new, and counts one user for a new signature.
    bool AddRoutine(std::unique_ptr<CodeBlock>& code, int32_t cpuLevel = kForAll);
    bool SetDSTM(std::string_view signature, std::unique_ptr<DSTM> types);  // the types that the routine works on
    // Answers the new count; 0 for an unknown signature.
    uint32_t AddUsage(std::string_view signature);
    uint32_t RemoveUsage(std::string_view signature);
    void ReleaseCodeBlockUsages(const CodeBlock& code);          // for all routines that the code names
    const CodeBlock* GetCode(std::string_view signature) const;  // the best variant for this processor, or null
    void Reset();                                                // called when the engine ends

private:
    struct Entry {
        Entry();
        ~Entry();
        std::unique_ptr<CodeBlock> base;
        std::map<int32_t, std::unique_ptr<CodeBlock>> variants;
        std::unique_ptr<DSTM> types;
        std::vector<std::string> uses;  // the signatures of routines whose addresses this one contains
        uint32_t usage = 0;
    };
    using Entries = std::map<std::string, Entry, std::less<>>;
    uint32_t AddUsageLocked(std::string_view signature);
    uint32_t RemoveUsageLocked(std::string_view signature);
    void Trim();
    void DropOldest();

    Entries m_entries;
    std::list<Entries::iterator> m_unused;  // the oldest first
    size_t m_unusedBytes = 0;
};
CodeRegistry& GetCodeRegistry();
