/*
 * Supplies the preset logging settings of a library and property bags filled from them. One
 * element with the presets is built on the first request and shared by later callers. Each bag
 * gets a document and an element of its own, into which presets are taken by name. The preset
 * database name is derived from the preset path, so a change to how the path is built changes
 * both.
 */
#include "project/LibraryDefaults.h"

#include "libraries/ProjectData.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUtils.h"

std::string DatabaseNameFromPath(const std::string& path) {
    constexpr size_t kLeast = 3, kMost = 128;
    std::string name;
    for (size_t i = 0; i < path.size(); i++) {
        // Only the first backslash of a run can add an underscore, and a run at the end adds none
        // unless it also starts the path: "C:\data\" becomes "C__data", with one underscore for
        // the colon and one for the separator.
        const bool isFirst = !i || path[i - 1] != '\\';
        if (path[i] != '\\') {
            name += isalnum(static_cast<uint8_t>(path[i])) ? path[i] : '_';
        } else if (isFirst && (!i || path.find_first_not_of('\\', i) != std::string::npos)) {
            name += '_';  // one underscore for any number of separators in a row
        }
    }
    // The prefix counts towards both length limits: an empty path gives "DB_", which needs no
    // padding, while "C" is padded to "C__".
    if (name.empty() || !isalpha(static_cast<uint8_t>(name[0]))) name.insert(0, "DB_");
    while (name.size() < kLeast) name += '_';
    return name.substr(0, kMost);
}

static void AddDefaults(CProjectDataItem& to) {
    const auto key = GetLibraryPropertyName;
    const char* const folder = GetProgramFile();
    const std::string path =
        folder ? PathRef(folder, PathRefFormatUnix()).Parent().Append("data").ToString() : std::string();
    constexpr uint32_t kTenYears = 3650;  // in days
    to.SetString(key(kDatabaseComputer), "localhost", false);
    to.SetString(key(kDatabaseName), DatabaseNameFromPath(path), false);
    to.SetString(key(kDatabasePath), path, false);
    to.SetUInt(key(kDataLifespan), kTenYears, false);
    for (const LibraryPropertyIndex isOn :
         {kEnableDataLogging, kUseDataLoggingDatabase, kEnableAlarmsLogging, kAutodeployVariables})
        to.SetBool(key(isOn), true, false);
    to.SetUInt(key(kSaveStatePeriod), 0, false);
    to.SetString(key(kOdbcConnectionString), "", false);
    to.SetString(key(kOdbcDoubleLoggingTableName), "ZD_VARIABLE_NUMERIC", false);
    to.SetString(key(kOdbcBooleanLoggingTableName), "ZD_VARIABLE_BOOL", false);
    to.SetString(key(kOdbcStringLoggingTableName), "ZD_VARIABLE_STRING", false);
    to.SetString(key(kOdbcAlarmLoggingTableName), "ZD_ALARM_EVENTS", false);
}

const CProjectDataItem& GetLibraryDefaults() {
    // Neither the document nor the element is ever deleted, so the returned reference stays valid
    // even while static objects are destroyed at exit.
    static CProjectData& document = *new CProjectData;
    static const CProjectDataItem::Ref& defaults = *new CProjectDataItem::Ref([] {
        const CProjectDataItem::Ref made = CProjectDataItem::Make(&document, kLibraryItem);
        AddDefaults(*made);
        return made;
    }());
    return *defaults;
}

HResult CreateDatabasePropertyBag(ILibraryPropertyBag** out) {
    const auto document = std::make_shared<CProjectData>();
    const CProjectDataItem::Ref element = CProjectDataItem::Make(document.get(), kLibraryItem);
    const CProjectDataItem& defaults = GetLibraryDefaults();
    const auto take = [&](LibraryPropertyIndex index, LibraryPropertyIndex from) {
        const auto found = defaults.GetProperties().find(GetLibraryPropertyName(from));
        if (found != defaults.GetProperties().end())
            element->FindOrAddProperty(GetLibraryPropertyName(index), false).CopyValue(found->second);
    };
    // Relies on the order of the enumerators from kDatabaseComputer to kEnableAlarmsLogging; take
    // skips a setting that has no preset.
    for (uint32_t i = kDatabaseComputer; i <= kEnableAlarmsLogging; i++)
        take(static_cast<LibraryPropertyIndex>(i), static_cast<LibraryPropertyIndex>(i));
    // Alarms go to the same database as the data.
    take(kAlarmDatabaseComputer, kDatabaseComputer);
    take(kAlarmDatabaseName, kDatabaseName);
    take(kAlarmDatabasePath, kDatabasePath);
    return NewLibraryPropertyBag(document, element, out);
}
