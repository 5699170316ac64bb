// The folders of the installation and of its user.
#pragma once
#include "mgcore/Path.h"

enum SpecialDir : int32_t {
    kSpecialDirVILib = 1,
    kSpecialDirProject = 4,
    kSpecialDirUserLib = 8,
    kSpecialDirErrors = 15,  // error documents that several products share
};

MgErr FGetSpecialDir(int32_t selector, Path path);
