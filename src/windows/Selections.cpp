// The clipboard and the selected text, which X calls selections: whoever offers something owns one, and hands it over
// when another program asks, in a form that both know. What the engine offers is kept here meanwhile.
#include "windows/Selections.h"

#include <X11/Xatom.h>
#include <poll.h>

#include <new>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kSelections = 2;

struct Offer {
    enum { kNothing, kText, kPixmap } kind = kNothing;
    bool isOwned = false;
    std::string text;
    unsigned long pixmap = 0, foreground = 0, background = 0;
} gOffers[kSelections];
bool gClipboardChanged;  // by another program

Atom SelectionOf(int32_t index) {
    return index == kPrimarySelection ? XA_PRIMARY : gAtoms.clipboard;
}
void Clear(Offer* offer) {
    if (offer->pixmap && gDisplay) XFreePixmap(gDisplay, offer->pixmap);
    *offer = {};
}

bool Own(int32_t index) {
    for (const unsigned long time : {LastUserTime(), 0ul}) {  // now, when another program got it since the last click
        XSetSelectionOwner(gDisplay, SelectionOf(index), gWM.topLevel, time);
        if (XGetSelectionOwner(gDisplay, SelectionOf(index)) == gWM.topLevel) return true;
    }
    return false;
}

MgErr OfferText(int32_t index, const char* bytes, int32_t length) try {
    if (index < 0 || index >= kSelections || length < 0) return kErrBadArg;
    if (!WStartUserInterface()) return kErrGeneric;
    std::string text = NativeLineEnds({bytes, static_cast<size_t>(length)});
    Clear(&gOffers[index]);
    if (!Own(index)) {
        DbgMsg(kDPrintf) << "TSetXSelection: failed to get ownership!";
        return kErrGeneric;
    }
    gOffers[index].kind = Offer::kText;
    gOffers[index].isOwned = true;
    gOffers[index].text = std::move(text);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void SetBytes(const XSelectionRequestEvent& request, Atom property, Atom type, const std::string& bytes) {
    XChangeProperty(gDisplay, request.requestor, property, type, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
}

// Puts the text where the other program wants it. False: it has no such form.
bool GiveText(const std::string& text, const XSelectionRequestEvent& request, Atom property) {
    if (request.target == XA_STRING || request.target == gAtoms.text) {
        SetBytes(request, property, XA_STRING, text);
    } else if (request.target == gAtoms.utf8String) {
        std::string converted;
        SystemStdStringToUTF8(text, &converted);
        SetBytes(request, property, gAtoms.utf8String, converted);
    } else if (request.target == gAtoms.compoundText) {
        std::string copy = text;
        char* list[] = {copy.data()};
        XTextProperty compound;
        const int result = XmbTextListToTextProperty(gDisplay, list, 1, XCompoundTextStyle, &compound);
        if (result < 0) {
            DbgMsg(kDPrintf) << "SelectionRequest - XmbTextListToTextProperty failed: " << result << "\n";
            return false;
        }
        XSetTextProperty(gDisplay, request.requestor, &compound, property);
        XFree(compound.value);
    } else {
        return false;
    }
    return true;
}
bool GivePixmap(const Offer& offer, const XSelectionRequestEvent& request, Atom property) {
    const unsigned long colormap = DefaultColormap(gDisplay, DefaultScreen(gDisplay));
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
    return false;
}
bool Give(const Offer& offer, const XSelectionRequestEvent& request, Atom property) {
    if (request.target == gAtoms.targets) {
        const Atom text[] = {gAtoms.targets, gAtoms.compoundText, gAtoms.utf8String, XA_STRING};
        const Atom pixmap[] = {gAtoms.targets, XA_PIXMAP, XA_COLORMAP, gAtoms.foreground, gAtoms.background};
        const int count = offer.kind == Offer::kText ? 4 : offer.kind == Offer::kPixmap ? 5 : 1;
        SetXProperty(request.requestor, property, XA_ATOM, offer.kind == Offer::kPixmap ? pixmap : text, count);
        return true;
    }
    switch (offer.kind) {
        case Offer::kNothing:
            return false;
        case Offer::kText:
            return GiveText(offer.text, request, property);
        case Offer::kPixmap:
            return GivePixmap(offer, request, property);
    }
    return false;
}

// Has the owner put the selection into our property. Its answer comes at once, or not at all.
bool AskOwner(int32_t index, Atom target) {
    constexpr int32_t kMostMs = 250;
    XConvertSelection(gDisplay, SelectionOf(index), target, gAtoms.transfer, gWM.topLevel, LastUserTime());
    const uint32_t start = MilliSecs();
    for (XEvent event;;) {
        if (XCheckTypedWindowEvent(gDisplay, gWM.topLevel, SelectionNotify, &event)) {
            if (event.xselection.target == target) return event.xselection.property != 0;
            continue;  // too late an answer to an earlier question
        }
        const int32_t left = kMostMs - static_cast<int32_t>(MilliSecs() - start);
        if (left <= 0) return false;
        XFlush(gDisplay);
        pollfd input = {ConnectionNumber(gDisplay), POLLIN, 0};
        poll(&input, 1, left);
    }
}

MgErr GetText(int32_t index, LStrHandle out) try {
    if (!out || !WStartUserInterface()) return kErrGeneric;
    const Offer& own = gOffers[index];
    if (own.isOwned) {
        if (own.kind != Offer::kText) return kErrGeneric;
        return StdStringToLStrHandleSafe(own.text, &out);
    }
    if (!AskOwner(index, gAtoms.utf8String) && !AskOwner(index, XA_STRING)) return kErrGeneric;
    constexpr long kAllWords = 0x1FFFFFFF;
    const XProperty property(gWM.topLevel, gAtoms.transfer, 0, true, kAllWords);
    if (property.format != 8 || (property.type != gAtoms.utf8String && property.type != XA_STRING)) return kErrGeneric;
    std::string text(reinterpret_cast<const char*>(property.data), property.count);
    if (property.type == gAtoms.utf8String) text = StdStringToSystem(text, kUTF8Text);
    return StdStringToLStrHandleSafe(NativeLineEnds(text), &out);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

}  // namespace

MgErr TSetClipboard(LStrHandle text) {
    return text ? OfferText(kClipboardSelection, reinterpret_cast<const char*>((*text)->str), (*text)->cnt)
                : OfferText(kClipboardSelection, "", 0);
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
MgErr SetSelectionPixmap(int32_t index, unsigned long pixmap, unsigned long foreground, unsigned long background) {
    if (index < 0 || index >= kSelections) return kErrBadArg;
    if (!WStartUserInterface()) return kErrGeneric;
    Offer& offer = gOffers[index];
    Clear(&offer);
    if (!Own(index)) {
        DbgMsg(kDPrintf) << "SetSelectionPixmap: failed to obtain ownership";
        return kErrGeneric;
    }
    offer.kind = Offer::kPixmap;
    offer.isOwned = true;
    offer.pixmap = pixmap;
    offer.foreground = foreground;
    offer.background = background;
    return kErrNone;
}
bool HasClipboard() {
    return WStartUserInterface() && XGetSelectionOwner(gDisplay, gAtoms.clipboard);
}

void WHandleSelectionRequest(XEvent* event) {
    const XSelectionRequestEvent& request = event->xselectionrequest;
    const IgnoreXErrors ignore;                                                  // the other program may have gone away
    const Atom property = request.property ? request.property : request.target;  // old programs name none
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
void WHandleSelectionClear(unsigned long selection) {
    gOffers[selection == XA_PRIMARY ? kPrimarySelection : kClipboardSelection].isOwned = false;
}

void NoteFocusForClipboard() {
    if (!gOffers[kClipboardSelection].isOwned && XGetSelectionOwner(gDisplay, gAtoms.clipboard))
        gClipboardChanged = true;
}
void WCheckClipboardSelectionChange() {
    if (!gClipboardChanged || gOffers[kClipboardSelection].isOwned) return;
    gClipboardChanged = false;
    WEvent event = MakeEvent(weNewClipData, kApplicationWindow);
    WDispatchEvent(&event);
}
void ForgetSelections() {
    for (Offer& offer : gOffers) Clear(&offer);
    gClipboardChanged = false;
}
