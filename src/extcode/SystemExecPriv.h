// How commands are started, and their pipes.
#pragma once
#include <fcntl.h>
#include <unistd.h>

#include <string>

struct Pipe {
    int read = -1, write = -1;
    bool Open() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC)) return false;
        read = ends[0];
        write = ends[1];
        return true;
    }
    static void Close(int* end) {
        if (*end >= 0) close(*end);
        *end = -1;
    }
    ~Pipe() {
        Close(&read);
        Close(&write);
    }
};

// Pipes for input, output and errors, whose other ends stay the caller's; or null for a command without them. The
// process, which leads a group of its own; -1 with errno. exitCode: where it writes that as text, or -1.
pid_t StartCommand(const std::string& text, const Pipe* pipes, int exitCode = -1);
