#pragma once

// Lets one thread alone make a shader variant that several need at once. As large as the jobs and the loading threads
// need it, so that it is made anew with the graphics.
//
// Provisional: there are no variants.

inline void CreateVariantLockTable() {}
inline void DestroyVariantLockTable() {}
