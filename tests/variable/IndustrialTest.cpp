// Programs on a controller: they reach its I/O variables by nodes and by URL, and see to its engine.
#include "variable/Industrial.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "archives/DefaultPaths.h"
#include "data/StartWaveforms.h"
#include "execsys/DSHeader.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"
#include "qxrt/DynamicVariables.h"
#include "qxrt/Variables.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "variable/IndustrialPack.h"
#include "variable/NodeRoutines.h"
#include "variable/Status.h"
#include "variable/UtilityInterface.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/DynamicRoutines.h"

namespace {

using namespace zd::variable;
using namespace zd::variable::dynamic;
namespace fs = std::filesystem;

// Keeps a shared library of the tests folder loaded for as long as the object lives, so that tests
// can fetch its exported functions with dlsym through handle. The folder is found from the running
// executable, which makes the tests independent of the working directory.
struct Library {
    explicit Library(const char* name) {
        const fs::path folder = fs::read_symlink("/proc/self/exe").parent_path() / "tests";
        // RTLD_NOW resolves the symbols during loading, so a missing one shows up here with the
        // text of dlerror and not at some later call.
        handle = dlopen((folder / name).c_str(), RTLD_NOW);
        EXPECT_TRUE(handle) << dlerror();
    }
    ~Library() { dlclose(handle); }
    void* handle;
};

// Sets up a controller's surroundings: the paths, then the thread, occurrence and variable
// services. The libraries are members, so they are loaded before the constructor's body runs and
// closed after the destructor's body, which means that they outlast the services.
class IndustrialThreadTest : public ConfigTest {
protected:
    IndustrialThreadTest() {
        MGSetAppPath((fs::read_symlink("/proc/self/exe").parent_path() / "tests/qxrt").c_str());
        const fs::path shared = folder / "share/DeploymentFramework";
        fs::create_directories(shared);
        // The deployment library is reached through a link in the test's own share folder. A test
        // can therefore take it away without touching the real file.
        fs::create_symlink(fs::read_symlink("/proc/self/exe").parent_path() / "tests/libzddp_target_end.so",
                           shared / "libzddp_target_end.so");
        // This must come before InitDefaultPaths, so that the default paths lead into the folder
        // of this test.
        setenv("ZD_SHARED_PATH", (folder / "share").c_str(), 1);
        EXPECT_EQ(0, InitDefaultPaths());
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetVariableService()->Acquire());
    }
    // Takes everything down in the reverse order of the constructor. The deployment end is stopped
    // first, while the services are still held, whether or not the test has started it.
    ~IndustrialThreadTest() override {
        Utility().StopDeploymentTargetEnd(0, 0, 0, 0, 0, 0);
        GetVariableService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
        ForgetDefaultPaths();
        unsetenv("ZD_SHARED_PATH");
        MGSetAppPath(nullptr);
    }
    static UtilityInterface& Utility() { return *static_cast<UtilityInterface*>(zd_variable_GetUtilityInterface()); }

    // Opens a URL in two steps: the tag is resolved to a leaf class and a resolved name, then the
    // open routine that suits this leaf gets both. If the first step fails, its error is returned
    // and *refnum stays as it was.
    MgErr Open(const std::string& url, const char* className, uint32_t* refnum) {
        LongText tag(url), leaf, resolved;
        uint32_t context = 0, isRemote = 7;
        const MgErr err = zd_variable_dynamic_TagLeafClassForTag(tag.Var(), className, &context, leaf.Var(),
                                                                 resolved.Var(), &isRemote, nullptr, nullptr);
        if (err) return err;
        uint64_t session = 0;
        // The engine has an open routine of its own. Other leaf classes, Variable as well as
        // VariableObject, go through the one for variable objects.
        const bool isEngine = leaf.Str() == "IOVariableEngine";
        const MgErr opened =
            (isEngine ? zd_variable_dynamic_IOVariableEngine_TagOpen : zd_variable_dynamic_VariableObject_TagOpen)(
                nullptr, leaf.Get(), resolved.Get(), &session);
        *refnum = static_cast<uint32_t>(session);
        return opened;
    }

