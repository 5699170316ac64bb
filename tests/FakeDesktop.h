// Takes the place of the program that opens files and pages for the user, and keeps what it was given.
#pragma once
#include <sys/stat.h>

#include <cstdlib>

#include "TempFolder.h"

class FakeDesktop {
public:
    explicit FakeDesktop(const char* answer = "exit 0") {
        const std::string script =
            m_folder.Write("xdg-open", "#!/bin/sh\nprintf %s \"$1\" > '" + m_folder / "opened" + "'\n" + answer + "\n");
        chmod(script.c_str(), 0700);
        setenv("PATH", (m_folder.Path().string() + ":" + m_path).c_str(), 1);
    }
    ~FakeDesktop() { setenv("PATH", m_path.c_str(), 1); }
    FakeDesktop(const FakeDesktop&) = delete;
    FakeDesktop& operator=(const FakeDesktop&) = delete;

    std::string Opened() const { return m_folder.Read("opened"); }
    std::string OpenedPage() const {  // the text of the local page that it was given
        std::string file = Opened();
        if (file.starts_with("file://")) file.erase(0, 7);
        std::ifstream stream(file, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

private:
    const TempFolder m_folder;
    const std::string m_path = getenv("PATH");
};
