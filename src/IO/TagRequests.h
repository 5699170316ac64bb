// The names that controls were last given. Controls of a context that want the same share them. A provider that has no
// names yet is asked again every 250 ms, until it has. UI thread, but for the lock.
#pragma once
#include <memory>
#include <mutex>

#include "IO/NameProvider.h"

// Names that may be exchanged while somebody reads them: the address that Lock gives is the key to Unlock.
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
    const TagNames* Access();  // once; null without names

private:
    const std::shared_ptr<LockedTagNames> m_target;
    TagNames* m_key = nullptr;
};

// Asks for the names. 0: there are new ones, or the last ones hold; 2: there are none yet; 8: nobody knows such names.
MgErr RequestTagNames(const NameQuery& query, uint32_t mode);
std::shared_ptr<LockedTagNames> FindTagNames(const NameQuery& query);  // the last ones; null when nobody has asked
void PurgeTagRequests(uint64_t context);                               // its programs have gone
void CloseTagRequests();
