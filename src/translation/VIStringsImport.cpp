/*
 * Puts the texts of a translators' file into VIs and reports how that went. StringsImporter reads
 * the file in Open, handles one VI per call of Import and writes the gathered log entries in
 * Finish; the calls belong in that order, and Import needs an Open that succeeded. For a VI,
 * ImportVISection looks up the section by qualified name, changes title, help, menu and
 * description under one backup and then hands the panel's objects to ImportPanelStrings. Problems
 * with texts travel up to it as StringsFailure; it turns them into a code and a text, and the
 * importer keeps the first error for Finish.
 */
#include "translation/VIStringsImport.h"

#include <ctime>
#include <fstream>

#include "actions/Above.h"
#include "dialogs/Alerts.h"
#include "execsupp/ErrorClusters.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/VersionText.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLoading.h"
#include "panel/VIDescription.h"
#include "panel/VIPrinting.h"
#include "panel/VIWindows.h"
#include "panelmenus/RunTimeMenus.h"
#include "qxrt/Strings.h"
#include "saveload/Above.h"
#include "tdcore/QualifiedName.h"
#include "translation/ObjectStringsImport.h"
#include "undo/StateBackup.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

constexpr int32_t kTexts = 19001;
// The numbers are positions in the string list kTexts and have to agree with it. The function
// Message below hides the name of this enum, but the enumerators still serve as its first
// argument.
enum Message : int32_t {
    kFailed = 1,
    kWarned = 2,
    kInObject = 3,
    kAtLine = 4,
    kOfOtherVersion = 5,
    kDiagramIsLeftOut = 6,
    kAttributesAreLeftOut = 7,
    kSucceeded = 8,
    kCannotRead = 15,
    kCannotLog = 16,
    kFirstError = 20,  // errors from here on are those of StringsError
};
std::string Message(int32_t number, std::initializer_list<std::string_view> arguments = {}) {
    return FillText(GetAppIndString(kTexts, number), arguments);
}
// The qualified name is the key of the VI's section, so the name attribute in the file has to
// match it in full. Reports use it too.
std::string NameOf(const VirtualInstrument& vi) {
    std::string name;
    vi.Identity().GetQualifiedName().ToString(&name);
    return name;
}

// Answers whether the text differed; an equal one isn't written again. No element is known here,
// so the failure has no place in the file.
bool SetText(AutoDSHandle<LStrHandle>* to, const std::string& text) {
    if (LStrHandleToStdString(to->Get()) == text) return false;
    if (LStrFromPtr(to->Var(), int32_t(text.size()), text.data())) throw StringsFailure{kChangeFailed, 0, 0};
    return true;
}
// An unchanged title leaves the window alone. NO_TITLE wins over a text and clears the title, as
// an empty TITLE does, because SetTitle then gets null.
void ImportTitle(VirtualInstrument& vi, const StringsElement& title) {
    const std::string text = title.Child("NO_TITLE") ? "" : title.text;
    const ConstPStr old = vi.GetTitle();
    if ((old ? PStrToStdString(old) : "") == text) return;
    uint8_t name[256];
    // A Pascal string keeps its length in one byte, so at most 255 bytes fit. MBCutLength chooses
    // the cut with regard to characters of several bytes.
    CToPStr(text.substr(0, MBCutLength(text.data(), text.size(), 255)).c_str(), name);
    if (vi.SetTitle(text.empty() ? nullptr : name)) title.Fail(kChangeFailed);
    UpdateVIWindowTitle(&vi);
}
// A missing HELP_TAG or HELP_PATH leaves the VI's value as it is, whereas a HELP_PATH without a
// PATH inside sets an empty path.
void ImportHelp(VirtualInstrument& vi, const StringsElement& section) {
    VISettingsRecord& its = vi.Settings();
    if (const StringsElement* const tag = section.Child("HELP_TAG")) SetText(&its.helpTag, tag->text);
    const StringsElement* const path = section.Child("HELP_PATH");
    if (!path) return;
    const StringsElement* const document = path->Child("PATH");
    if (SetHelpPath(vi, document ? AutoPath(ReadStringsPath(*document)) : AutoPath())) path->Fail(kChangeFailed);
}
// Both minimal and default ignore a PATH; default sets an empty path instead. With custom or no
// type the PATH counts if there is one. Other types fail before anything is set.
void ImportMenu(VirtualInstrument& vi, const StringsElement& menu) {
    const std::string kind = menu.Attribute("type");
    const StringsElement* const file = menu.Child("PATH");
    if (kind == "minimal") return SetSmallestVIRunTimeMenu(&vi);
    if (!kind.empty() && kind != "default" && kind != "custom") menu.Fail(kBadAttribute);
    PathRef path = file && kind != "default" ? ReadStringsPath(*file) : PathRef();
    // A relative path counts from the VI's folder: Main.rtm for a VI in Tools becomes Main.rtm in
    // Tools. A VI without a path has no such folder, so the path stays relative.
    if (path.IsAPath() && !FIsAbsPath(AutoPath(path))) {
        const PathRef own(vi.Identity().GetPath());
        if (own.IsAPath()) path = own.Parent().Append(path);
    }
    if (SetVIRunTimeMenuPath(&vi, AutoPath(path))) menu.Fail(kChangeFailed);
}

