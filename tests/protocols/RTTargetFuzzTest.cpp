// A real-time target whose host sends anything: whole messages of every kind, in any order. The VI is a sound one, as
// its code may do anything.
#include <optional>

#include "Fuzz.h"
#include "execsys/LoadingPrograms.h"
#include "network/connect.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "protocols/PumpedSocket.h"
#include "protocols/RTLines.h"
#include "protocols/RTTargets.h"
#include "saveload/SavedVI.h"
#include "typedesc/Table.h"
#include "windows/PostedWork.h"

namespace {

// The diagram ends in its first step, so a run that a random command starts can neither loop nor
// wait. Other states get the usual treatment.
int64_t EndsAtOnce(DSHeader* program, QE* element, int64_t state) {
    return state == kDiagram ? kEndOfDiagram : LoadedVI::Run(program, element, state);
}

class RTTargetFuzzThreadTest : public LoadingProgramsThreadTest {
protected:
    RTTargetFuzzThreadTest() {
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        // The target writes the port on which it listens to port, and each Line connects there.
        EXPECT_EQ(0, StartRTTarget(*context, 0, &port));
    }
    ~RTTargetFuzzThreadTest() override {
        StopRTTarget();
        GetFPProtocolService()->Release();
        GetConnectionManagerService()->Release();
    }
    static bool PumpFor(const std::function<bool()>& condition) {
        // Each round posts a call of QuitMainLoop and then runs the loop, which works on what is
        // queued and comes back. The condition is asked between rounds, before the first one too.
        for (const uint32_t start = MilliSecs(); !condition();) {
            if (MilliSecs() - start > 20000) return false;
            PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
            RunMainLoop();
        }
        return true;
    }
    class Line {
    public:
        explicit Line(uint16_t port) : m_socket(PumpedSocket::ConnectTo(port), PumpFor) {}
        void Send(RTMessage message) {
            // Numbers start at 1 and replace what the caller has set, as Ask finds its answer by
            // the last number.
            message.words[RTMessage::kNumber] = ++m_number;
            std::vector<uint8_t> bytes(RTMessage::kHeaderSize);
            message.WriteHeader(bytes.data());
            bytes.insert(bytes.end(), message.data.begin(), message.data.end());
            m_socket.Write(bytes.data(), bytes.size());
        }
        bool Ask(RTMessage question, RTMessage* answer) {
            Send(std::move(question));
            // Messages that answer something else are read whole and dropped. After an item with
            // number 2 and a question with number 3, the answer to 2 is skipped and the loop goes
            // on to that of 3. False means that the line has closed or that a read took over 20
            // seconds.
            do {
                uint8_t header[RTMessage::kHeaderSize];
                if (!m_socket.Read(header, sizeof header)) return false;
                *answer = RTMessage::ReadHeader(header);
                answer->data.resize(answer->words[RTMessage::kDataSize]);
                if (!m_socket.Read(answer->data.data(), answer->data.size())) return false;
            } while (answer->words[RTMessage::kQuestion] != m_number);
            return true;
        }
        void PullCable() { m_socket.PullCable(); }

