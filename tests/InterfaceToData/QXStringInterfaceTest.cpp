/*
 * Edits strings through IQXString and then looks at the handle behind the interface, so that a
 * result counts when the caller's own data has changed. NewInterface gets the address of a handle
 * and by default works on that handle in place. The last test passes kCopyValue and kTakeOver
 * instead, for a string of its own and for a change of owner. Results are plain numbers, 0 for
 * success and 1 for a request that is refused.
 */
#include <functional>

#include "Interfaces.h"
#include "Texts.h"

namespace {

const uint8_t* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }

TEST(QXStringInterfaceTest, EditsBytes) {
    const struct {
        const char* what;
        MgErr err;
        const char* after;
        // Positions and counts are in bytes. Insert takes the position right behind the text (5 in
        // "hello"), Replace doesn't. Replace overwrites and stops at the end: from position 3 just
        // two of its three bytes fit, which gives "helxy".
        std::function<MgErr(IQXString*)> edit;
    } cases[] = {
        {"set", 0, "xy", [](IQXString* s) { return s->SetData(Bytes("xyz"), 2); }},
        {"set nothing", 0, "", [](IQXString* s) { return s->SetData(nullptr, 3); }},
        {"append", 0, "hellox", [](IQXString* s) { return s->Append(Bytes("x"), 1); }},
        {"append nothing", 0, "hello", [](IQXString* s) { return s->Append(Bytes("x"), 0); }},
        {"append itself", 0, "hellohello", [](IQXString* s) { return s->AppendString(s); }},
        {"insert itself", 0, "hehellollo", [](IQXString* s) { return s->InsertString(2, s); }},
        {"insert at the end", 0, "hellox", [](IQXString* s) { return s->Insert(5, Bytes("x"), 1); }},
        {"insert behind the end", 1, "hello", [](IQXString* s) { return s->Insert(6, Bytes("x"), 1); }},
        {"insert nothing", 1, "hello", [](IQXString* s) { return s->Insert(0, Bytes("x"), 0); }},
        {"replace", 0, "hexyo", [](IQXString* s) { return s->Replace(2, Bytes("xyz"), 2); }},
        {"replace up to the end", 0, "helxy", [](IQXString* s) { return s->Replace(3, Bytes("xyz"), 3); }},
        {"replace at the end", 1, "hello", [](IQXString* s) { return s->Replace(5, Bytes("x"), 1); }},
        {"replace less than nothing", 1, "hello", [](IQXString* s) { return s->Replace(0, Bytes("x"), -1); }},
        {"delete", 0, "ho", [](IQXString* s) { return s->Delete(1, 3); }},
        {"delete up to the end", 0, "h", [](IQXString* s) { return s->Delete(1, 100); }},
        {"clear", 0, "", [](IQXString* s) { return s->Clear(); }},
        {"too long", 1, "hello", [](IQXString* s) { return s->Append(Bytes("x"), 0x7FFFFFFB - 4); }},
        {"much too long", 1, "hello", [](IQXString* s) { return s->SetData(Bytes("x"), UINT64_MAX); }},
        {"too much room", 1, "hello", [](IQXString* s) { return s->Reserve(0x7FFFFFFC); }},
    };
    // In the case "too long" the 5 bytes there and 0x7FFFFFFB - 4 more make 0x7FFFFFFC, the size
    // that Reserve refuses too. The sources of both long cases hold a single letter, so the length
    // has to be refused before any copying.
    for (const auto& c : cases) {
        LongText text("hello");
        const auto string = NewInterface<IQXString>(GetStringTDR(), text.Var());
        EXPECT_EQ(c.err, c.edit(string.Get())) << c.what;
        EXPECT_EQ(c.after, text.Str()) << c.what;  // the caller's own string
    }
}

TEST(QXStringInterfaceTest, StringsWithoutABlock) {
    AutoDSHandle<LStrHandle> text;
    const auto string = NewInterface<IQXString>(GetStringTDR(), text.Var());
    // None of the starting values is an expected one, so the checks below show that the calls
    // write null and 0 for a missing block.
    const uint8_t* bytes = Bytes("x");
    const char* chars = "x";
    uint64_t number = 7;
    uint8_t byte;
    EXPECT_EQ(0, string->GetData(&bytes, &number));
    EXPECT_EQ(nullptr, bytes);
    EXPECT_EQ(0u, number);
    EXPECT_EQ(0, string->GetCString(&chars));
    EXPECT_EQ(nullptr, chars);
    EXPECT_TRUE(string->IsEmpty());
    EXPECT_EQ(1, string->GetByte(0, &byte));
    EXPECT_EQ(1, string->Delete(0, 1));
    // Room isn't length: the capacity becomes 100 while the string stays empty.
    EXPECT_EQ(0, string->Reserve(100));
    EXPECT_EQ(0, string->GetCapacity(&number));
    EXPECT_EQ(100u, number);
    EXPECT_EQ(0, string->GetLength(&number));
    EXPECT_EQ(0u, number);
    EXPECT_EQ(0, string->Append(Bytes("abc"), 3));
    EXPECT_EQ("abc", StrOf(text.Get()));
    EXPECT_EQ(0, string->GetCString(&chars));
    EXPECT_STREQ("abc", chars);
    EXPECT_EQ(0, string->GetByte(2, &byte));
    EXPECT_EQ('c', byte);
}

TEST(QXStringInterfaceTest, SubStrings) {
    const auto string = NewString("hello");
    InterfaceRef<IQXString> part;
    EXPECT_EQ(0, string->GetSubString(1, 100, part.Var()));
    EXPECT_EQ("ello", StrOf(part.Get()));
    IQXString* held = part.Get();
    // With a string already in held, the result goes into that one. It still belongs to part, so
    // held mustn't release it.
    EXPECT_EQ(0, string->GetSubString(0, 2, &held));  // into the one that is there
    EXPECT_EQ("he", StrOf(part.Get()));
    // Source and target are the same string here, so "lo" has to survive the overwriting of its
    // own bytes.
    held = string.Get();
    EXPECT_EQ(0, string->GetSubString(3, 2, &held));
    EXPECT_EQ("lo", StrOf(string.Get()));
    // The string is "lo" by now, so position 2 is behind its last byte and nothing is made.
    held = nullptr;
    EXPECT_EQ(1, string->GetSubString(2, 1, &held));
}

TEST(QXStringInterfaceTest, WhoOwnsTheHandle) {
    LongText text("hello");
    const auto copy = NewInterface<IQXString>(GetStringTDR(), text.Var(), kCopyValue);
    EXPECT_EQ(0, copy->Append(Bytes("!"), 1));
    EXPECT_EQ("hello", text.Str());
    const auto owner = NewInterface<IQXString>(GetStringTDR(), text.Var(), kTakeOver);
    // The block belongs to owner from here on; text lets go of it so that it isn't freed twice.
    text.Release();
    EXPECT_EQ("hello", StrOf(owner.Get()));
    void* base;
    owner->QueryInterface(kQXDataInterfaceBaseId, &base);
    text.Reset(*static_cast<LStrHandle*>(static_cast<QXDataInterfaceBase*>(base)->GetInternalDataPtr(true)));
    EXPECT_EQ("hello", text.Str());  // and is released once
}

}  // namespace
