// The application's menus as the user meets them. For the UI thread.
#pragma once

class IServiceObject;
IServiceObject* GetAppMenusService();  // deletes them at the end

void MakePlotPalettes();  // menus of pictures
