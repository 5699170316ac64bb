// For code that draws on images of its own at any time: sees to it that there is a port, as IOpen needs.
#pragma once

class AnyPort {
public:
    AnyPort();
    ~AnyPort();
    AnyPort(const AnyPort&) = delete;
    AnyPort& operator=(const AnyPort&) = delete;

private:
    bool m_made;
};
