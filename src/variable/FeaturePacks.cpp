// The single packs, with their checks and upgrades.
#include <cstdlib>

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/TDTable.h"
#include "variable/AttributeNumbers.h"
#include "variable/FeaturePack.h"
#include "variable/IndustrialPack.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/Variable.h"
#include "variable/dynamic/FileEngine.h"
#include "variable/dynamic/VBXEngine.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/TrevanoURL.h"

namespace zd::variable {

namespace {

// The result is false in each case, so a check can be written as "passes || Fail(error, code)".
// The code is then written only when the check fails, and good settings leave error as it was.
bool Fail(int32_t* error, int32_t code) {
    *error = code;
    return false;
}

// strtol skips leading blanks, takes a sign and stops at the first character that doesn't fit:
// "12ab" gives 12 and "ab" gives 0. Text without a number is no error here.
long Number(const std::string* text) {  // reads the leading digits; 0 without a text
    return text ? std::strtol(text->c_str(), nullptr, 10) : 0;
}
// Checks built on this let a missing setting pass, while a text such as "ab" reads as 0 and so is
// below 1.
bool IsBelow(const std::string* text, long least) {  // false without a text
    return text && Number(text) < least;
}
// The match is exact: "true" and "1" don't count as on, and neither does a missing setting.
bool IsTrue(const std::string* text) {
    return text && *text == "True";
}

bool IsSwitch(const std::string* text, int32_t* error) {  // true without a text
    return !text || IsBooleanText(*text) || Fail(error, kErrSettingNotABoolean);
}

// ---- Packs that aren't types

class DescriptionFeaturePack final : public FeaturePackBase {
public:
    // Keeps the base class's check and upgrade, so its setting passes with whatever it holds and
    // stays unchanged. The key is "Description:Description", as the pack and its setting share a
    // name.
    DescriptionFeaturePack()
        : FeaturePackBase({"Description", 8, "Description", "VFP Description.vi", false, {"Description"}}) {}
};
class SecurityFeaturePack final : public FeaturePackBase {
public:
    SecurityFeaturePack()
        : FeaturePackBase({"Security", 16, "Security", "VFP Security.vi", false, {"__hidden__ACL"}}) {}
};
class UpdateDeadbandFeaturePack final : public FeaturePackBase {
public:
    // The blanks are part of the names, so a key reads "Update Deadband:Source Deadband".
    UpdateDeadbandFeaturePack()
        : FeaturePackBase({"Update Deadband",
                           15,
                           "Update Deadband",
                           "VFP Update Deadband.vi",
                           false,
                           {"Source Deadband", "User Deadband"}}) {}
};

// The kind must be a string literal, since the compiler joins it to the text after it:
// LEVEL_ALARM("Hi") gives the nine names from "Hi:Enabled" to "Hi:AllowLog". Key puts the pack's
// name before them, so the full keys have two colons, as in "Alarming:Hi:Limit".
#define LEVEL_ALARM(kind)                                                                                            \
    kind ":Enabled", kind ":Name", kind ":Limit", kind ":Deadband", kind ":Priority", kind ":AckType", kind ":Area", \
        kind ":Description", kind ":AllowLog"
// These five settings also close the list of each level alarm above; the other kinds put names of
// their own before them.
#define ALARM_END(kind) kind ":Priority", kind ":AckType", kind ":Area", kind ":Description", kind ":AllowLog"
class AlarmingFeaturePack final : public FeaturePackBase {
public:
    AlarmingFeaturePack()
        : FeaturePackBase({"Alarming",
                           7,
                           "Alarming",
                           "VFP Alarming.vi",
                           false,
                           {LEVEL_ALARM("HiHi"),
                            LEVEL_ALARM("Hi"),
                            LEVEL_ALARM("Lo"),
                            LEVEL_ALARM("LoLo"),
                            "BitArray:Enabled",
                            "BitArray:Name",
                            "BitArray:InvertMask",
                            "BitArray:SelectMask",
                            "BitArray:AlarmOn",
                            ALARM_END("BitArray"),
                            "Boolean:Enabled",
                            "Boolean:Name",
                            "Boolean:AlarmOn",
                            ALARM_END("Boolean"),
                            "Custom:Enabled",
                            "Custom:Name",
                            "Custom:VIPath",
                            ALARM_END("Custom"),
                            "Status:Enabled",
                            "Status:Name",
                            ALARM_END("Status"),
                            "ROC:Enabled",
                            "ROC:Name",
                            "ROC:ROCChange",
                            "ROC:ROCTime",
                            ALARM_END("ROC"),
                            "EventOnDataChange",
                            "EventOnUserInputOnly"}}) {}
    // Each name carries its kind, because Key adds only the pack's name. A setting that isn't
    // listed here keeps the text it had in the old file.
    void mutateAttributes(uint32_t version, Variable* variable) const override {
        CanonicalizeNumbers(version, variable,
                            {"HiHi:Limit", "HiHi:Deadband", "Hi:Limit", "Hi:Deadband", "Lo:Limit", "Lo:Deadband",
                             "LoLo:Limit", "LoLo:Deadband", "ROC:ROCChange"});
    }
};
#undef LEVEL_ALARM
#undef ALARM_END

class InitialValueFeaturePack final : public FeaturePackBase {
public:
    InitialValueFeaturePack()
        : FeaturePackBase({"Initial Value", 11, "Initial Value", "VFP Initial Value.vi", false, {"Value"}}) {}

    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        const TDImpPtr& type = variable.GetDataType();
        // Comes before the search for a text, so a type that contains a typedef fails even when no
        // Value is set.
        if (type.ContainsTypedef()) return Fail(error, kErrNoInitialValue);
        const std::string* const text = Get(variable, "Value");
        if (!text) return true;
        const uint16_t code = type.TypeCode();
        // Only whether the text can be read matters; the number itself is dropped.
        double number;
        if (code == kTCFloat32 || code == kTCFloat64)
            return ReadAttributeNumber(*text, &number) || Fail(error, kErrSettingNotANumber);
        if (type.IsBoolean()) return IsBooleanText(*text) || Fail(error, kErrSettingNotABoolean);
        // A string takes whatever text there is, the empty one included.
        if (type.IsStringOrSubString()) return true;
        // Each integer type needs its own case, because the template argument tells
        // ReadAttributeInteger which width and sign the text is read for.
        switch (code) {
            case kTCInt8:
                return Reads<int8_t>(*text, error);
            case kTCInt16:
                return Reads<int16_t>(*text, error);
            case kTCInt32:
                return Reads<int32_t>(*text, error);
            case kTCInt64:
                return Reads<int64_t>(*text, error);
            case kTCUInt8:
                return Reads<uint8_t>(*text, error);
            case kTCUInt16:
                return Reads<uint16_t>(*text, error);
            case kTCUInt32:
                return Reads<uint32_t>(*text, error);
            case kTCUInt64:
                return Reads<uint64_t>(*text, error);
        }
        // Reached by types that no branch above takes. They pass only without a Value, through the
        // early return.
        return Fail(error, kErrNoInitialValue);
    }

