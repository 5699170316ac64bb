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

// "VISA" or "IVI" names which; either array may be null. Entries tell what a session was opened by, and whether it is
// one of an instrument. 1: they are as they were.
MgErr TagCompatibility_GetOpenSessions(const NameQuery& query, uint32_t mode, LStrArrayHandle* names,
                                       VariantArrayHandle* entries);
// All names of a control's kind, whatever its filter lets through.
MgErr TagListNamesForControl(uint64_t context, uint32_t kind, const TagVariantUser& control, bool rescan,
                             LStrArrayHandle* names);
