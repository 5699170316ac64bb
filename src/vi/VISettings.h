// The settings that are saved with a VI, and that its clones share. Plain values are read and written directly; for
// those with rules there are functions below. UI thread only.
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

// The callers or the callees of a VI. Borrowed.
class VIList {
public:
    static constexpr int32_t kAtEnd = 0x7fffffff;
    int32_t Find(const VirtualInstrument* vi) const;  // -1 when the VI isn't in the list
    MgErr Add(VirtualInstrument* vi, int32_t position = kAtEnd);
    void Remove(const VirtualInstrument* vi);
    void RemoveIf(bool (*goes)(const VirtualInstrument*));
    const std::vector<VirtualInstrument*>& All() const { return m_vis; }

private:
    std::vector<VirtualInstrument*> m_vis;
};

// The connections of a panel's objects to data on the network. They may exist without having been loaded.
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

// Settings that the VI's file contains.
struct VISavedSettings {
    uint32_t savedVersion = 0;  // the version of the program that saved the VI
    uint32_t fileVersion = 0;   // the version of the file with the VI's code
    QXGuidType signatures[4] = {};
    MD5Bytes digest = MD5Of("", 0);
    uint16_t priority = 0;   // 0 to 4, and 5 for subroutines
    int32_t execSystem = 0;  // -1: the caller's execution system; files may say anything
    int32_t menuSetting = 0;
    uint16_t savedOptions = 0;                  // bits 0x2, 0x4 and 0x8
    uint32_t inlineSetting = kInlineAutomatic;  // use SetInlineSetting to change it
    uint32_t loadTriple[3] = {};
    int32_t savedWord = -1;
};

class VISettingsRecord final : public IVITypes, public VISavedSettings {
public:
    explicit VISettingsRecord(const LinkIdentity& vi);
    ~VISettingsRecord();
    VISettingsRecord(const VISettingsRecord&) = delete;
    VISettingsRecord& operator=(const VISettingsRecord&) = delete;

    MgErr CopyFrom(const VISettingsRecord& other);  // for new records; leaves out callers, texts and bindings

    LinkIdentity identity;  // the name of the master
    uint32_t users = 1;     // how many VIs share the record: the master and its clones

    AutoDSHandle<> settingsResource;  // the resource that the settings were loaded from

    TDImpPtr conPaneType;    // the type of the VI's connector pane
    TDImpPtr interfaceType;  // the shared copy of this type
    TDImpPtr thirdType;
    TMTypeList types;
    std::shared_ptr<TMTypeList> sharedTypes;  // the types of the VI's packed library, used instead of its own; or null
    std::map<int32_t, int32_t> graphTypeMap;  // type indexes of the diagrams, by their numbers
    VIList callers, callees;

    AutoDSHandle<LStrHandle> description;
    AutoPath helpPath;  // null when the VI has no help
    AutoDSHandle<LStrHandle> helpTag, helpDocument;
    uint8_t helpFlagA = 0, helpFlagB = 0;
    int32_t icon = 0;                // the VI's own icon, once it has been read
    AutoDSHandle<> printRecord;      // null when the VI has none; see panel/VIPrinting.h
    std::shared_ptr<void> panelLog;  // see panel/PanelLog.h
    VIBindings bindings1, bindings2;
    std::unique_ptr<TagDataTable> tags;             // null when the VI has none
    std::unique_ptr<ObjectTagRegistry> objectTags;  // null when the VI has none

    IVITypes* Master() override { return this; }
    uint32_t SavedVersion() const override { return savedVersion; }
    uint64_t Context() const override { return identity.GetContext(); }
    TMTypeList* OwnTypes() override { return &types; }
    TMTypeList* LibraryTypes() override { return sharedTypes.get(); }
    std::string PathText() const override;
};

// selector: 0 to 3; other numbers count as 0.
const QXGuidType& GetVISignature(const VirtualInstrument& vi, int32_t selector);
void UnsafeSetVISignature(VirtualInstrument& vi, const QXGuidType& signature, int32_t selector);  // 4: does nothing

void SetInlineSetting(VirtualInstrument& vi, uint32_t setting);  // also sets the flag; unknown settings mean automatic
void SetInterfaceTypes(VirtualInstrument& vi, const TDImpPtr& type);

MgErr SetGraphTypeMapIndex(VirtualInstrument& vi, int32_t uid, int32_t index);
int32_t GetGraphTypeMapIndex(const VirtualInstrument& vi, int32_t uid);  // -1 when the diagram has no index

bool HasHelp(const VirtualInstrument& vi);
MgErr GetHelpPath(const VirtualInstrument& vi, Path out);  // without a help path, out stays as it is
MgErr SetHelpPath(VirtualInstrument& vi, Path path);       // path null: removes the help path

void DisposeSharedData(VirtualInstrument& vi);  // frees the VI's texts
void DisposeLoadData(VirtualInstrument& vi);    // frees its help and its bindings

// The complexity of a VI's code for users: from 1 to 10 for a size up to 48000, and more above that.
float CodeSizeToLevel(uint32_t count);
