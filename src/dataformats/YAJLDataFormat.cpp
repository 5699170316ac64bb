/*
 * Writes a JSON member as two generator calls, first the key and then its value, so a map must be
 * open. Report logs a nonzero status of the value together with the key, and returns the status
 * unchanged for the caller to act on.
 */
#include "dataformats/YAJLDataFormat.h"

#include "mgcore/DebugStream.h"

static int32_t Report(const char* member, int32_t status, const std::string& key) {
    if (status) DbgMsg(kDPrintf) << member << ": err=" << status << "; generating key: \"" << key.c_str() << "\"";
    return status;
}

int32_t YAJLDataFormat::GenerateStringMember(const std::string& key, const void* utf8, size_t length) {
    m_generator.String(key);
    return Report("GenerateStringMember", m_generator.String({static_cast<const char*>(utf8), length}), key);
}
int32_t YAJLDataFormat::GenerateIntegerMember(const std::string& key, int64_t value) {
    m_generator.String(key);
    return Report("GenerateIntegerMember", m_generator.Integer(value), key);
}
int32_t YAJLDataFormat::GenerateBoolMember(const std::string& key, bool value) {
    m_generator.String(key);
    return Report("GenerateBoolMember", m_generator.Bool(value), key);
}
