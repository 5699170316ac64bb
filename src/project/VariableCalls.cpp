// Properties of shared variables in projects. Variables store their settings as texts, grouped in feature packs; each
// property has a type of its own.
#include <strings.h>

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "project/ItemSelectors.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectRefsPriv.h"
#include "project/VariableItems.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDAttributes.h"
#include "variable/AttributeNumbers.h"
#include "variable/Industrial.h"
#include "variable/IndustrialPack.h"
#include "variable/TypeHandles.h"
#include "variable/VariableManager.h"

using zd::variable::Variable;

namespace {

// Tells how the stored text of a property is turned into the value that a program gets. Most kinds
// are handled in GiveAttribute; kPack and kSpecial are sorted out before that.
enum class As : uint8_t {
    kPack,     // true when the variable has the feature pack
    kBoolean,  // true for the text "True"
    // A missing attribute reads as true, and for kOffByDefault as false. For other kinds a missing
    // attribute is the error kErrNoVariableSetting.
    kOnByDefault,
    kOffByDefault,
    kHigh,  // true for the text "High"
    kNumber,
    kDouble,
    // Programs see percent: a stored "0.05" is given as 5.
    kPercent,  // stored as a fraction
    kChoice,   // one of the names in the caller's enumeration type
    kText,
    kPath,
    // Chosen by the number of the property in GiveSpecial. The key in such a row is just a label
    // there.
    kSpecial,
};
// The key is the name of an attribute with its feature pack in front, such as "Scaling:RawMin".
// For kPack it is the name of the pack alone.
struct Row {
    As as;
    const char* key;
};
// Makes nine rows: four here and five from ALARM_END. Since rows are found by position, adding one
// here would shift all properties that follow, once for each of the four limits.
#define ALARM_LIMIT(kind)                                                               \
    {As::kBoolean, "Alarming:" kind ":Enabled"}, {As::kText, "Alarming:" kind ":Name"}, \
        {As::kDouble, "Alarming:" kind ":Limit"}, {As::kPercent, "Alarming:" kind ":Deadband"}, ALARM_END(kind)
// The five rows that close each alarm group, in the same order for all groups.
#define ALARM_END(kind)                                                                        \
    {As::kNumber, "Alarming:" kind ":Priority"}, {As::kChoice, "Alarming:" kind ":AckType"},   \
        {As::kText, "Alarming:" kind ":Area"}, {As::kText, "Alarming:" kind ":Description"}, { \
        As::kBoolean, "Alarming:" kind ":AllowLog"                                             \
    }
// The two rows that open a group without a limit. Rows of the group's own may follow before
// ALARM_END.
#define ALARM_BEGIN(kind)                          \
    {As::kBoolean, "Alarming:" kind ":Enabled"}, { \
        As::kText, "Alarming:" kind ":Name"        \
    }

// The number of a property minus kFirst is its index in kRows. For example, 0x4F483C22 gives 0x22,
// or 34, which is "Alarming:HiHi:Enabled".
constexpr uint32_t kFirst = 0x4F483C00;
// The position of a row is its number, so rows can't be reordered or removed, and new ones go at
// the end. Two keys occur twice, "Network:ProjectPath" and "Network:AccessType": the later rows
// have numbers of their own, for which AccessVariableProperty adds a check.
constexpr Row kRows[] = {
    // sorted by the numbers of the properties
    {As::kSpecial, "name"},
    {As::kSpecial, "type"},
    {As::kSpecial, "kind"},
    {As::kSpecial, "Description:Description"},
    {As::kBoolean, "Network:UseBuffering"},
    {As::kNumber, "Network:BuffSize"},
    {As::kNumber, "Network:ElemSize"},
    {As::kBoolean, "Network:UseBinding"},
    {As::kChoice, "Network:AccessType"},
    {As::kText, "Network:URL"},
    {As::kText, "Network:ProjectPath"},
    {As::kPack, "Real-Time Features"},
    {As::kBoolean, "Real-Time Features:UseBuffering"},
    {As::kNumber, "Real-Time Features:BufferLength"},
    {As::kNumber, "Real-Time Features:ArrayLength"},
    {As::kNumber, "Real-Time Features:DatapointsInWaveform"},
    {As::kPack, "Scaling"},
    {As::kChoice, "Scaling:Type"},
    {As::kDouble, "Scaling:RawMin"},
    {As::kDouble, "Scaling:RawMax"},
    {As::kDouble, "Scaling:EngMin"},
    {As::kDouble, "Scaling:EngMax"},
    {As::kBoolean, "Scaling:Coerce"},
    {As::kBoolean, "Scaling:Invert"},
    {As::kNumber, "Scaling:InvertMask"},
    {As::kNumber, "Scaling:SelectMask"},
    {As::kPath, "Scaling:CustomVI"},
    {As::kPack, "Logging"},
    {As::kBoolean, "Logging:LogEvents"},
    {As::kBoolean, "Logging:LogData"},
    {As::kDouble, "Logging:TimeRes"},
    {As::kDouble, "Logging:ValueRes"},
    {As::kPercent, "Logging:Deadband"},
    {As::kPack, "Alarming"},
    ALARM_LIMIT("HiHi"),
    ALARM_LIMIT("Hi"),
    ALARM_LIMIT("Lo"),
    ALARM_LIMIT("LoLo"),
    ALARM_BEGIN("BitArray"),
    {As::kNumber, "Alarming:BitArray:InvertMask"},
    {As::kNumber, "Alarming:BitArray:SelectMask"},
    {As::kChoice, "Alarming:BitArray:AlarmOn"},
    ALARM_END("BitArray"),
    ALARM_BEGIN("Boolean"),
    {As::kHigh, "Alarming:Boolean:AlarmOn"},
    ALARM_END("Boolean"),
    ALARM_BEGIN("Custom"),
    {As::kPath, "Alarming:Custom:VIPath"},
    ALARM_END("Custom"),
    ALARM_BEGIN("Status"),
    ALARM_END("Status"),
    ALARM_BEGIN("ROC"),
    {As::kDouble, "Alarming:ROC:ROCChange"},
    {As::kDouble, "Alarming:ROC:ROCTime"},
    ALARM_END("ROC"),
    {As::kBoolean, "Alarming:EventOnDataChange"},
    {As::kBoolean, "Alarming:EventOnUserInputOnly"},
    {As::kPack, "Time-Triggered"},
    {As::kBoolean, "Time-Triggered:SMBVariable"},
    {As::kNumber, "Time-Triggered:MaxSize"},
    {As::kNumber, "Time-Triggered:SlotOffset"},
    {As::kNumber, "Time-Triggered:TransmissionTime"},
    {As::kNumber, "Time-Triggered:TableIndex"},
    {As::kText, "Time-Triggered:GUID"},
    {As::kNumber, "Time-Triggered:SMBArrayNumberOfElements"},
    {As::kSpecial, "path"},
    {As::kNumber, "Network:PointsPerWaveform"},
    {As::kPack, "Initial Value"},
    {As::kSpecial, "Initial Value:Value"},
    {As::kBoolean, "Network:ProjectBinding"},
    {As::kOnByDefault, "Network:OnScan"},
    {As::kPack, "Update Deadband"},
    {As::kPercent, "Update Deadband:Source Deadband"},
    {As::kPercent, "Update Deadband:User Deadband"},
    {As::kSpecial, "value"},
    {As::kOffByDefault, "Global:EnableTimestamp"},
    {As::kSpecial, "current value"},
    {As::kChoice, "Logging:LogFormat"},
    {As::kText, "Scaling:EngUnit"},
    {As::kBoolean, "Industrial:EnableTimestamp"},
    {As::kBoolean, "Industrial:IsNetworkPublished"},
    {As::kSpecial, "Industrial:Mode"},
    {As::kNumber, "Industrial:ChannelIndex"},
    {As::kChoice, "Industrial:IODirection"},
    {As::kText, "Network:ProjectPath"},
    {As::kBoolean, "Industrial:BufferingEnabled"},
    {As::kNumber, "Industrial:BufferSize"},
    {As::kBoolean, "Industrial:RSI"},
    {As::kChoice, "Network:AccessType"},
};
// 0x92 is 146 rows. This catches a row that was lost or added, but not two that were swapped.
static_assert(std::size(kRows) == 0x92);

// Ignores case, which is why "True" in a setting matches the "TRUE" that the code compares with.
bool IsSame(const std::string& a, const char* b) {
    return !strcasecmp(a.c_str(), b);
}
bool HasPack(const Variable& variable, const char* name) {
    return std::ranges::any_of(variable.GetFeaturePacks(),
                               [name](const std::string& one) { return IsSame(one, name); });
}

MgErr GiveChoice(const ItemPropertyCall& call, const std::string& text) {
    // The names come from the type that the caller expects, not from a list here. Without a type
    // there are no names, the loop doesn't run, and the result is kErrBadArg.
    const TDEnumImpPtr names = call.entry.type ? call.entry.type.GetEnum() : TDEnumImpPtr();
    for (uint32_t i = 0; names && i < names->NumItems(); i++)
        if (IsSame(text, PStrToStdString(names->ItemName(i)).c_str())) return call.Give(i);
    return kErrBadArg;
}
// The target may have any numeric type; SetDouble stores the value in that type. Other targets are
// refused before anything is written.
MgErr GiveDouble(const ItemPropertyCall& call, double value) {
    QXDataPtr to = call.Value(GetFloat64TDR());
    if (!to.type.IsNumeric()) return kErrBadArg;
    to.SetDouble(value);
    return kErrNone;
}

// Looks up the text by the row's key and converts it as the row's kind demands. A text that can't
// be read as its kind gives kErrBadArg, which callers can tell from the kErrNoVariableSetting of a
// missing one.
MgErr GiveAttribute(const ItemPropertyCall& call, const Variable& variable, const Row& row) {
    const std::string* const text = variable.FindAttribute(row.key);
    // The defaults have to be handled before the general test for a missing text, which would turn
    // them into errors.
    if (!text && row.as == As::kOnByDefault) return call.Give(true);
    if (!text && row.as == As::kOffByDefault) return call.Give(false);
    if (!text) return kErrNoVariableSetting;
    switch (row.as) {
        case As::kBoolean:
        case As::kOnByDefault:
        case As::kOffByDefault:
            return call.Give(IsSame(*text, "TRUE"));
        case As::kHigh:
            return call.Give(IsSame(*text, "High"));
        case As::kNumber: {
            uint32_t number = 0;
            int32_t negative = 0;  // some masks were saved as negative numbers
            // Unsigned comes first, because large masks such as 4294967295 don't fit a signed
            // number. A text "-1" is then read as signed and given as 4294967295, so the bits of
            // the mask stay the same.
            if (zd::variable::ReadAttributeInteger(*text, &number)) return call.Give(number);
            if (!zd::variable::ReadAttributeInteger(*text, &negative)) return kErrBadArg;
            return call.Give(static_cast<uint32_t>(negative));
        }
        case As::kDouble:
        case As::kPercent: {
            double number = 0;
            if (!zd::variable::ReadAttributeNumber(*text, &number)) return kErrBadArg;
            return GiveDouble(call, row.as == As::kPercent ? number * 100 : number);
        }
        case As::kChoice:
            return GiveChoice(call, *text);
        case As::kPath:
            // Paths are stored with the separators of Unix, whatever machine this runs on, so the
            // format is named explicitly.
            return call.GivePathOf(PathRef(*text, PathRefFormatUnix()));
        // Reached for kText, whose text is given as it is.
        default:
            return call.Give(*text);
    }
}

// Gives the initial value in the type of the variable: directly, or in a variant if the caller wants one.
MgErr GiveInitialValue(const ItemPropertyCall& call, const Variable& variable) {
    const std::string* const text = variable.FindAttribute("Initial Value:Value");
    const TDImpPtr& type = variable.GetDataType();
    if (!text) return kErrNoVariableSetting;
    // A variable without a type, or with a type definition, has no initial value that could be
    // built here.
    if (!type || type.GetTypedef()) return kErrBadArg;
    MgErr err = kErrNone;
    // A temporary value of the variable's own type. It is filled first and copied to the caller at
    // the end, so an unreadable text leaves the caller's value alone.
    QXLocalValue value(type, &err);
    if (err) return err;
    const uint16_t code = type.PlainCode();
    if (type.IsBoolean()) {
        *static_cast<uint8_t*>(value.data) = IsSame(*text, "TRUE");
    } else if (type.IsString()) {
        err = value.SetString(*text);
    } else if (code == kTCUInt64 || code == kTCInt64) {
        // These are read as integers because a double has just 53 bits for them: 9007199254740993
        // would come back as 9007199254740992. This branch has to stay before the one for other
        // numbers, whose range of codes includes the 64-bit types too.
        const bool isRead = code == kTCUInt64
                                ? zd::variable::ReadAttributeInteger(*text, static_cast<uint64_t*>(value.data))
                                : zd::variable::ReadAttributeInteger(*text, static_cast<int64_t*>(value.data));
        if (!isRead) return kErrBadArg;
    } else if ((code >= kTCInt8 && code <= kTCUInt64) || code == kTCFloat32 || code == kTCFloat64) {
        // Smaller integers and floating-point numbers fit a double, so one conversion serves for
        // all of them.
        double number = 0;
        if (!zd::variable::ReadAttributeNumber(*text, &number)) return kErrBadArg;
        value.SetDouble(number);
    } else {
        // Types such as arrays and clusters end here, since a single text isn't converted into
        // them.
        return kErrBadArg;
    }
    return err ? err : call.Value(GetVariantTDR()).CopyFrom(value);
}

// Gives the flattened type descriptor as an array of 16-bit words, built from pairs of bytes with
// the high byte first.
MgErr GiveTypeWords(const ItemPropertyCall& call, const Variable& variable) {
    const std::vector<uint8_t> bytes = zd::variable::FlattenTypeDescriptor(variable.GetDataType());
    QXDataPtr words = call.Value();
    // The caller's value has to be an array. It is resized before it is filled, because the
    // elements must exist before they are written.
    if (!words.type || !words.type.IsArray()) return kErrBadArg;
    // Two bytes make a word, so 12 bytes give 6 elements. The division rounds down, which keeps
    // the loop within the bytes.
    const auto count = static_cast<int32_t>(bytes.size() / 2);
    if (const MgErr err = words.SetArraySize(count)) return err;
    // The bytes 0x12 and 0x34 become 0x1234. The cast to int16_t keeps the sign: 0x80 and 0x00
    // become -32768.
    for (int32_t i = 0; i < count; i++)
        words.Element(i).SetInt32(static_cast<int16_t>(bytes[size_t(i) * 2] << 8 | bytes[size_t(i) * 2 + 1]));
    return kErrNone;
}

MgErr GiveKind(const ItemPropertyCall& call, const Variable& variable) {
    // The position is the value that programs get, so "Network" is 1 and "Industrial" is 3. The
    // order has to stay.
    constexpr const char* kKinds[] = {"Global", "Network", "Time-Triggered", "Industrial"};
    const std::string& name = variable.GetVarTypeName();
    for (uint32_t i = 0; i < std::size(kKinds); i++)
        if (IsSame(name, kKinds[i])) return call.Give(i);
    DbgMsg(kDWarnInternal) << "Unknown variable type";
    return kErrNone;
}
MgErr GiveMode(const ItemPropertyCall& call, const Variable& variable) {
    const std::string* const text = variable.FindAttribute("Industrial:Mode");
    uint32_t mode = 0;
    if (!text) return kErrNoVariableSetting;
    if (!zd::variable::ReadAttributeInteger(*text, &mode)) return kErrBadArg;
    // Stored modes start at 1 and the caller's enumeration at 0, so 1 is given as 0 and 2 as 1.
    // Other modes have no entry there and fail below.
    if (mode == 1 || mode == 2) return call.Give(mode - 1);
    DbgMsg(kDWarn) << "Need to add mode " << mode << "to GetIOVariableModeTD() enum";
    return kErrGeneric;
}

// Finds a variable by a path of names: the machine, the libraries around the variable, and the variable itself. Folders
// aren't named.
CProjectItem* FindByNames(CProject& project, const std::string& path) {
    InterfaceRef<IqxProjectItem> at;
    // One slash anywhere makes the slash the separator for the whole path; a backslash is then
    // part of a name.
    const char separator = path.find('/') == std::string::npos ? '\\' : '/';
    // The search starts at the project's own item. A nonzero result means that there is no wrapper
    // to search from.
    if (CProjectItem::GetWrapper(&project, at.Var())) return nullptr;
    // Just the first name is looked up as a machine. In "/PC/Lib/Speed" the empty name before the
    // first slash is skipped, "PC" is found as a device, and "Lib" and "Speed" as a library or
    // variable.
    bool isInMachine = false;
    for (size_t begin = 0; begin < path.size();) {
        // The last name has no separator after it, so the end is limited to the size of the path.
        // The next begin then lies past the size, which ends the loop.
        const size_t end = std::min(path.find(separator, begin), path.size());
        const std::string name = path.substr(begin, end - begin);
        begin = end + 1;
        if (name.empty()) continue;
        const InterfaceRef selector(isInMachine
                                        ? NewItemNameSelector(name, {kItemTypeVariable, kItemTypeLibrary}, false)
                                        : NewComputingDeviceSelector(name));
        InterfaceRef<IqxProjectItem> found;
        // One name that isn't found ends the search; there is no partial result.
        if (at->FindItem(selector.Get(), found.Var()) || !found) return nullptr;
        // The next name is searched from the item just found, so equal names in other libraries
        // aren't mixed up with it.
        at = std::move(found);
        isInMachine = true;
    }
    // A path without names leaves this at the project's own item, so callers have to check the
    // type of the result.
    return GetItemOfWrapper(at.Get());
}

// Finds the variable that an alias stands for, anywhere in the project.
zd::variable::VariableItem RootOf(CProjectItem& item, std::shared_ptr<const Variable> variable) {
    CProject& project = *item.GetProject();
    // Turns a path into a variable item for GetRootVariable. The result is empty when nothing was
    // found or when the item isn't a variable.
    const auto find = [&project](const std::string& path) -> zd::variable::VariableItem {
        const std::shared_ptr<CProjectData>& document = project.GetDocument();
        const CProjectDataItem* const element = document && !path.empty() ? document->FindItemByPath(path) : nullptr;
        CProjectItem* const listed = CProjectItem::FromDataItem(element);
        // The document's own paths are tried first. If that finds nothing, or something that isn't
        // a variable, the path is read as a list of names.
        CProjectItem* const at = listed && listed->IsOfType(kItemTypeVariable) ? listed : FindByNames(project, path);
        if (!at || !at->IsOfType(kItemTypeVariable)) return {};
        // The settings are read afresh from the item that was found, so the result doesn't depend
        // on the variable that the caller passed in.
        return {at, std::make_shared<Variable>(zd::variable::PropertyBagToVariable(*GetVariablePropertyBag(*at)))};
    };
    return zd::variable::GetRootVariable({&item, std::move(variable)}, find);
}

// Serves the rows marked kSpecial, chosen by number because each needs a way of its own. A new row
// of this kind needs a case here, otherwise it is answered with the variable's value.
MgErr GiveSpecial(const ItemPropertyCall& call, const Variable& variable) {
    switch (call.entry.id) {
        case 0x4F483C00:
            return call.Give(call.item.GetName());
        case 0x4F483C01:
            return GiveTypeWords(call, variable);
        case 0x4F483C02:
            return GiveKind(call, variable);
        case 0x4F483C03: {
            const std::string* const text = variable.FindAttribute("Description:Description");
            // A variable without the pack simply has no description, so it gives an empty text. If
            // the pack is there but its text is missing, that is an error.
            if (!HasPack(variable, "Description")) return call.Give(std::string());
            return text ? call.Give(*text) : kErrNoVariableSetting;
        }
        case 0x4F483C7A:
            // The answer is an empty path for each variable; nothing is looked up.
            return call.GivePathOf(PathRef());
        case 0x4F483C7D:
            return GiveInitialValue(call, variable);
        case 0x4F483C83: {
            const QXDataPtr to = call.Value(GetVariantTDR());
            // This property gives the value as a variant and accepts no other target, because the
            // data is treated as a pointer to a variant just below.
            if (!to.type.IsVariant()) return kErrBadArg;
            return QxVariant::CopyInto(&variable.GetValue(), static_cast<QxVariant**>(to.data));
        }
        case 0x4F483C8A:
            return GiveMode(call, variable);
        // Of the rows marked kSpecial, just 0x4F483C85 arrives here. It gives the value in the
        // value's own type, where 0x4F483C83 gives a variant.
        default: {  // the value itself
            const QxVariant& value = variable.GetValue();
            return call.Value(value.Type()).CopyFrom({value.Type(), value.Data()});
        }
    }
}

}  // namespace