// The texts of a VI beside its panel, for undo.
struct VITexts {
    std::string title, description, helpTag;
    PathRef help, menu;
    // hasHelp tells a VI without a help path from one whose path is empty. The smallest menu needs
    // a flag because it is set by a call of its own and not by a path.
    bool hasHelp = false, hasSmallestMenu = false;
    // A new member has to be compared here, copied in TextsOf and set in SetTexts, or undo would
    // miss it.
    bool operator==(const VITexts& other) const {
        return title == other.title && description == other.description && helpTag == other.helpTag &&
               hasHelp == other.hasHelp && hasSmallestMenu == other.hasSmallestMenu &&
               help.Compare(other.help, PathRef::kExact) && menu.Compare(other.menu, PathRef::kExact);
    }
};
VITexts TextsOf(VirtualInstrument& vi) {
    const VISettingsRecord& its = vi.Settings();
    VITexts texts;
    if (const ConstPStr title = vi.GetTitle()) texts.title = PStrToStdString(title);
    texts.description = LStrHandleToStdString(its.description.Get());
    texts.helpTag = LStrHandleToStdString(its.helpTag.Get());
    texts.hasHelp = its.helpPath;
    if (texts.hasHelp) texts.help = PathRef(its.helpPath);
    AutoPath menu;
    // An error leaves the menu path empty and doesn't stop the backup.
    if (!GetVIRunTimeMenuPath(&vi, menu.Var())) texts.menu = PathRef(menu);
    texts.hasSmallestMenu = HasSmallestVIRunTimeMenu(&vi);
    return texts;
}
// The way back from TextsOf. Title, description and help are set in any case, the menu only if it
// differs from the state read before the first change.
void SetTexts(VirtualInstrument& vi, const VITexts& texts) {
    const VITexts now = TextsOf(vi);
    uint8_t title[256];
    CToPStr(texts.title.c_str(), title);
    vi.SetTitle(texts.title.empty() ? nullptr : title);
    UpdateVIWindowTitle(&vi);
    SetText(&vi.Settings().description, texts.description);
    SetText(&vi.Settings().helpTag, texts.helpTag);
    SetHelpPath(vi, texts.hasHelp ? AutoPath(texts.help) : AutoPath());
    if (texts.hasSmallestMenu == now.hasSmallestMenu && texts.menu.Compare(now.menu, PathRef::kExact)) return;
    texts.hasSmallestMenu ? SetSmallestVIRunTimeMenu(&vi) : void(SetVIRunTimeMenuPath(&vi, AutoPath(texts.menu)));
}

// Counts each warning but tells just the first five: a sixth raises warnings to 6 and adds no
// text.
void Warn(StringsImport* result, const std::string& text) {
    constexpr int32_t kMostTold = 5;
    if (result->warnings++ < kMostTold) result->text += (result->text.empty() ? "" : "\n") + text;
}
// QXversion is read as hexadecimal, so 10 means 16. A section without it gets no warning, and a
// difference doesn't stop the import.
void WarnOfVersion(const VirtualInstrument& vi, const StringsElement& section, StringsImport* result) {
    const std::string digits = section.Attribute("QXversion");
    const auto version = uint32_t(strtoul(digits.c_str(), nullptr, 16));
    const uint32_t own = vi.Settings().savedVersion;
    if (!digits.empty() && version != own)
        Warn(result, Message(kOfOtherVersion,
                             {VersionToString(own, kVersionComplete), VersionToString(version, kVersionComplete)}));
}
// Visits an element before its children, so the warnings that get told are those nearest to the
// start of the section.
void WarnOfAttributes(const StringsElement& element, const VIStringsFile& file, StringsImport* result) {
    if (element.HasUnknownAttributes())
        Warn(result, Message(kAttributesAreLeftOut, {file.Excerpt(element.offset), std::to_string(element.line)}));
    for (const StringsElement& one : element.children) WarnOfAttributes(one, file, result);
}

}  // namespace

