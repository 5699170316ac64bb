// Collects the messages and conflicts that the copy framework reports while items are copied.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "project/CopyModel.h"
#include "project/ItemIdentifiers.h"

struct CopyReportEntry {
    uint32_t level;  // 2: an error; the text is marked as an error, too
    std::string text;
};
struct CopyConflictPair {
    ItemIdentifier first, second;
};

// Belongs to the copy operation: references of the framework don't keep it alive.
class CPocoManagerObserver final : public IpcObserver, public IpcReport {
public:
    std::vector<CopyReportEntry> messages;
    std::vector<CopyConflictPair> conflicts;
    std::function<void(const std::string&)> onMessage;  // called with each message as it arrives; may be empty

    HResult QueryInterface(const InterfaceId& id, void** out) override;
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    HResult Observer3() override { return kHResultOK; }
    HResult Observer4() override { return kHResultOK; }
    HResult Observer5() override { return kHResultOK; }
    HResult Observer6() override { return kHResultOK; }
    HResult AddConflict(const CZDIM* first, uint64_t, const CZDIM* second) override;
    HResult AddMessage(const wchar_t* text) override { return Add(0, text); }
    HResult Report(uint32_t level, const wchar_t* text) override { return Add(level, text); }

private:
    HResult Add(uint32_t level, const wchar_t* text);
};
