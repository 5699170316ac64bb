// Python sessions, and the Python objects in them that programs hold. Refnums stand for both. Calls keep what they use
// alive: a session that is closed meanwhile ends with the last call.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "PythonSupport/PythonInterface.h"
#include "mgcore/CookieManager.h"

struct PythonErrorText {  // the texts that the library fills in; the last line of a long traceback says what was wrong
    static constexpr uint32_t kSize = 32768;
    char text[kSize];
    PythonErrorText() { text[0] = 0; }
};
// Answers the engine's error code for the library's status, and appends a description to *text. text, module and
// function may be null.
MgErr ReportPythonError(int32_t status, const PythonErrorText& error, const char* module, const char* function,
                        LStrHandle* text);

struct PythonSession {
    PythonSession();
    ~PythonSession();  // closes the session
    MgErr Close(LStrHandle* text);
    PythonSessionHandle* handle = nullptr;
    uint32_t refnum = 0;
};
struct PythonObject {
    ~PythonObject();  // releases the object in the library while the session is open
    PythonObjectHandle* handle = nullptr;
    uint32_t session = 0;  // the refnum of its session; its address may be used again by a later one
};

// Gives refnums to objects, which live as long as somebody uses them.
template <class T>
class PythonRefnums {
public:
    MgErr Init() { return m_jar.Create(); }
    void Uninit() {
        std::map<uint32_t, std::shared_ptr<T>> left;
        {
            const std::lock_guard lock(m_mutex);
            left.swap(m_all);
        }
        left.clear();
        m_jar.Dispose();
    }
    uint32_t Add(std::shared_ptr<T> thing) {  // 0 when memory runs out
        const uint32_t refnum = m_jar.NewCookie(0);
        const std::lock_guard lock(m_mutex);
        if (refnum) m_all[refnum] = std::move(thing);
        return refnum;
    }
    std::shared_ptr<T> Find(uint32_t refnum) {  // null for an unknown refnum
        const std::lock_guard lock(m_mutex);
        const auto found = m_all.find(refnum);
        return found == m_all.end() ? nullptr : found->second;
    }
    std::shared_ptr<T> Remove(uint32_t refnum) {
        std::shared_ptr<T> thing;
        const std::lock_guard lock(m_mutex);
        const auto found = m_all.find(refnum);
        if (found == m_all.end()) return thing;
        thing = std::move(found->second);
        m_all.erase(found);
        m_jar.DisposeCookie(refnum);
        return thing;
    }

private:
    CookieJar<uint64_t> m_jar;  // makes the numbers
    std::mutex m_mutex;
    std::map<uint32_t, std::shared_ptr<T>> m_all;
};
extern PythonRefnums<PythonSession> gPythonSessions;
extern PythonRefnums<PythonObject> gPythonObjects;

// Makes a refnum for an object that a call has returned. It is released when the program ends.
MgErr NewPythonObjectRefnum(PythonObjectHandle* object, uint32_t session, uint32_t* refnum);
MgErr ReleasePythonObject(uint32_t refnum);  // 0 also when the object has gone already

class IServiceObject;
IServiceObject* GetPythonSupportService();