    void mutateAttributes(uint32_t version, Variable* variable) const override {
        const TDImpPtr& type = variable->GetDataType();
        // For strings Value is free text, so it must not be rewritten as a number: a string
        // variable that starts as "1.50" has to keep exactly that. The version is checked inside
        // CanonicalizeNumbers.
        if (type.TypeCode() == kTCFloat64 && !type.ContainsTypedef()) CanonicalizeNumbers(version, variable, {"Value"});
    }

private:
    template <class T>
    static bool Reads(const std::string& text, int32_t* error) {
        T value;
        return ReadAttributeInteger(text, &value) || Fail(error, kErrBadInitialInteger);
    }
};

class LoggingFeaturePack final : public FeaturePackBase {
public:
    LoggingFeaturePack()
        : FeaturePackBase({"Logging",
                           12,
                           "Logging",
                           "VFP Logging.vi",
                           false,
                           {"LogEvents", "LogData", "TimeRes", "ValueRes", "Deadband", "LogFormat"}}) {}
    // Only the logger knows the formats; the name of a format has at most 255 bytes.
    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        // On other types a LogFormat is ignored, however long it is.
        if (!variable.GetDataType().IsStringOrSubString()) return true;
        const std::string* const format = Get(variable, "LogFormat");
        // size() counts bytes, not characters, so a name with multibyte characters reaches the
        // limit sooner. 255 bytes pass, 256 fail.
        return !format || format->size() < 256 || Fail(error, kErrBadLogFormat);
    }
    void mutateAttributes(uint32_t version, Variable* variable) const override {
        CanonicalizeNumbers(version, variable, {"TimeRes", "ValueRes", "Deadband"});
    }
};

