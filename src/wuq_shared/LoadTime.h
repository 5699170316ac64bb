// Settings that the shared library reads while it is loaded.
#pragma once

namespace zd::pemso {

bool ReadShowReleaseAsserts(const char* settingsFile);  // true only when the file says "True"

}  // namespace zd::pemso
