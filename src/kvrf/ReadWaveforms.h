// Waveforms and digital tables out of channels.
#pragma once
#include "kvrf/LoadBuffers.h"
#include "kvrf/Waveforms.h"

struct KvsRead {
    uint64_t file;
    KvsRange range;
    loadBufsVect pending;
    bool atEnd = false;
};

// What has samples in one channel leaves them pending. end: the channel behind those of a digital waveform or table,
// kKvsNone for the last.
void ReadKVRFWaveform(KvsRead* read, uint64_t channel, uint64_t end, void* waveform, const TDImpPtr& type);
void ReadKVRFDigitalTable(KvsRead* read, uint64_t channel, uint64_t end, KvsDigitalTable* table, const TDImpPtr& type);

// Whether a digital table begins with this channel, or is one that the channel before began.
bool StartsKVRFDigitalTable(uint64_t file, uint64_t channel, uint64_t before);
