// Types and values as the Python library sees them. It reads and writes the engine's data in place, through callbacks.
#pragma once
#include <deque>

#include "PythonSupport/PythonInterface.h"
#include "tdcore/TDImpPtr.h"

struct PythonTypeContext {
    TDImpPtr type;
    bool* isOutOfMemory;  // of the conversion; set by callbacks
};

struct PythonTypeOptions {
    bool numpy = false, named = false;
};

// The Python type of a type, for one call of the library. Null within it stands for what Python doesn't know.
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
    std::deque<PythonTypeContext> m_contexts;  // they stay where they are
    bool m_isOutOfMemory = false;
    PythonTypeHandle* m_type;
};

class PythonSerializerScope {  // with the callbacks
public:
    PythonSerializerScope();
    ~PythonSerializerScope() { Python().DestroySerializationDeserializationInterface(m_serializer); }
    PythonSerializerScope(const PythonSerializerScope&) = delete;
    PythonSerializerScope& operator=(const PythonSerializerScope&) = delete;
    PythonSerializer* Get() const { return m_serializer; }

private:
    PythonSerializer* const m_serializer;
};
