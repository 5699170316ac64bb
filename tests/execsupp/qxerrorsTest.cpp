/*
 * Checks how error texts are found, joined, listed and sent to other machines. Each test writes
 * its files into a temporary "errors" folder beside the application's path and then asks for texts
 * by code. Own asks for the engine's texts alone, Any for those of all files, and both give
 * "(none)" when there is no text. Releasing and acquiring the service again forgets what has been
 * read or imported, which some tests need before they change the files.
 */
#include "execsupp/qxerrors.h"

#include <algorithm>

#include "DebugCapture.h"
#include "TempFolder.h"
#include "TestApp.h"
#include "Texts.h"
#include "appcore/EngineCore.h"
#include "mgcore/ApplicationLanguage.h"
#include "mgcore/CoreServices.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"

namespace {

class qxerrorsTest : public testing::Test {
protected:
    qxerrorsTest() {
        // The path is set before the services start, because the folder of the texts is derived
        // from it.
        MGSetAppPath((folder / "app").c_str());
        std::filesystem::create_directories(folder / "errors/English");
        std::filesystem::create_directories(folder / "errors/German");
        EXPECT_EQ(0, StartCoreServices());
        EXPECT_EQ(0, GetQXErrorsService()->Acquire());
    }
    ~qxerrorsTest() override {
        GetQXErrorsService()->Release();
        StopCoreServices();
        // The language is a global that some tests change, so it is put back for the next one.
        ApplicationLanguageCode = kLanguageEnglish;
        MGSetAppPath(nullptr);
    }
    // The name may contain a language folder. The family is shown under its name with an "s"
    // added, so "C" is displayed as "Cs".
    void Put(const std::string& name, const std::string& family, int32_t code, const std::string& text) {
        folder.Write("errors/" + name, "<?XML Version=\"1.0\">\n<zddocument>\n<zdcomment>\n<zdfamily familyname=\"" +
                                           family + "\" displayname=\"" + family +
                                           "s\">\n</zdcomment>\n<zderror code=\"" + std::to_string(code) + "\">\n" +
                                           text + "\n</zderror>\n</zddocument>\n");
    }
    std::string Own(int32_t code) {
        AutoDSHandle<LStrHandle> text;
        return GetErrorText(code, nullptr, text.Var()) ? StrOf(text.Get()) : "(none)";
    }
    std::string Any(int32_t code) {
        AutoDSHandle<LStrHandle> text;
        return GGetOneErrorCode(code, text.Var()) ? StrOf(text.Get()) : "(none)";
    }

    TestApp app;
    TempFolder folder;
};

}  // namespace

TEST_F(qxerrorsTest, TheEnginesTextsStayApartFromThoseOfOthers) {
    EXPECT_EQ("(none)", Any(7));  // there are no files yet
    // The request above found nothing, yet files written after it are still picked up.
    Put("English/Qarnix-errors.txt", "Engine", 7, "not found");
    Put("Motor-errors.txt", "Motor", 7, "no motor");
    Put("More.ERR", "More", 8, "more");
    // A name has to end in "-errors.txt" or ".err", in small or capital letters, for the file to
    // be read.
    Put("Motor.txt", "Motor", 9, "never read");
    EXPECT_EQ("not found", Own(7));
    EXPECT_EQ("(none)", Own(8));
    // When several files have a text for one code, the engine's comes first and a line of equal
    // signs parts them.
    EXPECT_EQ("not found\n=========================\nno motor", Any(7));
    EXPECT_EQ("more", Any(8));
    EXPECT_EQ("(none)", Any(9));
    EXPECT_EQ("more", MeaningOfError(8));
    // Asked again because the files of others have been read by now; their texts must not slip
    // into the engine's.
    EXPECT_EQ("not found", Own(7));
}

TEST_F(qxerrorsTest, TheFileOfAnotherReleaseAddsNothingToAMeaning) {
    for (const char* const name : {"Qarnix-errors.txt", "qarnix.err"})
        Put(std::string("English/") + name, "Engine", 7, "not found");
    // Both files belong to the engine and have the same text, so it appears once, without a
    // dividing line.
    EXPECT_EQ("not found", Any(7)) << "a program's own error handler asks first";
    EXPECT_EQ("not found", MeaningOfError(7));
}

