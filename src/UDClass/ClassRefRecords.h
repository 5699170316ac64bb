// The saved references of VIs and panels to classes, with what the VI was compiled for.
#pragma once
#include "UDClass/AncestryAssumptions.h"
#include "UDClass/ClassSource.h"
#include "linker/LinkSaveInfo.h"

struct UDClassVIAPISaveInfo : LinkSaveInfo {
    static constexpr ClassVersion kNotRecorded{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
    ClassVersion version = kNotRecorded;                    // the lowest version of the class that fits the VI
    enum Mode : uint8_t { kAnyUse = 0, kNoOverrides = 2 };  // 2: calls don't run methods of classes below
    Mode mode = kAnyUse;
    TDImpPtr type;  // the type of the method's terminals; null for none
    std::vector<AncestryAssumptions::Relation> relations;
    bool isChain = false;
    std::vector<AncestryAssumptions::Parents> hierarchy;

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct UDClassHeapAPISaveInfo : UDClassVIAPISaveInfo {
    std::vector<int32_t> objects;  // the UIDs of the panel's objects that use the class

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
