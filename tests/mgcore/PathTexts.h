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

// A Path that frees itself.
class AutoPath {
public:
    explicit AutoPath(const PathRef& path) { path.CopyToPath(&m_path); }
    AutoPath() = default;
    AutoPath(const AutoPath&) = delete;
    AutoPath& operator=(const AutoPath&) = delete;
    ~AutoPath() { FDestroyPath(&m_path); }
    operator Path() const { return m_path; }
    Path* operator&() { return &m_path; }

private:
    Path m_path = nullptr;
};
