/*
 * Reads and writes user interface settings through one function, whose selector picks both the
 * item and the direction. The value pointer is therefore input for some selectors, output for
 * others, and both for selector 5. What is written stays in one global record, from which a few
 * selectors read it back.
 */
#include "windows/ManagerSettings.h"

#include "QXManager/Fonts.h"
#include "qxrt/Network.h"
#include "qxrt/Threads.h"
#include "qxrt/Windows.h"
#include "windows/Display.h"

ManagerSettings gManagerSettings;

MgErr GetManagerLong(uint32_t* value, uint32_t selector) {
    // Thread indexes from here on count as no answer: 2047 is handed out as it is, while 2048
    // gives 0 and kErrNotSupported.
    constexpr uint32_t kUnknownThread = 2048;
    if (!value) return kErrBadArg;
    ManagerSettings& settings = gManagerSettings;
    if (selector >= 2 && selector <= 4) StartFonts();  // which has the fonts
    switch (selector) {
        case 2:
            *value = static_cast<uint32_t>(gStandardFonts.application);
            return kErrNone;
        case 3:
            *value = static_cast<uint32_t>(gStandardFonts.system);
            return kErrNone;
        case 4:
            *value = static_cast<uint32_t>(gStandardFonts.dialog);
            return kErrNone;
        // The caller puts the network object into *value and finds its descriptor in the same
        // place, so the object must be kept elsewhere if it is still needed.
        case 5: {
            int32_t descriptor;
            const MgErr err = NCGetRawNetObject(*value, &descriptor);
            *value = static_cast<uint32_t>(descriptor);
            return err;
        }
        case 6:
            *value = ThThreadGetIndex(nullptr);
            if (*value < kUnknownThread) return kErrNone;
            *value = 0;
            return kErrNotSupported;
        case 8:
            settings.showsWindows = *value;
            return kErrNone;
        case 9:
            settings.showsTips = *value;
            return kErrNone;
        // Accepted without effect, whereas numbers that have no case, such as 7, 13 or 18, answer
        // kErrBadArg.
        case 10:
            return kErrNone;
        case 11:
            settings.value12 = *value;
            return kErrNone;
        case 12:
            *value = settings.value12;
            return kErrNone;
        case 14:
            settings.noOneButtonAlerts = *value;
            return kErrNone;
        case 15:
            settings.noTwoButtonAlerts = *value;
            return kErrNone;
        case 16:
            *value = settings.noOneButtonAlerts;
            return kErrNone;
        case 17:
            *value = settings.noTwoButtonAlerts;
            return kErrNone;
        case 19:
            settings.trimsMenuBar = *value;
            return kErrNone;
        default:
            return kErrBadArg;
    }
}
