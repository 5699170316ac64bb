// A descriptor of the system that is closed at the end of the scope.
#pragma once

class AutoDescriptor {
public:
    explicit AutoDescriptor(int fd) : m_fd(fd) {}
    ~AutoDescriptor() { Close(); }
    AutoDescriptor(const AutoDescriptor&) = delete;
    AutoDescriptor& operator=(const AutoDescriptor&) = delete;
    explicit operator bool() const { return m_fd >= 0; }
    operator int() const { return m_fd; }
    int Release();
    bool Close();  // whether that went well
    void Reset(int fd) {
        Close();
        m_fd = fd;
    }

private:
    int m_fd;
};

// For what the engine keeps open for itself: moves it to a number that a host's files don't get, even if the host, to
// become a service, has closed all there are. -1 stays.
//
// Each has a place of its own there. The number of one that was closed so is still used until it is opened again:
// nothing else must have got it.
enum class OwnFile { kMainLoopWake = 0, kSockets = 1, kSocketsWake = 2, kLogs = 10 };
int WithHighNumber(int fd, OwnFile place);
