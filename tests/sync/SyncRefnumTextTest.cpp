/*
 * Checks the text that stands for a queue refnum, first straight from RefnumToDisplayText, then
 * through the TDPrint singleton after the refnum nodes have been registered with it.
 */
#include "sync/SyncRefnumText.h"

#include "AppTexts.h"
#include "Texts.h"
#include "tdcore/Above.h"
#include "tdcore/Values.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/TypeText.h"

TEST(SyncRefnumText, ShowsWhatBecameOfARefnum) {
    StartTypes types;
    AppTexts texts;
    const TDImpPtr queue = TypeFromText("queue i32");
    const auto text = [&](uint32_t refnum) {
        LongText shown;
        EXPECT_EQ(0, RefnumToDisplayText(queue, refnum, 0, shown.Var(), true));
        return shown.Str();
    };
    EXPECT_EQ("not a refnum", text(0));
    EXPECT_EQ("invalid refnum - 0x1f", text(31));

    // The printer is created before the nodes are registered, and they are unregistered before it
    // is disposed of. 31 is 0x1f.
    ASSERT_EQ(0, TDPrint::CreateSingletonInstance());
    ASSERT_EQ(0, RegisterSyncRefnumNodes());
    const uint32_t refnum = 31;
    std::string printed;
    EXPECT_EQ(0, TDPrint::GetSingletonInstance()->ConvertToString(queue, &refnum, &printed, 100));
    EXPECT_EQ("invalid refnum - 0x1f", printed);
    UnregisterSyncRefnumNodes();
    TDPrint::DisposeSingletonInstance();
}
