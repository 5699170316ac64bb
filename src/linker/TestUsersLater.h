// Collects the users of items that change: each user is tested once at the end, and not after each change. For example,
// a VI may use a thousand VIs whose libraries change. No user may be removed meanwhile.
#pragma once
#include <deque>
#include <unordered_set>

#include "linker/LinkObj.h"

class TestUsersLater {
public:
    void AddUsersOf(const LinkObj& object);
    void TestNow();  // the destructor does it otherwise

private:
    std::unordered_set<const LinkObj*> m_users;
    std::deque<LinkObj::TestLater> m_tests;
};
