// The link object for a project's file. It lives as long as the project.
#pragma once
#include "linker/LinkObj.h"

class CProject;

constexpr uint32_t kProjectLink = FourCC("QXPJ");

class ProjectLinkObj final : public LinkObj {
public:
    ProjectLinkObj(const LinkIdentity& identity, CProject& itsProject) : LinkObj(identity), project(itsProject) {
        SetPurgeability(false);
    }
    uint32_t GetType() const override { return kProjectLink; }

    CProject& project;
};
