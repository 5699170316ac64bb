#include "mgcore/ProcessMark.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Tells the mark of the first process of a new container, which lives until the gate closes; nothing where this user
// can't make one.
std::string MarkInContainer(const int (&gate)[2]) {
    int ends[2];
    if (pipe(ends)) return {};
    if (!fork()) {
        close(gate[1]);
        if (unshare(CLONE_NEWPID)) _exit(0);
        if (fork()) _exit(0);
        const std::string mark = ProcessMark();
        if (write(ends[1], mark.data(), mark.size()) < 0) _exit(1);
        char none;
        _exit(static_cast<int>(read(gate[0], &none, 1)));
    }
    close(ends[1]);
    char text[64] = {};
    const ssize_t size = read(ends[0], text, sizeof text);
    close(ends[0]);
    wait(nullptr);
    return {text, static_cast<size_t>(size > 0 ? size : 0)};
}

// Whose first processes both have the number 1.
TEST(ProcessMarkTest, DiffersBetweenContainersThatShareAFolder) {
    int gate[2];
    ASSERT_EQ(0, pipe(gate));
    const std::string a = MarkInContainer(gate), b = MarkInContainer(gate);
    close(gate[0]);
    close(gate[1]);
    if (a.empty()) return;
    EXPECT_EQ("1-", a.substr(0, 2));
    EXPECT_NE(a, b);
}

}  // namespace
