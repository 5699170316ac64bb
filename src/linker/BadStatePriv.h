// A change of what makes items bad. At its end the items whose state is another one are told. An item that is sound
// itself, but bad, keeps one item that it uses and that makes it so. From one to the next these lead to a broken item.
// Who loses his looks for another one, and is good again when there is none.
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
    void AddBadUse(LinkObj& user, LinkObj& used, const LinkObj* broken);
    void LoseBadUse(LinkObj& object);
    std::vector<Watched> m_watched;
};
