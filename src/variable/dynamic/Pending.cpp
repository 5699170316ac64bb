// What needs the libraries of network streams and of I/O on controllers.
#include "qxrt/DynamicVariables.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/Streams.h"

namespace zd::variable::dynamic {

static MgErr NoStreams(uint32_t* failed) {
    *failed = 1;
    return kErrNoSuchType;
}

MgErr NetworkStreamConnect(const uint32_t*, DSHeader*, const LStrHandle*, uint32_t* failed) {
    return NoStreams(failed);
}
MgErr SharedVariableDynamicReadElements(uint32_t, const uint32_t*, DSHeader*, uint32_t, uint32_t, uint32_t, void*,
                                        uint64_t, uint8_t*, uint8_t*, uint32_t*, uint32_t* failed, uint32_t*) {
    return NoStreams(failed);
}
MgErr SharedVariableDynamicWriteElements(uint32_t, const uint32_t*, DSHeader*, uint32_t, uint32_t, const void*,
                                         uint8_t*, uint8_t*, uint32_t*, uint32_t* failed, uint32_t*) {
    return NoStreams(failed);
}
MgErr NetworkStreamIsLinked(uint32_t, uint32_t*, uint8_t*, uint32_t, uint32_t, uint32_t* failed) {
    return NoStreams(failed);
}
MgErr NetworkStreamIsFlushPending(uint32_t, uint8_t*, uint32_t, uint32_t* failed) {
    return NoStreams(failed);
}
MgErr NetworkStreamReadMany(uint32_t, const int32_t*, const uint32_t*, DSHeader*, uint32_t, uint32_t, uint32_t, void*,
                            uint64_t, uint8_t*, uint8_t*, uint32_t*, uint32_t* failed) {
    return NoStreams(failed);
}
MgErr NetworkStreamWriteMany(uint32_t, const uint32_t*, DSHeader*, uint32_t, uint32_t, const void*, uint8_t*, uint8_t*,
                             uint32_t*, uint32_t* failed) {
    return NoStreams(failed);
}
MgErr NetworkStreamCreateEndpoint(LStrHandle*, DSHeader*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t,
                                  uint32_t, uint32_t, uint32_t, uint32_t* failed) {
    return NoStreams(failed);
}
MgErr NetworkStreamFlush(uint32_t, uint32_t*, uint32_t, uint32_t* failed) {
    return NoStreams(failed);
}

}  // namespace zd::variable::dynamic

using namespace zd::variable::dynamic;

MgErr zd_variable_dynamic_DataExchange_TagLeafClassForTag(LStrHandle*, const char*, uint32_t*, LStrHandle*, LStrHandle*,
                                                          uint32_t*, const void*, void*) {
    return kErrNoSuchType;
}
MgErr zd_variable_dynamic_DataExchange_TagOpen(LStrHandle*, LStrHandle, LStrHandle, uint64_t*) {
    return kErrNoSuchType;
}

// No engine and no variable there is belongs to a controller.
template <class T>
static MgErr Refuse(const ObjectRefnums<T>& refnums, uint32_t refnum, int32_t* const* error) {
    if (!refnums.Find(refnum)) return kErrNoObject;
    return error ? **error = kNotSupportedByObject : kErrBadArg;
}
#define CONTROLLER_METHOD(name, refnums, errorAt)                                          \
    MgErr zd_variable_dynamic_##name(uint32_t refnum, uint64_t, int32_t* const* request) { \
        return Refuse(refnums, refnum, request ? request + (errorAt) : nullptr);           \
    }
CONTROLLER_METHODS(CONTROLLER_METHOD)
