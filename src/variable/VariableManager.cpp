/*
 * Finds the type that fits a variable's packs, keeps the registered variables and deployment
 * providers, and moves variables into and out of a project's property bags. The service creates
 * the manager that Instance then hands out; types are made on first request and kept. Registered
 * variables are constant snapshots that are replaced whole, so a reader can go on using the one it
 * got. One mutex guards types, variables and providers, while the packs and the broken type are
 * fixed after construction and read without it.
 */
#include "variable/VariableManager.h"

#include <algorithm>

#include "libraries/BytesProperty.h"
#include "libraries/ProjectDataItem.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/OldTD.h"
#include "variable/EngineLibraries.h"
#include "variable/Industrial.h"
#include "variable/NetworkVariable.h"
#include "variable/RealTimeVariables.h"
#include "variable/RunTimeInterface.h"
#include "variable/Status.h"
#include "variable/TypeHandles.h"
#include "variable/dynamic/BrowseCache.h"
#include "variable/dynamic/HTTPTransport.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/RefnumMap.h"

namespace zd::variable {

namespace {

constexpr uint32_t kRunningSettings = 0x22308000;  // settings of this version and later need no upgrade

// Null before the service's Initialize and after its Uninitialize; Instance throws then.
std::atomic<VariableManager*> gManager;

template <class Type>
VarTypeBase::Ptr Make(const FeaturePackList& required, const FeaturePackList& optional) {
    return std::make_shared<Type>(required, optional);
}

// A variable type: the packs that its variables must carry, and whether they may also carry the packs for real-time
// networks. All types allow the common packs.
struct TypeRow {
    const char* name;
    VarTypeBase::Ptr (*make)(const FeaturePackList& required, const FeaturePackList& optional);
    std::vector<const char*> required;
    bool isMatched = true;  // false: the type is found only by its name, not by a variable's packs
    bool allowsNetwork = false;
};
// A list of packs fits one row at most, so the order has no effect on matching. The last two rows
// need the same packs as Network and RTNetwork, which is why they are found by name alone.
const TypeRow kTypes[] = {
    {"Global", Make<Global>, {"Global"}},
    {"Network", Make<Shared>, {"Network"}},
    {"RTGlobal", Make<RTGlobal>, {"Global", "Real-Time Features"}},
    {"RTNetwork", Make<RTShared>, {"Network", "Real-Time Features"}},
    {"Time-Triggered", Make<Deterministic_Shared>, {"Time-Triggered"}, true, true},
    {"Industrial", Make<IndustrialVarType>, {"Industrial"}, true, true},
    {"File", Make<File>, {"File"}},
    {"VBX", Make<VBX>, {"VBX"}},
    {"PEMSONetwork", Make<PEMSOShared>, {"Network"}, false},
    {"RTPEMSONetwork", Make<RTPEMSOShared>, {"Network", "Real-Time Features"}, false},
};
constexpr const char* kCommonPacks[] = {"Alarming", "Description", "Initial Value",  "Logging",
                                        "Scaling",  "Security",    "Update Deadband"};
constexpr const char* kNetworkPacks[] = {"Real-Time Features", "Network"};

template <class Names>
bool Has(const Names& names, const std::string& name) {
    return std::any_of(std::begin(names), std::end(names),
                       [&](const std::string& one) { return StdStringCaseEqual(one, name); });
}

// Each required pack must be there and each carried pack allowed. Global with Logging fits the row
// Global; with Real-Time Features added, that row refuses and RTGlobal fits. An unknown pack or an
// empty list fits no row.
bool Matches(const TypeRow& row, const std::vector<std::string>& packs) {
    const auto isCarried = [&](const char* name) { return Has(packs, name); };
    const auto isAllowed = [&](const std::string& name) {
        return Has(row.required, name) || Has(kCommonPacks, name) || (row.allowsNetwork && Has(kNetworkPacks, name));
    };
    return row.isMatched && std::all_of(row.required.begin(), row.required.end(), isCarried) &&
           std::all_of(packs.begin(), packs.end(), isAllowed);
}

}  // namespace

struct VariableManager::State {
    struct Entry {
        VariablePtr variable;
        uint32_t references;
    };
    FeaturePackList packs;
    const VarTypeBase::Ptr broken = std::make_shared<BrokenVarType>();

