// A disk with one file, "f", that stops answering when somebody writes there: its server has gone, or the cable. Only
// root can make one.
#pragma once
#include <fcntl.h>
#include <linux/fuse.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

class StalledDisk {
public:
    // Speaks the FUSE protocol with the kernel directly, without a library. If the driver cannot
    // be opened or the mount is refused, no thread starts and IsMounted stays false, so callers
    // must ask it first.
    explicit StalledDisk(const std::string& folder)
        : m_folder(folder), m_driver(open("/dev/fuse", O_RDWR | O_CLOEXEC)) {
        mkdir(folder.c_str(), 0700);
        // The kernel reads rootmode as octal: 40000 is the type of a directory.
        const std::string options = "fd=" + std::to_string(m_driver) + ",rootmode=40000,user_id=0,group_id=0";
        m_isMounted = m_driver >= 0 && !mount("stalled", folder.c_str(), "fuse", 0, options.c_str());
        if (m_isMounted) m_server = std::thread([this] { Serve(); });
    }
    ~StalledDisk() { GoAway(); }
    StalledDisk(const StalledDisk&) = delete;
    StalledDisk& operator=(const StalledDisk&) = delete;
    bool IsMounted() const { return m_isMounted; }
    bool IsStalled() const { return m_isStalled; }
    // The flag goes first, so the destructor does nothing after an explicit call. The forced
    // unmount ends the waiting requests and also makes the read in Serve fail, without which join
    // would never return. The driver is closed last, when the thread no longer uses it.
    void GoAway() {  // whoever waits gets an error
        if (!m_isMounted) return;
        m_isMounted = false;
        umount2(m_folder.c_str(), MNT_FORCE | MNT_DETACH);
        m_server.join();
        close(m_driver);
    }

private:
    template <class Answer>
    void Reply(uint64_t request, const Answer& answer) const {
        // Header and answer must reach the driver in one write, with their total size in the
        // header.
        std::vector<char> bytes(sizeof(fuse_out_header) + sizeof answer);
        const fuse_out_header header = {uint32_t(bytes.size()), 0, request};
        std::memcpy(bytes.data(), &header, sizeof header);
        std::memcpy(bytes.data() + sizeof header, &answer, sizeof answer);
        if (write(m_driver, bytes.data(), bytes.size()) < 0) return;  // who asked has gone
    }
    void Fail(uint64_t request, int error) const {
        // An error is a header alone, with the error number negated.
        const fuse_out_header header = {sizeof header, -error, request};
        if (write(m_driver, &header, sizeof header) < 0) return;
    }
    // Node 1 is the root folder, as FUSE defines it; the file is node 2.
    static fuse_attr Attributes(uint64_t node) {
        fuse_attr its = {};
        its.ino = node;
        its.mode = node == 1 ? S_IFDIR | 0700 : S_IFREG | 0600;
        its.nlink = 1;
        return its;
    }
    void Serve() {
        std::vector<char> bytes(1 << 18);
        for (;;) {
            const ssize_t count = read(m_driver, bytes.data(), bytes.size());
            // EINTR and ENOENT mean that a request was interrupted or withdrawn, so the loop reads
            // on: the -1 is caught by the size check below. Other errors, as after the unmount,
            // end the thread.
            if (count < 0 && errno != EINTR && errno != ENOENT) return;
            if (count < ssize_t{sizeof(fuse_in_header)}) continue;
            fuse_in_header asked;
            std::memcpy(&asked, bytes.data(), sizeof asked);
            // Requests are still read but no longer answered, so their callers hang. Reading on
            // lets the thread notice the unmount.
            if (m_isStalled) continue;
            switch (asked.opcode) {
                case FUSE_INIT: {
                    fuse_init_out answer = {};
                    answer.major = FUSE_KERNEL_VERSION;
                    answer.minor = 31;
                    answer.max_write = 4096;
                    Reply(asked.unique, answer);
                    break;
                }
                case FUSE_LOOKUP: {
                    fuse_entry_out answer = {};
                    answer.nodeid = 2;
                    // The kernel may keep name and attributes for 60 seconds, so it can use them
                    // for a while without asking a server that has stalled.
                    answer.entry_valid = answer.attr_valid = 60;
                    answer.attr = Attributes(2);
                    // The name follows the header and ends with a zero byte.
                    std::strcmp(bytes.data() + sizeof asked, "f") ? Fail(asked.unique, ENOENT)
                                                                  : Reply(asked.unique, answer);
                    break;
                }
                case FUSE_GETATTR: {
                    fuse_attr_out answer = {};
                    answer.attr_valid = 60;
                    answer.attr = Attributes(asked.nodeid);
                    Reply(asked.unique, answer);
                    break;
                }
                case FUSE_OPEN: {
                    fuse_open_out answer = {};
                    // Bypasses the page cache. Otherwise a write could succeed in memory and its
                    // caller would never wait for this server.
                    answer.open_flags = FOPEN_DIRECT_IO;
                    Reply(asked.unique, answer);
                    break;
                }
                case FUSE_WRITE:
                    // No reply is sent, so the writer waits until GoAway.
                    m_isStalled = true;
                    break;
                // The kernel expects no answer to these.
                case FUSE_FORGET:
                case FUSE_BATCH_FORGET:
                case FUSE_INTERRUPT:
                    break;
                default:
                    Fail(asked.unique, ENOSYS);
            }
        }
    }

    const std::string m_folder;
    const int m_driver;
    // Atomic because the server thread sets the stall while others ask for it.
    std::atomic<bool> m_isMounted{false}, m_isStalled{false};
    std::thread m_server;
};