// Checks the request, reads the variable from the item's property bag, and then lets the kind of
// the row choose the conversion. The checks for industrial variables come before any value is
// given, so programs get the specific error and not one about a missing setting.
MgErr AccessVariableProperty(const ItemPropertyCall& call) {
    enum : uint32_t {
        kTimestamps = 0x4F483C88,
        kChannel = 0x4F483C8B,
        kDirection = 0x4F483C8C,
        kAliasPath = 0x4F483C8D,
        kScanned = 0x4F483C90,
        kAliasAccess = 0x4F483C91,
    };
    // Properties can just be read here. Writing is answered with kErrNotServed before the item is
    // looked at.
    if (!call.IsRead()) return kErrNotServed;
    if (!call.item.IsOfType(kItemTypeVariable)) return kErrNoObject;
    const uint32_t id = call.entry.id;
    // The subtraction is unsigned, so a number below kFirst wraps to a huge one: 0x4F483BFF gives
    // 0xFFFFFFFF. One comparison thus covers both ends of the table.
    if (id - kFirst >= std::size(kRows)) {
        DbgMsg(kDWarn) << "Unhandled Variable Property";
        return kErrGeneric;
    }
    const Row& row = kRows[id - kFirst];
    auto variable =
        std::make_shared<const Variable>(zd::variable::PropertyBagToVariable(*GetVariablePropertyBag(call.item)));
    const bool isIndustrial = HasPack(*variable, zd::variable::kIndustrialPack);
    const zd::variable::IndustrialMode mode = zd::variable::GetIndustrialMode(*variable);
    // The channel belongs to industrial points alone, so other variables get kErrOnlyPoints.
    // kScanned is restricted just for industrial variables; others go on to the normal lookup.
    if (id == kChannel || (id == kScanned && isIndustrial))
        if (!isIndustrial || mode != zd::variable::IndustrialMode::kPoint) return kErrOnlyPoints;
    // These two numbers share their keys with ordinary network properties. Industrial variables
    // that aren't aliases are refused, while variables of other kinds pass.
    if ((id == kAliasPath || id == kAliasAccess) && isIndustrial && mode != zd::variable::IndustrialMode::kAlias)
        return kErrOnlyAliases;
    // An alias takes these two settings from the variable it stands for. If no root is found, its
    // own settings are used. This comes after the checks above, which concern the variable that
    // was asked about.
    if (id == kTimestamps || id == kDirection)
        if (const zd::variable::VariableItem root = RootOf(call.item, variable); root.variable)
            variable = root.variable;
    switch (row.as) {
        case As::kSpecial:
            return GiveSpecial(call, *variable);
        // A pack that is missing gives false here and no error, so programs can ask for it before
        // they read its settings.
        case As::kPack:
            return call.Give(HasPack(*variable, row.key));
        default:
            return GiveAttribute(call, *variable, row);
    }
}

// Programs can't ask for an update: settings are read again whenever they are needed.
MgErr DoVariableMethod(const ItemMethodCall& call) {
    // An item that is no variable gets kErrNoObject, so programs can tell a wrong item from a
    // method that isn't supported.
    return call.item.IsOfType(kItemTypeVariable) ? kErrNotSupported : MgErr{kErrNoObject};
}
