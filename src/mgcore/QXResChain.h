// Several files that are searched one after the other. Their owner must keep them open.
#pragma once
#include <vector>

#include "mgcore/ResFile.h"

// Code that holds a ResChain pointer can search several files as if they were one. There is no
// destructor here, so the end of a chain deletes none of its files, whatever m_ownsThem says.
class QXResChain final : public ResChain {
public:
    QXResChain(std::vector<ResChain*> files, bool ownsThem) : m_files(std::move(files)), m_ownsThem(ownsThem) {}
    MgErr Close() override;
    MgErr Get(uint32_t type, int32_t id, Resource** resource) override;
    MgErr Has(uint32_t type, int32_t id, int32_t* has) override;
    MgErr GetNamed(uint32_t type, ConstPStr name, Resource** resource) override;
    MgErr IsLoaded(uint32_t type, int32_t id, uint8_t* loaded) override;
    MgErr GetIndPStrPtr(PStr* string, int32_t id, int32_t index, uint32_t listType) override;
    MgErr FindByHandle(UHandle handle, Resource** resource) override;

private:
    std::vector<ResChain*> m_files;
    bool m_ownsThem;
};
