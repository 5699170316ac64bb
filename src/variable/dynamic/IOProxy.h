// I/O variables of other controllers, through their web service.
#pragma once
#include <string>

#include "qxrt/MgTypes.h"

namespace zd::variable {
class URL;
}

namespace zd::variable::dynamic {

constexpr int32_t kErrNoAnswer = -356004;

// What the URL names there, and how it is written then. -356004, 56 and 63: nobody there speaks for its variables.
int32_t GetRemoteIOAttributes(const URL& url, const std::string& requested, std::string* path, std::string* className);

}  // namespace zd::variable::dynamic
