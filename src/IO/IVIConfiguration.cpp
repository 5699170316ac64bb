/*
 * Loads the IVI configuration library at run time and reads from it the names users gave their
 * drivers. IviIniOpen comes first: it fills the function table gIvi and opens the store gStore,
 * which the other calls share. Until it succeeds, and again after IviIniClose, they do nothing or
 * return false or an empty list. Both listing functions fetch their strings through Read.
 */
#include "IO/IVIConfiguration.h"

#include "mgcore/KeptModes.h"
#include "qxrt/ExternalCode.h"

constexpr int32_t kTextSize = 256;
using Store = void*;

static struct {
    int32_t (*open)(const char* path, Store* store);  // path null: the machine's own store
    void (*close)(int8_t saves, Store);
    int32_t (*changed)(Store);
    void (*reload)(Store);
    void (*countLogicalNames)(Store, int32_t* count);
    void (*getLogicalName)(Store, int32_t index, char* name, int32_t size);  // index counts from 1
    void (*getInstrument)(Store, const char* logicalName, char* instrument, int32_t size);
    void (*getDriver)(Store, const char* instrument, char* driver, int32_t size);
    void (*getClass)(Store, const char* driver, char* driverClass, int32_t size);
    void (*getPrefix)(Store, const char* driver, char* prefix, int32_t size);
    // Only newer libraries have these.
    int32_t (*countModular)(Store, int32_t* count);
    int32_t (*getModularName)(Store, int32_t index, char* name, int32_t size);  // index counts from 0
    int32_t (*getModularPrefix)(Store, int32_t index, char* prefix, int32_t size);
} gIvi;
static ExtLib_t* gLibrary;  // stays loaded
static Store gStore;

static bool IviIniLoadLibrary() {
    if (gLibrary) return true;
    ExtLib_t* library = nullptr;
    if (LoadExternalLib("libiviconfig_qx.so", &library, nullptr)) return false;
    bool isWhole = true;
    // A function that isn't found is stored as null, so callers can test the optional ones before
    // use. Only a missing needed one rejects the library.
    const auto find = [&](const char* name, auto* function, bool isNeeded) {
        ExtProc found = nullptr;
        if (LoadExternalFunc(name, library, &found)) found = nullptr;
        if (!found && isNeeded) isWhole = false;
        *function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(found);
    };
    find("IviIni_OpenIniFile", &gIvi.open, true);
    find("IviIni_CloseIniFile", &gIvi.close, true);
    find("IviIni_ConfigurationChanged", &gIvi.changed, true);
    find("IviIni_ReloadConfiguration", &gIvi.reload, true);
    find("IviIni_GetNthLogicalName", &gIvi.getLogicalName, true);
    find("IviIni_GetNumberOfLogicalNames", &gIvi.countLogicalNames, true);
    find("IviIni_GetLogicalNameVI", &gIvi.getInstrument, true);
    find("IviIni_GetVIDriver", &gIvi.getDriver, true);
    find("IviIni_GetDriverClass", &gIvi.getClass, true);
    find("IviIni_GetDriverPrefix", &gIvi.getPrefix, true);
    find("IviIni_GetNumberOfModularInstruments", &gIvi.countModular, false);
    find("IviIni_GetModularInstrumentName", &gIvi.getModularName, false);
    find("IviIni_GetModularInstrumentPrefix", &gIvi.getModularPrefix, false);
    // gLibrary is set only for a whole table, so a failed load is tried again on the next call.
    // After an unload gIvi still holds old pointers; they stay unused because gStore can't be set
    // without a whole load.
    if (isWhole)
        gLibrary = library;
    else
        UnloadExternalLib(library);
    return isWhole;
}

bool IviIniOpen() {
    const KeptModes kept;
    // An open store is kept, so opens don't nest and one close ends them all. A negative status
    // counts as failure, whatever was written to gStore.
    if (!gStore && IviIniLoadLibrary() && gIvi.open(nullptr, &gStore) < 0) gStore = nullptr;
    return gStore != nullptr;
}
bool IviIniConfigurationChanged() {
    const KeptModes kept;
    return gStore && gIvi.changed(gStore) != 0;
}
void IviIniReloadConfiguration() {
    const KeptModes kept;
    if (gStore) gIvi.reload(gStore);
}
void IviIniClose() {
    const KeptModes kept;
    if (gStore) gIvi.close(0, gStore);
    gStore = nullptr;
}

template <class Get, class... Key>
static std::string Read(Get get, Key... key) {
    // The zeroed buffer makes a null function, or one that writes nothing, give an empty string.
    // Text is limited to 255 characters plus the final zero.
    char text[kTextSize] = {};
    if (get) get(gStore, key..., text, kTextSize);
    text[kTextSize - 1] = 0;
    return text;
}

std::vector<IVIName> IviIniLogicalNames() {
    const KeptModes kept;
    std::vector<IVIName> names;
    int32_t count = 0;
    if (gStore) gIvi.countLogicalNames(gStore, &count);
    for (int32_t i = 1; i <= count; i++) {
        const std::string name = Read(gIvi.getLogicalName, i);
        // Each lookup feeds the next: logical name, instrument, driver, then class and prefix. A
        // blank result is passed on as an empty key, and the entry is still added.
        const std::string driver = Read(gIvi.getDriver, Read(gIvi.getInstrument, name.c_str()).c_str());
        names.push_back({name, Read(gIvi.getClass, driver.c_str()), Read(gIvi.getPrefix, driver.c_str())});
    }
    return names;
}
std::vector<IVIName> IviIniModularInstruments() {
    const KeptModes kept;
    std::vector<IVIName> names;
    int32_t count = 0;
    if (!gStore || !gIvi.countModular || gIvi.countModular(gStore, &count) < 0) return names;
    // Counts from 0, unlike the logical names: a count of 3 reads 0, 1, 2 here but 1, 2, 3 there.
    for (int32_t i = 0; i < count; i++) {
        const std::string prefix = Read(gIvi.getModularPrefix, i);
        // The prefix also fills driverClass, as the table has no class lookup for modular
        // instruments.
        names.push_back({Read(gIvi.getModularName, i), prefix, prefix});
    }
    return names;
}
