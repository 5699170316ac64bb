// The user names another unit beside a number: its value stays, and shows in that unit. For the UI thread.
#pragma once
#include <string>

class DDO;
struct PropCall;

// Exists while the user edits the name of a number's unit, or a program writes it.
class NumberUnitEdit {
public:
    explicit NumberUnitEdit(DDO* number);
    // Takes over the new name, and answers reply bits. A text that is no unit gets a question mark where it fails. A
    // unit of another kind, such as "kg" for a length, becomes the old one again. A program gets an error, and the old
    // unit stays in both cases.
    uint32_t TakeOver(PropCall* program = nullptr) const;

private:
    DDO* const m_number;
    const std::string m_before;
};
