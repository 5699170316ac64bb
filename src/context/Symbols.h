// The symbols that conditional code of programs asks for. Each context has its own provider.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "context/Bindings.h"

class IppSymbols {
public:
    virtual ~IppSymbols() = default;
    virtual MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) = 0;
    // The value stays when there is no such symbol.
    virtual MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) = 0;
    virtual MgErr SetSymbolValue(const std::string& name, const std::string& value) = 0;
};

// Knows "TARGET_TYPE", "TARGET_BITNESS" and "RUN_TIME_ENGINE", and those of a setting: "name,value;name,value;". Only
// the latter can be set, when they are there. 1: the value could not be read back.
class DefaultIppSymbolPrvdr final : public IppSymbols {
public:
    explicit DefaultIppSymbolPrvdr(SettingsPtr settings) : m_settings(std::move(settings)) {}
    MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) override;
    MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) override;
    MgErr SetSymbolValue(const std::string& name, const std::string& value) override;

private:
    const SettingsPtr m_settings;  // may be null
};

// Those of the contexts on one machine. 42: the context has no provider.
class PPSymbolService {
public:
    using Provider = std::shared_ptr<IppSymbols>;
    int32_t RegisterProvider(uint64_t context, Provider provider, bool replace);  // 1: it has one
    void UnregisterProvider(uint64_t context) { m_providers.erase(context); }
    Provider GetProvider(uint64_t context) const;
    MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) const;
    MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) const;
    MgErr SetSymbolValue(uint64_t context, const std::string& name, const std::string& value) const;

private:
    std::map<uint64_t, Provider> m_providers;
};
MgErr QXContextGetSymbolValue(uint64_t context, const std::string& name, std::string* value);  // 0 without a context
