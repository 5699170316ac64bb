// Icons of project items with small pictures over them. Each combination is made once and kept.
#pragma once
#include <string>
#include <vector>

// Draws small pictures over an icon. overlays: names of files, as for GetProviderIcon; missing files are left out.
// isWide: leaves room for a second column at the left.
int32_t ComposeOverlayIcon(int32_t icon, const std::vector<std::string>& overlays, bool isWide);
