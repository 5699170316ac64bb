// Finds the provider that knows the names of a class, in an application context. Each machine on which programs run has
// a service. Providers are made at the first question, or registered from outside.
#pragma once
#include <map>
#include <memory>
#include <mutex>

#include "IO/NameProvider.h"

class TargetTagService {
public:
    TargetTagService() = default;
    TargetTagService(const TargetTagService&) = delete;
    TargetTagService& operator=(const TargetTagService&) = delete;
    ~TargetTagService();

    struct Releases {
        void operator()(NameProvider* provider) const { provider->Release(); }
    };
    using Provider = std::unique_ptr<NameProvider, Releases>;  // keeps a provider alive while it is asked
    Provider Find(uint64_t context, const std::string& tagClass, bool create);  // null when nobody knows the class
    void Register(uint64_t context, const std::string& tagClass, NameProvider* provider, bool replace);
    void Remove(uint64_t context);  // call it when the context leaves the machine

private:
    std::mutex m_mutex;  // guards the table; not held while a provider runs
    std::map<std::pair<uint64_t, std::string>, NameProvider*> m_providers;  // holds a reference to each provider
};

TargetTagService& GetTagService(uint64_t context);  // the service of the machine on which the context's programs run
void CloseTagServices();

// Find the provider and ask it. Without one they answer 8, 1, 8, 0, 8 and 8, in this order.
MgErr RequestNames(const NameQuery& query, uint32_t mode, TagNames* out);
MgErr ResolveName(const NameQuery& query, LStrHandle name, LStrArrayHandle* out);
MgErr GetNameMenuItems(const NameQuery& query, uint32_t control, uint32_t options, VariantArrayHandle* items);
int32_t HandleNameMenuItem(const NameQuery& query, uint32_t control, LStrHandle text, int32_t command, bool runs);
// kErrNotFound without a context.
MgErr GetNameInfo(const NameQuery& query, int32_t kind, const QxVariant* in, QxVariant** out);
MgErr DoNameAction(const NameQuery& query, uint32_t control, int32_t kind, const QxVariant* in, QxVariant** out);

// kErrNotSupported when the context doesn't exist.
MgErr RegisterNameProvider(uint64_t context, const std::string& tagClass, NameProvider* provider);
