// There are no programs yet, but for those that tests make up.
#include "vi/VI.h"

std::string GetVIDisplayName(const VI*) {
    return {};
}