    StartTypes m_types;
    StartWaveforms m_waveforms;
    Library m_runtime{"libzdqxicv_runtime.so"}, m_engine{"libzdqxce.so"}, m_scan{"libzdScanEngineConfigIntf.so"};
};

// A program whose values have the types.
class Program {
public:
    // Adds the types in the given order, and callers then name a type by its position. With
    // {Float64, array}, a callback gets 0 for a single number and 1 for the array.
    explicit Program(const std::vector<TDImpPtr>& types) {
        uint32_t index;
        for (const TDImpPtr& type : types) EXPECT_EQ(0, m_map.AddTD(type, 0, &index));
        // aligned_alloc wants a size that is a multiple of the alignment, so the size is rounded
        // up to 64: 130 bytes, for example, would give 193 / 64 * 64 = 192.
        const size_t bytes = (sizeof(DSHeader) + 63) / 64 * 64;
        // The header starts as zeroed raw memory and no constructor runs, which is why the
        // destructor uses free and not delete.
        m_header = static_cast<DSHeader*>(std::memset(std::aligned_alloc(64, bytes), 0, bytes));
        m_header->typeMap = &m_map;
    }
    ~Program() { std::free(m_header); }
    // A copy would free the same header a second time.
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;
    DSHeader* Get() const { return m_header; }

private:
    DSTM m_map;
    DSHeader* m_header;
};

// As compiled code does it for a node, from loading to unloading.
class IONode {
public:
    // Links the node, creates it, gives it its industrial data and reserves it. Each step needs
    // the result of the one before, and the destructor undoes them backwards. The program is kept
    // by reference, so it must outlive the node.
    IONode(const Program& program, const char* url, bool isElsewhere, uint32_t option, const char* configuration)
        : m_program(program), m_configuration(configuration) {
        uint8_t config[28] = {};
        // This byte marks a point of another controller. With it set, isLocal becomes 0 and the
        // delegate is a node of the real-time network interface, as the test of the nodes checks.
        config[14] = isElsewhere;
        config[16] = 8;
        EXPECT_EQ(0, LinkVariableNode(1, kIndustrialInterface, GetFloat64TDR(), url, config, sizeof config, &m_info));
        // The routine takes the address of a 64-bit word that holds the text's handle. The text is
        // a member, so the handle stays valid until the node is gone.
        const auto text = reinterpret_cast<uint64_t>(m_configuration.Get());
        EXPECT_EQ(0, NewVariableNode(0, 0, option, &text, m_info, &m_node));
        EXPECT_EQ(0, CreateIndustrialNodeData(m_node, &delegate, &isLocal));
        EXPECT_EQ(0, ReserveVariable(program.Get(), 0, m_node));
    }
    ~IONode() {
        EXPECT_EQ(0, UnreserveVariable(m_program.Get(), 0, m_node));
        EXPECT_EQ(0, DisposeIndustrialNodeData(m_node));
        EXPECT_EQ(0, DisposeVariableNode(m_node));
        UnlinkVariableNode(m_info);
    }
    IONode(const IONode&) = delete;
    IONode& operator=(const IONode&) = delete;
    // Reads and writes go to the delegate, while reserving and disposing use the node itself.
    MgErr Read(double* value) { return ReadVariable(m_program.Get(), 0, delegate, value, nullptr, &failed, 0); }
    MgErr Write(double value) { return WriteVariable(m_program.Get(), 0, delegate, &value, &failed, 0); }

    VariableNode* delegate = nullptr;
    // The 7 here and in failed is a value that the tests don't expect, so a result that was never
    // stored can't pass for a 0 or 1.
    uint8_t isLocal = 7;
    uint32_t failed = 7;

private:
    const Program& m_program;
    LongText m_configuration;
    const RunTimeInfo* m_info = nullptr;
    VariableNode* m_node = nullptr;
};

