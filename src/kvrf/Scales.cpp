// Scales say how the values of a channel become quantities. The library interprets them; the engine only passes them
// on.
#include "kvrf/KvsNames.h"
#include "kvrf/KvsNode.h"
#include "qxrt/MeasurementFiles.h"

// Does what the nodes below share: it locks the file, loads the object that group and channel
// name, calls create with the file and that object, and flushes the buffer while the lock is still
// held.
template <class Create>
static MgErr CreateScale(const uint32_t* refnum, LStrHandle* group, LStrHandle* channel, Create create) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(*refnum);
        // The metadata is loaded first because the library attaches the scale to an object id, and
        // this call supplies it.
        create(file, LoadKVRFObjectMetadata(TextIn(group), TextIn(channel), file));
        KvsFileBufFlush(1, file);
    });
}
// Takes refnum, group and channel from the function around it, so a node has to use exactly these
// parameter names. The call may use file and object, which exist only inside the lambda.
#define SCALE(create) CreateScale(refnum, group, channel, [&](uint64_t file, uint64_t object) { create; })

// Here and in the nodes below, file and object stand where the node has refnum, group and channel;
// the other arguments keep their order.
MgErr KVSScaleCreateLinear(uint64_t a, const uint32_t* refnum, LStrHandle* group, LStrHandle* channel, uint64_t b,
                           double c, double d) {
    return SCALE(KvsScaleCreateLinear(a, file, object, b, c, d));
}
MgErr KVSScaleCreatePolynomial(uint64_t a, uint32_t b, uint64_t c, const uint32_t* refnum, LStrHandle* group,
                               LStrHandle* channel, uint64_t d) {
    return SCALE(KvsScaleCreatePolynomial(a, b, c, file, object, d));
}
MgErr KVSScaleCreateThermocouple(uint32_t a, uint32_t b, uint64_t c, const uint32_t* refnum, LStrHandle* group,
                                 LStrHandle* channel, uint64_t d) {
    return SCALE(KvsScaleCreateThermocouple(a, b, c, file, object, d));
}
MgErr KVSScaleCreateRTD(uint32_t a, uint64_t b, const uint32_t* refnum, LStrHandle* group, LStrHandle* channel,
                        uint64_t c, double d, double e, double f, double g, double h, double i) {
    return SCALE(KvsScaleCreateRTD(a, b, file, object, c, d, e, f, g, h, i));
}
MgErr KVSScaleCreateTable(uint64_t a, uint32_t b, uint64_t c, uint32_t d, uint64_t e, const uint32_t* refnum,
                          LStrHandle* group, LStrHandle* channel, uint64_t f) {
    return SCALE(KvsScaleCreateTable(a, b, c, d, e, file, object, f));
}
MgErr KVSScaleCreateStrain(uint32_t a, uint64_t b, const uint32_t* refnum, LStrHandle* group, LStrHandle* channel,
                           uint64_t c, double d, double e, double f, double g, double h, double i, double j) {
    return SCALE(KvsScaleCreateStrain(a, b, file, object, c, d, e, f, g, h, i, j));
}
// The doubles e to k share one type, so the compiler would not notice if two of them were swapped.
MgErr KVSScaleCreateThermistor(uint32_t a, uint32_t b, uint64_t c, const uint32_t* refnum, LStrHandle* group,
                               LStrHandle* channel, uint64_t d, double e, double f, double g, double h, double i,
                               double j, double k) {
    return SCALE(KvsScaleCreateThermistor(a, b, c, file, object, d, e, f, g, h, i, j, k));
}
MgErr KVSScaleCreateReciprocal(uint64_t a, const uint32_t* refnum, LStrHandle* group, LStrHandle* channel, uint64_t b) {
    return SCALE(KvsScaleCreateReciprocal(a, file, object, b));
}
