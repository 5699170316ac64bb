// Makes descriptors when saved records are read. Each type code has a factory.
#pragma once
#include <new>

#include "tdcore/TDImpPtr.h"

class TDTypeFactory {
public:
    virtual ~TDTypeFactory() = default;
    // Makes a writable descriptor, whose body is read afterwards. Null with *error, or when memory runs out.
    virtual TDImpPtr Create(TDDataReader& reader, uint16_t typeCode, MgErr* error) = 0;
    virtual TDImpPtr Prototype(uint16_t typeCode);  // a shared descriptor of the kind, or null
};

// For kinds whose new descriptors are all equal until their body has been read.
template <class T>
class TDSimpleFactory final : public TDTypeFactory {
public:
    explicit constexpr TDSimpleFactory(const TDImpPtr& (*shared)() = nullptr) : m_shared(shared) {}
    TDImpPtr Create(TDDataReader&, uint16_t, MgErr*) override { return TDImpPtr(new (std::nothrow) T); }
    TDImpPtr Prototype(uint16_t) override { return m_shared ? m_shared() : TDImpPtr(); }

private:
    const TDImpPtr& (*m_shared)();
};

// The factory must live as long as the process. Don't call it while other threads read types.
void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factory);
void ClearTypeFactories();
TDTypeFactory* GetTypeFactory(uint16_t typeCode);  // uses the low byte; null for none