    mutable std::mutex mutex;  // guards the following; no other lock is taken while it is held
    std::map<std::string, VarTypeBase::Ptr, NameLess> types;
    pemso::RefnumMap<Entry> variables;
    std::map<std::string, std::shared_ptr<IDeploymentProvider>, NameLess> providers;
};

VariableManager::VariableManager() : m_state(new State) {
    m_state->packs = MakeFeaturePacks();
}
VariableManager::~VariableManager() {
    const FeaturePackList packs = std::move(m_state->packs);
    // The manager's types go before the packs they point to.
    m_state->types.clear();
    for (const FeaturePackBase* const pack : packs) delete pack;
}

VariableManager& VariableManager::Instance() {
    VariableManager* const manager = gManager;
    if (!manager) ZDThrow(pemso::exception::InitializationFailure());
    return *manager;
}

VarTypeBase::Ptr VariableManager::GetBrokenType() const {
    return m_state->broken;
}

VarTypeBase::Ptr VariableManager::GetVarType(const std::string& name) {
    const auto row = std::find_if(std::begin(kTypes), std::end(kTypes),
                                  [&](const TypeRow& one) { return StdStringCaseEqual(one.name, name); });
    if (row == std::end(kTypes)) {
        DbgMsg(kDWarn) << "Unknown variable config type.";
        return m_state->broken;
    }
    {
        const std::lock_guard lock(m_state->mutex);
        const auto known = m_state->types.find(name);
        if (known != m_state->types.end()) return known->second;
    }
    // The type is built without the mutex, which must not be held while other code takes locks.
    // Two threads may therefore build the same type; emplace keeps the first, and both get that
    // one.
    FeaturePackList required, optional;
    for (const char* const pack : row->required) required.push_back(&GetFeaturePack(pack));
    for (const char* const pack : kCommonPacks) optional.push_back(&GetFeaturePack(pack));
    if (row->allowsNetwork)
        for (const char* const pack : kNetworkPacks) optional.push_back(&GetFeaturePack(pack));
    try {
        VarTypeBase::Ptr type = row->make(required, optional);
        const std::lock_guard lock(m_state->mutex);
        return m_state->types.emplace(name, std::move(type)).first->second;
    } catch (const pemso::exception::Exception&) {  // the type's library is missing
        // The failure isn't stored, so a later call tries to build the type again.
        return m_state->broken;
    }
}

VarTypeBase::Ptr VariableManager::MatchVarType(const std::vector<std::string>& packs) {
    for (const TypeRow& row : kTypes)
        if (Matches(row, packs)) return GetVarType(row.name);
    // No match gives the broken type rather than null, so CacheVariable::UpdateVarType can use the
    // result unchecked.
    return m_state->broken;
}

const FeaturePackBase* VariableManager::FindFeaturePack(const std::string& name) const {
    for (const FeaturePackBase* const pack : m_state->packs)
        if (StdStringCaseEqual(pack->GetName(), name)) return pack;
    return nullptr;
}
const FeaturePackBase& VariableManager::GetFeaturePack(const std::string& name) const {
    const FeaturePackBase* const pack = FindFeaturePack(name);
    if (!pack) ZDThrow(pemso::exception::NotFound());
    return *pack;
}

void VariableManager::mutateVariableAttributes(uint32_t version, Variable* variable) const {
    if (version == kRunningSettings) return;
    // A copy, because a pack's upgrade gets the variable to change and could alter the list under
    // the loop.
    const std::vector<std::string> names = variable->GetFeaturePacks();
    for (const std::string& name : names) {
        if (const FeaturePackBase* const pack = FindFeaturePack(name))
            pack->mutateAttributes(version, variable);
        else
            DbgMsg(kDWarn) << "VariableManager::mutateVariableAttributes couldn't find featurePack " << name.c_str();
    }
}

MgErr VariableManager::Validate(const CacheVariable& variable) const {
    const VarTypeBase::Ptr& type = variable.GetVarType();
    // Comparing pointers is enough, as failed lookups hand out the same broken object. A default
    // CacheVariable has no type at all and is refused by the first test.
    const bool isValid = type && type != m_state->broken && type->IsDataTypeSupported(variable.GetDataType());
    return isValid && !variable.GetName().empty() ? kErrNone : MgErr{kErrBadVariable};
}

MgErr VariableManager::ValidateAttributes(const Variable& variable) const {
    // Stops at the first pack that objects and returns its code. Names of unknown packs are passed
    // over.
    for (const std::string& name : variable.GetFeaturePacks()) {
        const FeaturePackBase* const pack = FindFeaturePack(name);
        int32_t code = kErrNone;
        if (pack && !pack->validateAttributes(variable, &code)) return code;
    }
    return kErrNone;
}

// A Global variable of type double, still without a name. A CacheVariable made from it before it
// gets one has the broken type, since Validate refuses empty names.
Variable VariableManager::NewVariable() const {
    Variable variable;
    if (const MgErr err = variable.SetDataType(GetFloat64TDR())) ThrowMgErr(err, "VariableManager::NewVariable");
    variable.AddFeaturePack("Global");
    variable.SetVarTypeName("Global");
    variable.SetAttribute("Global:EnableTimestamp", "False");
    return variable;
}

uint32_t VariableManager::Register(const Variable& variable) {
    // Made before locking: the constructor matches the type through GetVarType, which takes the
    // same mutex, so the thread would wait for itself.
    const auto added = std::make_shared<const CacheVariable>(variable);
    const std::lock_guard lock(m_state->mutex);
    return m_state->variables.Add({added, 1});
}
VariableManager::VariablePtr VariableManager::GetVariable(uint32_t handle) const {
    // The shared pointer keeps this snapshot alive even if another thread replaces or releases the
    // entry.
    const std::lock_guard lock(m_state->mutex);
    return m_state->variables.Get(handle).variable;
}
void VariableManager::Replace(uint32_t handle, const CacheVariable& variable) {
    VariablePtr changed = std::make_shared<const CacheVariable>(variable);
    const std::lock_guard lock(m_state->mutex);
    // The old variable ends up in changed and is let go after the lock is released; a reader that
    // still holds it keeps it alive. The reference count isn't touched.
    m_state->variables.Get(handle).variable.swap(changed);
}
void VariableManager::AddRef(uint32_t handle) {
    const std::lock_guard lock(m_state->mutex);
    m_state->variables.Get(handle).references++;
}
bool VariableManager::Release(uint32_t handle) {
    VariablePtr last;  // disposed of after the lock is released
    const std::lock_guard lock(m_state->mutex);
    State::Entry& entry = m_state->variables.Get(handle);
    // With two references, the first call answers false and leaves the entry; the second brings
    // the count to 0, removes the entry and answers true.
    if (--entry.references) return false;
    last.swap(entry.variable);
    m_state->variables.Remove(handle);
    return true;
}

void VariableManager::RegisterProvider(const std::string& key, std::shared_ptr<IDeploymentProvider> provider) {
    const std::lock_guard lock(m_state->mutex);
    // A second provider under a key replaces the first, which leaves with the parameter, after the
    // lock is released.
    m_state->providers[key].swap(provider);
}
std::shared_ptr<IDeploymentProvider> VariableManager::FindProvider(const std::string& key) const {
    const std::lock_guard lock(m_state->mutex);
    const auto found = m_state->providers.find(key);
    return found == m_state->providers.end() ? nullptr : found->second;
}

class VariableService final : public RefcountedServiceObject_T<VariableService> {
    const char* GetName() const override { return "Variable"; }
    MgErr Initialize() override {
        // The manager is in place before the run-time interfaces are registered, and Uninitialize
        // takes them down in the opposite order. An exception in a step leaves as an error code.
        return TryMgErr([] {
            OpenEngineLibraries();
            gManager = new VariableManager;
            RegisterRunTimeInterfaces();
        });
    }
    MgErr Uninitialize() override {
        DisposeRunTimeInterfaces();
        // Cleared before the manager is destroyed, so Instance throws from here on rather than
        // handing out a dying object.
        delete gManager.exchange(nullptr);
        dynamic::CloseBrowseCache();
        dynamic::CloseHTTPTransport();
        CloseEngineLibraries();
        return kErrNone;
    }
};

// ---- Property bags. Each setting has its own name there, beside the properties that all variables have.

static constexpr const char kNameProperty[] = "name", kTypeProperty[] = "type", kPacksProperty[] = "featurePacks",
                            kDataTypeProperty[] = "typeDesc", kVersionProperty[] = "version";

// Blanks aren't trimmed. For "Network,Real-Time Features" the comma at 7 ends the first name, and
// as there is no second comma, the size, 26, ends the other. An empty text gives no names, a
// doubled comma an empty one.
static std::vector<std::string> SplitNames(const std::string& text) {
    std::vector<std::string> names;
    for (size_t begin = 0; begin < text.size();) {
        const size_t end = std::min(text.find(',', begin), text.size());
        names.push_back(text.substr(begin, end - begin));
        begin = end + 1;
    }
    return names;
}

// Reads the type's record, an array of bytes or of 16-bit words.
static TDImpPtr ReadDataType(const std::string& property) {
    // The length is passed on as an int32_t, which a larger size would overflow.
    if (property.size() > INT32_MAX) ThrowMgErr(kErrBadArg, "ReadDataType");
    QxVariant* read = nullptr;
    MgErr err =
        QxVariantUnFlattenExp(&read, property.data(), static_cast<int32_t>(property.size()), kRunningVersion, 0);
    const std::unique_ptr<QxVariant> value(read);
    TDImpPtr type;
    // The form in 16-bit words is converted from its handle at once; a byte array takes the longer
    // way below.
    if (value && !value->Type().CmpTD(GetInt16ArrayTDR())) {
        QXTypeDescriptorHdlToTDR(&type, *static_cast<UHandle*>(value->Data()), 0);
        if (type.IsVoid()) ThrowMgErr(kErrBadFlattened, "ReadDataType");
        return type;
    }
    std::string bytes;
    if (!err) err = BytesFromProperty(property, &bytes);
    std::vector<uint8_t> record(bytes.begin(), bytes.end());
    // Works on the record in place, hence the copy in a vector.
    if (!err) err = StandardizeOldTD(record.data(), kOldTDToNative, kRunningSettings, record.size());
    if (err) ThrowMgErr(err, "ReadDataType");
    return ConvertOldTDToTDR(record.data(), 0, kRunningSettings, record.size());
}

Variable PropertyBagToVariable(const CProjectDataItem& bag) {
    Variable variable;
    std::string text;
    if (!bag.GetString(kNameProperty, &text)) variable.SetName(text);
    if (!bag.GetString(kTypeProperty, &text)) variable.SetVarTypeName(text);
    if (!bag.GetString(kPacksProperty, &text)) variable.SetFeaturePacks(SplitNames(text));
    if (!bag.GetBin(kDataTypeProperty, &text))
        if (const MgErr err = variable.SetDataType(ReadDataType(text))) ThrowMgErr(err, "PropertyBagToVariable");
    // The colon tells settings from the common properties. Values that GetString can't deliver are
    // left out.
    for (const std::string& name : bag.EnumPropertyNames())
        if (name.find(':') != std::string::npos && !bag.GetString(name, &text)) variable.SetAttribute(name, text);
    return variable;
}

// Settings are texts. Programs keep values of other types beside them, under names that may have a colon, too.
static void WriteAttributes(const Variable& variable, CProjectDataItem* bag) {
    for (const std::string& name : bag->EnumPropertyNames()) {
        const bool isSetting = name.find(':') != std::string::npos && bag->GetPropertyType(name) == kStrProp;
        // Drops settings the variable no longer has, such as those removed by a pack's upgrade;
        // otherwise they would come back at the next reading.
        if (isSetting && !variable.FindAttribute(name)) bag->RemoveProperty(name);
    }
    for (const auto& [key, text] : variable.GetAttributes()) bag->SetString(key, text, true);
}

void DataTypeToPropertyBag(const Variable& variable, CProjectDataItem* bag) {
    // Goes the way of ReadDataType's byte form backwards: native record, standard form, then the
    // property's encoding. The bag isn't touched before all three succeed.
    std::vector<uint8_t> record;
    MgErr err = WriteOldTDRecord(variable.GetDataType(), kRunningSettings, 0, &record);
    if (!err) err = StandardizeOldTD(record.data(), kOldTDToStandard, kRunningSettings, record.size());
    std::string type;
    if (!err) err = PropertyFromBytes(std::string(record.begin(), record.end()), &type);
    if (err) ThrowMgErr(err, "DataTypeToPropertyBag");
    bag->SetBin(kDataTypeProperty, type, true);
}

void VariableToPropertyBag(const Variable& variable, CProjectDataItem* bag) {
    // Comes first since it throws for a type that can't be written, and the bag then still holds
    // its old contents.
    DataTypeToPropertyBag(variable, bag);
    std::string packs;
    for (const std::string& name : variable.GetFeaturePacks()) packs += (packs.empty() ? "" : ",") + name;
    bag->SetString(kNameProperty, variable.GetName(), false);
    bag->SetString(kTypeProperty, variable.GetVarTypeName(), true);
    bag->SetString(kPacksProperty, packs, true);
    bag->SetUInt(kVersionProperty, kRunningSettings, true);
    WriteAttributes(variable, bag);
}

void MutatePropertyBag(CProjectDataItem* bag, uint32_t version) {
    uint32_t stored = version;
    bag->GetUInt(kVersionProperty, &stored);
    if (stored == version) return;
    Variable variable = PropertyBagToVariable(*bag);
    VariableManager::Instance().mutateVariableAttributes(stored, &variable);
    // Only the settings and the version are written back.
    WriteAttributes(variable, bag);
    // Stamped last, so an upgrade that throws leaves the old version in the bag and is run again
    // next time.
    bag->SetUInt(kVersionProperty, version, true);
}

}  // namespace zd::variable

IServiceObject* GetVariableService() {
    return zd::variable::VariableService::Instance();
}
