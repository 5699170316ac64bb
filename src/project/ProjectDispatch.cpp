// Finds the function that handles a property or method of a project item, by the number of the property or method, and
// by the class of the program's reference.
#include <algorithm>
#include <iterator>

#include "libraries/ProjectXMLFormat.h"
#include "mgcore/DebugStream.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/IProject.h"
#include "project/ProjectChanges.h"
#include "project/ProjectRefsPriv.h"

namespace {

template <class Call>
struct Range {
    uint32_t first, last;
    MgErr (*answer)(const Call& call);
};
template <class Call, size_t count>
const Range<Call>* FindRange(const Range<Call> (&ranges)[count], uint32_t id) {
    const auto* const found =
        std::ranges::find_if(ranges, [id](const Range<Call>& one) { return id >= one.first && id <= one.last; });
    return found == std::end(ranges) ? nullptr : found;
}
template <class Call>
MgErr OnlyForEditors(const Call&) {
    return kErrNotServed;
}

constexpr Range<ItemPropertyCall> kProperties[] = {
    {0x00B51C00, 0x00B51C00, OnlyForEditors},           {0x06F2F000, 0x06F2F006, AccessXLibraryProperty},
    {0x097D7002, 0x097D701A, AccessClassProperty},      {0x15E48000, 0x15E48001, OnlyForEditors},
    {0x2710940C, 0x2710940C, AccessProviderProperty},   {0x27109411, 0x27109411, AccessProviderProperty},
    {0x27109401, 0x27109428, AccessProjectProperty},    {0x35B53C0F, 0x35B53C0F, AccessProviderProperty},
    {0x35B53C17, 0x35B53C18, AccessProviderProperty},   {0x35B53C00, 0x35B53C3E, AccessItemProperty},
    {0x435C0002, 0x435C0006, AccessPropertyDefinition}, {0x4D10E800, 0x4D10E827, AccessLibraryProperty},
    {0x4F483C00, 0x4F483CFF, AccessVariableProperty},   {0x5144AC00, 0x5144AC03, OnlyForEditors},
    {0x6851E800, 0x6851E807, AccessTargetProperty},
};
constexpr Range<ItemMethodCall> kMethods[] = {
    {0x06F2EC01, 0x06F2EC07, OnlyForEditors},   {0x097D6C01, 0x097D6C16, DoClassMethod},
    {0x18A16402, 0x18A16403, OnlyForEditors},   {0x2710900C, 0x2710900C, DoProviderMethod},
    {0x2710901C, 0x2710901F, DoProviderMethod}, {0x27109045, 0x27109047, DoProviderMethod},
    {0x2710904A, 0x2710904C, DoProviderMethod}, {0x27109050, 0x27109050, DoProviderMethod},
    {0x27109002, 0x27109056, DoProjectMethod},  {0x35B5381E, 0x35B5381E, DoProviderMethod},
    {0x35B53834, 0x35B53834, DoProviderMethod}, {0x35B53800, 0x35B53837, DoItemMethod},
    {0x4D10E400, 0x4D10E427, DoLibraryMethod},  {0x4F483800, 0x4F483800, DoVariableMethod},
    {0x6851E400, 0x6851E403, DoTargetMethod},
};

// Checks whether a program may write the property: libraries can't be edited by programs.
MgErr CheckWrite(const ItemPropertyCall& call) {
    const bool isInLibrary = call.item.GetLibraryItem(LibraryOf::kAny);
    switch (call.request.classId) {
        case kXControlRefClass:
        case kDAzavRefClass:
        case kXInterfaceRefClass:
            DbgMsg(kDPrintf) << "Refused selector " << call.entry.id;
            return kErrVIIsLocked;
        case kXPropertyFolderRefClass:
        case kLibraryDataRefClass:
            return isInLibrary ? kErrVIIsLocked : MgErr{kErrBadArg};
        case kPropertyDefinitionRefClass:
            return isInLibrary ? kErrEditsRefused : MgErr{kErrBadArg};
        default:
            return kErrNone;
    }
}

// True for methods that statecharts don't have, since they contain no VIs and folders of their own.
bool StatechartLacks(uint32_t method) {
    constexpr uint32_t kNone[] = {0x35B53800, 0x35B53801, 0x35B53824, 0x35B53831};
    return std::ranges::find(kNone, method) != std::end(kNone);
}

}  // namespace

MgErr UnknownSelector(const char* what, uint32_t id) {
    DbgMsg(kDWarn) << what << DbgFmtHex("0x%08x", id);
    return kErrNotSupported;
}

MgErr AccessPropertyOfItem(const ItemPropertyCall& call) {
    const ProjectCallScope counted;
    const DeferAddSpecialDependencies works(call.item.GetProject(), GetProjectImpl(), true);
    if (call.request.classId == kStatechartRefClass || call.request.classId == kFilesViewRefClass) return kErrNotServed;
    if (const MgErr err = call.IsRead() ? MgErr{kErrNone} : CheckWrite(call)) return err;
    const auto* const range = FindRange(kProperties, call.entry.id);
    return range ? range->answer(call) : UnknownSelector("Unhandled property ", call.entry.id);
}

MgErr DoMethodOfItem(const ItemMethodCall& call) {
    const ProjectCallScope counted;
    const DeferAddSpecialDependencies works(call.item.GetProject(), GetProjectImpl(), true);
    const uint32_t id = call.request.id;
    const int32_t classId = call.request.classId;
    if (classId == kXPropertyFolderRefClass || classId == kPropertyFolderRefClass) return kErrNotServed;
    if (classId == kStatechartRefClass && StatechartLacks(id)) return kErrNotSupported;
    const auto* const range = FindRange(kMethods, id);
    const MgErr err = range ? range->answer(call) : UnknownSelector("Unhandled method ", id);
    return err && classId == kBuildRefClass ? MgErr{kErrGeneric} : err;
}

// The values that calls get and give back.

bool TakeGuid(const std::string& text, QXGuidType* out) {
    return BracedTextToGuid(text, out) && !QXGuidEqual(*out, *QXGuidNull());
}
MgErr ItemPropertyCall::GivePathOf(const PathRef& path) const {
    return GivePath(AutoPath(path.Depth() ? path : PathRef()));
}
CProjectItem* ItemMethodCall::Item(int32_t index) const {
    return GetItemOfRefnum(static_cast<uint32_t>(given.Number(index)));
}
std::vector<CProjectItem*> ItemMethodCall::Items(int32_t index) const {
    std::vector<CProjectItem*> items;
    const QXDataPtr array = given.Has(index) ? given.Value(index) : QXDataPtr();
    if (array.type && array.type.IsArray())
        for (int64_t i = 0; i < array.ArrayElementCount(); i++)
            items.push_back(GetItemOfRefnum(static_cast<uint32_t>(array.Element(static_cast<int32_t>(i)).GetInt32())));
    return items;
}
std::vector<std::string> ItemMethodCall::Texts(int32_t index) const {
    std::vector<std::string> texts;
    const QXDataPtr array = given.Has(index) ? given.Value(index) : QXDataPtr();
    if (array.type && array.type.IsArray())
        for (int64_t i = 0; i < array.ArrayElementCount(); i++)
            array.Element(static_cast<int32_t>(i)).GetString(&texts.emplace_back());
    return texts;
}
std::vector<QXGuidType> ItemMethodCall::Guids(int32_t index) const {
    std::vector<QXGuidType> guids;
    for (const std::string& text : Texts(index))
        if (!TakeGuid(text, &guids.emplace_back())) guids.back() = {};
    return guids;
}