// kRunsOrRefused stands for two outcomes: a refused file, after which nothing runs, and a second
// start while the first still runs. IsDeploymentTargetEndRunning tells them apart.
TEST_F(IndustrialThreadTest, TheEndOfTheDeploymentStartsOnce) {
    EXPECT_EQ(UtilityInterface::kRunsOrRefused, Utility().StartDeploymentTargetEnd("refused.xml"));
    EXPECT_FALSE(Utility().IsDeploymentTargetEndRunning());
    EXPECT_EQ(UtilityInterface::kStarted, Utility().StartDeploymentTargetEnd(nullptr));
    EXPECT_EQ(UtilityInterface::kRunsOrRefused, Utility().StartDeploymentTargetEnd(nullptr));
    EXPECT_TRUE(Utility().IsDeploymentTargetEndRunning());
    Utility().StopDeploymentTargetEnd(1, 2, 3, 4, 5, 6);
    EXPECT_FALSE(Utility().IsDeploymentTargetEndRunning());
    // remove_all deletes the link and not the library behind it. The end was stopped just before,
    // so the next start really tries to load and answers kFailed instead of kRunsOrRefused.
    fs::remove_all(folder / "share/DeploymentFramework");
    EXPECT_EQ(UtilityInterface::kFailed, Utility().StartDeploymentTargetEnd(nullptr));
}

TEST_F(IndustrialThreadTest, NodesReadAndWriteThePointsOfTheirController) {
    const Program program({GetFloat64TDR()});
    double value = -1;
    {
        // A node can be created and reserved before the engine runs, as the constructor's own
        // checks show. The missing engine is reported by the read, which also sets failed.
        IONode early(program, "\\\\.\\Mod1\\AI0", false, 0, "");
        EXPECT_EQ(kErrNoControlEngine, early.Read(&value));
        EXPECT_EQ(1u, early.failed);
    }
    ASSERT_EQ(UtilityInterface::kStarted, Utility().StartDeploymentTargetEnd(nullptr));
    // Three of these nodes name the same point and differ in option or configuration text.
    // Mode=Immediate is put between two other entries to show that it is found among them.
    IONode scanned(program, "\\\\.\\Mod1\\AI0", false, 0, ""),
        immediate(program, "\\\\.\\Mod1\\AI0", false, 0, "a;Mode=Immediate;b"),
        optional(program, "\\\\.\\Mod1\\AI0", false, 1, ""), remote(program, "\\\\.\\Mod1\\AI1", true, 0, "");
    // The library tells the mode of the last access only, so it is asked right after the access in
    // question: 0 after the scanned write, 1 after the immediate read.
    const auto mode = reinterpret_cast<uint8_t (*)()>(dlsym(m_runtime.handle, "GetLastIOMode"));
    EXPECT_EQ(1, scanned.isLocal);
    EXPECT_EQ(0, scanned.Write(2.5));
    EXPECT_EQ(0, mode());
    EXPECT_EQ(0, immediate.Read(&value));
    EXPECT_EQ(1, mode());
    EXPECT_EQ(2.5, value);
    // Called between two uses of the same node, so that the read below can't rely on the reference
    // from the write.
    reinterpret_cast<void (*)()>(dlsym(m_runtime.handle, "RenewIOVariables"))();
    EXPECT_EQ(0, scanned.Read(&value));  // by a new reference
    EXPECT_EQ(0u, scanned.failed);

    // The code is above the largest signed 32-bit number, so it is cast to MgErr to compare as the
    // negative value that the call returns.
    EXPECT_EQ(static_cast<MgErr>(0x8BBB0051), optional.Read(&value));
    EXPECT_EQ(1u, optional.failed);
    EXPECT_EQ(0, remote.isLocal);
    EXPECT_TRUE(remote.delegate->info->runTime->GetGuid() == kRTNetworkInterface);
    EXPECT_EQ(nullptr, remote.delegate->instance);

    // Both outputs start with something other than zero. The checks thus prove that a null node
    // answers 0 and clears them, and not that they were left alone.
    VariableNode* delegate = scanned.delegate;
    uint8_t isLocal = 7;
    EXPECT_EQ(0, CreateIndustrialNodeData(nullptr, &delegate, &isLocal));
    EXPECT_EQ(nullptr, delegate);
    EXPECT_EQ(0, isLocal);
}

