// The library that takes the place of the real one for data connections, which the engine finds as long as this lives.
#pragma once
#include <dlfcn.h>

#include <stdexcept>

#include "libraries/libzdvelkas/libzdvelkas.h"
#include "qxrt/Threads.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/Table.h"

class VelkasLibrary {
public:
    VelkasLibrary() {
        // Set before the library is looked for; the destructor puts the usual folder back.
        MGSetAppPath((BuiltFolder() + "../tests/qxrt").c_str());
        // dlopen gives the same instance for the same file, so what is set through this handle
        // also holds for the engine's calls.
        m_library = dlopen((BuiltFolder() + "../tests/libzdvelkas.so").c_str(), RTLD_NOW);
        if (!m_library) throw std::runtime_error(dlerror());
        Reset(420);
    }
    // Calls still under way may use the functions set by Reset, so they have to end before these
    // are taken away and the library is closed.
    ~VelkasLibrary() {
        while (Function<decltype(VelkasConnections)>("VelkasConnections")()) ThSleep(1);  // calls that are under way
        Function<decltype(VelkasReset)>("VelkasReset")(nullptr, 0);
        dlclose(m_library);
        MGSetAppPath((BuiltFolder() + "qxrt").c_str());
    }
    VelkasLibrary(const VelkasLibrary&) = delete;
    VelkasLibrary& operator=(const VelkasLibrary&) = delete;

    template <class T>
    T* Function(const char* name) const {
        return reinterpret_cast<T*>(dlsym(m_library, name));
    }
    void Reset(uint32_t version) {
        // With these the library makes, copies, deletes, measures and labels values without
        // knowing their class. The table is static, so its address stays valid after the call. A
        // size of 100 for each value makes byte limits easy to count: 250 bytes hold two.
        static constexpr VelkasValues kValues = {
            []() -> IFlexData* {
                const QxVariant* none = nullptr;
                auto* const value = new QxVariant;
                value->SetContents(&none, GetVariantTDR());  // takes any value
                return value;
            },
            [](IFlexData* value) -> IFlexData* { return new QxVariant(*static_cast<QxVariant*>(value)); },
            [](IFlexData* value) { delete value; },
            [](IFlexData*) { return uint32_t{100}; },
            [](IFlexData* value, const char* name, IFlexData* attribute) {
                double used = 0;
                // The attribute arrives as flexible data and is stored as a plain double, the type
                // in which the tests ask for it.
                attribute->GetDouble(&used);
                static_cast<QxVariant*>(value)->SetAttribute(name, &used, GetFloat64TDR());
            },
        };
        Function<decltype(VelkasReset)>("VelkasReset")(&kValues, version);
    }
    VelkasBehaviour& Behave() { return *Function<decltype(VelkasBehave)>("VelkasBehave")(); }
    void Tell(const char* url, uint32_t status, HResult error = 0, const char* message = "") {
        Function<decltype(VelkasTell)>("VelkasTell")(url, status, error, message);
    }

private:
    void* m_library;
};
