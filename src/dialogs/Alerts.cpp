/*
 * Puts up notices and questions for the rest of the engine, and builds messages that contain
 * paths. The public functions turn their texts into strings, then check whether the engine runs
 * unattended and, for most kinds, whether alerts are switched off. What is left goes through Show,
 * which fills in missing labels and prints the message if no window can appear. The ways of not
 * asking differ in their answer: unattended or switched off gives the default button, a missing
 * display counts as closed.
 */
#include "dialogs/Alerts.h"

#include <cstdio>
#include <string>
#include <utility>

#include "context/AppState.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Above.h"
#include "dialogs/AlertWindow.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/qxstring.h"
#include "windows/ManagerSettings.h"

// An empty entry counts as missing, so a button can't end up without a label for want of the
// application's texts.
static std::string TextOr(int32_t list, int32_t entry, const char* instead) {
    std::string text = GetAppIndString(list, entry);
    return text.empty() ? instead : text;
}

// The kind decides how the pointer is read. For kMessageIsHandle it points to the handle and isn't
// the handle itself. Null and unknown kinds give an empty text.
static std::string MessageText(uint32_t kind, const void* message) {
    std::string text;
    if (!message) return text;
    if (kind == kMessageIsCText)
        StdStringAssignCStrSafe(&text, static_cast<const char*>(message));
    else if (kind == kMessageIsPStr)
        PStrToStdStringSafe(static_cast<ConstPStr>(message), &text);
    else if (kind == kMessageIsHandle)
        LStrHandleToStdStringSafe(*static_cast<const LStrHandle*>(message), &text);
    else
        DbgMsg(kDWarnInternal) << "Unknown type code in TypeCodeStringToStd";
    return text;
}
// Null becomes an empty label, which Show replaces with the usual one.
static std::string ButtonText(ConstPStr text) {
    return text ? PStrToStdString(text) : std::string();
}

// Prints a message as it is, for the journal of a service or the mail of a job. It mustn't be cut, since paths come
// last.
static void Print(const std::string& message) {
    fprintf(stderr, "%s\n", message.c_str());
}

// True means that the caller must not show anything; the message has then been printed already.
static bool IsUnattended(const std::string& message, const char* alert) {
    if (!gDebugSwitches.unattended) return false;
    Print(message);
    DbgMsg(kDWarn) << "gUnattended: (" << message.c_str() << "): Should not be putting up " << alert;
    return true;
}

// Shows an alert, and answers the number of the button; kAlertClosed when the user has closed it.
static int32_t Show(AlertWindow alert) {
    // The usual labels go by position: an empty second label becomes Cancel, whatever the first
    // one says. There are three of them, so an empty label may only be among the first three.
    static constexpr struct {
        int32_t entry;
        const char* text;
    } kUsual[] = {{3, "OK"}, {4, "Cancel"}, {5, "Close"}};
    for (size_t i = 0; i < alert.buttons.size(); i++)
        if (alert.buttons[i].empty()) alert.buttons[i] = TextOr(14535, kUsual[i].entry, kUsual[i].text);
    const int32_t count = static_cast<int32_t>(alert.buttons.size());
    // A default of 3 with two buttons becomes 1, since the window uses the number as an index for
    // its frame and for Return.
    if (alert.defaultButton < 1 || alert.defaultButton > count) {
        DbgMsg(kDWarnInternal) << "Buttons are one based.  Use either 1 " << (count == 3 ? ", 2 or 3." : "or 2.")
                               << " Someone passed a default of " << alert.defaultButton;
        alert.defaultButton = 1;
    }
    // Set beforehand, so that an exception in the window code is treated like a missing display.
    int32_t answer = kAlertNotShown;
    TryMgErr([&] { answer = ShowAlertWindow(alert); });
    if (answer != kAlertNotShown) return answer;
    if (count > 1) DbgMsg(kDWarn) << "Nobody can be asked: " << alert.message.c_str();
    Print(alert.message);
    // Not the default button: where nobody can be asked, Ask answers false even if the first
    // button is the default.
    return kAlertClosed;
}

