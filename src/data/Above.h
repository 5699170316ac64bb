// What typed data tell and ask the floors above. Null: that component is missing.
#pragma once
#include "mgcore/MgTypes.h"

class QXEditor;
class RemotePanelInterface;
class TDImpPtr;

QXEditor* GetQXEditor();
RemotePanelInterface* GetRemotePanelInterface();

// Of the data of a panel's object. 1055 when the reference is none, 1 for an object without data.
MgErr TypeOfControlRef(uint32_t control, TDImpPtr* type);
