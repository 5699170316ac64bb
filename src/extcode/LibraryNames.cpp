#include "extcode/LibraryNames.h"

#include "mgcore/DebugStream.h"

bool LibNameHasPlatformExtension(const std::string& name) {
    return name.ends_with(".*") || name.ends_with(".so") || name.ends_with(".dll");
}

bool ExpandLibraryName(std::string* name) {
    std::string out;
    const size_t dot = name->rfind('.');
    const bool hasExtension = dot != std::string::npos && name->substr(dot) == ".*";
    const size_t end = hasExtension ? dot : name->size();
    for (size_t i = 0; i < end; i++) {
        if ((*name)[i] != '*') {
            out += (*name)[i];
        } else if (i + 1 < end && (*name)[i + 1] == '*') {
            out += "_64";
            i++;
        } else {
            out += "64";
        }
    }
    if (hasExtension) out += ".so";
    if (out == *name) return false;
    *name = out;
    return true;
}

std::string MakeExtFuncName(const std::string& library, const std::string& function, bool hasMarks, bool isD) {
    if (function.empty()) DbgMsg(kDWarnInternal) << "empty funcName passed to MakeExtFuncName";
    std::string expanded = library;
    if (hasMarks && !ExpandLibraryName(&expanded))
        DbgMsg(kDWarnInternal) << "wildcarded lib did not have plat extension (" << library.c_str() << ")";
    return library + ":" + function + ":" + static_cast<char>((isD ? 'D' : 'C') + (hasMarks ? 2 : 0));
}

bool ParseExtFuncName(const std::string& linkerName, std::string* library, std::string* function, bool* isD) {
    const size_t first = linkerName.find(':'), last = linkerName.rfind(':');
    if (first == std::string::npos || last <= first || last + 2 != linkerName.size()) {
        DbgMsg(kDWarnInternal) << "extfunc linker name is incorrect(" << linkerName.c_str() << ")";
        return false;
    }
    const char letter = linkerName.back();
    *library = linkerName.substr(0, first);
    *function = linkerName.substr(first + 1, last - first - 1);
    *isD = letter == 'D' || letter == 'F';
    if (letter != 'E' && letter != 'F') return false;
    ExpandLibraryName(library);
    return true;
}
