// What needs the web services of controllers.
#include "variable/dynamic/IOProxy.h"

namespace zd::variable::dynamic {

int32_t GetRemoteIOAttributes(const URL&, const std::string&, std::string*, std::string*) {
    constexpr int32_t kNoTransport = -356030;
    return kNoTransport;
}

}  // namespace zd::variable::dynamic
