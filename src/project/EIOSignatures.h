// Texts by which FPGA builds are told apart.
#pragma once
#include <string>

#include "wuq_shared/IUnknown.h"

class CProjectItem;
class IqxProjectPropertyBag;

// The settings of a build, one after the other; builds with equal settings have equal texts.
std::string GetBuildSpecSignatureText(IqxProjectPropertyBag& bag);
// Computes the digest of an item's VI and of everything that the VI calls, loading it if necessary. The item keeps the
// digest as a property. Dependencies have no digest.
MgErr ComputeVISignature(CProjectItem* item, std::string* text);
