#include "wuq_shared/LoadTime.h"

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/IniSettings.h"

namespace zd::pemso {

bool ReadShowReleaseAsserts(const char* settingsFile) {
    bool show = false;
    osdep::IniSettings(settingsFile).GetBool("NVE", "ShowReleaseAsserts", &show);
    return show;
}

[[maybe_unused]] static const bool gSetUp =
    (exception::SetReleaseAssertions(ReadShowReleaseAsserts("/etc/zuldix/trevano.ini")), true);

}  // namespace zd::pemso
