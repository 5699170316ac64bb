// The attributes of instruments: their names, types and values.
#include <cstring>
#include <mutex>

#include "IO/Visa.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Instruments.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDNumeric.h"

// Reads and writes attributes of an instrument's session, turns status codes into text and
// searches for resources. The first three functions get their session from the refnum and the type
// at the given index, while the search works on the library's default session. That session is
// shared, so the search changes its find mode under gFindMutex and puts the old mode back before
// it returns.
MgErr VisaSetAttribute(RefObject* refnum, uint32_t attribute, int32_t value, const DSTM* types, uint32_t index) {
    if (const MgErr err = VisaLoadLibrary()) return err;
    if (!refnum) return kErrBadArg;
    // The sign is extended to 64 bits, so -1 arrives with all 64 bits set.
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viSetAttribute, attribute,
                           uint64_t(int64_t{value}));
}

MgErr VisaGetAttribute(RefObject* refnum, uint32_t attribute, void* value, uint32_t typeCode, const DSTM* types,
                       uint32_t index) {
    ViSession session;
    if (const MgErr status = VRefnumToSesn(refnum, TypeAt(types, index), &session); status < 0) return status;
    if (!value) return kErrBadArg;
    if (typeCode == kTCString) {
        std::string text;
        const MgErr status = VGetStringAttribute(session, attribute, &text);
        const MgErr err = StdStringToLStrHandleSafe(text, static_cast<LStrHandle*>(value));
        return err ? err : status;
    }
    // the library decides how many bytes it writes
    uint64_t room[2] = {};
    const MgErr status = VisaCall(Visa().viGetAttribute, session, attribute, static_cast<void*>(room));
    // A Boolean is written whatever the status, and is true only if the low 16 bits are exactly 1.
    // A number is written only on success, so after an error the caller's value stays as it was.
    if (typeCode == kTCBoolean) {
        *static_cast<uint8_t*>(value) = status != kErrNotInFile && uint16_t(room[0]) == 1;
    } else if (status >= 0 && status != kErrNotInFile) {
        const uint32_t size = MakeNumericTD(PlainNumericCode(uint16_t(typeCode))).DataSize();
        // A type with size 0 is copied as four bytes, and no more than the 16 bytes of room are
        // ever read.
        std::memcpy(value, room, size ? std::min(size_t{size}, sizeof room) : sizeof(uint32_t));
    }
    return status;
}

MgErr VisaStatusDesc(RefObject* refnum, const ErrorCluster* error, LStrHandle* text, const DSTM* types,
                     uint32_t index) {
    if (const MgErr err = VisaLoadLibrary()) return err;
    ViSession session;
    // The status is dropped, since an error leaves session 0 and the text is then asked for with
    // that.
    VRefnumToSesn(refnum, TypeAt(types, index), &session);
    char buffer[4096] = {};
    if (const MgErr status = VisaCall(Visa().viStatusDesc, session, error ? error->code : 0, buffer)) return status;
    buffer[sizeof buffer - 1] = 0;
    const auto length = int32_t(std::strlen(buffer));
    if (length > 255) DbgMsg(kDWarnInternal) << "VisaStatusDesc, len(" << length << ") > 255";
    return text ? LStrFromPtr(text, length, buffer) : MgErr{kErrNone};
}

// searching changes an attribute of the session that all share
static std::mutex gFindMutex;

MgErr VisaFindRsrc(LStrHandle* pattern, LStrArrayHandle* names, uint32_t* count, uint32_t mode) {
    if (!names && !count) return kErrNone;
    if (const MgErr err = VisaLoadLibrary()) return err;
    uint32_t found = 0;
    std::string wanted = pattern ? LStrHandleToStdString(*pattern) : "";
    // This pattern matches all resource names.
    if (wanted.empty()) wanted = "?*";
    const ViSession session = VisaDefaultSession();
    const VisaFunctions& visa = Visa();

    // Held until the old mode is back. Otherwise a second search could save the mode set by the
    // first and restore that one last.
    const std::lock_guard hold(gFindMutex);
    uint64_t before[2] = {};
    VisaCall(visa.viGetAttribute, session, uint32_t{kViFindMode}, static_cast<void*>(before));
    VisaCall(visa.viSetAttribute, session, uint32_t{kViFindMode}, uint64_t{mode});
    char name[4096] = {};
    ViSession list = 0;
    MgErr status = VisaCall(visa.viFindRsrc, session, wanted.c_str(), &list, &found, name);
    if (status < 0 || status == kErrNotInFile) found = 0;
    if (names) {
        MgErr err = LStrArraySetSize(names, int32_t(std::min(found, uint32_t{INT32_MAX})));
        for (uint32_t i = 0; !err && i < found; i++) {
            // viFindRsrc has already put the first name into the buffer; viFindNext is needed from
            // the second on.
            if (i) {
                name[0] = 0;
                if (const MgErr next = VisaCall(visa.viFindNext, list, name)) {
                    // The loop goes on after a failure, and the last failure becomes the result.
                    status = next;
                    continue;
                }
            }
            if (const MgErr failed = CToLHStr(name, &(**names)->elt[i])) status = failed;
        }
        if (err) status = err;
    }
    if (count) *count = found;
    if (list) VisaCall(visa.viClose, list);
    VisaCall(visa.viSetAttribute, session, uint32_t{kViFindMode}, uint64_t{uint32_t(before[0])});
    return status;
}
