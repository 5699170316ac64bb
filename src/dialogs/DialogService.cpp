// Dialogs that programs ask for. Their code posts requests to the UI thread, which handles them here.
#include "dialogs/DialogService.h"

#include <utility>

#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "dialogs/FileDialog.h"
#include "dialogs/FileModes.h"
#include "execsupp/Datalog.h"
#include "execsys/DSHeader.h"
#include "execsys/PostedProcedures.h"
#include "execsys/QueueElement.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Time.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

// A program's question that shows here.
struct ShownQuestion {
    // Lives on the stack of Ask while the alert shows, and is listed by its address for that time
    // so that TakeBackQuestions can find it. A copy would not be in the list, so copying is ruled
    // out.
    explicit ShownQuestion(VirtualInstrument* itsProgram) : program(itsProgram) { all.push_back(this); }
    ~ShownQuestion() { std::erase(all, this); }
    ShownQuestion(const ShownQuestion&) = delete;
    ShownQuestion& operator=(const ShownQuestion&) = delete;
    static inline std::vector<ShownQuestion*> all;

    VirtualInstrument* const program;
    // Null until AlertIn fills it in, so it must be tested before use.
    WindHandle window = nullptr;
};

// Asks whoever operates the program.
uint32_t Ask(const PostedProcBlock& posted, const ProgramQuestion& question) {
    // Kept in a local because the block may be gone when the alert returns. The record must be
    // tested before anything is read from the block or written to it.
    PostedProcRecord* const record = posted.record;
    // A result of 1 means that the answer comes later, 0 that the request is done and the program
    // can go on. LetGoFirst relies on this.
    if (AskViewer(posted, question)) return 1;
    ShownQuestion shown(posted.caller ? posted.caller->owner->vi : nullptr);
    const auto& [message, first, second, hasSecond, answered] = question;
    const int32_t choice =
        hasSecond ? AlertIn(&shown.window, message, {first, second}) : AlertIn(&shown.window, message, {first});
    if (!PostedProcRecIsValid(record)) return 0;
    // No choice means that the window was closed without a button, as TakeBackQuestions does it.
    // The viewer is then tried once more before this counts as an answer.
    if (!choice && AskViewer(posted, question)) return 1;  // he has taken control, and the question was taken back here
    // Whatever isn't the first button counts as false, closing the window included.
    if (answered) answered(choice == 1);
    return 0;
}

// The procedures get a PostedProcBlock and cast it to these types, so the order and the types of
// the fields must stay as the posting code lays them out.
struct AlertBlock : PostedProcBlock {  // for notices, and for questions
    void* reserved;                    // used when the answer comes later
    LStrHandle message, first;
};
struct QuestionBlock : AlertBlock {
    LStrHandle second;
    uint8_t* answer;
};

// Leaves hasSecond and the answer function unset, so Ask shows a single button and stores nothing.
uint32_t ShowNotice(PostedProcBlock* posted) {
    const auto* const block = static_cast<const AlertBlock*>(posted);
    return Ask(*posted, {LStrHandleToStdString(block->message), LStrHandleToStdString(block->first), {}});
}
uint32_t AskQuestion(PostedProcBlock* posted) {
    const auto* const block = static_cast<const QuestionBlock*>(posted);
    // Holds only the pointer to the block. Ask calls it after testing the record, when the block
    // is still there.
    const auto take = [block](bool isFirst) {
        if (block->answer) *block->answer = isFirst;
    };
    return Ask(*posted, {LStrHandleToStdString(block->message), LStrHandleToStdString(block->first),
                         LStrHandleToStdString(block->second), true, take});
}

struct KnownQuestionBlock : PostedProcBlock {
    void* reserved;
    Path about;
    uint32_t kind, answer;  // 1: yes
};
uint32_t AskKnownQuestion(PostedProcBlock* posted) {
    auto* const block = static_cast<KnownQuestionBlock*>(posted);
    constexpr uint32_t kConvertDatalog = 0;
    // An unknown kind leaves the answer as the program set it, and the program goes on.
    if (block->kind != kConvertDatalog) {
        DbgMsg(kDWarn) << "unknown dialog " << block->kind;
        return 0;
    }
    DatalogConversion asked;
    bool answer = false;
    block->answer = 0;
    const auto take = [block](bool isFirst) { block->answer = isFirst; };
    // When this gives false nobody is asked, and the answer it left, by default no, is stored at
    // once.
    if (GetDatalogConversionQuestion(PathRef(block->about), &asked, &answer))
        return Ask(*posted, {asked.question, asked.button, {}, true, take});
    take(answer);
    return 0;
}

