// Programs pass errors on in clusters: whether there is an error, its code, and its source. When several are merged,
// the first one stays, and its source lists all of them as JSON behind a marker.
#pragma once
#include "qxrt/ErrorClusters.h"

// Merges the second error into the first one; for compiled code. Afterwards the second cluster may have the source of
// the first. After a failure the first one is unchanged: kErrTextTooLong when a text would reach 2 GB.
MgErr MergeErrorClusters(ErrorCluster* first, ErrorCluster* second);
MgErr MergeErrorsAsJSON(ErrorCluster* first, const ErrorCluster* second);

enum JSONErrorKinds : int32_t { kPlainSource = 0, kOneJSONError = 1, kJSONErrorList = 2 };
int32_t JSONErrorKind(const LStrHandle* source);
// Writes an error as JSON. append: adds it to the text, which is replaced otherwise. A list is written with its
// brackets.
MgErr ErrorToJSON(const ErrorCluster& error, LStrHandle* text, bool append);
MgErr AppendJSONError(LStrHandle* text, bool append, const void* record, size_t length, bool isList);
