#include "wuq_shared/zd/pemso/LoadTime.h"

#include "wuq_shared/zd/pemso/Exception.h"
#include "wuq_shared/zd/pemso/osdep/IniSettings.h"

namespace zd::pemso {

bool ReadShowReleaseAsserts(const char* settingsFile) {
    bool show = false;
    osdep::IniSettings(settingsFile).GetBool("NVE", "ShowReleaseAsserts", &show);
    return show;
}

[[maybe_unused]] static const bool gSetUp =
    (exception::SetReleaseAssertions(ReadShowReleaseAsserts("/etc/zuldix/trevano.ini")), true);

}  // namespace zd::pemso
