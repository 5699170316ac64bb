// Requests for properties, and calls of methods, as programs make them.
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "heapobjs/PropCall.h"
#include "tdcore/TDArray.h"

// Holds one value that serves both directions: Write sends what the test put into it, Read fills
// it. The error and the call stay readable until the next request.
class PropRequest {
public:
    explicit PropRequest(const TDImpPtr& type) : value(type) {}
    uint32_t Read(BasicObject* object, const std::vector<uint32_t>& ids) { return Ask(object, ids, PropEntry::kRead); }
    uint32_t Write(BasicObject* object, const std::vector<uint32_t>& ids) { return Ask(object, ids, 0); }

    QXLocalValue value;
    MgErr error = kErrNone;
    PropCall call;

private:
    uint32_t Ask(BasicObject* object, const std::vector<uint32_t>& ids, uint32_t flags) {
        // A path is its length followed by the ids, so {a, b} becomes {2, a, b}. At least one id
        // is needed, as ids[0] is read in any case.
        std::vector<int32_t> path = {int32_t(ids.size())};
        for (const uint32_t id : ids) path.push_back(int32_t(id));
        PropEntry entry;
        entry.flags = flags | (ids.size() > 1 ? uint32_t{PropEntry::kHasPath} : 0);
        entry.id = ids[0];
        entry.path = reinterpret_cast<PropPath*>(path.data());
        entry.type = value.type;
        entry.data = value.data;
        // Starts afresh, so that no error of an earlier request remains.
        call = PropCall();
        call.prop = &entry;
        const uint32_t reply = object->Property(call);
        // The entry dies with this method, but the call lives on.
        call.prop = nullptr;
        error = call.error;
        return reply;
    }
};

// The first value is the answer; those without data aren't wired.
inline MgErr CallMethod(BasicObject* object, uint32_t id, const std::vector<QXDataPtr>& values,
                        uint32_t* reply = nullptr) {
    // The entries borrow the callers' data, so an answer lands directly in values[0].
    std::vector<PropEntry> parameters(values.size());
    for (size_t i = 0; i < values.size(); i++) {
        parameters[i].type = values[i].type;
        parameters[i].data = values[i].data;
    }
    MethodCall call;
    call.id = id;
    call.parameters = parameters.data();
    call.count = int32_t(values.size());
    const uint32_t answered = object->Method(call);
    if (reply) *reply = answered;
    return call.error;
}
