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
    bool Close();  // false when closing has failed
    void Reset(int fd) {
        Close();
        m_fd = fd;
    }

private:
    int m_fd;
};

// Moves a descriptor that the engine keeps for itself to a number that a host's files don't get, even if the host, to
// become a service, has closed all descriptors. -1 stays. Each descriptor has a place of its own there. While one is
// closed and not yet opened again, its number is still in use: nothing else may get it.
enum class OwnFile { kMainLoopWake = 0, kSockets = 1, kSocketsWake = 2, kLogs = 10 };
int WithHighNumber(int fd, OwnFile place);