class ScalingFeaturePack final : public FeaturePackBase {
public:
    ScalingFeaturePack()
        : FeaturePackBase({"Scaling",
                           14,
                           "Scaling",
                           "VFP Scaling.vi",
                           false,
                           {"Type", "RawMin", "RawMax", "EngMin", "EngMax", "Coerce", "Invert", "InvertMask",
                            "SelectMask", "CustomVI", "EngUnit"}}) {}

    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        const std::string* const type = Get(variable, "Type");
        // The ranges are checked for these two types only. With another type, or none, they may
        // hold texts that aren't numbers and still pass.
        if (!type || (*type != "Linear" && *type != "Square Root")) return true;
        double least, most;
        bool isThere;
        if (!ReadRange(variable, "RawMin", "RawMax", &least, &most, &isThere))
            return Fail(error, kErrSettingNotANumber);
        // The raw range must rise: 0 to 10 passes, while 10 to 10 and 10 to 0 fail.
        if (isThere && least >= most) return Fail(error, kErrBadRawRange);
        if (!ReadRange(variable, "EngMin", "EngMax", &least, &most, &isThere))
            return Fail(error, kErrSettingNotANumber);
        // The scaled range may fall, so 100 to 0 is accepted here though it would be refused as a
        // raw range. Only equal ends fail, as they leave no span to scale to.
        return !isThere || least != most || Fail(error, kErrBadScaledRange);
    }
    void mutateAttributes(uint32_t version, Variable* variable) const override {
        CanonicalizeNumbers(version, variable, {"RawMin", "RawMax", "EngMin", "EngMax"});
    }

private:
    // A missing lower end counts as 0 and a missing upper end as 100, so one setting alone can
    // make a range bad: RawMin "100" without RawMax gives 100 to 100, which validateAttributes
    // refuses. The defaults must be written before the reads, which replace them. False means that
    // a text is there but isn't a number; isThere tells whether at least one end was set.
    bool ReadRange(const Variable& variable, const char* from, const char* to, double* least, double* most,
                   bool* isThere) const {
        const std::string *const first = Get(variable, from), *const last = Get(variable, to);
        *least = 0;
        *most = 100;
        *isThere = first || last;
        return (!first || ReadAttributeNumber(*first, least)) && (!last || ReadAttributeNumber(*last, most));
    }
};

