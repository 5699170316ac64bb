/*
 * Provides the types of network variables and the run-time interface through which nodes read and
 * write them by way of the tagger. For each variable, InitConfigVolatileData makes a NetworkData
 * with the URL to use; for each node, Reserve makes a connection from it and keeps it in
 * node->instance. Read and Write go through that instance until Unreserve deletes it. Reserve
 * answers success even if connecting failed: the connection remembers the error, and reads and
 * writes answer it. Deploying only checks what can be checked here and then answers a code.
 */
#include "variable/NetworkVariable.h"

#include <algorithm>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/TDOMIdImp.h"
#include "tdutils/VisionHelper.h"
#include "variable/EngineLibraries.h"
#include "variable/NetworkConnection.h"
#include "variable/Variable.h"
#include "variable/VariableManager.h"
#include "wuq_shared/TrevanoURL.h"

namespace zd::variable {

using pemso::TrevanoURL;
using pemso::WideString;

Shared::Shared(const Names& names, const FeaturePackList& required, const FeaturePackList& optional)
    : VarTypeBase({.name = names.name,
                   .folder = names.folder,
                   .icon = names.icon,
                   .bitmap = names.bitmap,
                   .scriptingVI = names.scriptingVI,
                   .deployType = kByNetworkEngine,
                   .capabilities = {true, true},
                   .localities = {1, 3},
                   .isNetworkPublished = true},
                  required, optional) {
    // This call throws when the tagger is missing, which ends the construction of the type. The
    // start after it may fail, and its code is ignored.
    GetTaggerOrThrow();
    const TaggerFunctions* tagger;
    StartTagger(&tagger);  // for bound controls: when it can't start, variables work all the same
}

static constexpr const char kFolder[] = "netvar", kIcon[] = "NetworkVariable.png", kBitmap[] = "NetworkVariable.bmp",
                            kScriptingVI[] = "NetVar_DoScripting.vi";
Shared::Shared(const FeaturePackList& required, const FeaturePackList& optional)
    : Shared({"Network", kFolder, kIcon, kBitmap, kScriptingVI}, required, optional) {}
PEMSOShared::PEMSOShared(const FeaturePackList& required, const FeaturePackList& optional)
    : Shared({"PEMSONetwork", kFolder, kIcon, kBitmap, kScriptingVI}, required, optional) {}

bool Shared::IsDataTypeSupported(const TDImpPtr& type) const {
    constexpr uint32_t kIgnoreNames = 8;
    // A refnum is foreign if it differs from the image type in more than the ignored names. The &&
    // reduces the difference to 0 or 1, so a differing refnum gives 1, and a type is supported
    // when the traversal answers 0.
    const auto isForeignRefnum = [](const TDImpPtr& part) {
        return int32_t{part.IsRefnum() && part.CmpTD(GetVisionHelper().GetVisionImageType(), kIgnoreNames)};
    };
    return !type.Traverse(isForeignRefnum, [](const TDImpPtr& part) { return !part.IsRefnum(); });
}

// ---- Deploying. The tagger has no functions for it. These functions report the errors that they can find themselves;
// otherwise the code says that deploying isn't possible.

// Checks whether the item exists to which a variable is bound. Without a provider for the key this can't be known.
static MgErr CheckBinding(const Variable& variable, const std::string& providerKey) {
    const std::string* const path = variable.FindAttribute("Network:ProjectPath");
    // Both attributes must be true besides the path; a variable that isn't bound to a project item
    // has nothing to check.
    if (!path || !variable.IsAttributeTrue("Network:UseBinding") || !variable.IsAttributeTrue("Network:ProjectBinding"))
        return kErrNone;
    const auto provider = VariableManager::Instance().FindProvider(providerKey);
    // Only an existing provider that answers an empty URL for the path proves that the item is
    // missing.
    return provider && provider->GetURL(*path).empty() ? kErrNoProjectItem : MgErr{kErrNone};
}

// With a parent URL that isn't absolute the bindings aren't checked and only a warning is logged.
// Otherwise the first variable with a bad binding decides the code, and the later ones aren't
// looked at.
MgErr Shared::doDeploy(const std::vector<const Variable*>& variables, const std::string& parentURL,
                       const std::string& providerKey) {
    return TryMgErr([&]() -> MgErr {
        const TrevanoURL parent(WideString(parentURL.c_str()));
        if (parent.GetType() != TrevanoURL::Absolute)
            DbgMsg(kDWarn) << "Shared::doDeploy parentURL type is not absolute: " << parentURL.c_str() << "!";
        else
            for (const Variable* const variable : variables)
                if (const MgErr err = CheckBinding(*variable, providerKey)) return err;
        // Reached when no binding was found bad. The two codes tell apart a tagger that is loaded
        // but can't deploy and one that isn't loaded.
        return LoadedTagger() ? kErrNotInTagger : kErrNoTagger;
    });
}

// Undeploys nothing: it only logs when the two lists, which should correspond one to one, have
// different lengths.
void Shared::doUnDeploy(const std::vector<const Variable*>& variables, const std::string&,
                        const std::vector<std::string>& formerNames) {
    if (variables.size() != formerNames.size())
        DbgMsg(kDWarn) << "Shared::doUnDeploy variables size (" << variables.size() << ") no equal oldnames size ("
                       << formerNames.size() << ")";
}

// ---- Running programs

MgErr NewNetworkData(uint64_t context, const std::string& url, const NetworkConfig& config, void** data) {
    *data = nullptr;
    // The caller gets either a complete record or null: the pointer is released only after the URL
    // was resolved, and on an error or exception the record is freed here.
    return TryMgErr([&] {
        auto made = std::make_unique<NetworkData>();
        // config.url is the fallback for a URL without a machine name. isUnresolved keeps that
        // fact until Reserve can make a warning of it.
        const MgErr err = ResolveVariableURL(context, url, config.url, &made->url, &made->isUnresolved);
        if (!err) *data = made.release();
        return err;
    });
}
void DisposeNetworkData(void* data) {
    delete static_cast<NetworkData*>(data);
}

namespace {

// The object has no fields of its own, so one can serve many nodes: what belongs to a variable is
// in info->data, what belongs to a node in node->instance.
class SharedRunTimeInterface final : public IVariableRunTimeProcs {
public:
    SharedRunTimeInterface() : IVariableRunTimeProcs(kNetworkInterface, sizeof(NetworkConfig)) {}

