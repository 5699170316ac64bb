/*
 * Keeps the windows that a host's providers make in two tables: those on offer, by X window, and
 * those in which the engine shows a window, by the engine's handle. Attaching looks up the offered
 * window and takes a reference on its provider. Detaching tells the provider, withdraws the offer
 * and gives the reference back.
 */
#include "windows/AssimilatedWindows.h"

#include <map>

#include "mgcore/DebugStream.h"
#include "qxrt/Display.h"
#include "windows/Windows.h"

namespace {

std::map<unsigned long, IAssimilatedWindowProvider*> gOffered;  // the providers by their X windows; borrowed
struct Used {
    IAssimilatedWindowProvider* provider;  // counted
    unsigned long xWindow;
};
std::map<WindHandle, Used> gUsed;

void RemoveEntry(unsigned long xWindow, const IAssimilatedWindowProvider* provider) {
    const auto found = gOffered.find(xWindow);
    if (found == gOffered.end()) return;
    // A provider that doesn't match is only reported; the entry goes all the same. Null skips the
    // comparison.
    if (provider && provider != found->second)
        DbgMsg(kDWarnInternal) << "Found assimilation window, but provider doesn't match AWP requesting destruction.";
    gOffered.erase(found);
}

}  // namespace

int32_t CreateAssimilatedWindow(IAssimilatedWindowProvider* provider, uint64_t word1, uint64_t word2,
                                unsigned long* window) {
    *window = 0;
    const int32_t result = provider->CreateNativeWindow(gDisplay, word1, word2, window);
    if (result >= 0 && *window) gOffered[*window] = provider;
    return result;
}
int32_t DestroyAssimilatedWindow(IAssimilatedWindowProvider* provider, unsigned long window) {
    RemoveEntry(window, provider);
    return provider->DestroyNativeWindow(gDisplay, window);
}
void RemoveAssimilatedWindows(const IAssimilatedWindowProvider* provider) {
    std::erase_if(gOffered, [provider](const auto& one) { return one.second == provider; });
}

void WAssimilatedWindowAttached(WindHandle window, unsigned long xWindow) {
    const auto found = gOffered.find(xWindow);
    // A window that no provider made is ignored, and so is a second attachment, so AddRef and
    // Release stay in balance.
    if (found == gOffered.end() || gUsed.contains(window)) return;
    found->second->AddRef();
    gUsed[window] = {found->second, xWindow};
}
void WAssimilatedWindowDetached(WindHandle window) {
    const auto found = gUsed.find(window);
    if (found == gUsed.end()) return;
    const Used used = found->second;
    // The entry goes before the provider is called, so a repeated call for this window finds
    // nothing.
    gUsed.erase(found);
    if (gHostHasEnded) return;
    used.provider->DetachNativeWindow(gDisplay, used.xWindow);
    RemoveEntry(used.xWindow, used.provider);
    used.provider->Release();
}
