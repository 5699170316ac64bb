/*
 * Turns zd.var.vbx URLs into engine, container and variable objects. Containers list their
 * children through the browser, and variables read and write through one network connection each.
 * GetVBXClass picks the class name for an item, OpenVBXObject builds the object for it, and
 * containers build parents and children the same way. A variable must be opened before its values
 * are used: either in one step, or begun by BeginOpen and completed by OpenForNode, with the
 * unfinished access bits kept in between.
 */
#include "variable/dynamic/VBXEngine.h"

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "variable/EngineLibraries.h"
#include "variable/NetworkConnection.h"
#include "variable/Status.h"
#include "variable/dynamic/BrowseCache.h"
#include "variable/dynamic/ClassNames.h"
#include "wuq_shared/TrevanoURL.h"

namespace zd::variable::dynamic {

namespace {

constexpr const char kContainer[] = "VBXVariableContainer", kVariable[] = "VBXVariable",
                     kEngineName[] = "VBX Variable Engine";

// Declared ahead of the classes because their members create each other through it. A class name
// that is neither of the two gives null and sets no error.
IObject::Ptr NewObject(URL::Ptr url, const std::string& className);

class VBXObject : public IObject {
public:
    Ptr GetParent(Status* status) const override {
        URL::Ptr parent = status->IsError() ? nullptr : GetURL().GetParent();
        return parent ? NewObject(std::move(parent), kContainer) : nullptr;
    }

protected:
    // The base gets a clone of the URL and the name is taken from it before m_path moves it away,
    // as bases are initialized before members. A URL without segments is named after the engine.
    VBXObject(URL::Ptr url, const char* className)
        : IObject(url->Clone(), url->GetSegmentCount() ? NarrowString(url->GetLastSegment()).CStr() : kEngineName,
                  className),
          m_path(std::move(url)) {}
    // The cast is unchecked, so objects of these classes must only be made with URLs that really
    // are VBX_URL.
    const VBX_URL& Path() const { return static_cast<const VBX_URL&>(*m_path); }

private:
    const URL::Ptr m_path;
};

class VBXContainer final : public VBXObject {
public:
    explicit VBXContainer(URL::Ptr url) : VBXObject(std::move(url), kContainer) {}
    bool IsContainer() const override { return true; }
    uint32_t GetAccessCapabilities(Status*) const override { return 0; }
    void GetChildren(std::vector<Ptr>* children, Status* status) const override {
        const pemso::TrevanoURL own = Path().ToTrevanoURL(false);
        // Each child's URL is the container's own path plus one segment, starting from a fresh
        // copy of it every time.
        for (const auto& [name, item] : BrowseContainer(Path(), true, status)) {
            Status bad;  // ignored: items whose name can't be in a URL are left out
            pemso::TrevanoURL path = own;
            path.AppendSegment(pemso::Segment('\\', name));
            URL::Ptr url = VarURLFromTrevanoURL(path, &bad, L"zd.var.vbx");
            // An item that has a value and also holds items is listed as a variable. Its children
            // are then reached through AsContainerView. Only an item that holds something and has
            // no value is listed as a container.
            if (url)
                children->push_back(
                    NewObject(std::move(url), item.HoldsNothing() || item.HasValue() ? kVariable : kContainer));
        }
    }
};

// One connection serves all nodes that use this object, so openings for different access can
// overlap. m_pending collects their bits until OpenForNode takes each node's share out again.
class VBXVariable final : public VBXObject, public IVBXVariable {
public:
    explicit VBXVariable(URL::Ptr url) : VBXObject(std::move(url), kVariable), m_connection(kRead | kWrite, true) {}
    bool IsVariable() const override { return true; }
    IVBXVariable* AsVBXVariable() override { return this; }

    // Asks the browser and not the connection, so it also works while the variable isn't open. The
    // answer is 0 if the item can't be browsed.
    uint32_t GetAccessCapabilities(Status* status) const override {
        BrowseItem item;
        return BrowseOne(Path(), &item, status) ? item.access & kReadWrite : 0;
    }
    TDImpPtr GetDataType(Status* status) const override {
        BrowseItem item;
        BrowseOne(Path(), &item, status);
        return TypeOfItem(item, status);
    }

