// A change of what makes items bad. At its end the items whose state is another one are told. Of each item that is
// broken itself, everything that uses it, also through others, knows: so an item is good again when the last one is
// sound.
#pragma once
#include <vector>

class LinkObj;

class BadStateChange {
public:
    BadStateChange() = default;
    ~BadStateChange();
    BadStateChange(const BadStateChange&) = delete;
    BadStateChange& operator=(const BadStateChange&) = delete;

    void Watch(LinkObj& object, bool tellAnyway = false);  // before its state changes
    // Whole items, after the reference has come or gone; there may be no used one.
    void AddUse(LinkObj& user, LinkObj* used);
    void RemoveUse(LinkObj& user, LinkObj* used);
    void BecameBroken(LinkObj& object);
    void BecameSound(LinkObj& object);

private:
    struct Watched {
        LinkObj* object;
        int state;
    };
    void AddBroken(LinkObj& user, LinkObj& broken);
    std::vector<Watched> m_watched;
};
