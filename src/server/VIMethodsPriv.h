// The methods of VIs, by the files that have them. VIMethods.cpp has their table.
#pragma once
#include "server/MethodParameters.h"
#include "server/VIMethods.h"

MgErr EnsurePanel(VirtualInstrument& vi);

// Running: VIRunMethods.cpp.
MgErr RunVI(VIRef& ref, MethodRequest& request);
MgErr AbortVI(VIRef& ref, MethodRequest& request);
MgErr ControlExecution(VIRef& ref, MethodRequest& request);
MgErr ReleaseWhenVIStops(VIRef& ref, MethodRequest& request);
MgErr ClearProfile(VIRef& ref, MethodRequest& request);
MgErr GrowClonePool(VIRef& ref, MethodRequest& request);

// Values of controls: ControlValues.cpp.
MgErr SetFlatValue(VIRef& ref, MethodRequest& request);
MgErr GetFlatValue(VIRef& ref, MethodRequest& request);
MgErr GetAllFlatValues(VIRef& ref, MethodRequest& request);
MgErr SetControlValue(VIRef& ref, MethodRequest& request);
MgErr GetControlValue(VIRef& ref, MethodRequest& request);
MgErr GetAllValues(VIRef& ref, MethodRequest& request);
MgErr GetDefaultValue(VIRef& ref, MethodRequest& request);
MgErr GetValueByPath(VIRef& ref, MethodRequest& request);
MgErr GetValueType(VIRef& ref, MethodRequest& request);
MgErr GetControlIndex(VIRef& ref, MethodRequest& request);

// Panels and their windows: VIWindowMethods.cpp.
MgErr ResetToDefaults(VIRef& ref, MethodRequest& request);
MgErr CallTopLeftPane(VIRef& ref, MethodRequest& request);
MgErr OpenPanelInState(VIRef& ref, MethodRequest& request);
MgErr CloseItsPanel(VIRef& ref, MethodRequest& request);
MgErr ListRemoteClients(VIRef& ref, MethodRequest& request);
MgErr ToggleRemoteControl(VIRef& ref, MethodRequest& request);
MgErr DisconnectRemoteClient(VIRef& ref, MethodRequest& request);
MgErr EndTextEntry(VIRef& ref, MethodRequest& request);
MgErr CenterWindow(VIRef& ref, MethodRequest& request);
MgErr GetRunTimePosition(VIRef& ref, MethodRequest& request);
MgErr SetRunTimePosition(VIRef& ref, MethodRequest& request);
MgErr GetKeyFocusControl(VIRef& ref, MethodRequest& request);
MgErr OpenPanelForHost(VIRef& ref, MethodRequest& request);
MgErr AddWindowHold(VIRef& ref, MethodRequest& request);
MgErr RemoveWindowHold(VIRef& ref, MethodRequest& request);

// Pictures of panels: VIImageMethods.cpp.
MgErr GetPanelPicture(VIRef& ref, MethodRequest& request);
// 1005 prints the whole panel, 1019 all or the visible part, 1045 prints into a file.
MgErr PrintPanel(VIRef& ref, MethodRequest& request);
MgErr GetIcons(VIRef& ref, MethodRequest& request);

// Terminals for callers: VITerminalMethods.cpp.
MgErr GetConnectorPicture(VIRef& ref, MethodRequest& request);
MgErr DescribeTerminals(VIRef& ref, MethodRequest& request);
MgErr GetTerminalValues(VIRef& ref, MethodRequest& request);

// Named values that are saved with a VI: VITagMethods.cpp.
MgErr DeleteTagEverywhere(VIRef& ref, MethodRequest& request);
MgErr SetTagWhereItIs(VIRef& ref, MethodRequest& request);
MgErr SetTagPersistence(VIRef& ref, MethodRequest& request);
MgErr DeleteAllTags(VIRef& ref, MethodRequest& request);
MgErr SetTag(VIRef& ref, MethodRequest& request);
MgErr GetTag(VIRef& ref, MethodRequest& request);
MgErr DeleteTag(VIRef& ref, MethodRequest& request);
MgErr GetTagNames(VIRef& ref, MethodRequest& request);

// The VI itself, its texts and its library: VIQueries.cpp.
MgErr ImportVIStrings(VIRef& ref, MethodRequest& request);
MgErr GetFlatVI(VIRef& ref, MethodRequest& request);
MgErr GetDependencies(VIRef& ref, MethodRequest& request);
MgErr OpenInstanceVI(VIRef& ref, MethodRequest& request);
MgErr OpenLibraryNeighbour(VIRef& ref, MethodRequest& request);
MgErr GetLibraryAccess(VIRef& ref, MethodRequest& request);
MgErr GetContainingLibrary(VIRef& ref, MethodRequest& request);
MgErr LetVIBePurged(VIRef& ref, MethodRequest& request);
MgErr GetSignatureDigest(VIRef& ref, MethodRequest& request);  // for 1063 and 1077, each for one kind of signatures
MgErr GetCompilePlaces(VIRef& ref, MethodRequest& request);
MgErr ConfigureMethodSignature(VIRef& ref, MethodRequest& request);  // for an interface's method; MethodDialog.cpp
MgErr GetInternalStats(VIRef& ref, MethodRequest& request);          // InternalStats.cpp
