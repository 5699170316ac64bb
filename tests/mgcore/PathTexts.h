// Paths for tests, written in the Unix syntax.
#pragma once
#include <ostream>
#include <string>

#include "mgcore/PathRef.h"

inline PathRef P(const std::string& text) {
    return PathRef(text, PathRefFormatUnix());
}
inline std::string TextOf(const PathRef& path) {
    return path.ToString(PathRefFormatUnix());
}
inline void PrintTo(const PathRef& path, std::ostream* out) {
    *out << TextOf(path);
}
