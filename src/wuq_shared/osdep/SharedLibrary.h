// A library that is loaded while the process runs, with its symbols for all.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso::osdep {

// "foo" becomes "libfoo.so" in the same folder; a name with a period stays.
WideString NormalizeLibraryName(const WideString& fileName);

class SharedLibrary {
public:
    SharedLibrary(const WideString& fileName, bool unloadOnDestroy);  // loads it
    virtual ~SharedLibrary();
    virtual void Unload();
    virtual void Load();  // a failure only leaves it unloaded
    SharedLibrary(const SharedLibrary&) = delete;
    SharedLibrary& operator=(const SharedLibrary&) = delete;

    bool IsLoaded() const { return m_handle != nullptr; }
    // What is missing is null when it is optional; otherwise it throws PosixError with the loader's text.
    void* GetSymbol(const char* name, bool optional) const;
    void* GetSymbol(const WideString& name, bool optional) const {
        return GetSymbol(NarrowString(name).CStr(), optional);
    }

private:
    WideString m_fileName;
    void* m_handle = nullptr;
    bool m_unloadOnDestroy;
};

}  // namespace zd::pemso::osdep
