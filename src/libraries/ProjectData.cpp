/*
 * Keeps a document's tree together with what surrounds it: its location, modified flag, ID index
 * and observers. Load and LoadFromBuffer drop the old tree and leave the reading to
 * ProjectDataBuilder; SaveAs renders the tree to text before it touches the target. MarkModified
 * and Notify do nothing while the suspension count isn't zero, which ChangeSuspension raises for a
 * scope. LoadDomFromURL and LoadDomFromBuffer build on this: they make a fresh document, load it,
 * check its version and hand it out when all of that has worked.
 */
#include "libraries/ProjectData.h"

#include <charconv>
#include <cstdio>
#include <cstring>
#include <utility>

#include "archives/QXFileContainer.h"
#include "libraries/Above.h"
#include "libraries/ProjectDataBuilder.h"
#include "libraries/ProjectDataWriter.h"
#include "mgcore/QXExcept.h"
#include "mgcore/WholeFile.h"
#include "qxrt/Errors.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kVersionWithDot = 0x08006125;  // the first release that no longer wrote "8.2" and the like

// bad_alloc is itself a std::exception, so it must be caught first to keep its own result.
template <class Work>
HResult TryHResult(Work work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return kHResultNoMemory;
    } catch (const std::exception&) {
        return kHResultFail;
    }
}

}  // namespace

// ---- Files

HResult CProjectData::SetURL(const std::string& url) {
    PathRef path;
    if (TryMgErr([&] { path = PathRef(url, PathRefFormatDisplay()); }) || !path.IsAPath()) return kHResultFail;
    // Both members change once the text has proved to be a path, so a refused text leaves the old
    // location in place.
    m_url = url;
    m_path = path;
    return kHResultOK;
}

// The old tree goes even when the new location is refused. The location is set before parsing,
// since stored paths are resolved against the document while it is read, and it stays set when
// parsing fails.
HResult CProjectData::Load(const std::string& url) {
    m_root.reset();
    m_loaded = false;
    if (const HResult failed = SetURL(url)) return failed;
    const HResult result = TryHResult([&] { return ProjectDataBuilder(*this).ParseFile(m_path); });
    if (result) {
        // The builder may have attached a root and some of its children before it failed.
        m_root.reset();
        return result;
    }
    m_loaded = true;
    m_modified = false;
    Notify(IqxProjectDataObserver::kLoaded);
    return kHResultOK;
}

// Leaves the location alone and sends no kLoaded event. A caller whose bytes contain relative
// paths calls SetURL first, as LoadDomFromBuffer does.
HResult CProjectData::LoadFromBuffer(std::string_view bytes) {
    m_root.reset();
    m_loaded = false;
    const HResult result = TryHResult([&] { return ProjectDataBuilder(*this).ParseBuffer(bytes); });
    if (result) {
        m_root.reset();
        return result;
    }
    m_loaded = true;
    m_modified = false;
    return kHResultOK;
}

HResult CProjectData::Save(const PathRef* target) {
    return SaveAs(target, kRunningVersion);
}

HResult CProjectData::SaveAs(const PathRef* target, uint32_t version) {
    if (m_url.empty() || !m_root) return kHResultFail;
    const HResult result = TryHResult([&] {
        std::string text;
        if (const HResult failed = WriteDocument(*this, version, &text)) return failed;
        // Another target doesn't move the document: m_url and m_path stay, though the modified
        // flag is cleared below.
        const PathRef& file = target ? *target : m_path;
        if (!file.IsAPath()) return kHResultFail;
        const std::string name = file.ToString(PathRefFormatUnix());
        if (WriteWholeFile(name, text)) return kHResultFail;
        // WasWrittenTo looks for the same Unix form, so both must use the same one.
        m_writtenFiles.insert(name);
        return kHResultOK;
    });
    if (result) return result;
    m_modified = false;
    Notify(IqxProjectDataObserver::kSaved);
    return kHResultOK;
}

