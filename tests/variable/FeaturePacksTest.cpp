/*
 * Checks shared variables: the feature packs that hold their settings, the variable type that
 * follows from these packs, and the ways a variable travels outside. A setting is an attribute
 * named by its pack and key, as in Network:BuffSize. The VariableManager finds packs and types by
 * name, and these validate, upgrade or apply settings. The later cases pass variables through
 * handles, property bags and flattened type descriptors, at the end with random damage. Manager()
 * is one shared instance, which works between Acquire and Release of the variable service.
 */
#include <gtest/gtest.h>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "libraries/ProjectData.h"
#include "qxrt/Variables.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/Values.h"
#include "variable/Status.h"
#include "variable/TypeHandles.h"
#include "variable/VariableManager.h"
#include "wuq_shared/Exception.h"

namespace {

using namespace zd::variable;

class VariablesTest : public ConfigTest {
protected:
    // Runs after m_types and m_waveforms have been built, and the destructor body runs before they
    // go, so the types outlive the use of the service.
    VariablesTest() { EXPECT_EQ(0, GetVariableService()->Acquire()); }
    ~VariablesTest() override { GetVariableService()->Release(); }
    static VariableManager& Manager() { return VariableManager::Instance(); }

    // Settings as "UseBinding=False;BuffSize=3".
    static Variable Make(const TDImpPtr& type, const std::string& pack, const std::string& settings) {
        Variable variable;
        EXPECT_EQ(0, variable.SetDataType(type));
        // For UseBinding=False;BuffSize=3 the first round has begin 0, equals 10 and end 16. The
        // second has 17, 25 and 27, the size of the text, and begin becomes 28, which ends the
        // loop. Each part needs an equals sign and no value may hold a semicolon, but a key may
        // hold colons. Empty settings skip the loop.
        for (size_t begin = 0; begin < settings.size();) {
            const size_t equals = settings.find('=', begin), end = std::min(settings.find(';', begin), settings.size());
            variable.SetFeaturePackAttribute(pack, settings.substr(begin, equals - begin),
                                             settings.substr(equals + 1, end - equals - 1));
            begin = end + 1;
        }
        return variable;
    }
    StartTypes m_types;
    StartWaveforms m_waveforms;
};

TEST_F(VariablesTest, PacksCheckTheirSettings) {
    const TDImpPtr number = GetFloat64TDR(), waveform = MakeFloat64WaveformTD();
    // The rows go by pack. Names of packs and keys are matched without regard to case, but values
    // are not: UseBinding=false is an error. Numbers are read from the start of the text, so 5x
    // passes as a buffer size while abc does not. Settings that are switched off are not checked,
    // such as BufferLength with UseBuffering=False or RawMin with Type=None.
    const struct {
        const char* pack;
        TDImpPtr type;
        const char* settings;
        // The low word of the expected error, so 0x21 stands for 0x8BBB0021. With 0 the settings
        // are valid.
        uint32_t code;
    } kCases[] = {
        {"Network", number, "", 0x21},
        {"Network", number, "UseBinding=False", 0},
        {"Network", number, "usebinding=False", 0},
        {"network", number, "UseBinding=False", 0},
        {"Network", number, "UseBinding=false", 0x19},
        {"Network", number, "UseBuffering=True;BuffSize=0;UseBinding=False", 0x34},
        {"Network", number, "UseBuffering=True;BuffSize=5x;UseBinding=False", 0},
        {"Network", number, "UseBuffering=true", 0x19},
        {"Network", number, "UseBinding=True", 0x1C},
        {"Network", number, "UseBinding=True;AccessType=all", 0x1B},
        {"Network", number, "UseBinding=True;AccessType=read only;ProjectBinding=True", 0x1E},
        {"Network", number, "UseBinding=True;AccessType=read only;ProjectBinding=False;URL=", 0x1E},
        {"Network", number, "UseBinding=True;AccessType=read only;ProjectBinding=False;URL=\\\\.\\a\\b\\c", 0x1D},
        {"Network", number, "UseBinding=True;AccessType=read only;ProjectBinding=False;URL=\\a", 0x1D},
        {"Network", number, "UseBinding=True;AccessType=read only;ProjectBinding=False;URL=\\\\h\\p\\i", 0},
        {"Network", number, "UseBinding=False;SingleWriter=no", 0x22},
        {"Global", number, "EnableTimestamp=true", 0x19},
        {"Real-Time Features", number, "UseBuffering=True;BufferLength=1", 0x27},
        {"Real-Time Features", number, "UseBuffering=False;BufferLength=1;ArrayLength=0", 0},
        {"Real-Time Features", GetFloat64ArrayTDR(), "ArrayLength=1", 0x28},
        {"Real-Time Features", waveform, "DatapointsInWaveform=0", 0x29},
        {"Real-Time Features", MakeArrayTD(1, waveform), "ArrayLength=2;DatapointsInWaveform=0", 0x29},
        {"Scaling", number, "Type=Linear;RawMin=100", 0x2F},
        {"Scaling", number, "Type=Linear;RawMax=0", 0x2F},
        {"Scaling", number, "Type=Square Root;EngMin=10;EngMax=0", 0},
        {"Scaling", number, "Type=Square Root;EngMin=5;EngMax=5", 0x31},
        {"Scaling", number, "Type=Linear;RawMin=abc", 0x18},
        {"Scaling", number, "Type=None;RawMin=abc", 0},
        {"Initial Value", number, "Value=12.5abc", 0},
        {"Initial Value", number, "Value=abc", 0x18},
        {"Initial Value", GetBooleanTDR(), "Value=true", 0x19},
        {"Initial Value", GetInt16TDR(), "Value=40000", 0x41},
        {"Initial Value", GetInt16TDR(), "Value= +12x", 0},
        {"Initial Value", GetUInt8TDR(), "Value=A", 0x41},
        {"Initial Value", GetFloatExtTDR(), "Value=1", 0x17},
        {"Initial Value", GetFloatExtTDR(), "", 0},
        {"Logging", GetStringTDR(), "LogFormat=Text", 0},
        {"Alarming", number, "Hi:Limit=x;Lo:Limit=9", 0},
    };
    for (const auto& one : kCases) {
        int32_t code = 0;
        const Variable variable = Make(one.type, one.pack, one.settings);
        // The return value and the code have to agree: true exactly when the code stays 0.
        EXPECT_EQ(!one.code, Manager().GetFeaturePack(one.pack).validateAttributes(variable, &code));
        EXPECT_EQ(one.code ? int32_t(0x8BBB0000 | one.code) : 0, code) << one.pack << ' ' << one.settings;
    }
    Variable array = Make(GetFloat64ArrayTDR(), "Network", "UseBuffering=True;ElemSize=50");
    // The two lengths belong to different packs. 100 elements against an ElemSize of 50 only
    // matter once the variable's type is Network, so the same settings pass first and fail after
    // SetVarTypeName.
    array.SetAttribute("Real-Time Features:ArrayLength", "100");
    int32_t code = 0;
    EXPECT_TRUE(Manager().GetFeaturePack("Real-Time Features").validateAttributes(array, &code));
    array.SetVarTypeName("Network");
    EXPECT_FALSE(Manager().GetFeaturePack("Real-Time Features").validateAttributes(array, &code));
    EXPECT_EQ(kErrLargerThanNetworkBuffer, code);
}

TEST_F(VariablesTest, SettingsOfOldFilesKeepTheirValue) {
    // The variable is taken by value, so one set of settings can be upgraded from several versions
    // without the runs affecting each other.
    const auto upgraded = [](uint32_t version, Variable variable, const char* pack, const char* key) {
        // None is a pack that does not exist. The warning about it proves that the packs were gone
        // through, and its absence for 0x22308000 that nothing was upgraded. It also must not keep
        // the pack after it from being upgraded.
        variable.SetFeaturePacks({"None", pack});
        DebugCapture capture;
        Manager().mutateVariableAttributes(version, &variable);
        EXPECT_EQ(version != 0x22308000,
                  capture.Has(3, "VariableManager::mutateVariableAttributes couldn't find featurePack None"));
        const std::string* const text = variable.FindAttribute(key);
        // The dash tells an absent attribute from one with an empty text.
        return text ? *text : "-";
    };
    const TDImpPtr number = GetFloat64TDR(), waveform = MakeFloat64WaveformTD();
    constexpr uint32_t kOld = 0x08102017;
    const Variable alarm =
        Make(number, "Alarming", "Hi:Limit=90.000;Hi:Priority=90.000;Lo:Limit=16777215.5;LoLo:Limit=x");
    EXPECT_EQ("90", upgraded(kOld, alarm, "Alarming", "Alarming:Hi:Limit"));
    // The same text as the limit above, but only limits are rewritten as numbers, so its zeros
    // stay.
    EXPECT_EQ("90.000", upgraded(kOld, alarm, "Alarming", "Alarming:Hi:Priority"));
    // This number needs 25 bits. A float would round it to 16777216, so the upgrade has to work in
    // double precision.
    EXPECT_EQ("16777215.5", upgraded(kOld, alarm, "Alarming", "Alarming:Lo:Limit"));
    EXPECT_EQ("x", upgraded(kOld, alarm, "Alarming", "Alarming:LoLo:Limit"));
    EXPECT_EQ("90.000", upgraded(0x22308000, alarm, "Alarming", "Alarming:Hi:Limit"));
    // Only the trailing zero may go. Printing with the usual six digits would give 3.14159.
    EXPECT_EQ("3.14159265", upgraded(kOld, Make(number, "Initial Value", "Value=3.141592650"), "Initial Value",
                                     "Initial Value:Value"));
    // 0x08102018 is the last version that gets the attribute; one later it is left out.
    EXPECT_EQ("True", upgraded(0x08102018, Make(number, "", ""), "Global", "Global:EnableTimestamp"));
    EXPECT_EQ("-", upgraded(0x08102019, Make(number, "", ""), "Global", "Global:EnableTimestamp"));
    const Variable sizes = Make(waveform, "Network", "ElemSize=10");
    // For a waveform the old ElemSize moves to PointsPerWaveform and the old key goes away. From
    // 0x08102028 on it stays where it is.
    EXPECT_EQ("10", upgraded(0x08102027, sizes, "Network", "Network:PointsPerWaveform"));
    EXPECT_EQ("-", upgraded(0x08102027, sizes, "Network", "Network:ElemSize"));
    EXPECT_EQ("10", upgraded(0x08102028, sizes, "Network", "Network:ElemSize"));
}

TEST_F(VariablesTest, TheTypeFollowsFromThePacks) {
    Variable variable = Manager().NewVariable();
    variable.SetName("Level");
    CacheVariable level(variable);
    EXPECT_STREQ("Global", level.GetVarType()->GetName());
    level.AddFeaturePack("Logging");
    // Global together with the real-time pack makes RTGlobal. The Logging pack added before has no
    // influence on the type.
    level.AddFeaturePack("Real-Time Features");
    EXPECT_STREQ("RTGlobal", level.GetVarType()->GetName());
    EXPECT_EQ("Global", level.GetVarTypeName());  // the name of its own pack
    EXPECT_EQ(0, level.SetDataType(GetStringTDR()));
    level.AddFeaturePack("Scaling");
    EXPECT_STREQ("Broken Variable", level.GetVarType()->GetName());  // there are no texts in real time
    EXPECT_EQ(0, level.SetDataType(GetFloat64TDR()));
    // The data type is a number again, but without the Global pack no type fits the packs that are
    // left.
    level.RemoveFeaturePack("Global");
    EXPECT_STREQ("Broken Variable", level.GetVarType()->GetName());

    // Applying a type replaces the whole list of packs with those of the type and sets its name
    // too.
    ASSERT_EQ(0, Manager().GetVarType("Time-Triggered")->ApplyTo(&variable));
    EXPECT_EQ((std::vector<std::string>{"Time-Triggered"}), variable.GetFeaturePacks());
    EXPECT_EQ("Time-Triggered", variable.GetVarTypeName());
    const VarTypeBase::Ptr triggered = Manager().GetVarType("Time-Triggered");
    // A float, a boolean and an inner cluster of an I32 and the given type. With a string as the
    // last one, the type is refused however deep the string sits.
    const auto cluster = [](const TDImpPtr& last) {
        return ((MakeClusterTD() << GetFloat64TDR() << GetBooleanTDR())
                << (MakeClusterTD() << GetInt32TDR() << last).Canonical())
            .Canonical();
    };
    EXPECT_TRUE(triggered->IsDataTypeSupported(cluster(GetInt32TDR())));
    EXPECT_TRUE(triggered->IsDataTypeSupported(MakeArrayTD(1, cluster(GetInt32TDR()))));
    EXPECT_FALSE(triggered->IsDataTypeSupported(cluster(GetStringTDR())));
    // One dimension is allowed, two are not, even for plain numbers.
    EXPECT_FALSE(triggered->IsDataTypeSupported(MakeArrayTD(2, GetFloat64TDR())));
    EXPECT_EQ(53, triggered->Install(variable));
    EXPECT_EQ(nullptr, triggered->GetVarTypeFeaturePack());
    // A broken variable is refused at deployment, even with a target address of the proper form.
    EXPECT_EQ(kErrBrokenVariable, Manager().GetBrokenType()->doDeploy({&variable}, "\\\\h\\p", ""));
}

TEST_F(VariablesTest, HandlesHaveReferencesAndBagsKeepVariables) {
    Variable variable = Manager().NewVariable();
    variable.SetName("Level");
    variable.AddFeaturePack("Description");
    variable.SetAttribute("Description:Description", "of the tank");
    // Registering gives the handle its first reference.
    const uint32_t handle = Manager().Register(variable);
    LongText text;
    // Starts at neither 0 nor 1, so that the checks below show that the release call really wrote
    // it.
    uint8_t last = 7;
    EXPECT_EQ(0, zd_variable_GetAttribute(handle, "Description:Description", text.Var()));
    QxVariant* value = nullptr;
    EXPECT_EQ(0, zd_variable_GetVariableQX(handle, &value));
    ASSERT_TRUE(value);
    // CmpTD gives 0 for equal types. A new variable is a 64-bit float until it is told otherwise.
    // The variant belongs to the caller and has to be destroyed.
    EXPECT_FALSE(value->Type().CmpTD(GetFloat64TDR()));
    QxVariantDestroy(value);
    EXPECT_EQ("of the tank", text.Str());
    EXPECT_EQ(static_cast<MgErr>(0x8ABC700A), zd_variable_GetAttribute(handle, "Description:None", text.Var()));
    EXPECT_EQ(0, zd_variable_SetName(handle, LongText("Height").Get()));
    // The name is set through the handle and read from the manager, so both mean the same
    // variable. The local one it was registered from is a separate object.
    EXPECT_EQ("Height", Manager().GetVariable(handle)->GetName());
    // Two references now. The first release leaves one and reports 0, the one near the end reports
    // 1, and a further one is an error because the handle is gone.
    EXPECT_EQ(0, zd_variable_VarHandleAddRef(handle));
    EXPECT_EQ(0, zd_variable_VarHandleRelease(handle, &last));
    EXPECT_EQ(0, last);

    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    const auto bag = document->CreateItem("Variable", "Height");
    // Left over from a pack that the variable does not have, so it must not come back when the bag
    // is read. Acme belongs to no known pack and has to stay in the bag.
    bag->SetString("Scaling:Type", "Linear", true);
    bag->SetInt("Acme:Count", 7, true);
    VariableToPropertyBag(*Manager().GetVariable(handle), bag.get());
    const Variable read = PropertyBagToVariable(*bag);
    EXPECT_EQ("Height", read.GetName());
    EXPECT_EQ((std::vector<std::string>{"Global", "Description"}), read.GetFeaturePacks());
    EXPECT_EQ(variable.GetAttributes(), read.GetAttributes());
    EXPECT_TRUE(bag->HasProperty("Acme:Count")) << "a program's own";
    EXPECT_EQ(GetFloat64TDR().Get(), read.GetDataType().Get());
    // The length is given at the end because the bytes contain zeros, at which a plain character
    // pointer would stop.
    const std::string ofWords(
        "\x22\x30\x80\0\0\0\0\2"                // a variant with two types:
        "\0\5\0\2\0"                            // a 16-bit number, and
        "\0\x0C\0\x40\0\1\xFF\xFF\xFF\xFF\0\0"  // an array of them,
        "\0\1\0\1"                              // which is its own
        "\0\0\0\2\4\0\3\0\0\0\0\0",             // I32
        41);
    // The stored type wins over what the bag had before: the variable now reads as an I32 instead
    // of a 64-bit float.
    bag->SetBin("typeDesc", ofWords, true);
    EXPECT_EQ(GetInt32TDR().Get(), PropertyBagToVariable(*bag).GetDataType().Get());
    bag->SetBin("typeDesc", "\x00\x20\x00\x03", true);
    EXPECT_ANY_THROW(PropertyBagToVariable(*bag));

    EXPECT_EQ(0, zd_variable_VarHandleRelease(handle, &last));
    EXPECT_EQ(1, last);
    EXPECT_EQ(static_cast<MgErr>(0x8ABC701C), zd_variable_VarHandleRelease(handle, &last));
}

TEST_F(VariablesTest, TypesInHandlesAreCheckedAgainstTheirSize) {
    AutoDSHandle<UHandle> handle;
    TDRToQXTypeDescriptorHdl(GetInt32ArrayTDR(), handle.Var());
    TDImpPtr type;
    QXTypeDescriptorHdlToTDR(&type, handle.Get(), 0);
    EXPECT_EQ(GetInt32ArrayTDR().Get(), type.Get());
    auto* const count = reinterpret_cast<int32_t*>(*handle.Get());
    // The handle starts with a four-byte count of 16-bit words, and the words follow. The end is
    // therefore 4 + 2 * count bytes in.
    const uint8_t *position = *handle.Get() + 4, *const end = position + 2 * *count;
    ReadFlattenedTypeDescriptor(&type, &position, end);
    EXPECT_EQ(end, position);
    // One byte too few cuts a word in half, and three cut off one more. Both have to throw and
    // leave the position where it was, so that a caller never goes on from the middle of a type.
    for (const ptrdiff_t missing : {1, 3}) {
        position = *handle.Get() + 4;
        EXPECT_THROW(ReadFlattenedTypeDescriptor(&type, &position, end - missing),
                     zd::pemso::exception::DeserializationError);
        EXPECT_EQ(*handle.Get() + 4, position);
    }
    // The count now claims one word more than the handle holds. This function does not throw like
    // the reader above: it gives the void type and writes one debug message.
    ++*count;
    DebugCapture capture;
    QXTypeDescriptorHdlToTDR(&type, handle.Get(), 0);
    EXPECT_TRUE(type.IsVoid());
    EXPECT_EQ(1u, DebugCapture::Messages().size());
}

// Variables as libraries have them.
TEST_F(VariablesTest, FuzzedSettingsDoNoHarm) {
    constexpr std::string_view kKeys[] = {"featurePacks",
                                          "Network:BuffSize",
                                          "Network:UseBinding",
                                          "Network:ElemSize",
                                          "Alarming:Hi:Limit",
                                          "Initial Value:Value",
                                          "Real-Time Features:ArrayLength",
                                          "Real-Time Features:BufferLength",
                                          "Scaling:Type",
                                          "Scaling:Coefficients",
                                          "Global:EnableTimestamp",
                                          "numTypedefs",
                                          "type",
                                          "Path"};
    // Proper values are mixed with numbers out of range, separators and names of packs, so that
    // any of them can end up under any key.
    constexpr std::string_view kValues[] = {
        "True",   "False", "1", "-1",    "99999999999",   "x",      "Network",    "Alarming", ",", "Real-Time Features",
        "Linear", ":",     " ", "1e400", "Initial Value", "Global", "Description"};
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    Variable plain = Make(MakeFloat64WaveformTD(), "Network", "ElemSize=10");
    const auto sound = document->CreateItem("Variable", "Height");
    VariableToPropertyBag(plain, sound.get());
    std::string typeBytes;
    ASSERT_EQ(kHResultOK, sound->GetBin("typeDesc", &typeBytes));
    uint32_t read = 0;
    // Fuzz returns how many rounds it ran, which is compared with read at the end.
    const uint32_t all = Fuzz(400, [&](FuzzRandom& random) {
        const auto bag = document->CreateItem("Variable", "Height");
        VariableToPropertyBag(plain, bag.get());
        // Up to five settings are overwritten. With none of them, and an unharmed type, the bag
        // stays as it was written.
        for (uint32_t left = random() % 6; left; left--)
            bag->SetString(std::string(kKeys[random() % std::size(kKeys)]), AnyText(kValues, 4, random), true);
        if (random() % 2) bag->SetBin("typeDesc", Damaged(typeBytes, random), true);
        // Refusing a damaged bag with an exception is a proper outcome. What may not happen is a
        // crash or an exception of some other kind.
        try {
            Variable variable = PropertyBagToVariable(*bag);
            read++;
            // Two versions with old settings to upgrade and one for which nothing is. The bag
            // below draws its version anew, so it can differ from that of the variable.
            const uint32_t versions[] = {0x08102017, 0x08102027, 0x22308000};
            Manager().mutateVariableAttributes(versions[random() % 3], &variable);
            Manager().ValidateAttributes(variable);
            MutatePropertyBag(bag.get(), versions[random() % 3]);
            VariableToPropertyBag(variable, bag.get());
        } catch (const std::exception&) {
        }
    });
    // More than a quarter of the bags must be readable. Otherwise the damage would stop nearly
    // everything at the first step, and the upgrade and the checks would hardly be tried.
    EXPECT_LT(all / 4, read);
}

}  // namespace
