#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "TempFolder.h"

// Makes libfoo.so with the system's compiler from a line of C++.
inline void Compile(const TempFolder& folder, const std::string& name, const std::string& code,
                    const std::string& flags = "") {
    const std::string source = folder / (name + ".cpp"), library = folder / name;
    folder.Write(name + ".cpp", code);
    ASSERT_EQ(0, std::system(("c++ -shared -fPIC -o '" + library + "' '" + source + "' " + flags).c_str()));
}
