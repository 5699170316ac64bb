// Stands for the library that keeps the names of IVI drivers: "meter" for an instrument that "Ex34" drives, "odd" for
// one without a driver.
#include <clocale>
#include <cstdio>
#include <cstring>

static bool gChanged;
#define IVI(type, name) extern "C" type IviIni_##name
static void Put(char* text, int size, const char* value) {
    std::snprintf(text, size_t(size), "%s", value);
}
extern "C" void IviConfigChange() { gChanged = true; }
IVI(int, OpenIniFile)(const char*, void** store) { return *store = &gChanged, 0; }
IVI(void, CloseIniFile)(signed char, void*) {}
IVI(int, ConfigurationChanged)(void*) { return gChanged; }
IVI(void, ReloadConfiguration)(void*) { gChanged = false; }
IVI(void, GetNumberOfLogicalNames)(void*, int* count) { setlocale(LC_ALL, "C"), *count = 2; }
IVI(void, GetNthLogicalName)(void*, int i, char* name, int size) { Put(name, size, i == 1 ? "meter" : "odd"); }
IVI(void, GetLogicalNameVI)(void*, const char* name, char* vi, int size) { Put(vi, size, name); }
IVI(void, GetVIDriver)(void*, const char* vi, char* driver, int size) {
    Put(driver, size, std::strcmp(vi, "odd") ? "Ex34" : "");
}
IVI(void, GetDriverClass)(void*, const char* driver, char* text, int size) { Put(text, size, *driver ? "IviDmm" : ""); }
IVI(void, GetDriverPrefix)(void*, const char* driver, char* text, int size) { Put(text, size, driver); }
