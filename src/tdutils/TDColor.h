// How types are shown to users: the color of their wires and controls, and the name of their kind.
#pragma once
#include "tdcore/TDImpPtr.h"

constexpr uint32_t kNoTypeColor = 0x1000002;  // the type has no color: the caller uses its own

// Answers 0x00RRGGBB, or kNoTypeColor. The setting "BetterWireColors" chooses between two palettes.
uint32_t GetTDColor(const TDImpPtr& type);

// The index of the type's name in the list of texts 14100; 0 for a null type, and for tags of kinds without a name.
int32_t GetHelpStringIndex(const TDImpPtr& type);
constexpr int32_t kTypeNames = 14100;
