// One end of a network stream, which carries values of one type from a writer to a reader. A library buffers and sends
// them. It calls back on threads of its own, which only raises occurrences and events.
#pragma once
#include "qxrt/Occurrences.h"
#include "variable/dynamic/ObjectBase.h"

namespace zd::variable::dynamic {

// How to make a stream, which is then opened to read, write or link it.
struct StreamRequest {
    const URL* url;
    TDImpPtr type;
    uint32_t readerSize, writerSize;  // sizes of the buffers; readerSize 0: this end only writes
    bool hasSizeHint;                 // the size of the type tells the library how large elements are
    uint32_t argument;
    uint64_t* identifier;  // the library writes a name there for an end without one; null: it has a name
};
void CreateStream(const StreamRequest& request, Status* status);
bool StreamExists(const URL& url, Status* status);

// Whether a result of the library is an error: below 0 or up to 131. Others are warnings.
constexpr bool IsStreamError(MgErr code) {
    return code < 0 || (code > 0 && code < 132);
}

class NetworkStream final : public IObject {
public:
    explicit NetworkStream(std::unique_ptr<URL> url);
    GenericType GetGenericType() const override { return kDataExchange; }
    bool IsVariable() const override { return true; }
    NetworkStream* AsNetworkStream() override { return this; }

    uint32_t GetAccessCapabilities(Status* status) const override;
    TDImpPtr GetDataType(Status* status) const override;
    void BeginOpen(uint32_t access, const TDImpPtr& type, bool readsTime, OpenWait* wait, Status* status) override;
    void Close(Status* status) override;  // also removes a stream that was never opened

    // *mustWait: there is no value to read, or no room to write; *occurrence is raised when that may have changed.
    void ReadElement(void* value, ATime128* time, uint8_t* mustWait, uint32_t* occurrence, Status* status) override;
    void WriteElement(const void* value, uint8_t* mustWait, uint32_t* occurrence, Status* status);
    void ReadMany(UHandle* array, int32_t count, uint8_t* mustWait, uint32_t* occurrence, Status* status);
    void WriteMany(const UHandle* array, uint8_t* mustWait, uint32_t* occurrence, Status* status);

    bool IsLinked(uint32_t* occurrence, bool flag, uint32_t argument, Status* status);
    void Activate(Status* status);
    void Link(const URL& a, const URL& b, Status* status);
    void SetFlush(int32_t mode, uint32_t* occurrence, Status* status);
    void GetFlushBufferInfo(uint64_t* a, uint64_t* b, Status* status);
    void GetRemoteBufferInfo(uint64_t* a, uint64_t* b, Status* status);
    // index: among the attributes for streams in Attributes.cpp, from 0.
    void GetAttribute(int32_t index, void* data, Status* status);

    // Events 1 and 2 come with every n elements; 3 and 4 tell about the connection.
    void SetEventSession(uint64_t session) { m_session = session; }
    void RegisterEvent(uint32_t event, uint32_t n, Status* status);
    void RegisterEventComplete(uint32_t event, Status* status);
    void UnregisterEvent(uint32_t event, Status* status);

private:
    uint32_t Stream(Status* status) const;
    uint32_t m_stream = 0;     // the library's number; 0: not open
    bool m_isCounted = false;  // whether this end is counted in the stream's entry
    MagicCookie m_canRead = 0, m_canWrite = 0;
    uint64_t m_session = 0;
    // The stream's type, where it has kept less than the program's: neither the items of enumerations nor limits. What
    // is read is converted then.
    TDImpPtr m_plainer;
};

}  // namespace zd::variable::dynamic
