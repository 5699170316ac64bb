// The references of VIs and panels to classes, as files have them: with what the refer was compiled for.
#pragma once
#include "UDClass/AncestryAssumptions.h"
#include "UDClass/ClassSource.h"
#include "linker/LinkSaveInfo.h"

struct UDClassVIAPISaveInfo : LinkSaveInfo {
    static constexpr ClassVersion kNotRecorded{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
    ClassVersion version = kNotRecorded;                    // the lowest one of the class that the refer fits
    enum Mode : uint8_t { kAnyUse = 0, kNoOverrides = 2 };  // 2: methods of classes below it are not called
    Mode mode = kAnyUse;
    TDImpPtr type;  // of the method's terminals; null for none
    std::vector<AncestryAssumptions::Relation> relations;
    bool isChain = false;
    std::vector<AncestryAssumptions::Parents> hierarchy;

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct UDClassHeapAPISaveInfo : UDClassVIAPISaveInfo {
    std::vector<int32_t> objects;  // that use the class, by their UIDs

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
