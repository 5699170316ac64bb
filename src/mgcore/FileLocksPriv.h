// Locks of files, which keep other processes out. Functions answer system errors, 0 for none, and don't wait.
#pragma once

struct flock;

// l_type: F_RDLCK, F_WRLCK or F_UNLCK. The openings of a file in this process don't keep each other out: what one of
// them locks stays locked until it is unlocked or closed by that one.
int LockRange(int fd, const struct flock& range);
void EndLocks(int fd);  // before the descriptor is closed

// Also keeps out the other openings in this process. For bytes from kFarByte on, where no program's locks reach.
int LockForOpening(int fd, const struct flock& range);
constexpr long kFarByte = 1L << 62;
