// Paths as text with "/" between names, and the file functions that the shared library needs.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso::osdep {

WideString GetExePath();
WideString GetExeDirectory();  // with a "/" at its end
WideString GetCurrentDirectory();

void EnsureTrailingSeparator(WideString* path);  // an empty path throws InvalidArgument
// When the path begins with "/", or the folder is empty, the result is the path alone.
WideString JoinPath(const WideString& folder, const WideString& path);
NarrowString JoinPath(const NarrowString& folder, const NarrowString& path);
WideString FileName(const WideString& path);       // the name behind the last "/"
WideString DirectoryName(const WideString& path);  // "/" for "/x", empty for "x"
WideString AbsolutePath(const WideString& path);   // relative paths start at the current directory

// Both throw InvalidArgument for a relative path, and PosixError for a failure. For IsRegularFile a missing file isn't
// one.
bool IsRegularFile(const WideString& path);
void DeleteFile(const WideString& path, bool ignoreErrors);

}  // namespace zd::pemso::osdep