struct FileBlock : PostedProcBlock {
    Path start, *chosen;  // for several files: a PathListHandle in place of the path
    LStrHandle prompt, button;
    int32_t buttonIndex;  // an index in one of two lists of texts; 0: none
    LStrHandle patternLabel, pattern, name;
    const DSTM* logTypes;  // shows only data logs of this type
    uint32_t logType;
    int32_t selectMode;
    uint8_t hasSelectMode;  // false: operation and exists count instead
    int32_t operation;
    uint8_t exists;
    MgErr err;
};
enum Operation : int32_t { kCreate = 2, kReplaceOrCreate = 5, kReplace = 6, kCreateOrReplaceAny = 8 };

// The program's own text goes first, then the index. Index 4 chooses by select mode from the other
// list, whose texts count from 1 while modes count from 0: mode 2 takes text 3.
std::string ButtonOf(const FileBlock& block) {
    constexpr int32_t kButtons = 8090, kButtonsOfModes = 8096, kOfMode = 4;
    if (block.button) return LStrHandleToStdString(block.button);
    if (!block.buttonIndex) return {};
    return block.buttonIndex == kOfMode ? GetAppIndString(kButtonsOfModes, block.selectMode + 1)
                                        : GetAppIndString(kButtons, block.buttonIndex);
}
MgErr OptionsOf(const FileBlock& block, uint32_t* options) {
    static constexpr uint32_t kOfOperations[] = {0x168, 0x168,  0x80EA, 0x6A,   0x6A,
                                                 0xEA,  0x20DA, 0x205A, 0x2158, 0x2158};
    // The mode indexes one of two tables, so it is checked against the size of that table before
    // any lookup. There are ten operations, so 9 is the last good one and 10 gives kErrBadArg.
    const int32_t mode = block.hasSelectMode ? block.selectMode : block.operation;
    if (mode < 0 || mode >= (block.hasSelectMode ? kFileDialogModes : int32_t(std::size(kOfOperations)))) {
        DbgMsg(kDWarn) << "Invalid File Dialog " << (block.hasSelectMode ? "select" : "operation") << " mode: " << mode;
        return kErrBadArg;
    }
    *options = (block.hasSelectMode ? FileDialogFlagsForCode(FileDialogModeCode(mode)) : kOfOperations[mode]) |
               kInSecondFolder;
    return kErrNone;
}

// Sizes the program's array first, so that each element exists before a path is copied into it. An
// error part way leaves the paths copied so far in the array.
MgErr StorePaths(const std::vector<PathRef>& paths, void* list) {
    QXDataPtr value{MakeArrayTD(1, GetPathTDR()), list};
    if (const MgErr err = value.SetArraySize(int32_t(paths.size()))) return err;
    for (size_t i = 0; i < paths.size(); i++)
        if (const MgErr err = paths[i].CopyToPath(static_cast<Path*>(value.Element(int32_t(i)).data))) return err;
    return kErrNone;
}

