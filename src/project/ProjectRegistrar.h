// Finds the provider modules of this machine: *.pzx in the folders of the setting projectProviderSearchPaths, or else
// in "Framework/Providers" of the resource folder. They are loaded when the framework object first asks for them, and
// stay loaded.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"
#include "project/PluginModel.h"

struct InterfaceMapEntry;

class CProjectRegistrar : public IpzsRegistrar {
public:
    // Only providers that are made for kRunsProjects are used there.
    enum Environment : uint32_t { kEditsProjects = 0, kRunsProjects = 1 };

    explicit CProjectRegistrar(Environment environment);
    virtual ~CProjectRegistrar() = default;
    static const InterfaceMapEntry* GetInterfaceMap();

    // The first call fails when one of the two modules is missing that every project needs.
    HResult CacheProviders();
    HResult GetComponentInfo(QXGuidType provider, ComponentInfo* out) override;
    HResult EnumComponents(uint32_t kind, IpzsEnumComponent** out) override;

    struct Record {
        uint32_t kind;
        QXGuidType id;
        std::string name, module;
        uint64_t value;
        uint32_t values[3];
    };
    const std::vector<Record>& GetRecords() const { return m_records; }
    static HResult CopyRecord(const Record& record, ComponentInfo* out);

private:
    void AddModule(const PathRef& path);

    const Environment m_environment;
    std::vector<PathRef> m_folders;
    bool m_isScanned = false;
    std::vector<Record> m_records;
};
