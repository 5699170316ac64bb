/*
 * Builds the path of a log or text file for the current user and keeps it in a fixed buffer inside
 * the object, so a copy needs nothing else. The constructor puts the path together from left to
 * right and throws when it can't; NewFileLoc turns that into a debug message and null. In shared
 * folders the user's name and, if need be, the effective user's number keep the files of different
 * users apart.
 */
#include "mgcore/FileLoc.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <new>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"

namespace {

class UnixFileLoc final : public FileLoc {
public:
    UnixFileLoc(int kind, const char* fileName, bool addTxt) {
        if (!fileName) ThrowMgErr(kErrBadArg, "inFilename is NULL");
        const bool shared = kind == kFileLocTemporary || kind == kFileLocTemporary2 || kind == kFileLocLog;
        if (shared)
            Append(kind == kFileLocLog && MGApp() && MGApp()->IsRealTime() ? "/var/local/zuldix/log/" : "/tmp/");
        Append(fileName);
        if (shared) AppendUser();
        if (addTxt) Append(".txt");
        // Must come last, since it looks for a file with the finished name.
        if (shared && BelongsToAnother()) InsertNumberOfUser();
    }
    FileLoc* Clone() const override { return new (std::nothrow) UnixFileLoc(*this); }
    const char* GetPath() const override { return m_path; }

private:
    void Append(const char* text) {
        const size_t length = strlen(text);
        // Leaves room for the closing zero, so m_length stays below the buffer's size and the
        // subtraction can't wrap.
        if (length >= sizeof m_path - m_length) ThrowMgErr(kErrNotFound, "Path too long");
        memcpy(m_path + m_length, text, length + 1);
        m_length += length;
    }
    void AppendUser() {
        const char* user = getenv("USER");
        if (!user) user = getenv("LOGNAME");
        const std::string name = user ? user : std::to_string(getuid());
        if (StrCaseFindSkipBlanks(m_path, name.c_str())) return;
        Append(".");
        Append(name.c_str());
    }
    // True for a root shell that keeps the user's variables, for example: neither may write the other's file.
    bool BelongsToAnother() const {
        struct stat info;
        return !lstat(m_path, &info) && info.st_uid != geteuid();
    }
    void InsertNumberOfUser() {
        const std::string path = m_path;
        // The number goes before the ending: for root, /tmp/a.joe.txt becomes /tmp/a.joe.0.txt.
        const size_t end = path.ends_with(".txt") ? path.size() - 4 : path.size();
        m_length = 0;
        Append((path.substr(0, end) + "." + std::to_string(geteuid()) + path.substr(end)).c_str());
    }

    char m_path[4352] = "";
    size_t m_length = 0;
};

}  // namespace

FileLoc* NewFileLoc(int kind, const char* fileName, bool addTxt) {
    try {
        return new UnixFileLoc(kind, fileName, addTxt);
    } catch (const std::exception& failure) {
        DbgMsg(kDWarnInternal) << failure.what();
        return nullptr;
    }
}