TEST_F(IndustrialThreadTest, ProgramsFindPointsByURL) {
    uint32_t top = 0, point = 0;
    // Without a running engine the open fails. The same variable takes the refnum of the
    // successful open afterwards.
    EXPECT_EQ(kErrNoControlEngine, Open("zd.var.io://localhost", "VariableObject", &top));
    ASSERT_EQ(UtilityInterface::kStarted, Utility().StartDeploymentTargetEnd(nullptr));
    ASSERT_EQ(0, Open("zd.var.io://localhost", "VariableObject", &top));
    ASSERT_EQ(0, Open("zd.var.io://localhost/Mod1/AI1", "Variable", &point));

    const TDImpPtr array = MakeArrayTD(1, GetFloat64TDR());
    const Program program({GetFloat64TDR(), array});
    double value = 4.5;
    uint32_t failed = 0;
    // The 0 after the program is the index of Float64 in its type map, and it tells the callback
    // how to take the data behind &value.
    EXPECT_EQ(0, SharedVariableDynamicWriteCallback(0, 23787, &point, program.Get(), 0, 0, &value, nullptr, nullptr,
                                                    &failed, nullptr));
    // Cleared first, so the 4.5 below can come only from the point.
    value = 0;
    EXPECT_EQ(0, SharedVariableDynamicReadCallback(0, 23785, &point, program.Get(), 0, 0, 0, &value, nullptr, nullptr,
                                                   nullptr, &failed, nullptr));
    EXPECT_EQ(4.5, value);
    EXPECT_EQ(1, reinterpret_cast<uint8_t (*)()>(dlsym(m_runtime.handle, "GetLastIOMode"))());

    // All values of a container at once.
    uint32_t module = 0;
    ASSERT_EQ(0, Open("zd.var.io://localhost/Mod1", "VariableObject", &module));
    // The callback allocates the array, as the handle starts out null. The test owns it from then
    // on and disposes of it below.
    UHandle values = nullptr;
    EXPECT_EQ(0, SharedVariableDynamicReadCallback(0, 23781, &module, program.Get(), 1, 0, 0, &values, nullptr, nullptr,
                                                   nullptr, &failed, nullptr));
    ASSERT_TRUE(values);
    // The count comes first in the array. Mod1 has three points, and element 1 is AI1, which still
    // holds the 4.5 written above.
    EXPECT_EQ(3, *reinterpret_cast<int32_t*>(*values));
    EXPECT_EQ(4.5, reinterpret_cast<double*>(ArrayElts(array, values))[1]);
    *reinterpret_cast<int32_t*>(*values) = 2;
    // The array now claims two elements for a container of three points, and such a write is
    // refused instead of being done in part.
    EXPECT_EQ(-66229, SharedVariableDynamicWriteCallback(0, 23782, &module, program.Get(), 1, 0, &values, nullptr,
                                                         nullptr, &failed, nullptr));
    DSDisposeHandle(values);
    uint32_t asNumber = 0;
    ASSERT_EQ(0, Open("zd.var.io://localhost/Mod1", "VariableObject", &asNumber));
    // Type index 0 offers a single number to a container, which takes arrays, so the answer is
    // kErrBadArg. This refnum isn't in the list closed at the end, hence its own close.
    EXPECT_EQ(kErrBadArg, SharedVariableDynamicWriteCallback(0, 23787, &asNumber, program.Get(), 0, 0, &value, nullptr,
                                                             nullptr, &failed, nullptr));
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(asNumber));

    // A container is found as an array when all its points have the type of the elements.
    const auto search = [&](const TDImpPtr& type, const char* className) {
        // The variant carries a type but no data, as the search compares types only.
        QxVariant wanted;
        EXPECT_EQ(0, wanted.SetContents(static_cast<const void*>(nullptr), type));
        LongText name(className);
        LStrArrayHandle found = nullptr;
        int32_t error = 0;
        const VariableSearchRequest request = {&wanted, nullptr, name.Get(), 0, nullptr, &found, &error};
        EXPECT_EQ(0, zd_variable_dynamic_SharedVariableDynamicSearchMethod(top, 0, &request));
        std::string texts;
        // found stays null when nothing matches. Otherwise the array and each text in it belong to
        // the caller, so a text is copied, then disposed of, and the array goes last.
        for (int32_t i = 0; found && i < (*found)->cnt; i++) {
            texts += StrOf((*found)->elt[i]).substr(std::strlen("zd.var.io://localhost/")) + ' ';
            DSDisposeHandle(reinterpret_cast<UHandle>((*found)->elt[i]));
        }
        DSDisposeHandle(reinterpret_cast<UHandle>(found));
        return texts;
    };
    // Asking for an array of Float64 finds Mod1 but not Mod2, which has the Boolean point Lamp.
    EXPECT_EQ("Mod1 ", search(array, "VariableObject"));
    EXPECT_EQ("Mod2/Lamp ", search(GetBooleanTDR(), "Variable"));

    const uintptr_t word = 7;
    int32_t code = 7;
    // Arguments travel as an array of addresses. Force takes the word and the code, Unforce just
    // the code, so the latter gets the array from its second entry on.
    const uintptr_t force[] = {reinterpret_cast<uintptr_t>(&word), reinterpret_cast<uintptr_t>(&code)};
    EXPECT_EQ(1, zd_variable_dynamic_IOVariable_Force(point, 0, force));  // the library forces only AI0
    EXPECT_EQ(1, code);
    EXPECT_EQ(kErrNotByVariable, zd_variable_dynamic_IOVariable_Unforce(module, 0, force + 1));
    // No refnum 99 was opened, and that is answered by 1055, unlike a container, which exists but
    // can't be unforced as one variable.
    EXPECT_EQ(1055, zd_variable_dynamic_IOVariable_Unforce(99, 0, force + 1));
    for (const uint32_t one : {top, point, module}) EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(one));
}

