// Makes waveforms and digital tables of channels.
#pragma once
#include "kvrf/LoadBuffers.h"
#include "kvrf/Waveforms.h"

struct KvsRead {
    uint64_t file;
    KvsRange range;
    loadBufsVect pending;
    bool atEnd = false;
};

// Reads one waveform. Samples that lie in a single channel are only added to the list of reads. end: the channel behind
// those of a digital waveform or table, or kKvsNone.
void ReadKVRFWaveform(KvsRead* read, uint64_t channel, uint64_t end, void* waveform, const TDImpPtr& type);
void ReadKVRFDigitalTable(KvsRead* read, uint64_t channel, uint64_t end, KvsDigitalTable* table, const TDImpPtr& type);

// Whether a digital table begins with this channel, or with the channel before it.
bool StartsKVRFDigitalTable(uint64_t file, uint64_t channel, uint64_t before);
