// While much changes of what some items use, such as the libraries of a thousand VIs that one of them calls: each item
// is tested once, at the end, and not for each change. None of them may go meanwhile.
#pragma once
#include <deque>
#include <unordered_set>

#include "linker/LinkObj.h"

class TestUsersLater {
public:
    void AddUsersOf(const LinkObj& object);
    void TestNow();  // else its end does

private:
    std::unordered_set<const LinkObj*> m_users;
    std::deque<LinkObj::TestLater> m_tests;
};