// Asks for a file. The program may have gone meanwhile, and its block with it.
uint32_t AskForFileFrom(Path start, PostedProcBlock* posted) {
    auto* const block = static_cast<FileBlock*>(posted);
    PostedProcRecord* const record = posted->record;
    FileDialogRequest request;
    // The assignment is meant: it stores the error for the program, or clears an old one, and a
    // bad mode ends the request before a dialog shows.
    if ((block->err = OptionsOf(*block, &request.options))) return 0;
    if (start) request.start = PathRef(start);
    request.prompt = LStrHandleToStdString(block->prompt);
    request.buttonText = ButtonOf(*block);
    request.patternLabel = LStrHandleToStdString(block->patternLabel);
    request.pattern = LStrHandleToStdString(block->pattern);
    request.name = LStrHandleToStdString(block->name);
    const uint64_t context = posted->caller ? DataSpaceContext(posted->caller->owner) : 0;
    if (block->logTypes)
        request.shows = [=](const PathRef& file) {
            // Runs while the dialog is open, when the program may go away. The record is tested
            // first, since the block can't be read after that.
            return PostedProcRecIsValid(record) &&
                   IsDatalogOfType(AutoPath(file), block->logTypes, block->logType, context);
        };
    // Several files are possible only with a select mode that allows them. In the other cases
    // kChoosesOne is forced, because the result is then stored through block->chosen as a single
    // path.
    const bool isForSeveral = block->hasSelectMode && !(request.options & kChoosesOne);
    if (!isForSeveral) request.options |= kChoosesOne;
    std::vector<PathRef> chosen;
    const FileDialogOfProgram asks(*posted);
    // A program that may not ask gets the same error as one whose user has cancelled.
    const MgErr err = asks.MayAsk() ? FileDialog(request, &chosen) : MgErr{kErrCancelled};
    // From here on the block is written, which is allowed only while the record is valid.
    if (!PostedProcRecIsValid(record)) return 0;
    block->err = err;
    if (err) return 0;
    if (isForSeveral) {
        block->err = StorePaths(chosen, block->chosen);
        return 0;
    }
    block->err = chosen[0].CopyToPath(block->chosen);
    block->exists = FExistsUseContainer(*block->chosen, nullptr, 0) != 0;
    return 0;
}

uint32_t AskForFile(PostedProcBlock* posted) {
    return AskForFileFrom(static_cast<const FileBlock*>(posted)->start, posted);
}

// A path of depth 0 counts as none, like a null one.
PathRef GivenPath(const FileBlock& block) {  // not-a-path: the program has given none
    const PathRef given(block.start);
    return block.start && given.IsAPath() && given.Depth() ? given : PathRef();
}

constexpr int32_t kIsFile = 1;
// Operations 5 and 6 ask only about a file whose path the program gave; one that was just chosen
// in the dialog isn't asked about again, and a folder never is. Operation 8 asks about whatever is
// there, given or chosen.
bool MustAskAbout(const FileBlock& block, bool wasGiven, int32_t there) {
    const int32_t operation = block.operation;
    const bool replaces = wasGiven && there == kIsFile && (operation == kReplaceOrCreate || operation == kReplace);
    return replaces || (there && operation == kCreateOrReplaceAny);
}

// Asks for a file when the program has none, and asks whether an existing file may be replaced. An empty path, as from
// a path control that nobody has filled in, counts as none.
uint32_t FPFilePathUseDialogEventProc(PostedProcBlock* posted) {
    constexpr int32_t kPathTexts = 11500, kReplaceFile = 7, kUseAnyway = 41;
    auto* const block = static_cast<FileBlock*>(posted);
    PostedProcRecord* const record = posted->record;
    const bool wasGiven = GivenPath(*block).IsAPath();
    if (!wasGiven) {
        // The outcome is in block->err, not in the result. The start is null because GivenPath has
        // just turned the program's path down.
        AskForFileFrom(nullptr, posted);
        if (!PostedProcRecIsValid(record) || block->err) return 0;
    }
    const PathRef path(wasGiven ? block->start : *block->chosen);
    const int32_t operation = block->operation;
    const int32_t there = FExistsUseContainer(AutoPath(path), nullptr, 0);
    block->exists = there != 0;
    // Creating over something that exists is an error and not a question. MustAskAbout is false
    // for kCreate, so the error stays and no path is stored below.
    block->err = operation == kCreate && there ? kErrDuplicatePath : MgErr{kErrNone};
    if (MustAskAbout(*block, wasGiven, there)) {
        const int32_t question = operation == kCreateOrReplaceAny ? kUseAnyway : kReplaceFile;
        const std::string text = GetPathMessage(kPathTexts, question, path);
        // Takes the path by value: when a viewer answers, this function has returned long before
        // and its locals are gone.
        const auto take = [block, path](bool isWanted) {
            block->err = isWanted ? path.CopyToPath(block->chosen) : MgErr{kErrCancelled};
        };
        return Ask(*posted, {text, {}, {}, true, take});
    }
    if (!block->err) block->err = path.CopyToPath(block->chosen);
    return 0;
}

