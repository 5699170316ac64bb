// The user names another unit beside a number: its value stays, and shows in that unit. For the UI thread.
#pragma once
#include <string>

class DDO;
struct PropCall;

// Around what the user types there, or a program writes.
class NumberUnitEdit {
public:
    explicit NumberUnitEdit(DDO* number);
    // Reply bits. A text that is no unit gets a question mark where it fails. One of another kind, such as "kg" for a
    // length, becomes what it was. A program gets an error, and both become what they were.
    uint32_t TakeOver(PropCall* program = nullptr) const;

private:
    DDO* const m_number;
    const std::string m_before;
};
