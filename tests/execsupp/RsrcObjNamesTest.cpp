/*
 * Checks how names of refnum objects are copied, measured and compared, by object and by cookie,
 * and how a refnum becomes its name and is found again by it in texts, flattened data and XML. The
 * last test repeats part of this with user-defined refnums that hold cookies in place of pointers.
 */
#include "execsupp/RsrcObjNames.h"

#include "RefObjects.h"
#include "ConfigFixture.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "tdcore/Above.h"

using namespace std::string_literals;

namespace {

using RsrcObjNamesTest = RefObjects;

TEST_F(RsrcObjNamesTest, CopiesNames) {
    RefObject* task = Find("_unnamedTask<7>", ClassType("Task"));
    RefObject* none = nullptr;
    LongText text("before");
    EXPECT_EQ(0, CopyRsrcObjNameToStr(&task, text.Var(), kWholeRefObjName));
    EXPECT_EQ("_unnamedTask<7>", text.Str());
    // At most 5 of the 15 characters are copied.
    EXPECT_EQ(0, CopyRefObjNameToStr(&task->cookie, text.Var(), 5, 0));
    EXPECT_EQ("_unna", text.Str());
    // A cookie without an object is no error, and leaves the text as it was.
    const RefObjCookie nobody = {};
    EXPECT_EQ(0, CopyRefObjNameToStr(&nobody, text.Var(), 5, 0));
    EXPECT_EQ("_unna", text.Str());
    // The last argument is true here to leave out a made-up name, which gives a null handle. For
    // the length functions below it works the other way round: true counts the 15 characters,
    // false gives 0.
    EXPECT_EQ(0, CopyRefObjName(&task, text.Var(), kWholeRefObjName, true));
    EXPECT_EQ(nullptr, text.Get());
    EXPECT_EQ(1, CopyRsrcObjNameToStr(nullptr, text.Var(), 5));
    EXPECT_EQ(1, CopyRsrcObjNameToStr(&task, nullptr, 5));
    EXPECT_EQ(15u, RefObjNameLength(&task, true));
    EXPECT_EQ(0u, RefObjNameLengthByCookie(&task->cookie, false));
    EXPECT_EQ(0u, RefObjNameLength(&none, true));
    LStrHandle received = text.Get();
    PutRefObjName(task, [](void* to, LStrHandle name) { *static_cast<LStrHandle*>(to) = name; }, &received);
    EXPECT_EQ(nullptr, received);

    // The variable task still holds the old pointer. Copying must notice that the object is gone,
    // and empties the text, unlike the cookie of nobody above.
    RefObjDisposeByCookie(task->cookie);
    text = LongText("before");
    EXPECT_EQ(0, CopyRsrcObjNameToStr(&task, text.Var(), kWholeRefObjName));
    EXPECT_EQ(nullptr, text.Get());
}

TEST_F(RsrcObjNamesTest, ComparesNames) {
    RefObject *a = Find("alpha", m_visa), *b = Find("Beta", ClassType("Task")), *none = nullptr;
    LongText other("beta"), empty("");
    // A view into the bytes of other, which has to stay unchanged as long as view is in use.
    const SubStringRec view = {(*other)->str, 4, 1};
    const RefObjCookie nobody = {};
    // Ignoring case, "alpha" comes before "Beta"; exactly, "a" is 97 and "B" 66, so the order
    // turns round, and reversing turns it back. A missing object comes before a named one, yet a
    // missing cookie compared with a text gives 1, so don't count on one rule for both.
    const struct { const char* what; int32_t result, sign; } cases[] = {
        {"a b", ResourceObjNameCmp(&a, &b, 0, 0), -1},
        {"a b exactly", ResourceObjNameCmp(&a, &b, 1, 0), 1},
        {"a b exactly, reversed", ResourceObjNameCmp(&a, &b, 1, 1), -1},
        {"none a", ResourceObjNameCmp(&none, &a, 0, 0), -1},
        {"b text", ResourceObjNameStrCmp(&b, other.Var(), 0, 0), 0},
        {"b text exactly", ResourceObjNameStrCmp(&b, other.Var(), 1, 0), -1},
        {"b text exactly, reversed", ResourceObjNameStrCmp(&b, other.Var(), 1, 1), 1},
        {"b view", ResourceObjNameSubStrCmp(&b, &view, 0, 0), 0},
        {"cookies", RefObjCookieNameCmp(&a->cookie, &b->cookie, 0, 0), -1},
        {"same cookie", RefObjCookieNameCmp(&a->cookie, &a->cookie, 0, 0), 0},
        {"cookie view", RefObjCookieNameSubStrCmp(&a->cookie, &view, 0, 0), -1},
        {"no cookie, empty text", RefObjCookieNameStrCmp(&nobody, empty.Var(), 0, 0), 0},
        {"no cookie, text", RefObjCookieNameStrCmp(&nobody, other.Var(), 0, 0), 1},
    };
    // Only the sign of a result is compared, not its size.
    for (const auto& c : cases) EXPECT_EQ(c.sign, (c.result > 0) - (c.result < 0)) << c.what;
}

// Through the type core, as texts and saved data use them.
TEST_F(RsrcObjNamesTest, NamesStandForRefnumsInTextsAndSavedData) {
    const TDImpPtr task = ClassType("Task", "x");
    // Saved data is the length in four bytes, highest first, and then the name: 1 * 256 + 0x2C is
    // 300.
    const std::string name(300, 'n'), saved = "\0\0\1\x2C"s + name;  // lists of channels grow long
    for (const TDImpPtr& type : {m_visa, m_ivi, task}) {
        Value refnum(type), read(type), text(GetStringTDR(), LongText(name).Release());
        EXPECT_EQ(0, text.Type().CopyDataConvert(type, text.Data(), refnum.Data()));
        // The conversion made or found the one object of this name; a second of the same name and
        // type would have another address.
        EXPECT_EQ(Find(name, type), refnum.As<RefObject*>());
        Value back(GetStringTDR());
        EXPECT_EQ(0, type.CopyDataConvert(GetStringTDR(), refnum.Data(), back.Data()));
        EXPECT_EQ(name, StrOf(back.As<LStrHandle>()));
        EXPECT_EQ(saved, Saved(type, refnum.Data()));
        EXPECT_EQ(saved.size(), FlatSize(type, refnum.Data()));
        EXPECT_EQ(0, Load(type, saved, read.Data()));
        // Loading leads back to the same object, because the name is looked up among those that
        // exist.
        EXPECT_EQ(refnum.As<RefObject*>(), read.As<RefObject*>());
        LongText xml;
        Value again(type);
        EXPECT_EQ(0, FlattenToXML(xml.Var(), type, refnum.Data(), 0, false));
        EXPECT_NE(std::string::npos, xml.Str().find("<Val>" + name + "</Val>"));
        EXPECT_EQ(0, UnFlattenFromXML(xml.Get(), type, again.Data(), nullptr, 0));
        EXPECT_EQ(refnum.As<RefObject*>(), again.As<RefObject*>());
    }
}

// Doesn't use the RefObjects fixture, whose constructor would start the types and lists before the
// setting could be written.
TEST_F(ConfigTest, UserDefinedRefnumsMayBeCookies) {
    const int32_t yes = 1;
    ASSERT_EQ(0, Config().Write(FourCC("Bool"), std::string("UDRefnumDataIsCookie"), &yes, true));
    const StartTypes types;
    ASSERT_EQ(0, GetRefObjListService()->Acquire());
    ASSERT_TRUE(UDRefnumDataIsCookie());
    const TDImpPtr task = NewRefnumTDOfKind(kRefnumUserDefinedTag);
    Value refnum(task), text(GetStringTDR());
    EXPECT_EQ(0, Load(task, "\0\0\0\4name"s, refnum.Data()));
    // The data is now a cookie, which has to be turned into an object before use.
    EXPECT_TRUE(RefObjCookieToRefObj(refnum.As<RefObjCookie>()));
    EXPECT_EQ(0, task.CopyDataConvert(GetStringTDR(), refnum.Data(), text.Data()));
    EXPECT_EQ("name", StrOf(text.As<LStrHandle>()));
    // Texts and saved data look the same as with pointers, so the setting doesn't show in them.
    EXPECT_EQ("\0\0\0\4name"s, Saved(task, refnum.Data()));
    GetRefObjListService()->Release();
}

}  // namespace
