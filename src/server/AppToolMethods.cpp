// Methods for tools: about types, pictures, menus and VIs, and for VIs that tools register for classes of objects.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>

#include "QXManager/ImageFiles.h"
#include "UDClass/ClassCookies.h"
#include "archives/OpenArchives.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/StringUtils.h"
#include "panel/VIWindows.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/WindowMenus.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/AppCalls.h"
#include "server/Application.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/OldTD.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

namespace {

// VIs that are registered for the objects of a class, by name.

struct RegisteredVIs {
    std::vector<std::pair<std::string, uint32_t>> refs;  // names, with open references

    auto Find(const std::string& name) {
        return std::ranges::find(refs, name, [](const auto& one) { return one.first; });
    }
};
std::map<int32_t, RegisteredVIs>& VIsOfClasses() {
    static auto& all = *new std::map<int32_t, RegisteredVIs>;
    return all;
}
int32_t FindClassId(const std::string& name) {  // 0 for an unknown class
    constexpr int32_t kLast = 138, kFirstOfDiagrams = 16384, kLastOfDiagrams = 16553;
    for (int32_t id = 1; id <= kLastOfDiagrams; id = id == kLast ? kFirstOfDiagrams : id + 1) {
        const char* const its = QXObjClassName(id);
        if (its && !name.empty() && name.size() == std::strlen(its) && StrNCaseEqual(its, name.c_str(), name.size()))
            return id;
    }
    return 0;
}

MgErr FindRegisteredVI(const AppCall& call) {
    const int32_t id = FindClassId(call.given.Text(1));
    uint32_t refnum = 0;
    if (const auto its = VIsOfClasses().find(id); its != VIsOfClasses().end())
        if (const auto found = its->second.Find(call.given.Text(2)); found != its->second.refs.end())
            refnum = found->second;
    call.given.Give(0, refnum != 0);
    call.given.Give(3, static_cast<int32_t>(refnum));
    return kErrNone;
}

// Whether the VI takes an object of the class, and passes the caller's data on from one call to the next.
bool CanVisitObjects(const VirtualInstrument& vi, int32_t classId) {
    const TDImpPtr& pane = vi.Settings().conPaneType;
    if (!pane || !pane.IsFunction()) return false;
    const auto find = [&pane](const char* name) {
        for (uint32_t i = 0; i < pane.NumElts(); i++) {
            const TDImpPtr& type = GetEltTDR(pane, i);
            if (PStrToStdString(type.GetName()) == name) return type;
        }
        return TDImpPtr();
    };
    const TDImpPtr object = find("objref"), flags = find("traverse flags");
    if (!object || !object.IsQXObjRefnum() || !flags || !flags.IsNumeric()) return false;
    const int32_t taken = object.OMIdKind();
    return (QXObjClassIsA(classId, taken) || QXObjClassIsA(taken, classId)) && find("context in") &&
           find("context out");
}
MgErr RegisterVI(const AppCall& call) {
    call.given.Give(0, false);
    const int32_t id = FindClassId(call.given.Text(1));
    const std::string name = call.given.Text(2);
    const Path path = call.given.GetPath(3);
    if (!id) return kErrUnsuitable;
    if (name.empty() || !path) return kErrBadArg;
    OpenRequest open;
    if (const MgErr err = call.application.OpenVIRefByPath(path, open)) return err;
    const VirtualInstrument* const vi = open.ref->VI();
    if (!vi || !CanVisitObjects(*vi, id)) {
        VIRefRelease(open.ref->refnum);
        return kErrUnsuitable;
    }
    RegisteredVIs& its = VIsOfClasses()[id];
    auto found = its.Find(name);
    if (found == its.refs.end()) found = its.refs.insert(found, {name, 0});
    const uint32_t before = std::exchange(found->second, open.ref->refnum);
    if (call.given.Has(4))
        call.given.Give(4, static_cast<int32_t>(before));  // the caller owns the former reference now
    else if (before)
        VIRefRelease(before);
    call.given.Give(0, true);
    return kErrNone;
}
MgErr UnregisterVI(const AppCall& call) {
    const auto its = VIsOfClasses().find(FindClassId(call.given.Text(1)));
    const bool hasClass = its != VIsOfClasses().end();
    const auto found = hasClass ? its->second.Find(call.given.Text(2)) : decltype(its->second.refs.begin()){};
    const bool isThere = hasClass && found != its->second.refs.end();
    call.given.Give(0, isThere);
    call.given.Give(3, 0);
    if (!isThere) return kErrNone;
    const uint32_t refnum = found->second;
    its->second.refs.erase(found);
    if (its->second.refs.empty()) VIsOfClasses().erase(its);
    call.given.Give(3, static_cast<int32_t>(refnum));
    VIRefRelease(refnum);
    return kErrNone;
}
MgErr UnregisterName(const AppCall& call) {
    const std::string name = call.given.Text(1);
    std::vector<uint32_t> gone;
    for (auto& [id, its] : VIsOfClasses())
        if (const auto found = its.Find(name); found != its.refs.end()) {
            gone.push_back(found->second);
            its.refs.erase(found);
        }
    for (const uint32_t refnum : gone) VIRefRelease(refnum);
    call.given.Give(0, static_cast<int32_t>(gone.size()));
    return kErrNone;
}

// Methods for types.

MgErr CompareFlatTypes(const AppCall& call) {
    constexpr int32_t kOneIsMissing = 0x100;
    if (!call.given.Has(0)) return kErrNone;
    TDImpPtr types[2];
    for (uint32_t i = 0; i < 2; i++) {
        UHandle* const flat = call.given.Numbers(i + 1, sizeof(int16_t));
        if (!flat || !*flat || !**reinterpret_cast<int32_t**>(*flat)) continue;
        if (const MgErr err = OldTDHandleToTDR(*flat, &types[i], call.application.context)) return err;
    }
    const int32_t result = types[0] && types[1]   ? static_cast<int32_t>(types[0].CmpTD(types[1]))
                           : types[0] || types[1] ? kOneIsMissing
                                                  : 0;
    call.given.Give(0, result);
    return kErrNone;
}
// Converts a saved value and its type string to the form of version 4, or back. Either can be converted alone.
MgErr ConvertTypeString(const AppCall& call) {
    UHandle *const type = call.given.Numbers(2, sizeof(int16_t)), *const newType =
                                                                      call.given.Numbers(4, sizeof(int16_t));
    const QXDataPtr value = call.given.Value(3), newValue = call.given.Value(5);
    if (!call.given.Has(1) || !type || !value.data || !value.type.IsString()) return kErrBadArg;
    const bool givesValue = newValue.data && newValue.type.IsString();
    if (!newType && !givesValue) return kErrNone;
    return ConvertOldFlatData(*type, newType, *static_cast<const LStrHandle*>(value.data),
                              givesValue ? static_cast<LStrHandle*>(newValue.data) : nullptr, call.given.Bool(1));
}
MgErr GetTypeWidth(const AppCall& call) {
    const QxVariant* const variant = call.given.Variant(1);
    call.given.Give(0, variant && variant->Type() ? static_cast<int32_t>(variant->Type().DataSize()) : 0);
    return kErrNone;
}

// Methods for pictures.

MgErr EncodeImage(const AppCall& call) {
    enum Format : int32_t { kPNG, kMovie, kOther };
    if (!call.given.Has(0)) return kErrNone;
    const QXDataPtr image = call.given.Value(1);
    if (!image.data || !IsImageDataType(image.type)) return kErrBadArg;
    const int32_t format = call.given.Number(2);
    UHandle* const bytes = call.given.Numbers(0, sizeof(uint8_t));
    if (format != kPNG || !bytes)
        return format == kMovie ? kErrTypeNotSupported : format == kOther ? MgErr{kErrNotServed} : kErrBadArg;
    const auto& its = *static_cast<const ImageData*>(image.data);
    const int32_t width = its.right - its.left, height = its.bottom - its.top;
    const auto count = [](UHandle handle) { return handle ? *reinterpret_cast<const int32_t*>(*handle) : 0; };
    // The record may come from a program, and be wrong.
    const int64_t rowBytes =
        its.depth >= 24 ? int64_t{its.depth} / 8 * width : (int64_t{its.depth} * width + 15) / 16 * 2;
    constexpr int32_t kDepths[] = {1, 2, 4, 8, 24, 32, 48, 64};
    if (width < 1 || height < 1 || std::ranges::find(kDepths, its.depth) == std::end(kDepths) ||
        count(its.image) < rowBytes * height)
        return kErrBadArg;
    const uint8_t* pixels = *its.image + sizeof(int32_t);
    std::vector<uint8_t> opaque;
    if (its.depth == 32) {
        opaque.assign(pixels, pixels + rowBytes * height);
        ToFilePixels(opaque.data(), opaque.size() / 4);
        pixels = opaque.data();
    }
    const auto* const colors = its.colors ? reinterpret_cast<const uint32_t*>(*its.colors + sizeof(int32_t)) : nullptr;
    return QXImageDataToPNGByteArray(reinterpret_cast<LStrHandle*>(bytes), -1, uint32_t(width), uint32_t(height),
                                     int16_t(its.depth), pixels, colors, uint32_t(count(its.colors)));
}

// Chooses a menu item, as if it had been chosen in the window in front.

MgErr SelectMenuItem(const AppCall& call) {
    const std::string tag = call.given.Text(1);
    const WindHandle window = WActiveDocWind(0);
    ObjectHeap* const heap = window ? HeapFromWindow(window) : nullptr;
    BaseMenu* const own = heap ? GetHeapMenuBar(heap) : nullptr;
    BaseMenu *const bar = own ? own : MenuMgrGetMenu(kDefaultMenuBar), *menu = nullptr;
    if (tag.empty() || tag.size() > 255 || !bar) return kErrNone;
    const int32_t position = MenuFindItemByTag(bar, AsPStr(tag), true, &menu);
    if (!position || !menu || !window) return kErrNone;
    WEvent selection = {};
    selection.what = weMenuSelect;
    selection.window = window;
    MenuEvent& chosen = MenuEventOf(selection);
    chosen.menuID = MenuGetID(menu);
    chosen.item = position;
    chosen.command = static_cast<uint32_t>(MenuGetItemIDAt(menu, 0, position));
    return PostEventToQueue(selection, false);
}

// Methods for VIs.

MgErr DoesVICall(const AppCall& call) {
    const auto find = [&](uint32_t index) {
        const Held<VIRef> ref = ResolveVIRef(static_cast<uint32_t>(call.given.Number(index)));
        return ref && ref->IsOpen() ? ref->VI() : nullptr;
    };
    const VirtualInstrument *const caller = find(1), *const callee = find(2);
    call.given.Give(0, false);
    if (!caller || !callee) return kErrNoVIRef;
    const LinkObj* const its = LookupLinkObj(caller->Identity(), kAnyVILink);
    if (!its) return kErrNone;
    const auto& refs = its->GetHeldLinkRefs();
    call.given.Give(0, std::ranges::any_of(refs, [callee](const LinkRef* ref) {
                        constexpr uint32_t kCall = FourCC("VIVI");
                        return ref->GetType() == kCall && ref->GetRefee() && ref->GetRefee()->GetVI() == callee;
                    }));
    return kErrNone;
}

// The VI that was made from a malleable VI for certain types: its name is that of the malleable VI, an identifier and
// six letters more.
MgErr FindInstanceVI(const AppCall& call) {
    constexpr size_t kExtension = 3, kEnd = 6, kIdBytes = 16;
    constexpr uint32_t kInstanceCall = FourCC("VIIV");
    const std::string file = call.given.Text(1);
    const UHandle* const id = call.given.Numbers(2, sizeof(uint8_t));
    const QxVariant* const wanted = call.given.Variant(3);
    if (!call.given.Has(0) || file.size() < kExtension || !id || !*id || !wanted || !wanted->Type()) return kErrBadArg;
    if (*reinterpret_cast<const int32_t*>(**id) < int32_t{kIdBytes}) return kErrBadArg;
    QXGuidType guid;
    std::memcpy(&guid, **id + sizeof(int32_t), kIdBytes);
    uint32_t first;
    uint16_t words[2];
    uint8_t bytes[kIdBytes];
    std::memcpy(bytes, &guid, kIdBytes);
    std::memcpy(&first, bytes, sizeof first);
    std::memcpy(words, bytes + sizeof first, sizeof words);
    char text[2 * kIdBytes + 1];
    int length = std::snprintf(text, sizeof text, "%08x%04x%04x", first, words[0], words[1]);
    for (size_t i = 8; i < kIdBytes; i++)
        length += std::snprintf(text + length, sizeof text - size_t(length), "%02x", bytes[i]);
    const std::string name = file.substr(0, file.size() - kExtension) + "_" + text + "_";

    PathRef found;
    for (const LinkObj* one = LinkObj::First(); one && !found.IsAPath(); one = one->Next())
        for (const LinkRef* const ref : one->GetHeldLinkRefs()) {
            const std::string& its = ref->GetIdentity().GetName();
            if (ref->GetType() != kInstanceCall || its.size() != name.size() + kEnd || !its.starts_with(name)) continue;
            if (static_cast<const VIToVILinkRef*>(ref)->GetSavedType().CmpTD(wanted->Type(), kCmpIgnoreTypedefs))
                continue;
            found = PathRef(ref->GetIdentity().GetPath());
            break;
        }
    return call.given.GivePath(0, found);
}

// Other methods.

MgErr ExchangeNumbers(const AppCall& call) {  // two numbers that tools for displays share
    static int32_t numbers[2] = {1, 1};
    for (uint32_t i = 0; i < 2; i++) {
        call.given.Give(2 * i + 2, numbers[i]);
        const int32_t wanted = call.given.Number(2 * i + 1);
        if (call.given.Has(2 * i + 1)) numbers[i] = wanted ? wanted : 1;
    }
    return kErrNone;
}
MgErr ReleaseClassCookies(const AppCall& call) {
    const UHandle* const cookies = call.given.Numbers(1, sizeof(MagicCookie));
    return cookies ? ReleaseSafeJarCookies(reinterpret_cast<CountedCookieHandle>(*cookies)) : MgErr{kErrBadArg};
}
MgErr FlushArchives(const AppCall&) {
    return FlushArchiveCache();
}
MgErr ShowStatus(const AppCall& call) {  // this engine has no window for it
    return call.given.Text(1).empty() ? MgErr{kErrBadArg} : kErrNone;
}
MgErr GiveSelectionImage(const AppCall&) {  // gives nothing: only panels that are being edited have a selection
    return kErrNone;
}

constexpr struct {
    uint32_t id;
    AppMethod run;
} kMethods[] = {
    {2018, ConvertTypeString},   {2024, FindRegisteredVI}, {2025, RegisterVI},         {2026, UnregisterVI},
    {2027, UnregisterName},      {2028, CompareFlatTypes}, {2029, GiveSelectionImage}, {2040, ExchangeNumbers},
    {2058, EncodeImage},         {2074, SelectMenuItem},   {2186, ShowStatus},         {2187, GetTypeWidth},
    {2390, ReleaseClassCookies}, {2407, FlushArchives},    {2425, FindInstanceVI},     {2446, DoesVICall},
};

}  // namespace

AppMethod FindToolMethod(uint32_t id) {
    const auto* const found = std::ranges::lower_bound(kMethods, id, {}, [](const auto& row) { return row.id; });
    return found != std::end(kMethods) && found->id == id ? found->run : nullptr;
}
