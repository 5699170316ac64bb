// The extensions of the files that programs are made of, as the application's texts have them.
#pragma once
#include <string>

#include "mgcore/PathExtensions.h"
#include "mgcore/ResFiles.h"

struct ProgramFileTypes {
    ProgramFileTypes() {
        std::string list("\5\0\0\0", 4);
        for (const char* const one : {"QXINvi", "QXCCctl", "LIBRqxlib", "CLIBqxclass", "LIBPqxlibp"}) {
            list += one;
            list.resize((list.size() + 7) / 12 * 12 + 4);
        }
        SetExtensionLists(HandleOf(list), nullptr);
    }
    ~ProgramFileTypes() { DisposeExtensionLists(); }
    ProgramFileTypes(const ProgramFileTypes&) = delete;
    ProgramFileTypes& operator=(const ProgramFileTypes&) = delete;
};
