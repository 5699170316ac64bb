// What a program asks its user, as compiled code does:
//
//     if (state == kDiagram) return question->Ask(program, element, kHasAnswer);
#pragma once
#include <gtest/gtest.h>

#include "execsys/PostedProcedures.h"
#include "execsys/Programs.h"
#include "mgcore/StringUtils.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Occurrences.h"

// When done fires, the handler puts the waiting element back on the run queue. It was given the
// address of caller, not its value, so it wakes whoever asked last, and the block must stay where
// it is.
struct AskedBlock : PostedProcBlock {
    AskedBlock() : PostedProcBlock{} {
        done = AllocOccur();
        waitHandler = AllocOccurHdlr(
            done, [](void* element) { EnQRunQ(*static_cast<QE**>(element)); }, &caller);
    }
    ~AskedBlock() {
        DeallocOccurHdlr(waitHandler);
        DeallocOccur(done);
    }
    AskedBlock(const AskedBlock&) = delete;
    AskedBlock& operator=(const AskedBlock&) = delete;
    // The program goes on there when it has the answer.
    int64_t Ask(DSHeader* program, QE* element, int32_t procedure, int64_t next) {
        caller = element;
        element->resumeState = next;
        // Its abort has it go on at once.
        const auto goOn = [](void* handler) { FireOccurHdlr(MagicCookie(reinterpret_cast<uintptr_t>(handler))); };
        // Set before the question is posted, so that an abort finds it from the start. It fires
        // the handler itself, as done may not come any more.
        RTSetCleanupProc(goOn, reinterpret_cast<void*>(uintptr_t{waitHandler}), kCleanOnClumpAbort);
        // When it has been posted, 0 leaves the element waiting for done. Otherwise nobody would
        // wake it, so the cleanup is withdrawn and the program goes on at next without an answer.
        if (ExecPostedProcRecPost(program, this, procedure, 0)) return 0;
        RTSetCleanupProc(nullptr, nullptr, kCleanOnClumpAbort);
        return next;
    }
};

struct AskedQuestion : AskedBlock {
    void* reserved = nullptr;
    LStrHandle message = nullptr, first = nullptr, second = nullptr;
    uint8_t* answer = nullptr;
    uint8_t isYes = 0;

    explicit AskedQuestion(const char* text) {
        EXPECT_EQ(0, StdStringToLStrHandleSafe(text, &message));
        // The answer is written into this object, which has to live until the question is over.
        answer = &isYes;
    }
    ~AskedQuestion() { DSDisposeHandle(reinterpret_cast<UHandle>(message)); }
    int64_t Ask(DSHeader* program, QE* element, int64_t next) {
        constexpr int32_t kTwoButtons = 2;
        return AskedBlock::Ask(program, element, kTwoButtons, next);
    }
};

struct AskedForFile : AskedBlock {
    Path start = nullptr;
    void* chosen = nullptr;
    LStrHandle prompt = nullptr, button = nullptr;
    int32_t buttonIndex = 0;
    LStrHandle patternLabel = nullptr, pattern = nullptr, name = nullptr;
    const void* logTypes = nullptr;
    uint32_t logType = 0;
    int32_t selectMode = 0;
    uint8_t hasSelectMode = true;
    int32_t operation = 0;
    uint8_t exists = false;
    MgErr err = 0;
};