// Whether somebody has switched off all alerts with so many buttons: the default button is their answer.
static bool AreOff(size_t buttons) {
    // Any number other than one goes by the switch for two buttons, so questions with three
    // buttons do as well.
    return buttons == 1 ? gManagerSettings.noOneButtonAlerts : gManagerSettings.noTwoButtonAlerts;
}
static void LogNotice(const std::string& message) {
    if (GetSetting("numStatusItemsToLog")) WriteStatusMessage("OneButtonAlert: %s\n", message.c_str());
}
static void ShowNotice(const std::string& message, const std::string& button, const std::string& title, int32_t h,
                       int32_t v) {
    // When notices are off, the message is neither shown nor printed here.
    if (!AreOff(1)) Show({message, title, {button}, 1, h, v, 0, nullptr});
}
static bool Ask(const std::string& message, const std::string& first, const std::string& second, int32_t defaultButton,
                const std::string& title, int32_t h, int32_t v) {
    // The second button, a closed window and a missing display all answer false, so the first
    // button should be the one that needs consent.
    if (AreOff(2)) return defaultButton == 1;
    return Show({message, title, {first, second}, defaultButton, h, v, 0, nullptr}) == 1;
}

void OneButtonAlert(uint32_t kind, const void* message, ConstPStr button, int32_t h, int32_t v, ConstPStr title) {
    const std::string text = MessageText(kind, message);
    if (!IsUnattended(text, "OneButtonAlert")) ShowNotice(text, ButtonText(button), ButtonText(title), h, v);
}
// Answers 1 for the first button and 0 for everything else, not the number of the button.
int32_t TwoButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second, int32_t defaultButton,
                       int32_t h, int32_t v, ConstPStr title) {
    const std::string text = MessageText(kind, message);
    if (IsUnattended(text, "TwoButtonAlert")) return defaultButton == 1;
    return Ask(text, ButtonText(first), ButtonText(second), defaultButton, ButtonText(title), h, v);
}

void OneButtonAlertStd(const std::string& message, const std::string& button, const std::string& title, int32_t h,
                       int32_t v) {
    // Logged before the checks, so the log also has notices that nobody gets to see.
    LogNotice(message);
    if (!IsUnattended(message, "OneButtonAlertStd")) ShowNotice(message, button, title, h, v);
}
bool TwoButtonAlertStd(const std::string& message, const std::string& first, const std::string& second,
                       int32_t defaultButton, const std::string& title, int32_t h, int32_t v) {
    if (IsUnattended(message, "a TwoButtonAlertStd")) return defaultButton == 1;
    return Ask(message, first, second, defaultButton, title, h, v);
}
void OneButtonAlertWithHelpStd(const std::string& message, const std::string& button, uint32_t document,
                               const char* topic, int32_t h, int32_t v) {
    if (IsUnattended(message, "OneButtonAlertWithHelpStd")) return;
    // Help is button 2 and also the otherButton, so the notice stays open while the user reads.
    AlertWindow alert{message, {}, {button, TextOr(11500, 39, "Help")}, 1, h, v, 2, nullptr};
    const auto number = static_cast<int32_t>(document);
    // Without the document there is no work, and the button is gray. The work keeps only the
    // pointer to topic, which is enough because Show returns after the alert has closed.
    if (HelpDocumentExists(number)) alert.otherWork = [=] { OpenHelpTopic(number, topic); };
    Show(std::move(alert));
}
// Answers the number of the button, or kAlertClosed. The switches for notices and questions have
// no effect here.
int32_t AskUser(const std::string& message, std::initializer_list<std::string> buttons, int32_t defaultButton,
                const std::string& title) {
    if (IsUnattended(message, "a question")) return defaultButton;
    return Show({message, title, buttons, defaultButton, kAnyPlace, kAnyPlace, 0, nullptr});
}
// As AskUser, but the window is handed out while the question is open, so the caller can withdraw
// it by destroying it; the answer is then kAlertClosed.
int32_t AskUserIn(WindHandle* window, const std::string& message, std::initializer_list<std::string> buttons,
                  int32_t defaultButton) {
    if (IsUnattended(message, "a question")) return defaultButton;
    return Show({message, {}, buttons, defaultButton, kAnyPlace, kAnyPlace, 0, nullptr, window});
}
int32_t AlertIn(WindHandle* window, const std::string& message, std::initializer_list<std::string> buttons) {
    if (buttons.size() == 1) LogNotice(message);
    // Unattended runs must go on to AskUserIn even if alerts are off, because the message is
    // printed there.
    if (AreOff(buttons.size()) && !gDebugSwitches.unattended) return 1;
    return AskUserIn(window, message, buttons, 1);
}

