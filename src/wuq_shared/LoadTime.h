// What the shared library sets up while it is loaded.
#pragma once

namespace zd::pemso {

bool ReadShowReleaseAsserts(const char* settingsFile);  // off unless the file says "True"

}  // namespace zd::pemso
