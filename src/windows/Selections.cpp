// The clipboard and the selected text, which X calls selections. The program that offers data owns a selection. When
// another program asks, it hands over the data, in a form that both know. The engine's own data are kept here
// meanwhile.
#include "windows/Selections.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <new>
#include <string>
#include <vector>

#include "QXManager/ColorPixels.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Images.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Strings.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kSelections = 2;

struct Offer {  // a text, a pixmap, or both, from which the other program chooses
    bool isOwned = false, hasText = false, hasPixmap = false;
    std::string text, png;
    unsigned long pixmap = 0, foreground = 0, background = 0;
} gOffers[kSelections];
bool gClipboardChanged;  // whether another program has changed the clipboard

Atom SelectionOf(int32_t index) {
    return index == kPrimarySelection ? XA_PRIMARY : gAtoms.clipboard;
}
void Clear(Offer* offer) {
    if (offer->pixmap && gDisplay) XFreePixmap(gDisplay, offer->pixmap);
    *offer = {};
}

bool Own(int32_t index) {
    // The time 0 means now, and is for the case that another program has taken the selection since the last click.
    for (const unsigned long time : {LastUserTime(), 0ul}) {
        XSetSelectionOwner(gDisplay, SelectionOf(index), gWM.topLevel, time);
        if (XGetSelectionOwner(gDisplay, SelectionOf(index)) == gWM.topLevel) return true;
    }
    return false;
}

