// Requests of clients to the application that is served. A request owns its message. It sends one reply, at once or
// when the operation that it has started ends.
#pragma once
#include "protocols/TSConnection.h"

class TCPServerRequestHandler {
public:
    TCPServerRequestHandler(ServerConnection& connection, const TSHeader& header, AutoDSHandle<> body)
        : m_connection(&connection), m_header(header), m_body(std::move(body)) {}
    virtual ~TCPServerRequestHandler() = default;
    TCPServerRequestHandler(const TCPServerRequestHandler&) = delete;
    TCPServerRequestHandler& operator=(const TCPServerRequestHandler&) = delete;

    virtual bool CanRunNow() const { return false; }  // true: on the thread of the sockets; false: on the UI thread
    static void Run(std::unique_ptr<TCPServerRequestHandler> request);

protected:
    virtual MgErr InflateFromFlat(TCPPacketInflateHelper& body) = 0;
    virtual bool ExecuteSelf() = 0;  // false: the request goes on, and deletes itself when it has ended

    uint32_t ReplyId() const { return TSReplyOf(m_header.message); }
    void SendErrorReply(MgErr err, const std::string& text = {}) {
        m_connection->SendError(ReplyId(), m_header.uID, err, text);
    }
    // Finds an application by a reference that the client was given; 0 stands for the application of the connection.
    Held<AppRefCore> Application(uint32_t refnum) const;
    bool MayUse(uint32_t refnum) const { return m_connection->HasRef(refnum); }

    const Held<ServerConnection> m_connection;
    const TSHeader m_header;

private:
    AutoDSHandle<> m_body;
};

// Null when the message is no request.
std::unique_ptr<TCPServerRequestHandler> MakeTSRequest(ServerConnection& connection, const TSHeader& header,
                                                       AutoDSHandle<>* body);
using TSRequestMaker = std::unique_ptr<TCPServerRequestHandler> (*)(ServerConnection& connection,
                                                                    const TSHeader& header, AutoDSHandle<> body);
TSRequestMaker FindTSVectorRequest(uint32_t message);  // finds requests for properties and methods; null for others
std::unique_ptr<TCPServerRequestHandler> MakeTSCall(ServerConnection& connection, const TSHeader& header,
                                                    AutoDSHandle<> body);
std::unique_ptr<TCPServerRequestHandler> MakeTSReset(ServerConnection& connection, const TSHeader& header,
                                                     AutoDSHandle<> body);
