// The symbols that a project defines for conditional code in its programs. They are stored in a property of the
// project's own element as "A,1;B,2". Symbols that the project doesn't define are looked up on the machine.
#pragma once
#include "context/Symbols.h"

class CProject;
class CProjectItem;
class IqxProjectSymbols;

class ProjectSymbols final : public IppSymbols {
public:
    explicit ProjectSymbols(CProject& project);
    MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) override;
    MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) override;
    // kErrBadArg: the stored value couldn't be read back, or the project has been closed.
    MgErr SetSymbolValue(const std::string& name, const std::string& value) override;

private:
    using Pairs = std::vector<std::pair<std::string, std::string>>;
    Pairs Load() const;

    const std::shared_ptr<CProjectItem*> m_project;
    DefaultIppSymbolPrvdr m_next;
};

// Puts the symbols of a module in front of the others.
class CProjectSymbolsAdapter final : public IppSymbols {
public:
    CProjectSymbolsAdapter(IqxProjectSymbols* symbols, std::shared_ptr<IppSymbols> next);  // each may be null
    ~CProjectSymbolsAdapter() override;
    MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) override;
    MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) override;
    MgErr SetSymbolValue(const std::string& name, const std::string& value) override;

private:
    IqxProjectSymbols* const m_symbols;  // holds a reference
    const std::shared_ptr<IppSymbols> m_next;
};
