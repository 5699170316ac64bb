// What is saved with a VI, and what its clones have in common with it. Plain values are read and written where they
// are; the functions below stand for what has rules. UI thread only.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/MD5.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXGuid.h"
#include "typedesc/IVITypes.h"

class ObjectTagRegistry;
class TagDataTable;
class VirtualInstrument;

// VIs that call a VI, or that it calls. Borrowed.
class VIList {
public:
    static constexpr int32_t kAtEnd = 0x7fffffff;
    int32_t Find(const VirtualInstrument* vi) const;  // -1 when it is not there
    MgErr Add(VirtualInstrument* vi, int32_t position = kAtEnd);
    void Remove(const VirtualInstrument* vi);
    void RemoveIf(bool (*goes)(const VirtualInstrument*));
    const std::vector<VirtualInstrument*>& All() const { return m_vis; }

private:
    std::vector<VirtualInstrument*> m_vis;
};

// How objects of a panel get and give data on the network. They may exist without having been loaded.
class DataBindings {
public:
    virtual ~DataBindings() = default;
};
struct VIBindings {
    bool Exist() const { return present || loaded; }
    bool present = false;
    std::unique_ptr<DataBindings> loaded;
};

constexpr uint32_t kInlineNever = 0, kInlineAutomatic = 1, kInlineAlways = 2;

// What a VI's file says of it.
struct VISavedSettings {
    uint32_t savedVersion = 0;  // of the program that saved the VI
    uint32_t fileVersion = 0;   // of the file that its code came from
    QXGuidType signatures[4] = {};
    MD5Bytes digest = MD5Of("", 0);
    uint16_t priority = 0;   // 0 to 4, and 5 for subroutines
    int32_t execSystem = 0;  // -1: that of the caller; a file may say anything
    int32_t menuSetting = 0;
    uint16_t savedOptions = 0;                  // 0x2, 0x4 and 0x8
    uint32_t inlineSetting = kInlineAutomatic;  // change it by SetInlineSetting
    uint32_t loadTriple[3] = {};
    int32_t savedWord = -1;
};

class VISettingsRecord final : public IVITypes, public VISavedSettings {
public:
    explicit VISettingsRecord(const LinkIdentity& vi);
    ~VISettingsRecord();
    VISettingsRecord(const VISettingsRecord&) = delete;
    VISettingsRecord& operator=(const VISettingsRecord&) = delete;

    MgErr CopyFrom(const VISettingsRecord& other);  // into a new one, which has no callers, texts and bindings

    LinkIdentity identity;  // of the VI that is no clone
    uint32_t users = 1;     // that VI and its clones

    AutoDSHandle<> settingsResource;  // as it was loaded

    TDImpPtr conPaneType;    // of its connector pane
    TDImpPtr interfaceType;  // the one copy of it that all share
    TDImpPtr thirdType;
    TMTypeList types;
    std::shared_ptr<TMTypeList> sharedTypes;  // of the packed library that it belongs to, in place of its own; or null
    std::map<int32_t, int32_t> graphTypeMap;  // by the number of a diagram
    VIList callers, callees;

    AutoDSHandle<LStrHandle> description;
    AutoPath helpPath;  // null when there is none
    AutoDSHandle<LStrHandle> helpTag, helpDocument;
    uint8_t helpFlagA = 0, helpFlagB = 0;
    int32_t icon = 0;                // an image of its own, when it has been read
    AutoDSHandle<> printRecord;      // null until it has one; see panel/VIPrinting.h
    std::shared_ptr<void> panelLog;  // see panel/PanelLog.h
    VIBindings bindings1, bindings2;
    std::unique_ptr<TagDataTable> tags;             // null until it has one
    std::unique_ptr<ObjectTagRegistry> objectTags;  // the same

    IVITypes* Master() override { return this; }
    uint32_t SavedVersion() const override { return savedVersion; }
    uint64_t Context() const override { return identity.GetContext(); }
    TMTypeList* OwnTypes() override { return &types; }
    TMTypeList* LibraryTypes() override { return sharedTypes.get(); }
    std::string PathText() const override;
};

// The selector is 0 to 3; any other one stands for 0.
const QXGuidType& GetVISignature(const VirtualInstrument& vi, int32_t selector);
void UnsafeSetVISignature(VirtualInstrument& vi, const QXGuidType& signature, int32_t selector);  // 4 changes nothing

void SetInlineSetting(VirtualInstrument& vi, uint32_t setting);  // with its flag; automatic for one that is unknown
void SetInterfaceTypes(VirtualInstrument& vi, const TDImpPtr& type);

MgErr SetGraphTypeMapIndex(VirtualInstrument& vi, int32_t uid, int32_t index);
int32_t GetGraphTypeMapIndex(const VirtualInstrument& vi, int32_t uid);  // -1 for a diagram without one

bool HasHelp(const VirtualInstrument& vi);
MgErr GetHelpPath(const VirtualInstrument& vi, Path out);  // which stays as it is when there is none
MgErr SetHelpPath(VirtualInstrument& vi, Path path);       // null for none

void DisposeSharedData(VirtualInstrument& vi);  // its texts
void DisposeLoadData(VirtualInstrument& vi);    // help and bindings

// How complex the code of a VI is, as users see it: 1 to 10 up to 48000, and no end above.
float CodeSizeToLevel(uint32_t count);