MgErr OfferText(int32_t index, const char* bytes, int32_t length) try {
    if (index < 0 || index >= kSelections || length < 0) return kErrBadArg;
    if (!WStartUserInterface()) return kErrGeneric;
    std::string text(bytes, static_cast<size_t>(length));
    Clear(&gOffers[index]);
    if (!Own(index)) {
        DbgMsg(kDPrintf) << "TSetXSelection: failed to get ownership!";
        return kErrGeneric;
    }
    gOffers[index].isOwned = gOffers[index].hasText = true;
    gOffers[index].text = std::move(text);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// A text that is too large for one request, and is sent in pieces. Each piece follows after the other program has
// deleted the property with the previous one. An empty piece ends the text.
struct Transfer {
    ::Window requestor;
    Atom property, type;
    std::string bytes;
    size_t sent;
};
std::vector<Transfer> gTransfers;
constexpr size_t kPieceBytes = 250'000;  // some programs refuse more than 400,000 at once

void SetProperty(::Window window, Atom property, Atom type, const char* bytes, size_t count) {
    XChangeProperty(gDisplay, window, property, type, 8, PropModeReplace, reinterpret_cast<const unsigned char*>(bytes),
                    static_cast<int>(count));
}
void SetBytes(const XSelectionRequestEvent& request, Atom property, Atom type, std::string bytes) {
    if (bytes.size() <= kPieceBytes) return SetProperty(request.requestor, property, type, bytes.data(), bytes.size());
    XSelectInput(gDisplay, request.requestor, PropertyChangeMask | StructureNotifyMask);
    std::erase_if(gTransfers,
                  [&](const Transfer& one) { return one.requestor == request.requestor && one.property == property; });
    XWindowAttributes attributes;  // checks that the window exists: its end would not be reported any more
    if (!XGetWindowAttributes(gDisplay, request.requestor, &attributes)) return;
    const unsigned long size = bytes.size();
    SetXProperty(request.requestor, property, gAtoms.incremental, &size, 1);
    gTransfers.push_back({request.requestor, property, type, std::move(bytes), 0});
}

// Writes the text to the property that the other program has named. False when it asks for an unknown form.
bool GiveText(const std::string& text, const XSelectionRequestEvent& request, Atom property) {
    if (request.target == XA_STRING || request.target == gAtoms.text) {
        SetBytes(request, property, XA_STRING, text);
    } else if (request.target == gAtoms.utf8String) {
        std::wstring wide;
        SystemToWString(text, &wide);
        SetBytes(request, property, gAtoms.utf8String, WStringToUTF8(wide));
    } else if (request.target == gAtoms.compoundText) {
        std::string copy = text;
        std::vector<char*> list = {copy.data()};
        for (char& c : copy)
            if (!c) list.push_back(&c + 1);  // the texts in a property are separated by zero bytes
        XTextProperty compound;
        const int result = XmbTextListToTextProperty(gDisplay, list.data(), static_cast<int>(list.size()),
                                                     XCompoundTextStyle, &compound);
        if (result < 0) {
            DbgMsg(kDPrintf) << "SelectionRequest - XmbTextListToTextProperty failed: " << result << "\n";
            return false;
        }
        const std::string bytes(reinterpret_cast<char*>(compound.value), compound.nitems);
        XFree(compound.value);
        SetBytes(request, property, compound.encoding, bytes);
    } else {
        return false;
    }
    return true;
}
Atom PNGTarget() {
    return XInternAtom(gDisplay, "image/png", false);
}
bool GivePixmap(const Offer& offer, const XSelectionRequestEvent& request, Atom property) {
    const unsigned long colormap = DGetColormap();
    const struct {
        Atom target;
        const unsigned long* value;
    } forms[] = {{XA_PIXMAP, &offer.pixmap},
                 {XA_COLORMAP, &colormap},
                 {gAtoms.foreground, &offer.foreground},
                 {gAtoms.background, &offer.background}};
    for (const auto& form : forms) {
        if (form.target != request.target) continue;
        SetXProperty(request.requestor, property, request.target, form.value, 1);
        return true;
    }
    if (offer.png.empty() || request.target != PNGTarget()) return false;
    SetBytes(request, property, request.target, offer.png);
    return true;
}
bool Give(const Offer& offer, const XSelectionRequestEvent& request, Atom property) try {
    if (request.target == gAtoms.targets) {
        std::vector<Atom> targets = {gAtoms.targets};
        if (offer.hasText) targets.insert(targets.end(), {gAtoms.compoundText, gAtoms.utf8String, XA_STRING});
        if (offer.hasPixmap)
            targets.insert(targets.end(), {XA_PIXMAP, XA_COLORMAP, gAtoms.foreground, gAtoms.background});
        if (!offer.png.empty()) targets.push_back(PNGTarget());
        SetXProperty(request.requestor, property, XA_ATOM, targets.data(), int(targets.size()));
        return true;
    }
    return (offer.hasText && GiveText(NativeLineEnds(offer.text), request, property)) ||
           (offer.hasPixmap && GivePixmap(offer, request, property));
} catch (const std::bad_alloc&) {
    return false;
}

// Chooses the property for the next answer. Properties change, so that a late answer isn't taken for the next one.
Atom NextProperty() {
    constexpr uint32_t kProperties = 64;
    static uint32_t turn;
    const uint32_t number = turn++ % kProperties;
    const std::string name = number ? "_QXRT_PROP_" + std::to_string(number) : "_QXRT_PROP";
    return XInternAtom(gDisplay, name.c_str(), false);
}

// Asks a selection's owner to write the selection to a property of the engine's window. Answers the property; 0 when
// the owner doesn't answer at once, or has no such data.
Atom AskOwner(int32_t index, Atom target, unsigned long time) {
    constexpr int32_t kMostMs = 250;
    const Atom property = NextProperty();
    XConvertSelection(gDisplay, SelectionOf(index), target, property, gWM.topLevel, time);
    for (XEvent event; WaitForEvent(gWM.topLevel, SelectionNotify, kMostMs, &event);) {
        const XSelectionEvent& answer = event.xselection;
        if (answer.target != target || (answer.property && answer.property != property)) continue;
        // An owner that got the selection after the user's last click in the engine refuses that time.
        return answer.property || !time ? answer.property : AskOwner(index, target, 0);
    }
    return 0;
}
Atom AskOwner(int32_t index, Atom target) {
    return AskOwner(index, target, LastUserTime());
}

// Reads a text, with all of its pieces, from a property of the engine's window. Answers its type; 0 for no text, and
// for one without an end: a text can't be larger than a handle, and another program may send pieces for ever.
Atom TakeText(Atom from, std::string* out) {
    constexpr int32_t kMostMs = 1500, kMostMsForAll = 10000;  // for each piece; and for all, from the first one on
    constexpr size_t kMostBytes = INT32_MAX - 4;
    constexpr long kAllWords = 0x1FFFFFFF;
    const auto take = [=](Atom* type) {
        const XProperty property(gWM.topLevel, from, 0, true, kAllWords);
        *type = property.type;
        if (property.format != 8 || (property.type != gAtoms.utf8String && property.type != XA_STRING)) return false;
        out->append(reinterpret_cast<const char*>(property.data), property.count);
        return property.count != 0;
    };
    Atom type;
    if (take(&type)) return type;
    if (type != gAtoms.incremental) return type == gAtoms.utf8String || type == XA_STRING ? type : 0;
    const uint32_t start = MilliSecs();
    for (XEvent event;
         MilliSecs() - start < kMostMsForAll && WaitForEvent(gWM.topLevel, PropertyNotify, kMostMs, &event);) {
        if (event.xproperty.atom != from || event.xproperty.state != PropertyNewValue) continue;
        const bool more = take(&type);
        if (out->size() > kMostBytes) return 0;
        if (more || !type) continue;  // no type: the event belonged to the previous piece
        return type == gAtoms.utf8String || type == XA_STRING ? type : 0;
    }
    return 0;
}

MgErr GetText(int32_t index, LStrHandle out) try {
    if (!out || !WStartUserInterface()) return kErrGeneric;
    const Offer& own = gOffers[index];
    if (own.isOwned) {
        if (!own.hasText) return kErrGeneric;
        return StdStringToLStrHandleSafe(own.text, &out);
    }
    Atom property = AskOwner(index, gAtoms.utf8String);
    if (!property) property = AskOwner(index, XA_STRING);
    if (!property) return kErrGeneric;
    std::string text;
    const Atom type = TakeText(property, &text);
    if (!type) return kErrGeneric;
    if (type == gAtoms.utf8String) WStringToStdString(ReadUTF8(text), &text);
    return StdStringToLStrHandleSafe(NativeLineEnds(text), &out);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

}  // namespace

MgErr TSetClipboard(LStrHandle text) {
    return text ? OfferText(kClipboardSelection, reinterpret_cast<const char*>((*text)->str), (*text)->cnt)
                : OfferText(kClipboardSelection, "", 0);
}
MgErr CopyTextToClipboard(const std::string& text) {
    if (text.empty()) return kErrNone;
    LStrHandle handle = nullptr;
    MgErr err = LStrFromPtr(&handle, int32_t(std::min<size_t>(text.size(), INT32_MAX)), text.data());
    if (!err) err = TSetClipboard(handle);
    DSDisposeHandle(reinterpret_cast<UHandle>(handle));
    return err;
}
MgErr TGetClipboard(LStrHandle text) {
    return GetText(kClipboardSelection, text);
}
MgErr WSetPrimarySelection(const char* bytes, int32_t length) {
    return OfferText(kPrimarySelection, bytes, length);
}
MgErr WGetPrimarySelection(LStrHandle text) {
    return GetText(kPrimarySelection, text);
}
MgErr SetSelectionPixmap(int32_t index, unsigned long pixmap, unsigned long foreground, unsigned long background,
                         std::string png) {
    if (index < 0 || index >= kSelections) return kErrBadArg;
    if (!WStartUserInterface()) return kErrGeneric;
    Offer& offer = gOffers[index];
    Clear(&offer);
    if (!Own(index)) {
        DbgMsg(kDPrintf) << "SetSelectionPixmap: failed to obtain ownership";
        return kErrGeneric;
    }
    offer.isOwned = offer.hasPixmap = true;
    offer.pixmap = pixmap;
    offer.foreground = foreground;
    offer.background = background;
    offer.png = std::move(png);
    return kErrNone;
}
bool HasClipboard() {
    return WStartUserInterface() && XGetSelectionOwner(gDisplay, gAtoms.clipboard);
}
bool OwnsClipboard() {
    return gOffers[kClipboardSelection].isOwned;
}
bool OthersOfferText() {
    constexpr long kMostForms = 4096;
    if (OwnsClipboard() || !WStartUserInterface()) return false;
    const Atom answer = AskOwner(kClipboardSelection, gAtoms.targets);
    if (!answer) return false;
    const XProperty forms(gWM.topLevel, answer, 0, true, kMostForms);
    return forms.Has(gAtoms.utf8String) || forms.Has(XA_STRING);
}

void WHandleSelectionRequest(XEvent* event) {
    const XSelectionRequestEvent& request = event->xselectionrequest;
    const IgnoreXErrors ignore;                                                  // the other program may have ended
    const Atom property = request.property ? request.property : request.target;  // old programs name no property
    const Offer& offer = gOffers[request.selection == XA_PRIMARY ? kPrimarySelection : kClipboardSelection];
    XEvent reply = {};
    reply.xselection.type = SelectionNotify;
    reply.xselection.requestor = request.requestor;
    reply.xselection.selection = request.selection;
    reply.xselection.target = request.target;
    reply.xselection.time = request.time;
    reply.xselection.property = Give(offer, request, property) ? property : 0;
    XSendEvent(gDisplay, request.requestor, 0, 0, &reply);
    XFlush(gDisplay);
}
bool ContinueTransfer(const XEvent& event) {
    if (gTransfers.empty() || (event.type != PropertyNotify && event.type != DestroyNotify)) return false;
    if (event.type == DestroyNotify)
        return std::erase_if(gTransfers,
                             [&](const Transfer& one) { return one.requestor == event.xdestroywindow.window; });
    const XPropertyEvent& changed = event.xproperty;
    const auto found = std::find_if(gTransfers.begin(), gTransfers.end(), [&](const Transfer& one) {
        return one.requestor == changed.window && one.property == changed.atom;
    });
    if (found == gTransfers.end()) return false;
    if (changed.state != PropertyDelete) return true;
    const IgnoreXErrors ignore;
    const size_t count = std::min(found->bytes.size() - found->sent, kPieceBytes);
    SetProperty(found->requestor, found->property, found->type, found->bytes.data() + found->sent, count);
    XFlush(gDisplay);
    found->sent += count;
    if (count) return true;
    gTransfers.erase(found);
    if (std::none_of(gTransfers.begin(), gTransfers.end(),
                     [&](const Transfer& one) { return one.requestor == changed.window; }))
        XSelectInput(gDisplay, changed.window, 0);
    return true;
}
void WHandleSelectionClear(unsigned long selection) {
    if (XGetSelectionOwner(gDisplay, selection) == gWM.topLevel) return;  // something was copied here again since
    gOffers[selection == XA_PRIMARY ? kPrimarySelection : kClipboardSelection].isOwned = false;
}

void NoteFocusForClipboard() {
    if (!gOffers[kClipboardSelection].isOwned && XGetSelectionOwner(gDisplay, gAtoms.clipboard))
        gClipboardChanged = true;
}
void WCheckClipboardChange() {
    if (!gClipboardChanged || gOffers[kClipboardSelection].isOwned) return;
    gClipboardChanged = false;
    WEvent event = MakeEvent(weNewClipData, kApplicationWindow);
    WDispatchEvent(&event);
}
void ForgetSelections() {
    for (Offer& offer : gOffers) Clear(&offer);
    gTransfers = {};
    gClipboardChanged = false;
}