    private:
        PumpedSocket m_socket;
        uint32_t m_number = 0;
    };
    const OpenTable table;
    TempFolder folder;
    uint16_t port = 0;
};

TEST_F(RTTargetFuzzThreadTest, HostsDoNoHarm) {
    SaveVI<EndsAtOnce>(folder, "a.vi", 1, nullptr, 0, true);
    const std::string vi = folder.Read("a.vi");
    uint32_t opened = 0;
    const uint32_t all = Fuzz(30, [&](FuzzRandom& random) {
        Line host(port), panels(port);
        RTMessage answer, line(kOpPanelLine);
        // Each round needs a welcome, whatever the round before has done to the target.
        ASSERT_TRUE(host.Ask(RTMessage(kOpHello, kRunningVersion), &answer));
        ASSERT_EQ(0, answer.Error());
        // Four words of the welcome go back in the first message of the panels' line, which ties
        // this second line to the host. About one round in eight never sends it.
        std::copy_n(&answer.words[10], 4, &line.words[10]);
        if (random() % 8) panels.Send(line);
        uint32_t known = 0;
        for (uint32_t left = random() % 12 + 1; left; left--) {
            const std::string path = random() % 4 ? "home/a.vi" : "b.vi";
            std::vector<DownloadItem> items(1);
            items[0].path = path;
            items[0].digest = MD5Of(vi.data(), vi.size());
            // kOpCommand stands here twice, so it is drawn twice as often as each of the others.
            constexpr uint32_t kOps[] = {kOpOpenVI,
                                         kOpCommand,
                                         kOpDebugger,
                                         kOpResetAll,
                                         kOpMemoryFigures,
                                         kOpTurnProfileOn,
                                         kOpCommand,
                                         kOpTurnProfileOff,
                                         kOpHQXReqProfileData,
                                         kOpRequestLog,
                                         99,
                                         kOpPanelLine};
            RTMessage offer(kOpOfferItems), item(kOpItem), open(kOpOpenVI),
                other(kOps[random() % std::size(kOps)], random() % 8, random() % 8);
            offer.data = WriteOffer(items);
            item.data.assign(vi.begin(), vi.end());
            open.data.assign(path.begin(), path.end());
            // Three times in four this is the VI opened last, so that many commands reach a real
            // one; else it is a number from 0 to 15.
            other.words[RTMessage::kVI] = random() % 4 ? known : random() % 16;
            for (uint32_t size = random() % 2 ? random() % 64 : 0; size; size--)
                other.data.push_back(static_cast<uint8_t>(random() % 3 ? random() % 8 : random()));
            if (random() % 4 == 0) {
                const std::string damaged = Damaged(std::string(offer.data.begin(), offer.data.end()), random);
                offer.data.assign(damaged.begin(), damaged.end());
            }
            if (random() % 2) {
                if (!host.Ask(offer, &answer)) break;
                // The item is sent without waiting for its answer, which the next Ask skips.
                host.Send(item);
                if (!host.Ask(open, &answer)) break;
                opened += !answer.Error();
                // The answer begins with the VI's number, highest byte first: 0, 0, 1, 2 gives
                // 258. A shorter answer leaves the last known number in use.
                if (answer.data.size() > 4)
                    known = uint32_t{answer.data[0]} << 24 | uint32_t{answer.data[1]} << 16 |
                            uint32_t{answer.data[2]} << 8 | answer.data[3];
            }
            if (!host.Ask(other, &answer)) break;
        }
    });
    // Keeps the test from passing when nearly everything is refused: with 30 rounds, 30 / 4 is 7,
    // so at least 8 VIs must have opened.
    EXPECT_LT(all / 4, opened);
}

// Its old line is there for minutes. Another machine at the same address, such as a router's, must not end what runs.
using RTTargetThreadTest = RTTargetFuzzThreadTest;
TEST_F(RTTargetThreadTest, AHostComesBackWhenItsMachineWasRestarted) {
    const auto greet = [this](Line& line, uint32_t start) {
        RTMessage greeting(kOpHello, kRunningVersion), answer;
        // This word tells one start of the host's machine from another. The target compares it
        // when a second host comes.
        greeting.words[10] = start;
        EXPECT_TRUE(line.Ask(greeting, &answer));
        return answer.Error();
    };
    Line host(port);
    ASSERT_EQ(0, greet(host, 1));
    // As long as the first host answers, a different start doesn't help the newcomer either.
    for (const uint32_t start : {0, 1, 2}) {
        Line other(port);
        EXPECT_EQ(kErrDebuggedAlready, greet(other, start)) << "the host is there";
    }
    host.PullCable();
    std::optional<Line> again;
    // The first try comes after a second, and later ones at least a second apart. Each greets with
    // the old start, which must be refused until the end, and then with a new one, which is
    // accepted once the target has found the old line dead. emplace closes the line of the try
    // before.
    EXPECT_TRUE(PumpFor([&, triedMs = MilliSecs()]() mutable {
        if (MilliSecs() - triedMs < 1000) return false;
        triedMs = MilliSecs();
        EXPECT_EQ(kErrDebuggedAlready, greet(again.emplace(port), 1)) << "its machine runs on";
        return !greet(again.emplace(port), 2);
    }));
    RTMessage answer;
    EXPECT_TRUE(again->Ask(RTMessage(kOpMemoryFigures), &answer));
}

}  // namespace