// May write: a root without QXVersion gets the running release entered. SetVersion suspends
// changes, so asking doesn't make the document modified.
uint32_t CProjectData::GetVersion() {
    if (!m_root) return kRunningVersion;
    std::string text;
    if (m_root->GetAttribute("QXVersion", &text)) {
        SetVersion(kRunningVersion);
        return kRunningVersion;
    }
    if (text.find('.') != text.npos) return kVersionWithDot;
    // Reads hex digits up to the first other character: "8006125" gives 0x08006125. Text that
    // starts with no digit leaves 0; more than 32 bits give UINT32_MAX, which CheckDocumentVersion
    // takes for a newer release.
    uint32_t version = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), version, 16);
    return result.ec == std::errc::result_out_of_range ? UINT32_MAX : version;
}

void CProjectData::SetVersion(uint32_t version) {
    // Room for eight hex digits and the final zero. Leading zeros are not written: 0x08006125
    // becomes "8006125".
    char text[9];
    std::snprintf(text, sizeof text, "%X", version);
    const ChangeSuspension suspended(*this);
    if (m_root) m_root->SetAttribute("QXVersion", text);
}

// ---- Elements

bool ProjectIDIndex::GuidLess::operator()(const QXGuidType& a, const QXGuidType& b) const {
    uint64_t x[2], y[2];  // only the order must be fixed, whichever it is
    std::memcpy(x, &a, sizeof x);
    std::memcpy(y, &b, sizeof y);
    return x[0] != y[0] ? x[0] < y[0] : x[1] < y[1];
}

void ProjectIDIndex::Register(CProjectDataItem* item) {
    const std::lock_guard hold(m_mutex);
    // The null ID isn't entered. try_emplace leaves an earlier holder in place, and registering
    // the same element twice changes nothing.
    if (!QXGuidEqual(item->GetID(), *QXGuidNull())) m_items.try_emplace(item->GetID(), item);
}

void ProjectIDIndex::Forget(const CProjectDataItem* item) {
    if (QXGuidEqual(item->GetID(), *QXGuidNull())) return;
    const std::lock_guard hold(m_mutex);
    const auto found = m_items.find(item->GetID());
    // An element whose ID was already taken is not in the map; without the comparison its end
    // would remove the other element's entry.
    if (found != m_items.end() && found->second == item) m_items.erase(found);
}

CProjectDataItem::Ref CProjectData::CreateItem(const std::string& type, const std::string& label) {
    // TrackChange counts changes to an element without a parent, so setting the label would
    // otherwise mark the document modified before the element is part of it.
    const ChangeSuspension suspended(*this);
    CProjectDataItem::Ref item = CProjectDataItem::Make(this, kEntryItem);
    item->SetType(type);
    item->SetLabel(label);
    return item;
}

CProjectDataItem* ProjectIDIndex::Find(const QXGuidType& id) const {
    const std::lock_guard hold(m_mutex);
    const auto found = m_items.find(id);
    return found == m_items.end() ? nullptr : found->second;
}

// Starts at 1 to skip the leading slash. A slash within a name is written as \/, so "/A\/B/C"
// leads through the child "A/B" to its child "C". An empty path or "/" gives the root; a step that
// finds nothing ends the loop with null.
CProjectDataItem* CProjectData::FindItemByPath(std::string_view path) const {
    CProjectDataItem* item = m_root.get();
    std::string step;
    for (size_t i = 1; item && i < path.size(); i++) {
        if (path[i] == '\\' && path.substr(i + 1, 1) == "/")
            step += path[++i];
        else if (path[i] != '/')
            step += path[i];
        else
            item = item->FindChildByStep(std::exchange(step, {}));
    }
    // The last step has no slash behind it and is looked up here. After a trailing slash, step is
    // empty and item is already the answer.
    return item && !step.empty() ? item->FindChildByStep(step) : item;
}

// ---- Observers

HResult CProjectData::AddObserver(IqxProjectDataObserver* observer) {
    if (!observer) return kHResultNullPointer;
    m_observers.insert(observer);
    return kHResultOK;
}

