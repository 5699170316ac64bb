// A tagger for tests: variables by their path within the process, made by who connects first. A value is what was
// written last; before, reads answer the default value of the reader's type.
#pragma once
#include "qxrt/Variant.h"
#include "variable/EngineLibraries.h"

// What it needs of the engine. A test sets it once the library is loaded.
struct TaggerEngine {
    MgErr (*copy)(ConstQxVariantRef source, QxVariant** destination);
    MgErr (*destroy)(QxVariant* variant);
    MgErr (*setContents)(QxVariant** holder, const void* data, const TDImpPtr* type);
    MgErr (*occur)(MagicCookie occurrence);
    const TDImpPtr* (*type)(ConstQxVariantRef variant);
    void* (*data)(ConstQxVariantRef variant);
    MgErr (*update)(uint32_t binding, const void* data, const void* end);
    MgErr (*status)(uint32_t binding, uint32_t status, uint32_t error);
};
using SetTaggerEngineProc = void (*)(const TaggerEngine* engine);

// What tests ask of it.
struct TaggerCounts {
    uint32_t connections, subscriptions, starts;  // starts: for bound controls, since it was loaded
};
using GetTaggerCountsProc = TaggerCounts (*)();
using GetBindingOfProc = uint32_t (*)(const char* url);  // the engine's number of the last control that is bound to it
