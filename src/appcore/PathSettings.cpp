/*
 * Gives the path code what only the application knows: texts, extension lists and switches.
 * Nothing here reports an error, since each part has a fallback when its source is missing: an
 * English text, a null list, or an option left untouched.
 */
#include "appcore/PathSettings.h"

#include <cstring>
#include <string>

#include "mgcore/ConfigManager.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"

static constexpr int32_t kPathTexts = 502;

// Reads a list of extensions, whose count is saved in the byte order of files. Null when there is none.
static UHandle TakeExtensionList(int32_t id) {
    // The list is detached before its count is rewritten in the machine's byte order, so the
    // change is made to a handle of its own and not to the file's resource. A list too short for a
    // count stays as it is.
    UHandle list = nullptr;
    if (RGet(MGApp()->GetAppResFile(), FourCC("EXTL"), id, &list) || RDetach(list)) return nullptr;
    if (DSGetHandleSize(list) >= int64_t{sizeof(uint32_t)}) {
        const uint32_t count = GetSwappingEndianizer()->Get32(*list);
        std::memcpy(*list, &count, sizeof count);
    }
    return list;
}

static void ReadSwitch(const char* setting, const char* on, const char* off) {
    int32_t value = 0;
    // After an error neither option is set, so the path code keeps its own choice.
    if (!CfgGetDefault(FourCC("Bool"), setting, &value)) SetPathRefOption(value ? on : off);
}

void SetUpPaths() {
    const std::string notAPath = GetAppIndString(kPathTexts, 1), tooLong = GetAppIndString(kPathTexts, 2);
    SetNotAPathString(notAPath.empty() ? "<Not A Path>" : notAPath);
    SetPathTooLongString(tooLong.empty() ? "<path too long>" : tooLong);
    SetExtensionLists(TakeExtensionList(0), TakeExtensionList(2));
    ReadSwitch("DebugPathRef", "debug", "nodebug");
    ReadSwitch("UTF8Paths", "utf8", "sysenc");
}
