// A library that is loaded while the process runs. Other libraries can use its symbols.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso::osdep {

// Makes "libfoo.so" of "foo", in the same folder. A name with a period isn't changed.
WideString NormalizeLibraryName(const WideString& fileName);

class SharedLibrary {
public:
    SharedLibrary(const WideString& fileName, bool unloadOnDestroy);  // loads the library
    virtual ~SharedLibrary();
    virtual void Unload();
    virtual void Load();  // after a failure IsLoaded is false
    SharedLibrary(const SharedLibrary&) = delete;
    SharedLibrary& operator=(const SharedLibrary&) = delete;

    bool IsLoaded() const { return m_handle != nullptr; }
    // A missing symbol gives null when it is optional, else it throws PosixError with the loader's text.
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
