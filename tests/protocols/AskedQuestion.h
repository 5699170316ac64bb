// What a program asks its user, as compiled code does:
//
//     if (state == kDiagram) return question->Ask(program, element, kHasAnswer);
#pragma once
#include <gtest/gtest.h>

#include "execsys/PostedProcedures.h"
#include "execsys/Programs.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Occurrences.h"

struct AskedQuestion {
    PostedProcBlock posted = {};
    void* reserved = nullptr;
    LStrHandle message = nullptr, first = nullptr, second = nullptr;
    uint8_t* answer = nullptr;
    uint8_t isYes = 0;

    explicit AskedQuestion(const char* text) {
        EXPECT_EQ(0, StdStringToLStrHandleSafe(text, &message));
        posted.done = AllocOccur();
        posted.waitHandler = AllocOccurHdlr(
            posted.done, [](void* element) { EnQRunQ(*static_cast<QE**>(element)); }, &posted.caller);
        answer = &isYes;
    }
    ~AskedQuestion() {
        DeallocOccurHdlr(posted.waitHandler);
        DeallocOccur(posted.done);
        DSDisposeHandle(reinterpret_cast<UHandle>(message));
    }
    int64_t Ask(DSHeader* program, QE* element, int64_t next) {  // the program goes on there when it has the answer
        constexpr int32_t kTwoButtons = 2;
        posted.caller = element;
        element->resumeState = next;
        // Its abort has it go on at once.
        const auto goOn = [](void* handler) { FireOccurHdlr(MagicCookie(reinterpret_cast<uintptr_t>(handler))); };
        RTSetCleanupProc(goOn, reinterpret_cast<void*>(uintptr_t{posted.waitHandler}), kCleanOnClumpAbort);
        if (ExecPostedProcRecPost(program, &posted, kTwoButtons, 0)) return 0;
        RTSetCleanupProc(nullptr, nullptr, kCleanOnClumpAbort);
        return next;
    }
};
