// Objects that programs reach by URL: variables, the containers that hold them, and the engines that serve each kind of
// them. An operation does nothing when its status holds an error; operations that an object doesn't support fail with
// 0x8BBB004E.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "qxrt/Time.h"
#include "tdcore/TDImpPtr.h"

struct DSHeader;

namespace zd::variable {
class URL;
struct Status;
}  // namespace zd::variable

namespace zd::variable::dynamic {

// The access that a program wants. "IfAllowed" gives up a right that the object doesn't have.
enum Access : uint32_t {
    kRead = 0x1,
    kWrite = 0x2,
    kReadWrite = kRead | kWrite,
    kReadIfAllowed = 0x1000,
    kWriteIfAllowed = 0x2000,
    kDefaultAccess = kReadWrite | kReadIfAllowed | kWriteIfAllowed
};

class IVBXVariable;
class IIOVariable;
class IIOVariableEngine;
class IOObjectProxied;
class NetworkStream;

struct OpenWait {
    uint32_t occurrence = 0;  // 0: there is nothing to wait for
    uint32_t timeoutMs = 0;
};

class IObject : public std::enable_shared_from_this<IObject> {
public:
    using Ptr = std::shared_ptr<IObject>;
    enum GenericType : uint32_t { kVariableFamily = 1, kDataExchange = 2 };

    virtual ~IObject() = default;
    const std::string& GetClassName() const { return m_className; }  // see ClassNames.h
    const std::string& GetName() const { return m_name; }
    virtual GenericType GetGenericType() const { return kVariableFamily; }
    const URL& GetURL() const { return *m_url; }
    virtual Ptr GetParent(Status*) const { return nullptr; }  // null at the top

    // Containers.
    virtual bool IsContainer() const { return false; }
    virtual void GetChildren(std::vector<Ptr>* children, Status* status) const;  // appends the children
    virtual uint64_t GetIdentity() const {
        return 0;
    }  // the same for all ways that lead to one container through links; 0: there is only one way

    // For variables. Opening sets the rights until Close; ObjectLock must be held for it.
    virtual bool IsVariable() const { return false; }
    virtual uint32_t GetAccessCapabilities(Status* status) const;  // kRead and kWrite bits
    virtual void Open(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status);
    // Opens in steps, for objects that take their time: BeginOpen, waiting for the occurrence, then OpenForNode.
    virtual void BeginOpen(uint32_t access, const TDImpPtr& type, bool readsTime, OpenWait*, Status* status) {
        Open(access, type, readsTime, status);
    }
    virtual bool WouldOpenBlock(uint32_t, OpenWait*, Status*) { return false; }
    virtual void OpenForNode(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status);
    // Adds rights to an open object.
    virtual void Reopen(uint32_t access, bool readsTime, OpenWait* wait, Status* status);
    virtual void Close(Status* status) { ResetOpenState(status); }
    virtual void Read(void* value, ATime128* time, Status* status);  // time may be null
    // Reads the next of the buffered values; *timedOut: there was none.
    virtual void ReadElement(void* value, ATime128* time, uint8_t* timedOut, uint32_t* occurrence, Status* status);
    virtual void Write(const void* value, Status* status);
    // For I/O variables. immediate: past the scan instead of with it.
    virtual void ReadScanned(bool immediate, void* value, ATime128* time, Status* status);
    virtual void WriteScanned(bool immediate, const void* value, Status* status);
    virtual TDImpPtr GetDataType(Status* status) const;
    virtual IVBXVariable* AsVBXVariable() { return nullptr; }
    virtual IIOVariable* AsIOVariable() { return nullptr; }
    virtual IOObjectProxied* AsIOObjectProxied() { return nullptr; }
    virtual NetworkStream* AsNetworkStream() { return nullptr; }

    bool IsOpen() const { return m_isOpen; }
    bool IsExplicitlyOpened() const { return m_isExplicit; }  // false when the first read or write has opened it
    void SetExplicitlyOpened(bool isExplicit) { m_isExplicit = isExplicit; }
    uint32_t GetAccessMode() const { return m_access; }
    const TDImpPtr& GetOpenDataType() const { return m_openType; }
    bool IsReadTimestamps() const { return m_readsTime; }

protected:
    IObject(std::unique_ptr<URL> url, std::string name, std::string className);
    void SetOpened(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status);
    void AddAccess(uint32_t access, bool readsTime, Status* status);
    void ResetOpenState(Status* status);

private:
    const std::unique_ptr<const URL> m_url;
    const std::string m_name, m_className;
    // Read without a lock: m_openType is set before m_isOpen.
    TDImpPtr m_openType;
    std::atomic<uint32_t> m_access = 0;
    std::atomic<bool> m_isOpen = false, m_isExplicit = false, m_readsTime = false;
};

class IEngine {
public:
    using Ptr = std::shared_ptr<IEngine>;
    virtual ~IEngine() = default;
    virtual const char* GetClassName() const = 0;
    virtual const URL& GetURL() const = 0;
    virtual void Close(Status*) {}
    virtual IIOVariableEngine* AsIOVariableEngine() { return nullptr; }
    virtual void GetEngines(std::vector<Ptr>*, Status*) const {
    }  // appends other engines of this kind, perhaps on other machines
};

// Must be held while objects are opened, so that two programs don't open the same one twice.
class ObjectLock {
public:
    ObjectLock();
    ~ObjectLock();
    ObjectLock(const ObjectLock&) = delete;
    ObjectLock& operator=(const ObjectLock&) = delete;
};

}  // namespace zd::variable::dynamic