    // Opens in one step. BeginOpen only begins, and OpenForNode completes it when the occurrence was raised.
    void Open(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status) override {
        Connect(access, readsTime, status);
        SetOpened(access, type, readsTime, status);
    }
    // Starts connecting and hands the caller an occurrence to wait for, then OpenForNode must
    // follow. Without an occurrence there is nothing to wait for, so the variable is opened at
    // once by Open.
    void BeginOpen(uint32_t access, const TDImpPtr& type, bool readsTime, OpenWait* wait, Status* status) override {
        if (status->IsError()) return;
        if (!m_connection.getOccurrence(access)) return Open(access, type, readsTime, status);  // none were left
        *wait = {m_connection.getOccurrence(access), kWaitMs};
        // If another node's opening is under way, this connection replaces it and completes both.
        m_pending |= access & kReadWrite;
        m_pendingTime |= readsTime;
        // Connects with the union of all pending requests. If a reader is waiting and a writer
        // begins, m_pending holds read and write, and the new connection serves both.
        Connect(m_pending, m_pendingTime, status);
        if (status->IsError()) m_pending &= ~access;  // nobody will raise the occurrence
    }
    // True if an opening for some of the same access is still under way. The caller then gets the
    // occurrence of just the shared bits, or 0 when there are none.
    bool WouldOpenBlock(uint32_t access, OpenWait* wait, Status* status) override {
        const uint32_t shared = status->IsError() ? 0 : access & m_pending;
        *wait = {shared ? m_connection.getOccurrence(shared) : 0, kWaitMs};
        return shared;
    }
    // Completes this node's part of a begun opening. With read and write pending, a reading node
    // takes the read bit and calls SetOpened. The writing node comes later, finds the variable
    // open and only adds the write bit.
    void OpenForNode(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status) override {
        if (status->IsError()) return;
        const uint32_t opened = access & m_pending;
        m_pending &= ~opened;
        // The wish for times is shared by all pending openings, so it may be dropped only when the
        // last one is taken out.
        if (!m_pending) m_pendingTime = false;
        bool isConnected = false;
        const MgErr err = m_connection.isConnectionSuccessful(&isConnected);
        if (err || !isConnected) {
            // A connection that reports no error but isn't established by now counts as a variable
            // that wasn't found.
            Fail(status, err ? err : kErrVariableNotFound, __LINE__);
            m_connection.disconnect();
        } else if (IsOpen()) {
            AddAccess(opened, readsTime, status);
        } else {
            SetOpened(opened, type, readsTime, status);
        }
    }
    // Changes the access of the existing connection without connecting again. Access that is new
    // has to be completed by OpenForNode, like an opening that was begun.
    void Reopen(uint32_t access, bool readsTime, OpenWait* wait, Status* status) override {
        if (status->IsError()) return;
        Fail(status, m_connection.setAccessMode(access), __LINE__);
        if (readsTime && !IsReadTimestamps()) Fail(status, m_connection.enableTimestamps(), __LINE__);
        // Passes no access bits yet. If the variable is open for reading and access is read and
        // write, added becomes just write. It stays pending, and OpenForNode adds it later.
        AddAccess(0, readsTime, status);
        const uint32_t added = access & ~GetAccessMode();
        m_pending |= added;
        *wait = {added ? m_connection.getOccurrence(added) : 0, kWaitMs};
    }
    // Clearing the pending bits makes WouldOpenBlock answer false from here on, until another
    // opening begins.
    void Close(Status* status) override {
        m_connection.disconnect();  // also ends an opening that was never completed
        m_pending = 0;
        m_pendingTime = false;
        ResetOpenState(status);
    }

    void Read(void* value, ATime128* time, Status* status) override { ReadNext(value, time, nullptr, status); }
    // Unlike Read, passes timedOut on to the connection. The read occurrence is fetched after the
    // read, and also if that failed.
    void ReadElement(void* value, ATime128* time, uint8_t* timedOut, uint32_t* occurrence, Status* status) override {
        ReadNext(value, time, timedOut, status);
        if (occurrence) *occurrence = m_connection.getOccurrence(kRead);
    }
    void Write(const void* value, Status* status) override {
        if (status->IsError()) return;
        uint32_t failed = 0;
        const MgErr err = m_connection.write(GetOpenDataType(), value, &failed);
        MergeStatusError(status, err, failed, QX_SOURCE_NAME, __LINE__);
    }

    // Gives a second object for the same URL, which can list the items below this variable. It is
    // null if the item holds nothing or can't be browsed.
    Ptr AsContainerView(Status* status) const override {
        BrowseItem item;
        const bool holdsItems = BrowseOne(Path(), &item, status) && !item.HoldsNothing();
        return holdsItems ? std::make_shared<VBXContainer>(Path().Clone()) : nullptr;
    }
    void SetBufferSize(int32_t size, Status* status) override {
        if (status->IsError()) return;
        if (size == 1) Fail(status, kErrBufferOfOne, __LINE__);
        m_bufferSize = size;
    }
    uint32_t GetBufferSize(Status* status) const override {
        return CheckOpen(status) ? static_cast<uint32_t>(m_bufferSize) : 0;
    }
    // Without a buffer the count is 0 and the connection isn't asked. A variable that is open but
    // not for reading gives an error.
    uint32_t GetBufferedCount(Status* status) override {
        uint32_t count = 0;
        if (!CheckOpen(status)) return 0;
        if (!(GetAccessMode() & kRead)) return Fail(status, kErrVariableNotReadable, __LINE__), 0;
        if (m_bufferSize) Fail(status, m_connection.getBufferStats(1, &count, nullptr, nullptr, nullptr), __LINE__);
        return count;
    }
    bool IsConnected(Status* status) override {
        bool yes = false;
        if (CheckOpen(status)) Fail(status, m_connection.isConnected(&yes), __LINE__);
        return yes;
    }
    void GetErrorStatus(std::vector<TaggerError>* errors, Status* status) override {
        if (CheckOpen(status)) Fail(status, m_connection.getErrorStatus(errors), __LINE__);
    }
    void GetQuality(uint32_t* a, uint32_t* b, Status* status) override {
        if (CheckOpen(status)) Fail(status, m_connection.getQuality(a, b), __LINE__);
    }

private:
    static constexpr uint32_t kWaitMs = 5000;

