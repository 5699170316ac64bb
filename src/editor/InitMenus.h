// Makes the application's menus, as the user sees them. For the UI thread.
#pragma once

class IServiceObject;
IServiceObject* GetAppMenusService();  // the service deletes the menus at the end

void MakePlotPalettes();  // menus of pictures for plots and cursors