class RTFeaturePack final : public FeaturePackBase {
public:
    RTFeaturePack()
        : FeaturePackBase({"Real-Time Features",
                           1,
                           "RT",
                           "VFP RT.vi",
                           false,
                           {"UseBuffering", "BufferLength", "ArrayLength", "DatapointsInWaveform"}}) {}

    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        // The length counts only while buffering is on. "1" fails, "2" passes, and so does a
        // missing length; a text without a number reads as 0 and fails.
        if (IsTrue(Get(variable, "UseBuffering")) && IsBelow(Get(variable, "BufferLength"), 2))
            return Fail(error, kErrVariableFIFOTooShort);
        const TDImpPtr& type = variable.GetDataType();
        const bool isArray = type.TypeCode() == kTCArray;
        const bool isContainer = isArray || type.TypeCode() == kTCArrayInterface;
        // For a container the question goes to its elements, so an array of waveforms must pass
        // both the array checks and the waveform checks below.
        const bool isWaveform = (isContainer ? GetEltTDRFromContainer(type) : type).IsAnalogWaveform();
        const std::string *const length = Get(variable, "ArrayLength"), *const points =
                                                                            Get(variable, "DatapointsInWaveform");
        // ArrayLength is checked for kTCArray only; kTCArrayInterface matters just for finding
        // waveforms among the elements.
        if (isArray) {
            if (IsBelow(length, 2)) return Fail(error, kErrVariableArrayTooShort);
            if (IsAboveNetworkBuffer(variable, length, "ElemSize")) return Fail(error, kErrLargerThanNetworkBuffer);
        }
        if (!isWaveform) return true;
        if (IsBelow(points, 1)) return Fail(error, kErrVariableWaveformTooShort);
        return !IsAboveNetworkBuffer(variable, points, "PointsPerWaveform") || Fail(error, kErrLargerThanNetworkBuffer);
    }

private:
    // Compares a size of this pack with its counterpart in the Network pack, which counts only for
    // a network variable that has buffering on. Without that counterpart there is no limit and the
    // answer is false; a missing size of our own reads as 0. ArrayLength "100" is above ElemSize
    // "50", but "50" isn't, since equal sizes fit.
    static bool IsAboveNetworkBuffer(const Variable& variable, const std::string* size, const char* property) {
        if (variable.GetVarTypeName() != "Network" || !variable.IsAttributeTrue("Network:UseBuffering")) return false;
        const std::string* const most = variable.GetFeaturePackAttribute("Network", property);
        return most && Number(size) > Number(most);
    }
};

// The type of variables that have nodes of their own, and can't be opened by a URL.
class DeterministicFeaturePack final : public FeaturePackBase {
public:
    // Marked as a variable type, yet derived from FeaturePackBase, so AsVarTypeFeaturePack() gives
    // null. Code that has seen IsVarType() return true must still test that pointer.
    DeterministicFeaturePack()
        : FeaturePackBase({"Time-Triggered",
                           9,
                           "DSV",
                           "VFP DSV.vi",
                           true,
                           {"SMBVariable", "MaxSize", "SlotOffset", "TransmissionTime", "TableIndex", "GUID",
                            "SMBArrayNumberOfElements", "VersionCount"}}) {}
};

// ---- Packs that are types

class GlobalFeaturePack final : public VarTypeFeaturePackBase {
public:
    // OpenObject and OpenEngine aren't overridden, so both give null for this type, and browsing
    // takes the base class's answer.
    GlobalFeaturePack()
        : VarTypeFeaturePackBase({"Global", 10, "Global", "VFP Global.vi", true, {"EnableTimestamp"}}) {}
    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        return IsSwitch(Get(variable, "EnableTimestamp"), error);
    }
    void mutateAttributes(uint32_t version, Variable* variable) const override {
        constexpr uint32_t kAlwaysTimestamps = 0x08102018;  // up to this version all variables had timestamps
        // Replaces a value that is already there, "False" included. The limit belongs to the old
        // versions: a file of 0x08102018 is changed, one of 0x08102019 isn't.
        if (version <= kAlwaysTimestamps) variable->SetAttribute(Key("EnableTimestamp"), "True");
    }
};

class FileFeaturePack final : public VarTypeFeaturePackBase {
public:
    // With entry 0 GetDisplayName() returns "File" itself, and the null folder makes
    // GetRunTimeUIPath() return an empty path before it uses the null file name.
    FileFeaturePack() : VarTypeFeaturePackBase({"File", 0, nullptr, nullptr, true, {"EnableTimestamp"}}) {}
    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        return IsSwitch(Get(variable, "EnableTimestamp"), error);
    }
    void getBrowseAttributes(const URL& url, const std::string& requested, const BrowseCall&, std::string* path,
                             std::string* browsedClass, bool* isRemote, Status* status) const override {
        // When GetFileClass finds no class, path and isRemote keep the values the caller gave
        // them, and status isn't told. Callers should therefore set them beforehand.
        if (status->IsError() || !dynamic::GetFileClass(url, requested, browsedClass)) return;
        *path = url.ToString(false).CStr();
        *isRemote = false;
    }
    // Ptr has to be the same shared_ptr type that the base class returns, since an override can't
    // return another smart pointer.
    dynamic::IObject::Ptr OpenObject(const URL& url, const std::string& leafClass, Status* status) const override {
        return dynamic::OpenFileObject(url, leafClass, status);
    }
    // The status is left unnamed: an error already in it doesn't stop the call, and no new one is
    // reported through it.
    dynamic::IEngine::Ptr OpenEngine(const URL& url, Status*) const override { return dynamic::OpenFileEngine(url); }
};

