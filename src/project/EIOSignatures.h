// By what builds for FPGAs are told apart, as texts.
#pragma once
#include <string>

#include "wuq_shared/IUnknown.h"

class CProjectItem;
class IqxProjectPropertyBag;

// The settings of a build, one after the other; builds with the same settings have the same text.
std::string GetBuildSpecSignatureText(IqxProjectPropertyBag& bag);
// The digest of the VI that the item stands for and of all that it calls, which is loaded when need be. The item keeps
// it as a property. A dependency has none.
MgErr ComputeVISignature(CProjectItem* item, std::string* text);
