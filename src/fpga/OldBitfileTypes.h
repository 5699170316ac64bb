// The types of bitfiles from before version 1, which are flattened data, not XML. Over the years they had five layouts.
#pragma once
#include "tdcore/TDImpPtr.h"

enum class BitfileLayout { k03, k04, k05, k06, kLast };
constexpr size_t kBitfileLayouts = 5;
constexpr uint32_t kOldBitfileData = 0x08008000;  // the version of the data

const TDImpPtr& GetBitfileEnvelopeTDR();  // the type of the whole file; its "XML" holds the flattened data of a layout
const TDImpPtr& GetOldBitfileTDR(BitfileLayout layout);

// The provider data's entry for a DMA channel. The first type is that of versions 0 and 1.
const TDImpPtr& GetOldDmaChannelTDR();
const TDImpPtr& GetTypedDmaChannelTDR();
