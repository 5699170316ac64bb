// A change of what makes items bad. At its end the items are told whose state has changed. A bad item that isn't broken
// itself remembers one item that it uses and that makes it bad. From one to the next these lead to a broken item. When
// the remembered item is good again, the user looks for another bad one, and is good when there is none.
#pragma once
#include <vector>

class LinkObj;

class BadStateChange {
public:
    BadStateChange() = default;
    ~BadStateChange();
    BadStateChange(const BadStateChange&) = delete;
    BadStateChange& operator=(const BadStateChange&) = delete;

    void Watch(LinkObj& object, bool tellAnyway = false);  // call it before the state changes
    // Both items are whole ones. Call these after the reference has come or gone. used may be null.
    void AddUse(LinkObj& user, LinkObj* used);
    void RemoveUse(LinkObj& user, LinkObj* used);
    void BecameBroken(LinkObj& object);
    void BecameSound(LinkObj& object);

private:
    struct Watched {
        LinkObj* object;
        int state;
    };
    void AddBadUse(LinkObj& user, LinkObj& used, const LinkObj* broken);
    void LoseBadUse(LinkObj& object);
    std::vector<Watched> m_watched;
};
