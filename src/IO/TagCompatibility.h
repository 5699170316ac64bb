// The provider for names that the engine finds itself: "VISA", "IVI", and the open sessions of both.
#pragma once
#include "IO/NameProvider.h"
#include "IO/TagVariants.h"

bool IsCompatibilityTagClass(const std::string& tagClass);

class TagCompatibilityNameProvider final : public NameProvider {
public:
    static TagCompatibilityNameProvider* Instance();
    MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) override;
    MgErr GetIOControlAttributes(const NameQuery&, LStrHandle, LStrArrayHandle*) override { return kErrNone; }
    void ReleasingIOControlNameList(const NameQuery& query) override;
    MgErr GetIOControlRtClickMenuItems(const NameQuery& query, uint32_t control, uint32_t options,
                                       VariantArrayHandle* items) override;
};

// The class of the query is "VISA" or "IVI"; either array may be null. Each entry tells the name by which a session was
// opened, and whether it belongs to an instrument. kErrBadArg: nothing has changed.
MgErr TagCompatibility_GetOpenSessions(const NameQuery& query, uint32_t mode, LStrArrayHandle* names,
                                       VariantArrayHandle* entries);
// All names of a control's kind, whether or not its filter accepts them.
MgErr TagListNamesForControl(uint64_t context, uint32_t kind, const TagVariantUser& control, bool rescan,
                             LStrArrayHandle* names);