HResult CProjectData::RemoveObserver(IqxProjectDataObserver* observer) {
    if (!observer) return kHResultNullPointer;
    return m_observers.erase(observer) ? kHResultOK : kHResultBadArg;
}

void CProjectData::Notify(IqxProjectDataObserver::Event event) {
    if (m_suspended) return;
    // A copy, since observers may come and go meanwhile.
    const std::set<IqxProjectDataObserver*> observers = m_observers;
    // An observer that an earlier one has removed is skipped; one added meanwhile hears later
    // events only. shared_from_this needs a document that a shared_ptr owns.
    for (IqxProjectDataObserver* observer : observers)
        if (m_observers.contains(observer)) TellDocumentObserver(*observer, event, shared_from_this());
}

void CProjectData::MarkModified() {
    if (m_suspended) return;
    m_modified = true;
    Notify(IqxProjectDataObserver::kModified);
}

// ---- Making documents

std::shared_ptr<CProjectData> NewProjectDocument() {
    auto document = std::make_shared<CProjectData>();
    const ChangeSuspension suspended(*document);
    const CProjectDataItem::Ref root = CProjectDataItem::Make(document.get(), kProjectItem);
    root->SetType("Project");
    // Make gives no ID to an element of this kind.
    QXGuidType id;
    QXGuidGenerate(&id);
    root->SetID(id);
    // SetVersion writes to the root and does nothing without one, so the root must be in place
    // first.
    document->SetRootItem(root);
    document->SetVersion(kRunningVersion);
    return document;
}

// The tolerances are independent: kAcceptOlderDocument skips IsVersionLoadable but lets no newer
// release through.
static MgErr CheckDocumentVersion(CProjectData& document, uint32_t tolerance) {
    const uint32_t version = document.GetVersion();
    if (version > kRunningVersion) return tolerance & kAcceptNewerDocument ? MgErr{kErrNone} : kErrNewerFile;
    return tolerance & kAcceptOlderDocument || IsVersionLoadable(version, kRunningVersion) ? MgErr{kErrNone}
                                                                                           : kErrOlderFile;
}

MgErr LoadDomFromURL(const PathRef& path, bool convertPaths, uint32_t versionTolerance,
                     std::shared_ptr<CProjectData>* document) {
    document->reset();
    return TryMgErr([&]() -> MgErr {
        // Checked here because Load has no result of its own for a missing file; it would come out
        // as kErrPastEnd.
        if (!path.IsAPath() || !FExistsUseContainer(AutoPath(path), nullptr, 0)) return kErrNotFound;
        const std::shared_ptr<CProjectData> loaded = NewProjectDocument();
        // Must come before Load, which resolves stored paths as it reads.
        loaded->SetConvertPaths(convertPaths);
        const HResult result = loaded->Load(path.ToString(PathRefFormatDisplay()));
        if (result == kHResultNoMemory) return kErrNoMemory;
        if (result) return result == kHResultAccessDenied ? kErrNoPermission : kErrPastEnd;
        if (const MgErr err = CheckDocumentVersion(*loaded, versionTolerance)) return err;
        *document = loaded;
        return kErrNone;
    });
}

MgErr LoadDomFromBuffer(const PathRef& path, std::string_view bytes, std::shared_ptr<CProjectData>* document) {
    document->reset();
    return TryMgErr([&]() -> MgErr {
        const std::shared_ptr<CProjectData> loaded = NewProjectDocument();
        // Without a path the document has no location, and SaveAs fails until SetURL gives it one.
        if (path.IsAPath() && loaded->SetURL(path.ToString(PathRefFormatDisplay()))) return kErrBadArg;
        if (loaded->LoadFromBuffer(bytes)) return kErrPastEnd;
        if (const MgErr err = CheckDocumentVersion(*loaded, kAcceptOlderDocument)) return err;
        *document = loaded;
        return kErrNone;
    });
}
