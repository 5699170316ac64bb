// What typed data tell and ask the floors above. Null: that component is missing.
#pragma once

class QXEditor;
class RTProtocolInterface;
class RemotePanelInterface;

QXEditor* GetQXEditor();
RemotePanelInterface* GetRemotePanelInterface();
RTProtocolInterface* GetRTProtocolInterface();
