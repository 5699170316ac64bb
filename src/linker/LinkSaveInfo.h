// The saved forms of link references. Each begins with the identity of the refee, and has what that class of references
// needs.
#pragma once
#include <string>
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/QXGuid.h"
#include "tdcore/TDImpPtr.h"

class LinkObj;
class PathRef;

MgErr ReadGuid(QXDataReader& reader, QXGuidType* id);  // a text of 36 characters
// Resolves a path that is relative to that of the refer. Not-a-path when it leads nowhere.
PathRef MakePathAbsolute(const PathRef& path, const LinkObj& refer);
// Whether the refer has such a reference already. A second one is reported, and should be dropped.
bool IsRedundant(const LinkObj& refer, const LinkIdentity& refee, uint32_t type);

struct LinkSaveInfo {
    LinkIdentity refee;  // in the refer's context, with an absolute path where that is known

    // keepsBareName: a path of a single name stays as it is, and isn't looked for near the refer.
    MgErr Read(QXDataReader& reader, const LinkObj& refer, bool keepsBareName = false);
};

struct TypedLinkSaveInfo : LinkSaveInfo {
    TDImpPtr type;  // the refee's type when the refer was compiled; null for none
    uint32_t flags = 0;

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct OffsetLinkSaveInfo : TypedLinkSaveInfo {
    std::vector<int32_t> offsets;  // places in the refer's data space

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

struct DSToDSLinkSaveInfo : OffsetLinkSaveInfo {
    std::vector<int32_t> cloneOffsets;  // places of calls with a clone of their own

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

struct ExtFuncLinkSaveInfo : LinkSaveInfo {  // refee: the library
    std::vector<int32_t> offsets;
    std::string function;
    bool hasMarks = false;  // other platforms write the library's name in other ways
    bool isD = false;       // how the linker's name of the function ends

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
