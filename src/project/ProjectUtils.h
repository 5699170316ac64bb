// What the project code and the two server sites share around the framework module: loading it, its folders and icons,
// and conversions between the engine's forms and those that cross to modules. For the UI thread.
#pragma once
#include <map>
#include <string>

#include "mgcore/PathRef.h"
#include "mgcore/QXGuid.h"
#include "wuq_shared/IUnknown.h"

class CProjectItem;
class CProjectServerSite;
class IServiceObject;
class IpzOrvel4;
class LinkIdentity;
class VirtualInstrument;
struct CZDIM;
struct QualifiedNameRecord;

// A framework object and the site that it was given, each with a reference; ReleaseProjectOrvel takes both back.
// kHResultFail when the framework module or one that it needs is missing.
HResult GetProjectOrvel(IpzOrvel4** orvel, CProjectServerSite** site);
void ReleaseProjectOrvel(IpzOrvel4* orvel, CProjectServerSite* site);
std::string GetOrvelModulePath();
IServiceObject* GetProjectsService();  // its end closes all projects

const PathRef& GetProvidersDirectory();                       // with a symbolic folder
int32_t GetProviderIcon(const std::string& name);             // of "Icons" there, kept for ever; 0 for none
std::map<std::string, int32_t>& GetProjectIcons();            // those, and what else lives as long
int32_t ItemIconForType(const QXGuidType& type, uint32_t n);  // the n-th that its type has; 0 for none

uint64_t MainContextNumber();  // 0 while there is no application context

// Paths as modules write them: "/" between names.
PathRef PathFromWide(const wchar_t* text);
HResult GivePath(const PathRef& path, wchar_t** out);
HResult ResolvePseudoPathText(const wchar_t* text, uint64_t context, wchar_t** out);
HResult GetSymbolicRootText(uint32_t index, wchar_t** out);  // "/<vilib>"; see PseudoPathType
LinkIdentity NameRecordToLinkIdentity(const QualifiedNameRecord& record, uint64_t context);
HResult LinkIdentityToNameRecord(const LinkIdentity& identity, QualifiedNameRecord* out);
// "/a/b.vpk/c.vi" becomes "/a/b.vpk" when that is a file. state: 0 missing, 1 file, 2 folder; it holds when there is
// nothing at the place, and may be null.
std::string ReduceToContainerPath(const std::string& path, uint32_t* state);
HResult EnumeratePathEntries(const wchar_t* folder, uint64_t context, uint32_t* count, wchar_t*** out);

// Who an object of a module stands for: all zero when it doesn't say.
QXGuidType GetObjectID(IUnknown* object);
QXGuidType GetObjectTypeID(IUnknown* object);

// 'QXIN', 'QXCC' and others, as file types.
uint32_t GetVIFileKind(const VirtualInstrument* vi, const LinkIdentity& identity);
uint32_t GetItemFileKind(CProjectItem* item);  // 0 when it has no file

uint32_t TestProjectInternalOptions(uint32_t mask);  // those that are on

class ProjectBusyScope {  // the user sees that the engine works
public:
    ProjectBusyScope();
    ~ProjectBusyScope();
    ProjectBusyScope(const ProjectBusyScope&) = delete;
    ProjectBusyScope& operator=(const ProjectBusyScope&) = delete;

private:
    const bool m_wasBusy;
};
