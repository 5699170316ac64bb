// Starting commands, and their pipes.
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

// Starts a command. pipes: for input, output and errors, or null; the other ends belong to the caller. Answers the
// process, which leads a group of its own, or -1 with errno. exitCode: a descriptor to which the exit code is written
// as text, or -1.
pid_t StartCommand(const std::string& text, const Pipe* pipes, int exitCode = -1);
