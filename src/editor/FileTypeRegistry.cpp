#include "editor/FileTypeRegistry.h"

#include <map>

#include "mgcore/DebugStream.h"

static std::map<uint32_t, FileTypeHandler*>& Handlers() {
    static auto& handlers = *new std::map<uint32_t, FileTypeHandler*>;
    return handlers;
}

FileTypeHandler::FileTypeHandler(uint32_t type)
    : m_type(type), m_isRegistered(Handlers().try_emplace(type, this).second) {
    if (m_isRegistered) return;
    const char text[] = {char(type), char(type >> 8), char(type >> 16), char(type >> 24), 0};
    DbgMsg(kDWarn) << text << " already registered";
}

FileTypeHandler::~FileTypeHandler() {
    if (m_isRegistered) Handlers().erase(m_type);
}

FileTypeHandler* FindFileTypeHandler(uint32_t type) {
    auto found = Handlers().find(type);
    if (found == Handlers().end()) found = Handlers().find(kAnyFileType);
    return found == Handlers().end() ? nullptr : found->second;
}
