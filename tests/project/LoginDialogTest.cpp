/*
 * Types scripted keys into the login dialog and checks which of its three results each run
 * returns. The sink gathers the user and password of each call in one text, so the last check
 * shows what was handed on, in which order, and that Escape handed on nothing.
 */
#include "AppTexts.h"
#include "dialogs/DialogUser.h"
#include "project/DeployDialog.h"

namespace {

class LoginThreadTest : public DialogUserTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        m_texts = std::make_unique<AppTexts>();
    }
    void TearDown() override {
        m_texts.reset();
        DialogUserTest::TearDown();
    }

private:
    std::unique_ptr<AppTexts> m_texts;
};

struct Machine final : CredentialsSink {
    HResult TakeCredentials(const char* user, const char* password) override {
        given += std::string(user) + ":" + password + " ";
        // The text still holds earlier tries, so only its end is compared: "ann:wrong ann:right "
        // ends in ":right " and is accepted.
        return given.ends_with(":right ") ? kHResultOK : kHResultFail;
    }
    std::string given;
};

TEST_F(LoginThreadTest, HandsOnWhatTheUserGives) {
    Machine machine;
    const auto giving = [](const std::string& password) {
        return [password](WindHandle window) {  // without a click before
            for (const char letter : "ann\t" + password + "\r")
                SendKey(window, letter == '\t' ? XK_Tab : letter == '\r' ? XK_Return : KeySym{uint8_t(letter)});
        };
    };
    Answer(giving("wrong"));
    EXPECT_EQ(RunCredentialsDialog(&machine), LoginAnswer::kRefused);
    Answer(giving("right"));
    EXPECT_EQ(RunCredentialsDialog(&machine), LoginAnswer::kAccepted);
    Answer([](WindHandle window) { SendKey(window, XK_Escape); });
    EXPECT_EQ(RunCredentialsDialog(&machine), LoginAnswer::kCancelled);
    EXPECT_EQ(machine.given, "ann:wrong ann:right ");
}

}  // namespace
