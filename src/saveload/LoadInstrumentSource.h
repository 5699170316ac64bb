// What a VI is loaded from: the resources of its file. Those of a VI have the id 0.
#pragma once
#include "saveload/VersionCompatibility.h"

class PersistTDData;
class ResChain;
class TDImpPtr;

class LoadInstrumentSource {
public:
    explicit LoadInstrumentSource(uint32_t file) : m_file(file) {}  // which it closes
    ~LoadInstrumentSource();
    LoadInstrumentSource(const LoadInstrumentSource&) = delete;
    LoadInstrumentSource& operator=(const LoadInstrumentSource&) = delete;

    // Whether this engine can load it; a file without a version is one of an older engine.
    LoadCode CheckSavedVersion(uint32_t* savedVersion) const;
    bool ResourceExists(uint32_t type) const;
    MgErr GetResource(uint32_t type, UHandle* data) const;  // borrowed
    MgErr GetTypeResource(PersistTDData& types, uint32_t type, TDImpPtr* out) const;
    uint32_t GetResFile() const { return m_file; }
    ResChain& GetResChain() const;

private:
    const uint32_t m_file;
};