StringsImport ImportVISection(VirtualInstrument& vi, const VIStringsFile& file) {
    StringsImport result;
    if (!vi.GetFPHeap()) result.loading = LoadPanelHeap(vi);
    if (result.loading || !vi.GetFPHeap() || vi.Execution().IsRunning()) return result;
    const AskedVI asked(vi);
    FinishKeyFocusEdit(vi.GetFPHeap());
    // VI and panel are checked again once the edit has ended, as both are used from here on.
    if (!asked || !vi.GetFPHeap()) return result;
    // Has to come before TextsOf and SetText, which read the description from the settings.
    LoadVIDescription(vi);
    try {
        // The section is parsed as a whole before the first change, so a syntax error found here
        // leaves the VI's texts as they were.
        const StringsElement section = file.Section(NameOf(vi));
        WarnOfVersion(vi, section, &result);
        WarnOfAttributes(section, file, &result);
        const auto importTexts = [&] {
            if (const StringsElement* const title = section.Child("TITLE")) ImportTitle(vi, *title);
            ImportHelp(vi, section);
            if (const StringsElement* const menu = section.Child("RTM_PATH")) ImportMenu(vi, *menu);
            if (const StringsElement* const text = section.Child("DESC"))
                SetText(&vi.Settings().description, text->text);
        };
        // The two functions for the backup hold a copy of this pointer and no reference to a local
        // variable. importTexts does refer to locals and must run before this function returns.
        VirtualInstrument* const changed = &vi;
        const bool hasChanged = ChangeWithBackup(
            changed, [changed] { return TextsOf(*changed); },
            [changed](const VITexts& texts) { SetTexts(*changed, texts); }, importTexts);
        if (hasChanged) SetHeapDocMod(vi.GetFPHeap(), kTextsForHelpChanged);
        // Lies outside the backup above, which covers just the members of VITexts. If this fails,
        // the title and the other texts stay changed.
        if (const StringsElement* const content = section.Child("CONTENT"))
            ImportPanelStrings(vi.GetFPHeap(), *content);
        if (section.Child("BDCONTENT")) Warn(&result, Message(kDiagramIsLeftOut));
    } catch (const StringsFailure& failure) {
        // The number of the message is kFirstError plus the code: kNoSection, 12, is told with
        // text 32. The text replaces that of earlier warnings.
        result.error = failure.code;
        result.text = Message(
            kAtLine, {Message(kFirstError + failure.code), std::to_string(failure.line), file.Excerpt(failure.offset)});
        if (!failure.object.empty()) result.text = Message(kInObject, {failure.object, result.text});
    }
    return result;
}

MgErr StringsImporter::Open(Path strings, Path log, bool tells) {
    m_tells = tells;
    const PathRef from(strings), to = log ? PathRef(log) : PathRef();
    // Finish appends to the log, which would alter the translators' file if both were the same.
    if (to.IsAPath() && from.Compare(to, PathRef::kExact)) return kErrBadArg;
    m_strings = from.ToString(PathRefFormatUnix());
    if (to.IsAPath()) m_log = to.ToString(PathRefFormatUnix());
    std::ifstream file(m_strings, std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    if (!file.is_open() || file.bad()) {
        m_error = from.Exists() ? kErrIO : kErrNotFound;
        DbgMsg(kDPrintf) << "ImportVIStrings: error on file operation: " << m_error;
        if (tells) OneButtonAlertStd(Message(kCannotRead, {m_strings}), {}, {});
        return m_error;
    }
    // A fault in a section's heading is no error yet: VIStringsFile keeps it and throws it when
    // Section doesn't find a VI.
    return TryMgErr([&] { m_file = std::make_unique<VIStringsFile>(std::move(text)); });
}
StringsImport StringsImporter::Import(VirtualInstrument& vi) {
    const std::string name = NameOf(vi);
    const StringsImport result = ImportVISection(vi, *m_file);
    // Only the first error is kept. A loading error keeps its code, a StringsError becomes
    // kErrGeneric, and warnings alone don't count.
    if ((result.error || result.loading) && !m_error) m_error = result.loading ? result.loading : MgErr{kErrGeneric};
    const int32_t message = result.error || result.loading ? kFailed : result.warnings ? kWarned : kSucceeded;
    const time_t now = time(nullptr);
    tm fields;
    localtime_r(&now, &fields);
    char when[32];
    strftime(when, sizeof when, "%Y-%m-%d %H:%M:%S", &fields);
    const std::string line(44, '#');
    // Entries gather in memory; without a call of Finish the log gets none of them.
    m_entries += line + '\n' + Message(message, {name, m_strings}) + '\n' + when + '\n' + line + '\n';
    if (!result.text.empty()) m_entries += result.text + '\n';
    if (m_tells && message != kSucceeded)
        OneButtonAlertStd(Message(message, {name, m_strings}) + '\n' + result.text, {}, {});
    return result;
}
MgErr StringsImporter::Finish() {
    if (m_log.empty() || m_entries.empty()) return m_error;
    std::ofstream log(m_log, std::ios::binary | std::ios::app);
    log << m_entries;
    // Closed before the test, because buffered text may fail to be written only now. A log that
    // couldn't be opened fails the same test.
    log.close();
    if (log) return m_error;
    if (m_tells) OneButtonAlertStd(Message(kCannotLog, {m_log}), {}, {});
    return m_error ? m_error : MgErr{kErrIO};
}

MgErr ImportStringsIntoVI(VirtualInstrument* vi, Path strings, uint32_t tells, Path log) {
    StringsImporter importer;
    if (const MgErr err = importer.Open(strings, log, tells)) return err;
    // The result can be dropped, as the importer keeps the error that Finish answers.
    importer.Import(*vi);
    return importer.Finish();
}
