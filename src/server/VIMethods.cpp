/*
 * Runs the methods of VIs that programs ask for by number. VIDoMethod finds the number in a sorted
 * table and calls the row's function through TryMgErr. These functions take their arguments and
 * give their answers through MethodParameters, which treats a parameter that wasn't sent as an
 * empty value. The questions about a method's flags and kind use the same table, so they follow
 * when a row changes. A number without a row gets one of two errors, depending on whether it is
 * listed as no method.
 */
#include "server/VIMethods.h"

#include <algorithm>
#include <iterator>

#include "heapobjs/ObjectProperties.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "panel/PanelLoading.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "vi/VI.h"

// Functions for parameters.

QXDataPtr MethodParameters::Value(int32_t index, const TDImpPtr& usual) const {
    // A program may send fewer parameters than a method knows. One past the end gives a value
    // without type and data, which the functions below take as not given.
    if (index >= m_request.count) return {};
    const PropEntry& entry = m_request.parameters[index];
    // The type that came with the request wins, and usual only stands in for a missing one.
    return {entry.type ? entry.type : usual, entry.data};
}
bool MethodParameters::Bool(int32_t index, bool usual) const {
    const void* const data = Data(index);
    // The value is one byte, and any number but 0 counts as true.
    return data ? *static_cast<const uint8_t*>(data) != 0 : usual;
}
int32_t MethodParameters::Number(int32_t index, int32_t usual) const {
    // GetInt32 works by the value's type, so the program may send a number of another size.
    const QXDataPtr value = Value(index, GetInt32TDR());
    return value.data ? value.GetInt32() : usual;
}
std::string MethodParameters::Text(int32_t index) const {
    const QXDataPtr value = Value(index, GetStringTDR());
    std::string text;
    if (value.data) value.GetString(&text);
    return text;
}
Path MethodParameters::GetPath(int32_t index) const {
    const QXDataPtr value = Value(index);
    // A value without a type is taken to be a path. One with another type gives null, just like a
    // missing one.
    return value.data && (!value.type || value.type.IsPath()) ? *static_cast<const Path*>(value.data) : nullptr;
}
QxVariant** MethodParameters::VariantHolder(int32_t index) const {
    const QXDataPtr value = Value(index);
    // Null means that the parameter is missing or isn't a variant. The holder itself may still
    // hold null.
    return !value.type || value.type.IsVariant() ? static_cast<QxVariant**>(value.data) : nullptr;
}
bool IsArrayOfNumbers(const TDImpPtr& type, size_t bytes) {
    // Only arrays with one dimension pass. The argument bytes is the size of one element, so 4
    // asks for an array of 32-bit numbers.
    if (!type.IsArray() || type.NumDims() != 1) return false;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    return element.IsNumeric() && element.DataSize() == bytes;
}
UHandle* MethodParameters::Numbers(int32_t index, size_t bytes) const {
    const QXDataPtr value = Value(index);
    // Gives the place of the handle and not the handle, so that callers can swap in a new array.
    return !value.type || IsArrayOfNumbers(value.type, bytes) ? static_cast<UHandle*>(value.data) : nullptr;
}
const QxVariant* MethodParameters::Variant(int32_t index) const {
    // Made once and never deleted, so the pointer given out stays valid.
    static const QxVariant& empty = *new QxVariant;  // programs may hold null for it
    QxVariant** const holder = VariantHolder(index);
    if (!holder) return nullptr;
    // Callers can thus tell a missing parameter, which is null, from one that is there but holds
    // nothing.
    return *holder ? *holder : &empty;
}
void MethodParameters::Give(int32_t index, bool value) const {
    const QXDataPtr to = Value(index);
    // A value of another type stays untouched, and no error tells of it.
    if (to.data && (!to.type || to.type.IsBoolean())) *static_cast<uint8_t*>(to.data) = value;
}
void MethodParameters::Give(int32_t index, int32_t number) const {
    QXDataPtr value = Value(index, GetInt32TDR());
    if (value.data) value.SetInt32(number);
}
MgErr MethodParameters::Give(int32_t index, const std::string& text) const {
    QXDataPtr value = Value(index, GetStringTDR());
    // An answer that the program didn't ask for is no error.
    return value.data ? value.SetString(text) : MgErr{kErrNone};
}
MgErr MethodParameters::GivePath(int32_t index, const PathRef& path) const {
    const QXDataPtr to = Value(index);
    if (!to.data) return kErrNone;
    // Unlike the Boolean above, a value of another type is an error here.
    return !to.type || to.type.IsPath() ? path.CopyToPath(static_cast<Path*>(to.data)) : MgErr{kErrBadArg};
}
MgErr GiveTexts(const QXDataPtr& array, const std::vector<std::string>& texts) {
    QXDataPtr to = array;
    if (!to.type.IsArray()) return kErrBadArg;
    // The size is set first so that the elements exist when they are filled. The first error ends
    // the loop and is returned, with the earlier texts already in place.
    MgErr err = to.SetArraySize(static_cast<int32_t>(texts.size()));
    for (size_t i = 0; i < texts.size() && !err; i++) err = to.Element(static_cast<int32_t>(i)).SetString(texts[i]);
    return err;
}

