// The fonts of this machine, which the Xft library draws. One font lacks most scripts: other fonts supply the
// characters that it has no shape for.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "QXManager/FontsPriv.h"

bool LoadSmoothFonts();  // false: this machine has no Xft library

struct SmoothFont;
SmoothFont* OpenSmoothFont(const std::string& name, int32_t size, bool italic, int32_t weight);  // null: none
void CloseSmoothFont(SmoothFont* font);
void GetSmoothMetrics(const SmoothFont& font, int32_t* ascent, int32_t* descent, int32_t* marks);
std::string SmoothFontFamily(const SmoothFont& font);
std::vector<std::string> ListSmoothFonts();

// Texts have the encoding of the process. They may be of any length: only what the port shows is drawn.
int32_t SmoothTextWidth(SmoothFont& font, const std::string& text);
void DrawSmoothText(SmoothFont& font, _XGC* gc, int32_t x, int32_t y, const std::string& text, TextTurn turn);
