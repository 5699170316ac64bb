#include "extcode/LibrarySearch.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "mgcore/KeptModes.h"
#include "mgcore/StaticObjects.h"
#include "mgcore/StringUtils.h"

// Opens a library. With QXRT_DEEPBIND set, it uses its own functions even if others have the same names.
static void* OpenSharedLibrary(const std::string& file) {
    const char* const deep = std::getenv("QXRT_DEEPBIND");
    const int32_t mode = RTLD_NOW | RTLD_GLOBAL | (deep && *deep != '0' ? RTLD_DEEPBIND : 0);
    const KeptModes kept;
    void* const library = dlopen(file.c_str(), mode);
    if (!library) std::fprintf(stderr, "Can't load library %s\n%s\n", file.c_str(), dlerror());
    StayFirstAtExit();
    return library;
}

static std::string FindInFolders(const char* folders, const char* fileName) {
    std::vector<std::string> all;
    if (folders) SplitString(folders, ":", &all, kDropEmptyPieces);
    for (const std::string& folder : all)
        if (std::string file = folder + '/' + fileName; !access(file.c_str(), R_OK)) return file;
    return {};
}

void* FindAndOpenSharedLibrary(const char* fileName) {
    std::string file;
    for (const char* const folders : std::initializer_list<const char*>{
             std::getenv("QXRT_PATH"), std::getenv("LD_LIBRARY_PATH"), "/usr/local/lib64:/usr/lib64:/lib64"})
        if (file.empty()) file = FindInFolders(folders, fileName);
    void* const library = OpenSharedLibrary(file.empty() ? fileName : file);
    if (!library)
        std::fprintf(stderr,
                     "Can't find library %s\nMake sure this library is installed in your LD_LIBRARY_PATH\n"
                     "search path, or in /usr/lib64\n",
                     fileName);
    return library;
}
