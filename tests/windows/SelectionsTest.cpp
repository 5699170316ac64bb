/*
 * Tests both directions of the exchange of X selections: the engine gives its clipboard and
 * primary selection to others, and reads theirs. The other side is a Client with its own
 * connection to the server. When it asks, the engine answers while the test pumps events, and the
 * Client then reads the property. When the engine asks, TGetClipboard blocks the test's thread, so
 * the Client has to answer from a second one, which is joined before the test uses the Client
 * again.
 */
#include "windows/Selections.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "FuzzTexts.h"
#include "WindowsFixture.h"
#include "mgcore/StringUtils.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Threads.h"
#include "windows/WindowsPriv.h"

namespace {

// Another program, with a connection of its own.
class Client {
public:
    Client() : m_display(XOpenDisplay(nullptr)) {
        // Is never mapped: it serves as requestor, as owner and as the holder of properties.
        // Property changes are selected because AllPieces waits for them.
        m_window = XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 0, 0, 1, 1, 0, 0, 0);
        XSelectInput(m_display, m_window, PropertyChangeMask);
        // The server must know the window before the engine, on another connection, writes a
        // property to it.
        XSync(m_display, 0);
    }
    ~Client() { XCloseDisplay(m_display); }
    Atom Name(const char* name) const { return XInternAtom(m_display, name, 0); }

