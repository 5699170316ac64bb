#pragma once

// With it, refnums can be converted to and from their objects' names, and saved. The lists of objects are there first.
void InstallReferenceManager(bool on);