TEST_F(IndustrialThreadTest, ProgramsSeeToTheEngineOfTheirController) {
    ASSERT_EQ(UtilityInterface::kStarted, Utility().StartDeploymentTargetEnd(nullptr));
    uint32_t engine = 0, word = 5000;
    ASSERT_EQ(0, Open("zd.var.io://localhost", "IOVariableEngine", &engine));
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagSet(engine, 18, &word));
    // Cleared so that the 5000 must come from the engine and not from the value sent.
    word = 0;
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagGet(engine, 18, &word));
    EXPECT_EQ(5000u, word);
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagGet(engine, 19, &word));
    EXPECT_EQ(2u, word);
    // The property can be read but this value is refused when set.
    word = 3;
    EXPECT_EQ(static_cast<MgErr>(0x80DF0011), zd_variable_dynamic_VariableEngine_TagSet(engine, 19, &word));

    int32_t code = 7;
    const uint8_t flag = 1;
    // The first entry is the fault code itself, while the other two are addresses.
    const uintptr_t fault[] = {1234, reinterpret_cast<uintptr_t>(&flag), reinterpret_cast<uintptr_t>(&code)};
    EXPECT_EQ(0, zd_variable_dynamic_IOEngine_SetFault(engine, 0, fault));
    EXPECT_EQ(0, code);
    UHandle faults = nullptr;
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagGet(engine, 21, &faults));
    ASSERT_TRUE(faults);
    EXPECT_EQ(1, *reinterpret_cast<int32_t*>(*faults));
    // The count takes 4 bytes, but the first fault starts at byte 8, because its record is aligned
    // to 8.
    EXPECT_EQ(1234, *reinterpret_cast<int32_t*>(*faults + 8));
    uint32_t count = 0;
    // Here the handle itself is passed and not its address. The call therefore works in the array
    // that the property read has already allocated, and gives the count separately.
    const uintptr_t list[] = {reinterpret_cast<uintptr_t>(faults), reinterpret_cast<uintptr_t>(&count),
                              reinterpret_cast<uintptr_t>(&code)};
    EXPECT_EQ(0, zd_variable_dynamic_IOEngine_GetFaultListTimeCritical(engine, 0, list));
    EXPECT_EQ(1u, count);
    DSDisposeHandle(faults);

    const int32_t configuration[] = {1234, 1, 5, 60, 2};
    const uintptr_t add[] = {reinterpret_cast<uintptr_t>(configuration), reinterpret_cast<uintptr_t>(&code)};
    EXPECT_EQ(0, zd_variable_dynamic_IOEngine_AddFaultConfig(engine, 0, add));
    UHandle configurations = nullptr;
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagGet(engine, 22, &configurations));
    ASSERT_TRUE(configurations);
    // These records hold 4-byte numbers and follow the count directly. The 60 is number 3 of the
    // configuration, so it is number 1 + 3 = 4 of the whole array.
    EXPECT_EQ(60, reinterpret_cast<int32_t*>(*configurations)[4]);
    DSDisposeHandle(configurations);
    EXPECT_EQ(1, zd_variable_dynamic_IOEngine_ClearForcing(engine, 0, nullptr));
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagClose(engine));
}

