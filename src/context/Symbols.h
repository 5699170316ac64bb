// Symbols for conditional code in programs. Each context has its own provider of symbols.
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
    // Leaves *value unchanged when there is no such symbol.
    virtual MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) = 0;
    virtual MgErr SetSymbolValue(const std::string& name, const std::string& value) = 0;
};

// Provides "TARGET_TYPE", "TARGET_BITNESS" and "RUN_TIME_ENGINE", and the symbols of a setting:
// "name,value;name,value;". Only existing symbols of the setting can be changed. 1: the new value could not be read
// back.
class DefaultIppSymbolPrvdr final : public IppSymbols {
public:
    explicit DefaultIppSymbolPrvdr(SettingsPtr settings) : m_settings(std::move(settings)) {}
    MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) override;
    MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) override;
    MgErr SetSymbolValue(const std::string& name, const std::string& value) override;

private:
    const SettingsPtr m_settings;  // may be null
};

// The providers for the contexts on one machine. 42: the context has no provider.
class PPSymbolService {
public:
    using Provider = std::shared_ptr<IppSymbols>;
    int32_t RegisterProvider(uint64_t context, Provider provider, bool replace);  // 1: the context has one already
    void UnregisterProvider(uint64_t context) { m_providers.erase(context); }
    Provider GetProvider(uint64_t context) const;
    MgErr GetSymbolNames(uint64_t context, std::vector<std::string>* names) const;
    MgErr GetSymbolValue(uint64_t context, const std::string& name, std::string* value) const;
    MgErr SetSymbolValue(uint64_t context, const std::string& name, const std::string& value) const;

private:
    std::map<uint64_t, Provider> m_providers;
};
// Finds the value of a symbol for a context. Answers 0 without a context.
MgErr QXContextGetSymbolValue(uint64_t context, const std::string& name, std::string* value);
