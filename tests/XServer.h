// A display for tests, without a desktop: one server serves all tests of the process and ends with it.
#pragma once
#include <string>

// Makes it the display that the environment names; false when there is none to start. Screens 0, 1 and 2 have 24, 16
// and 8 bits per pixel.
bool StartXServer(int screen = 0);

// One that a test may end. The caller sets DISPLAY.
struct XServer {
    explicit XServer(const char* onlyScreen = nullptr);  // "1100x600x24": it has only this one
    ~XServer() { Stop(); }
    void Stop();

    std::string number;  // empty: none could be started

private:
    void Start(const char* onlyScreen);
    int m_process = -1, m_owner = 0;
};
