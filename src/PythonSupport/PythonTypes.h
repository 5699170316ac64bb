// Types and values as the Python library sees them. It reads and writes the engine's data in place, through callbacks.
#pragma once
#include <deque>

#include "PythonSupport/PythonInterface.h"
#include "tdcore/TDImpPtr.h"

struct PythonTypeContext {
    TDImpPtr type;
    bool* isOutOfMemory;  // set by callbacks when the conversion runs out of memory
};

struct PythonTypeOptions {
    bool numpy = false, named = false;
};

// The Python form of a type, for one call of the library. Parts that Python doesn't know are null.
class PythonType {
public:
    PythonType(const TDImpPtr& type, PythonTypeOptions options);
    ~PythonType();
    PythonType(const PythonType&) = delete;
    PythonType& operator=(const PythonType&) = delete;
    PythonTypeHandle* Get() const { return m_type; }
    bool IsOutOfMemory() const { return m_isOutOfMemory; }

private:
    PythonTypeHandle* Make(const TDImpPtr& type);
    PythonTypeHandle* MakeArray(const TDImpPtr& type);
    PythonTypeHandle* MakeCluster(const TDImpPtr& type);
    PythonTypeContext* NewContext(const TDImpPtr& type);

    const PythonTypeOptions m_options;
    std::deque<PythonTypeContext> m_contexts;  // a deque, since the library keeps their addresses
    bool m_isOutOfMemory = false;
    PythonTypeHandle* m_type;
};

class PythonSerializerScope {  // a serializer with the engine's callbacks
public:
    PythonSerializerScope();
    ~PythonSerializerScope() { Python().DestroySerializationDeserializationInterface(m_serializer); }
    PythonSerializerScope(const PythonSerializerScope&) = delete;
    PythonSerializerScope& operator=(const PythonSerializerScope&) = delete;
    PythonSerializer* Get() const { return m_serializer; }

private:
    PythonSerializer* const m_serializer;
};
