// How mouse and keys select in list boxes and trees. Four ways are known, of which two settings choose one for the
// whole application; the usual one is in ListboxActions.cpp, the others are in ListStyles.cpp.
#pragma once
#include <cstdint>
#include <string>

enum class ListStyle {
    kPlain,         // keys move a separate focus where several items can be selected
    kExtending,     // like kPlain, and Shift selects all from the last item on
    kUsual,         // see ListboxActions.cpp
    kWithoutFocus,  // keys start from what is selected
};
ListStyle& TheListStyle();  // read from the settings on the first call

enum class Sweep {  // what the mouse does with the items that it passes while its button is down
    kNothing,
    kSelects,
    kAdds,
    kRemoves,
    kLikeTheFirst,  // adds when the first item wasn't selected, else removes
    kFromTheLast,   // selects all from the last selected item on
    kFromThePress,
};

// What the user is typing to find an item, until a second has passed.
class TypedBeginning {
public:
    void SetTime(uint32_t typedMs) { m_nowMs = typedMs; }  // when the next key was typed; it may come late
    // A character of several bytes has the first one lowest; false: it can't be a part of the text.
    bool Add(uint32_t character);
    void End() { m_text.clear(); }
    bool IsGoingOn() const;
    const std::string& Text() const { return m_text; }

private:
    std::string m_text;
    uint32_t m_lastMs = 0, m_nowMs = 0;
};
extern TypedBeginning& gTyped;