    MgErr InitConfigVolatileData(const TDImpPtr&, uint64_t context, const std::string& url, const void* config,
                                 void** data) override {
        return NewNetworkData(context, url, *static_cast<const NetworkConfig*>(config), data);
    }
    MgErr DisposeConfigVolatileData(const TDImpPtr&, const void*, void* data) override {
        DisposeNetworkData(data);
        return kErrNone;
    }

    MgErr Reserve(const TDImpPtr&, DSHeader*, VariableNode* node) override {
        using Connection = NetworkPublishedRuntimeImplementation;
        // A node has one direction, so only the occurrence for that direction is allocated.
        // GetNewDataNotificationOccurrence must ask for the same one.
        auto* const connection =
            new (std::nothrow) Connection(node->Writes() ? Connection::kWrite : Connection::kRead, node->option != 0);
        // Stored before the test, so that after a lack of memory the instance is null and Read and
        // Write answer through NotReserved.
        node->instance = connection;
        if (!connection) return kErrNoMemory;
        const auto& config = *static_cast<const NetworkConfig*>(node->info->config);
        const auto& data = *static_cast<const NetworkData*>(node->info->data);
        connection->connect(data.url, node->Writes(), node->mode != 0, config.bufferSize, config.elementCount);
        // The warning about the URL is set only if connecting gave no code of its own, since an
        // error or warning of the tagger says more. Then each read or write that succeeds without
        // a code answers kErrUnresolvedURL with *failed 0.
        if (data.isUnresolved && !connection->HasFailed() && !connection->GetConnectStatus())
            connection->SetConnectWarning(kErrUnresolvedURL);
        return kErrNone;
    }
    MgErr Unreserve(const TDImpPtr&, DSHeader*, VariableNode* node) override {
        // Deleting disconnects too. A null instance is allowed, so this may follow a Reserve that
        // got no memory, and clearing it makes a second call harmless.
        delete Of(node);
        node->instance = nullptr;
        return kErrNone;
    }

    MgErr Read(const TDImpPtr& type, DSHeader*, VariableNode* node, void* value, ATime128* time, uint32_t* failed,
               uint64_t passThrough) override {
        return node->instance ? Of(node)->read(type, value, time, failed, passThrough) : NotReserved(failed);
    }
    MgErr Write(const TDImpPtr& type, DSHeader*, VariableNode* node, const void* value, uint32_t* failed,
                uint64_t) override {
        return node->instance ? Of(node)->write(type, value, failed) : NotReserved(failed);
    }
    // Gives the URL whatever the error is. It comes from the variable's data and not from the
    // connection, so it is there without a reservation.
    bool GetErrorText(const VariableNode* node, MgErr, std::string* text) override {
        *text = static_cast<const NetworkData*>(node->info->data)->url;
        return true;
    }
    bool FirstProcedureQuery() const override { return true; }
    bool SecondProcedureQuery() const override { return true; }
    MagicCookie GetNewDataNotificationOccurrence(const VariableNode* node) override {
        using Connection = NetworkPublishedRuntimeImplementation;
        // The answer is 0 while the node isn't reserved, and NewVariableHandler then makes no
        // handler.
        return node->instance ? Of(node)->getOccurrence(node->Writes() ? Connection::kWrite : Connection::kRead) : 0;
    }

private:
    static NetworkPublishedRuntimeImplementation* Of(const VariableNode* node) {
        // The cast relies on Reserve being the one that fills the instance for nodes of this
        // interface.
        return static_cast<NetworkPublishedRuntimeImplementation*>(node->instance);
    }
    static MgErr NotReserved(uint32_t* failed) {
        *failed = 1;
        return kErrGeneric;
    }
};

}  // namespace

IVariableRunTimeBase* NewSharedRunTimeInterface() {
    return new SharedRunTimeInterface;
}

}  // namespace zd::variable
