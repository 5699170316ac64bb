// Icons of project items with small pictures over them. Each composition is made once and kept.
#pragma once
#include <string>
#include <vector>

// Names of files as GetProviderIcon takes them; those that are missing are left out. isWide: with room for a second
// column at the left.
int32_t ComposeOverlayIcon(int32_t icon, const std::vector<std::string>& overlays, bool isWide);