TEST_F(qxerrorsTest, TheUsersLanguageHidesTheOther) {
    ApplicationLanguageCode = kLanguageGerman;
    Put("English/A-errors.txt", "A", 1, "one");
    // File names are compared without regard to case, so this one hides the English A-errors.txt.
    // B has no German file, and its English one is used.
    Put("German/a-Errors.txt", "A", 1, "eins");
    Put("English/B-errors.txt", "B", 2, "two");
    DebugCapture capture;
    EXPECT_EQ("eins", Any(1));
    EXPECT_EQ("two", Any(2));
    EXPECT_TRUE(capture.Has(kDPrintf, "Ignoring file A-errors.txt"));

    AutoDSHandle<PathListHandle> paths;
    ASSERT_EQ(0, GetErrorPaths(paths.Var()));
    ASSERT_EQ(0, GetErrorPaths(paths.Var()));
    ASSERT_EQ(12, (*paths)->cnt);
    EXPECT_EQ(folder / "errors/German", (*paths)->elt[2]->ToString());
    // A slot of the list may hold something that isn't a path, so IsAPath has to be asked before a
    // slot is used.
    EXPECT_FALSE((*paths)->elt[3]->IsAPath());
    // The paths are destroyed one by one, before the handle that lists them goes.
    for (int32_t i = 0; i < 12; i++) FDestroyPath(&(*paths)->elt[i]);
    ApplicationLanguageCode = 99;
    // A language number that isn't known falls back to English.
    ShortText language;
    GetLangStr(language);
    EXPECT_EQ("English", language.Str());
}

TEST_F(qxerrorsTest, TheEnginesTextsAreEnglishWhereTheUsersLanguageHasNone) {
    ApplicationLanguageCode = kLanguageGerman;
    Put("English/Qarnix-errors.txt", "Engine", 7, "not found");
    EXPECT_EQ("not found", Own(7));
    EXPECT_EQ("not found", Any(7));
}

TEST_F(qxerrorsTest, ThereIsAlwaysSomeText) {
    Put("English/qarnix.err", "Engine", kQXE_Unspecified, std::string(300, 'x'));
    ShortText text("old");
    GetErrorTextOrUnspecified(0, text);
    // Code 0 is no error, so the old text is replaced by an empty one and not by the unspecified
    // one.
    EXPECT_EQ("", text.Str());
    GetErrorTextOrUnspecified(5, text);
    // Code 5 has no text and gets the unspecified one, cut from 300 characters to the 255 that fit
    // a ShortText.
    EXPECT_EQ(std::string(255, 'x'), text.Str());
    // Drops the texts already read. They are read on request and not by Acquire, so removing the
    // folder afterwards is early enough.
    GetQXErrorsService()->Release();
    GetQXErrorsService()->Acquire();
    std::filesystem::remove_all(folder / "errors");
    AutoDSHandle<LStrHandle> handle;
    EXPECT_EQ(0, GetErrorHandleOrUnspecified(5, handle.Var()));
    EXPECT_EQ("Unspecified error occurred.", StrOf(handle.Get()));
}

TEST_F(qxerrorsTest, WhoHearsAMessageMayAskForAText) {
    Put("English/qarnix.err", "Engine", 7, "seven");
    // Static because a lambda that is passed as a plain function pointer can't capture anything.
    static std::string heard;
    // The listener calls back into the service while that is sending a message. The service must
    // therefore not hold a lock then that GetErrorText needs, or this test would hang.
    SetDebugOutputProc([](const char*, int32_t, int32_t severity, uint32_t, const char*, void*) {
        AutoDSHandle<LStrHandle> text;
        if (severity == kDWarn && GetErrorText(7, nullptr, text.Var())) heard = StrOf(text.Get());
    });
    EXPECT_EQ(0, GGetNumErrorFamilies(nullptr));  // there is no place for the number
    SetDebugOutputProc(nullptr);
    EXPECT_EQ("seven", heard);
}