MgErr GivePaths(const QXDataPtr& array, const std::vector<Path>& paths) {
    QXDataPtr to = array;
    // The element type is checked here because the loop below casts the data of each element to a
    // path.
    if (!to.type.IsArray() || !GetEltTDRFromContainer(to.type).IsPath()) return kErrBadArg;
    MgErr err = to.SetArraySize(static_cast<int32_t>(paths.size()));
    for (size_t i = 0; i < paths.size() && !err; i++)
        err = PathRef(paths[i]).CopyToPath(static_cast<Path*>(to.Element(static_cast<int32_t>(i)).data));
    return err;
}

MgErr EnsurePanel(VirtualInstrument& vi) {
    if (vi.GetFPHeap()) return kErrNone;
    const MgErr err = LoadPanelHeap(vi);
    // Loading can end without an error and still leave no panel, which counts as kErrNoPanel.
    return err ? err : vi.GetFPHeap() ? MgErr{kErrNone} : kErrNoPanel;
}

// The table of the methods.

namespace {

// Numbers from here to kLast belong to methods. Inside this range a number without a row is either
// listed in kNoMethods or kept for editors.
constexpr uint32_t kFirst = 1000, kLast = 1203;

MgErr DoNothing(VIRef&, MethodRequest&) {
    return kErrNone;
}
MgErr NotHere(VIRef&, MethodRequest&) {  // not on this system
    return kErrNotSupported;
}

// One row serves the numbers from first to last, both included. Rows must ascend and not overlap,
// since FindMethod searches them by halves. A row without flags can run while the VI runs and
// works on the targets of the reference.
struct Method {
    uint32_t first, last;
    MgErr (*run)(VIRef& ref, MethodRequest& request);
    uint32_t flags = kPropWhileRunning | kPropOnTargets;
};
// kAnywhere leaves out kPropOnTargets, which the other two sets and the default have.
constexpr uint32_t kAnywhere = kPropWhileRunning, kOfPanel = kPropWhileRunning | kPropOnTargets | kPropNeedsPanel,
                   kOfWindow = kPropWhileRunning | kPropOnTargets | kPropOnUIThread;
// The methods by number. Methods that are not in the table are for editors, and refused.
constexpr Method kMethods[] = {
    {1001, 1001, ImportVIStrings, kOfPanel},
    {1003, 1003, RunVI, kAnywhere | kPropNeedsPanel},
    {1004, 1004, AbortVI, kAnywhere},
    {1005, 1005, PrintPanel, kOfPanel},
    {1009, 1009, SetFlatValue},
    {1010, 1010, GetFlatValue},
    {1012, 1012, ResetToDefaults, kOfPanel},
    {1016, 1016, GetPanelPicture, kOfPanel},
    {1019, 1019, PrintPanel, kOfPanel},
    {1020, 1020, GetAllFlatValues, kOfPanel},
    {1021, 1021, GetCompilePlaces},
    {1028, 1029, CallTopLeftPane, kOfPanel},
    {1032, 1032, OpenPanelForHost, kOfWindow},
    {1033, 1033, DeleteTagEverywhere},
    {1034, 1034, SetTagWhereItIs},
    {1035, 1035, SetTagPersistence},
    {1036, 1036, DeleteAllTags},
    {1037, 1037, SetTag},
    {1038, 1038, GetTag},
    {1039, 1039, DeleteTag},
    {1041, 1041, ControlExecution, kAnywhere},
    {1042, 1042, DoNothing},
    {1045, 1045, PrintPanel, kOfPanel},
    {1046, 1046, DescribeTerminals, kOfPanel},
    {1050, 1050, GetFlatVI},
    {1051, 1051, SetControlValue},
    {1052, 1052, GetControlValue},
    {1053, 1053, GetAllValues, kOfPanel},
    {1057, 1057, GetIcons},
    {1059, 1059, GetPanelPicture, kOfPanel},
    {1060, 1060, OpenPanelInState, kOfWindow},
    {1061, 1061, CloseItsPanel, kOfWindow},
    {1062, 1062, GetPanelPicture, kOfPanel},
    {1063, 1063, GetSignatureDigest},
    {1068, 1068, NotHere},
    {1069, 1069, GetConnectorPicture, kOfPanel},
    {1070, 1071, ToggleRemoteControl},
    {1072, 1072, ListRemoteClients},
    {1073, 1073, DisconnectRemoteClient},
    {1074, 1074, RemoveWindowHold},
    {1075, 1075, AddWindowHold},
    {1076, 1076, LetVIBePurged},
    {1077, 1077, GetSignatureDigest},
    {1080, 1080, OpenPanelInState, kOfWindow},
    {1083, 1084, DoNothing},
    {1087, 1087, EndTextEntry},
    {1089, 1089, CenterWindow, kOfPanel},
    {1093, 1093, GetRunTimePosition, kOfPanel},
    {1094, 1098, SetRunTimePosition, kOfPanel},
    {1107, 1107, GetTagNames},
    {1124, 1124, GetKeyFocusControl, kOfPanel},
    {1127, 1127, RunVI, kAnywhere | kPropNeedsPanel},
    {1130, 1130, GetDefaultValue},
    {1131, 1131, GetValueByPath},
    {1132, 1132, OpenInstanceVI},
    {1136, 1136, GetValueType},
    {1143, 1143, OpenPanelForHost, kOfWindow},
    {1146, 1146, GetDependencies},
    {1148, 1148, ReleaseWhenVIStops, kAnywhere},
    {1150, 1151, OpenLibraryNeighbour},
    {1152, 1156, DoNothing},
    {1170, 1170, ClearProfile, kAnywhere},
    {1172, 1172, GetLibraryAccess},
    {1180, 1180, GetContainingLibrary},
    {1186, 1186, GrowClonePool, kAnywhere},
    {1187, 1187, GetIcons},
    {1188, 1188, DescribeTerminals, kOfPanel},
    {1190, 1190, GetTerminalValues, kOfPanel},
    {1191, 1191, GetControlIndex},
    {1195, 1195, GetInternalStats, kOfWindow},
    {1197, 1199, DoNothing},
    {1200, 1200, NotHere},
    {0x69A73C00, 0x69A73C00, ConfigureMethodSignature, kAnywhere},
};
// Must stay sorted for the binary search in VIDoMethod. For example, 1013 is listed here and gives
// kErrNoMethod, while 1002 is neither here nor in the table and gives kErrNotServed.
constexpr uint16_t kNoMethods[] = {1013, 1014, 1015, 1017, 1030, 1085, 1104, 1109, 1110, 1115, 1117,
                                   1118, 1119, 1121, 1122, 1123, 1141, 1142, 1159, 1162, 1163, 1164,
                                   1165, 1166, 1167, 1175, 1176, 1177, 1178, 1192, 1193};

const Method* FindMethod(uint32_t id) {
    // Finds the first row that ends at or after the number, and then checks that the row also
    // begins early enough. So 1095 gives the row 1094 to 1098, while 1099 lands on the row of 1107
    // and gives null.
    const Method* const found = std::lower_bound(std::begin(kMethods), std::end(kMethods), id,
                                                 [](const Method& one, uint32_t number) { return one.last < number; });
    return found != std::end(kMethods) && found->first <= id ? found : nullptr;
}

}  // namespace

