#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "TempFolder.h"

// Makes libfoo.so with the system's compiler from a line of C++.
inline void Compile(const TempFolder& folder, const std::string& name, const std::string& code,
                    const std::string& flags = "") {
    const std::string source = folder / (name + ".cpp"), library = folder / name;
    folder.Write(name + ".cpp", code);
    ASSERT_EQ(0, std::system(("c++ -shared -fPIC -o '" + library + "' '" + source + "' " + flags).c_str()));
}

// The compiler's option for the engine's headers. __FILE__ doesn't lead there: in an object from ccache it names the
// checkout that compiled it first.
inline std::string EnginesHeaders() {
    return "-I" + (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/include").string();
}
