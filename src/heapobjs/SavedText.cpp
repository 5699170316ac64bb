/*
 * Reads a label's text from a saved heap and builds a text record from it. LoadTextField chooses
 * by the heap's version whether to try the id of a stored text or the saved fields first, and
 * falls back on the other form. For the fields, ReadSavedText fills a SavedText through nested
 * loaders, one for the text, one for its array of runs and one for a single run. MakeTextRecord
 * then creates the record with the first run's font and colour and lays the later runs over it.
 */
#include "heapobjs/SavedText.h"

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/HeapLoad.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Texts.h"
#include "saveload/ObjectLoaders.h"

// The tags for runs are in the same table as those for the text's fields.
static const SLTag kTextClass[] = {{1, "textHair"}, kEndOfTags};
static const SLTag kTextFields[] = {{0, "textRecObject"}, {1, "flags"}, {2, "mode"},  {3, "text"}, {4, "view"},
                                    {5, "bgColor"},       {6, "fr"},    {7, "curfr"}, kEndOfTags};
static const SLTag kRunClass[] = {{0, "fontRun"}, kEndOfTags};
// The ids go on from those of kTextFields, so that 8 to 10 mean the same in either loader.
static const SLTag kRunFields[] = {{8, "fontofst"}, {9, "fontid"}, {10, "fontcolor"}, kEndOfTags};

namespace {

struct RunLoader final : ISpecificObjectLoader {
    explicit RunLoader(SavedText::Run& to) : ISpecificObjectLoader(kRunClass, 0, kRunFields), run(to) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        if (field.id == 8) return reader.ReadInt32(&run.start);
        if (field.id == 9) return reader.ReadInt32(&run.font);
        return reader.ReadColor(&run.color);
    }
    SavedText::Run& run;
};

struct RunsLoader final : IGenericArrayLoader {
    explicit RunsLoader(std::vector<SavedText::Run>& to) : runs(to) {}
    SaveLoadErr SetSize(int32_t count) override {
        // LoadElement indexes the vector without a check, so this must come first, with a count
        // above each index.
        runs.assign(size_t(count), {});
        return kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        return RunLoader(runs[size_t(index)]).Load(reader);
    }
    std::vector<SavedText::Run>& runs;
};

struct TextLoader final : ISpecificObjectLoader {
    explicit TextLoader(SavedText& to) : ISpecificObjectLoader(kTextClass, 1, kTextFields), text(to) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        switch (field.id) {
            case 1:
                return reader.ReadInt32(&text.flags);
            case 2:
                return reader.ReadInt32(&text.mode);
            case 3:
                return reader.ReadLStr(text.text.Var());
            case 4:
                return reader.ReadRect(&text.view);
            case 5:
                return reader.ReadColor(&text.background);
            case 6:
                return RunsLoader(text.runs).Load(reader);
            case 7:
                return RunLoader(text.current).Load(reader);
            default:
                // Field 0 is in the table but has no value to read here.
                return kSLNotFound;
        }
    }
    SavedText& text;
};

}  // namespace

SaveLoadErr ReadSavedText(HeapLoad& load, SavedText* out) {
    // MakeTextRecord looks the fonts up in this file, so it must still be open then.
    out->resources = load.resources;
    return TextLoader(*out).Load(load.reader);
}

TextRecord* MakeTextRecord(const SavedText& saved) {
    const LStr* text = saved.text ? *saved.text : nullptr;
    const int32_t length = text ? text->cnt : 0;
    const uint32_t file = saved.resources ? saved.resources->GetRefNum() : 0;
    const auto load = [&](const SavedText::Run& run) {  // the caller must dispose of the font
        return file ? TLoadFontReference(file, run.font) : TRetainFont(gStandardFonts.application);
    };
    // A text without runs takes its font and colour from the current run.
    const SavedText::Run& first = saved.runs.empty() ? saved.current : saved.runs[0];
    int32_t font = load(first);
    TextRecord* made = TNew(&saved.view, uint32_t(saved.mode), text ? text->str : nullptr, length, font, first.color,
                            saved.background);
    if (TIsValidFont(font)) TDisposeFont(font);
    // Each run is applied up to the end of the text, and the next one overwrites the tail. With
    // starts 0, 5 and 9 in 12 characters, the second covers 5 to 12, then the third 9 to 12. The
    // starts must therefore ascend.
    for (size_t i = 1; made && i < saved.runs.size(); i++) {
        const int32_t start = saved.runs[i].start;
        if (start <= 0 || start >= length) continue;
        font = load(saved.runs[i]);
        TSetRangeFont(made, font, start, length, kChangeAll, false);
        TSetRangeColor(made, &saved.runs[i].color, start, length);
        if (TIsValidFont(font)) TDisposeFont(font);
    }
    return made;
}

static SaveLoadErr LoadStoredText(HeapLoad& load, uint32_t file, TextRecord** text) {
    int32_t id;
    if (SaveLoadErr err = load.reader.ReadInt32(&id)) return err;
    return !file || TLoad(file, nullptr, id, text, 1) ? kSLNotFound : kSLDone;
}

SaveLoadErr LoadTextField(HeapLoad& load, TextRecord** text) {
    constexpr uint32_t kTextsAreRecords = 0x08602009;  // usually; some files on either side have the other form
    const uint32_t file = load.resources ? load.resources->GetRefNum() : 0;
    // Version 0x08602008 tries the id first, 0x08602009 the fields. The error returned is that of
    // the second attempt.
    const bool storedFirst = load.version < kTextsAreRecords;
    if (storedFirst && !LoadStoredText(load, file, text)) return kSLDone;
    SavedText saved;
    const SaveLoadErr err = ReadSavedText(load, &saved);
    if (err) return storedFirst ? err : LoadStoredText(load, file, text);
    *text = MakeTextRecord(saved);
    return *text ? kSLDone : kSLNoMemory;
}
