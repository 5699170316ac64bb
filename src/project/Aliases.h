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
    // No names when the file is missing; throws kErrIO when it can't be read.
    explicit MachineAliasFile(const PathRef& file);
    MachineAliasFile(const MachineAliasFile&) = delete;
    MachineAliasFile& operator=(const MachineAliasFile&) = delete;
    ~MachineAliasFile();

    bool GetAddress(const std::string& name, std::string* address) { return GetValue(name, name, address); }
    bool GetValue(const std::string& section, const std::string& key, std::string* value);
    // An empty value removes the key, an empty key the section. kErrBadArg for a text that the file can't hold.
    MgErr SetValue(const std::string& section, const std::string& key, const std::string& value);
    MgErr SetAddress(const std::string& name, const std::string& address);
    void RemoveAlias(const std::string& name);
    void Save(const PathRef& file);  // throws FileWriteFailed
    // Finds the address of a name; 1, and the name itself, when it is no alias.
    MgErr Resolve(LStrHandle name, LStrHandle* address);
    MgErr ListAliases(LStrArrayHandle* names);  // in the order of the file

private:
    std::mutex m_mutex;  // guards the store
    IniObject* const m_store;
};

// The aliases file of a program: "/opt/app/run" and "/opt/app/run.so.1" have "/opt/app/run.aliases".
MgErr MakeAliasFilePath(const PathRef& file, PathRef* aliases);

// Offers names and addresses to the service for I/O names.
class MachineAliasNameProvider final : public NameProvider {
public:
    // Whether a project shows the machine of that name; null shows all machines.
    using Filter = bool (*)(uint64_t context, const std::string& name);
    explicit MachineAliasNameProvider(MachineAliasFile* file, Filter isShown = nullptr);

    MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) override;
    MgErr GetIOControlAttributes(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) override;

private:
    MachineAliasFile* const m_file;  // borrowed
    const Filter m_isShown;
};