TEST_F(qxerrorsTest, FamiliesFillTheCallersArraysAndNoMore) {
    Put("A-errors.txt", "A", 1, "one");
    // A second file of family "A", so three files make two families, and "A" has the codes of both
    // files.
    Put("B-errors.txt", "A", 2, "two");
    Put("C-errors.txt", "C", 3, "three");
    int32_t count = 0;
    EXPECT_EQ(1, GGetNumErrorFamilies(&count));
    EXPECT_EQ(2, count);
    AutoDSHandle<LStrArrayHandle> names, displayNames, texts;
    // Room for the count and one code. The shorter of the two arrays sets the limit, so the second
    // text stays null although there is space for it.
    LStrArraySetSize(names.Var(), 2);
    LStrArraySetSize(displayNames.Var(), 2);
    EXPECT_EQ(1, GGetAllErrorFamilies(names.Get(), displayNames.Get()));
    EXPECT_EQ("C", StrOf((*names)->elt[1]));
    EXPECT_EQ("Cs", StrOf((*displayNames)->elt[1]));

    LongText family("A");
    EXPECT_EQ(1, GGetNumErrorCodesInFamily(family.Var(), &count));
    EXPECT_EQ(2, count);
    LStrArraySetSize(texts.Var(), 2);
    AutoDSHandle<ErrorCodeArrayHandle> codes(reinterpret_cast<ErrorCodeArrayHandle>(DSNewHClr(8)));
    (*codes)->cnt = 1;  // too small
    EXPECT_EQ(1, GGetErrorCodes(family.Var(), codes.Var(), texts.Var()));
    EXPECT_EQ(1, (*codes)->elt[0]);
    EXPECT_EQ("one", StrOf((*texts)->elt[0]));
    EXPECT_EQ(nullptr, (*texts)->elt[1]);
    // Setting the size to 0 gives up the strings; the handles themselves go with their owners.
    for (auto* array : {&names, &displayNames, &texts}) LStrArraySetSize(array->Var(), 0);
}

TEST_F(qxerrorsTest, TextsTravelToOtherMachines) {
    Put("A-errors.txt", "A", 1, "one");
    Put("German/B-errors.txt", "B", -2, "zwei");
    Put("English/Qarnix-errors.txt", "Engine", 7, "seven");
    EXPECT_EQ("one", Any(1));  // what is loaded here makes no difference
    AutoDSHandle<CPStrHandle> names;
    CPStrSetEmptyCount(names.Var(), 0);
    CPStrInsert(names.Get(), ShortText("Qarnix-errors.txt"), 0);
    // Inserted at the front, so the exported texts start with "one". The German file isn't on the
    // list and is left out.
    CPStrInsert(names.Get(), ShortText("A-errors.txt"), 0);
    AutoDSHandle<> flat;
    ASSERT_EQ(0, ExportErrorTexts(names.Get(), flat.Var()));
    // Every text adds 8 bytes to its characters: 4 + (8 + 3) + (8 + 5) = 28. The length is passed
    // because the literal contains zero bytes.
    const std::string bytes("\0\0\0\2\0\0\0\1\0\0\0\3one\0\0\0\7\0\0\0\5seven", 28);
    EXPECT_EQ(bytes, std::string(reinterpret_cast<char*>(*flat), static_cast<size_t>(DSGetHandleSize(flat.Get()))));

    // With the files gone and the service started afresh, a text can only come from the import.
    std::filesystem::remove_all(folder / "errors");
    GetQXErrorsService()->Release();
    GetQXErrorsService()->Acquire();
    (*flat)[3] = 3;  // one more than there are
    // A count that the data can't satisfy fails the whole import: not even the two complete texts
    // are taken over.
    EXPECT_NE(0, ImportErrorTexts(flat.Get()));
    EXPECT_EQ("(none)", Any(7));
    (*flat)[3] = 2;
    EXPECT_EQ(0, ImportErrorTexts(flat.Get()));
    EXPECT_EQ("seven", Any(7));
    EXPECT_EQ(kErrBadArg, ImportErrorTexts(nullptr));
}

// Reads the texts that come with the engine and not those of a temporary folder, hence no fixture
// and a full start of the engine's core.
TEST(qxerrorsFileTest, TheEngineShipsItsTexts) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    for (int32_t code : {1, 2, 7, 42, 53, 1018, 1675}) {
        ShortText text;
        EXPECT_TRUE(GetErrorText(code, text, nullptr)) << code;
        EXPECT_GT(text.Str().size(), 10u) << code;
    }
    EXPECT_EQ(0, GValidateErrorCodes(1769));
    EXPECT_NE(0, GValidateErrorCodes(0));
    StopEngineCore();
}
