// Shared by projects and by both kinds of server sites: the framework module, its folders and icons, and conversions of
// values for modules. For the UI thread.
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

// Makes a framework object and its site, each with a reference; ReleaseProjectOrvel releases both. kHResultFail when
// the framework module, or one that it needs, is missing.
HResult GetProjectOrvel(IpzOrvel4** orvel, CProjectServerSite** site);
void ReleaseProjectOrvel(IpzOrvel4* orvel, CProjectServerSite* site);
std::string GetOrvelModulePath();
IServiceObject* GetProjectsService();  // when it is removed, all projects are closed

const PathRef& GetProvidersDirectory();  // begins with a symbolic folder
// From "Icons" in that folder; never released; 0 when it is missing.
int32_t GetProviderIcon(const std::string& name);
std::map<std::string, int32_t>& GetProjectIcons();            // the icons loaded so far, and others that live as long
int32_t ItemIconForType(const QXGuidType& type, uint32_t n);  // the type's icon number n; 0 when there is none

uint64_t MainContextNumber();  // 0 while there is no application context

// Paths as modules write them, with "/" between names.
PathRef PathFromWide(const wchar_t* text);
HResult GivePath(const PathRef& path, wchar_t** out);
HResult ResolvePseudoPathText(const wchar_t* text, uint64_t context, wchar_t** out);
HResult GetSymbolicRootText(uint32_t index, wchar_t** out);  // such as "/<vilib>"; index: see PseudoPathType
LinkIdentity NameRecordToLinkIdentity(const QualifiedNameRecord& record, uint64_t context);
HResult LinkIdentityToNameRecord(const LinkIdentity& identity, QualifiedNameRecord* out);
// Shortens the path of something within a packed library or class file to that file: "/a/b.vpk/c.vi" becomes
// "/a/b.vpk". *state gets 1 for a file and 2 for a folder; if nothing exists there, the given state decides. state may
// be null.
std::string ReduceToContainerPath(const std::string& path, uint32_t* state);
HResult EnumeratePathEntries(const wchar_t* folder, uint64_t context, uint32_t* count, wchar_t*** out);

// The identity of a module's object; all zero when it doesn't tell.
QXGuidType GetObjectID(IUnknown* object);
QXGuidType GetObjectTypeID(IUnknown* object);

// The type of a VI's file, such as 'QXIN' or 'QXCC'.
uint32_t GetVIFileKind(const VirtualInstrument* vi, const LinkIdentity& identity);
uint32_t GetItemFileKind(CProjectItem* item);  // 0 for an item without a file

uint32_t TestProjectInternalOptions(uint32_t mask);  // answers the options of the mask that are on

class ProjectBusyScope {  // shows the user that the engine is busy
public:
    ProjectBusyScope();
    ~ProjectBusyScope();
    ProjectBusyScope(const ProjectBusyScope&) = delete;
    ProjectBusyScope& operator=(const ProjectBusyScope&) = delete;

private:
    const bool m_wasBusy;
};