    // Shared by Open and BeginOpen. It doesn't mark the variable as open; that is left to
    // SetOpened.
    void Connect(uint32_t access, bool readsTime, Status* status) {
        if (status->IsError()) return;
        uint32_t failed = 0;
        // The connection takes a count of elements, so a size of 0 becomes 1, while 50 stays 50.
        const uint32_t elements = m_bufferSize ? static_cast<uint32_t>(m_bufferSize) : 1;
        const MgErr err = m_connection.connectRaw(Path().ToTrevanoString(true).CStr(), access & kReadWrite, readsTime,
                                                  0xFFFFFFFF, elements, &failed);
        MergeStatusError(status, err, failed, QX_SOURCE_NAME, __LINE__);
    }
    // The address of timedOut travels as an integer, which is 0 when Read passes null.
    void ReadNext(void* value, ATime128* time, uint8_t* timedOut, Status* status) {
        if (status->IsError()) return;
        uint32_t failed = 0;
        const MgErr err =
            m_connection.read(GetOpenDataType(), value, time, &failed, reinterpret_cast<uintptr_t>(timedOut));
        MergeStatusError(status, err, failed, QX_SOURCE_NAME, __LINE__);
    }
    // Also false when the variable is open but status already holds an error, so callers skip
    // their work in both cases.
    bool CheckOpen(Status* status) const {
        if (!IsOpen()) Fail(status, kErrVariableNotOpen, __LINE__);
        return !status->IsError();
    }

    NetworkPublishedRuntimeImplementation m_connection;
    uint32_t m_pending = 0;      // access bits of openings that aren't completed
    bool m_pendingTime = false;  // whether those openings want the times of values
    // Set by SetBufferSize and used by the next Connect. 0 means no buffer.
    int32_t m_bufferSize = 0;
};

IObject::Ptr NewObject(URL::Ptr url, const std::string& className) {
    if (className == kContainer) return std::make_shared<VBXContainer>(std::move(url));
    if (className == kVariable) return std::make_shared<VBXVariable>(std::move(url));
    return nullptr;
}

// Its engines are the machines that the browser finds, one for each. A machine whose name can't
// form a URL is left out without an error in the caller's status.
class VBXEngine final : public IEngine {
public:
    explicit VBXEngine(URL::Ptr url) : m_url(std::move(url)) {}
    const char* GetClassName() const override { return "VBXVariableEngine"; }
    const URL& GetURL() const override { return *m_url; }
    void GetEngines(std::vector<Ptr>* engines, Status* status) const override {
        for (const WideString& machine : BrowseMachines(status)) {
            Status bad;
            URL::Ptr url = ComposeURL(L"zd.var.vbx", machine, {}, {}, &bad);
            if (url) engines->push_back(std::make_shared<VBXEngine>(std::move(url)));
        }
    }

private:
    const URL::Ptr m_url;
};

}  // namespace

// A path in the URL is only logged: the engine is still created, with the path in its URL.
IEngine::Ptr OpenVBXEngine(const URL& url) {
    if (url.HasPort()) return nullptr;
    if (url.GetSegmentCount())
        DbgMsg(kDWarnInternal) << "Why are we opening an Engine with a non-empty path?" << url.ToString(false).CStr();
    return std::make_shared<VBXEngine>(url.Clone());
}

IObject::Ptr OpenVBXObject(const URL& url, const std::string& className, Status* status) {
    return status->IsError() || url.HasPort() ? nullptr : NewObject(url.Clone(), className);
}

// A URL without segments names no item, so the answer is false without browsing.
bool HasVBXValue(const URL& url, Status* status) {
    BrowseItem item;
    return url.GetSegmentCount() && BrowseOne(static_cast<const VBX_URL&>(url), &item, status) && item.HasValue();
}

// className is left as it was after an error, for a URL with a port, or if the item can't be
// browsed.
void GetVBXClass(const URL& url, const std::string& requested, std::string* className, Status* status) {
    if (status->IsError() || url.HasPort()) return;
    if (!url.GetSegmentCount()) {
        *className =
            !requested.empty() && IsKindOfClass(requested, "VariableEngine") ? "VBXVariableEngine" : kContainer;
        return;
    }
    BrowseItem item;
    if (!BrowseOne(static_cast<const VBX_URL&>(url), &item, status)) return;
    // The request only matters for an item with both a value and children: an empty request or a
    // container class gives the container, and other classes give the variable. An item that holds
    // nothing is a variable whatever was requested.
    const bool wantsContainer = requested.empty() || IsKindOfClass(requested, "VariableContainer");
    *className = item.HoldsNothing() || (item.HasValue() && !wantsContainer) ? kVariable : kContainer;
}

}  // namespace zd::variable::dynamic
