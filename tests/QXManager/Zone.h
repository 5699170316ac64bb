#pragma once
#include <cstdlib>
#include <ctime>

class Zone {  // the process's time zone, as long as it lives
public:
    explicit Zone(const char* name) {
        setenv("TZ", name, 1);
        tzset();
    }
    ~Zone() {
        unsetenv("TZ");
        tzset();
    }
};
