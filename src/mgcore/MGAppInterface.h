// The managers' questions to the application that contains them. The application installs its single object before the
// managers start; any thread may call the functions.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Application.h"

// The order of the virtual functions is fixed.
class MGAppInterface {
public:
    virtual ~MGAppInterface() = default;
    virtual const char* GetProductName() const = 0;
    virtual const char* GetProductPrefix() const = 0;
    virtual uint32_t GetAppAPIVersion() const = 0;  // stamped on flattened data and protocol greetings
    virtual uint32_t GetAppEditorVersion() const = 0;
    virtual const char* GetVersionString() const = 0;
    virtual const char* GetBaseVersionString() const = 0;
    virtual const char* GetVersionYear() const = 0;  // a part of the names of configuration folders
    virtual const char* GetReleaseYear() const = 0;
    virtual const char* GetSecondAppName() const = 0;
    virtual const char* GetAppName() const = 0;  // also used for the names of configuration files and logs
    virtual const char* GetAppModDate() const = 0;
    virtual bool IsTopLevel() const = 0;
    virtual bool IsBoundApp() const = 0;
    virtual bool IsRunTime() const = 0;
    virtual bool IsFullFeatureRunTime() const = 0;
    // True: process memory is locked, and settings have the defaults of real-time targets.
    virtual bool IsRealTime() const = 0;
    virtual bool QueryFlagReserved() const = 0;
    virtual bool UsesConfiguredAppPath() const = 0;  // only called for real-time applications
    virtual MgErr GetAppString(int32_t index, PStr buffer, ConstPStr defaultText) = 0;  // buffer has 256 bytes
    virtual char* GetLanguage() = 0;                                                    // may be written to
    virtual const char* GetEmptyString() = 0;
    virtual void SendPendingRTMessages() = 0;
    virtual bool HasPendingRTWork() = 0;
    virtual void RunUIExecQueue(int32_t mode) = 0;
    virtual int32_t GetUIExecIdleState() = 0;  // always 0, and nobody asks
    virtual bool HasPendingNetworkWork() = 0;
    virtual void DoPendingNetworkWork() = 0;
    virtual uint32_t GetAppResFile() = 0;  // reference number of the application's resource file; 0 without one
    virtual MgErr QueryStatusReserved() = 0;
    virtual void* GetAppSettingsWord() = 0;
};

MGAppInterface* MGApp();             // null before MGSetApp
void MGSetApp(MGAppInterface* app);  // app must outlive the managers

// Sets the application's file. A stand-alone program passes its own path; null stands for the engine's own library. The
// libraries that the engine loads lie in the same folder. Keeps 1023 bytes.
void MGSetAppPath(const char* path);
const char* MGGetAppPath();
