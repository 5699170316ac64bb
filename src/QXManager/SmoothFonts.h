// The fonts of this machine, which the Xft library draws. One font lacks most scripts: characters that it has no shape
// for come from others. Texts that are written from the right are brought into the order in which they are seen.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "QXManager/FontsPriv.h"

bool LoadSmoothFonts();  // false: this machine has no such library

struct SmoothFont;
SmoothFont* OpenSmoothFont(const std::string& name, int32_t size, bool italic, int32_t weight);  // or null
void CloseSmoothFont(SmoothFont* font);
void GetSmoothMetrics(const SmoothFont& font, int32_t* ascent, int32_t* descent);
std::string SmoothFontFamily(const SmoothFont& font);
std::vector<std::string> ListSmoothFonts();

// Texts have the encoding of the process. They may be of any length: only what the port shows is drawn.
int32_t SmoothTextWidth(SmoothFont& font, const std::string& text);
void DrawSmoothText(SmoothFont& font, _XGC* gc, int32_t x, int32_t y, const std::string& text, TextTurn turn);

// The letters of a text in the order and the shapes in which they are seen; most texts are so already.
std::string SeenText(std::string text);
bool HasLettersFromRight(std::string_view text);  // of UTF-8, where such texts are shown as they should be
bool IsLetterFromRight(uint32_t character);

enum class TextDirection { kOfItsLetters, kFromLeft, kFromRight };
// How deep each letter is nested in texts of the other direction; the odd ones run from the right. Answers the direction
// of the whole where it was that of its letters. Empty when there are none, or all texts run from the left here.
std::vector<int8_t> LetterLevels(const std::wstring& letters, TextDirection* direction);
