// What libraries ask of the layers above them.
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

// Makes the library of a class that programs define; root is the root of its document. Throws when memory runs out.
QXLibrary* NewClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, const CProjectDataItem& root);
// The VI that is meant by a reference to a method of a class, and the class that the reference names: it may have
// inherited the method. Null for other link objects.
const VirtualInstrument* GetMethodVI(const LinkObj& object, const QXLibrary** named);
// Call it when its items have changed: projects that show the library follow.
void ShowLibraryItems(QXLibrary& library);
// event: an IqxProjectDataObserver::Event.
void TellDocumentObserver(IqxProjectDataObserver& observer, uint32_t event,
                          const std::shared_ptr<CProjectData>& document);