TEST_F(IndustrialThreadTest, SettingsOfPointsAndAliases) {
    VariableManager& manager = VariableManager::Instance();
    // Answers for the owner of a variable: it is on a scanned target and its free channel is 12,
    // the number that must turn up as the ChannelIndex text.
    struct Holder final : IVariableHolder {
        bool IsOnScannedTarget() override { return true; }
        bool GetFreeChannel(bool, int32_t* index) override {
            *index = 12;
            return true;
        }
    } holder;
    Variable point = manager.NewVariable();
    const VarTypeBase::Ptr type = manager.GetVarType("Industrial");
    // Applied as to an existing variable, the type answers 1. Only the next call, as to a new one,
    // succeeds and sets the attributes.
    EXPECT_EQ(1, type->ApplyTo(VarTypeBase::kToExisting, &holder, &point));
    ASSERT_EQ(0, type->ApplyTo(VarTypeBase::kToNew, &holder, &point));
    EXPECT_EQ("12", *point.FindAttribute("Industrial:ChannelIndex"));
    EXPECT_EQ(0, manager.ValidateAttributes(point));
    EXPECT_TRUE(type->GetIconPath(point).ends_with("IO Network Variable.png")) << type->GetIconPath(point);
    EXPECT_EQ(type, manager.MatchVarType(point.GetFeaturePacks()));
    point.SetAttribute("Industrial:IsNetworkPublished", "False");
    EXPECT_TRUE(type->FirstCapabilityQuery(point, &holder));
    // The attributes are the same as above, so the different answer comes from the missing holder
    // alone.
    EXPECT_FALSE(type->FirstCapabilityQuery(point, nullptr));

    struct Case {
        const char *mode, *binding, *path;
        int32_t code;
    };
    for (const auto& [mode, binding, path, code] :
         {Case{"0", "False", "", 42}, {"2", "True", "", kErrBadBinding}, {"2", "True", "My/Point", 0}}) {
        // Each case changes its own copy, so no attribute is carried over to the next. In mode 2
        // with a project binding, the path decides: empty gives kErrBadBinding, My/Point gives 0.
        Variable variable = point;
        variable.SetAttribute("Industrial:Mode", mode);
        variable.SetAttribute("Network:ProjectBinding", binding);
        variable.SetAttribute("Network:ProjectPath", path);
        EXPECT_EQ(code, manager.ValidateAttributes(variable)) << mode << path;
    }

    // Aliases lead to the point; two that name each other end where they began.
    std::map<std::string, std::shared_ptr<Variable>> items;
    // Looks a path up and returns the address of the map's entry with the variable, or an empty
    // item. Elements of a std::map don't move, so the address stays valid when others are added.
    const auto find = [&](const std::string& path) {
        const auto found = items.find(path);
        return found == items.end() ? VariableItem() : VariableItem{&found->second, found->second};
    };
    for (const auto& [name, target] : {std::pair{"a", "b"}, {"b", "point"}, {"x", "y"}, {"y", "x"}}) {
        const auto alias = std::make_shared<Variable>(point);
        alias->SetAttribute("Industrial:Mode", "2");
        alias->SetAttribute("Network:ProjectBinding", "True");
        alias->SetAttribute("Network:ProjectPath", target);
        items[name] = alias;
    }
    items["point"] = std::make_shared<Variable>(point);
    // The chain a, b, point ends at point. From x it goes to y and back to x, where the search
    // stops and returns x instead of looping.
    EXPECT_EQ(items["point"], GetRootVariable(find("a"), find).variable);
    EXPECT_EQ(items["x"], GetRootVariable(find("x"), find).variable);
}

}  // namespace
