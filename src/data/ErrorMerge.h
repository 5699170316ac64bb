// Errors of programs travel in clusters: whether there is one, its code, and where it comes from. When several meet,
// the first one stays, and its source lists them all as JSON behind a marker.
#pragma once
#include "qxrt/ErrorClusters.h"

// For compiled code. The second cluster may be left with the first one's source. On an error, 1683 for a text that
// would reach 2 GB, the first one keeps what it had.
MgErr MergeErrorClusters(ErrorCluster* first, ErrorCluster* second);
MgErr MergeErrorsAsJSON(ErrorCluster* first, const ErrorCluster* second);

enum JSONErrorKinds : int32_t { kPlainSource = 0, kOneJSONError = 1, kJSONErrorList = 2 };
int32_t JSONErrorKind(const LStrHandle* source);
// Without append the text is replaced. A list comes with its brackets.
MgErr ErrorToJSON(const ErrorCluster& error, LStrHandle* text, bool append);
MgErr AppendJSONError(LStrHandle* text, bool append, const void* record, size_t length, bool isList);
