// What libraries ask of the floors above.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class CProjectData;
class CProjectDataItem;
class IqxProjectDataObserver;
class LinkIdentity;
class LinkObj;
class QXLibrary;
class VirtualInstrument;

// Of the file of a class that programs define; root is that of its document. Throws when memory runs out.
QXLibrary* NewClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, const CProjectDataItem& root);
// That somebody means who refers to a method of a class; null for another link object.
const VirtualInstrument* GetMethodVI(const LinkObj& object);
void ShowLibraryItems(QXLibrary& library);  // its items have changed: projects that show it follow
// event: an IqxProjectDataObserver::Event.
void TellDocumentObserver(IqxProjectDataObserver& observer, uint32_t event,
                          const std::shared_ptr<CProjectData>& document);