uint32_t VIMethodFlags(uint32_t method) {
    const Method* const found = FindMethod(method);
    // An unknown number gets the weakest needs, so that no panel is loaded before VIDoMethod
    // refuses it.
    return found ? found->flags : kPropWhileRunning;
}
bool IsVIMethodForValues(uint32_t method) {
    const Method* const found = FindMethod(method);
    // Compares functions and not numbers, so a number added to the table for one of these
    // functions is covered at once.
    return found && (found->run == GetControlValue || found->run == GetAllValues || found->run == GetDefaultValue ||
                     found->run == GetValueByPath);
}
bool IsRunThatClosesRef(const MethodRequest& request) {
    const Method* const found = FindMethod(request.id);
    // Holds for both numbers that run a VI, 1003 and 1127. Their parameter 2 decides.
    return found && found->run == RunVI && MethodParameters(request).Bool(2);
}
MgErr VIDoMethod(VIRef& ref, MethodRequest& request) {
    const Method* const found = FindMethod(request.id);
    if (found) return TryMgErr([&] { return found->run(ref, request); });
    // Only a number in the range that isn't listed as missing is said to be for editors. Anything
    // else is logged as a bad selector.
    if (request.id >= kFirst && request.id <= kLast &&
        !std::binary_search(std::begin(kNoMethods), std::end(kNoMethods), request.id))
        return kErrNotServed;
    DbgMsg(kDWarn) << "VIDoMethod: bad selector: " << request.id;
    return kErrNoMethod;
}
