// Names that the libraries of drivers know. Each class of names has one library, whose functions have the names of
// NameProvider's; missing functions aren't offered. Any thread may ask.
#pragma once
#include "IO/NameProvider.h"

class TagDriverNameProvider final : public NameProvider {
public:
    static TagDriverNameProvider* Instance();
    bool Knows(uint64_t context, const std::string& tagClass);  // loads the library at the first question
    static void UnloadTagDrivers();

    MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) override;
    MgErr GetIOControlAttributes(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) override;
    void ReleasingIOControlNameList(const NameQuery& query) override;
    MgErr GetIOControlRtClickMenuItems(const NameQuery& query, uint32_t control, uint32_t options,
                                       VariantArrayHandle* items) override;
    int32_t HandleIOControlMenuItem(const NameQuery& query, uint32_t control, LStrHandle text, int32_t command,
                                    bool runs) override;
    MgErr GetInfo(const NameQuery& query, int32_t kind, const QxVariant* in, QxVariant** out) override;
    MgErr DoAction(const NameQuery& query, uint32_t control, int32_t kind, const QxVariant* in,
                   QxVariant** out) override;
    void ReleasingAppRef(const NameQuery& query) override;
};
