// What listings of folders ask of VI archives.
#pragma once
#include "qxrt/Paths.h"

MgErr ListVIArchive(Path archive, UHandle names, UHandle entries);  // as FListDir
