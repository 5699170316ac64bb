// Helps the C functions of variables by URL.
#pragma once
#include "qxrt/MgTypes.h"
#include "variable/Status.h"
#include "wuq_shared/Exception.h"

namespace zd::variable::dynamic {

// Runs work, which takes a status, and returns its code. Throws nothing.
template <class Work>
MgErr Try(Work work) {
    Status status;
    try {
        work(&status);
        return status.code;
    } catch (const std::exception& caught) {
        return pemso::exception::ExceptionToErrorCode(caught);
    }
}

}  // namespace zd::variable::dynamic
