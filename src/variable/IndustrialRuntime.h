// I/O variables of this controller, whose values the maker's run-time library holds. Without the library, and while the
// deployment's target end doesn't run, everything fails with 0x8BBB004C.
#pragma once
#include <string>
#include <vector>

#include "qxrt/Time.h"
#include "tdcore/TDImpPtr.h"

namespace zd::variable {

enum class IOMode : uint8_t { kScan, kImmediate, kDefault };

MgErr EnsureIndustrialRuntime();  // 0 when I/O variables work here

// An open variable. It has one user at a time, who closes it. failed: 1 for an error; a code with failed 0 is a
// warning.
class IOVRuntimeImplementation {
public:
    IOVRuntimeImplementation();
    ~IOVRuntimeImplementation();
    IOVRuntimeImplementation(const IOVRuntimeImplementation&) = delete;
    IOVRuntimeImplementation& operator=(const IOVRuntimeImplementation&) = delete;

    void setError(MgErr error) { m_error = error; }  // every call answers this error until close
    MgErr setURL(const std::string& url, uint32_t* failed);
    MgErr open(const TDImpPtr& type, uint32_t* failed);
    void close();
    void SetMode(IOMode mode) { m_mode = mode; }
    IOMode GetMode() const { return m_mode; }

    MgErr readVariable(void* value, ATime128* time, IOMode mode, uint32_t* failed);
    MgErr writeVariable(const void* value, IOMode mode, uint32_t* failed);
    // These functions move the values of all variables in a container, as an array. An array to write must have as many
    // elements as the container.
    MgErr readContainer(const TDImpPtr& type, UHandle* array, ATime128* time, IOMode mode, uint32_t* failed);
    MgErr writeContainer(const TDImpPtr& type, UHandle array, IOMode mode, uint32_t* failed);

private:
    MgErr Fail(MgErr error, uint32_t* failed) const {
        *failed = 1;
        return error;
    }
    MgErr OpenReference(const TDImpPtr& type);
    void CloseReference();

    uint64_t m_reference = 0;  // the library's reference; 0 while closed
    uint32_t m_readElements = 0, m_writtenElements = 0;
    MgErr m_error;
    std::string m_url;  // in the form of TrevanoURL
    IOMode m_mode = IOMode::kScan;
};

// Questions about variables that needn't be open. The URLs are in the form of TrevanoURL.
MgErr CheckIOVariableAccess(const std::wstring& url, bool* canRead, bool* canWrite);
MgErr ResolveIOVariableURL(const std::wstring& url, const std::string& requestedClass, std::string* resolved,
                           std::string* className);
MgErr GetIOVariableDataType(const std::wstring& url, TDImpPtr* type);
struct IOVariableChild {
    std::string url, className;
};
MgErr GetIOVariableChildren(const std::wstring& url, std::vector<IOVariableChild>* children);  // appends the children

}  // namespace zd::variable