// Paths in messages.

static std::string EndOf(const std::string& text, size_t most) {  // never begins within a letter
    // Drops whole letters from the front until the rest fits, so the result can be shorter than
    // asked: three letters of two bytes with room for 3 leave one letter.
    size_t from = 0;
    while (text.size() - from > most) from += MBCharLength(text.data() + from, text.size() - from);
    return text.substr(from);
}

// Needs 256 bytes at out. They hold an empty string after an error, or when there is no room.
// Lengths are in bytes, not letters.
MgErr ShortenPathForDisplay(const PathRef& path, int32_t most, PStr out) {
    out[0] = 0;
    if (most <= 0) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        const std::string dots = "...";
        std::string text;
        if (const MgErr err = path.ToStringInFormat(&text, PathRefFormatDisplay())) return err;
        // A Pascal string holds at most 255 bytes.
        const auto room = static_cast<size_t>(most < 255 ? most : 255);
        // With room for 2, only two dots remain.
        if (text.size() > room && room <= dots.size()) {
            text = dots.substr(0, room);
        } else if (text.size() > room) {
            const size_t left = room - dots.size();
            const std::string name = path.ElementName();
            std::string start = "/";  // the volume, as far as it is known
            // A relative path has no volume, so its first item stands at the front. If the volume
            // can't be found, the slash stays.
            if (path.IsOfRootKind(PathRef::kRelative))
                start = path.ItemAt(0) + "/";
            else
                TryMgErr([&] { start = path.Volume().ToString(); });
            // The name matters most. If it doesn't fit, its beginning is kept; if only the name
            // and little else fits, the start of the path goes. The last case has left > name +
            // start, so the subtraction can't go below zero. With room for 20, a start of one byte
            // and a name of 9, it gives 1 + 3 + 16 bytes.
            if (left < name.size())
                text = name.substr(0, MBCutLength(name.data(), name.size(), left)) + dots;
            else if (left <= name.size() + start.size())
                text = dots + EndOf(text, left);
            else
                text = start + dots + EndOf(text, left - start.size());
        }
        StdStringToPStr(text, out);
        return kErrNone;
    });
}

std::string GetPathMessage(int32_t list, int32_t entry, const PathRef& path) {
    // The path replaces a place of two bytes, so 257 less the format keeps the message within 255:
    // a format of 57 leaves 200 for the path, and 57 - 2 + 200 = 255.
    constexpr int32_t kPathTexts = 11500, kEmptyPath = 28, kNotAPath = 29, kMost = 257;
    const std::string format = GetAppIndString(list, entry);
    if (format.empty()) {
        DbgMsg(kDWarn) << "Couldn't get string for path msg.";
        return format;
    }
    uint8_t text[256];
    // A value that is no path, and a path without elements, are named by texts of the application.
    if (!path.IsAPath())
        StdStringToPStr(GetAppIndString(kPathTexts, kNotAPath), text);
    else if (!path.Depth())
        StdStringToPStr(GetAppIndString(kPathTexts, kEmptyPath), text);
    else
        ShortenPathForDisplay(path, kMost - static_cast<int32_t>(format.size()), text);
    // The application's text has one place for the path, in one of these forms.
    const std::string name = PStrToStdString(text);
    std::string message = format;
    // Only the first form that is found is replaced, and only once. The path is inserted as text
    // and not through printf, so percent signs in it stay as they are. A format without a place is
    // shown without the path.
    for (const char* place : {"%s", "%p", "%z"}) {
        const size_t at = message.find(place);
        if (at != std::string::npos) return message.replace(at, 2, name);
    }
    return message;
}
// With oneButton the answer is always false, and second and defaultButton aren't used.
bool PathMessageAlertStd(int32_t list, int32_t entry, const PathRef& path, bool oneButton, const std::string& first,
                         const std::string& second, int32_t defaultButton) {
    const std::string message = GetPathMessage(list, entry, path);
    if (!oneButton) return TwoButtonAlertStd(message, first, second, defaultButton, {});
    OneButtonAlertStd(message, first, {});
    return false;
}
