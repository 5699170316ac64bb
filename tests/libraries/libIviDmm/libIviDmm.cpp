// Stands for the driver of a class of instruments, and for that of an instrument itself, "Ex34".
#include <cfenv>
#include <clocale>
#include <cstdio>
#include <cstring>
#include <string>

// Shared by all sessions and kept between calls, so what one test sets the next one reads.
static std::string gText = "volts";
static double gRange = 1;

#define IVI(name) extern "C" int name
IVI(IviDmm_SetAttributeViBoolean)(unsigned, const char*, unsigned, unsigned short) {
    return 0;
}
IVI(IviDmm_SetAttributeViString)(unsigned, const char*, unsigned, const char* text) {
    return gText = text, 0;
}
// Leaves the rounding mode and the locale changed, even on failure, so the caller has to restore
// both. A negative value gives the error -5 and keeps the old range; 2e6 is stored but returns the
// warning 5.
IVI(IviDmm_SetAttributeViReal64)(unsigned, const char*, unsigned, double value) {
    std::fesetround(FE_DOWNWARD);
    setlocale(LC_ALL, "C");
    if (value < 0) return -5;
    gRange = value;
    return value > 1e6 ? 5 : 0;
}
IVI(IviDmm_SetAttributeViInt32)(unsigned, const char*, unsigned, int) {
    return 0;
}
// True, but not as 1, for callers that compare with it.
IVI(IviDmm_GetAttributeViBoolean)(unsigned, const char*, unsigned, unsigned short* value) {
    return *value = 2, 0;
}
// A size of 0 asks for the room needed with the final zero: 5 for "EX34". A smaller buffer gets a
// shortened text.
IVI(IviDmm_GetAttributeViString)(unsigned, const char*, unsigned attribute, int size, char* text) {
    const std::string value = attribute == 1050302 ? "EX34" : gText;
    if (!size) return int(value.size()) + 1;
    std::snprintf(text, size_t(size), "%s", value.c_str());
    return 0;
}
IVI(IviDmm_GetAttributeViReal64)(unsigned, const char*, unsigned, double* value) {
    return *value = gRange, 0;
}
// Answers with the session number, which shows the session that was passed.
IVI(IviDmm_GetAttributeViInt32)(unsigned session, const char*, unsigned, int* value) {
    return *value = int(session), 0;
}
IVI(IviDmm_GetErrorInfo)(unsigned, int*, int* second, char* details) {
    *second = 0;
    std::strcpy(details, "below 0");
    return 0;
}
IVI(IviDmm_error_message)(unsigned, int, char* text) {
    return std::strcpy(text, "Bad range"), 0;
}
IVI(IviDmm_GetSpecificDriverCHandle)(unsigned, unsigned* session) {
    return *session = 77, 0;
}