    // The engine is to put the answer into the given property. After the XSync the request has
    // reached the server, so a later Pump can find it.
    void Ask(const char* selection, const char* target, const char* property = "HERE") {
        XConvertSelection(m_display, Name(selection), Name(target), Name(property), m_window, CurrentTime);
        XSync(m_display, 0);
    }
    // Gives "none" if no notice comes within mostMs polls of at least a millisecond, and "refused"
    // if the notice names no property. Bytes come back as they are, and a list of atoms as names
    // with a space after each.
    std::string Answer(int mostMs = 5000) {
        XEvent event;
        for (int ms = 0; !XCheckTypedWindowEvent(m_display, m_window, SelectionNotify, &event); ms++) {
            if (ms == mostMs) return "none";
            ThSleep(1);
        }
        if (!event.xselection.property) return "refused";
        Atom type;
        int format;
        unsigned long count, left;
        unsigned char* data;
        // Counted in units of four bytes: 0x1FFFFFFF * 4 is 2147483644 bytes, just within a signed
        // 32-bit count.
        constexpr long kAll = 0x1FFFFFFF;
        XGetWindowProperty(m_display, m_window, Name("HERE"), 0, kAll, 1, 0, &type, &format, &count, &left, &data);
        std::string answer;
        // The read has deleted the property too, which tells the owner to send the first piece.
        if (type == Name("INCR")) {
            XFree(data);
            return AllPieces();
        }
        if (format == 8) answer.assign(reinterpret_cast<char*>(data), count);
        for (unsigned long i = 0; format == 32 && i < count; i++) {
            // Xlib hands out items of format 32 as longs, also where these have 64 bits, so
            // stepping by Atom is right.
            char* name = XGetAtomName(m_display, reinterpret_cast<Atom*>(data)[i]);
            answer += std::string(name) + " ";
            XFree(name);
        }
        XFree(data);
        return answer;
    }
    // Takes the next piece, if there is one. False: it was the last.
    bool TakePiece(const char* property, std::string* all) {
        Atom type;
        int format;
        unsigned long count, left;
        unsigned char* data = nullptr;
        // Deletes what it reads, which asks the owner for the next piece. One read takes up to 4
        // MiB.
        XGetWindowProperty(m_display, m_window, Name(property), 0, 1 << 20, 1, 0, &type, &format, &count, &left, &data);
        if (format == 8) all->append(reinterpret_cast<char*>(data), count);
        if (data) XFree(data);
        // An empty property of format 8 is the end. If there is no property yet, or just the INCR
        // announcement of format 32, the transfer goes on.
        return format != 8 || count;
    }
    void Own(const char* selection) {
        XSetSelectionOwner(m_display, Name(selection), m_window, CurrentTime);
        // Makes sure that the server knows the new owner before the engine looks for one.
        XSync(m_display, 0);
    }
    // Answers one request. For TARGETS it lists the given forms, and anything else is refused.
    void SayForms(const std::vector<const char*>& forms) {
        XSelectionRequestEvent request;
        if (!TakeRequest(&request)) return;
        std::vector<Atom> atoms;
        for (const char* const form : forms) atoms.push_back(Name(form));
        if (request.target == Name("TARGETS"))
            XChangeProperty(m_display, request.requestor, request.property, Name("ATOM"), 32, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(atoms.data()), static_cast<int>(atoms.size()));
        Reply(request, request.target == Name("TARGETS"));
    }
    // Bytes one by one, until nobody takes them any more.
    void AnswerForEver() {
        XSelectionRequestEvent request;
        if (!TakeRequest(&request)) return;
        // Has to come before the reply, or the engine's first deletion could go unnoticed. The
        // mask belongs to this connection and leaves the engine's own one alone.
        XSelectInput(m_display, request.requestor, PropertyChangeMask);
        // An INCR property holds a lower bound of the size, not the text itself.
        const long least = 1;
        XChangeProperty(m_display, request.requestor, request.property, Name("INCR"), 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(&least), 1);
        Reply(request, true);
        // Each piece that is taken starts the count anew, so this ends about a second after the
        // engine has stopped reading.
        constexpr int kPauseMs = 100, kMostPauses = 10;
        for (int waited = 0; waited < kMostPauses; waited++) {
            ThSleep(kPauseMs);
            XEvent event;
            while (XCheckTypedEvent(m_display, PropertyNotify, &event)) {
                // A deletion by the engine means that it has taken the last piece and waits for
                // the next.
                if (event.xproperty.state != PropertyDelete || event.xproperty.window != request.requestor) continue;
                Put(request, "x");
                waited = 0;
            }
            XSync(m_display, 0);
        }
    }
    // Answers the next request with the text if it asks for the given type, and refuses it
    // otherwise. With pieces it announces INCR and then sends the text in parts, each after the
    // engine has deleted the one before.
    void AnswerOnce(const std::string& text, const char* type, int pieces = 0) {
        XSelectionRequestEvent request;
        if (!TakeRequest(&request)) return;
        const bool hasIt = request.target == Name(type);
        if (hasIt) {
            if (pieces) {
                XSelectInput(m_display, request.requestor, PropertyChangeMask);
                const long least = 1;
                XChangeProperty(m_display, request.requestor, request.property, Name("INCR"), 32, PropModeReplace,
                                reinterpret_cast<const unsigned char*>(&least), 1);
            } else {
                Put(request, text);
            }
        }
        Reply(request, hasIt);
        // Rounded up so that the pieces hold it all: 17000003 bytes in 5 pieces give 3400001 each,
        // four full ones and a fifth of 3399999.
        const size_t size = text.size() / std::max(pieces, 1) + 1;
        for (int i = 0; i < pieces + (pieces != 0); i++) {  // the last one is empty
            const auto isDeleted = [&](const XEvent& one) {
                return one.type == PropertyNotify && one.xproperty.state == PropertyDelete &&
                       one.xproperty.window == request.requestor;
            };
            XEvent event;
            if (!Await(isDeleted, &event)) return;
            // For the closing piece i * size lies beyond the end, where substr would throw. The
            // minimum makes it an empty string.
            Put(request, text.substr(std::min(i * size, text.size()), size));
            XSync(m_display, 0);
        }
    }
    void ForgetRequests() {  // that the engine has made, and waits for no longer
        // The first call brings the engine's requests to the server, the second brings them from
        // there into this queue.
        XSync(gDisplay, 0);
        XSync(m_display, 0);
        for (XEvent event; XCheckTypedEvent(m_display, SelectionRequest, &event);) continue;
    }

private:
    // On a busy machine the engine may have given up before.
    template <class Is>
    bool Await(const Is& is, XEvent* event) {
        constexpr uint32_t kMostMs = 20000;
        // Xlib takes a plain function, which can't capture, so the callable travels through the
        // pointer argument.
        const auto matches = [](Display*, XEvent* one, XPointer its) {
            return int{(*reinterpret_cast<const Is*>(its))(*one)};
        };
        const auto its = reinterpret_cast<XPointer>(const_cast<Is*>(&is));
        for (const uint32_t start = MilliSecs(); MilliSecs() - start < kMostMs; ThSleep(1))
            if (XCheckIfEvent(m_display, event, matches, its)) return true;
        // Reports the failure without ending the thread, so the callers return and the test can
        // still join it.
        ADD_FAILURE() << "the other side waits no longer";
        return false;
    }
    bool TakeRequest(XSelectionRequestEvent* request) {
        XEvent event;
        const bool isThere = Await([](const XEvent& one) { return one.type == SelectionRequest; }, &event);
        if (isThere) *request = event.xselectionrequest;
        return isThere;
    }
    void Reply(const XSelectionRequestEvent& request, bool isGiven) {
        XEvent reply = {};
        // A property of 0 tells the requestor that it gets nothing.
        reply.xselection = {SelectionNotify,
                            0,
                            0,
                            m_display,
                            request.requestor,
                            request.selection,
                            request.target,
                            isGiven ? request.property : 0,
                            request.time};
        // With an empty event mask the server sends it to the client that created the window, here
        // the engine.
        XSendEvent(m_display, request.requestor, 0, 0, &reply);
        XSync(m_display, 0);
    }
    void Put(const XSelectionRequestEvent& request, const std::string& text) {
        // The type is the requested target. An empty text gives a property of length 0, which ends
        // a transfer in pieces.
        XChangeProperty(m_display, request.requestor, request.property, request.target, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
    }
    // Reads a piece for each new value of the property. If none comes in time, it returns what has
    // arrived so far.
    std::string AllPieces() {
        for (std::string all;;) {
            XEvent event;
            const auto isNew = [](const XEvent& one) {
                return one.type == PropertyNotify && one.xproperty.state == PropertyNewValue;
            };
            if (!Await(isNew, &event)) return all;
            Atom type;
            int format;
            unsigned long count, left;
            unsigned char* data;
            XGetWindowProperty(m_display, m_window, Name("HERE"), 0, 1 << 20, 1, 0, &type, &format, &count, &left,
                               &data);
            all.append(reinterpret_cast<char*>(data), count);
            XFree(data);
            // The notice of the INCR property itself may still be queued although that is deleted
            // already. The read then finds no type, which must not be taken for the end.
            if (type && type != Name("INCR") && !count) return all;
        }
    }

    Display* m_display;
    Window m_window;
};

// m_text is both the text that is copied and the string that TGetClipboard fills, so reading the
// clipboard replaces what a test has put there.
struct SelectionsThreadTest : WindowsFixture {
    ~SelectionsThreadTest() override { DSDisposeHandle(reinterpret_cast<UHandle>(m_text)); }
    LStrHandle m_text = StdStringToLStrHandle("one\r\ntwo");
};

TEST_F(SelectionsThreadTest, OtherProgramsGetTheClipboard) {
    ASSERT_EQ(0, TSetClipboard(m_text));
    Client client;
    // Other programs get the line end as a plain "\n", though the text was set with "\r\n".
    const struct {
        const char *target, *answer;
    } cases[] = {{"TARGETS", "TARGETS COMPOUND_TEXT UTF8_STRING STRING "},
                 {"UTF8_STRING", "one\ntwo"},
                 {"TEXT", "one\ntwo"},
                 {"COMPOUND_TEXT", "one\ntwo"},
                 {"PIXMAP", "refused"}};
    for (const auto& c : cases) {
        client.Ask("CLIPBOARD", c.target);
        // The engine answers on this thread. Without the Pump in between, Answer would wait in
        // vain.
        Pump();
        EXPECT_EQ(c.answer, client.Answer()) << c.target;
    }
    // Without a pixmap, but with the bytes of a file, which must reach the asker unchanged.
    ASSERT_EQ(0, SetSelectionPixmap(kClipboardSelection, 0, 0, 0, "its file"));
    client.Ask("CLIPBOARD", "image/png");
    Pump();
    EXPECT_EQ("its file", client.Answer());
    ASSERT_EQ(0, TSetClipboard(m_text));
    client.Ask("PRIMARY", "STRING");
    Pump();
    EXPECT_NE("one\ntwo", client.Answer()) << "nothing is selected";
    // The engine reads its own clipboard here, which must not convert the line ends as it does for
    // others.
    ASSERT_EQ(0, TGetClipboard(m_text));
    EXPECT_EQ("one\r\ntwo", LStrHandleToStdString(m_text)) << "commands for instruments come back as they were";
}

TEST_F(SelectionsThreadTest, OneWindowTakesTwoLargeTextsAtOnce) {
    const std::string shorter(500000, 's'), longer(18000000, 'l');
    ASSERT_EQ(0, StdStringToLStrHandleSafe(shorter, &m_text));
    ASSERT_EQ(0, TSetClipboard(m_text));
    ASSERT_EQ(0, WSetPrimarySelection(longer.data(), static_cast<int32_t>(longer.size())));
    Client client;
    // Both requests name the same window and differ in their property, so the engine has to tell
    // its running transfers apart by more than the window.
    client.Ask("CLIPBOARD", "STRING", "ONE");
    client.Ask("PRIMARY", "STRING", "TWO");
    std::string one, two;
    bool oneGoesOn = true, twoGoesOn = true;
    // Each turn lets the engine put its next pieces and then takes one of each. 2000 turns are
    // enough if a piece of the longer text has at least 9000 bytes.
    for (int i = 0; i < 2000 && (oneGoesOn || twoGoesOn); i++) {
        Pump();
        if (oneGoesOn) oneGoesOn = client.TakePiece("ONE", &one);
        if (twoGoesOn) twoGoesOn = client.TakePiece("TWO", &two);
    }
    EXPECT_FALSE(oneGoesOn || twoGoesOn) << "both come in pieces, the last of which is empty";
    // Compared outside the macro's own comparison, so a failure prints the length and not
    // megabytes of text.
    EXPECT_TRUE(one == shorter) << one.size();
    EXPECT_TRUE(two == longer) << two.size();
}

TEST_F(SelectionsThreadTest, ReadsWhatOtherProgramsOffer) {
    EXPECT_EQ(kErrGeneric, TGetClipboard(m_text)) << "nobody offers anything";
    Client client;
    client.Own("CLIPBOARD");
    const std::string large(300000, 'x');
    // Has to run before TGetClipboard starts, which returns only when it has an answer or gives
    // up.
    std::thread owner([&] { client.AnswerOnce(large, "UTF8_STRING"); });
    EXPECT_EQ(0, TGetClipboard(m_text));
    owner.join();
    EXPECT_TRUE(LStrHandleToStdString(m_text) == large);
    owner = std::thread([&] {
        // The first request asks for another form and is refused. The engine must then try again
        // with STRING, which the second call answers.
        client.AnswerOnce("old", "STRING");
        client.AnswerOnce("old", "STRING");
    });
    EXPECT_EQ(0, TGetClipboard(m_text));
    owner.join();
    EXPECT_EQ("old", LStrHandleToStdString(m_text));
    // The client still owns the selection but nobody takes its requests, so the read has to end by
    // its own time limit.
    EXPECT_EQ(kErrGeneric, TGetClipboard(m_text)) << "it does not answer any more";
}

TEST_F(SelectionsThreadTest, AsksWhetherOthersHaveATextWithoutTakingIt) {
    EXPECT_FALSE(OthersOfferText()) << "nobody offers anything";
    Client client;
    client.Own("CLIPBOARD");
    // A list counts as text even if it leaves out TARGETS itself. One with just a picture does
    // not, nor does an empty one.
    const struct {
        std::vector<const char*> forms;
        bool isText;
    } cases[] = {
        {{"TARGETS", "UTF8_STRING"}, true}, {{"STRING"}, true}, {{"TARGETS", "image/png"}, false}, {{}, false}};
    for (const auto& c : cases) {
        std::thread owner([&] { client.SayForms(c.forms); });
        EXPECT_EQ(c.isText, OthersOfferText()) << &c - cases;
        owner.join();
    }
}

TEST_F(SelectionsThreadTest, ATextWithoutAnEndIsGivenUp) {
    ASSERT_TRUE(WStartUserInterface());
    Client client;
    client.Own("CLIPBOARD");
    std::thread owner([&] { client.AnswerForEver(); });
    // There is progress with every byte, so a limit on the time between two pieces would not end
    // this. The read as a whole needs a limit.
    EXPECT_EQ(kErrGeneric, TGetClipboard(m_text));
    owner.join();
}

TEST_F(SelectionsThreadTest, ProgramsReadWhatWasCopiedSinceTheLastClickHere) {
    ASSERT_TRUE(WStartUserInterface());
    Client client;
    client.Own("CLIPBOARD");
    // Makes the last input of the user far older than the client's ownership.
    NoteUserTime(1);
    std::thread owner([&] {
        // No request has a target of this name, so the first one is refused. The engine must ask
        // once more to get "new".
        client.AnswerOnce("", "nothing: it had no clipboard at that time");
        client.AnswerOnce("new", "UTF8_STRING");
    });
    EXPECT_EQ(0, TGetClipboard(m_text));
    owner.join();
    EXPECT_EQ("new", LStrHandleToStdString(m_text));
}

TEST_F(SelectionsThreadTest, ExchangesTextsThatNoRequestHolds) {
    constexpr int kMostMs = 60000;  // so much text takes its time under the thread sanitizer
    // More than the 16 MiB that a request to the server usually holds at most, so it has to travel
    // in pieces. The different end shows whether the tail arrives.
    std::string large(17000000, 'x');
    large += "end";
    ASSERT_EQ(0, StdStringToLStrHandleSafe(large, &m_text));
    ASSERT_EQ(0, TSetClipboard(m_text));
    Client client;
    client.Ask("CLIPBOARD", "UTF8_STRING");
    std::string answer;
    std::atomic<bool> isThere{false};
    std::thread reader([&] {
        answer = client.Answer(kMostMs);
        isThere = true;
    });
    // The next piece is put while this thread pumps, and the reader waits for it meanwhile, so
    // neither side can finish alone.
    EXPECT_TRUE(PumpUntil([&] { return isThere.load(); }, 2 * kMostMs));
    reader.join();
    EXPECT_TRUE(answer == large);

    client.Own("CLIPBOARD");
    // The engine learns here that it has lost the clipboard, before it is asked to read it.
    Pump();
    std::thread owner([&] { client.AnswerOnce(large, "UTF8_STRING", 5); });
    EXPECT_EQ(0, TGetClipboard(m_text));
    owner.join();
    EXPECT_TRUE(LStrHandleToStdString(m_text) == large);
}

TEST_F(SelectionsThreadTest, ReplacesSingleCharactersAndKeepsZeroBytes) {
    // The length is given because the text contains a zero byte. 0xE4 becomes the two bytes C3 A4,
    // so 4 bytes go out as 5.
    ASSERT_EQ(0, StdStringToLStrHandleSafe(std::string("a\xE4\0b", 4), &m_text));
    ASSERT_EQ(0, TSetClipboard(m_text));
    Client client;
    client.Ask("CLIPBOARD", "UTF8_STRING");
    Pump();
    EXPECT_EQ(std::string("a\xC3\xA4\0b", 5), client.Answer());
    client.Own("CLIPBOARD");
    Pump();
    // Nine bytes become six: FF is not valid and gives '?', the zero stays, C3 A4 becomes E4, and
    // the three bytes of the last sign, which has no single-byte form here, give one '?'.
    std::thread owner([&] { client.AnswerOnce(std::string("x\xFF\0\xC3\xA4\xE2\x82\xACy", 9), "UTF8_STRING"); });
    EXPECT_EQ(0, TGetClipboard(m_text));
    owner.join();
    EXPECT_EQ(std::string("x?\0\xE4?y", 6), LStrHandleToStdString(m_text));
}

TEST_F(SelectionsThreadTest, LearnsThatAnotherProgramHasTheClipboardNow) {
    ASSERT_EQ(0, TSetClipboard(m_text));
    Client client;
    client.Own("CLIPBOARD");
    Pump();
    std::thread owner([&] { client.AnswerOnce("theirs", "UTF8_STRING"); });
    // Must return the client's text and not the one that the engine set itself before.
    EXPECT_EQ(0, TGetClipboard(m_text));
    owner.join();
    EXPECT_EQ("theirs", LStrHandleToStdString(m_text));
}

// A clipboard manager takes over each text, and a program copies the next one before it hears of that.
TEST_F(SelectionsThreadTest, KeepsWhatWasCopiedAfterAnotherProgramHadTheClipboard) {
    ASSERT_EQ(0, TSetClipboard(m_text));
    Client client;
    client.Own("CLIPBOARD");
    // The notice of the first loss is still unread here. When Pump delivers it, it belongs to an
    // ownership that has been renewed since and must not end the new one.
    ASSERT_EQ(0, TSetClipboard(m_text));
    Pump();
    EXPECT_TRUE(OwnsClipboard());
    // This loss comes after the last copy, so now the engine has to give up its text.
    client.Own("CLIPBOARD");
    Pump();
    EXPECT_FALSE(OwnsClipboard());
}

TEST_F(SelectionsThreadTest, FuzzedTextsOfOtherProgramsDoNoHarm) {
    constexpr std::string_view kPieces[] = {
        "a", "\r\n", "\r", "\n", "\0", "\xC3\xA9", "\xC3", "\xED\xA0\x80", "\xF7\xBF\xBF\xBF", "\xFE", "\xE4\xB8\xAD"};
    ASSERT_TRUE(WStartUserInterface());
    Client client;
    client.Own("CLIPBOARD");
    Fuzz(150, [&](FuzzRandom& random) {
        const std::string text = AnyText(kPieces, 30, random);
        const bool isOld = random() % 4 == 0;
        std::thread owner([&] {
            // isOld counts as 0 or 1: an old program gets two requests, of which it refuses the
            // first, and a newer one gets a single request.
            for (int turn = 0; turn <= isOld; turn++) client.AnswerOnce(text, isOld ? "STRING" : "UTF8_STRING");
        });
        const MgErr err = TGetClipboard(m_text);
        owner.join();
        // A request that the engine gave up could still be queued, and the next round's owner
        // would answer that one instead of its own.
        client.ForgetRequests();
        EXPECT_TRUE(err || LStrHandleToStdString(m_text).size() <= 6 * text.size() + 1);
    });
}

}  // namespace
