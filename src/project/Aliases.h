// Short names of machines, each with its address: a host name or an IP address. They stand in INI files:
//
//     [rig1]
//     rig1 = 10.0.0.7
//
// The process has one, which lies beside the program or where the setting AliasFilePath says; a project has its own,
// named like it, for the programs that run in its contexts. Texts are UTF-8. Any thread may use them.
#pragma once
#include <mutex>

#include "IO/NameProvider.h"
#include "mgcore/PathRef.h"
#include "variable/Above.h"  // ResolveMachineAlias

struct IniObject;

class MachineAliasFile {
public:
    MachineAliasFile();
    explicit MachineAliasFile(const PathRef& file);  // a missing one is empty; throws 6 for one that can't be read
    MachineAliasFile(const MachineAliasFile&) = delete;
    MachineAliasFile& operator=(const MachineAliasFile&) = delete;
    ~MachineAliasFile();

    bool GetAddress(const std::string& name, std::string* address) { return GetValue(name, name, address); }
    bool GetValue(const std::string& section, const std::string& key, std::string* value);
    // An empty value takes the key away, an empty key the section. 1 for what the file could not hold.
    MgErr SetValue(const std::string& section, const std::string& key, const std::string& value);
    MgErr SetAddress(const std::string& name, const std::string& address);
    void RemoveAlias(const std::string& name);
    void Save(const PathRef& file);  // throws FileWriteFailed
    // The address; 1 and the name itself for what is no alias.
    MgErr Resolve(LStrHandle name, LStrHandle* address);
    MgErr ListAliases(LStrArrayHandle* names);  // in the file's order

private:
    std::mutex m_mutex;  // guards the store
    IniObject* const m_store;
};

// "/opt/app/run" and "/opt/app/run.so.1" have "/opt/app/run.aliases".
MgErr MakeAliasFilePath(const PathRef& file, PathRef* aliases);

// Names and addresses as the service for I/O names wants them.
class MachineAliasNameProvider final : public NameProvider {
public:
    // kept: whether a project shows a machine of the name; null: all are shown.
    using Filter = bool (*)(uint64_t context, const std::string& name);
    explicit MachineAliasNameProvider(MachineAliasFile* file, Filter isShown = nullptr);

    MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) override;
    MgErr GetIOControlAttributes(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) override;

private:
    MachineAliasFile* const m_file;  // borrowed
    const Filter m_isShown;
};