class VBXFeaturePack final : public VarTypeFeaturePackBase {
public:
    VBXFeaturePack() : VarTypeFeaturePackBase({"VBX", 0, nullptr, nullptr, true, {}}) {}
    void getBrowseAttributes(const URL& url, const std::string& requested, const BrowseCall&, std::string* path,
                             std::string* browsedClass, bool* isRemote, Status* status) const override {
        if (status->IsError()) return;
        // Unlike the search in the File pack, this one reports through status. The path and
        // isRemote are set after it whatever it reports, so filled outputs alone don't mean
        // success.
        dynamic::GetVBXClass(url, requested, browsedClass, status);
        *path = url.ToString(false).CStr();
        *isRemote = false;
    }
    dynamic::IObject::Ptr OpenObject(const URL& url, const std::string& leafClass, Status* status) const override {
        return dynamic::OpenVBXObject(url, leafClass, status);
    }
    dynamic::IEngine::Ptr OpenEngine(const URL& url, Status*) const override { return dynamic::OpenVBXEngine(url); }
};

class NetworkFeaturePack final : public VarTypeFeaturePackBase {
public:
    NetworkFeaturePack()
        : VarTypeFeaturePackBase({"Network",
                                  13,
                                  "Network",
                                  "VFP Network.vi",
                                  true,
                                  {"UseBuffering", "BuffSize", "ElemSize", "UseBinding", "AccessType", "URL",
                                   "ProjectPath", "PointsPerWaveform", "ProjectBinding", "SingleWriter", "OnScan"}}) {}

    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        const std::string* const isBuffered = Get(variable, "UseBuffering");
        // A missing switch is accepted here and counts as off below.
        if (isBuffered && !IsBooleanText(*isBuffered)) return Fail(error, kErrSettingNotABoolean);
        // Each size that is there must be at least 1 while buffering is on: "0" fails, a missing
        // one passes. PointsPerWaveform is tested whatever the data type is.
        if (IsTrue(isBuffered))
            for (const char* const size : {"BuffSize", "ElemSize", "PointsPerWaveform"})
                if (IsBelow(Get(variable, size), 1)) return Fail(error, kErrNoNetworkBuffer);
        const std::string* const isBound = Get(variable, "UseBinding");
        // Unlike UseBuffering, this switch must be there; a variable without it is refused even if
        // it has no other binding settings.
        if (!isBound) return Fail(error, kErrNoBindingSwitch);
        if (!IsBooleanText(*isBound)) return Fail(error, kErrSettingNotABoolean);
        // ValidateBinding has already written its code, so false is passed on without Fail. With
        // "False" the binding settings aren't looked at and may hold anything.
        if (IsTrue(isBound) && !ValidateBinding(variable, error)) return false;
        const std::string* const singleWriter = Get(variable, "SingleWriter");
        // IsSwitch doesn't fit here, as this switch has an error code of its own.
        return !singleWriter || IsBooleanText(*singleWriter) || Fail(error, kErrBadSingleWriter);
    }

    void mutateAttributes(uint32_t version, Variable* variable) const override {
        constexpr uint32_t kSizesInOrder = 0x08102028;  // before it, the two sizes of waveforms were exchanged
        // A file of exactly 0x08102028 already has the right order. It must be left alone, because
        // another exchange would bring the wrong order back.
        if (version >= kSizesInOrder || !variable->GetDataType().IsAnalogWaveform()) return;
        const std::string elements = Key("ElemSize"), points = Key("PointsPerWaveform");
        const std::string *const a = variable->FindAttribute(elements), *const b = variable->FindAttribute(points);
        // The texts are copied before the removals, since the pointers lead to attributes of the
        // variable and can't be relied on once those are gone.
        const std::string newPoints = a ? *a : "", newElements = b ? *b : "";
        // Presence is kept apart from the text, so that a missing setting stays missing and
        // doesn't come back as an empty one.
        const bool hasPoints = a, hasElements = b;
        // Both are removed first, so that a setting without a partner doesn't stay behind under
        // its old name. ElemSize "10" with PointsPerWaveform "200" ends as "200" and "10";
        // ElemSize "10" alone ends as PointsPerWaveform "10" alone.
        variable->RemoveAttribute(elements);
        variable->RemoveAttribute(points);
        if (hasElements) variable->SetAttribute(elements, newElements);
        if (hasPoints) variable->SetAttribute(points, newPoints);
    }

