// A web server that only remembers what it is told. It starts with a configuration whose first line isn't "broken".
#include "server/WebServerModule.h"

#include <cstdio>
#include <fstream>
#include <string>

namespace {

// Keeps each setting in a member and gives it back; no socket is opened. GetIWebServer makes a new
// one for each call, and its user ends it with Release.
class WebServer final : public IWebServer {
public:
    MgErr Start(const char*, const char* configFile, int32_t) override {
        std::string line;
        // A file that cannot be read leaves the line empty, which is no error: the server then
        // runs with port 0.
        std::getline(std::ifstream(configFile), line);
        // Returns before a member changes, so a failed start leaves the port and the running state
        // as they were.
        if (line == "broken") return 6;
        // The first line is the port: "8080" gives 8080, text without a leading number gives 0,
        // and 70000 wraps to 4464.
        m_port = static_cast<uint16_t>(std::atoi(line.c_str()));
        m_runs = true;
        return 0;
    }
    // The comma stores the value and then returns 0 for success; the setters below do the same.
    MgErr Stop() override { return m_runs = false, 0; }
    void Release() override { delete this; }
    uint8_t IsRunning() override { return m_runs; }
    MgErr GetRootPath(char* path, int32_t size) override { return Give(m_root, path, size); }
    MgErr SetRootPath(const char* path) override { return m_root = path, 0; }
    MgErr GetLoggingInfo(char* path, int32_t size, int32_t* status) override {
        *status = m_logs;
        return Give(m_log, path, size);
    }
    MgErr SetLoggingStatus(int32_t on) override { return m_logs = on, 0; }
    MgErr SetLoggingPath(const char* path) override { return m_log = path, 0; }
    int32_t GetNumericSetting() override { return m_number; }
    MgErr SetNumericSetting(uint32_t value) override { return m_number = int32_t(value), 0; }
    uint16_t GetPort() override { return m_port; }
    MgErr SetPort(uint16_t port) override { return m_port = port, 0; }
    MgErr DebugStarted() override { return 0; }

private:
    static MgErr Give(const std::string& text, char* to, int32_t size) {
        // Writes at most size - 1 characters and a terminating zero. A longer text is cut, and the
        // result is still 0.
        std::snprintf(to, size_t(size), "%s", text.c_str());
        return 0;
    }
    std::string m_root = "/srv", m_log;
    int32_t m_logs = 0, m_number = 0;
    uint16_t m_port = 0;
    bool m_runs = false;
};

}  // namespace

extern "C" IWebServer* GetIWebServer() {
    return new WebServer;
}
