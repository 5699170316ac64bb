#include "mgcore/MGAppInterface.h"

#include <atomic>
#include <cstring>

#include "mgcore/ProcessLocations.h"

static std::atomic<MGAppInterface*> gApp;
static char gAppPath[1024];

MGAppInterface* MGApp() {
    return gApp;
}

void MGSetApp(MGAppInterface* app) {
    gApp = app;
}

void MGSetAppPath(const char* path) {
    char library[kProcessPathSize] = "";
    if (!path) {
        GetSharedLibPath(library, gAppPath);
        path = library;
    }
    const size_t length = strnlen(path, sizeof gAppPath - 1);
    memmove(gAppPath, path, length);
    gAppPath[length] = 0;
}

const char* MGGetAppPath() {
    return gAppPath;
}

template <class T>
static T Ask(const MGAppInterface* app, T (MGAppInterface::*query)() const) {
    if (!app) app = gApp;
    return app ? (app->*query)() : T{};
}

uint32_t MGGetAppAPIVersion(const MGAppInterface* app) {
    return Ask(app, &MGAppInterface::GetAppAPIVersion);
}
uint32_t MGGetAppEditorVersion(const MGAppInterface* app) {
    return Ask(app, &MGAppInterface::GetAppEditorVersion);
}
int32_t MGGetIsTopLevel(const MGAppInterface* app) {
    return Ask(app, &MGAppInterface::IsTopLevel);
}
int32_t MGGetIsBoundApp(const MGAppInterface* app) {
    return Ask(app, &MGAppInterface::IsBoundApp);
}
int32_t MGGetIsRunTime(const MGAppInterface* app) {
    return Ask(app, &MGAppInterface::IsRunTime);
}
int32_t MGGetIsFullFeatureRunTime(const MGAppInterface* app) {
    return Ask(app, &MGAppInterface::IsFullFeatureRunTime);
}
