// The questions of folder listings about VI archives.
#pragma once
#include "qxrt/Paths.h"

MgErr ListVIArchive(Path archive, UHandle names, UHandle entries);  // in the form of FListDir
