// The saved forms of link references. Each begins with what they refer to; the classes of references add what they
// need.
#pragma once
#include <string>
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/QXGuid.h"
#include "tdcore/TDImpPtr.h"

class LinkObj;
class PathRef;

MgErr ReadGuid(QXDataReader& reader, QXGuidType* id);  // 36 characters
// Relative to the refer's own path. What leads nowhere becomes not-a-path.
PathRef MakePathAbsolute(const PathRef& path, const LinkObj& refer);
// The refer has such a reference already: a second one is reported, and dropped.
bool IsRedundant(const LinkObj& refer, const LinkIdentity& refee, uint32_t type);

struct LinkSaveInfo {
    LinkIdentity refee;  // in the refer's context, with an absolute path where that is known

    // keepsBareName: a path of one name is that of no file near the refer.
    MgErr Read(QXDataReader& reader, const LinkObj& refer, bool keepsBareName = false);
};

struct TypedLinkSaveInfo : LinkSaveInfo {
    TDImpPtr type;  // what the refer was compiled for; null for none
    uint32_t flags = 0;

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct OffsetLinkSaveInfo : TypedLinkSaveInfo {
    std::vector<int32_t> offsets;  // in the refer's data space

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct DSToDSLinkSaveInfo : OffsetLinkSaveInfo {
    std::vector<int32_t> cloneOffsets;  // where the call has a clone of its own

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct DSToCINLinkSaveInfo : OffsetLinkSaveInfo {
    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct VIToVILinkSaveInfo : TypedLinkSaveInfo {
    bool isInlined = false;

    MgErr Read(QXDataReader& reader, const LinkObj& refer, uint32_t type);
};

struct StaticLinkSaveInfo : TypedLinkSaveInfo {
    uint32_t staticFlags = 0;

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct ExtFuncLinkSaveInfo : LinkSaveInfo {  // refee names the library
    std::vector<int32_t> offsets;
    std::string function;
    bool hasMarks = false;  // the library's name has other forms on other platforms
    bool isD = false;       // how the linker's name of the function ends

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
