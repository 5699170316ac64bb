// A provider whose module says by its file's name what it is: its kind, and with "plain" that it doesn't know who asks.
#include <dlfcn.h>

#include <cstring>

#include "project/ItemTypes.h"
#include "project/PluginModel.h"

namespace {

// One static object serves all callers. What it answers depends on m_file, so copies of the module
// under different names act as different providers.
class Provider final : public IpzProvider5, public IqxProjectProviderEnvironmentSupport {
public:
    HResult QueryInterface(const InterfaceId& id, void** out) override {
        const bool isProvider = id == kIpzProviderId || id == kIpzProvider2Id || id == kIUnknownId;
        // The search covers the whole path that dladdr gives, so a folder with "plain" in its name
        // counts too.
        const bool isSupport = id == kIqxProjectProviderEnvironmentSupportId && !std::strstr(m_file, "plain");
        *out = isProvider  ? static_cast<void*>(static_cast<IpzProvider5*>(this))
               : isSupport ? static_cast<void*>(static_cast<IqxProjectProviderEnvironmentSupport*>(this))
                           : nullptr;
        return *out ? kHResultOK : kHResultNoInterface;
    }
    // The counts are constant because the object is static and must not be deleted.
    uint32_t AddRef() override { return 2; }  // it stays
    uint32_t Release() override { return 1; }
    HResult SupportsEnvironment(uint32_t) override { return kHResultOK; }
    HResult GetProviderInfo(ProviderInfo* info) override {
        *info = {};
        info->kind = std::strstr(m_file, "kind5") ? 5 : 6;
        info->id = MakeGuid(1, 2, 3, 4);
        info->value = 77;
        const uint32_t values[] = {1, 2, 3, 4};  // of four bytes each, from byte 48
        // Fills bytes 48 to 63 after the structure was cleared, so ProviderInfo has to be at least
        // 64 bytes long.
        std::memcpy(reinterpret_cast<char*>(info) + 48, values, sizeof values);
        return kHResultOK;
    }

private:
    static const char* OwnFile() {
        // Looks up the module that contains this function, which gives the path this copy was
        // loaded from, or an empty text if the lookup fails.
        Dl_info own;
        return dladdr(reinterpret_cast<const void*>(&OwnFile), &own) ? own.dli_fname : "";
    }
    const char* const m_file = OwnFile();
};

}  // namespace

extern "C" HResult pzGetProvider(uint32_t, void** out) {
    static Provider provider;
    *out = static_cast<IpzProvider5*>(&provider);
    return kHResultOK;
}
