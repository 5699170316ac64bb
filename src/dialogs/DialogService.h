// The dialogs that programs ask for.
#pragma once

class IServiceObject;
IServiceObject* GetDialogService();
