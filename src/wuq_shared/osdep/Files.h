// Path texts with "/" between names, and what the shared library asks of files.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso::osdep {

WideString GetExePath();
WideString GetExeDirectory();  // with a "/" at its end
WideString GetCurrentDirectory();

void EnsureTrailingSeparator(WideString* path);  // an empty path throws InvalidArgument
// A path that begins with "/" is taken alone, and so is one behind an empty folder.
WideString JoinPath(const WideString& folder, const WideString& path);
NarrowString JoinPath(const NarrowString& folder, const NarrowString& path);
WideString FileName(const WideString& path);       // behind the last "/"
WideString DirectoryName(const WideString& path);  // "/" for "/x", empty for "x"
WideString AbsolutePath(const WideString& path);   // from the current directory

// Paths that are not absolute throw InvalidArgument, and failures PosixError; a missing file is none for the first.
bool IsRegularFile(const WideString& path);
void DeleteFile(const WideString& path, bool ignoreErrors);

}  // namespace zd::pemso::osdep