private:
    // Runs only when UseBinding is "True". The kind of access is checked first; then
    // ProjectBinding decides whether ProjectPath or URL names the source, and the one not chosen
    // is left unchecked. On false the code is already set.
    bool ValidateBinding(const Variable& variable, int32_t* error) const {
        const std::string* const access = Get(variable, "AccessType");
        if (!access) return Fail(error, kErrNoAccessType);
        if (*access != "read/write" && *access != "read only" && *access != "write only")
            return Fail(error, kErrBadAccessType);
        const std::string* const isInProject = Get(variable, "ProjectBinding");
        if (!isInProject) return Fail(error, kErrNoBindingSwitch);
        if (!IsBooleanText(*isInProject)) return Fail(error, kErrSettingNotABoolean);
        if (IsTrue(isInProject)) {
            const std::string* const path = Get(variable, "ProjectPath");
            if (!path) return Fail(error, kErrNoBinding);
            // Only an empty path is refused; whether the project holds such an item isn't checked
            // here.
            return !path->empty() || Fail(error, kErrBadBinding);
        }
        const std::string* const url = Get(variable, "URL");
        // An empty URL counts as missing, whereas an empty ProjectPath gives kErrBadBinding. For a
        // URL that code means a text that IsNetworkPath refuses.
        if (!url || url->empty()) return Fail(error, kErrNoBinding);
        return IsNetworkPath(*url) || Fail(error, kErrBadBinding);
    }
    // True for a path with at least a machine, a process and an item.
    static bool IsNetworkPath(const std::string& text) {
        // Building the TrevanoURL parses the text and may throw SyntaxError, which becomes a plain
        // false, so validateAttributes can answer with a code. Exceptions of other types still
        // reach the caller.
        try {
            const pemso::TrevanoURL path(pemso::WideString(text.c_str()));
            // Three segments are the least that pass; a relative path fails however many it has.
            return path.GetType() == pemso::TrevanoURL::Absolute && path.GetSegmentCount() > 2;
        } catch (const pemso::exception::SyntaxError&) {
            return false;
        }
    }
};

}  // namespace

// The pack classes above are local to this file, so a new one takes effect only when it is added
// to this list. The packs are raw pointers that the caller owns; deleting them through
// FeaturePackBase works because its destructor is virtual. Code that still holds a pack from the
// list must be done with it by then.
FeaturePackList MakeFeaturePacks() {
    return {new AlarmingFeaturePack,       new DescriptionFeaturePack, new InitialValueFeaturePack,
            new LoggingFeaturePack,        new ScalingFeaturePack,     new SecurityFeaturePack,
            new UpdateDeadbandFeaturePack, new RTFeaturePack,          new DeterministicFeaturePack,
            new GlobalFeaturePack,         new FileFeaturePack,        new VBXFeaturePack,
            new NetworkFeaturePack,        NewIndustrialFeaturePack()};
}

}  // namespace zd::variable
