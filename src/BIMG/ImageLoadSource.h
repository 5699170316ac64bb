// Hands out the VIs of an image, one after the other, to a load.
#pragma once
#include "BIMG/BIMGLoader.h"
#include "saveload/LoadInstrumentSourceImpl.h"

class ImageLoadSource final : public LoadInstrumentSourceImpl {
public:
    // The VIs from first up to, but without, end.
    ImageLoadSource(std::shared_ptr<BIMGLoader> loader, uint32_t first, uint32_t end)
        : m_loader(std::move(loader)), m_first(first), m_end(end) {}
    uint32_t GetVICount() override { return m_end; }
    uint32_t GetFirstVI() override { return m_first; }
    uint32_t GetEndVI() override { return m_end; }
    void SetCurrentVI(uint32_t index) override;
    uint32_t GetCurrentVI() override { return m_current; }
    const LinkIdentity* GetCurrentVIEntry(const LinkIdentity*) override { return &Current().identity; }
    void PrepareLoadState(LoadState& load) override;
    MgErr QueryPreloadedData(uint32_t type, uint32_t part, void** data, bool* found) override;
    LoadCode CheckSavedVersion(int32_t id, bool* loadable, uint32_t* savedVersion) override;
    LoadCode GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) override;
    LoadCode GetCodeQXAPIVersion(int32_t id, uint32_t* version) override;
    LoadCode GetCodeQXEditorVersion(uint32_t apiVersion, uint32_t* version) override;
    VirtualInstrument* FindLoadedVI(LinkIdentity* identity) override;

private:
    BIMGLoader::VI& Current() const { return m_loader->GetVIs()[m_current]; }
    const std::shared_ptr<BIMGLoader> m_loader;
    const uint32_t m_first, m_end;
    uint32_t m_current = 0;
};
