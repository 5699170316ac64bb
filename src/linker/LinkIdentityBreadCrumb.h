// Notes for the log which item the UI thread is working on. On other threads it does nothing.
#pragma once
#include <optional>
#include <string>

#include "linker/LinkIdentity.h"
#include "mgcore/BreadCrumbs.h"
#include "qxrt/Threads.h"

class LinkIdentityBreadCrumb {
public:
    LinkIdentityBreadCrumb(const char* doing, const LinkIdentity& identity) {
        if (ThIsStartUpThread()) m_crumb.emplace(doing, identity);
    }

private:
    struct Crumb final : DbgInfoBreadCrumb {
        Crumb(const char* label, const LinkIdentity& its) : doing(label), identity(its) {}
        void DumpCrumb(StringOutput& out) const override {
            const std::string& name = identity.GetDisplayString();
            FormatBreadCrumbLine(out, identity.GetPath(), name.empty() ? nullptr : name.c_str(), doing);
        }
        const char* const doing;
        const LinkIdentity identity;
    };
    std::optional<Crumb> m_crumb;
};