// Delays a program's dialog until the user has released the control that he holds: a switch that is on while it is held
// would stay on behind the dialog. It doesn't wait long, though, since the control may be waiting for the program. A
// program that has a path mostly needs no dialog, and then goes on at once.
template <ExecPostedProc kProcedure>
uint32_t LetGoFirst(PostedProcBlock* posted) {
    // Only this procedure can finish without a dialog, so only here is it worth looking at the
    // path before the wait.
    if constexpr (kProcedure == FPFilePathUseDialogEventProc) {
        const auto& block = *static_cast<FileBlock*>(posted);
        const PathRef given = GivenPath(block);
        if (given.IsAPath() && !MustAskAbout(block, true, FExistsUseContainer(AutoPath(given), nullptr, 0)))
            return kProcedure(posted);
    }
    if (!WTrackingWindow()) return kProcedure(posted);
    // Asks the tracking to end; the dialog is then posted as an event and waits until isHeld turns
    // false.
    WAbortTracking();
    // Captures nothing and gets the record and the block as integers, the form in which the event
    // carries them.
    const auto ask = [](uint64_t posted, uint64_t block, uint64_t, uint64_t) {
        auto* const record = reinterpret_cast<PostedProcRecord*>(posted);
        // The caller has long had its 1 by now, so the program must be let go here, unless the
        // procedure says that the answer comes later. If the record is no longer valid, the block
        // isn't touched.
        if (!PostedProcRecIsValid(record) || !kProcedure(reinterpret_cast<PostedProcBlock*>(block)))
            PostedProcRecFire(record);
    };
    // The wait ends at the release or after 1000 ms, whichever is first: posted at 5000, it goes
    // on at 6000 even if the control is still held.
    const auto isHeld = [](uint64_t, uint64_t, uint64_t sinceMs, uint64_t) {
        constexpr uint32_t kLongestMs = 1000;
        return WTrackingWindow() && MilliSecs() - uint32_t(sinceMs) < kLongestMs;
    };
    const MgErr err = PostUserProcEvent(ask, reinterpret_cast<uint64_t>(posted->record),
                                        reinterpret_cast<uint64_t>(posted), MilliSecs(), 0, false, isHeld);
    // If the event can't be posted, the dialog shows at once in spite of the held control, as the
    // program would otherwise wait without end.
    return err ? kProcedure(posted) : 1;
}

// The numbers of the dialogs in compiled code.
enum ProgramDialog : int32_t { kFileDialog = 0, kNotice = 1, kQuestion = 2, kKnownQuestion = 8, kFilePathDialog = 13 };

// Ties each dialog number to its procedure when the service starts. Every procedure is wrapped in
// LetGoFirst, and a new one should be too if it shows a window.
class DialogService final : public RefcountedServiceObject_T<DialogService> {
    const char* GetName() const override { return "Dialog"; }
    MgErr Initialize() override {
        static constexpr std::pair<int32_t, ExecPostedProc> kProcedures[] = {
            {kFileDialog, LetGoFirst<AskForFile>},
            {kNotice, LetGoFirst<ShowNotice>},
            {kQuestion, LetGoFirst<AskQuestion>},
            {kKnownQuestion, LetGoFirst<AskKnownQuestion>},
            {kFilePathDialog, LetGoFirst<FPFilePathUseDialogEventProc>}};
        // The first failure ends the loop and is reported; procedures registered before it stay
        // registered.
        for (const auto& [number, procedure] : kProcedures)
            if (const MgErr err = RegisterExecPostedProc(number, procedure)) return err;
        return kErrNone;
    }
    MgErr Uninitialize() override { return kErrNone; }
};

}  // namespace

void TakeBackQuestions(const std::function<bool(VirtualInstrument& program)>& isOperatedElsewhere) {
    // Walks over a copy, so that questions that leave the list don't upset the loop. The window
    // and the program are tested before the program is used. The close box makes AlertIn in Ask
    // return no choice, and Ask then turns to the viewer.
    for (const ShownQuestion* const one : std::vector(ShownQuestion::all))
        if (WIsWindow(one->window) && IsValidVI(one->program) && isOperatedElsewhere(*one->program))
            WSendCloseBox(one->window);
}

IServiceObject* GetDialogService() {
    return DialogService::Instance();
}
