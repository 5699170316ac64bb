#include "IO/TagClassNames.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <mutex>
#include <new>
#include <string>

#include "mgcore/Strings.h"

static std::mutex gMutex;  // guards the table; the names never move
static std::deque<std::string>& Names() {
    static auto* const names = new std::deque<std::string>;
    return *names;
}

int32_t TagClassStringIndex(const char* text) {
    if (!text || !*text) return -1;
    try {
        const std::string name(text, std::min(std::strlen(text), size_t{255}));
        const std::lock_guard hold(gMutex);
        for (size_t i = 0; i < Names().size(); i++)
            if (!StrCaseCmp(Names()[i].c_str(), name.c_str())) return int32_t(i);
        Names().push_back(name);
        return int32_t(Names().size() - 1);
    } catch (const std::bad_alloc&) {
        return -1;
    }
}

const char* TagClassStringAt(int32_t index) {
    const std::lock_guard hold(gMutex);
    return index >= 0 && size_t(index) < Names().size() ? Names()[size_t(index)].c_str() : nullptr;
}

void TagClassStringCopy(int32_t index, char (&text)[256]) {
    const char* const name = TagClassStringAt(index);
    StrCpy(text, name ? name : "");
}

void CloseTagClassNames() {
    const std::lock_guard hold(gMutex);
    Names().clear();
}
