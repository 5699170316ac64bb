// Keeps the names that controls were last given. Controls of a context share a request when they want the same. A
// provider without an answer is asked again every 250 ms. UI thread, except for LockedTagNames.
#pragma once
#include <memory>
#include <mutex>

#include "IO/NameProvider.h"

// Names that may be replaced while another thread reads them: the address that Lock answers is the key to Unlock.
class LockedTagNames {
public:
    TagNames* Lock();
    void Unlock(const TagNames* key);

private:
    std::mutex m_mutex;
    TagNames m_names;
};
class AutoLockedTagNames {
public:
    explicit AutoLockedTagNames(std::shared_ptr<LockedTagNames> target) : m_target(std::move(target)) {}
    AutoLockedTagNames(const AutoLockedTagNames&) = delete;
    AutoLockedTagNames& operator=(const AutoLockedTagNames&) = delete;
    ~AutoLockedTagNames();
    const TagNames* Access();  // call it once; null without names

private:
    const std::shared_ptr<LockedTagNames> m_target;
    TagNames* m_key = nullptr;
};

// Asks for names. 0: use FindTagNames; 2: there are no names yet; 8: nobody knows such names.
MgErr RequestTagNames(const NameQuery& query, uint32_t mode);
void WaitForTagNames(const NameQuery& query);  // goes on with other work while somebody searches for them
std::shared_ptr<LockedTagNames> FindTagNames(const NameQuery& query);  // the last names; null when nobody has asked
void RenewTagNames(const std::string& machine);  // call it when a machine has told those of its instruments
// Call it when the programs of the context have gone.
void PurgeTagRequests(uint64_t context);
void CloseTagRequests();
